// Who comes into a match that runs: what he sees of the others, and what he has in his hands.
#include "client/ai/raid/manager.h"
#include "client/ai/raid/pve_mode.h"
#include "client/data/asset_bundle_manager.h"
#include "client/hud/nhud_mobile_input_ui.h"
#include "client/hud/nhud_observe_menu.h"
#include "client/hud/nhud_player_hp_bar.h"
#include "client/items/model/item_manager.h"
#include "client/lobby/rooms/game_room.h"
#include "client/match/bomb_game_mode.h"
#include "client/match/in_game_loading_scene.h"
#include "client/match/match_events.h"
#include "client/net/protocol/action_protocol.h"
#include "client/net/protocol/bomb_protocol.h"
#include "client/net/protocol/game_protocol.h"
#include "client/net/protocol/joining_protocol.h"
#include "client/net/protocol/raid_protocol.h"
#include "client/net/protocol/round_protocol.h"
#include "client/world/map/breakables.h"
#include "client/world/map/map_events.h"
#include "client/world/map/qiv_world.h"
#include "client/world/models/qiv_gv_model_factory.h"
#include "client/world/models/qiv_pv_model_factory.h"
#include "engine/assets/bundle.h"
#include "engine/assets/template.h"
#include "engine/audio/audio_source.h"
#include "engine/audio/sound.h"
#include "engine/physics/collider.h"
#include "tests/client/armed_player_test.h"

using namespace engine;
using namespace QivServerCommon::GameProtocol;

namespace {

struct LateJoin : ArmedPlayerTest {
    ANS_INTRUSION_LOADING_END now;

    PlayerSnapshotInfo& Add(const std::string& ukey, int index, int team, const glm::vec3& place) {
        PlayerSnapshotInfo& player = now.PSIL.emplace_back();
        player.UKey = player.NN = ukey;
        player.CI = static_cast<std::int16_t>(index);
        player.T = static_cast<std::uint8_t>(team);
        player.PRI.HP = 70;
        player.PRI.PG = true;
        player.PWI = {{0, items.at("rifle"), 90, 30}};
        player.CWID = items.at("rifle");
        player.vPos = place;
        return player;
    }
    // Two play already: a mate who ducks, and a foe who has fallen.
    void JoinLate(eModeIndex kind, MatchPhase phase, std::uint8_t team = 0) {
        StartMatch(kind);
        mode->Clear();
        const auto floor = Create("floor");
        floor->layer = stage.world.layers.IndexOf("WorldModel");
        floor->Add<BoxCollider>()->size = {200, 1, 200};
        MyInfo::Instance().UKey = "late";
        now = {};
        now.GSI.PH = phase;
        now.GSI.LT = 2;
        Add("mate", 0, 0, {20, 0.5f, 5}).state = 1;
        Add("foe", 8, 1, {-20, 0.5f, 5}).PRI.DS = true;
        GameRoom::sData().Set("late", {}).TI = team;
        PlayerSnapshotInfo& me = Add("late", 1, team, {});
        me.PRI = {.S = 300, .KC = 1, .DS = true};
        mode->OnReceiveIntrusionLoadingEnd(ToJson(now));
        stage.Advance(0.2);
    }
    void Watch() {  // as who has no player of his own
        JoinLate(ModeIndex_TeamDeath, MatchPhase::Playing, 2);
        Controls::Instance().isCursorLocked = false;
        GameCameraManager::Instance().currentPlayer = -1;
        NHUDManager::instance()->Show();
        NHUDManager::instance()->SetObserveHUD();
        HudElement<NHUDObserveMenu>()->OnRoundStartReady();
        FindObject("watching/all/help")->SetActive(false);
        stage.Advance(0.3);
    }
    static void Serve(const std::string& model) {
        const auto bundle = std::make_shared<Bundle>("guns");
        bundle->Add(model, Template::Read(model, [](const std::string&) {
                        return R"({"children": [{"name": "weapon_root", "QivModelObject": {}}]})";
                    }));
        QivData::GameData::SetDataInfoTable(R"([{"Name":")" + model + R"(","QivABData":"guns"}])");
        AssetBundles::AssetBundleManager::AddLoadedAssetBundle("guns", 1, bundle);
    }
    void Respawn() {
        ReceivePush("SYNC_RESPAWN", R"({"charIndex":1,"vPos":{"x":0,"y":1,"z":0}})");
        ReceivePush("SYNC_WEAPON_INFO",
                    R"({"charIndex":1,"WS":0,"weaponIndex":)" + std::to_string(items.at("rifle")) + "}");
        stage.Advance(0.3);
    }
};

}  // namespace

