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

constexpr int kAccountTitle = 100962;  // "Account"

// Describes this device. The platform code provides these fields as JSON.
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

// Copies the platform's description of the device into the form that the server expects.
USER_DEVICE_INFO ToDeviceInfo(const DeviceSpec& spec) {
    USER_DEVICE_INFO info;
    info.SetDeviceId(spec.UDID);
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

// Describes this device for the login, whose request has to contain it. All texts are empty if the platform
// gives no description.
USER_DEVICE_INFO GetDeviceInfo() {
    const auto* platform = PlatformDependency::Elements::nativeProxy();
    if (!platform) return {};
    const auto deviceJson = platform->GetDeviceDataJson();
    const auto device = ReadAnswer<DeviceData>(deviceJson);
    return ToDeviceInfo(device.deviceSpec);
}

// Returns the number that the server uses for the app store from which the game was installed.
int GetStoreType() {
    constexpr int kOtherStore = 0, kOneStore = 1, kPlayStore = 3;
    const auto* device = PlatformDependency::Elements::nativeProxy();
    const std::string storeName = device ? device->GetStoreName() : "";
    if (storeName == "onestore") return kOneStore;
    if (storeName == "playstore") return kPlayStore;
    return kOtherStore;
}

// Returns whether the server has refused the login because the account can't be used any more.
bool IsAccountClosed(int resultCode) {
    return resultCode == eRtn_User_Account_Block || resultCode == eRtn_User_Account_Not_Using ||
           resultCode == eRtn_User_Account_Withdrawal;
}

void QuitGame() {
    if (const auto client = ::Define::QivClient()) client->QuitGame();
}

// Sends a request of the auth hub. `storedCallback` is the member of the hub that keeps the callback for this
// kind of request. If a request is repeated before its answer, the new callback receives both answers.
template <class Answer, class Message>
void SendRequest(AuthHub& hub, const Message& request, engine::Handler<const Answer&>& storedCallback,
                 engine::Handler<const Answer&> onAnswer) {
    storedCallback = std::move(onAnswer);
    const auto callStored = [&storedCallback](const Answer& answer) { storedCallback(answer); };
    Manager::Request<Answer>(eHubType::auth, request, {&hub, callStored});
}

}  // namespace

AuthHub& AuthHub::Instance() { return static_cast<AuthHub&>(*Manager::GetHub(eHubType::auth)); }

// Connects to the auth server. The connection's query contains the player's language, and a hash of the
// device's id.
void AuthHub::Connecting(Handler<> onConnected) {
    const std::string language = ServiceManager::Instance().GetStringTableSuffix();
    const std::string deviceHash = engine::HashHex("auth " + engine::Application::Instance().DeviceId());
    Manager::Connect(eConnectAddressType::auth, {eHubType::auth}, std::move(onConnected), {},
                     &EndSessionAfterConnectionLoss, &ShowConnectionError,
                     {{"lang", language}, {"udid", deviceHash}});
}

// Connects the messages that the auth server sends by itself with the functions that handle them.
void AuthHub::SyncMethodOn() { BindPushHandlers(*this, eHubType::auth); }

// ---- accounts that belong to a device ----

// Asks the server whether this device has an account. `onHasAccount` isn't called if the request fails.
void AuthHub::RequestIsExistsAccount(const std::string& deviceId, Handler<int> onResultCode,
                                     Handler<bool> onHasAccount) {
    onRequestResult = std::move(onResultCode);
    onNewDeviceResult = std::move(onHasAccount);
    REQ_IS_EXISTED_ACCOUNT request;
    request.SetDeviceId(deviceId);
    const auto onAnswer = [this](const ANS_IS_EXISTED_ACCOUNT& answer) {
        const int resultCode = answer.ResultCode();
        if (resultCode == 0) onNewDeviceResult(/*hasAccount=*/answer.existed);
        onRequestResult(resultCode);
    };
    Manager::Request<ANS_IS_EXISTED_ACCOUNT>(eHubType::auth, request, {this, onAnswer});
}

