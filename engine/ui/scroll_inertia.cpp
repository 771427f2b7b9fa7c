#include "engine/ui/scroll_inertia.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/input/controls.h"
#include "engine/scene/world.h"

namespace engine {

namespace {

bool IsAnyFingerDown() {
    const auto isDown = [](const auto& finger) { return finger.phase != TouchEvent::Phase::Up; };
    return std::ranges::any_of(Controls::Instance().Fingers(), isDown);
}

}  // namespace

// Stops a list that was hidden since the last frame, so that it doesn't scroll on when it is shown again.
void ScrollInertia::StopIfHidden() {
    const long frame = World::current->clock.frameNumber;
    const bool wasHidden = lastFrame_ + 1 < frame;
    lastFrame_ = frame;
    if (wasHidden) Stop();
}

// Measures how fast a finger drags the list. The speed is averaged over the last frames, so that it falls to
// 0 if the finger rests before it is lifted.
void ScrollInertia::MeasureSpeed(float dragDistance, float frameTime) {
    speed_ += (dragDistance / frameTime - speed_) / 2;
}

// Returns how far the list scrolls by itself in this frame, in UI units. Returns 0 while a finger drags or
// holds the list.
float ScrollInertia::Update() {
    StopIfHidden();
    const auto frameTime = static_cast<float>(World::current->clock.deltaTime);
    const bool isPaused = frameTime <= 0;
    if (isPaused) return 0;

    const float dragDistance = std::exchange(dragDistance_, 0.0f);
    const bool isHeld = dragDistance != 0 || IsAnyFingerDown();
    if (!isHeld) return ContinueScrolling(frameTime);
    MeasureSpeed(dragDistance, frameTime);
    return 0;
}

// Slows the list down. Returns how far it scrolls in this frame, in UI units.
float ScrollInertia::ContinueScrolling(float frameTime) {
    constexpr float kDamping = 4;    // the speed falls by a factor of e^4 per second
    constexpr float kMinSpeed = 20;  // UI units per second
    if (std::abs(speed_) < kMinSpeed) speed_ = 0;
    const float distance = speed_ * frameTime;
    speed_ *= std::exp(-kDamping * frameTime);
    return distance;
}

bool ScrollInertia::IsTooFastToRead() const {
    // UI units per second. At this speed, the list moves by a third of a row in the time that a player needs
    // to react.
    constexpr float kReadableSpeed = 100;
    return std::abs(speed_) > kReadableSpeed;
}

}  // namespace engine
