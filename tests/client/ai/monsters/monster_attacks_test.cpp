// How monsters attack players, and what hurts monsters.
#include "client/net/game_hub.h"
#include "client/player/weapons/weapon_info.h"
#include "engine/physics/casts.h"
#include "tests/client/ai/monsters/monster_fixture.h"

using namespace engine;
using namespace PVE;

namespace {

// Several tests clear reportedAttacks right before the phase that they judge, so that earlier
// attacks don't count. Tests that loop over kinds of monsters remove the player at the end of each
// round, because StartStage() adds its own.
struct MonsterAttacks : MonsterTest {};

TEST_F(MonsterAttacks, AllKindsChaseAPlayerAndAttack) {
    for (const int row : {kScout, kNormal, kAssault}) {
        SCOPED_TRACE(row);
        auto& monster = StartStage(row, {{0, 0, 25}});
        ASSERT_TRUE(RunUntil([&] { return monster.IsPlaying(monster.kWalk); }));
        reportedAttacks.clear();
        ASSERT_TRUE(RunUntilAttack());
        EXPECT_TRUE(monster.IsPlaying(monster.kAttack));
        EXPECT_NE(reportedAttacks[0].find(R"("UID":1000,"VI":0)"), std::string::npos) << reportedAttacks[0];
        EXPECT_LT(glm::distance(ModelPosition(monster), {0, 0, 25}), 5.1f);
        EXPECT_LT(glm::distance(ModelPosition(monster), monster.GetPos()), 0.5f)
            << "the mini-map shows the monster away from its model";

        // The player walks around the monster, which has to turn for its next attack.
        MovePlayer(0, ModelPosition(monster) + glm::vec3(0, 0, -4));
        ASSERT_TRUE(RunUntil([&] { return reportedAttacks.size() > 1; }, 6))
            << "the monster stopped after its first attack";
        // The player now stands on the side of smaller z. Below -0.9, the monster faces that way
        // to within about 26 degrees.
        EXPECT_LT(monster._modelObj->Owner().WorldPose().Forward().z, -0.9f);

        mode->Get3rdPlayer(0)->IsDead = true;
        Run(3);
        // The first three seconds let an attack end that was under way when the player died. Only
        // reports after that count.
        reportedAttacks.clear();
        Run(3);
        EXPECT_TRUE(reportedAttacks.empty()) << "the monster attacked a dead player";
        RemoveFirstPlayer();
    }
}

TEST_F(MonsterAttacks, MonstersWalkAroundAWallToAttack) {
    const auto wall = CreateWall("wall");
    wall->SetPosition({0, 0, 15});
    // The collider stops rays, the obstacle makes paths lead around the wall. It reaches from x =
    // -6 to 6, so from x = 4 the shorter way leads around the end at 6.
    wall->Add<BoxCollider>()->size = wall->Add<NavObstacle>()->size = {12, 12, 1};
    const glm::vec3 playerPosition{4, 0, 17};
    for (const int row : {kNormal, kAssault}) {
        const auto& monster = StartStage(row, {playerPosition});
        monster._navMeshAgent->Warp({4, 0, 13});  // on the other side of the wall
        reportedAttacks.clear();
        EXPECT_TRUE(RunUntilAttack());
        const glm::vec3 position = ModelPosition(monster);
        // Casts the ray 3 m above the ground, where the wall still stands, as it reaches up to 6
        // m. The mask contains only the wall's layer, so the bodies of the monster and the player
        // don't count as hits.
        EXPECT_FALSE(CastRay(position + glm::vec3(0, 3, 0), playerPosition - position,
                             glm::distance(position, playerPosition), 1u << wall->layer))
            << "the monster attacked through the wall, from " << position.x << "/" << position.z;
        RemoveFirstPlayer();
    }
}

// At this distance the player sees the whole monster.
TEST_F(MonsterAttacks, AttackingMonstersMoveToTheirStrikeRangeAndStayThere) {
    auto& manager = Manager::Instance();
    for (const int row : {kScout, kNormal, kAssault}) {
        SCOPED_TRACE(row);
        const glm::vec3 playerPosition{0, 0, 20};
        auto& monster = StartStage(row, {playerPosition});
        monster._navMeshAgent->Warp(playerPosition - glm::vec3(0, 0, 1.7f));
        // Orders the attack for the current frame instead of waiting for the monster's own
        // decision, so that it begins at the 1.7 m set above and the monster has to correct the
        // distance during the attack.
        manager.AddSyncInfo(std::make_shared<SyncAttack>(kMonsterUid, manager._gameFrame, 0));
        reportedAttacks.clear();
        ASSERT_TRUE(RunUntilAttack(1.2));
        const glm::vec3 strikePosition = monster.GetPos();
        EXPECT_NEAR(glm::distance(strikePosition, playerPosition), monster._monsterData->StrikeRange(), 0.1f);
        // Waits for the rest of the animation, in which the monster must not drift away from where
        // it struck.
        ASSERT_TRUE(RunUntil([&] { return !monster.IsPlaying(monster.kAttack); }, 1.2));
        EXPECT_LT(glm::distance(monster.GetPos(), strikePosition), 0.1f);
        RemoveFirstPlayer();
    }
}

TEST_F(MonsterAttacks, StrikesLandEvenIfTheAttackTimeIsOverBefore) {
    auto& monster = StartStage(kShortAttack, {{0, 0, 5}});
    EXPECT_TRUE(RunUntilAttack(5));
    // RunUntilAttack() returns when the strike is reported, so this shows that the strike came
    // while the animation was still running.
    EXPECT_TRUE(monster.IsPlaying(monster.kAttack));
}

TEST_F(MonsterAttacks, PlayersDodgeByAStepBackOrBehindAWall) {
    const auto wall = CreateWall("wall");
    // Without a NavObstacle the wall doesn't change the monster's path. It can only stop the
    // strike.
    wall->Add<BoxCollider>()->size = {12, 12, 0.2f};
    for (const int row : {kScout, kNormal, kAssault}) {
        SCOPED_TRACE(row);
        const glm::vec3 playerPosition{0, 0, 20}, farAway{0, -50, 0};
        auto& monster = StartStage(row, {playerPosition});
        // Waits for the end of a running attack first. Otherwise it would return in the middle of
        // one, whose strike may already be over, and the player's dodge would prove nothing.
        const auto waitForNextAttackToStart = [&] {
            return RunUntil([&] { return !monster.IsPlaying(monster.kAttack); }) &&
                   RunUntil([&] { return monster.IsPlaying(monster.kAttack); });
        };
        wall->SetPosition(farAway);
        ASSERT_TRUE(waitForNextAttackToStart());
        reportedAttacks.clear();
        MovePlayer(0, playerPosition + glm::vec3(0, 0, 2.5f));
        Run(0.9);
        EXPECT_TRUE(reportedAttacks.empty()) << "the strike hit a player who had stepped back";
        ASSERT_TRUE(waitForNextAttackToStart());
        reportedAttacks.clear();
        // Puts the wall 1 m in front of the player, on the monster's side, after the attack has
        // started. With the player at z = 22.5 it stands at 21.5.
        wall->SetPosition(mode->Get3rdPlayer(0)->GetPos() - glm::vec3(0, 0, 1));
        Run(0.9);
        EXPECT_TRUE(reportedAttacks.empty()) << "the strike hit through a wall";
        wall->SetPosition(farAway);
        EXPECT_TRUE(RunUntilAttack()) << "the monster didn't follow the player";
        RemoveFirstPlayer();
    }
}

// The models of all players follow their real positions with a delay, also that of the local player.
TEST_F(MonsterAttacks, TheLocalPlayersRealPositionDecidesAboutAHit) {
    const auto localPlayer = mode->GetGamePlayer();
    localPlayer->EnterMyInfo(0, 0, "me");
    SetHost(0);
    const glm::vec3 modelPosition{0, 0, 20};
    StartStage(kNormal, {modelPosition});
    // Moves only the real position, to z = 24, which is 4 m beyond the place where the stage put
    // the model.
    localPlayer->Owner().SetPosition(modelPosition + glm::vec3(0, 0, 4));
    Run(15);
    EXPECT_TRUE(reportedAttacks.empty()) << "the monster hit the model, which the player had left";
    localPlayer->Owner().SetPosition(modelPosition);
    // Shows that the silence before was due to the distance: the same monster does strike once the
    // real position is back.
    EXPECT_TRUE(RunUntilAttack());
}

TEST_F(MonsterAttacks, ExplosionsHurtMonstersThatTheyHitFarAboveTheFeet) {
    const auto& monster = StartStage(kBoss, {{0, 0, 25}});
    const glm::vec3 chest = monster.GetPos() + glm::vec3(0, 6, 0);
    monster._modelObj->GetHitBox(eHitBoxType::Body)->Owner().SetPosition(chest);
    WEAPONINFO rocket;
    rocket.fRange = 14;
    rocket.fAmmoDamage = 130;
    const auto monstersHitAt = [&](const glm::vec3& offset) {
        return PVEMode::Current()->CheckAIBomb(kLocalPlayerIndex, rocket, monster.GetPos() + offset);
    };
    EXPECT_EQ(monstersHitAt({0, 6, 2}), std::vector<std::int16_t>{kMonsterUid});
    // This point is 6.3 m from the chest, the one before only 2 m. Nobody is hit here although
    // fRange is 14, so a distance below fRange isn't enough for a hit.
    EXPECT_TRUE(monstersHitAt({0, 12, 2}).empty());
}

// ---- the boss ----

TEST_F(MonsterAttacks, TheWhirlwindHitsAllPlayersNearTheBoss) {
    auto& boss = dynamic_cast<TitanBossAi&>(StartStage(kBoss, {{0, 0, 6}, {4, 0, 4}, {0, 0, 45}}));
    using enum TitanBossAi::eBossState;
    // moveingAttack is a value of _bossState, while movingAttack, below, is the animation.
    ASSERT_TRUE(RunUntil([&] { return boss._bossState == moveingAttack; }, 200))
        << "the boss never started a whirlwind, although every fifth attack should be one";
    reportedAttacks.clear();
    ASSERT_TRUE(RunUntilAttack(3));
    EXPECT_EQ(reportedAttacks.size(), 2u) << "not exactly the two players near the boss were hit";
    EXPECT_TRUE(boss.IsPlaying(boss.movingAttack));
    const double timeOfFirstHit = stage.world.clock.gameTime;
    // The third report is the first of the next round of hits, which has to follow 1.5 s after the
    // first round.
    ASSERT_TRUE(RunUntil([&] { return reportedAttacks.size() > 2; }, 3));
    EXPECT_NEAR(stage.world.clock.gameTime - timeOfFirstHit, 1.5, 0.1);
    ASSERT_TRUE(RunUntil([&] { return boss._bossState == normal; }, 5));
    EXPECT_FALSE(boss.IsPlaying(boss.movingAttack));
    // Drops the hits of the whirlwind, which would otherwise pass for the new attack.
    reportedAttacks.clear();
    EXPECT_TRUE(RunUntilAttack(20)) << "the boss stands still after its whirlwind";
}

// Directly in front of the player, the boss would fill the screen and block the way out of a corner.
TEST_F(MonsterAttacks, TheWhirlwindCirclesAroundItsTarget) {
    glm::vec3 playerPosition{0, 0, 9};
    auto& boss = dynamic_cast<TitanBossAi&>(StartStage(kBoss, {playerPosition}));
    boss.SyncMonsterState(QivServerCommon::GameProtocol::MonsterAction::kWhirl);
    ASSERT_TRUE(RunUntil([&] { return boss.IsPlaying(boss.movingAttack); }, 5));
    playerPosition.z = 10;
    MovePlayer(0, playerPosition);
    float smallestDistance = 99;
    float largestDistance = 0;  // once the boss circles
    float largestSidestep = 0;
    EXPECT_TRUE(RunUntil([&] {
        const glm::vec3 toBoss = ModelPosition(boss) - playerPosition;
        // Uses the sidestep of the frames before this one. Until the boss has been more than 3 m
        // to the side, it is still approaching from up to 10 m away, which must not count as the
        // circle's largest distance.
        const bool isCircling = largestSidestep > 3;
        smallestDistance = std::min(smallestDistance, glm::length(toBoss));
        if (isCircling) largestDistance = std::max(largestDistance, glm::length(toBoss));
        largestSidestep = std::max(largestSidestep, std::abs(toBoss.x));
        return !boss.IsPlaying(boss.movingAttack);
    }));
    EXPECT_GT(smallestDistance, 5);
    EXPECT_LT(largestDistance, boss._monsterData->StrikeRange());
    // Also guards the check above: without any circling, largestDistance would stay 0 and pass.
    EXPECT_GT(largestSidestep, 5);
}

// The server gives monsters less health if there are few players.
TEST_F(MonsterAttacks, ChangesOfBehaviourDependOnTheHealthAtTheStart) {
    auto& boss = dynamic_cast<TitanBossAi&>(StartStage(kBoss, {{0, 0, 25}}));
    boss._hp = 70;  // 70 % of its health in this stage, which is 100; its row in the zombie table has 1000
    // The hit takes the boss just below 70 %. Measured against the 1000 of the table, it would be
    // at about 7 %.
    boss.Hit(0, 1, {});
    int whirlwinds = 0;
    for (int i = 0; i < 2000; ++i) whirlwinds += boss.IsMovingAttack();
    // Expects two whirlwinds in five attacks. For independent draws the standard deviation is
    // about 22, so 100 leaves ample room, while one in five would give only about 400.
    EXPECT_NEAR(whirlwinds, 800, 100);

    // Monsters with little health, too, turn to the player who hurts them most before they die.
    RemoveFirstPlayer();
    auto& assault = dynamic_cast<AssaultZombieSyncObject&>(StartStage(kAssault, {{0, 0, 25}, {5, 0, 25}}));
    assault.Hit(1, 45, {});
    EXPECT_TRUE(assault.UpdateStep());
    // Player 1 is slightly farther from the origin than player 0, 25.5 m against 25 m, so the
    // damage and not the distance has to decide.
    EXPECT_EQ(assault.GetTopDamagePlayer(), 1);
}

}  // namespace
