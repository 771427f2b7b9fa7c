// Signing in with an account of the publisher or of an outside provider.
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

constexpr int kBadAddress = 110133, kNotHere = 110141, kLongPassword = 110142, kInTrouble = 110739;

void Popup(const PopupText& title, const PopupText& text) {
    PopupManager::ShowCommonPopup(ePopupType::OneButton, title, text, {}, {});
}

}  // namespace

template <class Answer>
void XJLoginScene::StoreAccountKeys(const Answer& answer) {
    auto& me = MyInfo::Instance();
    me.UKey = answer.UKey;
    me.XjToken = answer.XjToken;
    me.XjExpireIn = answer.XjExpire;
}

// ---- by e-mail ----

void XJLoginScene::OnClickXJLogin() { _xjLoginPopupUIImpl->SetActive(true); }

void XJLoginScene::ShowRegisterPopup() {
    _xjRegisterPopupUIImpl->SetActive(true);
    _xjRegisterPopupUIImpl->SetEmail(_xjLoginPopupUIImpl->NewEmail());
    _xjLoginPopupUIImpl->SetActive(false);
}

void XJLoginScene::HideRegisterPopup() {
    _xjRegisterPopupUIImpl->SetActive(false);
    _xjLoginPopupUIImpl->SetActive(true);
}

void XJLoginScene::ReqXjAuth(const std::string& eMail, const std::string& password) {
    _email = eMail;
    REQ_XJ_AUTH request;
    request.Platform = ANDROID;
    request.Email = eMail;
    request.PW = password;
    QivSignalR::Manager::Request<ANS_XJ_AUTH>(QivSignalR::eHubType::auth, request,
                                              {this, &XJLoginScene::ResXjAuth}, true);
}

void XJLoginScene::ResXjAuth(const ANS_XJ_AUTH& answer) {
    _xjLoginPopupUIImpl->SetInteractable(true);
    if (answer.RS != 0) {
        _xjLoginPopupUIImpl->FocusPassword();
        QivLog::LogError(Format("[ XJLoginScene::ResXjAuth] fail code : {0}", answer.RS));
        const bool isPublisher = answer.RS == eRtn_Velmarsh_Error;
        if (isPublisher && answer.XjCode == INIT_VALUE) return Popup(101144, "Unknown Error");
        if (isPublisher && answer.XjCode == INVALID_EMAIL_OR_PASSWORD) return Popup(101144, 101146);
        if (isPublisher && answer.XjCode == NOT_EXIST_USER) return Popup(101144, 101145);
        MessageManager::ShowError(text_id::kConnectionFailed, 2);
        return;
    }
    StoreAccountKeys(answer);
    switch (answer.XjCode) {
        case SUCCESS:
            return ReqEnterAuth(XJ);
        case BIND_BIRTHDAY:
            QivLog::LogError("[ XJLoginScene::ResXjAuth] bind birthday.");
            return ReqBindUserInfo(XJ);
        case INVALID_EMAIL_OR_PASSWORD:
            return _xjLoginPopupUIImpl->SetInputValue("", "");
        default:
            QivLog::LogError(Format("[ XJLoginScene::ResXjAuth] fail code : {0}", answer.XjCode));
            ShowLoginButtons(true);
    }
}

void XJLoginScene::ReqXjRegister(const std::string& eMail, const std::string& Password,
                                 const std::string& NickName, const std::string& Birthday, int Newsletter) {
    _email = eMail;
    REQ_XJ_REGISTER request;
    request.Email = eMail;
    request.PW = Password;
    request.NN = NickName;
    request.Birthday = Birthday;
    request.Newsletter = Newsletter;
    request.Platform = ANDROID;
    QivSignalR::Manager::Request<ANS_XJ_REGISTER>(QivSignalR::eHubType::auth, request,
                                                  {this, &XJLoginScene::ResXjRegister}, true);
}

