// How fast players move. Clients move them with these numbers, and servers check with the same ones how far a
// player can have come.
#pragma once

#include <algorithm>

namespace QivData {

// Lengths are in units, speeds in units per second. They hold for a player without a heavy weapon.
struct MovementConstants {
    // On the ground a player gains kAcceleration * (1 + kAccelerationBonus) of speed per second, and loses
    // kFriction times his speed. He runs at the speed at which both are equal.
    static constexpr float kAcceleration = 50, kAccelerationBonus = 0.52f, kFriction = 10;
    static constexpr float kRunSpeed = kAcceleration * (1 + kAccelerationBonus) / kFriction;

    static constexpr float kMaxRunSpeed = 10.8f;  // largest horizontal speed in a jump
    static constexpr float kMaxSpeed = std::max(kRunSpeed, kMaxRunSpeed);
    static constexpr float kClimbSpeed = 6;     // speed on a ladder
    static constexpr float kJumpHeight = 3.3f;  // how far the feet leave the ground
};

}  // namespace QivData