TEST_F(LateJoin, ShowsSomebodyToWhoOnlyWatches) {
    Watch();
    const auto& cameras = GameCameraManager::Instance();
    EXPECT_TRUE(cameras.IsPVObserve(0)) << "the other one lies on the ground";
    PlayerAt(0)->IsDead = true;
    stage.SendKey('y', true), stage.SendKey('y', false);  // too late to see him from behind
    stage.Advance(3);
    EXPECT_EQ(cameras.currentState, GameCameraManager::CameraState::DeadCam);
    stage.SendKey('t', true), stage.SendKey('t', false);
    PlayerAt(0)->IsDead = false;
    stage.Advance(0.2);
    EXPECT_TRUE(cameras.IsPVObserve(0)) << "the first one who is back";
}

// Servers bring one back after two seconds, or a little later.
TEST_F(LateJoin, WhoeverWatchesGoesOnWithWhomHeFollowsIfHeIsBackInTime) {
    using enum GameCameraManager::CameraState;
    auto& cameras = GameCameraManager::Instance();
    for (const double away : {2.0, 2.3, 3.5}) {
        Watch();
        ReceivePush("SYNC_RESPAWN", R"({"charIndex":8,"vPos":{"x":9,"y":1,"z":0}})");
        for (const char* view : {"first", "behind"}) {
            SCOPED_TRACE(view + std::string(" after ") + std::to_string(away));
            stage.Tap(FindObject("watching/all/foot")->FindDescendant(view)->Get<Widget>()),
                stage.RunFrames(2);
            const int followed = cameras.currentPlayer;
            const auto say = [&](const char* push, const std::string& more) {
                ReceivePush(push, "{\"charIndex\":" + std::to_string(followed) + "," + more + "}");
            };
            say("SYNC_DIE", "\"killerIndex\":" + std::to_string(8 - followed));
            stage.Advance(away);
            EXPECT_EQ(cameras.currentPlayer, away < 3 ? followed : 8 - followed);
            say("SYNC_RESPAWN", R"("vPos":{"x":30,"y":1,"z":0})");
            stage.RunFrames(1);
            EXPECT_EQ(cameras.currentPlayer, away < 3 ? followed : 8 - followed);
            const bool isFirst = view == std::string("first");
            EXPECT_EQ(cameras.currentState, isFirst ? ObservePV : ObserveGV);
            const glm::quat eyes = PlayerAt(cameras.currentPlayer)->Gv_LookRot();
            if (isFirst)
                EXPECT_GT(std::abs(glm::dot(eyes, GameCameraManager::ViewRotation())), 0.999f) << "at once";
        }
        cameras.OnExitWorld();
        TearDown();
    }
}

TEST_F(LateJoin, FindsTheCraneWhereTheOthersSeeIt) {
    ConnectToGameServer();
    JoinLate(ModeIndex_TeamDeath, MatchPhase::Playing);
    const auto crane = Create("crane")->Add<CrainEvent>();
    crane->ObjectNumber = 3;
    Create("map")->Add<QivWorld>()->InteractionObjects = {crane};
    const auto button = Create("button")->Add<QivButtonTrigger>();
    button->Event = crane;
    now.GSI.UO = {3};
    mode->OnReceiveIntrusionLoadingEnd(ToJson(now));
    EXPECT_FALSE(crane->isDown);
    const auto stands = [this](int state) {
        ReceivePush("SYNC_USE_OBJECT", R"({"ON":3,"S":)" + std::to_string(state) + "}");
    };
    stands(0);
    EXPECT_TRUE(crane->isDown) << "what the others did while he came in, or while his line was slow";
    stands(1);
    EXPECT_FALSE(crane->isDown);
    stage.Advance(2.1);
    servers.requests.clear();
    stands(0);
    EXPECT_TRUE(crane->isDown);
    button->DoAction();
    EXPECT_TRUE(crane->isDown) << "it still moves";
    EXPECT_EQ(CountRequests("UPDATE_USE_OBJECT"), 0);
    stage.Advance(2.1);
    button->DoAction();
    EXPECT_FALSE(crane->isDown);
    EXPECT_EQ(CountRequests("UPDATE_USE_OBJECT"), 1);
    EXPECT_NE(servers.requests.back().text.find(R"("S":1)"), std::string::npos);
    stands(1);
    EXPECT_FALSE(crane->isDown) << "two have pressed at once";
    stands(0), stands(1);
    EXPECT_FALSE(crane->isDown) << "somebody had pressed before him";
}

