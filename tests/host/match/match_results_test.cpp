// How matches end, who has won, and what players get for it.
#include "tests/host/full_disk.h"
#include "tests/host/match/running_match.h"

namespace {

using HostMatchResults = RunningMatch;

// Plays one match after the other until the time is up, and compares the winner in each mode. The
// matches add up in Anna's record, which is checked at the end.
TEST_F(HostMatchResults, WhoeverIsAheadWinsWhenTheTimeIsUp) {
    const struct {
        const char* description;
        int mode;
        TestPlayer* killer;
        int victim;
        int anna, bruno;  // the winner that each of them is told
    } cases[] = {{"more kills", 0, &bruno, 0, 1, 1},
                 {"no kills", 0, nullptr, 0, -1, -1},
                 {"death match", 2, &anna, 1, 0, 0},
                 {"no bomb is planted", 8, nullptr, 0, 1, 1},
                 {"more living players", 13, nullptr, 0, 0, 0}};
    for (const auto& [description, mode, killer, victim, winnerForAnna, winnerForBruno] : cases) {
        for (TestPlayer* player : {&anna, &bruno, &clara}) player->CountNewPushes("");
        // Clara joins Anna's team, so team 0 has two players against Bruno. This decides the
        // elimination match, in which nobody dies.
        StartMatch({&anna, &bruno, &clara},
                   "\"eMI\":" + std::to_string(mode) + R"(,"RO":{"GK":5,"GT":60,"GRW":1})");
        if (killer) Kill(*killer, victim);
        Advance(45);
        EXPECT_EQ(Winner(anna), kNotOver) << description;
        Advance(15);  // showing the result of a round takes a moment
        EXPECT_EQ(Winner(anna), winnerForAnna) << description;
        EXPECT_EQ(Winner(bruno), winnerForBruno) << description;
        EXPECT_EQ(TestHost::FindJsonValue(anna.CallGame("ANS_ROOM_LIST"), "RC"), "0") << description;
    }
    const auto record = Record(anna, 21);
    // Anna wins the death match and the elimination match, and loses the first team match and the
    // bomb match. The draw counts as neither.
    EXPECT_EQ((std::vector{record[1], record[2]}), (std::vector{2, 2}))
        << "the numbers of all victories and defeats are wrong";
    // The six counters are pairs of victories and defeats for team, bomb and elimination matches:
    // 0 and 1, 0 and 1, 1 and 0. The won death match is missing here, although it is part of the
    // totals.
    EXPECT_EQ(std::vector(record.begin() + 15, record.end()), (std::vector{0, 1, 0, 1, 1, 0}))
        << "the counters for team, bomb and elimination matches are wrong";
}

TEST_F(HostMatchResults, AMatchEndsAsSoonAsATeamHasEnoughVictories) {
    StartMatch({&anna, &bruno}, R"("eMI":8,"RO":{"GK":1,"GT":60,"GRW":3})");
    // Long enough for more than three rounds of 60 seconds, so the count of three shows that the
    // match stopped at the goal.
    Advance(600);  // no bomb is planted
    EXPECT_EQ(Winner(anna), 1);
    EXPECT_EQ(anna.CountNewPushes("SYNC_ROUND_END"), 3);
}

TEST_F(HostMatchResults, WinnersEarnMoreThanLosers) {
    StartMatch({&anna, &bruno, &clara}, R"("eMI":0,"RO":{"GK":1,"GT":300,"GRW":1})");
    Advance(100);
    Kill(anna, 8);
    const std::string end = anna.LastPush("SYNC_GAME_END");
    // Cuts the message at the player's name and reads the first "GE" after it, because the message
    // contains the gains of several players.
    const auto gain = [&](const char* name) {
        return std::stoi(
            TestHost::FindJsonValue(end.substr(end.find(std::string("\"nn\":\"") + name)), "GE"));
    };
    EXPECT_GT(gain("Clara"), gain("Bruno"))
        << "a victory is worth nothing, because neither of them has hit anybody";
}

// Anna and Bruno kill each other once and share the first place. Everybody is told -1, including
// Clara, who has no kills, and no victory or defeat is recorded.
TEST_F(HostMatchResults, NobodyWinsADeathMatchWithASharedFirstPlace) {
    for (const auto& players : {std::vector{&anna, &bruno}, {&anna, &bruno, &clara}}) {
        StartMatch(players, R"("eMI":2,"RO":{"GK":5,"GT":60,"GRW":1})");
        Kill(anna, 8);
        Advance(15);
        Kill(bruno, 0);
        Advance(60);
        for (TestPlayer* player : players) EXPECT_EQ(Winner(*player), -1);
        for (TestPlayer* player : players) player->CountNewPushes("");
    }
    EXPECT_EQ(Record(anna)[1] + Record(bruno)[1], 0);
    EXPECT_EQ(Record(anna)[2] + Record(bruno)[2], 0);
}

TEST_F(HostMatchResults, AnEliminationMatchWithoutFightsEndsInADraw) {
    StartMatch({&anna, &bruno}, R"("eMI":13,"RO":{"GK":5,"GT":60,"GRW":2})");
    const auto shownRound = [this] { return TestHost::FindJsonValue(clara.CallGame("ANS_ROOM_LIST"), "PV"); };
    EXPECT_EQ(shownRound(), "1") << "the list of rooms doesn't show the first round";
    // Two rounds of 60 seconds have ended without a winner. The goal is two victories, which
    // allows three rounds, so a third is played before the match ends in a draw.
    Advance(130);
    EXPECT_EQ(shownRound(), "3");
    EXPECT_EQ(Winner(anna), kNotOver) << "the match ended although both could still win";
    EXPECT_EQ(anna.CountNewPushes(R"(SYNC_ROUND_END {"winTeam":-1,)"), 2);
    Advance(80);
    EXPECT_EQ(Winner(anna), -1);
}

// Otherwise two friends could earn more by leaving their matches early than by playing.
TEST_F(HostMatchResults, TheRewardWithoutOpponentsDependsOnTheFightBefore) {
    // Plays a match in which at most one player is killed, lets Bruno leave after 80 seconds, and
    // returns the experience that Anna gains from it.
    const auto gain = [this](TestPlayer* killer, int victim) {
        StartMatch({&anna, &bruno}, R"("eMI":0,"RO":{"GK":9,"GT":300,"GRW":1})");
        if (killer) Kill(*killer, victim);
        Advance(80);
        bruno.CallGame("UPDATE_EXIT_WORLD");
        const int experience = std::stoi(TestHost::FindJsonValue(anna.LastPush("SYNC_GAME_END"), "GE"));
        Advance(1);
        // Forgets this match's messages, so that the next call doesn't read its result.
        anna.CountNewPushes("");
        return experience;
    };
    EXPECT_EQ(gain(nullptr, 0), 0);
    const int gainOfVictim = gain(&bruno, 0);
    EXPECT_GT(gainOfVictim, 0);
    // Killing must pay clearly more than being killed, and without any fight there is nothing at
    // all.
    EXPECT_GT(gain(&anna, 8), 2 * gainOfVictim);
}

// Bruno has killed nobody, and was killed only by the bomb. The player who planted it has left.
TEST_F(HostMatchResults, AMatchThatABombHasDecidedIsRewarded) {
    StartMatch({&anna, &bruno}, R"("eMI":8,"RO":{"GK":2,"GT":120,"GRW":2})");
    anna.CallGame("UPDATE_START_SETUP_C4", "\"SI\":1");
    Advance(5);
    anna.CallGame("UPDATE_FINISH_SETUP_C4", R"("SI":1,"Pos":{"x":0,"y":0,"z":0},"Rot":{"x":0,"y":0,"z":0})");
    bruno.CountNewPushes("");
    // Long enough for the bomb to explode. It kills both players, Anna included.
    Advance(60);
    const auto positionOf = [&](const std::string& push) {
        // Finds the first message that starts with the text. If a death is missing, the result is
        // the end of the list, which isn't before anything, so the comparison fails in that case
        // too.
        return std::ranges::find_if(bruno.game.pushes,
                                    [&](const auto& received) { return received.starts_with(push); });
    };
    for (const char* death : {"SYNC_DIE {\"charIndex\":0,", "SYNC_DIE {\"charIndex\":8,"})
        EXPECT_LT(positionOf(death), positionOf("SYNC_ROUND_END"))
            << "a death was sent after the end of the round, when the sides may have changed";
    // Two victories are needed, so the match is still running after one round. It ends because
    // Anna leaves Bruno without an opponent.
    anna.CallGame("UPDATE_EXIT_WORLD");
    const std::string end = bruno.LastPush("SYNC_GAME_END");
    EXPECT_GT(std::stoi(TestHost::FindJsonValue(end, "GE")), 0) << end;
    EXPECT_EQ(TestHost::FindJsonValue(end, "D"), "0") << "a death after the end of the round was counted";
}

// Each match lasts 300 seconds.
TEST_F(HostMatchResults, AbsentPlayersAreRewardedForTheirTime) {
    StartMatch({&anna, &bruno, &clara}, R"("eMI":0,"RO":{"GK":9,"GT":300,"GRW":1})");
    Kill(anna, 8);
    Advance(140);
    clara.CallGame("UPDATE_EXIT_WORLD");
    // Clara leaves while her team is ahead, and still gets a defeat and no experience.
    EXPECT_EQ(Record(clara), (std::vector{0, 0, 1})) << "leaving brought more than a defeat";

    TestPlayer dora(*this, "Dora");  // joins for the last minutes
    dora.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
    dora.CallGame("ANS_INTRUSION_START");
    EXPECT_EQ(TestHost::FindJsonValue(dora.CallGame("ANS_INTRUSION_LOADING_END"), "RS"), "0");

    TestPlayer emil(*this, "Emil");
    emil.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
    emil.CallGame("ANS_INTRUSION_START");
    EXPECT_EQ(TestHost::FindJsonValue(emil.CallGame("ANS_INTRUSION_LOADING_END"), "RS"), "0");
    Advance(130);
    hubs->OnDisconnected(bruno.game);  // Bruno closes his game before the match is lost
    // Bruno left after 270 seconds. These 40 go past the limit of 300, so the match ends without
    // him, and he gets his defeat and some experience while absent.
    Advance(40);
    EXPECT_EQ(Winner(anna), 0);
    const auto annasRecord = Record(anna), dorasRecord = Record(dora), brunosRecord = Record(bruno);
    EXPECT_EQ((std::vector{annasRecord[1], annasRecord[2], brunosRecord[1], brunosRecord[2]}),
              (std::vector{1, 0, 0, 1}));
    // Dora joined after 140 seconds and so played at most 160 of 300, a little more than half. Two
    // thirds of Anna's experience leaves room for differences, but would be exceeded by a reward
    // for the full time.
    EXPECT_TRUE(dorasRecord[0] > 0 && dorasRecord[0] < annasRecord[0] * 2 / 3)
        << dorasRecord[0] << " of " << annasRecord[0];
    EXPECT_GT(brunosRecord[0], 0);
}

TEST_F(HostMatchResults, RejoiningAMatchCountsItOnce) {
    for (const bool isWon : {true, false}) {
        // The record grows over both passes, so only the difference shows what one match has
        // added.
        const auto before = Record(clara);
        StartMatch({&anna, &bruno, &clara}, R"("eMI":2,"RO":{"GK":9,"GT":300,"GRW":1})");
        for (int visit = 0; visit < 2; ++visit) {
            // Clara leaves and returns twice. Neither departure may leave a defeat behind, because
            // she is present at the end and the final result counts.
            clara.CallGame("UPDATE_EXIT_WORLD");
            clara.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
            clara.CallGame("ANS_INTRUSION_START");
            clara.CallGame("ANS_INTRUSION_LOADING_END");
            Advance(10);
        }
        Kill(isWon ? clara : anna, 8);
        Advance(300);
        const auto after = Record(clara);
        // The expected values are 1 and 0 if she has won, and 0 and 1 if she has lost.
        EXPECT_EQ((std::vector{after[1] - before[1], after[2] - before[2]}),
                  (std::vector<int>{isWon, !isWon}));
    }
}

// Bruno is connected again but hasn't rejoined when the match ends. He gets his result once, in
// the lobby, and giving up afterwards must not change it.
TEST_F(HostMatchResults, GivingUpAsTheMatchEndsIsRewardedOnce) {
    StartMatch({&anna, &bruno, &clara}, R"("eMI":2,"RO":{"GK":1,"GT":300,"GRW":1})");
    hubs->OnDisconnected(bruno.game);
    hubs->OnConnected(bruno.game);
    // Shoots Clara, who has index 1, once a second and stops as soon as Anna is told the winner.
    // The checks below therefore happen right at the end of the match, before any more time
    // passes.
    for (int shot = 0; shot < 9 && Winner(anna) == kNotOver; ++shot) {
        Advance(1);
        anna.CallGame("UPDATE_FIRE",
                      R"("weaponIndex":1110000005,"bulletList":[{"hitNodeType":1,"hitCharIndex":1}])");
    }
    const auto record = Record(bruno);
    EXPECT_EQ(record[2], 1);
    const std::string push = bruno.lobby.pushes.back();
    EXPECT_TRUE(push.starts_with("SYNC_GAME_END")) << push;
    EXPECT_EQ(TestHost::FindJsonValue(push, "TE"), std::to_string(record[0]))
        << "he isn't told his new experience";
    EXPECT_EQ(bruno.LastPush("SYNC_GAME_END"), "")
        << "the message was sent to the game hub, where it would end a training match";
    bruno.CallGame("UPDATE_EXIT_WORLD");
    EXPECT_EQ(Record(bruno), record);
}

// Once the deciding round is over, neither leaving nor a lost connection changes the result. Anna
// keeps her victory, and Bruno doesn't win because she goes.
TEST_F(HostMatchResults, LeavingAfterTheLastRoundKeepsTheResult) {
    for (const bool disconnects : {false, true}) {
        const auto annaBefore = Record(anna), brunoBefore = Record(bruno);
        StartMatch({&anna, &bruno}, R"("eMI":8,"RO":{"GK":5,"GT":60,"GRW":1})");
        // One victory is enough ("GRW":1), so killing the only opponent decides the match. No time
        // passes before the players leave.
        Kill(anna, 8);
        EXPECT_EQ(bruno.CountNewPushes("SYNC_ROUND_END"), 1);
        if (disconnects)
            hubs->OnDisconnected(anna.game), hubs->OnConnected(anna.game);
        else  // both players leave without waiting for the result
            bruno.CallGame("UPDATE_EXIT_WORLD");
        anna.CallGame("UPDATE_EXIT_WORLD");
        Advance(10);
        const auto annaAfter = Record(anna), brunoAfter = Record(bruno);
        EXPECT_GT(annaAfter[0], annaBefore[0]) << disconnects;
        EXPECT_EQ((std::vector{annaAfter[1] - annaBefore[1], annaAfter[2] - annaBefore[2]}),
                  (std::vector{1, 0}))
            << disconnects;
        EXPECT_EQ((std::vector{brunoAfter[1] - brunoBefore[1], brunoAfter[2] - brunoBefore[2]}),
                  (std::vector{0, 1}))
            << disconnects;
        EXPECT_EQ(TestHost::FindJsonValue(anna.CallGame("ANS_ROOM_LIST"), "RC"), "0");
    }
}

// Otherwise the numbers in a player's profile would contradict each other.
TEST_F(HostMatchResults, MatchesThatDoNotCountLeaveStatisticsUnchanged) {
    const auto play = [&](const char* rules, double seconds) {
        StartMatch({&anna, &bruno}, rules);
        Kill(anna, 8);
        Advance(seconds);
        bruno.CallGame("UPDATE_EXIT_WORLD");
        Advance(1);
        const std::string profile = anna.Call(anna.lobby, "ANS_USER_PROFILE");
        // Experience is the first number in this part of the profile, so the text from the first
        // comma on leaves it out.
        return profile.substr(profile.find(',', profile.find("\"userbaselog\"")));  // without her experience
    };
    const std::string before = play(R"("eMI":0,"RO":{"GK":9,"GT":300,"GRW":1})", 60);
    // Any digit other than zero would show that some counter has changed.
    EXPECT_EQ(before.find_first_of("123456789"), before.npos)
        << "a match that Bruno left too soon was counted: " << before;
    // The same match is counted when it lasts 130 seconds instead of 60 before Bruno leaves.
    const std::string after = play(R"("eMI":0,"RO":{"GK":9,"GT":300,"GRW":1})", 130);
    EXPECT_TRUE(after.starts_with(",1,0,1,0,")) << after;
}

TEST_F(HostMatchResults, LaterNoticesKeepTheShutdownCountdown) {
    StartMatch({&anna, &bruno}, R"("eMI":0,"RO":{"GK":9,"GT":60,"GRW":1})");
    // The server is to close in 600 seconds. Bruno leaves soon afterwards, and Anna gets a second
    // notice because the match doesn't count.
    hubs->GetAnnouncements().CloseIn(600);
    Advance(10);
    bruno.CallGame("UPDATE_EXIT_WORLD");
    Advance(10);
    std::vector<int> remainingTimes;
    for (const std::string& push : anna.lobby.pushes)
        if (push.starts_with(R"(SYNC_NOTICE {"NID":0,"NT":1,)"))
            remainingTimes.push_back(std::stoi(TestHost::FindJsonValue(push, "ClosingRemain")));
    // The second notice comes about ten seconds later and must carry the time that is left by
    // then, not start the countdown again.
    EXPECT_EQ(remainingTimes, (std::vector{600, 591}))
        << "the notice that the match doesn't count has another remaining time";
}

// If saving fails for both players, each failure is logged and each player gets one notice. The
// match must still announce its result and remove the room.
TEST_F(HostMatchResults, AMatchEndsEvenIfRewardsCannotBeSaved) {
    StartMatch({&anna, &bruno}, R"("eMI":0,"RO":{"GK":9,"GT":60,"GRW":1})");
    std::vector<std::string> errors;
    log = [&](const std::string& line) { errors.push_back(line); };
    {
        // The disk is full just inside this block, while the time runs out. The checks afterwards
        // read the records under normal conditions.
        const FullDisk disk;
        Advance(60);
    }
    EXPECT_EQ(errors.size(), 2u);
    for (TestPlayer* player : {&anna, &bruno}) {
        EXPECT_EQ(Winner(*player), -1);
        EXPECT_EQ(Record(*player), (std::vector{0, 0, 0}));
        EXPECT_EQ(std::ranges::count_if(player->lobby.pushes,
                                        [](const auto& push) { return push.starts_with("SYNC_NOTICE"); }),
                  1);
    }
    EXPECT_EQ(TestHost::FindJsonValue(anna.CallGame("ANS_ROOM_LIST"), "RC"), "0");
}

}  // namespace
