// Measures how fair a map is: which spawn points see each other, how long the routes to the bomb sites are,
// and how far players see. The map is read as the packer has written it. The analysis takes about a second.
#pragma once

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <glm/geometric.hpp>
#include <glm/vec3.hpp>
#include <stdexcept>
#include <string>
#include <vector>

#include "app/packed_content.h"
#include "client/ai/monsters/melee_range.h"
#include "client/core/layers.h"
#include "client/world/map/qiv_world.h"
#include "client/world/map/weapon_spawns.h"
#include "engine/assets/scene.h"
#include "engine/navigation/nav_mesh.h"
#include "engine/navigation/navigation.h"
#include "engine/physics/casts.h"
#include "engine/scene/world.h"

namespace maps {

struct MapReport {
    // Two spawn points, one of each team.
    struct Pair {
        std::string first, second;
        float distance;
    };
    std::vector<Pair> visibleSpawnPairs;

    // How long a team runs to a bomb site, in seconds: from its nearest spawn point, and from its farthest.
    struct SiteRoute {
        std::string site;
        bool isForDefenders;
        float shortestTime, longestTime;
    };
    std::vector<SiteRoute> bombSiteRoutes;

    float visiblePositionPairFraction = 0;  // how many of all pairs of positions see each other, from 0 to 1
    float medianSightDistance = 0;          // half of all views end at a wall within this distance
    float sightDistance90thPercentile = 0;  // nine of ten views end within this distance
    // The names of spawn points, bomb sites, weapons and bots' waypoints to which nobody can walk.
    std::vector<std::string> unreachablePlaces;

    struct Position {
        glm::vec3 point;
        float visibility;  // the fraction of all other positions that are seen from here
    };
    std::vector<Position> positions;  // spread over the whole map
};

inline constexpr float kRunSpeed = 7;      // units of the map per second, with a rifle in the hands
inline const glm::vec3 kEyes{0, 3.5f, 0};  // above a player's feet

class MapAnalyser {
public:
    // Loads the map into a world of its own, because rays and paths need its colliders and its navigation
    // mesh. Throws if the map lacks something that the analysis needs.
    MapAnalyser(const engine::Bundle& bundle, const std::string& map)
        : navMesh_(bundle.Find<engine::NavMesh>(map + "_ground")) {
        SetLayerNames(world_.layers);
        const auto scene = bundle.Find<engine::Scene>(map);
        if (!scene) throw std::runtime_error("no map is called " + map);
        if (!navMesh_) throw std::runtime_error(map + " has no NavGround");
        for (const auto& object : scene->root->Children()) engine::Copy(object);
        wallLayers_ = world_.layers.Mask({"WorldModel"});           // what stops shots and views
        floorLayers_ = world_.layers.Mask({"Character_Collider"});  // what stops bodies
        map_ = world_.Find<QivWorld>();
        if (!map_) throw std::runtime_error(map + " has no QivWorld");
        AddLadders();
    }

    MapReport Analyse() {
        FindVisibleSpawnPairs();
        MeasureRoutes();
        MeasureVisibility();
        return std::move(report_);
    }

    // Returns the positions that a player can reach from `start`, by jumping as well, but where monsters of
    // this kind can't attack the player.
    std::vector<glm::vec3> FindPositionsOutOfReach(const glm::vec3& start, const PVE::MonsterRow& monster) {
        std::vector<glm::vec3> safePositions;
        for (const glm::vec3& position : FindReachablePositions(start))
            if (!CanMonsterAttack(position, start, monster)) safePositions.push_back(position);
        return safePositions;
    }

private:
    static constexpr float kHighestFloor = 14;

    // Adds the map's ladders to the navigation mesh, so that paths can lead over them.
    void AddLadders() {
        std::vector<engine::NavMesh::Link> ladders;
        for (const auto& link : world_.FindAll<engine::NavLink>())
            if (link->end)
                ladders.push_back(
                    {link->Owner().WorldPose().position, link->end->WorldPose().position, link->area});
        navMesh_->SetLinks(ladders);
    }

    // ---- where players can stand ----

