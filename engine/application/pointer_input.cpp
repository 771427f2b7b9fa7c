#include "engine/application/pointer_input.h"

#include <algorithm>
#include <utility>

#include "engine/input/controls.h"
#include "engine/render/window.h"
#include "engine/ui/ui.h"

namespace engine {

namespace {

constexpr int kMouseTouch = 0;  // the id of the touch that the left mouse button makes; fingers begin at 1

// Returns which mouse an event comes from. SDL also makes mouse events from touches, with the id
// SDL_TOUCH_MOUSEID.
Uint32 MouseId(const SDL_Event& event) {
    switch (event.type) {
        case SDL_MOUSEMOTION:
            return event.motion.which;
        case SDL_MOUSEWHEEL:
            return event.wheel.which;
        default:
            return event.button.which;
    }
}

TouchEvent::Phase PhaseOf(const SDL_TouchFingerEvent& event) {
    if (event.type == SDL_FINGERDOWN) return TouchEvent::Phase::Down;
    if (event.type == SDL_FINGERUP) return TouchEvent::Phase::Up;
    return TouchEvent::Phase::Moved;
}

bool BeginsOrEnds(const TouchEvent& touchEvent) {
    return touchEvent.phase == TouchEvent::Phase::Down || touchEvent.Ends();
}

int MouseButtonKey(Uint8 button) {
    if (button == SDL_BUTTON_LEFT) return keys::Mouse0;
    if (button == SDL_BUTTON_RIGHT) return keys::Mouse1;
    return keys::Mouse2;
}

}  // namespace

void PointerInput::BeginFrame() {
    changedTouchIds_.clear();
    hasTouchEnded_ = false;
}

void PointerInput::SendDeferredTouches() {
    const std::vector<TouchEvent> touches = std::exchange(deferredTouches_, {});
    for (const TouchEvent& touch : touches) SendOrDeferTouch(touch);
}

// The mouse moves many times in a frame, but only its last position counts.
void PointerInput::SendMouseMovement() {
    if (!hasMouseMoved_) return;
    const auto phase = isEmulatedTouchDown_ ? TouchEvent::Phase::Moved : TouchEvent::Phase::Hovering;
    const float wheel = std::exchange(wheel_, 0);
    SendOrDeferTouch({kMouseTouch, phase, mousePosition_, wheel});
    hasMouseMoved_ = false;
}

// Passes a touch event on to the game's controls and widgets, or keeps it for the next frame. A touch begins
// or ends at most once in a frame, so that code that looks once a frame doesn't miss a short tap.
void PointerInput::SendOrDeferTouch(const TouchEvent& touchEvent) {
    if (MustWaitForNextFrame(touchEvent)) {
        deferredTouches_.push_back(touchEvent);
        return;
    }
    if (BeginsOrEnds(touchEvent)) changedTouchIds_.push_back(touchEvent.id);
    // Only a touch that ends because the player lifts the finger or releases the button can click something.
    // A cancelled touch clicks nothing.
    if (touchEvent.phase == TouchEvent::Phase::Up) hasTouchEnded_ = true;
    Controls::Instance().QueueTouch(touchEvent);
    ui_.HandleTouch(touchEvent);
}

// Whether this event has to wait, because its touch has already begun or ended in this frame, or because an
// earlier event of the same touch waits, too.
bool PointerInput::MustWaitForNextFrame(const TouchEvent& touchEvent) const {
    const bool hasBegunOrEnded = std::ranges::count(changedTouchIds_, touchEvent.id) > 0;
    const bool hasDeferredEvent = std::ranges::count(deferredTouches_, touchEvent.id, &TouchEvent::id) > 0;
    return hasDeferredEvent || (BeginsOrEnds(touchEvent) && hasBegunOrEnded);
}

// Ends all touches without a click when the window loses the keyboard or goes to the background. From then
// on, the window isn't notified when the player releases buttons or lifts fingers.
void PointerInput::CancelTouches() {
    if (isEmulatedTouchDown_) {
        isEmulatedTouchDown_ = false;
        SendOrDeferTouch({kMouseTouch, TouchEvent::Phase::Cancelled, mousePosition_});
    }
    for (FingerSlot& slot : fingerSlots_) {
        const FingerSlot finger = std::exchange(slot, {});
        if (finger.sdlId != kNoFinger)
            SendOrDeferTouch({TouchId(slot), TouchEvent::Phase::Cancelled, finger.position});
    }
}

void PointerInput::HandleWindowFocus(bool hasFocus) {
    hasFocus_ = hasFocus;
    if (hasFocus) focusTime_ = SDL_GetTicks64();
}

// ---- mouse ----

// Passes a mouse event on to the game's controls and widgets. Also notes when the player changes from touch
// to the mouse.
void PointerInput::HandleMouse(const SDL_Event& event) {
    if (IsEmulatedFromTouch(event)) return;  // HandleFinger() gets the finger's own event
    Controls& controls = Controls::Instance();
    const bool isMotion = event.type == SDL_MOUSEMOTION;
    // Movements turn the view while the cursor is locked, but not while the player uses another window.
    const bool isMouseLook = isMotion && controls.isCursorLocked;
    if (isMouseLook && !hasFocus_) return;
    if (IsDeliberateMouseUse(event)) controls.usesTouch = false;

    if (isMotion)
        HandleMotion(event.motion);
    else if (event.type == SDL_MOUSEWHEEL)
        HandleWheel(event.wheel);
    else
        HandleButton(event.button);
}

// Whether the player has really moved or clicked the mouse. The game causes jumps of the cursor when it
// locks or frees the cursor, and a mouse event right after a finger's event may come from that finger.
bool PointerInput::IsDeliberateMouseUse(const SDL_Event& event) const {
    const bool isCursorJump = event.type == SDL_MOUSEMOTION && SDL_GetTicks64() <= cursorJumpEndTime_;
    return !isCursorJump && !IsRightAfterFinger(event);
}

void PointerInput::HandleMotion(const SDL_MouseMotionEvent& event) {
    Controls& controls = Controls::Instance();
    // The first movement after the cursor was locked is a jump from the cursor's previous position.
    if (controls.isCursorLocked && !isCursorLocked_) return;
    controls.QueueMouse({event.xrel, -event.yrel}, 0);
    if (controls.isCursorLocked) return;
    mousePosition_ = ToPixels(static_cast<float>(event.x), static_cast<float>(event.y));
    hasMouseMoved_ = true;
}

void PointerInput::HandleWheel(const SDL_MouseWheelEvent& event) {
    const float steps = event.preciseY != 0 ? event.preciseY : static_cast<float>(event.y);
    Controls::Instance().QueueMouse({0, 0}, steps);
    if (Controls::Instance().isCursorLocked) return;
    wheel_ += steps;
    hasMouseMoved_ = true;
}

// Passes a mouse button on to the game. The left button is a touch at the cursor, and the other buttons are
// keys. While the cursor is locked, it has no position, so the left button is a key as well.
void PointerInput::HandleButton(const SDL_MouseButtonEvent& event) {
    Controls& controls = Controls::Instance();
    const bool isDown = event.type == SDL_MOUSEBUTTONDOWN;
    // A click that brings the player back from another window must not fire a shot in the match. Its release
    // has no effect, because Controls ignores the release of a key that isn't held.
    if (isDown && controls.isCursorLocked && IsWindowActivationClick()) return;

    // A touch that has begun before the cursor was locked also ends as a touch.
    const bool isTouch =
        event.button == SDL_BUTTON_LEFT && (!controls.isCursorLocked || isEmulatedTouchDown_);
    if (!isTouch) return controls.QueueKey(MouseButtonKey(event.button), isDown);
    // The button may have been pressed as a key, while the cursor was locked.
    if (!isDown) controls.QueueKey(keys::Mouse0, false);
    EmulateTouch(event);
}

// Begins or ends the touch of the left button.
void PointerInput::EmulateTouch(const SDL_MouseButtonEvent& event) {
    const bool isDown = event.type == SDL_MOUSEBUTTONDOWN;
    if (isDown == isEmulatedTouchDown_) return;
    mousePosition_ = ToPixels(static_cast<float>(event.x), static_cast<float>(event.y));
    isEmulatedTouchDown_ = isDown;
    hasMouseMoved_ = false;
    SendOrDeferTouch({kMouseTouch, isDown ? TouchEvent::Phase::Down : TouchEvent::Phase::Up, mousePosition_});
}

// Locks the mouse cursor, which hides it and keeps it in the window, or frees it. If the left button is
// touching something, that touch ends in both cases.
void PointerInput::LockCursor(bool isLocked) {
    if (isLocked == isCursorLocked_) return;
    isCursorLocked_ = isLocked;
    constexpr Uint64 kJumpTime = 200;  // ms, in which a freed cursor returns to its position
    cursorJumpEndTime_ = SDL_GetTicks64() + kJumpTime;
    SDL_SetRelativeMouseMode(isLocked ? SDL_TRUE : SDL_FALSE);
    if (!isEmulatedTouchDown_) return;
    isEmulatedTouchDown_ = false;
    SendOrDeferTouch({kMouseTouch, TouchEvent::Phase::Up, mousePosition_});
}

// Whether a click that comes now is probably the one with which the player has returned to the window. The
// window may get that click some frames after the focus.
bool PointerInput::IsWindowActivationClick() const {
    constexpr Uint64 kLongestDelay = 200;  // ms
    return !hasFocus_ || (focusTime_ && SDL_GetTicks64() < *focusTime_ + kLongestDelay);
}

// Converts a position in the window, where y points down, to the pixels of a touch, where it points up.
glm::vec2 PointerInput::ToPixels(float x, float y) const {
    glm::ivec2 windowSize;  // in the desktop's coordinates, which aren't always pixels
    SDL_GetWindowSize(window_.Handle(), &windowSize.x, &windowSize.y);
    const glm::vec2 pixels = window_.Size(), fraction = glm::vec2(x, y) / glm::vec2(glm::max(windowSize, 1));
    return {fraction.x * pixels.x, (1 - fraction.y) * pixels.y};
}

// ---- fingers ----

// Turns a finger's event into a touch, whose id is the number of the finger's slot.
void PointerInput::HandleFinger(const SDL_TouchFingerEvent& event) {
    if (event.touchId == SDL_MOUSE_TOUCHID) return;  // comes from the mouse, and HandleMouse() gets it, too
    lastFingerEvent_ = event;                        // for IsEmulatedFromTouch()
    const bool isNewFinger = event.type == SDL_FINGERDOWN;
    FingerSlot* const slot = isNewFinger ? ChooseSlotForNewFinger(event.fingerId) : FindSlot(event.fingerId);
    if (!slot) return;  // for example because the finger's touch was cancelled

    Controls::Instance().usesTouch = true;
    const int touchId = TouchId(*slot);
    if (isNewFinger) CancelTouchOfPreviousFinger(*slot);
    // SDL's y points down, and that of a touch points up.
    const glm::vec2 position = glm::vec2(event.x, 1 - event.y) * glm::vec2(window_.Size());
    if (event.type == SDL_FINGERUP)
        *slot = {};  // is free for another finger
    else
        RememberFinger(event.fingerId, position, *slot);
    SendOrDeferTouch(
        {.id = touchId, .phase = PhaseOf(event), .position = position, .radius = FingerRadius()});
}

void PointerInput::RememberFinger(SDL_FingerID finger, const glm::vec2& position, FingerSlot& slot) {
    ++fingerEventCount_;
    slot = {.sdlId = finger, .position = position, .lastEventNumber = fingerEventCount_};
}

// Returns the id of the touch that the slot's finger makes.
int PointerInput::TouchId(const FingerSlot& slot) const {
    return static_cast<int>(&slot - fingerSlots_.data()) + 1;  // 0 is the mouse
}

// Cancels the touch of the slot's previous finger, if the system hasn't reported that this finger has left
// the screen.
void PointerInput::CancelTouchOfPreviousFinger(const FingerSlot& slot) {
    if (slot.sdlId != kNoFinger)
        SendOrDeferTouch({TouchId(slot), TouchEvent::Phase::Cancelled, slot.position});
}

// Returns null if the finger has no slot.
PointerInput::FingerSlot* PointerInput::FindSlot(SDL_FingerID finger) {
    const auto found = std::ranges::find(fingerSlots_, finger, &FingerSlot::sdlId);
    return found == fingerSlots_.end() ? nullptr : &*found;
}

// Returns a free slot for a finger that comes down. Some systems don't report every finger that leaves the
// screen, so all slots may be taken: then the result is the slot whose finger has had no events for the
// longest time.
PointerInput::FingerSlot* PointerInput::ChooseSlotForNewFinger(SDL_FingerID finger) {
    if (FingerSlot* const previousSlot = FindSlot(finger)) return previousSlot;
    return &*std::ranges::min_element(fingerSlots_, {}, &FingerSlot::lastEventNumber);  // 0 in a free slot
}

// Half the width of a finger in pixels.
float PointerInput::FingerRadius() const {
    constexpr float kFingerWidth = 7;  // mm
    return kFingerWidth / 2 * PixelsPerMillimetre();
}

// Returns how many pixels of the screen are a millimetre. If the system doesn't know the screen's size, it
// counts as that of a phone, where fingers are used most.
float PointerInput::PixelsPerMillimetre() const {
    constexpr float kInch = 25.4f, kPhoneHeight = 68;  // mm
    float pixelsPerInch = 0;
    const int display = SDL_GetWindowDisplayIndex(window_.Handle());
    const bool isSizeKnown =
        display >= 0 && SDL_GetDisplayDPI(display, &pixelsPerInch, nullptr, nullptr) == 0;
    return isSizeKnown ? pixelsPerInch / kInch : static_cast<float>(window_.Size().y) / kPhoneHeight;
}

// Whether a finger has caused this mouse event. SDL repeats a finger's events as mouse events with the id
// SDL_TOUCH_MOUSEID. The X window system repeats the first finger that comes while the cursor is locked, too,
// but like an ordinary mouse. Such a click is recognised by coming right after the finger's event.
bool PointerInput::IsEmulatedFromTouch(const SDL_Event& event) const {
    if (MouseId(event) == SDL_TOUCH_MOUSEID) return true;
    const bool isButtonDown = event.type == SDL_MOUSEBUTTONDOWN;
    return isButtonDown && IsRightAfterFinger(event) && lastFingerEvent_->type == SDL_FINGERDOWN;
}

// Whether the mouse event has come within a moment after the last event of a finger.
bool PointerInput::IsRightAfterFinger(const SDL_Event& event) const {
    constexpr Uint32 kLongestDelay = 50;  // ms
    return lastFingerEvent_ && event.common.timestamp - lastFingerEvent_->timestamp < kLongestDelay;
}

}  // namespace engine
