// Fixtures for tests of a match that runs without servers. The test itself sends the servers' messages.
//
//     CreateMatch(ModeIndex_TeamDeath);
//     AddPlayer("Heron_7"), AddPlayer("Rail_Rat");
//     ReceivePush("SYNC_RESPAWN", R"({"charIndex":0,"vPos":{"x":0,"y":1,"z":0}})");
//     EXPECT_FALSE(PlayerAt(0)->IsDead);
#pragma once

#include "client/core/layers.h"
#include "client/core/qiv_client.h"
#include "client/data/tables/game_data.h"
#include "client/hud/nhud_kills.h"
#include "client/hud/nhud_manager.h"
#include "client/login/my_info.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/match/game_mode.h"
#include "client/match/game_mode_adapter.h"
#include "client/net/game_hub.h"
#include "client/net/manager.h"
#include "client/player/game_player.h"
#include "client/player/input/qiv_input_manager.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "engine/render/camera.h"
#include "engine/ui/label.h"
#include "engine/ui/sprite.h"
#include "tests/client/screen_fixtures.h"

inline constexpr int kRifle = 5;  // item id

// Character indices: the local player and a teammate, then two enemies.
enum : int { Me, Mate, Foe, Foe2 };

// A match with its rules and players, but without a HUD.
struct MatchTest : ScreenTest {
    GameMode* mode = nullptr;

    MatchTest() {
        SetLayerNames(stage.world.layers);
        QivSignalR::Manager::Init();
        engine::Create("GameMain")->Add<QivClient>();
    }

    // Lets the match send its messages to a mock server, so that CountRequests() finds them. Call it before
    // CreateMatch().
    void ConnectToGameServer() {
        using namespace QivSignalR;
        Manager::AddConnectAddress(eConnectAddressType::game, "game_server", "http://game_server");
        GameHub::Connecting({}, {});
        stage.RunFrames(1);
    }
    // How many messages of this name the match has sent to the servers.
    long CountRequests(const std::string& message) const {
        return std::ranges::count(servers.requests, "FUNC_" + message,
                                  &engine::MockHubServer::Request::method);
    }

    // Creates the game mode and the local player.
    template <class Mode = GameMode>
    Mode* CreateMatch(eModeIndex kind) {
        return CreateMatch(dynamic_cast<Mode*>(GameModeAdapter::Instance().CreateMode(kind)));
    }
    template <class Mode>
    Mode* CreateMatch(Mode* rules) {
        mode = rules;
        mode->RegisterPacketMessages();
        mode->AddGamePlayerComponent(*engine::Create("me"));
        return rules;
    }
    // Adds a living player with the next character index. Each team gets two players.
    engine::Ref<Game3rdPlayer> AddPlayer(const std::string& name) {
        constexpr int kTeamSize = 2;
        const int index = static_cast<int>(mode->Get3rdPlayerDictionary().size());
        const auto player = mode->Create3rdPlayer(name, index);
        player->ukey = player->strUserName = name;
        player->team = index / kTeamSize;
        player->isParticipate = true;
        player->replicationData._hp = 100;
        return player;
    }
    engine::Ref<Game3rdPlayer> PlayerAt(int index) { return mode->Get3rdPlayer(index); }

    // Delivers a message of the game server.
    void ReceivePush(const std::string& name, const std::string& json) {
        QivSignalR::Manager::PushFakeMessage(QivSignalR::eHubType::game, name, json);
    }
};

// A match of four players with the HUD that the game ships.
struct HudTest : MatchTest {
    // Starts a match in its first round. With `myTeam` 2, the local player only observes it.
    void StartMatch(eModeIndex kind, int myTeam = 0) {
        constexpr int kObserverIndex = 20, kNobody = -1;
        const bool isObserver = myTeam == Game3rdPlayer::OBSERVER_TEAM;
        SetTables();
        MyInfo::Instance().NickName = "Heron_7";
        QivInputManager::Init();
        CreateMatch(kind);
        mode->phase = GameMode::Phase::Playing;
        mode->OnRecevieSetEnterMyInfo(isObserver ? kObserverIndex : Me, myTeam, "Heron_7");
        for (const char* name : {"Heron_7", "Rail_Rat", "Mira", "Sidekick"}) AddPlayer(name);
        if (!isObserver) mode->GetGamePlayer()->SetMy3rdPlayer(PlayerAt(Me));
        GameCameraManager::Instance().Initialize(engine::Create("arms")->Add<engine::Camera>(),
                                                 engine::Create("eye")->Add<engine::Camera>());
        GameCameraManager::Instance().currentPlayer = isObserver ? kNobody : Me;
        mode->UpdateUserRank();
        LoadLayout("ui_ingame/ingamehud");
        NHUDManager::instance()->InitIalize();
        stage.Advance(0.3);
        stage.TakeLog();  // drops messages about missing tables and pictures, which no test needs
    }
    template <class T>
    engine::Ref<T> HudElement() {
        return NHUDManager::Find<T>();
    }
    // The text of a label, or nothing if the label is hidden.
    std::string VisibleText(const std::string& path) {
        const auto object = FindObject(path);
        return object && object->IsActive() ? object->Get<engine::Label>()->text : "";
    }
    // The name of the medal that the HUD shows for a kill, or nothing.
    std::string Medal() {
        return FindObject("medal")->IsActive() ? FindObject("medal/image")->Get<engine::Sprite>()->name : "";
    }
    // Shows a kill with a rifle on the HUD. `hitBox` is the eHitBoxType of the last hit.
    void Kill(int victim, int killer, int hitBox) {
        HudElement<NHUDKillMarkShower>()->OnKill(victim, killer, kRifle, hitBox);
        stage.RunFrames(1);
    }
    void TearDown() override { stage.TakeLog(); }

private:
    // Sets the texts that tests look for, and the rifle.
    static void SetTables() {
        QivData::GameData::SetStringInfoTable(
            R"([{"Index":515,"Value":"Too many"},{"Index":500,"Value":"Roger"},
            {"Index":501,"Value":"Negative"},{"Index":1316,"Value":"{0}: {1} beat {2}"},{"Index":590,"Value":"Red"},
            {"Index":300020,"Value":"Heron Rifle"},{"Index":110680,"Value":"{0} wins"},{"Index":100384,"Value":"{0} got you with {1}"}])");
        QivData::GameData::SetItemInfoTable(R"([{"ID":5,"LinkID":110000005,"NameStringID":300020}])");
        QivData::GameData::SetWeaponInfo(R"([{"ID":110000005,"Class":3}])");
        WeaponButeManager::Initialize();
    }
};
