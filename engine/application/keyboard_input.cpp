#include "engine/application/keyboard_input.h"

#include <algorithm>
#include <array>

#include "engine/input/controls.h"
#include "engine/render/screen.h"
#include "engine/render/window.h"
#include "engine/ui/text_input.h"
#include "engine/ui/ui.h"

namespace engine {

namespace {

// A range of SDL's key codes, and the first of the engine's codes for them.
struct KeyRange {
    SDL_Keycode first, last;
    int key;
};
constexpr KeyRange kKeyRanges[] = {{SDLK_KP_1, SDLK_KP_9, keys::Keypad0 + 1},
                                   {SDLK_KP_0, SDLK_KP_0, keys::Keypad0},
                                   {SDLK_KP_PERIOD, SDLK_KP_PERIOD, keys::KeypadPeriod},
                                   {SDLK_KP_ENTER, SDLK_KP_ENTER, keys::Return},
                                   {SDLK_KP_DIVIDE, SDLK_KP_PLUS, keys::KeypadDivide},
                                   {SDLK_F1, SDLK_F12, keys::F1},
                                   {SDLK_AC_BACK, SDLK_AC_BACK, keys::Escape},  // the back button of a phone
                                   {SDLK_UP, SDLK_UP, keys::Up},
                                   {SDLK_DOWN, SDLK_DOWN, keys::Down},
                                   {SDLK_RIGHT, SDLK_RIGHT, keys::Right},
                                   {SDLK_LEFT, SDLK_LEFT, keys::Left},
                                   {SDLK_INSERT, SDLK_INSERT, keys::Insert},
                                   {SDLK_HOME, SDLK_HOME, keys::Home},
                                   {SDLK_END, SDLK_END, keys::End},
                                   {SDLK_PAGEUP, SDLK_PAGEUP, keys::PageUp},
                                   {SDLK_PAGEDOWN, SDLK_PAGEDOWN, keys::PageDown},
                                   {SDLK_CAPSLOCK, SDLK_CAPSLOCK, keys::CapsLock},
                                   {SDLK_RSHIFT, SDLK_RSHIFT, keys::RightShift},
                                   {SDLK_LSHIFT, SDLK_LSHIFT, keys::LeftShift},
                                   {SDLK_RCTRL, SDLK_RCTRL, keys::RightControl},
                                   {SDLK_LCTRL, SDLK_LCTRL, keys::LeftControl},
                                   {SDLK_RALT, SDLK_RALT, keys::RightAlt},
                                   {SDLK_LALT, SDLK_LALT, keys::LeftAlt}};

// Translates SDL's key code into the one of engine/input/keys.h. Returns 0 for keys that the engine doesn't
// know.
int ToKey(SDL_Keycode code) {
    if (code >= 0 && code < 256) return code;  // letters, digits and signs have the same codes in both
    for (const KeyRange& range : kKeyRanges)
        if (code >= range.first && code <= range.last) return range.key + (code - range.first);
    return 0;
}

// Returns the key that a US keyboard has at the position of the pressed one. So W, A, S and D lie together on
// every keyboard, whatever is printed on them.
int ToKeyByPosition(const SDL_Keysym& pressed) {
    const int position = pressed.scancode;
    if (position >= SDL_SCANCODE_A && position <= SDL_SCANCODE_Z) return 'a' + position - SDL_SCANCODE_A;
    if (position >= SDL_SCANCODE_1 && position <= SDL_SCANCODE_9) return '1' + position - SDL_SCANCODE_1;
    if (position == SDL_SCANCODE_0) return '0';
    if (position == SDL_SCANCODE_LEFTBRACKET) return '[';
    if (position == SDL_SCANCODE_RIGHTBRACKET) return ']';
    return ToKey(pressed.sym);
}

// Returns the key that a text field gets: the one with the typed letter. If keys.h has no code for that
// letter, for example a Cyrillic one, it is the key at the same position on a US keyboard.
int ToTextFieldKey(const SDL_Keysym& pressed) {
    const int typedKey = ToKey(pressed.sym);
    return typedKey ? typedKey : ToKeyByPosition(pressed);
}

// Whether the game gets the key, too, while the player writes in a text field. Other keys only type there.
bool ReachesGameWhileTyping(int key) {
    const bool isFunctionKey = key >= keys::F1 && key <= keys::F11;
    return key == keys::Escape || key == keys::Up || key == keys::Down || isFunctionKey;
}

// Converts a widget's position in the world to a position in the window, where y points down.
glm::ivec2 WorldToWindow(const glm::vec3& worldPosition, const glm::ivec2& windowSize) {
    const Screen& screen = Screen::Instance();
    const glm::vec2 fraction = screen.ToPixels(glm::vec2(worldPosition)) / screen.size;
    return glm::ivec2(glm::vec2(fraction.x, 1 - fraction.y) * glm::vec2(windowSize));
}

}  // namespace

bool IsConfirmOrCancelKey(const SDL_Event& event) {
    const bool isKey = event.type == SDL_KEYDOWN || event.type == SDL_KEYUP;
    if (!isKey || event.key.repeat) return false;
    const SDL_Keycode key = event.key.keysym.sym;
    return key == SDLK_RETURN || key == SDLK_KP_ENTER || key == SDLK_ESCAPE || key == SDLK_AC_BACK;
}

KeyboardInput::KeyboardInput(const Window& window, const Ui& ui) : window_(window), ui_(ui) {
    SDL_AddEventWatch(&WatchEvent, this);
}

KeyboardInput::~KeyboardInput() { SDL_DelEventWatch(&WatchEvent, this); }

// SDL calls this as soon as an event arrives. If the event is a key or click that may open a text field, text
// events are turned on at once, and not only when the field has opened. Otherwise letters that the player
// types during a long frame would be lost.
int KeyboardInput::WatchEvent(void* self, SDL_Event* event) {
    const bool isMouseButton = event->type == SDL_MOUSEBUTTONDOWN || event->type == SDL_MOUSEBUTTONUP;
    const bool isClick = isMouseButton && !SDL_GetRelativeMouseMode();
    if (!IsConfirmOrCancelKey(*event) && !isClick) return 0;
    static_cast<KeyboardInput*>(self)->canInputOpenTextField_ = true;
    SDL_EventState(SDL_TEXTINPUT, SDL_ENABLE);
    return 0;
}

// If an input method (IME) has finished its composition with the pressed key, types the composed text before
// the key takes effect. Otherwise, Return would submit a text without its last syllable.
void KeyboardInput::FinishComposition(const Ref<TextInput>& textField) {
    const bool isComposing = textField && textField->IsComposing(), isCommitQueued = IsCommitQueued();
    if (isComposing && isCommitQueued) textField->Type(composition_);
    // From now on, the same text is new input, which HandleText() must not mistake for text that the field
    // has already typed.
    if (!isComposing && !isCommitQueued) composition_.clear();
}

// Passes a key on to the game's controls, to the text field that has the focus, or to both. The game gets
// keys by their position on the keyboard, and text fields by what they type.
void KeyboardInput::HandleKey(const SDL_KeyboardEvent& event) {
    const int gameKey = ToKeyByPosition(event.keysym), textFieldKey = ToTextFieldKey(event.keysym);
    if (textFieldKey == 0) return;  // keys.h doesn't contain this key
    if (event.type == SDL_KEYDOWN)
        HandlePressedKey(gameKey, textFieldKey, event);
    else  // even while the player writes in a text field, the game may still count the key as held
        Controls::Instance().QueueKey(gameKey, /*isDown=*/false);
}

void KeyboardInput::HandlePressedKey(int gameKey, int textFieldKey, const SDL_KeyboardEvent& event) {
    const Ref<TextInput> textField = TextInput::Current();
    FinishComposition(textField);
    const bool isForGame = !textField || ReachesGameWhileTyping(textFieldKey);
    if (isForGame && !event.repeat) Controls::Instance().QueueKey(gameKey, /*isDown=*/true);
    if (textField) HandleTextFieldKey(textField, textFieldKey, event);
}

// Lets a key that was pressed take effect in a text field: Tab moves the focus to another field, Return
// submits the text, and all others edit it.
void KeyboardInput::HandleTextFieldKey(const Ref<TextInput>& textField, int key,
                                       const SDL_KeyboardEvent& event) const {
    const TextInput::ModifierKeys heldModifiers{.shift = bool(event.keysym.mod & KMOD_SHIFT),
                                                .control = bool(event.keysym.mod & KMOD_CTRL)};
    if (key == keys::Tab) return textField->MoveFocus(heldModifiers.shift);
    if (key != keys::Return) return textField->Press(key, heldModifiers);
    // Return submits the text like a click on a button, so it does nothing while buttons are blocked.
    const bool canSubmit = !event.repeat && !ui_.isInputBlocked;
    if (canSubmit) textField->Submit();
}

// Shows what an input method has composed so far, for example half a Korean syllable.
void KeyboardInput::HandleComposition(const std::string& text) {
    const auto textField = TextInput::Current();
    isInputMethodComposing_ = !text.empty();
    if (isInputMethodComposing_ || (textField && textField->IsComposing())) composition_ = text;
    if (textField) textField->SetComposition(text);
}

// An input method may commit a composition after the text field has already taken it over, because the player
// pressed a key or left the field. Then the text isn't typed a second time.
void KeyboardInput::HandleText(const std::string& text) {
    const auto textField = TextInput::Current();
    const bool isComposing = textField && textField->IsComposing();
    const bool isAlreadyTyped = !isComposing && composition_ == text;
    isInputMethodComposing_ = false;
    if (isComposing || !IsCommitQueued()) composition_.clear();
    if (textField && !isAlreadyTyped) textField->Type(text);
}

// Whether the input method has finished the composition, although its events are still in the queue. Some
// input methods send the key that ends a syllable before the syllable itself.
bool KeyboardInput::IsCommitQueued() const {
    SDL_Event composition;
    const bool hasNextComposition =
        SDL_PeepEvents(&composition, 1, SDL_PEEKEVENT, SDL_TEXTEDITING, SDL_TEXTEDITING) > 0;
    // If the next composition event has a text, the input method is still composing: the pressed key, for
    // example Shift, hasn't finished the composition.
    if (!hasNextComposition || *composition.edit.text) return false;
    std::array<SDL_Event, 32> texts;
    const int count = SDL_PeepEvents(texts.data(), texts.size(), SDL_PEEKEVENT, SDL_TEXTINPUT, SDL_TEXTINPUT);
    return std::any_of(texts.begin(), texts.begin() + std::max(count, 0),
                       [&](const SDL_Event& event) { return composition_ == event.text.text; });
}

// Turns text events on while a text field has the focus, and off afterwards. On a phone, this also shows and
// hides the keyboard on the screen. If `mayTextFieldOpen` is true, text events stay on, because the first
// letters that the player types into a new text field would be lost otherwise.
void KeyboardInput::UpdateTextInputMode(bool mayTextFieldOpen) {
    auto textField = TextInput::Current();
    if (textField && HasPlayerClosedKeyboard()) {
        textField->Focus(false);  // the next touch of the text field brings the keyboard back
        textField = nullptr;
    }
    if (textField) PlaceImeCandidates(*textField);
    const bool isComposing = textField && textField->IsComposing();
    if (!isComposing) ResetInputMethod();
    StartOrStopTextEvents(bool(textField), mayTextFieldOpen);
    hadFocusedTextField_ = bool(textField);
}

// Whether the player has closed the keyboard on the screen while a text field had the focus. The program
// doesn't stop text events during that time, so if they have stopped, the player has done it.
bool KeyboardInput::HasPlayerClosedKeyboard() const {
    return hadFocusedTextField_ && !SDL_IsTextInputActive();
}

// Lets the input method forget its composition, because the text field was left or has taken over the text.
// Does nothing if the input method isn't composing.
void KeyboardInput::ResetInputMethod() {
    if (!isInputMethodComposing_) return;
    isInputMethodComposing_ = false;
    SDL_ClearComposition();
}

// Starts text events when a text field gets the focus. When the text field loses the focus, text events stay
// on as long as another field may open. SDL_StopTextInput() would drop the letters in the queue that are
// meant for that field.
void KeyboardInput::StartOrStopTextEvents(bool hasFocusedTextField, bool mayTextFieldOpen) {
    const bool canRecentInputOpenTextField = canInputOpenTextField_.exchange(false);  // see WatchEvent()
    const bool needsTextEvents = canRecentInputOpenTextField || mayTextFieldOpen;
    if (hasFocusedTextField) {
        if (!hadFocusedTextField_) SDL_StartTextInput();
    } else if (!needsTextEvents && SDL_IsTextInputActive()) {
        SDL_StopTextInput();
    }
}

// Tells the input method (IME) where the text field is, so that the list of characters from which the player
// chooses appears beside it.
void KeyboardInput::PlaceImeCandidates(const TextInput& textField) const {
    const auto widget = textField.Owner().Get<Widget>();
    if (!widget) return;
    const Rect area = widget->Area();
    const Pose& pose = textField.Owner().WorldPose();
    glm::ivec2 windowSize;  // in the desktop's coordinates, which aren't always pixels
    SDL_GetWindowSize(window_.Handle(), &windowSize.x, &windowSize.y);
    const glm::ivec2 lowerLeft = WorldToWindow(pose.FromLocal({area.min, 0}), windowSize);
    const glm::ivec2 upperRight = WorldToWindow(pose.FromLocal({area.max, 0}), windowSize);
    const SDL_Rect rect{lowerLeft.x, upperRight.y, upperRight.x - lowerLeft.x, lowerLeft.y - upperRight.y};
    SDL_SetTextInputRect(&rect);
}

}  // namespace engine
