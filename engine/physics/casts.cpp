#include "engine/physics/casts.h"

#include <algorithm>
#include <optional>

#include "engine/core/maths.h"
#include "engine/physics/physics_world.h"

namespace engine {

namespace {

bool IsIn(const CastFilter& hits, const ColliderState& part) {
    const int layer = part.collider.Owner().layer;
    return layer >= 0 && layer < Layers::kCount && (hits.layers >> layer & 1) != 0 &&
           (hits.triggers == Triggers::Hit || !part.collider.trigger);
}

// Where a cast goes, in Bullet's numbers.
struct CastPath {
    btVector3 from, to;
    float length;

    CastPath(const glm::vec3& start, const glm::vec3& direction, float longest)
        : from(ToBullet(start)), to(from), length(0) {
        PhysicsWorld& simulation = PhysicsWorld::Instance();
        const float size = glm::length(direction);
        if (!std::isfinite(size + start.x + start.y + start.z) || size == 0 || !(longest > 0)) return;
        length = std::min(longest, static_cast<float>(simulation.MaxCastLength(from)));
        to = from + ToBullet(direction * (length / size));
    }
};

// What Bullet calls with each hit of a ray or shape. Keeps the nearest one.
template <class Callback>
struct NearestHitCallback : Callback {
    const std::function<bool(const ColliderState&)> accepts;  // none: by `hits`
    const CastFilter hits;
    const bool touching;
    const float length;
    Hit found;

    NearestHitCallback(CastFilter hits, float length) : hits(hits), touching(false), length(length) {}
    NearestHitCallback(std::function<bool(const ColliderState&)> accepts, bool touching, float length)
        : accepts(std::move(accepts)), touching(touching), length(length) {}

    bool needsCollision(btBroadphaseProxy* proxy) const override {
        if (!PhysicsWorld::IsCollider(*proxy)) return false;
        const ColliderState& part =
            PhysicsWorld::ColliderStateOf(*static_cast<btCollisionObject*>(proxy->m_clientObject));
        return accepts ? accepts(part) : IsIn(hits, part);
    }

    btScalar Take(const btCollisionObject& body, btScalar fraction, const btVector3& point,
                  const btVector3& normal, bool isOutside) {
        if (fraction <= 0 && !touching) return this->m_closestHitFraction;
        ColliderState& part = PhysicsWorld::ColliderStateOf(body);
        const btVector3 out = isOutside ? normal : body.getWorldTransform().getBasis() * normal;
        found = {&part.collider, FromBullet(point), FromBullet(out), fraction * length};
        return this->m_closestHitFraction = fraction;
    }
};

struct Entry {
    btScalar fraction;
    btVector3 normal;  // as the box sees it
};

// Where a line enters a box. Bullet's own search misses wide ones that a short line meets at a flat angle.
std::optional<Entry> Enter(const btBoxShape& box, const btTransform& where, const btVector3& from,
                           const btVector3& to) {
    const btVector3 half = box.getHalfExtentsWithMargin(), begin = where.invXform(from),
                    way = where.invXform(to) - begin;
    Entry entry{0, {0, 0, 0}};
    btScalar leaves = 1;
    for (int i = 0; i < 3; ++i) {
        if (way[i] == 0) {
            if (std::abs(begin[i]) > half[i]) return std::nullopt;
            continue;
        }
        const btScalar side = way[i] > 0 ? -1 : 1;  // that it comes to first
        const btScalar enters = (side * half[i] - begin[i]) / way[i];
        leaves = std::min(leaves, (-side * half[i] - begin[i]) / way[i]);
        if (enters <= entry.fraction) continue;
        entry = {enters, {0, 0, 0}};
        entry.normal[i] = side;
    }
    return entry.fraction > 0 && entry.fraction <= leaves ? std::optional(entry) : std::nullopt;
}

struct RayCatch : NearestHitCallback<btCollisionWorld::RayResultCallback> {
    using NearestHitCallback::NearestHitCallback;
    btVector3 from, to;
    btScalar addSingleResult(btCollisionWorld::LocalRayResult& ray, bool isOutside) override {
        return Take(*ray.m_collisionObject, ray.m_hitFraction, lerp(from, to, ray.m_hitFraction),
                    ray.m_hitNormalLocal, isOutside);
    }
};

// What Bullet calls with each body whose bounds a ray crosses.
struct RayWalk : btBroadphaseRayCallback {
    RayCatch& caught;
    const btTransform begin{btQuaternion::getIdentity(), caught.from},
        end{btQuaternion::getIdentity(), caught.to};

