#include "engine/ui/scroll_inertia.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/input/controls.h"
#include "engine/scene/world.h"

namespace engine {

float ScrollInertia::Next() {
    constexpr float kSlows = 4, kStands = 20;  // a second, units a second
    const Clock& clock = World::current->clock;
    if (std::exchange(frame_, clock.frame) + 1 < clock.frame) Stop();  // it was closed meanwhile
    const auto frame = static_cast<float>(clock.delta);
    if (frame <= 0) return 0;
    const float way = std::exchange(dragged_, 0.0f);
    const auto isDown = [](const auto& finger) { return finger.phase != Touch::Phase::Up; };
    if (way != 0 || std::ranges::any_of(Controls::Instance().Fingers(), isDown)) {
        speed_ += (way / frame - speed_) / 2;  // a finger that rests before it leaves stops the list
        return 0;
    }
    if (std::abs(speed_) < kStands) speed_ = 0;
    const float further = speed_ * frame;
    speed_ *= std::exp(-kSlows * frame);
    return further;
}

bool ScrollInertia::IsFast() const {
    constexpr float kReadable = 100;  // units a second: a third of a line, until a finger is there
    return std::abs(speed_) > kReadable;
}

}  // namespace engine
