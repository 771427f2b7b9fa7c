#include "client/login/xj_login_scene.h"

#include "client/core/blackboard.h"
#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/qiv_log.h"
#include "client/core/scene_switcher.h"
#include "client/core/ui/message_manager.h"
#include "client/core/ui/popup_manager.h"
#include "client/data/bundle_patcher.h"
#include "client/data/qiv_data_loader.h"
#include "client/data/text_ids.h"
#include "client/items/events/notification_manager.h"
#include "client/login/login_checks.h"
#include "client/login/my_info.h"
#include "client/login/service_manager.h"
#include "client/net/auth_hub.h"
#include "client/net/connection_popups.h"
#include "client/net/manager.h"
#include "client/net/protocol/return_type.h"
#include "engine/application/application.h"
#include "engine/core/cipher.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;
using namespace QivServerCommon::AuthProtocol;
using QivSignalR::AuthHub;

FIELDS(XJLoginScene, void, _LoginUI, _xjLoginPopup, _xjRegisterPopup, _twLoading, _lbVersion, _lbPercent,
       _notificationManager)
REGISTER_COMPONENT(XJLoginScene)

namespace {

constexpr int kNewAccountWarning = 110143;  // "A new account begins from zero, with a new name. …"

// Whether the player has to choose an account, because he has logged out, or has logged in on another device.
bool MustChooseAccount() { return Blackboard::Instance().FromOption; }

// Makes a request that identifies the player by the device.
template <class Request>
Request DeviceRequest() {
    Request request;
    request.Platform = ANDROID;  // the same on all devices
    request.SetDeviceId(Application::Instance().DeviceId());
    return request;
}

}  // namespace

// ---- before signing in ----

// Begins the login. If there is a newer version of the app, the player is asked to update first. `_lbPercent`
// is the label that tells what the login is doing.
void XJLoginScene::OnStart() {
    NotificationManager::SetCurrent(_notificationManager);
    const auto& config = ServiceManager::Instance().platformConfig;
    _lbVersion->text = "Ver : " + config.Version + "_" + config.BuildVersion;
    _lbPercent->text = "";
    _tweenLoading = _twLoading->Get<AlphaTween>();
    if (!LoginChecks::ShowUpdatePopupIfOutdated({this, &XJLoginScene::CheckTerms})) CheckTerms();
}

// Asks the player to accept the terms, unless they were accepted on this device before.
void XJLoginScene::CheckTerms() {
    _termsAndConditionsPopUp = World::current->Find<TermsAndConditionsPopUp>();
    if (TermsAndConditionsPopUp::IsAccepted() || !_termsAndConditionsPopUp) return ConnectAuthHub();
    _termsAndConditionsPopUp->Hide();
    _termsAndConditionsPopUp->Show({this, &XJLoginScene::ConnectAuthHub});
}

// Connects to the auth server. A connection that is left from an earlier session is closed first.
void XJLoginScene::ConnectAuthHub() {
    using QivSignalR::Manager;
    ShowLoadingUI(/*show=*/true, /*isAutoClose=*/false);
    if (Manager::IsAlive(QivSignalR::eConnectAddressType::auth))
        Manager::Close(QivSignalR::eConnectAddressType::auth);
    const auto onConnected = [this] {
        BundlePatcher::RestartIfOutdated({this, &XJLoginScene::OnAuthHubConnected});
    };
    AuthHub::Connecting({this, onConnected});
}

// Begins to sign the player in. A player who has logged out chooses an account, and one whose last login was
// by e-mail has to enter the password. All others are signed in with the account of this device.
void XJLoginScene::OnAuthHubConnected() {
    ShowLoadingUI(/*show=*/false, /*isAutoClose=*/false);
    MyInfo::Instance().Initialize();
    CreatePopups();
    const bool usedEmailLogin = !XJLoginPopupImpl::LastEmail().empty();
    if (MustChooseAccount())
        ShowAccountChoice();
    else if (usedEmailLogin)
        ShowEmailLogin();
    else
        SignInAutomatically();
}

// Shows a button for each kind of account.
void XJLoginScene::ShowAccountChoice() {
    ShowLoginButtons();
    PrepareFacebook();
}

// Shows the popup for the e-mail address and password. The login buttons lie behind the popup, in case the
// player closes it.
void XJLoginScene::ShowEmailLogin() {
    ShowLoginButtons();
    OnClickXJLogin();  // opens the popup
    PrepareFacebook();
}

// Prepares Facebook's service, because its login button doesn't work without it.
void XJLoginScene::PrepareFacebook() {
    ReplaceCoroutine(PrepareProvider(eSignInAdapterEnum::facebook, /*replacesExisting=*/false));
}

