#include "client/world/map/mesh_combiner.h"

#include <map>

#include "engine/scene/class_info.h"
#include "engine/scene/scene_object.h"

using namespace engine;

FIELDS(MeshCombiner, void, meshRenderer)
REGISTER_COMPONENT(MeshCombiner)

namespace {

// Adds a mesh to a merged one. `pose` is relative to the merged mesh.
void AppendMesh(Mesh& merged, const Mesh& mesh, const Pose& pose) {
    const glm::vec3& scale = pose.scale;
    const bool isMirrored = scale.x * scale.y * scale.z < 0;
    const auto firstVertex = static_cast<std::uint32_t>(merged.vertices.size());
    for (Mesh::Vertex vertex : mesh.vertices) {
        vertex.position = pose.FromLocal(vertex.position);
        vertex.normal = Normalised(pose.rotation * (vertex.normal / scale));
        merged.vertices.push_back(vertex);
    }
    // Mirroring turns triangles inside out, so that their vertices have to be listed in reverse order.
    const std::size_t second = isMirrored ? 2 : 1, third = isMirrored ? 1 : 2;
    for (std::size_t i = 0; i + 2 < mesh.triangles.size(); i += 3)
        for (const std::size_t index : {i, i + second, i + third})
            merged.triangles.push_back(firstVertex + mesh.triangles[index]);
}

}  // namespace

void MeshCombiner::OnCreated() {
    if (!meshRenderer) meshRenderer = Owner().Get<MeshRenderer>();
    if (meshRenderer && !meshRenderer->mesh) CombineMeshes();
}

// Merges the visible meshes below this object into one for each material, so that they need fewer draw calls,
// and switches their own renderers off. Merged meshes cast shadows, so those that don't are left out.
// `meshRenderer` draws the mesh of the first material. Each other material gets a new object with a renderer.
void MeshCombiner::CombineMeshes() {
    if (!meshRenderer) return;
    std::map<std::shared_ptr<Material>, std::shared_ptr<Mesh>> mergedMeshes;
    std::vector<std::shared_ptr<Material>> materials;  // in the order in which they were found
    for (const auto& renderer : Owner().FindAllInDescendants<MeshRenderer>(ObjectFilter::Active)) {
        const bool isVisible = renderer->mesh && !renderer->materials.empty() && renderer->IsEnabled();
        if (renderer == meshRenderer || !isVisible || renderer->shadows != Renderer::Shadows::On) continue;
        const auto& material = renderer->materials.front();
        auto& merged = mergedMeshes[material];
        if (!merged) {
            merged = std::make_shared<Mesh>();
            materials.push_back(material);
        }
        AppendMesh(*merged, *renderer->mesh, Owner().Global().ToLocal(renderer->Owner().Global()));
        renderer->SetEnabled(false);
    }
    for (const auto& material : materials) {
        const bool isFirst = material == materials.front();
        const auto renderer = isFirst ? meshRenderer : Create("combined", &Owner())->Add<MeshRenderer>();
        renderer->mesh = mergedMeshes[material];
        renderer->materials = {material};
    }
}
