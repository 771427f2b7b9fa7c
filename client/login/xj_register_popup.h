// The form for a new account at the publisher.
#pragma once

#include <string>
#include <vector>

#include "client/core/ui/ui_drop_down.h"
#include "client/core/ui/ui_widgets.h"
#include "engine/ui/button.h"

class XJLoginScene;

class XJRegisterPopupImpl : public engine::Object {
public:
    void Init(const engine::Ref<XJLoginScene>& owner, const engine::Ref<engine::SceneObject>& root);
    void SetActive(bool active);              // opens or closes the form; closing it clears the inputs
    void SetEmail(const std::string& email);  // fills in an address that the player has already entered
    void SetInteractable(bool interactable);
    void ResetValues();
    void Update();  // called in each frame

    // ---- checks of one input; they show an error beside it, or clear the error ----

    bool IsEmailValid() { return CheckEmail(); }
    bool IsRetypeEmailValid() { return CheckRepeatedEmail(); }
    bool IsPassworValid() { return CheckPassword(); }
    bool IsRetypePasswordValid() { return CheckRepeatedPassword(); }
    bool IsNicknameValid() { return CheckNickname(); }

    std::string GetBirthDay() const;  // "12/31/1999"; "01/01/1970" until year, month and day are chosen
    bool IsBirthDayValid() const;

private:
    static constexpr int START_YEAR = 1930, END_YEAR = 2010;  // years of birth in the list

    using InputCheck = bool (XJRegisterPopupImpl::*)();  // returns false and shows an error for a wrong input

    void InitInputs();
    engine::Ref<engine::TextInput> InitInput(const char* name, InputCheck checkInput);
    void LimitInputs();
    void InitErrorLabels();
    void InitBirthdayLists();
    void InitButtons();
    void InitNewsletterTick();
    void ArrangeBirthdayLists();
    bool CheckEmail();
    bool CheckRepeatedEmail();
    bool CheckPassword();
    bool CheckRepeatedPassword();
    bool CheckNickname();
    void OnInputChanged(InputCheck checkInput);
    bool CheckInputs();
    void OnClickConfirm();
    void ShowBirthdayError() const;
    void OnClickNewsletter();
    void ShowNewsletterChoice();

    engine::Ref<engine::SceneObject> _uiRoot;
    engine::Ref<XJLoginScene> _owner;
    engine::Ref<UILabelEx> _emailErrorText, _emailRetypeErrorText, _passwordErrorText,
        _passwordRetypeErrorText, _nickNameErrorText;
    engine::Ref<engine::TextInput> _emailInput, _emailRetypeInput, _passwordInput, _passwordRetypeInput,
        _nickNameInput;
    engine::Ref<UIDropDownScroll> _yearDropDown, _monthDropDown, _dayDropDown;
    engine::Ref<engine::Sprite> _emailReciveSprite;  // the tick of the newsletter's check box
    std::vector<engine::Ref<engine::Button>> _buttons;
    UIInputFocusController _focusController;
    bool _isAcceptEmail = true;  // whether the player wants the newsletter
};
