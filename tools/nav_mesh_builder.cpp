#include "tools/nav_mesh_builder.h"

#include <algorithm>
#include <cmath>

#include "engine/assets/template.h"
#include "engine/navigation/nav_mesh.h"
#include "engine/physics/collider.h"
#include "engine/render/renderer.h"
#include "engine/scene/world.h"

using namespace engine;

namespace tools {

namespace {

// The size of a player, in the map's units, and the steepest slope that players can walk up, in degrees.
constexpr NavMesh::AgentSettings kPlayer{.radius = 1, .height = 3.9f, .stepHeight = 0.8f, .slopeLimit = 46};

struct Triangles {
    std::vector<glm::vec3> vertices;
    std::vector<std::uint32_t> indices;
};

// Adds the six faces of a horizontal slice of a box. AddBox() divides high boxes into slices, because the
// navigation mesh would otherwise have a floor inside them. The slice's bottom and top are given as fractions
// of the box's height. The vertices of each triangle are clockwise as seen from outside.
void AddSlice(const BoxCollider& box, float bottom, float top, Triangles& triangles) {
    // The four corners of each face: first the two faces at the ends of the z axis, then those of y and x. In
    // a corner's index, bits 0, 1 and 2 are set if the corner is at the upper end of the x, y or z axis. So
    // corner 3 has the largest x and y, and the smallest z.
    static constexpr int kFaces[6][4] = {{0, 1, 3, 2}, {4, 6, 7, 5}, {0, 4, 5, 1},
                                         {2, 3, 7, 6}, {0, 2, 6, 4}, {1, 5, 7, 3}};
    const Pose& boxPose = box.Owner().Global();
    const auto firstVertex = static_cast<std::uint32_t>(triangles.vertices.size());
    for (int corner = 0; corner < 8; ++corner) {
        const float height = corner & 2 ? top : bottom;
        // From -1 to 1 on each axis, for a box of any size.
        const glm::vec3 cornerInUnitBox(corner & 1 ? 1 : -1, 2 * height - 1, corner & 4 ? 1 : -1);
        const glm::vec3 localPosition = box.centre + box.size / 2.0f * cornerInUnitBox;
        triangles.vertices.push_back(boxPose.FromLocal(localPosition));
    }
    constexpr int kTwoTriangles[] = {0, 2, 1, 0, 3, 2};  // indices in a face's list of corners
    for (const auto& face : kFaces)
        for (const int i : kTwoTriangles)
            triangles.indices.push_back(firstVertex + static_cast<unsigned>(face[i]));
}

// Adds a box in slices that are too low for a player to stand in. Otherwise the navigation mesh would have a
// floor inside the box.
void AddBox(const BoxCollider& box, Triangles& triangles) {
    const float height = std::abs(box.size.y * box.Owner().Global().scale.y);
    const float maxSliceHeight = 0.8f * kPlayer.height;
    const int slices = 1 + static_cast<int>(height / maxSliceHeight);
    for (int i = 0; i < slices; ++i) {
        const float bottom = static_cast<float>(i) / static_cast<float>(slices);
        const float top = static_cast<float>(i + 1) / static_cast<float>(slices);
        AddSlice(box, bottom, top, triangles);
    }
}

bool HasOnlyMeshes(const SceneObject& object) {
    return std::ranges::all_of(object.Components(), [](const auto& component) {
        return dynamic_cast<const MeshRenderer*>(component.get()) != nullptr;
    });
}

// Returns whether an object can't move, break or appear later. Parents of movable and breakable objects have
// components besides meshes, which move or break them, and objects that appear later are switched off at
// first. The two outermost objects hold the whole map, so they aren't checked.
bool IsStatic(const SceneObject& object) {
    if (!object.IsLocallyActive()) return false;
    for (Ref<SceneObject> parent = object.Parent(); parent && parent->Parent() && parent->Parent()->Parent();
         parent = parent->Parent())
        if (!parent->IsLocallyActive() || !HasOnlyMeshes(*parent)) return false;
    return true;
}

// Reads a scene, and calls a function for each fixed box on one of its layers. The packer can't load the
// game's own components and the scene's assets. The boxes don't need them, so the errors aren't logged.
template <class Function>
void ForEachFixedBox(std::string_view scene, const char* layerName, Function&& function) {
    constexpr int kLayer = 1;  // any free number
    World world([](const std::string&) {});
    world.layers[kLayer] = layerName;
    const auto content = Template::Read(scene);
    for (const auto& box : content->root->FindAllInDescendants<BoxCollider>())
        if (box->isStatic && !box->isTrigger && box->Owner().layer == kLayer) function(*box);
}

}  // namespace

std::vector<Wall> FindWalls(std::string_view scene) {
    std::vector<Wall> walls;
    ForEachFixedBox(scene, "WorldModel", [&](const BoxCollider& box) {
        if (!IsStatic(box.Owner())) return;
        const Pose& pose = box.Owner().Global();
        const glm::vec3 halfSize = glm::abs(box.size * pose.scale) / 2.0f;
        walls.push_back({pose.FromLocal(box.centre), halfSize, pose.rotation});
    });
    return walls;
}

std::string BuildNavMesh(std::string_view scene) {
    Triangles triangles;
    ForEachFixedBox(scene, "Character_Collider", [&](const BoxCollider& box) { AddBox(box, triangles); });
    return NavMesh::Build(std::move(triangles.vertices), std::move(triangles.indices), kPlayer)->Write();
}

// Returns the bounds of everything that players can reach, by which the servers recognise impossible
// positions. Tries points on a grid, in columns from the bottom to the top. As soon as a point can be
// reached, all points above it count as well, because the mesh doesn't contain the ladders to higher floors.
Aabb FindReachableBounds(std::string_view navMesh, const glm::vec3& start) {
    constexpr int kMaxDistance = 200, kMaxHeight = 40, kStep = 4;
    const auto mesh = NavMesh::Read(navMesh);
    Aabb bounds{start, start};
    for (int x = -kMaxDistance; x <= kMaxDistance; x += kStep)
        for (int z = -kMaxDistance; z <= kMaxDistance; z += kStep) {
            bool isReachable = false;
            for (int y = -kMaxHeight; y <= kMaxHeight; y += kStep) {
                const auto point = mesh->NearestPoint({x, y, z}, kStep);
                if (!point) continue;
                if (!isReachable) isReachable = mesh->FindPath(start, *point).status == NavPath::Complete;
                if (isReachable) bounds.Include(*point);
            }
        }
    return bounds;
}

}  // namespace tools
