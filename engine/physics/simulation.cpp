/*
 * Keeps a Bullet world in step with the scene and tells components what their colliders meet. Each
 * active collider has a Part, a collision object that follows its transform; each active rigid
 * body has a Mover, whose compound shape is gathered from the solid parts below it. Step first
 * copies the scene into Bullet, then simulates, then writes the poses and velocities back, and
 * last compares the sorted pairs of this step with those of the step before to find the events.
 * Counts of moves and of shapes made show what is out of date, so whatever changes a pose or a
 * shape here must keep them right.
 */
#include "engine/physics/simulation.h"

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

// A layer out of range gives an empty mask, so that Follow(LayerMask) passes over its parts.
LayerMask Bit(int layer) { return layer >= 0 && layer < Layers::kCount ? LayerMask{1} << layer : 0; }

// One infinite or undefined component makes the whole sum so, hence a single test is enough.
bool IsNumber(const glm::vec3& v) { return std::isfinite(v.x + v.y + v.z); }
bool IsNumber(const Pose& pose) {
    const glm::quat& q = pose.rotation;
    return IsNumber(pose.position) && IsNumber(pose.scale) && std::isfinite(q.x + q.y + q.z + q.w);
}
bool IsSame(const Pose& a, const Pose& b) {
    return a.position == b.position && a.rotation == b.rotation && a.scale == b.scale;
}

// Leaves out triangles with an index out of range or a corner that isn't finite, and ignores one
// or two indices left at the end. The scale keeps its sign, so a mirrored mesh stays mirrored.
// Null means that no triangle was left.
std::unique_ptr<btStridingMeshInterface> TrianglesOf(const Mesh& mesh, const glm::vec3& scale) {
    auto made = std::make_unique<btTriangleMesh>();
    for (std::size_t i = 0; i + 2 < mesh.triangles.size(); i += 3) {
        btVector3 corners[3];
        bool isWhole = true;
        for (std::size_t corner = 0; corner < 3; ++corner) {
            const auto index = mesh.triangles[i + corner];
            // The order matters: the index is checked before the corner is read, and one bad
            // corner rules out the whole triangle.
            isWhole = isWhole && index < mesh.corners.size() && IsNumber(mesh.corners[index].position);
            if (isWhole) corners[corner] = ToBullet(mesh.corners[index].position * scale);
        }
        if (isWhole) made->addTriangle(corners[0], corners[1], corners[2]);
    }
    if (made->getNumTriangles() == 0) return nullptr;
    return made;
}

// The points are added without updating the bounding box, which is computed once at the end, after
// the margin that it includes.
std::unique_ptr<btCollisionShape> HullOf(const Mesh& mesh, const glm::vec3& scale) {
    auto hull = std::make_unique<btConvexHullShape>();
    for (const auto& corner : mesh.corners)
        if (IsNumber(corner.position)) hull->addPoint(ToBullet(corner.position * scale), false);
    hull->setMargin(kHullMargin);
    hull->recalcLocalAabb();
    return hull;
}

