#include "engine/render/draw_list.h"

#include <algorithm>
#include <glm/ext/matrix_clip_space.hpp>
#include <glm/geometric.hpp>
#include <glm/gtc/quaternion.hpp>
#include <glm/matrix.hpp>
#include <tuple>

#include "engine/render/active_components.h"
#include "engine/render/quality.h"
#include "engine/render/screen.h"
#include "engine/scene/scene_object.h"
#include "engine/scene/world.h"

namespace engine {

namespace {

const std::shared_ptr<Material>& DefaultMaterial() {
    static const auto material = std::make_shared<Material>();
    return material;
}

// Returns the renderer's material at this index, or the last one if the list is shorter. Returns null if that
// material hides the mesh.
const Material* FindVisibleMaterial(const Renderer& renderer, std::size_t index) {
    if (renderer.materials.empty()) return DefaultMaterial().get();
    return renderer.materials[std::min(index, renderer.materials.size() - 1)].get();
}

// Returns the value of a shader parameter, or 0 if the material doesn't set it.
float FindShaderParameter(const Material& material, const char* name) {
    if (material.floats.empty()) return 0;
    const auto found = material.floats.find(name);
    return found == material.floats.end() ? 0 : found->second;
}

// The names of shaders in materials.
constexpr std::string_view kAdditiveShader = "add", kShadowCatcherShader = "shade", kUnlitShader = "unlit",
                           kOutlineShader = "outline";

bool IsAdditive(const Material& material) { return material.shader == kAdditiveShader; }

// Returns how light affects objects with this material, see DrawList::Instance.
float ShadingOf(const Material& material) {
    if (material.shader == kShadowCatcherShader) return DrawList::Instance::kShadowCatcher;
    const bool isUnlit =
        IsAdditive(material) || material.shader == kUnlitShader || material.shader == kOutlineShader;
    return isUnlit ? DrawList::Instance::kUnlit : DrawList::Instance::kLit;
}

// Returns the packed colour that is blended over the whole object, or 0 if the object isn't highlighted.
std::uint32_t HighlightOf(const Material& material) {
    constexpr Colour kDefaultHighlight{1, 1, 1, 0.35f};
    const bool isHighlighted = FindShaderParameter(material, "_HighlightedOn") > 0;
    if (!isHighlighted) return 0;
    const auto colour = material.colours.find("_HighlightColor");
    return PackColour(colour == material.colours.end() ? kDefaultHighlight : colour->second);
}

// Returns an instance that looks as the material says.
DrawList::Instance MakeInstance(const Material& material, const std::array<glm::vec4, 3>& meshToWorld) {
    return {.meshToWorld = meshToWorld,
            .colour = PackColour(material.colour),
            .highlight = HighlightOf(material),
            .style = {.shading = ShadingOf(material), .additive = IsAdditive(material) ? 1.0f : 0.0f}};
}

// Returns the box of an object, extended by all that its shadow may fall on. The shadow follows the sunlight
// from the top of the object down to the lowest ground that may lie below it.
Aabb IncludeShadow(Aabb box, const glm::vec3& directionToSun) {
    constexpr float kMaxDepth = 12;        // how far below the object the ground may be, in metres
    constexpr float kMaxLength = 40;       // the longest shadow that is taken into account, in metres
    constexpr float kMinSunHeight = 0.1f;  // avoids a division by 0 when the sun is at the horizon
    const float length = (box.Size().y + kMaxDepth) / std::max(directionToSun.y, kMinSunHeight);
    const glm::vec3 offset = -directionToSun * std::min(length, kMaxLength);
    box.Include(box.min + offset);
    box.Include(box.max + offset);
    return box;
}

// Multiplies the scale of a matrix along each axis of the mesh. `centre`, a point of the mesh, keeps its
// position in the world.
void ScaleAroundPoint(const glm::vec3& centre, const glm::vec3& factors,
                      std::array<glm::vec4, 3>& meshToWorld) {
    for (glm::vec4& row : meshToWorld) {
        const glm::vec3 scaledRow = glm::vec3(row) * factors;
        // The scale moves `centre` away from the mesh's origin. The translation moves it back.
        row = glm::vec4(scaledRow, row.w + glm::dot(glm::vec3(row) - scaledRow, centre));
    }
}

// Scales the matrix of a mesh, so that each side of the mesh moves outwards by `width` metres. Drawn behind
// the mesh itself, the larger copy is its outline.
void ScaleMatrixForOutline(const Mesh& mesh, float width, std::array<glm::vec4, 3>& meshToWorld) {
    const Aabb& box = mesh.Bounds();
    const glm::vec3 centre = box.Centre(), halfSize = glm::max(box.Size() / 2.0f, 1e-3f);
    glm::vec3 factors;
    for (int axis = 0; axis < 3; ++axis) {
        const glm::vec3 axisInWorld(meshToWorld[0][axis], meshToWorld[1][axis], meshToWorld[2][axis]);
        // Half the size of the mesh along this axis, in metres, has to grow by `width`.
        factors[axis] = 1 + width / std::max(glm::length(axisInWorld) * halfSize[axis], 1e-3f);
    }
    ScaleAroundPoint(centre, factors, meshToWorld);
}

// Transforms a point from the mesh's space to the world's. `rows` are the rows of the matrix, whose last
// column is the translation.
glm::vec3 TransformPoint(const std::array<glm::vec4, 3>& rows, const glm::vec3& point) {
    return {glm::dot(glm::vec3(rows[0]), point) + rows[0].w, glm::dot(glm::vec3(rows[1]), point) + rows[1].w,
            glm::dot(glm::vec3(rows[2]), point) + rows[2].w};
}

// Returns the rows of the matrix that transforms normals from the mesh's space to the world's. Where a scale
// makes positions larger, normals have to be divided by the scale. The given rows are already multiplied by
// the scale, so they are divided by the square of the scale.
std::array<glm::vec3, 3> NormalMatrix(const std::array<glm::vec4, 3>& rows) {
    const glm::vec3 x(rows[0]), y(rows[1]), z(rows[2]);
    const glm::vec3 inverseSquaredScale = 1.0f / glm::max(x * x + y * y + z * z, 1e-9f);
    return {x * inverseSquaredScale, y * inverseSquaredScale, z * inverseSquaredScale};
}

glm::vec3 TransformNormal(const std::array<glm::vec3, 3>& rows, const glm::vec3& normal) {
    return {glm::dot(rows[0], normal), glm::dot(rows[1], normal), glm::dot(rows[2], normal)};
}

std::uint32_t MultiplyColours(std::uint32_t a, std::uint32_t b) {
    constexpr std::uint32_t kWhite = 0xffffffff;
    if (b == kWhite) return a;  // only faster
    std::uint32_t product = 0;
    for (int shift = 0; shift < 32; shift += 8)
        product |= ((a >> shift & 255) * (b >> shift & 255) + 127) / 255 << shift;
    return product;
}

// Returns how bright a flash is at the position of another one. The greater of their ranges counts for both.
float BrightnessAt(const DrawList::Flash& other, const DrawList::Flash& flash) {
    const float range = std::max(flash.range, other.range);
    const float relativeDistance = glm::distance(flash.position, other.position) / range;
    const float brightness = std::max({other.colour.r, other.colour.g, other.colour.b});
    return brightness * std::max(1 - relativeDistance, 0.0f);
}

// Moves a point in the world to the nearest texel, which is a pixel of the shadow map. Texels are aligned to
// the sun, so the point is rotated into the sun's space and back.
glm::vec3 SnapToShadowTexel(const glm::vec3& worldPoint, const glm::quat& sunRotation, float texelSize) {
    const glm::vec3 sunPoint = glm::inverse(sunRotation) * worldPoint;
    const glm::vec3 snappedSunPoint(glm::round(glm::vec2(sunPoint) / texelSize) * texelSize, sunPoint.z);
    return sunRotation * snappedSunPoint;
}

// Returns what the sun sees of a square, whose size is in metres.
Frustum MakeSquareSunFrustum(const glm::vec3& centre, const glm::quat& sunRotation, float size) {
    // Objects up to this many metres from the centre, along the sunlight, cast and receive shadows.
    constexpr float kHalfDepth = 150;
    const float halfSize = size / 2;
    const glm::mat4 sunToWorld = Pose{centre, sunRotation, {1, 1, 1}}.Matrix();
    const glm::mat4 projection =
        glm::orthoLH_NO(-halfSize, halfSize, -halfSize, halfSize, -kHalfDepth, kHalfDepth);
    return Frustum(projection * glm::inverse(sunToWorld));
}

const Sky* CurrentSky() {
    const auto& skies = ActiveComponents<Sky>::All();
    return skies.empty() ? nullptr : skies.back();
}

// Returns by how many metres the shadow of a character that fades in or out is moved down. All shadows are
// equally dark, so a fading character's shadow can't get lighter. It sinks into the ground instead.
float ShadowSinkDepth(const SkinnedRenderer& fadingCharacter, float opacity) {
    return (1 - opacity) * fadingCharacter.Bounds().Size().y;
}

// Returns the character to which a transparent mesh belongs, or null for other objects, such as glass. While
// a character fades in or out, all that it wears and holds is transparent.
Ref<SkinnedRenderer> FindFadingCharacter(const Renderer& renderer, const Material& material) {
    if (IsAdditive(material)) return nullptr;  // glows, but doesn't fade
    return renderer.Owner().FindInAncestors<SkinnedRenderer>();
}

}  // namespace

std::uint32_t PackColour(const Colour& colour) {
    const auto toByte = [](float channel) {
        return static_cast<std::uint32_t>(std::clamp(channel, 0.0f, 1.0f) * 255 + 0.5f);
    };
    return toByte(colour.r) | toByte(colour.g) << 8 | toByte(colour.b) << 16 | toByte(colour.a) << 24;
}

std::span<const std::uint32_t> DrawList::Drawable::Indices() const {
    if (!HasLowDetail()) return mesh->indices;
    return std::span(mesh->lowDetailIndices)
        .first(lod == 1 ? mesh->lowDetailIndices.size() : mesh->lowDetailBodyIndexCount);
}

// ---- opaque objects and shadow casters ----

// Combines the hashes of the pointers. The small members get the lowest four bits, one or two bits each.
std::size_t DrawList::DynamicBatch::Hash::operator()(const Key& key) const {
    return (std::hash<const void*>()(key.mesh) * 31 + std::hash<const void*>()(key.texture)) * 16 +
           static_cast<std::size_t>(key.canJoinMergedMesh * 8 + key.isMirrored * 4 + key.lod);
}

// Whether a copy can become a part of the merged mesh, which only has positions, normals and colours.
bool DrawList::DynamicBatch::CanJoinMergedMesh(const Drawable& drawable, const Instance& instance) {
    return !drawable.texture && instance.style.shading == Instance::kLit && instance.style.additive == 0 &&
           instance.highlight == 0;
}

// Adds a copy of a mesh.
void DrawList::DynamicBatch::Add(const Drawable& drawable, const Instance& instance) {
    const std::size_t groupIndex = FindOrAddGroup(drawable, CanJoinMergedMesh(drawable, instance));
    ++groups_[groupIndex].instanceCount;
    addedInstances_.emplace_back(groupIndex, instance);
}

// Returns the index of the group for copies of this mesh that are drawn in the same way. Adds the group if it
// doesn't exist yet.
std::size_t DrawList::DynamicBatch::FindOrAddGroup(const Drawable& drawable, bool canJoinMergedMesh) {
    const Key key{.mesh = drawable.mesh.get(),
                  .texture = drawable.texture.get(),
                  .isMirrored = drawable.isMirrored,
                  .lod = drawable.lod,
                  .canJoinMergedMesh = canJoinMergedMesh};
    if (key == lastKey_) return lastGroupIndex_;  // objects often add several copies of a mesh in a row
    const auto [keyAndIndex, isNew] = groupIndices_.try_emplace(key, groups_.size());
    if (isNew) groups_.push_back({.drawable = drawable, .canJoinMergedMesh = canJoinMergedMesh});
    lastKey_ = key;
    lastGroupIndex_ = keyAndIndex->second;
    return lastGroupIndex_;
}

// Creates one draw call for each group of copies. Groups of small meshes get none, but are merged into a
// single mesh, which SceneRenderer::DrawMergedMesh() draws.
void DrawList::DynamicBatch::CreateDrawCalls() {
    for (InstanceGroup& group : groups_) {
        group.verticesToMerge = FindMergeableVertices(group);
        if (!group.IsMerged()) AddEmptyDrawCall(group);
    }
    for (const auto& [groupIndex, instance] : addedInstances_) {
        InstanceGroup& group = groups_[groupIndex];
        if (group.IsMerged())
            AppendToMergedMesh(group.drawable, *group.verticesToMerge, instance);
        else
            AddInstanceToDrawCall(group, instance);
    }
}

// Adds a draw call with room for the instances of all copies of a group, which have to be next to each other.
// AddInstanceToDrawCall() fills it.
void DrawList::DynamicBatch::AddEmptyDrawCall(InstanceGroup& group) {
    group.nextInstance = instances.size();
    drawCalls.push_back({.drawable = std::move(group.drawable),
                         .firstInstance = instances.size(),
                         .instanceCount = group.instanceCount});
    instances.resize(instances.size() + group.instanceCount);
}

void DrawList::DynamicBatch::AddInstanceToDrawCall(InstanceGroup& group, const Instance& instance) {
    instances[group.nextInstance] = instance;
    ++group.nextInstance;
}

// Returns the vertices that each copy adds to the merged mesh, or null if the copies can't be merged, for
// example because they have too many triangles in total.
std::optional<DrawList::DynamicBatch::VertexRange> DrawList::DynamicBatch::FindMergeableVertices(
    const InstanceGroup& group) {
    constexpr std::size_t kMaxMerged = 1500;  // vertices, and also triangles, of all copies together
    if (!group.canJoinMergedMesh) return std::nullopt;
    const auto triangles = group.drawable.Indices();
    if (triangles.empty() || triangles.size() / 3 * group.instanceCount > kMaxMerged) return std::nullopt;
    const auto [first, last] = std::ranges::minmax(triangles);
    const std::uint32_t vertexCount = last - first + 1;
    if (vertexCount * group.instanceCount > kMaxMerged) return std::nullopt;
    return VertexRange{first, vertexCount};
}

// Appends a copy of a mesh to the merged mesh. `sourceVertices` are those that the level of detail needs.
void DrawList::DynamicBatch::AppendToMergedMesh(const Drawable& drawable, const VertexRange& sourceVertices,
                                                const Instance& instance) {
    const auto firstNewVertex = static_cast<std::uint32_t>(vertices.size());
    AppendTransformedVertices(*drawable.mesh, sourceVertices, instance);
    const auto sourceIndices = drawable.Indices();
    for (std::size_t i = 0; i < sourceIndices.size(); i += 3) {
        std::array<std::uint32_t, 3> triangle{sourceIndices[i], sourceIndices[i + 1], sourceIndices[i + 2]};
        if (drawable.isMirrored) std::swap(triangle[1], triangle[2]);  // otherwise it would face backwards
        for (const std::uint32_t index : triangle)
            indices.push_back(index - sourceVertices.first + firstNewVertex);
    }
}

// Appends vertices to the merged mesh, with their final positions and colours. Merged meshes have no texture,
// so texture coordinates are left out.
void DrawList::DynamicBatch::AppendTransformedVertices(const Mesh& mesh, const VertexRange& sourceVertices,
                                                       const Instance& instance) {
    const std::array<glm::vec3, 3> normalMatrix = NormalMatrix(instance.meshToWorld);
    const std::size_t firstNewVertex = vertices.size();
    vertices.resize(firstNewVertex + sourceVertices.count);
    for (std::uint32_t i = 0; i < sourceVertices.count; ++i) {
        const Mesh::Vertex& source = mesh.vertices[sourceVertices.first + i];
        Mesh::Vertex& merged = vertices[firstNewVertex + i];
        merged.position = TransformPoint(instance.meshToWorld, source.position);
        merged.normal = TransformNormal(normalMatrix, source.normal);
        merged.colour = MultiplyColours(source.colour, instance.colour);
    }
}

void DrawList::DynamicBatch::Clear() {
    drawCalls.clear();
    instances.clear();
    vertices.clear();
    indices.clear();
    groups_.clear();
    groupIndices_.clear();
    lastKey_ = {};
    addedInstances_.clear();
}

// ---- collecting what a camera sees ----

// Asks all renderers on visible layers for what they show, and sorts that into few draw calls.
void DrawList::Collect(const Camera& newCamera) {
    const LayerMask visibleLayers = newCamera.VisibleLayers();
    PrepareForCamera(newCamera, visibleLayers);
    for (const Renderer* renderer : ActiveComponents<Renderer>::All())
        if (ContainsLayer(visibleLayers, renderer->Owner().layer)) renderer->AddTo(*this);

    opaque.CreateDrawCalls();
    shadowCasters.CreateDrawCalls();
    RemoveHiddenSmoke();
    SortTransparent();
}

// Replaces what the last camera has seen by the light and the static objects that this camera sees.
void DrawList::PrepareForCamera(const Camera& newCamera, LayerMask visibleLayers) {
    Clear();
    SetCamera(newCamera);
    sky = CurrentSky();
    lighting = Lighting::FromActiveLights();
    staticBatch.Update(World::current->clock.frameNumber, lighting);
    isViewModelPass = IsViewModelCamera();
    if (isViewModelPass) return;  // drawn over a finished world, with the light that was prepared for it
    FindStaticTriangles(visibleLayers);
    PrepareWorldLight(visibleLayers);
}

// Whether the camera adds the player's hands and weapon to the world that another camera has drawn in this
// frame. Returns false without a static batch, which is the mesh of all static objects. Each camera then
// needs its own area of the shadow map, and can't use that of the first camera.
bool DrawList::IsViewModelCamera() const {
    const bool isWorldDrawn = lastWorldFrame_ == World::current->clock.frameNumber;
    return isWorldDrawn && camera->clear == Camera::Clear::Depth && !staticBatch.IsEmpty();
}

void DrawList::FindStaticTriangles(LayerMask visibleLayers) {
    const glm::vec2 screenSize = Screen::Instance().size;
    const float viewportHeight = screenSize.y * Quality::Instance().ResolutionScale(screenSize);
    staticBatch.FindVisibleTriangles(view, eye, visibleLayers, viewportHeight, staticTriangles);
}

// Sets the area of the shadow map, the flashes, and where the viewer is. They also light the view model that
// is drawn over this world.
void DrawList::PrepareWorldLight(LayerMask visibleLayers) {
    // A camera that doesn't clear everything only adds objects to an image, so no view model follows it.
    const bool showsWholeWorld = camera->clear == Camera::Clear::Everything;
    lastWorldFrame_ = showsWholeWorld ? World::current->clock.frameNumber : kNoFrame;
    viewerPose = {eye, camera->Owner().WorldPose().rotation, {1, 1, 1}};
    FitShadowFrustum();
    FindFlashes(visibleLayers);
}

// Removes what the last camera has seen, but keeps the shadow map's area and the flashes. The lists keep
// their memory for the next frame.
void DrawList::Clear() {
    opaque.Clear();
    shadowCasters.Clear();
    dynamicShadowAreas.clear();
    lastShadowCaster_ = nullptr;
    transparentDrawCalls.clear();
    transparentInstances.clear();
    transparentVertices.clear();
    pendingDraws_.clear();
    unsortedInstances_.clear();
}

// Stores the camera's position and axes, and how far the camera is zoomed in.
void DrawList::SetCamera(const Camera& newCamera) {
    constexpr float kDefaultFieldOfView = 60;  // degrees
    camera = &newCamera;
    view = newCamera.ViewFrustum();
    const Pose& pose = newCamera.Owner().WorldPose();
    eye = pose.position;
    right = pose.rotation * glm::vec3(1, 0, 0);
    up = pose.rotation * glm::vec3(0, 1, 0);
    forward = pose.Forward();
    const float defaultTangent = std::tan(glm::radians(kDefaultFieldOfView) / 2);
    zoomDistanceFactor_ = std::min(newCamera.TanHalfFieldOfView() / defaultTangent, 1.0f);
}

// Sets the area that the shadow map covers. With a static batch, that is the region in which most objects of
// the batch stand. Otherwise it is a square around the view.
void DrawList::FitShadowFrustum() {
    const Light* const sun = lighting.sunLight;
    if (!sun || sun->shadows == Light::Shadows::None) return;
    if (staticBatch.IsEmpty()) {
        FitShadowFrustumToView(*sun);
    } else {
        shadowFrustum = staticBatch.ShadowFrustum();
        shadowAreaSize = staticBatch.ShadowAreaSize();
    }
}

// Lets the shadow map cover a square around the part of the view in which shadows are drawn, as seen from the
// sun.
void DrawList::FitShadowFrustumToView(const Light& sun) {
    // The square starts a little behind the camera, and ends at the shadow distance.
    const float shadowDistance = std::min(sun.shadowDistance, camera->farPlane);
    const float size = shadowDistance * 1.1f;
    const glm::vec3 centre = eye + forward * shadowDistance * 0.45f;
    const glm::quat sunRotation = sun.Owner().WorldPose().rotation;
    // Shadow edges would flicker if the centre followed the camera by less than a texel.
    const float texelSize = size / static_cast<float>(Quality::Instance().shadowMapSize);
    const glm::vec3 snappedCentre = SnapToShadowTexel(centre, sunRotation, texelSize);
    shadowAreaSize = glm::vec2(size);
    shadowFrustum = MakeSquareSunFrustum(snappedCentre, sunRotation, size);
}

// Returns where the flash of the player's own weapon lights the world: in front of the player, because the
// weapon itself isn't in the world.
glm::vec3 DrawList::OwnFlashPosition() const {
    constexpr float kDistance = 2;  // metres
    return eye + forward * kDistance;
}

// Returns where a flash lights the world. Flashes on a layer that the world's camera doesn't show are those
// of the player's own weapon, which another camera draws.
glm::vec3 DrawList::FlashPosition(const Light& flash, LayerMask visibleLayers) const {
    const bool isOnOwnWeapon = !ContainsLayer(visibleLayers, flash.Owner().layer);
    return isOnOwnWeapon ? OwnFlashPosition() : flash.Owner().WorldPose().position;
}

// Finds the flashes, such as muzzle flashes and explosions, that light something in view.
void DrawList::FindFlashes(LayerMask visibleLayers) {
    flashes.clear();
    if (!Quality::Instance().muzzleAndExplosionLights) return;
    for (const Light* light : ActiveComponents<Light>::All()) {
        if (light->kind != Light::Kind::Flash) continue;
        const float strength = light->CurrentStrength();
        if (strength <= 0) continue;
        const glm::vec3 position = FlashPosition(*light, visibleLayers);
        if (!view.Intersects({position - light->range, position + light->range})) continue;
        const glm::vec3 colour(light->colour.r, light->colour.g, light->colour.b);
        flashes.push_back({position, colour * strength, light->range});
    }
    DimOverlappingFlashes();
}

// Dims flashes that are close to each other, so that together they are only as bright as the brightest of
// them. Otherwise many shots at once would blind the player.
void DrawList::DimOverlappingFlashes() {
    const std::vector<Flash> undimmed = flashes;
    for (Flash& flash : flashes) {
        float sum = 0, brightest = 0;
        for (const Flash& other : undimmed) {  // also `flash` itself
            const float brightness = BrightnessAt(other, flash);
            sum += brightness;
            brightest = std::max(brightest, brightness);
        }
        if (sum > 0) flash.colour *= brightest / sum;
    }
}

// ---- meshes ----

bool DrawList::IsVisible(const Renderer& renderer, const Aabb& box) const {
    if (renderer.shadows == Renderer::Shadows::Only || !view.Intersects(box)) return false;
    return isViewModelPass || staticBatch.IsEmpty() || !staticBatch.IsOccluded(box);
}

// Whether the object's shadow may fall on something in view, even if the object itself isn't in view.
bool DrawList::CastsVisibleShadow(const Renderer& renderer, const Aabb& box) const {
    const Light* const sun = lighting.sunLight;
    if (isViewModelPass || !sun || sun->shadows == Light::Shadows::None) return false;
    return renderer.shadows != Renderer::Shadows::Off && shadowFrustum.Intersects(box) &&
           view.Intersects(IncludeShadow(box, lighting.directionToSun));
}

// Returns the level of detail for an object that isn't in the static batch. Such objects lose detail at half
// the distance of static ones.
int DrawList::LodOf(const Aabb& box) const {
    if (isViewModelPass) return 0;  // the player's own weapon is right in front of the camera
    return Quality::Instance().LodAt(glm::distance(box.Centre(), eye) * zoomDistanceFactor_ * 2);
}

// Adds a mesh to the objects in view, to the shadow casters, or to both. The renderer's material with this
// index decides how the mesh looks, and may hide it.
void DrawList::AddMesh(const Renderer& renderer, const std::shared_ptr<Mesh>& mesh,
                       const CachedTransform& transform, std::size_t materialIndex) {
    const bool isVisible = IsVisible(renderer, transform.worldBounds);
    const bool castsShadow = CastsVisibleShadow(renderer, transform.worldBounds);
    if (!isVisible && !castsShadow) return;
    const Material* const material = FindVisibleMaterial(renderer, materialIndex);
    if (!material) return;
    const MeshToDraw meshToDraw{.renderer = renderer,
                                .material = *material,
                                .mesh = mesh,
                                .transform = transform,
                                .instance = MakeInstance(*material, transform.meshToWorld),
                                .isVisible = isVisible,
                                .castsShadow = castsShadow};
    if (material->shader == kOutlineShader)
        AddOutline(meshToDraw);
    else if (meshToDraw.IsTransparent())
        AddTransparentMesh(meshToDraw);
    else
        AddOpaqueMesh(meshToDraw);
}

DrawList::Drawable DrawList::DrawableOf(const MeshToDraw& meshToDraw) const {
    return {meshToDraw.mesh, meshToDraw.material.texture, meshToDraw.transform.isMirrored,
            LodOf(meshToDraw.transform.worldBounds)};
}

void DrawList::AddOpaqueMesh(const MeshToDraw& meshToDraw) {
    if (meshToDraw.castsShadow) AddShadowCaster(meshToDraw, /*sinkDepth=*/0);
    if (meshToDraw.isVisible) opaque.Add(DrawableOf(meshToDraw), meshToDraw.instance);
}

// Adds a part of a fading character, or another transparent object, which casts no shadow.
void DrawList::AddTransparentMesh(const MeshToDraw& meshToDraw) {
    if (meshToDraw.material.colour.a <= 0) return;
    if (const auto character = FindFadingCharacter(meshToDraw.renderer, meshToDraw.material))
        AddFadingMesh(meshToDraw, *character);
    else if (meshToDraw.isVisible)
        AddPendingDraw(meshToDraw.renderer, meshToDraw.material, {.drawable = DrawableOf(meshToDraw)},
                       meshToDraw.instance, meshToDraw.transform.worldBounds.Centre());
}

// Adds a part of a character that fades in or out. The depth of the whole character is drawn before its
// colours, so that the character's own inner and rear parts, like the weapon on its back, don't show through
// its front.
void DrawList::AddFadingMesh(const MeshToDraw& meshToDraw, const SkinnedRenderer& character) {
    if (meshToDraw.castsShadow)
        AddShadowCaster(meshToDraw, ShadowSinkDepth(character, meshToDraw.material.colour.a));
    if (!meshToDraw.isVisible) return;
    const Drawable drawable = DrawableOf(meshToDraw);
    const glm::vec3 characterCentre = character.Bounds().Centre();
    for (const bool depthOnly : {true, false})
        AddPendingDraw(meshToDraw.renderer, meshToDraw.material,
                       {.drawable = drawable, .depthOnly = depthOnly}, meshToDraw.instance, characterCentre);
}

// Adds a transparent draw call, which SortTransparent() sorts by the distance of `sortPosition`.
void DrawList::AddPendingDraw(const Renderer& renderer, const Material& material, DrawCall draw,
                              const Instance& instance, const glm::vec3& sortPosition) {
    draw.firstInstance = unsortedInstances_.size();
    draw.instanceCount = 1;
    unsortedInstances_.push_back(instance);
    pendingDraws_.push_back({.renderer = &renderer,
                             .renderQueue = material.renderQueue,
                             .viewDepth = glm::dot(sortPosition - eye, forward),
                             .submissionIndex = pendingDraws_.size(),
                             .draw = std::move(draw)});
}

// Adds an outline around an object: a larger copy of the mesh that is turned inside out. Only the far side of
// the copy is drawn, so that the copy is seen around the mesh, but doesn't hide it.
void DrawList::AddOutline(const MeshToDraw& meshToDraw) {
    constexpr float kMinWidth = 0.004f;  // metres per metre of distance, to be visible from afar
    if (!meshToDraw.isVisible) return;
    const float minWidth = glm::distance(meshToDraw.transform.worldBounds.Centre(), eye) * kMinWidth;
    const float width = std::max(FindShaderParameter(meshToDraw.material, "_OutlineWidth"), minWidth);
    Instance instance = meshToDraw.instance;
    ScaleMatrixForOutline(*meshToDraw.mesh, width, instance.meshToWorld);
    instance.highlight = instance.colour;  // covers the colours of the mesh's vertices
    opaque.Add({meshToDraw.mesh, nullptr, !meshToDraw.transform.isMirrored}, instance);
}

// Adds a mesh to the shadow casters, moved down by `sinkDepth` metres.
void DrawList::AddShadowCaster(const MeshToDraw& meshToDraw, float sinkDepth) {
    // With a static batch, all shadows are drawn in the lowest level of detail, which is faster and hardly
    // changes them.
    const int lod = staticBatch.IsEmpty() ? 0 : Quality::kLowestLod;
    Instance instance = meshToDraw.instance;
    instance.meshToWorld[1].w -= sinkDepth;
    shadowCasters.Add({meshToDraw.mesh, nullptr, meshToDraw.transform.isMirrored, lod}, instance);
    const glm::vec3 offset(0, sinkDepth, 0);
    const Aabb& box = meshToDraw.transform.worldBounds;
    AddShadowArea(meshToDraw.renderer, {box.min - offset, box.max - offset});
}

// Remembers the area of the shadow map in which a moving object is drawn. In the next frame, SceneRenderer
// removes the object's shadow from this area. All meshes of one renderer share an area.
void DrawList::AddShadowArea(const Renderer& renderer, const Aabb& box) {
    const Rect meshArea = shadowFrustum.ProjectedRect(box);
    if (lastShadowCaster_ == &renderer) {
        Rect& area = dynamicShadowAreas.back();
        area = {glm::min(area.min, meshArea.min), glm::max(area.max, meshArea.max)};
    } else {
        dynamicShadowAreas.push_back(meshArea);
        lastShadowCaster_ = &renderer;
    }
}

// ---- quads, which are transparent rectangles: particles, trails, decals, sprites ----

// Adds the quads of one renderer, such as all particles of an effect. They are sorted as a whole by the
// distance of `sortPosition`, and fade out within `depthFadeDistance` of a surface.
void DrawList::AddTransparentQuads(const Renderer& renderer, std::span<const Mesh::Vertex> worldVertices,
                                   const glm::vec3& sortPosition, const std::shared_ptr<Texture>& texture,
                                   float depthFadeDistance) {
    const Material* const material = FindVisibleMaterial(renderer, /*index=*/0);
    if (!material || worldVertices.empty()) return;
    Instance instance = MakeInstance(*material, Instance::kIdentityMatrix);
    const bool hasOwnMaterial = !renderer.materials.empty();
    if (!hasOwnMaterial) instance.style.shading = Instance::kUnlit;  // unlike meshes
    instance.style.depthFadeDistance = depthFadeDistance;
    const std::size_t firstVertex = transparentVertices.size();
    transparentVertices.insert(transparentVertices.end(), worldVertices.begin(), worldVertices.end());
    AddPendingDraw(renderer, *material,
                   {.drawable = {.mesh = nullptr, .texture = texture ? texture : material->texture},
                    .firstVertex = firstVertex,
                    .vertexCount = worldVertices.size()},
                   instance, sortPosition);
}

// ---- smoke that is hidden by nearer smoke, and needn't be drawn ----

namespace {

constexpr int kSmokeGridWidth = 32, kSmokeGridHeight = 18;  // the screen is divided into these cells
constexpr float kUnitSquareDiagonal = 1.42f;

// How much shows through the smoke in each cell: 1 without smoke, 0 behind thick smoke.
using SmokeGrid = std::array<float, kSmokeGridWidth * kSmokeGridHeight>;

// Whether quads are smoke, which fades out in front of surfaces and hides what is behind it.
bool IsSmoke(const DrawList::Instance& instance) {
    return instance.style.depthFadeDistance > 0 && instance.style.additive <= 0;
}

// Returns the alpha of a pixel, from 0 to 1. In all texture formats, it is the pixel's last byte.
float AlphaAt(const Texture& texture, int x, int y) {
    const int nextPixelStart = (y * texture.Size().x + x + 1) * texture.BytesPerPixel();
    return texture.Pixels()[static_cast<std::size_t>(nextPixelStart - 1)] / 255.0f;
}

// Returns half the length of a square's sides, from two opposite corners.
float HalfSideOfSquare(const glm::vec3& corner, const glm::vec3& oppositeCorner) {
    const float diagonal = glm::distance(corner, oppositeCorner);
    return diagonal / 2 / kUnitSquareDiagonal;
}

// Converts a position in clip space, where the view goes from -1 to 1, into a position in cells of the grid.
glm::vec2 ClipSpaceToSmokeGrid(const glm::vec2& clipPosition) {
    return (clipPosition + 1.0f) / 2.0f * glm::vec2(kSmokeGridWidth, kSmokeGridHeight);
}

// Returns the width and height in clip space of something that is one metre large and one metre away.
glm::vec2 ClipUnitsPerMetre(const Frustum& view) {
    const glm::mat4 rows = glm::transpose(view.ToClip());  // the first is for widths, the second for heights
    return {glm::length(glm::vec3(rows[0])), glm::length(glm::vec3(rows[1]))};
}

// Returns how many columns and rows of the grid something covers. `size` and `viewDepth` are in metres.
glm::vec2 SizeInSmokeGrid(float size, float viewDepth, const glm::vec2& clipUnitsPerMetre) {
    const glm::vec2 clipSize = clipUnitsPerMetre * size / viewDepth;
    return clipSize / 2.0f * glm::vec2(kSmokeGridWidth, kSmokeGridHeight);
}

}  // namespace

struct DrawList::SmokeParticle {
    float viewDepth;                         // metres in front of the camera
    glm::vec2 centreInGrid, halfSizeInGrid;  // in cells of the smoke grid
    std::size_t firstVertex;
    RingOpacities opacityByRing;

