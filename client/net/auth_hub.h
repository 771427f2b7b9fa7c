// The connection to the auth server: accounts, logging in, and the list of channels.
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

// The hub keeps one callback for each kind of request. If a request is sent again before its answer has come,
// the second callback receives both answers.
class AuthHub : public Hub {
public:
    template <class... Args>
    using Handler = engine::Handler<Args...>;
    using Channels = std::vector<Auth::ChannelInfo>;

    AuthHub() : Hub(eHubType::auth) {}
    static AuthHub& Instance();  // Manager::Init creates it

    static void Connecting(Handler<> onConnected);
    void SyncMethodOn() override;

    // ---- accounts that belong to a device; callbacks receive the result code, 0 is success ----

    // If the request succeeds, `onHasAccount` is called first, with whether the device has an account.
    void RequestIsExistsAccount(const std::string& deviceId, Handler<int> onResultCode,
                                Handler<bool> onHasAccount);
    void RequestSetNickName(const std::string& deviceId, const std::string& nickname, Handler<int> onResult);
    void RequestCreateAccount(const std::string& deviceId, const std::string& userName,
                              const std::string& email, int storeType, Handler<int> onResult);
    engine::Coroutine WaitForCreateAccount(std::string deviceId, Handler<int> onResult);
    engine::Coroutine CreateAccount(std::string deviceId,
                                    Handler<const std::string& /*deviceId*/, int> onResult);
    void ReqLogin(const std::string& deviceId, Handler<const Auth::ANS_LOGIN_AUTH&> onAnswer);

    // The list is empty if the request fails.
    void ReqGameChannelList(Handler<const Channels&> onChannels);

    // ---- accounts at the publisher, and at social networks; callers check the answer's result code ----

    void ReqXjSocialAuth(const Auth::REQ_XJ_SOCIAL_AUTH& request,
                         Handler<const Auth::ANS_XJ_SOCIAL_AUTH&> onAnswer);
    void ReqXjAppleAuth(const Auth::REQ_XJ_APPLE_AUTH& request,
                        Handler<const Auth::ANS_XJ_APPLE_AUTH&> onAnswer);
    void ReqAppleVerify(const Auth::REQ_XJ_APPLE_VERIFY& request,
                        Handler<const Auth::ANS_XJ_APPLE_VERIFY&> onAnswer);
    void ReqBindUserInfo(const Auth::REQ_XJ_BIND_USER_INFO& request,
                         Handler<const Auth::ANS_XJ_BIND_USER_INFO&> onAnswer);
    void ReqAuthEnter(const Auth::REQ_XJ_AUTH_ENTER& request,
                      Handler<const Auth::ANS_XJ_AUTH_ENTER&> onAnswer);
    void ReqSetNick(const Auth::REQ_XJ_SET_NICKNAME& request,
                    Handler<const Auth::ANS_XJ_SET_NICKNAME&> onAnswer);

    // ---- guest accounts; callers check the answer's result code ----

    void HasGuestAcnt(const Auth::REQ_CHECK_EXIST_GUEST& request,
                      Handler<const Auth::ANS_CHECK_EXIST_GUEST&> onAnswer);
    void CreateGuestAcnt(const Auth::REQ_CREATE_GUEST& request,
                         Handler<const Auth::ANS_CREATE_GUEST&> onAnswer);
    void ReqGuestLogin(const Auth::REQ_GUEST_LOGIN& request, Handler<const Auth::ANS_GUEST_LOGIN&> onAnswer);

    std::string UserUniqueID;  // device id in the last call of RequestCreateAccount

private:
    void OnLogin(const Auth::ANS_LOGIN_AUTH& answer);

    // Callbacks of the last request of each kind.
    Handler<int> onRequestResult;
    Handler<bool> onNewDeviceResult;  // gets true if the device has an account, so it isn't new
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
