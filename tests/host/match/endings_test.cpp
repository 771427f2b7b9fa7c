// How matches end, who has won, and what that means for everybody who took part.
#include "tests/host/full_disk.h"
#include "tests/host/offline_host.h"

namespace {

struct MatchEnd : OfflineHost {
    TestPlayer anna{*this, "Anna"}, bruno{*this, "Bruno"},
        clara{*this, "Clara"};  // Bruno is alone in his team

    void Kill(TestPlayer& killer, int victim, int weapon = 1110000005) {
        for (int shot = 0; shot < 5; ++shot, Advance(0.1))
            killer.CallGame("UPDATE_FIRE", "\"weaponIndex\":" + std::to_string(weapon) +
                                               R"(,"bulletList":[{"hitNodeType":1,"hitCharIndex":)" +
                                               std::to_string(victim) + "}]");
    }
    static int Winner(const TestPlayer& viewer) {
        const std::string end = viewer.LastPush("SYNC_GAME_END");
        return end.empty() ? -100 : std::stoi(TestHost::FindJsonValue(end, "winTeam"));
    }
    // Experience, victories and defeats, and more.
    static std::vector<int> Record(TestPlayer& who, std::size_t size = 3) {
        const std::string profile = who.Call(who.lobby, "ANS_USER_PROFILE"), key = "\"userbaselog\":[";
        std::vector<int> record;
        std::istringstream numbers(profile.substr(profile.find(key) + key.size()));
        for (std::string number; record.size() < size && std::getline(numbers, number, ',');)
            record.push_back(std::stoi(number));
        return record;
    }
};

TEST_F(MatchEnd, WhoIsAheadWhenTimeIsUpHasWon) {
    const struct {
        const char* what;
        int mode;
        TestPlayer* killer;
        int victim;
        int anna, bruno;  // the winner whom they hear of
    } cases[] = {{"more kills", 0, &bruno, 0, 1, 1},
                 {"no kills", 0, nullptr, 0, -1, -1},
                 {"everybody for himself", 2, &anna, 1, 0, 0},
                 {"no bomb is planted", 8, nullptr, 0, 1, 1},
                 {"more of them live", 13, nullptr, 0, 0, 0}};
    for (const auto& [what, mode, killer, victim, winnerForAnna, winnerForBruno] : cases) {
        for (TestPlayer* each : {&anna, &bruno, &clara}) each->CountNewPushes("");
        StartMatch({&anna, &bruno, &clara},
                   "\"eMI\":" + std::to_string(mode) + R"(,"RO":{"GK":5,"GT":60,"GRW":1})");
        if (killer) Kill(*killer, victim);
        Advance(45);
        EXPECT_EQ(Winner(anna), -100) << what;
        Advance(15);  // a round's end takes a moment
        EXPECT_EQ(Winner(anna), winnerForAnna) << what;
        EXPECT_EQ(Winner(bruno), winnerForBruno) << what;
        EXPECT_EQ(TestHost::FindJsonValue(anna.CallGame("ANS_ROOM_LIST"), "RC"), "0") << what;
    }
    const auto record = Record(anna, 21);
    EXPECT_EQ((std::vector{record[1], record[2]}), (std::vector{2, 2})) << "in all";
    EXPECT_EQ(std::vector(record.begin() + 15, record.end()), (std::vector{0, 1, 0, 1, 1, 0}))
        << "against a team, with a bomb, until one is left";
}

TEST_F(MatchEnd, WhoHasWonEnoughRoundsPlaysNoMoreOfThem) {
    StartMatch({&anna, &bruno}, R"("eMI":8,"RO":{"GK":1,"GT":60,"GRW":3})");
    Advance(600);  // no bomb is planted
    EXPECT_EQ(Winner(anna), 1);
    EXPECT_EQ(anna.CountNewPushes("SYNC_ROUND_END"), 3);
}

TEST_F(MatchEnd, WhoComesBackIsSafeForAsLongAsHeIsTold) {
    StartMatch({&anna, &bruno}, R"("eMI":0,"RO":{"GK":40,"GT":300,"GRW":1})");
    anna.CountNewPushes("");
    anna.CallGame("UPDATE_SUICIDE");
    while (anna.LastPush("SYNC_RESPAWN").empty()) Advance(0.1);
    Advance(std::stod(TestHost::FindJsonValue(anna.LastPush("SYNC_RESPAWN"), "superModeTime")) - 0.6);
    for (const bool isSafe : {true, false}) {
        Kill(bruno, 0);  // half a second
        EXPECT_EQ(anna.CountNewPushes("SYNC_DAMAGE") == 0, isSafe);
        Advance(0.2);
    }
}

TEST_F(MatchEnd, AVictoryIsWorthMoreThanADefeat) {
    StartMatch({&anna, &bruno, &clara}, R"("eMI":0,"RO":{"GK":1,"GT":300,"GRW":1})");
    Advance(100);
    Kill(anna, 8);
    const std::string end = anna.LastPush("SYNC_GAME_END");
    const auto gain = [&](const char* name) {
        return std::stoi(
            TestHost::FindJsonValue(end.substr(end.find(std::string("\"nn\":\"") + name)), "GE"));
    };
    EXPECT_GT(gain("Clara"), gain("Bruno")) << "neither of them has hit anybody";
}

TEST_F(MatchEnd, ABombTakesAsLongAsEverybodyIsTold) {
    StartMatch({&anna, &bruno}, R"("eMI":8,"RO":{"GK":1,"GT":120,"GRW":1})");
    const auto until = [&](const char* push) {
        double waited = 0;
        for (; bruno.LastPush(push).empty() && waited < 100; waited += 0.1) Advance(0.1);
        return waited;
    };
    const auto told = [&](const char* push, const char* time) {
        return std::stod(TestHost::FindJsonValue(bruno.LastPush(push), time));
    };
    anna.CallGame("UPDATE_START_SETUP_C4", "\"SI\":1");
    anna.CallGame("UPDATE_FINISH_SETUP_C4", R"("SI":1,"Pos":{"x":1,"y":0,"z":0},"Rot":{"x":0,"y":0,"z":0})");
    EXPECT_NEAR(until("SYNC_FINISH_SETUP_C4"), told("SYNC_START_SETUP_C4", "ST"), 0.2);
    EXPECT_NEAR(until("SYNC_ROUND_END"), told("SYNC_FINISH_SETUP_C4", "bombTime"), 0.2);
}

TEST_F(MatchEnd, NobodyLosesAMatchForHisMatesByFalling) {
    StartMatch({&anna, &bruno, &clara}, R"("eMI":0,"RO":{"GK":40,"GT":300,"GRW":2})");
    const auto fallsFor = [&](double seconds) {
        bruno.CountNewPushes("");
        for (double i = 0; i < seconds; i += 0.5, Advance(0.5)) anna.CallGame("UPDATE_SUICIDE");
        return bruno.LastPush("SYNC_GAME_REPLICATION_INFO");
    };
    const std::string point = fallsFor(1);
    EXPECT_EQ(TestHost::FindJsonValue(point, "type") + TestHost::FindJsonValue(point, "value1"), "11")
        << "for the others";
    EXPECT_EQ(TestHost::FindJsonValue(fallsFor(200), "value1"), "5");
    EXPECT_LT(bruno.CountNewPushes("SYNC_RESPAWN"), 15) << "she waits longer each time";
    Advance(35);
    Kill(bruno, 0);
    Advance(2);
    EXPECT_EQ(bruno.CountNewPushes("SYNC_RESPAWN"), 2) << "but not when somebody else has killed her";
}

// Each fall brings new grenades.
TEST_F(MatchEnd, WhoFallsSoonAfterAKillWaitsLonger) {
    StartMatch({&anna, &bruno, &clara}, R"("eMI":0,"RO":{"GK":40,"GT":1000,"GRW":2})");
    const auto waits = [&](double lives) {  // after three lives, all with a kill and a fall
        double waited = 0;
        for (int life = 0; life < 3; ++life) {
            Advance(lives);
            Kill(anna, 8);
            anna.CallGame("UPDATE_SUICIDE");
            clara.CountNewPushes("");
            for (waited = 0; clara.CountNewPushes(R"(SYNC_RESPAWN {"charIndex":0,)") == 0 && waited < 100;
                 ++waited)
                Advance(1);
        }
        return waited;
    };
    const double usual = waits(30);
    EXPECT_LT(usual, 10);
    EXPECT_EQ(waits(5), usual * 8) << "her fourth fall in a row";
}

TEST_F(MatchEnd, WhereEachFightsForHimselfTwoAreEnoughWhereverTheyStand) {
    anna.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
    const auto begins = [&](int mode) {
        anna.CallGame("ANS_CHANGE_WAITING_ROOM_INFO",
                      "\"eMI\":" + std::to_string(mode) + R"(,"RN":1,"MI":63,"RO":{"GK":1,"GT":60,"GRW":1})");
        anna.CallGame("UPDATE_GAME_START_COUNT", "\"RN\":1");
        return anna.CountNewPushes("SYNC_GAME_START_GAME_COUNT") == 1;
    };
    EXPECT_FALSE(begins(2)) << "she is alone";
    bruno.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
    bruno.CallGame("UPDATE_CHANGE_TEAM", R"("RN":1,"TI":0)");
    for (const int mode : {0, 8, 13}) EXPECT_FALSE(begins(mode)) << mode;
    ASSERT_TRUE(begins(2));
    for (const char* step : {"UPDATE_GAME_START", "UPDATE_ENTER_WORLD", "UPDATE_LOADING_END"})
        for (TestPlayer* each : {&anna, &bruno}) each->CallGame(step, "\"RN\":1");
    Advance(10);
    Kill(bruno, 0);
    EXPECT_EQ(Winner(bruno), 0);
    EXPECT_EQ(Winner(anna), 1);
}

TEST_F(MatchEnd, WhoSharesTheFirstPlaceOfADeathMatchHasNotWon) {
    for (const auto& all : {std::vector{&anna, &bruno}, {&anna, &bruno, &clara}}) {
        StartMatch(all, R"("eMI":2,"RO":{"GK":5,"GT":60,"GRW":1})");
        Kill(anna, 8);
        Advance(15);
        Kill(bruno, 0);
        Advance(60);
        for (TestPlayer* each : all) EXPECT_EQ(Winner(*each), -1);
        for (TestPlayer* each : all) each->CountNewPushes("");
    }
    EXPECT_EQ(Record(anna)[1] + Record(bruno)[1], 0);
    EXPECT_EQ(Record(anna)[2] + Record(bruno)[2], 0);
}

// Clara has sat below Anna in the waiting room.
TEST_F(MatchEnd, WhatOneTellsHisTeamReachesNoEnemy) {
    FakeConnection hers("lobbychathub"), claras("lobbychathub");
    anna.Call(hers, "ANS_LOBBY_CHAT_LOGIN", R"("NN":"Anna")");
    clara.Call(claras, "ANS_LOBBY_CHAT_LOGIN", R"("NN":"Clara")");
    for (const auto& [mode, areMates] : {std::pair("0", true), {"2", false}}) {
        StartMatch({&anna, &bruno, &clara},
                   "\"eMI\":" + std::string(mode) + R"(,"RO":{"GK":5,"GT":60,"GRW":1})");
        clara.CountNewPushes("");
        claras.pushes.clear();
        anna.Call(hers, "UPDATE_USER_CHAT", R"("CT":2,"_msg":"I hide behind the crane")");
        anna.CallGame("UPDATE_RADIO_MESSAGE", R"("voiceType":1,"voiceCategory":3)");
        EXPECT_EQ(claras.pushes.size(), areMates);
        EXPECT_EQ(clara.CountNewPushes("SYNC_RADIO_MESSAGE"), areMates);
        Advance(70);
    }
    for (FakeConnection* line : {&hers, &claras}) hubs->OnDisconnected(*line);
}

TEST_F(MatchEnd, InEliminationAFoundGunDecides) {
    StartMatch({&anna, &bruno}, R"("eMI":13,"RO":{"GK":5,"GT":60,"GRW":1})");
    Kill(anna, 8);
    EXPECT_EQ(bruno.LastPush("SYNC_DAMAGE"), "") << "she has only her knife";
    const auto take = [](TestPlayer& who, int thing) {
        return TestHost::FindJsonValue(
            who.CallGame("ANS_GET_DROP_ITEM", "\"WS\":0,\"ISCW\":true,\"GUID\":" + std::to_string(thing)),
            "RS");
    };
    EXPECT_NE(take(anna, 2), "0") << "it lies too far away";
    EXPECT_EQ(take(anna, 1), "0");
    EXPECT_EQ(bruno.LastPush("SYNC_WEAPON_INFO"),
              R"(SYNC_WEAPON_INFO {"charIndex":0,"weaponIndex":1110000005,"WS":0})");
    EXPECT_NE(take(bruno, 1), "0");
    EXPECT_EQ(take(bruno, 2), "0");
    Kill(anna, 8);
    EXPECT_EQ(TestHost::FindJsonValue(bruno.LastPush("SYNC_DIE"), "ID"), "1110000009")
        << "his gun, not his knife";
    Advance(10);
    EXPECT_EQ(Winner(bruno), 0);
}

TEST_F(MatchEnd, AGunThatNobodyTakesIsGoneForAllAtOnce) {
    StartMatch({&anna, &bruno}, R"("eMI":0,"RO":{"GK":40,"GT":600,"GRW":1})");
    bruno.CallGame("UPDATE_SUICIDE");
    const std::string thing = TestHost::FindJsonValue(anna.LastPush("SYNC_DIE"), "GUID");
    Advance(20);
    EXPECT_EQ(anna.LastPush("SYNC_REMOVE_DROP_ITEM"), "");
    Advance(4);
    EXPECT_EQ(anna.LastPush("SYNC_REMOVE_DROP_ITEM"), "SYNC_REMOVE_DROP_ITEM {\"GUID\":" + thing + "}");
}

TEST_F(MatchEnd, WhoFallsWithNothingButAKnifeLeavesNothing) {
    StartMatch({&anna, &bruno}, R"("eMI":13,"RO":{"GK":5,"GT":60,"GRW":1})");
    bruno.CallGame("UPDATE_SUICIDE");
    EXPECT_EQ(TestHost::FindJsonValue(anna.LastPush("SYNC_DIE"), "ID"), "0");
}

// All begin anew with what they have brought; his client hears it a moment later.
TEST_F(MatchEnd, WhatIsDroppedAsARoundBeginsStaysInHisHands) {
    StartMatch({&anna, &bruno}, R"("eMI":8,"RO":{"GK":5,"GT":60,"GRW":3})");
    bruno.CallGame("UPDATE_SUICIDE");
    Advance(5);
    EXPECT_EQ(bruno.CountNewPushes("SYNC_RESPAWN"), 4) << "both rounds";
    anna.CallGame("UPDATE_DROP_ITEM", R"("SI":0,"NEWSI":1,"CA":10,"MA":20)");
    anna.CallGame("UPDATE_CHANGE_WEAPON_SLOT", "\"slot\":0");
    EXPECT_EQ(bruno.LastPush("SYNC_DROP_ITEM"), "");
    EXPECT_EQ(bruno.LastPush("SYNC_WEAPON_INFO"),
              R"(SYNC_WEAPON_INFO {"charIndex":0,"weaponIndex":1110000005,"WS":0})");
    anna.CallGame("UPDATE_DROP_ITEM", R"("SI":0,"NEWSI":1,"CA":10,"MA":20)");
    EXPECT_NE(bruno.LastPush("SYNC_DROP_ITEM"), "");
}

TEST_F(MatchEnd, AnEliminationInWhichNobodyFightsEndsEven) {
    StartMatch({&anna, &bruno}, R"("eMI":13,"RO":{"GK":5,"GT":60,"GRW":2})");
    const auto round = [this] { return TestHost::FindJsonValue(clara.CallGame("ANS_ROOM_LIST"), "PV"); };
    EXPECT_EQ(round(), "1") << "others read it";
    Advance(130);
    EXPECT_EQ(round(), "3");
    EXPECT_EQ(Winner(anna), -100) << "one of both can still win";
    EXPECT_EQ(anna.CountNewPushes(R"(SYNC_ROUND_END {"winTeam":-1,)"), 2);
    Advance(80);
    EXPECT_EQ(Winner(anna), -1);
}

TEST_F(MatchEnd, WhoTakesALeaversPlaceTakesNothingThatHeHasDone) {
    const auto shoot = [this](TestPlayer& who) {
        Advance(0.2);
        who.CallGame("UPDATE_FIRE",
                     R"("weaponIndex":1110000005,"bulletList":[{"hitNodeType":1,"hitCharIndex":8}])");
    };
    const auto assists = [](const TestPlayer& viewer) {
        return std::ranges::count(viewer.game.pushes,
                                  R"(SYNC_USER_REPLICATION_INFO {"charIndex":1,"type":3,"value":1})");
    };
    StartMatch({&anna, &bruno, &clara}, R"("eMI":0,"RO":{"GK":40,"GT":600,"GRW":1})");
    shoot(clara);
    Kill(anna, 8);
    EXPECT_EQ(assists(anna), 1) << "whoever struck last";
    Advance(15);
    shoot(clara);
    clara.CallGame("UPDATE_EXIT_WORLD");
    TestPlayer dora(*this, "Dora");
    dora.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
    dora.CallGame("ANS_INTRUSION_START");
    EXPECT_NE(dora.CallGame("ANS_INTRUSION_LOADING_END")
                  .find(R"("NN":"Dora","T":0,"TE":0,"CID":1131000014,"CI":1,)"),
              std::string::npos);
    anna.CountNewPushes("");
    Kill(anna, 8);
    EXPECT_NE(anna.LastPush("SYNC_DIE"), "");
    EXPECT_EQ(assists(anna), 0);
}

// In all, there are more than enough kills; but nobody is near the goal.
TEST_F(MatchEnd, WhereEachFightsForHimselfOneCanComeUntilTheBestIsNearTheGoal) {
    StartMatch({&anna, &bruno, &clara}, R"("eMI":2,"RO":{"GK":5,"GT":600,"GRW":1})");
    const auto canCome = [this] {
        TestPlayer late(*this, "Late");
        const bool can =
            TestHost::FindJsonValue(late.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")"), "RS") == "0";
        if (can) late.CallGame("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
        return can;
    };
    for (int kills = 1; kills <= 4; ++kills, Advance(15)) {
        EXPECT_TRUE(canCome()) << kills;
        Kill(anna, 1);
        if (kills < 4) Kill(clara, 0);
    }
    EXPECT_FALSE(canCome());
}

TEST_F(MatchEnd, WhoGivesUpOnHisWayBackIsNotWaitedFor) {
    StartMatch({&anna, &bruno}, R"("eMI":0,"RO":{"GK":9,"GT":300,"GRW":1})");
    for (const char* leaves : {"UPDATE_EXIT_WORLD", "UPDATE_LEAVE_WAITING_ROOM"}) {
        hubs->OnDisconnected(bruno.game);
        hubs->OnConnected(bruno.game);
        bruno.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
        EXPECT_EQ(TestHost::FindJsonValue(bruno.CallGame("ANS_INTRUSION_START"), "RS"), "0");
        EXPECT_EQ(Winner(anna), -100) << "he loads";
        bruno.CallGame(leaves, "\"RN\":1");
        EXPECT_EQ(Winner(anna), 0) << leaves;
        Advance(1);
        anna.CountNewPushes("");
        StartMatch({&anna, &bruno}, R"("eMI":0,"RO":{"GK":9,"GT":300,"GRW":1})");
    }
}

// Else two friends could earn more by leaving each other than by playing.
TEST_F(MatchEnd, AVictoryOverWhoHasLeftPaysForWhatWasFought) {
    const auto gain = [this](TestPlayer* killer, int victim) {
        StartMatch({&anna, &bruno}, R"("eMI":0,"RO":{"GK":9,"GT":300,"GRW":1})");
        if (killer) Kill(*killer, victim);
        Advance(80);
        bruno.CallGame("UPDATE_EXIT_WORLD");
        const int gained = std::stoi(TestHost::FindJsonValue(anna.LastPush("SYNC_GAME_END"), "GE"));
        Advance(1);
        anna.CountNewPushes("");
        return gained;
    };
    EXPECT_EQ(gain(nullptr, 0), 0);
    const int beaten = gain(&bruno, 0);
    EXPECT_GT(beaten, 0);
    EXPECT_GT(gain(&anna, 8), 2 * beaten);
}

// He has neither killed anybody nor fallen by a shot; who planted it has gone.
TEST_F(MatchEnd, AMatchThatABombHasDecidedWasFought) {
    StartMatch({&anna, &bruno}, R"("eMI":8,"RO":{"GK":2,"GT":120,"GRW":2})");
    anna.CallGame("UPDATE_START_SETUP_C4", "\"SI\":1");
    Advance(5);
    anna.CallGame("UPDATE_FINISH_SETUP_C4", R"("SI":1,"Pos":{"x":0,"y":0,"z":0},"Rot":{"x":0,"y":0,"z":0})");
    bruno.CountNewPushes("");
    Advance(60);
    const auto place = [&](const std::string& push) {
        return std::ranges::find_if(bruno.game.pushes,
                                    [&](const auto& one) { return one.starts_with(push); });
    };
    for (const char* fallen : {"SYNC_DIE {\"charIndex\":0,", "SYNC_DIE {\"charIndex\":8,"})
        EXPECT_LT(place(fallen), place("SYNC_ROUND_END")) << "both stood there, and their sides still hold";
    anna.CallGame("UPDATE_EXIT_WORLD");
    const std::string end = bruno.LastPush("SYNC_GAME_END");
    EXPECT_GT(std::stoi(TestHost::FindJsonValue(end, "GE")), 0) << end;
    EXPECT_EQ(TestHost::FindJsonValue(end, "D"), "0") << "the round was decided by then";
}

TEST_F(MatchEnd, ACraneStandsForWhoComesLateAsForTheOthers) {
    StartMatch({&anna, &bruno}, R"("eMI":0,"RO":{"GK":9,"GT":300,"GRW":1})");
    const auto moves = [](TestPlayer& who, int state) {
        who.CallGame("UPDATE_USE_OBJECT", "\"ON\":3,\"S\":" + std::to_string(state));
    };
    moves(anna, 1);
    Advance(1.2);
    moves(bruno, 1);  // on his screen it hadn't moved when he pressed
    EXPECT_EQ(anna.CountNewPushes("SYNC_USE_OBJECT"), 1);
    EXPECT_EQ(bruno.CountNewPushes("SYNC_USE_OBJECT"), 1);
    for (const char* moved : {"[3]", "[]"}) {
        TestPlayer late(*this, "Late");
        late.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
        late.CallGame("ANS_INTRUSION_START");
        EXPECT_NE(late.CallGame("ANS_INTRUSION_LOADING_END").find(std::string("\"UO\":") + moved),
                  std::string::npos);
        late.CallGame("UPDATE_EXIT_WORLD");
        Advance(2);
        moves(bruno, 0);
    }
    Advance(5);
    anna.CountNewPushes("");
    for (const int state : {1, 0}) moves(bruno, state);  // a bad line held one back
    EXPECT_EQ(anna.CountNewPushes("SYNC_USE_OBJECT"), 2);
    for (int i = 0; i < 20; ++i) moves(bruno, 1 - i % 2);
    EXPECT_LT(anna.CountNewPushes("SYNC_USE_OBJECT"), 3) << "no honest client does that";
}

// Each match lasts 300 seconds.
TEST_F(MatchEnd, WhoIsntThereAtTheEndHasPlayedAllTheSame) {
    StartMatch({&anna, &bruno, &clara}, R"("eMI":0,"RO":{"GK":9,"GT":300,"GRW":1})");
    Kill(anna, 8);
    Advance(140);
    clara.CallGame("UPDATE_EXIT_WORLD");
    EXPECT_EQ(Record(clara), (std::vector{0, 0, 1})) << "leaving brings nothing but a defeat";

    TestPlayer dora(*this, "Dora");  // takes the free place for the last minutes
    dora.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
    dora.CallGame("ANS_INTRUSION_START");
    EXPECT_EQ(TestHost::FindJsonValue(dora.CallGame("ANS_INTRUSION_LOADING_END"), "RS"), "0");

    TestPlayer emil(*this, "Emil");
    emil.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
    emil.CallGame("ANS_INTRUSION_START");
    EXPECT_EQ(TestHost::FindJsonValue(emil.CallGame("ANS_INTRUSION_LOADING_END"), "RS"), "0");
    Advance(130);
    hubs->OnDisconnected(bruno.game);  // he closes his game before he has lost
    Advance(40);
    EXPECT_EQ(Winner(anna), 0);
    const auto whole = Record(anna), late = Record(dora), closed = Record(bruno);
    EXPECT_EQ((std::vector{whole[1], whole[2], closed[1], closed[2]}), (std::vector{1, 0, 0, 1}));
    EXPECT_TRUE(late[0] > 0 && late[0] < whole[0] * 2 / 3) << late[0] << " of " << whole[0];
    EXPECT_GT(closed[0], 0);
}

TEST_F(MatchEnd, WhoLeavesAndComesAgainHasPlayedOneMatch) {
    for (const bool wins : {true, false}) {
        const auto before = Record(clara);
        StartMatch({&anna, &bruno, &clara}, R"("eMI":2,"RO":{"GK":9,"GT":300,"GRW":1})");
        for (int visit = 0; visit < 2; ++visit) {
            clara.CallGame("UPDATE_EXIT_WORLD");
            clara.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
            clara.CallGame("ANS_INTRUSION_START");
            clara.CallGame("ANS_INTRUSION_LOADING_END");
            Advance(10);
        }
        Kill(wins ? clara : anna, 8);
        Advance(300);
        const auto after = Record(clara);
        EXPECT_EQ((std::vector{after[1] - before[1], after[2] - before[2]}), (std::vector<int>{wins, !wins}));
    }
}

TEST_F(MatchEnd, WhoGivesUpInTheMomentInWhichItEndsIsPaidOnce) {
    StartMatch({&anna, &bruno, &clara}, R"("eMI":2,"RO":{"GK":1,"GT":300,"GRW":1})");
    hubs->OnDisconnected(bruno.game);
    hubs->OnConnected(bruno.game);
    for (int shot = 0; shot < 9 && Winner(anna) == -100; ++shot) {
        Advance(1);
        anna.CallGame("UPDATE_FIRE",
                      R"("weaponIndex":1110000005,"bulletList":[{"hitNodeType":1,"hitCharIndex":1}])");
    }
    const auto paid = Record(bruno);
    EXPECT_EQ(paid[2], 1);
    const std::string news = bruno.lobby.pushes.back();
    EXPECT_TRUE(news.starts_with("SYNC_GAME_END")) << news;
    EXPECT_EQ(TestHost::FindJsonValue(news, "TE"), std::to_string(paid[0])) << "he sees it";
    EXPECT_EQ(bruno.LastPush("SYNC_GAME_END"), "") << "he may be in a training, which that would end";
    bruno.CallGame("UPDATE_EXIT_WORLD");
    EXPECT_EQ(Record(bruno), paid);
}

TEST_F(MatchEnd, WhoLeavesAfterTheLastRoundHasWonItAllTheSame) {
    for (const bool breaks : {false, true}) {
        const auto before = Record(anna), beaten = Record(bruno);
        StartMatch({&anna, &bruno}, R"("eMI":8,"RO":{"GK":5,"GT":60,"GRW":1})");
        Kill(anna, 8);
        EXPECT_EQ(bruno.CountNewPushes("SYNC_ROUND_END"), 1);
        if (breaks)
            hubs->OnDisconnected(anna.game), hubs->OnConnected(anna.game);
        else  // nobody waits to see it
            bruno.CallGame("UPDATE_EXIT_WORLD");
        anna.CallGame("UPDATE_EXIT_WORLD");
        Advance(10);
        const auto won = Record(anna), lost = Record(bruno);
        EXPECT_GT(won[0], before[0]) << breaks;
        EXPECT_EQ((std::vector{won[1] - before[1], won[2] - before[2]}), (std::vector{1, 0})) << breaks;
        EXPECT_EQ((std::vector{lost[1] - beaten[1], lost[2] - beaten[2]}), (std::vector{0, 1})) << breaks;
        EXPECT_EQ(TestHost::FindJsonValue(anna.CallGame("ANS_ROOM_LIST"), "RC"), "0");
    }
}

TEST_F(MatchEnd, TwoWhoLoseTheirLinesTogetherFindTheirMatchAgain) {
    StartMatch({&anna, &bruno}, R"("eMI":0,"RO":{"GK":9,"GT":300,"GRW":1})");
    for (TestPlayer* each : {&anna, &bruno}) {
        hubs->OnDisconnected(each->game);
        hubs->OnConnected(each->game);
        each->CountNewPushes("");
    }
    EXPECT_EQ(TestHost::FindJsonValue(clara.CallGame("ANS_ROOM_LIST"), "RC"), "0") << "it is nobody else's";
    EXPECT_NE(TestHost::FindJsonValue(clara.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")"), "RS"), "0");
    for (TestPlayer* each : {&anna, &bruno}) {
        Advance(10);
        EXPECT_EQ(TestHost::FindJsonValue(each->CallGame("ANS_ROOM_LIST"), "RC"), "1");
        each->CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
        each->CallGame("ANS_INTRUSION_START");
        EXPECT_EQ(TestHost::FindJsonValue(each->CallGame("ANS_INTRUSION_LOADING_END"), "RS"), "0");
    }
    EXPECT_EQ(anna.CountNewPushes("SYNC_WAIT_OTHER_PLAYER"), 1) << "she reads why nothing happens";
    Advance(10);
    EXPECT_EQ(anna.CountNewPushes("SYNC_ROUND_START {}"), 1);

