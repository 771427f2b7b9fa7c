// Shows popups on top of the current screen.
//
//     PopupManager::ShowCommonPopup(ePopupType::TwoButton, text_id::kNotice, kLogoutQuestion,
//                                   {this, &Options::Logout}, {});
#pragma once

#include <string>
#include <vector>

#include "engine/core/signal.h"

enum class ePopupType : int { NoneButton, OneButton, TwoButton };

namespace engine {
class TextInput;
}
class CommonPopup;
class TextViewPopup;

// A text for a popup. It is created from a string, or from a text id of the string table.
class PopupText {
public:
    PopupText(int textId);
    PopupText(std::string text) : _text(std::move(text)) {}
    PopupText(const char* text) : _text(text) {}
    operator const std::string&() const { return _text; }

private:
    std::string _text;
};

class PopupManager {
public:
    using Action = engine::Handler<>;

    // Replaces the popup that is open. The popup closes before `confirm` or `cancel` runs.
    static void ShowCommonPopup(ePopupType popupType, const PopupText& title, const PopupText& content,
                                Action confirm, Action cancel);
    static void ShowCommonPopup(ePopupType popupType, const PopupText& content, Action confirm,
                                Action cancel);
    static void ShowError(const PopupText& title, const PopupText& content);  // with the error sound
    // Shows what the player has received, with the sound of a purchase.
    static void ShowReward(const PopupText& title, const PopupText& content, Action confirm = {});
    static void HideCommomPopup();
    static bool IsShowingPopup();
    static void SetCommonPopupMessage(const std::string& newMsg);  // changes the text of the open popup

    static void ShowTextViewPopup(const PopupText& title, const PopupText& content);
    static bool IsTextViewPopupRunning();
    static void SetTermsOfService(const std::string& text);
    static void SetPrivacyPolicy(const std::string& text);
    static void ShowTermsOfServicePopup();
    static void ShowPrivacyPolicyPopup();

    // Every popup holds a token while it is open. The token that was acquired last belongs to the popup in
    // front, and only that one receives keys.
    class Token {
    public:
        Token() = default;
        Token(const Token&) = delete;
        ~Token() { Release(); }
        void Acquire();              // puts the popup in front of all others, so that it gets the keys
        void AcquireWithKeyboard();  // also takes the focus away from text inputs until the token is released
        void Release();
        // Whether the key was pressed in this frame and is meant for this popup. Other popups don't receive
        // that press any more. `worksWhileBlocked`: also while touches are blocked.
        bool TryConsumeBackKey(bool worksWhileBlocked = false) const;
        bool TryConsumeKey(int key, bool worksWhileBlocked = false) const;

    private:
        int _number = -1;                               // -1: not acquired. Later tokens have higher numbers.
        engine::Ref<engine::TextInput> _previousInput;  // gets the focus back when the token is released
    };
    // Whether a popup is open, or was closed by a key in this frame.
    static bool IsActiveIssueToken();

private:
    struct State;
};
