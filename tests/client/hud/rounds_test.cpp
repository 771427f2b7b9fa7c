// What the HUD shows before, between and after the rounds of a match.
#include "client/hud/hud_helpers.h"
#include "client/hud/nhud_bomb_timer.h"
#include "client/hud/nhud_game_menu.h"
#include "client/hud/nhud_match_info.h"
#include "client/hud/nhud_progress_bar.h"
#include "client/hud/nhud_round_start.h"
#include "client/match/bomb_game_mode.h"
#include "client/match/match_events.h"
#include "tests/client/hud/hud_fixtures.h"
#include "tests/client/match_fixtures.h"

using namespace engine;

using HudRounds = HudTest;

// The server doesn't wait for slow devices, so the animations have to end in time on these, too.
TEST_F(HudRounds, AnimationsBetweenRoundsEndInTimeOnSlowDevices) {
    StartMatch(ModeIndex_Eliminate);
    const double roundEndTime = stage.world.clock.realTime;
    // Counts from the end of the round, not from the previous call, so a frame that overshoots one
    // mark doesn't shift the next. At four frames a second, an animation that limits the length of
    // a frame would fall behind.
    const auto runSlowFramesUntil = [&](double secondsAfterRound) {
        constexpr double kSecondsPerFrame = 0.25;
        while (stage.world.clock.realTime < roundEndTime + secondsAfterRound)
            stage.world.RunFrame(stage.world.clock.realTime + kSecondsPerFrame);
    };
    HudElement<NHUDMatchInfo>()->OnRecRoundStartReady(0, false);
    runSlowFramesUntil(2);
    EXPECT_TRUE(FindObject("round/all")->IsLocallyActive());
    runSlowFramesUntil(5);
    EXPECT_FALSE(FindObject("round/all")->IsLocallyActive()) << "the result is still visible";
    HudElement<NHUDRoundStart>()->OnRoundStartReady(5);
    // The countdown of 5 s began at second 5, so 2.5 s are left, which are rounded up to "3".
    runSlowFramesUntil(7.5);
    EXPECT_EQ(VisibleText("start/all/count"), "3");
}

TEST_F(HudRounds, BothTeamsSeeTheSameWhenTheyChangeSides) {
    StartMatch(ModeIndex_BombMatch);
    const auto attackerColour = [&] {
        return FindObject("round/all/sides/attackText")->Get<Label>()->colour;
    };
    // Runs the same checks as a member of either team. The colours belong to the teams and not to
    // "mine" and "theirs", so the expectations don't depend on the pass.
    for (const char* localPlayer : {R"({"charIndex":0,"team":0})", R"({"charIndex":0,"team":1})"}) {
        SCOPED_TRACE(localPlayer);
        ReceivePush("SYNC_ENTER_MY_INFO", localPlayer);
        // Both passes have to begin with team 0 attacking, since otherwise ATS 1 would mean no
        // change of sides in the second one.
        BombGameMode::Current()->currentAttackTeam = 0;
        // ATS is the team that attacks in the next round.
        ReceivePush("SYNC_ROUND_END", R"({"winTeam":0,"teamAScore":1,"ATS":1})");
        stage.Advance(2);
        EXPECT_EQ(attackerColour(), hud::kRedTeamColour);
        // Now 3.6 s after the end of the round. The label first shows the old attackers in red and
        // takes the colour of the new ones between 2 s and this moment.
        stage.Advance(1.6);
        EXPECT_EQ(attackerColour(), hud::kBlueTeamColour);
    }
}

TEST_F(HudRounds, TheGoalShowsOnlyInTheFirstRoundOfASideUntilTheRoundStarts) {
    StartMatch(ModeIndex_BombMatch);
    const auto roundStart = HudElement<NHUDRoundStart>();
    const auto goal = FindObject("start/all/goal");
    // The third pass checks that a goal which was left out in one round comes back in a later one.
    for (const bool isNewSide : {true, false, true}) {
        roundStart->IsFirstRoundByRule = isNewSide;
        roundStart->OnRoundStartReady(5);
        // The steps add up: the goal is checked at 1.5 s and 3.5 s of the 5 s countdown, and once
        // more below at 5.5 s, when the round has started.
        for (const double seconds : {1.5, 2.0}) {
            stage.Advance(seconds);
            EXPECT_EQ(goal->IsActive(), isNewSide);
        }
        EXPECT_TRUE(FindObject("start/all/count")->IsActive());
        stage.Advance(2);
        EXPECT_FALSE(goal->IsActive());
    }
}

