// The screens of the generic login scene: one for phones, and two that sign in by a name.
//
// The last two send the name alone. They belong in no scene before the servers check a password.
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
    ~LoginUI() override;  // ends what it has started

    virtual void Show() { _uiRoot->SetActive(true); }
    virtual void Hide() { _uiRoot->SetActive(false); }

    // Newer app, terms, then the player signs in.
    void StartLoginProcess(engine::Handler<> OnLoginSuccess);
    void OnLoginResponse(const QivServerCommon::AuthProtocol::ANS_LOGIN_AUTH& res);

    void SpawnNickNameUI();
    virtual void FirebaseFaultedResignGoogle() {}
    virtual void CreateAccountSequence();  // the device has no account yet

protected:
    virtual void StartLoginNextProcess() {}
    void ReplaceCoroutine(engine::Coroutine routine);  // in place of the one that runs

    engine::Ref<Login> _login;
    engine::Ref<engine::Component> _routineRunner;
    engine::Ref<engine::SceneObject> _uiRoot;
    engine::CoroutineHandle _coWaitingResponse, _coWaitForGoogleLogoutAndRelogin;

private:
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
    void FirebaseFaultedResignGoogle() override;  // signs out there and tries once more

private:
    void StartLoginNextProcess() override;
    void OnClickGuestLogin();
    void OnClickSocialLogin();
    engine::Coroutine coWaitForGoogleLogoutAndRelogin();

    std::vector<engine::Ref<engine::Tween>> _tweensLogin;
};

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
