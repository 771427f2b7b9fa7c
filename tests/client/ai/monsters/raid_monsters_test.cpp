// Monsters of a raid: the host's client thinks for them, a server sends its orders to all, and all carry them
// out.
#include "client/ai/monsters/display_attribute.h"
#include "client/ai/monsters/npc.h"
#include "client/ai/raid/manager.h"
#include "client/ai/raid/pve_mode.h"
#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/data/asset_bundle_manager.h"
#include "client/data/qiv_data_loader.h"
#include "client/data/tables/game_data.h"
#include "client/lobby/rooms/game_room.h"
#include "client/match/game_mode_adapter.h"
#include "client/net/game_hub.h"
#include "client/net/manager.h"
#include "client/net/protocol/joining_protocol.h"
#include "client/net/protocol/raid_protocol.h"
#include "client/player/game_player.h"
#include "client/player/qiv_physics.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/player/weapons/weapon_info.h"
#include "client/world/models/qiv_gv_model_factory.h"
#include "engine/animation/animator.h"
#include "engine/assets/bundle.h"
#include "engine/core/files.h"
#include "engine/core/random.h"
#include "engine/navigation/nav_agent.h"
#include "engine/navigation/navigation.h"
#include "engine/physics/casts.h"
#include "engine/physics/character_controller.h"
#include "engine/physics/collider.h"
#include "tests/client/match_fixtures.h"

using namespace engine;
using namespace PVE;
using QivData::GameData;
using QivServerCommon::GameProtocol::StageInfo;

namespace {

// Each value is the ID of a row in the zombie table that the constructor sets. kSlow repeats
// kDrifter's row except for Attack_rate, 0.4 instead of 1.5.
constexpr int kDrifter = 1, kProwler = 2, kHauler = 3, kTitan = 4, kSlow = 5;  // rows
// Some tests spell 1000 out inside JSON text, both in what they push and in what they look for, so
// a new value here has to be carried there too. The same goes for the 1002 below.
constexpr int kMonster = 1000, kOther = 1001;                                  // their numbers
constexpr int kFind = 1002;                                                    // what one leaves
// Begin numbers the prey from 0, so 9 stays clear of them: this client can be the host without
// being a target itself.
constexpr int kMe = 9;

// Fixture that plays host, server and prey at once. The constructor builds tables, models, ground
// and match, Begin starts a raid, and Run moves time on and carries move requests back to the
// Manager as a server would. The host is no exception here: its monsters, too, set off only when
// their move has come back. Setting hostIndex to a number other than one's own turns this client
// into one that only obeys.
struct RaidMonsters : MatchTest {
    std::shared_ptr<Bundle> bundle = std::make_shared<Bundle>("models");
    // Raw request texts, one for each victim of a blow, so the size tells how many were hit. Tests
    // clear it just before the stretch of time they judge.
    std::vector<std::string> reportedAttacks;  // as the server hears of them
    // Holds moves and state changes in the order in which they were sent. DistanceBetweenClients
    // replays them to a client that doesn't decide.
    std::vector<Sync> orders;                  // that it has passed on
    // Index of the first request that Run hasn't looked at. It is not set back between raids,
    // because servers.requests keeps growing and old requests must not be handled twice.
    std::size_t heard = 0;
    // While this is false, moves are lost for good, not delayed: Run still counts them as heard.
    // Attacks and state changes are recorded all the same.
    bool relaysOrders = true;
    // JSON objects that Begin puts into the stage's list of clear conditions, so it has to be set
    // before Begin. Left empty, it gives an empty list.
    std::string goals;  // of stage 1

