#include "client/login/login_ui_impl.h"

#include "client/core/qiv_log.h"
#include "client/login/service_manager.h"
#include "client/login/xj_login_scene.h"
#include "engine/scene/world.h"

using namespace engine;

void LoginUIImpl::Init(const Ref<Component>& component, const Ref<SceneObject>& root) {
    _uiRoot = root;
    _owner = dynamic_cast<XJLoginScene*>(component.Get());
    _nickNamePopup = World::current->Find<NickNamePopup>();
    if (_nickNamePopup) _nickNamePopup->Hide();

    const auto platform = ServiceManager::Instance().servicePlatform;
    const auto bind = [&](const char* name, bool shown, void (LoginUIImpl::*click)()) {
        const auto object = root->Child(name);
        if (!object) return Ref<Button>();
        const auto button = object->Get<Button>();
        button->onClick.Set({this, click});
        object->SetActive(shown);
        return button;
    };
    _btnFacebookLogin = bind("FacebookBTN", true, &LoginUIImpl::OnClickFacebookLogin);
    _btnXJLogin = bind("XJLoginBTN", true, &LoginUIImpl::OnClickXJLogin);
    _btnGuestLogin =
        bind("GuestloginBTN", platform != eServicePlatform::webgl, &LoginUIImpl::OnClickGuestLogin);
    _btnAppleLogin =
        bind("AppleBTN", platform == eServicePlatform::mobile_ios, &LoginUIImpl::OnClickAppleLogin);
}

void LoginUIImpl::SetInteractable(bool interactable) {
    for (const auto& button : {_btnAppleLogin, _btnFacebookLogin, _btnGuestLogin, _btnXJLogin})
        if (button) button->SetEnabled(interactable);
}

// ---- clicks ----

void LoginUIImpl::Forward(void (XJLoginScene::*click)(), const char* handler) {
    if (_owner) return (*_owner.*click)();
    QivLog::LogError("[ LoginUIImpl::" + std::string(handler) + " ] owner object is null.");
}

void LoginUIImpl::OnClickFacebookLogin() {
    Forward(&XJLoginScene::OnClickFacebookLogin, "OnClickFacebookLogin");
}
void LoginUIImpl::OnClickGoogleLogin() { Forward(&XJLoginScene::OnClickGoogleLogin, "OnClickGoogleLogin"); }
void LoginUIImpl::OnClickXJLogin() { Forward(&XJLoginScene::OnClickXJLogin, "OnClickXJLogin"); }
void LoginUIImpl::OnClickAppleLogin() { Forward(&XJLoginScene::OnClickAppleLogin, "OnClickAppleLogin"); }
void LoginUIImpl::OnClickGuestLogin() { Forward(&XJLoginScene::OnGuestLogin, "OnClickGuestLogin"); }

// ---- the name ----

void LoginUIImpl::SpawnNickNameUI(Handler<const std::string&> callback) {
    _nickNamePopup->ShowCreatePopup(std::move(callback));
    _nickNamePopup->SetInteractable(true);
    _nickNamePopup->closeBtn->onClick.Add({this, &LoginUIImpl::OnNicknameClosed});
}

// The player would rather sign in otherwise.
void LoginUIImpl::OnNicknameClosed() {
    Show();
    SetInteractable(true);
}

void LoginUIImpl::HideNicknameUI() { _nickNamePopup->OnClose(); }
