// A static batch with culling: all that stands still is one surface, and a frame only lists the triangles
// that may show. What moves, changes or goes leaves it, and is drawn by itself from then on.
//
// A scene is taken in once it has come to rest. Until its surface is made everything is drawn by itself.
// Knows no graphics library.
#pragma once

#include <array>
#include <future>
#include <vector>

#include "engine/render/static_geometry.h"

namespace engine {

class StaticBatch : private StaticGeometry {
public:
    using StaticGeometry::Ground, StaticGeometry::Lines, StaticGeometry::Shaded, StaticGeometry::Sunny;
    using StaticGeometry::Vertex, StaticGeometry::LightMap, StaticGeometry::kLineWidth,
        StaticGeometry::kSurfaceKinds;
    using Triangles = std::array<std::vector<std::uint32_t>, kSurfaceKinds>;

    StaticBatch() = default;
    ~StaticBatch() { Clear(); }
    StaticBatch(const StaticBatch&) = delete;
    StaticBatch& operator=(const StaticBatch&) = delete;

    // Takes in a new scene, lets go what no longer stands there. Once a frame is enough.
    void Update(long frame, const Lighting& lighting);
    // Until what is being made can be taken in, for those who can't look again later.
    void WaitForBuild() const {
        if (making_.valid()) making_.wait();
    }

    // Whether there is a scene that soon will be taken in.
    bool IsBuilding() const { return making_.valid() || restedFor_ > 0; }

    // What a camera sees of it, the nearest first. `height`: of its picture, in pixels.
    void FindVisible(const Frustum& view, const glm::vec3& eye, std::uint32_t layers, float height,
                     Triangles& seen);
    // Whether something stands before all of it, for the eye that looked last.
    bool IsOccluded(const Aabb& box) const;

    bool Empty() const { return pieces_.empty(); }
    const std::vector<Vertex>& Vertices() const { return vertices_; }
    unsigned ChangeCount() const { return changes_; }  // of the corners and the ground's light

    // ---- its shadows ----

    const Frustum& ShadowFrustum() const { return shadowFrustum_; }
    const glm::vec2& ShadowAreaSize() const { return shadowAreaSize_; }  // in metres
    // Where somebody has come back or gone since the corners last changed.
    const std::vector<Aabb>& ShadowChanges() const { return shadowChanges_; }
    // Triangles that are seen in this part of the sun's picture, and some around it.
    std::vector<std::uint32_t> ShadowCasters(const Rect& around) const;

    // ---- the light on the ground ----

    const LightMap& GroundLightMap() const { return groundLightMap_; }
    const Vertex& GroundVertex() const { return groundVertex_; }  // has its colours

private:
    struct OcclusionVolume {  // what one block hides lies inside of all these
        std::array<glm::vec4, 12> sides;
        int count = 0;
    };
    struct Near {
        float distance;
        const Piece* piece;
    };

    void Clear();
    bool HasSettled(const Lighting& lighting);
    void StartBuild();
    void FinishBuild();
    static float Width(const TriangleGroup& part, const glm::vec3& eye);
    void FindOcclusionVolumes(const glm::vec3& eye);

    std::vector<OcclusionVolume> occlusionVolumes_;
    std::vector<Near> seen_;

    std::vector<std::pair<MeshRenderer*, unsigned>> waiting_;  // to be taken in; how often they have moved
    int restedFor_ = 0;                                        // frames
    Lighting coming_;
    std::future<StaticGeometry> making_;
    std::vector<Ref<MeshRenderer>> members_;  // of what is being made, piece by piece
    long frame_ = -1;
    unsigned changes_ = 0;
    std::vector<Aabb> shadowChanges_;
};

}  // namespace engine
