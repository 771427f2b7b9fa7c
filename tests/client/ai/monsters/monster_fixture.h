// A raid stage on flat ground with one or two monsters and some players.
//
//     auto& monster = StartStage(kScout, {{0, 0, 25}});  // the monster is at the origin, the player at z = 25
//     EXPECT_TRUE(RunUntilAttack());
//
// The local client is the raid's host, which decides what monsters do, unless a test calls SetHost(). The
// server sends the host's decisions to all clients as orders.
#pragma once

#include "client/ai/monsters/display_attribute.h"
#include "client/ai/monsters/npc.h"
#include "client/ai/raid/manager.h"
#include "client/ai/raid/pve_mode.h"
#include "client/core/define.h"
#include "client/data/asset_bundle_manager.h"
#include "client/data/qiv_data_loader.h"
#include "client/data/tables/game_data.h"
#include "client/lobby/rooms/game_room.h"
#include "client/net/protocol/raid_protocol.h"
#include "client/player/game_player.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/world/models/qiv_gv_model_factory.h"
#include "engine/animation/animator.h"
#include "engine/assets/bundle.h"
#include "engine/core/files.h"
#include "engine/core/random.h"
#include "engine/navigation/nav_agent.h"
#include "engine/navigation/navigation.h"
#include "engine/physics/collider.h"
#include "tests/client/match_fixtures.h"

// Rows of the zombie table: a monster of each class, and one whose attack time is over before its strike
// lands.
inline constexpr int kNormal = 1, kScout = 2, kAssault = 3, kBoss = 4, kShortAttack = 5;
// Unique ids in the match.
inline constexpr int kMonsterUid = 1000, kSecondMonsterUid = 1001, kDroppedBoxUid = 1002;
inline constexpr int kLocalPlayerIndex = 9;  // the local player watches, and isn't attacked

struct MonsterTest : MatchTest {
    std::vector<std::string> reportedAttacks;   // hits on players that this client has reported, as JSON
    std::vector<PVE::HostDecision> sentOrders;  // orders that this client's decisions have led to
    bool areMovesRelayed = true;                // false: the server's orders to move get lost
    std::string clearConditions;                // JSON of the conditions that end the first stage

