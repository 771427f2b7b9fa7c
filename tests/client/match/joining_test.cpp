// What players see and can do who join a match that is already running.
#include "client/ai/raid/manager.h"
#include "client/ai/raid/pve_mode.h"
#include "client/hud/nhud_player_hp_bar.h"
#include "client/items/model/item_manager.h"
#include "client/match/bomb_game_mode.h"
#include "client/match/in_game_loading_scene.h"
#include "client/match/match_events.h"
#include "client/net/protocol/bomb_protocol.h"
#include "client/net/protocol/game_protocol.h"
#include "client/net/protocol/raid_protocol.h"
#include "client/net/protocol/round_protocol.h"
#include "client/world/map/breakables.h"
#include "client/world/map/map_events.h"
#include "client/world/map/qiv_world.h"
#include "client/world/models/qiv_pv_model_factory.h"
#include "tests/client/match/late_join_fixtures.h"

using namespace engine;
using namespace QivServerCommon::GameProtocol;

namespace {

// Slots as plain numbers, the form in which the snapshot's WS fields carry them.
constexpr int kPistolSlot = static_cast<int>(eEquipSlot::WEAPONSLOT_PISTOL);
constexpr int kGrenadeSlot = static_cast<int>(eEquipSlot::WEAPONSLOT_THROWN);

// Adds a further player's arrival and a raid to the late-join fixture. A raid is restored from the
// answer's RSI, so a test calls StartRaid() first, puts the result of MakeRaidSnapshot() into the
// answer and then delivers it.
struct LateJoin : LateJoinTest {
    // Delivers the server's message that another player has joined the running match.
    void ReceiveNewPlayer(const PlayerSnapshotInfo& player) {
        // The message is built as a struct and sent as JSON, so its field names are tested along
        // with its handling.
        SYNC_INTRUSION_START_PLAYER_INFO message;
        message.PSI = player;
        ReceivePush("SYNC_INTRUSION_START_PLAYER_INFO", ToJson(message));
    }

    // Sets a map with two stages, and starts a raid there.
    void StartRaid() {
        // The room's MI and the _mapID in the JSON below have to be the same number, or the room
        // would refer to a map without data.
        constexpr int kMapID = 75;
        MapTool::DataV2::MapDataManager::LoadDone(R"({"_dataList":[{"_mapID":75,"_stageDataList":[
            {"_id":1,"_spawnPointDataList":[{"_type":1,"_vbspt":0},{"_type":1,"_vbspt":1},{"_type":1,"_vbspt":2},{"_type":1,"_vbspt":3}]},
            {"_id":2,"_stageNumber":1}]}]})");
        GameRoom::currentRoomInfo().MI = kMapID;
        StartMatch(ModeIndex_AIRaid);
        // This is a reference to shared state, and one test starts several raids in a row.
        // Emptying the list first drops the stages of the raid before. The ids 1 and 2 match the
        // _id values of the map data, and the snapshot's SID refers to the second.
        auto& stageList = PVE::PVEMode::_ansSYNC_STAGE_LIST_INFO();
        stageList = {};
        stageList.SI.resize(2);
        stageList.SI[0].ID = 1;
        stageList.SI[1].ID = 2;
    }
    // The state of a raid in its second stage. The local player has a rifle, a pistol and no grenades left. A
    // teammate is hurt, another one is dead, and the fourth player has left.
    RaidSnapshotInfo MakeRaidSnapshot(bool isAlive, int slotInHand) {
        RaidSnapshotInfo raid;
        raid.SID = 2;                 // stage id
        raid.HI = Mate;               // the host
        raid.SK = 3;                  // monsters killed in this stage
        raid.RDW = isAlive ? 0 : 60;  // seconds to decide about a revival
        // A health of 0 stands for a dead player. The positions are 5 units apart along x, so
        // index 2, for example, stands at x = 10.
        const auto addPlayer = [&](int index, int health, int kills) {
            RaiderSnapshotInfo& player = raid.RL.emplace_back();
            player.CI = static_cast<std::int16_t>(index);
            player.HP = static_cast<std::int16_t>(health);
            player.KC = static_cast<std::int16_t>(kills);
            player.vPos = glm::vec3(5 * index, 0, 0);
        };
        // The local player has to be added first, because RL[0] gets the slot in hand below. Foe2
        // gets no entry at all, which is how the snapshot tells that this player has left.
        addPlayer(Me, isAlive ? 70 : 0, 4);
        addPlayer(Mate, 40, 3);
        addPlayer(Foe, 0, 2);
        raid.RL[0].WS = slotInHand;
        for (const auto& [name, slot] :
             {std::pair("rifle", 0), {"pistol", kPistolSlot}, {"frag", kGrenadeSlot}}) {
            auto& weapon = raid.WL.emplace_back();
            weapon.ID = items.at(name);
            weapon.WS = slot;
            // The grenade slot stays in the list but gets no rounds, as for a player who has used
            // them up. With this slot in hand, the client has to choose another weapon.
            if (slot == kGrenadeSlot) continue;
            weapon.CA = 3;   // rounds in the magazine
            weapon.MA = 7;   // rounds in reserve
            weapon.MZ = 12;  // size of the magazine
        }
        return raid;
    }
};

}  // namespace

