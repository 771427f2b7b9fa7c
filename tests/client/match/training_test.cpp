// The rules of the training room, which no server looks after.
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

constexpr int kFrag = 8;
enum { Ann, Ben, Red1, Red2 };  // two a team

struct Training : MatchTest {
    Ref<AIBotLocalServer> server;

    Training() {
        GameData::SetItemInfoTable(R"([{"ID":5,"LinkID":110000005},{"ID":8,"LinkID":110000008}])");
        GameData::SetWeaponInfo(
            R"([{"ID":110000005,"Class":3,"AmmoDamage":50,"SimpleDamageRatioPerNode":"2,1,1,1,1,1,1"},
                {"ID":110000008,"Class":6,"AmmoDamage":100,"Range":10}])");
        WeaponButeManager::Initialize();
        Define::CreateQivDataLoader(eDataLoaderType::Predownload);
        ConnectToGameServer();
        CreateMatch(ModeIndex_BotMode_TD);  // the local player is Ann, and has no bot's mind
        server = Define::QivClient()->Owner().Get<AIBotLocalServer>();
        server->Initialize(*mode);
        for (const int index : {Ann, Ben, Red1, Red2}) {
            const std::string key = "key" + std::to_string(index);
            const auto player = mode->Create3rdPlayer(key, index);
            player->Init(key, index, index / 2, 0, key, nullptr);
            player->CreateGvViewer();
            player->OnRespawn({index, 0, 0}, {1, 0, 0, 0});
            player->replicationData._hp = 100;
        }
        stage.Advance(4);  // nothing hurts who has just come
        stage.log.clear();
    }
    const Game3rdPlayer& PlayerAt(int index) { return *mode->Get3rdPlayer(index); }
    void Shoot(int from, int at, eHitBoxType node) {
        QivServerCommon::GameProtocol::FIREBULLETINFO bullet;
        bullet.hitCharIndex = static_cast<std::int16_t>(at);
        bullet.hitNodeType = static_cast<std::int16_t>(node);
        server->Fire2(from, kRifle, {bullet});
    }
};

}  // namespace

TEST_F(Training, CountsKillsHelpAndTeams) {
    Shoot(Ben, Ann, eHitBoxType::Head);
    EXPECT_EQ(PlayerAt(Ann).replicationData._hp, 100) << "bullets spare one's own team";
    Shoot(Red1, Ben, eHitBoxType::Body);
    EXPECT_LT(PlayerAt(Ben).replicationData._hp, 100);
    EXPECT_FALSE(PlayerAt(Ben).IsDead);
    Shoot(Red2, Ben, eHitBoxType::Head);
    EXPECT_TRUE(PlayerAt(Ben).IsDead);
    EXPECT_EQ(PlayerAt(Red2).replicationData._kill, 1);
    EXPECT_EQ(PlayerAt(Red2).replicationData._score, 300);
    EXPECT_EQ(PlayerAt(Red1).replicationData._assist, 1);
    EXPECT_EQ(PlayerAt(Red1).replicationData._score, 100);
    EXPECT_EQ(PlayerAt(Ben).replicationData._death, 1);
    EXPECT_EQ(mode->RedTeamScore, 0);
    EXPECT_EQ(mode->BlueTeamScore, 1);

    Shoot(Red1, Ben, eHitBoxType::Head);
    EXPECT_EQ(mode->BlueTeamScore, 1) << "the dead can't die again";
    stage.Advance(2.1);
    EXPECT_FALSE(PlayerAt(Ben).IsDead) << "back after two seconds";
    Shoot(Red1, Ben, eHitBoxType::Head);
    EXPECT_EQ(PlayerAt(Ben).replicationData._hp, 100) << "and safe at first";
}

TEST_F(Training, GrenadesHurtOnesOwnTeamALittle) {
    const auto bot = [this](int index) {
        return dynamic_cast<AIBotGame3rdPlayer*>(mode->Get3rdPlayer(index).Get());
    };
    server->HitGrenade(bot(Ann), bot(Ben), PlayerAt(Ben).GetPos(), kFrag);
    EXPECT_EQ(PlayerAt(Ben).replicationData._hp, 80);
    for (int more = 0; more < 4; ++more)
        server->HitGrenade(bot(Ann), bot(Ben), PlayerAt(Ben).GetPos(), kFrag);
    EXPECT_TRUE(PlayerAt(Ben).IsDead);
    EXPECT_EQ(PlayerAt(Ann).replicationData._kill, 0) << "that is no feat";
    server->HitGrenade(bot(Ann), bot(Red1), PlayerAt(Red1).GetPos(), kFrag);
    EXPECT_TRUE(PlayerAt(Red1).IsDead);
    EXPECT_EQ(PlayerAt(Ann).replicationData._kill, 1);
    server->HitGrenade(bot(Ann), bot(Ann), PlayerAt(Ann).GetPos(), kFrag);
    Shoot(Red2, Ann, eHitBoxType::Head);
    EXPECT_TRUE(PlayerAt(Ann).IsDead);
    EXPECT_EQ(PlayerAt(Ann).replicationData._assist, 0) << "nobody helps to kill himself";
}

