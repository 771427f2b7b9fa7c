#include "engine/render/draw_list.h"

#include <algorithm>
#include <glm/ext/matrix_clip_space.hpp>
#include <glm/geometric.hpp>
#include <glm/gtc/quaternion.hpp>
#include <glm/matrix.hpp>
#include <tuple>

#include "engine/render/active_list.h"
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

// Returns the renderer's material at this index, or the last one if the list is shorter. A renderer without
// any materials has the default one. If the material is null, the mesh isn't drawn.
const Material* FindMaterial(const Renderer& renderer, std::size_t index) {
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

// Copies from the material what each instance passes to the shaders: the colour, how light affects it, and
// the highlight, a colour that is blended over the whole object while the parameter "_HighlightedOn" is set.
void FillInstanceFromMaterial(const Material& material, DrawList::Instance& instance) {
    using Instance = DrawList::Instance;
    const bool isAdditive = material.shader == kAdditiveShader;
    const bool isShadowCatcher = material.shader == kShadowCatcherShader;  // shows only shadows
    const bool isUnlit = isAdditive || material.shader == kUnlitShader || material.shader == kOutlineShader;
    instance.colour = PackColour(material.colour);
    instance.shading = isShadowCatcher ? Instance::kShadowCatcher
                       : isUnlit       ? Instance::kUnlit
                                       : Instance::kLit;
    instance.additive = isAdditive ? 1 : 0;
    const bool isHighlighted = FindShaderParameter(material, "_HighlightedOn") > 0;
    if (!isHighlighted) return;
    constexpr Colour kDefaultHighlight{1, 1, 1, 0.35f};
    const auto highlightColour = material.colours.find("_HighlightColor");
    instance.highlight =
        PackColour(highlightColour == material.colours.end() ? kDefaultHighlight : highlightColour->second);
}

// Returns what the shaders need to know about quads with this material. Quads without a material of their own
// are unlit. Particles and trails turn with the camera, so they have no real normal from which their light
// could be calculated.
DrawList::Instance MakeQuadInstance(const Material& material, bool hasOwnMaterial, float depthFadeDistance) {
    DrawList::Instance instance;
    FillInstanceFromMaterial(material, instance);
    if (!hasOwnMaterial) instance.shading = DrawList::Instance::kUnlit;
    instance.depthFadeDistance = depthFadeDistance;
    return instance;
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
    std::uint32_t product = 0;
    for (int shift = 0; shift < 32; shift += 8)
        product |= ((a >> shift & 255) * (b >> shift & 255) + 127) / 255 << shift;
    return product;
}

float Brightness(const glm::vec3& colour) { return std::max({colour.r, colour.g, colour.b}); }

// Moves a point in the world to the nearest texel, which is a pixel of the shadow map. Texels are aligned to
// the sun, so the point is rotated into the sun's space and back.
glm::vec3 SnapToShadowTexel(const glm::vec3& worldPoint, const glm::quat& sunRotation, float texelSize) {
    const glm::vec3 sunPoint = glm::inverse(sunRotation) * worldPoint;
    const glm::vec3 snappedSunPoint(glm::round(glm::vec2(sunPoint) / texelSize) * texelSize, sunPoint.z);
    return sunRotation * snappedSunPoint;
}

// Returns the character that an object belongs to if the character is fading in or out. Such a character is
// transparent with all that it wears and holds. Returns null for all other objects, such as glass.
Ref<SkinnedRenderer> FindFadingCharacter(const Renderer& renderer, bool isAlphaBlended) {
    return isAlphaBlended ? renderer.Owner().FindInAncestors<SkinnedRenderer>() : nullptr;
}

// Returns by how many metres the shadow of a character that fades in or out is moved down. All shadows are
// equally dark, so a fading character's shadow can't get lighter. It sinks into the ground instead. Returns 0
// for objects that don't belong to a fading character.
float ShadowSinkDepth(const Ref<SkinnedRenderer>& fadingCharacter, float opacity) {
    return fadingCharacter ? (1 - opacity) * fadingCharacter->Bounds().Size().y : 0;
}

}  // namespace

std::uint32_t PackColour(const Colour& colour) {
    const auto toByte = [](float channel) {
        return static_cast<std::uint32_t>(std::clamp(channel, 0.0f, 1.0f) * 255 + 0.5f);
    };
    return toByte(colour.r) | toByte(colour.g) << 8 | toByte(colour.b) << 16 | toByte(colour.a) << 24;
}

std::span<const std::uint32_t> DrawList::Drawable::Indices() const {
    if (lod == 0 || mesh->lowDetailIndices.empty()) return mesh->indices;
    return std::span(mesh->lowDetailIndices)
        .first(lod == 1 ? mesh->lowDetailIndices.size() : mesh->lowDetailBodyIndexCount);
}

