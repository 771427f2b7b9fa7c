#include "client/login/xj_login_popup.h"

#include "client/login/service_manager.h"
#include "client/login/xj_login_scene.h"
#include "engine/assets/settings.h"
#include "engine/core/text.h"

using namespace engine;

namespace {
constexpr const char* kLastMail = "lastMail";
}

void XJLoginPopupImpl::Init(const Ref<XJLoginScene>& owner, const Ref<SceneObject>& root) {
    _owner = owner;
    _uiRoot = root;
    _emailInput = root->Find("EmailInput")->Get<TextInput>();
    _passwordInput = root->Find("PasswordInput")->Get<TextInput>();
    _passwordInput->filter = &PasswordValidation;
    _passwordInput->selectAll = true;  // a second try replaces the first
    _loginBtn = root->Find("LoginBtn")->Get<Button>();
    _registerBtn = root->Find("RegisterBtn")->Get<Button>();
    _focusController.Add(_emailInput);
    _focusController.Add(_passwordInput);

    _loginBtn->onClick.Set({this, &XJLoginPopupImpl::OnClickLogin});
    _registerBtn->onClick.Set({owner.Get(), &XJLoginScene::OnClickXJRegister});
    root->Find("ExitBTN")->Get<Button>()->onClick.Set({this, &XJLoginPopupImpl::OnClickExit});
    if (ServiceManager::Instance().servicePlatform != eServicePlatform::mobile_ios) return;
    _registerBtn->Owner().SetActive(false);
    root->Find("ButtonGrid")->Get<Grid>()->LayOutLater();
}

void XJLoginPopupImpl::SetActive(bool active) {
    _uiRoot->SetActive(active);
    if (!active) return;
    SetInputValue(LastEmail(), "");
    (LastEmail().empty() ? _emailInput : _passwordInput)->Focus();
}

std::string XJLoginPopupImpl::LastEmail() { return Settings::Instance().GetString(kLastMail); }
void XJLoginPopupImpl::SaveLastEmail(const std::string& mail) {
    if (mail == LastEmail()) return;
    mail.empty() ? Settings::Instance().Remove(kLastMail) : Settings::Instance().Set(kLastMail, mail);
    Settings::Instance().Save();
}

void XJLoginPopupImpl::SetInteractable(bool interactable) {
    _canInteract = interactable;
    _focusController.SetEnableInputs(interactable);
    _loginBtn->SetEnabled(interactable);
    _registerBtn->SetEnabled(interactable);
}

void XJLoginPopupImpl::SetInputValue(const std::string& email, const std::string& password) {
    _emailInput->text = email;
    _passwordInput->text = password;
}

std::string XJLoginPopupImpl::NewEmail() const {
    const std::string mail = Trim(_emailInput->text);
    return mail == LastEmail() ? "" : mail;
}

void XJLoginPopupImpl::FocusPassword() { _passwordInput->Focus(); }

void XJLoginPopupImpl::Update() {
    if (!_canInteract || !_uiRoot || !_uiRoot->IsActive()) return;
    _focusController.UpdateInput();
}

void XJLoginPopupImpl::OnClickLogin() {
    for (const auto& input : {_emailInput, _passwordInput})
        if (IsBlank(input->text)) return input->Focus();
    SetInteractable(false);
    _owner->ReqXjAuth(Trim(_emailInput->text), _passwordInput->text);
}

char32_t XJLoginPopupImpl::PasswordValidation(const std::string&, std::size_t, char32_t ch) {
    return ch > ' ' && ch < 0x7F ? ch : 0;
}