    // Whether there is room for a player's shoulders and head. Casts rays in all directions at three heights,
    // and one upwards.
    bool HasRoomToStand(const glm::vec3& feet) const {
        constexpr float kShoulderRadius = 0.8f, kHeadHeight = 3.5f;
        constexpr int kDirections = 8;
        for (const float height : {1.0f, 2.0f, 3.0f})
            for (int i = 0; i < kDirections; ++i) {
                constexpr float kEighthOfCircle = 0.7854f;  // radians
                const float angle = kEighthOfCircle * static_cast<float>(i);
                const glm::vec3 direction(std::sin(angle), 0, std::cos(angle));
                if (engine::CastRay(feet + glm::vec3(0, height, 0), direction, kShoulderRadius, floorLayers_))
                    return false;
            }
        return !engine::CastRay(feet + glm::vec3(0, 0.5f, 0), {0, 1, 0}, kHeadHeight, floorLayers_);
    }

    // Finds all positions at x, z where a player can stand: one on each floor.
    std::vector<glm::vec3> FindStandingPositions(float x, float z) const {
        std::vector<glm::vec3> positions;
        for (float top = kHighestFloor; top > -1;) {
            const engine::Hit floor = engine::CastRay({x, top, z}, {0, -1, 0}, top + 1, floorLayers_);
            if (!floor) break;
            // Each further ray starts inside of the object that carries the floor above. What it hits is only
            // a floor if the ray has left that object before. A ray back upwards shows that: it then hits the
            // underside of an object.
            const bool isInsideObject =
                top < kHighestFloor && !engine::CastRay(floor.point + glm::vec3(0, 0.1f, 0), {0, 1, 0},
                                                        top - floor.point.y, floorLayers_);
            top = floor.point.y - 0.1f;
            if (!isInsideObject && HasRoomToStand(floor.point)) positions.push_back(floor.point);
        }
        return positions;
    }

    // Whether a player can jump from one position to another one nearby.
    bool CanJump(const glm::vec3& from, const glm::vec3& to) const {
        constexpr float kJumpHeight = 3.3f, kChestHeight = 1.5f;
        if (to.y - from.y > kJumpHeight) return false;
        const float height = std::max(to.y, from.y) + kChestHeight;
        const glm::vec3 begin(from.x, height, from.z), end(to.x, height, to.z);
        return !engine::CastRay(begin, end - begin, glm::length(end - begin), floorLayers_);
    }

    // A grid over the whole map. Each cell has the positions in it, one on each floor.
    using Grid = std::vector<std::vector<glm::vec3>>;
    static constexpr float kCellSize = 1.5f, kGridRadius = 95;
    static constexpr int kCellsPerRow = static_cast<int>(2 * kGridRadius / kCellSize);

    Grid FindAllStandingPositions() const {
        Grid grid(kCellsPerRow * kCellsPerRow);
        for (int z = 0; z < kCellsPerRow; ++z)
            for (int x = 0; x < kCellsPerRow; ++x)
                grid[z * kCellsPerRow + x] =
                    FindStandingPositions(-kGridRadius + kCellSize * static_cast<float>(x),
                                          -kGridRadius + kCellSize * static_cast<float>(z));
        return grid;
    }

    // Moves the positions to which a player can jump from this one from `unvisited` to `pending`.
    void VisitNeighbours(const glm::vec3& position, Grid& unvisited, std::vector<glm::vec3>& pending) const {
        constexpr int kJumpCells = 2;
        const auto toCell = [](float coordinate) {
            return static_cast<int>(std::round((coordinate + kGridRadius) / kCellSize));
        };
        const auto visitIfReachable = [&](const glm::vec3& next) {
            const bool isReachable = CanJump(position, next);
            if (isReachable) pending.push_back(next);
            return isReachable;
        };
        const int centreX = toCell(position.x), centreZ = toCell(position.z);
        for (int z = centreZ - kJumpCells; z <= centreZ + kJumpCells; ++z)
            for (int x = centreX - kJumpCells; x <= centreX + kJumpCells; ++x) {
                const bool isOnMap = x >= 0 && x < kCellsPerRow && z >= 0 && z < kCellsPerRow;
                if (isOnMap) std::erase_if(unvisited[z * kCellsPerRow + x], visitIfReachable);
            }
    }

    // Finds all positions that a player can reach from `start` by walking and jumping. Goes from each reached
    // position to the neighbouring ones (a flood fill).
    std::vector<glm::vec3> FindReachablePositions(const glm::vec3& start) const {
        Grid unvisited = FindAllStandingPositions();
        std::vector<glm::vec3> reached, pending{start};
        while (!pending.empty()) {
            const glm::vec3 position = pending.back();
            pending.pop_back();
            reached.push_back(position);
            VisitNeighbours(position, unvisited, pending);
        }
        return reached;
    }