// ---- the map and its objects ----

TEST_F(LateJoin, CranesStandAsForTheOtherPlayers) {
    // The test counts what the client sends to the server, so it needs a connection.
    ConnectToGameServer();
    JoinLate(ModeIndex_TeamDeath, MatchPhase::Playing);
    const auto crane = Create("crane")->Add<CrainEvent>();
    crane->ObjectNumber = 3;
    Create("map")->Add<QivWorld>()->InteractionObjects = {crane};
    const auto button = Create("button")->Add<QivButtonTrigger>();
    button->Event = crane;
    answer.GSI.UO = {3};  // the crane has been used
    // JoinLate() has already delivered the answer once, but before the crane existed. It is
    // delivered again now that the map can apply it.
    mode->OnReceiveIntrusionLoadingEnd(ToJson(answer));
    EXPECT_FALSE(crane->isDown);

    // S is the state that the crane shall have, not a command to toggle it: 0 is down and 1 is up.
    // A crane that the answer lists as used is up as well.
    const auto receiveState = [this](int state) {
        ReceivePush("SYNC_USE_OBJECT", R"({"ON":3,"S":)" + std::to_string(state) + "}");
    };
    receiveState(0);
    EXPECT_TRUE(crane->isDown) << "another player's use of the crane was ignored";
    receiveState(1);
    EXPECT_FALSE(crane->isDown);
    // Outlasts the crane's movement, so that the next message starts from a crane at rest.
    stage.Advance(2.1);
    servers.requests.clear();
    receiveState(0);
    EXPECT_TRUE(crane->isDown);
    // A message from the server takes effect even while the crane moves, as the two in a row above
    // show. The player's own use is refused until the movement ends, and then nothing may be sent
    // either.
    button->DoAction();
    EXPECT_TRUE(crane->isDown) << "the crane was used while it was moving";
    EXPECT_EQ(CountRequests("UPDATE_USE_OBJECT"), 0);
    stage.Advance(2.1);
    button->DoAction();
    EXPECT_FALSE(crane->isDown);
    EXPECT_EQ(CountRequests("UPDATE_USE_OBJECT"), 1);
    // The request names the new state: the crane was down, so its use asks for 1.
    EXPECT_NE(servers.requests.back().text.find(R"("S":1)"), std::string::npos);
    // The server confirms the state that the crane already has. If a message toggled the crane, it
    // would go down again here.
    receiveState(1);
    EXPECT_FALSE(crane->isDown) << "the crane moved twice because two players used it at the same time";
    // No time passes between the two messages, so the second one arrives during the movement that
    // the first one starts, and still has to win.
    receiveState(0), receiveState(1);
    EXPECT_FALSE(crane->isDown) << "the crane isn't in the last state that the server has sent";
}

