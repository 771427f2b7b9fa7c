// What observers and dead players see and hear: the player whom the camera follows, the view and the sounds.
#include "client/hud/nhud_mobile_input_ui.h"
#include "client/match/match_events.h"
#include "client/world/models/qiv_gv_model_factory.h"
#include "engine/audio/audio_source.h"
#include "engine/audio/sound.h"
#include "tests/client/match/late_join_fixtures.h"

using namespace engine;

namespace {

// The tests join a match as an observer, as a late player or as a normal player, then send it
// server messages, keys and touches. After some frames they read the result from GameCameraManager
// (the watched player, the camera state and the view) and from the objects of the HUD. Messages
// name players by character index, and the camera uses the same numbers.
struct Spectating : LateJoinTest {
    static GameCameraManager& Cameras() { return GameCameraManager::Instance(); }
    static float VerticalFieldOfView() {
        return Cameras().GetCameraFov(GameCameraManager::CameraType::GameCamera);
    }
    // Sends both events without a frame in between. The caller has to advance the stage before it
    // looks at the effect.
    void PressAndReleaseKey(int key) { stage.SendKey(key, true), stage.SendKey(key, false); }
};

}  // namespace

// ---- the player whom the camera follows ----

TEST_F(Spectating, ObserversFollowALivingPlayer) {
    JoinAsObserver();
    EXPECT_TRUE(Cameras().IsPVObserve(kTeammate)) << "the camera doesn't follow the only living player";
    PlayerAt(kTeammate)->IsDead = true;
    PressAndReleaseKey('y');  // asks for the third-person view, but a dead player isn't shown that way
    // This is as long as the camera waits for a respawn. Nobody else is alive, so it has nobody to
    // move on to and stays where the player died.
    stage.Advance(3);
    EXPECT_EQ(Cameras().currentState, GameCameraManager::CameraState::DeadCam);
    PressAndReleaseKey('t');  // first-person view
    // No key follows after this. The camera has to notice by itself that there is somebody to
    // watch again.
    PlayerAt(kTeammate)->IsDead = false;
    stage.Advance(0.2);
    EXPECT_TRUE(Cameras().IsPVObserve(kTeammate))
        << "the camera doesn't follow the first player who respawns";
}

// The server respawns players after two seconds or a little later. The camera waits for three.
TEST_F(Spectating, ObserversStayWithAPlayerWhoRespawnsInTime) {
    using enum GameCameraManager::CameraState;
    for (const double secondsUntilRespawn : {2.0, 2.3, 3.5}) {
        const bool respawnsInTime = secondsUntilRespawn < 3;
        JoinAsObserver();
        // A second living player, to whom the camera can move on when the wait is over.
        ReceivePush("SYNC_RESPAWN", R"({"charIndex":8,"vPos":{"x":9,"y":1,"z":0}})");
        for (const std::string view : {"first", "behind"}) {
            SCOPED_TRACE(view + " after " + std::to_string(secondsUntilRespawn));
            stage.Tap(FindObject("watching/all/foot")->FindDescendant(view)->Get<Widget>());
            stage.RunFrames(2);
            // Read again for each view: after 3.5 seconds the camera has moved on, so the second
            // view starts with the two players in swapped roles.
            const int watchedPlayer = Cameras().currentPlayer;
            const int otherPlayer = watchedPlayer == kTeammate ? kEnemy : kTeammate;
            const int expectedPlayer = respawnsInTime ? watchedPlayer : otherPlayer;
            const auto receivePush = [&](const char* name, const std::string& fields) {
                ReceivePush(name, "{\"charIndex\":" + std::to_string(watchedPlayer) + "," + fields + "}");
            };
            receivePush("SYNC_DIE", "\"killerIndex\":" + std::to_string(otherPlayer));
            stage.Advance(secondsUntilRespawn);
            EXPECT_EQ(Cameras().currentPlayer, expectedPlayer);
            // When this comes late, the camera already follows the other player and must not jump
            // back. When it comes in time, the player reappears elsewhere, and the view has to
            // follow.
            receivePush("SYNC_RESPAWN", R"("vPos":{"x":30,"y":1,"z":0})");
            stage.RunFrames(1);
            EXPECT_EQ(Cameras().currentPlayer, expectedPlayer);
            const bool isFirstPerson = view == "first";
            EXPECT_EQ(Cameras().currentState, isFirstPerson ? ObservePV : ObserveGV);
            const glm::quat playerRotation = PlayerAt(Cameras().currentPlayer)->Gv_LookRot();
            // q and -q are the same rotation, hence the absolute value. The dot product is the
            // cosine of half the angle between the rotations, so 0.999 allows about 5 degrees.
            if (isFirstPerson)
                EXPECT_GT(std::abs(glm::dot(playerRotation, GameCameraManager::ViewRotation())), 0.999f)
                    << "the first frame still shows the old view direction";
        }
        // Each pass joins a new match, so it ends the old one itself. googletest calls TearDown()
        // once more after the test body, so it must be possible to call it twice.
        Cameras().OnExitWorld();
        TearDown();
    }
}

