// An object with a rigid body falls, flies and bounces. All solid colliders on the object and on those below
// it form the body's shape.
#pragma once

#include <glm/vec3.hpp>
#include <memory>

#include "engine/scene/component.h"

namespace engine {

struct BulletRigidBody;  // see physics_world.h

class RigidBody : public Component {
public:
    float mass = 1;
    float drag = 0;             // the fraction of its speed that the body loses per second
    float angularDrag = 0.05f;  // the fraction of its angular velocity that the body loses per second
    glm::vec3 velocity{0, 0, 0};
    glm::vec3 angularVelocity{0, 0, 0};  // radians per second around each axis
    float maxAngularVelocity = 7;        // radians per second
    bool hasGravity = true;
    bool isKinematic = false;  // only the object's transform moves the body, not forces or collisions
    bool canCollide = true;    // whether the body collides with others and enters triggers
    bool hasContinuousCollision = false;  // prevents a small and fast body from passing through thin walls
    bool isInterpolated = false;          // the object moves smoothly between physics steps
    bool isRotationLocked = false;        // collisions don't rotate the body

    RigidBody();
    ~RigidBody() override;
    void OnActivated() override;
    void OnDeactivated() override;

    // The force acts during the next physics step, which lasts 0.02 seconds. For example, a force of 9000
    // makes a mass of 3 faster by 60 metres per second.
    void AddForce(const glm::vec3& force) { force_ += force; }
    // Pushes the body away from the point. The force decreases with the distance and is 0 at the radius.
    void AddExplosionForce(float force, const glm::vec3& point, float radius);

    HAS_FIELDS(RigidBody)

private:
    friend class PhysicsWorld;
    std::unique_ptr<BulletRigidBody> bulletRigidBody_;  // null while the body is inactive
    glm::vec3 force_{0, 0, 0};                          // the sum of the forces for the next physics step
};

}  // namespace engine
