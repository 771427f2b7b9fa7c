#include "engine/navigation/navigation.h"

#include "engine/navigation/nav_agent.h"
#include "engine/navigation/walkers.h"
#include "engine/scene/class_info.h"

namespace engine {

FIELDS(NavGround, void, mesh)
FIELDS(NavObstacle, void, centre, size)
FIELDS(NavLink, void, end, area)
REGISTER_COMPONENT(NavGround)
REGISTER_COMPONENT(NavObstacle)
REGISTER_COMPONENT(NavLink)

void NavGround::OnSwitchedOn() { Walkers::Now().Add(Walkers::Now().grounds, this); }
void NavGround::OnSwitchedOff() { std::erase(Walkers::Now().grounds, this); }

void NavObstacle::OnSwitchedOn() { Walkers::Now().Add(Walkers::Now().obstacles, this); }
void NavObstacle::OnSwitchedOff() { std::erase(Walkers::Now().obstacles, this); }

void NavLink::OnSwitchedOn() { Walkers::Now().Add(Walkers::Now().links, this); }
void NavLink::OnSwitchedOff() { std::erase(Walkers::Now().links, this); }

NavPath FindPath(const glm::vec3& from, const glm::vec3& to) {
    const NavMesh* const mesh = Walkers::Now().Mesh();
    return mesh ? mesh->FindPath(from, to) : NavPath{};
}

std::optional<glm::vec3> NearestGround(const glm::vec3& point, float radius) {
    const NavMesh* const mesh = Walkers::Now().Mesh();
    return mesh ? mesh->Nearest(point, radius) : std::nullopt;
}

glm::vec3 WalkStraight(const glm::vec3& from, const glm::vec3& to) {
    const NavMesh* const mesh = Walkers::Now().Mesh();
    return mesh ? mesh->Walk(from, to) : from;
}

}  // namespace engine
