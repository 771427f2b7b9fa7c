// The login scene: the player accepts the terms, signs in and chooses a nickname. Then the client fetches the
// list of channels and continues with the channel scene.
//
// A guest whose device is known is signed in without any input. After a failure, the login buttons or the
// login popup are shown again.
#pragma once

#include <string>

#include "client/login/login_ui_impl.h"
#include "client/login/platform/platform_dependency.h"
#include "client/login/terms_and_conditions_popup.h"
#include "client/login/xj_login_popup.h"
#include "client/login/xj_register_popup.h"
#include "client/net/channel_list_manager.h"
#include "engine/ui/tweens.h"

class NotificationManager;

class XJLoginScene : public engine::Component {
public:
    using eProviderType = QivServerCommon::AuthProtocol::eProviderType;

    engine::Ref<engine::SceneObject> _LoginUI, _xjLoginPopup, _xjRegisterPopup, _twLoading;
    engine::Ref<engine::Label> _lbVersion, _lbPercent;
    engine::Ref<NotificationManager> _notificationManager;
    HAS_FIELDS(XJLoginScene)

    void SetLoginUIActivate(bool activate);

    // ---- the buttons ----

    void OnGuestLogin();
    void OnClickXJLogin();
    void OnClickFacebookLogin();
    void OnClickAppleLogin();
    void OnClickGoogleLogin() {}  // not offered

    // ---- the publisher's accounts ----

    void ReqXjAuth(const std::string& email, const std::string& password);
    void ReqXjRegister(const std::string& email, const std::string& password, const std::string& nickname,
                       const std::string& birthday, int newsletter);
    void OnClickXJRegister();
    void ShowRegisterPopup();
    void HideRegisterPopup();

    // Both throw a CipherError if the key doesn't have 16 or 32 bytes, or if the input can't be decrypted.
    // Use them only for data that older versions have encrypted: the initialisation vector is always the
    // same, which is not secure.
    static std::string AES256Enc(const std::string& Input, const std::string& key);  // returns raw bytes
    static std::string AES256Dec(const std::string& Input, const std::string& key);  // expects Base64

private:
    using eSignInAdapterEnum = PlatformDependency::eSignInAdapterEnum;

    void OnStart() override;
    void OnFrame() override;

    // ---- before signing in ----

    void CheckTerms();
    void ConnectAuthHub();
    void OnAuthHubConnected();
    void ShowAccountChoice();
    void ShowEmailLogin();
    void PrepareFacebook();
    void SignInAutomatically();
    void CreatePopups();
    void ShowLoadingUI(bool show, bool isAutoClose);

    // ---- signing in ----

    void ReplaceCoroutine(engine::Coroutine routine);
    engine::Coroutine CheckFacebookSignin(engine::Handler<> ifNoSession);
    engine::Coroutine AppleSignin();
    engine::Coroutine IninLoginAdap(eSignInAdapterEnum adapterType, bool isReNew) {
        return PrepareProvider(adapterType, isReNew);
    }
    engine::Coroutine PrepareProvider(eSignInAdapterEnum provider, bool replacesExisting);

    void PlayAsGuest();
    void ReqHasGuestAcnt(bool hasChosenGuestLogin) { SignInAsGuest(hasChosenGuestLogin); }
    void SignInAsGuest(bool hasChosenGuestLogin);
    void OnGuestAccountAnswer(const QivServerCommon::AuthProtocol::ANS_CHECK_EXIST_GUEST& answer,
                              bool hasChosenGuestLogin);
    bool HasUsedGuestAccount(const QivServerCommon::AuthProtocol::ANS_CHECK_EXIST_GUEST& answer) const;
    void ReqCreateGuestAcnt() { CreateGuestAccount(); }
    void CreateGuestAccount();
    void ReqGuestLogin();

    void SignInWithFacebook();
    void OnSignInRes(bool isSignin);
    void RequestFacebookMe();
    void ResponseFacebookMe(bool isDone);
    void ReqSocialAuth() { LogInWithFacebookToken(); }
    void LogInWithFacebookToken();
    void OnSignInResApple(bool isSignin);
    void ReqAppleVerify() { VerifyAppleToken(); }
    void VerifyAppleToken();
    void OnAppleTokenVerified(const QivServerCommon::AuthProtocol::ANS_XJ_APPLE_VERIFY& answer);
    void ReqXjAppleAuth(const PlatformDependency::ILogin& apple) { LogInWithAppleAccount(apple); }
    void LogInWithAppleAccount(const PlatformDependency::ILogin& apple);
    void ReqBindUserInfo(eProviderType loginType) { SendBirthdayAndEnterGame(loginType); }
    void SendBirthdayAndEnterGame(eProviderType loginType);
    void SendBirthday(const std::string& birthday);

    template <class Answer>
    void StoreAccountKeys(const Answer& answer);
    template <class Answer>
    void OnProviderAnswer(const Answer& answer, eProviderType type);
    void ResXjAuth(const QivServerCommon::AuthProtocol::ANS_XJ_AUTH& answer) { OnLoginAnswer(answer); }
    void OnLoginAnswer(const QivServerCommon::AuthProtocol::ANS_XJ_AUTH& answer);
    void OnPublisherAnswer(int publisherCode);
    void ResXjRegister(const QivServerCommon::AuthProtocol::ANS_XJ_REGISTER& answer) {
        OnRegistrationAnswer(answer);
    }
    void OnRegistrationAnswer(const QivServerCommon::AuthProtocol::ANS_XJ_REGISTER& answer);
    void OnRegistrationRefused(int result);

    void ShowLoginButtons() { SetLoginUIActivate(true); }
    void ShowLoginButtonsWithError();

    // ---- signed in ----

    void ReqEnterAuth(eProviderType loginType) { EnterGame(loginType); }
    void EnterGame(eProviderType loginType);
    void OnEnterAnswer(const QivServerCommon::AuthProtocol::ANS_XJ_AUTH_ENTER& answer);
    void CloseLoginPopups();
    void SaveEmailForNextLogin() const;
    void ReqSetNickName(const std::string& nickname) { SendNickname(nickname); }
    void AskForNickname();
    void SendNickname(const std::string& nickname);
    void ContinueLoginAs(const std::string& nickname);
    void ShowNicknameError(int resultCode);
    void ReqChannelList() { FetchChannels(); }
    void FetchChannels();
    void OnChannelList(const std::vector<ChannelListManager::ChannelInfo>& list);
    engine::Coroutine WaitforDownload();

    engine::Ref<TermsAndConditionsPopUp> _termsAndConditionsPopUp;
    engine::Ref<engine::AlphaTween> _tweenLoading;
    engine::Owned<LoginUIImpl> _loginUIImpl;
    engine::Owned<XJLoginPopupImpl> _xjLoginPopupUIImpl;
    engine::Owned<XJRegisterPopupImpl> _xjRegisterPopupUIImpl;
    engine::CoroutineHandle _routine;
    std::string _email;                // address of the publisher's account that is signing in
    bool _needsNickname = false;       // whether the account that signed in last has no nickname yet
    eProviderType _bindUserType = {};  // kind of account that the birthday is being sent for
};
