#include "engine/physics/character_controller.h"

#include <algorithm>
#include <cmath>

#include "engine/core/maths.h"
#include "engine/physics/physics_world.h"

namespace engine {

namespace {

constexpr float kGap = 0.015f;   // that it keeps to everything
constexpr float kNear = 0.01f;   // what comes nearer pushes it away
constexpr float kLedge = 0.3f;   // it doesn't hang on edges that touch it higher than this part of a ball
constexpr float kShort = 1e-4f;  // ways that aren't worth going
const glm::vec3 kUp{0, 1, 0};

glm::vec3 Level(const glm::vec3& v) { return {v.x, 0, v.z}; }

// One move of a capsule, `at` being its middle.
class CapsuleMove {
public:
    explicit CapsuleMove(const CharacterController& owner)
        : owner_(owner),
          scale_(owner.Owner().Global().scale),
          wide_(owner.radius * std::max(std::abs(scale_.x), std::abs(scale_.z))),
          capsule_(wide_, std::max(owner.height * std::abs(scale_.y) - 2 * wide_, 0.0f)),
          flattest_(std::cos(glm::radians(owner.slopeLimit)) - 1e-3f),
          accepts_([this](const ColliderState& part) { return Stops(part); }) {
        PhysicsWorld::Instance().SyncTransforms(kAllLayers);
        at = owner.Owner().Global().position + scale_ * owner.centre;
    }

    glm::vec3 at;
    glm::vec3 Foot() const { return at - scale_ * owner_.centre; }

    // Out of all that it stands in. Each push counts, so that a corner pushes out of both walls.
    void GetFree() {
        for (int round = 0; round < 8; ++round) {
            const Gap gap = Nearest();
            if (gap.distance >= kNear) return;
            at += gap.normal * (kGap - gap.distance);
        }
    }

    // Sideways, up slopes and over steps.
    void Across(const glm::vec3& way) {
        const glm::vec3 start = at;
        if (!Slide(way, false)) return;
        const glm::vec3 slid = at;

        // A wall: perhaps it's a step. Up, over its edge, and down onto it.
        at = start;
        const float risen = Straight(kUp * owner_.stepHeight);
        const float least = capsule_.getRadius() * 0.1f;  // or the capsule's round end rolls off the edge
        const float length = glm::length(way);
        Slide(way * (std::max(length, least) / length), false);
        const Hit floor = Look(-kUp * (risen + kGap));
        const glm::vec3 direction = way / length;
        const bool isFarther = glm::dot(at - slid, direction) > kShort;
        if (risen > kShort && floor && isFarther && Holds(floor)) {
            at.y -= Free(floor, -kUp, risen);
            if (at.y > start.y) return;
        }
        at = slid;
    }

    void Up(float way) { Straight(kUp * way); }
    void Down(float way) { Slide(-kUp * way, true); }

    bool Stands() const {
        const Hit floor = Look(-kUp * (3 * kGap));
        return floor && Holds(floor);
    }

private:
    bool Stops(const ColliderState& part) const {
        const Collider& other = part.collider;
        if (other.trigger || !PhysicsWorld::CanCollide(owner_, other)) return false;
        const SceneObject* const own = &owner_.Owner();  // what hangs on it moves along
        for (Ref<SceneObject> object = &other.Owner(); object; object = object->Parent())
            if (object == own) return false;
        return true;
    }

    btTransform Here() const { return btTransform(btQuaternion::getIdentity(), ToBullet(at)); }
    Hit Look(const glm::vec3& way) const { return Sweep(capsule_, Here(), way, true, accepts_); }

    Gap Nearest() const {
        struct Near : btBroadphaseAabbCallback {
            std::vector<const ColliderState*> parts;
            bool process(const btBroadphaseProxy* proxy) override {
                if (PhysicsWorld::IsCollider(*proxy))
                    parts.push_back(&PhysicsWorld::ColliderStateOf(
                        *static_cast<const btCollisionObject*>(proxy->m_clientObject)));
                return true;
            }
        } near;
        btVector3 low, high;
        capsule_.getAabb(Here(), low, high);
        const btVector3 more(kGap, kGap, kGap);
        low -= more, high += more;
        PhysicsWorld::Instance().Bullet().getBroadphase()->aabbTest(low, high, near);
        Gap nearest;
        for (const ColliderState* part : near.parts) {
            if (!Stops(*part)) continue;
            EachConvex(*part, low, high, [&](const btConvexShape& shape, const btTransform& where) {
                const Gap gap = Between(capsule_, Here(), shape, where);
                if (gap.distance < nearest.distance) nearest = gap;
            });
        }
        return nearest;
    }

