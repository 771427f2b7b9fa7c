// What the HUD and the camera show when players are hit, blinded or killed.
#include "client/hud/nhud_hit_effect.h"
#include "client/hud/nhud_kills.h"
#include "client/match/match_events.h"
#include "client/player/weapons/player_weapon.h"
#include "engine/core/maths.h"
#include "engine/ui/grid.h"
#include "tests/client/match_fixtures.h"

using namespace engine;

using HudKills = HudTest;
using HudDamage = HudTest;
using DeadPlayers = HudTest;

namespace {

constexpr int kHead = 0, kBody = 1;  // eHitBoxType

}  // namespace

TEST_F(HudKills, TheMarkForTheNewestKillShowsFirst) {
    StartMatch(ModeIndex_TeamDeath);
    // The arguments are the victim, the killer and the part that was hit, so here Foe kills Me.
    Kill(Me, Foe, kBody);
    EXPECT_EQ(Medal(), "") << "the first kill of the enemy team is marked";
    Kill(Mate, Me, kBody);
    EXPECT_EQ(Medal(), "") << "killing a teammate is marked";
    // This one kill earns three marks, shown in turn: First_Kill, then Head_Shot, then Nice_Kill.
    // The two kills before it haven't used up First_Kill.
    Kill(Foe, Me, kHead);
    EXPECT_EQ(Medal(), "First_Kill");
    stage.Advance(1);
    EXPECT_EQ(VisibleText("medal/text"), "Red: Heron_7 beat Mira");
    // 3.8 seconds after the kill the second mark is up, and at 4.9 seconds the third.
    stage.Advance(2.8);
    EXPECT_EQ(Medal(), "Head_Shot");
    stage.Advance(1.1);
    EXPECT_EQ(Medal(), "Nice_Kill");
    Kill(Foe2, Me, kBody);
    EXPECT_EQ(Medal(), "Double_Kill") << "the new mark waits for the old one";
    // No time passes between the double kill, this death and the next kill. That kill must get
    // Nice_Kill, not First_Kill or Double_Kill again.
    Kill(Me, Foe, kBody);
    Kill(Foe, Me, kBody);
    EXPECT_EQ(Medal(), "Nice_Kill") << "kills before the player's death still count";

    // The player has killed three enemies by now: Foe, Foe2 and Foe again. The teammate adds no
    // icon, and the player's own death removes none.
    std::size_t visibleIcons = 0;
    for (const auto& icon : FindObject("foot/marks")->Children()) visibleIcons += icon->IsActive();
    EXPECT_EQ(visibleIcons, 3u);
}

TEST_F(HudKills, ADeathmatchHasOneFirstKillForAllPlayers) {
    StartMatch(ModeIndex_DeathMatch);
    // The player has no part in this kill but still sees its mark. It uses up First_Kill for
    // everyone, so the player's own first kill below gets only Nice_Kill.
    Kill(Foe2, Foe, kBody);
    EXPECT_EQ(Medal(), "First_Kill");
    stage.Advance(4);
    Kill(Foe, Me, kBody);
    EXPECT_EQ(Medal(), "Nice_Kill");
}

TEST_F(HudKills, TheKillListKeepsTheOrderOfTheKills) {
    constexpr int kNoWeapon = 0;
    StartMatch(ModeIndex_TeamDeath);
    const auto killList = HudElement<NHUDKillMessage>();
    for (const int victim : {Mate, Foe, Me}) {
        killList->OnMsgSCDie(victim, kRifle, Foe2);
        stage.Advance(0.7);  // the first line disappears before the third kill, which uses that line again
    }
    // Victim and killer are the same player, so the line must show no killer name.
    killList->OnMsgSCDie(Foe2, kNoWeapon, Foe2);
    // The lines are read in child order. The third kill reuses the first child, which therefore
    // has to move behind the line for Mira; reused in place, it would put Heron_7 first.
    std::vector<std::string> lines;
    for (const auto& line : killList->KillMessageRoot->Owner().Children())
        if (line->IsActive())
            lines.push_back(line->Child("killer")->Get<Label>()->text + "-" +
                            line->Child("killed")->Get<Label>()->text);
    EXPECT_EQ(lines, (std::vector<std::string>{"Sidekick-Mira", "Sidekick-Heron_7", "-Sidekick"}));
}

