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

FIELDS_BUT(2, BodyPart, void, transform)
FIELDS(WallCheckCollider, void)
FIELDS(Game3rdPlayerRagdollController, void, angularDrag, drag, maxAngularVelocity,
       ragdollToAnimatorBlendTime, animatorToGetUpTransitionTime, Anima, Hip, Head, Body, LeftUpperArm,
       LeftForeArm, RightUpperArm, RightForeArm, LeftHip, LeftCalf, RightHip, RightCalf, Parts,
       UseMotionBlend, IsMyModel, WallcheckCollider)
REGISTER_COMPONENT(WallCheckCollider)
REGISTER_COMPONENT(Game3rdPlayerRagdollController)

namespace {

using enum RagdollInfo;

bool IsRaid() {
    const auto client = Define::QivClient();
    const auto* mode = client ? client->GetGameMode() : nullptr;
    return mode && QivData::MapInfoTable::RootObject::GetModeSetCategory(mode->gameModeIndex) ==
                       eModeSettingCategory::Category_AI;
}

// What a hit limb pulls along.
RagdollInfo NeighbourOf(RagdollInfo limb) {
    switch (limb) {
        case LForeArm:
            return LUpperArm;
        case RForeArm:
            return RUpperArm;
        case LCalf:
            return LHip;
        case RCalf:
            return RHip;
        case RagdollInfo::Body:
            return RagdollInfo::Hip;
        default:
            return RagdollInfo::Body;
    }
}

void Switch(RigidBody& limb, bool kinematic) {
    limb.kinematic = kinematic;
    limb.collisions = !kinematic;
    if (const auto collider = limb.Owner().Get<Collider>()) collider->SetEnabled(!kinematic);
}

}  // namespace

void Game3rdPlayerRagdollController::Init() {
    const int layer = World::current->layers.Number("RagDoll_Collider");
    HitinfoDictonary = {{RagdollInfo::Hip, Hip},   {RagdollInfo::Head, Head}, {RagdollInfo::Body, Body},
                        {LUpperArm, LeftUpperArm}, {LForeArm, LeftForeArm},   {RUpperArm, RightUpperArm},
                        {RForeArm, RightForeArm},  {LHip, LeftHip},           {LCalf, LeftCalf},
                        {RHip, RightHip},          {RCalf, RightCalf}};
    std::erase_if(HitinfoDictonary, [](const auto& entry) { return !entry.second; });
    for (const auto& [info, limb] : HitinfoDictonary) {
        limb->Owner().layer = layer;
        limb->interpolated = limb->continuous = limb->gravity = true;
        limb->drag = drag;
        limb->angularDrag = angularDrag;
        limb->maxAngularVelocity = maxAngularVelocity;
    }
    ResetAllBody(true);
}

void Game3rdPlayerRagdollController::ResetAllBody(bool Kinematic) {
    for (const auto& [info, limb] : HitinfoDictonary) {
        Switch(*limb, Kinematic);
        if (const auto joint = limb->Owner().Get<CharacterJoint>()) joint->enableCollision = Kinematic;
    }
    isDead = !Kinematic;
    CurrentState = Kinematic ? RagdollState::animated : RagdollState::ragdolled;
    StartCheck(false);
}

// ---- death ----

void Game3rdPlayerRagdollController::SetForceVector(const glm::vec3& Dist) {
    ForceVector = Dist;
    isVectorSet = true;
}

void Game3rdPlayerRagdollController::SetDead(bool TF) {
    StopCoroutines();
    CheckDeadAnimationCollider();
    if (Anima) Anima->SetEnabled(!TF);
    ResetAllBody(!TF);
    if (!TF || !std::exchange(isVectorSet, false) || IsRaid()) return;
    glm::vec3 away = Normalised(Owner().Global().position - ForceVector);
    away.y = 0;
    for (const auto& [info, limb] : HitinfoDictonary)
        limb->AddForce(away * (info == RagdollInfo::Body   ? 300.0f
                               : info == RagdollInfo::Head ? 150.0f
                                                           : 100.0f));
}

// ---- hits ----

void Game3rdPlayerRagdollController::Free(RagdollInfo info, const glm::vec3& force) {
    const auto limb = HitinfoDictonary.find(info);
    if (limb == HitinfoDictonary.end()) return;
    Switch(*limb->second, false);
    limb->second->AddForce(force);
}

void Game3rdPlayerRagdollController::OnHit(RagdollInfo info, const glm::vec3& Dist, float Force) {
    if (!isDead) RunCoroutine(Hit(info, Dist, IsRaid() ? Force / 2 : Force));
}

Coroutine Game3rdPlayerRagdollController::Hit(RagdollInfo info, glm::vec3 Dist, float Force) {
    constexpr double kForEachClip = 0.2;
    const bool isBelow =
        info == RagdollInfo::Hip || info == LHip || info == LCalf || info == RHip || info == RCalf;
    const std::size_t clips = Anima ? Anima->ClipsPlaying(isBelow ? 1 : 0).size() : 0;
    if (Anima) Anima->SetEnabled(false);
    Free(info, -Dist * Force);
    Free(NeighbourOf(info), Dist * Force * 0.5f);
    co_await Seconds(kForEachClip * static_cast<double>(clips));
    for (BodyPart& part : Parts) {
        if (!part.transform) continue;
        part.storedPosition = part.transform->Global().position;
        part.storedRotation = part.transform->Global().rotation;
    }
    if (Anima) Anima->SetEnabled(true);
    ResetAllBody(true);
    ragdollingEndTime = World::current->clock.gameTime;
    if (UseMotionBlend) CurrentState = RagdollState::blendToAnim;
}

// After the clips have put the limbs where they want them.
void Game3rdPlayerRagdollController::OnLateFrame() {
    if (CurrentState != RagdollState::blendToAnim) return;
    const double since = World::current->clock.gameTime - ragdollingEndTime - animatorToGetUpTransitionTime;
    const float left = Clamp01(1 - static_cast<float>(since) / ragdollToAnimatorBlendTime);
    if (left == 0) CurrentState = RagdollState::animated;
    for (const BodyPart& part : Parts) {
        if (!part.transform) continue;
        const Pose animated = part.transform->Global();
        part.transform->SetPosition(Lerp(animated.position, part.storedPosition, left));
        part.transform->SetRotation(Slerp(animated.rotation, part.storedRotation, left));
    }
}

// ---- walls ----

void Game3rdPlayerRagdollController::StartCheck(bool TF) {
    if (WallcheckCollider) WallcheckCollider->SetCheck(TF);
}

void Game3rdPlayerRagdollController::CheckDeadAnimationCollider() {
    if (!WallcheckCollider) return;
    WallcheckCorutine.Stop();
    WallcheckCorutine = RunCoroutine(Check());
    StartCheck(true);
}

Coroutine Game3rdPlayerRagdollController::Check() {
    while (!isDead) {
        co_await NextFrame();
        if (!std::exchange(WallcheckCollider->isHitWall, false)) continue;
        if (IsMyModel) WallcheckCollider->Owner().SetActive(false);
        SetDead(true);
        co_return;
    }
}

void WallCheckCollider::OnCreated() {
    const auto body = Owner().Add<RigidBody>();
    body->kinematic = true;
    body->gravity = false;
}

void WallCheckCollider::OnTriggerEnter(Collider& other) {
    if (isCheckStart && other.Owner().layer == World::current->layers.Number("Character_Collider"))
        isHitWall = true;
}