    MonsterTest() {
        // With other seeds, the boss may start a whirlwind where a test expects it to walk.
        engine::Random::Instance().Seed(3);
        QivData::GameData::SetZombieTable(R"([
            {"ID":1,"ScriptName":"NormalZombieSyncObject","BundleName":"walker","HP":100,"MoveSpeed":4,"Acceleration":20,"Attack_Range":5,"Serch_Range":40,"Attack_rate":1.5},
            {"ID":2,"ScriptName":"ScoutZombieSyncObject","BundleName":"walker","HP":100,"MoveSpeed":8,"Acceleration":20,"Attack_Range":5,"Serch_Range":40,"Attack_rate":1.5},
            {"ID":3,"ScriptName":"AssaultZombieSyncObject","BundleName":"walker","HP":100,"MoveSpeed":4,"Acceleration":20,"Attack_Range":5,"Serch_Range":40,"Attack_rate":1.5},
            {"ID":4,"ScriptName":"TitanBossAi","BundleName":"titan","HP":1000,"MoveSpeed":5,"Acceleration":20,"Attack_Range":9,"Serch_Range":60,"Attack_rate":2,"isBoss":1},
            {"ID":5,"ScriptName":"NormalZombieSyncObject","BundleName":"walker","HP":100,"MoveSpeed":4,"Acceleration":20,"Attack_Range":5,"Serch_Range":40,"Attack_rate":0.4}])");
        LoadModels();
        CreateGround();
        ConnectToGameServer();
        GameRoom::currentRoomInfo().MI = kMapId;
        CreateMatch(ModeIndex_AIRaid);
        mode->GetGamePlayer()->EnterMyInfo(kLocalPlayerIndex, 0, "me");
        SetHost(kLocalPlayerIndex);
    }

    // Chooses the player whose client decides what monsters do.
    static void SetHost(int playerIndex) { PVE::PVEMode::_ansSYNC_STAGE_LIST_INFO().hostIndex = playerIndex; }

    // Starts the first stage with a monster at the origin and a player at each of these positions. With
    // `hasSecondMonster`, there is also a normal monster at z = -3.
    PVE::NormalZombieSyncObject& StartStage(int monsterRow, const std::vector<glm::vec3>& playerPositions,
                                            bool hasSecondMonster = false) {
        using QivServerCommon::GameProtocol::StageInfo;
        std::vector<engine::Ref<Game3rdPlayer>> players;
        for (const glm::vec3& position : playerPositions) {
            const int index = static_cast<int>(players.size());
            const std::string key = "key" + std::to_string(index);
            const auto player = players.emplace_back(mode->Create3rdPlayer(key, index));
            player->ukey = key;
            player->playerIndex = index;
            MovePlayer(index, position);
        }
        LoadStages(players.size());

        StageInfo first, second;
        first.ID = 1;
        // Unique id, row in the zombie table, spawn point and health of each monster.
        first.mil = {{kMonsterUid, static_cast<std::uint8_t>(monsterRow), 50, 100},
                     {kSecondMonsterUid, kNormal, 51, 100}};
        first.sml = {kMonsterUid};
        first.bil = {{.UID = kDroppedBoxUid, .ID = 1}};
        if (hasSecondMonster) first.sml.push_back(kSecondMonsterUid);
        second.ID = 2;
        auto& manager = PVE::Manager::Instance();
        manager.Init();
        EXPECT_EQ(manager.Setup(1, {first, second}, players), PVE::Manager::kSuccess);
        manager.SetPause(false);
        Run(0.02);
        return dynamic_cast<PVE::NormalZombieSyncObject&>(*manager.GetLiveNpc(kMonsterUid));
    }
    // Has to be called before StartStage() is called again.
    void RemoveFirstPlayer() { mode->Remove3rdplayer(0, "key0"); }

    void MovePlayer(int playerIndex, const glm::vec3& position) {
        mode->Get3rdPlayer(playerIndex)->OnRespawn(position, {1, 0, 0, 0});
    }
    // The position of the visible model, which can be behind that of the monster itself.
    static glm::vec3 ModelPosition(const PVE::NPC& monster) {
        return monster._modelObj->Owner().WorldPose().position;
    }
    engine::Ref<engine::SceneObject> CreateWall(const std::string& name) {
        const auto wall = engine::Create(name);
        wall->layer = stage.world.layers.IndexOf("WorldModel");
        return wall;
    }

    // Lets game time pass. The server answers the client's messages about monsters.
    void Run(double seconds) {
        const double end = stage.world.clock.gameTime + seconds - 0.001;
        while (stage.world.clock.gameTime < end) {
            stage.RunFrames(1);
            PVE::Manager::Instance().Update(0.02f);
            for (; _answeredRequests < servers.requests.size(); ++_answeredRequests) {
                const engine::MockHubServer::Request request = servers.requests[_answeredRequests];
                AnswerRequest(request);
            }
        }
    }
    // Returns false if the condition isn't fulfilled in time.
    template <class Condition>
    bool RunUntil(Condition condition, double seconds = 15) {
        const double end = stage.world.clock.gameTime + seconds;
        while (stage.world.clock.gameTime < end) {
            if (condition()) return true;
            Run(0.02);
        }
        return false;
    }
    // Waits until `reportedAttacks` contains an attack.
    bool RunUntilAttack(double seconds = 15) {
        return RunUntil([this] { return !reportedAttacks.empty(); }, seconds);
    }

    // Plays the same stage twice, first as the host, and then as another client that only receives the host's
    // orders. Returns how far apart the monster is in the end. `event` happens after two seconds on both
    // clients: event(monster, isHost).
    template <class Event>
    float DistanceBetweenClients(int monsterRow, Event event) {
        std::vector<glm::vec3> positions;
        for (const bool isHost : {true, false}) {
            SetHost(isHost ? kLocalPlayerIndex : 0);
            const auto ordersOfHost = std::exchange(sentOrders, {});
            auto& monster = StartStage(monsterRow, {{0, 0, 38}});
            for (const PVE::HostDecision& order : ordersOfHost) PVE::Manager::Instance().AddSyncInfo(order);
            Run(2);
            event(monster, isHost);
            positions.push_back(monster.GetPos());
            RemoveFirstPlayer();
        }
        return glm::distance(positions[0], positions[1]);
    }

