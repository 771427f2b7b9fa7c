// The part of the login scene that signs in with an account of the publisher, of Facebook or of Apple.
#include "client/core/qiv_log.h"
#include "client/core/ui/message_manager.h"
#include "client/core/ui/popup_manager.h"
#include "client/data/text_ids.h"
#include "client/login/my_info.h"
#include "client/login/platform/facebook_sign_in_adapter.h"
#include "client/login/xj_login_scene.h"
#include "client/net/auth_hub.h"
#include "client/net/connection_popups.h"
#include "client/net/manager.h"
#include "client/net/protocol/return_type.h"
#include "engine/core/text.h"

using namespace engine;
using namespace QivServerCommon::AuthProtocol;
using PlatformDependency::Elements;
using QivSignalR::AuthHub;

namespace {

constexpr int kLoginFailed = 101144;
constexpr int kNoAccountWithEmail = 101145;
constexpr int kWrongEmailOrPassword = 101146;
constexpr int kEmailHasAccount = 101148;
constexpr int kNicknameTaken = 101149;  // "The account could not be created. Please choose another …"
constexpr int kPasswordTooLong = 110142;

constexpr auto kPublisherAccount = XJ;  // the publisher's kind of account
constexpr auto kPlatform = ANDROID;     // the servers get the same value from all devices

// Result codes in the answers of the publisher's service.
constexpr int kAccepted = SUCCESS, kBirthdayMissing = BIND_BIRTHDAY,
              kBadCredentials = INVALID_EMAIL_OR_PASSWORD;

// The sign-in service of the outside provider that is in use, for example Facebook. Can be null.
auto* LoginProvider() { return Elements::login(); }

void ShowPopup(const PopupText& title, const PopupText& text) {
    PopupManager::ShowCommonPopup(ePopupType::OneButton, title, text, {}, {});
}

// Tells the player why the login to the publisher's account has failed.
void ShowLoginError(const ANS_XJ_AUTH& answer) {
    const int resultCode = answer.ResultCode(), publisherCode = answer.XjCode;
    QivLog::LogError(Format("[ XJLoginScene::ResXjAuth] fail code : {0}", resultCode));
    const bool wasRefusedByPublisher = resultCode == eRtn_Velmarsh_Error;
    if (wasRefusedByPublisher) {
        if (publisherCode == INIT_VALUE) return ShowPopup(kLoginFailed, "Unknown Error");
        if (publisherCode == kBadCredentials) return ShowPopup(kLoginFailed, kWrongEmailOrPassword);
        if (publisherCode == NOT_EXIST_USER) return ShowPopup(kLoginFailed, kNoAccountWithEmail);
    }
    MessageManager::ShowError(text_id::kConnectionFailed, MessageManager::kErrorSeconds);
}

// Returns the id of the text that says which input of the registration form is wrong, or 0 if none is.
int RegistrationErrorTextId(int result) {
    switch (result) {
        case eRtn_DB_ALREADY_EXISTED_ACCOUNT:
            return kEmailHasAccount;
        case eRtn_DB_NickName_is_Duplicate:
            return kNicknameTaken;
        case eRtn_NameInvalid:
            return text_id::kNicknameNotAllowed;
        case eRtn_Req_Not_Exist_Email:
            return text_id::kInvalidEmail;
        case eRtn_Req_Invalid_Password:
            return kPasswordTooLong;  // the form itself refuses passwords that are too short
        default:
            return 0;
    }
}

// Makes the request to create an account with an email address and a password.
REQ_XJ_REGISTER MakeRegistration(const std::string& email, const std::string& password,
                                 const std::string& nickname, const std::string& birthday,
                                 int wantsNewsletter) {
    REQ_XJ_REGISTER request;
    request.Email = email;
    request.SetPassword(password);
    request.SetNickname(nickname);
    request.Birthday = birthday;
    request.Newsletter = wantsNewsletter;
    request.Platform = kPlatform;
    return request;
}

// Returns whether the publisher has accepted the player's birthday. If the server hasn't answered, the
// publisher's result code must be ignored, because its default value is kAccepted.
bool IsBirthdayAccepted(const ANS_XJ_BIND_USER_INFO& answer) {
    const int resultCode = answer.ResultCode(), publisherCode = answer.XjCode;
    const bool hasAnswered = resultCode != QivSignalR::kNoAnswer;
    return hasAnswered && publisherCode == kAccepted;
}

}  // namespace

// Stores the keys that identify the account in later requests.
template <class Answer>
void XJLoginScene::StoreAccountKeys(const Answer& answer) {
    auto& account = MyInfo::Instance();
    account.UKey = answer.UserKey();
    account.XjToken = answer.XjToken;      // the publisher's access token
    account.XjExpireIn = answer.XjExpire;  // seconds that the token is valid
}