    for (TestPlayer* each : {&anna, &bruno}) hubs->OnDisconnected(each->game);
    Advance(200);
    for (TestPlayer* each : {&anna, &bruno}) hubs->OnConnected(each->game);
    EXPECT_EQ(TestHost::FindJsonValue(anna.CallGame("ANS_ROOM_LIST"), "RC"), "0") << "nobody came back";
}

// With the bomb, if nobody else could have it.
TEST_F(MatchEnd, WhoIsBackBeforeARoundPlaysIt) {
    StartMatch({&anna, &bruno}, R"("eMI":8,"RO":{"GK":5,"GT":60,"GRW":3})");
    hubs->OnDisconnected(anna.game);
    hubs->OnConnected(anna.game);
    bruno.CountNewPushes("");
    Advance(7);
    for (const char* step : {"ANS_JOIN_ROOM", "ANS_INTRUSION_START", "ANS_INTRUSION_LOADING_END"})
        EXPECT_EQ(TestHost::FindJsonValue(anna.CallGame(step, R"("RN":1,"PW":"")"), "RS"), "0") << step;
    Advance(10);
    EXPECT_EQ(TestHost::FindJsonValue(bruno.LastPush("SYNC_GET_DROP_C4"), "CI"), "0");
    EXPECT_EQ(bruno.CountNewPushes("SYNC_ROUND_END"), 0) << "she has lost only the one that she left";
}

