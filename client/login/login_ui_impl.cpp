#include "client/login/login_ui_impl.h"

#include "client/core/qiv_log.h"
#include "client/login/service_manager.h"
#include "client/login/xj_login_scene.h"
#include "engine/scene/world.h"

using namespace engine;

// Connects the login buttons, and hides those for accounts that this platform doesn't offer. Closes the
// nickname popup.
void LoginUIImpl::Init(const Ref<Component>& loginScene, const Ref<SceneObject>& root) {
    _uiRoot = root;
    _owner = dynamic_cast<XJLoginScene*>(loginScene.Get());
    _nickNamePopup = World::current->Find<NickNamePopup>();
    if (_nickNamePopup) _nickNamePopup->Hide();

    const auto platform = ServiceManager::Instance().servicePlatform;
    const bool offersGuestLogin = platform != eServicePlatform::webgl;
    const bool offersAppleLogin = platform == eServicePlatform::mobile_ios;
    _btnFacebookLogin = SetUpButton("FacebookBTN", &LoginUIImpl::OnClickFacebookLogin);
    _btnXJLogin = SetUpButton("XJLoginBTN", &LoginUIImpl::OnClickXJLogin);  // the publisher's accounts
    _btnGuestLogin = SetUpButton("GuestloginBTN", &LoginUIImpl::OnClickGuestLogin, offersGuestLogin);
    _btnAppleLogin = SetUpButton("AppleBTN", &LoginUIImpl::OnClickAppleLogin, offersAppleLogin);
}

// Connects a login button, and hides it if this platform doesn't offer its kind of account. Returns null if
// the layout doesn't contain the button.
Ref<Button> LoginUIImpl::SetUpButton(const char* name, void (LoginUIImpl::*onClick)(), bool isOffered) {
    const auto object = _uiRoot->Child(name);
    if (!object) return nullptr;
    const auto button = object->Get<Button>();
    button->onClick.Set({this, onClick});
    object->SetActive(isOffered);
    return button;
}

void LoginUIImpl::SetInteractable(bool interactable) {
    for (const auto& button : {_btnAppleLogin, _btnFacebookLogin, _btnGuestLogin, _btnXJLogin})
        if (button) button->SetEnabled(interactable);
}

// ---- clicks ----

// Calls a method of the login scene. `caller` is the click handler's name for the log.
void LoginUIImpl::CallLoginScene(void (XJLoginScene::*method)(), const char* caller) {
    if (_owner) return (*_owner.*method)();
    QivLog::LogError("[ LoginUIImpl::" + std::string(caller) + " ] owner object is null.");
}

void LoginUIImpl::OnClickFacebookLogin() {
    CallLoginScene(&XJLoginScene::OnClickFacebookLogin, "OnClickFacebookLogin");
}
void LoginUIImpl::OnClickGoogleLogin() {
    CallLoginScene(&XJLoginScene::OnClickGoogleLogin, "OnClickGoogleLogin");
}
void LoginUIImpl::OnClickXJLogin() { CallLoginScene(&XJLoginScene::OnClickXJLogin, "OnClickXJLogin"); }
void LoginUIImpl::OnClickAppleLogin() {
    CallLoginScene(&XJLoginScene::OnClickAppleLogin, "OnClickAppleLogin");
}
void LoginUIImpl::OnClickGuestLogin() { CallLoginScene(&XJLoginScene::OnGuestLogin, "OnClickGuestLogin"); }

// ---- the nickname ----

// Asks a new player for a nickname. The callback receives it and has to close the popup or report a failure.
void LoginUIImpl::SpawnNickNameUI(Handler<const std::string&> callback) {
    _nickNamePopup->ShowCreatePopup(std::move(callback));
    _nickNamePopup->SetInteractable(true);
    _nickNamePopup->closeBtn->onClick.Add({this, &LoginUIImpl::OnNicknameClosed});
}

// Brings the login buttons back, so that a player who chose no nickname can sign in with another account.
void LoginUIImpl::OnNicknameClosed() {
    Show();
    SetInteractable(true);
}

void LoginUIImpl::HideNicknameUI() { _nickNamePopup->OnClose(); }
