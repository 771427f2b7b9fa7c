// Turns mouse and finger events into touches for the widgets and the game's controls.
#pragma once

#include <SDL.h>

#include <array>
#include <optional>
#include <vector>

#include "engine/input/touch.h"

namespace engine {

class Ui;
class Window;

class PointerInput {
public:
    PointerInput(const Window& window, Ui& ui) : window_(window), ui_(ui) {}

    void HandleMouse(const SDL_Event& event);
    void HandleFinger(const SDL_TouchFingerEvent& event);
    void HandleWindowFocus(bool hasFocus);

    // Call these in this order in each frame, and handle the frame's events after SendDeferredTouches().
    void BeginFrame();
    void SendDeferredTouches();
    void SendMouseMovement();

    void CancelTouches();
    void LockCursor(bool isLocked);

    bool HasFocus() const { return hasFocus_; }
    bool HasDeferredTouches() const { return !deferredTouches_.empty(); }
    // Whether a touch has ended in this frame, and may have clicked something. Cancelled touches don't count.
    bool HasTouchEnded() const { return hasTouchEnded_; }

private:
    static constexpr SDL_FingerID kNoFinger = -1;

    // A place for a finger on the screen. The slot's index becomes the id of the finger's touch.
    struct FingerSlot {
        SDL_FingerID sdlId = kNoFinger;
        glm::vec2 position{0, 0};  // in pixels
        // All finger events are numbered, so that ChooseSlotForNewFinger() finds the one whose last event is
        // the oldest.
        long lastEventNumber = 0;
    };

    void HandleMotion(const SDL_MouseMotionEvent& event);
    void HandleWheel(const SDL_MouseWheelEvent& event);
    void HandleButton(const SDL_MouseButtonEvent& event);
    void EmulateTouch(const SDL_MouseButtonEvent& event);
    FingerSlot* FindSlot(SDL_FingerID finger);
    FingerSlot* ChooseSlotForNewFinger(SDL_FingerID finger);
    void RememberFinger(SDL_FingerID finger, const glm::vec2& position, FingerSlot& slot);
    int TouchId(const FingerSlot& slot) const;
    void CancelTouchOfPreviousFinger(const FingerSlot& slot);
    void SendOrDeferTouch(const TouchEvent& touchEvent);
    bool MustWaitForNextFrame(const TouchEvent& touchEvent) const;
    bool IsDeliberateMouseUse(const SDL_Event& event) const;
    bool IsEmulatedFromTouch(const SDL_Event& event) const;
    bool IsRightAfterFinger(const SDL_Event& event) const;
    bool IsWindowActivationClick() const;
    glm::vec2 ToPixels(float x, float y) const;
    float FingerRadius() const;
    float PixelsPerMillimetre() const;

    const Window& window_;
    Ui& ui_;

    glm::vec2 mousePosition_{0, 0};     // in pixels
    float wheel_ = 0;                   // turned since the last frame
    bool hasMouseMoved_ = false;        // since the last frame
    bool isEmulatedTouchDown_ = false;  // the left mouse button is touching something
    bool isCursorLocked_ = false;
    // Until this time, in ms, mouse movements may be jumps of the cursor that locking or freeing it has
    // caused.
    Uint64 cursorJumpEndTime_ = 0;

    bool hasFocus_ = true;             // the window has the keyboard
    std::optional<Uint64> focusTime_;  // when the window has last got the keyboard

    std::array<FingerSlot, 10> fingerSlots_;
    long fingerEventCount_ = 0;
    std::optional<SDL_TouchFingerEvent> lastFingerEvent_;  // tells which mouse events a finger has caused

    std::vector<int> changedTouchIds_;         // the touches that have begun or ended in this frame
    std::vector<TouchEvent> deferredTouches_;  // wait for the next frame
    bool hasTouchEnded_ = false;
};

}  // namespace engine
