// Monsters behave alike on all clients. The host's client decides what they do, and the others receive
// orders.
#include "client/net/protocol/joining_protocol.h"
#include "tests/client/ai/monsters/monster_fixture.h"

using namespace engine;
using namespace PVE;

namespace {

// Checks the client that follows orders in two ways. Some tests make another player the host and
// hand orders to the manager themselves, so the monster does just what the test says. Others use
// DistanceBetweenClients(), which records the orders of a first run as the host and replays them
// in a second run as a follower. The rest cover lost moves, and messages from the server that
// arrive at awkward times. An order carries the game time at which it is due, and 0 makes it due
// at once.
struct MonsterSync : MonsterTest {
    static constexpr int kOtherHost = 0;  // another player's client than this one
};

TEST_F(MonsterSync, OtherClientsExecuteTheHostsOrders) {
    SetHost(kOtherHost);
    auto& monster = StartStage(kNormal, {{0, 0, 20}});
    auto& manager = Manager::Instance();
    // The baseline for the check further down that a follower sends nothing while it moves and
    // strikes.
    const std::size_t requestCount = servers.requests.size();
    EXPECT_LT(ModelPosition(monster).y, -1) << "the monster didn't start below the ground";
    Run(1);
    EXPECT_EQ(monster._modelObj->Owner().LocalPose().position.y, 0);
    EXPECT_EQ(ModelPosition(monster), glm::vec3(0, ModelPosition(monster).y, 0));
    // Due in 0.3 seconds. The two runs of 0.2 seconds below look at the monster shortly before and
    // shortly after that.
    manager.AddSyncInfo(std::make_shared<SyncMove>(kMonsterUid, manager._gameFrame + 0.3f, glm::vec3(0),
                                                   glm::vec3(0, 0, 10)));
    Run(0.2);
    EXPECT_FALSE(monster.IsPlaying(monster.kWalk)) << "the monster moved before the time in the order";
    Run(0.2);
    EXPECT_TRUE(monster.IsPlaying(monster.kWalk));
    ASSERT_TRUE(RunUntil([&] { return monster.IsPlaying(monster.kIdle); }))
        << "the monster walks on the spot";
    // The monster stops about 2 units short of the ordered position at z = 10.
    EXPECT_NEAR(ModelPosition(monster).z, 8, 0.3f);
    manager.AddSyncInfo(
        std::make_shared<SyncState>(kMonsterUid, QivServerCommon::GameProtocol::MonsterAction::kStrike));
    EXPECT_TRUE(RunUntil([&] { return monster.IsPlaying(monster.kAttack); }, 1.1));
    Run(2);
    EXPECT_EQ(servers.requests.size(), requestCount)
        << "a client that isn't the host sent " << servers.requests.back().method;

    // A dead monster lies on the ground for four seconds, and ignores further orders.
    const auto model = monster._modelObj;
    monster.UpdateDead();
    // Already due, so if the corpse obeyed orders, it would start to walk at once.
    manager.AddSyncInfo(std::make_shared<SyncMove>(kMonsterUid, 0, glm::vec3(0), glm::vec3(0, 0, -10)));
    // Together with the 0.3 seconds below, this brackets the four seconds: the corpse is still
    // there after 3.9 and gone after 4.2.
    Run(3.9);
    EXPECT_TRUE(monster.IsPlaying(monster.kDeath));
    EXPECT_FALSE(model->Owner().FindInDescendants<Collider>()->IsEnabled());
    EXPECT_TRUE(manager.GetLiveNpc(kMonsterUid));
    Run(0.3);
    EXPECT_FALSE(manager.GetLiveNpc(kMonsterUid));
    EXPECT_LT(model->Owner().WorldPose().position.y, -900) << "the unused model is still in sight";
}

TEST_F(MonsterSync, MonstersStopAtTheSamePositionWhenTheirTargetDies) {
    const auto killTarget = [this](auto&, bool /*isHost*/) {
        // The fixture has let 2 seconds pass, in which a monster with speed 4 covers at most 8 of
        // the 38 units, so the target dies while the monster is on its way.
        mode->Get3rdPlayer(0)->IsDead = true;
        Run(4);
    };
    for (const int row : {kScout, kNormal, kAssault, kBoss})
        EXPECT_LT(DistanceBetweenClients(row, killTarget), 1) << row;
}

TEST_F(MonsterSync, MonstersPassObstaclesOnTheSameSideAsOnTheHost) {
    SetHost(kOtherHost);
    const auto crate = Create("crate");
    // The crate reaches from x = -6 to 6 across the straight path, so both ways around it are
    // equally long. Only the start position in the order can tell which side the host took.
    crate->SetPosition({0, 0, 15});
    crate->Add<NavObstacle>()->size = {12, 4, 4};
    const auto& monster = StartStage(kNormal, {{0, 0, 45}});
    for (const float hostX : {-2.f, 2.f}) {
        monster._navMeshAgent->Warp({0, 0, 0});
        Manager::Instance().AddSyncInfo(
            std::make_shared<SyncMove>(kMonsterUid, 0, glm::vec3(hostX, 0, 0), glm::vec3(0, 0, 30)));
        EXPECT_TRUE(RunUntil([&] { return monster.GetPos().z > 15; }));
        // The product is positive when both have the same sign: with hostX = -2 and the monster at
        // x = -7, it is 14.
        const bool isOnSameSide = monster.GetPos().x * hostX > 0;
        EXPECT_TRUE(isOnSameSide) << monster.GetPos().x;
    }
}

TEST_F(MonsterSync, MonstersCatchUpWithTheHostAfterADelay) {
    const auto delayMonster = [this](auto& monster, bool isHost) {
        // Sets the follower back by up to 18 units, from about z = 8 to -10. At its usual speed of
        // 4, a normal monster covers only 10 in the 2.5 seconds that follow, while the host's
        // monster walks on as well.
        if (!isHost) monster._navMeshAgent->Owner().SetPosition({0, 0, -10});
        Run(2.5);
    };
    for (const int row : {kNormal, kAssault, kBoss})
        EXPECT_LT(DistanceBetweenClients(row, delayMonster), 4) << row;
}

TEST_F(MonsterSync, MonstersAttackAtTheSamePositionAsOnTheHost) {
    const auto pushMonsterAside = [this](auto& monster, bool isHost) {
        MovePlayer(0, {0, 0, 16});
        Run(3);
        // Only the follower is pushed, 8 units to the side. The host's run lets the same time
        // pass, so that both positions are taken at the same moment.
        if (!isHost) monster._navMeshAgent->Owner().SetPosition({8, 0, 10});
        Run(6);
    };
    for (const int row : {kScout, kNormal, kAssault})
        EXPECT_LT(DistanceBetweenClients(row, pushMonsterAside), 3) << row;
}

// Orders can arrive late, and start metres away from where this client shows the monster.
TEST_F(MonsterSync, ModelsMoveSmoothlyToCorrectedPositions) {
    constexpr float kMaxStep = 0.2f;  // per frame
    SetHost(kOtherHost);
    auto& monster = StartStage(kNormal, {{0, 0, 45}});
    Run(1);
    const auto correctPosition = [&](float offset) {
        const glm::vec3 start = monster.GetPos() + glm::vec3(offset, 0, 0);
        Manager::Instance().AddSyncInfo(
            std::make_shared<SyncMove>(kMonsterUid, 0, start, glm::vec3(0, 0, 30)));
        Run(0.02);
        // The monster itself jumps to the start of the order within one frame. Only its model may
        // take longer.
        EXPECT_LT(glm::distance(monster.GetPos(), start), 0.2f);
    };
    for (const float offset : {6.f, -6.f}) {
        // Taken before the correction, so that the first comparison includes the frame in which
        // the monster jumps.
        glm::vec3 previousPosition = ModelPosition(monster);
        correctPosition(offset);
        // At less than 0.2 units per frame, 6 units take more than 30 frames, so 150 leave ample
        // time to catch up.
        for (int frame = 0; frame < 150; ++frame) {
            EXPECT_LT(glm::distance(previousPosition, ModelPosition(monster)), kMaxStep);
            previousPosition = ModelPosition(monster);
            Run(0.02);
        }
        EXPECT_LT(glm::distance(ModelPosition(monster), monster.GetPos()), 0.1f);
    }
    // The monster dies while its model is still on the way to the corrected position, and the rest
    // of that way has to be dropped.
    correctPosition(6);
    monster.ChangeState(eAiState::dead, nullptr);
    const glm::vec3 deathPosition = ModelPosition(monster);
    Run(1);
    EXPECT_EQ(ModelPosition(monster), deathPosition) << "the corpse moved";
}

TEST_F(MonsterSync, LostMovesAreSentAgain) {
    // The host's own monster also waits for its move to come back as an order, so it stands still
    // until a move is sent again.
    areMovesRelayed = false;
    const auto& monster = StartStage(kNormal, {{0, 0, 25}});
    Run(1);
    areMovesRelayed = true;
    EXPECT_TRUE(RunUntil([&] { return monster.IsPlaying(monster.kWalk); }, 5));
}

TEST_F(MonsterSync, AWhirlwindStartsEvenIfItsFirstMoveWasLost) {
    auto& boss = dynamic_cast<TitanBossAi&>(StartStage(kBoss, {{0, 0, 6}}));
    areMovesRelayed = false;
    // The change of state still gets through, as the fixture drops nothing but moves.
    boss.SyncMonsterState(QivServerCommon::GameProtocol::MonsterAction::kWhirl);
    Run(1);
    areMovesRelayed = true;
    EXPECT_TRUE(RunUntil([&] { return boss.IsPlaying(boss.movingAttack); }, 5)) << "the boss stands still";
}

// After a broken connection, the start of a stage and the deaths of its monsters arrive in the same frame.
TEST_F(MonsterSync, MonstersCanDieWhileTheirStageStarts) {
    StartStage(kNormal, {{0, 0, 20}});
    auto& manager = Manager::Instance();
    // While paused, game time stands still, so the stage change and the death are both in before
    // the next update.
    manager.SetPause(true);
    EXPECT_EQ(manager.StageChange(1), Manager::kSuccess);
    ReceivePush("SYNC_MONSTER_DIE", R"({"UID":1000,"DropItemUID":0,"MDC":1})");
    manager.SetPause(false);
    Run(4.5);
    EXPECT_FALSE(manager.GetLiveNpc(kMonsterUid)) << "a monster is left that nobody can kill";
    stage.TakeLog();  // the test has no HUD
}

// A monster can die at a different position on each client, so the server says where its box lies.
TEST_F(MonsterSync, DroppedItemsLieAtTheSamePositionForAllPlayers) {
    struct {
        std::string fields;  // JSON fields of SYNC_MONSTER_DIE
        glm::vec3 boxPosition;
    } const cases[] = {{R"("DP":{"x":5,"y":0,"z":3})", {5, 0, 3}},
                       {R"("DP":{"x":5,"y":0,"z":53})", {5, 0, 49}},  // players couldn't reach it at 53
                       {R"("MDC":1)", {0, 0, 0}}};                    // no position: where the monster died
    for (const auto& [fields, boxPosition] : cases) {
        SCOPED_TRACE(fields);
        StartStage(kNormal, {{0, 0, 45}});
        std::vector<glm::vec3> boxes;
        // The callback refers to the `boxes` of this pass, so it has to be replaced before they go
        // out of scope.
        Manager::Instance().onCreateFieldItem = [&](int, int, const glm::vec3& position) {
            boxes.push_back(position);
        };
        ReceivePush("SYNC_MONSTER_DIE", R"({"UID":1000,"DropItemUID":1002,)" + fields + "}");
        // Stops the test here if there is no box, since the next line reads the first one.
        ASSERT_EQ(boxes.size(), 1);
        EXPECT_LT(glm::distance(boxes[0], boxPosition), 1);
        RemoveFirstPlayer();
        Manager::Instance().onCreateFieldItem = {};
        stage.TakeLog();  // the test has no HUD
    }
}

TEST_F(MonsterSync, ReturningPlayersGetTheCurrentStateOfAllMonsters) {
    // As a follower, this client doesn't choose a target of its own, so the monster's walk comes
    // from the snapshot alone.
    SetHost(kOtherHost);
    const auto& monster = StartStage(kNormal, {{0, 0, 40}}, true);
    constexpr int kHealth = 40, kStageTime = 30;
    QivServerCommon::GameProtocol::RaidSnapshotInfo snapshot;
    snapshot.ST = kStageTime;
    // The living monsters: this one walks from z = 10 to 20, and the second one is dead.
    snapshot.ML = {{kMonsterUid, kHealth, 0, glm::vec3(0, 0, 10), glm::vec3(0, 0, 20)}};
    auto& manager = Manager::Instance();
    manager.ApplySnapshot(snapshot);
    EXPECT_NEAR(manager.StageTime(), kStageTime, 0.1);
    EXPECT_EQ(monster._hp, kHealth);
    EXPECT_FALSE(manager.GetLiveNpc(kSecondMonsterUid)) << "the dead monster came back";
    EXPECT_NEAR(monster.GetPos().z, 10, 0.1);
    Run(6);
    // Again about 2 units short of the destination, here z = 20. The 10 units take 2.5 of the 6
    // seconds at speed 4.
    EXPECT_NEAR(monster.GetPos().z, 18, 0.5);
}

TEST_F(MonsterSync, MonstersExistOnlyInTheirOwnStage) {
    auto& monster = StartStage(kNormal, {{0, 0, 20}});
    auto& manager = Manager::Instance();
    EXPECT_EQ(manager.GetBossNpc(), nullptr);
    manager.SetPause(true);
    // Still waiting when the stage changes, so the order outlives the monster it is meant for.
    manager.AddSyncInfo(std::make_shared<SyncMove>(kMonsterUid, 0, glm::vec3(0), glm::vec3(0, 0, -10)));
    const float pausedAt = manager._gameFrame;
    Run(1);
    EXPECT_EQ(manager._gameFrame, pausedAt);
    EXPECT_EQ(manager.StageChange(7), Manager::kNoSuchStage);
    EXPECT_EQ(manager.StageChange(2), Manager::kSuccess);
    manager.SetPause(false);
    Run(1);
    // The second stage is set up without monsters, so whatever is in the list would be left over
    // from the first.
    EXPECT_TRUE(manager.GetLiveNpcList().empty());
    EXPECT_FALSE(monster._navMeshAgent);
    EXPECT_EQ(manager.StageChange(1), Manager::kSuccess);
    Run(0.1);
    EXPECT_TRUE(manager.GetLiveNpc(kMonsterUid));
}

}  // namespace
