#include "engine/ui/scroll_inertia.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/input/controls.h"
#include "engine/scene/world.h"

namespace engine {

// Measures the speed while a finger drags the list. Afterwards the list scrolls on and slows down. Returns
// how many units the list scrolls by itself in this frame.
float ScrollInertia::Update() {
    constexpr float kDamping = 4;    // per second
    constexpr float kMinSpeed = 20;  // units per second
    const Clock& clock = World::current->clock;
    const bool wasHidden = lastFrame_ + 1 < clock.frameNumber;
    lastFrame_ = clock.frameNumber;
    if (wasHidden) Stop();
    const auto frameTime = static_cast<float>(clock.deltaTime);
    if (frameTime <= 0) return 0;

    const float dragged = std::exchange(dragged_, 0.0f);
    const auto isDown = [](const auto& finger) { return finger.phase != Touch::Phase::Up; };
    if (dragged != 0 || std::ranges::any_of(Controls::Instance().Fingers(), isDown)) {
        // The speed is an average of the last frames. If the finger rests before it is lifted, it falls to 0.
        speed_ += (dragged / frameTime - speed_) / 2;
        return 0;
    }
    if (std::abs(speed_) < kMinSpeed) speed_ = 0;
    const float distance = speed_ * frameTime;
    speed_ *= std::exp(-kDamping * frameTime);
    return distance;
}

bool ScrollInertia::IsTooFastToRead() const {
    constexpr float kReadableSpeed = 100;  // units per second: a third of a row while the player reacts
    return std::abs(speed_) > kReadableSpeed;
}

}  // namespace engine
