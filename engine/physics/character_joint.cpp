#include "engine/physics/character_joint.h"

#include "engine/core/maths.h"
#include "engine/physics/physics_world.h"
#include "engine/scene/class_info.h"

namespace engine {

FIELDS(CharacterJoint, void, connectedBody, anchor, axis, twist, swing, enableCollision)
REGISTER_COMPONENT(CharacterJoint)

CharacterJoint::CharacterJoint() = default;
CharacterJoint::~CharacterJoint() = default;
void CharacterJoint::OnActivated() { PhysicsWorld::Instance().Add(*this); }
void CharacterJoint::OnDeactivated() { PhysicsWorld::Instance().Remove(*this); }

void PhysicsWorld::Add(CharacterJoint& joint) {
    joint.state_ = std::make_unique<JointState>();
    joints_.push_back(&joint);
}

void PhysicsWorld::Remove(CharacterJoint& joint) {
    if (!joint.state_) return;
    RemoveConstraint(*joint.state_);
    joint.state_ = nullptr;
    std::erase(joints_, &joint);
}

void PhysicsWorld::RemoveConstraint(JointState& tie) {
    if (tie.constraint) world_.removeConstraint(tie.constraint.get());
    tie = {};
}

void PhysicsWorld::RemoveConstraint(const RigidBodyState& mover) {
    for (CharacterJoint* joint : joints_)
        if (joint->state_->own == &mover || joint->state_->other == &mover) RemoveConstraint(*joint->state_);
}

// Made anew when one of the two begins or ends to move by itself. On a body that doesn't, the other end
// follows its object.
void PhysicsWorld::UpdateJoint(CharacterJoint& joint) {
    JointState& tie = *joint.state_;
    const auto body = joint.Owner().Get<RigidBody>();
    const Ref<RigidBody>& connected = joint.connectedBody;
    const auto moving = [](const Ref<RigidBody>& one) {
        return one && one->state_ && one->state_->simulated ? one->state_.get() : nullptr;
    };
    RigidBodyState *const own = moving(body), *const other = moving(connected);
    if (!own) return RemoveConstraint(tie);
    const auto inside = [](const RigidBodyState& mover, const Pose& pose) {
        return mover.body.getWorldTransform().inverse() * ToBullet(pose);
    };
    if (tie.constraint && tie.own == own && tie.other == other) {
        if (!other && connected)
            tie.constraint->setFrames(tie.constraint->getFrameOffsetA(),
                                      ToBullet(connected->Owner().Global().FromLocal(tie.place)));
        return;
    }
    RemoveConstraint(tie);
    const Pose& pose = joint.Owner().Global();
    const Pose there{pose.FromLocal(joint.anchor), pose.rotation * RotationBetween({1, 0, 0}, joint.axis)};
    if (connected) tie.place = connected->Owner().Global().ToLocal(there);
    tie.own = own;
    tie.other = other;
    tie.constraint = std::make_unique<btConeTwistConstraint>(
        own->body, other ? other->body : btTypedConstraint::getFixedBody(), inside(*own, there),
        other ? inside(*other, there) : ToBullet(there));
    const float swing = glm::radians(joint.swing);
    tie.constraint->setLimit(swing, swing, glm::radians(joint.twist));
    world_.addConstraint(tie.constraint.get(), !joint.enableCollision);
}

}  // namespace engine