// Signs in with Facebook if this device still has a Facebook session, otherwise with the device's guest
// account.
void XJLoginScene::SignInAutomatically() {
    SetLoginUIActivate(false);  // hides the login buttons
    const auto signInAsGuest = [this] { SignInAsGuest(/*hasChosenGuestLogin=*/false); };
    ReplaceCoroutine(CheckFacebookSignin({this, signInAsGuest}));
}

// Creates the code behind three parts of the layout: the login buttons, the popup to sign in at the
// publisher, and the form for a new account there.
void XJLoginScene::CreatePopups() {
    _loginUIImpl = Owned<LoginUIImpl>(new LoginUIImpl);
    _loginUIImpl->Init(this, _LoginUI);
    _xjLoginPopupUIImpl = Owned<XJLoginPopupImpl>(new XJLoginPopupImpl);
    _xjLoginPopupUIImpl->Init(this, _xjLoginPopup);
    _xjRegisterPopupUIImpl = Owned<XJRegisterPopupImpl>(new XJRegisterPopupImpl);
    _xjRegisterPopupUIImpl->Init(this, _xjRegisterPopup);
}

void XJLoginScene::OnFrame() {
    if (_xjLoginPopupUIImpl) _xjLoginPopupUIImpl->Update();
    if (_xjRegisterPopupUIImpl) _xjRegisterPopupUIImpl->Update();
    LoginChecks::UpdateEscapeKeyDown();
}

// Shows or hides the loading screen. With `isAutoClose` it disappears once its animation has finished.
void XJLoginScene::ShowLoadingUI(bool show, bool isAutoClose) {
    _twLoading->SetActive(show);
    if (!show || !_tweenLoading) return;
    _tweenLoading->finished.Clear();
    if (isAutoClose) _tweenLoading->finished.Set({this, [this] { _twLoading->SetActive(false); }});
    _tweenLoading->Restart();
}

// Shows or hides the login buttons.
void XJLoginScene::SetLoginUIActivate(bool activate) {
    if (!_loginUIImpl) return QivLog::LogError("[ XJLoginScene::SetLoginUIActivate] login ui is null.");
    if (!activate) return _loginUIImpl->Hide();
    _loginUIImpl->Show();
    _loginUIImpl->SetInteractable(true);
}

// A login has failed: tells the player so, and lets him choose again how to sign in.
void XJLoginScene::ShowLoginButtonsWithError() {
    ShowLoginButtons();
    MessageManager::ShowError(text_id::kConnectionFailed, MessageManager::kErrorSeconds);
}

// Starts a coroutine in place of the running one, so that two logins never run at once.
void XJLoginScene::ReplaceCoroutine(Coroutine routine) {
    _routine.Stop();
    _routine = RunCoroutine(std::move(routine));
}

// ---- guests ----

// The player wants to play as a guest: warns him first that a guest account exists only on this device.
void XJLoginScene::OnGuestLogin() {
    _loginUIImpl->SetInteractable(false);
    const auto onCancelled = [this] { _loginUIImpl->SetInteractable(true); };
    PopupManager::ShowCommonPopup(ePopupType::TwoButton, text_id::kNotice, text_id::kGuestAccountWarning,
                                  {this, &XJLoginScene::PlayAsGuest}, {this, onCancelled});
}

// Signs in with the device's guest account, or creates one. The server is asked for an existing account if it
// is likely that there is one: the player has logged out, or has closed the popup for the new account's
// nickname.
void XJLoginScene::PlayAsGuest() {
    // The key of a new account is stored before the player is asked for a nickname.
    const bool hasClosedNicknamePopup = !MyInfo::Instance().UKey.empty();
    const bool mayHaveAccount = MustChooseAccount() || hasClosedNicknamePopup;
    if (mayHaveAccount)
        SignInAsGuest(/*hasChosenGuestLogin=*/true);
    else
        CreateGuestAccount();
}

// Asks the server for the guest account of this device, and signs in with it. `hasChosenGuestLogin` is false
// if the client tries that by itself when it starts.
void XJLoginScene::SignInAsGuest(bool hasChosenGuestLogin) {
    const auto onAnswer = [this, hasChosenGuestLogin](const ANS_CHECK_EXIST_GUEST& answer) {
        OnGuestAccountAnswer(answer, hasChosenGuestLogin);
    };
    AuthHub::Instance().HasGuestAcnt(DeviceRequest<REQ_CHECK_EXIST_GUEST>(), {this, onAnswer});
}

