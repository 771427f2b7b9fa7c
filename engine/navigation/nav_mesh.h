// Where walkers of one size can go on a map.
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

// What one can walk on, a bit for each kind. Those who can't use a kind plan around it.
using NavAreas = std::uint16_t;
inline constexpr NavAreas kPlainGround = 1, kJump = 2, kAllAreas = 0xffff;

struct NavPath {
    enum Status { None, Partial, Complete };  // Partial: it ends as near to the goal as one can get

    Status status = None;
    std::vector<glm::vec3> corners;    // with both ends
    std::map<std::size_t, int> links;  // which link leads from a corner to the next; all others are ground

    float Length() const;
};

class NavMesh : public Asset {
public:
    struct AgentSettings {
        float radius = 0.5f;
        float height = 2;
        float stepHeight = 0.4f;  // the highest step
        float slopeLimit = 45;    // degrees
    };

    // From what the map's bodies are made of: three corners a triangle, clockwise as seen from outside.
    // Throws std::runtime_error when the numbers describe no map that one can walk on.
    static std::shared_ptr<NavMesh> Build(std::vector<glm::vec3> corners,
                                          std::vector<std::uint32_t> triangles, const AgentSettings& walker);

    // What is read is built while the program goes on; whoever asks for it earlier waits.
    std::string Write() const;
    static std::shared_ptr<NavMesh> Read(std::string_view bytes);
    ~NavMesh() override;
    bool IsBuilding() const;  // it isn't there yet

    NavPath FindPath(const glm::vec3& from, const glm::vec3& to, NavAreas areas = kAllAreas) const;
    std::optional<glm::vec3> Nearest(const glm::vec3& point, float radius) const;
    // Where one arrives who walks straight from a point of the mesh and slides along its edges, also round
    // what is smaller than his way.
    glm::vec3 MoveAlongSurface(const glm::vec3& from, const glm::vec3& to) const;
    bool HasStraightPath(const glm::vec3& from, const glm::vec3& to) const;  // no edge is between them

    // Nobody walks where these are. Replaces those set before.
    void SetObstacles(const std::vector<Aabb>& obstacles);

    // Where there is no ground between two places one can still get across, both ways. A link from one tile
    // of the mesh reaches as far as the next. Replaces those set before.
    struct Link {
        glm::vec3 from{0, 0, 0}, to{0, 0, 0};
        NavAreas area = kPlainGround;
        bool operator==(const Link&) const = default;
    };
    void SetLinks(const std::vector<Link>& links);

    unsigned ChangeCount() const { return changes_; }  // grows when obstacles or links change

private:
    struct Impl;
    NavMesh();
    static std::shared_ptr<NavMesh> Prepare(std::vector<glm::vec3> corners,
                                            std::vector<std::uint32_t> triangles,
                                            const AgentSettings& walker);
    void BuildTiles();
    struct TileData {
        std::unique_ptr<unsigned char, void (*)(void*)> bytes{nullptr, nullptr};
        int size = 0;
    };
    bool MakeTiles(const std::vector<glm::ivec2>& places);
    TileData MakeTile(int x, int y) const;
    bool PutTile(int x, int y, TileData tile);
    Impl& WaitForBuild() const;

    AgentSettings walker_;
    std::vector<glm::vec3> corners_;
    std::vector<std::uint32_t> triangles_;
    std::vector<Aabb> obstacles_;
    std::vector<Link> links_;
    unsigned changes_ = 0;
    std::unique_ptr<Impl> impl_;
};

}  // namespace engine
