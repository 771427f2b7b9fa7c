// Components that describe the walkable ground of a map, and functions that find paths on it.
#pragma once

#include "engine/navigation/nav_mesh.h"
#include "engine/scene/component.h"

namespace engine {

// Holds the navigation mesh of a map. If several are active, the one that was activated last is used.
class NavGround : public Component {
public:
    std::shared_ptr<NavMesh> mesh;

    void OnActivated() override;
    void OnDeactivated() override;

    HAS_FIELDS(NavGround)
};

// Keeps agents out of a box that follows the obstacle's object. Each move rebuilds a part of the mesh, so
// obstacles should rarely move.
class NavObstacle : public Component {
public:
    glm::vec3 centre{0, 0, 0};
    glm::vec3 size{1, 1, 1};

    void OnActivated() override;
    void OnDeactivated() override;

    HAS_FIELDS(NavObstacle)
};

// A ladder or a jump, for example. Lets agents move between the link's object and the object `end`, in both
// directions, although there is no ground between them.
class NavLink : public Component {
public:
    Ref<SceneObject> end;
    NavAreas area = kWalkArea;

    void OnActivated() override;
    void OnDeactivated() override;

    HAS_FIELDS(NavLink)
};

// Without an active NavGround, there are no paths and no nearest ground.
NavPath FindPath(const glm::vec3& from, const glm::vec3& to);
std::optional<glm::vec3> NearestGround(const glm::vec3& point, float radius);
// Moves a point on the ground straight towards `to`, and returns where it ends. The point slides along the
// edges of the ground.
glm::vec3 MoveAlongGround(const glm::vec3& from, const glm::vec3& to);

}  // namespace engine
