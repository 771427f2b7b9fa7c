#include "client/world/map/mesh_combiner.h"

#include "engine/scene/class_info.h"
#include "engine/scene/scene_object.h"

using namespace engine;

FIELDS(MeshCombiner, void, meshRenderer)
REGISTER_COMPONENT(MeshCombiner)

void MeshCombiner::OnCreated() {
    if (!meshRenderer) meshRenderer = Owner().Get<MeshRenderer>();
    if (meshRenderer && !meshRenderer->mesh) CombineMeshes();
}

void MeshCombiner::CombineMeshes() {
    if (!meshRenderer) return;
    const auto whole = std::make_shared<Mesh>();
    std::shared_ptr<Material> look;
    for (const auto& piece : Owner().GetAllBelow<MeshRenderer>(Among::Active)) {
        if (piece == meshRenderer || !piece->mesh || piece->materials.empty() || !piece->Enabled() ||
            piece->shadows != Renderer::Shadows::On)
            continue;
        if (!look) look = piece->materials.front();
        if (piece->materials.front() != look) continue;  // it goes on drawing itself
        const Pose pose = Owner().Global().Inside(piece->Owner().Global());
        const glm::vec3& scale = pose.scale;
        const bool isMirrored = scale.x * scale.y * scale.z < 0;
        const auto first = static_cast<std::uint32_t>(whole->corners.size());
        for (Mesh::Corner corner : piece->mesh->corners) {
            corner.position = pose.Outside(corner.position);
            corner.normal = Normalised(pose.rotation * (corner.normal / scale));
            whole->corners.push_back(corner);
        }
        const auto& triangles = piece->mesh->triangles;
        for (std::size_t i = 0; i + 2 < triangles.size(); i += 3)
            for (const std::size_t corner : {i, isMirrored ? i + 2 : i + 1, isMirrored ? i + 1 : i + 2})
                whole->triangles.push_back(first + triangles[corner]);
        piece->SetEnabled(false);
    }
    if (!look) return;
    meshRenderer->mesh = whole;
    meshRenderer->materials = {look};
}