// Signs in with the guest account of this device if it has one. Otherwise a player who has asked to be a
// guest gets a new account, and any other player the login buttons.
void XJLoginScene::OnGuestAccountAnswer(const ANS_CHECK_EXIST_GUEST& answer, bool hasChosenGuestLogin) {
    const int resultCode = answer.ResultCode();
    if (resultCode == eRtn_Success) {
        MyInfo::Instance().UKey = answer.UserKey();
        return ReqGuestLogin();
    }
    const bool isServerUnreachable = resultCode == QivSignalR::kNoAnswer;
    if (!hasChosenGuestLogin) return isServerUnreachable ? ShowLoginButtonsWithError() : ShowLoginButtons();
    const bool hasNoAccount = resultCode == eRtn_DB_Failed_Not_Exist_UDID;
    if (hasNoAccount) return CreateGuestAccount();
    ShowLoginButtonsWithError();
}

// Opens the form for a new account. A player who has played with the guest account of this device is warned
// first that the new account begins from zero.
void XJLoginScene::OnClickXJRegister() {
    _xjLoginPopupUIImpl->SetInteractable(false);
    const auto onAnswer = [this](const ANS_CHECK_EXIST_GUEST& answer) {
        _xjLoginPopupUIImpl->SetInteractable(true);
        const bool wasClosedMeanwhile = !_xjLoginPopup->IsActive();
        if (wasClosedMeanwhile) return;
        if (!HasUsedGuestAccount(answer)) return ShowRegisterPopup();
        PopupManager::ShowCommonPopup(ePopupType::TwoButton, text_id::kNotice, kNewAccountWarning,
                                      {this, &XJLoginScene::ShowRegisterPopup}, {});
    };
    AuthHub::Instance().HasGuestAcnt(DeviceRequest<REQ_CHECK_EXIST_GUEST>(), {this, onAnswer});
}

// Whether the player has played with the guest account of this device, according to the server's answer. An
// account without a nickname was never played with.
bool XJLoginScene::HasUsedGuestAccount(const ANS_CHECK_EXIST_GUEST& answer) const {
    const bool hasGuestAccount = answer.ResultCode() == eRtn_Success;
    const bool isLastAccount = answer.UserKey() == MyInfo::Instance().UKey;
    const bool isUnused = isLastAccount && _needsNickname;
    return hasGuestAccount && !isUnused;
}

namespace {

// Tells the player that the server can't be reached or is too busy, and then restarts the login.
void ShowAccountServerError(int result) {
    const int errorText =
        result == QivSignalR::kNoAnswer ? text_id::kServerUnreachable : text_id::kServerBusy;
    const auto restartLogin = [] { Define::QivClient()->ReturnToLogin(); };
    PopupManager::ShowCommonPopup(ePopupType::OneButton, text_id::kLoginTitle, errorText,
                                  {&*Define::QivClient(), restartLogin}, {});
}

}  // namespace

// Creates a guest account for this device, and signs in with it.
void XJLoginScene::CreateGuestAccount() {
    const auto onAnswer = [this](const ANS_CREATE_GUEST& answer) {
        const int resultCode = answer.ResultCode();
        if (resultCode == eRtn_Server_Closed_For_Check) return Define::QivClient()->MoveToServerCheckScene();
        if (resultCode != 0) return ShowAccountServerError(resultCode);
        MyInfo::Instance().UKey = answer.UserKey();
        ReqGuestLogin();
    };
    AuthHub::Instance().CreateGuestAcnt(DeviceRequest<REQ_CREATE_GUEST>(), {this, onAnswer});
}

// Signs in with the guest account of this device.
void XJLoginScene::ReqGuestLogin() {
    const auto onAnswer = [this](const ANS_GUEST_LOGIN& answer) {
        const int resultCode = answer.ResultCode();
        if (resultCode != 0) return ShowAccountServerError(resultCode);
        MyInfo::Instance().UKey = answer.UserKey();
        MyInfo::Instance().XjToken = answer.Token;
        EnterGame(GUEST);
    };
    AuthHub::Instance().ReqGuestLogin(DeviceRequest<REQ_GUEST_LOGIN>(), {this, onAnswer});
}

// ---- signed in ----

// Enters the game with the account that has just signed in. The buttons are disabled until the server
// answers, so that the player can't sign in twice.
void XJLoginScene::EnterGame(eProviderType loginType) {
    _loginUIImpl->SetInteractable(false);
    _xjLoginPopupUIImpl->SetInteractable(false);
    Blackboard::Instance().LastLoginType = loginType;
    AuthHub::Instance().ReqAuthEnter(REQ_XJ_AUTH_ENTER(), {this, &XJLoginScene::OnEnterAnswer});
}

