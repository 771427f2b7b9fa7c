// How matches end, who has won, and what that means for everybody who took part.
#include "tests/host/full_disk.h"
#include "tests/host/offline_host.h"

namespace {

// Fixture with three players. In matches begun with StartMatch, the tests address Anna as index 0,
// Clara as 1 and Bruno as 8; Clara is on Anna's side. The rules choose the mode with eMI: 0 is a
// team match, 2 a death match, 8 a bomb match and 13 an elimination match.
struct MatchEnd : OfflineHost {
    // The players receive the host, which as the base class is built before them and destroyed
    // after them.
    TestPlayer anna{*this, "Anna"}, bruno{*this, "Bruno"},
        clara{*this, "Clara"};  // Bruno is alone in his team

    // Must differ from the values that winTeam can have: 0 and 1 for the sides and -1 for a draw.
    static constexpr int kNotOver = -100;

    // Fires five shots, 0.1 seconds apart, and so moves the clock by half a second. It doesn't
    // check that the victim dies; some tests use it to show that shots have no effect.
    void Kill(TestPlayer& killer, int victim, int weapon = 1110000005) {
        for (int shot = 0; shot < 5; ++shot, Advance(0.1))
            killer.CallGame("UPDATE_FIRE", "\"weaponIndex\":" + std::to_string(weapon) +
                                               R"(,"bulletList":[{"hitNodeType":1,"hitCharIndex":)" +
                                               std::to_string(victim) + "}]");
    }
    // Returns the winner that the player was told, or kNotOver.
    static int Winner(const TestPlayer& viewer) {
        // Finds the result of an earlier match too, unless the viewer's pushes were discarded with
        // CountNewPushes("") in between.
        const std::string end = viewer.LastPush("SYNC_GAME_END");
        return end.empty() ? kNotOver : std::stoi(TestHost::FindJsonValue(end, "winTeam"));
    }
    // Returns the first numbers of the player's statistics: experience, victories, defeats, kills and so on.
    static std::vector<int> Record(TestPlayer& player, std::size_t size = 3) {
        const std::string profile = player.Call(player.lobby, "ANS_USER_PROFILE"), key = "\"userbaselog\":[";
        std::vector<int> record;
        // Reads from behind the key, which must be present in the profile. The loop stops after
        // `size` numbers, so that the text behind them never reaches std::stoi.
        std::istringstream numbers(profile.substr(profile.find(key) + key.size()));
        for (std::string number; record.size() < size && std::getline(numbers, number, ',');)
            record.push_back(std::stoi(number));
        return record;
    }
};

// Plays five matches to the end of their time, one after the other with the same players, so that
// Anna's statistics can be checked as a sum at the end.
TEST_F(MatchEnd, WhoeverIsAheadWinsWhenTheTimeIsUp) {
    const struct {
        const char* description;
        int mode;
        TestPlayer* killer;
        int victim;
        // Usually the winning side. In a death match, a winner is told his own side and a loser
        // the opposite one: Anna wins as side 0, and Bruno of side 1, who loses, is told 0 as
        // well.
        int anna, bruno;  // the winner that each of them is told
    } cases[] = {{"more kills", 0, &bruno, 0, 1, 1},
                 {"no kills", 0, nullptr, 0, -1, -1},
                 {"death match", 2, &anna, 1, 0, 0},
                 {"no bomb is planted", 8, nullptr, 0, 1, 1},
                 {"more living players", 13, nullptr, 0, 0, 0}};
    for (const auto& [description, mode, killer, victim, winnerForAnna, winnerForBruno] : cases) {
        // Discards the pushes of the previous case. Otherwise its SYNC_GAME_END would look like
        // the end of this match.
        for (TestPlayer* player : {&anna, &bruno, &clara}) player->CountNewPushes("");
        StartMatch({&anna, &bruno, &clara},
                   "\"eMI\":" + std::to_string(mode) + R"(,"RO":{"GK":5,"GT":60,"GRW":1})");
        if (killer) Kill(*killer, victim);
        // With the half second of Kill, at most 45.5 of the 60 seconds are over, so the match must
        // still be running. The next 15 take it past its end.
        Advance(45);
        EXPECT_EQ(Winner(anna), kNotOver) << description;
        Advance(15);  // showing the result of a round takes a moment
        EXPECT_EQ(Winner(anna), winnerForAnna) << description;
        EXPECT_EQ(Winner(bruno), winnerForBruno) << description;
        EXPECT_EQ(TestHost::FindJsonValue(anna.CallGame("ANS_ROOM_LIST"), "RC"), "0") << description;
    }
    // Anna loses the first and fourth match and wins the third and fifth. The draw in the second
    // counts as neither, which leaves two victories and two defeats.
    const auto record = Record(anna, 21);
    EXPECT_EQ((std::vector{record[1], record[2]}), (std::vector{2, 2}))
        << "the numbers of all victories and defeats are wrong";
    // Pairs of victories and defeats: 0 and 1 for team matches, 0 and 1 for bomb matches, 1 and 0
    // for elimination. Her victory in the death match appears only in the total, which is
    // therefore one higher than the sum of these.
    EXPECT_EQ(std::vector(record.begin() + 15, record.end()), (std::vector{0, 1, 0, 1, 1, 0}))
        << "the counters for team, bomb and elimination matches are wrong";
}

// Bruno's side wins each round in which no bomb is planted. 600 seconds would be enough for more
// than three rounds of 60 seconds, so exactly three round ends show that the match stopped at the
// third victory.
TEST_F(MatchEnd, AMatchEndsAsSoonAsATeamHasEnoughVictories) {
    StartMatch({&anna, &bruno}, R"("eMI":8,"RO":{"GK":1,"GT":60,"GRW":3})");
    Advance(600);  // no bomb is planted
    EXPECT_EQ(Winner(anna), 1);
    EXPECT_EQ(anna.CountNewPushes("SYNC_ROUND_END"), 3);
}

// Compares the protection after a respawn with the superModeTime in the message, just before and
// just after it runs out.
TEST_F(MatchEnd, RespawnedPlayersAreProtectedAsLongAsTheyAreTold) {
    StartMatch({&anna, &bruno}, R"("eMI":0,"RO":{"GK":40,"GT":300,"GRW":1})");
    anna.CountNewPushes("");
    anna.CallGame("UPDATE_SUICIDE");
    while (anna.LastPush("SYNC_RESPAWN").empty()) Advance(0.1);
    // Leaves 0.6 seconds of protection. The first five shots fall between 0.6 and 0.2 seconds
    // before its end. After Kill and the 0.2 seconds below, the second series starts about 0.1
    // seconds after it.
    Advance(std::stod(TestHost::FindJsonValue(anna.LastPush("SYNC_RESPAWN"), "superModeTime")) - 0.6);
    for (const bool isSafe : {true, false}) {
        Kill(bruno, 0);  // takes half a second
        EXPECT_EQ(anna.CountNewPushes("SYNC_DAMAGE") == 0, isSafe);
        Advance(0.2);
    }
}

// One kill decides this match. Clara wins with Anna and Bruno loses, but neither has scored a hit,
// so only the victory can explain a difference between their gains.
TEST_F(MatchEnd, WinnersEarnMoreThanLosers) {
    StartMatch({&anna, &bruno, &clara}, R"("eMI":0,"RO":{"GK":1,"GT":300,"GRW":1})");
    Advance(100);
    Kill(anna, 8);
    const std::string end = anna.LastPush("SYNC_GAME_END");
    // Cuts the message at the player's name and reads the first GE behind it, which works because
    // a player's name comes before his gain.
    const auto gain = [&](const char* name) {
        return std::stoi(
            TestHost::FindJsonValue(end.substr(end.find(std::string("\"nn\":\"") + name)), "GE"));
    };
    EXPECT_GT(gain("Clara"), gain("Bruno"))
        << "a victory is worth nothing, because neither of them has hit anybody";
}

// Anna reports the planting as finished at once, but the others are told only when the announced
// time is over. Bruno's pushes serve as the clock for both the planting and the fuse.
TEST_F(MatchEnd, PlantingAndTheFuseTakeAsLongAsPlayersAreTold) {
    StartMatch({&anna, &bruno}, R"("eMI":8,"RO":{"GK":1,"GT":120,"GRW":1})");
    // Moves the clock in steps of 0.1 seconds, which the tolerance of 0.2 below allows for. If the
    // push never comes, the loop gives up at 100 seconds and the comparison fails.
    const auto secondsUntil = [&](const char* push) {
        double seconds = 0;
        for (; bruno.LastPush(push).empty() && seconds < 100; seconds += 0.1) Advance(0.1);
        return seconds;
    };
    const auto announcedTime = [&](const char* push, const char* time) {
        return std::stod(TestHost::FindJsonValue(bruno.LastPush(push), time));
    };
    anna.CallGame("UPDATE_START_SETUP_C4", "\"SI\":1");
    anna.CallGame("UPDATE_FINISH_SETUP_C4", R"("SI":1,"Pos":{"x":1,"y":0,"z":0},"Rot":{"x":0,"y":0,"z":0})");
    EXPECT_NEAR(secondsUntil("SYNC_FINISH_SETUP_C4"), announcedTime("SYNC_START_SETUP_C4", "ST"), 0.2);
    // Needs the line above, whose waiting brings the SYNC_FINISH_SETUP_C4 that holds the fuse time
    // and starts this measurement.
    EXPECT_NEAR(secondsUntil("SYNC_ROUND_END"), announcedTime("SYNC_FINISH_SETUP_C4", "bombTime"), 0.2);
}

// Anna tries to kill herself twice a second. The enemies get a point for the first suicide but
// stop at five, and her respawns become rarer.
TEST_F(MatchEnd, ASuicidalPlayerGivesTheEnemiesOnlyFewPoints) {
    StartMatch({&anna, &bruno, &clara}, R"("eMI":0,"RO":{"GK":40,"GT":300,"GRW":2})");
    // Discards Bruno's pushes first, so that the returned score was sent during these seconds. For
    // one second, it sends two requests.
    const auto killHerselfFor = [&](double seconds) {
        bruno.CountNewPushes("");
        for (double i = 0; i < seconds; i += 0.5, Advance(0.5)) anna.CallGame("UPDATE_SUICIDE");
        return bruno.LastPush("SYNC_GAME_REPLICATION_INFO");
    };
    // Joins type and value1 into one string: "11" is type 1, the score of Bruno's side, with the
    // value 1.
    const std::string firstPoint = killHerselfFor(1);
    EXPECT_EQ(TestHost::FindJsonValue(firstPoint, "type") + TestHost::FindJsonValue(firstPoint, "value1"),
              "11")
        << "the enemies didn't get a point";
    // About 400 requests in 200 seconds raise the score only to 5, including the first point.
    EXPECT_EQ(TestHost::FindJsonValue(killHerselfFor(200), "value1"), "5");
    EXPECT_LT(bruno.CountNewPushes("SYNC_RESPAWN"), 15) << "her respawn time doesn't grow";
    // Lets her last long wait run out, so that she is alive when Bruno shoots.
    Advance(35);
    Kill(bruno, 0);
    Advance(2);
    // One respawn ends the wait after her last suicide. The other follows within about two seconds
    // of Bruno's kill, so a death by an enemy ends the long delays.
    EXPECT_EQ(bruno.CountNewPushes("SYNC_RESPAWN"), 2)
        << "her respawn time is still long although an enemy has killed her";
}

// Otherwise a player could get new grenades again and again.
TEST_F(MatchEnd, RepeatedSuicidesDelayTheRespawn) {
    StartMatch({&anna, &bruno, &clara}, R"("eMI":0,"RO":{"GK":40,"GT":1000,"GRW":2})");
    // Returns the respawn time after three lives, each with a kill and a suicide.
    const auto respawnTime = [&](double lifetime) {
        // Only the wait after the third life is returned, in whole seconds. Clara's pushes are
        // discarded after the suicide so that an earlier respawn doesn't count, and 100 seconds is
        // the limit if none comes.
        double seconds = 0;
        for (int life = 0; life < 3; ++life) {
            Advance(lifetime);
            Kill(anna, 8);
            anna.CallGame("UPDATE_SUICIDE");
            clara.CountNewPushes("");
            for (seconds = 0; clara.CountNewPushes(R"(SYNC_RESPAWN {"charIndex":0,)") == 0 && seconds < 100;
                 ++seconds)
                Advance(1);
        }
        return seconds;
    };
    // With 30 seconds between suicides, the delay doesn't grow. The kill in each life shows below
    // that killing somebody doesn't reset it either.
    const double normalTime = respawnTime(30);
    EXPECT_LT(normalTime, 10);
    // Three suicides after short lives double the time three times, and 2 * 2 * 2 = 8. If the
    // normal time were 3 seconds, the waits would be 6, 12 and 24, of which the last is compared.
    EXPECT_EQ(respawnTime(5), normalTime * 8) << "the respawn time doesn't double with each suicide";
}

// Moves Bruno to Anna's side, so that there are no opposing teams. Only the death match may start
// like this.
TEST_F(MatchEnd, ADeathMatchNeedsOnlyTwoPlayersInAnyTeams) {
    anna.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
    // Sets the mode and asks for the countdown. The push about the countdown shows that the room
    // accepted the start.
    const auto canStart = [&](int mode) {
        anna.CallGame("ANS_CHANGE_WAITING_ROOM_INFO",
                      "\"eMI\":" + std::to_string(mode) + R"(,"RN":1,"MI":63,"RO":{"GK":1,"GT":60,"GRW":1})");
        anna.CallGame("UPDATE_GAME_START_COUNT", "\"RN\":1");
        return anna.CountNewPushes("SYNC_GAME_START_GAME_COUNT") == 1;
    };
    EXPECT_FALSE(canStart(2)) << "she could start alone";
    bruno.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
    bruno.CallGame("UPDATE_CHANGE_TEAM", R"("RN":1,"TI":0)");
    // These modes come before the death match, because a successful start would leave the waiting
    // room.
    for (const int mode : {0, 8, 13}) EXPECT_FALSE(canStart(mode)) << mode;
    ASSERT_TRUE(canStart(2));
    // The steps that StartMatch does elsewhere, done by hand because the room has unusual teams.
    // Both players have to finish a step before the next one begins.
    for (const char* step : {"UPDATE_GAME_START", "UPDATE_ENTER_WORLD", "UPDATE_LOADING_END"})
        for (TestPlayer* player : {&anna, &bruno}) player->CallGame(step, "\"RN\":1");
    Advance(10);
    Kill(bruno, 0);
    // Both are on side 0, but each is told the result from his own view: the winner his own side,
    // the loser the other one.
    EXPECT_EQ(Winner(bruno), 0);
    EXPECT_EQ(Winner(anna), 1);
}

// Plays once with two players and once with three. One kill each makes Anna and Bruno share the
// first place, and a draw must count neither as a victory nor as a defeat.
TEST_F(MatchEnd, NobodyWinsADeathMatchWithASharedFirstPlace) {
    for (const auto& players : {std::vector{&anna, &bruno}, {&anna, &bruno, &clara}}) {
        StartMatch(players, R"("eMI":2,"RO":{"GK":5,"GT":60,"GRW":1})");
        Kill(anna, 8);
        // Gives Bruno time to respawn, because he has to be alive to shoot back.
        Advance(15);
        Kill(bruno, 0);
        Advance(60);
        for (TestPlayer* player : players) EXPECT_EQ(Winner(*player), -1);
        // The next match must not find this result, and Anna and Bruno play in both.
        for (TestPlayer* player : players) player->CountNewPushes("");
    }
    EXPECT_EQ(Record(anna)[1] + Record(bruno)[1], 0);
    EXPECT_EQ(Record(anna)[2] + Record(bruno)[2], 0);
}

// In the waiting room, Clara was in the same team as Anna.
TEST_F(MatchEnd, TeamMessagesReachNoEnemies) {
    // Written messages go through a separate chat connection, radio messages through the game
    // connection. Both must follow the teams of the running match.
    FakeConnection annasChat("lobbychathub"), clarasChat("lobbychathub");
    anna.Call(annasChat, "ANS_LOBBY_CHAT_LOGIN", R"("NN":"Anna")");
    clara.Call(clarasChat, "ANS_LOBBY_CHAT_LOGIN", R"("NN":"Clara")");
    // In the team match Clara receives both messages. In the death match she is an opponent and
    // must receive neither.
    for (const auto& [mode, areTeammates] : {std::pair("0", true), {"2", false}}) {
        StartMatch({&anna, &bruno, &clara},
                   "\"eMI\":" + std::string(mode) + R"(,"RO":{"GK":5,"GT":60,"GRW":1})");
        clara.CountNewPushes("");
        clarasChat.pushes.clear();
        anna.Call(annasChat, "UPDATE_USER_CHAT", R"("CT":2,"_msg":"I hide behind the crane")");
        anna.CallGame("UPDATE_RADIO_MESSAGE", R"("voiceType":1,"voiceCategory":3)");
        // The bool is compared as a number: exactly one message for a teammate, none for an enemy.
        EXPECT_EQ(clarasChat.pushes.size(), areTeammates);
        EXPECT_EQ(clara.CountNewPushes("SYNC_RADIO_MESSAGE"), areTeammates);
        // Ends the match of 60 seconds, so that the next one can start.
        Advance(70);
    }
    // These connections are local to the test, while the hubs belong to the fixture. They have to
    // be signed off before they are destroyed.
    for (FakeConnection* connection : {&annasChat, &clarasChat}) hubs->OnDisconnected(*connection);
}

// Follows a gun from the ground to its owner and back: nobody has one at first, a player can take
// one that lies near him, and drops it when he dies.
TEST_F(MatchEnd, EliminationPlayersFightWithTheGunsThatTheyFind) {
    StartMatch({&anna, &bruno}, R"("eMI":13,"RO":{"GK":5,"GT":60,"GRW":1})");
    // Shoots with a gun that Anna doesn't have yet. Bruno must not be hurt.
    Kill(anna, 8);
    EXPECT_EQ(bruno.LastPush("SYNC_DAMAGE"), "") << "she started with a gun";
    // Returns the result code, which is "0" if the player got the gun. The two guns lie so that
    // each player can reach only his own.
    const auto pickUp = [](TestPlayer& player, int weaponNumber) {
        return TestHost::FindJsonValue(
            player.CallGame("ANS_GET_DROP_ITEM",
                            "\"WS\":0,\"ISCW\":true,\"GUID\":" + std::to_string(weaponNumber)),
            "RS");
    };
    EXPECT_NE(pickUp(anna, 2), "0") << "she picked up a gun that lies too far away";
    // The gun is now Anna's. Bruno is told about it, and his own attempt to take number 1 has to
    // fail.
    EXPECT_EQ(pickUp(anna, 1), "0");
    EXPECT_EQ(bruno.LastPush("SYNC_WEAPON_INFO"),
              R"(SYNC_WEAPON_INFO {"charIndex":0,"weaponIndex":1110000005,"WS":0})");
    EXPECT_NE(pickUp(bruno, 1), "0");
    EXPECT_EQ(pickUp(bruno, 2), "0");
    Kill(anna, 8);
    // The ID names what he dropped, here the gun with number 2 that he had picked up.
    EXPECT_EQ(TestHost::FindJsonValue(bruno.LastPush("SYNC_DIE"), "ID"), "1110000009")
        << "he dropped his knife instead of his gun";
    Advance(10);
    EXPECT_EQ(Winner(bruno), 0);
}

// Bruno's suicide leaves a gun, whose number Anna learns from SYNC_DIE. It still lies there after
// 20 seconds and is gone after 24, and the server announces this by itself.
TEST_F(MatchEnd, DroppedGunsDisappearForEverybodyAtOnce) {
    StartMatch({&anna, &bruno}, R"("eMI":0,"RO":{"GK":40,"GT":600,"GRW":1})");
    bruno.CallGame("UPDATE_SUICIDE");
    const std::string weaponNumber = TestHost::FindJsonValue(anna.LastPush("SYNC_DIE"), "GUID");
    Advance(20);
    EXPECT_EQ(anna.LastPush("SYNC_REMOVE_DROP_ITEM"), "");
    Advance(4);
    EXPECT_EQ(anna.LastPush("SYNC_REMOVE_DROP_ITEM"),
              "SYNC_REMOVE_DROP_ITEM {\"GUID\":" + weaponNumber + "}");
}

// Nobody has picked up a gun here. ID 0 then says that nothing was dropped, which ClientView
// relies on when it skips such an item.
TEST_F(MatchEnd, PlayersWithOnlyAKnifeDropNothing) {
    StartMatch({&anna, &bruno}, R"("eMI":13,"RO":{"GK":5,"GT":60,"GRW":1})");
    bruno.CallGame("UPDATE_SUICIDE");
    EXPECT_EQ(TestHost::FindJsonValue(anna.LastPush("SYNC_DIE"), "ID"), "0");
}

// All players start a round with the weapons that they have brought, but their clients are told a moment
// later.
TEST_F(MatchEnd, WeaponsCannotBeDroppedAsARoundBegins) {
    StartMatch({&anna, &bruno}, R"("eMI":8,"RO":{"GK":5,"GT":60,"GRW":3})");
    // Bruno is alone on his side, so his death ends the first round. The next one has begun after
    // five seconds.
    bruno.CallGame("UPDATE_SUICIDE");
    Advance(5);
    EXPECT_EQ(bruno.CountNewPushes("SYNC_RESPAWN"), 4) << "two players didn't respawn in both rounds";
    // Comes before the server has told the clients about Anna's weapon in this round, so it must
    // have no effect.
    anna.CallGame("UPDATE_DROP_ITEM", R"("SI":0,"NEWSI":1,"CA":10,"MA":20)");
    // Choosing the slot makes the server announce her weapon. From then on, the same request to
    // drop it is accepted.
    anna.CallGame("UPDATE_CHANGE_WEAPON_SLOT", "\"slot\":0");
    EXPECT_EQ(bruno.LastPush("SYNC_DROP_ITEM"), "");
    EXPECT_EQ(bruno.LastPush("SYNC_WEAPON_INFO"),
              R"(SYNC_WEAPON_INFO {"charIndex":0,"weaponIndex":1110000005,"WS":0})");
    anna.CallGame("UPDATE_DROP_ITEM", R"("SI":0,"NEWSI":1,"CA":10,"MA":20)");
    EXPECT_NE(bruno.LastPush("SYNC_DROP_ITEM"), "");
}

// Needs two victories, but nobody fights. Rounds without a winner bring neither side closer, so
// the match goes on into a third round and then ends with -1.
TEST_F(MatchEnd, AnEliminationMatchWithoutFightsEndsInADraw) {
    StartMatch({&anna, &bruno}, R"("eMI":13,"RO":{"GK":5,"GT":60,"GRW":2})");
    // Asks through Clara, who isn't in the match and sees what the room list shows to outsiders.
    const auto shownRound = [this] { return TestHost::FindJsonValue(clara.CallGame("ANS_ROOM_LIST"), "PV"); };
    EXPECT_EQ(shownRound(), "1") << "the list of rooms doesn't show the first round";
    // Two rounds of 60 seconds are over after 130 seconds, including the breaks. Both ended with
    // -1.
    Advance(130);
    EXPECT_EQ(shownRound(), "3");
    EXPECT_EQ(Winner(anna), kNotOver) << "the match ended although both could still win";
    EXPECT_EQ(anna.CountNewPushes(R"(SYNC_ROUND_END {"winTeam":-1,)"), 2);
    Advance(80);
    EXPECT_EQ(Winner(anna), -1);
}

// Clara wounds Bruno and leaves, and Dora takes over her index 1. Damage remembered by index alone
// would give Dora an assist for Clara's shot.
TEST_F(MatchEnd, NewPlayersDoNotInheritTheAssistsOfALeaver) {
    const auto shoot = [this](TestPlayer& player) {
        Advance(0.2);
        player.CallGame("UPDATE_FIRE",
                        R"("weaponIndex":1110000005,"bulletList":[{"hitNodeType":1,"hitCharIndex":8}])");
    };
    // Counts exact messages for index 1 with the value 1. It works without knowing who has the
    // index at that moment.
    const auto assists = [](const TestPlayer& viewer) {
        return std::ranges::count(viewer.game.pushes,
                                  R"(SYNC_USER_REPLICATION_INFO {"charIndex":1,"type":3,"value":1})");
    };
    StartMatch({&anna, &bruno, &clara}, R"("eMI":0,"RO":{"GK":40,"GT":600,"GRW":1})");
    shoot(clara);
    Kill(anna, 8);
    // Shows first that a wound followed by another player's kill does bring an assist. Otherwise
    // the zero at the end would prove nothing.
    EXPECT_EQ(assists(anna), 1) << "the other attacker got no assist";
    Advance(15);
    shoot(clara);
    clara.CallGame("UPDATE_EXIT_WORLD");
    TestPlayer dora(*this, "Dora");
    dora.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
    dora.CallGame("ANS_INTRUSION_START");
    // Makes sure that Dora really has Clara's index, on which the whole test depends.
    EXPECT_NE(dora.CallGame("ANS_INTRUSION_LOADING_END")
                  .find(R"("NN":"Dora","T":0,"TE":0,"CID":1131000014,"CI":1,)"),
              std::string::npos);
    // Removes Clara's assist from the list, since `assists` looks through the pushes that are
    // still there.
    anna.CountNewPushes("");
    Kill(anna, 8);
    // Without a death, there would be no assist for anybody, and the next check would pass for the
    // wrong reason.
    EXPECT_NE(anna.LastPush("SYNC_DIE"), "");
    EXPECT_EQ(assists(anna), 0);
}

// Together, the players have more than enough kills, but none of them is near the goal.
TEST_F(MatchEnd, ADeathMatchCanBeJoinedUntilTheBestPlayerIsNearTheGoal) {
    StartMatch({&anna, &bruno, &clara}, R"("eMI":2,"RO":{"GK":5,"GT":600,"GRW":1})");
    // Leaves the room again after a successful attempt, so that a test player doesn't occupy a
    // place in the next pass.
    const auto canJoin = [this] {
        TestPlayer newPlayer(*this, "Late");
        const bool isAllowed =
            TestHost::FindJsonValue(newPlayer.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")"), "RS") == "0";
        if (isAllowed) newPlayer.CallGame("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
        return isAllowed;
    };
    // Tries to join while Anna has 0, 1, 2 and 3 kills; with 4 of 5 it is too late. Clara adds
    // three kills, so the sum of 7 is above the goal although no single player has reached it. The
    // 15 seconds let the victims return.
    for (int kills = 1; kills <= 4; ++kills, Advance(15)) {
        EXPECT_TRUE(canJoin()) << kills;
        Kill(anna, 1);
        if (kills < 4) Kill(clara, 0);
    }
    EXPECT_FALSE(canJoin());
}

// While Bruno loads after a reconnect, Anna's match goes on. As soon as he gives up, it has to end
// with her victory, whichever of the two messages his client sends.
TEST_F(MatchEnd, NobodyWaitsForAPlayerWhoGivesUpReturning) {
    StartMatch({&anna, &bruno}, R"("eMI":0,"RO":{"GK":9,"GT":300,"GRW":1})");
    for (const char* givingUp : {"UPDATE_EXIT_WORLD", "UPDATE_LEAVE_WAITING_ROOM"}) {
        hubs->OnDisconnected(bruno.game);
        hubs->OnConnected(bruno.game);
        bruno.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
        EXPECT_EQ(TestHost::FindJsonValue(bruno.CallGame("ANS_INTRUSION_START"), "RS"), "0");
        EXPECT_EQ(Winner(anna), kNotOver) << "the match ended while he was loading";
        bruno.CallGame(givingUp, "\"RN\":1");
        EXPECT_EQ(Winner(anna), 0) << givingUp;
        Advance(1);
        anna.CountNewPushes("");
        // Prepares the match that the next pass interrupts.
        StartMatch({&anna, &bruno}, R"("eMI":0,"RO":{"GK":9,"GT":300,"GRW":1})");
    }
}

// Otherwise two friends could earn more by leaving their matches early than by playing.
TEST_F(MatchEnd, TheRewardWithoutOpponentsDependsOnTheFightBefore) {
    // Anna wins each time because Bruno leaves after 80 seconds; only the fight before differs. It
    // returns the experience that she gains.
    const auto gain = [this](TestPlayer* killer, int victim) {
        StartMatch({&anna, &bruno}, R"("eMI":0,"RO":{"GK":9,"GT":300,"GRW":1})");
        if (killer) Kill(*killer, victim);
        Advance(80);
        bruno.CallGame("UPDATE_EXIT_WORLD");
        const int experience = std::stoi(TestHost::FindJsonValue(anna.LastPush("SYNC_GAME_END"), "GE"));
        Advance(1);
        anna.CountNewPushes("");
        return experience;
    };
    // Without a kill there is no reward. If Anna was the victim there is a small one, and if she
    // made the kill, more than twice as much.
    EXPECT_EQ(gain(nullptr, 0), 0);
    const int gainOfVictim = gain(&bruno, 0);
    EXPECT_GT(gainOfVictim, 0);
    EXPECT_GT(gain(&anna, 8), 2 * gainOfVictim);
}

// Bruno has killed nobody, and was killed only by the bomb. The player who planted it has left.
TEST_F(MatchEnd, AMatchThatABombHasDecidedIsRewarded) {
    StartMatch({&anna, &bruno}, R"("eMI":8,"RO":{"GK":2,"GT":120,"GRW":2})");
    anna.CallGame("UPDATE_START_SETUP_C4", "\"SI\":1");
    // Gives the planting its time before Anna reports that it is finished.
    Advance(5);
    anna.CallGame("UPDATE_FINISH_SETUP_C4", R"("SI":1,"Pos":{"x":0,"y":0,"z":0},"Rot":{"x":0,"y":0,"z":0})");
    bruno.CountNewPushes("");
    // Long enough for the bomb to explode, which kills both players.
    Advance(60);
    // Returns the place of the first push with this beginning, so that two places can be compared
    // to see what arrived first. A missing death gives the end of the list, which isn't before the
    // round end, and the check fails.
    const auto positionOf = [&](const std::string& push) {
        return std::ranges::find_if(bruno.game.pushes,
                                    [&](const auto& received) { return received.starts_with(push); });
    };
    for (const char* death : {"SYNC_DIE {\"charIndex\":0,", "SYNC_DIE {\"charIndex\":8,"})
        EXPECT_LT(positionOf(death), positionOf("SYNC_ROUND_END"))
            << "a death was sent after the end of the round, when the sides may have changed";
    // Now Bruno is alone and the match ends. His reward can rest only on the bomb, as there were
    // no shots.
    anna.CallGame("UPDATE_EXIT_WORLD");
    const std::string end = bruno.LastPush("SYNC_GAME_END");
    EXPECT_GT(std::stoi(TestHost::FindJsonValue(end, "GE")), 0) << end;
    EXPECT_EQ(TestHost::FindJsonValue(end, "D"), "0") << "a death after the end of the round was counted";
}

// Object 3 is switched on and off. Players who join in between must find it in the state that the
// others see.
TEST_F(MatchEnd, LateJoinersGetTheStateOfSwitchedObjects) {
    StartMatch({&anna, &bruno}, R"("eMI":0,"RO":{"GK":9,"GT":300,"GRW":1})");
    const auto switchCrane = [](TestPlayer& player, int state) {
        player.CallGame("UPDATE_USE_OBJECT", "\"ON\":3,\"S\":" + std::to_string(state));
    };
    switchCrane(anna, 1);
    Advance(1.2);
    // Asks for the state that the crane already has. Both players must have received one message
    // in total, not two.
    switchCrane(bruno, 1);  // on his screen, the crane hadn't moved yet when he pressed the button
    EXPECT_EQ(anna.CountNewPushes("SYNC_USE_OBJECT"), 1);
    EXPECT_EQ(bruno.CountNewPushes("SYNC_USE_OBJECT"), 1);
    // The first visitor finds the object switched on. Bruno then switches it off, so that the
    // second one gets an empty list.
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
    // A pause without switching, so that the earlier switches don't count towards the limit that
    // is tested next.
    Advance(5);
    anna.CountNewPushes("");
    for (const int state : {1, 0}) switchCrane(bruno, state);  // a slow connection delivers both together
    EXPECT_EQ(anna.CountNewPushes("SYNC_USE_OBJECT"), 2);
    // Alternates 1, 0, 1, 0 without any time passing. Each request asks for a real change, so only
    // a limit on the rate can hold them back.
    for (int i = 0; i < 20; ++i) switchCrane(bruno, 1 - i % 2);
    EXPECT_LT(anna.CountNewPushes("SYNC_USE_OBJECT"), 3) << "the number of switches isn't limited";
}

// Each match lasts 300 seconds.
TEST_F(MatchEnd, AbsentPlayersAreRewardedForTheirTime) {
    // Compares four kinds of attendance in one match: Anna plays all of it, Clara leaves at about
    // 140 seconds, Dora joins then, and Bruno disconnects at about 270.
    StartMatch({&anna, &bruno, &clara}, R"("eMI":0,"RO":{"GK":9,"GT":300,"GRW":1})");
    Kill(anna, 8);
    Advance(140);
    clara.CallGame("UPDATE_EXIT_WORLD");
    EXPECT_EQ(Record(clara), (std::vector{0, 0, 1})) << "leaving brought more than a defeat";

    TestPlayer dora(*this, "Dora");  // joins for the last minutes
    dora.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
    dora.CallGame("ANS_INTRUSION_START");
    EXPECT_EQ(TestHost::FindJsonValue(dora.CallGame("ANS_INTRUSION_LOADING_END"), "RS"), "0");

    // Emil's own result isn't checked. He is a further player who remains when Bruno disconnects.
    TestPlayer emil(*this, "Emil");
    emil.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
    emil.CallGame("ANS_INTRUSION_START");
    EXPECT_EQ(TestHost::FindJsonValue(emil.CallGame("ANS_INTRUSION_LOADING_END"), "RS"), "0");
    Advance(130);
    hubs->OnDisconnected(bruno.game);  // he closes his game before the match is lost
    // Takes the match past 300 seconds. Anna's side wins by her one kill.
    Advance(40);
    EXPECT_EQ(Winner(anna), 0);
    const auto annasRecord = Record(anna), dorasRecord = Record(dora), brunosRecord = Record(bruno);
    // Anna has one victory. Bruno gets his defeat although he was offline when the match ended.
    EXPECT_EQ((std::vector{annasRecord[1], annasRecord[2], brunosRecord[1], brunosRecord[2]}),
              (std::vector{1, 0, 0, 1}));
    // Dora was there for about 160 of 300 seconds, so she must earn something, but less than two
    // thirds of what Anna earns.
    EXPECT_TRUE(dorasRecord[0] > 0 && dorasRecord[0] < annasRecord[0] * 2 / 3)
        << dorasRecord[0] << " of " << annasRecord[0];
    EXPECT_GT(brunosRecord[0], 0);
}

// Clara leaves and returns twice in the same match. In a death match her result can differ from
// Anna's, so that a victory and a defeat can both be tested.
TEST_F(MatchEnd, RejoiningAMatchCountsItOnce) {
    for (const bool isWon : {true, false}) {
        const auto before = Record(clara);
        StartMatch({&anna, &bruno, &clara}, R"("eMI":2,"RO":{"GK":9,"GT":300,"GRW":1})");
        for (int visit = 0; visit < 2; ++visit) {
            clara.CallGame("UPDATE_EXIT_WORLD");
            clara.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
            clara.CallGame("ANS_INTRUSION_START");
            clara.CallGame("ANS_INTRUSION_LOADING_END");
            Advance(10);
        }
        // The one kill decides who wins when the time is up: Clara in the first pass, Anna in the
        // second.
        Kill(isWon ? clara : anna, 8);
        Advance(300);
        const auto after = Record(clara);
        // The bools become numbers: a victory must change the counters by 1 and 0, a defeat by 0
        // and 1. Counting each visit would give more.
        EXPECT_EQ((std::vector{after[1] - before[1], after[2] - before[2]}),
                  (std::vector<int>{isWon, !isWon}));
    }
}

// Bruno is connected again but hasn't returned to the match when it ends. He gets his defeat then,
// and leaving afterwards must not add another.
TEST_F(MatchEnd, GivingUpAsTheMatchEndsIsRewardedOnce) {
    StartMatch({&anna, &bruno, &clara}, R"("eMI":2,"RO":{"GK":1,"GT":300,"GRW":1})");
    hubs->OnDisconnected(bruno.game);
    hubs->OnConnected(bruno.game);
    // Single shots at Clara instead of Kill, so that the loop can stop right after the one that
    // ends the match. Nine is only an upper limit.
    for (int shot = 0; shot < 9 && Winner(anna) == kNotOver; ++shot) {
        Advance(1);
        anna.CallGame("UPDATE_FIRE",
                      R"("weaponIndex":1110000005,"bulletList":[{"hitNodeType":1,"hitCharIndex":1}])");
    }
    const auto record = Record(bruno);
    EXPECT_EQ(record[2], 1);
    // The result has to be the last message on his lobby connection, and its TE must match the
    // experience stored in his profile.
    const std::string push = bruno.lobby.pushes.back();
    EXPECT_TRUE(push.starts_with("SYNC_GAME_END")) << push;
    EXPECT_EQ(TestHost::FindJsonValue(push, "TE"), std::to_string(record[0]))
        << "he isn't told his new experience";
    EXPECT_EQ(bruno.LastPush("SYNC_GAME_END"), "")
        << "the message was sent to the game hub, where it would end a training match";
    bruno.CallGame("UPDATE_EXIT_WORLD");
    // Compares experience, victories and defeats with the values from before he gave up.
    EXPECT_EQ(Record(bruno), record);
}

// The kill decides the only round, but the result is shown for a moment before the match closes.
// Players who leave in that moment must keep their victory or defeat.
TEST_F(MatchEnd, LeavingAfterTheLastRoundKeepsTheResult) {
    for (const bool disconnects : {false, true}) {
        const auto annaBefore = Record(anna), brunoBefore = Record(bruno);
        StartMatch({&anna, &bruno}, R"("eMI":8,"RO":{"GK":5,"GT":60,"GRW":1})");
        Kill(anna, 8);
        EXPECT_EQ(bruno.CountNewPushes("SYNC_ROUND_END"), 1);
        // In the first pass Bruno leaves before Anna. In the second, Anna loses her connection and
        // then gives up, while Bruno stays.
        if (disconnects)
            hubs->OnDisconnected(anna.game), hubs->OnConnected(anna.game);
        else  // neither of them waits for the result
            bruno.CallGame("UPDATE_EXIT_WORLD");
        anna.CallGame("UPDATE_EXIT_WORLD");
        Advance(10);
        // Compares with the values from before the match, since both passes add to the same
        // statistics.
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

// With both players gone, the match has to wait for them for a while, but not for 200 seconds.
TEST_F(MatchEnd, TwoDisconnectedPlayersCanBothReturn) {
    StartMatch({&anna, &bruno}, R"("eMI":0,"RO":{"GK":9,"GT":300,"GRW":1})");
    for (TestPlayer* player : {&anna, &bruno}) {
        hubs->OnDisconnected(player->game);
        hubs->OnConnected(player->game);
        player->CountNewPushes("");
    }
    // The answer depends on who asks: Clara sees no room and can't join it, while Anna and Bruno
    // still find theirs below.
    EXPECT_EQ(TestHost::FindJsonValue(clara.CallGame("ANS_ROOM_LIST"), "RC"), "0")
        << "other players see the empty room";
    EXPECT_NE(TestHost::FindJsonValue(clara.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")"), "RS"), "0");
    for (TestPlayer* player : {&anna, &bruno}) {
        Advance(10);
        EXPECT_EQ(TestHost::FindJsonValue(player->CallGame("ANS_ROOM_LIST"), "RC"), "1");
        player->CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
        player->CallGame("ANS_INTRUSION_START");
        EXPECT_EQ(TestHost::FindJsonValue(player->CallGame("ANS_INTRUSION_LOADING_END"), "RS"), "0");
    }
    // Anna returns first and has to wait for Bruno. The round starts again only after he has
    // finished loading too.
    EXPECT_EQ(anna.CountNewPushes("SYNC_WAIT_OTHER_PLAYER"), 1) << "she isn't told that the match is paused";
    Advance(10);
    // The braces belong to the search text, because SYNC_ROUND_START alone is also the beginning
    // of SYNC_ROUND_START_READY.
    EXPECT_EQ(anna.CountNewPushes("SYNC_ROUND_START {}"), 1);

    for (TestPlayer* player : {&anna, &bruno}) hubs->OnDisconnected(player->game);
    Advance(200);
    for (TestPlayer* player : {&anna, &bruno}) hubs->OnConnected(player->game);
    EXPECT_EQ(TestHost::FindJsonValue(anna.CallGame("ANS_ROOM_LIST"), "RC"), "0")
        << "the match still exists although nobody has returned";
}

// Anna is the only attacker, so that she also gets the bomb.
TEST_F(MatchEnd, PlayersWhoReturnBetweenRoundsPlayTheNextOne) {
    // Anna's side is empty when she disconnects, which costs her the round. She returns in the
    // break before the next one.
    StartMatch({&anna, &bruno}, R"("eMI":8,"RO":{"GK":5,"GT":60,"GRW":3})");
    hubs->OnDisconnected(anna.game);
    hubs->OnConnected(anna.game);
    // Discards the end of that lost round, so that the last check sees only rounds that ended
    // after it.
    bruno.CountNewPushes("");
    Advance(7);
    for (const char* step : {"ANS_JOIN_ROOM", "ANS_INTRUSION_START", "ANS_INTRUSION_LOADING_END"})
        EXPECT_EQ(TestHost::FindJsonValue(anna.CallGame(step, R"("RN":1,"PW":"")"), "RS"), "0") << step;
    Advance(10);
    // She has index 0 and carries the bomb, which proves that she takes part in the new round.
    EXPECT_EQ(TestHost::FindJsonValue(bruno.LastPush("SYNC_GET_DROP_C4"), "CI"), "0");
    EXPECT_EQ(bruno.CountNewPushes("SYNC_ROUND_END"), 0) << "she also lost a round after her return";
}

// Ten players fill both teams. The test follows one place through a short absence, a long one, a
// change of team and a move to another room.
TEST_F(MatchEnd, PlacesAreReservedForDisconnectedPlayersForALimitedTime) {
    std::vector<std::unique_ptr<TestPlayer>> others;
    std::vector<TestPlayer*> players{&anna, &bruno, &clara};
    // `players` holds plain pointers, while `others` owns the seven additional players and has to
    // live as long as the test uses them.
    for (const char* name : {"Dora", "Emil", "Frida", "Gustav", "Hanna", "Igor", "Jana"})
        players.push_back(others.emplace_back(std::make_unique<TestPlayer>(*this, name)).get());
    TestPlayer newPlayer(*this, "Late");
    // Lets a player join the room. Returns his team as it stands in the answer, or "refused".
    const auto join = [](TestPlayer& player) {
        const std::string room = player.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
        // A player's TI comes before his UKey, so the last one in front of his key is his own. The
        // six characters are the name in quotes, the colon and one digit, as in "TI":1.
        const std::size_t position = room.find("\"UKey\":\"" + player.userKey);
        return position == room.npos ? "refused" : room.substr(room.rfind("\"TI\":", position), 6);
    };
    anna.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":1)");
    for (std::size_t i = 1; i < players.size(); ++i) join(*players[i]);
    // The eleventh player finds the teams full and gets 2, the observers, because this room allows
    // them.
    EXPECT_EQ(join(newPlayer), "\"TI\":2");
    newPlayer.CallGame("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
    // Empties the room, so that StartMatch can create a new one with the same ten players.
    for (TestPlayer* player : players) player->CallGame("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");

    StartMatch(players, R"("eMI":0,"RO":{"GK":9,"GT":300,"GRW":1})");
    hubs->OnDisconnected(bruno.game);
    hubs->OnConnected(bruno.game);
    EXPECT_EQ(join(newPlayer), "refused") << "she can observe a match without observers";
    // Bruno was away for no time at all and gets his old place back.
    EXPECT_EQ(join(bruno), "\"TI\":1");

    hubs->OnDisconnected(bruno.game);
    hubs->OnConnected(bruno.game);
    Advance(70);
    // After 70 seconds, his place is free for anybody. With the newcomer in it the match is full
    // again, so Bruno is refused too.
    EXPECT_EQ(join(newPlayer), "\"TI\":1") << "his place is still reserved";
    EXPECT_EQ(bruno.CallGame("ANS_ROOM_LIST").find("\"GST\":1"), std::string::npos);
    EXPECT_EQ(join(bruno), "refused");
    // Frees a place on the other side. Bruno may still return, but now as a player of team 0.
    clara.CallGame("UPDATE_EXIT_WORLD");
    EXPECT_NE(bruno.CallGame("ANS_ROOM_LIST").find("\"GST\":1"), std::string::npos);
    EXPECT_EQ(join(bruno), "\"TI\":0") << "he didn't get the free place in the other team";
    // He takes over Clara's index 1 and has to appear with the data of his new team.
    bruno.CallGame("ANS_INTRUSION_START");
    EXPECT_NE(bruno.CallGame("ANS_INTRUSION_LOADING_END")
                  .find(R"("NN":"Bruno","T":0,"TE":0,"CID":1131000014,"CI":1,)"),
              std::string::npos);

    hubs->OnDisconnected(bruno.game);
    hubs->OnConnected(bruno.game);
    Advance(70);
    EXPECT_EQ(join(clara), "\"TI\":0");
    // Entering another room ends his claim to the match, even though he leaves that room at once.
    bruno.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
    bruno.CallGame("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":2");
    clara.CallGame("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
    EXPECT_EQ(bruno.CallGame("ANS_ROOM_LIST").find("\"GST\":1"), std::string::npos)
        << "he can return although he has joined another room";
    // There is a free place since Clara has left, so he can still join as a new player.
    EXPECT_EQ(join(bruno), "\"TI\":0") << "he can't join like any other player";
}

// Nobody else can join such a match late, and gets another error.
TEST_F(MatchEnd, ReturningAfterTheLastRoundShowsThatTheMatchEnds) {
    // Dora keeps Bruno's side in the round after he has disconnected. Her suicide then ends the
    // last round while he is still in the room.
    TestPlayer dora(*this, "Dora");
    StartMatch({&anna, &bruno, &clara, &dora}, R"("eMI":13,"RO":{"GK":5,"GT":60,"GRW":1})");
    hubs->OnDisconnected(bruno.game);
    hubs->OnConnected(bruno.game);
    EXPECT_EQ(TestHost::FindJsonValue(bruno.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")"), "RS"), "0");
    dora.CallGame("UPDATE_SUICIDE");
    EXPECT_EQ(anna.CountNewPushes("SYNC_ROUND_END"), 1);
    // The same code that a player gets when he tries to join too late in
    // PlayersAcceptedBeforeTheLastMinuteCanFinishJoining.
    EXPECT_EQ(TestHost::FindJsonValue(bruno.CallGame("ANS_INTRUSION_START"), "RS"), "2049");
}

// A lost connection alone doesn't end the match, because Bruno could return. Creating a room of
// his own shows that he won't, and Anna wins at once.
TEST_F(MatchEnd, JoiningAnotherRoomGivesUpTheMatch) {
    StartMatch({&anna, &bruno}, R"("eMI":0,"RO":{"GK":9,"GT":300,"GRW":1})");
    hubs->OnDisconnected(bruno.game);
    hubs->OnConnected(bruno.game);
    EXPECT_EQ(Winner(anna), kNotOver);
    bruno.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
    EXPECT_EQ(Winner(anna), 0);
}

// Bruno loses his connection between the start and the end of loading. His place is kept, and he
// can wait in the room until the match is ready for him.
TEST_F(MatchEnd, PlayersWhoDisconnectWhileLoadingCanReturnToTheRoom) {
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
    // Anna finishes loading. From here on, Bruno joins like somebody who comes late to a running
    // match.
    anna.CallGame("UPDATE_LOADING_END");
    EXPECT_EQ(resultCode(bruno.CallGame("ANS_INTRUSION_START")), "0");
    EXPECT_EQ(resultCode(bruno.CallGame("ANS_INTRUSION_LOADING_END")), "0");
}

// This is also true for the room's master and for observers. A player who loses his connection for a moment
// can return.
TEST_F(MatchEnd, ACrashDuringTheCountdownDelaysTheMatchOnlyBriefly) {
    // The first player comes back in time and is waited for. The others don't, and the match has
    // to start without them. The last case uses a mode that announces its start with another
    // message.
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
        // Marks the connection as interrupted without signing it off from the hubs, as
        // OnDisconnected would do.
        crashed->game.disconnectedAt = timers->Now();
        TestPlayer& otherPlayer = crashed == &bruno ? anna : bruno;
        // The others finish both steps. After these seven seconds, the match must still be waiting
        // for the missing player.
        for (const char* step : {"UPDATE_GAME_START", "UPDATE_LOADING_END"}) {
            for (TestPlayer* player : {&anna, &bruno, &clara})
                if (player != crashed) player->CallGame(step, "\"RN\":1");
            Advance(3.5);
        }
        EXPECT_EQ(otherPlayer.CountNewPushes(startPush), 0);
        if (returns) crashed->game.disconnectedAt.reset();
        Advance(2);
        // Two seconds later, the match has started without a player who is still away. If he is
        // back, it waits until he has loaded.
        EXPECT_EQ(otherPlayer.CountNewPushes(startPush), !returns);
        crashed->game.disconnectedAt.reset();
        crashed->CallGame("UPDATE_LOADING_END");
        EXPECT_EQ(otherPlayer.CountNewPushes(startPush), returns);
        EXPECT_EQ(crashed->CountNewPushes("SYNC_FORCED_EXIT_WORLD"), !returns);
        // A player who was left behind is told again to leave when he tries to enter.
        crashed->CallGame("UPDATE_ENTER_WORLD");
        EXPECT_EQ(crashed->CountNewPushes("SYNC_FORCED_EXIT_WORLD"), !returns)
            << "he isn't told again, although his client may have missed the first message";
        EXPECT_EQ(TestHost::FindJsonValue(crashed->CallGame("ANS_LOGIN", "\"roomID\":1"), "loginResult"),
                  returns ? "true" : "false");
        Advance(10);
        // Being left behind isn't final: after the countdown, he can join the running match.
        for (const char* step : {"ANS_INTRUSION_START", "ANS_INTRUSION_LOADING_END"})
            if (!returns)
                EXPECT_EQ(TestHost::FindJsonValue(crashed->CallGame(step), "RS"), "0")
                    << "he can't join late";
        for (TestPlayer* player : {&anna, &bruno, &clara}) player->CallGame("UPDATE_EXIT_WORLD");
        Advance(1);
    }
}

// Bruno never reports that he has loaded, so he hasn't played. When he gives up, Anna wins, but
// his statistics must stay at zero.
TEST_F(MatchEnd, PlayersWhoNeverFinishedLoadingHaveNotLost) {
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
        // Even after 30 seconds the match waits for him, since his place is still reserved.
        EXPECT_EQ(Winner(anna), kNotOver);
        // A reconnected client leaves the world, the other one the waiting room. Both have to
        // count as giving up.
        bruno.CallGame(reconnects ? "UPDATE_EXIT_WORLD" : "UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
        EXPECT_EQ(Winner(anna), 0);
        EXPECT_EQ(Record(bruno), (std::vector{0, 0, 0}));
        Advance(1);
        anna.CountNewPushes("");
    }
}

// A match of 300 seconds. About 70 seconds before the end, Clara and Dora may enter the room; 15
// seconds later, Emil may not.
TEST_F(MatchEnd, PlayersAcceptedBeforeTheLastMinuteCanFinishJoining) {
    const auto resultOf = [](TestPlayer& player, const char* method) {
        return TestHost::FindJsonValue(player.CallGame(method, R"("RN":1,"PW":"")"), "RS");
    };
    TestPlayer dora(*this, "Dora"), emil(*this, "Emil");
    StartMatch({&anna, &bruno}, R"("eMI":0,"RO":{"GK":9,"GT":300,"GRW":1})");
    Advance(230);
    for (TestPlayer* newPlayer : {&clara, &dora}) EXPECT_EQ(resultOf(*newPlayer, "ANS_JOIN_ROOM"), "0");
    Advance(15);
    EXPECT_EQ(resultOf(emil, "ANS_JOIN_ROOM"), "2049");
    // Clara starts loading with about 55 seconds left and may finish with 30 left. Dora only
    // waited in the room and is refused at that point.
    EXPECT_EQ(resultOf(clara, "ANS_INTRUSION_START"), "0");
    Advance(25);
    EXPECT_EQ(resultOf(clara, "ANS_INTRUSION_LOADING_END"), "0");
    EXPECT_EQ(resultOf(dora, "ANS_INTRUSION_START"), "2049")
        << "she joined too late, after waiting in the room";
}

// Otherwise the numbers in a player's profile would contradict each other.
TEST_F(MatchEnd, MatchesThatDoNotCountLeaveStatisticsUnchanged) {
    // Plays one match that ends when Bruno leaves, and returns Anna's profile from the first comma
    // behind the key. Her experience comes before that comma.
    const auto play = [&](const char* rules, double seconds) {
        StartMatch({&anna, &bruno}, rules);
        Kill(anna, 8);
        Advance(seconds);
        bruno.CallGame("UPDATE_EXIT_WORLD");
        Advance(1);
        const std::string profile = anna.Call(anna.lobby, "ANS_USER_PROFILE");
        return profile.substr(profile.find(',', profile.find("\"userbaselog\"")));  // without her experience
    };
    const std::string before = play(R"("eMI":0,"RO":{"GK":9,"GT":300,"GRW":1})", 60);
    // The rest of the profile may contain no digit but 0, so that neither the victory nor the kill
    // was counted.
    EXPECT_EQ(before.find_first_of("123456789"), before.npos)
        << "a match that Bruno left too soon was counted: " << before;
    const std::string after = play(R"("eMI":0,"RO":{"GK":9,"GT":300,"GRW":1})", 130);
    // One victory, no defeat and one kill. If the kill of the first match had been stored, there
    // would be two.
    EXPECT_TRUE(after.starts_with(",1,0,1,0,")) << after;
}

TEST_F(MatchEnd, LaterNoticesKeepTheShutdownCountdown) {
    StartMatch({&anna, &bruno}, R"("eMI":0,"RO":{"GK":9,"GT":60,"GRW":1})");
    // Announces that the server closes in 600 seconds. Bruno's early departure then causes another
    // notice, which must carry the time that is left rather than stop or restart the countdown.
    hubs->GetAnnouncements().CloseIn(600);
    Advance(10);
    bruno.CallGame("UPDATE_EXIT_WORLD");
    Advance(10);
    std::vector<int> remainingTimes;
    // Looks at the notices in the order of their arrival: 600 at first, and 591 after ten seconds.
    for (const std::string& push : anna.lobby.pushes)
        if (push.starts_with(R"(SYNC_NOTICE {"NID":0,"NT":1,)"))
            remainingTimes.push_back(std::stoi(TestHost::FindJsonValue(push, "ClosingRemain")));
    EXPECT_EQ(remainingTimes, (std::vector{600, 591}))
        << "the notice that the match doesn't count has another remaining time";
}

// Storing the rewards fails for both players. They must still be told the result, and the room
// must disappear.
TEST_F(MatchEnd, AMatchEndsEvenIfRewardsCannotBeSaved) {
    StartMatch({&anna, &bruno}, R"("eMI":0,"RO":{"GK":9,"GT":60,"GRW":1})");
    std::vector<std::string> errors;
    log = [&](const std::string& line) { errors.push_back(line); };
    {
        // The disk is full only inside this block, in which the match ends. The profiles are read
        // afterwards.
        const FullDisk disk;
        Advance(60);
    }
    // One failure is logged for each of the two players, so the first one doesn't keep the second
    // from being handled.
    EXPECT_EQ(errors.size(), 2u);
    for (TestPlayer* player : {&anna, &bruno}) {
        // Nobody was killed, so the match is a draw. Each player gets one notice in the lobby, and
        // his statistics stay as they were.
        EXPECT_EQ(Winner(*player), -1);
        EXPECT_EQ(Record(*player), (std::vector{0, 0, 0}));
        EXPECT_EQ(std::ranges::count_if(player->lobby.pushes,
                                        [](const auto& push) { return push.starts_with("SYNC_NOTICE"); }),
                  1);
    }
    EXPECT_EQ(TestHost::FindJsonValue(anna.CallGame("ANS_ROOM_LIST"), "RC"), "0");
}

}  // namespace