// Makes the Bullet shape anew from the form and the scale. Pairs that Bullet has cached for the
// old shape are not cleared here; Follow does that for a part that is already in the world.
void Reshape(Part& part) {
    const Form& form = part.form;
    const glm::vec3 scale = glm::abs(part.scale);
    const float greatest = std::max({scale.x, scale.y, scale.z});
    std::unique_ptr<btCollisionShape> shape;
    std::unique_ptr<btStridingMeshInterface> triangles;
    switch (form.kind) {
        case Form::Sphere:
            // A sphere can't be stretched, so the greatest scale counts: a size of 0.5 with a
            // scale of (1, 2, 3) gives a radius of 1.5.
            shape = std::make_unique<btSphereShape>(std::abs(form.size.x) * greatest);
            break;
        case Form::Box:
            // Bullet takes half the side lengths. A size of (2, 0, 2) at scale 1 becomes (1,
            // 0.0005, 1), so a flat box still has some volume.
            shape = std::make_unique<btBoxShape>(
                ToBullet(glm::max(glm::abs(form.size) * scale / 2.0f, glm::vec3(kThinnest))));
            break;
        case Form::Capsule: {
            const int along = std::clamp(form.along, 0, 2);
            // The radius grows with the larger scale of the two axes across the capsule. For along
            // = 1 these are axes 2 and 0.
            const float radius =
                std::abs(form.size.x) * std::max(scale[(along + 1) % 3], scale[(along + 2) % 3]);
            // The size counts the round ends, but Bullet wants only the straight part between
            // them. A radius of 0.5 and a height of 2 leave 1; a height of 0.6 would leave -0.4
            // and gets 0, which is a sphere.
            const float straight = std::max(std::abs(form.size.y) * scale[along] - 2 * radius, 0.0f);
            if (along == 0) shape = std::make_unique<btCapsuleShapeX>(radius, straight);
            if (along == 1) shape = std::make_unique<btCapsuleShape>(radius, straight);
            if (along == 2) shape = std::make_unique<btCapsuleShapeZ>(radius, straight);
            break;
        }
        case Form::Mesh:
            triangles = form.mesh ? TrianglesOf(*form.mesh, part.scale) : nullptr;
            // The shape only points to the triangles, so the part has to keep both.
            if (triangles) shape = std::make_unique<btBvhTriangleMeshShape>(triangles.get(), true);
            if (triangles) shape->setMargin(0);
            break;
    }
    // A mesh without usable triangles still needs a shape, because the body's shape is used
    // without a check for null.
    if (!shape) shape = std::make_unique<btEmptyShape>();
    // The body gets the new shape before the assignment below frees the old one. The old triangles
    // go last, since the old shape refers to them.
    part.body.setCollisionShape(shape.get());
    part.shape = std::move(shape);
    part.triangles = std::move(triangles);
    // Tells Gather that a rigid body's compound shape has to be rebuilt, although the part itself
    // is still the same object.
    ++part.forms;
}

// Visits the parts of a body until one is accepted. Those that move with a rigid body count there only.
template <class Accepts>
bool AnySolid(const btCollisionObject& body, Accepts&& accepts) {
    // The proxy decides whether the user pointer is a Part or a Mover, so the body must be in the
    // world already.
    if (Simulation::IsPart(*body.getBroadphaseHandle())) {
        const Part& part = Simulation::PartOf(body);
        // While its rigid body is simulated, the part is a piece of the mover's compound shape and
        // would otherwise count twice.
        return !part.collider.trigger && !(part.mover && part.mover->simulated) && accepts(part);
    }
    const Mover& mover = *static_cast<const Mover*>(body.getUserPointer());
    return mover.owner.collisions && std::any_of(mover.pieces.begin(), mover.pieces.end(),
                                                 [&](const auto& piece) { return accepts(*piece.part); });
}

// For a rigid body, the index is that of the child shape. It fits the pieces because Gather adds
// the children in the same order. An index out of range, such as -1, gives the first piece, so
// there must be at least one.
const Part& PartAt(const btCollisionObject& body, int index) {
    if (Simulation::IsPart(*body.getBroadphaseHandle())) return Simulation::PartOf(body);
    const auto& pieces = static_cast<const Mover*>(body.getUserPointer())->pieces;
    return *pieces[index >= 0 && index < static_cast<int>(pieces.size()) ? index : 0].part;
}

// Then they overlap, and nobody needs to find out how deep.
bool HoldsMiddle(const btConvexShape& box, const btTransform& where, const btConvexShape& other,
                 const btTransform& there) {
    const int kind = other.getShapeType();
    const bool isRound = kind == SPHERE_SHAPE_PROXYTYPE || kind == CAPSULE_SHAPE_PROXYTYPE;
    // Only for these shapes is the origin sure to lie inside the shape. A hull or a triangle may
    // be far from its own origin. False therefore doesn't mean that the two are apart.
    if (box.getShapeType() != BOX_SHAPE_PROXYTYPE || !(isRound || kind == BOX_SHAPE_PROXYTYPE)) return false;
    const btVector3 half = static_cast<const btBoxShape&>(box).getHalfExtentsWithMargin();
    // The other's centre as seen from the box. With the signs dropped, one comparison per axis
    // covers both sides.
    const btVector3 at = (where.inverse() * there.getOrigin()).absolute();
    return at.x() <= half.x() && at.y() <= half.y() && at.z() <= half.z();
}

