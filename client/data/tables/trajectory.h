// The flight of a launcher's projectile. Clients move the projectile along it, and servers check with the
// same formula where it can have exploded.
#pragma once

#include <glm/vec3.hpp>

namespace QivData {

struct Trajectory {
    static constexpr float kFuseTime = 5;  // seconds after which the projectile explodes in the air
    // Seconds of flight that collision checks treat as a straight line.
    static constexpr float kTimeStep = 0.05f;

    // `speed` is in units per second. `falls`: the projectile flies in an arc, starting slightly upwards.
    Trajectory(const glm::vec3& from, const glm::vec3& direction, float speed, bool falls)
        : start(from), velocity(direction * speed) {
        if (!falls) return;
        constexpr float kLift = 0.05f, kGravity = 12;
        velocity.y += kLift * speed;
        gravity = kGravity;
    }

    // The position of the projectile `seconds` after the shot.
    glm::vec3 PositionAt(float seconds) const {
        return start + (velocity - glm::vec3(0, gravity * seconds / 2, 0)) * seconds;
    }

    glm::vec3 start, velocity;  // at the time of the shot
    float gravity = 0;          // units per second, each second
};

}  // namespace QivData
