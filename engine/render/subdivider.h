// Subdivides the triangles of a static object until the light changes evenly between their vertices, because
// light is baked per vertex.
#pragma once

#include <map>
#include <optional>

#include "engine/render/static_geometry.h"

namespace engine {

struct SurfacePoint {  // a vertex before its light is baked
    static constexpr std::uint32_t kNotBaked = ~0u;

    glm::vec3 position, normal;  // in the world
    Colour colour;
    glm::vec3 toLineCentre;  // from the edge of a line painted on the ground; 0 for other surfaces
    std::uint32_t vertexIndex = kNotBaked;  // where StaticGeometry keeps the baked vertex

    bool IsOnPaintedLine() const { return toLineCentre != glm::vec3(0); }
};

class Subdivider {
public:
    using Triangle = std::array<std::uint32_t, 3>;  // indices in `points`
    using Rectangle = std::array<std::uint32_t, 4>;

    // `mainRegion` is where most objects of the world are.
    Subdivider(const StaticGeometry::StaticObject& object, const Lighting& lighting, const Aabb& mainRegion,
               bool isLowDetail);

    // Returns all parts of the triangles. Whether an edge is divided depends on that edge alone, so triangles
    // on both sides of it are divided at the same point, and no gap opens between them.
    std::vector<Triangle> Subdivide(const std::vector<Triangle>& triangles);

    // Separates a strip along each edge of a large rectangle from the rest, because ambient occlusion darkens
    // the edges, but hardly the middle.
    std::vector<Triangle> SubdivideNearEdges(const Rectangle& rectangle);

    std::vector<SurfacePoint> points;  // first the vertices of the mesh, then the points that were added

private:
    struct NearbyLight {
        glm::vec3 position;
        float range, brightness;

        float BrightnessAt(const glm::vec3& surfacePosition, float lightHeight) const;
        float InterpolationError(const glm::vec3& a, const glm::vec3& b, float positionOnEdge,
                                 float lightHeight) const;
    };

    std::optional<std::size_t> FindEdgeToDivide(const Triangle& triangle) const;
    std::uint32_t FindOrAddMidpoint(std::uint32_t from, std::uint32_t to);
    void SubdivideInto(std::vector<Triangle>& parts, const Triangle& triangle, int depth);
    std::uint32_t FindOrAddGridPoint(const Rectangle& rectangle, float u, float v);
    std::uint32_t AddPointWithAttributesOf(std::uint32_t similarPoint, const glm::vec3& position);
    bool MustDivide(const glm::vec3& a, const glm::vec3& b) const;
    bool IsUnevenlyLit(const glm::vec3& a, const glm::vec3& b, const NearbyLight& light) const;

    std::vector<NearbyLight> lights_;  // all point lights that reach the object
    Aabb mainRegion_;
    float maxLightError_;
    // The midpoint of each divided edge, by the two ends of the edge. All three are indices in `points`.
    std::map<std::pair<std::uint32_t, std::uint32_t>, std::uint32_t> midpoints_;
};

}  // namespace engine
