#include "client/login/generic/login_ui.h"

#include "client/core/ui/popup_manager.h"
#include "client/data/text_ids.h"
#include "client/login/login_checks.h"
#include "client/login/my_info.h"
#include "client/login/platform/platform_dependency.h"
#include "client/net/auth_hub.h"
#include "client/net/connection_popups.h"
#include "client/net/manager.h"
#include "client/net/protocol/auth_protocol.h"
#include "client/net/protocol/return_type.h"
#include "engine/application/application.h"
#include "engine/assets/settings.h"
#include "engine/scene/world.h"

using namespace engine;
using PlatformDependency::Elements;

namespace {

// Name of the device's setting that says whether the first login here was with a new account, which gets a
// gift, or with an existing one.
constexpr const char* kFirstLoginKey = "firstlogingift";
constexpr int kNewAccount = 0, kExistingAccount = 1;

void StoreFirstLogin(int value) {
    Settings::Instance().Set(kFirstLoginKey, value);
    Settings::Instance().Save();
}

std::string DeviceId() {
    const auto* device = Elements::nativeProxy();
    return device ? device->GetDeviceUDID() : Application::Instance().DeviceId();
}

}  // namespace

// ---- all screens ----

// Finds the popups for the terms and the nickname, and hides them until the login needs them. `routineRunner`
// is the scene's component that runs the login's coroutines.
LoginUI::LoginUI(const Ref<Login>& login, const Ref<Component>& routineRunner, const Ref<SceneObject>& uiRoot)
    : _login(login),
      _routineRunner(routineRunner),
      _uiRoot(uiRoot),
      _termsAndConditionsPopUp(World::current->Find<TermsAndConditionsPopUp>()),
      _nickNamePopup(World::current->Find<NickNamePopup>()) {
    if (_termsAndConditionsPopUp) _termsAndConditionsPopUp->Hide();
    if (_nickNamePopup) _nickNamePopup->Hide();
}

LoginUI::~LoginUI() {
    _coWaitingResponse.Stop();
    _coWaitForGoogleLogoutAndRelogin.Stop();
}

void LoginUI::ReplaceCoroutine(Coroutine routine) {
    _coWaitingResponse.Stop();
    if (_routineRunner) _coWaitingResponse = _routineRunner->RunCoroutine(std::move(routine));
}

// Signs the player in. Before that, a newer version of the app is offered, and the terms have to be accepted.
void LoginUI::StartLoginProcess(Handler<> OnLoginSuccess) {
    _onLoginSuccess = std::move(OnLoginSuccess);
    const Handler<> signIn{this, &LoginUI::StartLoginNextProcess};
    if (LoginChecks::ShowUpdatePopupIfOutdated(signIn)) return;
    if (TermsAndConditionsPopUp::IsAccepted() || !_termsAndConditionsPopUp)
        signIn();
    else
        _termsAndConditionsPopUp->Show(signIn);
}

// Handles the auth server's answer to the login. A new player chooses a nickname first; after a failure the
// login screen is shown again.
void LoginUI::OnLoginResponse(const QivServerCommon::AuthProtocol::ANS_LOGIN_AUTH& res) {
    const int resultCode = res.ResultCode();
    if (resultCode == eRtn_Account_Has_No_Nick) return SpawnNickNameUI();
    if (resultCode != eRtn_Success) return Show();

    // For a new account, CreateAccountSequence() has already stored this key.
    const bool isFirstLoginStored = Settings::Instance().Has(kFirstLoginKey);
    if (!isFirstLoginStored) StoreFirstLogin(kExistingAccount);
    StoreAccount(res);
    _onLoginSuccess();
    ReportLogin();
}

// Stores who plays, and the keys that later requests need.
void LoginUI::StoreAccount(const QivServerCommon::AuthProtocol::ANS_LOGIN_AUTH& answer) {
    auto& account = MyInfo::Instance();
    account.UKey = answer.UserKey();
    account.NickName = answer.Nickname();
    account.SKey = answer.SessionKey();  // needed to change to another channel
    account.DecKey = answer.DecKey;      // not used for anything
    account.HashKey = answer.HashKey;    // needed to enter the lobby
}

