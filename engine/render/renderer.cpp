#include "engine/render/renderer.h"

#include "engine/scene/class_info.h"

namespace engine {

FIELDS(Renderer, void, materials, shadows, sortingLayer, sortingOrder)
FIELDS(MeshRenderer, Renderer, mesh)
FIELDS(SkinnedRenderer::Part, void, mesh, bone, material)
FIELDS(SkinnedRenderer, Renderer, parts)
REGISTER_COMPONENT(MeshRenderer)
REGISTER_COMPONENT(SkinnedRenderer)

std::shared_ptr<Material> Renderer::OwnMaterial(std::size_t index) {
    if (index >= materials.size() || !materials[index]) return nullptr;
    own_.resize(materials.size());
    if (!own_[index] || own_[index] != materials[index]) {
        own_[index] = std::make_shared<Material>(*materials[index]);
        materials[index] = own_[index];
    }
    return own_[index];
}

}  // namespace engine
