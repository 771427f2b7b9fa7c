// Which players monsters chase, and how monsters get to them.
#include "client/player/qiv_physics.h"
#include "engine/physics/character_controller.h"
#include "tests/client/ai/monsters/monster_fixture.h"

using namespace engine;
using namespace PVE;

namespace {

// Runs whole raid stages and judges monsters by the attacks they report and by where their models
// are shown. StartStage() sets up the players and monsters, Run() and RunUntil() advance the game
// frame by frame, and the fixture answers the moves that this client reports with orders. Loops
// over monster rows share one fixture, so each pass removes its player, and clears reportedAttacks
// where an old attack would end a later wait at once.
struct MonsterTargets : MonsterTest {};
struct MonsterMovement : MonsterTest {};

TEST_F(MonsterTargets, PlayersBesideTheWalkableGroundAreAttacked) {
    StartStage(kBoss, {{0, 0, 52}});  // the ground ends at 50
    EXPECT_TRUE(RunUntilAttack(20));
}

TEST_F(MonsterTargets, PlayersWhoShootFromFarAwayAreChased) {
    for (const int row : {kScout, kNormal, kAssault}) {
        SCOPED_TRACE(row);
        auto& monster = StartStage(row, {{0, 0, 48}});  // monsters see 40 units far
        Run(2);
        // The player is 48 units away, beyond the search range of 40, so it takes this hit to draw
        // the monster.
        monster.Hit(0, 10, {});
        EXPECT_TRUE(RunUntil([&] { return ModelPosition(monster).z > 30; }));
        RemoveFirstPlayer();
    }
}

// Otherwise players could wait in a distant corner until the time is over.
TEST_F(MonsterTargets, DistantPlayersAreFoundInStagesThatOnlyTimeEnds) {
    // Has to be set before StartStage(), which writes it into the map data.
    clearConditions = R"({"_scc":1,"_vbscc":90})";  // eStageClearCondition::outTime, 90 seconds
    for (const int row : {kNormal, kAssault}) {
        SCOPED_TRACE(row);
        const auto& monster = StartStage(row, {{0, 0, 49}});
        Run(2);
        EXPECT_LT(ModelPosition(monster).z, 1) << "the monster saw farther than 40 units at the start";
        EXPECT_TRUE(RunUntilAttack(30));
        reportedAttacks.clear();
        RemoveFirstPlayer();
    }
}

TEST_F(MonsterTargets, RespawnedPlayersAreIgnoredUntilTheyShoot) {
    auto& monster = StartStage(kNormal, {{0, 0, 20}});
    // At 20 units the player is well within the search range of 40, so distance can't be what
    // keeps the monster at the origin. When the shot comes after 5 seconds, 3 seconds of
    // protection are left.
    mode->OnRecevieSetRespawn(0, {0, 0, 20}, 8);  // protected for 8 seconds
    Run(5);
    EXPECT_LT(ModelPosition(monster).z, 1);
    monster.Hit(0, 10, {});
    EXPECT_TRUE(RunUntilAttack(8));
}

TEST_F(MonsterMovement, MonstersLeapToPlayersOnAnotherLevelAndBack) {
    constexpr float kLevelHeight = 5.5f;
    const auto container = CreateWall("container");
    container->SetPosition({0, kLevelHeight / 2, 20});
    container->Add<BoxCollider>()->size = {10, kLevelHeight, 10};
    const auto ground = Create("ground with a second level")->Add<NavGround>();
    // Two rectangles without shared vertices: the ground up to z = 14, and the container's top
    // from z = 15 to 25. No walkable path joins them, so a monster has to leap to change levels.
    ground->mesh = NavMesh::Build({{-50, 0, -50},
                                   {-50, 0, 14},
                                   {50, 0, 14},
                                   {50, 0, -50},
                                   {-5, kLevelHeight, 15},
                                   {-5, kLevelHeight, 25},
                                   {5, kLevelHeight, 25},
                                   {5, kLevelHeight, 15}},
                                  {0, 1, 2, 0, 2, 3, 4, 5, 6, 4, 6, 7}, {.radius = 1, .height = 4});
    for (const int row : {kScout, kNormal, kAssault, kBoss}) {
        SCOPED_TRACE(row);
        const bool canLeap = row != kBoss;  // the boss reaches players up there from below
        const auto& monster = StartStage(row, {{0, kLevelHeight, 22}});
        reportedAttacks.clear();
        bool wasLeapShown = false;
        const auto hasAttacked = [&] {
            // Collected over all frames, because the leap can be over when the attack is reported.
            // State and animation have to show it in the same frame.
            wasLeapShown |= monster.IsLeaping() && monster._modelObj->_Animator->CurrentState(1).Is("Leap");
            return !reportedAttacks.empty();
        };
        EXPECT_TRUE(RunUntil(hasAttacked, 25)) << "the player is safe on the container";
        EXPECT_EQ(wasLeapShown, canLeap);
        if (canLeap) EXPECT_GT(ModelPosition(monster).y, 5);
        MovePlayer(0, {0, 0, -20});
        Run(1);
        // A strike that began on the container can still be reported after the player has left, so
        // whatever came in during the last second doesn't count.
        reportedAttacks.clear();
        EXPECT_TRUE(RunUntilAttack(25)) << "the monster stayed on the container";
        RemoveFirstPlayer();
    }
}

TEST_F(MonsterMovement, MonstersHopToPlayersOnSmallObjectsButNotThroughFloors) {
    const auto platform = CreateWall("platform");
    platform->SetPosition({0, 5.4f, 20});
    const auto collider = platform->Add<BoxCollider>();
    for (const int row : {kScout, kNormal, kAssault}) {
        SCOPED_TRACE(row);
        for (const float width : {2.0f, 16.0f}) {
            const bool isSmallObject = width < 10;  // otherwise it is a floor
            collider->size = {width, 0.2f, width};
            const auto& monster = StartStage(row, {{0, 5.5f, 20}});
            reportedAttacks.clear();
            float largestHeight = 0;
            // Under the floor, this runs for the full 15 seconds and returns false, which gives
            // the monster time to try.
            const bool hasAttacked = RunUntil([&] {
                largestHeight = std::max(largestHeight, ModelPosition(monster).y);
                return !reportedAttacks.empty();
            });
            EXPECT_EQ(hasAttacked, isSmallObject) << width;
            EXPECT_EQ(largestHeight > 2, hasAttacked) << largestHeight;
            MovePlayer(0, {0, 0, -45});
            Run(1.5);
            EXPECT_NEAR(ModelPosition(monster).y, 0, 0.3f) << "the monster stayed in the air";
            RemoveFirstPlayer();
        }
    }
}

// Even if two monsters fill the only way out of a dead end, the player gets out.
TEST_F(MonsterMovement, MonstersBlockPlayersButDoNotTrapThem) {
    constexpr float kRunSpeed = 7, kFrameTime = 0.02f;
    auto& layers = stage.world.layers;
    const int playerLayer = layers.IndexOf("PV");
    // Has to come before the loop, or it would undo the two exceptions. The walls below are on
    // Character_Collider, so the runner can't pass them.
    QivPhysics::IgnoreLayerCollisionAll(playerLayer);
    for (const char* name : {"Character_Collider", "GVModel"})
        QivPhysics::IgnoreLayerCollision(playerLayer, layers.IndexOf(name), false);
    const auto build = [&](const glm::vec3& position, const glm::vec3& size) {
        const auto wall = Create("wall");
        wall->layer = layers.IndexOf("Character_Collider");
        wall->SetPosition(position);
        // The collider stops the runner, and the obstacle keeps the monsters' paths out of the
        // same space.
        wall->Add<BoxCollider>()->size = wall->Add<NavObstacle>()->size = size;
    };
    // The side walls leave a lane 5 units wide, from x = -2.5 to 2.5, which is open at z = 15.
    build({-3, 5, 25}, {1, 10, 20});
    build({3, 5, 25}, {1, 10, 20});
    build({0, 5, 35}, {7, 10, 1});  // closes the dead end
    glm::vec3 playerPosition{0, 0.1f, 33};
    const auto& monster = StartStage(kAssault, {playerPosition}, true);
    const auto secondMonster = Manager::Instance().GetLiveNpc(kSecondMonsterUid);
    monster._navMeshAgent->Warp({0, 0, 28});
    secondMonster->_navMeshAgent->Warp({0, 0, 25});
    Run(2);

    const auto runner = Create("runner");
    runner->layer = playerLayer;
    runner->SetPosition(playerPosition);
    const auto controller = runner->Add<CharacterController>();
    controller->centre = {0, 1.9f, 0};
    controller->height = 3.8f;
    controller->radius = 0.8f;
    float smallestDistance = 99;
    const bool hasGotOut = RunUntil(
        [&] {
            // RunUntil() calls this once per frame, so a step is 7 * 0.02 = 0.14 units. Colliders
            // can shorten it, which is why the position is read back.
            controller->Move({0, 0, -kRunSpeed * kFrameTime});
            playerPosition = runner->WorldPose().position;
            // The monsters chase the stage's player and not the runner, so the player has to
            // follow it.
            MovePlayer(0, playerPosition);
            smallestDistance =
                std::min(smallestDistance, glm::distance(playerPosition, ModelPosition(monster)));
            return playerPosition.z < 14;
        },
        20);
    EXPECT_TRUE(hasGotOut) << playerPosition.z;
    EXPECT_GT(smallestDistance, 1.2f) << "the player ran through the monster";
}

TEST_F(MonsterMovement, MonstersDoNotOverlap) {
    const auto& monster = StartStage(kNormal, {{0, 0, 25}}, true);
    const auto secondMonster = Manager::Instance().GetLiveNpc(kSecondMonsterUid);
    Run(12);
    EXPECT_GT(glm::distance(ModelPosition(monster), ModelPosition(*secondMonster)), 2);
    // Keeping apart mustn't mean staying far behind: the attack range is 5, so the second monster
    // has to come close too.
    EXPECT_LT(glm::distance(ModelPosition(*secondMonster), {0, 0, 25}), 7);
}

TEST_F(MonsterMovement, MonstersAreMovedAwayFromRespawningPlayers) {
    const auto& monster = StartStage(kNormal, {{0, 0, 45}});
    Manager::Instance().ClearSpawnArea({0, 0, -40});
    EXPECT_NEAR(ModelPosition(monster).z, 0, 0.1f) << "a distant monster was moved";
    monster._navMeshAgent->Warp({47, 0, 1});  // between the player and the end of the ground
    // Straight away from the player, the ground ends after 5 units, so the monster needs another
    // direction to get 15 units away.
    Manager::Instance().ClearSpawnArea({45, 0, 1});
    const glm::vec3 position = monster._navMeshAgent->NextPosition();
    EXPECT_NEAR(glm::distance(position, {45, position.y, 1}), 15, 2.1f);
    EXPECT_LT(position.x, 50);
}

TEST_F(MonsterMovement, CorpsesLieOnStairsNotInsideThem) {
    auto& monster = StartStage(kNormal, {{0, 0, 38}});
    const auto stairs = Create("stairs");
    stairs->layer = stage.world.layers.IndexOf("Character_Collider");
    stairs->SetWorldPose({monster.GetPos(), FromEuler({30, 0, 10}), glm::vec3(1)});
    stairs->Add<BoxCollider>()->size = {10, 0.2f, 10};
    const glm::vec3 up(0, 1, 0);
    monster.UpdateDead();
    Run(1);
    // Comparing the up vectors leaves out which way the corpse faces, since turning around its own
    // up axis doesn't change them.
    EXPECT_LT(
        AngleBetween(monster._modelObj->Owner().WorldPose().rotation * up, stairs->WorldPose().rotation * up),
        1);
}

}  // namespace
