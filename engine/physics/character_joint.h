// Connects the rigid body of the joint's object to `connectedBody`, as a shoulder connects an arm to the
// body. Both can rotate at the joint, within limits. If one of the bodies is kinematic, the other body hangs
// from it.
#pragma once

#include <memory>

#include "engine/physics/rigid_body.h"

namespace engine {

struct BulletJoint;  // see physics_world.h

class CharacterJoint : public Component {
public:
    Ref<RigidBody> connectedBody;  // null: the joint hangs from the point in the world where it was activated
    glm::vec3 anchor{0, 0, 0};     // the point that both bodies share, in the space of the joint's object
    glm::vec3 axis{0, 1, 0};       // the body twists around this axis and swings around the other two
    float twist = 30, swing = 45;  // the limits in degrees, to each side
    bool enableCollision = false;  // lets the two connected bodies collide

    CharacterJoint();
    ~CharacterJoint() override;
    void OnActivated() override;
    void OnDeactivated() override;
    HAS_FIELDS(CharacterJoint)

private:
    friend class PhysicsWorld;
    std::unique_ptr<BulletJoint> bulletJoint_;  // null while the joint is inactive
};

}  // namespace engine
