#include "engine/physics/character_controller.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "engine/core/maths.h"
#include "engine/physics/physics_world.h"

namespace engine {

namespace {

constexpr float kSkinWidth = 0.015f;   // the distance that a moving capsule keeps to obstacles
constexpr float kMinDistance = 0.01f;  // an obstacle that is nearer than this pushes the capsule away
constexpr float kMinMove = 1e-4f;      // shorter moves are ignored
// An offset along a surface may lead this far into it, because of rounding errors.
constexpr float kTolerance = 1e-4f;
// If the normal at an edge has a smaller y, the edge touches the capsule's side and can't hold it.
constexpr float kMinEdgeNormalY = 0.3f;
constexpr float kNormalTolerance = 1e-3f;  // lets characters stand on slopes exactly at their limit
constexpr int kMaxPushes = 8;              // how often a move can push the capsule out of obstacles
constexpr int kMaxSlides = 6;              // how often a move can change its direction
const glm::vec3 kUp{0, 1, 0};

glm::vec3 Horizontal(const glm::vec3& v) { return {v.x, 0, v.z}; }

// Moves a copy of the controller's capsule. The caller then moves the object to ObjectPosition().
class CapsuleMover {
public:
    explicit CapsuleMover(const CharacterController& controller)
        : controller_(controller),
          scale_(controller.Owner().WorldPose().scale),
          radius_(controller.radius * std::max(std::abs(scale_.x), std::abs(scale_.z))),
          capsule_(radius_, std::max(controller.height * std::abs(scale_.y) - 2 * radius_, 0.0f)),
          minFloorNormalY_(std::cos(glm::radians(controller.slopeLimit)) - kNormalTolerance),
          obstacleFilter_([this](const BulletCollider& collider) { return IsObstacle(collider.component); }) {
        // Obstacles may have moved since the last physics step, and must be hit where they are now.
        PhysicsWorld::Instance().SyncTransforms(kAllLayers);
        centre_ = controller.Owner().WorldPose().position + scale_ * controller.centre;
    }

    glm::vec3 ObjectPosition() const { return centre_ - scale_ * controller_.centre; }

    // Pushes the capsule away from the nearest obstacle until none is too near. In a corner, the
    // pushes from both walls add up.
    void ResolveOverlaps() {
        for (int push = 0; push < kMaxPushes; ++push) {
            const ShapeDistance nearest = FindNearestObstacle();
            if (nearest.distance >= kMinDistance) return;
            centre_ += nearest.normal * (kSkinWidth - nearest.distance);
        }
    }

    void MoveUp(float distance) { MoveStraight(kUp * distance); }

    // Slides along walls, up slopes and over steps.
    void MoveSideways(const glm::vec3& offset) {
        const glm::vec3 start = centre_;
        const bool hasHitSteepSurface = MoveAndSlide(offset);
        if (hasHitSteepSurface) ClimbStep(start, offset);
    }

    // Slides down walls and steep slopes, and stops on walkable ground. `distance` must be greater than 0.
    void MoveDown(float distance) {
        glm::vec3 remaining = -kUp * distance;
        // The normals of all surfaces that the capsule has hit. In a corner, the capsule has to slide
        // along two of them.
        std::vector<glm::vec3> hitNormals;
        for (int slide = 0; slide < kMaxSlides; ++slide) {
            const MoveResult move = MoveStraight(remaining);
            if (!move.isBlocked || CanStandOn(move.obstacle)) return;
            hitNormals.push_back(move.obstacle.normal);
            remaining = SlideAlong(move.remainingOffset, hitNormals);
            if (remaining.y >= 0) return;  // sliding no longer leads down
        }
    }

    bool IsGrounded() const {
        // The capsule keeps the distance kSkinWidth from the floor, so the sweep has to reach farther.
        const Hit floor = Sweep(-kUp * (3 * kSkinWidth));
        return floor && IsWalkable(floor);
    }

private:
    // With a slope limit of 90 degrees, even walls count as walkable ground. But a capsule can neither stand
    // on a vertical or overhanging surface nor climb it, so CanStandOn() and CanClimbSlope() test that
    // separately.
    static bool FacesUp(const Hit& surface) { return surface.normal.y > 0; }
    bool CanStandOn(const Hit& surface) const { return FacesUp(surface) && IsWalkable(surface); }
    bool CanClimbSlope(const Hit& surface) const {
        return FacesUp(surface) && surface.normal.y >= minFloorNormalY_;
    }