    RaidMonsters() {
        Random::Instance().Seed(3);  // with others the titan may whirl where it is to walk
        // The tests' distances lean on these numbers. With a Serch_Range of 40, walkers that start
        // at the origin notice a player at 38 but not one at 45, while the titan with its 60 does.
        GameData::SetZombieTable(R"([
            {"ID":1,"ScriptName":"NormalZombieSyncObject","BundleName":"walker","HP":100,"MoveSpeed":4,"Acceleration":20,"Attack_Range":5,"Serch_Range":40,"Attack_rate":1.5},
            {"ID":2,"ScriptName":"ScoutZombieSyncObject","BundleName":"walker","HP":100,"MoveSpeed":8,"Acceleration":20,"Attack_Range":5,"Serch_Range":40,"Attack_rate":1.5},
            {"ID":3,"ScriptName":"AssaultZombieSyncObject","BundleName":"walker","HP":100,"MoveSpeed":4,"Acceleration":20,"Attack_Range":5,"Serch_Range":40,"Attack_rate":1.5},
            {"ID":4,"ScriptName":"TitanBossAi","BundleName":"titan","HP":1000,"MoveSpeed":5,"Acceleration":20,"Attack_Range":9,"Serch_Range":60,"Attack_rate":2,"isBoss":1},
            {"ID":5,"ScriptName":"NormalZombieSyncObject","BundleName":"walker","HP":100,"MoveSpeed":4,"Acceleration":20,"Attack_Range":5,"Serch_Range":40,"Attack_rate":0.4}])");
        std::string map;
        for (const auto& [model, controller] :
             {std::pair("walker", "monster_controller"), std::pair("titan", "titan_controller")}) {
            bundle->Add(controller,
                        StateMachine::Read(
                            ReadFile("content/animation/" + std::string(controller) + ".json").value()));
            // The DisplayAttribute names the child that carries the animator, and the chest is the
            // one hit box of type Body, which the rocket test looks up and moves.
            const std::string layout = R"({"DisplayAttribute": {"_Animator": "body"}, "children": [
                {"name": "body", "scale": [2.25, 2.25, 2.25], "Animator": {"controller": ")" +
                                       std::string(controller) + R"("}, "DummyAniEvent": {}, "children": [
                    {"name": "chest", "HitBox": {"type": "Body"}, "BoxCollider": {}}]}]})";
            bundle->Add(model, Template::Read(model, [&](const std::string&) { return layout; }));
            // Builds a JSON array piece by piece: the first model opens it with a bracket, the
            // second is joined with a comma, and the closing bracket follows after the loop.
            map += (map.empty() ? "[" : ",") + (R"({"Name":")" + std::string(model)) +
                   R"(","QivABData":"models"})";
        }
        GameData::SetDataInfoTable(map + "]");
        Define::CreateQivDataLoader(eDataLoaderType::Predownload);
        AssetBundles::AssetBundleManager::AddLoadedAssetBundle("models", 1, bundle);
        Define::QivGVModelFactory().Init();

        const auto ground = Create("ground")->Add<NavGround>();
        // Two triangles make a square of 100 by 100 m round the origin. As the mesh is built for a
        // radius of 1, walkable ground ends about 1 m inside the edge, near 49; the test of finds
        // relies on that.
        ground->mesh = NavMesh::Build({{-50, 0, -50}, {-50, 0, 50}, {50, 0, 50}, {50, 0, -50}},
                                      {0, 1, 2, 0, 2, 3}, {.radius = 1, .height = 4});
        const auto floor = Create("floor");
        floor->layer = stage.world.layers.IndexOf("WorldModel");
        // The box is 1 m thick, so its centre at -0.5 brings its top to height 0, level with the
        // walkable mesh.
        floor->SetPosition({0, -0.5f, 0});
        floor->Add<BoxCollider>()->size = {100, 1, 100};

        ConnectToGameServer();
        // Has to be the _mapID in the map data that Begin loads.
        GameRoom::currentRoomInfo().MI = 75;
        CreateMatch(ModeIndex_AIRaid);  // with a player who only thinks for monsters
        mode->GetGamePlayer()->EnterMyInfo(kMe, 0, "me");
        // The same number as one's own makes this client the one that decides. Tests that want a
        // mere follower overwrite it before they call Begin.
        PVEMode::_ansSYNC_STAGE_LIST_INFO().hostIndex = kMe;
    }

    // One of them at the middle of stage 1, and the players at these places.
    NormalZombieSyncObject& Begin(int kind, const std::vector<glm::vec3>& places, bool withOther = false) {
        // Points 50 and 51 are where the stage's two monsters start, as the list mil below says.
        // Point 50 has no _pos and lies at the origin, and 51 lies 3 m behind it. Each player adds
        // a point of _type 1 that bears his index.
        std::string points = R"({"_index":50,"_type":2},{"_index":51,"_type":2,"_pos":{"x":0,"y":0,"z":-3}})";
        std::vector<Ref<Game3rdPlayer>> players;
        for (const glm::vec3& place : places) {
            const int index = static_cast<int>(players.size());
            points += R"(,{"_type":1,"_vbspt":)" + std::to_string(index) + "}";
            const auto player =
                players.emplace_back(mode->Create3rdPlayer("key" + std::to_string(index), index));
            // The same key and index are needed to remove him again. A test that calls Begin
            // repeatedly removes player 0 in between, since each call creates the players anew.
            player->ukey = "key" + std::to_string(index);
            player->playerIndex = index;
            Put(index, place);
        }
        // Stage 1 gets the points and goals. Stage 2 has neither points nor monsters, so changing
        // to it must leave the list of live ones empty.
        MapTool::DataV2::MapDataManager::LoadDone(
            R"({"_dataList":[{"_mapID":75,"_stageDataList":[{"_id":1,"_stageClearCondList":[)" + goals +
            R"(],"_spawnPointDataList":[)" + points + R"(]},{"_id":2,"_stageNumber":1}]}]})");
        StageInfo first, second;
        first.ID = 1;
        // Number, row, starting point and health at the start. The health of 100 goes for each
        // kind, even for the titan, whose row says 1000.
        first.mil = {{kMonster, static_cast<std::uint8_t>(kind), 50, 100}, {kOther, kDrifter, 51, 100}};
        // mil describes both monsters every time, but only those listed in sml stand in the stage;
        // the second joins them when withOther is set.
        first.sml = {kMonster};
        first.bil = {{.UID = kFind, .ID = 1}};
        if (withOther) first.sml.push_back(kOther);
        second.ID = 2;
        Manager::Instance().Init();
        EXPECT_EQ(Manager::Instance().Setup(1, {first, second}, players), Manager::kSuccess);
        // The Manager's clock stands still while it is paused, so this has to come before the
        // first frame. That one frame lets the monster be there before it is looked up.
        Manager::Instance().SetPause(false);
        Run(0.02);
        // The cast to a reference throws if the row's script made something that isn't derived
        // from NormalZombieSyncObject. The titan passes, too, and tests that need more cast
        // further down.
        return dynamic_cast<NormalZombieSyncObject&>(*Manager::Instance().GetLiveNpc(kMonster));
    }
    void Put(int player, const glm::vec3& place) {
        // Unlike OnRecevieSetRespawn, which one test uses, this gives him no time of grace:
        // monsters may go for him at once.
        mode->Get3rdPlayer(player)->OnRespawn(place, {1, 0, 0, 0});
    }

    // Time goes on, and the server passes on to this client what it says of monsters.
    void Run(double seconds) {
        // The millisecond taken off absorbs rounding in the summed clock. Run(0.02) aims for 0.019
        // s from now, so one frame of 0.02 s is enough; without it a sum that falls a hair short
        // would cost an extra frame.
        for (double end = stage.world.clock.gameTime + seconds - 0.001; stage.world.clock.gameTime < end;) {
            stage.RunFrames(1);
            Manager::Instance().Update(0.02f);
            // Goes by index and asks for the size each time, as the list may grow while orders are
            // handed on. The continue further down still passes through the increment, so a move
            // that isn't relayed is skipped for ever.
            for (; heard < servers.requests.size(); ++heard) {
                const auto& [hub, method, text] = servers.requests[heard];
                if (method == "FUNC_UPDATE_MONSTER_ATTACK_PLAYER") reportedAttacks.push_back(text);
                if (method == "FUNC_UPDATE_MONSTER_CHANGE_STATE") {  // which its own client has obeyed
                    const auto change =
                        FromJson<QivServerCommon::GameProtocol::UPDATE_MONSTER_CHANGE_STATE>(text);
                    const auto order = std::make_shared<SyncState>(change.UID, change.State);
                    // Stamped with the present moment, so that a replay which hands over all
                    // orders at the start still has each of them obeyed in its time.
                    order->_frame = Manager::Instance()._gameFrame;
                    orders.push_back(order);
                }
                if (method != "FUNC_UPDATE_MONSTER_VELOCITY_ROTATION" || !relaysOrders) continue;
                const auto move =
                    FromJson<QivServerCommon::GameProtocol::UPDATE_MONSTER_VELOCITY_ROTATION>(text);
                // The order falls due 0.3 s after it was sent, which gives it time to reach all
                // clients. emplace_back returns the stored element, so the Manager and the record
                // share one object.
                Manager::Instance().AddSyncInfo(orders.emplace_back(std::make_shared<SyncMove>(
                    move.UID, Manager::Instance()._gameFrame + 0.3f, move.vFromPos, move.vToPos)));
            }
        }
    }
    // How far its place on the screen of the client that decides is from that on another one, which only
    // hears of it: after two seconds of its way, and what then happens on both.
    template <class Happens>
    float DistanceBetweenClients(int kind, Happens happens) {
        std::vector<glm::vec3> places;
        // The deciding pass has to come first: it fills orders, and the second pass lives on
        // nothing else.
        for (const bool decides : {true, false}) {
            PVEMode::_ansSYNC_STAGE_LIST_INFO().hostIndex = decides ? kMe : 0;
            // This local hides the member of the same name. It takes the recorded orders and
            // leaves the member list empty, so that the pass about to start records only its own.
            const auto heard = std::exchange(orders, {});
            // At 38 m the prey is just within sight of the walkers, which leaves them a long way
            // to go while the clients could drift apart.
            auto& monster = Begin(kind, {{0, 0, 38}});
            // All are handed over before time starts; their stamps, not their arrival, decide when
            // they take effect.
            for (const Sync& order : heard) Manager::Instance().AddSyncInfo(order);
            Run(2);
            happens(monster, decides);
            places.push_back(monster.GetPos());
            // Frees index 0 and its key for the Begin of the next pass, or of the caller's next
            // kind.
            mode->Remove3rdplayer(0, "key0");
        }
        return glm::distance(places[0], places[1]);
    }
    template <class Is>
    bool RunUntil(Is is, double seconds = 15) {
        // Asks before each frame and not after the last one. Since it asks once per frame, some
        // tests let the predicate do work as well: follow a maximum, or move a runner. The limit
        // is game time, not real time.
        for (const double end = stage.world.clock.gameTime + seconds; stage.world.clock.gameTime < end;
             Run(0.02))
            if (is()) return true;
        return false;
    }
    // Where the model is seen. It can differ from GetPos, which jumps to a corrected place at once
    // while the model glides after it.
    static glm::vec3 PlaceOf(const NPC& monster) { return monster._modelObj->Owner().Global().position; }
};

}  // namespace

