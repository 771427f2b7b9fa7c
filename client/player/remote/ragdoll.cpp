#include "client/player/remote/ragdoll.h"

#include <algorithm>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/data/tables/game_data.h"
#include "client/match/game_mode.h"
#include "engine/animation/animator.h"
#include "engine/core/maths.h"
#include "engine/physics/character_joint.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;
using LimbName = RagdollInfo;

FIELDS_EXCEPT(2, BodyPart, void, transform)
FIELDS(WallCheckCollider, void)
FIELDS(Game3rdPlayerRagdollController, void, angularDrag, drag, maxAngularVelocity,
       ragdollToAnimatorBlendTime, animatorToGetUpTransitionTime, Anima, Hip, Head, Body, LeftUpperArm,
       LeftForeArm, RightUpperArm, RightForeArm, LeftHip, LeftCalf, RightHip, RightCalf, Parts,
       UseMotionBlend, IsMyModel, WallcheckCollider)
REGISTER_COMPONENT(WallCheckCollider)
REGISTER_COMPONENT(Game3rdPlayerRagdollController)

namespace {

// The parts of the body that physics can move. Here, "limb" stands for all of them, also for the chest.
constexpr LimbName kHead = LimbName::Head, kChest = LimbName::Body, kPelvis = LimbName::Hip;
constexpr LimbName kLeftUpperArm = LimbName::LUpperArm, kRightUpperArm = LimbName::RUpperArm;
constexpr LimbName kLeftForearm = LimbName::LForeArm, kRightForearm = LimbName::RForeArm;
constexpr LimbName kLeftThigh = LimbName::LHip, kRightThigh = LimbName::RHip;
constexpr LimbName kLeftCalf = LimbName::LCalf, kRightCalf = LimbName::RCalf;

bool IsRaid() {
    const auto client = Define::QivClient();
    const auto* mode = client ? client->GetGameMode() : nullptr;
    return mode && QivData::MapInfoTable::RootObject::GetModeSetCategory(mode->gameModeIndex) ==
                       eModeSettingCategory::Category_AI;
}

// Returns the limb that physics also moves when `hitLimb` is hit, so that the body bends.
LimbName LimbMovedAlongWith(LimbName hitLimb) {
    switch (hitLimb) {
        case kLeftForearm:
            return kLeftUpperArm;
        case kRightForearm:
            return kRightUpperArm;
        case kLeftCalf:
            return kLeftThigh;
        case kRightCalf:
            return kRightThigh;
        case kChest:
            return kPelvis;
        default:  // the head, the upper arms, the thighs and the pelvis
            return kChest;
    }
}

bool IsLowerBody(LimbName limb) {
    return limb == kPelvis || limb == kLeftThigh || limb == kLeftCalf || limb == kRightThigh ||
           limb == kRightCalf;
}

// Lets animations move the limb; with false, physics moves it.
void SetAnimated(RigidBody& limb, bool isAnimated) {
    limb.isKinematic = isAnimated;
    limb.canCollide = !isAnimated;
    if (const auto collider = limb.Owner().Get<Collider>()) collider->SetEnabled(!isAnimated);
}

}  // namespace

// Collects the limbs that the model has, and sets up their physics. Until the first hit, animations move
// them.
void Game3rdPlayerRagdollController::Init() {
    Limbs() = {{kPelvis, Hip},
               {kHead, Head},
               {kChest, Body},
               {kLeftUpperArm, LeftUpperArm},
               {kLeftForearm, LeftForeArm},
               {kRightUpperArm, RightUpperArm},
               {kRightForearm, RightForeArm},
               {kLeftThigh, LeftHip},
               {kLeftCalf, LeftCalf},
               {kRightThigh, RightHip},
               {kRightCalf, RightCalf}};
    std::erase_if(Limbs(), [](const auto& entry) { return !entry.second; });
    for (const auto& [name, limb] : Limbs()) InitLimb(*limb);
    ResetAllBody(/*isAnimated=*/true);
}

void Game3rdPlayerRagdollController::InitLimb(RigidBody& limb) const {
    limb.Owner().layer = World::current->layers.IndexOf("RagDoll_Collider");
    limb.isInterpolated = limb.hasContinuousCollision = limb.hasGravity = true;
    limb.drag = drag;
    limb.angularDrag = angularDrag;
    limb.maxAngularVelocity = maxAngularVelocity;
}

// Lets animations move the whole body; with false, physics moves it.
void Game3rdPlayerRagdollController::ResetAllBody(bool isAnimated) {
    for (const auto& [name, limb] : Limbs()) {
        SetAnimated(*limb, isAnimated);
        if (const auto joint = limb->Owner().Get<CharacterJoint>()) joint->enableCollision = isAnimated;
    }
    isDead = !isAnimated;
    CurrentState = isAnimated ? RagdollState::animated : RagdollState::ragdolled;
    StartCheck(false);
}

// ---- death ----

// The next death throws the body away from this position.
void Game3rdPlayerRagdollController::SetForceVector(const glm::vec3& attackPosition) {
    ForceVector = attackPosition;
    isVectorSet = true;
}

