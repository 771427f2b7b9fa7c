// A ragdoll: physics moves the whole body of a character when he dies, and a limb for a moment when it is
// hit.
//
// A character model can have this component, and the code that uses it calls Init() first. The current models
// don't have it, because they die by animation clips.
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
    // Where physics has left the part, in the world. It moves back from there to its animation.
    glm::vec3 storedPosition{0};
    glm::quat storedRotation{1, 0, 0, 0};
    HAS_FIELDS(BodyPart)
};

// Notices that a character touches a wall while his death animation plays.
class WallCheckCollider : public engine::Component {
public:
    bool isHitWall = false;     // a wall was touched since isHitWall was last reset
    bool isCheckStart = false;  // true while walls count, that is while a death animation plays
    HAS_FIELDS(WallCheckCollider)

    void SetCheck(bool TF) { isCheckStart = TF; }

private:
    void OnCreated() override;
    void OnTriggerEnter(engine::Collider& other) override;
};

class Game3rdPlayerRagdollController : public engine::Component {
public:
    using Limb = engine::Ref<engine::RigidBody>;

    // Physical properties of each limb.
    float angularDrag = 100, drag = 0.5f, maxAngularVelocity = 1000;
    // Seconds until a limb that was hit starts to move back to its animation, and how long that takes.
    float animatorToGetUpTransitionTime = 0.05f, ragdollToAnimatorBlendTime = 0.5f;
    engine::Ref<engine::Animator> Anima;
    // Hip is the pelvis, LeftHip and RightHip are the thighs, and Body is the chest.
    Limb Hip, Head, Body, LeftUpperArm, LeftForeArm, RightUpperArm, RightForeArm, LeftHip, LeftCalf, RightHip,
        RightCalf;
    std::vector<BodyPart> Parts;  // limbs that move back to their animation smoothly
    bool UseMotionBlend = false;  // false: limbs that were hit jump back to their animation
    bool IsMyModel = false;       // the model is the local player's
    engine::Ref<WallCheckCollider> WallcheckCollider;
    HAS_FIELDS(Game3rdPlayerRagdollController)

    void Init();
    void ResetAllBody(bool isAnimated);                    // moves the body by animations; false: by physics
    void SetForceVector(const glm::vec3& attackPosition);  // the attacker of the next death
    void SetDead(bool isDying);
    // Pushes a limb of a living body away from the attacker, and bends the joint to the next one.
    void OnHit(RagdollInfo limb, const glm::vec3& towardsAttacker, float force);
    engine::Coroutine Hit(RagdollInfo limb, glm::vec3 towardsAttacker, float force);

    // From now on physics takes over as soon as the body touches a wall, so that a death animation doesn't
    // move it into the wall.
    void CheckDeadAnimationCollider();
    void StartCheck(bool isChecking);

    RagdollState CurrentState = RagdollState::animated;
    bool isDead = false;

private:
    void OnLateFrame() override;
    void InitLimb(engine::RigidBody& limb) const;
    void ThrowBodyAwayFrom(const glm::vec3& attackPosition);
    void Free(RagdollInfo limb, const glm::vec3& force);
    void ReturnToAnimation();
    void StorePoseForBlending();
    engine::Coroutine Check();

    std::map<RagdollInfo, Limb>& Limbs() { return HitinfoDictonary; }  // the limbs that the model has
    std::map<RagdollInfo, Limb> HitinfoDictonary;
    glm::vec3 ForceVector{0};         // see SetForceVector
    bool isVectorSet = false;         // ForceVector applies to the next death
    double ragdollingEndTime = -100;  // when physics last moved a limb, in game time
    engine::CoroutineHandle WallcheckCorutine;
};
