// Finds surfaces of different colours that lie in one plane. The graphics card can't tell which of them is in
// front, so that the surfaces flicker when the player moves. The map is read as the packer has written it.
// The search takes about a second.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <glm/geometric.hpp>
#include <glm/vec3.hpp>
#include <limits>
#include <map>
#include <string>
#include <vector>

#include "app/packed_content.h"
#include "client/core/layers.h"
#include "engine/assets/scene.h"
#include "engine/render/renderer.h"
#include "engine/scene/world.h"

namespace maps {

// Describes all overlaps between the surfaces of two objects.
struct ZFighting {
    glm::vec3 position{0};  // the centre of the largest overlap
    float area = 0;         // the sum of all overlaps, in square units
    std::string object, otherObject;
};

class Surfaces {
public:
    // Collects the triangles of all active objects in the world.
    Surfaces() {
        for (const auto& renderer : engine::World::current->FindAll<engine::MeshRenderer>())
            if (renderer->mesh && renderer->Owner().IsActive())
                AddTriangles(*renderer->mesh, renderer->Owner());
    }

    // Compares each triangle with the earlier ones in the same plane, and adds up the overlaps for each pair
    // of objects. Returns the largest areas first.
    std::vector<ZFighting> FindZFighting() const {
        std::map<ObjectPair, Overlap> overlaps;
        std::map<PlaneKey, std::vector<const Triangle*>> trianglesByPlane;
        for (const Triangle& triangle : triangles_) {
            // Rounding can put triangles of one plane into neighbouring layers, see KeyOf().
            for (const int layerOffset : {-1, 0, 1})
                for (const Triangle* other : trianglesByPlane[KeyOf(triangle, layerOffset)])
                    AddOverlap(triangle, *other, overlaps);
            trianglesByPlane[KeyOf(triangle, 0)].push_back(&triangle);
        }
        std::vector<ZFighting> result;
        for (const auto& [objects, overlap] : overlaps)
            result.push_back({overlap.position, overlap.area, objects[0]->name, objects[1]->name});
        std::ranges::sort(result, std::greater(), &ZFighting::area);
        return result;
    }

private:
    using Polygon = std::vector<glm::vec3>;
    using ObjectPair = std::array<const engine::SceneObject*, 2>;

    // A rounded plane, so that triangles of the same plane have the same key: x, y and z of the normal, and
    // the plane's distance from the origin.
    using PlaneKey = std::array<int, 4>;

    struct Overlap {
        glm::vec3 position{0};  // the centre of the largest overlap between two triangles
        float area = 0, largestPiece = 0;
    };

    struct Triangle {
        std::array<glm::vec3, 3> corners;
        glm::vec3 normal;
        std::uint32_t colour;
        const engine::SceneObject* object;

        float HeightAbovePlane(const glm::vec3& point) const { return glm::dot(normal, point - corners[0]); }

        // The distance of a point from an edge, measured in the triangle's plane. It is negative if the point
        // is outside of the triangle, beyond that edge.
        float DistanceFromEdge(std::size_t edge, const glm::vec3& point) const {
            const glm::vec3 along = corners[(edge + 1) % 3] - corners[edge];
            return glm::dot(glm::cross(normal, along), point - corners[edge]) / glm::length(along);
        }
        bool IsInside(const glm::vec3& point) const {
            return DistanceFromEdge(0, point) >= 0 && DistanceFromEdge(1, point) >= 0 &&
                   DistanceFromEdge(2, point) >= 0;
        }
    };

    // Adds the triangles of an object, with normals that point to their visible side.
    void AddTriangles(const engine::Mesh& mesh, const engine::SceneObject& object) {
        const engine::Pose& pose = object.WorldPose();
        for (std::size_t i = 0; i + 2 < mesh.indices.size(); i += 3) {
            const auto vertex = [&](std::size_t corner) -> const engine::Mesh::Vertex& {
                return mesh.vertices[mesh.indices[i + corner]];
            };
            const auto position = [&](std::size_t corner) { return pose.FromLocal(vertex(corner).position); };
            Triangle triangle{
                {position(0), position(1), position(2)}, glm::vec3(0), vertex(0).colour, &object};
            const glm::vec3 cross = glm::cross(triangle.corners[1] - triangle.corners[0],
                                               triangle.corners[2] - triangle.corners[0]);
            if (glm::length(cross) < 1e-6f) continue;
            triangle.normal = glm::normalize(cross);
            const bool isFlipped = glm::dot(triangle.normal, pose.rotation * vertex(0).normal) < 0;
            if (isFlipped) {  // the order of the corners has to match the normal, see DistanceFromEdge()
                triangle.normal = -triangle.normal;
                std::swap(triangle.corners[1], triangle.corners[2]);
            }
            triangles_.push_back(std::move(triangle));
        }
    }

    // Returns the key of the triangle's plane or, with a `layerOffset` of 1 or -1, of the next parallel
    // plane. The neighbours have to be searched, too, because rounding can give two triangles of one plane
    // different keys.
    static PlaneKey KeyOf(const Triangle& triangle, int layerOffset) {
        constexpr float kNormalSteps = 50, kLayersPerUnit = 50;
        const glm::ivec3 normal(glm::round(triangle.normal * kNormalSteps));
        const float distance = glm::dot(triangle.normal, triangle.corners[0]);
        const int layer = static_cast<int>(std::floor(distance * kLayersPerUnit));
        return {normal.x, normal.y, normal.z, layer + layerOffset};
    }

