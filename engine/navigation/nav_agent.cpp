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
       stopped, updatesPosition, updatesRotation, avoidsAgents, areas, crossesLinks)
REGISTER_COMPONENT(NavAgent)

void NavAgent::OnActivated() {
    NavWorld::Instance().Add(NavWorld::Instance().agents, this);
    position_ = goal_ = lastSetPosition_ = Owner().Global().position;
    path_ = {};
}

void NavAgent::OnDeactivated() {
    std::erase(NavWorld::Instance().agents, this);
    velocity = {0, 0, 0};
}

bool NavAgent::SetDestination(const glm::vec3& goal) {
    if (!Plan(goal)) return false;
    WidenCorners();
    return true;
}

bool NavAgent::Plan(const glm::vec3& goal) {
    SyncPosition();
    const NavMesh* const mesh = NavWorld::Instance().Mesh();
    path_ = PathTo(goal);
    next_ = 1;
    pathMeshVersion_ = mesh ? mesh->ChangeCount() : 0;
    goal_ = HasPath() ? goal : position_;
    return HasPath();
}

bool NavAgent::SetDestination(const glm::vec3& goal, const glm::vec3& start) {
    if (!Plan(goal)) return false;
    TakeSideFrom(start, goal);
    WidenCorners();
    return true;
}

void NavAgent::TakeSideFrom(const glm::vec3& start, const glm::vec3& goal) {
    const NavPath known = NavWorld::Instance().Mesh()->FindPath(start, goal, areas);
    const auto leadsTo = [](const NavPath& path, const NavPath& other) {
        return other.corners.size() < 2 || std::ranges::count(path.corners, other.corners[1]) > 0;
    };
    if (leadsTo(known, path_) || leadsTo(path_, known) || !known.links.empty()) return;
    NavPath joined = PathTo(known.corners[1]);
    if (joined.status != NavPath::Complete || !joined.links.empty()) return;
    joined.status = known.status;
    joined.corners.insert(joined.corners.end(), known.corners.begin() + 2, known.corners.end());
    path_ = std::move(joined);
}

// A path leads close round corners. Where nothing else stands in the way it makes a wider turn there, in
// narrow places through their middle.
void NavAgent::WidenCorners() {
    if (cornerClearance <= 0) return;
    const NavMesh* const mesh = NavWorld::Instance().Mesh();
    const auto corners = path_.corners;
    const auto flat = [](const glm::vec3& way) { return glm::vec3(way.x, 0, way.z); };
    for (std::size_t i = 1; i + 1 < corners.size(); ++i) {
        if (path_.links.contains(i) || path_.links.contains(i - 1)) continue;
        const glm::vec3 &corner = corners[i], &next = corners[i + 1];
        const glm::vec3 here = flat(corner - corners[i - 1]), back = flat(corner - next);
        const float wide = std::min({cornerClearance, glm::length(here) / 2, glm::length(back) / 2});
        const glm::vec3 off = wide * Normalised(Normalised(here) + Normalised(back));
        const glm::vec3 middle = (corner + mesh->MoveAlongSurface(corner, corner + 2.0f * off)) / 2.0f;
        for (const float part : {1.0f, 0.5f}) {
            const glm::vec3 place = mesh->MoveAlongSurface(corner, corner + part * (middle - corner));
            if (!mesh->HasStraightPath(path_.corners[i - 1], place) || !mesh->HasStraightPath(place, next))
                continue;
            path_.corners[i] = place;
            break;
        }
    }
}

void NavAgent::ResetPath() {
    path_ = {};
    goal_ = position_;
}

float NavAgent::RemainingDistance() const {
    if (next_ >= path_.corners.size()) return 0;
    float distance = glm::distance(position_, path_.corners[next_]);
    for (std::size_t i = next_ + 1; i < path_.corners.size(); ++i)
        distance += glm::distance(path_.corners[i - 1], path_.corners[i]);
    return distance;
}

bool NavAgent::Warp(const glm::vec3& position) {
    const auto ground = NearestGround(position, std::max(height, 2 * radius));
    if (!ground) return false;
    position_ = goal_ = lastSetPosition_ = *ground;
    path_ = {};
    velocity = {0, 0, 0};
    if (updatesPosition) Owner().SetPosition(position_), lastSetPosition_ = Owner().Global().position;
    return true;
}

NavPath NavAgent::PathTo(const glm::vec3& goal) const {
    const NavMesh* const mesh = NavWorld::Instance().Mesh();
    return mesh ? mesh->FindPath(position_, goal, areas) : NavPath{};
}

Ref<NavLink> NavAgent::NextLink() const {
    const auto next = path_.links.lower_bound(next_ - 1);
    const auto& links = NavWorld::Instance().links;
    if (next == path_.links.end() || next->second >= static_cast<int>(links.size())) return {};
    return links[static_cast<std::size_t>(next->second)];
}

