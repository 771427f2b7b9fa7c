// Players who join a match late, lose their connection and return, or don't.
#include "tests/host/match/running_match.h"

namespace {

using HostMatchJoining = RunningMatch;

// A death match (mode 2) starts with two players even if both are in the same team, while the
// modes 0, 8 and 13 refuse to start with such teams.
TEST_F(HostMatchJoining, ADeathMatchNeedsOnlyTwoPlayersInAnyTeams) {
    anna.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
    // Changes the room to the given mode and tries to start the countdown. The attempt succeeded
    // if Anna got exactly one new countdown message. Since the goal is one kill ("GK":1), the
    // single kill below ends the match.
    const auto canStart = [&](int mode) {
        anna.CallGame("ANS_CHANGE_WAITING_ROOM_INFO",
                      "\"eMI\":" + std::to_string(mode) + R"(,"RN":1,"MI":63,"RO":{"GK":1,"GT":60,"GRW":1})");
        anna.CallGame("UPDATE_GAME_START_COUNT", "\"RN\":1");
        return anna.CountNewPushes("SYNC_GAME_START_GAME_COUNT") == 1;
    };
    EXPECT_FALSE(canStart(2)) << "she could start alone";
    bruno.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
    // Bruno moves to Anna's team, so that the other team is empty when the modes are tried.
    bruno.CallGame("UPDATE_CHANGE_TEAM", R"("RN":1,"TI":0)");
    for (const int mode : {0, 8, 13}) EXPECT_FALSE(canStart(mode)) << mode;
    ASSERT_TRUE(canStart(2));
    for (const char* step : {"UPDATE_GAME_START", "UPDATE_ENTER_WORLD", "UPDATE_LOADING_END"})
        for (TestPlayer* player : {&anna, &bruno}) player->CallGame(step, "\"RN\":1");
    Advance(10);
    // A winner is told his own team, a loser the opposite one. Both players are in team 0 here, so
    // Bruno, who reaches the goal, is told 0 and Anna is told 1. The answer is a team, not the
    // index of a player.
    Kill(bruno, 0);
    EXPECT_EQ(Winner(bruno), 0);
    EXPECT_EQ(Winner(anna), 1);
}

// Clara's assists belong to her, not to her index. The test hands her index 1 to Dora and checks
// that damage which Clara did before leaving brings Dora nothing.
TEST_F(HostMatchJoining, NewPlayersDoNotInheritTheAssistsOfALeaver) {
    // Hits Bruno, who has the index 8, without killing him. When Anna kills him afterwards, the
    // shooter counts as the other attacker.
    const auto shoot = [this](TestPlayer& player) {
        Advance(0.2);
        player.CallGame("UPDATE_FIRE",
                        R"("weaponIndex":1110000005,"bulletList":[{"hitNodeType":1,"hitCharIndex":8}])");
    };
    // Looks for the exact message that gives index 1 its first assist. The comparison covers the
    // whole text, so another index or another value doesn't count.
    const auto assists = [](const TestPlayer& viewer) {
        return std::ranges::count(viewer.game.pushes,
                                  R"(SYNC_USER_REPLICATION_INFO {"charIndex":1,"type":3,"value":1})");
    };
    StartMatch({&anna, &bruno, &clara}, R"("eMI":0,"RO":{"GK":40,"GT":600,"GRW":1})");
    shoot(clara);
    Kill(anna, 8);
    EXPECT_EQ(assists(anna), 1) << "the other attacker got no assist";
    Advance(15);
    // Clara hits Bruno again and leaves before he dies, so this damage is still open when Dora
    // arrives.
    shoot(clara);
    clara.CallGame("UPDATE_EXIT_WORLD");
    TestPlayer dora(*this, "Dora");
    dora.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
    dora.CallGame("ANS_INTRUSION_START");
    // Dora must really have got index 1 in team 0, or else the check of the assists would prove
    // nothing.
    EXPECT_NE(dora.CallGame("ANS_INTRUSION_LOADING_END")
                  .find(R"("NN":"Dora","T":0,"TE":0,"CID":1131000014,"CI":1,)"),
              std::string::npos);
    // Forgets the messages so far, because Clara's assist from the first kill would otherwise be
    // found again.
    anna.CountNewPushes("");
    Kill(anna, 8);
    // Makes sure that Bruno died a second time. Without a death there couldn't be an assist, and
    // the last check would pass for the wrong reason.
    EXPECT_NE(anna.LastPush("SYNC_DIE"), "");
    EXPECT_EQ(assists(anna), 0);
}

// Together, the players have more than enough kills, but none of them is near the goal.
TEST_F(HostMatchJoining, ADeathMatchCanBeJoinedUntilTheBestPlayerIsNearTheGoal) {
    StartMatch({&anna, &bruno, &clara}, R"("eMI":2,"RO":{"GK":5,"GT":600,"GRW":1})");
    // Tries to join with a fresh player and leaves at once after a success, so that the attempts
    // don't fill the room or change who is in the match.
    const auto canJoin = [this] {
        TestPlayer newPlayer(*this, "Late");
        const bool isAllowed =
            TestHost::FindJsonValue(newPlayer.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")"), "RS") == "0";
        if (isAllowed) newPlayer.CallGame("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
        return isAllowed;
    };
    // Joining is tried before the kills of each pass. In the fourth pass, Anna and Clara have
    // three kills each: six together, more than the goal of five, but the best player still lacks
    // two. Then Anna gets her fourth kill while Clara pauses, and with one kill missing the room
    // is closed to newcomers.
    for (int kills = 1; kills <= 4; ++kills, Advance(15)) {
        EXPECT_TRUE(canJoin()) << kills;
        Kill(anna, 1);
        if (kills < 4) Kill(clara, 0);
    }
    EXPECT_FALSE(canJoin());
}

// A player who has begun to return keeps the match open while he loads. If he then gives up, by
// either of the two messages, his opponent must win immediately instead of waiting for him.
TEST_F(HostMatchJoining, NobodyWaitsForAPlayerWhoGivesUpReturning) {
    StartMatch({&anna, &bruno}, R"("eMI":0,"RO":{"GK":9,"GT":300,"GRW":1})");
    for (const char* givingUp : {"UPDATE_EXIT_WORLD", "UPDATE_LEAVE_WAITING_ROOM"}) {
        // Disconnecting and connecting again stands for a short loss of the connection. The same
        // player object is used on, so the server has to recognize him as the one who was in the
        // match.
        hubs->OnDisconnected(bruno.game);
        hubs->OnConnected(bruno.game);
        bruno.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
        // From here until ANS_INTRUSION_LOADING_END, which Bruno doesn't send, he counts as
        // loading.
        EXPECT_EQ(TestHost::FindJsonValue(bruno.CallGame("ANS_INTRUSION_START"), "RS"), "0");
        EXPECT_EQ(Winner(anna), kNotOver) << "the match ended while he was loading";
        bruno.CallGame(givingUp, "\"RN\":1");
        EXPECT_EQ(Winner(anna), 0) << givingUp;
        Advance(1);
        anna.CountNewPushes("");
        // The match is over after each way of giving up, so the next pass needs a new one to
        // return to.
        StartMatch({&anna, &bruno}, R"("eMI":0,"RO":{"GK":9,"GT":300,"GRW":1})");
    }
}

// Newcomers learn which objects are switched on. The same test covers how the server filters
// switches: repeated states are ignored, two quick changes get through, and a flood of changes is
// cut off.
TEST_F(HostMatchJoining, LateJoinersGetTheStateOfSwitchedObjects) {
    StartMatch({&anna, &bruno}, R"("eMI":0,"RO":{"GK":9,"GT":300,"GRW":1})");
    const auto switchCrane = [](TestPlayer& player, int state) {
        player.CallGame("UPDATE_USE_OBJECT", "\"ON\":3,\"S\":" + std::to_string(state));
    };
    switchCrane(anna, 1);
    Advance(1.2);
    // Bruno asks for the state that the crane already has. The server must ignore this, so both
    // players see one message, not two.
    switchCrane(bruno, 1);  // on his screen, the crane hadn't moved yet when he pressed the button
    EXPECT_EQ(anna.CountNewPushes("SYNC_USE_OBJECT"), 1);
    EXPECT_EQ(bruno.CountNewPushes("SYNC_USE_OBJECT"), 1);
    // The first newcomer finds object 3 switched on. Bruno switches it off at the end of that
    // pass, so the second one gets an empty list.
    for (const char* switchedObjects : {"[3]", "[]"}) {
        TestPlayer newPlayer(*this, "Late");
        newPlayer.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
        newPlayer.CallGame("ANS_INTRUSION_START");
        EXPECT_NE(
            newPlayer.CallGame("ANS_INTRUSION_LOADING_END").find(std::string("\"UO\":") + switchedObjects),
            std::string::npos);
        newPlayer.CallGame("UPDATE_EXIT_WORLD");
        Advance(2);
        switchCrane(bruno, 0);
    }
    // Leaves a pause before the quick changes, so that earlier switches don't count towards the
    // limit.
    Advance(5);
    anna.CountNewPushes("");
    for (const int state : {1, 0}) switchCrane(bruno, state);  // a slow connection delivers both together
    EXPECT_EQ(anna.CountNewPushes("SYNC_USE_OBJECT"), 2);
    // The states alternate between 1 and 0, so none of the 20 messages repeats the current state,
    // and only the limit can hold them back. No time passes in between.
    for (int i = 0; i < 20; ++i) switchCrane(bruno, 1 - i % 2);
    EXPECT_LT(anna.CountNewPushes("SYNC_USE_OBJECT"), 3) << "the number of switches isn't limited";
}

// The match survives for a while even if nobody is connected. It is hidden from others, pauses for
// the first player who returns, goes on with the second, and disappears if both stay away too
// long.
TEST_F(HostMatchJoining, TwoDisconnectedPlayersCanBothReturn) {
    StartMatch({&anna, &bruno}, R"("eMI":0,"RO":{"GK":9,"GT":300,"GRW":1})");
    for (TestPlayer* player : {&anna, &bruno}) {
        hubs->OnDisconnected(player->game);
        hubs->OnConnected(player->game);
        player->CountNewPushes("");
    }
    EXPECT_EQ(TestHost::FindJsonValue(clara.CallGame("ANS_ROOM_LIST"), "RC"), "0")
        << "other players see the empty room";
    // Clara can't take a place even if she knows the number of the room without seeing it in the
    // list.
    EXPECT_NE(TestHost::FindJsonValue(clara.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")"), "RS"), "0");
    for (TestPlayer* player : {&anna, &bruno}) {
        Advance(10);
        // Unlike Clara, the two players of the match still see the room. Anna returns after 10
        // seconds and Bruno after 20.
        EXPECT_EQ(TestHost::FindJsonValue(player->CallGame("ANS_ROOM_LIST"), "RC"), "1");
        player->CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
        player->CallGame("ANS_INTRUSION_START");
        EXPECT_EQ(TestHost::FindJsonValue(player->CallGame("ANS_INTRUSION_LOADING_END"), "RS"), "0");
    }
    // Anna came back first, while Bruno was still missing, so she is told once to wait for him.
    EXPECT_EQ(anna.CountNewPushes("SYNC_WAIT_OTHER_PLAYER"), 1) << "she isn't told that the match is paused";
    Advance(10);
    // The braces belong to the searched text. Without them, SYNC_ROUND_START_READY would be
    // counted too.
    EXPECT_EQ(anna.CountNewPushes("SYNC_ROUND_START {}"), 1);