TEST_F(Training, AFallCountsForTheOtherTeamOnly) {
    mode->SendSuicide();
    EXPECT_TRUE(PlayerAt(Ann).IsDead);
    EXPECT_EQ(PlayerAt(Ann).replicationData._kill, 0);
    EXPECT_EQ(mode->BlueTeamScore, 1);
}

TEST_F(Training, EndsInTimeThoughItsServerIsSilent) {
    mode->GetGamePlayer()->SetMy3rdPlayer(mode->Get3rdPlayer(Ann));
    GameCameraManager::Instance().currentPlayer = Ann;
    server->GoalKill = 1;
    Shoot(Red1, Ben, eHitBoxType::Head);
    Shoot(Red2, Ann, eHitBoxType::Head);
    EXPECT_EQ(mode->BlueTeamScore, 1) << "nobody fights on";
    EXPECT_FALSE(stage.ui.isBlocked);
    stage.Advance(6);
    ASSERT_TRUE(GameMode::sync_game_end());
    EXPECT_EQ(GameMode::sync_game_end()->ugrl.size(), 4u);
    EXPECT_TRUE(PlayerAt(Ben).IsDead) << "nobody comes back for the result";
}

TEST_F(Training, IsNoNewsForTheServers) {
    mode->GetGamePlayer()->SetMy3rdPlayer(mode->Get3rdPlayer(Ann));
    servers.requests.clear();
    Game_Interwork::update_START_BATTLE_ENGAGEMENT();
    mode->SendVelocityRotation({}, {}, {1, 0, 0, 0});
    EXPECT_TRUE(servers.requests.empty()) << servers.requests.front().method;
    mode->ExitWorld();
    Game_Interwork::update_EXIT_WORLD();
    EXPECT_EQ(CountRequests("UPDATE_EXIT_WORLD"), 1) << "of another match, that waits for him";
}

// His session may end just then.
TEST_F(Training, WhoLeavesWaitsForNobodysFigure) {
    mode->AddCreatingModelList("key1", kRifle);
    mode->ExitWorld();
    EXPECT_NO_THROW(mode->RemoveCreatingList("key1", kRifle));
}

TEST_F(Training, BelongsToWhoeverLeavesBeforeItsResult) {
    servers.answers["FUNC_ANS_TRAINING_GAME_END"] =
        R"({"RS":0,"TotalExp":29,"TotalGold":5081,"ISLVUP":true})";
    mode->GetGamePlayer()->SetMy3rdPlayer(mode->Get3rdPlayer(Ann));
    GameCameraManager::Instance().currentPlayer = Ann;
    server->GoalKill = 1;
    Shoot(Red1, Ben, eHitBoxType::Head);
    CreateMatch(ModeIndex_TeamDeath);
    stage.RunFrames(2);
    EXPECT_EQ(MyInfo::Instance().CurExp, 29);
    EXPECT_TRUE(RewardManager::Instance().isLevelUpReward);
}

struct BotCombat : Training {
    BotCombat() {
        constexpr float kHalf = 30;
        Create("ground")->Add<NavGround>()->mesh =
            NavMesh::Build({{-kHalf, 0, -kHalf}, {-kHalf, 0, kHalf}, {kHalf, 0, kHalf}, {kHalf, 0, -kHalf}},
                           {0, 1, 2, 0, 2, 3}, {});
        const auto floor = Create("floor");  // who comes back where there is none stays where he was
        floor->layer = stage.world.layers.IndexOf("WorldModel");
        floor->SetPosition({0, -0.5f, 0});
        floor->Add<BoxCollider>()->size = {2 * kHalf, 1, 2 * kHalf};
        stage.RunFrames(1);
        const auto world = Create("world")->Add<QivWorld>();
        const auto middle = Create("middle")->Add<StrategicPoint>();
        world->aiBot.RedMoveStartTarget = world->aiBot.BlueMoveStartTarget = {middle};
        Define::QivClient()->QivSceneManager().qivWorld = world;
        Bot(Ben)->AddEnemyPlayer(Bot(Red1));
        Bot(Red1)->AddEnemyPlayer(Bot(Ben));
    }
    Ref<AIBotGame3rdPlayer> Bot(int index) {
        return dynamic_cast<AIBotGame3rdPlayer*>(mode->Get3rdPlayer(index).Get());
    }
    void Begin(int index, const glm::vec3& place) {
        Bot(index)->ChangeWeapon(kRifle);
        Bot(index)->mySpawnPos = place;
        Bot(index)->OnRespawn(place, {1, 0, 0, 0});
    }
    float LeastDistance(double seconds) {  // until one of them dies
        float least = 99;
        for (double passed = 0; passed < seconds && mode->RedTeamScore + mode->BlueTeamScore == 0;
             passed += 0.02) {
            stage.RunFrames(1);
            for (const int index : {Ben, Red1}) Bot(index)->Update(0.02f);
            least = std::min(least, glm::distance(PlayerAt(Ben).GetPos(), PlayerAt(Red1).GetPos()));
        }
        return least;
    }
};

