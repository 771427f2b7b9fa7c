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

void QivGVGrenadeObject::Throw(const glm::vec3& from, const glm::vec3& force) {
    Owner().SetPosition(from);
    if (!_SphereCollider) _SphereCollider = Owner().Add<SphereCollider>();
    if (!_TrailRenderer) _TrailRenderer = Owner().Add<Trail>();
    _SphereCollider->radius = 0.11f;
    _TrailRenderer->startWidth = _TrailRenderer->endWidth = 0.06f;
    if (!_rigidBody) _rigidBody = Owner().Add<RigidBody>();
    _rigidBody->mass = 3;
    _rigidBody->drag = 0.3f;
    _rigidBody->angularDrag = 0.05f;
    _rigidBody->maxAngularVelocity = 28;
    _rigidBody->interpolated = _rigidBody->continuous = true;
    SetActiveThrow(true);
    _rigidBody->velocity = {0, 0, 0};
    _rigidBody->AddForce(force);
}

void QivGVGrenadeObject::SetActiveThrow(bool on) {
    StopCoroutines();
    _boundCount = 0;
    _flies = on;
    if (_SphereCollider) _SphereCollider->SetEnabled(on);
    if (_TrailRenderer) _TrailRenderer->SetEnabled(false);
    if (!on && _rigidBody) Destroy(std::exchange(_rigidBody, nullptr));
    if (!on) return;
    Owner().SetActive(true);
    RunCoroutine(StartThow());
}

Coroutine QivGVGrenadeObject::StartThow() {
    _TrailRenderer->Clear();
    co_await Seconds(0.1);
    _TrailRenderer->time = _TrailTime;
    _TrailRenderer->SetEnabled(true);
}

void QivGVGrenadeObject::OnPhysicsStep() {
    if (!_flies || !_rigidBody) return;
    _velocityBefore = _rigidBody->velocity;
    _rigidBody->AddForce({0, -_gravityDecrease, 0});
}

void QivGVGrenadeObject::OnCollisionEnter(Collider&) {
    if (!_flies || !_rigidBody) return;
    glm::vec3& velocity = _rigidBody->velocity;
    constexpr float kHeard = 4;
    if (const auto before = std::exchange(_velocityBefore, std::nullopt);
        before && glm::distance(velocity, *before) > kHeard)
        Define::SoundMgr().PlaySound("grenade_bounces", Owner().Global().position);
    velocity.x *= _velDecrease;
    velocity.z *= _velDecrease;
    _rigidBody->drag *= _dragDecrease;
    _rigidBody->angularDrag *= _rotIncrease;
    const bool lands = bool(CastRay(Owner().Global().position, {0, -1, 0}, _SphereCollider->radius + 0.1f,
                                    World::current->layers.Mask({"WorldModel", "Character_Collider"})));
    if (!lands) return;
    if (++_boundCount == 1 && std::abs(velocity.y) < _firstMinVelY) velocity.y = _firstMinVelY;
    if (_boundCount <= 2 && std::abs(velocity.y) >= GrenadeaSkipSpeed) return;
    velocity = _rigidBody->angularVelocity = {0, 0, 0};
    _rigidBody->angularDrag = 1;
    _flies = false;
}
