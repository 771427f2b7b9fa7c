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

// The sibling index that puts a popup in front of all other objects with the same parent.
constexpr std::size_t kLastSibling = std::numeric_limits<std::size_t>::max();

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

// Returns what a button does: it closes the popup, and then runs the action. In this order, the action can
// open another popup.
PopupManager::Action CommonPopup::CloseAndThen(PopupManager::Action action) {
    const auto closeAndRun = [this, action = std::move(action)] {
        Hide();
        action();
    };
    return {this, closeAndRun};
}

// Opens the popup in front of everything else, with the buttons that the layout has for this type of popup.
// `confirm` and `cancel` are called when the player presses the button of that name, if there is one. The
// player can't close a popup of the type NoneButton: it stays open until Hide() is called.
void CommonPopup::Show(ePopupType popupType, const std::string& title, const std::string& content,
                       PopupManager::Action confirm, PopupManager::Action cancel) {
    const ButtonSet &singleButton = _oneBtnSet, &buttonPair = _twoBtnSet;
    PopupManager::Token& inputFocus = _issueToken;
    inputFocus.AcquireWithKeyboard();  // until Hide(), only this popup receives keys
    ShowTexts(title, content);
    singleButton.Hide();
    buttonPair.Hide();
    const PopupManager::Action onConfirm = CloseAndThen(std::move(confirm));
    const PopupManager::Action onCancel = CloseAndThen(std::move(cancel));
    if (popupType == ePopupType::OneButton) singleButton.Show(onConfirm, onCancel);
    if (popupType == ePopupType::TwoButton) buttonPair.Show(onConfirm, onCancel);
    Owner().SetSiblingIndex(kLastSibling);
    Owner().SetActive(true);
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
    const ButtonSet &singleButton = _oneBtnSet, &buttonPair = _twoBtnSet;
    const bool hasTwoButtons = buttonPair.IsVisible();
    const ButtonSet& buttons = hasTwoButtons ? buttonPair : singleButton;
    const bool isReturnPressed = _issueToken.TryConsumeKey(keys::Return);
    if (!isReturnPressed && !_issueToken.TryConsumeBackKey()) return;
    const bool isConfirmed = isReturnPressed || !hasTwoButtons;
    const auto& button = isConfirmed ? buttons._confirmBtn : buttons._cancelBtn;
    if (button && buttons.IsVisible()) button->onClick();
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
    Owner().SetSiblingIndex(kLastSibling);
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
