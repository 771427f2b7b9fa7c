// The training match, in which bots play and AIBotLocalServer takes the place of the game server.
#include "client/ai/bots/ai_bot_controller.h"
#include "client/ai/bots/ai_bot_players.h"
#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/data/qiv_data_loader.h"
#include "client/data/tables/game_data.h"
#include "client/items/events/reward_manager.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/match/game_interwork.h"
#include "client/match/game_mode_adapter.h"
#include "client/match/game_mode_ai_td.h"
#include "client/match/qiv_scene_manager.h"
#include "client/net/manager.h"
#include "client/net/protocol/action_protocol.h"
#include "client/net/protocol/round_protocol.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "client/world/map/qiv_world.h"
#include "engine/navigation/navigation.h"
#include "engine/physics/collider.h"
#include "tests/client/match_fixtures.h"

using namespace engine;
using QivData::GameData;

namespace {

constexpr int kFragGrenade = 8;  // item id

// Character indices. Ann is the local player, and Ben her teammate. The others are their enemies.
enum : int { Ann, Ben, Enemy1, Enemy2 };

// A training match with four players who stand still. The tests shoot for them.
struct Training : MatchTest {
    // A component of the client's object, which owns it. The tests call it directly where a
    // player's shot would.
    Ref<AIBotLocalServer> server;

    // The order matters: the tables come first, because WeaponButeManager::Initialize() reads
    // them, and the match comes before the server, which is initialized with it. The players enter
    // last.
    Training() {
        GameData::SetItemInfoTable(R"([{"ID":5,"LinkID":110000005},{"ID":8,"LinkID":110000008}])");
        // The items point to these weapons by LinkID. A rifle bullet takes 50 health points, and a
        // hit on the head counts twice. With 100 points, one shot in the head kills and one in the
        // body doesn't.
        GameData::SetWeaponInfo(
            R"([{"ID":110000005,"Class":3,"AmmoDamage":50,"SimpleDamageRatioPerNode":"2,1,1,1,1,1,1"},
                {"ID":110000008,"Class":6,"AmmoDamage":100,"Range":10}])");
        WeaponButeManager::Initialize();
        Define::CreateQivDataLoader(eDataLoaderType::Predownload);
        ConnectToGameServer();
        CreateMatch(ModeIndex_BotMode_TD);
        server = Define::QivClient()->Owner().Get<AIBotLocalServer>();
        server->Initialize(*mode);
        for (const int index : {Ann, Ben, Enemy1, Enemy2}) {
            const std::string key = "key" + std::to_string(index);
            // Integer division: 0 and 1 form team 0 (red), 2 and 3 form team 1 (blue).
            const int team = index / 2;
            const auto player = mode->Create3rdPlayer(key, index);
            player->Init(key, index, team, 0, key, nullptr);
            player->CreateGvViewer();
            player->OnRespawn({index, 0, 0}, {1, 0, 0, 0});
            player->replicationData._hp = 100;
        }
        // Until then shots do no damage, and the tests would start with hits that have no effect.
        stage.Advance(4);  // until the protection after spawning has ended
        stage.log.clear();
    }
    const Game3rdPlayer& PlayerAt(int index) { return *mode->Get3rdPlayer(index); }
    // All four players are of this class, even Ann. The cast would give null for any other.
    Ref<AIBotGame3rdPlayer> Bot(int index) {
        return dynamic_cast<AIBotGame3rdPlayer*>(mode->Get3rdPlayer(index).Get());
    }
    // Hits a player with a rifle.
    void Shoot(int attacker, int victim, eHitBoxType hitBox) {
        // Tells the server directly who was hit and where, so neither aim nor distance nor walls
        // play a part.
        QivServerCommon::GameProtocol::FIREBULLETINFO bullet;
        bullet.hitCharIndex = static_cast<std::int16_t>(victim);
        bullet.hitNodeType = static_cast<std::int16_t>(hitBox);
        server->Fire2(attacker, kRifle, {bullet});
    }
    void HitWithGrenade(int attacker, int victim) {
        // The grenade explodes exactly where the victim stands, so the distance doesn't reduce the
        // damage.
        server->HitGrenade(Bot(attacker), Bot(victim), PlayerAt(victim).GetPos(), kFragGrenade);
    }
    // Connects the local player with Ann's character, and lets the camera follow it. The end of the match
    // needs both.
    void WatchLocalPlayer() {
        mode->GetGamePlayer()->SetMy3rdPlayer(mode->Get3rdPlayer(Ann));
        GameCameraManager::Instance().currentPlayer = Ann;
    }
};

}  // namespace