TEST_F(LateJoin, FindsBrokenWhatIsBrokenForTheOthers) {
    ConnectToGameServer();
    JoinLate(ModeIndex_TeamDeath, MatchPhase::Playing);
    const auto map = Create("map");
    map->Add<QivWorld>();
    std::vector<Ref<QivBreakableObject>> boxes;
    for (int i = 0; i < 4; ++i) {
        boxes.push_back(Create("box", map)->Add<QivBreakableObject>());
        boxes[i]->isBreakable = true;
    }
    const auto whole = [&] {
        std::string all;
        for (const auto& box : boxes) all += box->Owner().IsActive() ? 'o' : 'x';
        return all;
    };
    now.GSI.BO = {1, 7};
    mode->OnReceiveIntrusionLoadingEnd(ToJson(now));
    EXPECT_EQ(whole(), "oxoo");
    ReceivePush("SYNC_BREAK_OBJECT", R"({"ON":2})");
    EXPECT_EQ(whole(), "oxxo");
    servers.requests.clear();
    boxes[3]->Breake();
    stage.Advance(0.1);
    ASSERT_EQ(CountRequests("UPDATE_BREAK_OBJECT"), 1);
    EXPECT_NE(servers.requests.front().text.find("\"ON\":3"), std::string::npos);
}

TEST_F(LateJoin, HasAllThatOneNeedsToFight) {
    for (const MatchPhase phase : {MatchPhase::Playing, MatchPhase::Ready}) {
        SCOPED_TRACE(static_cast<int>(phase));
        JoinLate(ModeIndex_TeamDeath, phase);
        EXPECT_FALSE(FindObject("cross/dot")->IsActive()) << "there is nothing to aim with";
        if (phase == MatchPhase::Ready) {
            EXPECT_EQ(VisibleText("start/all/count"), "2");
            ReceivePush("SYNC_ROUND_START", "{}");  // before he appears
        }
        Respawn();
        EXPECT_TRUE(LocalPlayer().CanAct());
        for (const char* part : {"cross/dot", "live/stick", "weapons/slot0"})
            EXPECT_TRUE(FindObject(part) && FindObject(part)->IsActive()) << part;
        EXPECT_EQ(PlayerAt(1)->replicationData._score, 300);
        TearDown();
    }
}

TEST_F(LateJoin, SeesEverybodyWhereHeIs) {
    JoinLate(ModeIndex_TeamDeath, MatchPhase::Playing);
    const auto mate = PlayerAt(0), foe = PlayerAt(8);
    ASSERT_TRUE(mate && foe);
    EXPECT_EQ(mate->GetPos(), glm::vec3(20, 0.5f, 5));
    EXPECT_EQ(mate->PoseState, CharPoseState::Pose_Sit);
    EXPECT_EQ(mate->replicationData._hp, 70);
    EXPECT_EQ(mate->curWeaponItemID, items.at("rifle"));
    EXPECT_TRUE(foe->IsDead);
    EXPECT_TRUE(HudElement<NHUDPlayerHpBar>()->HasNamePlate(0));
    Kill(8, 0, 1);
    EXPECT_EQ(Medal(), "") << "his team's first kill was before his time";
}

TEST_F(LateJoin, SeesTheBombOnlyWhereThereIsOne) {
    struct Case {
        const char* said;
        bool isSeen;
        int site, carrier;
    };
    for (const Case& one : {Case{R"({"BS":2,"RBT":17,"HBCI":-1,"PX":5,"FO":true})", true, 2, -1},
                            {R"({"BS":0,"HBCI":-1,"PX":5})", true, 0, -1},
                            {R"({"BS":0,"HBCI":0,"PX":5})", false, 0, 0},
                            {nullptr, false, 0, -1}}) {
        SCOPED_TRACE(one.said ? one.said : "between rounds");
        StartMatch(ModeIndex_BombMatch);
        auto* bombs = dynamic_cast<BombGameMode*>(mode);
        bombs->dropedC4 = Create("C4")->Add<C4Script>();
        bombs->dropedC4->Init();
        if (one.said) ReceivePush("SYNC_BLASTING_MODE_STATE_INFO", one.said);
        bombs->ApplySnapshot({});
        EXPECT_EQ(bombs->DroppedC4ActiveSelf(), one.isSeen);
        EXPECT_EQ(bombs->CurrentBombSite(), one.site);
        EXPECT_EQ(bombs->c4HavePlayerIndex, one.carrier);
        EXPECT_EQ(bombs->IsReceiveFindOutC4, one.site > 0);
        TearDown();
    }
}

