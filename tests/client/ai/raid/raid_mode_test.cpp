// What players can do in a raid: take items, pay for boxes, decide about a revival, and watch each other.
#include "client/ai/raid/manager.h"
#include "client/ai/raid/pve_mode.h"
#include "client/ai/raid/pve_players.h"
#include "client/core/qiv_client.h"
#include "client/data/tables/game_data.h"
#include "client/data/tables/map_data_manager.h"
#include "client/hud/nhud_manager.h"
#include "client/hud/nhud_raid.h"
#include "client/items/model/item_manager.h"
#include "client/lobby/rooms/game_room.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/match/game_mode_adapter.h"
#include "client/net/game_hub.h"
#include "client/net/manager.h"
#include "client/net/protocol/action_protocol.h"
#include "client/net/protocol/game_protocol.h"
#include "client/net/protocol/raid_protocol.h"
#include "client/player/pv_player_viewer.h"
#include "engine/assets/bundle.h"
#include "engine/audio/audio_source.h"
#include "engine/audio/sound.h"
#include "engine/render/camera.h"
#include "tests/client/match_fixtures.h"

using namespace engine;
using namespace PVE;

namespace {

constexpr int kMedicine = 1210000001;  // item id
constexpr int kBoxCost = 1000;         // all points that a player has at the beginning
constexpr int kNobody = -1;

// A raid of the local player and one other, or two others after AddCameras(). It has no HUD.
struct Raid : MatchTest {
    enum : int { LocalIndex, OtherIndex, ThirdIndex };  // character indices

    PVEMode* mode = nullptr;
    GamePlayer* localPlayer = nullptr;
    PVE3rdPlayer* localRaidPlayer = nullptr;  // has the local player's points

    Raid() {
        QivData::GameData::SetItemInfoTable(
            R"([{"ID":1210000001,"LinkID":210000001},{"ID":1200000006,"LinkID":200000006}])");
        ConnectToGameServer();
        mode = CreateMatch<PVEMode>(ModeIndex_AIRaid);
        localPlayer = mode->GetGamePlayer().Get();
        localRaidPlayer = dynamic_cast<PVE3rdPlayer*>(mode->Create3rdPlayer("mine", LocalIndex).Get());
        mode->Create3rdPlayer("other", OtherIndex)->ukey = "other";
        localRaidPlayer->_pvePoint = PVEMode::cStartPvePoint;
        localPlayer->SetMy3rdPlayer(localRaidPlayer);
        localPlayer->SetDeadState(false);
    }
    // Adds the cameras, the arms of the first-person view, and a third player.
    void AddCameras() {
        struct ModeWithArms : GameMode {
            static void AddArms(GameMode& mode) {  // reaches a protected member
                mode.*& ModeWithArms::_pvPlayerViewer = Owned<PvPlayerViewer>(new PvPlayerViewer);
            }
        };
        ModeWithArms::AddArms(*mode);
        auto& cameras = GameCameraManager::Instance();
        cameras.Initialize(Create("arms")->Add<Camera>(), Create("eye")->Add<Camera>());
        cameras.currentPlayer = LocalIndex;
        mode->Create3rdPlayer("third", ThirdIndex)->ukey = "third";
        for (const auto& [index, player] : mode->Get3rdPlayerDictionary()) player->isParticipate = true;
    }
    // Ends the first of two stages, and plays one second of the three that the cut scene takes. Returns the
    // camera of the cut scene.
    Ref<SceneObject> BeginCutScene() {
        GameRoom::currentRoomInfo().MI = 75;  // the map
        MapTool::DataV2::MapDataManager::LoadDone(
            R"({"_dataList":[{"_mapID":75,"_stageDataList":[{"_id":1},{"_id":2,"_stageNumber":1}]}]})");
        const auto layout =
            stage.AddLayout(R"({"CutSceneSequencer": {"_cutSceneCamera": "eye", "_sequenceSetList": [
              {"_stageIndexList": [2], "_sequenceDataList": [{"_playTime": 3}]}]},
            "children": [{"name": "eye", "active": false, "Camera": {}}]})");
        QivServerCommon::GameProtocol::StageInfo firstStage, secondStage;
        firstStage.ID = 1, secondStage.ID = 2;
        Manager::Instance().Init();
        EXPECT_EQ(Manager::Instance().Setup(1, {firstStage, secondStage}, {}), Manager::kSuccess);
        ReceivePush("SYNC_STAGE_END", R"({"NextStageID":2})");
        stage.Advance(1);
        return layout->Child("eye");
    }
    // Asks the server for the medicine in a box. Returns whether the request was sent.
    bool RequestMedicine(int uid, int cost = kBoxCost) {
        return localPlayer->SendGetInteractItem(kMedicine, uid, cost);
    }
};

}  // namespace