    // Adds the area that two triangles have in common, if they lie in one plane and players can see them
    // flicker there.
    void AddOverlap(const Triangle& triangle, const Triangle& other,
                    std::map<ObjectPair, Overlap>& overlaps) const {
        constexpr float kSmallestArea = 0.01f;
        if (!AreInOnePlane(triangle, other) || !LookDifferent(triangle.colour, other.colour)) return;
        const Polygon piece = Intersect(triangle, other);
        const float area = Area(piece);
        if (area < kSmallestArea || !IsVisible(Centre(piece), triangle.normal)) return;
        Overlap& overlap = overlaps[{triangle.object, other.object}];
        if (area > overlap.largestPiece) {
            overlap.largestPiece = area;
            overlap.position = Centre(piece);
        }
        overlap.area += area;
    }

    // Whether the triangles are so close that the depth buffer can't separate them from across a yard.
    static bool AreInOnePlane(const Triangle& triangle, const Triangle& other) {
        constexpr float kSmallestGap = 0.003f;
        return std::ranges::all_of(other.corners, [&](const glm::vec3& corner) {
            return std::abs(triangle.HeightAbovePlane(corner)) < kSmallestGap;
        });
    }

    static bool LookDifferent(std::uint32_t colour, std::uint32_t otherColour) {
        constexpr int kVisibleDifference = 24;  // colour channels go from 0 to 255
        for (const int shift : {0, 8, 16}) {
            const int channel = static_cast<int>(colour >> shift & 255),
                      otherChannel = static_cast<int>(otherColour >> shift & 255);
            if (std::abs(channel - otherChannel) >= kVisibleDifference) return true;
        }
        return false;
    }

    // Returns the area that both triangles cover, by cutting the first one off at each edge of the other.
    static Polygon Intersect(const Triangle& triangle, const Triangle& other) {
        Polygon polygon(triangle.corners.begin(), triangle.corners.end());
        for (std::size_t edge = 0; edge < 3; ++edge) {
            const Polygon uncut = std::exchange(polygon, {});
            for (std::size_t i = 0; i < uncut.size(); ++i) {
                const glm::vec3 &begin = uncut[i], &end = uncut[(i + 1) % uncut.size()];
                const float beginDistance = other.DistanceFromEdge(edge, begin),
                            endDistance = other.DistanceFromEdge(edge, end);
                if (beginDistance >= 0) polygon.push_back(begin);
                // A side of the polygon that crosses the edge is cut off at the edge.
                const bool crossesEdge = (beginDistance < 0) != (endDistance < 0);
                if (crossesEdge)
                    polygon.push_back(begin + (end - begin) * beginDistance / (beginDistance - endDistance));
            }
        }
        return polygon;
    }

    // Returns the area of a polygon: the sum of the triangles between the first corner and each edge. A cross
    // product is twice a triangle's area.
    static float Area(const Polygon& polygon) {
        glm::vec3 sum(0);
        for (std::size_t i = 2; i < polygon.size(); ++i)
            sum += glm::cross(polygon[i - 1] - polygon[0], polygon[i] - polygon[0]);
        return glm::length(sum) / 2;
    }

    static glm::vec3 Centre(const Polygon& polygon) {
        glm::vec3 sum(0);
        for (const glm::vec3& corner : polygon) sum += corner;
        return sum / static_cast<float>(polygon.size());
    }

    // Whether players can see the surface at this point. The point may be inside of an object, behind another
    // surface that nearly touches it, or only visible from below the ground.
    bool IsVisible(const glm::vec3& point, const glm::vec3& normal) const {
        constexpr float kLowestEyes = 2;  // surfaces that point down are only seen from below
        // Rays start this far from the surface, so that they don't hit surfaces that count as the same plane.
        constexpr float kSurfaceOffset = 0.0031f;
        const bool pointsDown = normal.y < -0.9f;
        if (pointsDown && point.y < kLowestEyes) return false;
        const glm::vec3 start = point + normal * kSurfaceOffset, slant(0.31f, 0.17f, 0.23f);
        return IsOpenTowards(start, normal) && IsOpenTowards(start, glm::normalize(normal + slant));
    }

    // Whether a ray from `start` hits no surface nearby, and the first surface that it hits shows its front.
    // If the surface shows its back, `start` is inside of an object.
    bool IsOpenTowards(const glm::vec3& start, const glm::vec3& direction) const {
        constexpr float kSmallestRoom = 0.3f;
        float nearest = std::numeric_limits<float>::infinity();
        bool isInsideObject = false;
        for (const Triangle& triangle : triangles_) {
            const float cosine = glm::dot(triangle.normal, direction);
            const float distance = -triangle.HeightAbovePlane(start) / cosine;
            const bool isNearer = distance > 0 && distance < nearest;
            if (!isNearer || !triangle.IsInside(start + direction * distance)) continue;
            nearest = distance;
            isInsideObject = cosine > 0;
        }
        return !isInsideObject && nearest > kSmallestRoom;
    }

    std::vector<Triangle> triangles_;
};

// `packedContent` is the folder that the packer has written. Throws if it has no such map.
inline std::vector<ZFighting> FindZFighting(const std::filesystem::path& packedContent,
                                            const std::string& map) {
    engine::World world([](const std::string&) {});
    SetLayerNames(world.layers);
    const auto models = OpenPackedBundle(packedContent, "models"),
               bundle = OpenPackedBundle(packedContent, map);
    for (const auto& object : bundle->Find<engine::Scene>(map)->root->Children()) engine::Copy(object);
    return Surfaces().FindZFighting();
}

}  // namespace maps
