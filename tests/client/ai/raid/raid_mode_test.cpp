// What a raid's players may do: take what lies about, pay for boxes, come back for a coin.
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

struct Raid : MatchTest {
    PVEMode* mode = nullptr;
    GamePlayer* me = nullptr;
    PVE3rdPlayer* record = nullptr;

    Raid() {
        QivData::GameData::SetItemInfoTable(
            R"([{"ID":1210000001,"LinkID":210000001},{"ID":1200000006,"LinkID":200000006}])");
        ConnectToGameServer();
        mode = CreateMatch<PVEMode>(ModeIndex_AIRaid);
        me = mode->GetGamePlayer().Get();
        record = dynamic_cast<PVE3rdPlayer*>(mode->Create3rdPlayer("mine", 0).Get());
        mode->Create3rdPlayer("other", 1)->ukey = "other";
        record->_pvePoint = PVEMode::cStartPvePoint;
        me->SetMy3rdPlayer(record);
        me->SetDeadState(false);
    }
    void AddCameras() {  // of three who play
        struct Open : GameMode {
            static void LendArms(GameMode& mode) {
                mode.*& Open::_pvPlayerViewer = Owned<PvPlayerViewer>(new PvPlayerViewer);
            }
        };
        Open::LendArms(*mode);
        auto& cameras = GameCameraManager::Instance();
        cameras.Initialize(Create("arms")->Add<Camera>(), Create("eye")->Add<Camera>());
        cameras.currentPlayer = 0;
        mode->Create3rdPlayer("third", 2)->ukey = "third";
        for (const auto& [index, player] : mode->Get3rdPlayerDictionary()) player->isParticipate = true;
    }
    Ref<SceneObject> BeginCutScene() {  // of three seconds; answers its eye
        GameRoom::currentRoomInfo().MI = 75;
        MapTool::DataV2::MapDataManager::LoadDone(
            R"({"_dataList":[{"_mapID":75,"_stageDataList":[{"_id":1},{"_id":2,"_stageNumber":1}]}]})");
        const auto eye =
            stage
                .AddLayout(R"({"CutSceneSequencer": {"_cutSceneCamera": "eye", "_sequenceSetList": [
              {"_stageIndexList": [2], "_sequenceDataList": [{"_playTime": 3}]}]},
            "children": [{"name": "eye", "active": false, "Camera": {}}]})")
                ->Child("eye");
        QivServerCommon::GameProtocol::StageInfo first, second;
        first.ID = 1, second.ID = 2;
        Manager::Instance().Init();
        EXPECT_EQ(Manager::Instance().Setup(1, {first, second}, {}), Manager::kSuccess);
        ReceivePush("SYNC_STAGE_END", R"({"NextStageID":2})");
        stage.Advance(1);
        return eye;
    }
};

}  // namespace

TEST_F(Raid, ThingsAreTakenOneAtATimeAndPointsOpenBoxes) {
    constexpr int kMedicine = 1210000001, kCost = 1000;
    EXPECT_TRUE(me->SendGetInteractItem(kMedicine, 1007, kCost));
    EXPECT_FALSE(me->SendGetInteractItem(kMedicine, 1008, 0)) << "the first is still on its way";
    EXPECT_FALSE(mode->SendGetGameConsumable(1009));
    EXPECT_EQ(CountRequests("UPDATE_STAGE_GET_ITEM"), 1);
    EXPECT_EQ(record->_pvePoint, kCost);

    ReceivePush("SYNC_STAGE_GET_ITEM", R"({"UID":1008,"CI":1,"FT":1,"TV":80})");  // somebody else's
    EXPECT_EQ(mode->Get3rdPlayer(1)->replicationData._hp, 80);
    EXPECT_FALSE(mode->SendGetGameConsumable(1009));
    ReceivePush("SYNC_STAGE_GET_ITEM", R"({"UID":1007,"CI":0,"FT":4,"TV":0})");
    EXPECT_EQ(record->_pvePoint, 0);
    EXPECT_FALSE(me->SendGetInteractItem(kMedicine, 1010, kCost));
    EXPECT_TRUE(me->SendGetInteractItem(kMedicine, 1010, 0));

    ReceivePush("SYNC_REMOVE_DROP_ITEM", R"({"GUID":1010})");  // refused: he may try another one
    EXPECT_TRUE(mode->SendGetGameConsumable(1009));
}