TEST_F(LateJoin, ReadsThatHeHasToWaitForTheNextRound) {
    struct Case {
        eModeIndex kind;
        MatchPhase phase;
        std::uint8_t team;
        bool waits;
    };
    for (const auto& [kind, phase, team, waits] : {Case{ModeIndex_BombMatch, MatchPhase::Playing, 0, true},
                                                   {ModeIndex_BombMatch, MatchPhase::Playing, 2, false},
                                                   {ModeIndex_BombMatch, MatchPhase::Ready, 0, false},
                                                   {ModeIndex_Eliminate, MatchPhase::RoundEnded, 1, true},
                                                   {ModeIndex_TeamDeath, MatchPhase::Playing, 0, false}}) {
        SCOPED_TRACE(testing::Message() << kind << " " << static_cast<int>(phase) << " " << int{team});
        JoinLate(kind, phase, team);
        EXPECT_EQ(FindObject("start/waiting")->IsActive(), waits);
        MatchEvents::Instance().roundEnded(0, true);
        EXPECT_FALSE(FindObject("start/waiting")->IsActive()) << "it says who won, and who attacks now";
        ReceivePush("SYNC_ROUND_START_READY", R"({"waitingTime":5,"HBCI":-1})");
        EXPECT_FALSE(FindObject("start/waiting")->IsActive());
        TearDown();
    }
}

TEST_F(LateJoin, HasNoBombThatAnotherOneCarries) {
    JoinLate(ModeIndex_BombMatch, MatchPhase::Ready);
    ItemManager::fixedItemIds().assign(16, items.at("pistol"));  // it looks like one
    mode->OnReceiveIntrusionLoadingEnd(ToJson(now));
    ReceivePush("SYNC_GET_DROP_C4", R"({"CI":0})");
    Respawn();
    const auto bomb = PlayerAt(1)->weaponSlotMgr->GetPlayerWeapon(eEquipSlot::MODEITEMSLOT1);
    ASSERT_TRUE(bomb);
    EXPECT_FALSE(bomb->enable);
}

// Also for those who were there before: he stands nowhere until he appears.
TEST_F(LateJoin, IsSeenOnceHeAppears) {
    StartMatch(ModeIndex_TeamDeath);
    SYNC_INTRUSION_START_PLAYER_INFO news;
    news.PSI = Add("guest", 9, 1, {});
    news.PSI.PRI = {.S = 300, .KC = 1, .DS = true};
    ReceivePush("SYNC_INTRUSION_START_PLAYER_INFO", ToJson(news));
    ASSERT_TRUE(PlayerAt(9));
    EXPECT_TRUE(PlayerAt(9)->IsDead);
    EXPECT_EQ(PlayerAt(9)->replicationData._score, 300) << "he has been here before";
    ReceivePush("SYNC_RESPAWN", R"({"charIndex":9,"vPos":{"x":3,"y":0,"z":0}})");
    EXPECT_FALSE(PlayerAt(9)->IsDead);
}

// Stairs hold who walks, and let shots through.
TEST_F(LateJoin, StandsWhereHeStood) {
    StartMatch(ModeIndex_TeamDeath);
    for (const auto& [layer, height] : {std::pair("WorldModel", 0.0f), {"Character_Collider", 5.0f}}) {
        const auto floor = Create("floor");
        floor->layer = stage.world.layers.IndexOf(layer);
        floor->SetPosition({0, height - 0.5f, 0});
        floor->Add<BoxCollider>()->size = {50, 1, 50};
    }
    for (const int who : {Me, Mate}) {
        ReceivePush("SYNC_RESPAWN",
                    R"({"vPos":{"x":3,"y":5,"z":0},"charIndex":)" + std::to_string(who) + "}");
        EXPECT_NEAR(PlayerAt(who)->GetPos().y, 5, 0.1f);
    }
}