TEST_F(RaidMonsters, OfAllKindsWalkToTheirPreyAndStrikeIt) {
    for (const int kind : {kProwler, kDrifter, kHauler}) {
        SCOPED_TRACE(kind);
        auto& monster = Begin(kind, {{0, 0, 25}});
        ASSERT_TRUE(RunUntil([&] { return monster.IsPlaying(monster.kWalk); }));
        reportedAttacks.clear();
        ASSERT_TRUE(RunUntil([&] { return !reportedAttacks.empty(); }));
        EXPECT_TRUE(monster.IsPlaying(monster.kAttack));
        EXPECT_NE(reportedAttacks[0].find(R"("UID":1000,"VI":0)"), std::string::npos) << reportedAttacks[0];
        // The Attack_Range of 5 with 0.1 to spare.
        EXPECT_LT(glm::distance(PlaceOf(monster), {0, 0, 25}), 5.1f);
        EXPECT_LT(glm::distance(PlaceOf(monster), monster.GetPos()), 0.5f) << "maps show it elsewhere";

        // He walks round it: the next blow follows him there.
        Put(0, PlaceOf(monster) + glm::vec3(0, 0, -4));
        ASSERT_TRUE(RunUntil([&] { return reportedAttacks.size() > 1; }, 6))
            << "it freezes after its first blow";
        EXPECT_LT(monster._modelObj->Owner().Global().Forward().z, -0.9f);

        mode->Get3rdPlayer(0)->IsDead = true;
        // A blow already begun may still land in these three seconds; only what comes after them
        // counts.
        Run(3);
        reportedAttacks.clear();
        Run(3);
        EXPECT_TRUE(reportedAttacks.empty());
        mode->Remove3rdplayer(0, "key0");
    }
}

TEST_F(RaidMonsters, AreHurtByARocketThatHitsThemFarAboveTheirFeet) {
    const auto& monster = Begin(kTitan, {{0, 0, 25}});
    // Lifts the hit box 6 m above the feet. The first burst is then 2 m from the chest and 6.3 m
    // from the feet, the second 6.3 m from the chest and 12.2 m from the feet. Only the first may
    // hurt.
    monster._modelObj->GetHitBox(eHitBoxType::Body)
        ->Owner()
        .SetPosition(monster.GetPos() + glm::vec3(0, 6, 0));
    WEAPONINFO rocket;
    rocket.fRange = 14;
    rocket.fAmmoDamage = 130;
    const auto hurt = [&](const glm::vec3& away) {
        return PVEMode::Current()->CheckAIBomb(kMe, rocket, monster.GetPos() + away);
    };
    EXPECT_EQ(hurt({0, 6, 2}), std::vector<std::int16_t>{kMonster});
    EXPECT_TRUE(hurt({0, 12, 2}).empty());
}

TEST_F(RaidMonsters, DoWhatTheHostHasDecidedWhereNobodyDecides) {
    PVEMode::_ansSYNC_STAGE_LIST_INFO().hostIndex = 0;
    auto& monster = Begin(kDrifter, {{0, 0, 20}});
    auto& manager = Manager::Instance();
    // Compared at the end of the orders: a client that doesn't decide must not have sent a single
    // request by then.
    const std::size_t sent = servers.requests.size();
    EXPECT_LT(PlaceOf(monster).y, -1) << "it is to rise";
    Run(1);
    EXPECT_EQ(monster._modelObj->Owner().Local().position.y, 0);
    // Its own height is put in on both sides, so this compares only x and z.
    EXPECT_EQ(PlaceOf(monster), glm::vec3(0, PlaceOf(monster).y, 0));
    // Due in 0.3 s, so after 0.2 s it must still stand and after 0.4 s it must walk.
    manager.AddSyncInfo(
        std::make_shared<SyncMove>(kMonster, manager._gameFrame + 0.3f, glm::vec3(0), glm::vec3(0, 0, 10)));
    Run(0.2);
    EXPECT_FALSE(monster.IsPlaying(monster.kWalk)) << "it isn't time";
    Run(0.2);
    EXPECT_TRUE(monster.IsPlaying(monster.kWalk));
    ASSERT_TRUE(RunUntil([&] { return monster.IsPlaying(monster.kIdle); })) << "it walks on the spot";
    // The order names z = 10, the place of the prey, and the monster halts 2 m short of it, at 8.
    EXPECT_NEAR(PlaceOf(monster).z, 8, 0.3f);
    manager.AddSyncInfo(std::make_shared<SyncState>(kMonster, 1));
    EXPECT_TRUE(RunUntil([&] { return monster.IsPlaying(monster.kAttack); }, 1.1));
    Run(2);
    EXPECT_EQ(servers.requests.size(), sent) << servers.requests.back().method;

    // It falls, lies there for a while, and hears no more orders.
    const auto model = monster._modelObj;
    monster.UpdateDead();
    // A stamp of 0 makes the order due at once, so if the dead still listened, it would get up and
    // walk.
    manager.AddSyncInfo(std::make_shared<SyncMove>(kMonster, 0, glm::vec3(0), glm::vec3(0, 0, -10)));
    Run(3.9);
    EXPECT_TRUE(monster.IsPlaying(monster.kDeath));
    // The body must not stand in anybody's way while it lies there.
    EXPECT_FALSE(model->Owner().FindInDescendants<Collider>()->IsEnabled());
    EXPECT_TRUE(manager.GetLiveNpc(kMonster));
    // At 3.9 s it is still in the list and at 4.2 s it isn't: the dead lie for about 4 s. The
    // model isn't destroyed then but sunk far below the world, which the height under -900 shows.
    Run(0.3);
    EXPECT_FALSE(manager.GetLiveNpc(kMonster));
    EXPECT_LT(model->Owner().Global().position.y, -900);
}