// ---- opaque objects and shadow casters ----

// Combines the hashes of the pointers. The small members get the lowest four bits, one or two bits each.
std::size_t DrawList::DynamicBatch::Hash::operator()(const Key& key) const {
    return (std::hash<const void*>()(key.mesh) * 31 + std::hash<const void*>()(key.texture)) * 16 +
           static_cast<std::size_t>(key.isMergeable * 8 + key.isMirrored * 4 + key.lod);
}

// Adds a copy of a mesh to the draw call of all copies that look the same, because each draw call costs time.
void DrawList::DynamicBatch::Add(const Drawable& drawable, const Instance& instance) {
    // The mesh into which small ones are merged has only positions, normals and colours. Copies with anything
    // else, such as a texture, can't be merged, so they need a draw call of their own.
    const bool isMergeable = !drawable.texture && instance.shading == Instance::kLit &&
                             instance.additive == 0 && instance.highlight == 0;
    const std::size_t drawIndex = FindOrAddDraw(drawable, isMergeable);
    ++draws[drawIndex].instanceCount;
    pendingInstances_.emplace_back(drawIndex, instance);
}

// Returns the index of the draw call for all copies of a mesh that look the same. Copies of the same mesh
// often come one after the other, so the draw call that was used last is checked before all are searched.
// Copies that can be merged, see Add(), have their own draw call, because only whole draw calls are merged.
std::size_t DrawList::DynamicBatch::FindOrAddDraw(const Drawable& drawable, bool isMergeable) {
    const Key key{.mesh = drawable.mesh.get(),
                  .texture = drawable.texture.get(),
                  .isMirrored = drawable.isMirrored,
                  .lod = drawable.lod,
                  .isMergeable = isMergeable};
    if (draws.empty() || key != lastKey_) {
        const auto [entry, isNew] = drawIndices_.try_emplace(key, draws.size());
        if (isNew)
            draws.push_back(
                {.drawable = drawable, .firstInstance = 0, .instanceCount = 0, .isMergeable = isMergeable});
        lastKey_ = key;
        lastDrawIndex_ = entry->second;
    }
    return lastDrawIndex_;
}

// Merges all small meshes into a single one that needs only one draw call, because a draw call for each would
// take longer than transforming their few vertices here. Large meshes keep their own draw calls.
void DrawList::DynamicBatch::MergeSmallMeshes() {
    std::vector<InstanceDestination> destinations = ChooseDrawsToMerge();
    DistributeInstances(destinations);
    std::erase_if(draws, [](const DrawCall& draw) { return draw.isMerged; });
}

// Decides which draw calls are merged, and reserves a range of `instances` for each of the others. Returns
// for each draw call where its instances belong.
std::vector<DrawList::DynamicBatch::InstanceDestination> DrawList::DynamicBatch::ChooseDrawsToMerge() {
    std::vector<InstanceDestination> destinations;
    std::size_t reservedCount = 0;
    for (DrawCall& draw : draws) {
        const VertexRange mergeableVertices = FindMergeableVertices(draw);
        draw.isMerged = mergeableVertices.count > 0;  // the range is empty if merging isn't possible
        destinations.push_back({.mergeableVertices = mergeableVertices, .nextInstanceIndex = reservedCount});
        if (draw.isMerged) continue;
        draw.firstInstance = reservedCount;
        reservedCount += draw.instanceCount;
    }
    instances.resize(reservedCount);
    return destinations;
}

// Merges the instances of small meshes, and sorts all others by draw call, because a draw call needs its
// instances one after the other.
void DrawList::DynamicBatch::DistributeInstances(std::vector<InstanceDestination>& destinations) {
    for (const auto& [drawIndex, instance] : pendingInstances_) {
        const DrawCall& draw = draws[drawIndex];
        InstanceDestination& destination = destinations[drawIndex];
        if (draw.isMerged) {
            AppendToMergedMesh(draw.drawable, destination.mergeableVertices, instance);
        } else {
            instances[destination.nextInstanceIndex] = instance;
            ++destination.nextInstanceIndex;
        }
    }
}

// Returns the range of vertices that a draw call uses, or an empty range if the draw call can't be merged,
// for example because its copies have too many triangles in total.
DrawList::DynamicBatch::VertexRange DrawList::DynamicBatch::FindMergeableVertices(const DrawCall& draw) {
    constexpr std::size_t kMaxMerged = 1500;  // vertices, and also triangles, of all copies together
    if (!draw.isMergeable) return {};
    const auto triangles = draw.drawable.Indices();
    if (triangles.empty() || triangles.size() / 3 * draw.instanceCount > kMaxMerged) return {};
    const auto [first, last] = std::ranges::minmax(triangles);
    const std::uint32_t vertexCount = last - first + 1;
    if (vertexCount * draw.instanceCount > kMaxMerged) return {};
    return {first, vertexCount};
}

