#include "engine/navigation/nav_world.h"

namespace engine {

NavMesh* NavWorld::Mesh() const {
    for (auto ground = grounds.rbegin(); ground != grounds.rend(); ++ground)
        if (*ground && (*ground)->mesh) return (*ground)->mesh.get();
    return nullptr;
}

// Called in each frame: updates the mesh first, and then moves all agents on it.
void NavWorld::Update() {
    if (NavMesh* const mesh = Mesh()) {
        // Using the mesh would block the game until the build has finished, so the agents wait.
        if (mesh->IsBuilding()) return;
        UpdateObstacles(*mesh);
        UpdateLinks(*mesh);
    }
    MoveAgents(static_cast<float>(World::current->clock.deltaTime));
}

// Moves all agents along their paths, and then pushes those apart that avoid others.
void NavWorld::MoveAgents(float deltaTime) {
    // The loops run over copies of the list, because moving an object can activate and deactivate agents.
    for (const auto& agent : std::vector(agents))
        if (agent && agent->IsRunning()) agent->Advance(deltaTime);
    for (const auto& agent : std::vector(agents))
        if (agent && agent->IsRunning() && agent->avoidsAgents) agent->SeparateFromAgents(deltaTime);
}

// Passes the links to the mesh: places where agents jump or climb from one point to another. A link without
// an `end` gets area 0, so that no agent uses it. It can't be left out, because NavPath::linksByCorner holds
// indices of `links`.
void NavWorld::UpdateLinks(NavMesh& mesh) {
    std::vector<NavMesh::Link> meshLinks;
    for (const auto& link : links) {
        NavMesh::Link& added = meshLinks.emplace_back();
        if (link && link->end)
            added = {link->Owner().WorldPose().position, link->end->WorldPose().position, link->area};
        else
            added.area = 0;
    }
    mesh.SetLinks(meshLinks);
}

namespace {

// Returns the axis-aligned box around an obstacle, whose object may be rotated.
Aabb BoundsOf(const NavObstacle& obstacle) {
    const Pose& pose = obstacle.Owner().WorldPose();
    Aabb bounds;
    bounds.min = bounds.max = pose.FromLocal(obstacle.centre);
    const glm::vec3 halfSize = obstacle.size / 2.0f;
    for (const float z : {-1.0f, 1.0f})
        for (const float y : {-1.0f, 1.0f})
            for (const float x : {-1.0f, 1.0f})
                bounds.Include(pose.FromLocal(obstacle.centre + halfSize * glm::vec3(x, y, z)));
    return bounds;
}

}  // namespace

// Cuts the boxes of all obstacles out of the mesh, unless nothing has changed since the last frame.
void NavWorld::UpdateObstacles(NavMesh& mesh) {
    const ObstacleVersion version{&mesh, Transform::GlobalTransformVersion(), obstacles.size()};
    if (version == obstacleVersion_) return;
    obstacleVersion_ = version;
    std::vector<Aabb> boxes;
    for (const auto& obstacle : obstacles)
        if (obstacle) boxes.push_back(BoundsOf(*obstacle));
    mesh.SetObstacles(boxes);
}

}  // namespace engine