TEST_F(RaidMonsters, StandInTheSamePlaceOnAllScreensOnceTheirPreyHasFallen) {
    const auto preyFalls = [this](auto&, bool) {
        mode->Get3rdPlayer(0)->IsDead = true;
        Run(4);
    };
    for (const int kind : {kProwler, kDrifter, kHauler, kTitan})
        EXPECT_LT(DistanceBetweenClients(kind, preyFalls), 1) << kind;
}

TEST_F(RaidMonsters, WalkRoundAnObstacleOnTheSideThatTheirLeadersOnesTake) {
    PVEMode::_ansSYNC_STAGE_LIST_INFO().hostIndex = 0;
    const auto crate = Create("crate");
    crate->SetPosition({0, 0, 15});
    // Only an obstacle for path finding, without a collider. It spans x from -6 to 6 and z from 13
    // to 17, so from the origin both ways round are equally long.
    crate->Add<NavObstacle>()->size = {12, 4, 4};
    const auto& monster = Begin(kDrifter, {{0, 0, 45}});
    for (const float side : {-2.f, 2.f}) {
        monster._navMeshAgent->Warp({0, 0, 0});
        // The start given in the order is 2 m to one side, which makes the way round on that side
        // the shorter one. A follower that planned from its own place at the origin might take the
        // other. The product below is positive when x has the sign of side.
        Manager::Instance().AddSyncInfo(
            std::make_shared<SyncMove>(kMonster, 0, glm::vec3(side, 0, 0), glm::vec3(0, 0, 30)));
        EXPECT_TRUE(RunUntil([&] { return monster.GetPos().z > 15; }));
        EXPECT_GT(monster.GetPos().x * side, 0);
    }
}

TEST_F(RaidMonsters, CatchUpWithTheirLeadersOnesWhereSomethingHeldThemUp) {
    const auto isHeldUp = [this](auto& monster, bool decides) {
        // Only the follower is set back, to at least 10 m behind its leader. At equal speed that
        // gap would stay, so being within 4 m after 2.5 s takes real catching up.
        if (!decides) monster._navMeshAgent->Owner().SetPosition({0, 0, -10});
        Run(2.5);
    };
    for (const int kind : {kDrifter, kHauler, kTitan})
        EXPECT_LT(DistanceBetweenClients(kind, isHeldUp), 4) << kind;
}

// News of where they are may come late, and be metres away from where one sees them.
TEST_F(RaidMonsters, NeverLeapOnTheScreen) {
    PVEMode::_ansSYNC_STAGE_LIST_INFO().hostIndex = 0;
    auto& monster = Begin(kDrifter, {{0, 0, 45}});
    Run(1);
    const auto isSaidToBe = [&](float aside) {
        // The news puts the monster 6 m aside of where the logic has it. GetPos must take that
        // over within one frame, while the model may not jump.
        const glm::vec3 start = monster.GetPos() + glm::vec3(aside, 0, 0);
        Manager::Instance().AddSyncInfo(std::make_shared<SyncMove>(kMonster, 0, start, glm::vec3(0, 0, 30)));
        Run(0.02);
        EXPECT_LT(glm::distance(monster.GetPos(), start), 0.2f);
    };
    for (const float aside : {6.f, -6.f}) {
        // Taken before the news, so the first comparison in the loop also covers the frame in
        // which the news arrives.
        glm::vec3 seen = PlaceOf(monster);
        isSaidToBe(aside);
        // Three seconds, with less than 0.2 m allowed per frame of 0.02 s, which is 10 m/s. By the
        // end the model must have come back to its logical place.
        for (int frame = 0; frame < 150; ++frame, Run(0.02))
            EXPECT_LT(glm::distance(std::exchange(seen, PlaceOf(monster)), PlaceOf(monster)), 0.2f);
        EXPECT_LT(glm::distance(PlaceOf(monster), monster.GetPos()), 0.1f);
    }
    isSaidToBe(6);
    // It dies while the model is still on its way to the corrected place. From then on it must not
    // slide any further, so the comparison is exact.
    monster.ChangeState(eAiState::dead, nullptr);
    const glm::vec3 falls = PlaceOf(monster);
    Run(1);
    EXPECT_EQ(PlaceOf(monster), falls);
}

TEST_F(RaidMonsters, LieOnStairsNotInsideThem) {
    auto& monster = Begin(kDrifter, {{0, 0, 38}});
    const auto slope = Create("stairs");
    slope->layer = stage.world.layers.IndexOf("Character_Collider");
    slope->SetGlobal({monster.GetPos(), FromEuler({30, 0, 10}), glm::vec3(1)});
    slope->Add<BoxCollider>()->size = {10, 0.2f, 10};
    const glm::vec3 up(0, 1, 0);
    monster.UpdateDead();
    Run(1);
    // Compares only the up axes: which way the body points on the slope doesn't matter.
    EXPECT_LT(AngleBetween(monster._modelObj->Owner().Global().rotation * up, slope->Global().rotation * up),
              1);
}

TEST_F(RaidMonsters, GoRoundAWallToStrikeWhoStandsBehindIt) {
    const auto wall = Create("wall");
    wall->layer = stage.world.layers.IndexOf("WorldModel");
    wall->SetPosition({0, 0, 15});
    // The collider blocks blows and the obstacle makes paths lead round, so both need the same
    // size.
    wall->Add<BoxCollider>()->size = wall->Add<NavObstacle>()->size = {12, 12, 1};
    for (const int kind : {kDrifter, kHauler}) {
        const auto& monster = Begin(kind, {{4, 0, 17}});
        // Just 4 m from its prey, within the Attack_Range of 5, but with the wall in between: by
        // distance alone it could strike at once.
        monster._navMeshAgent->Warp({4, 0, 13});
        reportedAttacks.clear();
        EXPECT_TRUE(RunUntil([&] { return !reportedAttacks.empty(); }));
        // The ray runs level, 3 m above the ground, from the monster's side to the player's. The
        // wall reaches up to 6 m, so a blow struck through it would be caught.
        EXPECT_FALSE(CastRay(PlaceOf(monster) + glm::vec3(0, 3, 0), glm::vec3(4, 0, 17) - PlaceOf(monster),
                             glm::distance(PlaceOf(monster), {4, 0, 17}), 1u << wall->layer))
            << PlaceOf(monster).x << "/" << PlaceOf(monster).z;
        mode->Remove3rdplayer(0, "key0");
    }
}