// ---- items and points ----

TEST_F(Raid, PlayersTakeOneItemAtATimeAndPayForBoxes) {
    constexpr int kFree = 0;
    EXPECT_TRUE(RequestMedicine(1007));
    EXPECT_FALSE(RequestMedicine(1008, kFree)) << "a second request before the first answer";
    EXPECT_FALSE(mode->SendGetGameConsumable(1009));
    EXPECT_EQ(CountRequests("UPDATE_STAGE_GET_ITEM"), 1);
    EXPECT_EQ(localRaidPlayer->_pvePoint, kBoxCost);

    ReceivePush("SYNC_STAGE_GET_ITEM", R"({"UID":1008,"CI":1,"FT":1,"TV":80})");  // by the other player
    EXPECT_EQ(mode->Get3rdPlayer(OtherIndex)->replicationData._hp, 80);
    EXPECT_FALSE(mode->SendGetGameConsumable(1009));
    ReceivePush("SYNC_STAGE_GET_ITEM", R"({"UID":1007,"CI":0,"FT":4,"TV":0})");
    EXPECT_EQ(localRaidPlayer->_pvePoint, 0);
    EXPECT_FALSE(RequestMedicine(1010));
    EXPECT_TRUE(RequestMedicine(1010, kFree));

    ReceivePush("SYNC_REMOVE_DROP_ITEM", R"({"GUID":1010})");  // refuses the request
    EXPECT_TRUE(mode->SendGetGameConsumable(1009));
}

TEST_F(Raid, MedicineIsHeardFromThePlayerWhoTakesIt) {
    constexpr int kSampleRate = 44100;
    const std::vector<std::int16_t> silence(kSampleRate);
    const_cast<Bundle&>(Bundle::BuiltIn())
        .Add("drop_item_hp", std::make_shared<Sound>("drop_item_hp", kSampleRate, 1, silence));
    AddCameras();
    for (const int finder : {LocalIndex, OtherIndex}) {
        ReceivePush("SYNC_STAGE_GET_ITEM",
                    R"({"UID":1008,"FT":1,"TV":80,"CI":)" + std::to_string(finder) + "}");
        const auto sources = World::current->FindAll<AudioSource>(ObjectFilter::Active);
        const auto playingSource =
            std::ranges::find_if(sources, [](const auto& source) { return source->IsPlaying(); });
        ASSERT_NE(playingSource, sources.end());
        constexpr int kFromEverywhere = 0, kFromPosition = 1;
        EXPECT_EQ((*playingSource)->spatialBlend, finder == LocalIndex ? kFromEverywhere : kFromPosition);
        (*playingSource)->Stop();
    }
}