    // Returns the lowest opacity at a distance from the centre, which is 1 at the edge.
    float MinOpacityAt(float radius) const {
        const std::size_t ring = RingAt(radius);
        return ring < kRingCount ? opacityByRing[ring] : 0;
    }
    struct CellRange {
        glm::ivec2 first, end;
    };
    CellRange Cells() const;
    bool IsVisible(const SmokeGrid& visibility) const;
    void OccludeCells(SmokeGrid& visibility) const;
};

// Returns the cells that the particle may touch. Cells outside the screen are left out.
DrawList::SmokeParticle::CellRange DrawList::SmokeParticle::Cells() const {
    const auto toCell = [](const glm::vec2& position) {
        return glm::ivec2(glm::clamp(position, glm::vec2(0), glm::vec2(kSmokeGridWidth, kSmokeGridHeight)));
    };
    const glm::vec2 halfDiagonal = halfSizeInGrid * kUnitSquareDiagonal;  // particles can be rotated
    return {toCell(centreInGrid - halfDiagonal), toCell(centreInGrid + halfDiagonal + 1.0f)};
}

// Whether the nearer smoke lets anything through in one of the cells that the particle touches.
bool DrawList::SmokeParticle::IsVisible(const SmokeGrid& visibility) const {
    constexpr float kMinVisibility = 0.01f;
    const auto [first, end] = Cells();
    for (int y = first.y; y < end.y; ++y)
        for (int x = first.x; x < end.x; ++x)
            if (visibility[static_cast<std::size_t>(y * kSmokeGridWidth + x)] > kMinVisibility) return true;
    return false;
}

// Lowers the visibility of all cells that the particle covers completely.
void DrawList::SmokeParticle::OccludeCells(SmokeGrid& visibility) const {
    const auto [first, end] = Cells();
    for (int y = first.y; y < end.y; ++y)
        for (int x = first.x; x < end.x; ++x) {
            // Smoke gets thinner towards its edge, so a cell is hidden the least at its outermost corner.
            const glm::vec2 centreToFarthestCorner = glm::abs(glm::vec2(x, y) + 0.5f - centreInGrid) + 0.5f;
            const float radius = glm::length(centreToFarthestCorner / halfSizeInGrid);
            visibility[static_cast<std::size_t>(y * kSmokeGridWidth + x)] *= 1 - MinOpacityAt(radius);
        }
}

// Removes smoke particles that are hidden by nearer ones. In thick smoke there are hundreds of them, and each
// one close to the camera takes as long to draw as the whole world behind it.
void DrawList::RemoveHiddenSmoke() {
    std::vector<SmokeParticle> smoke = CollectSmoke();
    if (smoke.empty()) return;
    std::ranges::sort(smoke, {}, &SmokeParticle::viewDepth);
    const std::vector<bool> isHidden = FindHiddenSmoke(smoke);
    for (PendingDraw& pending : pendingDraws_) RemoveHiddenQuads(isHidden, pending.draw);
}

// Removes hidden quads from a draw call. Those that stay move up to the start of the draw call's vertices.
// `isHidden` is true at the first vertex of each hidden quad.
void DrawList::RemoveHiddenQuads(const std::vector<bool>& isHidden, DrawCall& draw) {
    const auto begin = transparentVertices.begin() + static_cast<std::ptrdiff_t>(draw.firstVertex);
    auto end = begin;
    for (std::size_t i = 0; i < draw.vertexCount; i += kVerticesPerQuad)
        if (!isHidden[draw.firstVertex + i])
            end = std::copy_n(begin + static_cast<std::ptrdiff_t>(i), kVerticesPerQuad, end);
    draw.vertexCount = static_cast<std::size_t>(end - begin);
}

// Returns all smoke particles in front of the camera.
std::vector<DrawList::SmokeParticle> DrawList::CollectSmoke() {
    std::vector<SmokeParticle> smoke;
    const glm::vec2 clipUnitsPerMetre = ClipUnitsPerMetre(view);
    for (const PendingDraw& pending : pendingDraws_) {
        const bool isSmoke = IsSmoke(unsortedInstances_[pending.draw.firstInstance]);
        if (isSmoke) AddSmokeParticles(pending.draw, clipUnitsPerMetre, smoke);
    }
    return smoke;
}

// Adds the particles of a draw call that are in front of the camera. Each quad is one particle.
void DrawList::AddSmokeParticles(const DrawCall& draw, const glm::vec2& clipUnitsPerMetre,
                                 std::vector<SmokeParticle>& smoke) {
    for (std::size_t i = 0; i < draw.vertexCount; i += kVerticesPerQuad) {
        const auto particle =
            ProjectSmokeParticle(draw.firstVertex + i, draw.drawable.texture, clipUnitsPerMetre);
        if (particle) smoke.push_back(*particle);
    }
}

// Returns the position, size and opacity of a particle in the smoke grid, whose cells divide the screen.
// Returns null if the particle isn't in front of the camera.
std::optional<DrawList::SmokeParticle> DrawList::ProjectSmokeParticle(
    std::size_t firstQuadVertex, const std::shared_ptr<const Texture>& texture,
    const glm::vec2& clipUnitsPerMetre) {
    const Mesh::Vertex &corner = transparentVertices[firstQuadVertex],
                       &oppositeCorner = transparentVertices[firstQuadVertex + 2];
    const glm::vec3 worldCentre = (corner.position + oppositeCorner.position) / 2.0f;
    const glm::vec4 clipCentre = view.ToClip() * glm::vec4(worldCentre, 1);
    const float viewDepth = clipCentre.w;
    if (viewDepth <= camera->nearPlane) return std::nullopt;
    const float halfSize = HalfSideOfSquare(corner.position, oppositeCorner.position);
    return SmokeParticle{.viewDepth = viewDepth,
                         .centreInGrid = ClipSpaceToSmokeGrid(glm::vec2(clipCentre) / viewDepth),
                         .halfSizeInGrid = SizeInSmokeGrid(halfSize, viewDepth, clipUnitsPerMetre),
                         .firstVertex = firstQuadVertex,
                         .opacityByRing = ParticleOpacities(texture, corner.colour)};
}

// Returns how much a smoke particle hides in each ring. The alpha of its colour makes the whole texture more
// transparent.
DrawList::RingOpacities DrawList::ParticleOpacities(const std::shared_ptr<const Texture>& texture,
                                                    std::uint32_t colour) {
    const float particleAlpha = static_cast<float>(colour >> 24) / 255;
    RingOpacities opacities = TextureOpacities(texture);
    for (float& opacity : opacities) opacity *= particleAlpha;
    return opacities;
}

// Finds the particles that can't be seen behind nearer ones. For each cell of the screen, the function tracks
// how much still shows through the smoke so far. A particle is hidden if nothing shows in any cell that it
// touches. The result is true at the indices of the hidden particles' first vertices.
std::vector<bool> DrawList::FindHiddenSmoke(const std::vector<SmokeParticle>& nearestFirst) const {
    SmokeGrid visibility;
    visibility.fill(1);
    std::vector<bool> isHidden(transparentVertices.size());
    for (const SmokeParticle& particle : nearestFirst) {
        if (particle.IsVisible(visibility))
            particle.OccludeCells(visibility);
        else
            isHidden[particle.firstVertex] = true;
    }
    return isHidden;
}

// Returns how much a smoke texture hides in each ring.
const DrawList::RingOpacities& DrawList::TextureOpacities(const std::shared_ptr<const Texture>& texture) {
    static constexpr RingOpacities kOpaque{1, 1, 1, 1, 1, 1, 1, 1, 1, 1};
    if (!texture) return kOpaque;
    if (texture != lastSmokeTexture_) {  // most particles have the same texture
        lastSmokeTexture_ = texture;
        lastTextureOpacities_ = FindMinOpacityPerRing(*texture);
    }
    return lastTextureOpacities_;
}

// Divides a texture into rings around its centre, and returns the opacity of the most transparent pixel in
// each. However a particle is rotated, it hides at least this much of what is behind it.
DrawList::RingOpacities DrawList::FindMinOpacityPerRing(const Texture& texture) {
    RingOpacities opacities;
    opacities.fill(1);
    const glm::ivec2 size = texture.Size();
    for (int y = 0; y < size.y; ++y)
        for (int x = 0; x < size.x; ++x) {
            // 0 in the centre of the texture, and 1 in the middle of each edge.
            const float radius = glm::length((glm::vec2(x, y) + 0.5f) / glm::vec2(size) * 2.0f - 1.0f);
            const std::size_t ring = RingAt(radius);
            if (ring >= kRingCount) continue;  // in a corner of the texture, outside of all rings
            opacities[ring] = std::min(opacities[ring], AlphaAt(texture, x, y));
        }
    return opacities;
}

// ---- the order of transparent draws ----

// Sorts the pending draw calls from far to near, because each is blended over those behind it. Materials and
// renderers can set another order.
void DrawList::SortPendingDraws() {
    // Sorting layers are compared as text, so their names decide which layer is drawn first. At the same
    // distance, draw calls that write only depths come first, because they have to hide what is inside a
    // fading character before its colours are drawn.
    const auto sortKey = [](const PendingDraw& pending) {
        const Renderer& renderer = *pending.renderer;
        return std::tuple(pending.renderQueue, std::string_view(renderer.sortingLayer), renderer.sortingOrder,
                          -pending.viewDepth, !pending.draw.depthOnly, pending.submissionIndex);
    };
    std::ranges::sort(pendingDraws_, {}, sortKey);
}

// Fills `transparentDrawCalls` with all transparent objects, in the order in which they have to be drawn.
// Neighbours that look the same become one draw call.
void DrawList::SortTransparent() {
    SortPendingDraws();
    // The loop copies the vertices of the quads from unsortedVertices_ back in the new order.
    std::swap(transparentVertices, unsortedVertices_);
    transparentVertices.clear();
    for (const PendingDraw& pending : pendingDraws_) {
        if (pending.draw.drawable.mesh)
            AppendOrMergeMesh(pending.draw);
        else if (pending.draw.vertexCount > 0)  // otherwise all its quads were hidden
            AppendOrMergeQuads(pending.draw);
    }
}

bool DrawList::HasSameMeshAndTextureAsLastDraw(const DrawCall& draw) const {
    return !transparentDrawCalls.empty() && transparentDrawCalls.back().drawable == draw.drawable &&
           transparentDrawCalls.back().depthOnly == draw.depthOnly;
}

bool DrawList::CanMergeWithLastDraw(const DrawCall& quads, const Instance& instance) const {
    return HasSameMeshAndTextureAsLastDraw(quads) &&
           transparentInstances[transparentDrawCalls.back().firstInstance] == instance;
}

// Appends the next mesh in the sorted order to `transparentDrawCalls`. If the last draw call in that list is
// for the same mesh and texture, the mesh is merged with it, because each draw call costs time.
void DrawList::AppendOrMergeMesh(const DrawCall& unsortedDraw) {
    const std::size_t sortedInstance = transparentInstances.size();
    transparentInstances.push_back(unsortedInstances_[unsortedDraw.firstInstance]);
    if (HasSameMeshAndTextureAsLastDraw(unsortedDraw)) {
        transparentDrawCalls.back().instanceCount += unsortedDraw.instanceCount;
        return;
    }
    DrawCall& sortedDraw = transparentDrawCalls.emplace_back(unsortedDraw);
    sortedDraw.firstInstance = sortedInstance;
}

// Copies the vertices of quads from unsortedVertices_ to the end of `transparentVertices`.
void DrawList::AppendTransparentVertices(const DrawCall& quads) {
    const auto begin = unsortedVertices_.begin() + static_cast<std::ptrdiff_t>(quads.firstVertex);
    const auto end = begin + static_cast<std::ptrdiff_t>(quads.vertexCount);
    transparentVertices.insert(transparentVertices.end(), begin, end);
}

// Adds quads to the last draw call if they look the same, or else as a new draw call. Has to be called in the
// sorted order.
void DrawList::AppendOrMergeQuads(const DrawCall& unsortedDraw) {
    const std::size_t firstSortedVertex = transparentVertices.size();
    AppendTransparentVertices(unsortedDraw);
    const Instance& instance = unsortedInstances_[unsortedDraw.firstInstance];
    if (CanMergeWithLastDraw(unsortedDraw, instance)) {
        transparentDrawCalls.back().vertexCount += unsortedDraw.vertexCount;
        return;
    }
    DrawCall& sortedDraw = transparentDrawCalls.emplace_back(unsortedDraw);
    sortedDraw.firstVertex = firstSortedVertex;
    sortedDraw.firstInstance = transparentInstances.size();
    transparentInstances.push_back(instance);
}

}  // namespace engine
