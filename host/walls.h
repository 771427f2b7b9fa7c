// What stands still on maps and stops bullets.
#pragma once

#include <glm/mat3x3.hpp>
#include <map>
#include <span>
#include <string_view>
#include <vector>

#include "client/data/tables/trajectory.h"
#include "client/net/protocol/base_protocol.h"

namespace host {

struct Wall {
    int Map = 0;
    QivServerCommon::BaseProtocol::float3 Middle, Half;
    QivServerCommon::BaseProtocol::float4 Turn;
    HAS_FIELDS(Wall)
};

class Walls {
public:
    void Read(std::string_view rows);

    // Whether somebody there sees anything of somebody who stands at one of those places.
    bool HasLineOfSight(int map, const glm::vec3& from, std::span<const glm::vec3> to) const;
    // The same for what begins or bursts at a point.
    bool HasLineOfSightFromPoint(int map, const glm::vec3& point, std::span<const glm::vec3> to) const;
    // Where a projectile comes past until a wall stops it.
    std::vector<glm::vec3> ProjectilePath(int map, const QivData::Trajectory& flight) const;
    // Whether one gets straight from one place to the other.
    bool IsPathClear(int map, const glm::vec3& from, const glm::vec3& to) const;
    // Whether somebody who stood at that place would be inside of one, where nobody can hit him.
    bool IsInsideWall(int map, const glm::vec3& place) const;

    // Whether a blast on the ground reaches the head or chest of somebody who stands there.
    bool BlastReaches(int map, const glm::vec3& blast, const glm::vec3& feet, bool ducks) const;

private:
    struct OrientedBox {
        glm::vec3 middle, half;
        glm::mat3 inside;  // turns to its own sides

        bool IsBetween(const glm::vec3& from, const glm::vec3& to) const { return HitFraction(from, to) < 1; }
        float HitFraction(const glm::vec3& from,
                          const glm::vec3& to) const;  // the part of the way up to it, or 1
    };

    bool Shows(int map, std::span<const glm::vec3> eyes, std::span<const glm::vec3> to) const;

    std::map<int, std::vector<OrientedBox>> maps_;
};

}  // namespace host