TEST_F(LateJoin, BrokenObjectsAreBrokenForAllPlayers) {
    ConnectToGameServer();
    JoinLate(ModeIndex_TeamDeath, MatchPhase::Playing);
    const auto map = Create("map");
    map->Add<QivWorld>();
    std::vector<Ref<QivBreakableObject>> boxes;
    for (int i = 0; i < 4; ++i) {
        // The boxes are children of the map, and their order there gives the numbers 0 to 3 by
        // which the messages name them.
        boxes.push_back(Create("box", map)->Add<QivBreakableObject>());
        boxes[i]->isBreakable = true;
    }
    const auto boxStates = [&] {  // "o" is an intact box, "x" a broken one
        std::string states;
        for (const auto& box : boxes) states += box->Owner().IsActive() ? 'o' : 'x';
        return states;
    };
    constexpr int kNoSuchObject = 7;
    // Only the numbers 0 to 3 exist. The unknown 7 has to be skipped, while the valid 1 beside it
    // still breaks the second box.
    answer.GSI.BO = {1, kNoSuchObject};
    mode->OnReceiveIntrusionLoadingEnd(ToJson(answer));
    EXPECT_EQ(boxStates(), "oxoo");
    ReceivePush("SYNC_BREAK_OBJECT", R"({"ON":2})");
    EXPECT_EQ(boxStates(), "oxxo");
    servers.requests.clear();
    boxes[3]->Breake();
    stage.Advance(0.1);
    // Stops the test if nothing was sent, because front() must not be called on an empty list.
    ASSERT_EQ(CountRequests("UPDATE_BREAK_OBJECT"), 1);
    EXPECT_NE(servers.requests.front().text.find("\"ON\":3"), std::string::npos);
}

TEST_F(LateJoin, ShowsTheMapIfNobodyCanBeWatched) {
    for (const auto& [kind, phase] : {std::pair(ModeIndex_BombMatch, MatchPhase::Playing),
                                      std::pair(ModeIndex_TeamDeath, MatchPhase::Waiting),
                                      std::pair(ModeIndex_DeathMatch, MatchPhase::Waiting)}) {
        SCOPED_TRACE(static_cast<int>(kind));
        JoinLate(kind, phase);
        // The enemy of the fixture is dead from the start, and so is the late player. Without the
        // teammate, no living player is left for the camera to follow.
        PlayerAt(kTeammate)->IsDead = true;
        Copy(tools::ReadSourceLayout("content", "scenes/ingameloadingscene").get());
        stage.RunFrames(2);
        stage.world.Find<InGameLoadingScene>()->StopCoroutines();  // or it would load the map once more
        stage.Advance(4);
        EXPECT_FALSE(stage.world.Find<InGameLoadingScene>()) << "the loading screen still covers the map";
        EXPECT_EQ(GameCameraManager::Instance().currentState, GameCameraManager::CameraState::BombCam);
        // Ends this case's match before the next one starts. The test framework calls TearDown()
        // once more after the last case, so it has to bear being called twice in a row.
        TearDown();
    }
}

// ---- the late player ----

TEST_F(LateJoin, CanFightAfterSpawning) {
    for (const MatchPhase phase : {MatchPhase::Playing, MatchPhase::Ready}) {
        SCOPED_TRACE(static_cast<int>(phase));
        JoinLate(ModeIndex_TeamDeath, phase);
        EXPECT_FALSE(FindObject("cross/dot")->IsActive()) << "a dead player has a cross-hair";
        if (phase == MatchPhase::Ready) {
            // The answer promises the start in 2 seconds, and JoinLate() lets 0.2 of them pass.
            // With 1.8 seconds left, the counter still shows 2.
            EXPECT_EQ(VisibleText("start/all/count"), "2");
            ReceivePush("SYNC_ROUND_START", "{}");  // the round can begin before the player spawns
        }
        SpawnLatePlayer();
        EXPECT_TRUE(LocalPlayer().CanAct());
        for (const char* widget : {"cross/dot", "live/stick", "weapons/slot0"})
            EXPECT_TRUE(FindObject(widget) && FindObject(widget)->IsActive()) << widget;
        // The score comes from the answer, and spawning must not reset it.
        EXPECT_EQ(PlayerAt(kLatePlayer)->replicationData._score, 300);
        TearDown();
    }
}