TEST_F(Raid, MedicineIsHeardFromWhoeverTakesIt) {
    const std::vector<std::int16_t> second(44100);
    const_cast<Bundle&>(Bundle::BuiltIn())
        .Add("drop_item_hp", std::make_shared<Sound>("drop_item_hp", 44100, 1, second));
    AddCameras();
    for (const int who : {0, 1}) {
        ReceivePush("SYNC_STAGE_GET_ITEM", R"({"UID":1008,"FT":1,"TV":80,"CI":)" + std::to_string(who) + "}");
        const auto sources = World::current->FindAll<AudioSource>(ObjectFilter::Active);
        const auto heard = std::ranges::find_if(sources, [](const auto& each) { return each->IsPlaying(); });
        ASSERT_NE(heard, sources.end());
        EXPECT_EQ((*heard)->spatialBlend, who == 0 ? 0 : 1);
        (*heard)->Stop();
    }
}

TEST_F(Raid, NobodyPaysForWhatAnotherOneTook) {
    constexpr int kMedicine = 1210000001, kCost = 1000, kRifle = 5;
    const auto asksFor = [&](int uid) { return me->SendGetInteractItem(kMedicine, uid, kCost); };
    ASSERT_TRUE(asksFor(1007));
    ReceivePush("SYNC_STAGE_GET_ITEM", R"({"UID":1007,"CI":1,"FT":4,"TV":0})");
    ASSERT_TRUE(asksFor(1008));
    ReceivePush("SYNC_REMOVE_DROP_ITEM", R"({"GUID":1008})");
    EXPECT_EQ(record->_pvePoint, kCost);

    ASSERT_TRUE(asksFor(1009));
    ReceivePush("SYNC_ITEM_RESPAWN", R"({"UID":1009})");  // it is still there, but he isn't
    EXPECT_EQ(record->_pvePoint, kCost);

    // A weapon is gone before the server says whose it is.
    QivData::GameData::SetItemInfoTable(
        R"([{"ID":5,"LinkID":110000005},{"ID":1210000001,"LinkID":210000001}])");
    QivData::GameData::SetWeaponInfo(R"([{"ID":110000005,"Class":3}])");
    WeaponButeManager::Initialize();
    for (const char* answer : {R"({"RS":1,"GUID":1010})", R"({"GUID":1010,"ID":5})"}) {
        servers.answers["FUNC_ANS_GET_DROP_ITEM"] = answer;
        EXPECT_TRUE(me->SendGetInteractItem(kRifle, 1010, kCost));
        ReceivePush("SYNC_REMOVE_DROP_ITEM", R"({"GUID":1010})");
        EXPECT_FALSE(asksFor(1011));
        stage.RunFrames(3);
    }
    EXPECT_EQ(record->_pvePoint, 0);
    EXPECT_FALSE(asksFor(1011));
}

TEST_F(Raid, WhoIsOutWatchesThoseWhoStillPlay) {
    ItemManager::fixedItemIds() = {0, 0, 0, 0, 0, 1200000006};
    ItemManager::Instance().SetFixedItemCountByIdx(static_cast<int>(eFixedItem::Revival_coin), 1);
    auto& cameras = GameCameraManager::Instance();
    AddCameras();
    LoadLayout("ui_ingame/ingamehud");
    NHUDManager::instance()->InitIalize();
    const auto watches = [&](double later) {
        stage.Advance(later);
        return cameras.currentState == GameCameraManager::CameraState::ObservePV ? cameras.currentPlayer : -1;
    };
    const auto menu = NHUDManager::Find<NHUDZombieReviveMenu>();

    ReceivePush("SYNC_DIE", R"({"charIndex":0,"RDW":10})");
    EXPECT_EQ(watches(5), -1) << "he may still come back";
    EXPECT_TRUE(menu->IsRevivePopupActive());
    EXPECT_EQ(watches(6.5), 1) << "his time is over";
    EXPECT_FALSE(menu->IsRevivePopupActive());
    EXPECT_TRUE(FindObject("watched/panel")->IsActive());
    ReceivePush("SYNC_DIE", R"({"charIndex":1,"RDW":10})");
    EXPECT_EQ(watches(2.5), 2);
    ReceivePush("SYNC_PLAYER_OUT", R"({"charIndex":2})");
    EXPECT_EQ(watches(0), -1);
    EXPECT_EQ(cameras.currentPlayer, 0) << "himself, as nobody is left";
    ReceivePush("SYNC_RESPAWN", R"({"charIndex":1})");
    EXPECT_EQ(watches(0), 1) << "the only one there is";
    stage.TakeLog();  // nobody has arms or weapons here
}