    // Whether a monster can get to a position from which it can attack the player. It may have to move
    // several times: to the edge of a roof, then up.
    static bool CanMonsterAttack(const glm::vec3& player, glm::vec3 monsterPosition,
                                 const PVE::MonsterRow& monster) {
        constexpr int kMaxMoves = 5;
        for (int i = 0; i < kMaxMoves; ++i) {
            if (PVE::CanAttack(monster, player, monsterPosition)) return true;
            const auto nextPosition = PVE::FindAttackPosition(monster, player, monsterPosition);
            if (!nextPosition) return false;
            monsterPosition = *nextPosition;
        }
        return false;
    }

    // ---- spawn points and routes ----

    // Whether players at these positions see each other.
    bool AreInSight(const glm::vec3& feet, const glm::vec3& otherFeet) const {
        const glm::vec3 offset = otherFeet - feet;
        return !engine::CastRay(feet + kEyes, offset, glm::length(offset), wallLayers_);
    }

    void FindVisibleSpawnPairs() {
        FindVisiblePairs(map_->StartPointTeamA, map_->StartPointTeamB);
        FindVisiblePairs(map_->AttackStartPos, map_->DefenceStartPos);
    }
    void FindVisiblePairs(const std::vector<QivWorld::Point>& team,
                          const std::vector<QivWorld::Point>& otherTeam) {
        for (const auto& spawn : team)
            for (const auto& otherSpawn : otherTeam) {
                const glm::vec3 position = spawn->WorldPose().position,
                                otherPosition = otherSpawn->WorldPose().position;
                if (AreInSight(position, otherPosition))
                    report_.visibleSpawnPairs.push_back(
                        {spawn->name, otherSpawn->name, glm::distance(position, otherPosition)});
            }
    }

    // The nearest position to the object on the navigation mesh.
    std::optional<glm::vec3> FindGround(const engine::SceneObject& object) const {
        const glm::vec3 position = object.WorldPose().position;
        const engine::Hit floor =
            engine::CastRay(position + glm::vec3(0, 0.5f, 0), {0, -1, 0}, 12, floorLayers_);
        return navMesh_->NearestPoint(floor ? floor.point : position, 1);
    }

    // Whether players can walk from the first spawn point to `ground`, a position on the navigation mesh.
    bool IsReachable(const glm::vec3& ground) const {
        return firstSpawnPoint_ &&
               navMesh_->FindPath(*firstSpawnPoint_, ground).status == engine::NavPath::Complete;
    }

    // Returns the position on the navigation mesh that is nearest to the object. If players can't walk to
    // that position, adds the object to the report.
    std::optional<glm::vec3> CheckReachable(const engine::SceneObject& object) {
        const auto ground = FindGround(object);
        if (!ground || !IsReachable(*ground)) report_.unreachablePlaces.push_back(object.name);
        return ground;
    }

    // Checks that players can walk to all spawn points, weapons and waypoints of bots. Start points called
    // "DM" are those for matches without teams.
    void CheckImportantPositions() {
        for (const auto* spawns : {&map_->StartPointTeamA, &map_->StartPointTeamB, &map_->DMStartPos,
                                   &map_->AttackStartPos, &map_->DefenceStartPos})
            for (const auto& spawn : *spawns) CheckReachable(*spawn);
        for (const auto& waypoint : world_.FindAll<StrategicPoint>()) CheckReachable(waypoint->Owner());
        if (const auto weapons = world_.Find<WeaponSpawns>())
            for (const auto& weapon : weapons->Owner().Children()) CheckReachable(*weapon);
    }

    // Measures how long both teams run to the bomb sites. Reports what players can't walk to.
    void MeasureRoutes() {
        if (map_->StartPointTeamA.empty()) return;
        firstSpawnPoint_ = FindGround(*map_->StartPointTeamA.front());  // IsReachable() starts there
        CheckImportantPositions();
        for (const char* siteName : {"BombSite1", "BombSite2"}) {
            const auto site = world_.Find(siteName);
            const auto ground = site ? CheckReachable(*site) : std::nullopt;
            if (!ground) continue;
            for (const bool isDefender : {false, true})
                report_.bombSiteRoutes.push_back(MeasureRoute(siteName, *ground, isDefender));
        }
    }

