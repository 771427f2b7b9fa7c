// Makes its object fall, fly and bounce. All solid colliders on the object and below it are its shape.
#pragma once

#include <glm/vec3.hpp>
#include <memory>

#include "engine/scene/component.h"

namespace engine {

struct RigidBodyState;  // what the simulation keeps of a body

class RigidBody : public Component {
public:
    float mass = 1;
    float drag = 0;  // part of the speed lost in a second
    float angularDrag = 0.05f;
    glm::vec3 velocity{0, 0, 0};
    glm::vec3 angularVelocity{0, 0, 0};  // radians a second around each axis
    float maxAngularVelocity = 7;
    bool gravity = true;
    bool kinematic = false;  // moves by its transform alone
    bool collisions = true;
    bool continuous = false;    // for small fast things: never skips a thin wall
    bool interpolated = false;  // moves smoothly between steps
    bool frozenRotation = false;

    RigidBody();
    ~RigidBody() override;
    void OnActivated() override;
    void OnDeactivated() override;

    // Acts through the next step: on mass 3, 9000 makes 60 units a second.
    void AddForce(const glm::vec3& force) { force_ += force; }
    // Away from the point; weaker with distance, nothing at the radius.
    void AddExplosionForce(float force, const glm::vec3& point, float radius);

    HAS_FIELDS(RigidBody)

private:
    friend class PhysicsWorld;
    std::unique_ptr<RigidBodyState> state_;
    glm::vec3 force_{0, 0, 0};
};

}  // namespace engine
