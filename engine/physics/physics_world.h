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

struct ColliderState {
    ColliderState(Collider& collider, unsigned long id);

    Collider& collider;
    const unsigned long id;  // in the order they were switched on
    const bool upright;      // follows its object without turning
    std::size_t place = 0;   // in the simulation's list
    bool stands = false;     // for good: nobody looks at it again
    ColliderShape form;
    glm::vec3 scale{0, 0, 0};
    unsigned moves = 0;         // of its object, as last seen
    unsigned shapeVersion = 0;  // it has had
    std::unique_ptr<btStridingMeshInterface> triangles;
    std::unique_ptr<btCollisionShape> shape;
    btCollisionObject body;
    RigidBodyState* mover = nullptr;  // the rigid body it belongs to
};

struct RigidBodyState {
    struct Piece {
        ColliderState* part;
        unsigned forms;
        Pose pose;  // as the rigid body's object sees it
        bool operator==(const Piece&) const;
    };

    explicit RigidBodyState(RigidBody& owner);

    RigidBody& owner;
    std::vector<Piece> pieces;
    std::vector<std::unique_ptr<btCollisionShape>> hulls;  // in place of meshes, which cannot move
    btCompoundShape shape;
    btRigidBody body;
    glm::vec3 centreOfMass{0, 0, 0};  // of its mass, as the object sees it
    float minHalfExtent = 0;          // half of its least measure
    unsigned moves = 0;
    Pose previousPose, latestPose;  // the last step
    bool simulated = false;
};

struct JointState {
    std::unique_ptr<btConeTwistConstraint> constraint;
    const RigidBodyState *own = nullptr,
                         *other = nullptr;  // none: the other end follows an object, or nothing
    Pose place;                             // of that end, as the connected object sees it
};

class PhysicsWorld : public Object {
public:
    static PhysicsWorld& Instance();
    PhysicsWorld();
    ~PhysicsWorld() override;

    void Add(Collider& collider);
    void Remove(Collider& collider);
    void Add(RigidBody& body);
    void Remove(RigidBody& body);
    void Add(CharacterJoint& joint);
    void Remove(CharacterJoint& joint);

    // Puts the parts of these layers where their objects are.
    void SyncTransforms(LayerMask layers);
    btCollisionWorld& Bullet() { return world_; }
    // Everything stands within it.
    btScalar MaxCastLength(const btVector3& from) const;

    static bool IsCollider(const btBroadphaseProxy& proxy) {
        return proxy.m_collisionFilterGroup == kColliders;
    }
    static ColliderState& ColliderStateOf(const btCollisionObject& body) {
        return *static_cast<ColliderState*>(body.getUserPointer());
    }
    // Whether their layers, and what they ignore, let them notice each other.
    static bool CanCollide(const Collider& one, const Collider& other);

private:
    enum Group : int { kColliders = 1, kRigidBodies = 2 };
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
    void Interpolate();
    void SyncTransforms(ColliderState& part);
    void Prepare(RigidBodyState& mover);
    void UpdateJoint(CharacterJoint& joint);
    void RemoveConstraint(JointState& tie);
    void RemoveConstraint(const RigidBodyState& mover);
    void UpdateShape(RigidBodyState& mover);
    void PreventTunnelling(RigidBodyState& mover);
    void ApplyToObject(RigidBodyState& mover);
    Pairs FindContacts() const;
    Pairs FindTriggerOverlaps();
    static Pair PairOf(const ColliderState& one, const ColliderState& other);
    static void NotifyPairs(const Pairs& pairs, Callback callback);

    std::vector<ColliderState*> colliders_;
    std::vector<ColliderState*> movableColliders_;  // all but those that stand for good
    std::vector<RigidBodyState*> rigidBodies_;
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
void EachConvex(const ColliderState& part, const btVector3& low, const btVector3& high,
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
Hit Sweep(const glm::vec3& point, const glm::vec3& way,
          const std::function<bool(const ColliderState& part)>& accepts);
Hit Sweep(const btConvexShape& shape, const btTransform& from, const glm::vec3& way, bool touching,
          const std::function<bool(const ColliderState& part)>& accepts);

}  // namespace engine
