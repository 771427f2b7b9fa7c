// The scores, the clock, and the lists of players with their scores.
#include "client/hud/hud_helpers.h"
#include "client/hud/nhud_notice.h"
#include "client/hud/nhud_remain_player.h"
#include "client/hud/nhud_tab_board.h"
#include "engine/ui/grid.h"
#include "tests/client/match_fixtures.h"

using namespace engine;

using HudScores = HudTest;

// The pushes come in the order of a round: first the announcement with its goals, then the start,
// then the time left. The texts are read after the stage has advanced, so the HUD has had time to
// take over the new values.
TEST_F(HudScores, TheTopOfTheScreenShowsTimeScoresAndLivingPlayers) {
    StartMatch(ModeIndex_TeamDeath);
    ReceivePush("SYNC_ROUND_START_READY", R"({"waitingTime":5,"goalTime":300,"goalKill":40})");
    // Two seconds pass, yet the clock has to keep the full 300 seconds, because SYNC_ROUND_START
    // hasn't arrived.
    stage.Advance(2);
    EXPECT_EQ(VisibleText("scores/time"), "5 : 00") << "the clock runs before the round has started";
    EXPECT_EQ(VisibleText("goal/value"), "40");

    ReceivePush("SYNC_ROUND_START", "{}");
    ReceivePush("SYNC_ROUND_TIME", R"({"roundTime":66})");
    PlayerAt(Mate)->IsDead = true;
    mode->RedTeamScore = 18;
    // Of the 66 seconds, 65.7 are left after this step. The clock drops the fraction, which gives
    // 1 : 05 and not 1 : 06.
    stage.Advance(0.3);
    EXPECT_EQ(VisibleText("scores/time"), "1 : 05");
    EXPECT_EQ(VisibleText("scores/top/red"), "18");

    // "a0", "a1" and "a2" are the icons of the red team, which has two players.
    EXPECT_TRUE(FindObject("a1")->IsActive());
    EXPECT_FALSE(FindObject("a2")->IsActive());
    // The icons count the living from the left instead of belonging to fixed players. With one of
    // two dead, the first stays red and the second turns dark.
    EXPECT_GT(FindObject("a0")->Get<Sprite>()->colour.r, 0.9f);
    EXPECT_LT(FindObject("a1")->Get<Sprite>()->colour.r, 0.1f)
        << "the last icon isn't that of the dead player";

    // Takes the clock from 65.7 to about 56.7 seconds, where the label has to have its warning
    // colour.
    stage.Advance(9);
    EXPECT_EQ(FindObject("scores/time")->Get<Label>()->colour, hud::kWarningRed);
}

// Messages with the time left can arrive late, but never early. So the clock only follows them downwards.
TEST_F(HudScores, ClocksIgnoreDelayedTimeMessages) {
    StartMatch(ModeIndex_BombMatch);
    // The seconds are a string because they are pasted into the JSON, where they stand as a number
    // without quotes. Each call also lets 0.2 seconds pass, which a running clock loses.
    const auto receiveRoundTime = [this](const std::string& secondsLeft) {
        ReceivePush("SYNC_ROUND_TIME", "{\"roundTime\":" + secondsLeft + "}");
        stage.Advance(0.2);
    };
    const auto receiveBombTime = [this](const std::string& secondsLeft) {  // type 2 is eBombRemainTime
        ReceivePush("SYNC_GAME_REPLICATION_INFO", "{\"type\":2,\"value1\":" + secondsLeft + "}");
        stage.Advance(0.2);
    };
    // No round has been announced yet, so the clock takes the 250 seconds as they are and stands
    // still: it shows 4 : 10 even 0.2 seconds later.
    receiveRoundTime("250");
    EXPECT_EQ(VisibleText("scores/time"), "4 : 10") << "a player who joins a waiting match sees a wrong time";

    ReceivePush("SYNC_ROUND_START_READY", R"({"goalTime":300,"HBCI":-1})");
    ReceivePush("SYNC_ROUND_START", "{}");
    // 290 pulls the clock down, and 0.2 seconds later it stands at 289.8. The late 293 is higher
    // and changes nothing, so another 0.2 seconds leave 289.6, shown as 4 : 49.
    for (const char* secondsLeft : {"300", "290", "293"}) receiveRoundTime(secondsLeft);
    EXPECT_EQ(VisibleText("scores/time"), "4 : 49");

    // From here on, the clock at the top counts down to the explosion, as the bomb's own timer
    // does. The 130 becomes 129.6 after two steps, since 133 is ignored: 2 : 09 on the clock and
    // 129 on the timer.
    ReceivePush("SYNC_FINISH_SETUP_C4", R"({"SI":1,"bombTime":140})");
    for (const char* secondsLeft : {"130", "133"}) receiveBombTime(secondsLeft);
    EXPECT_EQ(VisibleText("scores/time"), "2 : 09");
    EXPECT_EQ(VisibleText("bomb timer/top/time").substr(0, 3), "129");
}

