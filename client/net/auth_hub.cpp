#include "client/net/auth_hub.h"

#include <memory>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/qiv_log.h"
#include "client/core/ui/popup_manager.h"
#include "client/login/my_info.h"
#include "client/login/platform/platform_dependency.h"
#include "client/login/service_manager.h"
#include "client/net/connection_popups.h"
#include "client/net/manager.h"
#include "client/net/protocol/auth_protocol.h"
#include "client/net/protocol/return_type.h"
#include "client/net/push_handlers.h"
#include "engine/application/application.h"
#include "engine/core/cipher.h"

using namespace QivServerCommon::AuthProtocol;

namespace QivSignalR {

namespace {

// How the device describes itself.
struct DeviceSpec {
    std::string UDID, BOARD, BOOTLOADER, BRAND, PRODUCT, DEVICE, HARDWARE, MODEL, OSVersion, BuildVersionCode,
        COUNTRY, LANGUAGE;
    HAS_FIELDS(DeviceSpec)
};
FIELDS(DeviceSpec, void, UDID, BOARD, BOOTLOADER, BRAND, PRODUCT, DEVICE, HARDWARE, MODEL, OSVersion,
       BuildVersionCode, COUNTRY, LANGUAGE)

struct DeviceData {
    DeviceSpec deviceSpec;
    HAS_FIELDS(DeviceData)
};
FIELDS(DeviceData, void, deviceSpec)

USER_DEVICE_INFO ThisDevice() {
    USER_DEVICE_INFO info;
    const auto* device = PlatformDependency::Elements::nativeProxy();
    if (!device) return info;
    const auto spec = ReadAnswer<DeviceData>(device->GetDeviceDataJson()).deviceSpec;
    info.UDID = spec.UDID;
    info.BOARD = spec.BOARD;
    info.BOOTLOADER = spec.BOOTLOADER;
    info.BRAND = spec.BRAND;
    info.PRODUCT = spec.PRODUCT;
    info.DEVICE = spec.DEVICE;
    info.HARDWARE = spec.HARDWARE;
    info.MODEL = spec.MODEL;
    info.OSVersion = spec.OSVersion;
    info.BuildVersionCode = spec.BuildVersionCode;
    info.Country = spec.COUNTRY;
    info.Language = spec.LANGUAGE;
    return info;
}

int StoreType() {
    const auto* device = PlatformDependency::Elements::nativeProxy();
    const std::string store = device ? device->GetStoreName() : "";
    return store == "onestore" ? 1 : store == "playstore" ? 3 : 0;
}

bool IsLockedOut(int result) {
    return result == eRtn_User_Account_Block || result == eRtn_User_Account_Not_Using ||
           result == eRtn_User_Account_Withdrawal;
}

void Quit() {
    if (const auto client = ::Define::QivClient()) client->QuitGame();
}

// Whoever asked last for this kind of answer gets it.
template <class Answer, class Message>
void Ask(AuthHub& hub, const Message& request, engine::Handler<const Answer&>& kept,
         engine::Handler<const Answer&> handler) {
    kept = std::move(handler);
    const auto answered = [&kept](const Answer& answer) { kept(answer); };
    Manager::Request<Answer>(eHubType::auth, request, {&hub, answered});
}

}  // namespace

AuthHub& AuthHub::Instance() { return static_cast<AuthHub&>(*Manager::GetHub(eHubType::auth)); }

void AuthHub::Connecting(Handler<> onConnected) {
    Manager::Connect(eConnectAddressType::auth, {eHubType::auth}, std::move(onConnected), {},
                     &ShowConnectionClosed, &ShowConnectionError,
                     {{"lang", ServiceManager::Instance().GetStringTableSuffix()},
                      {"udid", engine::HashOf("auth " + engine::Application::Instance().DeviceId())}});
}

void AuthHub::SyncMethodOn() { BindPushHandlers(*this, eHubType::auth); }

// ---- by device ----

void AuthHub::RequestIsExistsAccount(const std::string& uuid, Handler<int> onRequestResult,
                                     Handler<int> onNewDeviceResult) {
    this->onRequestResult = std::move(onRequestResult);
    this->onNewDeviceResult = std::move(onNewDeviceResult);
    REQ_IS_EXISTED_ACCOUNT request;
    request.UUID = uuid;
    const auto answered = [this](const ANS_IS_EXISTED_ACCOUNT& answer) {
        if (answer.RS == 0) this->onNewDeviceResult(answer.existed);
        this->onRequestResult(answer.RS);
    };
    Manager::Request<ANS_IS_EXISTED_ACCOUNT>(eHubType::auth, request, {this, answered});
}

void AuthHub::RequestSetNickName(const std::string& uid, const std::string& nickname,
                                 Handler<int> onRequestResult) {
    this->onRequestResult = std::move(onRequestResult);
    MyInfo::Instance().NickName = nickname;
    REQ_SET_NICK request;
    request.UUID = uid;
    request.NN = nickname;
    const auto answered = [this](const ANS_SET_NICK& answer) {
        if (!answer.RC)
            QivLog::LogError("[ ResponseSetNickName ] failed to set nickname");
        else if (answer.RS != 0)
            QivLog::LogError("[ ResponseSetNickName ] duplicate nickname");
        const bool refusedWithoutReason = !answer.RC && answer.RS == 0;
        this->onRequestResult(refusedWithoutReason ? kNoAnswer : answer.RS);
    };
    Manager::Request<ANS_SET_NICK>(eHubType::auth, request, {this, answered});
}

void AuthHub::RequestCreateAccount(const std::string& userUniqueID, const std::string& userName,
                                   const std::string& email, int storeType, Handler<int> onRequestResult) {
    this->onRequestResult = std::move(onRequestResult);
    UserUniqueID = userUniqueID;
    REQ_AUTH_CREATE_ACCOUNT request;
    request.UUID = userUniqueID;
    request.StoreType = static_cast<std::uint8_t>(storeType);
    request.SI.UserName = userName;
    request.SI.Email = email;
    const auto answered = [this](const ANS_AUTH_CREATE_ACCOUNT& answer) { this->onRequestResult(answer.RS); };
    Manager::Request<ANS_AUTH_CREATE_ACCOUNT>(eHubType::auth, request, {this, answered});
}

engine::Coroutine AuthHub::WaitForCreateAccount(std::string userUniqueID, Handler<int> onRequestResult) {
    const auto* login = PlatformDependency::Elements::login();
    const auto result = std::make_shared<int>(-1);  // the answer may come when this coroutine is gone
    RequestCreateAccount(userUniqueID, login ? login->GetUserName() : "", login ? login->GetEmail() : "",
                         StoreType(), {this, [result](int code) { *result = code; }});
    while (*result == -1) co_await engine::EndOfFrame();
    onRequestResult(*result);
}

engine::Coroutine AuthHub::CreateAccount(std::string uuid, Handler<const std::string&, int> next) {
    const auto result = std::make_shared<int>(0);
    co_await WaitForCreateAccount(uuid, {this, [result](int code) { *result = code; }});
    next(uuid, *result);
}

void AuthHub::ReqLogin(const std::string& uid, Handler<const ANS_LOGIN_AUTH&> onLoginResponse) {
    this->onLoginResponse = std::move(onLoginResponse);
    REQ_LOGIN_AUTH request;
    request.UUID = uid;
    request.DI = ThisDevice();
    Manager::Request<ANS_LOGIN_AUTH>(eHubType::auth, request, {this, &AuthHub::OnLogin});
}

void AuthHub::OnLogin(const ANS_LOGIN_AUTH& answer) {
    const std::string code = std::to_string(answer.RS);
    if (answer.RS != 0) QivLog::LogError("ResLogin fail. result : " + code);
    if (IsLockedOut(answer.RS))
        PopupManager::ShowCommonPopup(ePopupType::OneButton, 100962, "Auth Login error : " + code, &Quit, {});
    else
        onLoginResponse(answer);
}

void AuthHub::ReqGameChannelList(Handler<const Channels&> onChannelListResponse) {
    this->onChannelListResponse = std::move(onChannelListResponse);
    const auto answered = [this](const ANS_GAME_CHANNEL_LIST& answer) {
        if (answer.RS != 0)
            QivLog::LogError("ResGameChannelList fail. result : " + std::to_string(answer.RS));
        this->onChannelListResponse(answer.RS == 0 ? answer.ChList : Channels());
    };
    Manager::Request<ANS_GAME_CHANNEL_LIST>(eHubType::auth, REQ_GAME_CHANNEL_LIST(), {this, answered});
}

// ---- the publisher's accounts ----

void AuthHub::ReqXjSocialAuth(const REQ_XJ_SOCIAL_AUTH& request, Handler<const ANS_XJ_SOCIAL_AUTH&> answer) {
    Ask(*this, request, onXjAuthRes, std::move(answer));
}
void AuthHub::ReqXjAppleAuth(const REQ_XJ_APPLE_AUTH& request, Handler<const ANS_XJ_APPLE_AUTH&> answer) {
    Ask(*this, request, onXjAppleAuthRes, std::move(answer));
}
void AuthHub::ReqAppleVerify(const REQ_XJ_APPLE_VERIFY& request, Handler<const ANS_XJ_APPLE_VERIFY&> answer) {
    Ask(*this, request, onXjAppleVerify, std::move(answer));
}
void AuthHub::ReqBindUserInfo(const REQ_XJ_BIND_USER_INFO& request,
                              Handler<const ANS_XJ_BIND_USER_INFO&> answer) {
    Ask(*this, request, onXjBindUserInfo, std::move(answer));
}
void AuthHub::ReqAuthEnter(const REQ_XJ_AUTH_ENTER& request, Handler<const ANS_XJ_AUTH_ENTER&> answer) {
    Ask(*this, request, onXjAuthEnter, std::move(answer));
}
void AuthHub::ReqSetNick(const REQ_XJ_SET_NICKNAME& request, Handler<const ANS_XJ_SET_NICKNAME&> answer) {
    Ask(*this, request, onXjSetNick, std::move(answer));
}

// ---- guests ----

void AuthHub::HasGuestAcnt(const REQ_CHECK_EXIST_GUEST& request,
                           Handler<const ANS_CHECK_EXIST_GUEST&> answer) {
    Manager::Request<ANS_CHECK_EXIST_GUEST>(eHubType::auth, request, std::move(answer));
}
void AuthHub::CreateGuestAcnt(const REQ_CREATE_GUEST& request, Handler<const ANS_CREATE_GUEST&> answer) {
    Manager::Request<ANS_CREATE_GUEST>(eHubType::auth, request, std::move(answer));
}
void AuthHub::ReqGuestLogin(const REQ_GUEST_LOGIN& request, Handler<const ANS_GUEST_LOGIN&> answer) {
    Manager::Request<ANS_GUEST_LOGIN>(eHubType::auth, request, std::move(answer));
}

}  // namespace QivSignalR