// The list comes with the start; the match hears the pushes only once its loading screen is there.
TEST_F(Raid, KnowsWhoLeadsAndWhoIsGoneWhateverItsClientDoes) {
    QivSignalR::GameHub::SetSyncLobby();
    ReceivePush(
        "SYNC_STAGE_LIST_INFO",
        R"({"hostIndex":2,"ul":[{"UKey":"mine","CI":0},{"UKey":"other","CI":1},{"UKey":"third","CI":2}]})");
    const auto& known = PVEMode::_ansSYNC_STAGE_LIST_INFO();
    EXPECT_FALSE(mode->IsHost());
    ReceivePush("SYNC_PLAYER_OUT", R"({"charIndex":2})");
    ReceivePush("SYNC_CHANGE_HOST", R"({"CI":1})");
    EXPECT_EQ(known.ul.size(), 2u);
    mode->RegisterPacketMessages();
    ReceivePush("SYNC_PLAYER_OUT", R"({"charIndex":1})");
    ReceivePush("SYNC_CHANGE_HOST", R"({"CI":0})");
    EXPECT_EQ(known.ul.size(), 1u);
    EXPECT_TRUE(mode->IsHost());
    stage.TakeLog();  // there is no HUD
}

TEST_F(Raid, OnlyTheHostSpeaksForMonsters) {
    ReceivePush("SYNC_CHANGE_HOST", R"({"CI":1})");
    mode->SendMoveMonster(1000, {}, {});
    ReceivePush("SYNC_CHANGE_HOST", R"({"CI":0})");
    mode->SendMoveMonster(1000, {}, {});
    mode->SendMonsterAttack(1000, "other");
    mode->SendMonsterAttack(1000, "nobody");
    ReceivePush("SYNC_CHANGE_HOST", R"({"CI":1})");
    mode->SendMonsterState(1000, 1);
    EXPECT_EQ(CountRequests("UPDATE_MONSTER_VELOCITY_ROTATION"), 1);
    EXPECT_EQ(CountRequests("UPDATE_MONSTER_ATTACK_PLAYER"), 1);
    EXPECT_EQ(CountRequests("UPDATE_MONSTER_CHANGE_STATE"), 0);
}

TEST_F(Raid, ThatIsLostDuringACutSceneShowsItsEndAtOnce) {
    GameCameraManager::Instance().SetCameraMode(GameCameraManager::CameraState::DeadCam);
    const auto eye = BeginCutScene();
    EXPECT_TRUE(eye->IsActive());
    ReceivePush("SYNC_GAME_END", R"({"winTeam":1})");
    EXPECT_FALSE(eye->IsActive());
    stage.Advance(3);
    EXPECT_EQ(mode->phase, GameMode::Phase::Over);
    stage.TakeLog();  // there is no HUD
}

TEST_F(Raid, WhoWatchesOneThatLeavesDuringACutSceneWatchesAnotherAfterIt) {
    auto& cameras = GameCameraManager::Instance();
    AddCameras();
    me->SetDeadState(true);
    mode->GiveUpRevival();
    ASSERT_EQ(cameras.currentPlayer, 1);
    BeginCutScene();
    ReceivePush("SYNC_PLAYER_OUT", R"({"charIndex":1})");
    stage.Advance(4);
    EXPECT_TRUE(cameras.IsPVObserve(2));
    stage.TakeLog();  // there is no HUD
}

TEST_F(Raid, TheGoalThatDecidesIsAnnounced) {
    using enum MapTool::eStageClearCondition;
    const struct {
        std::vector<MapTool::StageClearConditionInfo> goals;
        int title;
    } stages[] = {{{{limitTime, 240}, {monsterKillCount, 12}}, 101039},
                  {{{tagetMonsterKill, 4}, {outTime, 60}}, 101041},
                  {{{outTime, 75}}, 101037},
                  {{{limitTime, 240}}, -1}};
    for (const auto& each : stages) {
        MapTool::DataV2::StageData data;
        data._stageClearCondList = each.goals;
        int title = 0, message = 0;
        std::string icon;
        EXPECT_EQ(PVEMode::GetStageInfoMessage(data, title, message, icon), each.title != -1);
        EXPECT_EQ(title, each.title);
        EXPECT_EQ(message, each.title == -1 ? -1 : each.title + 1);
    }
}
