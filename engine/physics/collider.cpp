#include "engine/physics/collider.h"

#include <algorithm>

#include "engine/physics/character_controller.h"
#include "engine/physics/rigid_body.h"
#include "engine/scene/class_info.h"

namespace engine {

void Collider::Ignore(const Ref<Collider>& other, bool ignore) {
    if (!other) return;
    std::erase_if(ignored_, [&](const auto& one) { return !one || one == other; });
    if (ignore)
        ignored_.push_back(other);
    else
        std::erase(other->ignored_, Ref<Collider>(this));
}

bool Collider::Ignores(const Collider& other) const {
    const auto names = [](const Collider& one, const Collider& two) {
        return std::any_of(one.ignored_.begin(), one.ignored_.end(),
                           [&](const auto& ignored) { return ignored == &two; });
    };
    return names(*this, other) || names(other, *this);
}

Form SphereCollider::Shape() const { return {Form::Sphere, centre, {radius, 0, 0}}; }
Form BoxCollider::Shape() const { return {Form::Box, centre, size}; }
Form CapsuleCollider::Shape() const { return {Form::Capsule, centre, {radius, height, 0}, along}; }
Form MeshCollider::Shape() const { return {Form::Mesh, {0, 0, 0}, {1, 1, 1}, 1, mesh}; }
Form CharacterController::Shape() const { return {Form::Capsule, centre, {radius, height, 0}}; }

FIELDS(Collider, void, trigger, fixed, friction, bounce)
FIELDS(SphereCollider, Collider, centre, radius)
FIELDS(BoxCollider, Collider, centre, size)
FIELDS(CapsuleCollider, Collider, centre, radius, height, along)
FIELDS(MeshCollider, Collider, mesh)
FIELDS(CharacterController, Collider, centre, height, radius, slopeLimit, stepHeight)
FIELDS(RigidBody, void, mass, drag, angularDrag, velocity, angularVelocity, maxAngularVelocity, gravity,
       kinematic, collisions, continuous, interpolated, frozenRotation)

REGISTER_COMPONENT(SphereCollider)
REGISTER_COMPONENT(BoxCollider)
REGISTER_COMPONENT(CapsuleCollider)
REGISTER_COMPONENT(MeshCollider)
REGISTER_COMPONENT(CharacterController)
REGISTER_COMPONENT(RigidBody)

}  // namespace engine
