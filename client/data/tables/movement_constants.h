// How fast people get about: alike on all screens, and servers know by it how far somebody can have come.
#pragma once

#include <algorithm>

namespace QivData {

// In units, and units a second, for whoever carries no weight.
struct MovementConstants {
    // In a second on the ground a player gains kAcceleration * (1 + kAccelerationBonus), and loses kFriction
    // times his speed.
    static constexpr float kAcceleration = 50, kAccelerationBonus = 0.52f, kFriction = 10;
    static constexpr float kRunSpeed =
        kAcceleration * (1 + kAccelerationBonus) / kFriction;  // where the two are even

    static constexpr float kJumpSpeed = 10.8f;  // ahead, in a jump
    static constexpr float kMaxSpeed = std::max(kRunSpeed, kJumpSpeed);
    static constexpr float kClimbSpeed = 6;     // on a ladder
    static constexpr float kJumpHeight = 3.3f;  // high
};

}  // namespace QivData