// The server respawns players after two seconds or a little later.
TEST_F(Spectating, TheSpectatorViewDoesNotFlashUpBeforeARespawn) {
    using enum GameCameraManager::CameraState;
    JoinLate(ModeIndex_DeathMatch, MatchPhase::Waiting);
    // Just past the two seconds after which the server usually spawns a player.
    stage.Advance(2.1);
    EXPECT_EQ(Cameras().currentState, DeadCam) << "the camera left before the late player could spawn";
    for (const bool allowsRespawn : {true, false}) {
        StartMatch(allowsRespawn ? ModeIndex_DeathMatch : ModeIndex_Eliminate);
        ReceivePush("SYNC_DIE", R"({"charIndex":0,"killerIndex":2})");
        // In a mode without respawns, there is nothing to wait for, and the camera has already
        // moved to a teammate. With respawns it still waits.
        stage.Advance(2.3);
        EXPECT_EQ(Cameras().currentState, allowsRespawn ? DeadCam : ObservePV);
        // 3.3 seconds after the death, the wait of three seconds is over in both modes. No respawn
        // came, so the camera moves on even where respawns are allowed.
        stage.Advance(1);
        EXPECT_TRUE(Cameras().IsPVObserve(allowsRespawn ? Foe : Mate))
            << "the camera stays with a player who doesn't respawn";
        Cameras().OnExitWorld();
        TearDown();
    }
}

TEST_F(Spectating, TheDeadWatchAnotherTeammateWhenTheFirstOneLeaves) {
    constexpr int kThirdTeammate = 4;  // the first team has the indices 0 to 6
    StartMatch(ModeIndex_Eliminate);
    AddPlayer("Third");
    // With both enemies dead, the third teammate is the only one left to watch after Mate.
    for (const int enemy : {Foe, Foe2}) PlayerAt(enemy)->IsDead = true;
    LocalPlayer().SetDeadState(true);
    Cameras().SetPlayer(Mate, GameCameraManager::CameraState::ObservePV);
    ReceivePush("SYNC_PLAYER_OUT", R"({"charIndex":1})");
    EXPECT_EQ(Cameras().currentPlayer, kThirdTeammate);
    ReceivePush("SYNC_PLAYER_OUT", R"({"charIndex":4})");
    // Nobody is alive any more. The camera falls back to the local player, although that one is
    // dead too.
    EXPECT_EQ(Cameras().currentPlayer, Me) << "the camera follows a player who has left";
}

TEST_F(Spectating, TheBombCameraShowsNoPlayerName) {
    StartMatch(ModeIndex_BombMatch);
    // Mate is the only survivor. When Mate leaves, the camera finds nobody to follow and turns to
    // the bomb.
    for (const int deadPlayer : {Me, Foe, Foe2}) PlayerAt(deadPlayer)->IsDead = true;
    LocalPlayer().SetDeadState(true);
    MatchEvents::Instance().observingStarted();
    Cameras().SetPlayer(Mate, GameCameraManager::CameraState::ObservePV);
    ReceivePush("SYNC_FINISH_SETUP_C4", R"({"SI":2,"bombTime":40})");
    // Checked before Mate leaves, so that the last expectation proves that the panel was switched
    // off and not merely never shown.
    EXPECT_TRUE(FindObject("watched/panel")->IsActive());
    ReceivePush("SYNC_PLAYER_OUT", R"({"charIndex":1})");
    EXPECT_EQ(Cameras().currentState, GameCameraManager::CameraState::BombCam);
    EXPECT_FALSE(FindObject("watched/panel")->IsActive());
}

// ---- the view ----

