// The mesh of all static objects, with baked light. Most light is stored per vertex, and the light of the
// ground in a light map. Baking takes long, so it runs on a thread of its own: this class uses neither the
// world nor a graphics library.
#pragma once

#include <array>
#include <glm/vec4.hpp>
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
        std::uint32_t normalAndLineWidth;  // 0x00zzyyxx, signed bytes; different for GroundLines
        std::uint32_t colourInShadow;      // 0xbbggrr, half of the surface's colour inside a shadow
        std::uint32_t sunContribution;     // 0xbbggrr, half of what the sun adds where no shadow falls
    };
    enum SurfaceKind : int {
        SunFacing,
        Shaded,  // faces away from the sun, so the shadow map isn't needed
        Ground,  // has its light in a light map, because its vertices are too far apart
        // Lines painted on the ground. Their vertices lie on the centre of the line, and the normal is the
        // direction to the line's edge. The fourth byte of `normalAndLineWidth` is the distance to the edge:
        // 127 means kMaxLineHalfWidth.
        GroundLines
    };
    static constexpr int kSurfaceKinds = 4;
    static constexpr float kMaxLineHalfWidth = 0.4f;  // metres
    static constexpr float kLargeSize = 50;           // metres; only ground, water and long walls are larger

    struct LightMap {  // light on the ground
        Rect area;     // x and z in the world
        glm::ivec2 size{0, 0};
        // The light on the ground, except for what the sun adds outside shadows. The light is halved, so that
        // values up to 2 fit into the ten bits of each colour channel.
        std::vector<std::uint32_t> pixels;
        bool isUniform = false;  // all pixels are the same, so that shaders needn't read the light map
    };
    struct Range {
        std::uint32_t first = 0, count = 0;
    };

    // Triangles that are drawn or culled together. Details are ribs, handles or signs on a larger surface.
    struct TriangleGroup {
        SurfaceKind surfaceKind;
        Range triangles;
        glm::vec3 normal{0, 0, 0};  // shared by all triangles; 0 if their normals differ
        // If the camera's position along `normal` is lower than this, the camera is behind all triangles.
        float minEyeDistance = 0;
        float detailHeight = 0;      // metres by which a detail stands out from its surface; 0 for all others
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
        unsigned moveCount = 0;
        int layer = 0;
        bool isShown = true;
        Aabb box;
        std::array<std::vector<TriangleGroup>, 3> groupsByLod;  // full, low and lowest detail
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
    // The parts of details, which are decorations that aren't drawn from afar, such as ribs on a wall. A rib
    // on a wall is a flat box: its front is parallel to the wall, and its narrow sides are as wide as the rib
    // stands out.
    enum DetailPart : std::size_t { NoDetail, DetailSide, DetailFront, kDetailParts };
    // The six sides of a box along the object's axes, and a seventh value for triangles that are parallel to
    // none of them.
    static constexpr std::size_t kBoxSides = 7;
    // Triangles with the same surface kind, detail part and box side are culled together.
    struct CullingKey {
        SurfaceKind surfaceKind;
        DetailPart detailPart = NoDetail;
        std::size_t boxSide;     // the side of the object's box that has the triangle's normal
        float detailHeight = 0;  // metres; 0 unless the triangle is on the side of a detail
    };
    struct MeshFace {            // a triangle of a mesh, or two that are the halves of a rectangle
        std::size_t firstIndex;  // in the mesh's list of triangles
        bool isRectangle;        // whether it has two triangles, which are divided together
        bool isDecoration;       // whether it is a rib, handle or sign on the main surface
        CullingKey cullingKey;
    };
    struct Triangles {  // indices in vertices_
        std::vector<std::uint32_t> mainIndices;
        // Decorations are ribs, handles or signs on the main surface. The lowest level of detail has none.
        std::vector<std::uint32_t> decorationIndices;
    };
    // Among the triangles with the same CullingKey, those with the same GroupKey form one TriangleGroup.
    struct GroupKey {
        int cellX = 0, cellZ = 0;  // in a grid
        std::uint32_t normal = 0;  // packed; only for details
        auto operator<=>(const GroupKey&) const = default;
    };
    struct Surface {  // all triangles of an object, sorted by their CullingKey
        std::array<std::array<std::array<Triangles, kBoxSides>, kSurfaceKinds>, kDetailParts> triangles;
        // Metres. The front of a detail doesn't show how high the detail is, so this height is assumed.
        float maxDetailHeight = 0;
        std::optional<std::uint32_t> groundColourVertexIndex;  // a vertex on the ground, if there is any

        Triangles& TrianglesOf(const CullingKey& key) {
            return triangles[key.detailPart][key.surfaceKind][key.boxSide];
        }
    };

    void AddOccluders(StaticObject& object);
    void FindMainRegion();
    void FitShadowFrustum();

    void BuildAmbientOccluderGrid();
    glm::ivec2 OccluderGridSize() const;
    glm::ivec2 OccluderGridCell(const glm::vec3& position) const;
    float AmbientLightFractionAt(const StaticObject& object, const SurfacePoint& point) const;
    glm::vec3 LightInShadow(const SurfacePoint& point, float ambientLightFraction) const;
    Vertex BakeVertex(const StaticObject& object, const SurfacePoint& point, SurfaceKind kind) const;
    void BakeGroundLightMap();

    void AddSurface(StaticObject& object, bool isLowLod);
    void RememberGroundColours(const StaticObject& object, const Surface& surface);
    Surface BuildSurface(const StaticObject& object, bool isLowLod);
    bool IsDividedAsRectangle(const std::vector<std::uint32_t>& indices, std::size_t firstIndex,
                              SurfaceKind kind) const;
    std::vector<MeshFace> ListVisibleFaces(const StaticObject& object,
                                           const std::vector<SurfacePoint>& points, bool isLowLod) const;
    std::optional<MeshFace> FindVisibleFace(const std::vector<SurfacePoint>& points,
                                            const std::vector<std::uint32_t>& indices, std::size_t firstIndex,
                                            std::size_t firstDecorationIndex,
                                            const glm::quat& objectRotation) const;
    std::optional<CullingKey> FindCullingKey(const std::vector<SurfacePoint>& points,
                                             const std::array<std::uint32_t, 3>& triangle,
                                             const glm::quat& objectRotation, bool isDecoration,
                                             const Colour& mainColour) const;
    std::optional<SurfaceKind> FindSurfaceKind(const SurfacePoint& vertex, float lengthOfTwoSides) const;
    static std::vector<std::array<std::uint32_t, 3>> SubdivideFace(Subdivider& subdivider,
                                                                   const std::vector<std::uint32_t>& indices,
                                                                   const MeshFace& face, bool isMirrored);
    void BakeTriangles(const StaticObject& object, SurfaceKind kind,
                       const std::vector<std::array<std::uint32_t, 3>>& triangles,
                       std::vector<SurfacePoint>& points, std::vector<std::uint32_t>& vertexIndices);
    std::uint32_t VertexIndex(const StaticObject& object, SurfacePoint& point, SurfaceKind kind);
    void AddDetailPart(StaticObject& object, bool isLowLod, DetailPart detailPart, Surface& surface);
    static void SetDetailPartAndHeight(float width, bool hasMainColour, CullingKey& key);
    void AddTrianglesOfBoxSide(StaticObject& object, bool isLowLod, std::size_t boxSide,
                               TriangleGroup groupTemplate, Triangles& triangles);
    void SetCullingPlane(TriangleGroup& group, const glm::vec3& normal, const Triangles& triangles) const;
    void SortOutermostFirst(const glm::vec3& normal, std::vector<std::uint32_t>& triangles) const;
    void DivideIntoGroups(StaticObject& object, bool isLowLod, const TriangleGroup& groupTemplate,
                          const Triangles& triangles);
    std::map<GroupKey, Triangles> GroupForCulling(const Triangles& triangles, bool isDetail,
                                                  bool isCulledByCell) const;
    std::map<GroupKey, Triangles> GroupByCell(const Triangles& triangles, float cellSize,
                                              bool splitsByNormal) const;
    Range StoreTriangles(const Triangles& triangles);
    static void AddToLods(StaticObject& object, bool isLowLod, TriangleGroup group,
                          const Triangles& triangles);
    Aabb BoundsOf(const Range& triangles) const;
    void SetDetailCulling(TriangleGroup& group) const;
    float WidestTriangle(const Range& triangles) const;

    // The indices of the occluders that may darken surfaces in each cell of the main region. Large occluders
    // would be in most cells, so they have a list of their own.
    std::vector<std::vector<std::uint32_t>> occluderGrid_;
    std::vector<std::uint32_t> largeOccluders_;
    Aabb mainRegion_;  // where most objects are
    float highestPoint_ = 0;
    std::optional<float> groundHeight_;  // null without objects
};

}  // namespace engine
