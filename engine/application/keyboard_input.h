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

    // Shows what an input method has composed so far, for example half a Korean syllable.
    void HandleComposition(const std::string& text);

    // Turns text events, and the keyboard on a phone's screen, on while a text field has the focus, and off
    // again later. `canFocusChange`: events of this frame may still give a text field the focus.
    void FollowFocus(bool canFocusChange);

private:
    static int SDLCALL WatchEvent(void* self, SDL_Event* event);
    bool IsCommitQueued() const;
    void ShowInputMethodBeside(const TextInput& input) const;

    const Window& window_;
    const Ui& ui_;
    std::string composition_;           // the last text that the input method has composed, until it is typed
    bool isInputMethodActive_ = false;  // the input method is composing
    bool hadFocusedInput_ = false;      // a text field had the focus at the end of the last frame
    std::atomic<bool> mayOpenInput_ = false;  // a key or click that may open a text field came since then
};

// Whether the key confirms or closes something, so that a text field may open or close because of it.
bool IsConfirmOrCancelKey(const SDL_Event& event);

}  // namespace engine