// ---- the publisher's accounts ----

void XJLoginScene::OnClickXJLogin() { _xjLoginPopupUIImpl->SetActive(true); }

// Opens the form for a new account, with the address that the player has entered in the login popup.
void XJLoginScene::ShowRegisterPopup() {
    _xjRegisterPopupUIImpl->SetActive(true);
    _xjRegisterPopupUIImpl->SetEmail(_xjLoginPopupUIImpl->NewEmail());
    _xjLoginPopupUIImpl->SetActive(false);
}

// Closes the form for a new account, and returns to the login popup.
void XJLoginScene::HideRegisterPopup() {
    _xjRegisterPopupUIImpl->SetActive(false);
    _xjLoginPopupUIImpl->SetActive(true);
}

// Signs in to the player's account at the publisher, which the code calls XJ.
void XJLoginScene::ReqXjAuth(const std::string& email, const std::string& password) {
    _email = email;  // the next login offers this address again
    REQ_XJ_AUTH request;
    request.Platform = kPlatform;
    request.Email = email;
    request.SetPassword(password);
    QivSignalR::Manager::Request<ANS_XJ_AUTH>(QivSignalR::eHubType::auth, request,
                                              {this, &XJLoginScene::OnLoginAnswer},
                                              QivSignalR::Manager::kBlockInput);
}

// The game's server has answered ReqXjAuth(). If it reports no error itself, the publisher's result code
// tells whether the login has succeeded.
void XJLoginScene::OnLoginAnswer(const ANS_XJ_AUTH& answer) {
    _xjLoginPopupUIImpl->SetInteractable(true);  // the popup was locked during the request
    const int resultCode = answer.ResultCode(), publisherCode = answer.XjCode;
    if (resultCode != eRtn_Success) {
        _xjLoginPopupUIImpl->FocusPassword();
        return ShowLoginError(answer);
    }
    StoreAccountKeys(answer);
    OnPublisherAnswer(publisherCode);
}

// Enters the game if the publisher has accepted the e-mail address and password. If the publisher asks for
// the birthday, it is sent first.
void XJLoginScene::OnPublisherAnswer(int publisherCode) {
    switch (publisherCode) {
        case kAccepted:
            return EnterGame(kPublisherAccount);
        case kBirthdayMissing:
            QivLog::LogError("[ XJLoginScene::ResXjAuth] bind birthday.");
            return SendBirthdayAndEnterGame(kPublisherAccount);
        case kBadCredentials:
            return _xjLoginPopupUIImpl->SetInputValue("", "");  // empties the inputs, without a message
        default:
            QivLog::LogError(Format("[ XJLoginScene::ResXjAuth] fail code : {0}", publisherCode));
            ShowLoginButtonsWithError();
    }
}

// Creates an account at the publisher, which the code calls XJ. `birthday` is written as "19991231", and
// `wantsNewsletter` is 1 for yes or 0 for no.
void XJLoginScene::ReqXjRegister(const std::string& email, const std::string& password,
                                 const std::string& nickname, const std::string& birthday,
                                 int wantsNewsletter) {
    _email = email;  // the next login offers this address again
    const auto registration = MakeRegistration(email, password, nickname, birthday, wantsNewsletter);
    QivSignalR::Manager::Request<ANS_XJ_REGISTER>(QivSignalR::eHubType::auth, registration,
                                                  {this, &XJLoginScene::OnRegistrationAnswer},
                                                  QivSignalR::Manager::kBlockInput);
}

namespace {

// The game's server has created an account, but the publisher has refused it.
void ShowPublisherRefusal(const ANS_XJ_REGISTER& answer) {
    const int publisherCode = answer.XjCode;
    QivLog::LogError(Format("[ XJLoginScene::ResXjRegister] fail code : {0} + reason : {1}", publisherCode,
                            answer.DebugMsg));
    MessageManager::ShowError(text_id::kConnectionFailed, MessageManager::kErrorSeconds);
}

}  // namespace

// Enters the game with the new account, unless the game's server or the publisher has refused it.
void XJLoginScene::OnRegistrationAnswer(const ANS_XJ_REGISTER& answer) {
    _xjRegisterPopupUIImpl->SetInteractable(true);  // the form was locked during the request
    const int resultCode = answer.ResultCode(), publisherCode = answer.XjCode;
    if (resultCode != eRtn_Success) return OnRegistrationRefused(resultCode);
    StoreAccountKeys(answer);
    if (publisherCode != kAccepted) return ShowPublisherRefusal(answer);
    HideRegisterPopup();
    EnterGame(kPublisherAccount);
}

