#include "engine/physics/physics_world.h"

#include <BulletCollision/CollisionShapes/btTriangleShape.h>
#include <BulletCollision/NarrowPhaseCollision/btGjkEpaPenetrationDepthSolver.h>
#include <BulletCollision/NarrowPhaseCollision/btGjkPairDetector.h>
#include <BulletCollision/NarrowPhaseCollision/btPointCollector.h>

#include <algorithm>
#include <array>

#include "engine/core/maths.h"
#include "engine/core/process_state.h"
#include "engine/physics/character_controller.h"
#include "engine/scene/world.h"

namespace engine {

namespace {

constexpr float kGravity = 9.81f;
constexpr float kThinnest = 0.0005f;   // half of what a box without thickness gets
constexpr float kTouching = 0.005f;    // two bodies this near have met
constexpr float kHullMargin = 0.005f;  // Bullet's own would make small things fat

LayerMask Bit(int layer) { return layer >= 0 && layer < Layers::kCount ? LayerMask{1} << layer : 0; }

bool IsNumber(const glm::vec3& v) { return std::isfinite(v.x + v.y + v.z); }
bool IsNumber(const Pose& pose) {
    const glm::quat& q = pose.rotation;
    return IsNumber(pose.position) && IsNumber(pose.scale) && std::isfinite(q.x + q.y + q.z + q.w);
}
bool IsSame(const Pose& a, const Pose& b) {
    return a.position == b.position && a.rotation == b.rotation && a.scale == b.scale;
}

std::unique_ptr<btStridingMeshInterface> TrianglesOf(const Mesh& mesh, const glm::vec3& scale) {
    auto made = std::make_unique<btTriangleMesh>();
    for (std::size_t i = 0; i + 2 < mesh.triangles.size(); i += 3) {
        btVector3 corners[3];
        bool isWhole = true;
        for (std::size_t corner = 0; corner < 3; ++corner) {
            const auto index = mesh.triangles[i + corner];
            isWhole = isWhole && index < mesh.vertices.size() && IsNumber(mesh.vertices[index].position);
            if (isWhole) corners[corner] = ToBullet(mesh.vertices[index].position * scale);
        }
        if (isWhole) made->addTriangle(corners[0], corners[1], corners[2]);
    }
    if (made->getNumTriangles() == 0) return nullptr;
    return made;
}

std::unique_ptr<btCollisionShape> HullOf(const Mesh& mesh, const glm::vec3& scale) {
    auto hull = std::make_unique<btConvexHullShape>();
    for (const auto& corner : mesh.vertices)
        if (IsNumber(corner.position)) hull->addPoint(ToBullet(corner.position * scale), false);
    hull->setMargin(kHullMargin);
    hull->recalcLocalAabb();
    return hull;
}

void Reshape(ColliderState& part) {
    const ColliderShape& form = part.form;
    const glm::vec3 scale = glm::abs(part.scale);
    const float greatest = std::max({scale.x, scale.y, scale.z});
    std::unique_ptr<btCollisionShape> shape;
    std::unique_ptr<btStridingMeshInterface> triangles;
    switch (form.kind) {
        case ColliderShape::Sphere:
            shape = std::make_unique<btSphereShape>(std::abs(form.size.x) * greatest);
            break;
        case ColliderShape::Box:
            shape = std::make_unique<btBoxShape>(
                ToBullet(glm::max(glm::abs(form.size) * scale / 2.0f, glm::vec3(kThinnest))));
            break;
        case ColliderShape::Capsule: {
            const int along = std::clamp(form.axis, 0, 2);
            const float radius =
                std::abs(form.size.x) * std::max(scale[(along + 1) % 3], scale[(along + 2) % 3]);
            const float straight = std::max(std::abs(form.size.y) * scale[along] - 2 * radius, 0.0f);
            if (along == 0) shape = std::make_unique<btCapsuleShapeX>(radius, straight);
            if (along == 1) shape = std::make_unique<btCapsuleShape>(radius, straight);
            if (along == 2) shape = std::make_unique<btCapsuleShapeZ>(radius, straight);
            break;
        }
        case ColliderShape::Mesh:
            triangles = form.mesh ? TrianglesOf(*form.mesh, part.scale) : nullptr;
            if (triangles) shape = std::make_unique<btBvhTriangleMeshShape>(triangles.get(), true);
            if (triangles) shape->setMargin(0);
            break;
    }
    if (!shape) shape = std::make_unique<btEmptyShape>();
    part.body.setCollisionShape(shape.get());
    part.shape = std::move(shape);
    part.triangles = std::move(triangles);
    ++part.shapeVersion;
}

// Visits the parts of a body until one is accepted. Those that move with a rigid body count there only.
template <class Accepts>
bool AnySolid(const btCollisionObject& body, Accepts&& accepts) {
    if (PhysicsWorld::IsCollider(*body.getBroadphaseHandle())) {
        const ColliderState& part = PhysicsWorld::ColliderStateOf(body);
        return !part.collider.trigger && !(part.mover && part.mover->simulated) && accepts(part);
    }
    const RigidBodyState& mover = *static_cast<const RigidBodyState*>(body.getUserPointer());
    return mover.owner.collisions && std::any_of(mover.pieces.begin(), mover.pieces.end(),
                                                 [&](const auto& piece) { return accepts(*piece.part); });
}

const ColliderState& PartAt(const btCollisionObject& body, int index) {
    if (PhysicsWorld::IsCollider(*body.getBroadphaseHandle())) return PhysicsWorld::ColliderStateOf(body);
    const auto& pieces = static_cast<const RigidBodyState*>(body.getUserPointer())->pieces;
    return *pieces[index >= 0 && index < static_cast<int>(pieces.size()) ? index : 0].part;
}

// Then they overlap, and nobody needs to find out how deep.
bool HoldsMiddle(const btConvexShape& box, const btTransform& where, const btConvexShape& other,
                 const btTransform& there) {
    const int kind = other.getShapeType();
    const bool isRound = kind == SPHERE_SHAPE_PROXYTYPE || kind == CAPSULE_SHAPE_PROXYTYPE;
    if (box.getShapeType() != BOX_SHAPE_PROXYTYPE || !(isRound || kind == BOX_SHAPE_PROXYTYPE)) return false;
    const btVector3 half = static_cast<const btBoxShape&>(box).getHalfExtentsWithMargin();
    const btVector3 at = (where.inverse() * there.getOrigin()).absolute();
    return at.x() <= half.x() && at.y() <= half.y() && at.z() <= half.z();
}

bool Overlap(const ColliderState& one, const ColliderState& other) {
    btVector3 low, high;
    other.shape->getAabb(other.body.getWorldTransform(), low, high);
    bool found = false;
    EachConvex(one, low, high, [&](const btConvexShape& shape, const btTransform& where) {
        if (found) return;
        btVector3 from, to;
        shape.getAabb(where, from, to);
        EachConvex(other, from, to, [&](const btConvexShape& second, const btTransform& there) {
            found = found || HoldsMiddle(shape, where, second, there) ||
                    HoldsMiddle(second, there, shape, where) ||
                    Between(shape, where, second, there).distance <= 0;
        });
    });
    return found;
}

btScalar Greater(const btCollisionObject* one, const btCollisionObject* other) {
    return std::max(one->getRestitution(), other->getRestitution());
}
btScalar Average(const btCollisionObject* one, const btCollisionObject* other) {
    return (one->getFriction() + other->getFriction()) / 2;
}

}  // namespace

// ---- parts and movers ----

ColliderState::ColliderState(Collider& collider, unsigned long id)
    : collider(collider), id(id), upright(dynamic_cast<const CharacterController*>(&collider)) {
    body.setUserPointer(this);
    body.setActivationState(ISLAND_SLEEPING);  // the bodies around it are always awake
}

bool RigidBodyState::Piece::operator==(const Piece& other) const {
    return part == other.part && forms == other.forms && IsSame(pose, other.pose);
}

RigidBodyState::RigidBodyState(RigidBody& owner) : owner(owner), body(1, nullptr, &shape) {
    body.setUserPointer(this);
    body.setActivationState(DISABLE_DEACTIVATION);
    body.setFlags(BT_DISABLE_WORLD_GRAVITY);  // each has its own
}

RigidBody::RigidBody() = default;
RigidBody::~RigidBody() = default;
void RigidBody::OnActivated() { PhysicsWorld::Instance().Add(*this); }
void RigidBody::OnDeactivated() { PhysicsWorld::Instance().Remove(*this); }

void RigidBody::AddExplosionForce(float force, const glm::vec3& point, float radius) {
    const glm::vec3 away = Owner().Global().position - point;
    const float distance = glm::length(away);
    if (!(distance < radius)) return;
    AddForce((distance > 0 ? away / distance : glm::vec3(0, 1, 0)) * force * (1 - distance / radius));
}

Collider::Collider() = default;
Collider::~Collider() = default;
void Collider::OnActivated() { PhysicsWorld::Instance().Add(*this); }
void Collider::OnDeactivated() { PhysicsWorld::Instance().Remove(*this); }

// ---- the simulation ----

PhysicsWorld& PhysicsWorld::Instance() { return ProcessState::Persistent<PhysicsWorld>(); }

PhysicsWorld::PhysicsWorld() {
    gCalculateCombinedRestitutionCallback = &Greater;
    gCalculateCombinedFrictionCallback = &Average;
    world_.setForceUpdateAllAabbs(false);
}

PhysicsWorld::~PhysicsWorld() {
    while (!joints_.empty()) Remove(*joints_.back());
    while (!rigidBodies_.empty()) Remove(rigidBodies_.back()->owner);
    while (!colliders_.empty()) Remove(colliders_.back()->collider);
}

void PhysicsWorld::Add(Collider& collider) {
    World::current->onPhysicsStep.Add({this, &PhysicsWorld::Step});
    collider.state_ = std::make_unique<ColliderState>(collider, ++lastId_);
    ColliderState& part = *collider.state_;
    part.place = colliders_.size();
    colliders_.push_back(&part);
    movableColliders_.push_back(&part);
    Reshape(part);
    SyncTransforms(part);
    world_.addCollisionObject(&part.body, kColliders, kRigidBodies);
    seenLayers_ = 0;  // its fields may still be set
}

void PhysicsWorld::Remove(Collider& collider) {
    if (!collider.state_) return;
    ColliderState& part = *collider.state_;
    world_.removeCollisionObject(&part.body);
    colliders_[part.place] = colliders_.back();
    colliders_[part.place]->place = part.place;
    colliders_.pop_back();
    std::erase(movableColliders_, &part);
    if (part.mover) std::erase_if(part.mover->pieces, [&](const auto& piece) { return piece.part == &part; });
    collider.state_ = nullptr;
}

void PhysicsWorld::Add(RigidBody& body) {
    World::current->onPhysicsStep.Add({this, &PhysicsWorld::Step});
    World::current->onNavigate.Add({this, &PhysicsWorld::Interpolate});
    body.state_ = std::make_unique<RigidBodyState>(body);
    rigidBodies_.push_back(body.state_.get());
}

void PhysicsWorld::Remove(RigidBody& body) {
    if (!body.state_) return;
    RigidBodyState& mover = *body.state_;
    RemoveConstraint(mover);
    if (mover.simulated) world_.removeRigidBody(&mover.body);
    for (ColliderState* part : colliders_)
        if (part->mover == &mover) part->mover = nullptr;
    std::erase(rigidBodies_, &mover);
    body.state_ = nullptr;
}

bool PhysicsWorld::CanCollide(const Collider& one, const Collider& other) {
    return World::current->layers.CanCollide(one.Owner().layer, other.Owner().layer) && !one.Ignores(other);
}

bool PhysicsWorld::Dispatcher::needsCollision(const btCollisionObject* one, const btCollisionObject* other) {
    return one->checkCollideWith(other) && AnySolid(*one, [&](const ColliderState& part) {
               return AnySolid(
                   *other, [&](const ColliderState& met) { return CanCollide(part.collider, met.collider); });
           });
}

btScalar PhysicsWorld::MaxCastLength(const btVector3& from) const {
    btVector3 low, high;
    const_cast<btDbvtBroadphase&>(broadphase_).getBroadphaseAabb(low, high);
    btVector3 farthest = (from - low).absolute();
    farthest.setMax((high - from).absolute());
    return farthest.length() + 1;
}

void PhysicsWorld::SyncTransforms(LayerMask layers) {
    if (seen_ != Transform::TotalMoveCount()) seenLayers_ = 0;
    seen_ = Transform::TotalMoveCount();
    if ((layers & ~seenLayers_) == 0) return;
    for (ColliderState* part : movableColliders_)
        if (layers & Bit(part->collider.Owner().layer)) SyncTransforms(*part);
    seenLayers_ |= layers;
}

void PhysicsWorld::SyncTransforms(ColliderState& part) {
    const SceneObject& object = part.collider.Owner();
    const ColliderShape form = part.collider.Shape();
    const bool reforms = form != part.form;
    const unsigned moves = object.MoveCount();
    if (moves == part.moves && !reforms) return;
    const Pose& pose = object.Global();
    if (!IsNumber(pose) || !IsNumber(form.centre) || !IsNumber(form.size)) return;  // stays as it was
    part.moves = moves;
    if (reforms || pose.scale != part.scale) {
        part.form = form;
        part.scale = pose.scale;
        Reshape(part);
        if (auto* proxy = part.body.getBroadphaseHandle())
            broadphase_.getOverlappingPairCache()->cleanProxyFromPairs(proxy, &dispatcher_);
    }
    const glm::quat rotation = part.upright ? glm::quat(1, 0, 0, 0) : pose.rotation;
    part.body.setWorldTransform(
        ToBullet(Pose{pose.position + rotation * (pose.scale * form.centre), rotation}));
    if (part.body.getBroadphaseHandle()) world_.updateSingleAabb(&part.body);
}

void PhysicsWorld::Step() {
    seenLayers_ = 0;  // fields may have changed
    SyncTransforms(kAllLayers);
    for (ColliderState* part : movableColliders_) part->mover = nullptr;
    for (RigidBodyState* mover : rigidBodies_) Prepare(*mover);
    for (CharacterJoint* joint : joints_) UpdateJoint(*joint);
    if (!rigidBodies_.empty()) world_.stepSimulation(static_cast<btScalar>(World::current->clock.delta), 0);
    for (RigidBodyState* mover : rigidBodies_) {
        if (mover->simulated && mover->owner.continuous) PreventTunnelling(*mover);
        if (mover->simulated) ApplyToObject(*mover);
    }
    SyncTransforms(kAllLayers);
    std::erase_if(movableColliders_,
                  [](ColliderState* part) { return part->collider.fixed && !part->mover; });

    const auto without = [](const Pairs& all, const Pairs& others) {
        Pairs rest;
        std::set_difference(all.begin(), all.end(), others.begin(), others.end(), std::back_inserter(rest));
        return rest;
    };
    const Pairs touched = std::exchange(contacts_, FindContacts());
    const Pairs met = without(contacts_, touched);
    const Pairs before = std::exchange(triggered_, FindTriggerOverlaps());
    const Pairs entered = without(triggered_, before), left = without(before, triggered_);
    const Pairs stayed = without(triggered_, entered);
    NotifyPairs(met, &Component::OnCollisionEnter);
    NotifyPairs(left, &Component::OnTriggerExit);
    NotifyPairs(entered, &Component::OnTriggerEnter);
    NotifyPairs(stayed, &Component::OnTriggerStay);
}

// ---- rigid bodies ----

void PhysicsWorld::Prepare(RigidBodyState& mover) {
    RigidBody& owner = mover.owner;
    UpdateShape(mover);
    if (mover.simulated == owner.kinematic) {
        mover.simulated = !owner.kinematic;
        if (mover.simulated)
            world_.addRigidBody(&mover.body, kRigidBodies, kRigidBodies | kColliders);
        else
            RemoveConstraint(mover), world_.removeRigidBody(&mover.body);
    }
    const glm::vec3 force = std::exchange(owner.force_, glm::vec3(0));
    const SceneObject& object = owner.Owner();
    if (!mover.simulated || !IsNumber(object.Global())) return;

    btRigidBody& body = mover.body;
    if (object.MoveCount() != mover.moves) {  // somebody else put it elsewhere
        mover.moves = object.MoveCount();
        mover.previousPose = mover.latestPose = object.Global();
        Pose pose = object.Global();
        pose.position += pose.rotation * mover.centreOfMass;
        body.setCenterOfMassTransform(ToBullet(pose));
    }
    const float seconds = static_cast<float>(World::current->clock.delta);
    const float mass = std::max(owner.mass, 1e-4f);
    btVector3 inertia(0, 0, 0);
    mover.shape.calculateLocalInertia(mass, inertia);
    body.setMassProps(mass, inertia);
    body.updateInertiaTensor();
    body.setAngularFactor(owner.frozenRotation ? 0 : 1);
    body.setGravity({0, owner.gravity ? -kGravity : 0, 0});
    const auto slowed = [&](const glm::vec3& velocity, float drag) {
        return IsNumber(velocity) ? ToBullet(velocity * std::clamp(1 - drag * seconds, 0.0f, 1.0f))
                                  : btVector3(0, 0, 0);
    };
    body.setLinearVelocity(slowed(owner.velocity, owner.drag));
    body.setAngularVelocity(slowed(owner.angularVelocity, owner.angularDrag));
    if (IsNumber(force)) body.applyCentralForce(ToBullet(force));
}

// Its shape is made anew when its colliders or their places below it have changed.
void PhysicsWorld::UpdateShape(RigidBodyState& mover) {
    SceneObject& top = mover.owner.Owner();
    std::vector<RigidBodyState::Piece> pieces;
    for (const auto& collider : top.FindAllInDescendants<Collider>(ObjectFilter::Active)) {
        ColliderState* const part = collider->state_.get();
        // A character controller moves by itself, and meets triggers whatever its body does.
        if (!part || part->upright || collider->Owner().FindInAncestors<RigidBody>() != &mover.owner)
            continue;
        part->mover = &mover;
        if (collider->trigger) continue;
        Pose pose;
        for (Ref<SceneObject> object = &collider->Owner(); object != &top; object = object->Parent())
            pose = object->Local().FromLocal(pose);
        pieces.push_back({part, part->shapeVersion, pose});
    }
    if (pieces == mover.pieces && mover.shape.getNumChildShapes() == static_cast<int>(pieces.size())) return;

    mover.pieces = std::move(pieces);
    if (auto* proxy = mover.body.getBroadphaseHandle()) {  // what it touched was an older shape's
        broadphase_.getOverlappingPairCache()->cleanProxyFromPairs(proxy, &dispatcher_);
        mover.body.activate(true);
    }
    mover.hulls.clear();
    while (const int count = mover.shape.getNumChildShapes()) mover.shape.removeChildShapeByIndex(count - 1);
    const glm::vec3 scale = top.Global().scale;
    std::vector<std::pair<btTransform, btCollisionShape*>> children;
    btVector3 low(BT_LARGE_FLOAT, BT_LARGE_FLOAT, BT_LARGE_FLOAT), high = -low;
    for (const auto& [part, forms, pose] : mover.pieces) {
        btCollisionShape* shape = part->shape.get();
        if (part->triangles) {
            mover.hulls.push_back(HullOf(*part->form.mesh, part->scale));
            shape = mover.hulls.back().get();
        }
        const btTransform where = ToBullet(Pose{scale * pose.FromLocal(part->form.centre), pose.rotation});
        btVector3 from, to;
        shape->getAabb(where, from, to);
        low.setMin(from), high.setMax(to);
        children.emplace_back(where, shape);
        mover.body.setFriction(part->collider.friction);
        mover.body.setRestitution(part->collider.bounce);
    }
    const btVector3 middle = children.empty() ? btVector3(0, 0, 0) : (low + high) / 2;
    for (auto& [where, shape] : children) {
        where.getOrigin() -= middle;
        mover.shape.addChildShape(where, shape);
    }
    mover.centreOfMass = FromBullet(middle);
    mover.moves = 0;
    const btVector3 half = children.empty() ? btVector3(0, 0, 0) : (high - low) / 2;
    mover.minHalfExtent = half[half.minAxis()];
}

// Bullet does this for bodies of a single piece only. The next step throws it back.
void PhysicsWorld::PreventTunnelling(RigidBodyState& mover) {
    const btTransform from =
        ToBullet(Pose{mover.latestPose.FromLocal(mover.centreOfMass), mover.latestPose.rotation});
    const glm::vec3 way = FromBullet(mover.body.getWorldTransform().getOrigin() - from.getOrigin());
    if (!(glm::length(way) > mover.minHalfExtent)) return;
    const btSphereShape inner(mover.minHalfExtent * 0.9f);
    const Hit wall = Sweep(inner, from, way, false, [&](const ColliderState& part) {
        return part.mover != &mover && AnySolid(mover.body, [&](const ColliderState& own) {
                   return !part.collider.trigger && CanCollide(own.collider, part.collider);
               });
    });
    if (wall)
        mover.body.getWorldTransform().setOrigin(from.getOrigin() +
                                                 ToBullet(Normalised(way) * wall.distance));
}

void PhysicsWorld::ApplyToObject(RigidBodyState& mover) {
    const btTransform& where = mover.body.getWorldTransform();
    RigidBody& owner = mover.owner;
    const glm::quat rotation = FromBullet(where.getRotation());
    const glm::vec3 position = FromBullet(where.getOrigin()) - rotation * mover.centreOfMass;
    if (!IsNumber(position)) return;
    mover.previousPose = mover.latestPose;
    mover.latestPose = {position, rotation};
    owner.Owner().SetPosition(position);
    owner.Owner().SetRotation(rotation);
    mover.moves = owner.Owner().MoveCount();
    owner.velocity = FromBullet(mover.body.getLinearVelocity());
    owner.angularVelocity = FromBullet(mover.body.getAngularVelocity());
    const float turning = glm::length(owner.angularVelocity);
    if (turning > owner.maxAngularVelocity) owner.angularVelocity *= owner.maxAngularVelocity / turning;
}

// Between steps, interpolated bodies show the way from the last step but one to the last.
void PhysicsWorld::Interpolate() {
    const float part = static_cast<float>(World::current->clock.sinceStep / 0.02);
    for (RigidBodyState* mover : rigidBodies_) {
        SceneObject& object = mover->owner.Owner();
        if (!mover->simulated || !mover->owner.interpolated || object.MoveCount() != mover->moves) continue;
        object.SetPosition(Lerp(mover->previousPose.position, mover->latestPose.position, part));
        object.SetRotation(Slerp(mover->previousPose.rotation, mover->latestPose.rotation, part));
        mover->moves = object.MoveCount();
    }
}

// ---- who touches whom ----

PhysicsWorld::Pair PhysicsWorld::PairOf(const ColliderState& one, const ColliderState& other) {
    if (other.id < one.id) return PairOf(other, one);
    return {{one.id, other.id}, {&one.collider, &other.collider}};
}

// They part when Bullet loses sight of them, which is a little farther than where they meet.
PhysicsWorld::Pairs PhysicsWorld::FindContacts() const {
    Pairs all;
    auto& dispatcher = const_cast<Dispatcher&>(dispatcher_);
    for (int i = 0; i < dispatcher.getNumManifolds(); ++i) {
        const btPersistentManifold& manifold = *dispatcher.getManifoldByIndexInternal(i);
        for (int at = 0; at < manifold.getNumContacts(); ++at) {
            const btManifoldPoint& point = manifold.getContactPoint(at);
            const Pair pair = PairOf(PartAt(*manifold.getBody0(), point.m_index0),
                                     PartAt(*manifold.getBody1(), point.m_index1));
            if (point.getDistance() < kTouching ||
                std::binary_search(contacts_.begin(), contacts_.end(), pair))
                all.push_back(pair);
        }
    }
    std::sort(all.begin(), all.end());
    all.erase(std::unique(all.begin(), all.end()), all.end());
    return all;
}

PhysicsWorld::Pairs PhysicsWorld::FindTriggerOverlaps() {
    struct Near : btBroadphaseAabbCallback {
        std::vector<const ColliderState*> parts;
        bool process(const btBroadphaseProxy* proxy) override {
            if (IsCollider(*proxy))
                parts.push_back(
                    &ColliderStateOf(*static_cast<const btCollisionObject*>(proxy->m_clientObject)));
            return true;
        }
    } near;
    const auto notices = [](const ColliderState& trigger, const ColliderState& other) {
        const bool isAsked = other.collider.trigger && other.id <= trigger.id;  // from the other's side
        const bool isOneThing = &trigger.collider.Owner() == &other.collider.Owner() ||
                                (trigger.mover && trigger.mover == other.mover);
        const auto collides = [](const ColliderState& part) {
            return !part.mover || part.mover->owner.collisions;
        };
        return !isAsked && !isOneThing && !(trigger.collider.fixed && other.collider.fixed) &&
               collides(trigger) && collides(other) && CanCollide(trigger.collider, other.collider);
    };
    Pairs all;
    for (const ColliderState* trigger : colliders_) {
        if (!trigger->collider.trigger) continue;
        btVector3 low, high;
        trigger->shape->getAabb(trigger->body.getWorldTransform(), low, high);
        near.parts.clear();
        broadphase_.aabbTest(low, high, near);
        for (const ColliderState* other : near.parts)
            if (notices(*trigger, *other) && Overlap(*trigger, *other))
                all.push_back(PairOf(*trigger, *other));
    }
    std::sort(all.begin(), all.end());
    return all;
}

// Those who were switched off meanwhile, or off and on again, hear nothing and are not told of. A rigid body
// hears what its colliders meet.
void PhysicsWorld::NotifyPairs(const Pairs& pairs, Callback callback) {
    for (const auto& [ids, colliders] : pairs) {
        const auto stand = [&] {
            for (int side : {0, 1})
                if (!colliders[side] || !colliders[side]->state_ || colliders[side]->state_->id != ids[side])
                    return false;
            return true;
        };
        for (int side : {0, 1}) {
            if (!stand()) break;
            const Collider& own = *colliders[side];
            const Ref<SceneObject> object = &own.Owner();
            const RigidBodyState* mover = own.state_->mover;
            const Ref<SceneObject> body = mover ? &mover->owner.Owner() : nullptr;
            object->Notify(callback, *colliders[1 - side]);
            if (body && body != object && stand()) body->Notify(callback, *colliders[1 - side]);
        }
    }
}

// ---- shapes ----

void EachConvex(const ColliderState& part, const btVector3& low, const btVector3& high,
                const std::function<void(const btConvexShape& shape, const btTransform& where)>& take) {
    const btTransform& where = part.body.getWorldTransform();
    if (part.shape->isConvex()) return take(static_cast<const btConvexShape&>(*part.shape), where);
    if (!part.triangles) return;
    struct Triangles : btTriangleCallback {
        const std::function<void(const btConvexShape&, const btTransform&)>& take;
        const btTransform& where;
        Triangles(const std::function<void(const btConvexShape&, const btTransform&)>& take,
                  const btTransform& where)
            : take(take), where(where) {}
        void processTriangle(btVector3* corners, int, int) override {
            btTriangleShape triangle(corners[0], corners[1], corners[2]);
            triangle.setMargin(0);
            take(triangle, where);
        }
    } triangles(take, where);
    btVector3 from, to;
    btTransformAabb(low, high, 0, where.inverse(), from, to);
    static_cast<const btBvhTriangleMeshShape&>(*part.shape).processAllTriangles(&triangles, from, to);
}

Gap Between(const btConvexShape& one, const btTransform& here, const btConvexShape& other,
            const btTransform& there) {
    btVoronoiSimplexSolver simplex;
    btGjkEpaPenetrationDepthSolver depth;
    btGjkPairDetector detector(&one, &other, &simplex, &depth);
    btGjkPairDetector::ClosestPointInput input;
    input.m_transformA = here;
    input.m_transformB = there;
    btPointCollector found;
    detector.getClosestPoints(input, found, nullptr);
    if (!found.m_hasResult) return {};
    return {found.m_distance, FromBullet(found.m_normalOnBInWorld), FromBullet(found.m_pointInWorld)};
}

}  // namespace engine
