#include "engine/render/static_batch.h"

#include <algorithm>
#include <cassert>
#include <chrono>
#include <cmath>
#include <glm/geometric.hpp>
#include <glm/matrix.hpp>

#include "engine/render/active_components.h"
#include "engine/render/quality.h"
#include "engine/render/screen.h"
#include "engine/scene/scene_object.h"

namespace engine {

namespace {

// Only objects with one opaque, lit and untextured material can be in the batch.
bool CanBeBatched(const MeshRenderer& renderer) {
    if (!renderer.mesh || renderer.materials.size() != 1 || !renderer.materials[0]) return false;
    const Material& material = *renderer.materials[0];
    const auto highlight = material.floats.find("_HighlightedOn");
    const bool isHighlighted = highlight != material.floats.end() && highlight->second > 0;
    return renderer.shadows != Renderer::Shadows::Only && material.shader == "lit" && !material.texture &&
           material.colour.a >= 1 && !isHighlighted;
}

// Returns by how much a view scales heights: 1 / tan(half the field of view).
float ProjectionScale(const Frustum& view) {
    return glm::length(glm::vec3(glm::transpose(view.ToClip())[1]));  // the second row is for heights
}

// Returns how many times closer objects look because the player has zoomed in, so that they need more detail.
// At least 1, because a wide view doesn't lower the detail.
float ZoomFactor(float projectionScale) {
    constexpr float kDefaultProjectionScale = 1.73f;  // 1 / tan(30°), for a field of view of 60 degrees
    return std::max(projectionScale / kDefaultProjectionScale, 1.0f);
}

// Returns how large a detail has to look, as a fraction of its distance, to be drawn. Details that are less
// than a pixel high would break into dashes. Multisampling allows half a pixel.
float MinAngularSize(float viewportHeight, float projectionScale) {
    const float minPixels = Screen::Instance().IsMultisampled() ? 0.5f : 1;
    return minPixels * 2 / (viewportHeight * projectionScale);
}

// Whether a position is inside a box or very close to it. The position is in the box's own space.
bool IsInsideBox(const glm::vec3& localPosition, const glm::vec3& halfSize) {
    constexpr float kTolerance = 0.01f;  // metres
    // The distance from the box's sides along each axis, negative on the inner side.
    const glm::vec3 distances = glm::abs(localPosition) - halfSize;
    return std::max({distances.x, distances.y, distances.z}) <= kTolerance;
}

// Occluders are treated as smaller by this many metres, so that objects that can just be seen beside them
// aren't left out.
constexpr float kOccluderSafetyMargin = 0.05f;

// Whether an occluder hides enough to be worth a test for each object.
bool IsLargeOccluder(const glm::vec3& halfSize) {
    constexpr float kMinHalfSize = 1.2f;  // metres, after shrinking
    const glm::vec3 shrunkHalfSize = halfSize - kOccluderSafetyMargin;
    return shrunkHalfSize.y >= kMinHalfSize && std::max(shrunkHalfSize.x, shrunkHalfSize.z) >= kMinHalfSize;
}

}  // namespace

// ---- which objects belong to the batch ----

// Empties the batch. All its objects are drawn on their own again.
void StaticBatch::Clear() {
    for (const StaticObject& object : objects_)
        if (object.renderer) object.renderer->isInStaticBatch = false;
    static_cast<StaticGeometry&>(*this) = {};
    occlusionVolumes_.clear();
    objectsInView_.clear();
    shadowChanges_.clear();
    ++version_;
}

// Keeps the batch up to date with the scene. Changed objects leave the batch, and are drawn on their own. A
// new batch is baked on another thread, once the scene has been at rest for some frames.
void StaticBatch::Update(long frame, const Lighting& lighting) {
    if (frame == lastUpdatedFrame_) return;  // already called for another camera
    lastUpdatedFrame_ = frame;
    if (IsBakingFinished()) ReplaceByBakedBatch();
    RemoveChangedObjectsFromBatch();
    if (IsBaking()) return;
    framesAtRestBeforeBaking_ = NeedsNewBatch(lighting) ? CountFramesAtRest(lighting) : 0;
    constexpr int kMinFramesAtRest = 4;  // with fewer, the scene may still be loading
    if (framesAtRestBeforeBaking_ < kMinFramesAtRest) return;
    framesAtRestBeforeBaking_ = 0;
    StartBaking();
}

bool StaticBatch::IsBakingFinished() const {
    return IsBaking() && bakingResult_.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
}

// Removes objects that have changed from the batch. When none is left, the batch is emptied.
void StaticBatch::RemoveChangedObjectsFromBatch() {
    for (StaticObject& object : objects_) UpdateObject(object);
    // An object that was removed or destroyed has no renderer any more.
    const auto hasRenderer = [](const StaticObject& object) { return bool(object.renderer); };
    const bool isEveryObjectGone = !IsEmpty() && std::ranges::none_of(objects_, hasRenderer);
    if (isEveryObjectGone) Clear();
}

// Whether an object has moved or looks different since its light was baked.
bool StaticBatch::HasChanged(const StaticObject& object) {
    const MeshRenderer& renderer = *object.renderer;
    return renderer.Owner().TransformVersion() != object.transformVersion || !CanBeBatched(renderer) ||
           renderer.materials[0].get() != object.material ||
           !(renderer.materials[0]->colour == object.colour);
}

// Updates whether an object is drawn with the batch. An object that has changed leaves the batch for good. An
// object that is only switched off stays in the batch, because it may come back. In both cases, its shadow
// has to be updated.
void StaticBatch::UpdateObject(StaticObject& object) {
    bool isShown = object.renderer && object.renderer->IsRunning();
    if (isShown && HasChanged(object)) {
        RemoveFromBatch(object);
        isShown = false;
    }
    if (isShown == object.isShown) return;
    object.isShown = isShown;
    shadowChanges_.push_back(object.box);
}

// Removes an object from the batch, so that its renderer draws it on its own again.
void StaticBatch::RemoveFromBatch(StaticObject& object) {
    object.renderer->isInStaticBatch = false;
    object.renderer = nullptr;
}

// Whether the batch has to be built again: there are many new objects, as after loading a scene, or the light
// that was baked into it has changed.
bool StaticBatch::NeedsNewBatch(const Lighting& lighting) const {
    constexpr std::size_t kMinNewObjects = 64;  // with fewer, baking takes more time than the batch saves
    const auto& renderers = ActiveComponents<MeshRenderer>::All();
    const auto newObjects = static_cast<std::size_t>(std::ranges::count_if(
        renderers, [](const MeshRenderer* renderer) { return !renderer->isInStaticBatch; }));
    const std::size_t batchedObjects = renderers.size() - newObjects;
    const bool hasNewScene = newObjects >= kMinNewObjects && newObjects > batchedObjects / 2;
    const bool hasNewLight = !IsEmpty() && !(lighting == lighting_);
    return hasNewScene || hasNewLight;
}

// Whether the lights or the number of objects have changed since RememberScene(). Whether single objects have
// moved is checked later, in FindStaticRenderers().
bool StaticBatch::HasSceneChanged(const Lighting& lighting) const {
    return !(lighting == lightingForNextBatch_) ||
           candidatesForNextBatch_.size() != ActiveComponents<MeshRenderer>::All().size();
}

// Returns for how many frames the scene has been at rest, including this one. Any change of the scene starts
// the count again.
int StaticBatch::CountFramesAtRest(const Lighting& lighting) {
    const bool isFirstFrame = framesAtRestBeforeBaking_ == 0;
    if (isFirstFrame || HasSceneChanged(lighting)) {
        RememberScene(lighting);
        return 1;
    }
    return framesAtRestBeforeBaking_ + 1;
}

// Stores the lights and all running renderers. The next frames are compared with them, and the next batch is
// built from them.
void StaticBatch::RememberScene(const Lighting& lighting) {
    lightingForNextBatch_ = lighting;
    candidatesForNextBatch_.clear();
    for (MeshRenderer* renderer : ActiveComponents<MeshRenderer>::All())
        candidatesForNextBatch_.emplace_back(renderer, renderer->Owner().TransformVersion());
}

// Returns the renderers for the next batch. The candidates include the running objects of the current batch.
std::vector<Ref<MeshRenderer>> StaticBatch::FindStaticRenderers() const {
    std::vector<Ref<MeshRenderer>> staticRenderers;
    AddSwitchedOffRenderers(staticRenderers);
    AddUnmovedCandidates(staticRenderers);
    return staticRenderers;
}

// Adds the objects of the current batch that are switched off. They stay in the batch, because they may come
// back.
void StaticBatch::AddSwitchedOffRenderers(std::vector<Ref<MeshRenderer>>& staticRenderers) const {
    for (const StaticObject& object : objects_) {
        const auto& renderer = object.renderer;
        const bool isSwitchedOff = renderer && !renderer->IsRunning();
        if (isSwitchedOff && CanBeBatched(*renderer)) staticRenderers.push_back(renderer);
    }
}

// Adds all running renderers that haven't moved since RememberScene() has listed them as candidates.
void StaticBatch::AddUnmovedCandidates(std::vector<Ref<MeshRenderer>>& staticRenderers) const {
    // A candidate may have been destroyed since it was listed, so its pointer is only used if it is still in
    // the list of running renderers. That list is sorted to make the search fast.
    auto runningRenderers = ActiveComponents<MeshRenderer>::All();
    std::ranges::sort(runningRenderers);
    for (const auto& [candidate, transformVersion] : candidatesForNextBatch_) {
        const bool isRunning = std::ranges::binary_search(runningRenderers, candidate);
        if (!isRunning) continue;
        const bool hasMoved = candidate->Owner().TransformVersion() != transformVersion;
        if (!hasMoved && CanBeBatched(*candidate)) staticRenderers.emplace_back(candidate);
    }
}

// Returns what the other thread needs to know of an object, because only the main thread may use renderers.
StaticGeometry::StaticObject StaticBatch::CopyForBaking(const MeshRenderer& renderer) {
    StaticObject object;
    object.mesh = renderer.mesh;
    object.pose = renderer.Owner().WorldPose();
    object.material = renderer.materials[0].get();  // for HasChanged(), on the main thread
    object.colour = object.material->colour;
    object.transformVersion = renderer.Owner().TransformVersion();
    object.layer = renderer.Owner().layer;
    object.box = renderer.Bounds();
    return object;
}

// Starts to bake the light of all static objects on another thread, because it takes longer than a frame.
void StaticBatch::StartBaking() {
    bakingRenderers_ = FindStaticRenderers();
    if (bakingRenderers_.empty()) return;
    std::vector<StaticObject> objects;
    for (const auto& renderer : bakingRenderers_) objects.push_back(CopyForBaking(*renderer));
    bakingResult_ = std::async(std::launch::async,
                               [objects = std::move(objects), lighting = lightingForNextBatch_]() mutable {
                                   return StaticGeometry(std::move(objects), std::move(lighting));
                               });
}

void StaticBatch::ReplaceByBakedBatch() {
    StaticGeometry geometry = bakingResult_.get();
    Clear();
    static_cast<StaticGeometry&>(*this) = std::move(geometry);
    for (std::size_t i = 0; i < objects_.size(); ++i) {
        objects_[i].renderer = bakingRenderers_[i];
        if (bakingRenderers_[i]) bakingRenderers_[i]->isInStaticBatch = true;
    }
    bakingRenderers_.clear();
}

void StaticBatch::AppendIndices(const CullingGroup& group, std::vector<std::uint32_t>& vertexIndices) const {
    const auto first = indices_.begin() + group.triangles.first;
    vertexIndices.insert(vertexIndices.end(), first, first + group.triangles.count);
}

// Returns the vertex indices of all triangles that cast shadows into this area of the shadow map. Triangles
// that face the sun are enough for the whole shadow. The lowest level of detail is enough, too, because it
// only leaves out decorations and fine edges, which hardly change the shadow.
std::vector<std::uint32_t> StaticBatch::ShadowCasterIndices(const Rect& area) const {
    std::vector<std::uint32_t> indices;
    for (const StaticObject& object : objects_) {
        if (!object.isShown || object.renderer->shadows == Renderer::Shadows::Off) continue;
        if (shadowFrustum_.ProjectedRect(object.box).Intersection(area).IsEmpty()) continue;
        for (const CullingGroup& group : object.groupsByLod[Quality::kLowestLod]) {
            if (group.surfaceKind == SunFacing) AppendIndices(group, indices);
        }
    }
    return indices;
}

// ---- what a camera sees ----

// Returns how large a detail, such as a rib on a wall, looks from the eye, as a fraction of its distance.
// Details that look too small aren't drawn. A narrow side of the detail looks largest when the eye is
// straight in front of that side. The front has the colour of the wall, so it only stands out when the eye
// looks along the wall.
float StaticBatch::AngularSize(const CullingGroup& detail, const glm::vec3& eye) {
    const glm::vec3 toEye = eye - detail.detailCentre;
    const float distance = glm::length(toEye);
    const float cosine = glm::dot(detail.normal, toEye) / distance;
    const float foreshortening =
        detail.isDetailFront ? std::sqrt(std::max(1 - cosine * cosine, 0.0f)) : cosine;
    return detail.detailProtrusion * foreshortening / distance;
}

// Whether a camera may see a group of triangles of a visible object. Returns false if the group faces away,
// if it is a detail that is too small on the screen, or if it is a part of a large object and out of view.
bool StaticBatch::IsGroupVisible(const CullingGroup& group, const Frustum& view, const glm::vec3& eye,
                                 float minAngularSize) const {
    if (glm::dot(group.normal, eye) < group.minEyePosition) return false;
    if (group.detailProtrusion > 0 && AngularSize(group, eye) < minAngularSize) return false;
    return !group.box || (view.Intersects(*group.box) && !IsOccluded(*group.box));
}

// Fills objectsInView_, the nearest first. These objects may still be hidden behind others.
void StaticBatch::FindObjectsInViewByDistance(const Frustum& view, const glm::vec3& eye,
                                              std::uint32_t visibleLayers) {
    objectsInView_.clear();
    for (const StaticObject& object : objects_) {
        const bool isVisible = object.isShown && ContainsLayer(visibleLayers, object.layer);
        if (isVisible && view.Intersects(object.box))
            objectsInView_.push_back({object.box.DistanceTo(eye), &object});
    }
    std::ranges::sort(objectsInView_, {}, &ObjectInView::distance);
}

// Lists all triangles that a camera may see, the nearest objects first. Each kind of surface has a list of
// its own, because it is drawn with another variant of the shader.
void StaticBatch::FindVisibleTriangles(const Frustum& view, const glm::vec3& eye, std::uint32_t visibleLayers,
                                       float viewportHeight, IndicesByKind& visibleIndicesByKind) {
    for (auto& indices : visibleIndicesByKind) indices.clear();
    FindObjectsInViewByDistance(view, eye, visibleLayers);
    BuildOcclusionVolumes(eye);  // for IsOccluded()

    const float projectionScale = ProjectionScale(view);
    const float minAngularSize = MinAngularSize(viewportHeight, projectionScale);
    const float zoom = ZoomFactor(projectionScale);
    for (const auto& [distance, object] : objectsInView_) {
        const bool isEyeOutside = distance > 0;  // nothing can hide an object from an eye inside its box
        if (isEyeOutside && IsOccluded(object->box)) continue;
        const int lod = Quality::Instance().LodAt(distance / zoom);  // zooming in makes objects look nearer
        for (const CullingGroup& group : object->groupsByLod[static_cast<std::size_t>(lod)])
            if (IsGroupVisible(group, view, eye, minAngularSize))
                AppendIndices(group, visibleIndicesByKind[static_cast<std::size_t>(group.surfaceKind)]);
    }
}

std::span<const StaticBatch::Occluder> StaticBatch::OccludersOf(const StaticObject& object) const {
    return std::span(occluders_).subspan(object.occluders.first, object.occluders.count);
}

// Finds the spaces that large objects hide from the camera. Uses only the nearest occluders, because each one
// makes IsOccluded() slower.
void StaticBatch::BuildOcclusionVolumes(const glm::vec3& eye) {
    constexpr std::size_t kMaxVolumes = 24;
    occlusionVolumes_.clear();
    for (const auto& [distance, object] : objectsInView_) {  // the nearest first
        for (const Occluder& occluder : OccludersOf(*object)) {
            if (occlusionVolumes_.size() == kMaxVolumes) return;
            if (!IsLargeOccluder(occluder.halfSize)) continue;
            const glm::vec3 localEye = occluder.pose.ToLocal(eye);
            if (IsInsideBox(localEye, occluder.halfSize)) continue;  // hides nothing from the eye
            occlusionVolumes_.push_back(BuildOcclusionVolume(occluder, localEye));
        }
    }
}

namespace {

// A side of a box, given by the axis and the sign of its normal in the box's own space.
struct OccluderSide {
    int axis;
    float sign;

