// Colliders are the shapes that bodies bump into and that casts hit. A collider follows its object, with the
// scale of the object and of all its parents.
//
// A solid collider stops rigid bodies and character controllers. A trigger stops nothing, but notifies the
// components of both objects: OnTriggerEnter when the two colliders begin to overlap, OnTriggerStay at every
// following physics step, and OnTriggerExit. Their layers have to collide, and one of the two has to be
// movable. OnTriggerEnter is also called when a collider is activated, becomes a trigger, changes its layer
// or grows into the other one. Deactivating or destroying a collider calls nothing.
//
// OnCollisionEnter is called once per contact, if at least one of the two colliders belongs to a rigid body.
//
// The fields of a collider may change at any time. The next physics step uses the new values.
#pragma once

#include <glm/vec3.hpp>
#include <memory>
#include <vector>

#include "engine/assets/mesh.h"
#include "engine/scene/component.h"

namespace engine {

struct BulletCollider;  // see physics_world.h

// The shape of a collider in its object's space, without the object's scale.
struct ColliderShape {
    enum Kind { Sphere, Box, Capsule, Mesh };

    Kind kind = Sphere;
    glm::vec3 centre{0, 0, 0};
    glm::vec3 dimensions{1, 1, 1};  // see BoxSize(), Radius() and CapsuleHeight()
    int axis = 1;                   // the long axis of a capsule: 0 is x, 1 is y, 2 is z
    std::shared_ptr<const engine::Mesh> mesh = nullptr;

    const glm::vec3& BoxSize() const { return dimensions; }
    float Radius() const { return dimensions.x; }         // only for spheres and capsules
    float CapsuleHeight() const { return dimensions.y; }  // includes both round ends
    bool operator==(const ColliderShape&) const = default;
};

class Collider : public Component {
public:
    bool isTrigger = false;
    bool isStatic = false;  // part of the map, never moves; static triggers ignore static colliders
    float friction = 0.6f;
    float bounce = 0;  // 0 to 1; when two bodies collide, the greater value counts

    Collider();
    ~Collider() override;
    void OnActivated() override;
    void OnDeactivated() override;

    // Lets two colliders pass through each other, without calls of OnCollisionEnter or OnTriggerEnter, until
    // one of them is destroyed. With `ignore` false, they collide again.
    void IgnoreCollision(const Ref<Collider>& other, bool ignore = true);
    bool IgnoresCollision(const Collider& other) const;

    virtual ColliderShape Shape() const = 0;

    HAS_FIELDS(Collider)

private:
    friend class PhysicsWorld;
    std::unique_ptr<BulletCollider> bulletCollider_;  // null while the collider is inactive
    std::vector<Ref<Collider>> ignored_;              // colliders that pass through this one
};

class SphereCollider : public Collider {
public:
    glm::vec3 centre{0, 0, 0};
    float radius = 0.5f;

    ColliderShape Shape() const override;
    HAS_FIELDS(SphereCollider)
};

class BoxCollider : public Collider {
public:
    glm::vec3 centre{0, 0, 0};
    glm::vec3 size{1, 1, 1};

    ColliderShape Shape() const override;
    HAS_FIELDS(BoxCollider)
};

class CapsuleCollider : public Collider {
public:
    glm::vec3 centre{0, 0, 0};
    float radius = 0.5f;
    float height = 2;  // including both round ends
    int axis = 1;      // the long axis: 0 is x, 1 is y, 2 is z

    ColliderShape Shape() const override;
    HAS_FIELDS(CapsuleCollider)
};

class MeshCollider : public Collider {
public:
    std::shared_ptr<Mesh> mesh;

    ColliderShape Shape() const override;
    HAS_FIELDS(MeshCollider)
};

}  // namespace engine