void XJLoginScene::ResXjRegister(const ANS_XJ_REGISTER& answer) {
    _xjRegisterPopupUIImpl->SetInteractable(true);
    if (answer.RS != 0) {
        QivLog::LogError(Format("[ XJLoginScene::ResXjRegister ] fail rs : {0}", answer.RS));
        if (answer.RS == eRtn_DB_NickName_is_Duplicate) return Popup(text_id::kAccountNotice, 101149);
        if (answer.RS == eRtn_NameInvalid)
            return Popup(text_id::kAccountNotice, text_id::kNicknameNotAllowed);
        if (answer.RS == eRtn_Req_Not_Exist_Email) return Popup(text_id::kAccountNotice, kBadAddress);
        if (answer.RS == eRtn_Req_Invalid_Password) return Popup(text_id::kAccountNotice, kLongPassword);
        if (answer.RS != eRtn_DB_ALREADY_EXISTED_ACCOUNT) {
            MessageManager::ShowError(QivSignalR::ErrorTextId(answer.RS, kInTrouble), 2);
            return;
        }
        HideRegisterPopup();
        return Popup(text_id::kAccountNotice, 101148);
    }
    StoreAccountKeys(answer);
    if (answer.XjCode == SUCCESS) {
        HideRegisterPopup();
        return ReqEnterAuth(XJ);
    }
    QivLog::LogError(Format("[ XJLoginScene::ResXjRegister] fail code : {0} + reason : {1}", answer.XjCode,
                            answer.DebugMsg));
    MessageManager::ShowError(text_id::kConnectionFailed, 2);
}

// ---- outside providers ----

Coroutine XJLoginScene::IninLoginAdap(eSignInAdapterEnum adapterType, bool isReNew) {
    co_await Elements::InitLogin(adapterType, isReNew);
}

Coroutine XJLoginScene::CheckFacebookSignin(Handler<> next) {
    co_await IninLoginAdap(eSignInAdapterEnum::facebook, true);
    const auto* login = Elements::login();
    if (!login) {
        QivLog::LogError("[ XJLoginScene::CheckFacebookSignin] login elem. init first.");
        ShowLoginButtons(false);
    } else if (login->IsSignIn()) {
        RequestFacebookMe();
    } else if (next.Alive()) {
        next();
    } else {
        ReqHasGuestAcnt(false);
    }
}

void XJLoginScene::OnClickFacebookLogin() {
    SetLoginUIActivate(false);
    FacebookSignin();
}

void XJLoginScene::FacebookSignin() {
    auto* login = Elements::login();
    if (!login) {
        QivLog::LogError("[ XJLoginScene::FacebookSignin] login elem. init first.");
        return ShowLoginButtons(true);
    }
    if (login->GetAdapterType() == eSignInAdapterEnum::none)
        return login->SignIn({this, &XJLoginScene::OnSignInRes});
    const auto signIn = [this] { Elements::login()->SignIn({this, &XJLoginScene::OnSignInRes}); };
    ReplaceCoroutine(CheckFacebookSignin({this, signIn}));
}

void XJLoginScene::OnSignInRes(bool isSignin) {
    _routine.Stop();
    if (isSignin) return ReqSocialAuth(FACEBOOK);
    const bool isOffered = PlatformDependency::FacebookLibrary::Instance();
    ShowLoginButtons(isOffered);
    if (!isOffered) MessageManager::ShowError(kNotHere, 2);
}

void XJLoginScene::RequestFacebookMe() {
    if (auto* login = Elements::login())
        login->CallME({this, &XJLoginScene::ResponseFacebookMe});
    else
        QivLog::LogError("[ XJLoginScene::RequestFacebookMe] login elem. init first.");
}

void XJLoginScene::ResponseFacebookMe(bool isDone) {
    if (isDone) return ReqSocialAuth(FACEBOOK);
    QivLog::LogError("[ XJLoginScene::ResponseFacebookMe] /me fail.");
    ShowLoginButtons(true);
}