TEST_F(HudRounds, TheCountdownRemovesTheDarkFilterAndEndsWithTheMatch) {
    StartMatch(ModeIndex_TeamDeath);
    ReceivePush("SYNC_WAIT_OTHER_PLAYER", "{}");
    stage.RunFrames(2);
    EXPECT_TRUE(FindObject("start/all/dim")->IsActive());
    HudElement<NHUDRoundStart>()->OnRoundStartReady(5);
    // No frame runs between the call and this check, so the filter has to go at once and not with
    // the next update.
    EXPECT_FALSE(FindObject("start/all/dim")->IsActive());
    stage.Advance(2.5);
    EXPECT_TRUE(FindObject("start/all/count")->IsLocallyActive());
    ReceivePush("SYNC_GAME_END", R"({"winTeam":0})");  // because all other players have left
    // Asks the object itself, because a hidden parent would make IsActive() false even if the
    // countdown were still running underneath. Here, too, no frame has passed since the push.
    EXPECT_FALSE(FindObject("start/all/count")->IsLocallyActive())
        << "the countdown goes on and makes sounds";
}

TEST_F(HudRounds, ProgressBarAndBombTimerNotifyWhenTheirTimeIsOver) {
    StartMatch(ModeIndex_BombMatch);
    // The bar starts first but ends last. Nothing is reported at 2.9 s, and at 5.2 s both have
    // ended, with the timer of 3 s before the bar of 5 s.
    HudElement<NHUDProgressBar>()->ShowProgress("Planting", 5, RecordingHandler("planted"));
    HudElement<NHUDBombTimer>()->StartCountdown(3, RecordingHandler("exploded"));
    stage.Advance(2.9);
    EXPECT_EQ(TakeCalledHandlers(), std::vector<std::string>());
    EXPECT_EQ(VisibleText("bar/what"), "Planting");
    stage.Advance(2.3);
    EXPECT_EQ(TakeCalledHandlers(), (std::vector<std::string>{"exploded", "planted"}));
    EXPECT_FALSE(FindObject("action/bar")->IsActive());
}

TEST_F(HudRounds, TheResultHidesOtherElementsInTheMiddleOfTheScreen) {
    StartMatch(ModeIndex_TeamDeath);
    mode->GetGamePlayer()->SetDeadState(true);
    MatchEvents::Instance().localPlayerDied("Mira", kRifle);
    ReceivePush("SYNC_WAIT_OTHER_PLAYER", "{}");
    HudElement<NHUDMatchInfo>()->OnRecRoundStartReady(0, false);
    // Both this bar and the timer below run far longer than the 0.3 s until the last check, so
    // they can't vanish just because their time is over.
    HudElement<NHUDProgressBar>()->ShowProgress("Planting", 5, {});
    HudElement<NHUDBombTimer>()->StartCountdown(30, {});
    HudElement<NHUDOption>()->Show();
    const char* const elements[] = {"death/all",  "start/all",      "round/all",
                                    "action/bar", "bomb timer/top", "options page/page"};
    // Every element has to be visible before the match ends. Without this, the last loop would
    // also pass for one that had never appeared.
    for (const char* element : elements) EXPECT_TRUE(FindObject(element)->IsActive()) << element;
    ReceivePush("SYNC_GAME_END", R"({"winTeam":1})");
    stage.Advance(0.3);
    for (const char* element : elements) EXPECT_FALSE(FindObject(element)->IsActive()) << element;
}

TEST_F(HudRounds, ObserversSeeTheNameOfTheWinner) {
    StartMatch(ModeIndex_TeamDeath, Game3rdPlayer::OBSERVER_TEAM);
    JoinRoomAsObserver();
    // Observers are on neither side and can't win or lose, so the result names the team instead.
    ReceivePush("SYNC_GAME_END", R"({"winTeam":0})");
    stage.Advance(0.6);
    EXPECT_EQ(VisibleText("end/all/won/text"), "Red wins");
}

TEST_F(HudRounds, ADrawIsNoDefeat) {
    StartMatch(ModeIndex_BotMode_TD);
    // A winTeam of -1 means that nobody has won. It differs from the local player's team just as
    // an enemy's number does, so a plain comparison would report a defeat.
    ReceivePush("SYNC_GAME_END", R"({"winTeam":-1})");
    stage.Advance(0.6);
    EXPECT_TRUE(FindObject("end/all/draw")->IsActive());
    EXPECT_FALSE(FindObject("end/all/lost")->IsActive());
}

TEST_F(HudRounds, PushesAfterLeavingTheMatchAreIgnored) {
    StartMatch(ModeIndex_TeamDeath);
    // Switches the HUD off first, so the pushes arrive as if the match had been left.
    MatchEvents::Instance().hudActivationRequested(false);
    for (const auto& [push, json] : {std::pair("SYNC_DIE", R"({"charIndex":2,"killerIndex":3})"),
                                     {"SYNC_GAME_END", R"({"winTeam":1})"}}) {
        ReceivePush(push, json);
        // The log is taken after each push, so a message in it is blamed on the push that caused
        // it.
        EXPECT_EQ(stage.TakeLog(), "") << push;
    }
}
