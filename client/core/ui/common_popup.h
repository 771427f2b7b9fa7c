// The two kinds of popups that PopupManager shows.
#pragma once

#include <optional>

#include "client/core/ui/popup_manager.h"
#include "client/core/ui/ui_label_ex.h"
#include "engine/ui/button.h"
#include "engine/ui/scroll_bar.h"
#include "engine/ui/text_list.h"

// A popup with a title, a text, and up to two buttons.
class CommonPopup : public engine::Component {
public:
    // The buttons for one kind of popup: either a single button, or a pair.
    struct ButtonSet {
        engine::Ref<engine::SceneObject> _gameObject;
        engine::Ref<engine::Button> _confirmBtn, _cancelBtn;
        HAS_FIELDS(ButtonSet)

        void Show(const PopupManager::Action& confirm, const PopupManager::Action& cancel) const;
        void Hide() const;
        bool IsVisible() const;
    };

    engine::Ref<engine::Widget> _background;  // covers the screen
    engine::Ref<engine::Label> _titleLabel, _contentLabel;
    ButtonSet _oneBtnSet, _twoBtnSet;
    HAS_FIELDS(CommonPopup)

    void Show(ePopupType popupType, const std::string& title, const std::string& content,
              PopupManager::Action confirm, PopupManager::Action cancel);
    void Hide();

private:
    void OnFrame() override;
    PopupManager::Action CloseAndThen(PopupManager::Action action);
    void ShowTexts(const std::string& title, const std::string& content);
    void ShowButtons(ePopupType popupType, const PopupManager::Action& onConfirm,
                     const PopupManager::Action& onCancel);

    std::optional<glm::vec3> _contentPosition;  // where the layout puts the text, below the title
    PopupManager::Token _issueToken;
};

// A popup with a long text that can be scrolled.
class TextViewPopup : public engine::Component {
public:
    engine::Ref<UILabelEx> _titleText;
    engine::Ref<engine::TextList> _contentText;
    engine::Ref<engine::ScrollBar> _scrollBar;
    engine::Ref<engine::Button> _exitBtn;
    HAS_FIELDS(TextViewPopup)

    void OnCreated() override;
    void Show(const std::string& title, const std::string& content);
    void Hide();

private:
    void OnFrame() override;

    PopupManager::Token _issueToken;
};
