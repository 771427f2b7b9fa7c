// Fixture for tests of the older raid. The test sends the server's messages: the server announces zombies,
// hurts them and kills them. The client moves them, and reports what they do to its player.
#pragma once

#include "client/ai/bots/strategic_point.h"
#include "client/ai/zombieraid/abr_game_mode.h"
#include "client/ai/zombieraid/abr_players.h"
#include "client/ai/zombieraid/ai_manager.h"
#include "client/ai/zombieraid/zombie_kinds.h"
#include "client/core/define.h"
#include "client/data/asset_bundle_manager.h"
#include "client/data/qiv_data_loader.h"
#include "client/lobby/rooms/game_room.h"
#include "client/world/models/qiv_gv_model_factory.h"
#include "engine/animation/animator.h"
#include "engine/assets/bundle.h"
#include "engine/navigation/nav_agent.h"
#include "engine/navigation/navigation.h"
#include "tests/client/match_fixtures.h"

// A map of 100 x 100 m of open ground. The local player stands 25 m from the first spawn point, where zombies
// appear.
struct ZombieRaidTest : MatchTest {
    template <class T>
    using Ref = engine::Ref<T>;

    // Rows of the zombie table.
    enum Kind : int {
        // The values are the IDs of the table rows. AddZombieModels counts its list from 1 in this
        // order, so a new kind must be added at the same place in both.
        kNormalZombie = 1,
        kHulk,
        kGroupZombie,
        kGhost,
        kThrowingZombie,
        kElite,
        kExplodingZombie
    };
    enum : int { LocalIndex, OtherIndex };  // character indices
    static constexpr int kZombieUid = 100;  // uid of the zombie that Spawn() creates

    std::shared_ptr<engine::Bundle> models = std::make_shared<engine::Bundle>("models");
    // Doesn't own the mode: GameModeAdapter gets the ownership in the constructor. The pointer
    // must stay valid until the destructor, which still uses it.
    ABRGameMode* mode = nullptr;
    Ref<AIManager> manager;
    Ref<ABRGamePlayer> localPlayer;
    // A separate object, not a child of the player. RespawnPlayer has to move it along, or zombies
    // would hit the player at the old place.
    Ref<engine::SceneObject> localHitBox;

