// The physics simulation, which Bullet calculates. Only this folder includes this file.
//
// Each active collider has a collision object of its own in Bullet's world, which casts, triggers and
// character controllers find. A rigid body has a further collision object, which consists of the shapes of
// the body's solid colliders. The simulation moves that object. After each step the colliders follow their
// objects again.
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

// What the simulation stores about an active collider.
struct BulletCollider {
    BulletCollider(Collider& component, unsigned long id);

    Collider& component;
    const unsigned long id;            // numbers the activations of colliders, so no id is used twice
    const bool isCharacterController;  // character controllers stay upright when their object rotates
    std::size_t indexInColliders = 0;  // this collider's index in PhysicsWorld::colliders_
    // The shape and scale from which bulletShape was made.
    ColliderShape shape;
    glm::vec3 scale{0, 0, 0};
    unsigned lastTransformVersion = 0;  // the object's TransformVersion() when the collider was last updated
    unsigned shapeVersion = 0;          // counts the shapes that bulletShape has had
    std::unique_ptr<btStridingMeshInterface> triangles;  // null except for mesh colliders
    std::unique_ptr<btCollisionShape> bulletShape;
    btCollisionObject bulletObject;
    BulletRigidBody* rigidBody = nullptr;  // the body that the collider is a part of, or null
};

// What the simulation stores about an active rigid body.
struct BulletRigidBody {
    struct BodyCollider {
        BulletCollider* collider;
        unsigned shapeVersion;  // differs from the collider's if the collider has got a new shape since
        Pose localPose;         // in the space of the rigid body's object
        bool operator==(const BodyCollider&) const;
    };

    explicit BulletRigidBody(RigidBody& component);
    // Removes a deactivated collider. If it was solid, the next physics step builds the body's shape again.
    void RemoveCollider(const BulletCollider& collider);
    // Makes MoveBodyToObject() move the body to where its object is, even if the object hasn't moved.
    void RequestMoveToObject() { lastTransformVersion = 0; }

    RigidBody& component;
    std::vector<BodyCollider> colliders;
    bool hasLostCollider = false;  // a collider was deactivated, but its shape is still in compoundShape
    // Convex hulls that replace mesh colliders, because those can't move in Bullet.
    std::vector<std::unique_ptr<btCollisionShape>> hulls;
    btCompoundShape compoundShape;
    btRigidBody bulletBody;
    glm::vec3 centreOfMass{0, 0, 0};    // in the space of the object
    float inscribedSphereRadius = 0;    // radius of a sphere inside the body, for PreventTunnelling()
    unsigned lastTransformVersion = 0;  // the object's TransformVersion() when the simulation last moved it
    Pose previousPose, latestPose;      // after the last two physics steps
    bool isSimulated = false;           // false for kinematic bodies
};

// What the simulation stores about an active joint.
struct BulletJoint {
    std::unique_ptr<btConeTwistConstraint> constraint;        // null unless the joint's own body is simulated
    const BulletRigidBody* simulatedBody = nullptr;           // the joint's own body
    const BulletRigidBody* simulatedConnectedBody = nullptr;  // null if the connected body isn't simulated
    // The joint's position and rotation in the space of the connected body's object, if that body is
    // kinematic.
    Pose anchorInConnectedBody;
};

// A box whose sides are parallel to the axes.
struct BulletAabb {
    btVector3 min{0, 0, 0}, max{0, 0, 0};
};
BulletAabb ShapeBounds(const btCollisionShape& shape, const btTransform& transform);

// The distance between two shapes. If the shapes overlap, the distance is negative, and its absolute value is
// the depth of the overlap.
struct ShapeDistance {
    float distance = std::numeric_limits<float>::infinity();
    glm::vec3 normal{0, 0, 0};  // from the second shape to the first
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

    // Moves the colliders on these layers to where their objects are now.
    void SyncTransforms(LayerMask layers);
    btCollisionWorld& BulletWorld() { return bulletWorld_; }
    btScalar MaxCastLength(const btVector3& from);  // a cast of this length reaches every collider
    // Adds to `found` all colliders whose bounding boxes touch this box.
    void FindCollidersInBox(const BulletAabb& box, std::vector<const BulletCollider*>& found);

    static bool IsCollider(const btBroadphaseProxy& proxy) {
        return proxy.m_collisionFilterGroup == kColliderGroup;
    }
    static BulletCollider& BulletColliderOf(const btCollisionObject& object) {
        return *static_cast<BulletCollider*>(object.getUserPointer());
    }
    static BulletCollider& BulletColliderOf(const btBroadphaseProxy& proxy) {
        return BulletColliderOf(*static_cast<const btCollisionObject*>(proxy.m_clientObject));
    }
    // Whether the layers of two colliders collide, and neither ignores the other.
    static bool CanCollide(const Collider& a, const Collider& b);

private:
    enum CollisionGroup : int { kColliderGroup = 1, kRigidBodyGroup = 2 };
    struct Dispatcher : btCollisionDispatcher {
        using btCollisionDispatcher::btCollisionDispatcher;
        bool needsCollision(const btCollisionObject* a, const btCollisionObject* b) override;
    };
    // Two colliders that touch. The one with the smaller id comes first.
    struct ColliderPair {
        unsigned long ids[2];
        Ref<Collider> colliders[2];
        bool operator==(const ColliderPair& o) const { return ids[0] == o.ids[0] && ids[1] == o.ids[1]; }
        bool operator<(const ColliderPair& o) const {
            return ids[0] != o.ids[0] ? ids[0] < o.ids[0] : ids[1] < o.ids[1];
        }
    };
    using ColliderPairs = std::vector<ColliderPair>;  // sorted
    using Callback = void (Component::*)(Collider&);

