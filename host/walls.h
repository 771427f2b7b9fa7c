// The static obstacles of all maps, with which the servers check whether a shot, a blast or a player can get
// from one point to another.
#pragma once

#include <glm/mat3x3.hpp>
#include <map>
#include <span>
#include <string_view>
#include <vector>

#include "client/data/tables/trajectory.h"
#include "client/net/protocol/base_protocol.h"

namespace host {

// A row of the table of walls. Each wall is a box that can be rotated.
struct Wall {
    int Map = 0;
    QivServerCommon::BaseProtocol::float3 Middle, Half;  // the wall's centre and half its size
    QivServerCommon::BaseProtocol::float4 Turn;          // the wall's rotation, a quaternion
    HAS_FIELDS(Wall)
};

// Where a parameter is a player's position, it is the position of his feet.
class Walls {
public:
    void Read(std::string_view rows);

    // Whether a player at `from` sees any part of the body of a player who stands at one of `targetFeet`.
    bool HasLineOfSight(int map, const glm::vec3& from, std::span<const glm::vec3> targetFeet) const;
    // Whether a point, for example that of an explosion, has a clear line to any part of the body of a player
    // who stands at one of `targetFeet`.
    bool HasLineOfSightFromPoint(int map, const glm::vec3& point,
                                 std::span<const glm::vec3> targetFeet) const;
    // The points of a projectile's path, up to its fuse time or the first wall that it hits.
    std::vector<glm::vec3> ProjectilePath(int map, const QivData::Trajectory& trajectory) const;
    // Whether a player can go straight from one position to the other.
    bool IsPathClear(int map, const glm::vec3& from, const glm::vec3& to) const;
    // Whether a player at that position would be inside a wall, where nobody could hit him.
    bool IsInsideWall(int map, const glm::vec3& position) const;
    // Whether an explosion on the ground reaches the head or chest of a player.
    bool BlastReaches(int map, const glm::vec3& explosionPosition, const glm::vec3& player,
                      bool isCrouching) const;

private:
    struct WallShape {
        glm::vec3 centre, halfSize;
        glm::mat3 toLocal;  // rotates world directions into the wall's own axes

        bool IsNearBox(const glm::vec3& boxMin, const glm::vec3& boxMax) const;
        // How far a ray gets before it enters the wall, as a fraction of the ray's length. 1: the ray misses
        // the wall.
        float HitFraction(const glm::vec3& from, const glm::vec3& to) const;
        bool Blocks(const glm::vec3& from, const glm::vec3& to) const { return HitFraction(from, to) < 1; }
    };
    using Occluders = std::vector<const WallShape*>;

    const std::vector<WallShape>& WallsOf(int map) const;
    std::vector<WallShape> ShrunkWallsOf(int map, float margin) const;
    // Returns how far a ray gets before it hits a wall, as a fraction of its length. 1 if it hits none.
    static float FractionBeforeFirstWall(const std::vector<WallShape>& walls, const glm::vec3& from,
                                         const glm::vec3& to);
    Occluders FindOccluders(int map, std::span<const glm::vec3> eyes,
                            std::span<const glm::vec3> targetFeet) const;
    static bool IsRayClear(Occluders& walls, const glm::vec3& from, const glm::vec3& to);
    static bool IsBodyVisible(Occluders& walls, std::span<const glm::vec3> eyes, const glm::vec3& feet);
    bool IsAnyBodyVisible(int map, std::span<const glm::vec3> eyes,
                          std::span<const glm::vec3> targetFeet) const;

    std::map<int, std::vector<WallShape>> walls_;  // by map
};

}  // namespace host
