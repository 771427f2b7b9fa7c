// The mesh of all static objects, with baked light. Most light is stored per vertex, and the light of the
// ground in a light map. Baking takes long, so it runs on a thread of its own: this class uses neither the
// world nor a graphics library.
//
// An object has a body, and decorations on it, such as ribs, handles or signs. The lowest level of detail
// leaves out all decorations. Flat decorations are details, which the other levels leave out while they look
// too small.
#pragma once

#include <algorithm>
#include <array>
#include <functional>
#include <glm/vec4.hpp>
#include <limits>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "engine/core/rect.h"
#include "engine/render/frustum.h"
#include "engine/render/lighting.h"
#include "engine/render/renderer.h"
#include "engine/scene/transform.h"

namespace engine {

class Subdivider;
struct SurfacePoint;

class StaticGeometry {
public:
    struct Vertex {
        glm::vec3 position;
        std::uint32_t normalAndPaintedLineWidth;  // 0x00zzyyxx, signed bytes; different for GroundLines
        // 0xbbggrr, half of the surface's colour inside a shadow, or, for the ground, without any light
        std::uint32_t colourInShadow;
        std::uint32_t sunContribution;  // 0xbbggrr, half of what the sun adds where no shadow falls
    };
    enum SurfaceKind : int {
        SunFacing,
        Shaded,  // faces away from the sun, so the shadow map isn't needed
        Ground,  // has its light in a light map, because its vertices are too far apart
        // Lines painted on the ground. Their vertices lie on the centre of the line, and the normal is the
        // direction to the line's edge. The fourth byte of `normalAndPaintedLineWidth` is the distance to the
        // edge: 127 means kMaxLineHalfWidth.
        GroundLines
    };
    static constexpr int kSurfaceKindCount = 4;
    static constexpr float kMaxLineHalfWidth = 0.4f;  // metres
    static constexpr float kLargeSize = 50;           // metres; only ground, water and long walls are larger

    struct LightMap {  // light on the ground
        Rect area;     // x and z in the world
        glm::ivec2 size{0, 0};
        // The light on the ground, except for what the sun adds outside shadows. The light is halved, so that
        // values up to 2 fit into the ten bits of each colour channel.
        std::vector<std::uint32_t> pixels;
        bool isConstant = false;  // all pixels are the same, so that shaders needn't read the light map
    };
    struct Range {
        std::uint32_t first = 0, count = 0;
        bool Contains(std::uint32_t index) const { return index >= first && index < first + count; }
    };

    // Triangles that are drawn together, or left out together if the camera can't see them.
    struct CullingGroup {
        SurfaceKind surfaceKind;
        Range triangles;
        glm::vec3 normal{0, 0, 0};  // shared by all triangles; 0 if their normals differ
        // If the camera's position along `normal` is lower than this, the camera is behind all triangles.
        float minEyePosition = std::numeric_limits<float>::lowest();
        float detailProtrusion = 0;  // metres by which a detail stands out from its surface; 0 for all others
        bool isDetailFront = false;  // whether these triangles are the front of a detail
        glm::vec3 detailCentre{0, 0, 0};
        std::optional<Aabb> box = {};  // set for parts of large objects, which are culled one by one
    };
    struct StaticObject {
        std::shared_ptr<const Mesh> mesh;  // null after baking
        Pose pose;
        Ref<MeshRenderer> renderer;          // null while baking, because only the main thread may use it
        const Material* material = nullptr;  // only compared with the renderer's, to notice a replacement
        Colour colour;
        unsigned transformVersion = 0;
        int layer = 0;
        bool isShown = true;
        Aabb box;
        std::array<std::vector<CullingGroup>, 3> groupsByLod;  // full, low and lowest detail
        Range occluders;
    };

    struct Occluder {  // hides what is behind it, and darkens surfaces close to it
        Pose pose;
        glm::vec3 halfSize;
        Aabb worldBounds;
    };

    StaticGeometry() = default;
    StaticGeometry(std::vector<StaticObject> objects, Lighting lighting);

protected:
    std::vector<StaticObject> objects_;
    std::vector<Vertex> vertices_;
    std::vector<std::uint32_t> indices_;
    std::vector<Occluder> occluders_;
    Lighting lighting_;
    Frustum shadowFrustum_{glm::mat4(1)};
    glm::vec2 shadowAreaSize_{1, 1};  // metres
    LightMap groundLightMap_;
    Vertex groundColourVertex_{};  // a vertex with the colours that most of the ground has

private:
    // A detail, such as a rib on a wall, is a flat box: its front is parallel to the wall, and its narrow
    // sides are as wide as the rib stands out.
    enum DetailPart { NoDetail, DetailSide, DetailFront };
    // What the triangles of a culling group have in common. Those with the greatest key are drawn first:
    // details hide parts of the surface that they lie on, and the graphics card then skips these pixels.
    struct CullingKey {
        DetailPart detailPart = NoDetail;
        SurfaceKind surfaceKind;
        std::size_t boxSide;  // the side of the object's box that has the triangles' normal, see BoxSideOf()
        auto operator<=>(const CullingKey&) const = default;
    };
    struct MeshFace {
        std::span<const std::uint32_t> indices;  // vertices of a triangle or of two that form a rectangle
        float width;  // metres across the first triangle; the sides of details are narrow
        CullingKey cullingKey;

