#include "engine/render/static_batch.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <glm/geometric.hpp>
#include <glm/matrix.hpp>

#include "engine/render/active_list.h"
#include "engine/render/quality.h"
#include "engine/render/screen.h"
#include "engine/scene/scene_object.h"

namespace engine {

namespace {

// Only objects with one opaque, lit and untextured material can be in the batch.
bool CanBeBatched(const MeshRenderer& renderer) {
    if (!renderer.mesh || renderer.materials.size() != 1 || !renderer.materials[0]) return false;
    const Material& material = *renderer.materials[0];
    const auto highlight = material.numbers.find("_HighlightedOn");
    const bool isHighlighted = highlight != material.numbers.end() && highlight->second > 0;
    return renderer.shadows != Renderer::Shadows::Only && material.shader == "lit" && !material.texture &&
           material.colour.a >= 1 && !isHighlighted;
}

}  // namespace

// ---- which objects belong to the batch ----

// Empties the batch. All its objects are drawn on their own again.
void StaticBatch::Clear() {
    for (const StaticObject& object : objects_)
        if (object.renderer) object.renderer->isInStaticBatch = false;
    static_cast<StaticGeometry&>(*this) = {};
    occlusionVolumes_.clear();
    visibleObjects_.clear();
    shadowChanges_.clear();
    ++changes_;
}

// Removes objects that have changed, and starts or finishes the next build, in which another thread bakes the
// light of the static objects. Needed once per frame.
void StaticBatch::Update(long frame, const Lighting& lighting) {
    if (frame == lastFrame_) return;
    lastFrame_ = frame;
    if (build_.valid() && build_.wait_for(std::chrono::seconds(0)) == std::future_status::ready)
        FinishBuild();
    for (StaticObject& object : objects_) UpdateObject(object);
    const auto hasRenderer = [](const StaticObject& object) { return bool(object.renderer); };
    if (!IsEmpty() && std::ranges::none_of(objects_, hasRenderer)) Clear();
    if (build_.valid()) return;
    CountSettledFrames(lighting);
    constexpr int kMinSettledFrames = 3;
    if (settledFrames_ > kMinSettledFrames) StartBuild();
}

// Whether an object has moved or looks different since its light was baked.
bool StaticBatch::HasChanged(const StaticObject& object) {
    const MeshRenderer& renderer = *object.renderer;
    return renderer.Owner().MoveCount() != object.moveCount || !CanBeBatched(renderer) ||
           renderer.materials[0].get() != object.material ||
           !(renderer.materials[0]->colour == object.colour);
}

// Removes an object that has changed from the batch. One that is only switched off stays there, because it
// may come back. In both cases its shadow has to be drawn anew.
void StaticBatch::UpdateObject(StaticObject& object) {
    bool isShown = object.renderer && object.renderer->IsRunning();
    if (isShown && HasChanged(object)) {
        object.renderer->isInStaticBatch = false;
        object.renderer = nullptr;
        isShown = false;
    }
    if (isShown == object.isShown) return;
    object.isShown = isShown;
    shadowChanges_.push_back(object.box);
}

// Whether the batch is out of date: there are many new objects, as after loading a scene, or the light that
// was baked into it has changed.
bool StaticBatch::IsOutdated(const Lighting& lighting) const {
    constexpr std::size_t kMinNewObjects = 64;  // fewer aren't worth it
    const auto& renderers = ActiveList<MeshRenderer>::All();
    const auto newObjects = static_cast<std::size_t>(std::ranges::count_if(
        renderers, [](const MeshRenderer* renderer) { return !renderer->isInStaticBatch; }));
    const std::size_t batchedObjects = renderers.size() - newObjects;
    const bool hasNewScene = newObjects >= kMinNewObjects && newObjects > batchedObjects / 2;
    const bool hasNewLight = !IsEmpty() && !(lighting == lighting_);
    return hasNewScene || hasNewLight;
}

// If a new batch is needed, counts for how many frames the scene has been at rest. While objects and lights
// are still being added, a batch would be out of date before it is finished.
void StaticBatch::CountSettledFrames(const Lighting& lighting) {
    if (!IsOutdated(lighting)) {
        settledFrames_ = 0;
        return;
    }
    const auto& renderers = ActiveList<MeshRenderer>::All();
    const bool isUnchanged = lighting == nextLighting_ && candidates_.size() == renderers.size();
    if (settledFrames_ == 0 || !isUnchanged) {  // notes the present state, to compare the next frames with it
        settledFrames_ = 0;
        nextLighting_ = lighting;
        candidates_.clear();
        for (MeshRenderer* renderer : renderers)
            candidates_.emplace_back(renderer, renderer->Owner().MoveCount());
    }
    ++settledFrames_;
}

// Lists the objects for the next batch in buildRenderers_: all that haven't moved while the scene settled.
void StaticBatch::FindStaticRenderers() {
    buildRenderers_.clear();
    // Objects of the current batch that are switched off may come back, so they stay in the batch.
    for (const StaticObject& object : objects_) {
        const auto& renderer = object.renderer;
        const bool isSwitchedOff = renderer && !renderer->IsRunning();
        if (isSwitchedOff && CanBeBatched(*renderer)) buildRenderers_.push_back(renderer);
    }
    // A candidate may have been destroyed since it was noted. Its pointer is only used if it is still in the
    // list of running renderers, which is sorted to make the search fast.
    auto running = ActiveList<MeshRenderer>::All();
    std::ranges::sort(running);
    for (const auto& [renderer, moveCount] : candidates_) {
        const bool isRunning = std::ranges::binary_search(running, renderer);
        if (!isRunning) continue;
        if (renderer->Owner().MoveCount() == moveCount && CanBeBatched(*renderer))
            buildRenderers_.emplace_back(renderer);
    }
}

// Starts to bake the light of all static objects on another thread, because it takes longer than a frame. The
// thread gets copies of all that it needs, because only the main thread may use renderers.
void StaticBatch::StartBuild() {
    FindStaticRenderers();
    settledFrames_ = 0;
    if (buildRenderers_.empty()) return;
    std::vector<StaticObject> objects;
    for (const auto& renderer : buildRenderers_) {
        StaticObject& object = objects.emplace_back();
        object.mesh = renderer->mesh;
        object.pose = renderer->Owner().Global();
        object.material = renderer->materials[0].get();
        object.colour = object.material->colour;
        object.moveCount = renderer->Owner().MoveCount();
        object.layer = renderer->Owner().layer;
        object.box = renderer->Bounds();
    }
    build_ =
        std::async(std::launch::async, [objects = std::move(objects), lighting = nextLighting_]() mutable {
            return StaticGeometry(std::move(objects), std::move(lighting));
        });
}

// Replaces the batch by the one that was built on the other thread.
void StaticBatch::FinishBuild() {
    StaticGeometry geometry = build_.get();
    Clear();
    static_cast<StaticGeometry&>(*this) = std::move(geometry);
    for (std::size_t i = 0; i < objects_.size(); ++i) {
        objects_[i].renderer = buildRenderers_[i];
        if (buildRenderers_[i]) buildRenderers_[i]->isInStaticBatch = true;
    }
    buildRenderers_.clear();
}

// Lists the triangles of all objects that touch this part of the shadow map. Those that face the sun are
// enough for the whole shadow.
std::vector<std::uint32_t> StaticBatch::ShadowCasters(const Rect& area) const {
    constexpr std::size_t kLod = 2;  // the level with the fewest details
    std::vector<std::uint32_t> indices;
    for (const StaticObject& object : objects_) {
        if (!object.isShown || object.renderer->shadows == Renderer::Shadows::Off) continue;
        if (shadowFrustum_.ProjectedRect(object.box).Intersection(area).IsEmpty()) continue;
        for (const TriangleGroup& group : object.groupsByLod[kLod]) {
            if (group.surface != SunFacing) continue;
            const auto first = triangles_.begin() + group.triangles.first;
            indices.insert(indices.end(), first, first + group.triangles.count);
        }
    }
    return indices;
}

// ---- what a camera sees ----

// Returns how far a detail, such as a rib, seems to stand out from its surface, as a fraction of its distance
// from the eye. Details that are too small on the screen aren't drawn. The narrow sides of a detail look
// highest when the eye is straight before them, its front when the eye looks along the surface.
float StaticBatch::ApparentHeight(const TriangleGroup& detail, const glm::vec3& eye) {
    const glm::vec3 toEye = eye - detail.detailCentre;
    const float distance = glm::length(toEye);
    const float cosine = glm::dot(detail.normal, toEye) / distance;
    const float foreshortening =
        detail.isDetailFront ? std::sqrt(std::max(1 - cosine * cosine, 0.0f)) : cosine;
    return detail.detailHeight * foreshortening / distance;
}

// Whether a camera may see a group of triangles of a visible object. The group is left out if it faces away,
// if it is a detail that is too small on the screen, or if it is a part of a large object that is out of
// view.
bool StaticBatch::IsGroupVisible(const TriangleGroup& group, const Frustum& view, const glm::vec3& eye,
                                 float minApparentHeight) const {
    const bool hasNormal = group.normal != glm::vec3(0);
    if (hasNormal && glm::dot(group.normal, eye) < group.minEyeDistance) return false;
    if (group.detailHeight > 0 && ApparentHeight(group, eye) < minApparentHeight) return false;
    return !group.box || (view.Intersects(*group.box) && !IsOccluded(*group.box));
}

// Lists the objects on visible layers that are in view, the nearest first. Some of them may be hidden behind
// others.
void StaticBatch::FindObjectsInView(const Frustum& view, const glm::vec3& eye, std::uint32_t visibleLayers) {
    visibleObjects_.clear();
    for (const StaticObject& object : objects_) {
        if (!object.isShown) continue;
        const bool isLayerVisible = visibleLayers >> object.layer & 1;
        if (isLayerVisible && view.Intersects(object.box))
            visibleObjects_.push_back({object.box.DistanceTo(eye), &object});
    }
    std::ranges::sort(visibleObjects_, {}, &VisibleObject::distance);
}

// Lists all triangles that a camera may see, the nearest objects first. Leaves out objects that are outside
// of the view or hidden by others, triangles that face away, and details that are too small on the screen.
void StaticBatch::FindVisible(const Frustum& view, const glm::vec3& eye, std::uint32_t visibleLayers,
                              float imageHeight, Triangles& visible) {
    constexpr float kDefaultZoom = 1.73f;  // 1 / tan(30°), for a field of view of 60 degrees
    for (auto& indices : visible) indices.clear();
    FindObjectsInView(view, eye, visibleLayers);
    FindOcclusionVolumes(eye);

    // The second row of the matrix scales heights: by 1 / tan(half the field of view).
    const float zoom = glm::length(glm::vec3(glm::transpose(view.ToClip())[1]));
    // Details that are narrower than a pixel would break into dashes. Anti-aliasing allows half a pixel.
    const float minPixels = Screen::Instance().samples > 2 ? 0.5f : 1;
    const float minApparentHeight = minPixels * 2 / (imageHeight * zoom);
    for (const auto& [distance, object] : visibleObjects_) {
        if (distance > 0 && IsOccluded(object->box)) continue;
        const int lod = Quality::Instance().LodAt(distance / std::max(zoom / kDefaultZoom, 1.0f));
        for (const TriangleGroup& group : object->groupsByLod[static_cast<std::size_t>(lod)]) {
            if (!IsGroupVisible(group, view, eye, minApparentHeight)) continue;
            const auto first = triangles_.begin() + group.triangles.first;
            auto& indices = visible[static_cast<std::size_t>(group.surface)];
            indices.insert(indices.end(), first, first + group.triangles.count);
        }
    }
}

// Finds the space that large objects hide from the camera. Uses only the nearest occluders, because each one
// makes IsOccluded() slower.
void StaticBatch::FindOcclusionVolumes(const glm::vec3& eye) {
    constexpr std::size_t kMaxVolumes = 24;
    constexpr float kMinHalfSize = 1.2f;  // metres; smaller occluders hide too little
    constexpr float kMargin = 0.05f;  // metres by which occluders count as smaller, to hide nothing in view
    occlusionVolumes_.clear();
    for (const auto& [distance, object] : visibleObjects_) {
        for (std::uint32_t i = 0; i < object->occluders.count; ++i) {
            if (occlusionVolumes_.size() == kMaxVolumes) return;
            const Occluder& occluder = occluders_[object->occluders.first + i];
            const glm::vec3 halfSize = occluder.halfSize - kMargin;
            if (halfSize.y < kMinHalfSize || std::max(halfSize.x, halfSize.z) < kMinHalfSize) continue;
            const glm::vec3 localEye = occluder.pose.ToLocal(eye);
            // The eye's distance from the box's sides along each axis, negative on the inner side. An
            // occluder hides nothing from an eye inside it.
            const glm::vec3 eyeDistance = glm::abs(localEye) - occluder.halfSize;
            const bool isEyeInside = std::max({eyeDistance.x, eyeDistance.y, eyeDistance.z}) <= 0.01f;
            if (!isEyeInside) occlusionVolumes_.push_back(FindHiddenSpace(occluder.pose, halfSize, localEye));
        }
    }
}

namespace {

// Returns the normal of the plane through an eye and an edge of a box. It points to the side of the plane on
// which the box lies. All positions are in the box's own space, whose origin is the box's centre.
glm::vec3 NormalThroughEdge(const glm::vec3& localEye, const glm::vec3& edgePoint, int edgeAxis) {
    glm::vec3 edgeDirection(0);
    edgeDirection[edgeAxis] = 1;
    const glm::vec3 normal = glm::normalize(glm::cross(edgeDirection, edgePoint - localEye));
    const bool pointsAwayFromCentre = glm::dot(normal, edgePoint) > 0;
    return pointsAwayFromCentre ? -normal : normal;
}

}  // namespace

// Returns the space that a box hides from an eye. `localEye` is the eye's position in the box's own space.
// The hidden space is limited by the sides of the box that face the eye, and by planes through the eye and
// the edges of the box's outline.
StaticBatch::OcclusionVolume StaticBatch::FindHiddenSpace(const Pose& occluder, const glm::vec3& halfSize,
                                                          const glm::vec3& localEye) {
    OcclusionVolume volume;
    // Adds the plane through a point. Its normal points into the hidden space.
    const auto addPlane = [&](const glm::vec3& localNormal, const glm::vec3& localPoint) {
        if (volume.planeCount == volume.planes.size()) return;
        const glm::vec3 normal = occluder.rotation * localNormal;
        volume.planes[volume.planeCount] =
            glm::vec4(normal, -glm::dot(normal, occluder.FromLocal(localPoint)));
        ++volume.planeCount;
    };
    const auto facesEye = [&](int axis, int sign) {
        return localEye[axis] * static_cast<float>(sign) > halfSize[axis];
    };
    // Adds the plane through the edge between two sides, if only the first of them faces the eye.
    const auto addOutlineEdge = [&](int axis, int sign, int otherAxis, int otherSign) {
        if (facesEye(otherAxis, otherSign)) return;
        glm::vec3 edgePoint(0);
        edgePoint[axis] = halfSize[axis] * static_cast<float>(sign);
        edgePoint[otherAxis] = halfSize[otherAxis] * static_cast<float>(otherSign);
        const int edgeAxis = 3 - axis - otherAxis;  // the axis that is neither of the two
        addPlane(NormalThroughEdge(localEye, edgePoint, edgeAxis), edgePoint);
    };
    for (int axis = 0; axis < 3; ++axis)
        for (const int sign : {-1, 1}) {
            if (!facesEye(axis, sign)) continue;
            glm::vec3 inwards(0);
            inwards[axis] = static_cast<float>(-sign);
            addPlane(inwards, inwards * -halfSize[axis]);
            for (const int otherAxis : {(axis + 1) % 3, (axis + 2) % 3})
                for (const int otherSign : {-1, 1}) addOutlineEdge(axis, sign, otherAxis, otherSign);
        }
    return volume;
}

// Whether a single large occluder hides the whole box from the camera.
bool StaticBatch::IsOccluded(const Aabb& box) const {
    // A box is hidden if even its outermost corner is on the inner side of every plane.
    const auto hidesBox = [&](const OcclusionVolume& volume) {
        for (std::size_t i = 0; i < volume.planeCount; ++i) {
            const glm::vec4& plane = volume.planes[i];
            const float distance = plane.x * (plane.x > 0 ? box.min.x : box.max.x) +
                                   plane.y * (plane.y > 0 ? box.min.y : box.max.y) +
                                   plane.z * (plane.z > 0 ? box.min.z : box.max.z) + plane.w;
            if (distance < 0) return false;
        }
        return true;
    };
    return std::ranges::any_of(occlusionVolumes_, hidesBox);
}

}  // namespace engine