    struct MoveResult {
        float distance = 0;  // how far the capsule has moved
        glm::vec3 remainingOffset{0, 0, 0};
        bool isBlocked = false;  // the obstacle has stopped the capsule before the end of the move
        Hit obstacle;
    };

    bool IsObstacle(const Collider& other) const {
        if (other.isTrigger || !PhysicsWorld::CanCollide(controller_, other)) return false;
        const bool movesWithCapsule = IsPartOf(other.Owner(), controller_.Owner());
        return !movesWithCapsule;
    }

    static bool IsPartOf(SceneObject& object, const SceneObject& root) {
        for (Ref<SceneObject> ancestor = &object; ancestor; ancestor = ancestor->Parent())
            if (ancestor == &root) return true;
        return false;
    }

    btTransform CapsuleTransform() const {
        return btTransform(btQuaternion::getIdentity(), ToBullet(centre_));
    }

    Hit Sweep(const glm::vec3& offset) const {
        return SweepShape(capsule_, CapsuleTransform(), offset, /*includesStart=*/true, obstacleFilter_);
    }

    BulletAabb BoundsWithSkin() const {
        const btVector3 skin(kSkinWidth, kSkinWidth, kSkinWidth);
        const BulletAabb bounds = ShapeBounds(capsule_, CapsuleTransform());
        return {bounds.min - skin, bounds.max + skin};
    }

    // Returns the distance to the nearest obstacle, or infinity if none is nearby. The capsule stays
    // kSkinWidth away from obstacles, so only those that are nearer are searched for.
    ShapeDistance FindNearestObstacle() const {
        const BulletAabb searchedBox = BoundsWithSkin();
        std::vector<const BulletCollider*> candidates;
        PhysicsWorld::Instance().FindCollidersInBox(searchedBox, candidates);
        ShapeDistance nearest;
        const auto keepIfNearer = [&](const btConvexShape& shape, const btTransform& transform) {
            const ShapeDistance found = DistanceBetween(capsule_, CapsuleTransform(), shape, transform);
            if (found.distance < nearest.distance) nearest = found;
        };
        for (const BulletCollider* collider : candidates)
            if (IsObstacle(collider->component)) ForEachConvexShapeNear(searchedBox, *collider, keepIfNearer);
        return nearest;
    }

    // Returns how far the capsule can move until it's only kSkinWidth away from an obstacle. At a flat angle
    // it has to stop earlier, because that distance is measured at a right angle to the obstacle's surface.
    static float DistanceBeforeContact(const Hit& obstacle, const glm::vec3& direction, float maxDistance) {
        constexpr float kMinCosine = 0.01f;  // avoids a division by 0
        const float cosine = std::max(-glm::dot(obstacle.normal, direction), kMinCosine);
        return std::clamp(obstacle.distance - kSkinWidth / cosine, 0.0f, maxDistance);
    }

    // Returns the first obstacle on the way of a move, or right behind its end, because the capsule must keep
    // the distance kSkinWidth from that one, too.
    Hit FindObstacle(const glm::vec3& offset, const glm::vec3& direction) const {
        // If the capsule moves at an angle of 30 degrees to a wall, it comes nearer than kSkinWidth when it
        // still has to move 2 * kSkinWidth to the wall. At flatter angles, the sweep can miss the wall.
        // ResolveOverlaps() then corrects the distance before the next move.
        constexpr float kMargin = 2 * kSkinWidth;
        return Sweep(offset + direction * kMargin);
    }

    // Moves the capsule by the offset, or until it is as near to an obstacle as kSkinWidth allows.
    MoveResult MoveStraight(const glm::vec3& offset) {
        MoveResult move;
        const float length = glm::length(offset);
        if (length < kMinMove) return move;
        const glm::vec3 direction = offset / length;
        move.obstacle = FindObstacle(offset, direction);
        move.distance = move.obstacle ? DistanceBeforeContact(move.obstacle, direction, length) : length;
        move.isBlocked = move.distance < length;
        move.remainingOffset = offset - direction * move.distance;
        centre_ += direction * move.distance;
        return move;
    }

