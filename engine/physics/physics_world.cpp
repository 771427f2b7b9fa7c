#include "engine/physics/physics_world.h"

#include <BulletCollision/CollisionShapes/btTriangleShape.h>
#include <BulletCollision/NarrowPhaseCollision/btGjkEpaPenetrationDepthSolver.h>
#include <BulletCollision/NarrowPhaseCollision/btGjkPairDetector.h>
#include <BulletCollision/NarrowPhaseCollision/btPointCollector.h>

#include <algorithm>
#include <array>
#include <optional>

#include "engine/core/global_objects.h"
#include "engine/core/maths.h"
#include "engine/physics/character_controller.h"
#include "engine/scene/world.h"

namespace engine {

namespace {

constexpr float kGravity = 9.81f;  // metres per second squared; the world's unit of length is a metre
constexpr float kMinBoxHalfSize = 0.0005f;       // metres; thinner boxes get this half size
constexpr float kContactBeginDistance = 0.005f;  // metres; two bodies that are this near touch
constexpr float kHullMargin = 0.005f;            // Bullet's default would make small objects too thick

LayerMask MaskOf(int layer) { return layer >= 0 && layer < Layers::kCount ? LayerMask{1} << layer : 0; }

bool IsFinite(const glm::vec3& v) { return std::isfinite(v.x + v.y + v.z); }
bool IsFinite(const Pose& pose) {
    const glm::quat& q = pose.rotation;
    return IsFinite(pose.position) && IsFinite(pose.scale) && std::isfinite(q.x + q.y + q.z + q.w);
}
bool AreEqual(const Pose& a, const Pose& b) {
    return a.position == b.position && a.rotation == b.rotation && a.scale == b.scale;
}

// Returns the position of the vertex to which an index of the mesh refers, or null if either is invalid.
std::optional<btVector3> FindVertex(const Mesh& mesh, std::size_t indexPosition, const glm::vec3& scale) {
    const auto vertex = mesh.indices[indexPosition];
    const bool isValid = vertex < mesh.vertices.size() && IsFinite(mesh.vertices[vertex].position);
    if (!isValid) return std::nullopt;
    return ToBullet(mesh.vertices[vertex].position * scale);
}

// Converts a mesh to Bullet's format. Skips triangles with invalid vertices, and returns null if none is
// left.
std::unique_ptr<btStridingMeshInterface> ToBulletMesh(const Mesh& mesh, const glm::vec3& scale) {
    auto triangles = std::make_unique<btTriangleMesh>();
    for (std::size_t i = 0; i + 2 < mesh.indices.size(); i += 3) {
        const auto a = FindVertex(mesh, i, scale);
        const auto b = FindVertex(mesh, i + 1, scale);
        const auto c = FindVertex(mesh, i + 2, scale);
        if (a && b && c) triangles->addTriangle(*a, *b, *c);
    }
    if (triangles->getNumTriangles() == 0) return nullptr;
    return triangles;
}

// Returns the smallest convex shape around a mesh. Rigid bodies need it, because meshes can't move in Bullet.
std::unique_ptr<btCollisionShape> MakeConvexHull(const Mesh& mesh, const glm::vec3& scale) {
    auto hull = std::make_unique<btConvexHullShape>();
    for (const auto& vertex : mesh.vertices)
        if (IsFinite(vertex.position)) hull->addPoint(ToBullet(vertex.position * scale), false);
    hull->setMargin(kHullMargin);
    hull->recalcLocalAabb();
    return hull;
}

// Makes a capsule along one of the collider's axes. Bullet's capsules are always round, so the radius is
// multiplied by the larger scale of the two other axes.
std::unique_ptr<btCollisionShape> MakeCapsule(const ColliderShape& capsule, const glm::vec3& scale) {
    const int axis = std::clamp(capsule.axis, 0, 2);
    const int sideAxis1 = (axis + 1) % 3, sideAxis2 = (axis + 2) % 3;
    const float radius = std::abs(capsule.Radius()) * std::max(scale[sideAxis1], scale[sideAxis2]);
    const float heightWithoutEnds =
        std::max(std::abs(capsule.CapsuleHeight()) * scale[axis] - 2 * radius, 0.0f);
    if (axis == 0) return std::make_unique<btCapsuleShapeX>(radius, heightWithoutEnds);
    if (axis == 1) return std::make_unique<btCapsuleShape>(radius, heightWithoutEnds);
    return std::make_unique<btCapsuleShapeZ>(radius, heightWithoutEnds);
}

// A collider's shape in Bullet's format. The shape of a mesh refers to `triangles`, which are null for other
// shapes.
struct BulletShape {
    std::unique_ptr<btStridingMeshInterface> triangles{};
    std::unique_ptr<btCollisionShape> shape;
};

// Returns an empty shape for a mesh without valid triangles.
BulletShape MakeMeshShape(const Mesh& mesh, const glm::vec3& scale) {
    auto triangles = ToBulletMesh(mesh, scale);
    if (!triangles) return {.shape = std::make_unique<btEmptyShape>()};
    constexpr bool kCompressTree = true;  // saves memory in the tree that finds triangles fast
    auto shape = std::make_unique<btBvhTriangleMeshShape>(triangles.get(), kCompressTree);
    shape->setMargin(0);  // Bullet's default would make the triangles thick
    return {.triangles = std::move(triangles), .shape = std::move(shape)};
}

// Converts a collider's shape to Bullet's format.
BulletShape MakeBulletShape(const ColliderShape& shape, const glm::vec3& signedScale) {
    // A negative scale mirrors a mesh. The other shapes are symmetrical, so only the size matters to them.
    const glm::vec3 scale = glm::abs(signedScale);
    switch (shape.kind) {
        case ColliderShape::Sphere: {
            const float radius = std::abs(shape.Radius()) * std::max({scale.x, scale.y, scale.z});
            return {.shape = std::make_unique<btSphereShape>(radius)};
        }
        case ColliderShape::Box: {
            const glm::vec3 halfSize = glm::abs(shape.BoxSize()) * scale / 2.0f;
            const glm::vec3 validHalfSize = glm::max(halfSize, glm::vec3(kMinBoxHalfSize));
            return {.shape = std::make_unique<btBoxShape>(ToBullet(validHalfSize))};
        }
        case ColliderShape::Capsule:
            return {.shape = MakeCapsule(shape, scale)};
        case ColliderShape::Mesh:
            if (shape.mesh) return MakeMeshShape(*shape.mesh, signedScale);
            break;
    }
    return {.shape = std::make_unique<btEmptyShape>()};
}

// Replaces the collider's shape in Bullet's world after its own shape or its scale has changed.
void RebuildBulletShape(BulletCollider& collider) {
    BulletShape rebuilt = MakeBulletShape(collider.shape, collider.scale);
    collider.bulletObject.setCollisionShape(rebuilt.shape.get());
    collider.bulletShape = std::move(rebuilt.shape);
    collider.triangles = std::move(rebuilt.triangles);
    ++collider.shapeVersion;
}

// Whether any solid collider of a collision object satisfies the condition. The object is a single collider
// or a whole rigid body. A collider of a simulated body is only tested as a part of the body. The collider's
// own collision object gives false, because other bodies would hit the collider twice otherwise.
template <class Condition>
bool AnySolidCollider(const btCollisionObject& object, Condition&& condition) {
    if (PhysicsWorld::IsCollider(*object.getBroadphaseHandle())) {
        const BulletCollider& collider = PhysicsWorld::BulletColliderOf(object);
        const bool isPartOfBody = collider.rigidBody && collider.rigidBody->isSimulated;
        return !collider.component.isTrigger && !isPartOfBody && condition(collider);
    }
    const BulletRigidBody& body = *static_cast<const BulletRigidBody*>(object.getUserPointer());
    return body.component.canCollide &&
           std::any_of(body.colliders.begin(), body.colliders.end(),
                       [&](const auto& bodyCollider) { return condition(*bodyCollider.collider); });
}

// Returns the collider to which a contact point belongs. `childIndex` selects one of
// a rigid body's colliders.
const BulletCollider& ColliderAt(const btCollisionObject& object, int childIndex) {
    if (PhysicsWorld::IsCollider(*object.getBroadphaseHandle()))
        return PhysicsWorld::BulletColliderOf(object);
    const auto& colliders = static_cast<const BulletRigidBody*>(object.getUserPointer())->colliders;
    const bool isValid = childIndex >= 0 && childIndex < static_cast<int>(colliders.size());
    return *colliders[isValid ? childIndex : 0].collider;
}

// Whether the first shape is a box that contains the centre of the other shape. Returns false for meshes and
// hulls, because their origin can lie outside of them.
bool ContainsCentre(const btConvexShape& box, const btTransform& boxTransform, const btConvexShape& other,
                    const btTransform& otherTransform) {
    const int kind = other.getShapeType();
    const bool hasCentreAtOrigin =
        kind == SPHERE_SHAPE_PROXYTYPE || kind == CAPSULE_SHAPE_PROXYTYPE || kind == BOX_SHAPE_PROXYTYPE;
    const bool isBox = box.getShapeType() == BOX_SHAPE_PROXYTYPE;
    if (!isBox || !hasCentreAtOrigin) return false;
    const btVector3 halfSize = static_cast<const btBoxShape&>(box).getHalfExtentsWithMargin();
    const btVector3 centre = (boxTransform.inverse() * otherTransform.getOrigin()).absolute();
    return centre.x() <= halfSize.x() && centre.y() <= halfSize.y() && centre.z() <= halfSize.z();
}

BulletAabb BoundsOf(const BulletCollider& collider) {
    return ShapeBounds(*collider.bulletShape, collider.bulletObject.getWorldTransform());
}

// Whether two convex shapes overlap. If one contains the centre of the other, they do, and the slow
// measurement of their distance is skipped.
bool DoShapesOverlap(const btConvexShape& a, const btTransform& transformA, const btConvexShape& b,
                     const btTransform& transformB) {
    return ContainsCentre(a, transformA, b, transformB) || ContainsCentre(b, transformB, a, transformA) ||
           DistanceBetween(a, transformA, b, transformB).distance <= 0;
}

// Whether a convex shape overlaps any of the convex shapes of a collider.
bool OverlapsCollider(const btConvexShape& shape, const btTransform& transform,
                      const BulletCollider& collider) {
    bool hasOverlap = false;  // skips the remaining shapes, because ForEachConvexShapeNear() can't be stopped
    const auto test = [&](const btConvexShape& other, const btTransform& otherTransform) {
        hasOverlap = hasOverlap || DoShapesOverlap(shape, transform, other, otherTransform);
    };
    ForEachConvexShapeNear(ShapeBounds(shape, transform), collider, test);
    return hasOverlap;
}

// Whether two colliders overlap. A mesh consists of many convex shapes, its triangles, so each shape of `a`
// that is near `b` is tested.
bool DoCollidersOverlap(const BulletCollider& a, const BulletCollider& b) {
    bool hasOverlap = false;  // skips the remaining shapes, because ForEachConvexShapeNear() can't be stopped
    const auto test = [&](const btConvexShape& shape, const btTransform& transform) {
        hasOverlap = hasOverlap || OverlapsCollider(shape, transform, b);
    };
    ForEachConvexShapeNear(BoundsOf(b), a, test);
    return hasOverlap;
}

btScalar GreaterRestitution(const btCollisionObject* a, const btCollisionObject* b) {
    return std::max(a->getRestitution(), b->getRestitution());
}
btScalar AverageFriction(const btCollisionObject* a, const btCollisionObject* b) {
    return (a->getFriction() + b->getFriction()) / 2;
}

template <class Pairs>
void SortAndRemoveDuplicates(Pairs& pairs) {
    std::sort(pairs.begin(), pairs.end());
    pairs.erase(std::unique(pairs.begin(), pairs.end()), pairs.end());
}

// Returns the pairs that only the first of two sorted lists contains.
template <class Pairs>
Pairs Difference(const Pairs& pairs, const Pairs& removed) {
    Pairs difference;
    std::set_difference(pairs.begin(), pairs.end(), removed.begin(), removed.end(),
                        std::back_inserter(difference));
    return difference;
}

}  // namespace

// ---- components and their state ----

BulletCollider::BulletCollider(Collider& component, unsigned long id)
    : component(component),
      id(id),
      isCharacterController(dynamic_cast<const CharacterController*>(&component)) {
    bulletObject.setUserPointer(this);
    // The collider's own object sleeps for ever, because Bullet only simulates rigid bodies, which have
    // objects of their own.
    bulletObject.setActivationState(ISLAND_SLEEPING);
}

bool BulletRigidBody::BodyCollider::operator==(const BodyCollider& other) const {
    return collider == other.collider && shapeVersion == other.shapeVersion &&
           AreEqual(localPose, other.localPose);
}

BulletRigidBody::BulletRigidBody(RigidBody& component)
    : component(component), bulletBody(1, nullptr, &compoundShape) {
    bulletBody.setUserPointer(this);
    bulletBody.setActivationState(DISABLE_DEACTIVATION);
    bulletBody.setFlags(BT_DISABLE_WORLD_GRAVITY);  // CopyFieldsToBullet() sets each body's gravity
}

void BulletRigidBody::RemoveCollider(const BulletCollider& collider) {
    const auto removedCount = std::erase_if(
        colliders, [&](const BodyCollider& bodyCollider) { return bodyCollider.collider == &collider; });
    const bool wasSolid = removedCount > 0;  // triggers aren't in the list
    if (wasSolid) hasLostCollider = true;
}

RigidBody::RigidBody() = default;
RigidBody::~RigidBody() = default;
void RigidBody::OnActivated() { PhysicsWorld::Instance().Add(*this); }
void RigidBody::OnDeactivated() { PhysicsWorld::Instance().Remove(*this); }

void RigidBody::AddExplosionForce(float force, const glm::vec3& point, float radius) {
    const glm::vec3 offset = Owner().WorldPose().position - point;
    const float distance = glm::length(offset);
    if (!(distance < radius)) return;
    const glm::vec3 direction = distance > 0 ? offset / distance : glm::vec3(0, 1, 0);
    AddForce(direction * force * (1 - distance / radius));
}

Collider::Collider() = default;
Collider::~Collider() = default;
void Collider::OnActivated() { PhysicsWorld::Instance().Add(*this); }
void Collider::OnDeactivated() { PhysicsWorld::Instance().Remove(*this); }

PhysicsWorld& PhysicsWorld::Instance() { return GlobalObjects::GetPersistent<PhysicsWorld>(); }

PhysicsWorld::PhysicsWorld() {
    gCalculateCombinedRestitutionCallback = &GreaterRestitution;
    gCalculateCombinedFrictionCallback = &AverageFriction;
    bulletWorld_.setForceUpdateAllAabbs(false);
}

PhysicsWorld::~PhysicsWorld() {
    while (!joints_.empty()) Remove(*joints_.back());
    while (!rigidBodies_.empty()) Remove(rigidBodies_.back()->component);
    while (!colliders_.empty()) Remove(colliders_.back()->component);
}

// Makes the current World call Step(), unless it already does. PhysicsWorld outlives the World, so a new
// World doesn't know it yet.
void PhysicsWorld::EnsureWorldCallsStep() { World::current->onPhysicsStep.Add({this, &PhysicsWorld::Step}); }

// Adds an activated collider to the simulation, so that casts and rigid bodies hit it.
void PhysicsWorld::Add(Collider& collider) {
    EnsureWorldCallsStep();
    collider.bulletCollider_ = std::make_unique<BulletCollider>(collider, ++lastId_);
    AddToLists(*collider.bulletCollider_);
    AddToBulletWorld(*collider.bulletCollider_);
    // Game code often adds a collider first and then sets its fields, so the next cast updates it again.
    MarkAllLayersOutdated();
}

void PhysicsWorld::AddToLists(BulletCollider& collider) {
    collider.indexInColliders = colliders_.size();
    colliders_.push_back(&collider);
    collidersToSync_.push_back(&collider);
}

void PhysicsWorld::AddToBulletWorld(BulletCollider& collider) {
    // Bullet needs a shape in any case, but UpdateCollider() makes none if the object's position is invalid.
    RebuildBulletShape(collider);
    UpdateCollider(collider);
    bulletWorld_.addCollisionObject(&collider.bulletObject, kColliderGroup, kRigidBodyGroup);
}

// Removes a deactivated collider from the simulation.
void PhysicsWorld::Remove(Collider& collider) {
    if (!collider.bulletCollider_) return;
    BulletCollider& bulletCollider = *collider.bulletCollider_;
    bulletWorld_.removeCollisionObject(&bulletCollider.bulletObject);
    RemoveFromLists(bulletCollider);
    if (bulletCollider.rigidBody) bulletCollider.rigidBody->RemoveCollider(bulletCollider);
    collider.bulletCollider_ = nullptr;
}

void PhysicsWorld::RemoveFromLists(BulletCollider& collider) {
    // Moves the last collider of the list to the free position, because moving all others would be slower.
    colliders_[collider.indexInColliders] = colliders_.back();
    colliders_[collider.indexInColliders]->indexInColliders = collider.indexInColliders;
    colliders_.pop_back();
    std::erase(collidersToSync_, &collider);
}

// Adds an activated rigid body. The next physics step gives the body its shape, and simulates the
// body unless it's kinematic.
void PhysicsWorld::Add(RigidBody& component) {
    EnsureWorldCallsStep();
    World::current->onAfterPhysics.Add({this, &PhysicsWorld::Interpolate});
    component.bulletRigidBody_ = std::make_unique<BulletRigidBody>(component);
    rigidBodies_.push_back(component.bulletRigidBody_.get());
}

// Removes a deactivated rigid body and its joints. Its colliders stay in the world.
void PhysicsWorld::Remove(RigidBody& component) {
    if (!component.bulletRigidBody_) return;
    BulletRigidBody& body = *component.bulletRigidBody_;
    RemoveConstraints(body);
    if (body.isSimulated) bulletWorld_.removeRigidBody(&body.bulletBody);
    for (BulletCollider* collider : colliders_)
        if (collider->rigidBody == &body) collider->rigidBody = nullptr;
    std::erase(rigidBodies_, &body);
    component.bulletRigidBody_ = nullptr;
}

bool PhysicsWorld::CanCollide(const Collider& a, const Collider& b) {
    return World::current->layers.CanCollide(a.Owner().layer, b.Owner().layer) && !a.IgnoresCollision(b);
}

// Tells Bullet whether two objects with touching bounding boxes can collide. They can if any of their
// colliders can.
bool PhysicsWorld::Dispatcher::needsCollision(const btCollisionObject* a, const btCollisionObject* b) {
    return a->checkCollideWith(b) && AnySolidCollider(*a, [&](const BulletCollider& colliderA) {
               return AnySolidCollider(*b, [&](const BulletCollider& colliderB) {
                   return CanCollide(colliderA.component, colliderB.component);
               });
           });
}

// Returns a length with which a cast from this point reaches every collider: the distance to the farthest
// corner of the box around all collision objects, and a metre more.
btScalar PhysicsWorld::MaxCastLength(const btVector3& from) {
    btVector3 aabbMin, aabbMax;
    broadphase_.getBroadphaseAabb(aabbMin, aabbMax);
    btVector3 farthest = (from - aabbMin).absolute();
    farthest.setMax((aabbMax - from).absolute());
    return farthest.length() + 1;
}

// Adds to `found` all colliders whose bounding boxes touch the box.
void PhysicsWorld::FindCollidersInBox(const BulletAabb& box, std::vector<const BulletCollider*>& found) {
    struct Callback : btBroadphaseAabbCallback {
        std::vector<const BulletCollider*>& found;
        explicit Callback(std::vector<const BulletCollider*>& found) : found(found) {}
        // Is called for each object in the box.
        bool process(const btBroadphaseProxy* proxy) override {
            // Rigid bodies are skipped, because each of their colliders has an object of its own.
            if (IsCollider(*proxy)) found.push_back(&BulletColliderOf(*proxy));
            return true;  // Bullet ignores this
        }
    } callback(found);
    broadphase_.aabbTest(box.min, box.max, callback);
}

// ---- the physics step ----

void PhysicsWorld::Step() {
    MarkAllLayersOutdated();  // fields of colliders may have changed
    SyncTransforms(kAllLayers);
    SimulateRigidBodies();
    SyncTransforms(kAllLayers);  // again, for the objects that the simulation has moved
    StopSyncingStaticColliders();
    NotifyContactsAndTriggers();
}

// Notifies components about new contacts, and about triggers that other colliders enter, touch or leave.
void PhysicsWorld::NotifyContactsAndTriggers() {
    const ColliderPairs oldContacts = std::exchange(contacts_, FindContacts(contacts_));
    const ColliderPairs newContacts = Difference(contacts_, oldContacts);

    const ColliderPairs oldOverlaps = std::exchange(triggerOverlaps_, FindTriggerOverlaps());
    const ColliderPairs entered = Difference(triggerOverlaps_, oldOverlaps);
    const ColliderPairs exited = Difference(oldOverlaps, triggerOverlaps_);
    const ColliderPairs stayed = Difference(triggerOverlaps_, entered);

    // Callbacks may activate, deactivate and destroy colliders, so all pairs are found before the first
    // callback. NotifyPairs() skips colliders that are gone.
    NotifyPairs(newContacts, &Component::OnCollisionEnter);  // the game needs no callback when contacts end
    NotifyPairs(exited, &Component::OnTriggerExit);
    NotifyPairs(entered, &Component::OnTriggerEnter);
    NotifyPairs(stayed, &Component::OnTriggerStay);
}

// Static colliders never move, so later steps needn't update them once they are in Bullet's world.
void PhysicsWorld::StopSyncingStaticColliders() {
    std::erase_if(collidersToSync_, [](const BulletCollider* collider) {
        return collider->component.isStatic && !collider->rigidBody;
    });
}

void PhysicsWorld::PrepareBodiesAndJoints() {
    // Colliders may have changed their body since the last step. PrepareBody() assigns them again.
    for (BulletCollider* collider : collidersToSync_) collider->rigidBody = nullptr;
    for (BulletRigidBody* body : rigidBodies_) PrepareBody(*body);
    for (CharacterJoint* joint : joints_) UpdateJoint(*joint);
}

// Moves all rigid bodies by the time of one physics step, and their objects with them.
void PhysicsWorld::SimulateRigidBodies() {
    if (rigidBodies_.empty()) return;
    PrepareBodiesAndJoints();
    constexpr int kMaxSubsteps = 0;  // Bullet simulates exactly this time, in one step
    bulletWorld_.stepSimulation(static_cast<btScalar>(World::current->clock.deltaTime), kMaxSubsteps);
    for (BulletRigidBody* body : rigidBodies_) {
        if (!body->isSimulated) continue;
        if (body->component.hasContinuousCollision) PreventTunnelling(*body);
        MoveObjectToBody(*body);
    }
}

// Moves the colliders on these layers to where their objects are now. Returns early if they are up to date,
// so that many casts in one frame stay fast.
void PhysicsWorld::SyncTransforms(LayerMask layers) {
    if (lastTransformVersion_ != Transform::GlobalTransformVersion()) MarkAllLayersOutdated();
    lastTransformVersion_ = Transform::GlobalTransformVersion();
    const bool areSynced = (layers & ~syncedLayers_) == 0;
    if (areSynced) return;
    for (BulletCollider* collider : collidersToSync_)
        if (layers & MaskOf(collider->component.Owner().layer)) UpdateCollider(*collider);
    syncedLayers_ |= layers;
}

// Updates the collider in Bullet's world if its shape or its object's transform has changed. If the shape or
// the transform contains a number that isn't finite, the collider stays as it was.
void PhysicsWorld::UpdateCollider(BulletCollider& collider) {
    const SceneObject& object = collider.component.Owner();
    const ColliderShape shape = collider.component.Shape();
    const bool hasNewShape = shape != collider.shape;
    const unsigned transformVersion = object.TransformVersion();
    const bool hasNewTransform = transformVersion != collider.lastTransformVersion;
    if (!hasNewTransform && !hasNewShape) return;
    const Pose& pose = object.WorldPose();
    if (!IsFinite(pose) || !IsFinite(shape.centre) || !IsFinite(shape.dimensions)) return;

    collider.lastTransformVersion = transformVersion;
    if (hasNewShape || pose.scale != collider.scale) ReplaceShape(collider, shape, pose.scale);
    UpdateBulletTransform(collider, pose);
}

void PhysicsWorld::ReplaceShape(BulletCollider& collider, const ColliderShape& shape,
                                const glm::vec3& scale) {
    collider.shape = shape;
    collider.scale = scale;
    RebuildBulletShape(collider);
    ClearContactCache(collider.bulletObject);  // the stored contacts belong to the old shape
}

// Moves the collider in Bullet's world to the pose of its object.
void PhysicsWorld::UpdateBulletTransform(BulletCollider& collider, const Pose& pose) {
    // The capsule of a character controller stays upright, however the character is rotated.
    const glm::quat rotation = collider.isCharacterController ? glm::quat(1, 0, 0, 0) : pose.rotation;
    collider.bulletObject.setWorldTransform(
        ToBullet(Pose{pose.position + rotation * (pose.scale * collider.shape.centre), rotation}));
    const bool isInBulletWorld = collider.bulletObject.getBroadphaseHandle();  // false while Add() runs
    if (isInBulletWorld) bulletWorld_.updateSingleAabb(&collider.bulletObject);
}

// Makes Bullet forget an object's stored contacts. They become invalid when the object gets a new shape.
void PhysicsWorld::ClearContactCache(btCollisionObject& object) {
    if (btBroadphaseProxy* proxy = object.getBroadphaseHandle())
        broadphase_.getOverlappingPairCache()->cleanProxyFromPairs(proxy, &dispatcher_);
}

// ---- rigid bodies ----

namespace {

// If other code has moved the object since the last physics step, the body follows it.
void MoveBodyToObject(BulletRigidBody& body) {
    const SceneObject& object = body.component.Owner();
    if (object.TransformVersion() == body.lastTransformVersion) return;
    body.lastTransformVersion = object.TransformVersion();
    body.previousPose = body.latestPose = object.WorldPose();
    Pose pose = object.WorldPose();
    pose.position += pose.rotation * body.centreOfMass;
    body.bulletBody.setCenterOfMassTransform(ToBullet(pose));
}

// Returns the shape that a collider adds to its rigid body. Bullet can't move meshes, so a convex hull
// replaces them.
btCollisionShape* ShapeForBody(BulletRigidBody& body, const BulletCollider& collider) {
    const bool isMesh = collider.triangles != nullptr;
    if (!isMesh) return collider.bulletShape.get();
    body.hulls.push_back(MakeConvexHull(*collider.shape.mesh, collider.scale));
    return body.hulls.back().get();
}

// Returns the velocity after one physics step. `drag` is the fraction of its velocity that a body loses per
// second. Bullet's own damping isn't used, because it would stop a body with a drag of 1 or more at once.
btVector3 VelocityAfterDrag(const glm::vec3& velocity, float drag) {
    if (!IsFinite(velocity)) return {0, 0, 0};
    const float stepDuration = static_cast<float>(World::current->clock.deltaTime);
    return ToBullet(velocity * std::clamp(1 - drag * stepDuration, 0.0f, 1.0f));
}

// Copies the component's fields, except its velocities, to Bullet's body before each step, because game code
// may have changed them.
void CopyFieldsToBullet(BulletRigidBody& body) {
    constexpr float kMinMass = 1e-4f;  // kilogrammes; Bullet would treat a body without mass as static
    const RigidBody& component = body.component;
    btRigidBody& bulletBody = body.bulletBody;
    const float mass = std::max(component.mass, kMinMass);
    btVector3 inertia(0, 0, 0);
    body.compoundShape.calculateLocalInertia(mass, inertia);
    bulletBody.setMassProps(mass, inertia);
    bulletBody.updateInertiaTensor();
    bulletBody.setAngularFactor(component.isRotationLocked ? 0 : 1);
    bulletBody.setGravity({0, component.hasGravity ? -kGravity : 0, 0});
}

// Sets the velocities with which Bullet's body begins a step: those of the component, reduced by its drag.
void SetVelocitiesAfterDrag(BulletRigidBody& body) {
    const RigidBody& component = body.component;
    body.bulletBody.setLinearVelocity(VelocityAfterDrag(component.velocity, component.drag));
    body.bulletBody.setAngularVelocity(VelocityAfterDrag(component.angularVelocity, component.angularDrag));
}

// Sets the body's friction and restitution. Bullet has only one value of each for a whole body, so those of
// its last collider are used.
void SetMaterial(BulletRigidBody& body) {
    if (body.colliders.empty()) return;
    const Collider& collider = body.colliders.back().collider->component;
    body.bulletBody.setFriction(collider.friction);
    body.bulletBody.setRestitution(collider.bounce);
}

}  // namespace

// Passes the component's colliders, fields and forces on to Bullet before the simulation.
void PhysicsWorld::PrepareBody(BulletRigidBody& body) {
    RigidBody& component = body.component;
    UpdateBodyColliders(body);
    SetSimulated(body, !component.isKinematic);
    const glm::vec3 force = std::exchange(component.force_, glm::vec3(0));  // acts only in this step
    if (!body.isSimulated || !IsFinite(component.Owner().WorldPose())) return;
    MoveBodyToObject(body);
    CopyFieldsToBullet(body);
    SetVelocitiesAfterDrag(body);
    if (IsFinite(force)) body.bulletBody.applyCentralForce(ToBullet(force));
}

// Adds the body to Bullet's world, or removes it. Kinematic bodies aren't in Bullet's world, because the game
// moves them, not the simulation.
void PhysicsWorld::SetSimulated(BulletRigidBody& body, bool isSimulated) {
    if (body.isSimulated == isSimulated) return;
    body.isSimulated = isSimulated;
    if (isSimulated) {
        bulletWorld_.addRigidBody(&body.bulletBody, kRigidBodyGroup, kRigidBodyGroup | kColliderGroup);
    } else {
        RemoveConstraints(body);
        bulletWorld_.removeRigidBody(&body.bulletBody);
    }
}

// Finds the body's colliders again, and makes a new shape if they have changed.
void PhysicsWorld::UpdateBodyColliders(BulletRigidBody& body) {
    auto colliders = AssignCollidersAndFindSolidOnes(body);
    const bool isUpToDate = colliders == body.colliders && !body.hasLostCollider;
    if (isUpToDate) return;

    body.hasLostCollider = false;
    body.colliders = std::move(colliders);
    if (body.isSimulated) ClearContactCache(body.bulletBody);  // the stored contacts belong to the old shape
    RebuildCompoundShape(body);
    SetMaterial(body);
}

namespace {

// Returns the pose of an object in the space of one of its ancestors, or of itself.
Pose PoseRelativeTo(const SceneObject& ancestor, SceneObject& descendant) {
    Pose pose;
    for (Ref<SceneObject> object = &descendant; object != &ancestor; object = object->Parent())
        pose = object->LocalPose().FromLocal(pose);
    return pose;
}

// Whether a collider on the body's object or below it is a part of the body. A character controller isn't,
// because it moves by itself. If it was, no trigger would notice the controller while the body's `canCollide`
// is off.
bool BelongsToBody(const BulletCollider& collider, const BulletRigidBody& body) {
    if (collider.isCharacterController) return false;
    return collider.component.Owner().FindInAncestors<RigidBody>() == &body.component;
}

}  // namespace

// Assigns the colliders on the body's object and its descendants to the body, except character controllers
// and the colliders of other bodies. Returns the solid ones, which form the body's shape.
std::vector<BulletRigidBody::BodyCollider> PhysicsWorld::AssignCollidersAndFindSolidOnes(
    BulletRigidBody& body) {
    SceneObject& bodyObject = body.component.Owner();
    std::vector<BulletRigidBody::BodyCollider> solidColliders;
    for (const auto& collider : bodyObject.FindAllInDescendants<Collider>(ObjectFilter::Active)) {
        BulletCollider* const bulletCollider = collider->bulletCollider_.get();
        // The object is active, but the component itself may be disabled.
        const bool isInPhysicsWorld = bulletCollider != nullptr;
        if (!isInPhysicsWorld || !BelongsToBody(*bulletCollider, body)) continue;

        bulletCollider->rigidBody = &body;
        if (collider->isTrigger) continue;
        solidColliders.push_back({.collider = bulletCollider,
                                  .shapeVersion = bulletCollider->shapeVersion,
                                  .localPose = PoseRelativeTo(bodyObject, collider->Owner())});
    }
    return solidColliders;
}

namespace {

void RemoveAllShapes(BulletRigidBody& body) {
    body.hulls.clear();  // the hulls belong to the old shapes
    while (const int count = body.compoundShape.getNumChildShapes())
        body.compoundShape.removeChildShapeByIndex(count - 1);
}

// A shape of Bullet, and where it is in the space of the body's object.
struct PlacedShape {
    btTransform transform;
    btCollisionShape* shape;
};

// Returns the shapes of the body's colliders, in the same order. Convex hulls replace meshes, which can't
// move.
std::vector<PlacedShape> MakePlacedShapes(BulletRigidBody& body) {
    const glm::vec3 scale = body.component.Owner().WorldPose().scale;
    std::vector<PlacedShape> shapes;
    for (const auto& [collider, shapeVersion, localPose] : body.colliders) {
        const glm::vec3 centre = scale * localPose.FromLocal(collider->shape.centre);
        shapes.push_back({ToBullet(Pose{centre, localPose.rotation}), ShapeForBody(body, *collider)});
    }
    return shapes;
}

// Returns the box around all shapes. Without shapes, it's empty and lies at the origin.
BulletAabb BoundsOf(const std::vector<PlacedShape>& shapes) {
    if (shapes.empty()) return {};
    BulletAabb bounds;
    bounds.min.setValue(BT_LARGE_FLOAT, BT_LARGE_FLOAT, BT_LARGE_FLOAT);
    bounds.max = -bounds.min;
    for (const auto& [transform, shape] : shapes) {
        const BulletAabb shapeBounds = ShapeBounds(*shape, transform);
        bounds.min.setMin(shapeBounds.min);
        bounds.max.setMax(shapeBounds.max);
    }
    return bounds;
}

// Adds the shapes to the compound shape, moved so that `centre` becomes its origin.
void AddShapesAround(const btVector3& centre, const std::vector<PlacedShape>& shapes,
                     btCompoundShape& compoundShape) {
    for (const auto& [transform, shape] : shapes) {
        btTransform centredTransform = transform;
        centredTransform.getOrigin() -= centre;
        compoundShape.addChildShape(centredTransform, shape);
    }
}

}  // namespace

// Combines the shapes of the body's colliders into the single shape that a body has in Bullet. The centre of
// their bounding box becomes the body's centre of mass.
void PhysicsWorld::RebuildCompoundShape(BulletRigidBody& body) {
    RemoveAllShapes(body);
    const std::vector<PlacedShape> shapes = MakePlacedShapes(body);
    const BulletAabb bounds = BoundsOf(shapes);
    const btVector3 centre = (bounds.min + bounds.max) / 2;
    const btVector3 halfSize = (bounds.max - bounds.min) / 2;

    // In Bullet, the centre of mass is always the compound shape's origin.
    AddShapesAround(centre, shapes, body.compoundShape);
    body.centreOfMass = FromBullet(centre);
    body.inscribedSphereRadius = halfSize[halfSize.minAxis()];  // for PreventTunnelling()
    // Bullet's position of a body is its centre of mass, which is now elsewhere in the object.
    body.RequestMoveToObject();
}

namespace {

// Whether a simulated body collides with a collider that isn't a part of it.
bool CanBodyHit(const BulletRigidBody& body, const BulletCollider& other) {
    if (other.rigidBody == &body || other.component.isTrigger) return false;
    return AnySolidCollider(body.bulletBody, [&](const BulletCollider& bodyCollider) {
        return PhysicsWorld::CanCollide(bodyCollider.component, other.component);
    });
}

// Returns the first wall or other obstacle that a body hits when it moves by the offset. A sphere inside the
// body stands for all of its shapes, because Bullet can only sweep a single convex one.
Hit SweepInscribedSphere(const BulletRigidBody& body, const btTransform& start, const glm::vec3& offset) {
    constexpr float kSphereScale = 0.9f;  // a bit smaller than the body, to miss the floor that it slides on
    const btSphereShape inscribedSphere(body.inscribedSphereRadius * kSphereScale);
    const auto canHit = [&](const BulletCollider& other) { return CanBodyHit(body, other); };
    // Colliders that the sphere touches at its start don't count. Otherwise they could hold the body there.
    return SweepShape(inscribedSphere, start, offset, /*includesStart=*/false, canHit);
}

// Returns the transform that Bullet's body has at this pose of the object. It begins at the centre of mass.
btTransform BulletTransformAt(const Pose& pose, const BulletRigidBody& body) {
    return ToBullet(Pose{pose.FromLocal(body.centreOfMass), pose.rotation});
}

}  // namespace

// Moves a fast body that has passed through a wall in this physics step back to the wall. The body then
// bounces off in the next step. Bullet can do this itself, but only for bodies with a single shape.
void PhysicsWorld::PreventTunnelling(BulletRigidBody& body) {
    // `latestPose` is still the pose before this step, because MoveObjectToBody() updates it later.
    const btTransform transformBeforeStep = BulletTransformAt(body.latestPose, body);
    const btVector3& start = transformBeforeStep.getOrigin();
    btTransform& transformAfterStep = body.bulletBody.getWorldTransform();
    const glm::vec3 movement = FromBullet(transformAfterStep.getOrigin() - start);
    // A slower body still overlaps the wall after the step, so Bullet finds the collision itself.
    const bool isFast = glm::length(movement) > body.inscribedSphereRadius;
    if (!isFast) return;

    const Hit wall = SweepInscribedSphere(body, transformBeforeStep, movement);
    if (wall) transformAfterStep.setOrigin(start + ToBullet(Normalised(movement) * wall.distance));
}

namespace {

// Returns the velocity, or a slower one in the same direction if it's faster than `maxSpeed`.
glm::vec3 LimitSpeed(const glm::vec3& velocity, float maxSpeed) {
    const float speed = glm::length(velocity);
    return speed > maxSpeed ? velocity * (maxSpeed / speed) : velocity;
}

// Copies the velocities of Bullet's body to the component, with which the next physics step begins.
void CopyVelocitiesFromBullet(const btRigidBody& bulletBody, RigidBody& component) {
    component.velocity = FromBullet(bulletBody.getLinearVelocity());
    component.angularVelocity =
        LimitSpeed(FromBullet(bulletBody.getAngularVelocity()), component.maxAngularVelocity);
}

}  // namespace

// Moves the object to where the simulation has moved the body, and copies the body's velocities to the
// component.
void PhysicsWorld::MoveObjectToBody(BulletRigidBody& body) {
    const btTransform& transform = body.bulletBody.getWorldTransform();
    const glm::quat rotation = FromBullet(transform.getRotation());
    // Bullet's origin of a body is its centre of mass. The object's origin can be elsewhere.
    const glm::vec3 position = FromBullet(transform.getOrigin()) - rotation * body.centreOfMass;
    if (!IsFinite(position)) return;      // after a huge force, for example; the object stays where it is
    body.previousPose = body.latestPose;  // Interpolate() shows the body between these two poses
    body.latestPose = {position, rotation};

    SceneObject& object = body.component.Owner();
    object.SetPosition(position);
    object.SetRotation(rotation);
    body.lastTransformVersion = object.TransformVersion();  // makes MoveBodyToObject() ignore this move
    CopyVelocitiesFromBullet(body.bulletBody, body.component);
}

// Shows interpolated bodies between their last two poses, so that they move smoothly in frames between two
// physics steps. Bodies that other code has moved since the last physics step stay where they are.
void PhysicsWorld::Interpolate() {
    const float progress =
        static_cast<float>(World::current->clock.timeSincePhysicsStep / kPhysicsStepSeconds);
    for (BulletRigidBody* body : rigidBodies_) {
        SceneObject& object = body->component.Owner();
        const bool isInterpolated = body->isSimulated && body->component.isInterpolated;
        if (!isInterpolated || object.TransformVersion() != body->lastTransformVersion) continue;
        object.SetPosition(Lerp(body->previousPose.position, body->latestPose.position, progress));
        object.SetRotation(Slerp(body->previousPose.rotation, body->latestPose.rotation, progress));
        body->lastTransformVersion = object.TransformVersion();
    }
}

// ---- contacts and triggers ----

PhysicsWorld::ColliderPair PhysicsWorld::MakePair(const BulletCollider& a, const BulletCollider& b) {
    if (b.id < a.id) return MakePair(b, a);
    return {{a.id, b.id}, {&a.component, &b.component}};
}

// Returns all pairs of colliders that touch. A contact begins when two colliders come nearer than
// kContactBeginDistance, and ends when Bullet drops it, which happens a little farther apart. This way, a
// body that lies on the floor doesn't hit it again and again.
PhysicsWorld::ColliderPairs PhysicsWorld::FindContacts(const ColliderPairs& previousContacts) {
    ColliderPairs pairs;
    const auto touchedBefore = [&](const ColliderPair& pair) {
        return std::binary_search(previousContacts.begin(), previousContacts.end(), pair);
    };
    for (int i = 0; i < dispatcher_.getNumManifolds(); ++i) {
        const btPersistentManifold& manifold = *dispatcher_.getManifoldByIndexInternal(i);
        // A body can have several colliders, so each point can belong to a different pair.
        for (int pointIndex = 0; pointIndex < manifold.getNumContacts(); ++pointIndex) {
            const btManifoldPoint& point = manifold.getContactPoint(pointIndex);
            const ColliderPair pair = MakePair(ColliderAt(*manifold.getBody0(), point.m_index0),
                                               ColliderAt(*manifold.getBody1(), point.m_index1));
            if (point.getDistance() < kContactBeginDistance || touchedBefore(pair)) pairs.push_back(pair);
        }
    }
    SortAndRemoveDuplicates(pairs);
    return pairs;
}

namespace {

// Whether a trigger and another collider notify each other if they overlap. They don't if they belong to
// the same object or rigid body, if both are static, or if the collisions of a rigid body are off.
bool CanTriggerEachOther(const BulletCollider& trigger, const BulletCollider& other) {
    const bool isSameObject = &trigger.component.Owner() == &other.component.Owner() ||
                              (trigger.rigidBody && trigger.rigidBody == other.rigidBody);
    const bool canMove = !trigger.component.isStatic || !other.component.isStatic;
    const auto hasCollisions = [](const BulletCollider& collider) {
        return !collider.rigidBody || collider.rigidBody->component.canCollide;
    };
    return !isSameObject && canMove && hasCollisions(trigger) && hasCollisions(other) &&
           PhysicsWorld::CanCollide(trigger.component, other.component);
}

}  // namespace

// Returns all pairs of a trigger and another collider that overlap. CanTriggerEachOther() leaves out pairs
// that don't count, such as two colliders of the same body, or of layers that don't collide.
PhysicsWorld::ColliderPairs PhysicsWorld::FindTriggerOverlaps() {
    ColliderPairs pairs;
    std::vector<const BulletCollider*> nearby;
    for (const BulletCollider* trigger : colliders_) {
        if (!trigger->component.isTrigger) continue;
        nearby.clear();
        FindCollidersInBox(BoundsOf(*trigger), nearby);
        for (const BulletCollider* other : nearby) {
            // Each trigger finds itself, and two triggers find each other, but their pair counts only once.
            const bool isSelfOrDuplicate = other->component.isTrigger && other->id <= trigger->id;
            if (isSelfOrDuplicate) continue;
            if (CanTriggerEachOther(*trigger, *other) && DoCollidersOverlap(*trigger, *other))
                pairs.push_back(MakePair(*trigger, *other));
        }
    }
    std::sort(pairs.begin(), pairs.end());  // to be compared with the sorted pairs of the last step
    return pairs;
}

// Whether neither collider was deactivated after the pair was found. A collider that is
// active again has a new id.
bool PhysicsWorld::IsActive(const ColliderPair& pair) {
    for (int side : {0, 1}) {
        const Ref<Collider>& collider = pair.colliders[side];
        if (!collider || !collider->bulletCollider_ || collider->bulletCollider_->id != pair.ids[side])
            return false;
    }
    return true;
}

namespace {

// Returns the object of the collider's rigid body. Returns null if the collider belongs to no body, or is on
// the body's object itself.
Ref<SceneObject> BodyObjectUnlessOwner(const BulletCollider& collider) {
    if (!collider.rigidBody) return nullptr;
    SceneObject& bodyObject = collider.rigidBody->component.Owner();
    return &bodyObject != &collider.component.Owner() ? &bodyObject : nullptr;
}

}  // namespace

// Calls the callback on the objects of both colliders of each pair.
void PhysicsWorld::NotifyPairs(const ColliderPairs& pairs, Callback callback) {
    for (const ColliderPair& pair : pairs)
        for (int side : {0, 1}) NotifySide(pair, side, callback);
}

// Calls the callback on the object of one collider, and on that of its rigid body. Skips pairs with an
// inactive collider, also if a callback has just deactivated it.
void PhysicsWorld::NotifySide(const ColliderPair& pair, int side, Callback callback) {
    if (!IsActive(pair)) return;
    const Collider& collider = *pair.colliders[side];
    Collider& otherCollider = *pair.colliders[1 - side];
    // Is looked up before the first callback, because that may destroy the collider.
    const Ref<SceneObject> bodyObject = BodyObjectUnlessOwner(*collider.bulletCollider_);
    collider.Owner().Notify(callback, otherCollider);
    if (bodyObject && IsActive(pair)) bodyObject->Notify(callback, otherCollider);
}

// ---- convex shapes ----

namespace {

// Bullet passes the triangles of a mesh to this class, which passes them on as convex shapes.
class TriangleVisitor : public btTriangleCallback {
public:
    TriangleVisitor(const ConvexShapeVisitor& visit, const btTransform& transform)
        : visit_(visit), transform_(transform) {}
    void processTriangle(btVector3* vertices, int, int) override {
        btTriangleShape triangle(vertices[0], vertices[1], vertices[2]);
        triangle.setMargin(0);  // Bullet's default would make the triangle thick
        visit_(triangle, transform_);
    }

private:
    const ConvexShapeVisitor& visit_;
    const btTransform& transform_;
};

void VisitTrianglesNear(const BulletAabb& box, const BulletCollider& mesh, const ConvexShapeVisitor& visit) {
    const btTransform& transform = mesh.bulletObject.getWorldTransform();
    constexpr btScalar kNoMargin = 0;
    btVector3 localMin, localMax;
    btTransformAabb(box.min, box.max, kNoMargin, transform.inverse(), localMin, localMax);
    TriangleVisitor visitor(visit, transform);
    static_cast<const btBvhTriangleMeshShape&>(*mesh.bulletShape)
        .processAllTriangles(&visitor, localMin, localMax);
}

}  // namespace

BulletAabb ShapeBounds(const btCollisionShape& shape, const btTransform& transform) {
    BulletAabb bounds;
    shape.getAabb(transform, bounds.min, bounds.max);
    return bounds;
}

// Calls `visit` with the collider's convex shape or, if it's a mesh, with each of its triangles near the box.
void ForEachConvexShapeNear(const BulletAabb& box, const BulletCollider& collider,
                            const ConvexShapeVisitor& visit) {
    if (collider.bulletShape->isConvex())
        visit(static_cast<const btConvexShape&>(*collider.bulletShape),
              collider.bulletObject.getWorldTransform());
    else if (collider.triangles)  // null if the mesh has no valid triangles
        VisitTrianglesNear(box, collider, visit);
}

// Measures the distance with Bullet's GJK algorithm. If the shapes overlap, the EPA algorithm measures how
// deep, and the distance is negative. The normal points from `b` to `a`.
ShapeDistance DistanceBetween(const btConvexShape& a, const btTransform& transformA, const btConvexShape& b,
                              const btTransform& transformB) {
    btVoronoiSimplexSolver simplex;
    btGjkEpaPenetrationDepthSolver penetration;
    btGjkPairDetector detector(&a, &b, &simplex, &penetration);
    btGjkPairDetector::ClosestPointInput input;
    input.m_transformA = transformA;
    input.m_transformB = transformB;
    btPointCollector closest;
    detector.getClosestPoints(input, closest, nullptr);
    if (!closest.m_hasResult) return {};  // the shapes count as infinitely far apart
    return {closest.m_distance, FromBullet(closest.m_normalOnBInWorld)};
}

}  // namespace engine
