// Draws all static objects of a scene as one large mesh. In each frame, only the triangles that may be
// visible are listed. An object that moves or changes leaves the batch, and is drawn on its own from then on.
//
// A new scene is added when it has been at rest for some frames. Its light is baked on another thread. Until
// the light is baked, all objects are drawn on their own. Uses no graphics library.
#pragma once

#include <array>
#include <future>
#include <vector>

#include "engine/render/static_geometry.h"

namespace engine {

class StaticBatch : private StaticGeometry {
public:
    using StaticGeometry::SunFacing, StaticGeometry::Shaded, StaticGeometry::Ground,
        StaticGeometry::GroundLines, StaticGeometry::kSurfaceKindCount;
    using StaticGeometry::Vertex, StaticGeometry::LightMap;
    // Vertex indices by SurfaceKind.
    using IndicesByKind = std::array<std::vector<std::uint32_t>, kSurfaceKindCount>;

    StaticBatch() = default;
    ~StaticBatch() { Clear(); }
    StaticBatch(const StaticBatch&) = delete;
    StaticBatch& operator=(const StaticBatch&) = delete;

    // Removes objects that have changed, and starts or finishes baking. Further calls in the same frame do
    // nothing.
    void Update(long frame, const Lighting& lighting);

    bool IsBuilding() const { return IsBaking() || framesAtRestBeforeBaking_ > 0; }
    // Waits until light is baked. The next Update() then replaces the batch by the new one. Needed before
    // changing the mesh of a static object, because the baking thread reads meshes.
    void WaitForBuild() const {
        if (IsBaking()) bakingResult_.wait();
    }

    // Lists the triangles that a camera sees, the nearest objects first. `viewportHeight` is in pixels.
    void FindVisibleTriangles(const Frustum& view, const glm::vec3& eye, std::uint32_t visibleLayers,
                              float viewportHeight, IndicesByKind& visibleIndicesByKind);
    // Whether static objects hide the whole box from the camera of the last FindVisibleTriangles().
    bool IsOccluded(const Aabb& box) const;

    bool IsEmpty() const { return objects_.empty(); }
    const std::vector<Vertex>& Vertices() const { return vertices_; }
    unsigned Version() const { return version_; }  // grows when Vertices() or GroundLightMap() change

    // ---- shadows ----

    const Frustum& ShadowFrustum() const { return shadowFrustum_; }
    const glm::vec2& ShadowAreaSize() const { return shadowAreaSize_; }  // in metres
    // The boxes of objects that have appeared or disappeared since Version() last changed.
    const std::vector<Aabb>& ShadowChanges() const { return shadowChanges_; }
    // The vertex indices of all triangles that cast shadows into this area of the shadow map. The coordinates
    // of the area are from 0 to 1.
    std::vector<std::uint32_t> ShadowCasterIndices(const Rect& area) const;

    // ---- light on the ground ----

    const LightMap& GroundLightMap() const { return groundLightMap_; }
    // A baked vertex of the ground, from which SceneRenderer takes the colours of the ground for the shader.
    const Vertex& GroundColourVertex() const { return groundColourVertex_; }

private:
    struct OcclusionVolume {               // the space that an occluder hides from the camera
        std::array<glm::vec4, 12> planes;  // points inside have a positive distance from each of them
        std::size_t planeCount = 0;

        // Adds the plane through a point. The normal has to point into the hidden space.
        void AddPlane(const glm::vec3& normal, const glm::vec3& point);
    };
    struct ObjectInView {
        float distance;
        const StaticObject* object;
    };

    void Clear();
    bool IsBaking() const { return bakingResult_.valid(); }  // until ReplaceByBakedBatch()
    bool IsBakingFinished() const;
    static bool HasChanged(const StaticObject& object);
    void RemoveChangedObjectsFromBatch();
    void UpdateObject(StaticObject& object);
    static void RemoveFromBatch(StaticObject& object);
    bool NeedsNewBatch(const Lighting& lighting) const;
    bool HasSceneChanged(const Lighting& lighting) const;
    int CountFramesAtRest(const Lighting& lighting);
    void RememberScene(const Lighting& lighting);
    std::vector<Ref<MeshRenderer>> FindStaticRenderers() const;
    void AddSwitchedOffRenderers(std::vector<Ref<MeshRenderer>>& staticRenderers) const;
    void AddUnmovedCandidates(std::vector<Ref<MeshRenderer>>& staticRenderers) const;
    static StaticObject CopyForBaking(const MeshRenderer& renderer);
    void StartBaking();
    void ReplaceByBakedBatch();

    void FindObjectsInViewByDistance(const Frustum& view, const glm::vec3& eye, std::uint32_t visibleLayers);
    std::span<const Occluder> OccludersOf(const StaticObject& object) const;
    void BuildOcclusionVolumes(const glm::vec3& eye);
    static OcclusionVolume BuildOcclusionVolume(const Occluder& occluder, const glm::vec3& localEye);
    void AppendIndices(const CullingGroup& group, std::vector<std::uint32_t>& vertexIndices) const;
    bool IsGroupVisible(const CullingGroup& group, const Frustum& view, const glm::vec3& eye,
                        float minAngularSize) const;
    static float AngularSize(const CullingGroup& detail, const glm::vec3& eye);

    std::vector<OcclusionVolume> occlusionVolumes_;
    std::vector<ObjectInView> objectsInView_;  // on the camera's visible layers, the nearest first

    // All running renderers, which may be added to the next batch, and the TransformVersion() that each had
    // when the scene started to settle.
    std::vector<std::pair<MeshRenderer*, unsigned>> candidatesForNextBatch_;
    // For how many frames a new batch has been needed while the scene was at rest; 0 if none is needed.
    int framesAtRestBeforeBaking_ = 0;
    Lighting lightingForNextBatch_;
    std::future<StaticGeometry> bakingResult_;
    std::vector<Ref<MeshRenderer>> bakingRenderers_;  // for each object that is being baked
    long lastUpdatedFrame_ = -1;
    unsigned version_ = 0;
    std::vector<Aabb> shadowChanges_;
};

}  // namespace engine