TEST_F(RaidMonsters, StrikeFromWhereTheirVictimSeesThemAndStayThereUntilTheirArmHasFallen) {
    auto& manager = Manager::Instance();
    for (const int kind : {kProwler, kDrifter, kHauler}) {
        SCOPED_TRACE(kind);
        const glm::vec3 place{0, 0, 20};
        auto& monster = Begin(kind, {place});
        monster._navMeshAgent->Warp(place - glm::vec3(0, 0, 1.7f));
        // Orders the blow by hand, due now, instead of waiting until the monster decides on one.
        // Starting 1.7 m from him, it must be at StrikeRange by the moment the blow lands.
        manager.AddSyncInfo(std::make_shared<SyncAttack>(kMonster, manager._gameFrame, 0));
        reportedAttacks.clear();
        ASSERT_TRUE(RunUntil([&] { return !reportedAttacks.empty(); }, 1.2));
        const glm::vec3 landed = monster.GetPos();
        EXPECT_NEAR(glm::distance(landed, place), monster._monsterData->StrikeRange(), 0.1f);
        // Until the attack has played out it may not drift more than 0.1 m, or it would seem to
        // slide with its arm raised.
        ASSERT_TRUE(RunUntil([&] { return !monster.IsPlaying(monster.kAttack); }, 1.2));
        EXPECT_LT(glm::distance(monster.GetPos(), landed), 0.1f);
        mode->Remove3rdplayer(0, "key0");
    }
}

TEST_F(RaidMonsters, LandTheirBlowHoweverLongTheirArmIsUp) {
    auto& monster = Begin(kSlow, {{0, 0, 5}});
    EXPECT_TRUE(RunUntil([&] { return !reportedAttacks.empty(); }, 5));
    // The blow must be reported while the attack still plays; one that lands only after the
    // animation has ended doesn't count.
    EXPECT_TRUE(monster.IsPlaying(monster.kAttack));
}

TEST_F(RaidMonsters, HurtNobodyWhoStepsBackOrBehindSomethingInTime) {
    const auto wall = Create("wall");
    wall->layer = stage.world.layers.IndexOf("WorldModel");
    // No NavObstacle here: the wall stops blows but leaves the monsters' paths as they are.
    wall->Add<BoxCollider>()->size = {12, 12, 0.2f};
    for (const int kind : {kProwler, kDrifter, kHauler}) {
        SCOPED_TRACE(kind);
        const glm::vec3 place{0, 0, 20}, far{0, -50, 0};
        auto& monster = Begin(kind, {place});
        // Waits first until no attack plays and then until one does, so it returns at the start of
        // a fresh swing, not somewhere in the middle of one.
        const auto strikes = [&] {
            return RunUntil([&] { return !monster.IsPlaying(monster.kAttack); }) &&
                   RunUntil([&] { return monster.IsPlaying(monster.kAttack); });
        };
        wall->SetPosition(far);
        ASSERT_TRUE(strikes());
        reportedAttacks.clear();
        // He steps back once the arm is already up. The monster comes from the side of smaller z,
        // so larger z is away from it.
        Put(0, place + glm::vec3(0, 0, 2.5f));
        Run(0.9);
        EXPECT_TRUE(reportedAttacks.empty()) << "it strikes the air";
        ASSERT_TRUE(strikes());
        reportedAttacks.clear();
        // Puts the wall 1 m in front of him, on the side from which the monster strikes, while he
        // stays within reach.
        wall->SetPosition(mode->Get3rdPlayer(0)->GetPos() - glm::vec3(0, 0, 1));
        Run(0.9);
        EXPECT_TRUE(reportedAttacks.empty()) << "it strikes through a wall";
        wall->SetPosition(far);
        EXPECT_TRUE(RunUntil([&] { return !reportedAttacks.empty(); })) << "it doesn't come after him";
        mode->Remove3rdplayer(0, "key0");
    }
}

// All figures walk a little behind their players, one's own, too.
TEST_F(RaidMonsters, DontHurtWhomTheirLeadersFigureOnlyShowsThereStill) {
    const auto me = mode->GetGamePlayer();
    // Here one is host and prey at once: index 0 is also the figure that Begin creates. That
    // figure stands at z = 20 while the player himself is at 24, and a blow needs him, not just
    // his figure, within reach.
    me->EnterMyInfo(0, 0, "me");
    PVEMode::_ansSYNC_STAGE_LIST_INFO().hostIndex = 0;
    const glm::vec3 place{0, 0, 20};
    Begin(kDrifter, {place});
    me->Owner().SetPosition(place + glm::vec3(0, 0, 4));
    Run(15);
    EXPECT_TRUE(reportedAttacks.empty());
    me->Owner().SetPosition(place);
    EXPECT_TRUE(RunUntil([&] { return !reportedAttacks.empty(); }));
}