TEST_F(HudDamage, AKnifeAttackSwingsTheViewOutAndBack) {
    StartMatch(ModeIndex_TeamDeath);
    // The player gets only a bare pointer, so this owner has to last as long as the player uses
    // the weapon.
    const auto weapon = Owned<PlayerWeapon>(new PlayerWeapon);
    weapon->Initialize(kRifle);
    GamePlayer& me = *mode->GetGamePlayer();
    me.SetCurWeapon(weapon.get());
    me.KnifeAttactCameraWave(90, 0.1f, 1);
    std::vector<float> yawAngles;  // in degrees
    // The steps add up: the yaw is read 0.3, 0.65 and 1.15 seconds after the attack.
    for (const double seconds : {0.3, 0.35, 0.5}) {
        stage.Advance(seconds);
        me.UpdateRotation(0, 0, 0);
        // Euler angles may come back as 359 instead of -1; the remainder brings them into the
        // range from -180 to 180.
        yawAngles.push_back(std::remainder(ToEuler(me.cameraLookRotation).y, 360.0f));
    }
    // The swing of 0.1 is in radians, about 5.7 degrees. Half of it, about 2.9 degrees, is left at
    // the second reading and nothing at the third.
    EXPECT_NEAR(yawAngles[0], glm::degrees(0.1f), 0.5f)
        << "the view hasn't swung out fully after 0.3 seconds";
    EXPECT_NEAR(yawAngles[1], glm::degrees(0.05f), 0.5f);
    EXPECT_NEAR(yawAngles[2], 0, 0.001f);
}

TEST_F(HudDamage, EffectsBelongToTheWatchedPlayer) {
    StartMatch(ModeIndex_TeamDeath);
    auto& cameras = GameCameraManager::Instance();
    for (const int player : {Mate, Foe}) PlayerAt(player)->CreateGvViewer();
    for (const int watched : {Me, Mate}) {
        // In the second round the effects of the first are still showing, since no time has
        // passed. The checks that follow pass only if switching to another player clears them.
        cameras.SetPlayer(watched, GameCameraManager::CameraState::ObserveGV);
        EXPECT_EQ(FindObject("hits/red")->Get<Widget>()->alpha, 0);
        EXPECT_FALSE(FindObject("arrows")->Children().back()->IsActive());
        EXPECT_FALSE(FindObject("flash/all")->IsActive());
        HudElement<NHUDHitEffect>()->ShowHitScreen(watched, 50);
        HudElement<NHUDHitEffect>()->ShowDamageArrow(Foe);
        EXPECT_EQ(FindObject("hits/red")->Get<Widget>()->alpha, 1);
        EXPECT_TRUE(FindObject("arrows")->Children().back()->IsActive());
        MatchEvents::Instance().playerBlinded(8);
        EXPECT_TRUE(FindObject("flash/all")->IsActive());
    }
    // The flash from the last round is still on here, so only the respawn can end it.
    MatchEvents::Instance().localPlayerSpawned();
    EXPECT_FALSE(FindObject("flash/all")->IsActive()) << "the player is still blind after a respawn";
}

TEST_F(HudDamage, AWeakFlashDoesNotShortenAStrongOne) {
    StartMatch(ModeIndex_TeamDeath);
    const auto whitenessAfter = [&](double seconds) {  // from 0 to 1
        stage.Advance(seconds);
        // A hidden flash counts as 0, whatever alpha its widget still holds.
        return FindObject("flash/all")->IsActive() ? FindObject("flash/all/white")->Get<Widget>()->alpha : 0;
    };
    MatchEvents::Instance().playerBlinded(8.5f);
    EXPECT_EQ(whitenessAfter(1), 1);
    // The weak flash comes 1 second into the strong one. The screen must still be fully white at
    // 3.3 seconds and about half white at 5.9.
    MatchEvents::Instance().playerBlinded(1);
    EXPECT_EQ(whitenessAfter(2.3), 1);
    EXPECT_NEAR(whitenessAfter(2.6), 0.5f, 0.05f);
    // At 5.9 seconds the strong flash is fading, so even a weak one makes the screen fully white
    // again. By 8.7 seconds both are over.
    MatchEvents::Instance().playerBlinded(1);
    EXPECT_EQ(whitenessAfter(0.3), 1) << "a new flash has no effect while the old one fades";
    EXPECT_EQ(whitenessAfter(2.5), 0);
}