TEST_F(MatchEnd, AFullRoomHasAPlaceForWhoIsAwaitedAndForWatchers) {
    std::vector<std::unique_ptr<TestPlayer>> others;
    std::vector<TestPlayer*> all{&anna, &bruno, &clara};
    for (const char* name : {"Dora", "Emil", "Frida", "Gustav", "Hanna", "Igor", "Jana"})
        all.push_back(others.emplace_back(std::make_unique<TestPlayer>(*this, name)).get());
    TestPlayer late(*this, "Late");
    const auto comes = [](TestPlayer& who) {
        const std::string room = who.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
        const std::size_t his = room.find("\"UKey\":\"" + who.userKey);
        return his == room.npos ? "refused" : room.substr(room.rfind("\"TI\":", his), 6);
    };
    anna.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":1)");
    for (std::size_t i = 1; i < all.size(); ++i) comes(*all[i]);
    EXPECT_EQ(comes(late), "\"TI\":2");
    late.CallGame("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
    for (TestPlayer* each : all) each->CallGame("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");

    StartMatch(all, R"("eMI":0,"RO":{"GK":9,"GT":300,"GRW":1})");
    hubs->OnDisconnected(bruno.game);
    hubs->OnConnected(bruno.game);
    EXPECT_EQ(comes(late), "refused") << "nobody may watch this one";
    EXPECT_EQ(comes(bruno), "\"TI\":1");

    hubs->OnDisconnected(bruno.game);
    hubs->OnConnected(bruno.game);
    Advance(70);
    EXPECT_EQ(comes(late), "\"TI\":1") << "nobody waits for him any longer";
    EXPECT_EQ(bruno.CallGame("ANS_ROOM_LIST").find("\"GST\":1"), std::string::npos);
    EXPECT_EQ(comes(bruno), "refused");
    clara.CallGame("UPDATE_EXIT_WORLD");
    EXPECT_NE(bruno.CallGame("ANS_ROOM_LIST").find("\"GST\":1"), std::string::npos);
    EXPECT_EQ(comes(bruno), "\"TI\":0") << "there is a place on the other side";
    bruno.CallGame("ANS_INTRUSION_START");
    EXPECT_NE(bruno.CallGame("ANS_INTRUSION_LOADING_END")
                  .find(R"("NN":"Bruno","T":0,"TE":0,"CID":1131000014,"CI":1,)"),
              std::string::npos);

    hubs->OnDisconnected(bruno.game);
    hubs->OnConnected(bruno.game);
    Advance(70);
    EXPECT_EQ(comes(clara), "\"TI\":0");
    bruno.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
    bruno.CallGame("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":2");
    clara.CallGame("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
    EXPECT_EQ(bruno.CallGame("ANS_ROOM_LIST").find("\"GST\":1"), std::string::npos)
        << "he has gone elsewhere";
    EXPECT_EQ(comes(bruno), "\"TI\":0") << "like anybody who comes late";
}

// Though nobody else may come late there.
TEST_F(MatchEnd, WhoIsBackAfterTheLastRoundReadsThatTheMatchEnds) {
    TestPlayer dora(*this, "Dora");
    StartMatch({&anna, &bruno, &clara, &dora}, R"("eMI":13,"RO":{"GK":5,"GT":60,"GRW":1})");
    hubs->OnDisconnected(bruno.game);
    hubs->OnConnected(bruno.game);
    EXPECT_EQ(TestHost::FindJsonValue(bruno.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")"), "RS"), "0");
    dora.CallGame("UPDATE_SUICIDE");
    EXPECT_EQ(anna.CountNewPushes("SYNC_ROUND_END"), 1);
    EXPECT_EQ(TestHost::FindJsonValue(bruno.CallGame("ANS_INTRUSION_START"), "RS"), "2049");
}

TEST_F(MatchEnd, WhoSitsDownElsewhereIsNotWaitedFor) {
    StartMatch({&anna, &bruno}, R"("eMI":0,"RO":{"GK":9,"GT":300,"GRW":1})");
    hubs->OnDisconnected(bruno.game);
    hubs->OnConnected(bruno.game);
    EXPECT_EQ(Winner(anna), -100);
    bruno.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
    EXPECT_EQ(Winner(anna), 0);
}

TEST_F(MatchEnd, WhoseGameClosesWhileAMatchLoadsWaitsInItsRoom) {
    anna.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
    bruno.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
    anna.CallGame("UPDATE_GAME_START_COUNT", "\"RN\":1");
    for (TestPlayer* each : {&anna, &bruno}) each->CallGame("UPDATE_GAME_START", "\"RN\":1");
    hubs->OnDisconnected(bruno.game);
    hubs->OnConnected(bruno.game);
    const auto result = [](const std::string& answer) { return TestHost::FindJsonValue(answer, "RS"); };
    EXPECT_NE(result(clara.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")")), "0") << "she has no place there";
    EXPECT_EQ(result(bruno.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")")), "0");
    EXPECT_NE(result(bruno.CallGame("ANS_INTRUSION_START")), "0") << "it still loads";
    anna.CallGame("UPDATE_LOADING_END");
    EXPECT_EQ(result(bruno.CallGame("ANS_INTRUSION_START")), "0");
    EXPECT_EQ(result(bruno.CallGame("ANS_INTRUSION_LOADING_END")), "0");
}

