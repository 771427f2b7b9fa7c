// Signs in to the publisher's account by e-mail and password.
#pragma once

#include "client/core/ui/ui_widgets.h"
#include "engine/ui/button.h"

class XJLoginScene;

class XJLoginPopupImpl : public engine::Object {
public:
    void Init(const engine::Ref<XJLoginScene>& owner, const engine::Ref<engine::SceneObject>& root);
    void SetActive(bool active);  // with the address that was used last
    void SetInteractable(bool interactable);
    void FocusPassword();  // for the password
    void SetInputValue(const std::string& email, const std::string& password);
    std::string NewEmail() const;  // that he has written; none if it is the one used last
    void Update();                 // in each frame

    // Of who signed in last on this device; none if he came another way.
    static std::string LastEmail();
    static void SaveLastEmail(const std::string& mail);

    // What can stand in a password; 0 for what can't.
    static char32_t PasswordValidation(const std::string& text, std::size_t pos, char32_t ch);

private:
    void OnClickLogin();
    void OnClickExit() { SetActive(false); }

    engine::Ref<engine::SceneObject> _uiRoot;
    engine::Ref<XJLoginScene> _owner;
    engine::Ref<engine::TextInput> _emailInput, _passwordInput;
    engine::Ref<engine::Button> _loginBtn, _registerBtn;
    UIInputFocusController _focusController;
    bool _canInteract = true;
};
