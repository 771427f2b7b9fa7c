#include "engine/render/renderer.h"

#include <algorithm>

#include "engine/render/active_list.h"
#include "engine/render/camera.h"
#include "engine/render/draw_list.h"
#include "engine/scene/class_info.h"

namespace engine {

FIELDS(Renderer, void, materials, shadows, sortingLayer, sortingOrder)
FIELDS(MeshRenderer, Renderer, mesh)
FIELDS(SkinnedRenderer::Part, void, mesh, bone, material)
FIELDS(SkinnedRenderer, Renderer, parts)
FIELDS(SpriteRenderer, Renderer, texture, colour, pixelsPerUnit)
REGISTER_COMPONENT(MeshRenderer)
REGISTER_COMPONENT(SkinnedRenderer)
REGISTER_COMPONENT(SpriteRenderer)
void Renderer::OnActivated() { ActiveList<Renderer>::Add(this); }
void Renderer::OnDeactivated() { ActiveList<Renderer>::Remove(this); }

std::shared_ptr<Material> Renderer::OwnMaterial(std::size_t index) {
    if (index >= materials.size() || !materials[index]) return nullptr;
    own_.resize(materials.size());
    if (!own_[index] || own_[index] != materials[index]) {
        own_[index] = std::make_shared<Material>(*materials[index]);
        materials[index] = own_[index];
    }
    return own_[index];
}

bool Renderer::IsVisible() const {
    if (!IsRunning()) return false;
    const auto& cameras = ActiveList<Camera>::All();
    return std::any_of(cameras.begin(), cameras.end(), [&](const Camera* camera) {
        return !camera->flat && (camera->LayerBits() >> Owner().layer & 1) &&
               camera->ViewFrustum().Intersects(Bounds());
    });
}

void CachedTransform::Update(const SceneObject& object, const Mesh& mesh) {
    const unsigned moves = object.MoveCount();
    if (object_ == &object && mesh_ == &mesh && moves_ == moves && changes_ == mesh.ChangeCount()) return;
    object_ = &object, mesh_ = &mesh, moves_ = moves, changes_ = mesh.ChangeCount();

    const Pose& pose = object.Global();
    const glm::mat4 matrix = pose.Matrix();
    const Aabb& own = mesh.Bounds();
    const glm::vec3 middle = own.Centre(), half = own.Size() / 2.0f;
    for (int i = 0; i < 3; ++i) {
        const glm::vec4 row(matrix[0][i], matrix[1][i], matrix[2][i], matrix[3][i]);
        const float at = glm::dot(glm::vec3(row), middle) + row.w;
        const float reach = glm::dot(glm::abs(glm::vec3(row)), half);
        rows[static_cast<std::size_t>(i)] = row;
        box.low[i] = at - reach, box.high[i] = at + reach;
    }
    mirrored = pose.scale.x * pose.scale.y * pose.scale.z < 0;
}

Aabb MeshRenderer::Bounds() const {
    if (!mesh) return {Owner().Global().position, Owner().Global().position};
    placement_.Update(Owner(), *mesh);
    return placement_.box;
}

void MeshRenderer::OnActivated() {
    Renderer::OnActivated();
    ActiveList<MeshRenderer>::Add(this);
}
void MeshRenderer::OnDeactivated() {
    Renderer::OnDeactivated();
    ActiveList<MeshRenderer>::Remove(this);
}

void MeshRenderer::AddDrawCalls(DrawList& scenery) const {
    if (!mesh || inStaticBatch) return;
    placement_.Update(Owner(), *mesh);
    scenery.Add(*this, mesh, placement_, 0);
    for (std::size_t i = 1; i < materials.size(); ++i)
        if (materials[i] && materials[i]->shader == "outline") scenery.Add(*this, mesh, placement_, i);
}

void SkinnedRenderer::UpdateTransforms() const {
    placements_.resize(parts.size());
    for (std::size_t i = 0; i < parts.size(); ++i)
        if (parts[i].mesh) placements_[i].Update(parts[i].bone ? *parts[i].bone : Owner(), *parts[i].mesh);
}

Aabb SkinnedRenderer::Bounds() const {
    UpdateTransforms();
    Aabb all{Owner().Global().position, Owner().Global().position};
    for (std::size_t i = 0; i < parts.size(); ++i)
        if (parts[i].mesh) all.Include(placements_[i].box.low), all.Include(placements_[i].box.high);
    return all;
}

void SkinnedRenderer::AddDrawCalls(DrawList& scenery) const {
    UpdateTransforms();
    for (std::size_t i = 0; i < parts.size(); ++i)
        if (parts[i].mesh)
            scenery.Add(*this, parts[i].mesh, placements_[i], static_cast<std::size_t>(parts[i].material));
}

Aabb SpriteRenderer::Bounds() const {
    const Pose& pose = Owner().Global();
    if (!texture) return {pose.position, pose.position};
    const glm::vec2 half = glm::vec2(texture->Size()) / pixelsPerUnit / 2.0f;
    const glm::vec3 reach = glm::abs(pose.FromLocal({half, 0}) - pose.position) +
                            glm::abs(pose.FromLocal({half.x, -half.y, 0}) - pose.position);
    return {pose.position - reach, pose.position + reach};
}

void SpriteRenderer::AddDrawCalls(DrawList& scenery) const {
    if (!texture) return;
    const Pose& pose = Owner().Global();
    const glm::vec2 half = glm::vec2(texture->Size()) / pixelsPerUnit / 2.0f;
    const std::uint32_t packed = PackColour(colour);
    std::array<Mesh::Vertex, 4> corners;
    constexpr glm::vec2 kAround[] = {{-1, -1}, {1, -1}, {1, 1}, {-1, 1}};
    for (std::size_t i = 0; i < 4; ++i)
        corners[i] = {pose.FromLocal({half * kAround[i], 0}),
                      -pose.Forward(),
                      {kAround[i].x / 2 + 0.5f, 0.5f - kAround[i].y / 2},
                      packed};
    scenery.Add(*this, corners, pose.position, texture);
}

}  // namespace engine
