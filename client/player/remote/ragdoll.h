// Waits for figures that carry it; those of today fall by their clips.
//
// Lets a figure's body fall by itself: all of it when the player dies, one limb for a moment when it is hit.
// A model can carry it; whoever drives it calls Init() first.
#pragma once

#include <glm/gtc/quaternion.hpp>
#include <map>
#include <vector>

#include "engine/physics/collider.h"
#include "engine/physics/rigid_body.h"

namespace engine {
class Animator;
}

enum class RagdollInfo : int {
    Hip,
    Head,
    Body,
    LUpperArm,
    LForeArm,
    RUpperArm,
    RForeArm,
    LHip,
    LCalf,
    RHip,
    RCalf,
    Max
};
enum class RagdollState : int { animated, ragdolled, blendToAnim };

struct BodyPart {
    engine::Ref<engine::SceneObject> transform;
    glm::vec3 storedPosition{0};  // in the world, before it goes back to its clips
    glm::quat storedRotation{1, 0, 0, 0};
    HAS_FIELDS(BodyPart)
};

// Notices that a falling body touches a wall.
class WallCheckCollider : public engine::Component {
public:
    bool isHitWall = false, isCheckStart = false;
    HAS_FIELDS(WallCheckCollider)

    void SetCheck(bool TF) { isCheckStart = TF; }

private:
    void OnCreated() override;
    void OnTriggerEnter(engine::Collider& other) override;
};

class Game3rdPlayerRagdollController : public engine::Component {
public:
    using Limb = engine::Ref<engine::RigidBody>;

    float angularDrag = 100, drag = 0.5f, maxAngularVelocity = 1000;  // of every limb
    float ragdollToAnimatorBlendTime = 0.5f, animatorToGetUpTransitionTime = 0.05f;
    engine::Ref<engine::Animator> Anima;
    Limb Hip, Head, Body, LeftUpperArm, LeftForeArm, RightUpperArm, RightForeArm, LeftHip, LeftCalf, RightHip,
        RightCalf;
    std::vector<BodyPart> Parts;  // that find back to their clips softly
    bool UseMotionBlend = false;
    bool IsMyModel = false;  // the local player's
    engine::Ref<WallCheckCollider> WallcheckCollider;
    HAS_FIELDS(Game3rdPlayerRagdollController)

    void Init();
    void ResetAllBody(bool Kinematic);
    void SetForceVector(const glm::vec3& Dist);  // the next death throws the body away from there
    void SetDead(bool TF);
    void OnHit(RagdollInfo info, const glm::vec3& Dist, float Force);  // starts Hit() on a living body
    engine::Coroutine Hit(RagdollInfo info, glm::vec3 Dist, float Force);

    // While a death clip plays: at a wall the body falls by itself.
    void CheckDeadAnimationCollider();
    void StartCheck(bool TF);

    RagdollState CurrentState = RagdollState::animated;
    bool isDead = false;

private:
    void OnLateFrame() override;
    void Free(RagdollInfo info, const glm::vec3& force);
    engine::Coroutine Check();

    std::map<RagdollInfo, Limb> HitinfoDictonary;
    glm::vec3 ForceVector{0};
    bool isVectorSet = false;
    double ragdollingEndTime = -100;
    engine::CoroutineHandle WallcheckCorutine;
};
