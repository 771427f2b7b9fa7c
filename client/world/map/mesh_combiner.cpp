#include "client/world/map/mesh_combiner.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "engine/scene/class_info.h"
#include "engine/scene/scene_object.h"

using namespace engine;

FIELDS(MeshCombiner, void, meshRenderer)
REGISTER_COMPONENT(MeshCombiner)

namespace {

// All meshes with the same material, merged into one.
struct MergedMesh {
    std::shared_ptr<Material> material;
    std::shared_ptr<Mesh> mesh;
};

// Adds a mesh to a merged one. `pose` is relative to the merged mesh.
void AppendMesh(Mesh& merged, const Mesh& mesh, const Pose& pose) {
    const auto firstVertex = static_cast<std::uint32_t>(merged.vertices.size());
    for (Mesh::Vertex vertex : mesh.vertices) {
        vertex.position = pose.FromLocal(vertex.position);
        // Normals are divided by the scale, so that they stay at right angles to the stretched surface.
        vertex.normal = Normalised(pose.rotation * (vertex.normal / pose.scale));
        merged.vertices.push_back(vertex);
    }
    const bool isMirrored = pose.scale.x * pose.scale.y * pose.scale.z < 0;
    for (std::size_t i = 0; i + 2 < mesh.indices.size(); i += 3) {
        std::uint32_t second = mesh.indices[i + 1], third = mesh.indices[i + 2];
        if (isMirrored) std::swap(second, third);  // otherwise the triangle would be inside out
        for (const std::uint32_t vertex : {mesh.indices[i], second, third})
            merged.indices.push_back(firstVertex + vertex);
    }
}

// Returns the merged mesh of a material. Creates the mesh if the material has none yet.
Mesh& FindOrAddMesh(std::vector<MergedMesh>& mergedMeshes, const std::shared_ptr<Material>& material) {
    const auto known = std::ranges::find(mergedMeshes, material, &MergedMesh::material);
    if (known != mergedMeshes.end()) return *known->mesh;
    return *mergedMeshes.emplace_back(MergedMesh{material, std::make_shared<Mesh>()}).mesh;
}

// Merges the visible meshes below `root` into one for each material, and switches their own renderers off.
// Merged meshes cast shadows, so meshes that cast none are left out and keep their renderers.
std::vector<MergedMesh> MergeMeshesBelow(SceneObject& root, const Ref<MeshRenderer>& excluded) {
    std::vector<MergedMesh> mergedMeshes;
    for (const auto& renderer : root.FindAllInDescendants<MeshRenderer>(ObjectFilter::Active)) {
        const bool isVisible = renderer->mesh && !renderer->materials.empty() && renderer->IsEnabled();
        const bool castsShadow = renderer->shadows == Renderer::Shadows::On;
        if (renderer == excluded || !isVisible || !castsShadow) continue;
        Mesh& merged = FindOrAddMesh(mergedMeshes, renderer->materials.front());
        AppendMesh(merged, *renderer->mesh, root.WorldPose().ToLocal(renderer->Owner().WorldPose()));
        renderer->SetEnabled(false);
    }
    return mergedMeshes;
}

}  // namespace

void MeshCombiner::OnCreated() {
    if (!meshRenderer) meshRenderer = Owner().Get<MeshRenderer>();
    if (meshRenderer && !meshRenderer->mesh) CombineMeshes();
}

// Merges the visible meshes below this object into one for each material, so that they need fewer draw calls.
// `meshRenderer` draws the mesh of the first material. Each other material gets a new object with a renderer.
void MeshCombiner::CombineMeshes() {
    if (!meshRenderer) return;
    const std::vector<MergedMesh> mergedMeshes = MergeMeshesBelow(Owner(), meshRenderer);
    for (std::size_t i = 0; i < mergedMeshes.size(); ++i) {
        const bool isFirst = i == 0;
        const auto renderer = isFirst ? meshRenderer : Create("combined", &Owner())->Add<MeshRenderer>();
        renderer->mesh = mergedMeshes[i].mesh;
        renderer->materials = {mergedMeshes[i].material};
    }
}