TEST_F(LateJoin, SeesTheMapWhereNobodyIsLeftToWatch) {
    for (const auto& [kind, phase] : {std::pair(ModeIndex_BombMatch, MatchPhase::Playing),
                                      std::pair(ModeIndex_TeamDeath, MatchPhase::Waiting),
                                      std::pair(ModeIndex_DeathMatch, MatchPhase::Waiting)}) {
        SCOPED_TRACE(static_cast<int>(kind));
        JoinLate(kind, phase);
        PlayerAt(0)->IsDead = true;
        Copy(tools::ReadSourceLayout("content", "scenes/ingameloadingscene").get());
        stage.RunFrames(2);
        stage.world.Find<InGameLoadingScene>()->StopCoroutines();  // the map that it leads to is here already
        stage.Advance(4);
        EXPECT_FALSE(stage.world.Find<InGameLoadingScene>()) << "he looks at the loading picture";
        EXPECT_EQ(GameCameraManager::Instance().currentState, GameCameraManager::CameraState::BombCam);
        TearDown();
    }
}

// Somebody may pick it up: he needs it in his own hands.
TEST_F(LateJoin, BringsAGunThatNobodyHasSeenYet) {
    StartMatch(ModeIndex_TeamDeath);
    const int gun = items.at("pelican");
    const std::string model = WeaponButeManager::GetWeaponInfo(gun)->_PVWeaponModel;
    Serve(model);
    SYNC_INTRUSION_START_PLAYER_INFO news;
    news.PSI = Add("guest", 9, 1, {});
    news.PSI.BID[0] = gun;
    ReceivePush("SYNC_INTRUSION_START_PLAYER_INFO", ToJson(news));
    stage.Advance(0.5);
    EXPECT_TRUE(Define::QivPVModelFactory().GetWeaponObject(model, QivPVModelFactory::WeaponHandType_Base));
}

// A mate who is hurt, one who has fallen, and one who has left while he loaded. He himself is as he was.
TEST_F(LateJoin, FindsARaidAsItIsNow) {
    constexpr int kPistol = static_cast<int>(eEquipSlot::WEAPONSLOT_PISTOL),
                  kThrown = static_cast<int>(eEquipSlot::WEAPONSLOT_THROWN);
    for (const auto& [stands, held] : {std::pair(true, kPistol), {true, kThrown}, {false, kPistol}}) {
        SCOPED_TRACE(Format("{0}, {1}", stands, held));
        MapTool::DataV2::MapDataManager::LoadDone(R"({"_dataList":[{"_mapID":75,"_stageDataList":[
            {"_id":1,"_spawnPointDataList":[{"_type":1,"_vbspt":0},{"_type":1,"_vbspt":1},{"_type":1,"_vbspt":2},{"_type":1,"_vbspt":3}]},
            {"_id":2,"_stageNumber":1}]}]})");
        GameRoom::currentRoomInfo().MI = 75;
        StartMatch(ModeIndex_AIRaid);
        auto& list = PVE::PVEMode::_ansSYNC_STAGE_LIST_INFO();
        list = {};
        list.SI.resize(2);
        list.SI[0].ID = 1;
        list.SI[1].ID = 2;
        constexpr auto kLaidDown = eEquipSlot::WEAPONSLOT_MAIN_2;
        PlayerAt(Me)->weaponSlotMgr->InitByServerData(
            {{static_cast<int>(kLaidDown), items.at("walrus"), 90, 30}});
        RaidSnapshotInfo& raid = now.RSI;
        raid = {};
        raid.SID = 2;
        raid.HI = Mate;
        raid.SK = 3;
        raid.RDW = stands ? 0 : 60;
        const auto add = [&](int index, int health, int kills) {
            auto& one = raid.RL.emplace_back();
            one.CI = static_cast<std::int16_t>(index);
            one.HP = static_cast<std::int16_t>(health);
            one.KC = static_cast<std::int16_t>(kills);
            one.vPos = glm::vec3(5 * index, 0, 0);
        };
        add(Me, stands ? 70 : 0, 4);
        raid.RL[0].WS = held;
        for (const auto& [name, slot] : {std::pair("rifle", 0), {"pistol", kPistol}, {"frag", kThrown}}) {
            auto& weapon = raid.WL.emplace_back();
            weapon.ID = items.at(name);
            weapon.WS = slot;
            if (slot != kThrown) weapon.CA = 3, weapon.MA = 7, weapon.MZ = 12;
        }
        add(Mate, 40, 3);
        add(Foe, 0, 2);
        mode->OnReceiveIntrusionLoadingEnd(ToJson(now));
        stage.Advance(0.5);
        EXPECT_EQ(LocalPlayer().CanAct(), stands);
        EXPECT_EQ(PlayerAt(Mate)->replicationData._hp, 40);
        EXPECT_FALSE(PlayerAt(Mate)->IsDead);
        EXPECT_TRUE(PlayerAt(Foe)->IsDead);
        EXPECT_FALSE(PlayerAt(Foe2));
        if (stands) {
            EXPECT_TRUE(FindObject("cross/dot")->IsActive());
            EXPECT_EQ(PlayerAt(Me)->replicationData._hp, 70);
            const auto weapon = LocalPlayer().GetCurWeapon();
            ASSERT_TRUE(weapon);
            EXPECT_EQ(weapon->weaponItemID, items.at(held == kPistol ? "pistol" : "rifle"));
            EXPECT_EQ(weapon->CurAmmo * 100 + weapon->CurMaxAmmo, 307);
            EXPECT_FALSE(PlayerAt(Me)->weaponSlotMgr->GetPlayerWeapon(kLaidDown));
        }
        TearDown();
    }
}