// Also for the owner of the room and who only watches. Who has just lost his line comes back to it.
TEST_F(MatchEnd, AGameThatEndsWithoutAWordDuringTheCountIsNotWaitedFor) {
    const struct {
        const char* rules;
        const char* begins;
        TestPlayer* gone;
        bool returns;
    } cases[] = {{R"("eMI":0,"MI":63)", "SYNC_ROUND_START_READY", &bruno, true},
                 {R"("eMI":0,"MI":63)", "SYNC_ROUND_START_READY", &anna, false},
                 {R"("eMI":0,"MI":63)", "SYNC_ROUND_START_READY", &clara, false},
                 {R"("eMI":14,"MI":75)", "SYNC_STAGE_START_READY", &anna, false}};
    for (const auto& [rules, begins, gone, returns] : cases) {
        SCOPED_TRACE(gone->name + " " + rules);
        anna.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":1)");
        for (TestPlayer* each : {&bruno, &clara}) each->CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
        anna.CallGame("ANS_CHANGE_WAITING_ROOM_INFO",
                      std::string("\"RN\":1,") + rules + R"(,"RO":{"GK":9,"GT":60,"GRW":1})");
        clara.CallGame("UPDATE_CHANGE_TEAM", R"("RN":1,"TI":2)");
        anna.CallGame("UPDATE_GAME_START_COUNT", "\"RN\":1");
        gone->game.disconnectedAt = timers->Now();
        TestPlayer& waits = gone == &bruno ? anna : bruno;
        for (const char* step : {"UPDATE_GAME_START", "UPDATE_LOADING_END"}) {
            for (TestPlayer* each : {&anna, &bruno, &clara})
                if (each != gone) each->CallGame(step, "\"RN\":1");
            Advance(3.5);
        }
        EXPECT_EQ(waits.CountNewPushes(begins), 0);
        if (returns) gone->game.disconnectedAt.reset();
        Advance(2);
        EXPECT_EQ(waits.CountNewPushes(begins), !returns);
        gone->game.disconnectedAt.reset();
        gone->CallGame("UPDATE_LOADING_END");
        EXPECT_EQ(waits.CountNewPushes(begins), returns);
        EXPECT_EQ(gone->CountNewPushes("SYNC_FORCED_EXIT_WORLD"), !returns);
        gone->CallGame("UPDATE_ENTER_WORLD");
        EXPECT_EQ(gone->CountNewPushes("SYNC_FORCED_EXIT_WORLD"), !returns)
            << "his client may not have listened";
        EXPECT_EQ(TestHost::FindJsonValue(gone->CallGame("ANS_LOGIN", "\"roomID\":1"), "loginResult"),
                  returns ? "true" : "false");
        Advance(10);
        for (const char* step : {"ANS_INTRUSION_START", "ANS_INTRUSION_LOADING_END"})
            if (!returns)
                EXPECT_EQ(TestHost::FindJsonValue(gone->CallGame(step), "RS"), "0") << "he comes late";
        for (TestPlayer* each : {&anna, &bruno, &clara}) each->CallGame("UPDATE_EXIT_WORLD");
        Advance(1);
    }
}