    for (TestPlayer* player : {&anna, &bruno}) hubs->OnDisconnected(player->game);
    // About 230 of the 300 seconds have passed by the end of this wait, so it isn't the time limit
    // that removes the room.
    Advance(200);
    for (TestPlayer* player : {&anna, &bruno}) hubs->OnConnected(player->game);
    EXPECT_EQ(TestHost::FindJsonValue(anna.CallGame("ANS_ROOM_LIST"), "RC"), "0")
        << "the match still exists although nobody has returned";
}

// Anna is the only attacker, so that she also gets the bomb.
TEST_F(HostMatchJoining, PlayersWhoReturnBetweenRoundsPlayTheNextOne) {
    StartMatch({&anna, &bruno}, R"("eMI":8,"RO":{"GK":5,"GT":60,"GRW":3})");
    hubs->OnDisconnected(anna.game);
    hubs->OnConnected(anna.game);
    // Forgets the end of the round that Anna's absence decided. The count at the end of the test
    // then covers just the time from here on.
    bruno.CountNewPushes("");
    Advance(7);
    for (const char* step : {"ANS_JOIN_ROOM", "ANS_INTRUSION_START", "ANS_INTRUSION_LOADING_END"})
        EXPECT_EQ(TestHost::FindJsonValue(anna.CallGame(step, R"("RN":1,"PW":"")"), "RS"), "0") << step;
    Advance(10);
    // Index 0 is Anna. Getting the bomb shows that she takes part in the new round and isn't
    // merely watching it.
    EXPECT_EQ(TestHost::FindJsonValue(bruno.LastPush("SYNC_GET_DROP_C4"), "CI"), "0");
    EXPECT_EQ(bruno.CountNewPushes("SYNC_ROUND_END"), 0) << "she also lost a round after her return";
}