    ZombieRaidTest() {
        AddZombieModels();
        // The multipliers apply to the zombie table: 400 HP x 1.5 = 600 health, and 5 damage x 2 =
        // 10 per hit. Many expected values in the tests rest on them.
        QivData::GameData::SetZombieRoundInfoTable(
            R"([{"UseMap":75,"Difficult":1,"Multi_HP":1.5,"Multi_ATT":2,"Force_Start_RoundTime":30,"BGM":"NONE"}])");
        // A wave for a test that starts a round on the client instead of waiting for the server's
        // list: one entry of kind 3, with the spawn points 0 and 1.
        QivData::GameData::SetZombieWaveInfoTable(
            R"([{"Index":9,"RespawnPos":"0,1","MobList":"3","Counts":"1"}])");
        // Must be the UseMap of the round row above, since the row is meant for this map.
        GameRoom::currentRoomInfo().MI = 75;  // the map
        GameRoom::currentRoomInfo().RO.D = static_cast<int>(ABRGameMode::ABRDifficult::Normal);
        AddGround();
        ConnectToGameServer();
        // The order of _SpawnList gives the spawn points their indices: 0 is "one" at the origin,
        // 1 is "two" at z = -20.
        manager =
            stage
                .AddLayout(R"({"AIManager": {"_SpawnList": ["one", "two"], "PathRoot": "."}, "children": [
                          {"name": "one", "StrategicPoint": {}},
                          {"name": "two", "position": [0, 0, -20], "StrategicPoint": {}}]})")
                ->Get<AIManager>();
        // Stores the raw pointer in the member and hands the object over to the adapter in one
        // step. CreateMatch and AddLocalPlayer need the member afterwards.
        GameModeAdapter::Instance().SetMode(engine::Owned<GameMode>(mode = new ABRGameMode));
        CreateMatch(mode);
        AddLocalPlayer();
        manager->Init();
        stage.Advance(3.1);  // until the protection after spawning has ended
    }
    // Removes the zombies and sets the current round, which is static, back to 0, so that the next
    // test doesn't start with them. A test may have called ExitWorld before, so a second call must
    // do no harm.
    ~ZombieRaidTest() override { mode->ExitWorld(); }

    // Moves a player, who is then protected for three seconds.
    void RespawnPlayer(int index, const glm::vec3& position) {
        // The quaternion has w first, so this is no rotation: the player looks along +z.
        mode->Get3rdPlayer(index)->OnRespawn(position, {1, 0, 0, 0});
        // The box is 4 m high, so a centre 2 m above the position makes it stand on the ground.
        // Other players have no hit box in this fixture.
        if (index == LocalIndex) localHitBox->SetPosition(position + glm::vec3(0, 2, 0));
    }
    // The last message of this name that the client has sent, or "" if there was none.
    std::string LastRequest(const std::string& message) const {
        // Searches from the newest request to the oldest. The client sends names with the prefix
        // FUNC_, which the tests leave out.
        const auto last = std::ranges::find(servers.requests.rbegin(), servers.requests.rend(),
                                            "FUNC_" + message, &engine::MockHubServer::Request::method);
        return last == servers.requests.rend() ? "" : last->text;
    }
    // Whether the last message of this name contains a text.
    bool HasLastRequest(const std::string& message, const std::string& text) const {
        return LastRequest(message).find(text) != std::string::npos;
    }
    // Lets the server kill a zombie.
    void KillZombie(int uid) {
        // The spelling of the name belongs to the protocol. A corrected one would no longer reach
        // the client's handler.
        ReceivePush("SYNC_RAID_MONSETER_DIE", R"({"UID":)" + std::to_string(uid) + "}");
    }

    // Spawns a zombie that attacks a player, at the first spawn point.
    template <class Zombie = AIZombieBase>
    Zombie& Spawn(Kind kind, int uid = kZombieUid) {
        constexpr int kFirstSpawnPoint = 0;
        manager->SpawnAI(uid, kind, kFirstSpawnPoint, LocalIndex);
        // Casting to a reference throws std::bad_cast if the type doesn't fit the kind, so a wrong
        // pair ends the test here and not with a null pointer later.
        return dynamic_cast<Zombie&>(*manager->GetZombieByUID(uid));
    }

    // Advances the game by whole frames until the time is up, and updates the players by hand
    // after each frame.
    void Run(double seconds) {
        constexpr double kRoundingError = 0.001;
        // Sums of frame times aren't exact. Without the margin, five frames of 0.02 s could add up
        // to slightly less than 0.1, and Run(0.1) would take a sixth.
        const double endTime = stage.world.clock.gameTime + seconds - kRoundingError;
        while (stage.world.clock.gameTime < endTime) {
            stage.RunFrames(1);
            for (const auto& [index, player] : mode->Get3rdPlayerDictionary()) player->Update(0.02f);
        }
    }
    // Returns false if the condition isn't met in time.
    template <class Condition>
    bool RunUntil(Condition isMet, double maxSeconds = 15) {
        const double endTime = stage.world.clock.gameTime + maxSeconds;
        // The condition is checked before time passes, so one that is already met returns at once.
        // After that it is checked about every 0.02 s of game time, which catches states that last
        // just a few frames.
        for (; stage.world.clock.gameTime < endTime; Run(0.02))
            if (isMet()) return true;
        return false;
    }
    static glm::vec3 PositionOf(const engine::Component& component) {
        return component.Owner().WorldPose().position;
    }

