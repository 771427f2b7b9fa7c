#include "engine/application/event_handler.h"

#include <utility>

#include "engine/application/application.h"
#include "engine/application/keyboard_grab.h"
#include "engine/input/controls.h"
#include "engine/render/window.h"

namespace engine {

namespace {

constexpr int kRedrawsAfterWindowEvent = 2;

bool IsKeyboardEvent(const SDL_Event& event) {
    return event.type >= SDL_KEYDOWN && event.type < SDL_MOUSEMOTION;
}

}  // namespace

EventHandler::EventHandler(const Window& window, Ui& ui)
    : window_(window), pointer_(window, ui), keyboard_(window, ui) {}

// Handles the events that have come since the last frame, and passes them on to Controls, where the game
// reads its input.
void EventHandler::HandleEvents() {
    pointer_.BeginFrame();
    hasPressedReturnOrEscapeInFrame_ = false;
    ReleaseKeysIfDesktopTookKeyboard();
    HandleDeferredInput();  // before the events in the queue, which are newer
    HandleQueuedEvents();
    pointer_.SendMouseMovement();  // last, because only the mouse's last position in the frame counts
    Controls::Instance().ApplyQueuedInput();
    UpdateCursor();
    keyboard_.UpdateTextInputMode(MayTextFieldOpenSoon());
}

// Handles the touches and the key that the last frame has deferred. If a finger comes down and leaves in the
// same frame, the end of the touch waits for the next one, so that the game sees the tap. A key waits while a
// text field may open or close.
void EventHandler::HandleDeferredInput() {
    pointer_.SendDeferredTouches();
    const std::optional<SDL_Event> deferredKey = std::exchange(deferredKey_, {});
    if (deferredKey) HandleOrDeferKey(*deferredKey);
}

// Locks and hides the cursor if the game asks for it. The cursor is hidden, but not locked, for players who
// use a touch screen: while it is locked, the X window system reports new fingers twice, and loses those that
// touched the screen before.
void EventHandler::UpdateCursor() {
    const Controls& controls = Controls::Instance();
    pointer_.LockCursor(controls.isCursorLocked && !controls.usesTouch);
    SDL_ShowCursor(controls.isCursorLocked ? SDL_DISABLE : SDL_ENABLE);
}

// Handles the events in SDL's queue. Stops at the first event that has to wait for the next frame, so that no
// later event overtakes it.
void EventHandler::HandleQueuedEvents() {
    SDL_Event event;
    while (!HasDeferredInput() &&
           SDL_PeepEvents(&event, 1, SDL_GETEVENT, SDL_FIRSTEVENT, SDL_LASTEVENT) > 0) {
        if (IsKeyboardEvent(event))
            HandleOrDeferKey(event);
        else
            HandleEvent(event);
    }
}

// Handles a keyboard event, or keeps it for the next frame. After a tap or a key like Return, a text field
// may open or close at the end of the frame. Keys that follow wait until then, so that they reach the new
// text field, or the game if the field has closed.
void EventHandler::HandleOrDeferKey(const SDL_Event& event) {
    if (CanTextFieldFocusChange()) {
        deferredKey_ = event;
        return;
    }
    hasPressedReturnOrEscapeInFrame_ = IsConfirmOrCancelKey(event);
    HandleEvent(event);
}

// Passes an event on to the code for its type. Events of types that aren't listed here are ignored.
void EventHandler::HandleEvent(const SDL_Event& event) {
    switch (event.type) {
        case SDL_QUIT:
            return Application::Instance().Quit();
        case SDL_APP_WILLENTERBACKGROUND:
            ReleaseKeysAndTouches();
            return Application::Instance().SetPaused(true);
        case SDL_APP_DIDENTERFOREGROUND:
            return Application::Instance().SetPaused(false);
        case SDL_WINDOWEVENT:
            return HandleWindowEvent(event.window);
        case SDL_KEYDOWN:
        case SDL_KEYUP:
            return keyboard_.HandleKey(event.key);
        case SDL_TEXTINPUT:
            return keyboard_.HandleText(event.text.text);
        case SDL_TEXTEDITING:
            return keyboard_.HandleComposition(event.edit.text);
        case SDL_TEXTEDITING_EXT:  // a long composition
            keyboard_.HandleComposition(event.editExt.text);
            return SDL_free(event.editExt.text);
        case SDL_MOUSEMOTION:
        case SDL_MOUSEBUTTONDOWN:
        case SDL_MOUSEBUTTONUP:
        case SDL_MOUSEWHEEL:
            return pointer_.HandleMouse(event);
        case SDL_FINGERDOWN:
        case SDL_FINGERMOTION:
        case SDL_FINGERUP:
            return pointer_.HandleFinger(event.tfinger);
        default:
            return;
    }
}

void EventHandler::HandleWindowEvent(const SDL_WindowEvent& event) {
    framesToRedraw_ = kRedrawsAfterWindowEvent;
    if (event.event == SDL_WINDOWEVENT_FOCUS_GAINED) {
        pointer_.HandleWindowFocus(true);
    } else if (event.event == SDL_WINDOWEVENT_FOCUS_LOST) {
        pointer_.HandleWindowFocus(false);
        ReleaseKeysAndTouches();
    }
}

// Releases all held keys and ends all touches when the window loses the keyboard or goes to the background.
// From then on, the window isn't notified when the player releases keys or lifts fingers.
void EventHandler::ReleaseKeysAndTouches() {
    pointer_.CancelTouches();
    Controls::Instance().ReleaseAll();
}

// Releases all keys if the desktop has grabbed the keyboard, because the window isn't notified when the
// player releases them. The keyboard only counts as grabbed if two checks in a row say so: at the first, the
// event of a released key may still be on its way to the window.
void EventHandler::ReleaseKeysIfDesktopTookKeyboard() {
    constexpr Uint64 kInterval = 100;  // ms
    if (SDL_GetTicks64() < grabCheckTime_ + kInterval) return;
    grabCheckTime_ = SDL_GetTicks64();
    const bool wasGrabbed = isKeyboardGrabbed_;
    isKeyboardGrabbed_ = IsKeyboardGrabbedByDesktop(window_.Handle());
    if (!wasGrabbed || !isKeyboardGrabbed_) return;
    SDL_ResetKeyboard();  // otherwise SDL takes the next press for the repetition of a held key
    ReleaseKeysAndTouches();
}

}  // namespace engine
