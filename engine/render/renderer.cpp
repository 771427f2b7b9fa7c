#include "engine/render/renderer.h"

#include <algorithm>

#include "engine/render/active_components.h"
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

void Renderer::OnActivated() { ActiveComponents<Renderer>::Add(this); }
void Renderer::OnDeactivated() { ActiveComponents<Renderer>::Remove(this); }

// Returns a material that only this renderer uses, so that changes to it don't affect others. Replaces the
// material by a copy, unless it already is this renderer's own copy. Returns null if there is no material.
std::shared_ptr<Material> Renderer::MakeMaterialUnique(std::size_t index) {
    if (index >= materials.size() || !materials[index]) return nullptr;
    ownCopies_.resize(materials.size());
    std::shared_ptr<Material>& ownCopy = ownCopies_[index];
    if (materials[index] == ownCopy) return ownCopy;
    ownCopy = std::make_shared<Material>(*materials[index]);
    materials[index] = ownCopy;
    return ownCopy;
}

// Whether a camera that shows the object's layer has the object in view. Walls in between don't count.
bool Renderer::IsVisible() const {
    if (!IsRunning()) return false;
    return std::ranges::any_of(ActiveComponents<Camera>::All(), [&](const Camera* camera) {
        if (camera->isUiCamera) return false;
        return ContainsLayer(camera->VisibleLayers(), Owner().layer) &&
               camera->ViewFrustum().Intersects(Bounds());
    });
}

namespace {

// Returns a box in the world that contains a mesh with these bounds.
Aabb TransformBounds(const std::array<glm::vec4, 3>& meshToWorld, const Aabb& meshBounds) {
    const glm::vec3 centre = meshBounds.Centre(), halfSize = meshBounds.Size() / 2.0f;
    Aabb worldBounds;
    // The box in the world has to contain the rotated box of the mesh. So its half size along an axis of the
    // world is the sum of the mesh box's three half sizes, each projected onto that axis.
    for (int axis = 0; axis < 3; ++axis) {
        const glm::vec4& row = meshToWorld[static_cast<std::size_t>(axis)];
        const float worldCentre = glm::dot(glm::vec3(row), centre) + row.w;
        const float worldHalfSize = glm::dot(glm::abs(glm::vec3(row)), halfSize);
        worldBounds.min[axis] = worldCentre - worldHalfSize;
        worldBounds.max[axis] = worldCentre + worldHalfSize;
    }
    return worldBounds;
}

// Returns the first three rows of a matrix, which glm stores column by column.
std::array<glm::vec4, 3> RowsOf(const glm::mat4& matrix) {
    std::array<glm::vec4, 3> rows;
    for (int row = 0; row < 3; ++row)
        rows[static_cast<std::size_t>(row)] = {matrix[0][row], matrix[1][row], matrix[2][row],
                                               matrix[3][row]};
    return rows;
}

}  // namespace

// Calculates the matrix and the bounding box again if the object has moved or the mesh has changed.
void CachedTransform::Update(const SceneObject& object, const Mesh& mesh) {
    const Source source{&object, object.TransformVersion(), &mesh, mesh.Revision()};
    if (source == source_) return;
    source_ = source;

    const Pose& pose = object.WorldPose();
    meshToWorld = RowsOf(pose.Matrix());
    worldBounds = TransformBounds(meshToWorld, mesh.Bounds());
    isMirrored = pose.scale.x * pose.scale.y * pose.scale.z < 0;
}

Aabb MeshRenderer::Bounds() const {
    if (!mesh) return {Owner().WorldPose().position, Owner().WorldPose().position};
    transform_.Update(Owner(), *mesh);
    return transform_.worldBounds;
}

void MeshRenderer::OnActivated() {
    Renderer::OnActivated();
    ActiveComponents<MeshRenderer>::Add(this);
}
void MeshRenderer::OnDeactivated() {
    Renderer::OnDeactivated();
    ActiveComponents<MeshRenderer>::Remove(this);
}

// Adds the mesh with its first material, and an outline for each further material that has the shader
// "outline".
void MeshRenderer::AddTo(DrawList& drawList) const {
    if (!mesh || isInStaticBatch) return;
    transform_.Update(Owner(), *mesh);
    drawList.AddMesh(*this, mesh, transform_, 0);
    for (std::size_t i = 1; i < materials.size(); ++i) {
        const bool isOutline = materials[i] && materials[i]->shader == "outline";
        if (isOutline) drawList.AddMesh(*this, mesh, transform_, i);
    }
}

void SkinnedRenderer::UpdateTransforms() const {
    transforms_.resize(parts.size());
    for (std::size_t i = 0; i < parts.size(); ++i)
        if (parts[i].mesh) transforms_[i].Update(parts[i].bone ? *parts[i].bone : Owner(), *parts[i].mesh);
}

// Returns a box around all parts of the character and the position of its object.
Aabb SkinnedRenderer::Bounds() const {
    UpdateTransforms();
    Aabb box{Owner().WorldPose().position, Owner().WorldPose().position};
    for (std::size_t i = 0; i < parts.size(); ++i) {
        if (!parts[i].mesh) continue;
        box.Include(transforms_[i].worldBounds.min);
        box.Include(transforms_[i].worldBounds.max);
    }
    return box;
}

void SkinnedRenderer::AddTo(DrawList& drawList) const {
    UpdateTransforms();
    for (std::size_t i = 0; i < parts.size(); ++i)
        if (parts[i].mesh)
            drawList.AddMesh(*this, parts[i].mesh, transforms_[i],
                             static_cast<std::size_t>(parts[i].material));
}

glm::vec2 SpriteRenderer::HalfSize() const { return glm::vec2(texture->Size()) / pixelsPerUnit / 2.0f; }

Aabb SpriteRenderer::Bounds() const {
    const Pose& pose = Owner().WorldPose();
    if (!texture) return {pose.position, pose.position};
    const glm::vec2 halfSize = HalfSize();
    const glm::vec3 halfExtent = glm::abs(pose.FromLocal({halfSize, 0}) - pose.position) +
                                 glm::abs(pose.FromLocal({halfSize.x, -halfSize.y, 0}) - pose.position);
    return {pose.position - halfExtent, pose.position + halfExtent};
}

// Draws a rectangle around the object's position, in the size of the texture.
void SpriteRenderer::AddTo(DrawList& drawList) const {
    if (!texture) return;
    const Pose& pose = Owner().WorldPose();
    const glm::vec2 halfSize = HalfSize();
    const std::uint32_t packedColour = PackColour(colour);
    std::array<Mesh::Vertex, 4> vertices;
    for (std::size_t i = 0; i < 4; ++i) {
        const glm::vec2& corner = kQuadCorners[i];
        vertices[i] = {.position = pose.FromLocal({halfSize * corner, 0}),
                       .normal = -pose.Forward(),  // towards a camera that looks along Forward()
                       .uv = CornerUv(corner),
                       .colour = packedColour};
    }
    drawList.AddTransparentQuads(*this, vertices, /*sortPosition=*/pose.position, texture);
}

}  // namespace engine
