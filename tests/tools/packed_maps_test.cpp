// Checks the maps of the packed content: whether players can play on them, and whether they are fair.
#include <array>
#include <optional>

#include "app/map_analyser.h"
#include "app/z_fighting.h"
#include "client/ai/bots/strategic_point.h"
#include "client/core/layers.h"
#include "client/data/tables/game_data.h"
#include "client/data/tables/map_data_manager.h"
#include "engine/assets/bundle.h"
#include "engine/navigation/nav_mesh.h"
#include "host/game_tables.h"
#include "tests/tools/packed_content_fixture.h"

using namespace QivData;

namespace {

// Adds the text of host.json, which two tests parse into the tables of the servers. The tests that
// compare client data with the maps don't need it.
struct PackedMaps : PackedContentTest {
    static std::string ReadHostTables() { return *engine::ReadFile(PackedContentFolder() / "host.json"); }
};

std::string ToText(const glm::vec3& position) {
    return std::to_string(position.x) + " " + std::to_string(position.y) + " " + std::to_string(position.z);
}

// From the spawn points of each stage, players can walk to all monsters, to all boxes and into the next
// stage.
TEST_F(PackedMaps, EveryPointOfARaidCanBeReached) {
    // Has to come first, because everything below reads the client's tables through global
    // objects.
    LoadTables();
    const auto& raids = engine::GlobalObjects::Get<MapTool::DataV2::MapDataManager>()._dataList;
    // With an empty list, the loops below would check nothing and the test would pass.
    ASSERT_FALSE(raids.empty());
    for (const auto& raid : raids) {
        // The map's name leads to everything else: it is the name of the packed file, and with
        // "_ground" added, that of the navigation mesh inside.
        const std::string map = GameData::getMapInfoTable()->GetItem(raid._mapID)->MapData;
        const auto bytes = engine::ReadFile(PackedContentFolder() / "files" / map);
        ASSERT_TRUE(bytes) << map;
        const auto navMesh = engine::Bundle::Open(map, *bytes)->Find<engine::NavMesh>(map + "_ground");
        ASSERT_TRUE(navMesh) << map;
        // Declared outside the loop over the stages, so that it survives from one stage to the
        // next. The first points of stage 2 are therefore checked against a path from the last
        // player spawn of stage 1. It starts empty for each raid, and until the first player
        // spawn, points are only checked for ground.
        std::optional<glm::vec3> lastSpawnPoint;
        for (const auto& stage : raid._stageDataList)
            for (const auto& point : stage._spawnPointDataList) {
                const std::string name =
                    map + ", point " + std::to_string(stage._id) + "/" + std::to_string(point._index);
                const glm::vec3 position{point._pos.x, point._pos.y, point._pos.z};
                const bool isBox = point._type == MapTool::eSpawnType::staticItem;
                // Boxes may be farther from the walkable ground, because players only have to come
                // near them. A box 2 units away from the mesh passes, but a monster or a player
                // there fails.
                const float reach = isBox ? 3 : 0.6f;
                const auto ground = navMesh->NearestPoint(position, reach);
                EXPECT_TRUE(ground) << name << ": nobody can stand there";
                // A path that ends somewhere on the way has another status than Complete, and
                // fails too. Without ground there is no end point for a path, and the failure
                // above is enough.
                if (lastSpawnPoint && ground)
                    EXPECT_EQ(navMesh->FindPath(*lastSpawnPoint, *ground).status, engine::NavPath::Complete)
                        << name << ": no path leads there";
                // Updated after the path check, so that a player spawn is itself checked against
                // the one before it. A spawn without ground is skipped, and later paths still
                // begin at the last usable one.
                if (ground && point._type == MapTool::eSpawnType::player) lastSpawnPoint = ground;
                for (const int monster : point._monsters)
                    EXPECT_TRUE(GameData::getZombieInfoTable()->GetItem(monster)) << monster;
            }
    }
}

// Players must not be shot at their spawn points, and defenders have to be at the bomb sites before the
// attackers.
TEST_F(PackedMaps, AreFairToBothTeams) {
    for (const char* map : {"map_depot", "map_pier"}) {
        const maps::MapReport report = maps::AnalyseMap(PackedContentFolder(), map);
        for (const auto& pair : report.visibleSpawnPairs)
            ADD_FAILURE() << map << ": " << pair.first << " sees " << pair.second;
        for (const auto& name : report.unreachablePlaces)
            ADD_FAILURE() << map << ": nobody can walk to " << name;
        EXPECT_LT(report.visiblePositionPairFraction, 0.35f) << map;
        // Stops the test if routes are missing, because the loop below would silently check fewer
        // of them.
        ASSERT_EQ(report.bombSiteRoutes.size(), 4u) << map;
        for (const auto& route : report.bombSiteRoutes) {
            // The two ranges don't overlap: defenders need less than 4.5 seconds even on their
            // longest route, and attackers more than 10 on their shortest. So defenders have at
            // least 5.5 seconds at a site before the first attacker comes. The lower limits also
            // keep a team from starting almost at a site.
            const float shortestAllowed = route.isForDefenders ? 0.7f : 10;  // seconds
            const float longestAllowed = route.isForDefenders ? 4.5f : 13;
            EXPECT_GT(route.shortestTime, shortestAllowed) << map << ": " << route.site;
            EXPECT_LT(route.longestTime, longestAllowed) << map << ": " << route.site;
        }
    }
}

// Where two surfaces lie in one plane, rounding of their depths decides for each pixel which one
// is in front, and this changes as the camera moves. Every overlap found is a failure.
TEST_F(PackedMaps, HaveNoFlickeringSurfaces) {
    for (const char* map : {"map_depot", "map_pier", "map_shipyard"})
        for (const maps::ZFighting& overlap : maps::FindZFighting(PackedContentFolder(), map))
            ADD_FAILURE() << map << ": \"" << overlap.object << "\" and \"" << overlap.otherObject
                          << "\" lie in one plane at " << ToText(overlap.position);
}

// Otherwise a player could shoot all monsters of a raid from there, without any danger.
TEST_F(PackedMaps, HaveNoPositionOutOfReachOfMonsters) {
    const host::GameTables tables(ReadHostTables());
    const auto& monsters = tables.monsters.Infos.Info;
    // Compares the rows by Attack_Range, but keeps the whole row, which the analyser takes. The
    // monster with the shortest range is the strictest choice, because it has to come closest to a
    // player.
    const auto& shortestReach = *std::ranges::min_element(monsters, {}, &PVE::MonsterRow::Attack_Range);
    for (const auto& raid : tables.raidMaps._dataList) {
        const std::string map = tables.maps.GetItem(raid._mapID)->MapData;
        auto analyser = maps::OpenMapAnalyser(PackedContentFolder(), map);
        for (const auto& stage : raid._stageDataList) {
            // The search begins at the first point in the stage's list, whatever its type.
            const auto& start = stage._spawnPointDataList.front()._pos;
            for (const glm::vec3& position :
                 analyser.FindPositionsOutOfReach({start.x, start.y, start.z}, shortestReach))
                ADD_FAILURE() << map << ", stage " << stage._id << ": no monster reaches "
                              << ToText(position);
        }
    }
}

// Returns the ground below all waypoints of the bots.
std::vector<glm::vec3> FindWaypoints(engine::World& world) {
    const engine::LayerMask floors = world.layers.Mask({"Character_Collider"});
    std::vector<glm::vec3> positions;
    for (const auto& waypoint : world.FindAll<StrategicPoint>()) {
        // Begins half a unit higher, so that a waypoint exactly on the floor, or slightly below
        // it, still has the floor under the start of its ray.
        const glm::vec3 start = waypoint->Owner().WorldPose().position + glm::vec3(0, 0.5f, 0);
        // The ray ends 11.5 units below the waypoint. A waypoint without a floor in this range is
        // left out, so there can be fewer positions than waypoints.
        if (const engine::Hit floor = engine::CastRay(start, {0, -1, 0}, 12, floors))
            positions.push_back(floor.point);
    }
    return positions;
}

// Whether a player sees any part of another one's body, from the feet to the head.
bool SeesPlayer(const engine::World& world, const glm::vec3& feet, const glm::vec3& otherFeet) {
    const engine::LayerMask walls = world.layers.Mask({"WorldModel"});
    // Only the shooter's eyes matter here, so the result can differ if the two players change
    // places.
    const glm::vec3 eyes = feet + glm::vec3(0, 3.4f, 0);
    return std::ranges::any_of(std::array{1, 2, 3, 4}, [&](int height) {
        const glm::vec3 toBody = otherFeet + glm::vec3(0, height, 0) - eyes;
        // The ray is as long as the distance to the body, so walls behind the other player don't
        // count. One free line to any of the four heights is enough.
        return !engine::CastRay(eyes, toBody, glm::length(toBody), walls);
    });
}

// The servers know only the static walls of a map, and refuse shots through them. They must accept every shot
// at a visible player, and only few at hidden ones.
TEST_F(PackedMaps, ServersAcceptShotsAtVisiblePlayers) {
    const host::GameTables tables(ReadHostTables());
    // The bundle is found by the name and the walls of the servers by the id, so both have to
    // belong to the same map.
    for (const auto& [map, mapId] : {std::pair("map_depot", 63), {"map_pier", 64}}) {
        engine::World world([](const std::string&) {});
        // The layer masks in FindWaypoints() and SeesPlayer() are made from names, so the names
        // must be known before.
        SetLayerNames(world.layers);
        const auto bundle = engine::Bundle::Open(map, ReadDownload(map));
        // Fills the world with the scene's objects, whose colliders and waypoints the functions
        // above look for.
        for (const auto& object : bundle->Find<engine::Scene>(map)->root->Children()) engine::Copy(object);
        const std::vector<glm::vec3> positions = FindWaypoints(world);
        int hiddenPairs = 0, acceptedThroughWalls = 0;
        // Goes through all ordered pairs, because a view from A to B doesn't imply one from B to
        // A. A position is also paired with itself.
        for (const glm::vec3& shooter : positions)
            for (const glm::vec3& target : positions) {
                const bool isVisible = SeesPlayer(world, shooter, target);
                const bool isAccepted = tables.walls.HasLineOfSight(mapId, shooter, {&target, 1});
                // The two kinds of disagreement are treated differently: each refused shot at a
                // visible player is a failure, while accepted shots at hidden ones are only
                // counted, and judged by their share below.
                if (isVisible)
                    EXPECT_TRUE(isAccepted) << map << ": the servers refuse a shot from " << ToText(shooter)
                                            << " to " << ToText(target);
                if (!isVisible) ++hiddenPairs;
                if (!isVisible && isAccepted) ++acceptedThroughWalls;
            }
        // The share below means little if it comes from only a few hidden pairs.
        EXPECT_GT(hiddenPairs, 100) << map;
        // With 500 hidden pairs, 99 accepted shots pass and 100 fail.
        EXPECT_LT(acceptedThroughWalls, 0.2 * hiddenPairs) << map;
    }
}

}  // namespace
