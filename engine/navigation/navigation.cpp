#include "engine/navigation/navigation.h"

#include "engine/navigation/nav_agent.h"
#include "engine/navigation/nav_world.h"
#include "engine/scene/class_info.h"

namespace engine {

FIELDS(NavGround, void, mesh)
FIELDS(NavObstacle, void, centre, size)
FIELDS(NavLink, void, end, area)
REGISTER_COMPONENT(NavGround)
REGISTER_COMPONENT(NavObstacle)
REGISTER_COMPONENT(NavLink)

// Agents walk on the mesh of the ground that was activated last. All active obstacles and links change it.
void NavGround::OnActivated() { NavWorld::Instance().Add(*this); }
void NavGround::OnDeactivated() { NavWorld::Instance().Remove(*this); }

void NavObstacle::OnActivated() { NavWorld::Instance().Add(*this); }
void NavObstacle::OnDeactivated() { NavWorld::Instance().Remove(*this); }

void NavLink::OnActivated() { NavWorld::Instance().Add(*this); }
void NavLink::OnDeactivated() { NavWorld::Instance().Remove(*this); }

// Returns the path on the map's navigation mesh, or an empty one if the map has no mesh.
NavPath FindPath(const glm::vec3& from, const glm::vec3& to) {
    const NavMesh* const mesh = NavWorld::Instance().Mesh();
    return mesh ? mesh->FindPath(from, to) : NavPath{};
}

std::optional<glm::vec3> NearestGround(const glm::vec3& point, float radius) {
    const NavMesh* const mesh = NavWorld::Instance().Mesh();
    return mesh ? mesh->NearestPoint(point, radius) : std::nullopt;
}

glm::vec3 MoveAlongGround(const glm::vec3& from, const glm::vec3& to) {
    const NavMesh* const mesh = NavWorld::Instance().Mesh();
    return mesh ? mesh->MoveAlongSurface(from, to) : from;
}

}  // namespace engine
