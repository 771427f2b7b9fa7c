#include "tools/nav_mesh_builder.h"

#include <cmath>

#include "engine/assets/template.h"
#include "engine/navigation/nav_mesh.h"
#include "engine/physics/collider.h"
#include "engine/render/renderer.h"
#include "engine/scene/world.h"

using namespace engine;

namespace tools {

namespace {

constexpr NavMesh::AgentSettings kPerson{.radius = 1, .height = 3.9f, .stepHeight = 0.8f, .slopeLimit = 46};

// Two triangles a side, clockwise as seen from outside. `low` and `high`: from where to where, as parts of
// its height.
void AddSlice(const BoxCollider& box, float low, float high, std::vector<glm::vec3>& corners,
              std::vector<std::uint32_t>& triangles) {
    static constexpr int kSides[6][4] = {{0, 1, 3, 2}, {4, 6, 7, 5}, {0, 4, 5, 1},
                                         {2, 3, 7, 6}, {0, 2, 6, 4}, {1, 5, 7, 3}};
    const auto first = static_cast<std::uint32_t>(corners.size());
    for (int corner = 0; corner < 8; ++corner) {
        const glm::vec3 side(corner & 1 ? 1 : -1, 2 * (corner & 2 ? high : low) - 1, corner & 4 ? 1 : -1);
        corners.push_back(box.Owner().Global().FromLocal(box.centre + box.size / 2.0f * side));
    }
    for (const auto& side : kSides)
        for (const int at : {0, 2, 1, 0, 3, 2}) triangles.push_back(first + static_cast<unsigned>(side[at]));
}

// In slices too low for anybody: a hollow box would have ground inside.
void AddBox(const BoxCollider& box, std::vector<glm::vec3>& corners, std::vector<std::uint32_t>& triangles) {
    const float height = std::abs(box.size.y * box.Owner().Global().scale.y);
    const int slices = 1 + static_cast<int>(height / (0.8f * kPerson.height));
    for (int i = 0; i < slices; ++i)
        AddSlice(box, static_cast<float>(i) / static_cast<float>(slices),
                 static_cast<float>(i + 1) / static_cast<float>(slices), corners, triangles);
}

// Whatever moves or breaks does more than show, and what comes later is switched off.
bool StandsStill(const SceneObject& object) {
    if (!object.IsLocallyActive()) return false;
    for (Ref<SceneObject> at = object.Parent(); at && at->Parent() && at->Parent()->Parent();
         at = at->Parent()) {
        if (!at->IsLocallyActive()) return false;
        for (const auto& component : at->Components())
            if (!dynamic_cast<const MeshRenderer*>(component.get())) return false;
    }
    return true;
}

}  // namespace

std::vector<Wall> WallsOf(std::string_view scene) {
    constexpr int kSolid = 1;
    World world([](const std::string&) {});
    world.layers[kSolid] = "WorldModel";
    const auto read = Template::Read(scene);
    std::vector<Wall> walls;
    for (const auto& box : read->root->FindAllInDescendants<BoxCollider>()) {
        if (!box->fixed || box->trigger || box->Owner().layer != kSolid || !StandsStill(box->Owner()))
            continue;
        const auto& pose = box->Owner().Global();
        walls.push_back(
            {pose.FromLocal(box->centre), glm::abs(box->size * pose.scale) / 2.0f, pose.rotation});
    }
    return walls;
}

std::string BuildNavMesh(std::string_view scene) {
    World world([](const std::string&) {});  // how the scene looks doesn't matter, and isn't there yet
    constexpr int kSolid = 1;
    world.layers[kSolid] = "Character_Collider";
    const auto read = Template::Read(scene);
    std::vector<glm::vec3> corners;
    std::vector<std::uint32_t> triangles;
    for (const auto& box : read->root->FindAllInDescendants<BoxCollider>())
        if (box->fixed && !box->trigger && box->Owner().layer == kSolid) AddBox(*box, corners, triangles);
    return NavMesh::Build(std::move(corners), std::move(triangles), kPerson)->Write();
}

Aabb ReachOf(std::string_view ground, const glm::vec3& start) {
    constexpr int kFar = 200, kDeep = 40, kStep = 4;
    const auto mesh = NavMesh::Read(ground);
    Aabb reach{start, start};
    for (int x = -kFar; x <= kFar; x += kStep)
        for (int z = -kFar; z <= kFar; z += kStep) {
            bool isInside = false;
            for (int y = -kDeep; y <= kDeep; y += kStep) {
                const auto place = mesh->Nearest({x, y, z}, kStep);
                if (!place) continue;
                isInside = isInside || mesh->FindPath(start, *place).status == NavPath::Complete;
                if (isInside) reach.Include(*place);
            }
        }
    return reach;
}

}  // namespace tools
