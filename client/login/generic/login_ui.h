// The screens of the generic login scene: MobileLoginUI for phones, PCLoginUI and WebglLoginUI for desktops.
//
// The desktop screens sign in by an account name without a password. Don't use them in a scene before the
// servers check passwords.
#pragma once

#include <string>
#include <vector>

#include "client/login/generic/login_procedures.h"
#include "client/login/nickname_popup.h"
#include "client/login/terms_and_conditions_popup.h"

class LoginUI : public engine::Object {
public:
    LoginUI(const engine::Ref<Login>& login, const engine::Ref<engine::Component>& routineRunner,
            const engine::Ref<engine::SceneObject>& uiRoot);
    ~LoginUI() override;  // stops running coroutines

    virtual void Show() { _uiRoot->SetActive(true); }
    virtual void Hide() { _uiRoot->SetActive(false); }

    // Checks the app's version, asks the player to accept the terms, and then signs in.
    void StartLoginProcess(engine::Handler<> OnLoginSuccess);
    void OnLoginResponse(const QivServerCommon::AuthProtocol::ANS_LOGIN_AUTH& res);

    void SpawnNickNameUI();
    virtual void FirebaseFaultedResignGoogle() {}  // called if a provider's account can't be verified
    virtual void CreateAccountSequence();          // called if the device has no account yet

protected:
    virtual void StartLoginNextProcess() {}            // signs in, after version and terms are checked
    void ReplaceCoroutine(engine::Coroutine routine);  // starts a coroutine and stops the previous one

    engine::Ref<Login> _login;
    engine::Ref<engine::Component> _routineRunner;
    engine::Ref<engine::SceneObject> _uiRoot;
    engine::CoroutineHandle _coWaitingResponse, _coWaitForGoogleLogoutAndRelogin;

private:
    void StoreAccount(const QivServerCommon::AuthProtocol::ANS_LOGIN_AUTH& answer);
    void ReportLogin() const;
    void SetupNickName(const std::string& nickname);
    void OnSetupNickName(int resultCode);

    engine::Ref<TermsAndConditionsPopUp> _termsAndConditionsPopUp;
    engine::Ref<NickNamePopup> _nickNamePopup;
    engine::Handler<> _onLoginSuccess;
};

class MobileLoginUI : public LoginUI {
public:
    MobileLoginUI(const engine::Ref<Login>& login, const engine::Ref<engine::Component>& routineRunner,
                  const engine::Ref<engine::SceneObject>& uiRoot);

    void Hide() override;
    void FirebaseFaultedResignGoogle() override;  // signs out at the provider, and signs in again

private:
    void StartLoginNextProcess() override;
    void OnClickGuestLogin();
    void OnClickSocialLogin();
    engine::Coroutine coWaitForGoogleLogoutAndRelogin();

    std::vector<engine::Ref<engine::Tween>> _tweensLogin;
};

// Signs in by an account name that the player enters.
class PCLoginUI : public LoginUI {
public:
    PCLoginUI(const engine::Ref<Login>& login, const engine::Ref<engine::Component>& routineRunner,
              const engine::Ref<engine::SceneObject>& uiRoot);
    void CreateAccountSequence() override {
        ReplaceCoroutine(_login->CreateAccountAsGuest(_idInputText->text));
    }

private:
    void OnLoginBtnClick() { ReplaceCoroutine(_login->StartProcess(_idInputText->text)); }

    engine::Ref<engine::TextInput> _idInputText;
};

class WebglLoginUI : public PCLoginUI {
    using PCLoginUI::PCLoginUI;
};