// ---- damage and scores ----

TEST_F(Training, CountsKillsAssistsAndTeamScores) {
    Shoot(Ben, Ann, eHitBoxType::Head);
    EXPECT_EQ(PlayerAt(Ann).replicationData._hp, 100) << "a bullet has hurt a teammate";
    // Leaves Ben with half of the health, so Enemy2 gets the kill below and Enemy1 the assist.
    Shoot(Enemy1, Ben, eHitBoxType::Body);
    EXPECT_LT(PlayerAt(Ben).replicationData._hp, 100);
    EXPECT_FALSE(PlayerAt(Ben).IsDead);
    Shoot(Enemy2, Ben, eHitBoxType::Head);
    EXPECT_TRUE(PlayerAt(Ben).IsDead);
    EXPECT_EQ(PlayerAt(Enemy2).replicationData._kill, 1);
    EXPECT_EQ(PlayerAt(Enemy2).replicationData._score, 300);
    EXPECT_EQ(PlayerAt(Enemy1).replicationData._assist, 1);
    EXPECT_EQ(PlayerAt(Enemy1).replicationData._score, 100);
    EXPECT_EQ(PlayerAt(Ben).replicationData._death, 1);
    EXPECT_EQ(mode->RedTeamScore, 0);
    EXPECT_EQ(mode->BlueTeamScore, 1);

    // Ben lies dead at this moment, so the hit must change neither the score nor the counts.
    Shoot(Enemy1, Ben, eHitBoxType::Head);
    EXPECT_EQ(mode->BlueTeamScore, 1) << "a dead player was killed again";
    stage.Advance(2.1);
    EXPECT_FALSE(PlayerAt(Ben).IsDead) << "no respawn after two seconds";
    // The shot comes about 0.1 seconds after the respawn, well within the protection.
    Shoot(Enemy1, Ben, eHitBoxType::Head);
    EXPECT_EQ(PlayerAt(Ben).replicationData._hp, 100) << "no protection after the respawn";
}

TEST_F(Training, GrenadesHurtTeammatesLessThanEnemies) {
    HitWithGrenade(Ann, Ben);
    // A teammate loses 20 points instead of 100.
    EXPECT_EQ(PlayerAt(Ben).replicationData._hp, 80);
    // With the first grenade these make 5 x 20 = 100, just enough to kill.
    for (int grenade = 0; grenade < 4; ++grenade) HitWithGrenade(Ann, Ben);
    EXPECT_TRUE(PlayerAt(Ben).IsDead);
    EXPECT_EQ(PlayerAt(Ann).replicationData._kill, 0) << "killing a teammate counts as a kill";
    // An enemy takes the full 100, so a single grenade is enough.
    HitWithGrenade(Ann, Enemy1);
    EXPECT_TRUE(PlayerAt(Enemy1).IsDead);
    EXPECT_EQ(PlayerAt(Ann).replicationData._kill, 1);
    // Ann hurts herself before an enemy kills her. Whoever hurt the victim earlier gets an assist,
    // except the victim.
    HitWithGrenade(Ann, Ann);
    Shoot(Enemy2, Ann, eHitBoxType::Head);
    EXPECT_TRUE(PlayerAt(Ann).IsDead);
    EXPECT_EQ(PlayerAt(Ann).replicationData._assist, 0) << "hurting oneself counts as an assist";
}

TEST_F(Training, ASuicideCountsForTheOtherTeam) {
    mode->SendSuicide();
    EXPECT_TRUE(PlayerAt(Ann).IsDead);
    EXPECT_EQ(PlayerAt(Ann).replicationData._kill, 0);
    // Nobody gets the kill, but the point goes to blue, because Ann is red.
    EXPECT_EQ(mode->BlueTeamScore, 1);
}

// ---- the end of the match ----