// Tells the player why the account wasn't created. If the e-mail address belongs to an account already, the
// player is led to the login popup.
void XJLoginScene::OnRegistrationRefused(int result) {
    QivLog::LogError(Format("[ XJLoginScene::ResXjRegister ] fail rs : {0}", result));
    const int inputError = RegistrationErrorTextId(result);
    if (inputError == 0) {
        const int errorText = QivSignalR::ErrorTextId(result, text_id::kServerBusy);
        MessageManager::ShowError(errorText, MessageManager::kErrorSeconds);
        return;
    }
    if (result == eRtn_DB_ALREADY_EXISTED_ACCOUNT) HideRegisterPopup();
    ShowPopup(text_id::kAccountNotice, inputError);
}

// ---- Facebook ----

// Prepares the sign-in service of an outside provider. With `replacesExisting`, it replaces the present one,
// which may belong to another provider.
Coroutine XJLoginScene::PrepareProvider(eSignInAdapterEnum provider, bool replacesExisting) {
    co_await Elements::InitLogin(provider, replacesExisting);
}

// Signs the player in with Facebook if this device still has a Facebook session. Otherwise runs
// `ifNoSession`.
Coroutine XJLoginScene::CheckFacebookSignin(Handler<> ifNoSession) {
    co_await PrepareProvider(eSignInAdapterEnum::facebook, /*replacesExisting=*/true);
    const auto* provider = LoginProvider();
    if (!provider) {
        QivLog::LogError("[ XJLoginScene::CheckFacebookSignin] login elem. init first.");
        ShowLoginButtons();
    } else if (provider->IsSignIn()) {
        RequestFacebookMe();
    } else {
        ifNoSession();
    }
}

void XJLoginScene::OnClickFacebookLogin() {
    SetLoginUIActivate(false);
    SignInWithFacebook();
}

// Lets the player sign in on Facebook's own page. A session that still exists is used without asking.
void XJLoginScene::SignInWithFacebook() {
    auto* provider = LoginProvider();
    if (!provider) {
        QivLog::LogError("[ XJLoginScene::FacebookSignin] login elem. init first.");
        return ShowLoginButtonsWithError();
    }
    // A service that was never prepared can only report a failure, and does so at once.
    if (provider->GetAdapterType() == eSignInAdapterEnum::none)
        return provider->SignIn({this, &XJLoginScene::OnSignInRes});
    const auto signIn = [this] { LoginProvider()->SignIn({this, &XJLoginScene::OnSignInRes}); };
    ReplaceCoroutine(CheckFacebookSignin({this, signIn}));
}

// Facebook's answer: whether the player is signed in. Without Facebook's library the answer is always no.
void XJLoginScene::OnSignInRes(bool isSignin) {
    _routine.Stop();
    if (isSignin) return LogInWithFacebookToken();
    const bool hasFacebook = PlatformDependency::FacebookLibrary::Instance();
    if (hasFacebook) return ShowLoginButtonsWithError();
    ShowLoginButtons();
    MessageManager::ShowError(text_id::kNotAvailableOnDevice, MessageManager::kErrorSeconds);
}

// Reads the player's Facebook profile, which holds the e-mail address that the server needs. Facebook calls
// the player's own profile "me".
void XJLoginScene::RequestFacebookMe() {
    if (auto* provider = LoginProvider())
        provider->CallME({this, &XJLoginScene::ResponseFacebookMe});
    else
        QivLog::LogError("[ XJLoginScene::RequestFacebookMe] login elem. init first.");
}

// Signs in at the game's server once the player's Facebook profile is read.
void XJLoginScene::ResponseFacebookMe(bool isDone) {
    if (isDone) return LogInWithFacebookToken();
    QivLog::LogError("[ XJLoginScene::ResponseFacebookMe] /me fail.");
    ShowLoginButtonsWithError();
}

// Signs in at the game's server with Facebook's access token, which proves that the player has signed in at
// Facebook.
void XJLoginScene::LogInWithFacebookToken() {
    const auto* facebook = LoginProvider();
    if (!facebook) return QivLog::LogError("[ XJLoginScene::ReqSocialAuth] login elem is null.");
    REQ_XJ_SOCIAL_AUTH request;
    request.Platform = kPlatform;
    request.Provider = FACEBOOK;
    request.AccessToken = facebook->GetAccessToken();
    request.Email = facebook->GetEmail();
    const auto onAnswer = [this](const ANS_XJ_SOCIAL_AUTH& answer) { OnProviderAnswer(answer, FACEBOOK); };
    AuthHub::Instance().ReqXjSocialAuth(request, {this, onAnswer});
}

