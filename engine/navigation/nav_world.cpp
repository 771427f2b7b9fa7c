#include "engine/navigation/nav_world.h"

#include <utility>

namespace engine {

NavMesh* NavWorld::Mesh() const {
    for (auto ground = grounds.rbegin(); ground != grounds.rend(); ++ground)
        if (*ground && (*ground)->mesh) return (*ground)->mesh.get();
    return nullptr;
}

void NavWorld::Step() {
    NavMesh* const mesh = Mesh();
    if (mesh && mesh->IsBuilding()) return;  // a match doesn't stand still for it
    if (mesh) PlaceObstacles(*mesh), PlaceLinks(*mesh);
    const float seconds = static_cast<float>(World::current->clock.delta);
    for (const auto& agent : std::vector(agents))
        if (agent && agent->IsRunning()) agent->Advance(seconds);
    for (const auto& agent : std::vector(agents))
        if (agent && agent->IsRunning() && agent->avoidsAgents) agent->AvoidAgents(seconds);
}

void NavWorld::PlaceLinks(NavMesh& mesh) {
    std::vector<NavMesh::Link> places;
    for (const auto& link : links)  // each keeps its number
        places.push_back(link && link->end ? NavMesh::Link{link->Owner().Global().position,
                                                           link->end->Global().position, link->area}
                                           : NavMesh::Link{{}, {}, 0});
    mesh.SetLinks(places);
}

void NavWorld::PlaceObstacles(NavMesh& mesh) {
    if (std::exchange(placed_, &mesh) == &mesh && seen_ == Transform::TotalMoveCount() &&
        count_ == obstacles.size())
        return;
    seen_ = Transform::TotalMoveCount();
    count_ = obstacles.size();
    std::vector<Aabb> boxes;
    for (const auto& obstacle : obstacles) {
        if (!obstacle) continue;
        const Pose& pose = obstacle->Owner().Global();
        Aabb box;
        box.low = box.high = pose.FromLocal(obstacle->centre);
        for (int corner = 0; corner < 8; ++corner)
            box.Include(
                pose.FromLocal(obstacle->centre +
                               obstacle->size / 2.0f *
                                   glm::vec3(corner & 1 ? 1 : -1, corner & 2 ? 1 : -1, corner & 4 ? 1 : -1)));
        boxes.push_back(box);
    }
    mesh.SetObstacles(boxes);
}

}  // namespace engine