// The game camera has a fixed horizontal field of view, so the vertical one depends on the window's shape.
TEST_F(Spectating, TheHorizontalFieldOfViewOnlyShrinksInNarrowWindows) {
    StartMatch(ModeIndex_TeamDeath);
    // Sets the window size directly and updates the camera by hand, so no frame has to run between
    // two measurements.
    const auto fieldOfViewIn = [&](const glm::vec2& windowSize) {
        Screen::Instance().size = windowSize;
        Cameras().Update();
        return VerticalFieldOfView();
    };
    PlayerAt(Mate)->ChangeWeapon(items.at("sniper"));
    ReceivePush("SYNC_USER_ZOOM_STEP", R"({"charIndex":1,"zoomStep":1})");
    for (const int watchedPlayer : {Mate, Foe}) {  // through a scope, and without one
        Cameras().SetPlayer(watchedPlayer, GameCameraManager::CameraState::ObservePV);
        // The reference has the shape 2:1. At 4:3 the vertical angle is 2 / (4/3) = 1.5 times as
        // large. With the same horizontal angle, 960 x 1040 would need about 2.17 times and 1080 x
        // 1920 about 3.56 times. The factor stays at 1.5 instead, so the horizontal angle shrinks
        // there. Comparing ratios makes the same numbers hold with and without a scope.
        const float inWideWindow = fieldOfViewIn({1600, 800});
        EXPECT_FLOAT_EQ(fieldOfViewIn({1200, 900}) / inWideWindow, 1.5f);
        EXPECT_FLOAT_EQ(fieldOfViewIn({960, 1040}) / inWideWindow, 1.5f);
        EXPECT_FLOAT_EQ(fieldOfViewIn({1080, 1920}) / inWideWindow, 1.5f) << "in an upright window";
    }
}

TEST_F(Spectating, TheScopeIsOnlyVisibleThroughTheSnipersEyes) {
    using enum GameCameraManager::CameraState;
    StartMatch(ModeIndex_TeamDeath);
    const auto isScopeVisible = [&] { return FindObject("scope/glass")->IsActive(); };
    // Needs a frame to take effect. The changes of the camera mode below are checked without one:
    // the scope has to react to them at once.
    const auto watch = [&](int player) {
        Cameras().SetPlayer(player, ObservePV);
        stage.RunFrames(1);
    };
    PlayerAt(Mate)->ChangeWeapon(items.at("sniper"));
    PlayerAt(Foe)->ChangeWeapon(items.at("rifle"));
    // Measured before anybody zooms, as the value to which the camera must return when the sniper
    // dies.
    const float normalFieldOfView = VerticalFieldOfView();
    for (const int zoomStep : {1, 2}) {
        SCOPED_TRACE(zoomStep);
        // The message arrives before the camera turns to Mate. The zoom step therefore has to be
        // kept with the player and not with the camera.
        ReceivePush("SYNC_USER_ZOOM_STEP", R"({"charIndex":1,"zoomStep":)" + std::to_string(zoomStep) + "}");
        watch(Mate);
        EXPECT_TRUE(isScopeVisible());
        watch(Foe);
        EXPECT_FALSE(isScopeVisible());
        // No new message is sent: the scope comes back with the zoom step that Mate still has.
        watch(Mate);
        EXPECT_TRUE(isScopeVisible());
        Cameras().SetCameraMode(WorldCamera);  // as in the cut scene of a raid
        EXPECT_FALSE(isScopeVisible());
        Cameras().SetCameraMode(ObservePV);
        EXPECT_TRUE(isScopeVisible());
        Cameras().SetCameraMode(DeadCam);  // the sniper has died
        EXPECT_FALSE(isScopeVisible());
        EXPECT_FALSE(FindObject("cross/dot")->IsActive());
        // Hiding the scope is not enough; its magnification has to go too.
        EXPECT_FLOAT_EQ(VerticalFieldOfView(), normalFieldOfView);
    }
}

TEST_F(Spectating, TheCrossHairFitsTheWatchedPlayersWeapon) {
    StartMatch(ModeIndex_TeamDeath);
    // The local player holds a sniper rifle, which shows no cross hair. If the HUD went by this
    // weapon instead of the watched player's, the rifle and the pistol would fail below.
    LocalPlayer().SetCurWeapon(
        PlayerAt(Me)->weaponSlotMgr->Replace(eEquipSlot::WEAPONSLOT_MAIN_1, items.at("sniper"), 90, 30, 30));
    Cameras().SetPlayer(Mate, GameCameraManager::CameraState::ObservePV);
    for (const auto& [weapon, hasCrossHair] :
         {std::pair("rifle", true), {"sniper", false}, {"pistol", true}}) {
        Cameras().OnChangeWeapon(Mate, items.at(weapon));
        PlayerAt(Mate)->ChangeWeapon(items.at(weapon));
        // Gives the cross hair time to appear or to fade out.
        stage.Advance(0.3);
        // It counts as hidden if it is switched off or if its lines are fully transparent.
        const bool isCrossHairVisible =
            FindObject("cross/dot")->IsActive() && FindObject("cross/l")->Get<Sprite>()->alpha > 0;
        EXPECT_EQ(isCrossHairVisible, hasCrossHair) << weapon;
    }
}