    // Whether the capsule can stand on the floor that a sweep has hit. The normal at an edge is tilted, so an
    // edge counts as walkable if the floor right behind it is.
    bool IsWalkable(const Hit& floor) const {
        if (floor.normal.y >= minFloorNormalY_) return true;
        if (floor.normal.y < kMinEdgeNormalY) return false;
        constexpr float kDistanceBehindEdge = 0.02f, kHeightAboveEdge = 0.05f;
        const glm::vec3 behindEdge = Normalised(-Horizontal(floor.normal)) * kDistanceBehindEdge;
        const Hit floorBehind = SweepPoint(floor.point + behindEdge + kUp * kHeightAboveEdge,
                                           -kUp * (2 * kHeightAboveEdge), obstacleFilter_);
        return floorBehind && floorBehind.normal.y >= minFloorNormalY_;
    }

    // Moves the capsule by the offset, and lets it slide along walls and up slopes. Returns whether a wall or
    // a slope that is too steep was in the way.
    bool MoveAndSlide(const glm::vec3& offset) {
        glm::vec3 remaining = offset;
        // The capsule slides along all surfaces that it has hit, for example along two in a corner.
        std::vector<glm::vec3> hitNormals;
        bool hasHitSteepSurface = false;
        for (int slide = 0; slide < kMaxSlides; ++slide) {
            const bool wouldMoveBack = glm::dot(remaining, offset) <= 0;
            if (wouldMoveBack) break;
            const MoveResult move = MoveStraight(remaining);
            if (!move.isBlocked) break;

            if (CanClimbSlope(move.obstacle)) {
                hitNormals.push_back(move.obstacle.normal);
                const glm::vec3 uphill = SlideAlong(move.remainingOffset, hitNormals);
                remaining = KeepHorizontalLength(uphill, move.remainingOffset);  // as fast as on level ground
            } else {
                hasHitSteepSurface = true;
                hitNormals.push_back(NormalAsVerticalWall(move.obstacle.normal));
                remaining = SlideAlong(move.remainingOffset, hitNormals);
            }
        }
        return hasHitSteepSurface;
    }

    // Returns the normal that a steep surface would have as a vertical wall, because the capsule would climb
    // the surface otherwise. For a flat ceiling, the result is 0. SlideAlong() then doesn't change the
    // offset, so the ceiling blocks the capsule again.
    static glm::vec3 NormalAsVerticalWall(const glm::vec3& normal) { return Normalised(Horizontal(normal)); }

    // Makes an uphill offset as long as the original one, measured horizontally, so that characters are as
    // fast uphill as on level ground.
    static glm::vec3 KeepHorizontalLength(const glm::vec3& uphill, const glm::vec3& offset) {
        if (uphill == glm::vec3(0)) return uphill;
        return uphill *
               (glm::length(Horizontal(offset)) / std::max(glm::length(Horizontal(uphill)), kMinMove));
    }

    // Tries to climb the wall that has stopped a move from `start`, as if it was a step. If that leads no
    // farther than sliding along the wall did, the capsule stays where it is.
    void ClimbStep(const glm::vec3& start, const glm::vec3& offset) {
        const glm::vec3 positionAfterSliding = centre_;
        const bool isOnStep = TryMoveOntoStep(start, offset, positionAfterSliding);
        if (!isOnStep) centre_ = positionAfterSliding;
    }

    // Lifts the capsule from `start`, moves it forward and lowers it onto a step. Returns false if that fails
    // or leads no farther than sliding did. ClimbStep() then moves the capsule back.
    bool TryMoveOntoStep(const glm::vec3& start, const glm::vec3& horizontalOffset,
                         const glm::vec3& positionAfterSliding) {
        centre_ = start;
        const float liftedHeight = MoveStraight(kUp * controller_.stepHeight).distance;
        const bool hasRoomAbove = liftedHeight > kMinMove;
        if (!hasRoomAbove) return false;

        MoveOverStepEdge(horizontalOffset);
        const glm::vec3 direction = horizontalOffset / glm::length(horizontalOffset);
        const bool isFartherThanWithoutClimbing =
            glm::dot(centre_ - positionAfterSliding, direction) > kMinMove;
        if (!isFartherThanWithoutClimbing) return false;

        const bool standsOnFloor = LowerOntoFloor(liftedHeight);
        const bool isHigherThanBefore = centre_.y > start.y;
        return standsOnFloor && isHigherThanBefore;
    }

