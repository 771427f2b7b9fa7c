// An upright capsule that code moves through the world. It slides along walls, climbs steps and slopes, and
// stays a little above the floor. It never passes through anything, however far a single move goes.
#pragma once

#include "engine/physics/collider.h"

namespace engine {

class CharacterController : public Collider {
public:
    glm::vec3 centre{0, 0, 0};
    float height = 2;  // including both round ends
    float radius = 0.5f;
    float slopeLimit = 45;  // degrees; the capsule can't climb steeper ground, and slides down from it
    float stepHeight = 0.3f;

    // Moves the object immediately. A capsule that overlaps other colliders is pushed out of them first. Does
    // nothing while the controller is inactive.
    void Move(const glm::vec3& offset);
    // Moves the object down to the ground if there is walkable ground within `maxDistance`.
    void SnapToGround(float maxDistance);
    bool IsGrounded() const;  // whether the capsule stands on walkable ground

    ColliderShape Shape() const override;
    HAS_FIELDS(CharacterController)
};

}  // namespace engine
