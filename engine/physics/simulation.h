// The world as Bullet sees it. Colliders that are switched on stand in it as parts; a rigid body moves there
// as a second body made of its parts' shapes. Casts, triggers and character controllers meet parts only.
#pragma once

#include <btBulletDynamicsCommon.h>

#include <functional>
#include <memory>
#include <vector>

#include "engine/physics/casts.h"
#include "engine/physics/character_joint.h"
#include "engine/physics/collider.h"
#include "engine/physics/rigid_body.h"
#include "engine/scene/transform.h"

namespace engine {

inline btVector3 ToBullet(const glm::vec3& v) { return {v.x, v.y, v.z}; }
inline btQuaternion ToBullet(const glm::quat& q) { return {q.x, q.y, q.z, q.w}; }
inline btTransform ToBullet(const Pose& pose) {
    return btTransform(ToBullet(pose.rotation), ToBullet(pose.position));
}
inline glm::vec3 FromBullet(const btVector3& v) { return {v.x(), v.y(), v.z()}; }
inline glm::quat FromBullet(const btQuaternion& q) { return {q.w(), q.x(), q.y(), q.z()}; }

struct Part {
    Part(Collider& collider, unsigned long id);

    Collider& collider;
    const unsigned long id;  // in the order they were switched on
    const bool upright;      // follows its object without turning
    std::size_t place = 0;   // in the simulation's list
    bool stands = false;     // for good: nobody looks at it again
    Form form;
    glm::vec3 scale{0, 0, 0};
    unsigned moves = 0;  // of its object, as last seen
    unsigned forms = 0;  // it has had
    std::unique_ptr<btStridingMeshInterface> triangles;
    std::unique_ptr<btCollisionShape> shape;
    btCollisionObject body;
    Mover* mover = nullptr;  // the rigid body it belongs to
};

struct Mover {
    struct Piece {
        Part* part;
        unsigned forms;
        Pose pose;  // as the rigid body's object sees it
        bool operator==(const Piece&) const;
    };

    explicit Mover(RigidBody& owner);

    RigidBody& owner;
    std::vector<Piece> pieces;
    std::vector<std::unique_ptr<btCollisionShape>> hulls;  // in place of meshes, which cannot move
    btCompoundShape shape;
    btRigidBody body;
    glm::vec3 middle{0, 0, 0};  // of its mass, as the object sees it
    float thinnest = 0;         // half of its least measure
    unsigned moves = 0;
    Pose before, after;  // the last step
    bool simulated = false;
};

struct Tie {
    std::unique_ptr<btConeTwistConstraint> constraint;
    const Mover *own = nullptr, *other = nullptr;  // none: the other end follows an object, or nothing
    Pose place;                                    // of that end, as the connected object sees it
};

class Simulation : public Object {
public:
    static Simulation& Now();
    Simulation();
    ~Simulation() override;

    void Add(Collider& collider);
    void Remove(Collider& collider);
    void Add(RigidBody& body);
    void Remove(RigidBody& body);
    void Add(CharacterJoint& joint);
    void Remove(CharacterJoint& joint);

    // Puts the parts of these layers where their objects are.
    void Follow(LayerMask layers);
    btCollisionWorld& Bullet() { return world_; }
    // Everything stands within it.
    btScalar Reach(const btVector3& from) const;

    static bool IsPart(const btBroadphaseProxy& proxy) { return proxy.m_collisionFilterGroup == kParts; }
    static Part& PartOf(const btCollisionObject& body) { return *static_cast<Part*>(body.getUserPointer()); }
    // Whether their layers, and what they ignore, let them notice each other.
    static bool Meet(const Collider& one, const Collider& other);

private:
    enum Group : int { kParts = 1, kMovers = 2 };
    struct Dispatcher : btCollisionDispatcher {
        using btCollisionDispatcher::btCollisionDispatcher;
        bool needsCollision(const btCollisionObject* one, const btCollisionObject* other) override;
    };
    // Two that touch, the one switched on earlier first.
    struct Pair {
        unsigned long ids[2];
        Ref<Collider> colliders[2];
        bool operator==(const Pair& o) const { return ids[0] == o.ids[0] && ids[1] == o.ids[1]; }
        bool operator<(const Pair& o) const {
            return ids[0] != o.ids[0] ? ids[0] < o.ids[0] : ids[1] < o.ids[1];
        }
    };
    using Pairs = std::vector<Pair>;
    using Callback = void (Component::*)(Collider&);

    void Step();
    void Smooth();
    void Follow(Part& part);
    void Prepare(Mover& mover);
    void Fasten(CharacterJoint& joint);
    void Loosen(Tie& tie);
    void Loosen(const Mover& mover);
    void Gather(Mover& mover);
    void StopAtWalls(Mover& mover);
    void TakeBack(Mover& mover);
    Pairs FindContacts() const;
    Pairs FindTriggered();
    static Pair PairOf(const Part& one, const Part& other);
    static void Tell(const Pairs& pairs, Callback callback);

    std::vector<Part*> parts_;
    std::vector<Part*> restless_;  // all but those that stand for good
    std::vector<Mover*> movers_;
    std::vector<CharacterJoint*> joints_;
    Pairs contacts_, triggered_;
    unsigned long lastId_ = 0;
    unsigned seen_ = 0;  // after so many moves of all objects
    LayerMask seenLayers_ = 0;

    btDefaultCollisionConfiguration configuration_;
    Dispatcher dispatcher_{&configuration_};
    btDbvtBroadphase broadphase_;
    btSequentialImpulseConstraintSolver solver_;
    btDiscreteDynamicsWorld world_{&dispatcher_, &broadphase_, &solver_, &configuration_};
};

// Calls back for every convex piece of a part that reaches into the box: the shape itself, or triangles.
void EachConvex(const Part& part, const btVector3& low, const btVector3& high,
                const std::function<void(const btConvexShape& shape, const btTransform& where)>& take);

// How far apart two shapes are, below zero when they overlap; the normal points from the second to the first.
struct Gap {
    float distance = std::numeric_limits<float>::infinity();
    glm::vec3 normal{0, 0, 0};
    glm::vec3 point{0, 0, 0};  // on the second
};
Gap Between(const btConvexShape& one, const btTransform& here, const btConvexShape& other,
            const btTransform& there);

// The nearest part in the way of a point or a shape. `touching`: also what it touches at its start and moves
// into.
Hit Sweep(const glm::vec3& point, const glm::vec3& way, const std::function<bool(const Part& part)>& accepts);
Hit Sweep(const btConvexShape& shape, const btTransform& from, const glm::vec3& way, bool touching,
          const std::function<bool(const Part& part)>& accepts);

}  // namespace engine