    explicit RayWalk(RayCatch& caught) : caught(caught) {
        const btVector3 way = caught.to - caught.from;
        for (int i = 0; i < 3; ++i) {
            m_rayDirectionInverse[i] = way[i] == 0 ? BT_LARGE_FLOAT : 1 / way[i];
            m_signs[i] = m_rayDirectionInverse[i] < 0;
        }
        m_lambda_max = 1;
    }
    bool process(const btBroadphaseProxy* proxy) override {
        auto& body = *static_cast<btCollisionObject*>(proxy->m_clientObject);
        if (!caught.needsCollision(body.getBroadphaseHandle())) return true;
        const btCollisionShape& shape = *body.getCollisionShape();
        const btTransform& where = body.getWorldTransform();
        if (shape.getShapeType() != BOX_SHAPE_PROXYTYPE) {
            btCollisionWorld::rayTestSingle(begin, end, &body, &shape, where, caught);
            return true;
        }
        const auto entry = Enter(static_cast<const btBoxShape&>(shape), where, caught.from, caught.to);
        if (entry && entry->fraction < caught.m_closestHitFraction)
            caught.Take(body, entry->fraction, lerp(caught.from, caught.to, entry->fraction), entry->normal,
                        false);
        return true;
    }
};

Hit Run(RayCatch caught, const btVector3& from, const btVector3& to) {
    caught.from = from, caught.to = to;
    RayWalk walk(caught);
    PhysicsWorld::Instance().Bullet().getBroadphase()->rayTest(from, to, walk);
    return caught.found;
}

struct ShapeCatch : NearestHitCallback<btCollisionWorld::ConvexResultCallback> {
    using NearestHitCallback::NearestHitCallback;
    btScalar addSingleResult(btCollisionWorld::LocalConvexResult& hit, bool isOutside) override {
        return Take(*hit.m_hitCollisionObject, hit.m_hitFraction, hit.m_hitPointLocal, hit.m_hitNormalLocal,
                    isOutside);
    }
};

Hit CastShape(const btConvexShape& shape, const glm::vec3& start, const glm::quat& rotation,
              const glm::vec3& direction, float length, CastFilter hits) {
    PhysicsWorld::Instance().SyncTransforms(hits.layers);
    const CastPath way(start, direction, length);
    if (way.length == 0) return {};
    ShapeCatch caught(hits, way.length);
    const btQuaternion turned = ToBullet(rotation);
    PhysicsWorld::Instance().Bullet().convexSweepTest(&shape, btTransform(turned, way.from),
                                                      btTransform(turned, way.to), caught);
    return caught.found;
}

}  // namespace

Hit CastRay(const glm::vec3& from, const glm::vec3& direction, float length, CastFilter hits) {
    PhysicsWorld::Instance().SyncTransforms(hits.layers);
    const CastPath way(from, direction, length);
    if (way.length == 0) return {};
    return Run(RayCatch(hits, way.length), way.from, way.to);
}
Hit CastSphere(const glm::vec3& middle, float radius, const glm::vec3& direction, float length,
               CastFilter hits) {
    return CastShape(btSphereShape(radius), middle, glm::quat(1, 0, 0, 0), direction, length, hits);
}
Hit CastBox(const glm::vec3& middle, const glm::vec3& halfSize, const glm::quat& rotation,
            const glm::vec3& direction, float length, CastFilter hits) {
    return CastShape(btBoxShape(ToBullet(halfSize)), middle, rotation, direction, length, hits);
}
Hit CastCapsule(const glm::vec3& one, const glm::vec3& other, float radius, const glm::vec3& direction,
                float length, CastFilter hits) {
    const glm::vec3 axis = other - one;
    return CastShape(btCapsuleShape(radius, glm::length(axis)), (one + other) / 2.0f,
                     RotationBetween({0, 1, 0}, axis), direction, length, hits);
}

Hit Sweep(const glm::vec3& point, const glm::vec3& way,
          const std::function<bool(const ColliderState& part)>& accepts) {
    return Run(RayCatch(accepts, false, glm::length(way)), ToBullet(point), ToBullet(point + way));
}

Hit Sweep(const btConvexShape& shape, const btTransform& from, const glm::vec3& way, bool touching,
          const std::function<bool(const ColliderState& part)>& accepts) {
    const float length = glm::length(way);
    if (!(length > 0) || !std::isfinite(length)) return {};
    ShapeCatch caught(accepts, touching, length);
    btTransform to = from;
    to.getOrigin() += ToBullet(way);
    PhysicsWorld::Instance().Bullet().convexSweepTest(&shape, from, to, caught);
    return caught.found;
}

}  // namespace engine