TEST_F(Training, EndsEvenIfTheGameServerDoesNotAnswer) {
    WatchLocalPlayer();
    // The first kill decides the match.
    server->GoalKill = 1;
    Shoot(Enemy1, Ben, eHitBoxType::Head);
    // The match is over already, so this point must not count.
    Shoot(Enemy2, Ann, eHitBoxType::Head);
    EXPECT_EQ(mode->BlueTeamScore, 1) << "a kill after the end of the match was counted";
    EXPECT_FALSE(stage.ui.isInputBlocked);
    // Longer than the two seconds until a respawn, so Ben would be alive again if respawns went
    // on. No answer was prepared for the server, and the result has to appear without one.
    stage.Advance(6);
    // Stops the test if there is no result, because the next line dereferences it.
    ASSERT_TRUE(GameMode::sync_game_end());
    EXPECT_EQ(GameMode::sync_game_end()->ugrl.size(), 4u);
    EXPECT_TRUE(PlayerAt(Ben).IsDead) << "a respawn after the end of the match";
}

TEST_F(Training, SendsNothingToTheGameServer) {
    mode->GetGamePlayer()->SetMy3rdPlayer(mode->Get3rdPlayer(Ann));
    // Drops what was sent while the match was set up.
    servers.requests.clear();
    Game_Interwork::update_START_BATTLE_ENGAGEMENT();
    mode->SendVelocityRotation({}, {}, {1, 0, 0, 0});
    // The text after << is evaluated only if the expectation fails, so front() isn't called on an
    // empty list.
    EXPECT_TRUE(servers.requests.empty()) << servers.requests.front().method;
    // The silence must end with the training. The same kind of report has to go out again once the
    // match has been left.
    mode->ExitWorld();
    Game_Interwork::update_EXIT_WORLD();
    EXPECT_EQ(CountRequests("UPDATE_EXIT_WORLD"), 1) << "after the training, leaving a match isn't reported";
}

TEST_F(Training, LeavingWhileModelsLoadIsSafe) {
    // The model is still being loaded when the match ends, and the loader reports it afterwards.
    // By then the list of awaited models no longer belongs to a running match.
    mode->AddCreatingModelList("key1", kRifle);
    mode->ExitWorld();
    EXPECT_NO_THROW(mode->RemoveCreatingList("key1", kRifle));
}

TEST_F(Training, RewardsAreKeptWhenLeavingBeforeTheResult) {
    servers.answers["FUNC_ANS_TRAINING_GAME_END"] =
        R"({"RS":0,"TotalExp":29,"TotalGold":5081,"ISLVUP":true})";
    WatchLocalPlayer();
    server->GoalKill = 1;
    Shoot(Enemy1, Ben, eHitBoxType::Head);
    // Comes right after the deciding kill, before the result could be shown. The answer with the
    // rewards then arrives when its match is already gone.
    CreateMatch(ModeIndex_TeamDeath);  // replaces the training match
    stage.RunFrames(2);
    // The answer holds the new total, not the gain.
    EXPECT_EQ(MyInfo::Instance().CurExp, 29);
    EXPECT_TRUE(RewardManager::Instance().isLevelUpReward);
}

// ---- bots ----

