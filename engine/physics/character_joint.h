// Ties the rigid body on its object to another one, like an arm to a shoulder: it turns there, but not too
// far. While one of the two is kinematic, the other one hangs on it.
#pragma once

#include <memory>

#include "engine/physics/rigid_body.h"

namespace engine {

struct JointState;  // what the simulation keeps of a joint

class CharacterJoint : public Component {
public:
    Ref<RigidBody> connectedBody;  // none: it hangs where it was switched on
    glm::vec3 anchor{0, 0, 0};     // the place that stays, as its object sees it
    glm::vec3 axis{0, 1, 0};       // that it twists around; it swings around the others
    float twist = 30, swing = 45;  // degrees, to each side
    bool enableCollision = false;  // the two can touch each other

    CharacterJoint();
    ~CharacterJoint() override;
    void OnActivated() override;
    void OnDeactivated() override;
    HAS_FIELDS(CharacterJoint)

private:
    friend class PhysicsWorld;
    std::unique_ptr<JointState> state_;
};

}  // namespace engine
