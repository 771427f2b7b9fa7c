// The walkable surface of a map, for characters of one size. Recast builds it and Detour finds paths on it.
#pragma once

#include <cstdint>
#include <glm/vec2.hpp>
#include <glm/vec3.hpp>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/assets/asset.h"
#include "engine/core/aabb.h"

namespace engine {

// Kinds of ground and links, one bit for each. Paths avoid the kinds that an agent can't use.
using NavAreas = std::uint16_t;
inline constexpr NavAreas kWalkArea = 1, kJumpArea = 2, kAllAreas = 0xffff;

struct NavPath {
    // A partial path ends at the reachable point nearest to the goal.
    enum Status { NotFound, Partial, Complete };

    Status status = NotFound;
    std::vector<glm::vec3> corners;  // the path's start, the points where its direction changes, and its end
    // The links on the path. The key is the index of the corner where the link begins; the link ends at the
    // next corner. The value is the link's index in the list that was passed to NavMesh::SetLinks().
    std::map<std::size_t, int> linksByCorner;

    // Whether a link begins or ends at this corner.
    bool IsLinkEndpoint(std::size_t corner) const {
        return linksByCorner.contains(corner) || linksByCorner.contains(corner - 1);
    }
    float Length() const;
};

class NavMesh : public Asset {
public:
    struct AgentSettings {
        float radius = 0.5f;
        float height = 2;
        float stepHeight = 0.4f;  // the highest step that agents can climb
        float slopeLimit = 45;    // degrees
    };

    // Builds the mesh from the map's geometry. Each triangle has three indices into `vertices`, clockwise as
    // seen from outside. Throws std::runtime_error if the vertices, the indices or the agent's settings are
    // invalid, or if there is no walkable ground.
    static std::shared_ptr<NavMesh> Build(std::vector<glm::vec3> vertices,
                                          std::vector<std::uint32_t> vertexIndices,
                                          const AgentSettings& agent);

    // Read() returns immediately, while other threads build the mesh. FindPath() and other functions that
    // need the finished mesh wait for these threads.
    std::string Write() const;
    static std::shared_ptr<NavMesh> Read(std::string_view bytes);
    ~NavMesh() override;
    bool IsBuilding() const;

    NavPath FindPath(const glm::vec3& from, const glm::vec3& to, NavAreas areas = kAllAreas) const;
    // The nearest point on the mesh, or null if there is none within the radius.
    std::optional<glm::vec3> NearestPoint(const glm::vec3& point, float radius) const;
    // Moves a point straight from `from` towards `to`, and returns where it ends. At the mesh's edges the
    // point slides along them, which also leads agents around small obstacles.
    glm::vec3 MoveAlongSurface(const glm::vec3& from, const glm::vec3& to) const;
    // Whether the straight line between the two points never leaves the mesh.
    bool HasStraightPath(const glm::vec3& from, const glm::vec3& to) const;

    // Removes the ground inside these boxes from the mesh. Replaces the obstacles that were set before.
    void SetObstacles(const std::vector<Aabb>& obstacles);

    // Connects two points between which there is no ground, in both directions. The mesh consists of tiles; a
    // link can only end in the tile where it begins or in one next to that.
    struct Link {
        glm::vec3 from{0, 0, 0}, to{0, 0, 0};
        NavAreas area = kWalkArea;
        bool operator==(const Link&) const = default;
    };
    void SetLinks(const std::vector<Link>& links);  // replaces the links that were set before

    // This number grows when obstacles or links change, so that agents know when they need new paths.
    unsigned Revision() const { return revision_; }

private:
    struct DetourMesh;
    struct TileBuilder;
    struct TileData {  // in Detour's format; empty if the tile has no walkable ground
        std::unique_ptr<unsigned char, void (*)(void*)> bytes{nullptr, nullptr};
        int size = 0;
    };

    NavMesh();
    static std::shared_ptr<NavMesh> Prepare(std::vector<glm::vec3> vertices,
                                            std::vector<std::uint32_t> vertexIndices,
                                            const AgentSettings& agent);
    void BuildAllTiles();
    bool BuildTiles(const std::vector<glm::ivec2>& tilePositions);
    std::vector<TileData> BuildTilesInParallel(const std::vector<glm::ivec2>& tilePositions);
    void RebuildTilesInside(const std::vector<Aabb>& boxes);
    void RebuildTilesAt(const std::vector<glm::vec3>& points);
    Aabb AreaAffectedBy(const Aabb& obstacle) const;
    float SnapRadius() const;
    bool ReplaceTile(int x, int y, TileData data);
    DetourMesh& WaitForBuild() const;

    AgentSettings agent_;
    std::vector<glm::vec3> vertices_;           // the map's geometry
    std::vector<std::uint32_t> vertexIndices_;  // three for each triangle of the map
    std::vector<Aabb> obstacles_;
    std::vector<Link> links_;
    unsigned revision_ = 0;
    std::unique_ptr<DetourMesh> detour_;  // the finished mesh
};

}  // namespace engine
