#include "client/core/ui/common_popup.h"

#include <limits>

#include "client/core/ui/popup_manager.h"
#include "engine/input/controls.h"
#include "engine/scene/class_info.h"

using namespace engine;

FIELDS(CommonPopup::ButtonSet, void, _gameObject, _confirmBtn, _cancelBtn)
FIELDS(CommonPopup, void, _background, _titleLabel, _contentLabel, _oneBtnSet, _twoBtnSet)
FIELDS(TextViewPopup, void, _titleText, _contentText, _scrollBar, _exitBtn)
REGISTER_COMPONENT(CommonPopup)
REGISTER_COMPONENT(TextViewPopup)

namespace {

// Puts a popup in front of all other objects with the same parent.
void PutInFront(SceneObject& popup) { popup.SetSiblingIndex(std::numeric_limits<std::size_t>::max()); }

}  // namespace

void CommonPopup::ButtonSet::Show(const PopupManager::Action& confirm,
                                  const PopupManager::Action& cancel) const {
    if (_confirmBtn) _confirmBtn->onClick.Set(confirm);
    if (_cancelBtn) _cancelBtn->onClick.Set(cancel);
    _gameObject->SetActive(true);
}

bool CommonPopup::ButtonSet::IsVisible() const { return _gameObject && _gameObject->IsLocallyActive(); }

void CommonPopup::ButtonSet::Hide() const {
    if (_confirmBtn) _confirmBtn->onClick.Clear();
    if (_cancelBtn) _cancelBtn->onClick.Clear();
    if (_gameObject) _gameObject->SetActive(false);
}

// Returns what a button does: it closes the popup, and then runs the action. In the other order, it would
// also close a popup that the action opens.
PopupManager::Action CommonPopup::CloseAndThen(PopupManager::Action action) {
    const auto closeAndRun = [this, action = std::move(action)] {
        Hide();
        action();
    };
    return {this, closeAndRun};
}

// Opens the popup in front of everything else. `confirm` and `cancel` are called when the player presses the
// button of that name, if this type of popup has one.
void CommonPopup::Show(ePopupType popupType, const std::string& title, const std::string& content,
                       PopupManager::Action confirm, PopupManager::Action cancel) {
    _issueToken.AcquireWithKeyboard();  // only this popup receives keys until Hide()
    ShowTexts(title, content);
    ShowButtons(popupType, CloseAndThen(std::move(confirm)), CloseAndThen(std::move(cancel)));
    PutInFront(Owner());
    Owner().SetActive(true);
}

// Shows the buttons of this type of popup. A popup of the type NoneButton has none.
void CommonPopup::ShowButtons(ePopupType popupType, const PopupManager::Action& onConfirm,
                              const PopupManager::Action& onCancel) {
    _oneBtnSet.Hide();
    _twoBtnSet.Hide();
    if (popupType == ePopupType::OneButton) _oneBtnSet.Show(onConfirm, onCancel);
    if (popupType == ePopupType::TwoButton) _twoBtnSet.Show(onConfirm, onCancel);
}

// Without a title, the text moves up into the middle of the popup.
void CommonPopup::ShowTexts(const std::string& title, const std::string& content) {
    constexpr float kOffsetWithoutTitle = 20;
    _titleLabel->text = title;
    _contentLabel->text = content;
    SceneObject& contentObject = _contentLabel->Owner();
    if (!_contentPosition) _contentPosition = contentObject.LocalPose().position;
    const float offset = title.empty() ? kOffsetWithoutTitle : 0;
    contentObject.SetLocalPosition(*_contentPosition + glm::vec3(0, offset, 0));
}

// Lets keys answer the popup. Return presses the confirm button, and the back key presses the cancel button.
// If the popup has a single button, both keys press that. A popup without buttons ignores both keys.
void CommonPopup::OnFrame() {
    const bool hasTwoButtons = _twoBtnSet.IsVisible();
    const ButtonSet& buttons = hasTwoButtons ? _twoBtnSet : _oneBtnSet;
    const auto& cancelButton = hasTwoButtons ? buttons._cancelBtn : buttons._confirmBtn;
    const auto press = [&buttons](const auto& button) {
        if (button && buttons.IsVisible()) button->onClick();
    };
    if (_issueToken.TryConsumeKey(keys::Return))
        press(buttons._confirmBtn);
    else if (_issueToken.TryConsumeBackKey())
        press(cancelButton);
}

void CommonPopup::Hide() {
    _contentLabel->text.clear();
    _oneBtnSet.Hide();
    _twoBtnSet.Hide();
    Owner().SetActive(false);
    _issueToken.Release();
}

void TextViewPopup::OnCreated() { _exitBtn->onClick.Set({this, &TextViewPopup::Hide}); }

// Opens the popup and scrolls the text to its top.
void TextViewPopup::Show(const std::string& title, const std::string& content) {
    _issueToken.AcquireWithKeyboard();
    PutInFront(Owner());
    Owner().SetActive(true);
    _titleText->SetText(title);
    _contentText->Clear();
    _contentText->Add(content);
    _contentText->scroll = 0;
}

void TextViewPopup::OnFrame() {
    if (_issueToken.TryConsumeBackKey() || _issueToken.TryConsumeKey(keys::Return)) Hide();
}

void TextViewPopup::Hide() {
    Owner().SetActive(false);
    _issueToken.Release();
}