// Ten players fill both teams, so an eleventh gets a place only if one is given up. A disconnected
// player's place is kept for him at first. After 70 seconds others can take it, but he may still
// return if any place is free, even in the other team.
TEST_F(HostMatchJoining, PlacesAreReservedForDisconnectedPlayersForALimitedTime) {
    std::vector<std::unique_ptr<TestPlayer>> others;
    std::vector<TestPlayer*> players{&anna, &bruno, &clara};
    // The first vector owns the seven additional players, the second only points to all ten. The
    // pointers stay valid while the first vector grows, because the players themselves don't move.
    for (const char* name : {"Dora", "Emil", "Frida", "Gustav", "Hanna", "Igor", "Jana"})
        players.push_back(others.emplace_back(std::make_unique<TestPlayer>(*this, name)).get());
    TestPlayer newPlayer(*this, "Late");
    // Lets a player join the room. Returns his team as it stands in the answer, or "refused".
    const auto join = [](TestPlayer& player) {
        // The search goes back from the player's key to the nearest team before it, so it relies
        // on the team standing first in his entry. Six characters cover the name, the colon and
        // one digit, as in "TI":1.
        const std::string room = player.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
        const std::size_t position = room.find("\"UKey\":\"" + player.userKey);
        return position == room.npos ? "refused" : room.substr(room.rfind("\"TI\":", position), 6);
    };
    anna.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":1)");
    for (std::size_t i = 1; i < players.size(); ++i) join(*players[i]);
    // With observers allowed ("AO":1), the eleventh player lands in team 2, that of the observers.
    EXPECT_EQ(join(newPlayer), "\"TI\":2");
    newPlayer.CallGame("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
    for (TestPlayer* player : players) player->CallGame("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");

    StartMatch(players, R"("eMI":0,"RO":{"GK":9,"GT":300,"GRW":1})");
    hubs->OnDisconnected(bruno.game);
    hubs->OnConnected(bruno.game);
    EXPECT_EQ(join(newPlayer), "refused") << "she can observe a match without observers";
    EXPECT_EQ(join(bruno), "\"TI\":1");

    hubs->OnDisconnected(bruno.game);
    hubs->OnConnected(bruno.game);
    Advance(70);
    // The newcomer now has Bruno's place in team 1. All ten places are taken, so Bruno's list no
    // longer offers the match with "GST":1, and he is refused until Clara leaves.
    EXPECT_EQ(join(newPlayer), "\"TI\":1") << "his place is still reserved";
    EXPECT_EQ(bruno.CallGame("ANS_ROOM_LIST").find("\"GST\":1"), std::string::npos);
    EXPECT_EQ(join(bruno), "refused");
    clara.CallGame("UPDATE_EXIT_WORLD");
    EXPECT_NE(bruno.CallGame("ANS_ROOM_LIST").find("\"GST\":1"), std::string::npos);
    EXPECT_EQ(join(bruno), "\"TI\":0") << "he didn't get the free place in the other team";
    bruno.CallGame("ANS_INTRUSION_START");
    // Bruno is now in team 0 and has index 1, which was Clara's, instead of his old index 8.
    EXPECT_NE(bruno.CallGame("ANS_INTRUSION_LOADING_END")
                  .find(R"("NN":"Bruno","T":0,"TE":0,"CID":1131000014,"CI":1,)"),
              std::string::npos);

    hubs->OnDisconnected(bruno.game);
    hubs->OnConnected(bruno.game);
    Advance(70);
    EXPECT_EQ(join(clara), "\"TI\":0");
    // Entering another room, even briefly, gives up the right to return. The match is then no
    // longer marked for Bruno, but he can join it as a newcomer once Clara has made room.
    bruno.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
    bruno.CallGame("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":2");
    clara.CallGame("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
    EXPECT_EQ(bruno.CallGame("ANS_ROOM_LIST").find("\"GST\":1"), std::string::npos)
        << "he can return although he has joined another room";
    EXPECT_EQ(join(bruno), "\"TI\":0") << "he can't join like any other player";
}

// Other players can't join such a match late, and get another error.
TEST_F(HostMatchJoining, ReturningAfterTheLastRoundShowsThatTheMatchEnds) {
    TestPlayer dora(*this, "Dora");
    StartMatch({&anna, &bruno, &clara, &dora}, R"("eMI":13,"RO":{"GK":5,"GT":60,"GRW":1})");
    hubs->OnDisconnected(bruno.game);
    hubs->OnConnected(bruno.game);
    EXPECT_EQ(TestHost::FindJsonValue(bruno.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")"), "RS"), "0");
    // Bruno is away, so Dora is the last living player of their team. Her death ends the only
    // round, after Bruno has joined the room but before he starts to load.
    dora.CallGame("UPDATE_SUICIDE");
    EXPECT_EQ(anna.CountNewPushes("SYNC_ROUND_END"), 1);
    EXPECT_EQ(TestHost::FindJsonValue(bruno.CallGame("ANS_INTRUSION_START"), "RS"),
              "2049");  // eRtn_Room_End_Game_Soon
}

// While Bruno could still return, the match goes on. As soon as he makes a room of his own, Anna
// wins without any further waiting.
TEST_F(HostMatchJoining, JoiningAnotherRoomGivesUpTheMatch) {
    StartMatch({&anna, &bruno}, R"("eMI":0,"RO":{"GK":9,"GT":300,"GRW":1})");
    hubs->OnDisconnected(bruno.game);
    hubs->OnConnected(bruno.game);
    EXPECT_EQ(Winner(anna), kNotOver);
    bruno.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
    EXPECT_EQ(Winner(anna), 0);
}

// Bruno loses his connection after the loading screen has appeared. His place is kept, and he can
// enter the room at once, but he can join the match only after Anna has finished loading.
TEST_F(HostMatchJoining, PlayersWhoDisconnectWhileLoadingCanReturnToTheRoom) {
    anna.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
    bruno.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
    anna.CallGame("UPDATE_GAME_START_COUNT", "\"RN\":1");
    for (TestPlayer* player : {&anna, &bruno}) player->CallGame("UPDATE_GAME_START", "\"RN\":1");
    hubs->OnDisconnected(bruno.game);
    hubs->OnConnected(bruno.game);
    const auto resultCode = [](const std::string& answer) { return TestHost::FindJsonValue(answer, "RS"); };
    EXPECT_NE(resultCode(clara.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")")), "0")
        << "another player got the reserved place";
    EXPECT_EQ(resultCode(bruno.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")")), "0");
    EXPECT_NE(resultCode(bruno.CallGame("ANS_INTRUSION_START")), "0")
        << "he joined the match while it was loading";
    anna.CallGame("UPDATE_LOADING_END");
    EXPECT_EQ(resultCode(bruno.CallGame("ANS_INTRUSION_START")), "0");
    EXPECT_EQ(resultCode(bruno.CallGame("ANS_INTRUSION_LOADING_END")), "0");
}

