#include "host/walls.h"

#include <algorithm>
#include <array>
#include <glm/common.hpp>
#include <glm/geometric.hpp>
#include <glm/gtc/quaternion.hpp>

#include "client/data/tables/damage_rules.h"
#include "client/data/tables/records.h"

namespace host {

FIELDS(Wall, void, Map, Middle, Half, Turn)

namespace {

constexpr float kBodyHeight = 4.3f, kNeckHeight = 3.6f;
constexpr float kHeadHalfWidth = 0.4f, kBodyHalfWidth = 1;  // the body with its arms

// Returns the horizontal direction at right angles to the line of sight from `eye` to `feet`.
glm::vec3 SidewaysDirection(const glm::vec3& eye, const glm::vec3& feet) {
    const glm::vec3 view = feet - eye;
    return glm::vec3(view.z, 0, -view.x) / std::max(std::hypot(view.x, view.z), 0.1f);
}

// Returns a point on a player's body. `column` goes from -1 to 1 across the body, along the direction
// `sideways`. The head is narrower than the rest.
glm::vec3 PointOnBody(const glm::vec3& feet, const glm::vec3& sideways, float column, float height) {
    const float halfWidth = height > kNeckHeight ? kHeadHalfWidth : kBodyHalfWidth;
    return feet + sideways * column * halfWidth + glm::vec3(0, height, 0);
}

}  // namespace

// Reads the table of walls, and prepares them for the tests of rays below. The transposed matrix of a wall's
// rotation turns a ray into the wall's own axes.
void Walls::Read(std::string_view rows) {
    QivData::Records<Wall> walls;
    walls.Read(rows);
    for (const Wall& wall : walls.Infos.Info) {
        const glm::quat rotation = glm::normalize(glm::quat(wall.Turn));
        walls_[wall.Map].push_back({wall.Middle, wall.Half, glm::transpose(glm::mat3_cast(rotation))});
    }
}

const std::vector<Walls::WallShape>& Walls::WallsOf(int map) const {
    static const std::vector<WallShape> kEmpty;
    const auto found = walls_.find(map);
    return found == walls_.end() ? kEmpty : found->second;
}

// Returns how far a ray gets before it enters the wall, as a fraction of the ray's length, or 1 if it misses
// the wall. Clips the ray to the space between the wall's two sides on each axis, so that the part inside the
// wall is left.
float Walls::WallShape::HitFraction(const glm::vec3& from, const glm::vec3& to) const {
    // In the wall's own axes, with the origin at its centre.
    const glm::vec3 start = toLocal * (from - centre), ray = toLocal * (to - from);
    float entryFraction = 0, exitFraction = 1;
    for (int axis = 0; axis < 3; ++axis) {
        const bool isParallelToSides = ray[axis] == 0;
        if (isParallelToSides) {
            const bool startsOutsideSides = std::abs(start[axis]) >= halfSize[axis];
            if (startsOutsideSides) return 1;
            continue;
        }
        const float lowPlaneFraction = (-halfSize[axis] - start[axis]) / ray[axis];
        const float highPlaneFraction = (halfSize[axis] - start[axis]) / ray[axis];
        entryFraction = std::max(entryFraction, std::min(lowPlaneFraction, highPlaneFraction));
        exitFraction = std::min(exitFraction, std::max(lowPlaneFraction, highPlaneFraction));
    }
    return entryFraction < exitFraction ? entryFraction : 1;
}

// Whether a player at that position would be inside a wall: his legs, his waist and his chest are. Railings
// and other small obstacles neither stop nor hide him. The walls are enlarged for this test, because a player
// doesn't fit into narrow gaps either. A ray without length tests a single point.
bool Walls::IsInsideWall(int map, const glm::vec3& position) const {
    constexpr float kMinGap = 0.4f;
    const auto& walls = WallsOf(map);
    return std::ranges::all_of(std::array{1, 2, 3}, [&](int height) {
        const glm::vec3 bodyPoint = position + glm::vec3(0, height, 0);
        return std::ranges::any_of(walls, [&](WallShape wall) {
            wall.halfSize += kMinGap;
            return wall.Blocks(bodyPoint, bodyPoint);
        });
    });
}

bool Walls::IsPathClear(int map, const glm::vec3& from, const glm::vec3& to) const {
    constexpr glm::vec3 kWaist{0, 2, 0};
    return std::ranges::none_of(
        WallsOf(map), [&](const WallShape& wall) { return wall.Blocks(from + kWaist, to + kWaist); });
}

bool Walls::HasLineOfSight(int map, const glm::vec3& from, std::span<const glm::vec3> targetFeet) const {
    constexpr glm::vec3 kStandingEyes{0, 3.5f, 0}, kCrouchingEyes{0, 2.4f, 0};
    return IsAnyBodyVisible(map, std::array{from + kStandingEyes, from + kCrouchingEyes}, targetFeet);
}

bool Walls::HasLineOfSightFromPoint(int map, const glm::vec3& point,
                                    std::span<const glm::vec3> targetFeet) const {
    return IsAnyBodyVisible(map, {&point, 1}, targetFeet);
}

bool Walls::IsAnyBodyVisible(int map, std::span<const glm::vec3> eyes,
                             std::span<const glm::vec3> targetFeet) const {
    Occluders walls = FindOccluders(map, eyes, targetFeet);
    return std::ranges::any_of(targetFeet,
                               [&](const glm::vec3& feet) { return IsBodyVisible(walls, eyes, feet); });
}

// Whether a wall, in any rotation, can touch the box between the corners `boxMin` and `boxMax`. The box is
// extended by half the width of a body, because it is made of the positions of players.
bool Walls::WallShape::IsNearBox(const glm::vec3& boxMin, const glm::vec3& boxMax) const {
    const glm::vec3 radius(glm::length(halfSize) + kBodyHalfWidth);
    return glm::all(glm::greaterThan(centre + radius, boxMin)) &&
           glm::all(glm::lessThan(centre - radius, boxMax));
}

// Returns the walls that can hide players from a viewer. These are the walls near the box around his eyes and
// the players' bodies. `eyes` are the positions of his eyes when standing and crouching, or one point.
Walls::Occluders Walls::FindOccluders(int map, std::span<const glm::vec3> eyes,
                                      std::span<const glm::vec3> targetFeet) const {
    glm::vec3 boxMin = eyes[0], boxMax = eyes[0];  // corners of the bounding box
    for (const auto& positions : {eyes, targetFeet}) {
        for (const glm::vec3& position : positions) {
            boxMin = glm::min(boxMin, position);
            boxMax = glm::max(boxMax, position);
        }
    }
    boxMax.y += kBodyHeight;  // from the feet to the head

    Occluders occluders;
    for (const WallShape& wall : WallsOf(map))
        if (wall.IsNearBox(boxMin, boxMax)) occluders.push_back(&wall);
    return occluders;
}

// Whether no wall blocks the ray. Moves a blocking wall to the front of the list, because it will probably
// block the next ray, too.
bool Walls::IsRayClear(Occluders& walls, const glm::vec3& from, const glm::vec3& to) {
    const auto blocking =
        std::ranges::find_if(walls, [&](const WallShape* wall) { return wall->Blocks(from, to); });
    if (blocking == walls.end()) return true;
    std::swap(*blocking, walls.front());
    return false;
}

// Whether any part of a player's body can be seen from one of the `eyes`. These are the eyes of an enemy,
// standing and crouching, or a single point such as an explosion. Casts rays to a grid of points on the body,
// because a player can be hit on an arm or a foot beside a corner, and through a gap that is hardly wider
// than a bullet. IsRayClear() moves the wall that has blocked a ray to the front of `walls`.
bool Walls::IsBodyVisible(Occluders& walls, std::span<const glm::vec3> eyes, const glm::vec3& feet) {
    constexpr float kColumns[] = {0, 0.5f, -0.5f, 1, -1};  // fractions of the half width
    constexpr float kRowHeight = 0.5f;
    // The grid is at right angles to the line of sight. All eyes are above the same point, so that they share
    // the grid.
    const glm::vec3 sideways = SidewaysDirection(eyes[0], feet);
    for (const glm::vec3& eye : eyes)
        for (const float column : kColumns)
            for (float height = kBodyHeight; height > 0; height -= kRowHeight)
                if (IsRayClear(walls, eye, PointOnBody(feet, sideways, column, height))) return true;
    return false;
}

// Returns the walls of a map, a little smaller than they are. Thin walls lose at most half of their
// thickness, so that they still stop a projectile.
std::vector<Walls::WallShape> Walls::ShrunkWallsOf(int map, float margin) const {
    std::vector<WallShape> walls = WallsOf(map);
    for (WallShape& wall : walls) wall.halfSize -= glm::min(wall.halfSize / 2.0f, margin);
    return walls;
}

float Walls::FractionBeforeFirstWall(const std::vector<WallShape>& walls, const glm::vec3& from,
                                     const glm::vec3& to) {
    float fraction = 1;
    for (const WallShape& wall : walls) fraction = std::min(fraction, wall.HitFraction(from, to));
    return fraction;
}

// Returns the path of a projectile, up to the first wall that it hits, or until shortly after the end of its
// fuse, because slow clients notice that late.
std::vector<glm::vec3> Walls::ProjectilePath(int map, const QivData::Trajectory& trajectory) const {
    constexpr float kMaxFlightTime = QivData::Trajectory::kFuseTime + 0.5f;  // seconds
    // Walls are smaller by this many metres, because the projectile may just have missed them on the
    // shooter's client.
    constexpr float kWallTolerance = 0.02f;
    const std::vector<WallShape> walls = ShrunkWallsOf(map, kWallTolerance);

    std::vector<glm::vec3> path{trajectory.start};
    float flightTime = 0;
    while (flightTime < kMaxFlightTime) {
        flightTime += QivData::Trajectory::kTimeStep;
        const glm::vec3 from = path.back(), to = trajectory.PositionAt(flightTime);
        const float fraction = FractionBeforeFirstWall(walls, from, to);
        path.push_back(glm::mix(from, to, fraction));
        const bool hasHitWall = fraction < 1;
        if (hasHitWall) break;
    }
    return path;
}

// Whether an explosion hurts a player. Walls protect him if they cover his head and his chest.
bool Walls::BlastReaches(int map, const glm::vec3& explosionPosition, const glm::vec3& player,
                         bool isCrouching) const {
    const glm::vec3 start = explosionPosition + glm::vec3(0, 0.2f, 0);  // just above the ground
    const auto heights = QivData::DamageRules::HeadAndChestHeights(isCrouching);
    return std::ranges::any_of(heights, [&](float height) {
        const glm::vec3 bodyPoint = player + glm::vec3(0, height, 0);
        return std::ranges::none_of(WallsOf(map),
                                    [&](const WallShape& wall) { return wall.Blocks(start, bodyPoint); });
    });
}

}  // namespace host
