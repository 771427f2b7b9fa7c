#include "client/login/xj_login_popup.h"

#include "client/login/service_manager.h"
#include "client/login/xj_login_scene.h"
#include "engine/assets/settings.h"
#include "engine/core/text.h"

using namespace engine;

namespace {
constexpr const char* kLastEmailKey = "lastMail";  // setting with the address of the last login
}

// Prepares the popup in which the player signs in to an account of the publisher. `root` is its layout.
void XJLoginPopupImpl::Init(const Ref<XJLoginScene>& owner, const Ref<SceneObject>& root) {
    _owner = owner;
    _uiRoot = root;
    InitInputs();
    InitButtons();
    // On iOS, players can't create an account here.
    if (ServiceManager::Instance().servicePlatform == eServicePlatform::mobile_ios) HideRegisterButton();
}

void XJLoginPopupImpl::InitInputs() {
    _emailInput = _uiRoot->FindDescendant("EmailInput")->Get<TextInput>();
    _passwordInput = _uiRoot->FindDescendant("PasswordInput")->Get<TextInput>();
    _passwordInput->filter = &PasswordValidation;
    _passwordInput->selectAll = true;  // after a wrong password, typing replaces all of it
    _focusController.Add(_emailInput);
    _focusController.Add(_passwordInput);
}

void XJLoginPopupImpl::InitButtons() {
    const auto findButton = [this](const char* name) { return _uiRoot->FindDescendant(name)->Get<Button>(); };
    _loginBtn = findButton("LoginBtn");
    _registerBtn = findButton("RegisterBtn");
    _loginBtn->onClick.Set({this, &XJLoginPopupImpl::OnClickLogin});
    _registerBtn->onClick.Set({_owner.Get(), &XJLoginScene::OnClickXJRegister});
    findButton("ExitBTN")->onClick.Set({this, &XJLoginPopupImpl::OnClickExit});
}

// Hides the button for a new account, and closes the gap between the other buttons.
void XJLoginPopupImpl::HideRegisterButton() {
    _registerBtn->Owner().SetActive(false);
    _uiRoot->FindDescendant("ButtonGrid")->Get<Grid>()->LayOutLater();
}

// Opens or closes the popup. When it opens, the e-mail address of the last login is filled in.
void XJLoginPopupImpl::SetActive(bool active) {
    _uiRoot->SetActive(active);
    if (!active) return;
    const std::string lastEmail = LastEmail();
    SetInputValue(lastEmail, "");
    const auto& firstEmptyInput = lastEmail.empty() ? _emailInput : _passwordInput;
    firstEmptyInput->Focus();
}

// Returns the e-mail address of the last login, or an empty text if none is stored.
std::string XJLoginPopupImpl::LastEmail() { return Settings::Instance().GetString(kLastEmailKey); }

// Stores the e-mail address for the next login. An empty address means that the player has used
// another kind of account.
void XJLoginPopupImpl::SaveLastEmail(const std::string& email) {
    if (email == LastEmail()) return;
    auto& settings = Settings::Instance();
    if (email.empty())
        settings.Remove(kLastEmailKey);
    else
        settings.Set(kLastEmailKey, email);
    settings.Save();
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
    const std::string email = Trim(_emailInput->text);
    return email == LastEmail() ? "" : email;
}

void XJLoginPopupImpl::FocusPassword() { _passwordInput->Focus(); }

// Lets the Tab key switch between the inputs while the popup is open and accepts input.
void XJLoginPopupImpl::Update() {
    const bool isOpen = _uiRoot && _uiRoot->IsActive();
    if (isOpen && _canInteract) _focusController.UpdateInput();
}

// Sends the address and password to the server. If one of them is missing, the cursor goes to its input.
void XJLoginPopupImpl::OnClickLogin() {
    for (const auto& input : {_emailInput, _passwordInput})
        if (IsBlank(input->text)) return input->Focus();
    SetInteractable(false);
    _owner->ReqXjAuth(Trim(_emailInput->text), _passwordInput->text);
}

// Accepts the printable characters of ASCII, without the space.
char32_t XJLoginPopupImpl::PasswordValidation(const std::string&, std::size_t, char32_t ch) {
    constexpr char32_t kDelete = 0x7F;
    const bool isAllowed = ch > ' ' && ch < kDelete;
    return isAllowed ? ch : 0;
}