    glm::vec3 Normal() const {
        glm::vec3 normal(0);
        normal[axis] = sign;
        return normal;
    }
    bool IsFacing(const glm::vec3& localEye, const glm::vec3& halfSize) const {
        return localEye[axis] * sign > halfSize[axis];
    }
};
constexpr std::array<OccluderSide, 6> kOccluderSides{{{0, -1}, {0, 1}, {1, -1}, {1, 1}, {2, -1}, {2, 1}}};

// Returns the axis that is neither of these two. The axes are 0, 1 and 2.
int ThirdAxis(int axis, int otherAxis) { return 0 + 1 + 2 - axis - otherAxis; }

struct LocalPlane {  // in the space of a box, whose centre is the origin
    glm::vec3 normal, point;
};

// Returns the plane of a side that faces the eye. The normal points into the box, and so into the space that
// the box hides.
LocalPlane PlaneOfSide(const OccluderSide& side, const glm::vec3& halfSize) {
    return {-side.Normal(), side.Normal() * halfSize};
}

// Returns the plane through an eye and the edge between two sides of a box. The normal points to the side of
// the plane on which the box lies, with the space that the box hides.
LocalPlane PlaneThroughEdge(const OccluderSide& side, const OccluderSide& neighbour,
                            const glm::vec3& halfSize, const glm::vec3& localEye) {
    const glm::vec3 edgePoint = side.Normal() * halfSize + neighbour.Normal() * halfSize;
    glm::vec3 edgeDirection(0);
    edgeDirection[ThirdAxis(side.axis, neighbour.axis)] = 1;
    const glm::vec3 normal = glm::normalize(glm::cross(edgeDirection, edgePoint - localEye));
    const bool pointsAwayFromBox = glm::dot(normal, edgePoint) > 0;
    return {pointsAwayFromBox ? -normal : normal, edgePoint};
}

// Whether the edge between two sides belongs to the silhouette of a box, because only one of them faces the
// eye.
bool IsSilhouetteEdge(const OccluderSide& facingSide, const OccluderSide& other, const glm::vec3& halfSize,
                      const glm::vec3& localEye) {
    const bool sharesEdge = other.axis != facingSide.axis;  // opposite sides don't
    return sharesEdge && !other.IsFacing(localEye, halfSize);
}

// Returns the distance from a plane to the corner of a box that lies farthest out. The plane's normal points
// into the hidden space, so the distance is positive if the whole box is on the hidden side.
float DistanceOfOutermostCorner(const glm::vec4& plane, const Aabb& box) {
    return plane.x * (plane.x > 0 ? box.min.x : box.max.x) + plane.y * (plane.y > 0 ? box.min.y : box.max.y) +
           plane.z * (plane.z > 0 ? box.min.z : box.max.z) + plane.w;
}

}  // namespace

void StaticBatch::OcclusionVolume::AddPlane(const glm::vec3& normal, const glm::vec3& point) {
    assert(planeCount < planes.size());
    planes[planeCount] = glm::vec4(normal, -glm::dot(normal, point));
    ++planeCount;
}

// Returns the space that an occluder, which is a box, hides from an eye outside of it. That space lies behind
// the sides that face the eye, and between the planes through the eye and the edges of the box's silhouette.
// `localEye` is in the box's own space.
StaticBatch::OcclusionVolume StaticBatch::BuildOcclusionVolume(const Occluder& occluder,
                                                               const glm::vec3& localEye) {
    const glm::vec3 shrunkHalfSize = occluder.halfSize - kOccluderSafetyMargin;
    OcclusionVolume volume;
    const auto addPlaneInWorldSpace = [&](const LocalPlane& plane) {
        volume.AddPlane(occluder.pose.rotation * plane.normal, occluder.pose.FromLocal(plane.point));
    };
    for (const OccluderSide& side : kOccluderSides) {
        if (!side.IsFacing(localEye, shrunkHalfSize)) continue;
        addPlaneInWorldSpace(PlaneOfSide(side, shrunkHalfSize));
        for (const OccluderSide& other : kOccluderSides)
            if (IsSilhouetteEdge(side, other, shrunkHalfSize, localEye))
                addPlaneInWorldSpace(PlaneThroughEdge(side, other, shrunkHalfSize, localEye));
    }
    return volume;
}

// Whether a single large occluder hides the whole box from the camera. An occluder never hides its own
// object, because the front of the object's box isn't behind the occluder.
bool StaticBatch::IsOccluded(const Aabb& box) const {
    // A box is hidden if even its outermost corner is on the hidden side of every plane.
    const auto hidesBox = [&](const OcclusionVolume& volume) {
        for (std::size_t i = 0; i < volume.planeCount; ++i) {
            if (DistanceOfOutermostCorner(volume.planes[i], box) < 0) return false;
        }
        return true;
    };
    return std::ranges::any_of(occlusionVolumes_, hidesBox);
}

}  // namespace engine