TEST_F(LateJoin, AsksForPatienceUntilTheNextRound) {
    struct Case {
        eModeIndex kind;
        MatchPhase phase;
        std::uint8_t team;
        bool hasToWait;
    };
    constexpr std::uint8_t kRed = 0, kBlue = 1, kObservers = Game3rdPlayer::OBSERVER_TEAM;
    // A player has to wait only in a mode with rounds, in a team, and once the round has begun or
    // ended. Each of the other cases lacks one of these: an observer never spawns, a round in its
    // Ready phase can still be entered, and ModeIndex_TeamDeath lets players spawn at any time.
    for (const auto& [kind, phase, team, hasToWait] :
         {Case{ModeIndex_BombMatch, MatchPhase::Playing, kRed, true},
          {ModeIndex_BombMatch, MatchPhase::Playing, kObservers, false},
          {ModeIndex_BombMatch, MatchPhase::Ready, kRed, false},
          {ModeIndex_Eliminate, MatchPhase::RoundEnded, kBlue, true},
          {ModeIndex_TeamDeath, MatchPhase::Playing, kRed, false}}) {
        // A std::uint8_t would be printed as a character, hence the conversion to int.
        SCOPED_TRACE(testing::Message() << kind << " " << static_cast<int>(phase) << " " << int{team});
        JoinLate(kind, phase, team);
        EXPECT_EQ(FindObject("start/waiting")->IsActive(), hasToWait);
        MatchEvents::Instance().roundEnded(0, true);
        EXPECT_FALSE(FindObject("start/waiting")->IsActive()) << "the text covers the result of the round";
        // The text must not come back when the next round is announced, since the player takes
        // part in that one.
        ReceivePush("SYNC_ROUND_START_READY", R"({"waitingTime":5,"HBCI":-1})");
        EXPECT_FALSE(FindObject("start/waiting")->IsActive());
        TearDown();
    }
}

// ---- the other players ----

TEST_F(LateJoin, ShowsTheStateOfTheOtherPlayers) {
    JoinLate(ModeIndex_TeamDeath, MatchPhase::Playing);
    const auto teammate = PlayerAt(kTeammate), enemy = PlayerAt(kEnemy);
    // The checks below dereference both players, so the test can't go on without them.
    ASSERT_TRUE(teammate && enemy);
    EXPECT_EQ(teammate->GetPos(), glm::vec3(20, 0.5f, 5));
    EXPECT_EQ(teammate->PoseState, CharPoseState::Pose_Sit);
    EXPECT_EQ(teammate->replicationData._hp, 70);
    EXPECT_EQ(teammate->curWeaponItemID, items.at("rifle"));
    EXPECT_TRUE(enemy->IsDead);
    EXPECT_TRUE(HudElement<NHUDPlayerHpBar>()->HasNamePlate(kTeammate));
    Kill(kEnemy, kTeammate, static_cast<int>(eHitBoxType::Body));
    EXPECT_EQ(Medal(), "") << "a medal for the first kill, but the match had one before the player joined";
}

TEST_F(LateJoin, NewPlayersAreDeadUntilTheySpawn) {
    constexpr int kGuest = 9;
    StartMatch(ModeIndex_TeamDeath);
    // AddToAnswer() only serves to fill in the guest here, and the answer itself is never
    // delivered. The reference points into the answer's list, so adding another player could
    // invalidate it.
    PlayerSnapshotInfo& guest = AddToAnswer("guest", kGuest, 1, {});
    // Replaces all of PRI, so the health and the PG flag that AddToAnswer() has set return to
    // their defaults.
    guest.PRI = {.S = 300, .KC = 1, .DS = true};
    ReceiveNewPlayer(guest);
    ASSERT_TRUE(PlayerAt(kGuest));
    EXPECT_TRUE(PlayerAt(kGuest)->IsDead);
    EXPECT_EQ(PlayerAt(kGuest)->replicationData._score, 300) << "the score from before a disconnect is lost";
    ReceivePush("SYNC_RESPAWN", R"({"charIndex":9,"vPos":{"x":3,"y":0,"z":0}})");
    EXPECT_FALSE(PlayerAt(kGuest)->IsDead);
}