private:
    // A state without a clip plays the one that has its name. The events time the attacks: a blow
    // lasts from 0.3 to 0.7 s, and the looping spin fires its event again on each turn. Tests that
    // wait for an attack or a flinch depend on these times.
    static constexpr const char* kController = R"({"layers": [{"name": "Body", "states": [
    {"name": "Idle"}, {"name": "Walk"}, {"name": "Run"}, {"name": "Attack"}, {"name": "Attack00", "clip": "Attack"},
    {"name": "Attack_Red", "clip": "Hit"}, {"name": "Hit"}, {"name": "Death"}, {"name": "Death00", "clip": "Death"},
    {"name": "JumpUp", "clip": "Hit"}, {"name": "JumpDown", "clip": "Hit"}, {"name": "ReadyRocket", "clip": "Hit"},
    {"name": "FireRocket", "clip": "Hit"}, {"name": "RotatingAttack", "clip": "Spin"}]}],
  "clips": [{"name": "Idle", "loop": true}, {"name": "Walk", "loop": true}, {"name": "Run", "loop": true},
    {"name": "Attack", "seconds": 1, "events": [[0.3, "AttackOn"], [0.7, "AttackOff"]]},
    {"name": "Spin", "loop": true, "events": [[0.5, "SpecialAttackOn"]]},
    {"name": "Hit", "seconds": 0.5}, {"name": "Death", "seconds": 1}]})";

    // Adds a simple model of each kind, in the order of the enum, and its row in the zombie table.
    void AddZombieModels() {
        models->Add("zombie_controller", engine::StateMachine::Read(kController));
        // One entry for each kind. Only the elite refers to the additional objects, although the
        // layout below gives every model a whirl and a shield.
        const std::pair<const char*, const char*> componentsAndFields[] = {
            {"ABRNormalZombie", ""},
            {"ABRHulkZombie", ""},
            {"ABRSamZacoZombie", ""},
            {"ABRGhostZombie", ""},
            {"ABRHostZombie", ""},
            {"ABREliteZombie", R"(, "SpecialAttackRange": "whirl", "ShieldEffect": "shield")"},
            {"ABRRedZacoZombie", ""}};
        std::string zombieRows, modelRows;
        for (int kind = 1; const auto& [component, fields] : componentsAndFields) {
            // The component sits at the root, with the animated body and the attack zones as its
            // children. The zones start inactive and hurt nobody until an attack turns them on.
            // Reach extends 6 m to each side, a bit more than the Attack_Range of 5, and whirl 8
            // m.
            const std::string layout =
                "{\"" + std::string(component) + R"(": {"_Animator": "body", "AttackRange": "reach")" +
                fields +
                R"(}, "NavAgent": {}, "children": [{"name": "body", "Animator": {"controller": "zombie_controller"},
                  "AIZombieAnimkey": {}, "children": [
                    {"name": "chest", "position": [0, 2, 0], "HitBox": {"type": "Body"}, "BoxCollider": {}}]},
                  {"name": "reach", "active": false, "CollisionDetector": {}, "BoxCollider": {"isTrigger": true, "size": [12, 6, 12]}},
                  {"name": "whirl", "active": false, "CollisionDetector": {}, "BoxCollider": {"isTrigger": true, "size": [16, 6, 16]}},
                  {"name": "shield", "active": false}]})";
            // The reader gets the layout from the lambda, whatever name it asks for, so no file is
            // needed.
            models->Add(component,
                        engine::Template::Read(component, [&](const std::string&) { return layout; }));
            if (kind > 1) zombieRows += ",", modelRows += ",";
            // All kinds share these values, so differences between them in the tests come from
            // their code. A RageDamageLimit of "50" becomes 200 points, half of the 400 HP before
            // the multiplier.
            zombieRows +=
                R"({"ID":)" + std::to_string(kind) + R"(,"BundleName":")" + component +
                R"(","HP":400,"MoveSpeed":8,"Attack_Range":5,"Attack_rate":1.5,"Damage":5,"Shild":20,"RageDamageLimit":"50"})";
            // The component's name links everything: BundleName in the zombie table, Name in this
            // row and the template in the bundle. If one of them differs, the model isn't found.
            modelRows += R"({"Name":")" + std::string(component) + R"(","QivABData":"models"})";
            ++kind;
        }
        QivData::GameData::SetZombieTable("[" + zombieRows + "]");
        QivData::GameData::SetDataInfoTable("[" + modelRows + "]");
        Define::CreateQivDataLoader(eDataLoaderType::Predownload);
        AssetBundles::AssetBundleManager::AddLoadedAssetBundle("models", 1, models);
        // Comes last, when the tables, the loader and the bundle are in place.
        Define::QivGVModelFactory().Init();
    }
    void AddGround() {
        const auto ground = engine::Create("ground")->Add<engine::NavGround>();
        // Two triangles form the square. They just serve to find paths and stop nothing, which is
        // why a floor with a collider follows.
        ground->mesh = engine::NavMesh::Build({{-50, 0, -50}, {-50, 0, 50}, {50, 0, 50}, {50, 0, -50}},
                                              {0, 1, 2, 0, 2, 3}, {.radius = 1, .height = 4});
        const auto floor = engine::Create("floor");
        floor->layer = stage.world.layers.IndexOf("WorldModel");
        // The floor is 1 m thick, so its top is at y = 0, level with the navigation mesh.
        floor->SetPosition({0, -0.5f, 0});
        floor->Add<engine::BoxCollider>()->size = {100, 1, 100};
    }
    void AddLocalPlayer() {
        localPlayer = mode->LocalPlayer();
        localPlayer->SetMy3rdPlayer(mode->Create3rdPlayer("mine", LocalIndex));
        localHitBox = engine::Create("body");
        localHitBox->layer = stage.world.layers.IndexOf("HitBox_GR");
        // Tells whoever hits the box which player it belongs to.
        localHitBox->Add<HitBox>()->ParentCharacterIndex = LocalIndex;
        localHitBox->Add<engine::BoxCollider>()->size = {1, 4, 1};
        // The hit box must exist by now, because RespawnPlayer moves it.
        RespawnPlayer(LocalIndex, {0, 0, 25});
    }
};
