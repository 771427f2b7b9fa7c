// The popups that any code can show, over whatever screen is up.
//
//     PopupManager::ShowCommonPopup(ePopupType::TwoButton, 620, 100848, {this, &Options::Logout}, {});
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

// What a popup shows: a number means that text of the string table.
class PopupText {
public:
    PopupText(int id);
    PopupText(std::string text) : _text(std::move(text)) {}
    PopupText(const char* text) : _text(text) {}
    operator const std::string&() const { return _text; }

private:
    std::string _text;
};

class PopupManager {
public:
    using Action = engine::Handler<>;

    // One at a time, the newest. It is gone before its action runs.
    static void ShowCommonPopup(ePopupType popupType, const PopupText& title, const PopupText& content,
                                Action confirm, Action cancel);
    static void ShowCommonPopup(ePopupType popupType, const PopupText& content, Action confirm,
                                Action cancel);
    static void ShowError(const PopupText& title, const PopupText& content);  // with the sound of it
    static void ShowReward(const PopupText& title, const PopupText& content,
                           Action confirm = {});  // and this
    static void HideCommomPopup();
    static bool IsShowingPopup();
    static void SetCommonPopupMessage(const std::string& newMsg);

    static void ShowTextViewPopup(const PopupText& title, const PopupText& content);
    static bool IsTextViewPopupRunning();
    static void SetTermsOfService(const std::string& text);
    static void SetPrivacyPolicy(const std::string& text);
    static void ShowTermsOfServicePopup();
    static void ShowPrivacyPolicyPopup();

    // Held by every popup while it is open: then the back key is the popup's, the newest one's first.
    class Token {
    public:
        Token() = default;
        Token(const Token&) = delete;
        ~Token() { Release(); }
        void Acquire();              // in place of one it has already
        void AcquireWithKeyboard();  // the same, and nobody writes in what it covers until it goes
        void Release();
        // It was just pressed, and nobody else has taken it. `always`: also while touches are blocked.
        bool TryConsumeBackKey(bool always = false) const;
        bool TryConsumeKey(int key, bool always = false) const;

    private:
        int _number = -1;
        engine::Ref<engine::TextInput> _previousInput;  // goes on then
    };
    static bool IsActiveIssueToken();  // or one has just closed by the back key

private:
    struct State;
};