// The local player may pick up the new player's weapon, and then needs its first-person model.
TEST_F(LateJoin, DownloadsTheWeaponsOfNewPlayers) {
    StartMatch(ModeIndex_TeamDeath);
    const int newWeapon = items.at("pelican");
    const std::string model = WeaponButeManager::GetWeaponInfo(newWeapon)->_PVWeaponModel;
    // The model has to be on offer before the guest arrives, because the arrival starts the
    // download.
    AddWeaponModel(model);
    PlayerSnapshotInfo& guest = AddToAnswer("guest", 9, 1, {});
    // The guest still holds a rifle according to PWI and CWID. The new weapon is named in BID
    // alone, so the client has to look there too.
    guest.BID[0] = newWeapon;
    ReceiveNewPlayer(guest);
    stage.Advance(0.5);
    EXPECT_TRUE(Define::QivPVModelFactory().GetWeaponObject(model, QivPVModelFactory::WeaponHandType_Base));
}

// Stairs have a collider of their own that only characters touch, because shots pass through them.
TEST_F(LateJoin, PlayersSpawnOnStairs) {
    StartMatch(ModeIndex_TeamDeath);
    // Two floors lie above each other, and the upper one stands for the stairs. Each box is 1 high
    // and its centre is 0.5 below the given height, so the upper centre is at 4.5 and its top at
    // 5.
    for (const auto& [layer, height] : {std::pair("WorldModel", 0.0f), {"Character_Collider", 5.0f}}) {
        const auto floor = Create("floor");
        floor->layer = stage.world.layers.IndexOf(layer);
        floor->SetPosition({0, height - 0.5f, 0});
        floor->Add<BoxCollider>()->size = {50, 1, 50};
    }
    for (const int index : {Me, Mate}) {
        ReceivePush("SYNC_RESPAWN",
                    R"({"vPos":{"x":3,"y":5,"z":0},"charIndex":)" + std::to_string(index) + "}");
        // A player placed by the WorldModel floor alone would stand at 0. The local player and
        // another one are both checked.
        EXPECT_NEAR(PlayerAt(index)->GetPos().y, 5, 0.1f);
    }
}

// ---- the bomb ----

TEST_F(LateJoin, ShowsTheBombUnlessSomebodyCarriesIt) {
    struct Case {
        const char* bombState;  // null between rounds, when there is no bomb
        bool isVisible;
        int site, carrier;
    };
    constexpr int kNobody = BombGameMode::NOBODY;
    // HBCI is the carrier's index, or -1 for nobody, so 0 is a real player and hides the bomb on
    // the ground. BS is 2 for a bomb planted at site B and 0 for one that isn't planted.
    for (const auto& [bombState, isVisible, site, carrier] :
         {Case{R"({"BS":2,"RBT":17,"HBCI":-1,"PX":5,"FO":true})", true, BOBMSITE_B, kNobody},
          {R"({"BS":0,"HBCI":-1,"PX":5})", true, BOBMSITE_NONE, kNobody},
          {R"({"BS":0,"HBCI":0,"PX":5})", false, BOBMSITE_NONE, 0},
          {nullptr, false, BOBMSITE_NONE, kNobody}}) {
        SCOPED_TRACE(bombState ? bombState : "between rounds");
        StartMatch(ModeIndex_BombMatch);
        auto* bombMode = dynamic_cast<BombGameMode*>(mode);
        bombMode->dropedC4 = Create("C4")->Add<C4Script>();
        bombMode->dropedC4->Init();
        if (bombState) ReceivePush("SYNC_BLASTING_MODE_STATE_INFO", bombState);
        // The bomb's state arrives before the snapshot is applied, so ApplySnapshot() has to keep
        // it. Without such a message, it has to leave the bomb hidden.
        bombMode->ApplySnapshot({});
        EXPECT_EQ(bombMode->DroppedC4ActiveSelf(), isVisible);
        EXPECT_EQ(bombMode->CurrentBombSite(), site);
        EXPECT_EQ(bombMode->c4HavePlayerIndex, carrier);
        EXPECT_EQ(bombMode->IsReceiveFindOutC4, site != BOBMSITE_NONE);
        TearDown();
    }
}

