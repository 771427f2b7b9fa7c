// Signs the player in and fetches the list of channels.
#pragma once

#include "client/net/hub.h"
#include "client/net/signal_r.h"
#include "engine/core/coroutine.h"

namespace QivServerCommon::AuthProtocol {
struct ANS_CHECK_EXIST_GUEST;
struct ANS_CREATE_GUEST;
struct ANS_GUEST_LOGIN;
struct ANS_LOGIN_AUTH;
struct ANS_XJ_APPLE_AUTH;
struct ANS_XJ_APPLE_VERIFY;
struct ANS_XJ_AUTH_ENTER;
struct ANS_XJ_BIND_USER_INFO;
struct ANS_XJ_SET_NICKNAME;
struct ANS_XJ_SOCIAL_AUTH;
struct ChannelInfo;
struct REQ_CHECK_EXIST_GUEST;
struct REQ_CREATE_GUEST;
struct REQ_GUEST_LOGIN;
struct REQ_XJ_APPLE_AUTH;
struct REQ_XJ_APPLE_VERIFY;
struct REQ_XJ_AUTH_ENTER;
struct REQ_XJ_BIND_USER_INFO;
struct REQ_XJ_SET_NICKNAME;
struct REQ_XJ_SOCIAL_AUTH;
}  // namespace QivServerCommon::AuthProtocol

namespace QivSignalR {

namespace Auth = QivServerCommon::AuthProtocol;

// One callback is kept for each kind of request: a second request takes the first one's answer too.
class AuthHub : public Hub {
public:
    template <class... Args>
    using Handler = engine::Handler<Args...>;
    using Channels = std::vector<Auth::ChannelInfo>;

    AuthHub() : Hub(eHubType::auth) {}
    static AuthHub& Instance();  // made by Manager::Init

    static void Connecting(Handler<> onConnected);
    void SyncMethodOn() override;

    // ---- by device; result codes, 0 is success ----

    void RequestIsExistsAccount(const std::string& uuid, Handler<int> onRequestResult,
                                Handler<int /*existed*/> onNewDeviceResult);
    void RequestSetNickName(const std::string& uid, const std::string& nickname,
                            Handler<int> onRequestResult);
    void RequestCreateAccount(const std::string& userUniqueID, const std::string& userName,
                              const std::string& email, int storeType, Handler<int> onRequestResult);
    engine::Coroutine WaitForCreateAccount(std::string userUniqueID, Handler<int> onRequestResult);
    engine::Coroutine CreateAccount(std::string uuid, Handler<const std::string& /*uuid*/, int> next);
    void ReqLogin(const std::string& uid, Handler<const Auth::ANS_LOGIN_AUTH&> onLoginResponse);

    // Answers with an empty list if the server refuses.
    void ReqGameChannelList(Handler<const Channels&> onChannelListResponse);

    // ---- the publisher's accounts; the caller reads the result code ----

    void ReqXjSocialAuth(const Auth::REQ_XJ_SOCIAL_AUTH& request,
                         Handler<const Auth::ANS_XJ_SOCIAL_AUTH&> answer);
    void ReqXjAppleAuth(const Auth::REQ_XJ_APPLE_AUTH& request,
                        Handler<const Auth::ANS_XJ_APPLE_AUTH&> answer);
    void ReqAppleVerify(const Auth::REQ_XJ_APPLE_VERIFY& request,
                        Handler<const Auth::ANS_XJ_APPLE_VERIFY&> answer);
    void ReqBindUserInfo(const Auth::REQ_XJ_BIND_USER_INFO& request,
                         Handler<const Auth::ANS_XJ_BIND_USER_INFO&> answer);
    void ReqAuthEnter(const Auth::REQ_XJ_AUTH_ENTER& request, Handler<const Auth::ANS_XJ_AUTH_ENTER&> answer);
    void ReqSetNick(const Auth::REQ_XJ_SET_NICKNAME& request,
                    Handler<const Auth::ANS_XJ_SET_NICKNAME&> answer);

    // ---- guests ----

    void HasGuestAcnt(const Auth::REQ_CHECK_EXIST_GUEST& request,
                      Handler<const Auth::ANS_CHECK_EXIST_GUEST&> answer);
    void CreateGuestAcnt(const Auth::REQ_CREATE_GUEST& request,
                         Handler<const Auth::ANS_CREATE_GUEST&> answer);
    void ReqGuestLogin(const Auth::REQ_GUEST_LOGIN& request, Handler<const Auth::ANS_GUEST_LOGIN&> answer);

    std::string UserUniqueID;

private:
    void OnLogin(const Auth::ANS_LOGIN_AUTH& answer);

    Handler<int> onRequestResult, onNewDeviceResult;
    Handler<const Auth::ANS_LOGIN_AUTH&> onLoginResponse;
    Handler<const Channels&> onChannelListResponse;
    Handler<const Auth::ANS_XJ_SOCIAL_AUTH&> onXjAuthRes;
    Handler<const Auth::ANS_XJ_APPLE_AUTH&> onXjAppleAuthRes;
    Handler<const Auth::ANS_XJ_APPLE_VERIFY&> onXjAppleVerify;
    Handler<const Auth::ANS_XJ_BIND_USER_INFO&> onXjBindUserInfo;
    Handler<const Auth::ANS_XJ_AUTH_ENTER&> onXjAuthEnter;
    Handler<const Auth::ANS_XJ_SET_NICKNAME&> onXjSetNick;
};

}  // namespace QivSignalR
