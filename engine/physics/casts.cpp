#include "engine/physics/casts.h"

#include <algorithm>
#include <optional>

#include "engine/core/maths.h"
#include "engine/physics/physics_world.h"

namespace engine {

namespace {

bool Matches(const CastFilter& filter, const Collider& collider) {
    const int layer = collider.Owner().layer;
    const bool isOnLayer = layer >= 0 && layer < Layers::kCount && (filter.layers >> layer & 1) != 0;
    return isOnLayer && (filter.triggers == Triggers::Hit || !collider.isTrigger);
}

// The start and the end of a cast. Bullet can't cast to infinity, so an unlimited cast ends behind the
// farthest collider. The length is 0 if the cast is invalid: if `direction` is 0, if `maxLength` isn't
// positive, or if `start` or `direction` isn't finite.
struct CastPath {
    btVector3 from, to;
    float length;

    CastPath(const glm::vec3& start, const glm::vec3& direction, float maxLength)
        : from(ToBullet(start)), to(from), length(0) {
        const float directionLength = glm::length(direction);
        const bool isFinite = std::isfinite(directionLength + start.x + start.y + start.z);
        const bool isValid = isFinite && directionLength > 0 && maxLength > 0;
        if (!isValid) return;
        length = std::min(maxLength, static_cast<float>(PhysicsWorld::Instance().MaxCastLength(from)));
        to = from + ToBullet(direction * (length / directionLength));
    }
};

// Bullet reports each hit of a ray or a moving shape to a callback. This callback keeps the nearest hit.
template <class BulletCallback>
struct NearestHitCallback : BulletCallback {
    const ColliderPredicate& canHit;
    const float castLength;
    const bool includesStart;  // also hits colliders that the shape touches at its start
    Hit nearest;

    NearestHitCallback(const ColliderPredicate& canHit, float castLength, bool includesStart = false)
        : canHit(canHit), castLength(castLength), includesStart(includesStart) {}

    bool needsCollision(btBroadphaseProxy* proxy) const override {
        return PhysicsWorld::IsCollider(*proxy) && canHit(PhysicsWorld::BulletColliderOf(*proxy));
    }

    // Called for each hit. `fraction` is the hit's distance from the start, as a fraction of the cast's
    // length. Afterwards, Bullet only reports hits that are nearer than the returned fraction.
    btScalar AddHit(const btCollisionObject& object, btScalar fraction, const btVector3& point,
                    const btVector3& normal, bool isNormalInWorldSpace) {
        const bool touchesAtStart = fraction <= 0;
        if (touchesAtStart && !includesStart) return this->m_closestHitFraction;
        const btVector3 worldNormal =
            isNormalInWorldSpace ? normal : object.getWorldTransform().getBasis() * normal;
        nearest = {&PhysicsWorld::BulletColliderOf(object).component, FromBullet(point),
                   FromBullet(worldNormal), fraction * castLength};
        this->m_closestHitFraction = fraction;
        return fraction;
    }
};

struct NearestRayHitCallback : NearestHitCallback<btCollisionWorld::RayResultCallback> {
    using NearestHitCallback::NearestHitCallback;

    btVector3 from, to;

    btScalar addSingleResult(btCollisionWorld::LocalRayResult& hit, bool isNormalInWorldSpace) override {
        return AddHit(*hit.m_collisionObject, hit.m_hitFraction, lerp(from, to, hit.m_hitFraction),
                      hit.m_hitNormalLocal, isNormalInWorldSpace);
    }
};

struct NearestShapeHitCallback : NearestHitCallback<btCollisionWorld::ConvexResultCallback> {
    using NearestHitCallback::NearestHitCallback;