TEST_F(RaidMonsters, LeapUpToWhoStandsHighAndDownAgain) {
    const auto box = Create("container");
    box->layer = stage.world.layers.IndexOf("WorldModel");
    box->SetPosition({0, 2.75f, 20});
    box->Add<BoxCollider>()->size = {10, 5.5f, 10};
    const auto ground = Create("higher ground")->Add<NavGround>();
    // The lower square ends at z = 14 and the upper one lies on the box at 5.5 m. They share no
    // vertex, so no path joins them and a walker can change between them only by leaping.
    ground->mesh = NavMesh::Build({{-50, 0, -50},
                                   {-50, 0, 14},
                                   {50, 0, 14},
                                   {50, 0, -50},
                                   {-5, 5.5f, 15},
                                   {-5, 5.5f, 25},
                                   {5, 5.5f, 25},
                                   {5, 5.5f, 15}},
                                  {0, 1, 2, 0, 2, 3, 4, 5, 6, 4, 6, 7}, {.radius = 1, .height = 4});
    for (const int kind : {kProwler, kDrifter, kHauler, kTitan}) {
        SCOPED_TRACE(kind);
        const auto& monster = Begin(kind, {{0, 5.5f, 22}});
        reportedAttacks.clear();
        bool isSeenToLeap = false;
        const auto strikes = [&] {
            // Collected over all frames, since the leap is over by the time the blow lands. Logic
            // and animator have to agree in the same frame, or it would be seen walking through
            // the air.
            isSeenToLeap |= monster.IsLeaping() && monster._modelObj->_Animator->CurrentState(1).Is("Leap");
            return !reportedAttacks.empty();
        };
        EXPECT_TRUE(RunUntil(strikes, 25)) << "he is safe up there";
        // The titan stays below and has to reach him from there; its Attack_Range is 9.
        EXPECT_EQ(isSeenToLeap, kind != kTitan) << "it walks on air";
        if (kind != kTitan) EXPECT_GT(PlaceOf(monster).y, 5);
        Put(0, {0, 0, -20});
        // Lets blows aimed at his old place run out before the list is cleared.
        Run(1);
        reportedAttacks.clear();
        EXPECT_TRUE(RunUntil([&] { return !reportedAttacks.empty(); }, 25)) << "it doesn't get down";
        mode->Remove3rdplayer(0, "key0");
    }
}

TEST_F(RaidMonsters, HopUpToWhoStandsWhereNoneOfThemCanButNotThroughFloors) {
    const auto perch = Create("perch");
    perch->layer = stage.world.layers.IndexOf("WorldModel");
    // The plate is 0.2 m thick, so its top is at 5.5 m, where he stands. It gets no NavGround, so
    // there is nowhere up there for a monster to land.
    perch->SetPosition({0, 5.4f, 20});
    const auto body = perch->Add<BoxCollider>();
    for (const int kind : {kProwler, kDrifter, kHauler}) {
        SCOPED_TRACE(kind);
        // Beside the 2 m plate there is room to hop up to him. The one of 16 m reaches 8 m out on
        // each side, and a monster beneath it would have to go through it.
        for (const float wide : {2.0f, 16.0f}) {
            body->size = {wide, 0.2f, wide};
            const auto& monster = Begin(kind, {{0, 5.5f, 20}});
            reportedAttacks.clear();
            float highest = 0;
            const bool isStruck = RunUntil([&] {
                highest = std::max(highest, PlaceOf(monster).y);
                return !reportedAttacks.empty();
            });
            EXPECT_EQ(isStruck, wide < 10) << wide;
            // A monster that can't reach him must not hop in vain either: it rises above 2 m just
            // when it strikes.
            EXPECT_EQ(highest > 2, isStruck) << highest;
            Put(0, {0, 0, -45});
            Run(1.5);
            EXPECT_NEAR(PlaceOf(monster).y, 0, 0.3f) << "it hangs in the air";
            mode->Remove3rdplayer(0, "key0");
        }
    }
}

// Even out of a blind alley he gets, though they fill it.
TEST_F(RaidMonsters, StandInTheWayButWallNobodyIn) {
    auto& layers = stage.world.layers;
    const int arms = layers.IndexOf("PV");
    // The runner's layer collides with nothing but the two named below. The walls are on the first
    // of them. He needs no floor, as he is moved only along z.
    QivPhysics::IgnoreLayerCollisionAll(arms);
    for (const char* name : {"Character_Collider", "GVModel"})
        QivPhysics::IgnoreLayerCollision(arms, layers.IndexOf(name), false);
    const auto build = [&](const glm::vec3& place, const glm::vec3& size) {
        const auto wall = Create("wall");
        wall->layer = layers.IndexOf("Character_Collider");
        wall->SetPosition(place);
        wall->Add<BoxCollider>()->size = wall->Add<NavObstacle>()->size = size;
    };
    // The alley's inner faces are at x = -2.5 and 2.5, its closed end is at z = 34.5 and its mouth
    // at 15. He stands at 33 with both monsters between him and the mouth.
    build({-3, 5, 25}, {1, 10, 20});
    build({3, 5, 25}, {1, 10, 20});
    build({0, 5, 35}, {7, 10, 1});
    glm::vec3 place{0, 0.1f, 33};
    const auto& one = Begin(kHauler, {place}, true);
    const auto other = Manager::Instance().GetLiveNpc(kOther);
    one._navMeshAgent->Warp({0, 0, 28});
    other->_navMeshAgent->Warp({0, 0, 25});
    Run(2);
    const auto runner = Create("runner");
    runner->layer = arms;
    runner->SetPosition(place);
    const auto capsule = runner->Add<CharacterController>();
    // Half of the height, so the capsule's lower end is at the runner's own position.
    capsule->centre = {0, 1.9f, 0};
    capsule->height = 3.8f;
    capsule->radius = 0.8f;
    float nearest = 99;
    const bool getsOut = RunUntil(
        [&] {
            // The predicate also drives him, one step per frame at 7 m/s. The 19 m out would take
            // under 3 s unhindered; the rest of the 20 s is for squeezing past.
            capsule->Move({0, 0, -7 * 0.02f});
            place = runner->Global().position;
            // Keeps the figure that the monsters hunt at the runner's place.
            Put(0, place);
            nearest = std::min(nearest, glm::distance(place, PlaceOf(one)));
            return place.z < 14;
        },
        20);
    EXPECT_TRUE(getsOut) << place.z;
    EXPECT_GT(nearest, 1.2f) << "he runs through it";
}

TEST_F(RaidMonsters, StrikeWhereTheirLeadersOnesDo) {
    const auto isPushedAside = [this](auto& monster, bool decides) {
        Put(0, {0, 0, 16});
        Run(3);
        // Only the follower is pushed aside. It could reach the prey from there as well, but it
        // has to strike from about where its leader does.
        if (!decides) monster._navMeshAgent->Owner().SetPosition({8, 0, 10});
        Run(6);
    };
    for (const int kind : {kProwler, kDrifter, kHauler})
        EXPECT_LT(DistanceBetweenClients(kind, isPushedAside), 3) << kind;
}