// Compares the convex pieces of both parts, where a mesh counts as its triangles. Each bounding
// box narrows the search in the other part. Shapes that just touch, at distance 0, overlap too.
bool Overlap(const Part& one, const Part& other) {
    btVector3 low, high;
    other.shape->getAabb(other.body.getWorldTransform(), low, high);
    bool found = false;
    EachConvex(one, low, high, [&](const btConvexShape& shape, const btTransform& where) {
        // The visits can't be broken off, so after the first hit the rest do nothing.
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

// Replaces Bullet's product, with which a ball of 0.8 wouldn't bounce at all on a floor of 0. Here
// it bounces with 0.8.
btScalar Greater(const btCollisionObject* one, const btCollisionObject* other) {
    return std::max(one->getRestitution(), other->getRestitution());
}
// For example, 0.2 and 0.6 give 0.4.
btScalar Average(const btCollisionObject* one, const btCollisionObject* other) {
    return (one->getFriction() + other->getFriction()) / 2;
}

}  // namespace

// ---- parts and movers ----

Part::Part(Collider& collider, unsigned long id)
    : collider(collider), id(id), upright(dynamic_cast<const CharacterController*>(&collider)) {
    body.setUserPointer(this);
    body.setActivationState(ISLAND_SLEEPING);  // the bodies around it are always awake
}

// The number of forms is compared as well, because a reshaped part keeps its address while the
// compound still points to the shape it had before.
bool Mover::Piece::operator==(const Piece& other) const {
    return part == other.part && forms == other.forms && IsSame(pose, other.pose);
}

Mover::Mover(RigidBody& owner) : owner(owner), body(1, nullptr, &shape) {
    // AnySolid and PartAt turn this pointer back into a Mover, so a mover must not change its
    // address.
    body.setUserPointer(this);
    // The body never falls asleep, so the velocities and forces that Prepare sets take effect in
    // each step.
    body.setActivationState(DISABLE_DEACTIVATION);
    body.setFlags(BT_DISABLE_WORLD_GRAVITY);  // each has its own
}

RigidBody::RigidBody() = default;
RigidBody::~RigidBody() = default;
void RigidBody::OnSwitchedOn() { Simulation::Now().Add(*this); }
void RigidBody::OnSwitchedOff() { Simulation::Now().Remove(*this); }

// Falls off linearly: a force of 100 with a radius of 5 is 60 at a distance of 2. At the very
// centre there is no direction, so the push goes up.
void RigidBody::AddExplosionForce(float force, const glm::vec3& point, float radius) {
    const glm::vec3 away = Owner().Global().position - point;
    const float distance = glm::length(away);
    // Written as a negation so that a distance that is not a number leaves here too.
    if (!(distance < radius)) return;
    AddForce((distance > 0 ? away / distance : glm::vec3(0, 1, 0)) * force * (1 - distance / radius));
}

Collider::Collider() = default;
Collider::~Collider() = default;
void Collider::OnSwitchedOn() { Simulation::Now().Add(*this); }
void Collider::OnSwitchedOff() { Simulation::Now().Remove(*this); }

// ---- the simulation ----

Simulation& Simulation::Now() { return ProcessState::Lasting<Simulation>(); }

Simulation::Simulation() {
    // These two callbacks are global in Bullet and hold for all worlds in the process.
    gCalculateCombinedRestitutionCallback = &Greater;
    gCalculateCombinedFrictionCallback = &Average;
    // Bullet then refreshes the bounding boxes of active bodies only. The parts are marked as
    // sleeping, so Follow has to update theirs.
    world_.setForceUpdateAllAabbs(false);
}

Simulation::~Simulation() {
    while (!joints_.empty()) Remove(*joints_.back());
    while (!movers_.empty()) Remove(movers_.back()->owner);
    while (!parts_.empty()) Remove(parts_.back()->collider);
}

void Simulation::Add(Collider& collider) {
    World::now->onPhysicsStep.Add({this, &Simulation::Step});
    // Each activation gets a new id. Tell relies on this to recognise a collider that was switched
    // off and on again.
    collider.part_ = std::make_unique<Part>(collider, ++lastId_);
    Part& part = *collider.part_;
    part.place = parts_.size();
    parts_.push_back(&part);
    restless_.push_back(&part);
    // Shape and transform come before the world, which computes the bounding box on adding. Follow
    // may return early on a bad pose, so it can't be relied on to make the shape.
    Reshape(part);
    Follow(part);
    // Parts pair with movers only, never with each other. FindTriggered looks for triggers by
    // itself.
    world_.addCollisionObject(&part.body, kParts, kMovers);
    seenLayers_ = 0;  // its fields may still be set
}

void Simulation::Remove(Collider& collider) {
    if (!collider.part_) return;
    Part& part = *collider.part_;
    world_.removeCollisionObject(&part.body);
    // The last part fills the gap, so nothing else has to shift: on removing index 1 of 4, index 3
    // moves to 1 and its place is corrected.
    parts_[part.place] = parts_.back();
    parts_[part.place]->place = part.place;
    parts_.pop_back();
    std::erase(restless_, &part);
    if (part.mover) std::erase_if(part.mover->pieces, [&](const auto& piece) { return piece.part == &part; });
    collider.part_ = nullptr;
}

void Simulation::Add(RigidBody& body) {
    World::now->onPhysicsStep.Add({this, &Simulation::Step});
    World::now->onNavigate.Add({this, &Simulation::Smooth});
    // Bullet doesn't get the body yet. Prepare adds it at the next step unless it is kinematic.
    body.mover_ = std::make_unique<Mover>(body);
    movers_.push_back(body.mover_.get());
}

void Simulation::Remove(RigidBody& body) {
    if (!body.mover_) return;
    Mover& mover = *body.mover_;
    Loosen(mover);
    if (mover.simulated) world_.removeRigidBody(&mover.body);
    // All parts are searched and not just the pieces, since triggers know their mover without
    // being pieces of it.
    for (Part* part : parts_)
        if (part->mover == &mover) part->mover = nullptr;
    std::erase(movers_, &mover);
    body.mover_ = nullptr;
}

bool Simulation::Meet(const Collider& one, const Collider& other) {
    return World::now->layers.Meet(one.Owner().layer, other.Owner().layer) && !one.Ignores(other);
}

// Decides for whole bodies: one pair of solid parts that may meet is enough. Triggers never count,
// so nothing bounces off them.
bool Simulation::Dispatcher::needsCollision(const btCollisionObject* one, const btCollisionObject* other) {
    return one->checkCollideWith(other) && AnySolid(*one, [&](const Part& part) {
               return AnySolid(*other, [&](const Part& met) { return Meet(part.collider, met.collider); });
           });
}

// A length that leads from the point past everything in the world, in whatever direction. On each
// axis the farther side counts: with a world from 0 to 10 and a point at 2, that is 8.
btScalar Simulation::Reach(const btVector3& from) const {
    btVector3 low, high;
    const_cast<btDbvtBroadphase&>(broadphase_).getBroadphaseAabb(low, high);
    btVector3 farthest = (from - low).absolute();
    farthest.setMax((high - from).absolute());
    return farthest.length() + 1;
}

// Brings the parts on these layers up to date, unless that has been done since the last move of
// any transform. With layers 0 and 1 seen, asking for 1 and 2 still does the work, but asking for
// 1 alone returns at once.
void Simulation::Follow(LayerMask layers) {
    if (seen_ != Transform::AllMoves()) seenLayers_ = 0;
    seen_ = Transform::AllMoves();
    if ((layers & ~seenLayers_) == 0) return;
    for (Part* part : restless_)
        if (layers & Bit(part->collider.Owner().layer)) Follow(*part);
    seenLayers_ |= layers;
}

void Simulation::Follow(Part& part) {
    const SceneObject& object = part.collider.Owner();
    const Form form = part.collider.Shape();
    const bool reforms = form != part.form;
    const unsigned moves = object.Moves();
    // The usual way out: neither the object nor the collider's fields have changed.
    if (moves == part.moves && !reforms) return;
    const Pose& pose = object.Global();
    // The count of moves isn't taken over either, so the next call tries again.
    if (!IsNumber(pose) || !IsNumber(form.centre) || !IsNumber(form.size)) return;  // stays as it was
    part.moves = moves;
    if (reforms || pose.scale != part.scale) {
        part.form = form;
        part.scale = pose.scale;
        Reshape(part);
        // The cached pairs were made for the old shape. Bullet finds them anew in the next step.
        if (auto* proxy = part.body.getBroadphaseHandle())
            broadphase_.getOverlappingPairCache()->cleanProxyFromPairs(proxy, &dispatcher_);
    }
    const glm::quat rotation = part.upright ? glm::quat(1, 0, 0, 0) : pose.rotation;
    // The centre is scaled and turned with the object: a centre of (0, 1, 0) at scale 2 lies 2
    // above the position if nothing is rotated.
    part.body.setWorldTransform(
        ToBullet(Pose{pose.position + rotation * (pose.scale * form.centre), rotation}));
    if (part.body.getBroadphaseHandle()) world_.updateSingleAabb(&part.body);
}

void Simulation::Step() {
    seenLayers_ = 0;  // fields may have changed
    Follow(kAllLayers);
    // Prepare sets these again, so a collider that has left its rigid body doesn't keep the old
    // one.
    for (Part* part : restless_) part->mover = nullptr;
    for (Mover* mover : movers_) Prepare(*mover);
    for (CharacterJoint* joint : joints_) Fasten(*joint);
    // With 0 substeps, Bullet takes a single step of exactly this length instead of dividing the
    // time into steps of its own.
    if (!movers_.empty()) world_.stepSimulation(static_cast<btScalar>(World::now->clock.delta), 0);
    for (Mover* mover : movers_) {
        // Must come before TakeBack, which reads the corrected place and overwrites the pose where
        // the sweep starts.
        if (mover->simulated && mover->owner.continuous) StopAtWalls(*mover);
        if (mover->simulated) TakeBack(*mover);
    }
    // The rigid bodies have just moved their objects, and the search for triggers needs the
    // colliders at their new places.
    Follow(kAllLayers);
    // From now on, moves of a fixed collider outside a rigid body are no longer followed.
    std::erase_if(restless_, [](Part* part) { return part->collider.fixed && !part->mover; });

    // Both lists must be sorted, as FindContacts and FindTriggered return them.
    const auto without = [](const Pairs& all, const Pairs& others) {
        Pairs rest;
        std::set_difference(all.begin(), all.end(), others.begin(), others.end(), std::back_inserter(rest));
        return rest;
    };
    // FindContacts runs before the exchange and still reads the contacts of the last step.
    const Pairs touched = std::exchange(contacts_, FindContacts());
    const Pairs met = without(contacts_, touched);
    const Pairs before = std::exchange(triggered_, FindTriggered());
    // If A and B were inside before and A and C are now, then C entered, B left and A stayed.
    const Pairs entered = without(triggered_, before), left = without(before, triggered_);
    const Pairs stayed = without(triggered_, entered);
    // Callbacks may change the scene, so they run only when all lists are complete.
    Tell(met, &Component::OnCollisionEnter);
    Tell(left, &Component::OnTriggerExit);
    Tell(entered, &Component::OnTriggerEnter);
    Tell(stayed, &Component::OnTriggerStay);
}

// ---- rigid bodies ----

void Simulation::Prepare(Mover& mover) {
    RigidBody& owner = mover.owner;
    Gather(mover);
    // Equal values mean that the state is out of date, since a body is simulated exactly when it
    // is not kinematic.
    if (mover.simulated == owner.kinematic) {
        mover.simulated = !owner.kinematic;
        if (mover.simulated)
            world_.addRigidBody(&mover.body, kMovers, kMovers | kParts);
        else
            Loosen(mover), world_.removeRigidBody(&mover.body);
    }
    // Taken before the return below, so forces on a kinematic body are dropped and don't pile up
    // until it is simulated again.
    const glm::vec3 force = std::exchange(owner.force_, glm::vec3(0));
    const SceneObject& object = owner.Owner();
    if (!mover.simulated || !IsNumber(object.Global())) return;

    btRigidBody& body = mover.body;
    if (object.Moves() != mover.moves) {  // somebody else put it elsewhere
        mover.moves = object.Moves();
        // With both poses equal, Smooth doesn't draw the body along the way from its old place.
        mover.before = mover.after = object.Global();
        Pose pose = object.Global();
        // Bullet's transform is that of the centre of mass, which Gather puts in the middle of the
        // pieces.
        pose.position += pose.rotation * mover.middle;
        body.setCenterOfMassTransform(ToBullet(pose));
    }
    const float seconds = static_cast<float>(World::now->clock.delta);
    // A mass of 0 would make the body static in Bullet.
    const float mass = std::max(owner.mass, 1e-4f);
    btVector3 inertia(0, 0, 0);
    mover.shape.calculateLocalInertia(mass, inertia);
    body.setMassProps(mass, inertia);
    body.updateInertiaTensor();
    body.setAngularFactor(owner.frozenRotation ? 0 : 1);
    body.setGravity({0, owner.gravity ? -kGravity : 0, 0});
    // A drag of 0.5 over 0.02 seconds leaves 0.99 of the velocity. A drag above 50 would turn it
    // round, so the factor stops at 0. A velocity that isn't finite becomes 0.
    const auto slowed = [&](const glm::vec3& velocity, float drag) {
        return IsNumber(velocity) ? ToBullet(velocity * std::clamp(1 - drag * seconds, 0.0f, 1.0f))
                                  : btVector3(0, 0, 0);
    };
    body.setLinearVelocity(slowed(owner.velocity, owner.drag));
    body.setAngularVelocity(slowed(owner.angularVelocity, owner.angularDrag));
    if (IsNumber(force)) body.applyCentralForce(ToBullet(force));
}

// Its shape is made anew when its colliders or their places below it have changed.
void Simulation::Gather(Mover& mover) {
    SceneObject& top = mover.owner.Owner();
    std::vector<Mover::Piece> pieces;
    for (const auto& collider : top.GetAllBelow<Collider>(Among::Active)) {
        Part* const part = collider->part_.get();
        // A character controller moves by itself, and meets triggers whatever its body does.
        if (!part || part->upright || collider->Owner().GetAbove<RigidBody>() != &mover.owner) continue;
        // Triggers get their mover too, so that they don't notice the body they belong to, but
        // they are no pieces of its shape.
        part->mover = &mover;
        if (collider->trigger) continue;
        Pose pose;
        // Collects the pose relative to the rigid body's object, whose own pose is left out.
        // Moving the whole body therefore doesn't rebuild the shape.
        for (Ref<SceneObject> object = &collider->Owner(); object != &top; object = object->Parent())
            pose = object->Local().Outside(pose);
        pieces.push_back({part, part->forms, pose});
    }
    // The count matters when a collider was removed: it has left the old pieces already, so both
    // lists agree, but its child is still in the compound shape.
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
        // Bullet's triangle mesh shape is meant for things that stand still, so a moving mesh
        // collides as its convex hull. The mover owns the hull, as the compound only points to it.
        if (part->triangles) {
            mover.hulls.push_back(HullOf(*part->form.mesh, part->scale));
            shape = mover.hulls.back().get();
        }
        const btTransform where = ToBullet(Pose{scale * pose.Outside(part->form.centre), pose.rotation});
        btVector3 from, to;
        shape->getAabb(where, from, to);
        low.setMin(from), high.setMax(to);
        children.emplace_back(where, shape);
        // A Bullet body has one friction and one bounce, so those of the last piece hold for all.
        mover.body.setFriction(part->collider.friction);
        mover.body.setRestitution(part->collider.bounce);
    }
    // Bullet takes the compound's origin as centre of mass. For pieces from 0 to 4 the middle is
    // 2, and a child at 1 moves to -1.
    const btVector3 middle = children.empty() ? btVector3(0, 0, 0) : (low + high) / 2;
    for (auto& [where, shape] : children) {
        where.getOrigin() -= middle;
        mover.shape.addChildShape(where, shape);
    }
    mover.middle = FromBullet(middle);
    // Differs from the count of an object that has been moved, so Prepare places the body again
    // with the new middle.
    mover.moves = 0;
    const btVector3 half = children.empty() ? btVector3(0, 0, 0) : (high - low) / 2;
    mover.thinnest = half[half.minAxis()];
}

// Bullet does this for bodies of a single piece only. The next step throws it back.
void Simulation::StopAtWalls(Mover& mover) {
    // The pose after the last step, because the object itself may show an interpolated one.
    const btTransform from = ToBullet(Pose{mover.after.Outside(mover.middle), mover.after.rotation});
    const glm::vec3 way = FromBullet(mover.body.getWorldTransform().getOrigin() - from.getOrigin());
    // Short ways need no sweep. A cube of 0.1 has a thinnest of 0.05; at 10 metres per second it
    // covers 0.2 in 0.02 seconds and is checked.
    if (!(glm::length(way) > mover.thinnest)) return;
    // A little smaller than the body, so that a floor it slides along doesn't count as a wall in
    // its way.
    const btSphereShape inner(mover.thinnest * 0.9f);
    const Hit wall = Sweep(inner, from, way, false, [&](const Part& part) {
        return part.mover != &mover && AnySolid(mover.body, [&](const Part& own) {
                   return !part.collider.trigger && Meet(own.collider, part.collider);
               });
    });
    if (wall)
        mover.body.getWorldTransform().setOrigin(from.getOrigin() +
                                                 ToBullet(Normalised(way) * wall.distance));
}

void Simulation::TakeBack(Mover& mover) {
    const btTransform& where = mover.body.getWorldTransform();
    RigidBody& owner = mover.owner;
    const glm::quat rotation = FromBullet(where.getRotation());
    // Undoes the shift made in Prepare: with a middle of (0, 1, 0), no rotation and the centre at
    // height 5, the object is at 4.
    const glm::vec3 position = FromBullet(where.getOrigin()) - rotation * mover.middle;
    if (!IsNumber(position)) return;
    mover.before = mover.after;
    mover.after = {position, rotation};
    owner.Owner().SetPosition(position);
    owner.Owner().SetRotation(rotation);
    // Remembers the body's own move, which Prepare would otherwise take for one made by somebody
    // else.
    mover.moves = owner.Owner().Moves();
    owner.velocity = FromBullet(mover.body.getLinearVelocity());
    owner.angularVelocity = FromBullet(mover.body.getAngularVelocity());
    const float turning = glm::length(owner.angularVelocity);
    // Keeps the axis and shortens the rest: 14 with a maximum of 7 is halved. Bullet gets the
    // result in the next Prepare.
    if (turning > owner.maxAngularVelocity) owner.angularVelocity *= owner.maxAngularVelocity / turning;
}

// Between steps, interpolated bodies show the way from the last step but one to the last.
void Simulation::Smooth() {
    // For example, 0.005 seconds after a step the object is a quarter of the way.
    const float part = static_cast<float>(World::now->clock.sinceStep / 0.02);
    for (Mover* mover : movers_) {
        SceneObject& object = mover->owner.Owner();
        // An object that somebody else has moved since the step stays where it was put.
        if (!mover->simulated || !mover->owner.interpolated || object.Moves() != mover->moves) continue;
        object.SetPosition(Lerp(mover->before.position, mover->after.position, part));
        object.SetRotation(Slerp(mover->before.rotation, mover->after.rotation, part));
        mover->moves = object.Moves();
    }
}

// ---- who touches whom ----

Simulation::Pair Simulation::PairOf(const Part& one, const Part& other) {
    // The smaller id comes first, so a pair is the same whichever side is named first, and sorted
    // lists can be compared.
    if (other.id < one.id) return PairOf(other, one);
    return {{one.id, other.id}, {&one.collider, &other.collider}};
}

// They part when Bullet loses sight of them, which is a little farther than where they meet.
Simulation::Pairs Simulation::FindContacts() const {
    Pairs all;
    auto& dispatcher = const_cast<Dispatcher&>(dispatcher_);
    for (int i = 0; i < dispatcher.getNumManifolds(); ++i) {
        const btPersistentManifold& manifold = *dispatcher.getManifoldByIndexInternal(i);
        for (int at = 0; at < manifold.getNumContacts(); ++at) {
            const btManifoldPoint& point = manifold.getContactPoint(at);
            const Pair pair = PairOf(PartAt(*manifold.getBody0(), point.m_index0),
                                     PartAt(*manifold.getBody1(), point.m_index1));
            // At a gap of 0.01 a new pair doesn't count yet, but a known one goes on. This keeps a
            // trembling body from entering again and again.
            if (point.getDistance() < kTouching ||
                std::binary_search(contacts_.begin(), contacts_.end(), pair))
                all.push_back(pair);
        }
    }
    std::sort(all.begin(), all.end());
    // Bullet may keep several contact points for the same two parts.
    all.erase(std::unique(all.begin(), all.end()), all.end());
    return all;
}

Simulation::Pairs Simulation::FindTriggered() {
    struct Near : btBroadphaseAabbCallback {
        std::vector<const Part*> parts;
        bool process(const btBroadphaseProxy* proxy) override {
            if (IsPart(*proxy))
                parts.push_back(&PartOf(*static_cast<const btCollisionObject*>(proxy->m_clientObject)));
            return true;
        }
    } near;
    const auto notices = [](const Part& trigger, const Part& other) {
        // Of two triggers only the one with the smaller id asks, so their pair is found once. This
        // also keeps a trigger from meeting itself.
        const bool isAsked = other.collider.trigger && other.id <= trigger.id;  // from the other's side
        const bool isOneThing = &trigger.collider.Owner() == &other.collider.Owner() ||
                                (trigger.mover && trigger.mover == other.mover);
        const auto collides = [](const Part& part) { return !part.mover || part.mover->owner.collisions; };
        return !isAsked && !isOneThing && !(trigger.collider.fixed && other.collider.fixed) &&
               collides(trigger) && collides(other) && Meet(trigger.collider, other.collider);
    };
    Pairs all;
    for (const Part* trigger : parts_) {
        if (!trigger->collider.trigger) continue;
        btVector3 low, high;
        trigger->shape->getAabb(trigger->body.getWorldTransform(), low, high);
        near.parts.clear();
        broadphase_.aabbTest(low, high, near);
        // The bounding boxes give the candidates, the cheap rules thin them out, and only then are
        // the exact shapes compared.
        for (const Part* other : near.parts)
            if (notices(*trigger, *other) && Overlap(*trigger, *other))
                all.push_back(PairOf(*trigger, *other));
    }
    std::sort(all.begin(), all.end());
    return all;
}

// Those who were switched off meanwhile, or off and on again, hear nothing and are not told of. A rigid body
// hears what its colliders meet.
void Simulation::Tell(const Pairs& pairs, Callback callback) {
    for (const auto& [ids, colliders] : pairs) {
        // Asked again before each call, because the callback before it may have switched off or
        // destroyed either collider.
        const auto stand = [&] {
            for (int side : {0, 1})
                if (!colliders[side] || !colliders[side]->part_ || colliders[side]->part_->id != ids[side])
                    return false;
            return true;
        };
        for (int side : {0, 1}) {
            if (!stand()) break;
            const Collider& own = *colliders[side];
            const Ref<SceneObject> object = &own.Owner();
            const Mover* mover = own.part_->mover;
            // Fetched before the first call, after which the part and its mover may be gone.
            const Ref<SceneObject> body = mover ? &mover->owner.Owner() : nullptr;
            object->Tell(callback, *colliders[1 - side]);
            // A collider on the rigid body's own object was told just now and must not hear it
            // twice.
            if (body && body != object && stand()) body->Tell(callback, *colliders[1 - side]);
        }
    }
}

// ---- shapes ----

void EachConvex(const Part& part, const btVector3& low, const btVector3& high,
                const std::function<void(const btConvexShape& shape, const btTransform& where)>& take) {
    const btTransform& where = part.body.getWorldTransform();
    if (part.shape->isConvex()) return take(static_cast<const btConvexShape&>(*part.shape), where);
    // A shape that is neither convex nor made of triangles is the empty one and has nothing to
    // visit.
    if (!part.triangles) return;
    struct Triangles : btTriangleCallback {
        const std::function<void(const btConvexShape&, const btTransform&)>& take;
        const btTransform& where;
        Triangles(const std::function<void(const btConvexShape&, const btTransform&)>& take,
                  const btTransform& where)
            : take(take), where(where) {}
        void processTriangle(btVector3* corners, int, int) override {
            // The triangle lives only during the call, so the callback must not keep a reference
            // to it.
            btTriangleShape triangle(corners[0], corners[1], corners[2]);
            triangle.setMargin(0);
            take(triangle, where);
        }
    } triangles(take, where);
    btVector3 from, to;
    // The mesh is searched in its own space. A turned box grows when it is enclosed again, so some
    // triangles outside the given box may be visited as well.
    btTransformAabb(low, high, 0, where.inverse(), from, to);
    static_cast<const btBvhTriangleMeshShape&>(*part.shape).processAllTriangles(&triangles, from, to);
}

// Finds the closest points of two convex shapes. The distance is negative if they overlap, which
// takes the depth solver. The normal and the point are those on the second shape, in world space.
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