        bool IsRectangle() const { return indices.size() == 6; }
        std::array<std::uint32_t, 4> RectangleCorners() const {
            return {indices[0], indices[1], indices[2], indices[5]};
        }
    };
    struct Triangles {  // indices in vertices_
        std::vector<std::uint32_t> bodyIndices;
        std::vector<std::uint32_t> decorationIndices;
    };
    struct Surface {  // the baked triangles of an object
        std::map<CullingKey, Triangles, std::greater<>> trianglesByCullingKey;
        float maxDetailProtrusion = 0;  // metres; 0 without details

        // Whether triangles are left out while they stand out too little to be seen. Only the sides of
        // details show how far they stand out, so details without sides are drawn like other surfaces.
        bool CanCullAsDetail(const CullingKey& key) const {
            return key.detailPart != NoDetail && maxDetailProtrusion > 0;
        }
    };
    struct GroupLists {  // the same groups with and without the triangles of decorations
        std::vector<CullingGroup> withDecorations, withoutDecorations;
        void Add(CullingGroup group, const Triangles& triangles);
    };

    // Only ground, water and long walls are large.
    static bool IsLarge(const Aabb& box) { return std::max(box.Size().x, box.Size().z) > kLargeSize; }

    void AddOccluders(StaticObject& object);
    void FindHeights();
    void FindMainRegion();
    void FitShadowFrustum();

    void BuildAmbientOccluderGrid();
    void AddToOccluderGrid(std::uint32_t occluderIndex);
    glm::ivec2 OccluderGridSize() const;
    glm::ivec2 OccluderGridCell(const glm::vec3& position) const;
    const std::vector<std::uint32_t>& SmallOccludersNear(const glm::vec3& position) const;
    float UnoccludedFraction(std::uint32_t occluderIndex, const StaticObject& object,
                             const glm::vec3& sphereCentre) const;
    float AmbientLightFractionAt(const StaticObject& object, const SurfacePoint& point) const;
    glm::vec3 LightInShadow(const SurfacePoint& point, float ambientLightFraction) const;
    glm::vec3 SunContribution(const SurfacePoint& point) const;
    Vertex BakeVertex(const StaticObject& object, const SurfacePoint& point, SurfaceKind kind) const;
    Vertex BakeGroundVertex(const SurfacePoint& point) const;
    Vertex BakeObjectVertex(const StaticObject& object, const SurfacePoint& point) const;
    void BakeGroundLightMap();

    void BuildLevelsOfDetail(StaticObject& object);
    Surface BakeSurface(const StaticObject& object, bool isLowDetail);
    void BakeBody(const StaticObject& object, std::span<const std::uint32_t> indices, Subdivider& subdivider,
                  Surface& surface);
    void BakeDecorations(const StaticObject& object, std::span<const std::uint32_t> indices,
                         const Colour& bodyColour, Subdivider& subdivider, Surface& surface);
    std::span<const std::uint32_t> FirstFaceIndices(std::span<const std::uint32_t> indices,
                                                    SurfaceKind kind) const;
    std::vector<MeshFace> GroupIntoFaces(std::span<const std::uint32_t> indices,
                                         const std::vector<SurfacePoint>& points,
                                         const glm::quat& objectRotation) const;
    bool IsOnOrBelowGround(const SurfacePoint& point) const;
    bool IsUndersideOnGround(const SurfacePoint& point) const;
    bool IsGroundOrSea(const SurfacePoint& a, const SurfacePoint& b, const SurfacePoint& c) const;
    SurfaceKind FindSurfaceKind(const SurfacePoint& a, const SurfacePoint& b, const SurfacePoint& c) const;
    static DetailPart FindDetailPart(const MeshFace& face, bool hasBodyColour);
    void BakeFace(const StaticObject& object, const MeshFace& face, Subdivider& subdivider,
                  std::vector<std::uint32_t>& vertexIndices);
    static std::vector<std::array<std::uint32_t, 3>> SubdivideFace(Subdivider& subdivider,
                                                                   const MeshFace& face, bool isMirrored);
    std::uint32_t VertexIndex(const StaticObject& object, SurfacePoint& point, SurfaceKind kind);

    GroupLists BuildCullingGroups(const StaticObject& object, bool isLowDetail);
    void SortOccludingTrianglesFirst(const StaticObject& object, const CullingKey& key,
                                     Triangles& triangles) const;
    void SortByHeight(const glm::vec3& normal, std::vector<std::uint32_t>& triangles) const;
    void AddDetailGroups(const CullingKey& key, const Triangles& triangles, float maxDetailProtrusion,
                         GroupLists& groups);
    void AddSurfaceGroups(const StaticObject& object, const CullingKey& key, const Triangles& triangles,
                          GroupLists& groups);
    void AddSingleGroup(CullingGroup group, const Triangles& triangles, GroupLists& groups);
    void AddGroupPerCell(CullingGroup group, const Triangles& triangles, GroupLists& groups);
    void SkipWhenSeenFromBehind(const glm::vec3& normal, const Triangles& triangles,
                                CullingGroup& group) const;
    float InnermostPosition(const glm::vec3& normal, const Triangles& triangles) const;
    Range StoreTriangles(const Triangles& triangles);
    Aabb BoundsOf(const Range& triangles) const;
    float DetailProtrusion(const CullingGroup& detail, float maxDetailProtrusion) const;

    // The indices of the occluders that may darken surfaces in each cell of the main region. Large occluders
    // would be in most cells, so they have a list of their own.
    std::vector<std::vector<std::uint32_t>> occluderGrid_;
    std::vector<std::uint32_t> largeOccluders_;
    Aabb mainRegion_;  // where most objects are
    float highestPoint_ = 0;
    std::optional<float> groundHeight_;  // null without objects
};

}  // namespace engine
