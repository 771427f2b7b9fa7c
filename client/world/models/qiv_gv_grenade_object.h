// A thrown grenade. Each contact slows the grenade down. It bounces after its first landing, and comes to
// rest at the third landing at the latest.
#pragma once

#include <glm/vec3.hpp>
#include <optional>

#include "engine/scene/component.h"

namespace engine {
class RigidBody;
class SphereCollider;
class Trail;
}  // namespace engine

class QivGVGrenadeObject : public engine::Component {
public:
    float _TrailTime = 0.4f;         // seconds until a point of the trail has faded
    float _velDecrease = 0.5f;       // factor for the horizontal speed at each contact
    float _dragDecrease = 0.2f;      // factor for the drag at each contact
    float _rotIncrease = 10;         // factor for the angular drag at each contact
    float _gravityDecrease = 1.95f;  // downward force in addition to gravity
    float _firstMinVelY = 5;         // least upward speed after the first landing
    float GrenadeaSkipSpeed = 2;  // if the vertical speed after a landing is lower, the grenade comes to rest
    HAS_FIELDS(QivGVGrenadeObject)

    void Throw(const glm::vec3& from, const glm::vec3& force);
    void SetActiveThrow(bool on);  // false while the grenade is in a hand, or in the pool
    const engine::Ref<engine::SphereCollider>& GetCollider() const { return _SphereCollider; }

private:
    void OnPhysicsStep() override;
    void OnCollisionEnter(engine::Collider& other) override;
    void PlayBounceSound();
    bool IsOnGround() const;
    engine::Coroutine StartThow();
    void ResetBody();
    void StartFlight();
    void EndFlight();
    void SlowDown();
    void BounceOrComeToRest();
    void ComeToRest();

    engine::Ref<engine::RigidBody> _rigidBody;
    engine::Ref<engine::SphereCollider> _SphereCollider;
    engine::Ref<engine::Trail> _TrailRenderer;
    // The velocity before this physics step. Its difference to the velocity after a contact decides whether
    // the bounce is heard. Null once a contact has used the value, so each step has one sound at most.
    std::optional<glm::vec3> _velocityBeforeStep;
    int _boundCount = 0;  // landings since the throw
    bool _isFlying = false;
};
