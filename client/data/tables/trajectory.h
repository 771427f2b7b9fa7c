// How what a launcher fires flies: alike on all screens, and servers know by it where it can burst.
#pragma once

#include <glm/vec3.hpp>

namespace QivData {

struct Trajectory {
    static constexpr float kFuseTime = 5;      // seconds until it bursts in the air
    static constexpr float kTimeStep = 0.05f;  // for so long even an arc is straight

    Trajectory(const glm::vec3& from, const glm::vec3& direction, float speed, bool falls)
        : from(from), velocity(direction * speed) {
        constexpr float kLift = 0.05f, kGravity = 12;
        if (falls) velocity.y += kLift * speed, gravity = kGravity;
    }

    glm::vec3 PositionAt(float seconds) const {
        return from + (velocity - glm::vec3(0, gravity * seconds / 2, 0)) * seconds;
    }

    glm::vec3 from, velocity;
    float gravity = 0;
};

}  // namespace QivData
