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

// An agent that covers less than this fraction of its step is blocked.
constexpr float kBlockedProgress = 0.6f;
// An agent that covers less than this fraction of its step can't get any nearer to the corner.
constexpr float kStuckProgress = 0.25f;
// The speed at which agents step aside for each other, as a fraction of their walking speed.
constexpr float kSidestepSpeed = 0.7f;

glm::vec3 Horizontal(const glm::vec3& v) { return {v.x, 0, v.z}; }

// Returns how far a path's corner can move away from the wall that the path goes around there: by up to
// `maxClearance`, but not beyond the middle of a narrow passage.
glm::vec3 WidestCorner(const NavMesh& mesh, const glm::vec3& previous, const glm::vec3& corner,
                       const glm::vec3& next, float maxClearance) {
    const glm::vec3 fromPrevious = Horizontal(corner - previous);
    const glm::vec3 fromNext = Horizontal(corner - next);
    const float clearance =
        std::min({maxClearance, glm::length(fromPrevious) / 2, glm::length(fromNext) / 2});
    // The path bends around the wall, so the directions from both neighbours add up to the one away from it.
    const glm::vec3 offset = clearance * Normalised(Normalised(fromPrevious) + Normalised(fromNext));
    // Twice the offset finds the opposite wall of a narrow passage. Its middle is half of the way there.
    return (corner + mesh.MoveAlongSurface(corner, corner + 2.0f * offset)) / 2.0f;
}

}  // namespace

void NavAgent::OnActivated() {
    NavWorld::Instance().Add(NavWorld::Instance().agents, this);
    position_ = goal_ = lastObjectPosition_ = Owner().Global().position;
    path_ = {};
}

void NavAgent::OnDeactivated() {
    std::erase(NavWorld::Instance().agents, this);
    velocity = {0, 0, 0};
}

// ---- paths ----

bool NavAgent::SetDestination(const glm::vec3& goal) {
    if (!UpdatePath(goal)) return false;
    WidenCorners();
    return true;
}

bool NavAgent::SetDestination(const glm::vec3& goal, const glm::vec3& start) {
    if (!UpdatePath(goal)) return false;
    PassObstaclesLikePathFrom(start, goal);
    WidenCorners();
    return true;
}

// Finds a path to the goal, and returns false if there is none.
bool NavAgent::UpdatePath(const glm::vec3& goal) {
    FollowObject();
    const NavMesh* const mesh = NavWorld::Instance().Mesh();
    path_ = FindPathTo(goal);
    nextCorner_ = 1;
    meshVersion_ = mesh ? mesh->ChangeCount() : 0;
    goal_ = HasPath() ? goal : position_;
    return HasPath();
}

// If the path from `start` (the reference) passes an obstacle on another side than the agent's path, the
// agent goes to the first corner of the reference and follows it from there. This way, all clients show the
// agent on the same side, although its position differs a little between them.
void NavAgent::PassObstaclesLikePathFrom(const glm::vec3& start, const glm::vec3& goal) {
    const NavPath reference = NavWorld::Instance().Mesh()->FindPath(start, goal, areas);
    const auto passesFirstCornerOf = [](const NavPath& other, const NavPath& path) {
        return other.corners.size() < 2 || std::ranges::count(path.corners, other.corners[1]) > 0;
    };
    const bool isSameSide = passesFirstCornerOf(path_, reference) || passesFirstCornerOf(reference, path_);
    if (isSameSide || !reference.links.empty()) return;

    NavPath path = FindPathTo(reference.corners[1]);
    if (path.status != NavPath::Complete || !path.links.empty()) return;
    // The path already ends at the reference's corner 1, so the corners after it are appended.
    path.status = reference.status;
    path.corners.insert(path.corners.end(), reference.corners.begin() + 2, reference.corners.end());
    path_ = std::move(path);
}