// Servers bring one back after two seconds, or a little later.
TEST_F(LateJoin, OthersEyesDontFlashUpBeforeOnesReturn) {
    using enum GameCameraManager::CameraState;
    auto& cameras = GameCameraManager::Instance();
    JoinLate(ModeIndex_DeathMatch, MatchPhase::Waiting);
    stage.Advance(2.1);
    EXPECT_EQ(cameras.currentState, DeadCam) << "the other one has only waited for him";
    for (const bool returns : {true, false}) {
        StartMatch(returns ? ModeIndex_DeathMatch : ModeIndex_Eliminate);
        ReceivePush("SYNC_DIE", R"({"charIndex":0,"killerIndex":2})");
        stage.Advance(2.3);
        EXPECT_EQ(cameras.currentState, returns ? DeadCam : ObservePV);
        stage.Advance(1);
        EXPECT_TRUE(cameras.IsPVObserve(returns ? Foe : Mate)) << "nothing has brought him back";
        cameras.OnExitWorld();
        TearDown();
    }
}

TEST_F(LateJoin, TheDeadWatchAnotherOneWhenTheirsLeaves) {
    StartMatch(ModeIndex_Eliminate);
    AddPlayer("Third");
    for (const int foe : {Foe, Foe2}) PlayerAt(foe)->IsDead = true;
    LocalPlayer().SetDeadState(true);
    auto& cameras = GameCameraManager::Instance();
    cameras.SetPlayer(Mate, GameCameraManager::CameraState::ObservePV);
    ReceivePush("SYNC_PLAYER_OUT", R"({"charIndex":1})");
    EXPECT_EQ(cameras.currentPlayer, 4);
    ReceivePush("SYNC_PLAYER_OUT", R"({"charIndex":4})");
    EXPECT_EQ(cameras.currentPlayer, int(Me)) << "nobody is left";
}

TEST_F(LateJoin, NobodyIsNamedBelowTheTickingBomb) {
    StartMatch(ModeIndex_BombMatch);
    for (const int fallen : {Me, Foe, Foe2}) PlayerAt(fallen)->IsDead = true;
    LocalPlayer().SetDeadState(true);
    MatchEvents::Instance().observingStarted();
    GameCameraManager::Instance().SetPlayer(Mate, GameCameraManager::CameraState::ObservePV);
    ReceivePush("SYNC_FINISH_SETUP_C4", R"({"SI":2,"bombTime":40})");
    EXPECT_TRUE(FindObject("watched/panel")->IsActive());
    ReceivePush("SYNC_PLAYER_OUT", R"({"charIndex":1})");
    EXPECT_EQ(GameCameraManager::Instance().currentState, GameCameraManager::CameraState::BombCam);
    EXPECT_FALSE(FindObject("watched/panel")->IsActive());
}

TEST_F(LateJoin, AWindowOfAnotherShapeShowsAsMuchToTheSidesUnlessItIsNarrow) {
    StartMatch(ModeIndex_TeamDeath);
    auto& cameras = GameCameraManager::Instance();
    const auto fov = [&](const glm::vec2& window) {
        Screen::Instance().size = window;
        cameras.Update();
        return cameras.GetCameraFov(GameCameraManager::CameraType::GameCamera);
    };
    PlayerAt(Mate)->ChangeWeapon(items.at("sniper"));
    ReceivePush("SYNC_USER_ZOOM_STEP", R"({"charIndex":1,"zoomStep":1})");
    for (const int who : {Mate, Foe}) {  // through a scope, and without one
        cameras.SetPlayer(who, GameCameraManager::CameraState::ObservePV);
        const float flat = fov({1600, 800});
        EXPECT_FLOAT_EQ(fov({1200, 900}) / flat, 1.5f);
        EXPECT_FLOAT_EQ(fov({960, 1040}) / flat, 1.5f);
        EXPECT_FLOAT_EQ(fov({1080, 1920}) / flat, 1.5f) << "upright";
    }
}

