#include "client/world/models/qiv_gv_grenade_object.h"

#include <glm/geometric.hpp>

#include "client/core/define.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/physics/casts.h"
#include "engine/physics/rigid_body.h"
#include "engine/render/trail.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;

FIELDS(QivGVGrenadeObject, void, _TrailTime, _velDecrease, _dragDecrease, _rotIncrease, _gravityDecrease,
       _firstMinVelY, GrenadeaSkipSpeed)
REGISTER_COMPONENT(QivGVGrenadeObject)

// Throws the grenade.
void QivGVGrenadeObject::Throw(const glm::vec3& from, const glm::vec3& force) {
    constexpr float kRadius = 0.11f, kTrailWidth = 0.06f;
    Owner().SetPosition(from);
    if (!_SphereCollider) _SphereCollider = Owner().Add<SphereCollider>();
    if (!_TrailRenderer) _TrailRenderer = Owner().Add<Trail>();
    _SphereCollider->radius = kRadius;
    _TrailRenderer->startWidth = _TrailRenderer->endWidth = kTrailWidth;
    ResetBody();
    StartFlight();
    _rigidBody->velocity = {0, 0, 0};
    _rigidBody->AddForce(force);
}

// Gives the grenade a physics body with the values for the start of a throw. Each contact changes its drag,
// see SlowDown().
void QivGVGrenadeObject::ResetBody() {
    constexpr float kMass = 3, kDrag = 0.3f, kAngularDrag = 0.05f, kMaxAngularVelocity = 28;
    if (!_rigidBody) _rigidBody = Owner().Add<RigidBody>();
    RigidBody& body = *_rigidBody;
    body.mass = kMass;
    body.drag = kDrag;
    body.angularDrag = kAngularDrag;
    body.maxAngularVelocity = kMaxAngularVelocity;
    body.isInterpolated = body.hasContinuousCollision = true;
}

void QivGVGrenadeObject::SetActiveThrow(bool on) {
    if (on)
        StartFlight();
    else
        EndFlight();
}

void QivGVGrenadeObject::StartFlight() {
    StopCoroutines();
    _boundCount = 0;  // bounces on the ground
    _isFlying = true;
    if (_SphereCollider) _SphereCollider->SetEnabled(true);
    if (_TrailRenderer) _TrailRenderer->SetEnabled(false);  // StartThow() shows the trail a moment later
    Owner().SetActive(true);
    RunCoroutine(StartThow());
}

// Removes the physics body, because a grenade in a hand or in the pool must not fall.
void QivGVGrenadeObject::EndFlight() {
    StopCoroutines();
    _boundCount = 0;  // bounces on the ground
    _isFlying = false;
    if (_SphereCollider) _SphereCollider->SetEnabled(false);
    if (_TrailRenderer) _TrailRenderer->SetEnabled(false);
    if (_rigidBody) Destroy(_rigidBody);
    _rigidBody = nullptr;
}

// Shows the trail after a moment, so that the trail doesn't start in the hand.
Coroutine QivGVGrenadeObject::StartThow() {
    constexpr double kTrailDelay = 0.1;
    _TrailRenderer->Clear();
    co_await Seconds(kTrailDelay);
    _TrailRenderer->pointLifetime = _TrailTime;
    _TrailRenderer->SetEnabled(true);
}

void QivGVGrenadeObject::OnPhysicsStep() {
    if (!_isFlying || !_rigidBody) return;
    _velocityBeforeStep = _rigidBody->velocity;
    const float additionalGravity = _gravityDecrease;
    _rigidBody->AddForce({0, -additionalGravity, 0});
}

// Plays the sound of a bounce if the contact has changed the velocity a lot. Weaker contacts make no sound.
void QivGVGrenadeObject::PlayBounceSound() {
    constexpr float kLeastVelocityChange = 4;
    if (!_velocityBeforeStep) return;
    const float velocityChange = glm::distance(_rigidBody->velocity, *_velocityBeforeStep);
    _velocityBeforeStep.reset();
    if (velocityChange > kLeastVelocityChange)
        Define::SoundMgr().PlaySound("grenade_bounces", Owner().WorldPose().position);
}

bool QivGVGrenadeObject::IsOnGround() const {
    constexpr float kTolerance = 0.1f;
    return bool(CastRay(Owner().WorldPose().position, {0, -1, 0}, _SphereCollider->radius + kTolerance,
                        World::current->layers.Mask({"WorldModel", "Character_Collider"})));
}

// The grenade has touched something, and loses speed.
void QivGVGrenadeObject::OnCollisionEnter(Collider&) {
    if (!_isFlying || !_rigidBody) return;
    PlayBounceSound();
    SlowDown();
    if (IsOnGround()) BounceOrComeToRest();
}

// The grenade has hit the ground, and physics has already thrown it up again. The first bounce always reaches
// a certain height. The grenade comes to rest once it is slow enough, or has bounced often enough.
void QivGVGrenadeObject::BounceOrComeToRest() {
    constexpr int kMostBounces = 2;
    const float minFirstBounceSpeed = _firstMinVelY, minBounceSpeed = GrenadeaSkipSpeed;
    int& bounceCount = _boundCount;
    ++bounceCount;
    float& verticalVelocity = _rigidBody->velocity.y;
    const bool isFirstBounce = bounceCount == 1;
    if (isFirstBounce && std::abs(verticalVelocity) < minFirstBounceSpeed)
        verticalVelocity = minFirstBounceSpeed;
    const bool bouncesAgain = bounceCount <= kMostBounces && std::abs(verticalVelocity) >= minBounceSpeed;
    if (!bouncesAgain) ComeToRest();
}

// Takes horizontal speed and spin from the grenade.
void QivGVGrenadeObject::SlowDown() {
    const float speedFactor = _velDecrease, dragFactor = _dragDecrease, angularDragFactor = _rotIncrease;
    RigidBody& body = *_rigidBody;
    body.velocity.x *= speedFactor;
    body.velocity.z *= speedFactor;
    body.drag *= dragFactor;
    body.angularDrag *= angularDragFactor;  // above 1, so that the grenade spins less after each contact
}

void QivGVGrenadeObject::ComeToRest() {
    constexpr float kAngularDrag = 1;
    _rigidBody->velocity = _rigidBody->angularVelocity = {0, 0, 0};
    _rigidBody->angularDrag = kAngularDrag;
    _isFlying = false;
}