TEST_F(LateJoin, CannotSelectTheBombThatATeammateCarries) {
    JoinLate(ModeIndex_BombMatch, MatchPhase::Ready);
    // All 16 entries are equal, so it doesn't matter which of them the mode reads.
    ItemManager::fixedItemIds().assign(16, items.at("pistol"));  // the pistol stands for the bomb's item
    mode->OnReceiveIntrusionLoadingEnd(ToJson(answer));
    // Index 0 is kTeammate. The bomb is picked up before the late player spawns, so the slot has
    // to be disabled when the player's weapons are set up, not just when a message arrives later.
    ReceivePush("SYNC_GET_DROP_C4", R"({"CI":0})");
    SpawnLatePlayer();
    const auto bomb = PlayerAt(kLatePlayer)->weaponSlotMgr->GetPlayerWeapon(eEquipSlot::MODEITEMSLOT1);
    ASSERT_TRUE(bomb);
    EXPECT_FALSE(bomb->enable);
}

// ---- raids ----

TEST_F(LateJoin, RestoresARunningRaid) {
    constexpr auto kLostWeaponSlot = eEquipSlot::WEAPONSLOT_MAIN_2;
    for (const auto& [isAlive, slotInHand] :
         {std::pair(true, kPistolSlot), {true, kGrenadeSlot}, {false, kPistolSlot}}) {
        SCOPED_TRACE(Format("{0}, {1}", isAlive, slotInHand));
        StartRaid();
        // Gives the player a weapon that the snapshot doesn't list. Restoring the raid has to take
        // it away, not merely add the listed ones.
        PlayerAt(Me)->weaponSlotMgr->InitByServerData(
            {{static_cast<int>(kLostWeaponSlot), items.at("walrus"), 90, 30}});
        answer.RSI = MakeRaidSnapshot(isAlive, slotInHand);
        mode->OnReceiveIntrusionLoadingEnd(ToJson(answer));
        stage.Advance(0.5);
        EXPECT_EQ(LocalPlayer().CanAct(), isAlive);
        EXPECT_EQ(PlayerAt(Mate)->replicationData._hp, 40);
        EXPECT_FALSE(PlayerAt(Mate)->IsDead);
        EXPECT_TRUE(PlayerAt(Foe)->IsDead);
        EXPECT_FALSE(PlayerAt(Foe2)) << "a player who has left is still there";
        if (isAlive) {
            EXPECT_TRUE(FindObject("cross/dot")->IsActive());
            EXPECT_EQ(PlayerAt(Me)->replicationData._hp, 70);
            const auto weapon = LocalPlayer().GetCurWeapon();
            ASSERT_TRUE(weapon);
            // With the empty grenade slot in hand, the player gets the rifle instead. Rifle and
            // pistol have the same 3 and 7 rounds in the snapshot, so the checks of the ammunition
            // hold for both.
            const char* expectedWeapon = slotInHand == kPistolSlot ? "pistol" : "rifle";
            EXPECT_EQ(weapon->weaponItemID, items.at(expectedWeapon));
            EXPECT_EQ(weapon->CurAmmo, 3);
            EXPECT_EQ(weapon->CurMaxAmmo, 7);
            EXPECT_FALSE(PlayerAt(Me)->weaponSlotMgr->GetPlayerWeapon(kLostWeaponSlot));
        }
        TearDown();
    }
}
