#include "engine/navigation/nav_agent.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/core/maths.h"
#include "engine/navigation/nav_world.h"
#include "engine/navigation/navigation.h"
#include "engine/scene/class_info.h"

namespace engine {

FIELDS(NavAgent, void, speed, acceleration, turnSpeed, stoppingDistance, radius, height, cornerClearance,
       isStopped, updatesPosition, updatesRotation, avoidsAgents, areas, crossesLinks)
REGISTER_COMPONENT(NavAgent)

namespace {

// In each frame, an agent takes a step. An agent that covers less than this fraction of the step is slowed by
// something, and looks for another path.
constexpr float kSlowedFraction = 0.6f;
// An agent that is already slowed and covers less than this fraction is stuck. The agent gives up the path's
// next corner, and continues to the following one.
constexpr float kStuckFraction = 0.25f;
// The speed at which an agent steps aside for another agent, as a fraction of its walking speed.
constexpr float kSidestepFraction = 0.7f;

glm::vec3 Horizontal(const glm::vec3& v) { return {v.x, 0, v.z}; }

// Returns the direction in which an agent steps aside for another one, which `away` points away from. Two
// agents that meet step to opposite sides, because `away` is the opposite direction for the other one.
glm::vec3 SidestepDirection(const glm::vec3& away) { return {away.z, 0, -away.x}; }

// Returns the horizontal direction away from the wall that a path bends around at a corner. If the path is
// straight there, returns 0.
glm::vec3 DirectionAwayFromWall(const glm::vec3& previous, const glm::vec3& corner, const glm::vec3& next) {
    // The wall is on the inside of the bend, which is the side of both neighbours.
    return Normalised(Normalised(Horizontal(corner - previous)) + Normalised(Horizontal(corner - next)));
}

// Moves a point along the mesh by the offset, but not beyond the middle of a narrow passage.
glm::vec3 MoveUpToMiddleOfPassage(const NavMesh& mesh, const glm::vec3& point, const glm::vec3& offset) {
    // In a narrow passage, a move by twice the offset ends at the opposite wall, so half of it is the middle.
    const glm::vec3 reachedPosition = mesh.MoveAlongSurface(point, point + 2.0f * offset);
    return (point + reachedPosition) / 2.0f;
}

// Returns where a path's corner should be, so that it's up to `maxClearance` away from its wall.
glm::vec3 PositionOffWall(const NavMesh& mesh, const glm::vec3& previous, const glm::vec3& corner,
                          const glm::vec3& next, float maxClearance) {
    // Each corner moves by at most half of the distance to its neighbours, so that none passes another.
    const float clearance = std::min({maxClearance, glm::length(Horizontal(corner - previous)) / 2,
                                      glm::length(Horizontal(corner - next)) / 2});
    const glm::vec3 offset = clearance * DirectionAwayFromWall(previous, corner, next);
    return MoveUpToMiddleOfPassage(mesh, corner, offset);
}

// Returns `target` as the new position of a path's corner, or a position halfway to it if the path would
// leave the mesh otherwise. If neither is possible, returns the corner's old position.
glm::vec3 FarthestFreePosition(const NavMesh& mesh, const glm::vec3& previous, const glm::vec3& corner,
                               const glm::vec3& next, const glm::vec3& target) {
    for (const float fraction : {1.0f, 0.5f}) {
        const glm::vec3 moved = mesh.MoveAlongSurface(corner, corner + fraction * (target - corner));
        const bool isFree = mesh.HasStraightPath(previous, moved) && mesh.HasStraightPath(moved, next);
        if (isFree) return moved;
    }
    return corner;
}

// Whether two paths to the same goal go around obstacles on the same side. If they do, one path contains the
// first turn of the other. Either path can start after the other path's first turn, so both are searched.
bool PassOnSameSide(const NavPath& a, const NavPath& b) {
    const auto containsFirstTurnOf = [](const NavPath& path, const NavPath& other) {
        const bool hasOnlyStart = other.corners.size() < 2;
        if (hasOnlyStart) return true;
        // Paths turn exactly at vertices of the mesh, so a shared turn has the same position in both.
        // Corner 0 is the path's start. If the path is straight, corner 1 is its end.
        const glm::vec3& firstTurn = other.corners[1];
        return std::ranges::count(path.corners, firstTurn) > 0;
    };
    return containsFirstTurnOf(a, b) || containsFirstTurnOf(b, a);
}

// Joins a path that ends at the first turn of `sharedPath` with the rest of the shared path.
NavPath JoinAtFirstTurn(NavPath pathToTurn, const NavPath& sharedPath) {
    // Corner 0 of the shared path is its start, and corner 1 its first turn, which `pathToTurn` contains.
    const auto cornersAfterFirstTurn = sharedPath.corners.begin() + 2;
    pathToTurn.corners.insert(pathToTurn.corners.end(), cornersAfterFirstTurn, sharedPath.corners.end());
    pathToTurn.status = sharedPath.status;
    return pathToTurn;
}

// Returns the greatest speed at which an agent can still stop within the distance.
float BrakingSpeed(float acceleration, float distance) {
    constexpr float kMinSpeed = 0.01f;  // added, so that the agent doesn't stop before it arrives
    return std::sqrt(2 * acceleration * distance) + kMinSpeed;
}

}  // namespace

void NavAgent::OnActivated() {
    NavWorld::Instance().Add(*this);
    position_ = goal_ = lastObjectPosition_ = Owner().WorldPose().position;
    path_ = {};
}

void NavAgent::OnDeactivated() {
    NavWorld::Instance().Remove(*this);
    velocity = {0, 0, 0};
}

// ---- paths ----

bool NavAgent::SetDestination(const glm::vec3& goal) {
    if (!UpdatePath(goal)) return false;
    MoveCornersOffWalls();
    return true;
}

bool NavAgent::SetDestination(const glm::vec3& goal, const glm::vec3& sharedStart) {
    if (!UpdatePath(goal)) return false;
    MatchSideOfSharedPath(sharedStart, goal);
    MoveCornersOffWalls();
    return true;
}

// Finds a path to the goal, and returns false if there is none.
bool NavAgent::UpdatePath(const glm::vec3& goal) {
    SyncPositionFromObject();
    const NavMesh* const mesh = NavWorld::Instance().Mesh();
    path_ = FindPathTo(goal);
    nextCorner_ = 1;  // corner 0 is the path's start
    meshRevision_ = mesh ? mesh->Revision() : 0;
    goal_ = HasPath() ? goal : position_;
    return HasPath();
}

// Makes the agent pass obstacles on the same side as the path from `sharedStart`. All clients use the same
// `sharedStart`, so that they show the agent on the same side, although the agent's position differs a little
// between them. If the sides differ, the agent goes to the first turn of the shared path, and follows that
// path from there.
void NavAgent::MatchSideOfSharedPath(const glm::vec3& sharedStart, const glm::vec3& goal) {
    const NavPath sharedPath = NavWorld::Instance().Mesh()->FindPath(sharedStart, goal, areas);
    const bool hasOnlyStart = sharedPath.corners.size() < 2;
    if (hasOnlyStart || PassOnSameSide(path_, sharedPath)) return;
    // Paths with links can't be joined, because NavPath::linksByCorner refers to the corners by their index.
    if (!sharedPath.linksByCorner.empty()) return;

    const glm::vec3& firstTurn = sharedPath.corners[1];
    NavPath pathToTurn = FindPathTo(firstTurn);
    if (pathToTurn.status != NavPath::Complete || !pathToTurn.linksByCorner.empty()) return;
    path_ = JoinAtFirstTurn(std::move(pathToTurn), sharedPath);
}

// A new path touches the walls at its corners. Moves each corner away from its wall by up to
// `cornerClearance`, as far as the path stays free.
void NavAgent::MoveCornersOffWalls() {
    if (cornerClearance <= 0) return;
    const NavMesh& mesh = *NavWorld::Instance().Mesh();  // not null, because UpdatePath() has found a path
    const auto originalCorners = path_.corners;
    // The first and the last corner stay where they are, because the path begins and ends there.
    for (std::size_t i = 1; i + 1 < originalCorners.size(); ++i) {
        if (path_.IsLinkEndpoint(i)) continue;  // agents have to begin and end a jump or climb exactly here
        const glm::vec3& corner = originalCorners[i];
        const glm::vec3& next = originalCorners[i + 1];
        // The original path bends around the wall, so its corners show on which side the wall is.
        const glm::vec3 target = PositionOffWall(mesh, originalCorners[i - 1], corner, next, cornerClearance);
        const glm::vec3& movedPrevious = path_.corners[i - 1];
        path_.corners[i] = FarthestFreePosition(mesh, movedPrevious, corner, next, target);
    }
}

void NavAgent::ResetPath() {
    path_ = {};
    goal_ = position_;
}

float NavAgent::RemainingDistance() const {
    if (nextCorner_ >= path_.corners.size()) return 0;
    float distance = glm::distance(position_, path_.corners[nextCorner_]);
    for (std::size_t i = nextCorner_ + 1; i < path_.corners.size(); ++i)
        distance += glm::distance(path_.corners[i - 1], path_.corners[i]);
    return distance;
}

NavPath NavAgent::FindPathTo(const glm::vec3& goal) const {
    const NavMesh* const mesh = NavWorld::Instance().Mesh();
    return mesh ? mesh->FindPath(position_, goal, areas) : NavPath{};
}

Ref<NavLink> NavAgent::NextLink() const {
    const auto next = path_.linksByCorner.lower_bound(nextCorner_ - 1);
    const auto& links = NavWorld::Instance().links;
    if (next == path_.linksByCorner.end() || next->second >= static_cast<int>(links.size())) return {};
    return links[static_cast<std::size_t>(next->second)];
}

void NavAgent::CompleteLink(const glm::vec3& landing) {
    const glm::vec3 goal = goal_, end = LinkEnd();  // copies, because Warp() removes the path
    if (Warp(landing) || Warp(end)) SetDestination(goal);
}

// ---- the agent's object ----

bool NavAgent::Warp(const glm::vec3& position) {
    const float searchRadius = std::max(height, 2 * radius);
    const auto ground = NearestGround(position, searchRadius);
    if (!ground) return false;
    position_ = goal_ = lastObjectPosition_ = *ground;
    path_ = {};
    velocity = {0, 0, 0};
    if (updatesPosition) MoveObject();
    return true;
}

void NavAgent::MoveObject() {
    Owner().SetPosition(position_);
    lastObjectPosition_ = Owner().WorldPose().position;
}

// If other code has moved the object, the agent continues from there.
void NavAgent::SyncPositionFromObject() {
    const glm::vec3& position = Owner().WorldPose().position;
    if (updatesPosition && position != lastObjectPosition_) position_ = lastObjectPosition_ = position;
}

// Turns the object towards a horizontal direction, as far as turnSpeed allows in `deltaTime` seconds.
void NavAgent::TurnObject(const glm::vec3& direction, float deltaTime) {
    const float angle = ToEuler(Owner().WorldPose().rotation).y;
    const float difference = AngleDifference(angle, glm::degrees(std::atan2(direction.x, direction.z)));
    const float maxTurn = turnSpeed * deltaTime;
    Owner().SetRotation(FromEuler({0, angle + std::clamp(difference, -maxTurn, maxTurn), 0}));
}

// Lets the object follow the agent, which has moved by `offset`. The game can set whether the object turns
// and whether it moves.
void NavAgent::TurnAndMoveObject(const glm::vec3& offset, float deltaTime) {
    constexpr float kMinTurnDistance = 1e-4f;  // a shorter movement has no reliable direction
    const glm::vec3 direction = Horizontal(offset);
    if (updatesRotation && glm::length(direction) > kMinTurnDistance) TurnObject(direction, deltaTime);
    const bool isAwayFromObject = position_ != lastObjectPosition_;
    if (updatesPosition && isAwayFromObject) MoveObject();
}

// ---- moving ----

// Moves the agent along its path for `deltaTime` seconds. If the navigation mesh has changed, finds a new
// path first.
void NavAgent::Advance(float deltaTime) {
    SyncPositionFromObject();
    const NavMesh* const mesh = NavWorld::Instance().Mesh();
    if (!mesh || deltaTime <= 0) return;
    if (IsPathOutdated(*mesh)) Repath();

    const glm::vec3 start = position_;
    FollowPath(*mesh, DistanceThisFrame(deltaTime));
    const glm::vec3 offset = position_ - start;
    velocity = offset / deltaTime;
    TurnAndMoveObject(offset, deltaTime);
}

// Whether the mesh has changed since the path was found. An agent that is crossing a link keeps its path,
// because no path can begin in the middle of a link.
bool NavAgent::IsPathOutdated(const NavMesh& mesh) const {
    const bool isCrossingLink = IsOnLink() && crossesLinks;
    return HasPath() && !isCrossingLink && meshRevision_ != mesh.Revision();
}

bool NavAgent::CanMove() const { return HasPath() && !isStopped && !IsWaitingAtLink(); }

// Returns how fast the agent moves along its path.
float NavAgent::CurrentSpeed() const {
    // Only links also lead up and down.
    const glm::vec3 velocityAlongPath = IsOnLink() ? velocity : Horizontal(velocity);
    // Other code may have set a higher velocity, for example to throw the agent into the air.
    return std::min(glm::length(velocityAlongPath), speed);
}

// Returns how far the agent moves in `deltaTime` seconds. The agent accelerates up to its speed, and brakes
// early enough to stop at its destination.
float NavAgent::DistanceThisFrame(float deltaTime) const {
    const float distanceToStop = RemainingDistance() - stoppingDistance;
    const bool hasDistanceLeft = distanceToStop > 1e-3f;
    if (!CanMove() || !hasDistanceLeft) return 0;

    const float currentSpeed = CurrentSpeed();
    const float targetSpeed = std::min(speed, BrakingSpeed(acceleration, distanceToStop));
    const float maxChange = acceleration * deltaTime;
    const float newSpeed = currentSpeed + std::clamp(targetSpeed - currentSpeed, -maxChange, maxChange);
    return std::min(newSpeed * deltaTime, distanceToStop);
}

// Moves the agent along its path by `distanceLeft`, but not past a link where it has to wait.
void NavAgent::FollowPath(const NavMesh& mesh, float distanceLeft) {
    while (distanceLeft > 1e-5f && nextCorner_ < path_.corners.size() && !IsWaitingAtLink())
        distanceLeft -= IsOnLink() ? CrossLink(distanceLeft) : WalkTowardsNextCorner(mesh, distanceLeft);
}

// Moves the agent straight towards the end of a link, such as a ladder or a jump, where there is no ground.
// Returns how far the agent has moved.
float NavAgent::CrossLink(float maxDistance) {
    const glm::vec3 offset = path_.corners[nextCorner_] - position_;
    const float distanceToEnd = glm::length(offset), step = std::min(maxDistance, distanceToEnd);
    if (distanceToEnd > 1e-4f) position_ += offset * (step / distanceToEnd);
    if (distanceToEnd <= step) ++nextCorner_;
    return step;
}

// Moves the agent along the ground towards the path's next corner. Returns the length of this step, of which
// an obstructed agent covers only a part.
float NavAgent::WalkTowardsNextCorner(const NavMesh& mesh, float maxDistance) {
    const glm::vec3& corner = path_.corners[nextCorner_];
    const float distanceToCorner = glm::length(Horizontal(corner - position_));
    const float step = std::min(maxDistance, distanceToCorner);
    const float coveredFraction = MoveTowards(corner, step, mesh);

    constexpr float kArrivalDistance = 0.01f;
    const bool isCornerWithinStep = distanceToCorner - step <= kArrivalDistance;
    if (isCornerWithinStep) {  // counts as reached, even if the agent was obstructed just before the corner
        isObstructed_ = false;
        ++nextCorner_;
    } else {
        UpdateObstruction(coveredFraction);
    }
    return step;
}

// Finds a new path when something begins to slow the agent, because other agents may have pushed it behind a
// corner. If the agent gets stuck later, it gives up the path's next corner. `coveredFraction` is how much of
// its last step the agent has covered.
void NavAgent::UpdateObstruction(float coveredFraction) {
    const bool wasObstructed = isObstructed_;
    isObstructed_ = coveredFraction <= kSlowedFraction;
    const bool isStuck = coveredFraction <= kStuckFraction;
    if (isObstructed_ && !wasObstructed)
        Repath();
    else if (isStuck)
        ++nextCorner_;
}

// Moves the agent along the ground, by `step` towards the target. Returns which fraction of the step the
// agent has covered: 1 if nothing is in the way.
float NavAgent::MoveTowards(const glm::vec3& target, float step, const NavMesh& mesh) {
    const glm::vec3 start = position_;
    const glm::vec3 offset = Horizontal(target - position_);
    const float distanceToTarget = glm::length(offset);
    if (distanceToTarget > 1e-4f)
        position_ = mesh.MoveAlongSurface(position_, position_ + offset * (step / distanceToTarget));
    constexpr float kMinStep = 1e-4f;  // avoids a division by 0
    return glm::distance(start, position_) / std::max(step, kMinStep);
}

// Pushes the agent away from other agents that it overlaps, but no farther than it can walk in `deltaTime`.
void NavAgent::SeparateFromAgents(float deltaTime) {
    const NavMesh* const mesh = NavWorld::Instance().Mesh();
    if (!mesh || IsOnLink()) return;
    const float maxWalkDistance = speed * deltaTime;
    const glm::vec3 push = SeparationFromAgents(maxWalkDistance);
    const float pushLength = glm::length(push);
    constexpr float kMinPush = 0.001f;
    if (pushLength < kMinPush) return;
    const float possibleFraction = std::min(1.0f, maxWalkDistance / pushLength);
    position_ = mesh->MoveAlongSurface(position_, position_ + push * possibleFraction);
    if (updatesPosition) MoveObject();
}

// Returns the movement that gets this agent out of the agents that it overlaps, with a step to the side if it
// walks towards them. `maxWalkDistance` is how far this agent can walk in the frame; the movement can be
// longer.
glm::vec3 NavAgent::SeparationFromAgents(float maxWalkDistance) const {
    constexpr float kMinOverlap = 0.01f;
    glm::vec3 push(0);
    for (const auto& other : NavWorld::Instance().agents) {
        if (!other || other == this) continue;
        const float overlap = OverlapWith(*other);
        if (overlap <= kMinOverlap) continue;
        const glm::vec3 away = DirectionAwayFrom(*other);
        // If the other agent avoids agents, too, each of the two moves half of the distance.
        push += away * (other->avoidsAgents ? overlap / 2 : overlap);
        const bool isWalkingTowardsOther = IsWalkingInDirection(-away);
        // Steps aside, so that two agents that meet head-on don't block each other.
        if (isWalkingTowardsOther) push += SidestepDirection(away) * (maxWalkDistance * kSidestepFraction);
    }
    return push;
}

// Returns by how many metres two agents overlap. The result is negative if there is a gap between them, and 0
// if they are on different floors.
float NavAgent::OverlapWith(const NavAgent& other) const {
    const glm::vec3 offset = position_ - other.position_;
    // This agent's height is a good enough limit for both, because floors are usually farther apart than any
    // agent is high.
    const bool isOnOtherFloor = std::abs(offset.y) > height;
    return isOnOtherFloor ? 0 : radius + other.radius - glm::length(Horizontal(offset));
}

// Returns the horizontal direction from the other agent to this one. Two agents at the same position have no
// such direction, so the agent that is handled first moves along the x axis. After that their positions
// differ, and the second agent is pushed away from the first as usual.
glm::vec3 NavAgent::DirectionAwayFrom(const NavAgent& other) const {
    constexpr float kMinDistance = 0.01f;
    const glm::vec3 offset = Horizontal(position_ - other.position_);
    const float distance = glm::length(offset);
    return distance > kMinDistance ? offset / distance : glm::vec3(1, 0, 0);
}

bool NavAgent::IsWalkingInDirection(const glm::vec3& direction) const {
    const bool hasNextCorner = nextCorner_ < path_.corners.size();
    return hasNextCorner && glm::dot(path_.corners[nextCorner_] - position_, direction) > 0;
}

}  // namespace engine