TEST_F(RaidMonsters, TheTitanWhirlsThroughEverybodyNearIt) {
    auto& titan = dynamic_cast<TitanBossAi&>(Begin(kTitan, {{0, 0, 6}, {4, 0, 4}, {0, 0, 45}}));
    using enum TitanBossAi::eBossState;
    // The whirl is left to chance here, hence the long limit.
    ASSERT_TRUE(RunUntil([&] { return titan._bossState == moveingAttack; }, 200)) << "one time in five";
    reportedAttacks.clear();
    ASSERT_TRUE(RunUntil([&] { return !reportedAttacks.empty(); }, 3));
    // The first two players are 6 m and about 5.7 m from the start, the third 45 m. RunUntil stops
    // at the first frame with a report, so both must be reported in the same frame.
    EXPECT_EQ(reportedAttacks.size(), 2u) << "all at once, but for who is far away";
    EXPECT_TRUE(titan.IsPlaying(titan.movingAttack));
    const double first = stage.world.clock.gameTime;
    ASSERT_TRUE(RunUntil([&] { return reportedAttacks.size() > 2; }, 3));
    EXPECT_NEAR(stage.world.clock.gameTime - first, 1.5, 0.1);
    ASSERT_TRUE(RunUntil([&] { return titan._bossState == normal; }, 5));
    EXPECT_FALSE(titan.IsPlaying(titan.movingAttack));
    reportedAttacks.clear();
    EXPECT_TRUE(RunUntil([&] { return !reportedAttacks.empty(); }, 20)) << "it stands still after its whirl";
}

// Where it stood he would see nothing but its belly, or couldn't get out of his corner.
TEST_F(RaidMonsters, WhirlRoundTheirPreyNotIntoIt) {
    glm::vec3 place{0, 0, 9};
    auto& titan = dynamic_cast<TitanBossAi&>(Begin(kTitan, {place}));
    // Orders the whirl directly, so the test needn't wait for chance.
    titan.SyncMonsterState(QivServerCommon::GameProtocol::MonsterAction::kWhirl);
    ASSERT_TRUE(RunUntil([&] { return titan.IsPlaying(titan.movingAttack); }, 5));
    place.z = 10;
    Put(0, place);
    float nearest = 99, farthest = 0, aside = 0;
    EXPECT_TRUE(RunUntil([&] {
        const glm::vec3 off = PlaceOf(titan) - place;
        nearest = std::min(nearest, glm::length(off));
        // The way from the start is left out: the distance counts only once the titan has been
        // more than 3 m aside of him, which shows that it has begun to circle.
        if (aside > 3) farthest = std::max(farthest, glm::length(off));
        aside = std::max(aside, std::abs(off.x));
        return !titan.IsPlaying(titan.movingAttack);
    }));
    EXPECT_GT(nearest, 5);
    EXPECT_LT(farthest, titan._monsterData->StrikeRange());
    // It must really swing out to the side, not just turn on the spot in front of him.
    EXPECT_GT(aside, 5);
}

TEST_F(RaidMonsters, ComeForWhoHidesWhereTheyCanNotWalk) {
    // The ground ends at 50, and he is still within the titan's Serch_Range of 60 and, from the
    // edge, within its Attack_Range of 9.
    Begin(kTitan, {{0, 0, 52}});  // beside the ground
    EXPECT_TRUE(RunUntil([&] { return !reportedAttacks.empty(); }, 20));
}

TEST_F(RaidMonsters, ComeForWhoShootsThemFromFartherThanTheySee) {
    for (const int kind : {kProwler, kDrifter, kHauler}) {
        SCOPED_TRACE(kind);
        auto& monster = Begin(kind, {{0, 0, 48}});
        Run(2);
        // He stands 48 m away, beyond the Serch_Range of 40, so it is this hit that has to send
        // the monster after him.
        monster.Hit(0, 10, {});
        EXPECT_TRUE(RunUntil([&] { return PlaceOf(monster).z > 30; }));
        mode->Remove3rdplayer(0, "key0");
    }
}

TEST_F(RaidMonsters, FindWhoSitsOutAStageThatOnlyTimeEnds) {
    goals = R"({"_scc":1,"_vbscc":90})";
    for (const int kind : {kDrifter, kHauler}) {
        SCOPED_TRACE(kind);
        const auto& monster = Begin(kind, {{0, 0, 49}});
        Run(2);
        // He is 49 m away and doesn't shoot. Later in the stage the monsters have to find him
        // nonetheless.
        EXPECT_LT(PlaceOf(monster).z, 1) << "at first it sees 40 m";
        EXPECT_TRUE(RunUntil([&] { return !reportedAttacks.empty(); }, 30));
        reportedAttacks.clear();
        mode->Remove3rdplayer(0, "key0");
    }
}

TEST_F(RaidMonsters, LeaveAloneWhoHasJustComeBackUntilHeShoots) {
    auto& monster = Begin(kDrifter, {{0, 0, 20}});
    // Grants him 8 s of grace. After 5 s the monster must not have set out, although he is well
    // within its sight.
    mode->OnRecevieSetRespawn(0, {0, 0, 20}, 8);
    Run(5);
    EXPECT_LT(PlaceOf(monster).z, 1);
    monster.Hit(0, 10, {});
    EXPECT_TRUE(RunUntil([&] { return !reportedAttacks.empty(); }, 8));
}

TEST_F(RaidMonsters, AreSentAgainWhenAnOrderWasLost) {
    // Set before Begin, so that the very first move is lost already. The host must send it again
    // although nothing about its decision has changed.
    relaysOrders = false;
    const auto& monster = Begin(kDrifter, {{0, 0, 25}});
    Run(1);
    relaysOrders = true;
    EXPECT_TRUE(RunUntil([&] { return monster.IsPlaying(monster.kWalk); }, 5));
}

TEST_F(RaidMonsters, WhirlEvenIfTheirWayThereWasLost) {
    auto& titan = dynamic_cast<TitanBossAi&>(Begin(kTitan, {{0, 0, 6}}));
    // The whirl is decided, but the moves sent in the next second are lost. The titan must not
    // wait for ever for a way that won't come.
    relaysOrders = false;
    titan.SyncMonsterState(QivServerCommon::GameProtocol::MonsterAction::kWhirl);
    Run(1);
    relaysOrders = true;
    EXPECT_TRUE(RunUntil([&] { return titan.IsPlaying(titan.movingAttack); }, 5)) << "it stands still";
}

TEST_F(RaidMonsters, DoNotStandInEachOther) {
    const auto& one = Begin(kDrifter, {{0, 0, 25}}, true);
    const auto other = Manager::Instance().GetLiveNpc(kOther);
    Run(12);
    EXPECT_GT(glm::distance(PlaceOf(one), PlaceOf(*other)), 2);
    // The second monster has to find a place of its own near the prey instead of queueing up far
    // behind the first.
    EXPECT_LT(glm::distance(PlaceOf(*other), {0, 0, 25}), 7);
}