TEST_F(LateJoin, AScopeStaysWithTheSniper) {
    using enum GameCameraManager::CameraState;
    StartMatch(ModeIndex_TeamDeath);
    auto& cameras = GameCameraManager::Instance();
    const auto watch = [&](int who) {
        cameras.SetPlayer(who, ObservePV);
        stage.RunFrames(1);
        return FindObject("scope/glass")->IsActive();
    };
    PlayerAt(Mate)->ChangeWeapon(items.at("sniper"));
    PlayerAt(Foe)->ChangeWeapon(items.at("rifle"));
    const float wide = cameras.GetCameraFov(GameCameraManager::CameraType::GameCamera);
    for (const int step : {1, 2}) {
        SCOPED_TRACE(step);
        ReceivePush("SYNC_USER_ZOOM_STEP", R"({"charIndex":1,"zoomStep":)" + std::to_string(step) + "}");
        EXPECT_TRUE(watch(Mate));
        EXPECT_FALSE(watch(Foe));
        EXPECT_TRUE(watch(Mate));
        cameras.SetCameraMode(WorldCamera);  // a raid shows its boss
        EXPECT_FALSE(FindObject("scope/glass")->IsActive());
        cameras.SetCameraMode(ObservePV);
        EXPECT_TRUE(FindObject("scope/glass")->IsActive());
        cameras.SetCameraMode(DeadCam);  // he has fallen
        EXPECT_FALSE(FindObject("scope/glass")->IsActive());
        EXPECT_FALSE(FindObject("cross/dot")->IsActive());
        EXPECT_FLOAT_EQ(cameras.GetCameraFov(GameCameraManager::CameraType::GameCamera), wide);
    }
}

TEST_F(LateJoin, WhoWatchesAimsAsTheOtherOneDoes) {
    StartMatch(ModeIndex_TeamDeath);
    LocalPlayer().SetCurWeapon(
        PlayerAt(Me)->weaponSlotMgr->Replace(eEquipSlot::WEAPONSLOT_MAIN_1, items.at("sniper"), 90, 30, 30));
    auto& cameras = GameCameraManager::Instance();
    cameras.SetPlayer(Mate, GameCameraManager::CameraState::ObservePV);
    for (const auto& [gun, hasLines] : {std::pair("rifle", true), {"sniper", false}, {"pistol", true}}) {
        cameras.OnChangeWeapon(Mate, items.at(gun));
        PlayerAt(Mate)->ChangeWeapon(items.at(gun));
        stage.Advance(0.3);
        EXPECT_EQ(FindObject("cross/dot")->IsActive() && FindObject("cross/l")->Get<Sprite>()->alpha > 0,
                  hasLines)
            << gun;
    }
}

TEST_F(LateJoin, ARunnerWhoIsWatchedFromBehindDoesntTremble) {
    StartMatch(ModeIndex_TeamDeath);
    const auto runner = PlayerAt(Mate);
    runner->CreateGvViewer();
    GameCameraManager::Instance().SetPlayer(Mate, GameCameraManager::CameraState::ObserveGV);
    for (int i = 0; i < 20; ++i) {
        if (i % 5 == 0) runner->SetGoalPos({0, 0, 0.2f * static_cast<float>(i)}, {0, 0, 7});
        stage.RunFrames(1, i % 3 == 0 ? 0.04 : 0.02);
        mode->Update();
        EXPECT_NEAR(glm::distance(GameCameraManager::ViewPosition(), runner->GetEyePos()), 5, 1e-3);
    }
}

TEST_F(LateJoin, AWatcherWhoseMouseTurnsTheCameraCanClickTheHelpAway) {
    Watch();
    for (const int key : std::initializer_list<int>{'y', keys::CapsLock})
        stage.SendKey(key, true), stage.RunFrames(1);
    EXPECT_FALSE(MatchEvents::Instance().needsCursor());
    FindObject("watching/all/help")->SetActive(true);
    EXPECT_TRUE(MatchEvents::Instance().needsCursor());
}

