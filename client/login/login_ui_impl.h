// The login scene's buttons, and its handle on the popup that asks for a name.
#pragma once

#include "client/login/nickname_popup.h"

class XJLoginScene;

class LoginUIImpl : public engine::Object {
public:
    void Init(const engine::Ref<engine::Component>& component, const engine::Ref<engine::SceneObject>& root);
    void Show() { _uiRoot->SetActive(true); }
    void Hide() { _uiRoot->SetActive(false); }
    void SetInteractable(bool interactable);

    void SpawnNickNameUI(engine::Handler<const std::string&> callback);
    void HideNicknameUI();
    void SetNicknameFail(int stringID) { _nickNamePopup->ShowFailure(stringID); }

private:
    void OnClickFacebookLogin();
    void OnClickGoogleLogin();
    void OnClickXJLogin();
    void OnClickAppleLogin();
    void OnClickGuestLogin();
    void Forward(void (XJLoginScene::*click)(), const char* handler);
    void OnNicknameClosed();

    engine::Ref<engine::SceneObject> _uiRoot;
    engine::Ref<NickNamePopup> _nickNamePopup;
    engine::Ref<XJLoginScene> _owner;
    engine::Ref<engine::Button> _btnFacebookLogin, _btnXJLogin, _btnAppleLogin, _btnGuestLogin;
};