    // Returns how long a team runs to a bomb site from its nearest spawn point, and from its farthest. Maps
    // without spawn points of their own for the bomb mode use those of the two teams.
    MapReport::SiteRoute MeasureRoute(const std::string& siteName, const glm::vec3& site,
                                      bool isDefender) const {
        const auto& bombSpawns = isDefender ? map_->DefenceStartPos : map_->AttackStartPos;
        const auto& teamSpawns = isDefender ? map_->StartPointTeamB : map_->StartPointTeamA;
        constexpr float kNever = 1e9f;  // seconds; any real route is shorter
        MapReport::SiteRoute route{
            .site = siteName, .isForDefenders = isDefender, .shortestTime = kNever, .longestTime = 0};
        for (const auto& spawn : bombSpawns.empty() ? teamSpawns : bombSpawns) {
            const float time = navMesh_->FindPath(spawn->WorldPose().position, site).Length() / kRunSpeed;
            route.shortestTime = std::min(route.shortestTime, time);
            route.longestTime = std::max(route.longestTime, time);
        }
        return route;
    }

    // ---- visibility ----

    // Spreads positions over every floor that players can walk to. At each point of a grid, a ray goes down
    // from the highest floor. Each floor that it hits is the start of the next ray, so that lower floors are
    // found, too.
    void SpreadPositions() {
        constexpr float kSpacing = 4.5f, kMapRadius = 90;
        if (!firstSpawnPoint_) return;
        for (float x = -kMapRadius; x <= kMapRadius; x += kSpacing)
            for (float z = -kMapRadius; z <= kMapRadius; z += kSpacing)
                for (float top = kHighestFloor; top > -1;) {
                    const engine::Hit floor = engine::CastRay({x, top, z}, {0, -1, 0}, top + 1, floorLayers_);
                    if (!floor) break;
                    top = floor.point.y - 0.1f;
                    const auto ground = navMesh_->NearestPoint(floor.point, 0.6f);
                    if (ground && IsReachable(*ground)) report_.positions.push_back({*ground, 0});
                }
    }

    // Measures which fraction of the other positions is seen from each position. Each pair is only checked
    // once, because players see each other or neither does.
    void MeasureVisibility() {
        SpreadPositions();
        auto& positions = report_.positions;
        if (positions.size() < 2) return;
        const float otherCount = static_cast<float>(positions.size() - 1);
        for (std::size_t i = 0; i < positions.size(); ++i)
            for (std::size_t j = 0; j < i; ++j) {
                if (!AreInSight(positions[i].point, positions[j].point)) continue;
                positions[i].visibility += 1 / otherCount;
                positions[j].visibility += 1 / otherCount;
            }
        for (const auto& position : positions)
            report_.visiblePositionPairFraction += position.visibility / static_cast<float>(positions.size());
        MeasureSightDistances();
    }

    // Measures how far players see: casts rays in all directions from each position, up to the nearest wall.
    void MeasureSightDistances() {
        constexpr int kDirections = 16;
        constexpr float kMaxSightDistance = 120;  // where there is no wall
        std::vector<float> distances;
        for (const auto& position : report_.positions)
            for (int i = 0; i < kDirections; ++i) {
                constexpr float kFullCircle = 6.2832f;  // radians
                const float angle = static_cast<float>(i) * kFullCircle / kDirections;
                const glm::vec3 direction(std::sin(angle), 0, std::cos(angle));
                const engine::Hit wall =
                    engine::CastRay(position.point + kEyes, direction, kMaxSightDistance, wallLayers_);
                distances.push_back(wall ? wall.distance : kMaxSightDistance);
            }
        std::ranges::sort(distances);
        report_.medianSightDistance = distances[distances.size() / 2];
        report_.sightDistance90thPercentile = distances[distances.size() * 9 / 10];
    }

    // Drops the log, because it would list all models and sounds that are missing here.
    engine::World world_{[](const std::string&) {}};
    std::shared_ptr<engine::NavMesh> navMesh_;
    engine::Ref<QivWorld> map_;
    engine::LayerMask wallLayers_ = 0, floorLayers_ = 0;
    std::optional<glm::vec3> firstSpawnPoint_;  // on the navigation mesh
    MapReport report_;
};

// `packedContent` is the folder that the packer has written. Throws if there is no such map.
inline MapAnalyser OpenMapAnalyser(const std::filesystem::path& packedContent, const std::string& map) {
    return MapAnalyser(*OpenPackedBundle(packedContent, map), map);
}
inline MapReport AnalyseMap(const std::filesystem::path& packedContent, const std::string& map) {
    return OpenMapAnalyser(packedContent, map).Analyse();
}

}  // namespace maps
