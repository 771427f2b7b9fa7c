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

// Starts the grenade's flight. Its physics body is created for each throw.
void QivGVGrenadeObject::Throw(const glm::vec3& from, const glm::vec3& force) {
    constexpr float kRadius = 0.11f, kTrailWidth = 0.06f;
    Owner().SetPosition(from);
    if (!_SphereCollider) _SphereCollider = Owner().Add<SphereCollider>();
    if (!_TrailRenderer) _TrailRenderer = Owner().Add<Trail>();
    _SphereCollider->radius = kRadius;
    _TrailRenderer->startWidth = _TrailRenderer->endWidth = kTrailWidth;
    if (!_rigidBody) _rigidBody = Owner().Add<RigidBody>();
    // OnCollisionEnter changes the drag with each bounce, so each throw sets it anew.
    _rigidBody->mass = 3;
    _rigidBody->drag = 0.3f;
    _rigidBody->angularDrag = 0.05f;
    _rigidBody->maxAngularVelocity = 28;
    _rigidBody->isInterpolated = _rigidBody->hasContinuousCollision = true;
    SetActiveThrow(true);
    _rigidBody->velocity = {0, 0, 0};
    _rigidBody->AddForce(force);
}

// Starts or ends the flight. The physics body exists only in between: Throw creates it, because its drag
// changes during a flight.
void QivGVGrenadeObject::SetActiveThrow(bool on) {
    StopCoroutines();
    _boundCount = 0;  // bounces on the ground
    _isFlying = on;
    if (_SphereCollider) _SphereCollider->SetEnabled(on);
    if (_TrailRenderer) _TrailRenderer->SetEnabled(false);  // StartThow shows it a moment later
    if (!on) {
        if (_rigidBody) Destroy(_rigidBody);
        _rigidBody = nullptr;
        return;
    }
    Owner().SetActive(true);
    RunCoroutine(StartThow());
}

// Shows the trail after a moment, so that it doesn't start in the hand.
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
    _rigidBody->AddForce({0, -_gravityDecrease, 0});
}

// Only contacts that change the velocity a lot are loud enough.
void QivGVGrenadeObject::PlayBounceSound() {
    constexpr float kLeastVelocityChange = 4;
    if (!_velocityBeforeStep) return;
    const float velocityChange = glm::distance(_rigidBody->velocity, *_velocityBeforeStep);
    _velocityBeforeStep.reset();
    if (velocityChange > kLeastVelocityChange)
        Define::SoundMgr().PlaySound("grenade_bounces", Owner().Global().position);
}

bool QivGVGrenadeObject::IsOnGround() const {
    constexpr float kTolerance = 0.1f;
    return bool(CastRay(Owner().Global().position, {0, -1, 0}, _SphereCollider->radius + kTolerance,
                        World::current->layers.Mask({"WorldModel", "Character_Collider"})));
}

// Slows the grenade down at each contact, by the factors _velDecrease and _rotIncrease. On the ground it
// bounces, until it is slow enough or has bounced often enough to come to rest.
void QivGVGrenadeObject::OnCollisionEnter(Collider&) {
    constexpr int kMostBounces = 2;
    if (!_isFlying || !_rigidBody) return;
    PlayBounceSound();
    glm::vec3& velocity = _rigidBody->velocity;
    velocity.x *= _velDecrease;
    velocity.z *= _velDecrease;
    _rigidBody->drag *= _dragDecrease;
    _rigidBody->angularDrag *= _rotIncrease;  // the grenade spins less after each contact
    if (!IsOnGround()) return;
    int& bounceCount = _boundCount;
    ++bounceCount;
    const bool isFirstBounce = bounceCount == 1;  // which always reaches a certain height
    if (isFirstBounce && std::abs(velocity.y) < _firstMinVelY) velocity.y = _firstMinVelY;
    const bool bouncesAgain = bounceCount <= kMostBounces && std::abs(velocity.y) >= GrenadeaSkipSpeed;
    if (bouncesAgain) return;
    velocity = _rigidBody->angularVelocity = {0, 0, 0};
    _rigidBody->angularDrag = 1;
    _isFlying = false;
}
