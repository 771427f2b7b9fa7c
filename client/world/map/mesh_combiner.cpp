#include "client/world/map/mesh_combiner.h"

#include <map>

#include "engine/scene/class_info.h"
#include "engine/scene/scene_object.h"

using namespace engine;

FIELDS(MeshCombiner, void, meshRenderer)
REGISTER_COMPONENT(MeshCombiner)

namespace {

void Append(Mesh& whole, const Mesh& piece, const Pose& pose) {
    const glm::vec3& scale = pose.scale;
    const bool isMirrored = scale.x * scale.y * scale.z < 0;
    const auto first = static_cast<std::uint32_t>(whole.vertices.size());
    for (Mesh::Vertex corner : piece.vertices) {
        corner.position = pose.FromLocal(corner.position);
        corner.normal = Normalised(pose.rotation * (corner.normal / scale));
        whole.vertices.push_back(corner);
    }
    for (std::size_t i = 0; i + 2 < piece.triangles.size(); i += 3)
        for (const std::size_t corner : {i, isMirrored ? i + 2 : i + 1, isMirrored ? i + 1 : i + 2})
            whole.triangles.push_back(first + piece.triangles[corner]);
}

}  // namespace

void MeshCombiner::OnCreated() {
    if (!meshRenderer) meshRenderer = Owner().Get<MeshRenderer>();
    if (meshRenderer && !meshRenderer->mesh) CombineMeshes();
}

// One surface a material: the first is its own, the others get an object each.
void MeshCombiner::CombineMeshes() {
    if (!meshRenderer) return;
    std::map<std::shared_ptr<Material>, std::shared_ptr<Mesh>> surfaces;
    std::vector<std::shared_ptr<Material>> order;
    for (const auto& piece : Owner().FindAllInDescendants<MeshRenderer>(ObjectFilter::Active)) {
        if (piece == meshRenderer || !piece->mesh || piece->materials.empty() || !piece->IsEnabled() ||
            piece->shadows != Renderer::Shadows::On)
            continue;
        auto& whole = surfaces[piece->materials.front()];
        if (!whole) whole = std::make_shared<Mesh>(), order.push_back(piece->materials.front());
        Append(*whole, *piece->mesh, Owner().Global().ToLocal(piece->Owner().Global()));
        piece->SetEnabled(false);
    }
    for (const auto& material : order) {
        const bool isFirst = material == order.front();
        const auto renderer = isFirst ? meshRenderer : Create("combined", &Owner())->Add<MeshRenderer>();
        renderer->mesh = surfaces[material];
        renderer->materials = {material};
    }
}