// This is also true for the room's master and for observers. A player who loses his connection for a moment
// can return.
TEST_F(HostMatchJoining, ACrashDuringTheCountdownDelaysTheMatchOnlyBriefly) {
    // Each case names the rules, the message with which the match begins, the player whose
    // connection breaks, and whether it recovers in time. Anna is the room's master and Clara an
    // observer.
    const struct {
        const char* rules;
        const char* startPush;
        TestPlayer* crashed;
        bool returns;
    } cases[] = {{R"("eMI":0,"MI":63)", "SYNC_ROUND_START_READY", &bruno, true},
                 {R"("eMI":0,"MI":63)", "SYNC_ROUND_START_READY", &anna, false},
                 {R"("eMI":0,"MI":63)", "SYNC_ROUND_START_READY", &clara, false},
                 {R"("eMI":14,"MI":75)", "SYNC_STAGE_START_READY", &anna, false}};
    for (const auto& [rules, startPush, crashed, returns] : cases) {
        SCOPED_TRACE(crashed->name + " " + rules);
        anna.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":1)");
        for (TestPlayer* player : {&bruno, &clara}) player->CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
        anna.CallGame("ANS_CHANGE_WAITING_ROOM_INFO",
                      std::string("\"RN\":1,") + rules + R"(,"RO":{"GK":9,"GT":60,"GRW":1})");
        clara.CallGame("UPDATE_CHANGE_TEAM", R"("RN":1,"TI":2)");
        anna.CallGame("UPDATE_GAME_START_COUNT", "\"RN\":1");
        // Only marks the connection as lost. The hubs aren't told of a disconnection, so the
        // player can resume by clearing the mark.
        crashed->game.disconnectedAt = timers->Now();
        // The messages are checked at a player who stays connected: Bruno, or Anna if he is the
        // one who crashed.
        TestPlayer& otherPlayer = crashed == &bruno ? anna : bruno;
        // Both steps take 3.5 seconds each, so the crash is 7 seconds old afterwards and the
        // others are still waiting.
        for (const char* step : {"UPDATE_GAME_START", "UPDATE_LOADING_END"}) {
            for (TestPlayer* player : {&anna, &bruno, &clara})
                if (player != crashed) player->CallGame(step, "\"RN\":1");
            Advance(3.5);
        }
        EXPECT_EQ(otherPlayer.CountNewPushes(startPush), 0);
        if (returns) crashed->game.disconnectedAt.reset();
        Advance(2);
        // Two seconds later, the match has begun without a player who is still missing. One who is
        // back is waited for, and his UPDATE_LOADING_END below starts the match.
        EXPECT_EQ(otherPlayer.CountNewPushes(startPush), !returns);
        crashed->game.disconnectedAt.reset();
        crashed->CallGame("UPDATE_LOADING_END");
        EXPECT_EQ(otherPlayer.CountNewPushes(startPush), returns);
        EXPECT_EQ(crashed->CountNewPushes("SYNC_FORCED_EXIT_WORLD"), !returns);
        crashed->CallGame("UPDATE_ENTER_WORLD");
        EXPECT_EQ(crashed->CountNewPushes("SYNC_FORCED_EXIT_WORLD"), !returns)
            << "he isn't told again, although his client may have missed the first message";
        EXPECT_EQ(TestHost::FindJsonValue(crashed->CallGame("ANS_LOGIN", "\"roomID\":1"), "loginResult"),
                  returns ? "true" : "false");
        Advance(10);
        // A player who was left behind isn't shut out: he can enter the running match like a late
        // joiner.
        for (const char* step : {"ANS_INTRUSION_START", "ANS_INTRUSION_LOADING_END"})
            if (!returns)
                EXPECT_EQ(TestHost::FindJsonValue(crashed->CallGame(step), "RS"), "0")
                    << "he can't join late";
        // Each case expects its room to have number 1, so the old room must be gone before the
        // next pass.
        for (TestPlayer* player : {&anna, &bruno, &clara}) player->CallGame("UPDATE_EXIT_WORLD");
        Advance(1);
    }
}

