#include "engine/input/controls.h"

#include <algorithm>

#include "engine/core/global_objects.h"

namespace engine {

namespace {

bool Contains(const std::vector<int>& list, int value) {
    return std::ranges::find(list, value) != list.end();
}

}  // namespace

Controls& Controls::Instance() { return GlobalObjects::GetPersistent<Controls>(); }

bool Controls::WasPressed(int key) const {
    const auto found = keys_.find(key);
    return found != keys_.end() && found->second.pressedFrame == frame_;
}
bool Controls::IsHeld(int key) const {
    const auto found = keys_.find(key);
    return found != keys_.end() && found->second.isHeld;
}
bool Controls::WasReleased(int key) const {
    const auto found = keys_.find(key);
    return found != keys_.end() && found->second.releasedFrame == frame_;
}
long Controls::PressNumber(int key) const {
    const auto found = keys_.find(key);
    return found == keys_.end() ? 0 : found->second.pressNumber;
}

float Controls::Axis(std::string_view name) const {
    if (name == "Mouse X") return mouseMovement_.x;
    if (name == "Mouse Y") return mouseMovement_.y;
    return name == "Mouse ScrollWheel" ? wheel_ : 0;
}

void Controls::QueueKey(int key, bool isDown) { queuedKeyChanges_.push_back({key, isDown}); }
void Controls::QueueTouch(const TouchEvent& event) { queuedTouchEvents_.push_back(event); }
void Controls::QueueMouse(const glm::vec2& movement, float wheel) {
    nextMouseMovement_ += movement;
    nextWheel_ += wheel;
}

// Releases all keys and fingers when the window has lost the keyboard. From then on, the window isn't
// notified when the player releases them.
void Controls::ReleaseAll() {
    for (const auto& [key, state] : keys_)
        if (state.isHeld) QueueKey(key, false);
    // Keys whose presses are still queued have to be released, too.
    for (const KeyChange& change : std::vector(queuedKeyChanges_))
        if (change.isDown) QueueKey(change.key, false);
    for (const Finger& finger : fingers_)
        if (finger.phase != TouchEvent::Phase::Up)
            QueueTouch({finger.id, TouchEvent::Phase::Cancelled, finger.position});
}

// Applies the input that was queued since the last frame. While the cursor isn't locked, a finger on the
// screen counts as the left mouse button.
void Controls::ApplyQueuedInput() {
    ++frame_;
    mouseMovement_ = std::exchange(nextMouseMovement_, {0, 0});
    wheel_ = std::exchange(nextWheel_, 0);
    UpdateKeys();
    UpdateFingers();
    const auto isDown = [](const Finger& finger) { return finger.phase != TouchEvent::Phase::Up; };
    const bool isFingerDown = !isCursorLocked && std::ranges::any_of(fingers_, isDown);
    SetHeld(keys::Mouse0, isMouseButtonHeld_ || isFingerDown);
}

// Applies the queued key changes. Each key changes at most once in a frame; further changes wait for the
// next one. If the player presses one of the `orderedKeys`, such as those that choose a weapon, clicks that
// still wait are dropped, because they were meant for the previous weapon.
void Controls::UpdateKeys() {
    std::vector<int> changedKeys;
    for (const KeyChange& change : std::exchange(queuedKeyChanges_, {})) {
        const bool hasChanged = Contains(changedKeys, change.key);
        if (hasChanged || MustWait(change)) {
            queuedKeyChanges_.push_back(change);  // for the next frame
            continue;
        }
        if (IsOrderedPress(change)) DropWaitingClicks();
        if (ApplyKeyChange(change)) changedKeys.push_back(change.key);
    }
}

// Whether this change has to wait for the next frame, because an earlier change of the same key waits, or
// because both changes are presses of `orderedKeys`, whose order must not change.
bool Controls::MustWait(const KeyChange& change) const {
    return std::ranges::any_of(queuedKeyChanges_, [&](const KeyChange& waiting) {
        return waiting.key == change.key || (IsOrderedPress(waiting) && IsOrderedPress(change));
    });
}

bool Controls::IsOrderedPress(const KeyChange& change) const {
    return change.isDown && orderedKeys.contains(change.key);
}

// Drops the clicks that wait for the next frame, because the player meant the weapon before the one that was
// just chosen. The last change of the mouse button stays, because it says whether the button is still down.
void Controls::DropWaitingClicks() {
    auto waitingClicks = std::ranges::count(queuedKeyChanges_, keys::Mouse0, &KeyChange::key);
    std::erase_if(queuedKeyChanges_, [&](const KeyChange& change) {
        if (change.key != keys::Mouse0) return false;
        --waitingClicks;
        const bool isLast = waitingClicks == 0;
        return !isLast;
    });
}

// Presses or releases a key. Returns false if the key was already in this state.
bool Controls::ApplyKeyChange(const KeyChange& change) {
    KeyState& state = keys_[change.key];
    const bool isMouseButton = change.key == keys::Mouse0;
    const bool wasHeld = isMouseButton ? isMouseButtonHeld_ : state.isHeld;
    if (wasHeld == change.isDown) return false;
    if (change.isDown) state.pressNumber = ++pressCount_;
    if (isMouseButton)
        isMouseButtonHeld_ = change.isDown;  // ApplyQueuedInput() combines it with the fingers
    else
        SetHeld(change.key, change.isDown);
    return true;
}

void Controls::SetHeld(int key, bool isHeld) {
    KeyState& state = keys_[key];
    if (state.isHeld == isHeld) return;
    state.isHeld = isHeld;
    if (isHeld)
        state.pressedFrame = frame_;
    else
        state.releasedFrame = frame_;
}

// Removes the fingers that were lifted in the last frame. The others rest until a touch event moves them.
void Controls::PrepareFingersForNewFrame() {
    std::erase_if(fingers_, [](const Finger& finger) { return finger.phase == TouchEvent::Phase::Up; });
    for (Finger& finger : fingers_) {
        finger.movement = {0, 0};
        finger.phase = TouchEvent::Phase::Moved;  // a finger that rests has this phase, too
    }
}

static bool HasEventOf(int finger, const std::vector<TouchEvent>& events) {
    return std::ranges::find(events, finger, &TouchEvent::id) != events.end();
}

static bool IsPressOrRelease(const TouchEvent& event) {
    return event.phase == TouchEvent::Phase::Down || event.Ends();
}

// Whether an event has to wait for the next frame, because its finger has already come down or was lifted in
// this one. The finger's later events wait as well, so that they stay in their order.
static bool MustWaitForNextFrame(const TouchEvent& event, const std::vector<int>& changedFingers,
                                 const std::vector<TouchEvent>& waitingEvents) {
    const bool wouldChangeTwice = IsPressOrRelease(event) && Contains(changedFingers, event.id);
    return wouldChangeTwice || HasEventOf(event.id, waitingEvents);
}

// Applies the queued touch events. If a finger comes down and is lifted in the same frame, the second event
// waits for the next one, so that even the shortest tap is noticed.
void Controls::UpdateFingers() {
    PrepareFingersForNewFrame();
    std::vector<int> changedFingers;        // ids of fingers that came down or were lifted in this frame
    std::vector<TouchEvent> waitingEvents;  // events that are left for the next frame
    for (const TouchEvent& event : queuedTouchEvents_) {
        // The pointer moves even if the event has to wait, so that it doesn't lag behind the finger.
        pointerPosition_ = event.position;
        if (event.phase == TouchEvent::Phase::Hovering) continue;
        if (MustWaitForNextFrame(event, changedFingers, waitingEvents)) {
            waitingEvents.push_back(event);
            continue;
        }
        if (IsPressOrRelease(event)) changedFingers.push_back(event.id);
        ApplyTouchEvent(event);
    }
    queuedTouchEvents_ = std::move(waitingEvents);
}

// Adds a finger that came down, or updates the one that has moved or was lifted.
void Controls::ApplyTouchEvent(const TouchEvent& event) {
    const auto finger = std::ranges::find(fingers_, event.id, &Finger::id);
    if (finger == fingers_.end()) {
        if (event.phase == TouchEvent::Phase::Down) fingers_.push_back({event, {0, 0}});
        return;
    }
    finger->movement += event.position - finger->position;
    finger->position = event.position;
    if (event.Ends()) finger->phase = TouchEvent::Phase::Up;
}

}  // namespace engine