// Otherwise the runner would tremble on the screen.
TEST_F(Spectating, TheThirdPersonCameraKeepsItsDistanceToARunner) {
    constexpr float kCameraDistance = 5;
    StartMatch(ModeIndex_TeamDeath);
    const auto runner = PlayerAt(Mate);
    // The third-person view looks at this body, so it must exist before the camera is set to it.
    runner->CreateGvViewer();
    Cameras().SetPlayer(Mate, GameCameraManager::CameraState::ObserveGV);
    // A new position arrives every fifth frame, one metre further on, while the frames last 0.04
    // or 0.02 seconds in turn. At a speed of 7, a camera that lagged one frame behind would be off
    // by 0.28 or 0.14, far more than the tolerance.
    for (int frame = 0; frame < 20; ++frame) {
        const bool hasNewPosition = frame % 5 == 0;
        if (hasNewPosition) runner->SetGoalPos({0, 0, 0.2f * static_cast<float>(frame)}, {0, 0, 7});
        const double frameTime = frame % 3 == 0 ? 0.04 : 0.02;
        stage.RunFrames(1, frameTime);
        mode->Update();
        EXPECT_NEAR(glm::distance(GameCameraManager::ViewPosition(), runner->GetEyePos()), kCameraDistance,
                    1e-3);
    }
}

TEST_F(Spectating, MarksTheEnemiesOfTheWatchedPlayer) {
    constexpr int kEnemyMarker = 0, kNoMarker = -1;
    struct PlayerWithMarker : Game3rdPlayer {
        using Game3rdPlayer::Game3rdPlayer;
        // Neither of the expected values, so the test also fails if SetTeam() is never called.
        int marker = 1;
        void SetTeam(int newMarker) override { marker = newMarker; }
    };
    // Overriding one Create3rdPlayer() hides the other overloads of the base class. The using
    // declaration makes them callable again.
    struct ModeWithMarkers : GameMode {
        using GameMode::Create3rdPlayer;
        Owned<Game3rdPlayer> Create3rdPlayer() override {
            return Owned<Game3rdPlayer>(new PlayerWithMarker(*this));
        }
    };
    ModeWithMarkers rules;
    CreateMatch(&rules);
    constexpr int kObserverIndex = 20;
    // The local player is an observer outside both teams, so the markers can't be derived from the
    // local player's own team.
    mode->OnRecevieSetEnterMyInfo(kObserverIndex, Game3rdPlayer::OBSERVER_TEAM, "Heron_7");
    for (const char* name : {"Wasp", "Rail_Rat", "Mira"}) AddPlayer(name);
    // Must be set before the respawns, because the marker is chosen relative to the player who is
    // being watched at that moment.
    Cameras().currentPlayer = Me;
    for (const int index : {Me, Mate, Foe}) {
        ReceivePush("SYNC_RESPAWN", R"({"vPos":{},"charIndex":)" + std::to_string(index) + "}");
        const auto& player = dynamic_cast<PlayerWithMarker&>(*PlayerAt(index));
        // Me is watched and Mate is on the same side, so both stay unmarked. Foe alone is an enemy
        // of the watched player.
        EXPECT_EQ(player.marker, index == Foe ? kEnemyMarker : kNoMarker);
    }
}

// ---- shots and grenades ----

TEST_F(Spectating, TheWatchedPlayersShotsAreHeard) {
    StartMatch(ModeIndex_TeamDeath);
    constexpr int kSampleRate = 44100;
    // One second of mono sound. It can be silent, because the test recognises it by the name of
    // the clip.
    const std::vector<std::int16_t> silence(kSampleRate);
    const_cast<Bundle&>(Bundle::BuiltIn())
        .Add("bang", std::make_shared<Sound>("bang", kSampleRate, 1, silence));
    const auto countShots = [] {
        return std::ranges::count_if(World::current->FindAll<AudioSource>(), [](const auto& source) {
            return source->clip && source->clip->name == "bang";
        });
    };
    // Bullets and rockets are announced by different messages, and both have to make the sound.
    for (const auto& [weapon, push] : {std::pair("rifle", "SYNC_FIRE"), {"rocket", "SYNC_FIRE_LAUNCHER"}}) {
        const int itemID = items.at(weapon);
        // Replaces the first-person sound, which is the one to be heard when looking through the
        // shooter's eyes. It is set before the weapon is taken up.
        const_cast<WEAPONINFO&>(*WeaponButeManager::GetWeaponInfo(itemID))._PVGunSoundName[0] = "bang";
        PlayerAt(Mate)->ChangeWeapon(itemID);
        Cameras().SetPlayer(Mate, GameCameraManager::CameraState::ObservePV);
        // Counts the difference, since the source of the previous shot may still exist.
        const auto shotsBefore = countShots();
        ReceivePush(push, R"({"charIndex":1,"CI":1,"weaponIndex":)" + std::to_string(itemID) + "}");
        EXPECT_EQ(countShots(), shotsBefore + 1) << weapon;
    }
}

