#include "engine/render/decal_renderer.h"

#include <algorithm>

#include "engine/core/maths.h"
#include "engine/render/active_list.h"
#include "engine/render/draw_list.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

namespace engine {

FIELDS(DecalRenderer, Renderer, width, depth, life, angle, layers, colour)
REGISTER_COMPONENT(DecalRenderer)

namespace {

// What of it lies within this distance of the middle along one axis.
void Cut(std::vector<glm::vec3>& surface, int axis, float half) {
    for (const float side : {-1.0f, 1.0f}) {
        std::vector<glm::vec3> left;
        for (std::size_t i = 0; i < surface.size(); ++i) {
            const glm::vec3 &from = surface[i], &to = surface[(i + 1) % surface.size()];
            const float room = half - from[axis] * side, next = half - to[axis] * side;
            if (room >= 0) left.push_back(from);
            if ((room >= 0) != (next >= 0)) left.push_back(glm::mix(from, to, room / (room - next)));
        }
        surface = std::move(left);
    }
}

}  // namespace

void DecalRenderer::OnActivated() {
    Renderer::OnActivated();
    since_ = World::current->clock.gameTime;
    rotation_ = glm::mix(angle.x, angle.y, static_cast<float>(World::current->clock.frame * 37 % 101) / 100);
    isProjected_ = false;
}

Aabb DecalRenderer::Bounds() const {
    const Pose& pose = Owner().Global();
    const glm::vec3 reach(std::max(width, depth) * std::abs(pose.scale.x));
    return {pose.position - reach, pose.position + reach};
}

void DecalRenderer::ProjectOnto(const MeshRenderer& renderer, const Pose& place,
                                const glm::vec3& half) const {
    constexpr float kFacing = 0.3f, kAbove = 0.004f;  // metres, so that it wins against what it lies on
    const Pose& pose = renderer.Owner().Global();
    const Mesh& mesh = *renderer.mesh;
    std::vector<glm::vec3> surface;
    for (std::size_t i = 0; i + 2 < mesh.triangles.size(); i += 3) {
        const Mesh::Vertex& first = mesh.vertices[mesh.triangles[i]];
        const glm::vec3 normal = Normalised(pose.rotation * (first.normal / pose.scale));
        if (glm::dot(normal, place.Forward()) < kFacing) continue;
        surface.clear();
        for (std::size_t corner = i; corner < i + 3; ++corner)
            surface.push_back(place.ToLocal(pose.FromLocal(mesh.vertices[mesh.triangles[corner]].position)));
        for (int axis = 0; axis < 3 && !surface.empty(); ++axis) Cut(surface, axis, half[axis]);
        const auto add = [&](const glm::vec3& at) {
            corners_.push_back({place.FromLocal(at) + normal * kAbove,
                                normal,
                                {at.x / half.x / 2 + 0.5f, 0.5f - at.y / half.y / 2},
                                0xffffffff});
        };
        for (std::size_t corner = 1; corner + 1 < surface.size(); corner += 2)  // four each
            for (const std::size_t one : {std::size_t(0), corner, corner + 1, corner + 2})
                add(surface[std::min(one, surface.size() - 1)]);
    }
}

// Once, when it is first seen.
void DecalRenderer::Project() const {
    if (std::exchange(isProjected_, true)) return;
    corners_.clear();
    const Pose& pose = Owner().Global();
    const Pose place{pose.position, pose.rotation * AxisAngle({0, 0, 1}, rotation_), {1, 1, 1}};
    const glm::vec3 half = glm::vec3(width / 2, width / 2, depth) * glm::max(glm::abs(pose.scale), 1e-3f);
    const Aabb box = Bounds();
    LayerMask mask = layers.empty() ? kAllLayers : 0;
    for (const std::string& name : layers) mask |= World::current->layers.Mask({name});
    for (const MeshRenderer* renderer : ActiveList<MeshRenderer>::All()) {
        const bool isSheer =
            renderer->materials.empty() || !renderer->materials[0] || renderer->materials[0]->colour.a < 1;
        if (!renderer->mesh || isSheer || !(mask >> renderer->Owner().layer & 1)) continue;
        const Aabb other = renderer->Bounds();
        if (glm::all(glm::lessThanEqual(other.low, box.high)) &&
            glm::all(glm::lessThanEqual(box.low, other.high)))
            ProjectOnto(*renderer, place, half);
    }
}

void DecalRenderer::AddDrawCalls(DrawList& scenery) const {
    if (!scenery.view.Intersects(Bounds())) return;
    Project();
    const float left = life - static_cast<float>(World::current->clock.gameTime - since_);
    Colour now = colour;
    now.a *= Clamp01(left * 2);
    if (corners_.empty() || now.a <= 0) return;
    for (Mesh::Vertex& corner : corners_) corner.colour = PackColour(now);
    scenery.Add(*this, corners_, Owner().Global().position);
}

}  // namespace engine
