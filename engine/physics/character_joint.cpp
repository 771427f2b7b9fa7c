#include "engine/physics/character_joint.h"

#include "engine/core/maths.h"
#include "engine/physics/simulation.h"
#include "engine/scene/class_info.h"

namespace engine {

FIELDS(CharacterJoint, void, connectedBody, anchor, axis, twist, swing, enableCollision)
REGISTER_COMPONENT(CharacterJoint)

CharacterJoint::CharacterJoint() = default;
CharacterJoint::~CharacterJoint() = default;
void CharacterJoint::OnSwitchedOn() { Simulation::Now().Add(*this); }
void CharacterJoint::OnSwitchedOff() { Simulation::Now().Remove(*this); }

void Simulation::Add(CharacterJoint& joint) {
    joint.tie_ = std::make_unique<Tie>();
    joints_.push_back(&joint);
}

void Simulation::Remove(CharacterJoint& joint) {
    if (!joint.tie_) return;
    Loosen(*joint.tie_);
    joint.tie_ = nullptr;
    std::erase(joints_, &joint);
}

void Simulation::Loosen(Tie& tie) {
    if (tie.constraint) world_.removeConstraint(tie.constraint.get());
    tie = {};
}

void Simulation::Loosen(const Mover& mover) {
    for (CharacterJoint* joint : joints_)
        if (joint->tie_->own == &mover || joint->tie_->other == &mover) Loosen(*joint->tie_);
}

// Made anew when one of the two begins or ends to move by itself. On a body that doesn't, the other end
// follows its object.
void Simulation::Fasten(CharacterJoint& joint) {
    Tie& tie = *joint.tie_;
    const auto body = joint.Owner().Get<RigidBody>();
    const Ref<RigidBody>& connected = joint.connectedBody;
    const auto moving = [](const Ref<RigidBody>& one) {
        return one && one->mover_ && one->mover_->simulated ? one->mover_.get() : nullptr;
    };
    Mover *const own = moving(body), *const other = moving(connected);
    if (!own) return Loosen(tie);
    const auto inside = [](const Mover& mover, const Pose& pose) {
        return mover.body.getWorldTransform().inverse() * ToBullet(pose);
    };
    if (tie.constraint && tie.own == own && tie.other == other) {
        if (!other && connected)
            tie.constraint->setFrames(tie.constraint->getFrameOffsetA(),
                                      ToBullet(connected->Owner().Global().Outside(tie.place)));
        return;
    }
    Loosen(tie);
    const Pose& pose = joint.Owner().Global();
    const Pose there{pose.Outside(joint.anchor), pose.rotation * FromTo({1, 0, 0}, joint.axis)};
    if (connected) tie.place = connected->Owner().Global().Inside(there);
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
