// A match without servers: its rules, and who plays.
//
//     Open(ModeIndex_TeamDeath);
//     Join("Heron_7"), Join("Rail_Rat");
//     Push("SYNC_KILL", R"({...})");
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

inline constexpr int kRifle = 5;
enum { Me, Mate, Foe, Foe2 };

struct MatchTest : ScreenTest {
    GameMode* mode = nullptr;

    MatchTest() {
        SetLayerNames(stage.world.layers);
        QivSignalR::Manager::Init();
        engine::Create("GameMain")->Add<QivClient>();
    }

    void ConnectToGameServer() {  // first, for who wants to know what the match tells its servers: see
                                  // `servers.sent`
        using namespace QivSignalR;
        Manager::AddConnectAddress(eConnectAddressType::game, "game_server", "http://game_server");
        GameHub::Connecting({}, {});
        stage.RunFrames(1);
    }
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
    engine::Ref<Game3rdPlayer> AddPlayer(const std::string& name) {  // two a team
        const int index = static_cast<int>(mode->Get3rdPlayerDictionary().size());
        const auto player = mode->Create3rdPlayer(name, index);
        player->ukey = player->strUserName = name;
        player->team = index / 2;
        player->isParticipate = true;
        player->replicationData._hp = 100;
        return player;
    }
    engine::Ref<Game3rdPlayer> PlayerAt(int index) { return mode->Get3rdPlayer(index); }
    void ReceivePush(const std::string& name, const std::string& json) {
        QivSignalR::Manager::PushFakeMessage(QivSignalR::eHubType::game, name, json);
    }
    // How often the servers have heard it.
    long CountRequests(const std::string& message) const {
        return std::ranges::count(servers.requests, "FUNC_" + message,
                                  &engine::MockHubServer::Request::method);
    }
};

// Under the HUD as it ships.
struct HudTest : MatchTest {
    void StartMatch(eModeIndex kind, int myTeam = 0) {
        QivData::GameData::SetStringInfoTable(
            R"([{"Index":515,"Value":"Too many"},{"Index":500,"Value":"Roger"},
            {"Index":501,"Value":"Negative"},{"Index":1316,"Value":"{0}: {1} beat {2}"},{"Index":590,"Value":"Red"},
            {"Index":300020,"Value":"Heron Rifle"},{"Index":110680,"Value":"{0} wins"},{"Index":100384,"Value":"{0} got you with {1}"}])");
        QivData::GameData::SetItemInfoTable(R"([{"ID":5,"LinkID":110000005,"NameStringID":300020}])");
        QivData::GameData::SetWeaponInfo(R"([{"ID":110000005,"Class":3}])");
        WeaponButeManager::Initialize();
        MyInfo::Instance().NickName = "Heron_7";
        QivInputManager::Init();
        CreateMatch(kind);
        mode->phase = GameMode::Phase::Playing;
        mode->OnRecevieSetEnterMyInfo(myTeam == 2 ? 20 : Me, myTeam, "Heron_7");
        for (const char* name : {"Heron_7", "Rail_Rat", "Mira", "Sidekick"}) AddPlayer(name);
        if (myTeam != 2) mode->GetGamePlayer()->SetMy3rdPlayer(PlayerAt(Me));
        GameCameraManager::Instance().Initialize(engine::Create("arms")->Add<engine::Camera>(),
                                                 engine::Create("eye")->Add<engine::Camera>());
        GameCameraManager::Instance().currentPlayer = myTeam == 2 ? -1 : Me;
        mode->UpdateUserRank();
        LoadLayout("ui_ingame/ingamehud");
        NHUDManager::instance()->InitIalize();
        stage.Advance(0.3);
        stage.TakeLog();  // tables and pictures that no test needs
    }
    template <class T>
    engine::Ref<T> HudElement() {
        return NHUDManager::Find<T>();
    }
    std::string VisibleText(const std::string& path) {
        const auto object = FindObject(path);
        return object && object->IsActive() ? object->Get<engine::Label>()->text : "";
    }
    std::string Medal() {
        return FindObject("medal")->IsActive() ? FindObject("medal/image")->Get<engine::Sprite>()->name : "";
    }
    void Kill(int victim, int killer, int part) {
        HudElement<NHUDKillMarkShower>()->OnKill(victim, killer, kRifle, part);
        stage.RunFrames(1);
    }
    void TearDown() override { stage.TakeLog(); }
};
