// Fixture for tests in which the local player joins or observes a match that is already running.
#pragma once

#include "client/data/asset_bundle_manager.h"
#include "client/hud/nhud_observe_menu.h"
#include "client/lobby/rooms/game_room.h"
#include "client/net/protocol/joining_protocol.h"
#include "engine/assets/bundle.h"
#include "engine/assets/template.h"
#include "engine/physics/collider.h"
#include "tests/client/armed_player_test.h"

struct LateJoinTest : ArmedPlayerTest {
    using MatchPhase = QivServerCommon::GameProtocol::MatchPhase;
    using PlayerSnapshotInfo = QivServerCommon::GameProtocol::PlayerSnapshotInfo;

    // Character indices after JoinLate().
    static constexpr int kTeammate = 0, kLatePlayer = 1, kEnemy = 8;

    // The server's answer when this client has loaded the match.
    QivServerCommon::GameProtocol::ANS_INTRUSION_LOADING_END answer;

    // Adds a living player with a rifle to the answer.
    PlayerSnapshotInfo& AddToAnswer(const std::string& ukey, int index, int team, const glm::vec3& position) {
        PlayerSnapshotInfo& player = answer.PSIL.emplace_back();
        player.UKey = player.NN = ukey;
        player.CI = static_cast<std::int16_t>(index);
        player.T = static_cast<std::uint8_t>(team);
        player.PRI.HP = 70;
        player.PRI.PG = true;                           // takes part in the match
        player.PWI = {{0, items.at("rifle"), 90, 30}};  // slot, item id, reserve and magazine
        player.CWID = items.at("rifle");                // the weapon in hand
        player.vPos = position;
        return player;
    }
    // Joins a match of two others: a teammate who ducks, and an enemy who is dead.
    void JoinLate(eModeIndex kind, MatchPhase phase, std::uint8_t team = 0) {
        StartMatch(kind);
        mode->Clear();
        const auto floor = engine::Create("floor");
        floor->layer = stage.world.layers.IndexOf("WorldModel");
        floor->Add<engine::BoxCollider>()->size = {200, 1, 200};
        MyInfo::Instance().UKey = "late";
        answer = {};
        answer.GSI.PH = phase;
        answer.GSI.LT = 2;  // seconds until the round starts
        AddToAnswer("mate", kTeammate, 0, {20, 0.5f, 5}).state =
            static_cast<std::int16_t>(CharPoseState::Pose_Sit);
        AddToAnswer("foe", kEnemy, 1, {-20, 0.5f, 5}).PRI.DS = true;
        GameRoom::sData().Set("late", {}).TI = team;
        PlayerSnapshotInfo& latePlayer = AddToAnswer("late", kLatePlayer, team, {});
        latePlayer.PRI = {.S = 300, .KC = 1, .DS = true};  // has scored before the connection was lost
        mode->OnReceiveIntrusionLoadingEnd(engine::ToJson(answer));
        stage.Advance(0.2);
    }
    // Joins the match as an observer, who has no character, and closes the help that observers see first.
    void JoinAsObserver() {
        JoinLate(ModeIndex_TeamDeath, MatchPhase::Playing, Game3rdPlayer::OBSERVER_TEAM);
        engine::Controls::Instance().isCursorLocked = false;
        GameCameraManager::Instance().currentPlayer = -1;
        NHUDManager::instance()->Show();
        NHUDManager::instance()->SetObserveHUD();
        HudElement<NHUDObserveMenu>()->OnRoundStartReady();
        FindObject("watching/all/help")->SetActive(false);
        stage.Advance(0.3);
    }
    // Spawns the late player with a rifle.
    void SpawnLatePlayer() {
        ReceivePush("SYNC_RESPAWN", R"({"charIndex":1,"vPos":{"x":0,"y":1,"z":0}})");
        ReceivePush("SYNC_WEAPON_INFO",
                    R"({"charIndex":1,"WS":0,"weaponIndex":)" + std::to_string(items.at("rifle")) + "}");
        stage.Advance(0.3);
    }
    // Makes an empty weapon model available for download.
    static void AddWeaponModel(const std::string& model) {
        const auto bundle = std::make_shared<engine::Bundle>("guns");
        bundle->Add(model, engine::Template::Read(model, [](const std::string&) {
                        return R"({"children": [{"name": "weapon_root", "QivModelObject": {}}]})";
                    }));
        QivData::GameData::SetDataInfoTable(R"([{"Name":")" + model + R"(","QivABData":"guns"}])");
        AssetBundles::AssetBundleManager::AddLoadedAssetBundle("guns", 1, bundle);
    }
};