// Lets physics take over the whole body, which is thrown away from the attacker. With false, the character is
// alive again, and animations move his body.
void Game3rdPlayerRagdollController::SetDead(bool isDying) {
    StopCoroutines();
    CheckDeadAnimationCollider();  // physics takes over when the body touches a wall
    if (Anima) Anima->SetEnabled(!isDying);
    ResetAllBody(/*isAnimated=*/!isDying);
    const bool isAttackerKnown = isVectorSet;  // SetForceVector was called for this death
    if (!isDying || !isAttackerKnown) return;
    isVectorSet = false;
    const glm::vec3 attackPosition = ForceVector;
    if (!IsRaid()) ThrowBodyAwayFrom(attackPosition);  // in raids, the dead only collapse
}

// Pushes all parts of the dead body away from the attacker, the chest most strongly.
void Game3rdPlayerRagdollController::ThrowBodyAwayFrom(const glm::vec3& attackPosition) {
    constexpr float kBodyForce = 300, kHeadForce = 150, kLimbForce = 100;
    glm::vec3 direction = Normalised(Owner().WorldPose().position - attackPosition);
    direction.y = 0;
    for (const auto& [name, limb] : Limbs()) {
        float force = kLimbForce;
        if (name == kChest) force = kBodyForce;
        if (name == kHead) force = kHeadForce;
        limb->AddForce(direction * force);
    }
}

// ---- hits ----

// Lets physics move a limb, and pushes it.
void Game3rdPlayerRagdollController::Free(LimbName limb, const glm::vec3& force) {
    const auto found = Limbs().find(limb);
    if (found == Limbs().end()) return;
    SetAnimated(*found->second, false);
    found->second->AddForce(force);
}

// Pushes the limb that was hit. In raids, hits are half as strong.
void Game3rdPlayerRagdollController::OnHit(LimbName limb, const glm::vec3& towardsAttacker, float force) {
    if (!isDead) RunCoroutine(Hit(limb, towardsAttacker, IsRaid() ? force / 2 : force));
}

// Lets physics move the limb that was hit for a moment, and gives the body back to its animations. The
// moment is longer while several clips are being blended.
Coroutine Game3rdPlayerRagdollController::Hit(LimbName limb, glm::vec3 towardsAttacker, float force) {
    constexpr double kSecondsPerClip = 0.2;
    constexpr float kOtherLimbFraction = 0.5f;  // the other limb swings back with half the force
    const int animationLayer = IsLowerBody(limb) ? 1 : 0;
    const std::size_t clipCount = Anima ? Anima->ClipsPlaying(animationLayer).size() : 0;
    if (Anima) Anima->SetEnabled(false);
    Free(limb, -towardsAttacker * force);  // lets physics move the limb, and pushes it
    Free(LimbMovedAlongWith(limb), towardsAttacker * force * kOtherLimbFraction);
    co_await Seconds(kSecondsPerClip * static_cast<double>(clipCount));
    ReturnToAnimation();
}

// Lets the animations move the body again. With UseMotionBlend, OnLateFrame moves the limbs there smoothly.
void Game3rdPlayerRagdollController::ReturnToAnimation() {
    StorePoseForBlending();
    if (Anima) Anima->SetEnabled(true);
    ResetAllBody(/*isAnimated=*/true);
    ragdollingEndTime = World::current->clock.gameTime;
    if (UseMotionBlend) CurrentState = RagdollState::blendToAnim;
}

void Game3rdPlayerRagdollController::StorePoseForBlending() {
    for (BodyPart& part : Parts) {
        if (!part.transform) continue;
        part.storedPosition = part.transform->WorldPose().position;
        part.storedRotation = part.transform->WorldPose().rotation;
    }
}

// Blends from where physics has left the body to its animation. This has to run after the animator has posed
// the body for the frame.
void Game3rdPlayerRagdollController::OnLateFrame() {
    if (CurrentState != RagdollState::blendToAnim) return;
    const double elapsed = World::current->clock.gameTime - ragdollingEndTime - animatorToGetUpTransitionTime;
    const float physicsFraction = Clamp01(1 - static_cast<float>(elapsed) / ragdollToAnimatorBlendTime);
    if (physicsFraction == 0) CurrentState = RagdollState::animated;
    for (const BodyPart& part : Parts) {
        if (!part.transform) continue;
        const Pose animated = part.transform->WorldPose();
        part.transform->SetPosition(Lerp(animated.position, part.storedPosition, physicsFraction));
        part.transform->SetRotation(Slerp(animated.rotation, part.storedRotation, physicsFraction));
    }
}

// ---- walls ----

void Game3rdPlayerRagdollController::StartCheck(bool isChecking) {
    if (WallcheckCollider) WallcheckCollider->SetCheck(isChecking);
}

void Game3rdPlayerRagdollController::CheckDeadAnimationCollider() {
    if (!WallcheckCollider) return;
    WallcheckCorutine.Stop();
    WallcheckCorutine = RunCoroutine(Check());
    StartCheck(true);
}

// Waits until the body touches a wall during its death animation. Then physics takes over.
Coroutine Game3rdPlayerRagdollController::Check() {
    while (!isDead) {
        co_await NextFrame();
        if (!WallcheckCollider->isHitWall) continue;
        WallcheckCollider->isHitWall = false;
        if (IsMyModel) WallcheckCollider->Owner().SetActive(false);
        SetDead(true);
        co_return;
    }
}

void WallCheckCollider::OnCreated() {
    const auto body = Owner().Add<RigidBody>();
    body->isKinematic = true;
    body->hasGravity = false;
}

void WallCheckCollider::OnTriggerEnter(Collider& other) {
    const bool isWall = other.Owner().layer == World::current->layers.IndexOf("Character_Collider");
    if (isCheckStart && isWall) isHitWall = true;
}
