#include "client/core/ui/common_popup.h"

#include "client/core/ui/popup_manager.h"
#include "engine/input/controls.h"
#include "engine/scene/class_info.h"

using namespace engine;

FIELDS(CommonPopup::ButtonSet, void, _gameObject, _confirmBtn, _cancelBtn)
FIELDS(CommonPopup, void, _background, _titleLabel, _contentLabel, _oneBtnSet, _twoBtnSet)
FIELDS(TextViewPopup, void, _titleText, _contentText, _scrollBar, _exitBtn)
REGISTER_COMPONENT(CommonPopup)
REGISTER_COMPONENT(TextViewPopup)

void CommonPopup::ButtonSet::Show(const PopupManager::Action& confirm,
                                  const PopupManager::Action& cancel) const {
    if (_confirmBtn) _confirmBtn->onClick.Set(confirm);
    if (_cancelBtn) _cancelBtn->onClick.Set(cancel);
    _gameObject->SetActive(true);
}

void CommonPopup::ButtonSet::Hide() const {
    if (_confirmBtn) _confirmBtn->onClick.Clear();
    if (_cancelBtn) _cancelBtn->onClick.Clear();
    if (_gameObject) _gameObject->SetActive(false);
}

void CommonPopup::Show(ePopupType popupType, const std::string& title, const std::string& content,
                       PopupManager::Action confirm, PopupManager::Action cancel) {
    _issueToken.AcquireWithKeyboard();
    _titleLabel->text = title;
    _contentLabel->text = content;
    SceneObject& words = _contentLabel->Owner();
    if (!_contentPosition) _contentPosition = words.Local().position;
    words.SetLocalPosition(*_contentPosition + glm::vec3(0, title.empty() ? 20 : 0, 0));
    _oneBtnSet.Hide();
    _twoBtnSet.Hide();
    const auto thenHide = [this](PopupManager::Action action) {
        return PopupManager::Action(this, [this, action] {
            Hide();
            action();
        });
    };
    if (popupType != ePopupType::NoneButton)
        (popupType == ePopupType::OneButton ? _oneBtnSet : _twoBtnSet)
            .Show(thenHide(confirm), thenHide(cancel));
    Owner().SetSiblingIndex(~std::size_t(0));
    Owner().SetActive(true);
}

// To leave a question is to say no; what only informs has been read.
void CommonPopup::OnFrame() {
    const bool asks = _twoBtnSet._gameObject && _twoBtnSet._gameObject->IsLocallyActive();
    const ButtonSet& buttons = asks ? _twoBtnSet : _oneBtnSet;
    const bool isYes = _issueToken.TryConsumeKey(keys::Return);
    if (!isYes && !_issueToken.TryConsumeBackKey()) return;
    const auto& answer = isYes || !asks ? buttons._confirmBtn : buttons._cancelBtn;
    if (answer && buttons._gameObject->IsLocallyActive()) answer->onClick();  // some only ask to wait
}

void CommonPopup::Hide() {
    _contentLabel->text.clear();
    _oneBtnSet.Hide();
    _twoBtnSet.Hide();
    Owner().SetActive(false);
    _issueToken.Release();
}

void TextViewPopup::OnCreated() { _exitBtn->onClick.Set({this, &TextViewPopup::Hide}); }

void TextViewPopup::Show(const std::string& title, const std::string& content) {
    _issueToken.AcquireWithKeyboard();
    Owner().SetSiblingIndex(~std::size_t(0));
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