TEST_F(DeadPlayers, SeeTheNameOfTheTeammateWhomTheyWatch) {
    StartMatch(ModeIndex_Eliminate);
    const auto watchedName = [&] {
        // Each call lets 0.2 seconds pass first, so the HUD has time to react to the change made
        // just before.
        stage.Advance(0.2);
        return VisibleText("watched/panel/name");
    };
    EXPECT_EQ(watchedName(), "");
    MatchEvents::Instance().observingStarted();
    EXPECT_EQ(watchedName(), "") << "the camera still shows the player's own body";
    // The field is set directly and no event is sent, so the HUD has to notice the new player by
    // itself.
    GameCameraManager::Instance().currentPlayer = Mate;
    EXPECT_EQ(watchedName(), "Rail_Rat");
    // The test leaves currentPlayer at Mate, so the respawn has to be enough to remove the name.
    MatchEvents::Instance().localPlayerSpawned();
    EXPECT_EQ(watchedName(), "");
}

TEST_F(DeadPlayers, LookDownFromTheirEyesInTheDirectionOfTheirFall) {
    StartMatch(ModeIndex_TeamDeath);
    PlayerAt(Me)->CreateGvViewer();
    // A fall along +x corresponds to a yaw of 90 degrees, the value expected below. The direction
    // is set before the camera enters DeadCam.
    PlayerAt(Me)->deathFallDirection = {1, 0, 0};
    auto& cameras = GameCameraManager::Instance();
    cameras.SetCameraMode(GameCameraManager::CameraState::DeadCam);
    cameras.Update();
    const Pose& eye = World::current->Find("eye")->WorldPose();
    EXPECT_EQ(eye.position, PlayerAt(Me)->GetEyePos());
    EXPECT_NEAR(ToEuler(eye.rotation).y, 90, 0.01f) << "the camera doesn't look where the body falls";
    // A pitch of 80 degrees is almost straight down.
    EXPECT_NEAR(ToEuler(eye.rotation).x, 80, 1);
}

// The view turns while the body falls. That says nothing about the direction of the attacker.
TEST_F(DeadPlayers, SeeDamageArrowsThatKeepTheirDirection) {
    StartMatch(ModeIndex_TeamDeath);
    PlayerAt(Foe)->CreateGvViewer();
    // Foe is moved to the +x side, at yaw 90. The lower height must not affect the arrow, which
    // turns only around z.
    PlayerAt(Foe)->GetTrans()->SetPosition({10, -10, 0});
    HudElement<NHUDHitEffect>()->ShowDamageArrow(Foe);
    const auto arrowAngleForView = [&](float yaw) {
        World::current->Find("eye")->SetRotation(FromEuler({0, yaw, 0}));
        stage.Advance(0.04);
        return std::remainder(ToEuler(FindObject("arrows")->Children().back()->WorldPose().rotation).z,
                              360.0f);
    };
    // The arrow's angle is the view's yaw minus 90: with yaw 0 Foe is on the right and the arrow
    // is at -90, with yaw 90 Foe is straight ahead and it is at 0.
    EXPECT_NEAR(arrowAngleForView(0), -90, 0.1f);
    EXPECT_NEAR(arrowAngleForView(90), 0, 0.1f);
    PlayerAt(Me)->IsDead = true;
    // For a living player this view would turn the arrow to 90. After death it has to stay at the
    // last angle, 0.
    EXPECT_NEAR(arrowAngleForView(180), 0, 0.1f);
}

TEST_F(DeadPlayers, SeeNeitherTheirHealthNorTheMinimap) {
    StartMatch(ModeIndex_TeamDeath);
    // The last round checks that everything comes back once the player is alive again, without a
    // respawn event.
    for (const bool isDead : {false, true, false}) {
        mode->GetGamePlayer()->SetDeadState(isDead);
        if (isDead) MatchEvents::Instance().localPlayerDied("Mira", kRifle);
        stage.RunFrames(1);
        for (const char* element :
             {"health/panel", "minimap/corner", "below the map/signal", "kill row/foot"})
            EXPECT_NE(FindObject(element)->IsActive(), isDead) << element;
    }
}