void NavAgent::CompleteLink(const glm::vec3& landing) {
    const glm::vec3 goal = goal_, end = LinkEnd();
    if (Warp(landing) || Warp(end)) SetDestination(goal);
}

// Where somebody else put its object, there it is.
void NavAgent::SyncPosition() {
    const glm::vec3& position = Owner().Global().position;
    if (updatesPosition && position != lastSetPosition_) position_ = lastSetPosition_ = position;
}

void NavAgent::Advance(float seconds) {
    const NavMesh* const mesh = NavWorld::Instance().Mesh();
    SyncPosition();
    if (!mesh || seconds <= 0) return;
    if (HasPath() && pathMeshVersion_ != mesh->ChangeCount() && !(crossesLinks && OnLink()))
        SetDestination(goal_);

    const float rest = RemainingDistance() - stoppingDistance;
    const bool walks = HasPath() && !stopped && rest > 1e-3f && (crossesLinks || !OnLink());
    const glm::vec3 before = position_;
    float way = 0;
    if (walks) {
        // What threw it aside is no speed of its own.
        const float pace =
            std::min(glm::length(OnLink() ? velocity : glm::vec3(velocity.x, 0, velocity.z)), speed);
        const float wanted = std::min(speed, std::sqrt(2 * acceleration * rest) + 0.01f);  // brakes in time
        const float change = acceleration * seconds;
        way = std::min((pace + std::clamp(wanted - pace, -change, change)) * seconds, rest);
    }
    while (way > 1e-5f && next_ < path_.corners.size() && (crossesLinks || !OnLink())) {
        glm::vec3 ahead = path_.corners[next_] - position_;
        if (OnLink()) {  // straight over, whatever lies below
            const float distance = glm::length(ahead), stride = std::min(way, distance);
            if (distance > 1e-4f) position_ += ahead * (stride / distance);
            way -= stride;
            if (distance <= stride) ++next_;
            continue;
        }
        ahead.y = 0;
        const float distance = glm::length(ahead);
        const glm::vec3 start = position_;
        const float stride = std::min(way, distance);
        if (distance > 1e-4f)
            position_ = mesh->MoveAlongSurface(position_, position_ + ahead * (stride / distance));
        way -= stride;
        const bool isThere = distance - stride <= 0.01f;
        const float walked = glm::distance(start, position_) / std::max(stride, 1e-4f);
        if (isThere || walked > 0.6f) {
            blocked_ = false;
        } else if (!std::exchange(blocked_, true)) {  // others have pushed it off its way
            SetDestination(glm::vec3(goal_));
            break;
        }
        if (!isThere && walked > 0.25f) break;
        ++next_;  // reached, or as near as one gets
    }
    glm::vec3 gone = position_ - before;
    velocity = gone / seconds;
    gone.y = 0;

    SceneObject& object = Owner();
    if (updatesRotation && glm::length(gone) > 1e-4f) {
        const float now = ToEuler(object.Global().rotation).y;
        const float turn = AngleDifference(now, glm::degrees(std::atan2(gone.x, gone.z)));
        object.SetRotation(
            FromEuler({0, now + std::clamp(turn, -turnSpeed * seconds, turnSpeed * seconds), 0}));
    }
    if (updatesPosition && position_ != lastSetPosition_) {
        object.SetPosition(position_);
        lastSetPosition_ = object.Global().position;
    }
}

// Of two that avoid each other each does half of it. Who walks also keeps to one side: two who meet head-on
// would otherwise stand there for ever.
void NavAgent::AvoidAgents(float seconds) {
    const NavMesh* const mesh = NavWorld::Instance().Mesh();
    if (!mesh || OnLink()) return;
    glm::vec3 way(0);
    for (const auto& other : NavWorld::Instance().agents) {
        if (!other || other == this) continue;
        glm::vec3 apart = position_ - other->position_;
        if (std::abs(apart.y) > height) continue;
        apart.y = 0;
        const float distance = glm::length(apart), missing = radius + other->radius - distance;
        if (missing <= 0.01f) continue;
        const glm::vec3 off = distance > 0.01f ? apart / distance : glm::vec3(1, 0, 0);
        way += off * (other->avoidsAgents ? missing / 2 : missing);
        const bool isAhead =
            next_ < path_.corners.size() && glm::dot(path_.corners[next_] - position_, off) < 0;
        if (isAhead) way += glm::vec3(off.z, 0, -off.x) * (speed * seconds * 0.7f);
    }
    const float length = glm::length(way);
    if (length < 0.001f) return;
    position_ = mesh->MoveAlongSurface(position_, position_ + way * std::min(1.0f, speed * seconds / length));
    if (updatesPosition) Owner().SetPosition(position_), lastSetPosition_ = Owner().Global().position;
}

}  // namespace engine
