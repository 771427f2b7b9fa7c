// Reads the window system's events at the start of each frame, and passes them on to the game's controls,
// widgets and text fields.
#pragma once

#include <SDL.h>

#include <optional>

#include "engine/application/keyboard_input.h"
#include "engine/application/pointer_input.h"
#include "engine/core/ref.h"

namespace engine {

class EventHandler : public Object {
public:
    EventHandler(const Window& window, Ui& ui);

    void HandleEvents();

    bool HasFocus() const { return pointer_.HasFocus(); }

    // Whether this frame must be drawn even if no widget has changed. A window event requests several such
    // frames, and each call takes one of them.
    bool TakeRedrawRequest() {
        if (framesToRedraw_ == 0) return false;
        --framesToRedraw_;
        return true;
    }

private:
    void HandleEvent(const SDL_Event& event);
    void HandleWindowEvent(const SDL_WindowEvent& event);
    void HandleOrDeferKey(const SDL_Event& event);
    void HandleDeferredInput();
    void HandleQueuedEvents();
    void UpdateCursor();
    void ReleaseKeysAndTouches();
    void ReleaseKeysIfDesktopTookKeyboard();

    // Whether some input waits for the next frame. All later input then has to wait, too, so that the order
    // stays the same.
    bool HasDeferredInput() const { return deferredKey_ || pointer_.HasDeferredTouches(); }

    // Whether a text field may open or close at the end of this frame, because a touch has ended or the
    // player has pressed a key like Return or Escape, which confirms or closes something.
    bool CanTextFieldFocusChange() const {
        return hasPressedReturnOrEscapeInFrame_ || pointer_.HasTouchEnded();
    }

    // A tap, Return or Escape may open a text field at the end of this frame, and input that waits for the
    // next frame may do so at the end of that one.
    bool MayTextFieldOpenSoon() const { return CanTextFieldFocusChange() || HasDeferredInput(); }

    const Window& window_;
    PointerInput pointer_;
    KeyboardInput keyboard_;
    int framesToRedraw_ = 0;                        // even if no widget has changed
    bool hasPressedReturnOrEscapeInFrame_ = false;  // see IsConfirmOrCancelKey()
    std::optional<SDL_Event> deferredKey_;          // a key or text event that waits for the next frame
    Uint64 grabCheckTime_ = 0;        // when the keyboard grab was checked last, in milliseconds
    bool isKeyboardGrabbed_ = false;  // the result of the last check
};

}  // namespace engine