// They walk the way points until they see somebody of the other team, and fight him.
TEST_F(BotCombat, BotsSeekAndFight) {
    for (const int index : {Ben, Red1}) {
        Bot(index)->CreateModel(false);
        Begin(index, {0, 0, index == Ben ? -25 : 25});
    }
    ASSERT_FALSE(Bot(Ann)->AIController);
    EXPECT_LT(LeastDistance(90), 25) << "they meet";
    EXPECT_GE(mode->RedTeamScore + mode->BlueTeamScore, 1) << "one falls, or both at once";
}

// He may still see somebody in the frame in which he falls.
TEST_F(BotCombat, ABotThatHasFallenIsDoneWithItsFight) {
    Bot(Red1)->CreateModel(false);
    Begin(Red1, {0, 0, 25});
    const auto goesOn = [this] {
        Bot(Red1)->AIController->ChangeState(eAIBotState::Move);
        Bot(Red1)->Update(0.02f);
        return Bot(Red1)->AIController->IsMoving();
    };
    stage.Advance(4);
    EXPECT_TRUE(goesOn());
    Shoot(Ann, Red1, eHitBoxType::Head);
    EXPECT_FALSE(goesOn());
    stage.Advance(2.1);
    EXPECT_TRUE(goesOn()) << "he is back";
}

TEST_F(BotCombat, ABotFightsOnceItIsOffItsLadder) {
    World::current->Find<NavGround>()->mesh = NavMesh::Build(
        {{-9, 0, -30}, {-9, 0, 0}, {9, 0, 0}, {9, 0, -30}, {-9, 6, 4}, {-9, 6, 30}, {9, 6, 30}, {9, 6, 4}},
        {0, 1, 2, 0, 2, 3, 4, 5, 6, 4, 6, 7}, {});
    const auto foot = Create("foot"), top = Create("top");
    foot->SetPosition({0, 0, -1}), top->SetPosition({0, 6, 5});
    foot->Add<NavLink>()->end = top;
    World::current->Find<StrategicPoint>()->Owner().SetPosition({0, 6, 25});
    const auto bot = Bot(Ben);
    bot->CreateModel(false);
    bot->enemyPlayerList.clear();  // or it may fight before it gets there
    Begin(Ben, {0, 0, -10});
    const auto goOn = [&] {
        const glm::vec3 before = bot->GetPos();
        stage.RunFrames(1);
        bot->Update(0.02f);
        return glm::distance(bot->GetPos(), before) / 0.02f;
    };
    for (int frame = 0; frame < 1000 && bot->GetPos().y < 2; ++frame) goOn();
    bot->AIController->ChangeState(eAIBotState::Attack);
    float fastest = 0;
    for (int frame = 0; frame < 100 && bot->AIController->IsMoving(); ++frame)
        fastest = std::max(fastest, goOn());
    EXPECT_FALSE(bot->AIController->IsMoving());
    EXPECT_NEAR(bot->GetPos().y, 6, 0.3f);
    EXPECT_LT(fastest, 9) << "nothing flings it there";
}

TEST_F(BotCombat, WhoHidesIsHunted) {
    Bot(Ben)->CreateModel(false);
    Begin(Ben, {0, 0, -25});
    Begin(Red1, {27, 0, 27});  // out of sight of the only way point; he has no mind and stays there
    EXPECT_LT(LeastDistance(60), 25);
}

TEST_F(BotCombat, ABotSeesNobodyThroughAWall) {
    Bot(Ben)->CreateModel(false);
    Begin(Ben, {0, 0, -10}), Begin(Red1, {0, 0, 10});
    const auto sees = [this] { return Bot(Ben)->AIController->CanAttackTaget(Bot(Red1)); };
    EXPECT_TRUE(sees());
    const auto wall = Create("wall");
    wall->layer = stage.world.layers.IndexOf("WorldModel");
    wall->Add<BoxCollider>()->size = {10, 20, 1};
    stage.RunFrames(1);
    EXPECT_FALSE(sees());
}

TEST_F(BotCombat, WhoAppearsBesideAWallHasItNotOverHalfOfHisView) {
    const auto wall = Create("wall");
    wall->layer = stage.world.layers.IndexOf("WorldModel");
    wall->SetPosition({15, 5, 2});
    wall->Add<BoxCollider>()->size = {40, 10, 1};  // runs along the way to the fight
    const auto world = Define::QivClient()->QivSceneManager().qivWorld;
    world->SpawnLookTeamA = world->SpawnLookTeamB = Create("fight");
    world->SpawnLookTeamA->SetPosition({25, 0, 0});
    stage.RunFrames(1);
    mode->OnRecevieSetRespawn(Ben, {0, 0, 0}, 0);
    const glm::vec3 looks = PlayerAt(Ben).Gv_LookRot() * glm::vec3(0, 0, 1);
    EXPECT_LT(looks.z, -0.2f) << "away from the wall";
    EXPECT_GT(looks.x, 0.5f) << "and still to the fight";
}