    void EnsureWorldCallsStep();
    void AddToLists(BulletCollider& collider);
    void RemoveFromLists(BulletCollider& collider);
    void AddToBulletWorld(BulletCollider& collider);
    void Step();
    void StopSyncingStaticColliders();
    void NotifyContactsAndTriggers();
    void PrepareBodiesAndJoints();
    void SimulateRigidBodies();
    void Interpolate();

    void MarkAllLayersOutdated() { syncedLayers_ = 0; }
    void UpdateCollider(BulletCollider& collider);
    void ReplaceShape(BulletCollider& collider, const ColliderShape& shape, const glm::vec3& scale);
    void UpdateBulletTransform(BulletCollider& collider, const Pose& pose);

    void PrepareBody(BulletRigidBody& body);
    void SetSimulated(BulletRigidBody& body, bool isSimulated);
    void UpdateBodyColliders(BulletRigidBody& body);
    std::vector<BulletRigidBody::BodyCollider> AssignCollidersAndFindSolidOnes(BulletRigidBody& body);
    void RebuildCompoundShape(BulletRigidBody& body);
    void PreventTunnelling(BulletRigidBody& body);
    void MoveObjectToBody(BulletRigidBody& body);
    void ClearContactCache(btCollisionObject& object);

    static BulletRigidBody* SimulatedBody(const Ref<RigidBody>& body);
    void UpdateJoint(CharacterJoint& joint);
    void ReplaceConstraint(CharacterJoint& joint, BulletRigidBody& simulatedBody,
                           BulletRigidBody* simulatedConnectedBody);
    void RemoveConstraint(BulletJoint& joint);
    void RemoveConstraints(const BulletRigidBody& body);

    ColliderPairs FindContacts(const ColliderPairs& previousContacts);
    ColliderPairs FindTriggerOverlaps();
    static ColliderPair MakePair(const BulletCollider& a, const BulletCollider& b);
    static bool IsActive(const ColliderPair& pair);
    static void NotifyPairs(const ColliderPairs& pairs, Callback callback);
    static void NotifySide(const ColliderPair& pair, int side, Callback callback);

    std::vector<BulletCollider*> colliders_;
    std::vector<BulletCollider*> collidersToSync_;  // all except static ones that have reached their position
    std::vector<BulletRigidBody*> rigidBodies_;
    std::vector<CharacterJoint*> joints_;
    ColliderPairs contacts_, triggerOverlaps_;  // colliders that touched in the last physics step
    unsigned long lastId_ = 0;
    // In Bullet's world, the colliders on these layers are up to date, unless an object has moved since the
    // last SyncTransforms().
    LayerMask syncedLayers_ = 0;
    unsigned lastTransformVersion_ =
        0;  // Transform::GlobalTransformVersion() when syncedLayers_ was last updated

    btDefaultCollisionConfiguration configuration_;
    Dispatcher dispatcher_{&configuration_};
    btDbvtBroadphase broadphase_;
    btSequentialImpulseConstraintSolver solver_;
    btDiscreteDynamicsWorld bulletWorld_{&dispatcher_, &broadphase_, &solver_, &configuration_};
};

using ConvexShapeVisitor = std::function<void(const btConvexShape& shape, const btTransform& transform)>;
// Calls `visit` for each convex shape of a collider that may touch the box: for each triangle of a mesh, or
// once for any other collider.
void ForEachConvexShapeNear(const BulletAabb& box, const BulletCollider& collider,
                            const ConvexShapeVisitor& visit);

ShapeDistance DistanceBetween(const btConvexShape& a, const btTransform& transformA, const btConvexShape& b,
                              const btTransform& transformB);

using ColliderPredicate = std::function<bool(const BulletCollider& collider)>;

// SweepPoint() and SweepShape() return the nearest collider that a point or a shape hits when it moves by the
// offset.
Hit SweepPoint(const glm::vec3& start, const glm::vec3& offset, const ColliderPredicate& canHit);
// With `includesStart`, a collider that the shape already touches at its start counts as hit, too, if the
// offset leads into that collider.
Hit SweepShape(const btConvexShape& shape, const btTransform& start, const glm::vec3& offset,
               bool includesStart, const ColliderPredicate& canHit);

}  // namespace engine
