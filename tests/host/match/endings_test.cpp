// How matches end, who has won, and what that means for everybody who took part.
#include "tests/host/full_disk.h"
#include "tests/host/still_host.h"

namespace {

struct Endings : StillHost {
    Person anna{*this, "Anna"}, bruno{*this, "Bruno"}, clara{*this, "Clara"};  // Bruno is alone in his team

    void Kill(Person& killer, int victim, int weapon = 1110000005) {
        for (int shot = 0; shot < 5; ++shot, Wait(0.1))
            killer.Game("UPDATE_FIRE", "\"weaponIndex\":" + std::to_string(weapon) +
                                           R"(,"bulletList":[{"hitNodeType":1,"hitCharIndex":)" +
                                           std::to_string(victim) + "}]");
    }
    static int Winner(const Person& viewer) {
        const std::string end = viewer.Last("SYNC_GAME_END");
        return end.empty() ? -100 : std::stoi(SmallHost::Field(end, "winTeam"));
    }
    // Experience, victories and defeats, and more.
    static std::vector<int> Record(Person& who, std::size_t size = 3) {
        const std::string profile = who.Ask(who.lobby, "ANS_USER_PROFILE"), key = "\"userbaselog\":[";
        std::vector<int> record;
        std::istringstream numbers(profile.substr(profile.find(key) + key.size()));
        for (std::string number; record.size() < size && std::getline(numbers, number, ',');)
            record.push_back(std::stoi(number));
        return record;
    }
};

TEST_F(Endings, WhoIsAheadWhenTimeIsUpHasWon) {
    const struct {
        const char* what;
        int mode;
        Person* killer;
        int victim;
        int anna, bruno;  // the winner whom they hear of
    } cases[] = {{"more kills", 0, &bruno, 0, 1, 1},
                 {"no kills", 0, nullptr, 0, -1, -1},
                 {"everybody for himself", 2, &anna, 1, 0, 0},
                 {"no bomb is planted", 8, nullptr, 0, 1, 1},
                 {"more of them live", 13, nullptr, 0, 0, 0}};
    for (const auto& [what, mode, killer, victim, winnerForAnna, winnerForBruno] : cases) {
        for (Person* each : {&anna, &bruno, &clara}) each->Heard("");
        Play({&anna, &bruno, &clara},
             "\"eMI\":" + std::to_string(mode) + R"(,"RO":{"GK":5,"GT":60,"GRW":1})");
        if (killer) Kill(*killer, victim);
        Wait(45);
        EXPECT_EQ(Winner(anna), -100) << what;
        Wait(15);  // a round's end takes a moment
        EXPECT_EQ(Winner(anna), winnerForAnna) << what;
        EXPECT_EQ(Winner(bruno), winnerForBruno) << what;
        EXPECT_EQ(SmallHost::Field(anna.Game("ANS_ROOM_LIST"), "RC"), "0") << what;
    }
    const auto record = Record(anna, 21);
    EXPECT_EQ((std::vector{record[1], record[2]}), (std::vector{2, 2})) << "in all";
    EXPECT_EQ(std::vector(record.begin() + 15, record.end()), (std::vector{0, 1, 0, 1, 1, 0}))
        << "against a team, with a bomb, until one is left";
}

TEST_F(Endings, WhoHasWonEnoughRoundsPlaysNoMoreOfThem) {
    Play({&anna, &bruno}, R"("eMI":8,"RO":{"GK":1,"GT":60,"GRW":3})");
    Wait(600);  // no bomb is planted
    EXPECT_EQ(Winner(anna), 1);
    EXPECT_EQ(anna.Heard("SYNC_ROUND_END"), 3);
}

TEST_F(Endings, WhoComesBackIsSafeForAsLongAsHeIsTold) {
    Play({&anna, &bruno}, R"("eMI":0,"RO":{"GK":40,"GT":300,"GRW":1})");
    anna.Heard("");
    anna.Game("UPDATE_SUICIDE");
    while (anna.Last("SYNC_RESPAWN").empty()) Wait(0.1);
    Wait(std::stod(SmallHost::Field(anna.Last("SYNC_RESPAWN"), "superModeTime")) - 0.6);
    for (const bool isSafe : {true, false}) {
        Kill(bruno, 0);  // half a second
        EXPECT_EQ(anna.Heard("SYNC_DAMAGE") == 0, isSafe);
        Wait(0.2);
    }
}

TEST_F(Endings, AVictoryIsWorthMoreThanADefeat) {
    Play({&anna, &bruno, &clara}, R"("eMI":0,"RO":{"GK":1,"GT":300,"GRW":1})");
    Wait(100);
    Kill(anna, 8);
    const std::string end = anna.Last("SYNC_GAME_END");
    const auto gain = [&](const char* name) {
        return std::stoi(SmallHost::Field(end.substr(end.find(std::string("\"nn\":\"") + name)), "GE"));
    };
    EXPECT_GT(gain("Clara"), gain("Bruno")) << "neither of them has hit anybody";
}

TEST_F(Endings, ABombTakesAsLongAsEverybodyIsTold) {
    Play({&anna, &bruno}, R"("eMI":8,"RO":{"GK":1,"GT":120,"GRW":1})");
    const auto until = [&](const char* push) {
        double waited = 0;
        for (; bruno.Last(push).empty() && waited < 100; waited += 0.1) Wait(0.1);
        return waited;
    };
    const auto told = [&](const char* push, const char* time) {
        return std::stod(SmallHost::Field(bruno.Last(push), time));
    };
    anna.Game("UPDATE_START_SETUP_C4", "\"SI\":1");
    anna.Game("UPDATE_FINISH_SETUP_C4", R"("SI":1,"Pos":{"x":1,"y":0,"z":0},"Rot":{"x":0,"y":0,"z":0})");
    EXPECT_NEAR(until("SYNC_FINISH_SETUP_C4"), told("SYNC_START_SETUP_C4", "ST"), 0.2);
    EXPECT_NEAR(until("SYNC_ROUND_END"), told("SYNC_FINISH_SETUP_C4", "bombTime"), 0.2);
}

TEST_F(Endings, NobodyLosesAMatchForHisMatesByFalling) {
    Play({&anna, &bruno, &clara}, R"("eMI":0,"RO":{"GK":40,"GT":300,"GRW":2})");
    const auto fallsFor = [&](double seconds) {
        bruno.Heard("");
        for (double i = 0; i < seconds; i += 0.5, Wait(0.5)) anna.Game("UPDATE_SUICIDE");
        return bruno.Last("SYNC_GAME_REPLICATION_INFO");
    };
    const std::string point = fallsFor(1);
    EXPECT_EQ(SmallHost::Field(point, "type") + SmallHost::Field(point, "value1"), "11") << "for the others";
    EXPECT_EQ(SmallHost::Field(fallsFor(200), "value1"), "5");
    EXPECT_LT(bruno.Heard("SYNC_RESPAWN"), 15) << "she waits longer each time";
    Wait(35);
    Kill(bruno, 0);
    Wait(2);
    EXPECT_EQ(bruno.Heard("SYNC_RESPAWN"), 2) << "but not when somebody else has killed her";
}

// Each fall brings new grenades.
TEST_F(Endings, WhoFallsSoonAfterAKillWaitsLonger) {
    Play({&anna, &bruno, &clara}, R"("eMI":0,"RO":{"GK":40,"GT":1000,"GRW":2})");
    const auto waits = [&](double lives) {  // after three lives, all with a kill and a fall
        double waited = 0;
        for (int life = 0; life < 3; ++life) {
            Wait(lives);
            Kill(anna, 8);
            anna.Game("UPDATE_SUICIDE");
            clara.Heard("");
            for (waited = 0; clara.Heard(R"(SYNC_RESPAWN {"charIndex":0,)") == 0 && waited < 100; ++waited)
                Wait(1);
        }
        return waited;
    };
    const double usual = waits(30);
    EXPECT_LT(usual, 10);
    EXPECT_EQ(waits(5), usual * 8) << "her fourth fall in a row";
}

TEST_F(Endings, WhereEachFightsForHimselfTwoAreEnoughWhereverTheyStand) {
    anna.Game("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
    const auto begins = [&](int mode) {
        anna.Game("ANS_CHANGE_WAITING_ROOM_INFO",
                  "\"eMI\":" + std::to_string(mode) + R"(,"RN":1,"MI":63,"RO":{"GK":1,"GT":60,"GRW":1})");
        anna.Game("UPDATE_GAME_START_COUNT", "\"RN\":1");
        return anna.Heard("SYNC_GAME_START_GAME_COUNT") == 1;
    };
    EXPECT_FALSE(begins(2)) << "she is alone";
    bruno.Game("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
    bruno.Game("UPDATE_CHANGE_TEAM", R"("RN":1,"TI":0)");
    for (const int mode : {0, 8, 13}) EXPECT_FALSE(begins(mode)) << mode;
    ASSERT_TRUE(begins(2));
    for (const char* step : {"UPDATE_GAME_START", "UPDATE_ENTER_WORLD", "UPDATE_LOADING_END"})
        for (Person* each : {&anna, &bruno}) each->Game(step, "\"RN\":1");
    Wait(10);
    Kill(bruno, 0);
    EXPECT_EQ(Winner(bruno), 0);
    EXPECT_EQ(Winner(anna), 1);
}

TEST_F(Endings, WhoSharesTheFirstPlaceOfADeathMatchHasNotWon) {
    for (const auto& all : {std::vector{&anna, &bruno}, {&anna, &bruno, &clara}}) {
        Play(all, R"("eMI":2,"RO":{"GK":5,"GT":60,"GRW":1})");
        Kill(anna, 8);
        Wait(15);
        Kill(bruno, 0);
        Wait(60);
        for (Person* each : all) EXPECT_EQ(Winner(*each), -1);
        for (Person* each : all) each->Heard("");
    }
    EXPECT_EQ(Record(anna)[1] + Record(bruno)[1], 0);
    EXPECT_EQ(Record(anna)[2] + Record(bruno)[2], 0);
}

// Clara has sat below Anna in the waiting room.
TEST_F(Endings, WhatOneTellsHisTeamReachesNoEnemy) {
    Line hers("lobbychathub"), claras("lobbychathub");
    anna.Ask(hers, "ANS_LOBBY_CHAT_LOGIN", R"("NN":"Anna")");
    clara.Ask(claras, "ANS_LOBBY_CHAT_LOGIN", R"("NN":"Clara")");
    for (const auto& [mode, areMates] : {std::pair("0", true), {"2", false}}) {
        Play({&anna, &bruno, &clara}, "\"eMI\":" + std::string(mode) + R"(,"RO":{"GK":5,"GT":60,"GRW":1})");
        clara.Heard("");
        claras.pushes.clear();
        anna.Ask(hers, "UPDATE_USER_CHAT", R"("CT":2,"_msg":"I hide behind the crane")");
        anna.Game("UPDATE_RADIO_MESSAGE", R"("voiceType":1,"voiceCategory":3)");
        EXPECT_EQ(claras.pushes.size(), areMates);
        EXPECT_EQ(clara.Heard("SYNC_RADIO_MESSAGE"), areMates);
        Wait(70);
    }
    for (Line* line : {&hers, &claras}) hubs->OnDisconnected(*line);
}

TEST_F(Endings, InEliminationAFoundGunDecides) {
    Play({&anna, &bruno}, R"("eMI":13,"RO":{"GK":5,"GT":60,"GRW":1})");
    Kill(anna, 8);
    EXPECT_EQ(bruno.Last("SYNC_DAMAGE"), "") << "she has only her knife";
    const auto take = [](Person& who, int thing) {
        return SmallHost::Field(
            who.Game("ANS_GET_DROP_ITEM", "\"WS\":0,\"ISCW\":true,\"GUID\":" + std::to_string(thing)), "RS");
    };
    EXPECT_NE(take(anna, 2), "0") << "it lies too far away";
    EXPECT_EQ(take(anna, 1), "0");
    EXPECT_EQ(bruno.Last("SYNC_WEAPON_INFO"),
              R"(SYNC_WEAPON_INFO {"charIndex":0,"weaponIndex":1110000005,"WS":0})");
    EXPECT_NE(take(bruno, 1), "0");
    EXPECT_EQ(take(bruno, 2), "0");
    Kill(anna, 8);
    EXPECT_EQ(SmallHost::Field(bruno.Last("SYNC_DIE"), "ID"), "1110000009") << "his gun, not his knife";
    Wait(10);
    EXPECT_EQ(Winner(bruno), 0);
}

TEST_F(Endings, AGunThatNobodyTakesIsGoneForAllAtOnce) {
    Play({&anna, &bruno}, R"("eMI":0,"RO":{"GK":40,"GT":600,"GRW":1})");
    bruno.Game("UPDATE_SUICIDE");
    const std::string thing = SmallHost::Field(anna.Last("SYNC_DIE"), "GUID");
    Wait(20);
    EXPECT_EQ(anna.Last("SYNC_REMOVE_DROP_ITEM"), "");
    Wait(4);
    EXPECT_EQ(anna.Last("SYNC_REMOVE_DROP_ITEM"), "SYNC_REMOVE_DROP_ITEM {\"GUID\":" + thing + "}");
}

TEST_F(Endings, WhoFallsWithNothingButAKnifeLeavesNothing) {
    Play({&anna, &bruno}, R"("eMI":13,"RO":{"GK":5,"GT":60,"GRW":1})");
    bruno.Game("UPDATE_SUICIDE");
    EXPECT_EQ(SmallHost::Field(anna.Last("SYNC_DIE"), "ID"), "0");
}

// All begin anew with what they have brought; his client hears it a moment later.
TEST_F(Endings, WhatIsDroppedAsARoundBeginsStaysInHisHands) {
    Play({&anna, &bruno}, R"("eMI":8,"RO":{"GK":5,"GT":60,"GRW":3})");
    bruno.Game("UPDATE_SUICIDE");
    Wait(5);
    EXPECT_EQ(bruno.Heard("SYNC_RESPAWN"), 4) << "both rounds";
    anna.Game("UPDATE_DROP_ITEM", R"("SI":0,"NEWSI":1,"CA":10,"MA":20)");
    anna.Game("UPDATE_CHANGE_WEAPON_SLOT", "\"slot\":0");
    EXPECT_EQ(bruno.Last("SYNC_DROP_ITEM"), "");
    EXPECT_EQ(bruno.Last("SYNC_WEAPON_INFO"),
              R"(SYNC_WEAPON_INFO {"charIndex":0,"weaponIndex":1110000005,"WS":0})");
    anna.Game("UPDATE_DROP_ITEM", R"("SI":0,"NEWSI":1,"CA":10,"MA":20)");
    EXPECT_NE(bruno.Last("SYNC_DROP_ITEM"), "");
}

TEST_F(Endings, AnEliminationInWhichNobodyFightsEndsEven) {
    Play({&anna, &bruno}, R"("eMI":13,"RO":{"GK":5,"GT":60,"GRW":2})");
    const auto round = [this] { return SmallHost::Field(clara.Game("ANS_ROOM_LIST"), "PV"); };
    EXPECT_EQ(round(), "1") << "others read it";
    Wait(130);
    EXPECT_EQ(round(), "3");
    EXPECT_EQ(Winner(anna), -100) << "one of both can still win";
    EXPECT_EQ(anna.Heard(R"(SYNC_ROUND_END {"winTeam":-1,)"), 2);
    Wait(80);
    EXPECT_EQ(Winner(anna), -1);
}

TEST_F(Endings, WhoTakesALeaversPlaceTakesNothingThatHeHasDone) {
    const auto shoot = [this](Person& who) {
        Wait(0.2);
        who.Game("UPDATE_FIRE",
                 R"("weaponIndex":1110000005,"bulletList":[{"hitNodeType":1,"hitCharIndex":8}])");
    };
    const auto assists = [](const Person& viewer) {
        return std::ranges::count(viewer.game.pushes,
                                  R"(SYNC_USER_REPLICATION_INFO {"charIndex":1,"type":3,"value":1})");
    };
    Play({&anna, &bruno, &clara}, R"("eMI":0,"RO":{"GK":40,"GT":600,"GRW":1})");
    shoot(clara);
    Kill(anna, 8);
    EXPECT_EQ(assists(anna), 1) << "whoever struck last";
    Wait(15);
    shoot(clara);
    clara.Game("UPDATE_EXIT_WORLD");
    Person dora(*this, "Dora");
    dora.Game("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
    dora.Game("ANS_INTRUSION_START");
    EXPECT_NE(
        dora.Game("ANS_INTRUSION_LOADING_END").find(R"("NN":"Dora","T":0,"TE":0,"CID":1131000014,"CI":1,)"),
        std::string::npos);
    anna.Heard("");
    Kill(anna, 8);
    EXPECT_NE(anna.Last("SYNC_DIE"), "");
    EXPECT_EQ(assists(anna), 0);
}

// In all, there are more than enough kills; but nobody is near the goal.
TEST_F(Endings, WhereEachFightsForHimselfOneCanComeUntilTheBestIsNearTheGoal) {
    Play({&anna, &bruno, &clara}, R"("eMI":2,"RO":{"GK":5,"GT":600,"GRW":1})");
    const auto canCome = [this] {
        Person late(*this, "Late");
        const bool can = SmallHost::Field(late.Game("ANS_JOIN_ROOM", R"("RN":1,"PW":"")"), "RS") == "0";
        if (can) late.Game("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
        return can;
    };
    for (int kills = 1; kills <= 4; ++kills, Wait(15)) {
        EXPECT_TRUE(canCome()) << kills;
        Kill(anna, 1);
        if (kills < 4) Kill(clara, 0);
    }
    EXPECT_FALSE(canCome());
}

TEST_F(Endings, WhoGivesUpOnHisWayBackIsNotWaitedFor) {
    Play({&anna, &bruno}, R"("eMI":0,"RO":{"GK":9,"GT":300,"GRW":1})");
    for (const char* leaves : {"UPDATE_EXIT_WORLD", "UPDATE_LEAVE_WAITING_ROOM"}) {
        hubs->OnDisconnected(bruno.game);
        hubs->OnConnected(bruno.game);
        bruno.Game("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
        EXPECT_EQ(SmallHost::Field(bruno.Game("ANS_INTRUSION_START"), "RS"), "0");
        EXPECT_EQ(Winner(anna), -100) << "he loads";
        bruno.Game(leaves, "\"RN\":1");
        EXPECT_EQ(Winner(anna), 0) << leaves;
        Wait(1);
        anna.Heard("");
        Play({&anna, &bruno}, R"("eMI":0,"RO":{"GK":9,"GT":300,"GRW":1})");
    }
}

// Else two friends could earn more by leaving each other than by playing.
TEST_F(Endings, AVictoryOverWhoHasLeftPaysForWhatWasFought) {
    const auto gain = [this](Person* killer, int victim) {
        Play({&anna, &bruno}, R"("eMI":0,"RO":{"GK":9,"GT":300,"GRW":1})");
        if (killer) Kill(*killer, victim);
        Wait(80);
        bruno.Game("UPDATE_EXIT_WORLD");
        const int gained = std::stoi(SmallHost::Field(anna.Last("SYNC_GAME_END"), "GE"));
        Wait(1);
        anna.Heard("");
        return gained;
    };
    EXPECT_EQ(gain(nullptr, 0), 0);
    const int beaten = gain(&bruno, 0);
    EXPECT_GT(beaten, 0);
    EXPECT_GT(gain(&anna, 8), 2 * beaten);
}

// He has neither killed anybody nor fallen by a shot; who planted it has gone.
TEST_F(Endings, AMatchThatABombHasDecidedWasFought) {
    Play({&anna, &bruno}, R"("eMI":8,"RO":{"GK":2,"GT":120,"GRW":2})");
    anna.Game("UPDATE_START_SETUP_C4", "\"SI\":1");
    Wait(5);
    anna.Game("UPDATE_FINISH_SETUP_C4", R"("SI":1,"Pos":{"x":0,"y":0,"z":0},"Rot":{"x":0,"y":0,"z":0})");
    bruno.Heard("");
    Wait(60);
    const auto place = [&](const std::string& push) {
        return std::ranges::find_if(bruno.game.pushes,
                                    [&](const auto& one) { return one.starts_with(push); });
    };
    for (const char* fallen : {"SYNC_DIE {\"charIndex\":0,", "SYNC_DIE {\"charIndex\":8,"})
        EXPECT_LT(place(fallen), place("SYNC_ROUND_END")) << "both stood there, and their sides still hold";
    anna.Game("UPDATE_EXIT_WORLD");
    const std::string end = bruno.Last("SYNC_GAME_END");
    EXPECT_GT(std::stoi(SmallHost::Field(end, "GE")), 0) << end;
    EXPECT_EQ(SmallHost::Field(end, "D"), "0") << "the round was decided by then";
}

TEST_F(Endings, ACraneStandsForWhoComesLateAsForTheOthers) {
    Play({&anna, &bruno}, R"("eMI":0,"RO":{"GK":9,"GT":300,"GRW":1})");
    const auto moves = [](Person& who, int state) {
        who.Game("UPDATE_USE_OBJECT", "\"ON\":3,\"S\":" + std::to_string(state));
    };
    moves(anna, 1);
    Wait(1.2);
    moves(bruno, 1);  // on his screen it hadn't moved when he pressed
    EXPECT_EQ(anna.Heard("SYNC_USE_OBJECT"), 1);
    EXPECT_EQ(bruno.Heard("SYNC_USE_OBJECT"), 1);
    for (const char* moved : {"[3]", "[]"}) {
        Person late(*this, "Late");
        late.Game("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
        late.Game("ANS_INTRUSION_START");
        EXPECT_NE(late.Game("ANS_INTRUSION_LOADING_END").find(std::string("\"UO\":") + moved),
                  std::string::npos);
        late.Game("UPDATE_EXIT_WORLD");
        Wait(2);
        moves(bruno, 0);
    }
    Wait(5);
    anna.Heard("");
    for (const int state : {1, 0}) moves(bruno, state);  // a bad line held one back
    EXPECT_EQ(anna.Heard("SYNC_USE_OBJECT"), 2);
    for (int i = 0; i < 20; ++i) moves(bruno, 1 - i % 2);
    EXPECT_LT(anna.Heard("SYNC_USE_OBJECT"), 3) << "no honest client does that";
}

// Each match lasts 300 seconds.
TEST_F(Endings, WhoIsntThereAtTheEndHasPlayedAllTheSame) {
    Play({&anna, &bruno, &clara}, R"("eMI":0,"RO":{"GK":9,"GT":300,"GRW":1})");
    Kill(anna, 8);
    Wait(140);
    clara.Game("UPDATE_EXIT_WORLD");
    EXPECT_EQ(Record(clara), (std::vector{0, 0, 1})) << "leaving brings nothing but a defeat";

    Person dora(*this, "Dora");  // takes the free place for the last minutes
    dora.Game("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
    dora.Game("ANS_INTRUSION_START");
    EXPECT_EQ(SmallHost::Field(dora.Game("ANS_INTRUSION_LOADING_END"), "RS"), "0");

    Person emil(*this, "Emil");
    emil.Game("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
    emil.Game("ANS_INTRUSION_START");
    EXPECT_EQ(SmallHost::Field(emil.Game("ANS_INTRUSION_LOADING_END"), "RS"), "0");
    Wait(130);
    hubs->OnDisconnected(bruno.game);  // he closes his game before he has lost
    Wait(40);
    EXPECT_EQ(Winner(anna), 0);
    const auto whole = Record(anna), late = Record(dora), closed = Record(bruno);
    EXPECT_EQ((std::vector{whole[1], whole[2], closed[1], closed[2]}), (std::vector{1, 0, 0, 1}));
    EXPECT_TRUE(late[0] > 0 && late[0] < whole[0] * 2 / 3) << late[0] << " of " << whole[0];
    EXPECT_GT(closed[0], 0);
}

TEST_F(Endings, WhoLeavesAndComesAgainHasPlayedOneMatch) {
    for (const bool wins : {true, false}) {
        const auto before = Record(clara);
        Play({&anna, &bruno, &clara}, R"("eMI":2,"RO":{"GK":9,"GT":300,"GRW":1})");
        for (int visit = 0; visit < 2; ++visit) {
            clara.Game("UPDATE_EXIT_WORLD");
            clara.Game("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
            clara.Game("ANS_INTRUSION_START");
            clara.Game("ANS_INTRUSION_LOADING_END");
            Wait(10);
        }
        Kill(wins ? clara : anna, 8);
        Wait(300);
        const auto after = Record(clara);
        EXPECT_EQ((std::vector{after[1] - before[1], after[2] - before[2]}), (std::vector<int>{wins, !wins}));
    }
}

TEST_F(Endings, WhoGivesUpInTheMomentInWhichItEndsIsPaidOnce) {
    Play({&anna, &bruno, &clara}, R"("eMI":2,"RO":{"GK":1,"GT":300,"GRW":1})");
    hubs->OnDisconnected(bruno.game);
    hubs->OnConnected(bruno.game);
    for (int shot = 0; shot < 9 && Winner(anna) == -100; ++shot) {
        Wait(1);
        anna.Game("UPDATE_FIRE",
                  R"("weaponIndex":1110000005,"bulletList":[{"hitNodeType":1,"hitCharIndex":1}])");
    }
    const auto paid = Record(bruno);
    EXPECT_EQ(paid[2], 1);
    const std::string news = bruno.lobby.pushes.back();
    EXPECT_TRUE(news.starts_with("SYNC_GAME_END")) << news;
    EXPECT_EQ(SmallHost::Field(news, "TE"), std::to_string(paid[0])) << "he sees it";
    EXPECT_EQ(bruno.Last("SYNC_GAME_END"), "") << "he may be in a training, which that would end";
    bruno.Game("UPDATE_EXIT_WORLD");
    EXPECT_EQ(Record(bruno), paid);
}

TEST_F(Endings, WhoLeavesAfterTheLastRoundHasWonItAllTheSame) {
    for (const bool breaks : {false, true}) {
        const auto before = Record(anna), beaten = Record(bruno);
        Play({&anna, &bruno}, R"("eMI":8,"RO":{"GK":5,"GT":60,"GRW":1})");
        Kill(anna, 8);
        EXPECT_EQ(bruno.Heard("SYNC_ROUND_END"), 1);
        if (breaks)
            hubs->OnDisconnected(anna.game), hubs->OnConnected(anna.game);
        else  // nobody waits to see it
            bruno.Game("UPDATE_EXIT_WORLD");
        anna.Game("UPDATE_EXIT_WORLD");
        Wait(10);
        const auto won = Record(anna), lost = Record(bruno);
        EXPECT_GT(won[0], before[0]) << breaks;
        EXPECT_EQ((std::vector{won[1] - before[1], won[2] - before[2]}), (std::vector{1, 0})) << breaks;
        EXPECT_EQ((std::vector{lost[1] - beaten[1], lost[2] - beaten[2]}), (std::vector{0, 1})) << breaks;
        EXPECT_EQ(SmallHost::Field(anna.Game("ANS_ROOM_LIST"), "RC"), "0");
    }
}

TEST_F(Endings, TwoWhoLoseTheirLinesTogetherFindTheirMatchAgain) {
    Play({&anna, &bruno}, R"("eMI":0,"RO":{"GK":9,"GT":300,"GRW":1})");
    for (Person* each : {&anna, &bruno}) {
        hubs->OnDisconnected(each->game);
        hubs->OnConnected(each->game);
        each->Heard("");
    }
    EXPECT_EQ(SmallHost::Field(clara.Game("ANS_ROOM_LIST"), "RC"), "0") << "it is nobody else's";
    EXPECT_NE(SmallHost::Field(clara.Game("ANS_JOIN_ROOM", R"("RN":1,"PW":"")"), "RS"), "0");
    for (Person* each : {&anna, &bruno}) {
        Wait(10);
        EXPECT_EQ(SmallHost::Field(each->Game("ANS_ROOM_LIST"), "RC"), "1");
        each->Game("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
        each->Game("ANS_INTRUSION_START");
        EXPECT_EQ(SmallHost::Field(each->Game("ANS_INTRUSION_LOADING_END"), "RS"), "0");
    }
    EXPECT_EQ(anna.Heard("SYNC_WAIT_OTHER_PLAYER"), 1) << "she reads why nothing happens";
    Wait(10);
    EXPECT_EQ(anna.Heard("SYNC_ROUND_START {}"), 1);

    for (Person* each : {&anna, &bruno}) hubs->OnDisconnected(each->game);
    Wait(200);
    for (Person* each : {&anna, &bruno}) hubs->OnConnected(each->game);
    EXPECT_EQ(SmallHost::Field(anna.Game("ANS_ROOM_LIST"), "RC"), "0") << "nobody came back";
}

// With the bomb, if nobody else could have it.
TEST_F(Endings, WhoIsBackBeforeARoundPlaysIt) {
    Play({&anna, &bruno}, R"("eMI":8,"RO":{"GK":5,"GT":60,"GRW":3})");
    hubs->OnDisconnected(anna.game);
    hubs->OnConnected(anna.game);
    bruno.Heard("");
    Wait(7);
    for (const char* step : {"ANS_JOIN_ROOM", "ANS_INTRUSION_START", "ANS_INTRUSION_LOADING_END"})
        EXPECT_EQ(SmallHost::Field(anna.Game(step, R"("RN":1,"PW":"")"), "RS"), "0") << step;
    Wait(10);
    EXPECT_EQ(SmallHost::Field(bruno.Last("SYNC_GET_DROP_C4"), "CI"), "0");
    EXPECT_EQ(bruno.Heard("SYNC_ROUND_END"), 0) << "she has lost only the one that she left";
}

TEST_F(Endings, AFullRoomHasAPlaceForWhoIsAwaitedAndForWatchers) {
    std::vector<std::unique_ptr<Person>> others;
    std::vector<Person*> all{&anna, &bruno, &clara};
    for (const char* name : {"Dora", "Emil", "Frida", "Gustav", "Hanna", "Igor", "Jana"})
        all.push_back(others.emplace_back(std::make_unique<Person>(*this, name)).get());
    Person late(*this, "Late");
    const auto comes = [](Person& who) {
        const std::string room = who.Game("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
        const std::size_t his = room.find("\"UKey\":\"" + who.key);
        return his == room.npos ? "refused" : room.substr(room.rfind("\"TI\":", his), 6);
    };
    anna.Game("ANS_MAKE_ROOM", R"("PW":"","AO":1)");
    for (std::size_t i = 1; i < all.size(); ++i) comes(*all[i]);
    EXPECT_EQ(comes(late), "\"TI\":2");
    late.Game("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
    for (Person* each : all) each->Game("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");

    Play(all, R"("eMI":0,"RO":{"GK":9,"GT":300,"GRW":1})");
    hubs->OnDisconnected(bruno.game);
    hubs->OnConnected(bruno.game);
    EXPECT_EQ(comes(late), "refused") << "nobody may watch this one";
    EXPECT_EQ(comes(bruno), "\"TI\":1");

    hubs->OnDisconnected(bruno.game);
    hubs->OnConnected(bruno.game);
    Wait(70);
    EXPECT_EQ(comes(late), "\"TI\":1") << "nobody waits for him any longer";
    EXPECT_EQ(bruno.Game("ANS_ROOM_LIST").find("\"GST\":1"), std::string::npos);
    EXPECT_EQ(comes(bruno), "refused");
    clara.Game("UPDATE_EXIT_WORLD");
    EXPECT_NE(bruno.Game("ANS_ROOM_LIST").find("\"GST\":1"), std::string::npos);
    EXPECT_EQ(comes(bruno), "\"TI\":0") << "there is a place on the other side";
    bruno.Game("ANS_INTRUSION_START");
    EXPECT_NE(
        bruno.Game("ANS_INTRUSION_LOADING_END").find(R"("NN":"Bruno","T":0,"TE":0,"CID":1131000014,"CI":1,)"),
        std::string::npos);

    hubs->OnDisconnected(bruno.game);
    hubs->OnConnected(bruno.game);
    Wait(70);
    EXPECT_EQ(comes(clara), "\"TI\":0");
    bruno.Game("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
    bruno.Game("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":2");
    clara.Game("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
    EXPECT_EQ(bruno.Game("ANS_ROOM_LIST").find("\"GST\":1"), std::string::npos) << "he has gone elsewhere";
    EXPECT_EQ(comes(bruno), "\"TI\":0") << "like anybody who comes late";
}

// Though nobody else may come late there.
TEST_F(Endings, WhoIsBackAfterTheLastRoundReadsThatTheMatchEnds) {
    Person dora(*this, "Dora");
    Play({&anna, &bruno, &clara, &dora}, R"("eMI":13,"RO":{"GK":5,"GT":60,"GRW":1})");
    hubs->OnDisconnected(bruno.game);
    hubs->OnConnected(bruno.game);
    EXPECT_EQ(SmallHost::Field(bruno.Game("ANS_JOIN_ROOM", R"("RN":1,"PW":"")"), "RS"), "0");
    dora.Game("UPDATE_SUICIDE");
    EXPECT_EQ(anna.Heard("SYNC_ROUND_END"), 1);
    EXPECT_EQ(SmallHost::Field(bruno.Game("ANS_INTRUSION_START"), "RS"), "2049");
}

TEST_F(Endings, WhoSitsDownElsewhereIsNotWaitedFor) {
    Play({&anna, &bruno}, R"("eMI":0,"RO":{"GK":9,"GT":300,"GRW":1})");
    hubs->OnDisconnected(bruno.game);
    hubs->OnConnected(bruno.game);
    EXPECT_EQ(Winner(anna), -100);
    bruno.Game("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
    EXPECT_EQ(Winner(anna), 0);
}

TEST_F(Endings, WhoseGameClosesWhileAMatchLoadsWaitsInItsRoom) {
    anna.Game("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
    bruno.Game("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
    anna.Game("UPDATE_GAME_START_COUNT", "\"RN\":1");
    for (Person* each : {&anna, &bruno}) each->Game("UPDATE_GAME_START", "\"RN\":1");
    hubs->OnDisconnected(bruno.game);
    hubs->OnConnected(bruno.game);
    const auto result = [](const std::string& answer) { return SmallHost::Field(answer, "RS"); };
    EXPECT_NE(result(clara.Game("ANS_JOIN_ROOM", R"("RN":1,"PW":"")")), "0") << "she has no place there";
    EXPECT_EQ(result(bruno.Game("ANS_JOIN_ROOM", R"("RN":1,"PW":"")")), "0");
    EXPECT_NE(result(bruno.Game("ANS_INTRUSION_START")), "0") << "it still loads";
    anna.Game("UPDATE_LOADING_END");
    EXPECT_EQ(result(bruno.Game("ANS_INTRUSION_START")), "0");
    EXPECT_EQ(result(bruno.Game("ANS_INTRUSION_LOADING_END")), "0");
}

// Also for the owner of the room and who only watches. Who has just lost his line comes back to it.
TEST_F(Endings, AGameThatEndsWithoutAWordDuringTheCountIsNotWaitedFor) {
    const struct {
        const char* rules;
        const char* begins;
        Person* gone;
        bool returns;
    } cases[] = {{R"("eMI":0,"MI":63)", "SYNC_ROUND_START_READY", &bruno, true},
                 {R"("eMI":0,"MI":63)", "SYNC_ROUND_START_READY", &anna, false},
                 {R"("eMI":0,"MI":63)", "SYNC_ROUND_START_READY", &clara, false},
                 {R"("eMI":14,"MI":75)", "SYNC_STAGE_START_READY", &anna, false}};
    for (const auto& [rules, begins, gone, returns] : cases) {
        SCOPED_TRACE(gone->name + " " + rules);
        anna.Game("ANS_MAKE_ROOM", R"("PW":"","AO":1)");
        for (Person* each : {&bruno, &clara}) each->Game("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
        anna.Game("ANS_CHANGE_WAITING_ROOM_INFO",
                  std::string("\"RN\":1,") + rules + R"(,"RO":{"GK":9,"GT":60,"GRW":1})");
        clara.Game("UPDATE_CHANGE_TEAM", R"("RN":1,"TI":2)");
        anna.Game("UPDATE_GAME_START_COUNT", "\"RN\":1");
        gone->game.brokenAt = timers->Now();
        Person& waits = gone == &bruno ? anna : bruno;
        for (const char* step : {"UPDATE_GAME_START", "UPDATE_LOADING_END"}) {
            for (Person* each : {&anna, &bruno, &clara})
                if (each != gone) each->Game(step, "\"RN\":1");
            Wait(3.5);
        }
        EXPECT_EQ(waits.Heard(begins), 0);
        if (returns) gone->game.brokenAt.reset();
        Wait(2);
        EXPECT_EQ(waits.Heard(begins), !returns);
        gone->game.brokenAt.reset();
        gone->Game("UPDATE_LOADING_END");
        EXPECT_EQ(waits.Heard(begins), returns);
        EXPECT_EQ(gone->Heard("SYNC_FORCED_EXIT_WORLD"), !returns);
        gone->Game("UPDATE_ENTER_WORLD");
        EXPECT_EQ(gone->Heard("SYNC_FORCED_EXIT_WORLD"), !returns) << "his client may not have listened";
        EXPECT_EQ(SmallHost::Field(gone->Game("ANS_LOGIN", "\"roomID\":1"), "loginResult"),
                  returns ? "true" : "false");
        Wait(10);
        for (const char* step : {"ANS_INTRUSION_START", "ANS_INTRUSION_LOADING_END"})
            if (!returns) EXPECT_EQ(SmallHost::Field(gone->Game(step), "RS"), "0") << "he comes late";
        for (Person* each : {&anna, &bruno, &clara}) each->Game("UPDATE_EXIT_WORLD");
        Wait(1);
    }
}

TEST_F(Endings, WhoHasNeverComeInHasNotLostAndMayStillCome) {
    for (const bool signsIn : {false, true}) {
        anna.Game("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
        bruno.Game("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
        anna.Game("UPDATE_GAME_START_COUNT", "\"RN\":1");
        for (Person* each : {&anna, &bruno}) each->Game("UPDATE_GAME_START", "\"RN\":1");
        bruno.game.brokenAt = timers->Now();
        anna.Game("UPDATE_LOADING_END");
        Wait(30);
        if (signsIn) hubs->OnDisconnected(bruno.game), hubs->OnConnected(bruno.game);
        EXPECT_EQ(SmallHost::Field(bruno.Game("ANS_ROOM_LIST"), "GST"), "1") << "his place is kept";
        EXPECT_EQ(Winner(anna), -100);
        bruno.Game(signsIn ? "UPDATE_EXIT_WORLD" : "UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
        EXPECT_EQ(Winner(anna), 0);
        EXPECT_EQ(Record(bruno), (std::vector{0, 0, 0}));
        Wait(1);
        anna.Heard("");
    }
}

TEST_F(Endings, WhoIsLetInJustBeforeTheLastMinuteStaysIn) {
    const auto ask = [](Person& who, const char* what) {
        return SmallHost::Field(who.Game(what, R"("RN":1,"PW":"")"), "RS");
    };
    Person dora(*this, "Dora"), emil(*this, "Emil");
    Play({&anna, &bruno}, R"("eMI":0,"RO":{"GK":9,"GT":300,"GRW":1})");
    Wait(230);
    for (Person* late : {&clara, &dora}) EXPECT_EQ(ask(*late, "ANS_JOIN_ROOM"), "0");
    Wait(15);
    EXPECT_EQ(ask(emil, "ANS_JOIN_ROOM"), "2049");
    EXPECT_EQ(ask(clara, "ANS_INTRUSION_START"), "0");
    Wait(25);
    EXPECT_EQ(ask(clara, "ANS_INTRUSION_LOADING_END"), "0");
    EXPECT_EQ(ask(dora, "ANS_INTRUSION_START"), "2049") << "she has only sat there";
}

// The numbers that players see of each other fit together.
TEST_F(Endings, WhatDoesNotCountStandsNowhere) {
    const auto play = [&](const char* rules, double seconds) {
        Play({&anna, &bruno}, rules);
        Kill(anna, 8);
        Wait(seconds);
        bruno.Game("UPDATE_EXIT_WORLD");
        Wait(1);
        const std::string profile = anna.Ask(anna.lobby, "ANS_USER_PROFILE");
        return profile.substr(profile.find(',', profile.find("\"userbaselog\"")));  // without her experience
    };
    const std::string before = play(R"("eMI":0,"RO":{"GK":9,"GT":300,"GRW":1})", 60);
    EXPECT_EQ(before.find_first_of("123456789"), before.npos) << "he has left too soon: " << before;
    const std::string after = play(R"("eMI":0,"RO":{"GK":9,"GT":300,"GRW":1})", 130);
    EXPECT_TRUE(after.starts_with(",1,0,1,0,")) << after;
}

TEST_F(Endings, WhatIsSaidBeforeAnAnnouncedClosingLeavesItsTime) {
    Play({&anna, &bruno}, R"("eMI":0,"RO":{"GK":9,"GT":60,"GRW":1})");
    hubs->Announcer().CloseIn(600);
    Wait(10);
    bruno.Game("UPDATE_EXIT_WORLD");
    Wait(10);
    std::vector<int> left;
    for (const std::string& push : anna.lobby.pushes)
        if (push.starts_with(R"(SYNC_NOTICE {"NID":0,"NT":1,)"))
            left.push_back(std::stoi(SmallHost::Field(push, "ClosingRemain")));
    EXPECT_EQ(left, (std::vector{600, 591})) << "that they close, and that this match counts for nothing";
}

TEST_F(Endings, AMatchEndsThoughNobodysRewardCanBeWritten) {
    Play({&anna, &bruno}, R"("eMI":0,"RO":{"GK":9,"GT":60,"GRW":1})");
    std::vector<std::string> complaints;
    log = [&](const std::string& line) { complaints.push_back(line); };
    {
        const FullDisk disk;
        Wait(60);
    }
    EXPECT_EQ(complaints.size(), 2u);
    for (Person* each : {&anna, &bruno}) {
        EXPECT_EQ(Winner(*each), -1);
        EXPECT_EQ(Record(*each), (std::vector{0, 0, 0}));
        EXPECT_EQ(std::ranges::count_if(each->lobby.pushes,
                                        [](const auto& push) { return push.starts_with("SYNC_NOTICE"); }),
                  1);
    }
    EXPECT_EQ(SmallHost::Field(anna.Game("ANS_ROOM_LIST"), "RC"), "0");
}

}  // namespace