// The server has answered EnterGame(): a new player chooses a nickname, others get the list of channels.
// After an error, the login buttons appear again.
void XJLoginScene::OnEnterAnswer(const ANS_XJ_AUTH_ENTER& answer) {
    _xjLoginPopupUIImpl->SetInteractable(true);   // EnterGame() has locked the popup
    MyInfo::Instance().HashKey = answer.HashKey;  // needed to enter the lobby
    const int resultCode = answer.ResultCode();
    _needsNickname = resultCode == eRtn_Account_Has_No_Nick;
    const bool isAccepted = resultCode == eRtn_Success || _needsNickname;
    if (!isAccepted) {
        QivLog::LogError(Format("[ XJLoginScene::ResEnterAuth] fail code : {0}", resultCode));
        return ShowLoginButtonsWithError();
    }
    CloseLoginPopups();
    if (_needsNickname) return AskForNickname();
    MyInfo::Instance().NickName = answer.Nickname();
    FetchChannels();
}

// Asks a new player for a nickname, and sends it to the server.
void XJLoginScene::AskForNickname() { _loginUIImpl->SpawnNickNameUI({this, &XJLoginScene::SendNickname}); }

// The login was accepted: its popups aren't needed any more, and the e-mail address can be remembered.
void XJLoginScene::CloseLoginPopups() {
    SaveEmailForNextLogin();
    _xjLoginPopupUIImpl->SetActive(false);
    _xjRegisterPopupUIImpl->SetActive(false);
}

// Remembers the e-mail address with which the player has signed in. After another kind of login, no address
// is stored, because the next start asks for the password of a stored address.
void XJLoginScene::SaveEmailForNextLogin() const {
    const bool usedEmailLogin = Blackboard::Instance().LastLoginType == XJ;  // the publisher's account
    XJLoginPopupImpl::SaveLastEmail(usedEmailLogin ? _email : "");
}

// Sends a new player's nickname to the server. If the name is refused, the player can choose another one.
void XJLoginScene::SendNickname(const std::string& nickname) {
    REQ_XJ_SET_NICKNAME request;
    request.SetNickname(nickname);
    const auto onAnswer = [this, nickname](const ANS_XJ_SET_NICKNAME& answer) {
        const int resultCode = answer.ResultCode();
        const bool isAccepted = resultCode == eRtn_Success;
        if (isAccepted)
            ContinueLoginAs(nickname);
        else
            ShowNicknameError(resultCode);
    };
    AuthHub::Instance().ReqSetNick(request, {this, onAnswer});
}

// The server has accepted a new player's nickname: goes on with the choice of a channel.
void XJLoginScene::ContinueLoginAs(const std::string& nickname) {
    MyInfo::Instance().NickName = nickname;
    _needsNickname = false;
    _loginUIImpl->HideNicknameUI();
    FetchChannels();
}

void XJLoginScene::ShowNicknameError(int resultCode) {
    const int errorText = QivSignalR::ErrorTextId(resultCode, text_id::kNicknameRejected);
    _loginUIImpl->SetNicknameFail(errorText);
}

void XJLoginScene::FetchChannels() {
    AuthHub::Instance().ReqGameChannelList({this, &XJLoginScene::OnChannelList});
}

// The login has succeeded: saves the player's language and region, and continues with the channel scene once
// the content is loaded.
void XJLoginScene::OnChannelList(const std::vector<ChannelInfo>& list) {
    if (list.empty()) return ShowLoginButtonsWithError();
    const auto& service = ServiceManager::Instance();
    service.localizing.SaveUserLocalizeInfomation();
    service.SaveRegionData();
    Blackboard::Instance().FromOption = false;  // the player isn't logged out any more
    ChannelListManager::Instance().SetChannelList(list);
    SetLoginUIActivate(false);
    _lbPercent->text = UILabelEx::GetString(text_id::kPreparing);
    ReplaceCoroutine(WaitforDownload());
}

// Waits until all content is downloaded, and continues with the channel scene.
Coroutine XJLoginScene::WaitforDownload() {
    _lbPercent->text = UILabelEx::GetString(text_id::kLoading);
    while (Define::QivDataLoader()->IsDownloading()) co_await NextFrame();
    _lbPercent->text = UILabelEx::GetString(text_id::kEnteringLobby);
    Define::QivClient()->SceneSwitcher()->SwitchScene(eSceneName::channelscene_new);
}

// ---- encryption ----

namespace {

const std::string kInitVector(16, '\0');

}  // namespace

std::string XJLoginScene::AES256Enc(const std::string& Input, const std::string& key) {
    return EncryptAes(Input, key, kInitVector);
}
std::string XJLoginScene::AES256Dec(const std::string& Input, const std::string& key) {
    return DecryptAes(FromBase64(Input), key, kInitVector);
}