// Tells the services for analytics and push messages who plays.
void LoginUI::ReportLogin() const {
    if (auto* analytics = Elements::analytics()) {
        const char* const eventName = _login->_isGuest ? "LoginGuest" : "LoginGoogle";
        analytics->SendEventMessage(eventName, {{"NickName", MyInfo::Instance().NickName}});
    }
    if (auto* push = Elements::pushMessage()) push->SetupUserData();
}

// Shows the login screen, where the player chooses which account to create.
void LoginUI::CreateAccountSequence() {
    StoreFirstLogin(kNewAccount);
    Show();
}

// ---- the nickname ----

void LoginUI::SpawnNickNameUI() { _nickNamePopup->ShowCreatePopup({this, &LoginUI::SetupNickName}); }

void LoginUI::SetupNickName(const std::string& nickname) {
    QivSignalR::AuthHub::Instance().RequestSetNickName(_login->CurrUUID, nickname,
                                                       {this, &LoginUI::OnSetupNickName});
}

// Logs in again once the server has accepted the nickname. Otherwise the player can choose another one.
void LoginUI::OnSetupNickName(int resultCode) {
    if (resultCode == 0) {
        _nickNamePopup->OnClose();
        return _login->LoginToAuth();
    }
    MyInfo::Instance().NickName.clear();
    _nickNamePopup->ShowFailure(QivSignalR::ErrorTextId(resultCode, text_id::kNicknameRejected));
}

// ---- phones ----

MobileLoginUI::MobileLoginUI(const Ref<Login>& login, const Ref<Component>& routineRunner,
                             const Ref<SceneObject>& uiRoot)
    : LoginUI(login, routineRunner, uiRoot), _tweensLogin(uiRoot->FindAllInDescendants<Tween>()) {
    uiRoot->Child("social/Google_BT")->Get<Button>()->onClick.Set({this, &MobileLoginUI::OnClickSocialLogin});
    uiRoot->Child("guest/Sprite")->Get<Button>()->onClick.Set({this, &MobileLoginUI::OnClickGuestLogin});
}

// Hides the screen at once. Its animations are set to run backwards, which they do when the screen is shown
// again.
void MobileLoginUI::Hide() {
    for (const auto& tween : _tweensLogin) {
        tween->finished.Clear();
        tween->Restart(false);
    }
    LoginUI::Hide();
}

void MobileLoginUI::StartLoginNextProcess() { ReplaceCoroutine(_login->StartProcess(DeviceId())); }

// Creates a guest account, after a warning that it exists only on this device.
void MobileLoginUI::OnClickGuestLogin() {
    LoginUI::Hide();
    const auto onConfirmed = [this] { ReplaceCoroutine(_login->CreateAccountAsGuest(DeviceId())); };
    PopupManager::ShowCommonPopup(ePopupType::TwoButton, text_id::kNotice, text_id::kGuestAccountWarning,
                                  {this, onConfirmed}, {this, &MobileLoginUI::Show});
}

void MobileLoginUI::OnClickSocialLogin() {
    if (!Elements::login()) return OnClickGuestLogin();
    ReplaceCoroutine(_login->CreateAccountAsSocial());
}

void MobileLoginUI::FirebaseFaultedResignGoogle() {
    _coWaitForGoogleLogoutAndRelogin.Stop();
    _coWaitForGoogleLogoutAndRelogin = _routineRunner->RunCoroutine(coWaitForGoogleLogoutAndRelogin());
}

// Signs out at the provider, and signs in there again if that has succeeded.
Coroutine MobileLoginUI::coWaitForGoogleLogoutAndRelogin() {
    const auto result = std::make_shared<std::string>();
    if (auto* provider = Elements::login())
        co_await provider->SignOut({this, [result](const std::string& text) { *result = text; }});
    if (*result == "success") ReplaceCoroutine(_login->CreateAccountAsSocial());
}

// ---- desktops ----

PCLoginUI::PCLoginUI(const Ref<Login>& login, const Ref<Component>& routineRunner,
                     const Ref<SceneObject>& uiRoot)
    : LoginUI(login, routineRunner, uiRoot), _idInputText(uiRoot->Child("IDInput")->Get<TextInput>()) {
    _idInputText->text = uiRoot->Child("PWInput")->Get<TextInput>()->text = "";
    uiRoot->Child("logInButton")->Get<Button>()->onClick.Set({this, &PCLoginUI::OnLoginBtnClick});
}