namespace {

// Returns the result code of a request for a nickname. The server can refuse the name in two ways: by a
// result code, or by a flag alone. In the second case the result is kNoAnswer, because callers expect a code
// for every failure.
int NicknameResult(const ANS_SET_NICK& answer) {
    const int resultCode = answer.ResultCode();
    const bool isAccepted = answer.IsAccepted();
    if (!isAccepted)
        QivLog::LogError("[ ResponseSetNickName ] failed to set nickname");
    else if (resultCode != 0)
        QivLog::LogError("[ ResponseSetNickName ] duplicate nickname");
    const bool isRefusedWithoutCode = !isAccepted && resultCode == 0;
    return isRefusedWithoutCode ? kNoAnswer : resultCode;
}

}  // namespace

// Chooses the account's nickname. `onResult` receives the result code, 0 for success.
void AuthHub::RequestSetNickName(const std::string& deviceId, const std::string& nickname,
                                 Handler<int> onResult) {
    onRequestResult = std::move(onResult);
    MyInfo::Instance().NickName = nickname;  // the caller clears it if the server refuses
    REQ_SET_NICK request;
    request.SetDeviceId(deviceId);
    request.SetNickname(nickname);
    const auto onAnswer = [this](const ANS_SET_NICK& answer) { onRequestResult(NicknameResult(answer)); };
    Manager::Request<ANS_SET_NICK>(eHubType::auth, request, {this, onAnswer});
}

// Creates an account for this device. `userName` and `email` are those of the player's account at an outside
// provider, for example Facebook. Both are empty if there is no such account. `storeType` comes from
// GetStoreType(). `onResult` receives the server's result code, 0 for success.
void AuthHub::RequestCreateAccount(const std::string& deviceId, const std::string& userName,
                                   const std::string& email, int storeType, Handler<int> onResult) {
    onRequestResult = std::move(onResult);
    UserUniqueID = deviceId;
    REQ_AUTH_CREATE_ACCOUNT request;
    request.SetDeviceId(deviceId);
    request.StoreType = static_cast<std::uint8_t>(storeType);
    request.SetSocialInfo(userName, email);
    const auto onAnswer = [this](const ANS_AUTH_CREATE_ACCOUNT& answer) {
        onRequestResult(answer.ResultCode());
    };
    Manager::Request<ANS_AUTH_CREATE_ACCOUNT>(eHubType::auth, request, {this, onAnswer});
}

// Creates an account with the user name and the email address that the platform's login provides, and waits
// for the result.
engine::Coroutine AuthHub::WaitForCreateAccount(std::string deviceId, Handler<int> onResult) {
    constexpr int kPending = -1;
    const auto* login = PlatformDependency::Elements::login();
    const std::string userName = login ? login->GetUserName() : "", email = login ? login->GetEmail() : "";
    // The answer can arrive when this coroutine has been stopped already, so it needs its own memory.
    const auto result = std::make_shared<int>(kPending);
    RequestCreateAccount(deviceId, userName, email, GetStoreType(),
                         {this, [result](int code) { *result = code; }});
    while (*result == kPending) co_await engine::EndOfFrame();
    onResult(*result);
}

// Creates an account like WaitForCreateAccount, and also passes the device's id to the callback.
engine::Coroutine AuthHub::CreateAccount(std::string deviceId, Handler<const std::string&, int> onResult) {
    int resultCode = 0;
    co_await WaitForCreateAccount(deviceId, {this, [&resultCode](int code) { resultCode = code; }});
    onResult(deviceId, resultCode);
}

// Logs in to the account of this device.
void AuthHub::ReqLogin(const std::string& deviceId, Handler<const ANS_LOGIN_AUTH&> onAnswer) {
    onLoginResponse = std::move(onAnswer);
    REQ_LOGIN_AUTH request;
    request.SetDeviceId(deviceId);
    request.SetDevice(GetDeviceInfo());
    Manager::Request<ANS_LOGIN_AUTH>(eHubType::auth, request, {this, &AuthHub::OnLogin});
}