// The server has answered a login with an outside provider's account: enters the game, or shows an error. If
// the publisher has no birthday for the account yet, the birthday is sent first. The game's server can report
// that case as an error, too, so the publisher's code is checked first.
template <class Answer>
void XJLoginScene::OnProviderAnswer(const Answer& answer, eProviderType type) {
    const int resultCode = answer.ResultCode(), publisherCode = answer.XjCode;
    if (publisherCode == kBirthdayMissing) {
        StoreAccountKeys(answer);
        return SendBirthdayAndEnterGame(type);
    }
    if (resultCode == 0) StoreAccountKeys(answer);
    if (resultCode == 0 && publisherCode == kAccepted) return EnterGame(type);
    const char* const request = type == FACEBOOK ? "ResSocialAuth" : "ResXjAppleAuth";
    const int failCode = resultCode != 0 ? resultCode : publisherCode;
    QivLog::LogError(Format("[ XJLoginScene::{0}] fail code : {1}", request, failCode));
    ShowLoginButtonsWithError();
}

// ---- Apple ----

void XJLoginScene::OnClickAppleLogin() {
    SetLoginUIActivate(false);
    ReplaceCoroutine(AppleSignin());
}

// Prepares Apple's sign-in service in place of Facebook's, and lets the player sign in there.
Coroutine XJLoginScene::AppleSignin() {
    co_await PrepareProvider(eSignInAdapterEnum::apple, /*replacesExisting=*/true);
    if (auto* provider = LoginProvider()) {
        provider->SignIn({this, &XJLoginScene::OnSignInResApple});
    } else {
        QivLog::LogError("[ XJLoginScene::AppleSignin] login elem. init first.");
        ShowLoginButtonsWithError();
    }
}

// Apple's answer: whether the player is signed in.
void XJLoginScene::OnSignInResApple(bool isSignin) {
    _routine.Stop();
    if (isSignin) return VerifyAppleToken();
    ShowLoginButtons();
    MessageManager::ShowError(text_id::kNotAvailableOnDevice, MessageManager::kErrorSeconds);
}

// Lets the game's server verify Apple's access token.
void XJLoginScene::VerifyAppleToken() {
    const auto* apple = LoginProvider();
    if (!apple) return;
    REQ_XJ_APPLE_VERIFY request;
    request.AccessToken = apple->GetAccessToken();
    AuthHub::Instance().ReqAppleVerify(request, {this, &XJLoginScene::OnAppleTokenVerified});
}

// Signs in with the Apple account if the server has verified it. The answer contains the account's e-mail
// address.
void XJLoginScene::OnAppleTokenVerified(const ANS_XJ_APPLE_VERIFY& answer) {
    const bool isVerified = answer.ResultCode() == eRtn_Success;
    auto* apple = LoginProvider();
    if (!isVerified || !apple) return ShowLoginButtonsWithError();
    apple->SetEmail(answer.Email);
    LogInWithAppleAccount(*apple);
}

// Signs in at the game's server with the verified Apple account.
void XJLoginScene::LogInWithAppleAccount(const PlatformDependency::ILogin& apple) {
    REQ_XJ_APPLE_AUTH request;
    request.Platform = kPlatform;
    request.AppleUid = apple.GetAccountUUID();
    request.Email = apple.GetEmail();
    const auto onAnswer = [this](const ANS_XJ_APPLE_AUTH& answer) { OnProviderAnswer(answer, APPLE); };
    AuthHub::Instance().ReqXjAppleAuth(request, {this, onAnswer});
}

// ---- the birthday ----

// Sends the player's birthday, which the publisher requires of every account, and then enters the game.
void XJLoginScene::SendBirthdayAndEnterGame(eProviderType loginType) {
    const auto* provider = LoginProvider();
    if (!provider) {
        QivLog::LogError("[ XJLoginScene::ReqBindUserInfo] login elem is null.");
        return ShowLoginButtonsWithError();
    }
    _bindUserType = loginType;  // the kind of account that enters the game afterwards
    SendBirthday(provider->GetBirthDay());
}

// Sends a birthday like "19991231" to the publisher, and enters the game once the publisher has accepted it.
void XJLoginScene::SendBirthday(const std::string& birthday) {
    constexpr int kWantsNewsletter = 1;  // this login has no check box for it
    REQ_XJ_BIND_USER_INFO request;
    request.XjToken = MyInfo::Instance().XjToken;
    request.Birthday = birthday;
    request.Newsletter = kWantsNewsletter;
    const auto onAnswer = [this](const ANS_XJ_BIND_USER_INFO& answer) {
        if (IsBirthdayAccepted(answer)) return EnterGame(_bindUserType);
        const int publisherCode = answer.XjCode;
        QivLog::LogError(Format("[ XJLoginScene::ResBindUserInfo] fail code : {0}", publisherCode));
        ShowLoginButtonsWithError();
    };
    AuthHub::Instance().ReqBindUserInfo(request, {this, onAnswer});
}
