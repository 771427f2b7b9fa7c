// Asks for the e-mail address and password of the publisher's account.
#pragma once

#include "client/core/ui/ui_widgets.h"
#include "engine/ui/button.h"

class XJLoginScene;

class XJLoginPopupImpl : public engine::Object {
public:
    void Init(const engine::Ref<XJLoginScene>& owner, const engine::Ref<engine::SceneObject>& root);
    void SetActive(bool active);  // opens or closes the popup
    void SetInteractable(bool interactable);
    void FocusPassword();
    void SetInputValue(const std::string& email, const std::string& password);
    // The e-mail address that the player has typed. Empty if the input still contains the address of the last
    // login, because that address has an account already.
    std::string NewEmail() const;
    void Update();  // called in each frame

    // The address of the last login on this device. It is empty if the player used another kind of account.
    static std::string LastEmail();
    static void SaveLastEmail(const std::string& email);

    // Filters the characters of a password input: returns `ch` if it is allowed, otherwise 0.
    static char32_t PasswordValidation(const std::string& text, std::size_t pos, char32_t ch);

private:
    void InitInputs();
    void InitButtons();
    void HideRegisterButton();
    void OnClickLogin();
    void OnClickExit() { SetActive(false); }

    engine::Ref<engine::SceneObject> _uiRoot;
    engine::Ref<XJLoginScene> _owner;
    engine::Ref<engine::TextInput> _emailInput, _passwordInput;
    engine::Ref<engine::Button> _loginBtn, _registerBtn;
    UIInputFocusController _focusController;
    bool _canInteract = true;
};
