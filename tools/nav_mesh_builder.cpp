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

struct TriangleMesh {
    std::vector<glm::vec3> vertices;
    std::vector<std::uint32_t> indices;
};

// Returns the world's position of a point in a box. The point's coordinates go from -1 to 1 on each axis.
glm::vec3 PositionInBox(const BoxCollider& box, const glm::vec3& point) {
    return box.Owner().WorldPose().FromLocal(box.centre + box.size / 2.0f * point);
}

// Adds a quadrilateral as two triangles. The corners are indices of vertices, in their order around it.
void AddQuad(std::uint32_t a, std::uint32_t b, std::uint32_t c, std::uint32_t d, TriangleMesh& mesh) {
    mesh.indices.insert(mesh.indices.end(), {a, c, d, a, b, c});
}

// Adds the six faces of a horizontal slice of a box. The slice's bottom and top are heights in the box, from
// -1 to 1.
void AddBoxSlice(const BoxCollider& box, float bottom, float top, TriangleMesh& mesh) {
    enum Corner : std::uint32_t {
        LeftBottomBack,
        RightBottomBack,
        LeftTopBack,
        RightTopBack,
        LeftBottomFront,
        RightBottomFront,
        LeftTopFront,
        RightTopFront
    };
    const glm::vec3 cornerPositions[] = {{-1, bottom, -1}, {1, bottom, -1}, {-1, top, -1}, {1, top, -1},
                                         {-1, bottom, 1},  {1, bottom, 1},  {-1, top, 1},  {1, top, 1}};
    // Clockwise as seen from outside, in left-handed coordinates.
    static constexpr Corner kFaceCorners[6][4] = {
        {LeftBottomBack, LeftTopBack, RightTopBack, RightBottomBack},
        {LeftBottomFront, RightBottomFront, RightTopFront, LeftTopFront},
        {LeftBottomBack, RightBottomBack, RightBottomFront, LeftBottomFront},
        {LeftTopBack, LeftTopFront, RightTopFront, RightTopBack},
        {LeftBottomBack, LeftBottomFront, LeftTopFront, LeftTopBack},
        {RightBottomBack, RightTopBack, RightTopFront, RightBottomFront},
    };
    const auto firstVertex = static_cast<std::uint32_t>(mesh.vertices.size());
    for (const glm::vec3& position : cornerPositions) mesh.vertices.push_back(PositionInBox(box, position));
    for (const auto& [a, b, c, d] : kFaceCorners)
        AddQuad(firstVertex + a, firstVertex + b, firstVertex + c, firstVertex + d, mesh);
}

// Adds a box in slices that are too low for a player to stand in. Without the slices, the navigation mesh
// would say that players can walk inside a high box, because they have room to stand there.
void AddBox(const BoxCollider& box, TriangleMesh& mesh) {
    const float height = std::abs(box.size.y * box.Owner().WorldPose().scale.y);
    const float maxSliceHeight = 0.8f * kPlayer.height;  // too low for a player
    const int slices = 1 + static_cast<int>(height / maxSliceHeight);
    const auto sliceBoundary = [&](int slice) {  // from -1 at the bottom of the box to 1 at its top
        return 2 * (static_cast<float>(slice) / static_cast<float>(slices)) - 1;
    };
    for (int i = 0; i < slices; ++i) AddBoxSlice(box, sliceBoundary(i), sliceBoundary(i + 1), mesh);
}

bool HasOnlyMeshes(const SceneObject& object) {
    return std::ranges::all_of(object.Components(), [](const auto& component) {
        return dynamic_cast<const MeshRenderer*>(component.get()) != nullptr;
    });
}

// Returns whether an object is one of the two outermost ones, which hold the whole map.
bool HoldsWholeMap(const SceneObject& object) { return !object.Parent() || !object.Parent()->Parent(); }

// Returns whether an object can't move, break or appear later. An object that appears later is inactive at
// first. Parents must have no components except meshes, because a parent that moves or breaks its children
// has other components, too.
bool IsStatic(const SceneObject& object) {
    if (!object.IsLocallyActive()) return false;
    for (Ref<SceneObject> parent = object.Parent(); parent && !HoldsWholeMap(*parent);
         parent = parent->Parent())
        if (!parent->IsLocallyActive() || !HasOnlyMeshes(*parent)) return false;
    return true;
}

// Reads a scene, and calls a function for each fixed box on one of its layers. Ignores the errors of the
// engine, because the packer can't load the game's own components and the scene's assets, and the boxes don't
// need them.
template <class Function>
void ForEachFixedBox(std::string_view scene, const char* layerName, Function&& function) {
    constexpr int kLayer = 1;  // any free number
    World world([](const std::string&) {});
    world.layers[kLayer] = layerName;  // scenes refer to layers by their names
    const auto sceneTemplate = Template::Read(scene);
    for (const auto& box : sceneTemplate->root->FindAllInDescendants<BoxCollider>())
        if (box->isStatic && !box->isTrigger && box->Owner().layer == kLayer) function(*box);
}

}  // namespace

// Returns the boxes that stop bullets during a whole match. Leaves out boxes that can move, break or appear
// later, because the servers get a fixed list of walls.
std::vector<Wall> FindWalls(std::string_view scene) {
    std::vector<Wall> walls;
    ForEachFixedBox(scene, "WorldModel", [&](const BoxCollider& box) {
        if (!IsStatic(box.Owner())) return;
        const Pose& pose = box.Owner().WorldPose();
        const glm::vec3 halfSize = glm::abs(box.size * pose.scale) / 2.0f;
        walls.push_back({pose.FromLocal(box.centre), halfSize, pose.rotation});
    });
    return walls;
}

std::string BuildNavMesh(std::string_view scene) {
    TriangleMesh mesh;
    ForEachFixedBox(scene, "Character_Collider", [&](const BoxCollider& box) { AddBox(box, mesh); });
    return NavMesh::Build(std::move(mesh.vertices), std::move(mesh.indices), kPlayer)->Write();
}

namespace {

constexpr int kGridStep = 4;  // distance between the points that FindReachableBounds() tries

// Extends the bounds by the points of a vertical column that players can reach. Above a point that can be
// reached, all points of the column count as well, because the mesh doesn't contain the ladders to higher
// floors.
void IncludeReachableColumn(const NavMesh& mesh, const glm::vec3& start, int x, int z, Aabb& bounds) {
    constexpr int kMaxHeight = 40;
    bool isReachable = false;  // from the current height upwards
    for (int y = -kMaxHeight; y <= kMaxHeight; y += kGridStep) {
        const auto point = mesh.NearestPoint({x, y, z}, kGridStep);
        if (!point) continue;
        if (!isReachable) isReachable = mesh.FindPath(start, *point).status == NavPath::Complete;
        if (isReachable) bounds.Include(*point);
    }
}

}  // namespace

// Returns the bounds of everything that players can reach from `start`, by which the servers recognise
// impossible positions. Tries the points of a grid around the map's origin.
Aabb FindReachableBounds(std::string_view navMesh, const glm::vec3& start) {
    constexpr int kMaxDistance = 200;
    const auto mesh = NavMesh::Read(navMesh);
    Aabb bounds{start, start};
    for (int x = -kMaxDistance; x <= kMaxDistance; x += kGridStep)
        for (int z = -kMaxDistance; z <= kMaxDistance; z += kGridStep)
            IncludeReachableColumn(*mesh, start, x, z, bounds);
    return bounds;
}

}  // namespace tools