// Appends a copy of a mesh to the merged mesh. The copy's vertices are transformed into the world and get the
// instance's colour here, because the shader treats the merged mesh as a single object. Merged meshes have no
// texture, so texture coordinates are left out. `vertexRange` has the vertices that the level of detail
// needs.
void DrawList::DynamicBatch::AppendToMergedMesh(const Drawable& drawable, const VertexRange& vertexRange,
                                                const Instance& instance) {
    constexpr std::uint32_t kWhite = 0xffffffff;
    const std::array<glm::vec3, 3> normalMatrix = NormalMatrix(instance.meshToWorld);
    const auto firstMerged = static_cast<std::uint32_t>(vertices.size());
    vertices.resize(firstMerged + vertexRange.count);
    for (std::uint32_t i = 0; i < vertexRange.count; ++i) {
        const Mesh::Vertex& source = drawable.mesh->vertices[vertexRange.first + i];
        Mesh::Vertex& merged = vertices[firstMerged + i];
        merged.position = TransformPoint(instance.meshToWorld, source.position);
        merged.normal = TransformNormal(normalMatrix, source.normal);
        merged.colour =
            instance.colour == kWhite ? source.colour : MultiplyColours(source.colour, instance.colour);
    }
    const auto sourceIndices = drawable.Indices();
    for (std::size_t i = 0; i < sourceIndices.size(); i += 3) {
        std::array<std::uint32_t, 3> triangle{sourceIndices[i], sourceIndices[i + 1], sourceIndices[i + 2]};
        if (drawable.isMirrored) std::swap(triangle[1], triangle[2]);  // otherwise it would face backwards
        for (const std::uint32_t index : triangle) indices.push_back(index - vertexRange.first + firstMerged);
    }
}

void DrawList::DynamicBatch::Clear() {
    draws.clear();
    instances.clear();
    vertices.clear();
    indices.clear();
    drawIndices_.clear();
    pendingInstances_.clear();
}

// ---- collecting what a camera sees ----

// Asks all renderers on visible layers for what they show, and sorts that into few draw calls. In a match, a
// second camera draws the view model, which is the player's own hands and weapon, over the world. That camera
// uses the shadow map, the flashes and the viewer's position of the first one.
void DrawList::Collect(const Camera& newCamera) {
    Clear();
    SetCamera(newCamera);
    lighting = Lighting::Current();
    const auto& skies = ActiveList<Sky>::All();
    sky = skies.empty() ? nullptr : skies.back();

    const long frame = World::current->clock.frameNumber;
    const LayerMask visibleLayers = newCamera.VisibleLayers();
    staticBatch.Update(frame, lighting);
    // The first camera of a frame draws the world, and the second one may draw the view model over it.
    isViewModelPass = IsViewModelCamera(newCamera, frame);
    if (!isViewModelPass) BeginWorldPass(visibleLayers, frame);
    for (const Renderer* renderer : ActiveList<Renderer>::All()) {
        const bool isLayerVisible = visibleLayers >> renderer->Owner().layer & 1;
        if (isLayerVisible) renderer->AddDrawCalls(*this);
    }
    opaque.MergeSmallMeshes();
    shadowCasters.MergeSmallMeshes();
    RemoveHiddenSmoke();
    SortTransparent();
}

// Whether a camera adds the player's hands and weapon to the world that another camera has drawn in this
// frame. Returns false without a static batch, which is the mesh of all static objects. Each camera then
// needs its own area of the shadow map, and can't use that of the first camera.
bool DrawList::IsViewModelCamera(const Camera& newCamera, long frame) const {
    const bool isWorldDrawn = lastWorldFrame_ == frame;
    return isWorldDrawn && newCamera.clear == Camera::Clear::Depth && !staticBatch.IsEmpty();
}

// Finds what every camera needs, apart from the camera of the view model, which uses the results of the
// camera before: the visible triangles of the static batch, the area of the shadow map, and the flashes.
void DrawList::BeginWorldPass(LayerMask visibleLayers, long frame) {
    // The view model is lit with the shadow map and the flashes of the whole world. A camera that doesn't
    // clear everything only adds objects to an image, so no view model is drawn after it.
    const bool showsWholeWorld = camera->clear == Camera::Clear::Everything;
    lastWorldFrame_ = showsWholeWorld ? frame : kNoFrame;
    const glm::vec2 screenSize = Screen::Instance().size;
    const float viewportHeight = screenSize.y * Quality::Instance().ResolutionScale(screenSize);
    staticBatch.FindVisible(view, eye, visibleLayers, viewportHeight, staticTriangles);
    viewerPose = {eye, camera->Owner().WorldPose().rotation, {1, 1, 1}};
    FitShadowFrustum();
    FindFlashes(visibleLayers);
}