private:
    static constexpr int kMapId = 75;

    // Creates models with the animations of the game, but without meshes.
    void LoadModels() {
        std::string assets;
        for (const auto& [model, controller] :
             {std::pair("walker", "monster_controller"), std::pair("titan", "titan_controller")}) {
            const std::string animation = "content/animation/" + std::string(controller) + ".json";
            _models->Add(controller, engine::StateMachine::Read(engine::ReadFile(animation).value()));
            const std::string layout = R"({"DisplayAttribute": {"_Animator": "body"}, "children": [
                {"name": "body", "scale": [2.25, 2.25, 2.25], "Animator": {"controller": ")" +
                                       std::string(controller) + R"("}, "DummyAniEvent": {}, "children": [
                    {"name": "chest", "HitBox": {"type": "Body"}, "BoxCollider": {}}]}]})";
            _models->Add(model, engine::Template::Read(model, [&](const std::string&) { return layout; }));
            assets += (assets.empty() ? "[" : ",") + (R"({"Name":")" + std::string(model)) +
                      R"(","QivABData":"models"})";
        }
        QivData::GameData::SetDataInfoTable(assets + "]");
        Define::CreateQivDataLoader(eDataLoaderType::Predownload);
        AssetBundles::AssetBundleManager::AddLoadedAssetBundle("models", 1, _models);
        Define::QivGVModelFactory().Init();
    }
    // Monsters can walk between -50 and 50 on both axes.
    void CreateGround() {
        const auto ground = engine::Create("ground")->Add<engine::NavGround>();
        ground->mesh = engine::NavMesh::Build({{-50, 0, -50}, {-50, 0, 50}, {50, 0, 50}, {50, 0, -50}},
                                              {0, 1, 2, 0, 2, 3}, {.radius = 1, .height = 4});
        const auto floor = CreateWall("floor");
        floor->SetPosition({0, -0.5f, 0});
        floor->Add<engine::BoxCollider>()->size = {100, 1, 100};
    }
    // Loads a map with two stages. The first one has the spawn points 50 and 51 for monsters, and one for
    // each player.
    void LoadStages(std::size_t playerCount) {
        std::string spawnPoints =
            R"({"_index":50,"_type":2},{"_index":51,"_type":2,"_pos":{"x":0,"y":0,"z":-3}})";
        for (std::size_t player = 0; player < playerCount; ++player)
            spawnPoints += R"(,{"_type":1,"_vbspt":)" + std::to_string(player) + "}";
        MapTool::DataV2::MapDataManager::LoadDone(R"({"_dataList":[{"_mapID":)" + std::to_string(kMapId) +
                                                  R"(,"_stageDataList":[{"_id":1,"_stageClearCondList":[)" +
                                                  clearConditions + R"(],"_spawnPointDataList":[)" +
                                                  spawnPoints + R"(]},{"_id":2,"_stageNumber":1}]}]})");
    }
    // Plays the server: records what the client reports about monsters, and sends moves back as orders.
    void AnswerRequest(const engine::MockHubServer::Request& request) {
        using namespace QivServerCommon::GameProtocol;
        auto& manager = PVE::Manager::Instance();
        if (request.method == "FUNC_UPDATE_MONSTER_ATTACK_PLAYER") reportedAttacks.push_back(request.text);
        if (request.method == "FUNC_UPDATE_MONSTER_CHANGE_STATE") {
            // The host has already changed the state itself, so only other clients need this order.
            const auto change = engine::FromJson<UPDATE_MONSTER_CHANGE_STATE>(request.text);
            const auto order = std::make_shared<PVE::SyncState>(change.UID, change.State);
            order->_frame = manager._gameFrame;
            sentOrders.push_back(order);
        }
        if (request.method == "FUNC_UPDATE_MONSTER_VELOCITY_ROTATION" && areMovesRelayed) {
            const auto move = engine::FromJson<UPDATE_MONSTER_VELOCITY_ROTATION>(request.text);
            const auto order = std::make_shared<PVE::SyncMove>(move.UID, manager._gameFrame + 0.3f,
                                                               move.vFromPos, move.vToPos);
            sentOrders.push_back(order);
            manager.AddSyncInfo(order);
        }
    }

    std::shared_ptr<engine::Bundle> _models = std::make_shared<engine::Bundle>("models");
    std::size_t _answeredRequests = 0;
};