// Bruno never reports that he has finished loading. The match waits for his return, and Anna wins
// when he gives up, but he gets no defeat. This holds whether or not he has reconnected in the
// meantime.
TEST_F(HostMatchJoining, PlayersWhoNeverFinishedLoadingHaveNotLost) {
    for (const bool reconnects : {false, true}) {
        anna.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
        bruno.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
        anna.CallGame("UPDATE_GAME_START_COUNT", "\"RN\":1");
        for (TestPlayer* player : {&anna, &bruno}) player->CallGame("UPDATE_GAME_START", "\"RN\":1");
        bruno.game.disconnectedAt = timers->Now();
        anna.CallGame("UPDATE_LOADING_END");
        Advance(30);
        if (reconnects) hubs->OnDisconnected(bruno.game), hubs->OnConnected(bruno.game);
        EXPECT_EQ(TestHost::FindJsonValue(bruno.CallGame("ANS_ROOM_LIST"), "GST"), "1")
            << "his place isn't reserved";
        EXPECT_EQ(Winner(anna), kNotOver);
        bruno.CallGame(reconnects ? "UPDATE_EXIT_WORLD" : "UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
        EXPECT_EQ(Winner(anna), 0);
        // These are his experience, victories and defeats.
        EXPECT_EQ(Record(bruno), (std::vector{0, 0, 0}));
        Advance(1);
        anna.CountNewPushes("");
    }
}

// In the last 60 of 300 seconds nobody new is let in, but a player accepted earlier may finish
// loading. That applies only if he goes on soon after joining the room.
TEST_F(HostMatchJoining, PlayersAcceptedBeforeTheLastMinuteCanFinishJoining) {
    const auto resultOf = [](TestPlayer& player, const char* method) {
        return TestHost::FindJsonValue(player.CallGame(method, R"("RN":1,"PW":"")"), "RS");
    };
    TestPlayer dora(*this, "Dora"), emil(*this, "Emil");
    StartMatch({&anna, &bruno}, R"("eMI":0,"RO":{"GK":9,"GT":300,"GRW":1})");
    Advance(230);
    for (TestPlayer* newPlayer : {&clara, &dora}) EXPECT_EQ(resultOf(*newPlayer, "ANS_JOIN_ROOM"), "0");
    // 245 seconds have passed, so 55 remain. Emil is too late, while Clara, who joined the room at
    // 230, may still start to load.
    Advance(15);
    EXPECT_EQ(resultOf(emil, "ANS_JOIN_ROOM"), "2049");  // eRtn_Room_End_Game_Soon
    EXPECT_EQ(resultOf(clara, "ANS_INTRUSION_START"), "0");
    // Now 270 seconds have passed. Clara may finish because she began in time, but Dora has waited
    // 40 seconds in the room before her first step.
    Advance(25);
    EXPECT_EQ(resultOf(clara, "ANS_INTRUSION_LOADING_END"), "0");
    EXPECT_EQ(resultOf(dora, "ANS_INTRUSION_START"), "2049")
        << "she joined too late, after waiting in the room";
}

}  // namespace