    // How far it can go towards a hit, keeping the gap.
    static float Free(const Hit& hit, const glm::vec3& direction, float length) {
        const float against = std::max(-glm::dot(hit.normal, direction), 0.01f);
        return std::clamp(hit.distance - kGap / against, 0.0f, length);
    }

    float Straight(const glm::vec3& way) {
        const float length = glm::length(way);
        if (length < kShort) return 0;
        const glm::vec3 direction = way / length;
        const Hit hit = Look(way + direction * (2 * kGap));
        const float free = hit ? Free(hit, direction, length) : length;
        at += direction * free;
        return free;
    }

    // Whether it can stand on what is under it. An edge holds it as well as the floor behind it does.
    bool Holds(const Hit& floor) const {
        if (floor.normal.y >= flattest_) return true;
        if (floor.normal.y < kLedge) return false;
        const glm::vec3 inwards = Normalised(-Level(floor.normal)) * 0.02f;
        const Hit behind = Sweep(floor.point + inwards + kUp * 0.05f, -kUp * 0.1f, accepts_);
        return behind && behind.normal.y >= flattest_;
    }

    // Answers whether a wall was in the way.
    bool Slide(const glm::vec3& way, bool falling) {
        glm::vec3 left = way;
        std::vector<glm::vec3> walls;
        bool blocked = false;
        for (int turn = 0; turn < 6; ++turn) {
            const float length = glm::length(left);
            if (length < kShort || glm::dot(left, way) <= 0) break;
            const glm::vec3 direction = left / length;
            const Hit hit = Look(left + direction * (2 * kGap));
            const float free = hit ? Free(hit, direction, length) : length;
            at += direction * free;
            if (!hit || free >= length) break;
            left -= direction * free;

            glm::vec3 wall = hit.normal;
            const bool holds = wall.y > 0 && (falling ? Holds(hit) : wall.y >= flattest_);
            if (falling && holds) break;
            if (!falling && !holds) {
                blocked = true;
                wall = Normalised(Level(wall));  // too steep to climb
            }
            walls.push_back(wall);
            const glm::vec3 level = left;
            left = Along(left, walls);
            if (!falling && holds && left != glm::vec3(0))  // as fast uphill as on the level
                left *= glm::length(Level(level)) / std::max(glm::length(Level(left)), kShort);
        }
        return blocked;
    }

    // What is left of a way that leads into none of these walls: along the last, or along the corner of two.
    static glm::vec3 Along(const glm::vec3& way, const std::vector<glm::vec3>& walls) {
        const auto without = [](const glm::vec3& v, const glm::vec3& wall) {
            return v - wall * std::min(glm::dot(v, wall), 0.0f);
        };
        const auto isFree = [&](const glm::vec3& v) {
            return std::all_of(walls.begin(), walls.end(),
                               [&](const auto& wall) { return glm::dot(v, wall) > -kShort; });
        };
        const glm::vec3 last = without(way, walls.back());
        if (isFree(last)) return last;
        for (std::size_t i = 0; i + 1 < walls.size(); ++i) {
            const glm::vec3 corner = Normalised(glm::cross(walls[i], walls.back()));
            const glm::vec3 along = corner * glm::dot(way, corner);
            if (isFree(along)) return along;
        }
        return {0, 0, 0};
    }

    const CharacterController& owner_;
    const glm::vec3 scale_;
    const float wide_;
    const btCapsuleShape capsule_;
    const float flattest_;  // the least upward part of a normal that it can stand on
    const std::function<bool(const ColliderState&)> accepts_;
};

}  // namespace

void CharacterController::Move(const glm::vec3& way) {
    if (!IsRunning() || !std::isfinite(way.x + way.y + way.z)) return;
    CapsuleMove walk(*this);
    walk.GetFree();
    if (way.y > 0) walk.Up(way.y);
    if (glm::length(Level(way)) > kShort) walk.Across(Level(way));
    if (way.y < 0) walk.Down(-way.y);
    Owner().SetPosition(walk.Foot());
}

void CharacterController::SnapToGround(float reach) {
    if (!IsRunning() || !(reach > 0)) return;
    CapsuleMove walk(*this);
    walk.Down(reach);
    if (walk.Stands()) Owner().SetPosition(walk.Foot());
}

bool CharacterController::IsGrounded() const { return IsRunning() && CapsuleMove(*this).Stands(); }

}  // namespace engine