namespace {

// The time step for Update(). PlayAndMeasureDistance() counts its seconds in the same steps.
constexpr float kFrameTime = 0.02f;  // seconds

// Ben and Enemy1 are each other's enemies on a square of open ground, with a way point in the middle. A
// player only moves as a bot after CreateModel().
struct BotCombat : Training {
    // Builds the least that a bot needs: ground to walk on, a floor to stand on, a way point to
    // head for and an enemy. The ground is a square of 60 x 60 m made of two triangles.
    BotCombat() {
        constexpr float kHalfSize = 30;
        Create("ground")->Add<NavGround>()->mesh = NavMesh::Build({{-kHalfSize, 0, -kHalfSize},
                                                                   {-kHalfSize, 0, kHalfSize},
                                                                   {kHalfSize, 0, kHalfSize},
                                                                   {kHalfSize, 0, -kHalfSize}},
                                                                  {0, 1, 2, 0, 2, 3}, {});
        // Without a floor below the spawn point, players who respawn would stay where they were.
        const auto floor = Create("floor");
        floor->layer = stage.world.layers.IndexOf("WorldModel");
        // The box is 1 m high, so its top lies at height 0, level with the ground on which the
        // bots find their way.
        floor->SetPosition({0, -0.5f, 0});
        floor->Add<BoxCollider>()->size = {2 * kHalfSize, 1, 2 * kHalfSize};
        stage.RunFrames(1);
        const auto world = Create("world")->Add<QivWorld>();
        const auto wayPoint = Create("middle")->Add<StrategicPoint>();
        // Both teams head for the same point, so the bots meet in the middle.
        world->aiBot.RedMoveStartTarget = world->aiBot.BlueMoveStartTarget = {wayPoint};
        Define::QivClient()->QivSceneManager().qivWorld = world;
        // Has to be entered for both sides, or one bot would not know the other as an enemy.
        Bot(Ben)->AddEnemyPlayer(Bot(Enemy1));
        Bot(Enemy1)->AddEnemyPlayer(Bot(Ben));
    }
    void SpawnWithRifle(int index, const glm::vec3& position) {
        Bot(index)->ChangeWeapon(kRifle);
        // Kept for later respawns too, so the player comes back to the same place.
        Bot(index)->mySpawnPos = position;
        Bot(index)->OnRespawn(position, {1, 0, 0, 0});
    }
    // Lets Ben and Enemy1 play until one of them dies or the time is over. Returns how near they came.
    float PlayAndMeasureDistance(double maxSeconds) {
        // More than any distance on the square, whose diagonal is about 85 m.
        float minDistance = 99;
        // Each death gives a point to one of the teams, so a sum of 0 means that both are still
        // alive.
        for (double time = 0; time < maxSeconds && mode->RedTeamScore + mode->BlueTeamScore == 0;
             time += 0.02) {
            stage.RunFrames(1);
            // The bots are updated by hand after each frame. One without a model just stays where
            // it is.
            for (const int index : {Ben, Enemy1}) Bot(index)->Update(kFrameTime);
            minDistance =
                std::min(minDistance, glm::distance(PlayerAt(Ben).GetPos(), PlayerAt(Enemy1).GetPos()));
        }
        return minDistance;
    }
    void AddWall(const glm::vec3& position, const glm::vec3& size) {
        const auto wall = Create("wall");
        wall->layer = stage.world.layers.IndexOf("WorldModel");
        wall->SetPosition(position);
        wall->Add<BoxCollider>()->size = size;
    }
};

}  // namespace

TEST_F(BotCombat, BotsFindEachOtherAndFight) {
    for (const int index : {Ben, Enemy1}) {
        Bot(index)->CreateModel(false);
        SpawnWithRifle(index, {0, 0, index == Ben ? -25 : 25});
    }
    // Only CreateModel() gives a player a controller. Ann must not join in and spoil the
    // measurement.
    ASSERT_FALSE(Bot(Ann)->AIController);
    // They start 50 m apart, so they have to cover at least half of the way.
    EXPECT_LT(PlayAndMeasureDistance(90), 25) << "the bots don't approach each other";
    EXPECT_GE(mode->RedTeamScore + mode->BlueTeamScore, 1) << "no bot has killed the other";
}

// A bot may still see an enemy in the frame in which it dies.
TEST_F(BotCombat, DeadBotsStopUntilTheyRespawn) {
    Bot(Enemy1)->CreateModel(false);
    SpawnWithRifle(Enemy1, {0, 0, 25});
    // Asks for movement, lets the bot think once and tells whether it obeyed. The state is
    // requested each time because a dead bot must refuse it.
    const auto canMove = [this] {
        Bot(Enemy1)->AIController->ChangeState(eAIBotState::Move);
        Bot(Enemy1)->Update(kFrameTime);
        return Bot(Enemy1)->AIController->IsMoving();
    };
    // Waits for the end of the protection, or the shot below would not kill.
    stage.Advance(4);
    EXPECT_TRUE(canMove());
    Shoot(Ann, Enemy1, eHitBoxType::Head);
    EXPECT_FALSE(canMove());
    stage.Advance(2.1);
    EXPECT_TRUE(canMove()) << "the bot stands still after its respawn";
}