    btScalar addSingleResult(btCollisionWorld::LocalConvexResult& hit, bool isNormalInWorldSpace) override {
        // The point is in world space, although Bullet calls it local.
        return AddHit(*hit.m_hitCollisionObject, hit.m_hitFraction, hit.m_hitPointLocal, hit.m_hitNormalLocal,
                      isNormalInWorldSpace);
    }
};

struct BoxIntersection {
    btScalar fraction;      // 0 at the start of the line, 1 at its end
    btVector3 localNormal;  // relative to the box, not to the world
};

// The part of a line that lies between two opposite sides of a box, in fractions of the line.
struct SlabIntersection {
    btScalar entryFraction, exitFraction;
    btScalar normalSign;  // 1 or -1: the direction along the axis in which the entered side faces
};

// Intersects a line with the space between the two sides of a box at -halfSize and halfSize on one axis.
// Returns null if the line is parallel to the sides and outside.
std::optional<SlabIntersection> IntersectSlab(btScalar start, btScalar offset, btScalar halfSize) {
    const bool isParallelToSides = offset == 0;
    if (isParallelToSides) {
        const bool isOutside = std::abs(start) > halfSize;
        if (isOutside) return std::nullopt;
        return SlabIntersection{.entryFraction = 0, .exitFraction = 1, .normalSign = 0};  // the whole line
    }
    const btScalar normalSign = offset > 0 ? -1 : 1;
    return SlabIntersection{.entryFraction = (normalSign * halfSize - start) / offset,
                            .exitFraction = (-normalSign * halfSize - start) / offset,
                            .normalSign = normalSign};
}

// Returns where a line enters a box, or null if the line misses the box or starts inside. Bullet's own test
// isn't used, because it misses wide boxes when a short line meets them at a flat angle.
std::optional<BoxIntersection> IntersectBox(const btBoxShape& box, const btTransform& boxTransform,
                                            const btVector3& from, const btVector3& to) {
    const btVector3 halfSize = box.getHalfExtentsWithMargin();
    const btVector3 start = boxTransform.invXform(from);
    const btVector3 offset = boxTransform.invXform(to) - start;
    // A slab is the space between two opposite sides of the box. The line is inside the box while it is
    // inside all three slabs: from the last entry to the first exit.
    BoxIntersection lastEntry{0, {0, 0, 0}};
    btScalar firstExit = 1;
    for (int axis = 0; axis < 3; ++axis) {
        const auto slab = IntersectSlab(start[axis], offset[axis], halfSize[axis]);
        if (!slab) return std::nullopt;
        firstExit = std::min(firstExit, slab->exitFraction);
        if (slab->entryFraction <= lastEntry.fraction) continue;
        lastEntry = {slab->entryFraction, {0, 0, 0}};
        lastEntry.localNormal[axis] = slab->normalSign;
    }
    const bool isHit = lastEntry.fraction > 0 && lastEntry.fraction <= firstExit;
    return isHit ? std::optional(lastEntry) : std::nullopt;
}

// Finds the nearest collider that a ray hits. Bullet's broad phase calls process() with every collision
// object whose bounding box the ray crosses. Boxes are tested by IntersectBox(), all other shapes by Bullet.
struct RayBroadphaseCallback : btBroadphaseRayCallback {
    NearestRayHitCallback& callback;
    const btTransform from{btQuaternion::getIdentity(), callback.from},
        to{btQuaternion::getIdentity(), callback.to};

    explicit RayBroadphaseCallback(NearestRayHitCallback& callback) : callback(callback) {
        // Bullet needs these values to find the bounding boxes that the ray crosses.
        const btVector3 offset = callback.to - callback.from;
        for (int axis = 0; axis < 3; ++axis) {
            m_rayDirectionInverse[axis] = offset[axis] == 0 ? BT_LARGE_FLOAT : 1 / offset[axis];
            m_signs[axis] = m_rayDirectionInverse[axis] < 0;
        }
        m_lambda_max = 1;
    }

    bool process(const btBroadphaseProxy* proxy) override {
        auto& object = *static_cast<btCollisionObject*>(proxy->m_clientObject);
        if (!callback.needsCollision(object.getBroadphaseHandle())) return true;
        const btCollisionShape& shape = *object.getCollisionShape();
        if (shape.getShapeType() == BOX_SHAPE_PROXYTYPE)
            TestBox(object, static_cast<const btBoxShape&>(shape));
        else
            btCollisionWorld::rayTestSingle(from, to, &object, &shape, object.getWorldTransform(), callback);
        return true;
    }