TEST_F(HudScores, PlayersWithEqualKillsShareARankInDeathmatches) {
    StartMatch(ModeIndex_DeathMatch);
    const int kills[] = {3, 5, 3, 1};
    for (int player = 0; player < 4; ++player) PlayerAt(player)->replicationData._kill = kills[player];
    // The assist separates two players with three kills each. It puts Mira before Heron_7 in the
    // list, where both keep rank 2, but the place at the side counts it and falls to 3.
    PlayerAt(Foe)->replicationData._assist = 1;
    mode->UpdateUserRank();
    stage.Advance(0.3);
    std::vector<std::string> ranking;
    for (const auto& line : FindObject("places")->Children())
        if (line->IsActive())
            ranking.push_back(line->Get<Label>()->text + ": " + line->Child("kills")->Get<Label>()->text);
    // A shared rank uses up the places behind it: 5, 3, 3 and 1 kills give the ranks 1, 2, 2 and
    // 4.
    EXPECT_EQ(ranking,
              (std::vector<std::string>{"1  Rail_Rat: 5", "2  Mira: 3", "2  Heron_7: 3", "4  Sidekick: 1"}));
    EXPECT_EQ(VisibleText("side/place"), "3") << "the player's own rank differs from that in the results";
    EXPECT_EQ(VisibleText("scores/top/red") + ":" + VisibleText("scores/top/blue"), "3:5");

    // Without the assist the tie is complete, and the place at the side is 2 again. The test
    // doesn't call UpdateUserRank a second time, so the place has to follow while time passes.
    PlayerAt(Foe)->replicationData._assist = 0;
    stage.Advance(0.3);
    EXPECT_EQ(VisibleText("side/place"), "2") << "players with equal scores have different ranks";
}

TEST_F(HudScores, TheScoreBoardListsEachTeamOnItsOwnSide) {
    StartMatch(ModeIndex_TeamDeath);
    const auto board = HudElement<NHUDTabBoard>();
    board->Show();
    // Joins the names of the active rows in their order in the grid. Each name is followed by a
    // space, so the expected texts end with one, too.
    const auto visibleNames = [](Grid& list) {
        std::string names;
        for (const auto& row : list.Owner().FindAllInDescendants<NHUDTabPlayerSlot>(ObjectFilter::Active))
            names += row->UserName->text + " ";
        return names;
    };
    EXPECT_EQ(visibleNames(*board->RedslotRoot), "Heron_7 Rail_Rat ");
    EXPECT_EQ(visibleNames(*board->BlueslotRoot), "Mira Sidekick ");
}

TEST_F(HudScores, TheScoreBoardOpensBetweenRoundsAndStaysOpenAtTheEnd) {
    StartMatch(ModeIndex_Eliminate);
    // The frame between the key event and OnKeyInputUpdate lets the input state take in the key
    // before the mode asks for it.
    const auto isBoardVisibleAfterTab = [&](bool isKeyDown) {
        stage.SendKey(keys::Tab, isKeyDown);
        stage.RunFrames(1);
        mode->OnKeyInputUpdate();
        return FindObject("table/board")->IsLocallyActive();
    };
    mode->OnRecevieSetRoundEnd();
    EXPECT_TRUE(isBoardVisibleAfterTab(true));
    // The end of the match arrives while Tab is still held and the board is open. Only the release
    // of the key afterwards closes it.
    ReceivePush("SYNC_GAME_END", "{}");
    EXPECT_TRUE(FindObject("table/board")->IsActive()) << "the end of the match closed the scores";
    EXPECT_FALSE(isBoardVisibleAfterTab(false));
}

TEST_F(HudScores, TheOwnTeamComesFirstInTheCountOfSurvivors) {
    StartMatch(ModeIndex_Eliminate);
    const auto survivors = HudElement<NHUDRemainPlayer>();
    survivors->SetTeam();
    EXPECT_TRUE(FindObject("redHeart")->IsLocallyActive());
    // Moves the player to the blue team. SetTeam isn't called again, so the message itself has to
    // exchange the hearts.
    ReceivePush("SYNC_ENTER_MY_INFO", R"({"charIndex":0,"team":1})");
    EXPECT_TRUE(FindObject("blueHeart")->IsLocallyActive() && !FindObject("redHeart")->IsLocallyActive());
    // The numbers are given as red, then blue. The player is blue by now, so the own count is 2
    // and comes first.
    survivors->SetTeamRemain(3, 2);
    survivors->Show();
    EXPECT_EQ(VisibleText("living/own") + ":" + VisibleText("living/others"), "2:3");

    // The notice with a countdown starts at five minutes, and ignores changes while it is hidden.
    const auto notice = HudElement<NHUDNotice>();
    notice->SetTimeCount("04:59");
    notice->Show();
    EXPECT_EQ(VisibleText("notice/time"), "05:00") << "a time was set while the notice was hidden";
    notice->SetTimeCount("04:58");
    EXPECT_EQ(VisibleText("notice/time"), "04:58");
}