TEST_F(RaidMonsters, MakeRoomForWhoComesBack) {
    const auto& monster = Begin(kDrifter, {{0, 0, 45}});
    Manager::Instance().ClearSpawnArea({0, 0, -40});
    // The monster is 40 m from that place and must not be moved without need.
    EXPECT_NEAR(PlaceOf(monster).z, 0, 0.1f);
    monster._navMeshAgent->Warp({47, 0, 1});  // with the end of the world behind it
    // It stands 2 m from the place, on the side of the edge. Straight away from it would lead to x
    // = 60, off the ground, so it has to end up about 15 m away in some other direction.
    Manager::Instance().ClearSpawnArea({45, 0, 1});
    const glm::vec3 place = monster._navMeshAgent->NextPosition();
    EXPECT_NEAR(glm::distance(place, {45, place.y, 1}), 15, 2.1f);
    EXPECT_LT(place.x, 50);
}

// After a broken line the gate opens and its monsters fall in one and the same frame.
TEST_F(RaidMonsters, FallThoughTheirStageHasOnlyBegun) {
    Begin(kDrifter, {{0, 0, 20}});
    auto& manager = Manager::Instance();
    manager.SetPause(true);
    // Restarts the same stage while paused, so the death arrives before the new monsters have had
    // a single frame.
    EXPECT_EQ(manager.StageChange(1), Manager::kSuccess);
    ReceivePush("SYNC_MONSTER_DIE", R"({"UID":1000,"DropItemUID":0,"MDC":1})");
    manager.SetPause(false);
    // Longer than the 4 s or so for which the dead lie.
    Run(4.5);
    EXPECT_FALSE(manager.GetLiveNpc(kMonster)) << "a dead one stands there, and nobody can kill it";
    stage.TakeLog();  // there is no HUD
}

// They fall somewhere else on each screen.
TEST_F(RaidMonsters, LeaveTheirFindInTheSamePlaceOnAllScreens) {
    struct {
        std::string says;
        glm::vec3 lies;
    } const cases[] = {{R"("DP":{"x":5,"y":0,"z":3})", {5, 0, 3}},
                       {R"("DP":{"x":5,"y":0,"z":53})", {5, 0, 49}},  // nobody gets there
                       {R"("MDC":1)", {0, 0, 0}}};
    for (const auto& [says, lies] : cases) {
        Begin(kDrifter, {{0, 0, 45}});
        std::vector<glm::vec3> finds;
        Manager::Instance().onCreateFieldItem = [&](int, int, const glm::vec3& at) { finds.push_back(at); };
        ReceivePush("SYNC_MONSTER_DIE", R"({"UID":1000,"DropItemUID":1002,)" + says + "}");
        ASSERT_EQ(finds.size(), 1) << says;
        EXPECT_LT(glm::distance(finds[0], lies), 1) << says;
        mode->Remove3rdplayer(0, "key0");
        // The callback refers to this pass's list, so it is taken off before the next pass makes a
        // new one.
        Manager::Instance().onCreateFieldItem = {};
        stage.TakeLog();  // there is no HUD
    }
}

TEST_F(RaidMonsters, StandWhereTheyAreForWhoComesBack) {
    PVEMode::_ansSYNC_STAGE_LIST_INFO().hostIndex = 0;
    const auto& monster = Begin(kDrifter, {{0, 0, 40}}, true);
    QivServerCommon::GameProtocol::RaidSnapshotInfo raid;
    raid.ST = 30;
    // Number, health, and a move under way from z = 10 to z = 20. The second monster isn't in the
    // list, and that alone means it is dead.
    raid.ML = {{kMonster, 40, 0, glm::vec3(0, 0, 10), glm::vec3(0, 0, 20)}};
    auto& manager = Manager::Instance();
    manager.ApplySnapshot(raid);
    EXPECT_NEAR(manager.StageTime(), 30, 0.1);
    EXPECT_EQ(monster._hp, 40);
    EXPECT_FALSE(manager.GetLiveNpc(kOther)) << "it is dead";
    EXPECT_NEAR(monster.GetPos().z, 10, 0.1);
    Run(6);
    // Again 2 m short of the goal of 20.
    EXPECT_NEAR(monster.GetPos().z, 18, 0.5);
}

// A boss with half of its health whirls as often for one player as for four.
TEST_F(RaidMonsters, KnowHowMuchHealthTheyBeganWith) {
    auto& titan = dynamic_cast<TitanBossAi&>(Begin(kTitan, {{0, 0, 25}}));
    // The hit below leaves 69 of 100. Measured against the row's 1000, that would be under 7
    // percent, and the odds would come out wrong.
    titan._hp = 70;  // of 100; its row has 1000
    titan.Hit(0, 1, {});
    int whirls = 0;
    for (int i = 0; i < 2000; ++i) whirls += titan.IsMovingAttack();
    // 40 percent of 2000, twice the one in five of an unhurt titan. The spread of such a count is
    // about 22, so 100 leaves ample room.
    EXPECT_NEAR(whirls, 800, 100);

    // Weak ones, too, turn on who hurts them most before they fall.
    mode->Remove3rdplayer(0, "key0");
    auto& hauler = dynamic_cast<AssaultZombieSyncObject&>(Begin(kHauler, {{0, 0, 25}, {5, 0, 25}}));
    // Player 1 does 45 of its 100 in damage, and player 0, who stands straight ahead of it, does
    // none.
    hauler.Hit(1, 45, {});
    EXPECT_TRUE(hauler.UpdateStep());
    EXPECT_EQ(hauler.GetTopDamagePlayer(), 1);
}

TEST_F(RaidMonsters, StayInTheirStage) {
    auto& monster = Begin(kDrifter, {{0, 0, 20}});
    auto& manager = Manager::Instance();
    EXPECT_EQ(manager.GetBossNpc(), nullptr);
    manager.SetPause(true);
    // Queued while paused and bound for the stage that is about to be left, so it must not disturb
    // the next one.
    manager.AddSyncInfo(std::make_shared<SyncMove>(kMonster, 0, glm::vec3(0), glm::vec3(0, 0, -10)));
    const float clock = manager._gameFrame;
    Run(1);
    EXPECT_EQ(manager._gameFrame, clock);
    // A refused change must leave everything as it was; the change to stage 2 right after it has
    // to work.
    EXPECT_EQ(manager.StageChange(7), Manager::kNoSuchStage);
    EXPECT_EQ(manager.StageChange(2), Manager::kSuccess);
    manager.SetPause(false);
    Run(1);
    EXPECT_TRUE(manager.GetLiveNpcList().empty());
    // Leaving the stage takes the agent away as well, so none is left behind for others to walk
    // round.
    EXPECT_FALSE(monster._navMeshAgent);
    // Going back starts the stage afresh, with its monster there again.
    EXPECT_EQ(manager.StageChange(1), Manager::kSuccess);
    Run(0.1);
    EXPECT_TRUE(manager.GetLiveNpc(kMonster));
}