    void TestBox(const btCollisionObject& object, const btBoxShape& box) {
        const auto entry = IntersectBox(box, object.getWorldTransform(), callback.from, callback.to);
        if (!entry || entry->fraction >= callback.m_closestHitFraction) return;
        const btVector3 point = lerp(callback.from, callback.to, entry->fraction);
        callback.AddHit(object, entry->fraction, point, entry->localNormal, /*isNormalInWorldSpace=*/false);
    }
};

Hit FindRayHit(const btVector3& from, const btVector3& to, float length, const ColliderPredicate& canHit) {
    NearestRayHitCallback callback(canHit, length);
    callback.from = from;
    callback.to = to;
    RayBroadphaseCallback candidates(callback);
    PhysicsWorld::Instance().BulletWorld().getBroadphase()->rayTest(from, to, candidates);
    return callback.nearest;
}

// Moves a convex shape in a direction and returns the first collider that it hits. The public functions for
// spheres, boxes and capsules all use it.
Hit CastShape(const btConvexShape& shape, const glm::vec3& startCentre, const glm::quat& rotation,
              const glm::vec3& direction, float maxDistance, CastFilter filter) {
    PhysicsWorld::Instance().SyncTransforms(filter.layers);  // objects may have moved since the last cast
    const CastPath path(startCentre, direction, maxDistance);
    if (path.length <= 0) return {};  // the cast is invalid; see CastPath
    const ColliderPredicate canHit = [&](const BulletCollider& collider) {
        return Matches(filter, collider.component);
    };
    NearestShapeHitCallback callback(canHit, path.length);
    const btQuaternion bulletRotation = ToBullet(rotation);
    PhysicsWorld::Instance().BulletWorld().convexSweepTest(&shape, btTransform(bulletRotation, path.from),
                                                           btTransform(bulletRotation, path.to), callback);
    return callback.nearest;
}

}  // namespace

Hit CastRay(const glm::vec3& start, const glm::vec3& direction, float length, CastFilter filter) {
    PhysicsWorld::Instance().SyncTransforms(filter.layers);
    const CastPath path(start, direction, length);
    if (path.length == 0) return {};
    return FindRayHit(path.from, path.to, path.length,
                      [&](const BulletCollider& collider) { return Matches(filter, collider.component); });
}

Hit CastSphere(const glm::vec3& centre, float radius, const glm::vec3& direction, float length,
               CastFilter filter) {
    return CastShape(btSphereShape(radius), centre, glm::quat(1, 0, 0, 0), direction, length, filter);
}

Hit CastBox(const glm::vec3& centre, const glm::vec3& halfSize, const glm::quat& rotation,
            const glm::vec3& direction, float length, CastFilter filter) {
    return CastShape(btBoxShape(ToBullet(halfSize)), centre, rotation, direction, length, filter);
}

Hit CastCapsule(const glm::vec3& end1, const glm::vec3& end2, float radius, const glm::vec3& direction,
                float length, CastFilter filter) {
    const glm::vec3 axis = end2 - end1;
    return CastShape(btCapsuleShape(radius, glm::length(axis)), (end1 + end2) / 2.0f,
                     RotationBetween({0, 1, 0}, axis), direction, length, filter);
}

Hit SweepPoint(const glm::vec3& start, const glm::vec3& offset, const ColliderPredicate& canHit) {
    return FindRayHit(ToBullet(start), ToBullet(start + offset), glm::length(offset), canHit);
}

// Returns the nearest collider that the shape hits when it moves by the offset. With `includesStart`, that
// can also be a collider that the shape touches before it moves.
Hit SweepShape(const btConvexShape& shape, const btTransform& start, const glm::vec3& offset,
               bool includesStart, const ColliderPredicate& canHit) {
    const float length = glm::length(offset);
    if (!(length > 0) || !std::isfinite(length)) return {};
    NearestShapeHitCallback callback(canHit, length, includesStart);
    btTransform end = start;
    end.getOrigin() += ToBullet(offset);
    PhysicsWorld::Instance().BulletWorld().convexSweepTest(&shape, start, end, callback);
    return callback.nearest;
}

}  // namespace engine
