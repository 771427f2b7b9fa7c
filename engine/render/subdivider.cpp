#include "engine/render/subdivider.h"

#include <algorithm>

#include "engine/core/maths.h"

namespace engine {

namespace {

// Returns where the line from one point to another is closest to `point`: 0 means at `from`, and 1 at `to`.
float NearestFraction(const glm::vec3& from, const glm::vec3& to, const glm::vec3& point) {
    const glm::vec3 line = to - from;
    return Clamp01(glm::dot(point - from, line) / std::max(glm::dot(line, line), 1e-9f));
}

// Returns where an edge of a rectangle is divided, as fractions of its length, including 0 and 1. A long edge
// is divided close to each end, which separates narrow strips from the rest of the rectangle. A short edge
// isn't divided.
std::vector<float> GridLinePositions(float length) {
    constexpr float kStripWidth = 1.1f;  // metres
    if (length < 4 * kStripWidth) return {0, 1};
    return {0, kStripWidth / length, 1 - kStripWidth / length, 1};
}

// Returns two triangles for each cell of a grid. `grid` has the points where its lines cross, row by row.
std::vector<Subdivider::Triangle> GridTriangles(const std::vector<std::uint32_t>& grid,
                                                std::size_t columnCount) {
    std::vector<Subdivider::Triangle> triangles;
    for (std::size_t row = 0; row + 1 < grid.size() / columnCount; ++row)
        for (std::size_t column = 0; column + 1 < columnCount; ++column) {
            // Indices in `grid` of two corners of the cell. The other two follow them.
            const std::size_t corner = row * columnCount + column, cornerInNextRow = corner + columnCount;
            triangles.push_back({grid[corner], grid[corner + 1], grid[cornerInNextRow + 1]});
            triangles.push_back({grid[corner], grid[cornerInNextRow + 1], grid[cornerInNextRow]});
        }
    return triangles;
}

// Returns the index of a rectangle's corner. `u` and `v` are 0 or 1. The corners are in order around the
// rectangle: {0, 0}, {1, 0}, {1, 1} and {0, 1}.
std::size_t CornerAt(float u, float v) {
    if (v == 0) return u == 0 ? 0 : 1;
    return u == 0 ? 3 : 2;
}

}  // namespace

// Transforms the vertices of the mesh into world space, and finds all point lights that reach the object.
Subdivider::Subdivider(const StaticGeometry::StaticObject& object, const Lighting& lighting,
                       const Aabb& mainRegion, bool isLowDetail)
    : mainRegion_(mainRegion), maxLightError_(isLowDetail ? 0.04f : 0.02f) {  // light goes from 0 to about 1
    const Pose& pose = object.pose;
    points.reserve(object.mesh->vertices.size());
    for (const Mesh::Vertex& vertex : object.mesh->vertices) {
        const auto channel = [&](int shift) {
            return static_cast<float>(vertex.colour >> shift & 255) / 255;
        };
        const glm::vec3 toLineCentre(vertex.uv.x, 0, vertex.uv.y);
        points.push_back({.position = pose.FromLocal(vertex.position),
                          .normal = Normalised(pose.rotation * (vertex.normal / pose.scale)),
                          .colour = Colour{channel(0), channel(8), channel(16), 1} * object.colour,
                          .toLineCentre = pose.rotation * (pose.scale * toLineCentre)});
    }
    for (const auto& [position, range, colour] : lighting.pointLights)
        if (object.box.DistanceTo(position) < range)
            lights_.push_back({position, range, std::max({colour.r, colour.g, colour.b})});
}

std::vector<Subdivider::Triangle> Subdivider::Subdivide(const std::vector<Triangle>& triangles) {
    std::vector<Triangle> parts;
    for (const Triangle& triangle : triangles) SubdivideInto(parts, triangle, 0);
    return parts;
}

// Returns the longest of the edges along which light or haze change too unevenly, or null if there is none.
// Edge 0 starts at the first corner of the triangle, 1 at the second, and 2 at the third.
std::optional<std::size_t> Subdivider::FindEdgeToDivide(const Triangle& triangle) const {
    std::optional<std::size_t> edgeToDivide;
    float longest = 0;
    for (std::size_t edge = 0; edge < 3; ++edge) {
        const glm::vec3& from = points[triangle[edge]].position;
        const glm::vec3& to = points[triangle[(edge + 1) % 3]].position;
        const float length = glm::distance(from, to);
        if (length > longest && MustDivide(from, to)) {
            edgeToDivide = edge;
            longest = length;
        }
    }
    return edgeToDivide;
}

// Returns the point in the middle of an edge. The triangles on both sides of the edge share this point, so
// that no gap opens between them.
std::uint32_t Subdivider::FindOrAddMidpoint(std::uint32_t from, std::uint32_t to) {
    const auto [edgeAndMidpoint, isNew] = midpoints_.try_emplace(std::minmax(from, to));
    if (isNew)
        edgeAndMidpoint->second =
            AddPointWithAttributesOf(from, (points[from].position + points[to].position) / 2.0f);
    return edgeAndMidpoint->second;
}

// Adds a triangle to `parts`. If light or haze change too unevenly along an edge, the triangle is first
// divided in the middle of the longest such edge, and both halves are handled in the same way.
void Subdivider::SubdivideInto(std::vector<Triangle>& parts, const Triangle& triangle, int depth) {
    constexpr int kMaxDepth = 14;  // limits the parts of a huge triangle
    const auto edge = depth < kMaxDepth ? FindEdgeToDivide(triangle) : std::nullopt;
    if (!edge) {
        parts.push_back(triangle);
        return;
    }
    const std::uint32_t from = triangle[*edge], to = triangle[(*edge + 1) % 3];
    const std::uint32_t opposite = triangle[(*edge + 2) % 3];
    const std::uint32_t midpoint = FindOrAddMidpoint(from, to);
    SubdivideInto(parts, {from, midpoint, opposite}, depth + 1);
    SubdivideInto(parts, {midpoint, to, opposite}, depth + 1);
}

// Divides a large rectangle into a grid with narrow strips along its edges, where ambient occlusion is
// strong.
std::vector<Subdivider::Triangle> Subdivider::SubdivideNearEdges(const Rectangle& rectangle) {
    const auto sideLength = [&](std::size_t from, std::size_t to) {
        return glm::distance(points[rectangle[from]].position, points[rectangle[to]].position);
    };
    const std::vector<float> columns = GridLinePositions(sideLength(0, 1));
    const std::vector<float> rows = GridLinePositions(sideLength(0, 3));
    std::vector<std::uint32_t> gridPoints;  // row by row
    for (const float v : rows)
        for (const float u : columns) gridPoints.push_back(FindOrAddGridPoint(rectangle, u, v));
    return GridTriangles(gridPoints, columns.size());
}

// Returns the point of a rectangle at `u` and `v`, which go from 0 to 1, see CornerAt(). A new point gets the
// normal and the colour of the first corner.
std::uint32_t Subdivider::FindOrAddGridPoint(const Rectangle& rectangle, float u, float v) {
    const bool isCorner = (u == 0 || u == 1) && (v == 0 || v == 1);
    if (isCorner) return rectangle[CornerAt(u, v)];
    const auto corner = [&](std::size_t index) { return points[rectangle[index]].position; };
    const glm::vec3 position =
        glm::mix(glm::mix(corner(0), corner(1), u), glm::mix(corner(3), corner(2), u), v);
    return AddPointWithAttributesOf(rectangle[0], position);
}

// Adds a point with another position than `similarPoint`, but with the same normal and colour.
std::uint32_t Subdivider::AddPointWithAttributesOf(std::uint32_t similarPoint, const glm::vec3& position) {
    SurfacePoint point = points[similarPoint];
    point.position = position;
    point.vertexIndex = SurfacePoint::kNotBaked;
    points.push_back(point);
    return static_cast<std::uint32_t>(points.size() - 1);
}

// Whether light or haze change too unevenly along an edge to be interpolated between its ends.
bool Subdivider::MustDivide(const glm::vec3& a, const glm::vec3& b) const {
    constexpr float kMinLength = 1.5f, kHazeLength = 25;  // metres
    const float length = glm::distance(a, b);
    if (length < kMinLength) return false;
    // The camera stays in the main region, among the objects. Seen from this region, haze changes less along
    // an edge that is far away, so such an edge may be longer.
    const glm::vec3 centre = mainRegion_.Centre(), nearest = glm::mix(a, b, NearestFraction(a, b, centre));
    const float distanceOutside = glm::distance(nearest, centre) - glm::length(mainRegion_.Size()) / 2;
    if (length > std::max(kHazeLength, distanceOutside / 2)) return true;
    return std::ranges::any_of(lights_, [&](const NearbyLight& light) { return IsUnevenlyLit(a, b, light); });
}

// Returns how bright the light is at a position on a surface, by the same calculation as
// PointLight::LightAt(). `lightHeight` is the light's distance from the plane of the surface, and 0 if the
// surface faces away.
float Subdivider::NearbyLight::BrightnessAt(const glm::vec3& surfacePosition, float lightHeight) const {
    const float distance = std::max(glm::distance(surfacePosition, position), 1e-3f);
    const float attenuation = std::max(1 - distance / range, 0.0f);
    const float diffuse = Lighting::kMinPointLight + Lighting::kFacingPointLight * lightHeight / distance;
    return brightness * attenuation * attenuation * diffuse;
}

// Returns by how much the light at a point of an edge differs from what is interpolated between the ends of
// the edge. `positionOnEdge` is 0 at `a` and 1 at `b`.
float Subdivider::NearbyLight::InterpolationError(const glm::vec3& a, const glm::vec3& b,
                                                  float positionOnEdge, float lightHeight) const {
    const float start = BrightnessAt(a, lightHeight), end = BrightnessAt(b, lightHeight);
    const float actual = BrightnessAt(glm::mix(a, b, positionOnEdge), lightHeight);
    return std::abs(actual - glm::mix(start, end, positionOnEdge));
}

// Whether a point light's brightness along an edge differs visibly from what is interpolated between the
// ends.
bool Subdivider::IsUnevenlyLit(const glm::vec3& a, const glm::vec3& b, const NearbyLight& light) const {
    const float nearestPositionOnEdge = NearestFraction(a, b, light.position);
    const float nearestDistance = glm::distance(glm::mix(a, b, nearestPositionOnEdge), light.position);
    if (nearestDistance >= light.range) return false;
    const auto isErrorVisible = [&](float lightHeight) {
        return light.InterpolationError(a, b, nearestPositionOnEdge, lightHeight) > maxLightError_ ||
               light.InterpolationError(a, b, 0.5f, lightHeight) > maxLightError_;
    };
    // The surface's angle to the light isn't known here, so both extremes are checked.
    const float lightHeightIfGrazing = 0, lightHeightIfFacing = nearestDistance;
    return isErrorVisible(lightHeightIfGrazing) || isErrorVisible(lightHeightIfFacing);
}

}  // namespace engine
