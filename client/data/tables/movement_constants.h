// How fast players move. Clients move them with these numbers, and servers check with the same ones how far a
// player can have come.
#pragma once

#include <algorithm>

namespace QivData {

// How a player without a heavy weapon moves. Lengths are in units of the game's world, of which 2.25 are a
// metre. Speeds are in units per second.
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
