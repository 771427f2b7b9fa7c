// What can be touched and hit: a shape that follows its object, with its scale and everything above it.
//
// A collider that is no trigger stops rigid bodies and character controllers. A trigger only tells: its
// object and the other's get OnTriggerEnter, OnTriggerStay at every step after, and OnTriggerExit. That needs
// layers that meet, and one of the two must be able to move. Enter also comes when a collider is switched on,
// becomes a trigger, changes its layer or grows over somebody; switching off and destroying raise nothing.
// OnCollisionEnter comes once a contact, when at least one of the two is a rigid body.
//
// Fields may change in play; the next physics step goes by them.
#pragma once

#include <glm/vec3.hpp>
#include <memory>
#include <vector>

#include "engine/assets/mesh.h"
#include "engine/scene/component.h"

namespace engine {

struct ColliderState;  // what the simulation keeps of a collider

// A shape as the object sees it, before its scale.
struct ColliderShape {
    enum Kind { Sphere, Box, Capsule, Mesh };

    Kind kind = Sphere;
    glm::vec3 centre{0, 0, 0};
    glm::vec3 size{1, 1, 1};  // box: its edges; else x is the radius and y the capsule's height
    int axis = 1;             // the capsule's axis: 0 is x, 1 is y, 2 is z
    std::shared_ptr<const engine::Mesh> mesh = nullptr;

    bool operator==(const ColliderShape&) const = default;
};

class Collider : public Component {
public:
    bool trigger = false;
    bool fixed = false;  // a part of the map that never moves: says nothing to other fixed ones
    float friction = 0.6f;
    float bounce = 0;  // 0 to 1; of two that touch, the greater counts

    Collider();
    ~Collider() override;
    void OnActivated() override;
    void OnDeactivated() override;

    // These two pass through each other and raise nothing, until either is destroyed.
    void Ignore(const Ref<Collider>& other, bool ignore = true);
    bool Ignores(const Collider& other) const;

    virtual ColliderShape Shape() const = 0;

    HAS_FIELDS(Collider)

private:
    friend class PhysicsWorld;
    std::unique_ptr<ColliderState> state_;
    std::vector<Ref<Collider>> ignored_;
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
    float height = 2;  // with both round ends
    int axis = 1;      // 0: x, 1: y, 2: z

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