    // Moves the capsule forward by the offset, which mustn't be 0. A very short offset is extended, because
    // the capsule's round end would roll off the step's edge.
    void MoveOverStepEdge(const glm::vec3& offset) {
        constexpr float kMinLengthPerRadius = 0.1f;
        const float minLength = capsule_.getRadius() * kMinLengthPerRadius;
        const float length = glm::length(offset);
        const float lengthFactor = std::max(length, minLength) / length;  // 1 if the offset is long enough
        MoveAndSlide(offset * lengthFactor);
    }

    // Moves the capsule down onto the floor. If there is no walkable floor within `maxDistance`, the capsule
    // stays where it is, and the result is false.
    bool LowerOntoFloor(float maxDistance) {
        const Hit floor = Sweep(-kUp * (maxDistance + kSkinWidth));
        if (!floor || !IsWalkable(floor)) return false;
        centre_.y -= DistanceBeforeContact(floor, -kUp, maxDistance);
        return true;
    }

    // Whether a movement leads into none of the surfaces with these normals.
    static bool IsFree(const glm::vec3& movement, const std::vector<glm::vec3>& hitNormals) {
        return std::ranges::all_of(
            hitNormals, [&](const glm::vec3& normal) { return glm::dot(movement, normal) > -kTolerance; });
    }

    // Changes an offset so that it leads along the surface that the capsule touches now, whose normal is the
    // last one. If an earlier surface is in the way, the result leads along the crease between the two. If
    // all directions are blocked, the result is 0.
    static glm::vec3 SlideAlong(const glm::vec3& offset, const std::vector<glm::vec3>& hitNormals) {
        const glm::vec3& touchedNormal = hitNormals.back();
        const glm::vec3 alongSurface = ProjectOnSurface(offset, touchedNormal);
        if (IsFree(alongSurface, hitNormals)) return alongSurface;
        for (const glm::vec3& earlierNormal : std::span(hitNormals).first(hitNormals.size() - 1)) {
            const glm::vec3 alongCrease = ProjectOnCrease(offset, earlierNormal, touchedNormal);
            if (IsFree(alongCrease, hitNormals)) return alongCrease;
        }
        return {0, 0, 0};
    }

    // An offset that leads away from the surface stays as it is.
    static glm::vec3 ProjectOnSurface(const glm::vec3& offset, const glm::vec3& normal) {
        return offset - normal * std::min(glm::dot(offset, normal), 0.0f);
    }

    static glm::vec3 ProjectOnCrease(const glm::vec3& offset, const glm::vec3& normal1,
                                     const glm::vec3& normal2) {
        const glm::vec3 crease = Normalised(glm::cross(normal1, normal2));
        return crease * glm::dot(offset, crease);
    }

    const CharacterController& controller_;
    const glm::vec3 scale_;
    const float radius_;
    const btCapsuleShape capsule_;
    const float minFloorNormalY_;  // the least y of a normal that belongs to walkable ground
    const ColliderPredicate obstacleFilter_;
    glm::vec3 centre_{0, 0, 0};  // the capsule's current position
};

}  // namespace

// Moves the capsule up, then sideways and then down, so that a jump leads over low obstacles.
void CharacterController::Move(const glm::vec3& offset) {
    if (!IsRunning() || !std::isfinite(offset.x + offset.y + offset.z)) return;
    CapsuleMover mover(*this);
    mover.ResolveOverlaps();
    if (offset.y > 0) mover.MoveUp(offset.y);
    if (glm::length(Horizontal(offset)) > kMinMove) mover.MoveSideways(Horizontal(offset));
    if (offset.y < 0) mover.MoveDown(-offset.y);
    Owner().SetPosition(mover.ObjectPosition());
}

void CharacterController::SnapToGround(float maxDistance) {
    if (!IsRunning() || !(maxDistance > 0)) return;
    CapsuleMover mover(*this);
    mover.MoveDown(maxDistance);
    if (mover.IsGrounded()) Owner().SetPosition(mover.ObjectPosition());
}

bool CharacterController::IsGrounded() const { return IsRunning() && CapsuleMover(*this).IsGrounded(); }

}  // namespace engine