TEST_F(Spectating, FlashGrenadesDoNotBlindTheDead) {
    JoinLate(ModeIndex_TeamDeath, MatchPhase::Playing);
    SpawnLatePlayer();
    const int flashGrenade = items.at("flash");
    auto& weapon = const_cast<WEAPONINFO&>(*WeaponButeManager::GetWeaponInfo(flashGrenade));
    // Sets the range here, so that the outcome doesn't hang on the value in the weapon table.
    weapon.fRange = 25;
    AddWeaponModel(weapon._GVWeaponModel);
    // The model was added just above, because the grenade's assets are fetched by its name.
    Define::QivGVModelFactory().DownloadWeaponAssets(flashGrenade, {});
    // The living player comes first and proves that a grenade thrown there does reach this place.
    // Only then does the second pass show anything.
    for (const bool isAlive : {true, false}) {
        PlayerAt(kLatePlayer)->IsDead = !isAlive;
        mode->OnRecevieSetThrowGrenade(kTeammate, flashGrenade, {0, 1, 2}, {});
        stage.Advance(2.5);  // until the grenade has exploded
        EXPECT_EQ(FindObject("flash/all")->IsActive(), isAlive);
        // Without this pause, the flash of the first pass could still be on the screen when the
        // second one is checked.
        stage.Advance(9);  // until the player sees again
    }
}

// ---- the observer's mouse and fingers ----

// Caps Lock lets the mouse rotate the third-person camera. The cursor is hidden meanwhile.
TEST_F(Spectating, ObserversGetTheCursorBackToCloseTheHelp) {
    JoinAsObserver();
    // Both keys stay pressed, and each gets a frame of its own: the view must have changed before
    // Caps Lock can act on it.
    for (const int key : std::initializer_list<int>{'y', keys::CapsLock})
        stage.SendKey(key, true), stage.RunFrames(1);
    EXPECT_FALSE(MatchEvents::Instance().needsCursor());
    FindObject("watching/all/help")->SetActive(true);
    EXPECT_TRUE(MatchEvents::Instance().needsCursor());
}

TEST_F(Spectating, ObserversRotateTheCameraByTouchAndByMouse) {
    constexpr int kFirstFinger = 1, kSecondFinger = 2;
    JoinAsObserver();
    stage.Tap(FindObject("watching/all/foot/behind")->Get<Widget>());
    stage.RunFrames(2);
    const auto dragArea = FindObject("watching/all/turn");
    const glm::vec2 centre = TestApp::CentreInPixels(*dragArea);
    // A reference, so it shows the current rotation at each check.
    const glm::vec2& cameraRotation = Cameras().thirdCameraRotation;
    for (const auto& [phase, offset] :
         {std::pair(TouchEvent::Phase::Down, 0), {TouchEvent::Phase::Moved, 40}}) {
        stage.SendTouch(kFirstFinger, phase, centre + glm::vec2(offset, 0));
        // Moves the opposite way. If the second finger counted too, the rotation would not be 10.
        stage.SendTouch(kSecondFinger, phase, centre - glm::vec2(offset, 100));  // has no effect
        stage.RunFrames(1);
    }
    // 40 pixels to the right turn the camera by 10 around the vertical axis, a quarter per pixel.
    EXPECT_EQ(cameraRotation, glm::vec2(0, 10));

    dragArea->SetActive(false);  // the match can hide the area while a finger is on it
    // The area is hidden and may not notice this release. If it still took the finger for the one
    // that drags, it would ignore the mouse below, just as it ignored the second finger.
    stage.Release(centre, kFirstFinger);
    dragArea->SetActive(true);
    stage.Press(dragArea->Get<Widget>());
    stage.RunFrames(1);
    stage.Move(centre + glm::vec2(40, 0));
    stage.RunFrames(1);
    // Another 40 pixels add another 10. The mouse and the finger turn the camera at the same rate.
    EXPECT_EQ(cameraRotation, glm::vec2(0, 20)) << "the mouse doesn't rotate the camera";
}