TEST_F(LateJoin, WhoWatchesHearsTheShots) {
    StartMatch(ModeIndex_TeamDeath);
    const std::vector<std::int16_t> second(44100);
    const_cast<Bundle&>(Bundle::BuiltIn()).Add("bang", std::make_shared<Sound>("bang", 44100, 1, second));
    const auto heard = [] {
        return std::ranges::count_if(World::current->FindAll<AudioSource>(), [](const auto& source) {
            return source->clip && source->clip->name == "bang";
        });
    };
    for (const auto& [gun, push] : {std::pair("rifle", "SYNC_FIRE"), {"rocket", "SYNC_FIRE_LAUNCHER"}}) {
        const int item = items.at(gun);
        const_cast<WEAPONINFO&>(*WeaponButeManager::GetWeaponInfo(item))._PVGunSoundName[0] = "bang";
        PlayerAt(Mate)->ChangeWeapon(item);
        GameCameraManager::Instance().SetPlayer(Mate, GameCameraManager::CameraState::ObservePV);
        const auto before = heard();
        ReceivePush(push, R"({"charIndex":1,"CI":1,"weaponIndex":)" + std::to_string(item) + "}");
        EXPECT_EQ(heard(), before + 1) << gun;
    }
}

TEST_F(LateJoin, AFlashBlindsNobodyWhoHasFallen) {
    JoinLate(ModeIndex_TeamDeath, MatchPhase::Playing);
    Respawn();
    const int flash = items.at("flash");
    auto& grenade = const_cast<WEAPONINFO&>(*WeaponButeManager::GetWeaponInfo(flash));
    grenade.fRange = 25;
    Serve(grenade._GVWeaponModel);
    Define::QivGVModelFactory().DownloadWeaponAssets(flash, {});
    for (const bool lives : {true, false}) {
        PlayerAt(1)->IsDead = !lives;
        mode->OnRecevieSetThrowGrenade(0, flash, {0, 1, 2}, {});
        stage.Advance(2.5);
        EXPECT_EQ(FindObject("flash/all")->IsActive(), lives);
        stage.Advance(9);
    }
}

TEST_F(LateJoin, WhoeverWatchesSeesTheEnemiesOfTheOneHeFollows) {
    struct Marked : Game3rdPlayer {
        using Game3rdPlayer::Game3rdPlayer;
        int mark = 1;
        void SetTeam(int marker) override { mark = marker; }
    };
    struct Marking : GameMode {
        using GameMode::Create3rdPlayer;
        Owned<Game3rdPlayer> Create3rdPlayer() override { return Owned<Game3rdPlayer>(new Marked(*this)); }
    };
    Marking rules;
    CreateMatch(&rules);
    mode->OnRecevieSetEnterMyInfo(20, Game3rdPlayer::OBSERVER_TEAM, "Heron_7");
    for (const char* name : {"Wasp", "Rail_Rat", "Mira"}) AddPlayer(name);
    GameCameraManager::Instance().currentPlayer = Me;
    for (const int who : {Me, Mate, Foe}) {
        ReceivePush("SYNC_RESPAWN", R"({"vPos":{},"charIndex":)" + std::to_string(who) + "}");
        EXPECT_EQ(dynamic_cast<Marked&>(*PlayerAt(who)).mark, who == Foe ? 0 : -1);
    }
}

TEST_F(LateJoin, AnObserverTurnsHisCameraWithAFinger) {
    Watch();
    stage.Tap(FindObject("watching/all/foot/behind")->Get<Widget>()), stage.RunFrames(2);
    const auto area = FindObject("watching/all/turn");
    const glm::vec2 place = TestApp::CentreInPixels(*area);
    const auto& turned = GameCameraManager::Instance().thirdCameraRotation;
    for (const auto& [phase, way] : {std::pair(Touch::Phase::Down, 0), {Touch::Phase::Moved, 40}}) {
        stage.SendTouch(1, phase, place + glm::vec2(way, 0));
        stage.SendTouch(2, phase, place - glm::vec2(way, 100));  // another one rests there
        stage.RunFrames(1);
    }
    EXPECT_EQ(turned, glm::vec2(0, 10));

    area->SetActive(false);  // the match hides it under his finger
    stage.Release(place, 1);
    area->SetActive(true);
    stage.Press(area->Get<Widget>());
    stage.RunFrames(1);
    stage.Move(place + glm::vec2(40, 0));
    stage.RunFrames(1);
    EXPECT_EQ(turned, glm::vec2(0, 20)) << "by mouse";
}
