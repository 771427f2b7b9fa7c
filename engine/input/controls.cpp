#include "engine/input/controls.h"

#include <algorithm>

#include "engine/core/process_state.h"

namespace engine {

Controls& Controls::Instance() { return ProcessState::Persistent<Controls>(); }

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

void Controls::QueueKey(int key, bool down) { keyChanges_.push_back({key, down}); }
void Controls::QueueTouch(const Touch& touch) { touches_.push_back(touch); }
void Controls::QueueMouse(const glm::vec2& moved, float wheel) {
    nextMouseMovement_ += moved;
    nextWheel_ += wheel;
}

void Controls::ReleaseAll() {
    for (const auto& [key, state] : keys_)
        if (state.isHeld) QueueKey(key, false);
    // Presses that are still queued have to be followed by a release, too.
    for (const KeyChange& change : std::vector(keyChanges_))
        if (change.isDown) QueueKey(change.key, false);
    for (const Finger& finger : fingers_)
        if (finger.phase != Touch::Phase::Up)
            QueueTouch({finger.id, Touch::Phase::Cancelled, finger.position});
}

void Controls::BeginFrame() {
    ++frame_;
    mouseMovement_ = std::exchange(nextMouseMovement_, {0, 0});
    wheel_ = std::exchange(nextWheel_, 0);
    UpdateKeys();
    UpdateFingers();
    const auto isDown = [](const Finger& finger) { return finger.phase != Touch::Phase::Up; };
    const bool isFingerDown = !isCursorLocked && std::ranges::any_of(fingers_, isDown);
    SetHeld(keys::Mouse0, isMouseButtonHeld_ || isFingerDown);
}

// Applies the queued key changes. Each key changes at most once in a frame; further changes wait for the next
// one.
void Controls::UpdateKeys() {
    std::vector<int> changedKeys;
    for (const KeyChange& change : std::exchange(keyChanges_, {})) {
        const bool hasChanged = std::ranges::find(changedKeys, change.key) != changedKeys.end();
        if (hasChanged || MustWait(change)) {
            keyChanges_.push_back(change);  // for the next frame
            continue;
        }
        if (IsOrderedPress(change)) DropWaitingClicks();
        if (ApplyKeyChange(change)) changedKeys.push_back(change.key);
    }
}

// Whether another change that waits for the next frame has to be applied before this one.
bool Controls::MustWait(const KeyChange& change) const {
    return std::ranges::any_of(keyChanges_, [&](const KeyChange& waiting) {
        return waiting.key == change.key || (IsOrderedPress(waiting) && IsOrderedPress(change));
    });
}

bool Controls::IsOrderedPress(const KeyChange& change) const {
    return change.isDown && orderedKeys.contains(change.key);
}

// Drops the waiting changes of the left mouse button, except for the last one: it says whether the button is
// still down.
void Controls::DropWaitingClicks() {
    auto remaining = std::ranges::count(keyChanges_, keys::Mouse0, &KeyChange::key);
    std::erase_if(keyChanges_, [&](const KeyChange& change) {
        if (change.key != keys::Mouse0) return false;
        --remaining;
        return remaining > 0;
    });
}

// Returns false if the key was already in this state.
bool Controls::ApplyKeyChange(const KeyChange& change) {
    KeyState& state = keys_[change.key];
    const bool isMouseButton = change.key == keys::Mouse0;
    const bool wasHeld = isMouseButton ? isMouseButtonHeld_ : state.isHeld;
    if (wasHeld == change.isDown) return false;
    if (change.isDown) state.pressNumber = ++pressCount_;
    if (isMouseButton)
        isMouseButtonHeld_ = change.isDown;  // BeginFrame() combines it with the fingers
    else
        SetHeld(change.key, change.isDown);
    return true;
}

void Controls::SetHeld(int key, bool isHeld) {
    KeyState& state = keys_[key];
    if (state.isHeld == isHeld) return;
    state.isHeld = isHeld;
    (isHeld ? state.pressedFrame : state.releasedFrame) = frame_;
}

// Applies the queued touches. A finger comes down or is lifted at most once in a frame; the rest has to wait.
void Controls::UpdateFingers() {
    std::erase_if(fingers_, [](const Finger& finger) { return finger.phase == Touch::Phase::Up; });
    for (Finger& finger : fingers_) {
        finger.movement = {0, 0};
        finger.phase = Touch::Phase::Moved;
    }
    std::vector<int> changedFingers;  // the fingers that came down or were lifted in this frame
    for (const Touch& touch : std::exchange(touches_, {})) {
        pointer_ = touch.position;
        if (touch.phase == Touch::Phase::Hovering) continue;
        const bool isChange = touch.phase != Touch::Phase::Moved;
        const bool hasChanged = std::ranges::find(changedFingers, touch.id) != changedFingers.end();
        const bool isWaiting = std::ranges::find(touches_, touch.id, &Touch::id) != touches_.end();
        if (isWaiting || (isChange && hasChanged)) {
            touches_.push_back(touch);  // for the next frame
            continue;
        }
        if (isChange) changedFingers.push_back(touch.id);
        const auto finger = std::ranges::find(fingers_, touch.id, &Finger::id);
        if (finger == fingers_.end()) {
            if (touch.phase == Touch::Phase::Down) fingers_.push_back({touch, {0, 0}});
            continue;
        }
        finger->movement += touch.position - finger->position;
        finger->position = touch.position;
        if (touch.Ends()) finger->phase = Touch::Phase::Up;
    }
}

}  // namespace engine
