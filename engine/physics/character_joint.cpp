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
    joint.bulletJoint_ = std::make_unique<BulletJoint>();
    joints_.push_back(&joint);
}

void PhysicsWorld::Remove(CharacterJoint& joint) {
    if (!joint.bulletJoint_) return;
    RemoveConstraint(*joint.bulletJoint_);
    joint.bulletJoint_ = nullptr;
    std::erase(joints_, &joint);
}

void PhysicsWorld::RemoveConstraint(BulletJoint& joint) {
    if (joint.constraint) bulletWorld_.removeConstraint(joint.constraint.get());
    joint = {};
}

void PhysicsWorld::RemoveConstraints(const BulletRigidBody& body) {
    for (CharacterJoint* joint : joints_)
        if (joint->bulletJoint_->simulatedBody == &body ||
            joint->bulletJoint_->simulatedConnectedBody == &body)
            RemoveConstraint(*joint->bulletJoint_);
}

// Returns null if the body is missing, inactive or kinematic.
BulletRigidBody* PhysicsWorld::SimulatedBody(const Ref<RigidBody>& body) {
    return body && body->bulletRigidBody_ && body->bulletRigidBody_->isSimulated
               ? body->bulletRigidBody_.get()
               : nullptr;
}

namespace {

// Moves the point from which a joint hangs along with its kinematic body. For Bullet, that point is fixed in
// the world, because kinematic bodies aren't simulated.
void MoveAnchorWithKinematicBody(BulletJoint& bulletJoint, const RigidBody& kinematicBody) {
    const Pose anchor = kinematicBody.Owner().WorldPose().FromLocal(bulletJoint.anchorInConnectedBody);
    bulletJoint.constraint->setFrames(bulletJoint.constraint->getFrameOffsetA(), ToBullet(anchor));
}

// Whether the joint's body hangs from a body that the game moves, instead of the simulation.
bool IsAttachedToKinematicBody(const CharacterJoint& joint, const BulletRigidBody* simulatedConnectedBody) {
    return joint.connectedBody && !simulatedConnectedBody;
}

}  // namespace

// Keeps the joint's constraint up to date. The joint only has one while its own body is simulated, which
// means active and not kinematic.
void PhysicsWorld::UpdateJoint(CharacterJoint& joint) {
    BulletJoint& bulletJoint = *joint.bulletJoint_;
    BulletRigidBody* const simulatedBody = SimulatedBody(joint.Owner().Get<RigidBody>());
    if (!simulatedBody) {
        RemoveConstraint(bulletJoint);
        return;
    }

    BulletRigidBody* const simulatedConnectedBody = SimulatedBody(joint.connectedBody);
    const bool connectsSameBodies = bulletJoint.simulatedBody == simulatedBody &&
                                    bulletJoint.simulatedConnectedBody == simulatedConnectedBody;
    if (!bulletJoint.constraint || !connectsSameBodies)
        ReplaceConstraint(joint, *simulatedBody, simulatedConnectedBody);
    else if (IsAttachedToKinematicBody(joint, simulatedConnectedBody))
        MoveAnchorWithKinematicBody(bulletJoint, *joint.connectedBody);
}

namespace {

// Returns where the joint is in the world.
Pose AnchorInWorld(const CharacterJoint& joint) {
    const Pose& pose = joint.Owner().WorldPose();
    // Bullet's constraint twists around the x axis.
    return {pose.FromLocal(joint.anchor), pose.rotation * RotationBetween({1, 0, 0}, joint.axis)};
}

btTransform AnchorRelativeTo(const BulletRigidBody& body, const Pose& anchor) {
    return body.bulletBody.getWorldTransform().inverse() * ToBullet(anchor);
}

// Connects two bodies at the anchor. If `connectedBody` is null, the other body hangs from a point in the
// world.
std::unique_ptr<btConeTwistConstraint> MakeConstraint(BulletRigidBody& body, BulletRigidBody* connectedBody,
                                                      const Pose& anchor) {
    const btTransform anchorInBody = AnchorRelativeTo(body, anchor);
    if (!connectedBody)
        return std::make_unique<btConeTwistConstraint>(body.bulletBody, btTypedConstraint::getFixedBody(),
                                                       anchorInBody, ToBullet(anchor));
    return std::make_unique<btConeTwistConstraint>(body.bulletBody, connectedBody->bulletBody, anchorInBody,
                                                   AnchorRelativeTo(*connectedBody, anchor));
}

}  // namespace

// Replaces the joint's constraint by a new one between its two bodies. If `simulatedConnectedBody` is null,
// the joint hangs from a point in the world.
void PhysicsWorld::ReplaceConstraint(CharacterJoint& joint, BulletRigidBody& simulatedBody,
                                     BulletRigidBody* simulatedConnectedBody) {
    BulletJoint& bulletJoint = *joint.bulletJoint_;
    RemoveConstraint(bulletJoint);
    const Pose anchor = AnchorInWorld(joint);
    bulletJoint.simulatedBody = &simulatedBody;
    bulletJoint.simulatedConnectedBody = simulatedConnectedBody;
    bulletJoint.constraint = MakeConstraint(simulatedBody, simulatedConnectedBody, anchor);
    const float swingLimit = glm::radians(joint.swing), twistLimit = glm::radians(joint.twist);
    bulletJoint.constraint->setLimit(swingLimit, swingLimit, twistLimit);
    bulletWorld_.addConstraint(bulletJoint.constraint.get(),
                               /*disableCollisionsBetweenLinkedBodies=*/!joint.enableCollision);

    // MoveAnchorWithKinematicBody() moves that point along with the body.
    if (IsAttachedToKinematicBody(joint, simulatedConnectedBody))
        bulletJoint.anchorInConnectedBody = joint.connectedBody->Owner().WorldPose().ToLocal(anchor);
}

}  // namespace engine
