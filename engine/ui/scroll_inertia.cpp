#include "engine/ui/scroll_inertia.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/input/controls.h"
#include "engine/scene/world.h"

namespace engine {

namespace {

bool IsAnyFingerDown() {
    const auto isDown = [](const auto& finger) { return finger.phase != Touch::Phase::Up; };
    return std::ranges::any_of(Controls::Instance().Fingers(), isDown);
}

}  // namespace

// Measures the speed while a finger drags or holds the list. Afterwards the list scrolls on and slows down.
// Returns how many units the list scrolls by itself in this frame.
float ScrollInertia::Update() {
    const Clock& clock = World::current->clock;
    const bool wasHidden = lastFrame_ + 1 < clock.frameNumber;
    lastFrame_ = clock.frameNumber;
    if (wasHidden) Stop();
    const auto frameTime = static_cast<float>(clock.deltaTime);
    if (frameTime <= 0) return 0;

    const float dragged = std::exchange(dragged_, 0.0f);
    const bool isHeld = dragged != 0 || IsAnyFingerDown();
    if (!isHeld) return ScrollOn(frameTime);
    // The speed is averaged over the last frames, so that it falls to 0 if the finger rests before it is
    // lifted.
    speed_ += (dragged / frameTime - speed_) / 2;
    return 0;
}

// Slows the list down. Returns how many units it scrolls in this frame.
float ScrollInertia::ScrollOn(float frameTime) {
    constexpr float kDamping = 4;    // the speed falls by a factor of e^4 per second
    constexpr float kMinSpeed = 20;  // units per second
    if (std::abs(speed_) < kMinSpeed) speed_ = 0;
    const float distance = speed_ * frameTime;
    speed_ *= std::exp(-kDamping * frameTime);
    return distance;
}

bool ScrollInertia::IsTooFastToRead() const {
    // Units per second. In the time that a player needs to react, the list then moves by a third of a row.
    constexpr float kReadableSpeed = 100;
    return std::abs(speed_) > kReadableSpeed;
}

}  // namespace engine
