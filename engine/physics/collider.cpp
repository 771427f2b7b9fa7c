#include "engine/physics/collider.h"

#include <algorithm>

#include "engine/physics/character_controller.h"
#include "engine/physics/rigid_body.h"
#include "engine/scene/class_info.h"

namespace engine {

// Turns collisions with the other collider off or on again. Also removes destroyed colliders from ignored_,
// the list of colliders that pass through this one, so that it doesn't grow for ever.
void Collider::IgnoreCollision(const Ref<Collider>& other, bool ignore) {
    if (!other) return;
    const auto isDestroyedOrOther = [&](const Ref<Collider>& ignored) {
        return !ignored || ignored == other;
    };
    std::erase_if(ignored_, isDestroyedOrOther);
    if (ignore)
        ignored_.push_back(other);
    else
        std::erase(other->ignored_, Ref<Collider>(this));
}

// Only one of two colliders keeps the other collider in its list, so both lists are searched.
bool Collider::IgnoresCollision(const Collider& other) const {
    const auto isListed = [](const std::vector<Ref<Collider>>& ignored, const Collider& collider) {
        return std::any_of(ignored.begin(), ignored.end(),
                           [&](const Ref<Collider>& entry) { return entry == &collider; });
    };
    return isListed(ignored_, other) || isListed(other.ignored_, *this);
}

ColliderShape SphereCollider::Shape() const { return {ColliderShape::Sphere, centre, {radius, 0, 0}}; }
ColliderShape BoxCollider::Shape() const { return {ColliderShape::Box, centre, size}; }
ColliderShape CapsuleCollider::Shape() const {
    return {ColliderShape::Capsule, centre, {radius, height, 0}, axis};
}
ColliderShape MeshCollider::Shape() const { return {ColliderShape::Mesh, {0, 0, 0}, {1, 1, 1}, 1, mesh}; }
ColliderShape CharacterController::Shape() const {
    return {ColliderShape::Capsule, centre, {radius, height, 0}};
}

FIELDS(Collider, void, isTrigger, isStatic, friction, bounce)
FIELDS(SphereCollider, Collider, centre, radius)
FIELDS(BoxCollider, Collider, centre, size)
FIELDS(CapsuleCollider, Collider, centre, radius, height, axis)
FIELDS(MeshCollider, Collider, mesh)
FIELDS(CharacterController, Collider, centre, height, radius, slopeLimit, stepHeight)
FIELDS(RigidBody, void, mass, drag, angularDrag, velocity, angularVelocity, maxAngularVelocity, hasGravity,
       isKinematic, canCollide, hasContinuousCollision, isInterpolated, isRotationLocked)

REGISTER_COMPONENT(SphereCollider)
REGISTER_COMPONENT(BoxCollider)
REGISTER_COMPONENT(CapsuleCollider)
REGISTER_COMPONENT(MeshCollider)
REGISTER_COMPONENT(CharacterController)
REGISTER_COMPONENT(RigidBody)

}  // namespace engine