TEST_F(Raid, PlayersOnlyPayForItemsThatTheyReceive) {
    ASSERT_TRUE(RequestMedicine(1007));
    ReceivePush("SYNC_STAGE_GET_ITEM",
                R"({"UID":1007,"CI":1,"FT":4,"TV":0})");  // the other player was faster
    ASSERT_TRUE(RequestMedicine(1008));
    ReceivePush("SYNC_REMOVE_DROP_ITEM", R"({"GUID":1008})");
    EXPECT_EQ(localRaidPlayer->_pvePoint, kBoxCost);

    ASSERT_TRUE(RequestMedicine(1009));
    ReceivePush("SYNC_ITEM_RESPAWN", R"({"UID":1009})");  // the item stays in its box
    EXPECT_EQ(localRaidPlayer->_pvePoint, kBoxCost);

    // A weapon disappears before the server says who has received it. The first request is refused.
    QivData::GameData::SetItemInfoTable(
        R"([{"ID":5,"LinkID":110000005},{"ID":1210000001,"LinkID":210000001}])");
    QivData::GameData::SetWeaponInfo(R"([{"ID":110000005,"Class":3}])");
    WeaponButeManager::Initialize();
    for (const char* answer : {R"({"RS":1,"GUID":1010})", R"({"GUID":1010,"ID":5})"}) {
        servers.answers["FUNC_ANS_GET_DROP_ITEM"] = answer;
        EXPECT_TRUE(localPlayer->SendGetInteractItem(kRifle, 1010, kBoxCost));
        ReceivePush("SYNC_REMOVE_DROP_ITEM", R"({"GUID":1010})");
        EXPECT_FALSE(RequestMedicine(1011));
        stage.RunFrames(3);
    }
    EXPECT_EQ(localRaidPlayer->_pvePoint, 0);
    EXPECT_FALSE(RequestMedicine(1011));
}

// ---- death and revival ----

TEST_F(Raid, EliminatedPlayersWatchTheOthers) {
    ItemManager::fixedItemIds() = {0, 0, 0, 0, 0, 1200000006};
    ItemManager::Instance().SetFixedItemCountByIdx(static_cast<int>(eFixedItem::Revival_coin), 1);
    auto& cameras = GameCameraManager::Instance();
    AddCameras();
    LoadLayout("ui_ingame/ingamehud");
    NHUDManager::instance()->InitIalize();
    const auto watchedPlayerAfter = [&](double seconds) {
        stage.Advance(seconds);
        const bool isWatching = cameras.currentState == GameCameraManager::CameraState::ObservePV;
        return isWatching ? cameras.currentPlayer : kNobody;
    };
    const auto reviveMenu = NHUDManager::Find<NHUDZombieReviveMenu>();

    // RDW: seconds to decide about a revival
    ReceivePush("SYNC_DIE", R"({"charIndex":0,"RDW":10})");
    EXPECT_EQ(watchedPlayerAfter(5), kNobody) << "the player can still decide to be revived";
    EXPECT_TRUE(reviveMenu->IsRevivePopupActive());
    EXPECT_EQ(watchedPlayerAfter(6.5), OtherIndex) << "the time to decide didn't end";
    EXPECT_FALSE(reviveMenu->IsRevivePopupActive());
    EXPECT_TRUE(FindObject("watched/panel")->IsActive());
    ReceivePush("SYNC_DIE", R"({"charIndex":1,"RDW":10})");
    EXPECT_EQ(watchedPlayerAfter(2.5), ThirdIndex);
    ReceivePush("SYNC_PLAYER_OUT", R"({"charIndex":2})");
    EXPECT_EQ(watchedPlayerAfter(0), kNobody);
    EXPECT_EQ(cameras.currentPlayer, LocalIndex) << "the camera follows a player who has left";
    ReceivePush("SYNC_RESPAWN", R"({"charIndex":1})");
    EXPECT_EQ(watchedPlayerAfter(0), OtherIndex) << "the only living player isn't watched";
    stage.TakeLog();  // drops messages about missing arms and weapons
}

// ---- the host ----

// The list of players arrives while the client is still in the room, and the match only handles messages once
// its loading screen is there. So players can leave and the host can change before that.
TEST_F(Raid, KnowsTheHostAndThePlayersBeforeTheMatchLoads) {
    QivSignalR::GameHub::SetSyncLobby();
    ReceivePush(
        "SYNC_STAGE_LIST_INFO",
        R"({"hostIndex":2,"ul":[{"UKey":"mine","CI":0},{"UKey":"other","CI":1},{"UKey":"third","CI":2}]})");
    const auto& raidInfo = PVEMode::_ansSYNC_STAGE_LIST_INFO();
    EXPECT_FALSE(mode->IsHost());
    ReceivePush("SYNC_PLAYER_OUT", R"({"charIndex":2})");
    ReceivePush("SYNC_CHANGE_HOST", R"({"CI":1})");
    EXPECT_EQ(raidInfo.ul.size(), 2u);
    mode->RegisterPacketMessages();
    ReceivePush("SYNC_PLAYER_OUT", R"({"charIndex":1})");
    ReceivePush("SYNC_CHANGE_HOST", R"({"CI":0})");
    EXPECT_EQ(raidInfo.ul.size(), 1u);
    EXPECT_TRUE(mode->IsHost());
    stage.TakeLog();  // drops messages about the missing HUD
}

