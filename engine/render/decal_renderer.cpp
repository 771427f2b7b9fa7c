#include "engine/render/decal_renderer.h"

#include <algorithm>

#include "engine/core/maths.h"
#include "engine/render/active_components.h"
#include "engine/render/draw_list.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

namespace engine {

FIELDS(DecalRenderer, Renderer, width, depth, life, angle, layers, colour)
REGISTER_COMPONENT(DecalRenderer)

namespace {

// Cuts off the parts of a convex polygon that lie farther than `halfSize` from 0 along an axis. Called for
// all three axes, this fits a triangle into the box of a decal.
void ClipPolygonAlongAxis(std::vector<glm::vec3>& polygon, int axis, float halfSize) {
    for (const float side : {-1.0f, 1.0f}) {
        std::vector<glm::vec3> clipped;
        for (std::size_t i = 0; i < polygon.size(); ++i) {
            const glm::vec3 &vertex = polygon[i], &next = polygon[(i + 1) % polygon.size()];
            const float distanceInside = halfSize - vertex[axis] * side;  // negative outside
            const float nextDistanceInside = halfSize - next[axis] * side;
            const bool isInside = distanceInside >= 0, isNextInside = nextDistanceInside >= 0;
            if (isInside) clipped.push_back(vertex);
            // Where the edge to the next vertex crosses a side of the box, the polygon gets a new vertex.
            if (isInside != isNextInside) {
                const float crossingFraction = distanceInside / (distanceInside - nextDistanceInside);
                clipped.push_back(glm::mix(vertex, next, crossingFraction));
            }
        }
        polygon = std::move(clipped);
    }
}

// Appends a polygon to the vertices of a decal, whose texture fills the decal's box.
void AppendDecalPolygon(const std::vector<glm::vec3>& localPolygon, const Pose& decalPose,
                        const glm::vec3& halfBoxSize, const glm::vec3& worldNormal,
                        std::vector<Mesh::Vertex>& vertices) {
    constexpr float kHeightAboveSurface = 0.004f;  // metres; otherwise the surface would hide the decal
    const auto addVertex = [&](const glm::vec3& localPosition) {
        // From 0 to 1 across the box, and v downwards.
        const glm::vec2 uv(localPosition.x / halfBoxSize.x / 2 + 0.5f,
                           0.5f - localPosition.y / halfBoxSize.y / 2);
        vertices.push_back(
            {.position = decalPose.FromLocal(localPosition) + worldNormal * kHeightAboveSurface,
             .normal = worldNormal,
             .uv = uv,
             .colour = 0xffffffff});
    };
    // The draw list only takes quads, so the polygon is split into a fan of quads. If a triangle is left over
    // at the end, its last corner is repeated.
    for (std::size_t corner = 1; corner + 1 < localPolygon.size(); corner += 2) {
        addVertex(localPolygon[0]);
        addVertex(localPolygon[corner]);
        addVertex(localPolygon[corner + 1]);
        addVertex(localPolygon[std::min(corner + 2, localPolygon.size() - 1)]);
    }
}

// Returns the three corners of the mesh's triangle that starts at `firstIndex`.
std::vector<glm::vec3> TriangleInDecalSpace(const Mesh& mesh, std::size_t firstIndex, const Pose& meshPose,
                                            const Pose& decalPose) {
    const auto corner = [&](std::size_t index) {
        return decalPose.ToLocal(meshPose.FromLocal(mesh.vertices[mesh.indices[index]].position));
    };
    return {corner(firstIndex), corner(firstIndex + 1), corner(firstIndex + 2)};
}

// Cuts off what lies outside of the decal's box. Nothing is left of a polygon that doesn't touch the box.
void ClipToDecalBox(std::vector<glm::vec3>& polygon, const glm::vec3& halfSize) {
    for (int axis = 0; axis < 3 && !polygon.empty(); ++axis)
        ClipPolygonAlongAxis(polygon, axis, halfSize[axis]);
}

// Returns the normal of a triangle in the world, which is treated as flat.
glm::vec3 TriangleNormal(const Mesh& mesh, std::size_t firstIndex, const Pose& meshPose) {
    // Divided by the scale, otherwise the normal wouldn't be perpendicular to a stretched mesh.
    return Normalised(meshPose.rotation * (mesh.vertices[mesh.indices[firstIndex]].normal / meshPose.scale));
}

// Whether a surface is too steep for the decal, or faces away from it. Forward() points out of the surface.
bool IsTooSteepForDecal(const glm::vec3& normal, const Pose& decalPose) {
    constexpr float kMinCosine = 0.3f;  // 73 degrees; on steeper surfaces, the decal would be stretched
    return glm::dot(normal, decalPose.Forward()) < kMinCosine;
}

// Appends copies of the mesh's triangles that face the decal, cut off at the sides of the decal's box.
void ProjectDecalOnto(const MeshRenderer& renderer, const Pose& decalPose, const glm::vec3& halfSize,
                      std::vector<Mesh::Vertex>& decalVertices) {
    const Pose& meshPose = renderer.Owner().WorldPose();
    const Mesh& mesh = *renderer.mesh;
    for (std::size_t firstIndex = 0; firstIndex + 2 < mesh.indices.size(); firstIndex += 3) {
        const glm::vec3 normal = TriangleNormal(mesh, firstIndex, meshPose);
        if (IsTooSteepForDecal(normal, decalPose)) continue;
        std::vector<glm::vec3> polygon = TriangleInDecalSpace(mesh, firstIndex, meshPose, decalPose);
        ClipToDecalBox(polygon, halfSize);
        AppendDecalPolygon(polygon, decalPose, halfSize, normal, decalVertices);
    }
}

bool Overlap(const Aabb& a, const Aabb& b) {
    return glm::all(glm::lessThanEqual(a.min, b.max)) && glm::all(glm::lessThanEqual(b.min, a.max));
}

bool IsOpaque(const MeshRenderer& renderer) {
    return !renderer.materials.empty() && renderer.materials[0] && renderer.materials[0]->colour.a >= 1;
}

bool ReceivesDecals(const MeshRenderer& renderer, LayerMask receivingLayers) {
    return renderer.mesh && ContainsLayer(receivingLayers, renderer.Owner().layer) && IsOpaque(renderer);
}

}  // namespace

void DecalRenderer::OnActivated() {
    Renderer::OnActivated();
    activationTime_ = World::current->clock.gameTime;
    // A number between 0 and 1 that looks random, because it jumps from one frame to the next.
    const float random = static_cast<float>(World::current->clock.frameNumber * 37 % 101) / 100;
    rotation_ = glm::mix(angle.x, angle.y, random);
    isProjected_ = false;
}

Aabb DecalRenderer::Bounds() const {
    const Pose& pose = Owner().WorldPose();
    const glm::vec3 halfSize(std::max(width, depth) * std::abs(pose.scale.x));
    return {pose.position - halfSize, pose.position + halfSize};
}

// Returns the layers whose surfaces get the decal.
LayerMask DecalRenderer::ReceivingLayers() const {
    if (layers.empty()) return kAllLayers;
    LayerMask mask = 0;
    for (const std::string& name : layers) mask |= World::current->layers.Mask({name});
    return mask;
}

// Returns half the size of the box that the decal fills, in metres.
glm::vec3 DecalRenderer::HalfSizeOfBox() const {
    const glm::vec3 scale = glm::max(glm::abs(Owner().WorldPose().scale), 1e-3f);  // the size is a divisor
    return glm::vec3(width / 2, width / 2, depth) * scale;  // `depth` is already the distance to each side
}

// Fills projectedVertices_ by projecting the decal onto the meshes around it.
void DecalRenderer::ProjectOntoMeshes() const {
    projectedVertices_.clear();
    const Pose& ownerPose = Owner().WorldPose();
    const Pose decalPose{ownerPose.position, ownerPose.rotation * AxisAngle({0, 0, 1}, rotation_), {1, 1, 1}};
    const glm::vec3 halfSize = HalfSizeOfBox();
    const Aabb bounds = Bounds();
    const LayerMask receivingLayers = ReceivingLayers();
    for (const MeshRenderer* renderer : ActiveComponents<MeshRenderer>::All())
        if (ReceivesDecals(*renderer, receivingLayers) && Overlap(renderer->Bounds(), bounds))
            ProjectDecalOnto(*renderer, decalPose, halfSize, projectedVertices_);
}

// Returns the decal's colour, which fades out in the last half second of its life.
Colour DecalRenderer::FadedColour() const {
    constexpr float kFadeTime = 0.5f;  // seconds
    const float secondsLeft = life - static_cast<float>(World::current->clock.gameTime - activationTime_);
    Colour fadedColour = colour;
    fadedColour.a *= Clamp01(secondsLeft / kFadeTime);
    return fadedColour;
}

void DecalRenderer::AddTo(DrawList& drawList) const {
    if (!drawList.view.Intersects(Bounds())) return;
    if (!isProjected_) {  // only once, because it is slow
        ProjectOntoMeshes();
        isProjected_ = true;
    }
    const Colour fadedColour = FadedColour();
    if (projectedVertices_.empty() || fadedColour.a <= 0) return;
    const std::uint32_t packedColour = PackColour(fadedColour);
    for (Mesh::Vertex& vertex : projectedVertices_) vertex.colour = packedColour;
    drawList.AddTransparentQuads(*this, projectedVertices_, Owner().WorldPose().position);
}

}  // namespace engine