// Paths touch the corners that they go around. This moves each corner of the path away from the wall by up to
// cornerClearance, but not beyond the middle of a narrow passage, and only if the path stays free.
void NavAgent::WidenCorners() {
    if (cornerClearance <= 0) return;
    const NavMesh* const mesh = NavWorld::Instance().Mesh();
    const auto corners = path_.corners;  // a copy, because the loop moves the corners of path_
    for (std::size_t i = 1; i + 1 < corners.size(); ++i) {
        const bool isLinkEnd = path_.links.contains(i) || path_.links.contains(i - 1);
        if (isLinkEnd) continue;
        const glm::vec3 &corner = corners[i], &next = corners[i + 1];
        const glm::vec3 widest = WidestCorner(*mesh, corners[i - 1], corner, next, cornerClearance);
        for (const float fraction : {1.0f, 0.5f}) {  // if the whole distance isn't free, half of it may be
            const glm::vec3 widened = mesh->MoveAlongSurface(corner, corner + fraction * (widest - corner));
            const bool isFree =
                mesh->HasStraightPath(path_.corners[i - 1], widened) && mesh->HasStraightPath(widened, next);
            if (!isFree) continue;
            path_.corners[i] = widened;
            break;
        }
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
    const auto next = path_.links.lower_bound(nextCorner_ - 1);
    const auto& links = NavWorld::Instance().links;
    if (next == path_.links.end() || next->second >= static_cast<int>(links.size())) return {};
    return links[static_cast<std::size_t>(next->second)];
}

void NavAgent::CompleteLink(const glm::vec3& landing) {
    const glm::vec3 goal = goal_, end = LinkEnd();
    if (Warp(landing) || Warp(end)) SetDestination(goal);
}

// ---- the agent's object ----

bool NavAgent::Warp(const glm::vec3& position) {
    const auto ground = NearestGround(position, std::max(height, 2 * radius));
    if (!ground) return false;
    position_ = goal_ = lastObjectPosition_ = *ground;
    path_ = {};
    velocity = {0, 0, 0};
    if (updatesPosition) MoveObject();
    return true;
}

void NavAgent::MoveObject() {
    Owner().SetPosition(position_);
    lastObjectPosition_ = Owner().Global().position;
}

// If other code has moved the object, the agent continues from there.
void NavAgent::FollowObject() {
    const glm::vec3& position = Owner().Global().position;
    if (updatesPosition && position != lastObjectPosition_) position_ = lastObjectPosition_ = position;
}

// Turns the object towards a horizontal direction, as far as turnSpeed allows in this many seconds.
void NavAgent::TurnObject(const glm::vec3& direction, float seconds) {
    const float angle = ToEuler(Owner().Global().rotation).y;
    const float difference = AngleDifference(angle, glm::degrees(std::atan2(direction.x, direction.z)));
    const float maxTurn = turnSpeed * seconds;
    Owner().SetRotation(FromEuler({0, angle + std::clamp(difference, -maxTurn, maxTurn), 0}));
}

// ---- moving ----

// Moves the agent along its path for this many seconds. If the navigation mesh has changed, it finds a new
// path first.
void NavAgent::Advance(float seconds) {
    const NavMesh* const mesh = NavWorld::Instance().Mesh();
    FollowObject();
    if (!mesh || seconds <= 0) return;
    const bool isCrossingLink = crossesLinks && IsOnLink();
    const bool hasMeshChanged = meshVersion_ != mesh->ChangeCount();
    if (HasPath() && hasMeshChanged && !isCrossingLink) SetDestination(goal_);

    const glm::vec3 start = position_;
    FollowPath(*mesh, StepLength(seconds));
    const glm::vec3 offset = position_ - start;
    velocity = offset / seconds;

    const glm::vec3 direction = Horizontal(offset);
    if (updatesRotation && glm::length(direction) > 1e-4f) TurnObject(direction, seconds);
    if (updatesPosition && position_ != lastObjectPosition_) MoveObject();
}

// Returns how far the agent moves in this many seconds. It accelerates, and brakes in time before its
// destination.
float NavAgent::StepLength(float seconds) const {
    const float remaining = RemainingDistance() - stoppingDistance;
    const bool isWaitingAtLink = IsOnLink() && !crossesLinks;
    if (!HasPath() || isStopped || !(remaining > 1e-3f) || isWaitingAtLink) return 0;

    // An agent that was thrown into the air or aside doesn't continue at that speed.
    const float currentSpeed = std::min(glm::length(IsOnLink() ? velocity : Horizontal(velocity)), speed);
    // An agent with a speed of sqrt(2 * acceleration * distance) can still stop within that distance.
    constexpr float kMinBrakingSpeed = 0.01f;  // is added, so that the agent doesn't stop before it arrives
    const float brakingSpeed = std::sqrt(2 * acceleration * remaining) + kMinBrakingSpeed;
    const float targetSpeed = std::min(speed, brakingSpeed);
    const float maxChange = acceleration * seconds;
    const float newSpeed = currentSpeed + std::clamp(targetSpeed - currentSpeed, -maxChange, maxChange);
    return std::min(newSpeed * seconds, remaining);
}

// Moves the agent by the distance, from corner to corner. Where a link begins, a place to jump or climb, an
// agent that doesn't cross links itself waits for CompleteLink().
void NavAgent::FollowPath(const NavMesh& mesh, float distance) {
    while (distance > 1e-5f && nextCorner_ < path_.corners.size()) {
        if (!IsOnLink()) {
            const bool canContinue = WalkToNextCorner(mesh, distance);
            if (!canContinue) return;
        } else if (crossesLinks) {
            CrossLink(distance);
        } else {
            return;
        }
    }
}

// Moves the agent straight to the link's end, without regard to the ground. Reduces
// `distance` by what it covers.
void NavAgent::CrossLink(float& distance) {
    const glm::vec3 offset = path_.corners[nextCorner_] - position_;
    const float remaining = glm::length(offset), step = std::min(distance, remaining);
    if (remaining > 1e-4f) position_ += offset * (step / remaining);
    distance -= step;
    if (remaining <= step) ++nextCorner_;
}

// Moves the agent along the ground, and reduces `distance` by what it covers. Returns false if the agent
// can't move any farther in this step.
bool NavAgent::WalkToNextCorner(const NavMesh& mesh, float& distance) {
    const glm::vec3 offset = Horizontal(path_.corners[nextCorner_] - position_);
    const float remaining = glm::length(offset), step = std::min(distance, remaining);
    const glm::vec3 start = position_;
    if (remaining > 1e-4f)
        position_ = mesh.MoveAlongSurface(position_, position_ + offset * (step / remaining));
    distance -= step;

    constexpr float kArrivalDistance = 0.01f, kMinStep = 1e-4f;
    const bool hasArrived = remaining - step <= kArrivalDistance;
    // The fraction of the step that the agent has covered: 1 if nothing is in the way.
    const float progress = glm::distance(start, position_) / std::max(step, kMinStep);
    const bool wasBlocked = isBlocked_;
    isBlocked_ = !hasArrived && !(progress > kBlockedProgress);
    const bool hasJustBeenBlocked = isBlocked_ && !wasBlocked;
    if (hasJustBeenBlocked) {
        // Other agents may have pushed this one behind a corner, so it needs another path.
        SetDestination(goal_);
        return false;
    }
    const bool isApproaching = !hasArrived && progress > kStuckProgress;
    if (isApproaching) return false;
    ++nextCorner_;  // the agent has reached the corner, or can't get any nearer
    return true;
}

// Pushes the agent out of others that it overlaps, but not faster than it can walk in this many seconds. If
// both avoid each other, each moves half of the distance. An agent that walks also moves to one side;
// otherwise two agents that meet head-on would block each other for ever.
void NavAgent::AvoidAgents(float seconds) {
    const NavMesh* const mesh = NavWorld::Instance().Mesh();
    if (!mesh || IsOnLink()) return;
    constexpr float kMinOverlap = 0.01f, kMinDistance = 0.01f, kMinPush = 0.001f;
    glm::vec3 push(0);  // by all agents together
    for (const auto& other : NavWorld::Instance().agents) {
        if (!other || other == this) continue;
        const glm::vec3 offset = position_ - other->position_;
        if (std::abs(offset.y) > height) continue;
        const float distance = glm::length(Horizontal(offset));
        const float overlap = radius + other->radius - distance;
        const bool isFarEnough = overlap <= kMinOverlap;
        if (isFarEnough) continue;
        // Two agents at the same position have no direction away from each other, so any will do.
        const glm::vec3 away = distance > kMinDistance ? Horizontal(offset) / distance : glm::vec3(1, 0, 0);
        push += away * (other->avoidsAgents ? overlap / 2 : overlap);
        const bool isInTheWay =
            nextCorner_ < path_.corners.size() && glm::dot(path_.corners[nextCorner_] - position_, away) < 0;
        if (!isInTheWay) continue;
        const glm::vec3 sideways(away.z, 0, -away.x);
        push += sideways * (speed * seconds * kSidestepSpeed);
    }
    const float length = glm::length(push);
    if (length < kMinPush) return;
    const float maxLength = speed * seconds;
    const float fraction = std::min(1.0f, maxLength / length);
    position_ = mesh->MoveAlongSurface(position_, position_ + push * fraction);
    if (updatesPosition) MoveObject();
}

}  // namespace engine