TEST_F(MatchEnd, WhoHasNeverComeInHasNotLostAndMayStillCome) {
    for (const bool signsIn : {false, true}) {
        anna.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
        bruno.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
        anna.CallGame("UPDATE_GAME_START_COUNT", "\"RN\":1");
        for (TestPlayer* each : {&anna, &bruno}) each->CallGame("UPDATE_GAME_START", "\"RN\":1");
        bruno.game.disconnectedAt = timers->Now();
        anna.CallGame("UPDATE_LOADING_END");
        Advance(30);
        if (signsIn) hubs->OnDisconnected(bruno.game), hubs->OnConnected(bruno.game);
        EXPECT_EQ(TestHost::FindJsonValue(bruno.CallGame("ANS_ROOM_LIST"), "GST"), "1")
            << "his place is kept";
        EXPECT_EQ(Winner(anna), -100);
        bruno.CallGame(signsIn ? "UPDATE_EXIT_WORLD" : "UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
        EXPECT_EQ(Winner(anna), 0);
        EXPECT_EQ(Record(bruno), (std::vector{0, 0, 0}));
        Advance(1);
        anna.CountNewPushes("");
    }
}

TEST_F(MatchEnd, WhoIsLetInJustBeforeTheLastMinuteStaysIn) {
    const auto ask = [](TestPlayer& who, const char* what) {
        return TestHost::FindJsonValue(who.CallGame(what, R"("RN":1,"PW":"")"), "RS");
    };
    TestPlayer dora(*this, "Dora"), emil(*this, "Emil");
    StartMatch({&anna, &bruno}, R"("eMI":0,"RO":{"GK":9,"GT":300,"GRW":1})");
    Advance(230);
    for (TestPlayer* late : {&clara, &dora}) EXPECT_EQ(ask(*late, "ANS_JOIN_ROOM"), "0");
    Advance(15);
    EXPECT_EQ(ask(emil, "ANS_JOIN_ROOM"), "2049");
    EXPECT_EQ(ask(clara, "ANS_INTRUSION_START"), "0");
    Advance(25);
    EXPECT_EQ(ask(clara, "ANS_INTRUSION_LOADING_END"), "0");
    EXPECT_EQ(ask(dora, "ANS_INTRUSION_START"), "2049") << "she has only sat there";
}

// The numbers that players see of each other fit together.
TEST_F(MatchEnd, WhatDoesNotCountStandsNowhere) {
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
    EXPECT_EQ(before.find_first_of("123456789"), before.npos) << "he has left too soon: " << before;
    const std::string after = play(R"("eMI":0,"RO":{"GK":9,"GT":300,"GRW":1})", 130);
    EXPECT_TRUE(after.starts_with(",1,0,1,0,")) << after;
}

TEST_F(MatchEnd, WhatIsSaidBeforeAnAnnouncedClosingLeavesItsTime) {
    StartMatch({&anna, &bruno}, R"("eMI":0,"RO":{"GK":9,"GT":60,"GRW":1})");
    hubs->GetAnnouncements().CloseIn(600);
    Advance(10);
    bruno.CallGame("UPDATE_EXIT_WORLD");
    Advance(10);
    std::vector<int> left;
    for (const std::string& push : anna.lobby.pushes)
        if (push.starts_with(R"(SYNC_NOTICE {"NID":0,"NT":1,)"))
            left.push_back(std::stoi(TestHost::FindJsonValue(push, "ClosingRemain")));
    EXPECT_EQ(left, (std::vector{600, 591})) << "that they close, and that this match counts for nothing";
}

TEST_F(MatchEnd, AMatchEndsThoughNobodysRewardCanBeWritten) {
    StartMatch({&anna, &bruno}, R"("eMI":0,"RO":{"GK":9,"GT":60,"GRW":1})");
    std::vector<std::string> complaints;
    log = [&](const std::string& line) { complaints.push_back(line); };
    {
        const FullDisk disk;
        Advance(60);
    }
    EXPECT_EQ(complaints.size(), 2u);
    for (TestPlayer* each : {&anna, &bruno}) {
        EXPECT_EQ(Winner(*each), -1);
        EXPECT_EQ(Record(*each), (std::vector{0, 0, 0}));
        EXPECT_EQ(std::ranges::count_if(each->lobby.pushes,
                                        [](const auto& push) { return push.starts_with("SYNC_NOTICE"); }),
                  1);
    }
    EXPECT_EQ(TestHost::FindJsonValue(anna.CallGame("ANS_ROOM_LIST"), "RC"), "0");
}

}  // namespace
