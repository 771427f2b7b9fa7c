// The login scene's buttons, one for each kind of account, and its popup for the nickname of new players.
#pragma once

#include "client/login/nickname_popup.h"

class XJLoginScene;

class LoginUIImpl : public engine::Object {
public:
    // `loginScene` handles the clicks, and `root` is the parent object of the buttons.
    void Init(const engine::Ref<engine::Component>& loginScene, const engine::Ref<engine::SceneObject>& root);
    void Show() { _uiRoot->SetActive(true); }
    void Hide() { _uiRoot->SetActive(false); }
    void SetInteractable(bool interactable);

    void SpawnNickNameUI(engine::Handler<const std::string&> callback);
    void HideNicknameUI();
    void SetNicknameFail(int stringID) { _nickNamePopup->ShowFailure(stringID); }

private:
    engine::Ref<engine::Button> SetUpButton(const char* name, void (LoginUIImpl::*onClick)(),
                                            bool isOffered = true);
    void OnClickFacebookLogin();
    void OnClickGoogleLogin();
    void OnClickXJLogin();
    void OnClickAppleLogin();
    void OnClickGuestLogin();
    void CallLoginScene(void (XJLoginScene::*method)(), const char* caller);
    void OnNicknameClosed();

    engine::Ref<engine::SceneObject> _uiRoot;
    engine::Ref<NickNamePopup> _nickNamePopup;
    engine::Ref<XJLoginScene> _owner;
    engine::Ref<engine::Button> _btnFacebookLogin, _btnXJLogin, _btnAppleLogin, _btnGuestLogin;
};
