// The ground that agents walk on, and questions about it.
#pragma once

#include "engine/navigation/nav_mesh.h"
#include "engine/scene/component.h"

namespace engine {

// Stands in a map and holds its mesh. The one switched on last counts.
class NavGround : public Component {
public:
    std::shared_ptr<NavMesh> mesh;

    void OnActivated() override;
    void OnDeactivated() override;

    HAS_FIELDS(NavGround)
};

// Keeps walkers out of a box. Follows its object; one that moves all the time is dear.
class NavObstacle : public Component {
public:
    glm::vec3 centre{0, 0, 0};
    glm::vec3 size{1, 1, 1};

    void OnActivated() override;
    void OnDeactivated() override;

    HAS_FIELDS(NavObstacle)
};

// Leads from its object to another one, and back, where the ground doesn't.
class NavLink : public Component {
public:
    Ref<SceneObject> end;
    NavAreas area = kPlainGround;

    void OnActivated() override;
    void OnDeactivated() override;

    HAS_FIELDS(NavLink)
};

// Without a ground there are no paths and no nearest point.
NavPath FindPath(const glm::vec3& from, const glm::vec3& to);
std::optional<glm::vec3> NearestGround(const glm::vec3& point, float radius);
// Where one arrives who walks straight, from a place on the ground, and slides along its edges.
glm::vec3 MoveAlongGround(const glm::vec3& from, const glm::vec3& to);

}  // namespace engine
