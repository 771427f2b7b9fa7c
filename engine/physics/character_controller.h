// An upright capsule that code walks through the world: it slides along walls, climbs steps and slopes, rests
// a little above the floor and never passes through anything, however far a move goes.
#pragma once

#include "engine/physics/collider.h"

namespace engine {

class CharacterController : public Collider {
public:
    glm::vec3 centre{0, 0, 0};
    float height = 2;  // with both round ends
    float radius = 0.5f;
    float slopeLimit = 45;  // degrees
    float stepHeight = 0.3f;

    // Moves the object at once. A capsule that stands in the floor is pushed out first. Without effect while
    // switched off.
    void Move(const glm::vec3& way);
    void SnapToGround(float reach);  // down to what it can stand on, if that is so near
    bool IsGrounded() const;         // on something to stand on

    ColliderShape Shape() const override;
    HAS_FIELDS(CharacterController)
};

}  // namespace engine