// The server has answered ReqLogin(): passes the answer on to the caller. If the account can't be used any
// more, the player can only quit the game.
void AuthHub::OnLogin(const ANS_LOGIN_AUTH& answer) {
    const int resultCode = answer.ResultCode();
    const std::string codeText = std::to_string(resultCode);
    if (resultCode != 0) QivLog::LogError("ResLogin fail. result : " + codeText);
    if (IsAccountClosed(resultCode))
        PopupManager::ShowCommonPopup(ePopupType::OneButton, kAccountTitle, "Auth Login error : " + codeText,
                                      &QuitGame, {});
    else
        onLoginResponse(answer);
}

// Asks for the list of channels. The callback receives an empty list if the request fails.
void AuthHub::ReqGameChannelList(Handler<const Channels&> onChannels) {
    onChannelListResponse = std::move(onChannels);
    const auto onAnswer = [this](const ANS_GAME_CHANNEL_LIST& answer) {
        const int resultCode = answer.ResultCode();
        if (resultCode != 0)
            QivLog::LogError("ResGameChannelList fail. result : " + std::to_string(resultCode));
        onChannelListResponse(resultCode == 0 ? answer.Channels() : Channels());
    };
    Manager::Request<ANS_GAME_CHANNEL_LIST>(eHubType::auth, REQ_GAME_CHANNEL_LIST(), {this, onAnswer});
}

// ---- accounts at the publisher, and at social networks ----

void AuthHub::ReqXjSocialAuth(const REQ_XJ_SOCIAL_AUTH& request,
                              Handler<const ANS_XJ_SOCIAL_AUTH&> onAnswer) {
    SendRequest(*this, request, onXjAuthRes, std::move(onAnswer));
}
void AuthHub::ReqXjAppleAuth(const REQ_XJ_APPLE_AUTH& request, Handler<const ANS_XJ_APPLE_AUTH&> onAnswer) {
    SendRequest(*this, request, onXjAppleAuthRes, std::move(onAnswer));
}
void AuthHub::ReqAppleVerify(const REQ_XJ_APPLE_VERIFY& request,
                             Handler<const ANS_XJ_APPLE_VERIFY&> onAnswer) {
    SendRequest(*this, request, onXjAppleVerify, std::move(onAnswer));
}
void AuthHub::ReqBindUserInfo(const REQ_XJ_BIND_USER_INFO& request,
                              Handler<const ANS_XJ_BIND_USER_INFO&> onAnswer) {
    SendRequest(*this, request, onXjBindUserInfo, std::move(onAnswer));
}
void AuthHub::ReqAuthEnter(const REQ_XJ_AUTH_ENTER& request, Handler<const ANS_XJ_AUTH_ENTER&> onAnswer) {
    SendRequest(*this, request, onXjAuthEnter, std::move(onAnswer));
}
void AuthHub::ReqSetNick(const REQ_XJ_SET_NICKNAME& request, Handler<const ANS_XJ_SET_NICKNAME&> onAnswer) {
    SendRequest(*this, request, onXjSetNick, std::move(onAnswer));
}

// ---- guest accounts ----

void AuthHub::HasGuestAcnt(const REQ_CHECK_EXIST_GUEST& request,
                           Handler<const ANS_CHECK_EXIST_GUEST&> onAnswer) {
    Manager::Request<ANS_CHECK_EXIST_GUEST>(eHubType::auth, request, std::move(onAnswer));
}
void AuthHub::CreateGuestAcnt(const REQ_CREATE_GUEST& request, Handler<const ANS_CREATE_GUEST&> onAnswer) {
    Manager::Request<ANS_CREATE_GUEST>(eHubType::auth, request, std::move(onAnswer));
}
void AuthHub::ReqGuestLogin(const REQ_GUEST_LOGIN& request, Handler<const ANS_GUEST_LOGIN&> onAnswer) {
    Manager::Request<ANS_GUEST_LOGIN>(eHubType::auth, request, std::move(onAnswer));
}

}  // namespace QivSignalR