TEST_F(Raid, OnlyTheHostSendsDecisionsAboutMonsters) {
    constexpr int kMonster = 1000;
    ReceivePush("SYNC_CHANGE_HOST", R"({"CI":1})");
    mode->SendMoveMonster(kMonster, {}, {});
    ReceivePush("SYNC_CHANGE_HOST", R"({"CI":0})");
    mode->SendMoveMonster(kMonster, {}, {});
    mode->SendMonsterAttack(kMonster, "other");
    mode->SendMonsterAttack(kMonster, "nobody");
    ReceivePush("SYNC_CHANGE_HOST", R"({"CI":1})");
    mode->SendMonsterState(kMonster, 1);
    EXPECT_EQ(CountRequests("UPDATE_MONSTER_VELOCITY_ROTATION"), 1);
    EXPECT_EQ(CountRequests("UPDATE_MONSTER_ATTACK_PLAYER"), 1);
    EXPECT_EQ(CountRequests("UPDATE_MONSTER_CHANGE_STATE"), 0);
}

// ---- stages and cut scenes ----

TEST_F(Raid, ADefeatEndsTheCutScene) {
    GameCameraManager::Instance().SetCameraMode(GameCameraManager::CameraState::DeadCam);
    const auto cutSceneCamera = BeginCutScene();
    EXPECT_TRUE(cutSceneCamera->IsActive());
    ReceivePush("SYNC_GAME_END", R"({"winTeam":1})");
    EXPECT_FALSE(cutSceneCamera->IsActive());
    stage.Advance(3);
    EXPECT_EQ(mode->phase, GameMode::Phase::Over);
    stage.TakeLog();  // drops messages about the missing HUD
}

TEST_F(Raid, ObserversWatchAnotherPlayerIfTheirsLeavesDuringACutScene) {
    auto& cameras = GameCameraManager::Instance();
    AddCameras();
    localPlayer->SetDeadState(true);
    mode->GiveUpRevival();
    ASSERT_EQ(cameras.currentPlayer, OtherIndex);
    BeginCutScene();
    ReceivePush("SYNC_PLAYER_OUT", R"({"charIndex":1})");
    stage.Advance(4);
    EXPECT_TRUE(cameras.IsPVObserve(ThirdIndex));
    stage.TakeLog();  // drops messages about the missing HUD
}

TEST_F(Raid, AnnouncesTheFirstGoalThatHasAText) {
    using enum MapTool::eStageClearCondition;
    constexpr int kSurvive = 101037, kClearTheArea = 101039, kBoss = 101041;  // titles; messages follow them
    constexpr int kNoText = -1;
    const struct {
        std::vector<MapTool::StageClearConditionInfo> goals;
        int title;
    } stages[] = {{{{limitTime, 240}, {monsterKillCount, 12}}, kClearTheArea},
                  {{{tagetMonsterKill, 4}, {outTime, 60}}, kBoss},
                  {{{outTime, 75}}, kSurvive},
                  {{{limitTime, 240}}, kNoText}};
    for (const auto& [goals, expectedTitle] : stages) {
        const bool hasText = expectedTitle != kNoText;
        MapTool::DataV2::StageData stageData;
        stageData._stageClearCondList = goals;
        int title = 0, message = 0;
        std::string icon;
        EXPECT_EQ(PVEMode::GetStageInfoMessage(stageData, title, message, icon), hasText);
        EXPECT_EQ(title, expectedTitle);
        EXPECT_EQ(message, hasText ? expectedTitle + 1 : kNoText);
    }
}