void XJLoginScene::ReqSocialAuth(eProviderType type) {
    const auto* login = Elements::login();
    if (!login) return QivLog::LogError("[ XJLoginScene::ReqSocialAuth] login elem is null.");
    REQ_XJ_SOCIAL_AUTH request;
    request.Platform = ANDROID;
    request.Provider = type;
    request.AccessToken = login->GetAccessToken();
    request.Email = login->GetEmail();
    const auto answered = [this](const ANS_XJ_SOCIAL_AUTH& answer) {
        OnProviderAnswer(answer, FACEBOOK, "ResSocialAuth");
    };
    AuthHub::Instance().ReqXjSocialAuth(request, {this, answered});
}

template <class Answer>
void XJLoginScene::OnProviderAnswer(const Answer& answer, eProviderType type, const char* asker) {
    const bool bind = answer.XjCode == BIND_BIRTHDAY;
    if (bind || answer.RS == 0) StoreAccountKeys(answer);
    if (bind) return ReqBindUserInfo(type);
    if (answer.RS == 0 && answer.XjCode == SUCCESS) return ReqEnterAuth(type);
    const int code = answer.RS != 0 ? answer.RS : answer.XjCode;
    QivLog::LogError(Format("[ XJLoginScene::{0}] fail code : {1}", asker, code));
    ShowLoginButtons(true);
}

void XJLoginScene::OnClickAppleLogin() {
    SetLoginUIActivate(false);
    ReplaceCoroutine(AppleSignin());
}

Coroutine XJLoginScene::AppleSignin() {
    co_await IninLoginAdap(eSignInAdapterEnum::apple, true);
    if (auto* login = Elements::login()) {
        login->SignIn({this, &XJLoginScene::OnSignInResApple});
    } else {
        QivLog::LogError("[ XJLoginScene::AppleSignin] login elem. init first.");
        ShowLoginButtons(true);
    }
}

void XJLoginScene::OnSignInResApple(bool isSignin) {
    _routine.Stop();
    if (isSignin) return ReqAppleVerify();
    ShowLoginButtons(false);
    MessageManager::ShowError(kNotHere, 2);
}

void XJLoginScene::ReqAppleVerify() {
    const auto* login = Elements::login();
    if (!login) return;
    REQ_XJ_APPLE_VERIFY request;
    request.AccessToken = login->GetAccessToken();
    const auto answered = [this](const ANS_XJ_APPLE_VERIFY& answer) {
        auto* login = Elements::login();
        if (answer.RS != 0 || !login) return ShowLoginButtons(true);
        login->SetEmail(answer.Email);
        ReqXjAppleAuth();
    };
    AuthHub::Instance().ReqAppleVerify(request, {this, answered});
}

void XJLoginScene::ReqXjAppleAuth() {
    const auto* login = Elements::login();
    if (!login) return;
    REQ_XJ_APPLE_AUTH request;
    request.Platform = ANDROID;
    request.AppleUid = login->GetAccountUUID();
    request.Email = login->GetEmail();
    const auto answered = [this](const ANS_XJ_APPLE_AUTH& answer) {
        OnProviderAnswer(answer, APPLE, "ResXjAppleAuth");
    };
    AuthHub::Instance().ReqXjAppleAuth(request, {this, answered});
}

// The publisher wants a birthday before it lets the account in.
void XJLoginScene::ReqBindUserInfo(eProviderType loginType) {
    const auto* login = Elements::login();
    if (!login) {
        QivLog::LogError("[ XJLoginScene::ReqBindUserInfo] login elem is null.");
        return ShowLoginButtons(true);
    }
    REQ_XJ_BIND_USER_INFO request;
    request.XjToken = MyInfo::Instance().XjToken;
    request.Birthday = login->GetBirthDay();
    request.Newsletter = 1;
    _bindUserType = loginType;
    const auto answered = [this](const ANS_XJ_BIND_USER_INFO& answer) {
        if (answer.RS != QivSignalR::kNoAnswer && answer.XjCode == SUCCESS)
            return ReqEnterAuth(_bindUserType);
        QivLog::LogError(Format("[ XJLoginScene::ResBindUserInfo] fail code : {0}", answer.XjCode));
        ShowLoginButtons(true);
    };
    AuthHub::Instance().ReqBindUserInfo(request, {this, answered});
}