// Removes what the last camera has seen, but keeps the shadow map's area and the flashes. The lists keep
// their memory for the next frame.
void DrawList::Clear() {
    opaque.Clear();
    shadowCasters.Clear();
    movingShadowAreas.clear();
    lastShadowCaster_ = nullptr;
    transparentDraws.clear();
    transparentInstances.clear();
    transparentVertices.clear();
    pendingDraws_.clear();
    pendingInstances_.clear();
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
// sun. The square begins a little behind the camera.
void DrawList::FitShadowFrustumToView(const Light& sun) {
    // Objects up to this many metres from the area's centre, along the sunlight, cast and receive shadows.
    constexpr float kHalfDepth = 150;
    // The size of the square, and how far its centre lies ahead of the camera, as multiples of the distance
    // up to which shadows are drawn.
    constexpr float kSizeFactor = 1.1f, kCentreDistanceFactor = 0.45f;
    const float distance = std::min(sun.shadowDistance, camera->farPlane);
    const float size = distance * kSizeFactor, halfSize = size / 2;
    shadowAreaSize = glm::vec2(size);
    const glm::quat sunRotation = sun.Owner().WorldPose().rotation;
    const glm::vec3 centre = eye + forward * distance * kCentreDistanceFactor;
    const float texelSize = size / static_cast<float>(Quality::Instance().shadowMapSize);
    // The centre moves in steps of whole texels, because shadow edges would flicker if it followed the camera
    // exactly.
    const glm::vec3 snappedCentre = SnapToShadowTexel(centre, sunRotation, texelSize);
    const glm::mat4 sunToWorld = Pose{snappedCentre, sunRotation, {1, 1, 1}}.Matrix();
    const glm::mat4 projection =
        glm::orthoLH_NO(-halfSize, halfSize, -halfSize, halfSize, -kHalfDepth, kHalfDepth);
    shadowFrustum = Frustum(projection * glm::inverse(sunToWorld));
}

// Finds the flashes, such as muzzle flashes and explosions, that light something in view. SceneRenderer
// brightens the surfaces around them.
void DrawList::FindFlashes(LayerMask visibleLayers) {
    constexpr float kOwnFlashDistance = 2;  // metres from the camera to the flash of the player's own weapon
    flashes.clear();
    if (!Quality::Instance().flashLights) return;
    for (const Light* light : ActiveList<Light>::All()) {
        const float strength = light->kind == Light::Kind::Flash ? light->CurrentStrength() : 0;
        if (strength <= 0) continue;
        // This camera doesn't show the layer of the player's own weapon. So a flash on a hidden layer comes
        // from that weapon, and is placed in front of the camera.
        const bool isLayerVisible = visibleLayers >> light->Owner().layer & 1;
        const glm::vec3 position =
            isLayerVisible ? light->Owner().WorldPose().position : eye + forward * kOwnFlashDistance;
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
        // The sum and the maximum of the brightness that all flashes, including `flash` itself, have at the
        // position of `flash`.
        float sum = 0, brightest = 0;
        for (const Flash& other : undimmed) {
            const float relativeDistance =  // as a fraction of the range
                glm::distance(flash.position, other.position) / std::max(flash.range, other.range);
            const float brightness = Brightness(other.colour) * std::max(1 - relativeDistance, 0.0f);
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

// Adds a mesh to the opaque or the transparent objects if it is in view, and also to the shadow casters if
// its shadow may be in view.
void DrawList::AddMesh(const Renderer& renderer, const std::shared_ptr<Mesh>& mesh,
                       const CachedTransform& transform, std::size_t materialIndex) {
    const Aabb& box = transform.worldBounds;
    const bool isVisible = IsVisible(renderer, box), castsShadow = CastsVisibleShadow(renderer, box);
    if (!isVisible && !castsShadow) return;
    const Material* const material = FindMaterial(renderer, materialIndex);
    if (!material) return;  // the renderer hides this mesh
    Instance instance;
    instance.meshToWorld = transform.meshToWorld;
    FillInstanceFromMaterial(*material, instance);
    if (material->shader == kOutlineShader) {
        if (isVisible) AddOutline(mesh, transform, *material, instance);
        return;
    }
    const float opacity = material->colour.a;
    if (opacity <= 0) return;

    // Additive objects only add light to the image. Alpha-blended ones also hide a part of what is behind
    // them.
    const bool isAdditive = instance.additive > 0, isAlphaBlended = opacity < 1 && !isAdditive;
    const bool isTransparent = isAdditive || isAlphaBlended;
    const Ref<SkinnedRenderer> fadingCharacter = FindFadingCharacter(renderer, isAlphaBlended);
    // Transparent objects, such as glass, cast no shadow, but fading characters do. A shadow can't get
    // lighter, so it sinks into the ground while the character fades out.
    const bool hasShadow = !isTransparent || fadingCharacter;
    if (castsShadow && hasShadow)
        AddShadowCaster(renderer, mesh, transform, instance, ShadowSinkDepth(fadingCharacter, opacity));
    if (!isVisible) return;
    const Drawable drawable{mesh, material->texture, transform.isMirrored, LodOf(box)};
    if (isTransparent)
        AddVisibleTransparentMesh(renderer, *material, drawable, instance, box, fadingCharacter);
    else
        opaque.Add(drawable, instance);
}

// Adds a transparent mesh that is in view. `fadingCharacter` is the character that it belongs to while that
// character fades in or out, and null otherwise.
void DrawList::AddVisibleTransparentMesh(const Renderer& renderer, const Material& material,
                                         const Drawable& drawable, const Instance& instance, const Aabb& box,
                                         const Ref<SkinnedRenderer>& fadingCharacter) {
    if (fadingCharacter)
        AddFadingMesh(renderer, material, drawable, instance, fadingCharacter->Bounds());
    else
        AddTransparentMesh(renderer, material, drawable, instance, box, /*depthOnly=*/false);
}

// Adds a part of a character that fades in or out. The depth of the whole character is drawn before its
// colours, so that the character's own inner and rear parts, like the weapon on its back, don't show through
// its front.
void DrawList::AddFadingMesh(const Renderer& renderer, const Material& material, const Drawable& drawable,
                             const Instance& instance, const Aabb& characterBox) {
    for (const bool depthOnly : {true, false})
        AddTransparentMesh(renderer, material, drawable, instance, characterBox, depthOnly);
}

// Adds a transparent mesh as a draw call of its own. Transparent objects are sorted later, by the distance of
// `box`. With `depthOnly`, the mesh stays invisible, and only hides what is drawn behind it. Fading
// characters need that, see AddFadingMesh().
void DrawList::AddTransparentMesh(const Renderer& renderer, const Material& material,
                                  const Drawable& drawable, const Instance& instance, const Aabb& box,
                                  bool depthOnly) {
    const DrawCall draw{.drawable = drawable,
                        .firstInstance = pendingInstances_.size(),
                        .instanceCount = 1,
                        .depthOnly = depthOnly};
    const float viewDepth = glm::dot(box.Centre() - eye, forward);
    pendingDraws_.push_back({.renderer = &renderer,
                             .renderQueue = material.renderQueue,
                             .viewDepth = viewDepth,
                             .submissionIndex = pendingDraws_.size(),
                             .draw = draw});
    pendingInstances_.push_back(instance);
}

// Adds an outline around an object: a larger copy of the mesh that is turned inside out. Only the far side of
// the copy is drawn, so that the copy is seen around the mesh, but doesn't hide it.
void DrawList::AddOutline(const std::shared_ptr<Mesh>& mesh, const CachedTransform& transform,
                          const Material& material, Instance instance) {
    constexpr float kMinWidth = 0.004f;  // metres per metre of distance, to be visible from afar
    const float minWidth = glm::distance(transform.worldBounds.Centre(), eye) * kMinWidth;
    const float width = std::max(FindShaderParameter(material, "_OutlineWidth"), minWidth);
    ScaleMatrixForOutline(*mesh, width, instance.meshToWorld);
    instance.highlight = instance.colour;  // covers the colours of the mesh's vertices
    opaque.Add({mesh, nullptr, !transform.isMirrored}, instance);
}

// Adds a mesh to the shadow casters. The mesh is moved down by `sinkDepth` metres, because the shadow of a
// character that fades out sinks into the ground.
void DrawList::AddShadowCaster(const Renderer& renderer, const std::shared_ptr<Mesh>& mesh,
                               const CachedTransform& transform, Instance instance, float sinkDepth) {
    // With a static batch, all shadows are drawn in the lowest level of detail, which is faster and hardly
    // changes them.
    const int lod = staticBatch.IsEmpty() ? 0 : Quality::kLowestLod;
    instance.meshToWorld[1].w -= sinkDepth;
    shadowCasters.Add({mesh, nullptr, transform.isMirrored, lod}, instance);
    const glm::vec3 offset(0, sinkDepth, 0);
    AddShadowArea(renderer, {transform.worldBounds.min - offset, transform.worldBounds.max - offset});
}

// Remembers the area of the shadow map in which a moving object is drawn. In the next frame, SceneRenderer
// removes the object's shadow from this area. All meshes of one renderer share an area.
void DrawList::AddShadowArea(const Renderer& renderer, const Aabb& box) {
    const Rect meshArea = shadowFrustum.ProjectedRect(box);
    if (lastShadowCaster_ == &renderer) {
        Rect& area = movingShadowAreas.back();
        area = {glm::min(area.min, meshArea.min), glm::max(area.max, meshArea.max)};
    } else {
        movingShadowAreas.push_back(meshArea);
        lastShadowCaster_ = &renderer;
    }
}

// ---- quads, which are transparent rectangles: particles, trails, decals, sprites ----

// Adds the quads of one renderer, such as all particles of an effect, as a draw call. SortTransparent() sorts
// it by the distance of `sortPosition`. Within `depthFadeDistance` metres in front of other surfaces, the
// quads fade out.
void DrawList::AddQuads(const Renderer& renderer, std::span<const Mesh::Vertex> quadVertices,
                        const glm::vec3& sortPosition, const std::shared_ptr<Texture>& texture,
                        float depthFadeDistance) {
    const Material* const material = FindMaterial(renderer, 0);  // the default one if the renderer has none
    if (!material || quadVertices.empty()) return;
    const DrawCall draw{.drawable = {nullptr, texture ? texture : material->texture},
                        .firstInstance = pendingInstances_.size(),
                        .instanceCount = 1,
                        .firstVertex = transparentVertices.size(),
                        .vertexCount = quadVertices.size()};
    const float viewDepth = glm::dot(sortPosition - eye, forward);
    pendingDraws_.push_back({.renderer = &renderer,
                             .renderQueue = material->renderQueue,
                             .viewDepth = viewDepth,
                             .submissionIndex = pendingDraws_.size(),
                             .draw = draw});
    const bool hasOwnMaterial = !renderer.materials.empty();  // otherwise the quads are unlit
    pendingInstances_.push_back(MakeQuadInstance(*material, hasOwnMaterial, depthFadeDistance));
    transparentVertices.insert(transparentVertices.end(), quadVertices.begin(), quadVertices.end());
}

// To find smoke that is hidden by nearer smoke, the screen is divided into a grid of cells.
namespace {

constexpr int kSmokeGridWidth = 32, kSmokeGridHeight = 18;
constexpr float kUnitSquareDiagonal = 1.42f;

// How much shows through the smoke in each cell: 1 without smoke, 0 behind thick smoke.
using SmokeGrid = std::array<float, kSmokeGridWidth * kSmokeGridHeight>;

// Returns half the length of a square's sides, from two opposite corners.
float HalfSideOfSquare(const glm::vec3& corner, const glm::vec3& oppositeCorner) {
    const float diagonal = glm::distance(corner, oppositeCorner);
    return diagonal / 2 / kUnitSquareDiagonal;
}

// Converts a position in clip space, where the view goes from -1 to 1, into a position in cells of the grid.
glm::vec2 ClipSpaceToSmokeGrid(const glm::vec2& clipPosition) {
    return (clipPosition + 1.0f) / 2.0f * glm::vec2(kSmokeGridWidth, kSmokeGridHeight);
}

// Returns how many columns and rows of the grid something covers. `size` and `distance` are in metres.
// `clipSizePerMetre` is the size in clip space of a metre that is one metre away.
glm::vec2 SizeInSmokeGrid(float size, float distance, const glm::vec2& clipSizePerMetre) {
    const glm::vec2 clipSize = clipSizePerMetre * size / distance;
    return clipSize / 2.0f * glm::vec2(kSmokeGridWidth, kSmokeGridHeight);
}

// Returns the width and height in clip space of something that is one metre large and one metre away. The
// first row of the view's matrix calculates x in clip space, and the second row y. The length of a row is by
// how much its result grows with each metre to the right or up.
glm::vec2 ClipSizePerMetre(const Frustum& view) {
    const glm::mat4 rows = glm::transpose(view.ToClip());
    return {glm::length(glm::vec3(rows[0])), glm::length(glm::vec3(rows[1]))};
}

}  // namespace

struct DrawList::SmokeParticle {
    float distance;
    glm::vec2 gridCentre, gridHalfSize;  // in cells of the smoke grid
    std::size_t firstVertex;
    OpacityByRadius minOpacityByRadius;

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
    const glm::vec2 halfDiagonal = gridHalfSize * kUnitSquareDiagonal;  // particles can be rotated
    return {toCell(gridCentre - halfDiagonal), toCell(gridCentre + halfDiagonal + 1.0f)};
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

// Lowers the visibility of all cells that the particle covers completely, by the particle's lowest opacity
// there.
void DrawList::SmokeParticle::OccludeCells(SmokeGrid& visibility) const {
    const auto [first, end] = Cells();
    for (int y = first.y; y < end.y; ++y)
        for (int x = first.x; x < end.x; ++x) {
            // The cell's corner that is farthest from the particle's centre. This assumes that smoke gets
            // thinner towards its edge.
            const glm::vec2 farthestCorner = glm::abs(glm::vec2(x, y) + 0.5f - gridCentre) + 0.5f;
            const float radius = glm::length(farthestCorner / gridHalfSize);  // 1 at the particle's edge
            const auto opacityIndex = static_cast<std::size_t>(radius * minOpacityByRadius.size());
            if (opacityIndex >= minOpacityByRadius.size()) continue;  // a part of the cell isn't covered
            float& cellVisibility = visibility[static_cast<std::size_t>(y * kSmokeGridWidth + x)];
            cellVisibility *= 1 - minOpacityByRadius[opacityIndex];
        }
}

// Removes smoke particles that are hidden by nearer ones. In thick smoke there are hundreds of them, and each
// one close to the camera takes as long to draw as the whole world behind it.
void DrawList::RemoveHiddenSmoke() {
    std::vector<SmokeParticle> smoke = CollectSmoke();
    if (smoke.empty()) return;
    std::ranges::sort(smoke, {}, &SmokeParticle::distance);
    const std::vector<bool> isHidden =
        FindHiddenSmoke(smoke);  // by the index of each particle's first vertex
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

// Finds all smoke particles among the transparent quads, so that those behind thick smoke can be left out.
// Every quad that fades out in front of surfaces and isn't additive counts as smoke.
std::vector<DrawList::SmokeParticle> DrawList::CollectSmoke() {
    std::vector<SmokeParticle> smoke;
    const glm::vec2 clipSizePerMetre = ClipSizePerMetre(view);  // the same for all particles
    for (const PendingDraw& pending : pendingDraws_) {
        const DrawCall& draw = pending.draw;
        const Instance& instance = pendingInstances_[draw.firstInstance];
        const bool isSmoke = instance.depthFadeDistance > 0 && instance.additive <= 0;
        if (!isSmoke) continue;
        const std::size_t endVertex = draw.firstVertex + draw.vertexCount;
        for (std::size_t vertex = draw.firstVertex; vertex < endVertex; vertex += kVerticesPerQuad)
            AddSmokeParticle(vertex, draw.drawable.texture, clipSizePerMetre, smoke);
    }
    return smoke;
}

// Appends a smoke particle to `smoke`, unless it is behind the camera. Stores which cells of a coarse grid
// over the screen the particle covers, and how much it hides there, so that particles behind thick smoke can
// be found. `clipSizePerMetre` is the size in clip space of a metre that is one metre away.
void DrawList::AddSmokeParticle(std::size_t firstVertex, const std::shared_ptr<const Texture>& texture,
                                const glm::vec2& clipSizePerMetre, std::vector<SmokeParticle>& smoke) {
    const Mesh::Vertex &corner = transparentVertices[firstVertex],
                       &oppositeCorner = transparentVertices[firstVertex + 2];
    const glm::vec3 worldCentre = (corner.position + oppositeCorner.position) / 2.0f;
    const glm::vec4 clipCentre = view.ToClip() * glm::vec4(worldCentre, 1);
    const float viewDepth = clipCentre.w;  // metres in front of the camera
    if (viewDepth <= camera->nearPlane) return;
    const glm::vec2 ndcCentre = glm::vec2(clipCentre) / viewDepth;  // from -1 to 1
    const float halfSizeInMetres = HalfSideOfSquare(corner.position, oppositeCorner.position);
    smoke.push_back({.distance = viewDepth,
                     .gridCentre = ClipSpaceToSmokeGrid(ndcCentre),
                     .gridHalfSize = SizeInSmokeGrid(halfSizeInMetres, viewDepth, clipSizePerMetre),
                     .firstVertex = firstVertex,
                     .minOpacityByRadius = MinParticleOpacity(texture, corner.colour)});
}

// Returns the lowest opacity of a smoke particle at each distance from its centre. The alpha of its colour
// makes the whole texture more transparent.
DrawList::OpacityByRadius DrawList::MinParticleOpacity(const std::shared_ptr<const Texture>& texture,
                                                       std::uint32_t colour) {
    const float particleAlpha = static_cast<float>(colour >> 24) / 255;
    OpacityByRadius minOpacityByRadius = MinOpacityByRadius(texture);
    for (float& opacity : minOpacityByRadius) opacity *= particleAlpha;
    return minOpacityByRadius;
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

// Returns the lowest opacity that a smoke texture has at each distance from its centre, in ten steps. However
// the particle is rotated, it hides at least this much of what is behind it. The last result is kept, because
// most particles have the same texture.
const DrawList::OpacityByRadius& DrawList::MinOpacityByRadius(const std::shared_ptr<const Texture>& texture) {
    static constexpr OpacityByRadius kOpaque{1, 1, 1, 1, 1, 1, 1, 1, 1, 1};
    if (!texture) return kOpaque;
    if (texture == cachedSmokeTexture_) return cachedSmokeOpacity_;
    cachedSmokeTexture_ = texture;
    cachedSmokeOpacity_ = kOpaque;
    const glm::ivec2 size = texture->Size();
    for (int y = 0; y < size.y; ++y)
        for (int x = 0; x < size.x; ++x) {
            const float radius = glm::length((glm::vec2(x, y) + 0.5f) / glm::vec2(size) * 2.0f - 1.0f);
            const auto opacityIndex = static_cast<std::size_t>(radius * cachedSmokeOpacity_.size());
            if (opacityIndex >= cachedSmokeOpacity_.size()) continue;  // corners of the texture don't count
            // In all texture formats, a pixel's alpha is its last byte, right before the next pixel.
            const int alphaIndex = (y * size.x + x + 1) * texture->BytesPerPixel() - 1;
            const float alpha = texture->Pixels()[static_cast<std::size_t>(alphaIndex)] / 255.0f;
            cachedSmokeOpacity_[opacityIndex] = std::min(cachedSmokeOpacity_[opacityIndex], alpha);
        }
    return cachedSmokeOpacity_;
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

// Fills `transparentDraws` with all transparent objects, in the order in which they have to be drawn.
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
    return !transparentDraws.empty() && transparentDraws.back().drawable == draw.drawable &&
           transparentDraws.back().depthOnly == draw.depthOnly;
}

// Appends the next mesh in the sorted order to `transparentDraws`. If the last draw call in that list is for
// the same mesh and texture, the mesh is merged with it, because each draw call costs time.
void DrawList::AppendOrMergeMesh(const DrawCall& unsortedDraw) {
    const std::size_t sortedInstance = transparentInstances.size();
    transparentInstances.push_back(pendingInstances_[unsortedDraw.firstInstance]);
    if (HasSameMeshAndTextureAsLastDraw(unsortedDraw)) {
        transparentDraws.back().instanceCount += unsortedDraw.instanceCount;
        return;
    }
    DrawCall& sortedDraw = transparentDraws.emplace_back(unsortedDraw);
    sortedDraw.firstInstance = sortedInstance;
}

// Copies the vertices of a draw call from unsortedVertices_ to the end of `transparentVertices`.
void DrawList::AppendSortedVertices(const DrawCall& unsortedDraw) {
    const auto begin = unsortedVertices_.begin() + static_cast<std::ptrdiff_t>(unsortedDraw.firstVertex);
    const auto end = begin + static_cast<std::ptrdiff_t>(unsortedDraw.vertexCount);
    transparentVertices.insert(transparentVertices.end(), begin, end);
}

// Appends the next quads in the sorted order to `transparentDraws`, and their vertices from unsortedVertices_
// to `transparentVertices`. If the last draw call in the list has the same texture and the same instance
// values, such as colour and shading, the quads are merged with it, because each draw call costs time.
void DrawList::AppendOrMergeQuads(const DrawCall& unsortedDraw) {
    const std::size_t firstSortedVertex = transparentVertices.size();
    AppendSortedVertices(unsortedDraw);
    const Instance& instance = pendingInstances_[unsortedDraw.firstInstance];
    const bool canMerge = HasSameMeshAndTextureAsLastDraw(unsortedDraw) &&
                          transparentInstances[transparentDraws.back().firstInstance] == instance;
    if (canMerge) {  // the vertices directly follow those of the last draw call
        transparentDraws.back().vertexCount += unsortedDraw.vertexCount;
        return;
    }
    DrawCall& sortedDraw = transparentDraws.emplace_back(unsortedDraw);
    sortedDraw.firstVertex = firstSortedVertex;
    sortedDraw.firstInstance = transparentInstances.size();
    transparentInstances.push_back(instance);
}

}  // namespace engine