TEST_F(BotCombat, BotsFinishClimbingBeforeTheyAttack) {
    // Two levels, 6 m apart, with a ladder between them.
    World::current->Find<NavGround>()->mesh = NavMesh::Build(
        {{-9, 0, -30}, {-9, 0, 0}, {9, 0, 0}, {9, 0, -30}, {-9, 6, 4}, {-9, 6, 30}, {9, 6, 30}, {9, 6, 4}},
        {0, 1, 2, 0, 2, 3, 4, 5, 6, 4, 6, 7}, {});
    const auto ladderFoot = Create("foot"), ladderTop = Create("top");
    ladderFoot->SetPosition({0, 0, -1}), ladderTop->SetPosition({0, 6, 5});
    ladderFoot->Add<NavLink>()->end = ladderTop;
    // The way point moves to the upper level, so the bot can reach it only by the ladder.
    World::current->Find<StrategicPoint>()->Owner().SetPosition({0, 6, 25});
    const auto bot = Bot(Ben);
    bot->CreateModel(false);
    bot->enemyPlayerList.clear();  // or the bot may attack before it reaches the ladder
    SpawnWithRifle(Ben, {0, 0, -10});
    // Compares the positions before and after a whole frame, which includes the bot's own update.
    // The result is in metres per second.
    const auto runFrameAndMeasureSpeed = [&] {
        const glm::vec3 positionBefore = bot->GetPos();
        stage.RunFrames(1);
        bot->Update(kFrameTime);
        return glm::distance(bot->GetPos(), positionBefore) / kFrameTime;
    };
    // Stops when the bot has climbed about a third of the ladder, or after 20 seconds if it never
    // gets there.
    for (int frame = 0; frame < 1000 && bot->GetPos().y < 2; ++frame) runFrameAndMeasureSpeed();
    // An attack would normally make the bot stop. Here it has to climb to the top first.
    bot->AIController->ChangeState(eAIBotState::Attack);
    float maxSpeed = 0;
    for (int frame = 0; frame < 100 && bot->AIController->IsMoving(); ++frame)
        maxSpeed = std::max(maxSpeed, runFrameAndMeasureSpeed());
    EXPECT_FALSE(bot->AIController->IsMoving());
    EXPECT_NEAR(bot->GetPos().y, 6, 0.3f);
    // Skipping the remaining 4 m in one frame would give 4 / 0.02 = 200 m/s.
    EXPECT_LT(maxSpeed, 9) << "the bot jumped to the top of the ladder";
}

TEST_F(BotCombat, BotsSearchForHiddenEnemies) {
    Bot(Ben)->CreateModel(false);
    SpawnWithRifle(Ben, {0, 0, -25});
    SpawnWithRifle(Enemy1, {27, 0, 27});  // stands still, out of sight of the only way point
    // Enemy1 is about 38 m from the way point, so walking there isn't enough to come this near.
    // The bot has to go on searching.
    EXPECT_LT(PlayAndMeasureDistance(60), 25);
}

TEST_F(BotCombat, BotsDoNotSeeThroughWalls) {
    Bot(Ben)->CreateModel(false);
    SpawnWithRifle(Ben, {0, 0, -10}), SpawnWithRifle(Enemy1, {0, 0, 10});
    const auto canSeeEnemy = [this] { return Bot(Ben)->AIController->CanAttackTaget(Bot(Enemy1)); };
    EXPECT_TRUE(canSeeEnemy());
    // Stands across the line between the two, 10 m wide and reaching 10 m above the ground, so
    // there is no view past it.
    AddWall({0, 0, 0}, {10, 20, 1});
    // The new collider needs a frame before it can block the view.
    stage.RunFrames(1);
    EXPECT_FALSE(canSeeEnemy());
}

TEST_F(BotCombat, PlayersDoNotLookAtAWallAfterSpawning) {
    AddWall({15, 5, 2}, {40, 10, 1});  // beside the spawn point, parallel to the path to the fight
    const auto world = Define::QivClient()->QivSceneManager().qivWorld;
    // Both teams look at the same object, so setting its position once is enough.
    world->SpawnLookTeamA = world->SpawnLookTeamB = Create("fight");
    world->SpawnLookTeamA->SetPosition({25, 0, 0});
    stage.RunFrames(1);
    mode->OnRecevieSetRespawn(Ben, {0, 0, 0}, 0);
    const glm::vec3 viewDirection = PlayerAt(Ben).Gv_LookRot() * glm::vec3(0, 0, 1);
    // The straight line to the fight runs along the wall, with z = 0. The wall is on the positive
    // side, 1.5 m away, so the player has to turn at least 11 degrees to the other side, but less
    // than 60 degrees away from the fight.
    EXPECT_LT(viewDirection.z, -0.2f) << "the wall covers half of the view";
    EXPECT_GT(viewDirection.x, 0.5f) << "the player doesn't look towards the fight";
}
