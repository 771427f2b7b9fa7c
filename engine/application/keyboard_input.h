// Passes key presses on to the game's controls, and typed text to the text field that has the focus.
#pragma once

#include <SDL.h>

#include <atomic>
#include <string>

namespace engine {

class TextInput;
class Ui;
class Window;

class KeyboardInput {
public:
    KeyboardInput(const Window& window, const Ui& ui);
    ~KeyboardInput();
    KeyboardInput(const KeyboardInput&) = delete;
    KeyboardInput& operator=(const KeyboardInput&) = delete;

    void HandleKey(const SDL_KeyboardEvent& event);
    void HandleText(const std::string& text);
    void HandleComposition(const std::string& text);  // text that an input method may still change

    // Call this when the frame's events have been handled. `mayTextFieldOpen` is true if a text field may get
    // the focus soon because of these events.
    void UpdateTextInputMode(bool mayTextFieldOpen);

private:
    static int SDLCALL WatchEvent(void* self, SDL_Event* event);
    void HandlePressedKey(int gameKey, int textFieldKey, const SDL_KeyboardEvent& event);
    void FinishComposition(const Ref<TextInput>& textField);
    void HandleTextFieldKey(const Ref<TextInput>& textField, int key, const SDL_KeyboardEvent& event) const;
    bool IsCommitQueued() const;
    bool HasPlayerClosedKeyboard() const;
    void ResetInputMethod();
    void StartOrStopTextEvents(bool hasFocusedTextField, bool mayTextFieldOpen);
    void PlaceImeCandidates(const TextInput& textField) const;

    const Window& window_;
    const Ui& ui_;
    std::string composition_;  // the last text that the input method has composed, until it is typed
    bool isInputMethodComposing_ = false;  // the input method is composing
    bool hadFocusedTextField_ = false;     // a text field had the focus at the end of the last frame
    // A key or click that may open a text field has come since the end of the last frame. WatchEvent() sets
    // this, and SDL may call it on another thread.
    std::atomic<bool> canInputOpenTextField_ = false;
};

// Whether the key confirms or closes something, so that a text field may open or close because of it.
bool IsConfirmOrCancelKey(const SDL_Event& event);

}  // namespace engine
