// A grenade in flight: each contact slows it, it hops when it first lands, and then it soon lies still.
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
    float _TrailTime = 0.4f;
    float _velDecrease = 0.5f;       // what is left of its speed along the ground after a contact
    float _dragDecrease = 0.2f;      // and of its drag
    float _rotIncrease = 10;         // its turning slows so many times faster
    float _gravityDecrease = 1.95f;  // how much harder it is pulled down
    float _firstMinVelY = 5;         // it hops up at least so fast
    float GrenadeaSkipSpeed = 2;     // what lands more slowly stays down
    HAS_FIELDS(QivGVGrenadeObject)

    void Throw(const glm::vec3& from, const glm::vec3& force);
    void SetActiveThrow(bool on);  // off: it is only held
    const engine::Ref<engine::SphereCollider>& GetCollider() const { return _SphereCollider; }

private:
    void OnPhysicsStep() override;
    void OnCollisionEnter(engine::Collider& other) override;
    engine::Coroutine StartThow();

    engine::Ref<engine::RigidBody> _rigidBody;
    engine::Ref<engine::SphereCollider> _SphereCollider;
    engine::Ref<engine::Trail> _TrailRenderer;
    std::optional<glm::vec3> _velocityBefore;  // this step, until something is struck in it
    int _boundCount = 0;                       // landings since the throw
    bool _flies = false;
};
