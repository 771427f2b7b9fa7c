// Matches from the loading screen to the result. The host's clock runs fast here.
#include "client/net/protocol/action_protocol.h"
#include "client/net/protocol/bomb_protocol.h"
#include "client/net/protocol/game_protocol.h"
#include "client/net/protocol/joining_protocol.h"
#include "client/net/protocol/lobby_protocol.h"
#include "client/net/protocol/raid_protocol.h"
#include "client/net/protocol/room_protocol.h"
#include "client/net/protocol/round_protocol.h"
#include "client/player/game_player.h"
#include "engine/core/date.h"
#include "tests/host/test_host.h"

namespace {

struct Matches : TestHost {
    std::unique_ptr<GameClient> anna, bruno;

    Matches() {
        engine::Date::SetFixedTime(engine::Date::FromParts(2026, 3, 4, 12));  // a week that brings more gold
        Start({.callsPerSecond = 1e6, .timeScale = 20});
        anna = std::make_unique<GameClient>(port, "Anna");
        bruno = std::make_unique<GameClient>(port, "Bruno");
    }
    ~Matches() override { engine::Date::SetFixedTime({}); }
    std::vector<GameClient*> Both() const { return {anna.get(), bruno.get()}; }

    // Up to the first round, whose pushes are still to be read.
    void Begin(const std::string& rules, GameClient* third = nullptr, int hisTeam = 0) {
        std::vector<GameClient*> all = Both();
        if (third) all.push_back(third);
        anna->CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
        for (GameClient* each : all)
            if (each != anna.get()) each->CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
        EXPECT_EQ(anna->CallGame("ANS_CHANGE_WAITING_ROOM_INFO", "\"RN\":1,\"MI\":63," + rules),
                  R"({"RS":0})");
        if (third) third->SendToGame("UPDATE_CHANGE_TEAM", "\"RN\":1,\"TI\":" + std::to_string(hisTeam));
        if (third) third->CallGame("ANS_ROOM_LIST");  // that has arrived
        anna->SendToGame("UPDATE_GAME_START_COUNT", "\"RN\":1");
        for (GameClient* each : all) ReadUntil(*each, "SYNC_GAME_START_GAME_COUNT");
        for (GameClient* each : all) each->SendToGame("UPDATE_GAME_START", "\"RN\":1");
        for (GameClient* each : all) {
            ReadUntil(*each, "SYNC_GAME_START ");
            each->SendToGame("UPDATE_ENTER_WORLD", "\"x\":0");
        }
    }
    static std::string ReadUntil(GameClient& who, const std::string& push) {
        for (;;)
            if (const std::string next = who.game->ReadPush(); next.starts_with(push)) return next;
    }
    static std::string Next(GameClient& who) {  // but for the clock, which ticks all the time
        for (;;)
            if (const std::string next = who.game->ReadPush(); !next.starts_with("SYNC_ROUND_TIME"))
                return next;
    }
    static void Shoot(GameClient& who, int victim, int node = 1) {
        who.SendToGame(
            "UPDATE_FIRE",
            R"("UID":0,"weaponIndex":1110000005,"shotCount":1,"bulletList":[{"shotDir":{"x":1,"y":0,"z":0},"hitCharIndex":)" +
                std::to_string(victim) + ",\"hitNodeType\":" + std::to_string(node) + "}]");
    }
};

TEST_F(Matches, TheFirstTeamToReachTheGoalWins) {
    Begin(R"("eMI":0,"RO":{"GK":2,"GT":300,"GRW":2})");
    // Everybody hears of everybody, himself included.
    EXPECT_EQ(Next(*anna), "SYNC_ENTER_WORLD {\"RUI\":[\"" + anna->userKey + "\",\"p2\"]}");
    EXPECT_EQ(Next(*anna), R"(SYNC_ENTER_MY_INFO {"charIndex":0,"team":0,"nickName":"Anna"})");
    for (const auto& [index, name] : {std::pair(0, "Anna"), {8, "Bruno"}}) {
        const std::string in = Next(*anna);
        EXPECT_EQ(in.substr(0, 14) + FindJsonValue(in, "charIndex") + FindJsonValue(in, "nickName"),
                  "SYNC_PLAYER_IN" + std::to_string(index) + name);
        EXPECT_NE(
            in.find(
                R"("equipWeaponInfos":[{"ES":0,"WID":1110000005,"CMA":90,"MG":30},{"ES":1,"WID":1110000011,"CMA":85,"MG":35},)"),
            in.npos)
            << in;
    }
    anna->SendToGame("UPDATE_LOADING_END", "\"UT\":0");
    EXPECT_EQ(Next(*anna), "SYNC_WAIT_OTHER_PLAYER {}");
    bruno->SendToGame("UPDATE_LOADING_END", "\"UT\":0");
    EXPECT_EQ(
        Next(*anna),
        R"(SYNC_GAME_REPLICATION_INFO_ALL {"blScore":0,"grScore":0,"goalKill":2,"goalTime":300,"goalRoundWin":2})");
    EXPECT_EQ(
        Next(*anna),
        R"(SYNC_RESPAWN {"charIndex":0,"vPos":{"x":-5,"y":0,"z":0},"rot":{"x":0,"y":0,"z":0,"w":1},"superModeTime":3})");
    EXPECT_EQ(FindJsonValue(Next(*anna), "charIndex"), "8");
    EXPECT_EQ(
        Next(*anna),
        R"(SYNC_ROUND_START_READY {"waitingTime":5,"goalKill":2,"goalTime":300,"goalRoundWin":2,"HBCI":-1})");
    EXPECT_EQ(Next(*anna), "SYNC_ROUND_START {}");

    for (int kill = 1; kill <= 2; ++kill) {
        ReadUntil(*anna, kill == 1 ? "SYNC_ROUND_TIME" : "SYNC_RESPAWN");
        std::this_thread::sleep_for(std::chrono::milliseconds(3000 / 20 + 50));  // nobody is hurt at first
        for (int shot = 1; shot <= 5; ++shot) {
            std::this_thread::sleep_for(std::chrono::milliseconds(25));  // no faster than the weapon
            Shoot(*anna, 8, 0);
            EXPECT_TRUE(ReadUntil(*bruno, "SYNC_FIRE")
                            .starts_with(R"(SYNC_FIRE {"charIndex":0,"weaponIndex":1110000005,)"));
            EXPECT_EQ(ReadUntil(*anna, "SYNC_DAMAGE"),
                      "SYNC_DAMAGE {\"victimCharIndex\":8,\"attackerIndex\":0,\"damage\":" +
                          std::to_string(shot < 5 ? 24 : 4) + ",\"hitNodeType\":0,\"health\":" +
                          std::to_string(shot < 5 ? 100 - 24 * shot : 0) + ",\"WID\":1110000005,\"AC\":0}");
        }
        const std::string died = Next(*anna);
        EXPECT_EQ(FindJsonValue(died, "killerIndex") + FindJsonValue(died, "hitNode"), "00")
            << "by her, and into the head";
        EXPECT_EQ(Next(*anna), "SYNC_USER_REPLICATION_INFO {\"charIndex\":0,\"type\":1,\"value\":" +
                                   std::to_string(kill) + "}");
        ReadUntil(*anna, "SYNC_GAME_REPLICATION_INFO {\"type\":0,\"value1\":" + std::to_string(kill));
    }
    const std::string end = Next(*anna);
    EXPECT_TRUE(end.starts_with(R"(SYNC_GAME_END {"winTeam":0,"teamAScore":2,"teamBScore":0)")) << end;
    const std::string hers = end.substr(std::min(end.find("\"ukey\":\"" + anna->userKey), end.size()));
    const int gained = std::stoi(FindJsonValue(hers, "GE")), gold = std::stoi(FindJsonValue(hers, "GG"));
    EXPECT_TRUE(gained >= 50 && gold >= 50) << "for the victory and the kills: " << hers;
    EXPECT_EQ(FindJsonValue(hers, "TE"), std::to_string(gained));
    EXPECT_EQ(FindJsonValue(hers, "TG"), std::to_string(5000 + gold));
    EXPECT_EQ(end.find(bruno->userKey), end.npos);
    while (FindJsonValue(anna->CallGame("ANS_ROOM_LIST"), "RC") != "0") {
    }
    const std::string profile = anna->CallLobby("ANS_USER_PROFILE");
    EXPECT_NE(profile.find("\"userbaselog\":[" + std::to_string(gained) + ",1,0,2,0,0,2,"), profile.npos)
        << profile;
    EXPECT_NE(profile.find("\"userweaponlog\":[10,10,0,"), profile.npos) << profile;
    EXPECT_EQ(TakeLog(), std::vector<std::string>());
}

TEST_F(Matches, NobodyComesBackBesideAnEnemy) {
    Begin(R"("eMI":2,"RO":{"GK":2,"GT":300,"GRW":2})");
    for (GameClient* each : Both()) each->SendToGame("UPDATE_LOADING_END", "\"UT\":0");
    const std::string first = ReadUntil(*anna, "SYNC_RESPAWN"), second = ReadUntil(*anna, "SYNC_RESPAWN");
    EXPECT_NE(first.find(R"("vPos":{"x":0,)"), first.npos) << first;
    EXPECT_NE(second.find(R"("vPos":{"x":60,)"), second.npos) << second;
}

// In the waiting room all three sat on some side; that means nothing here.
TEST_F(Matches, WhoFightsForHimselfWinsAlone) {
    GameClient clara(port, "Clara");
    Begin(R"("eMI":2,"RO":{"GK":1,"GT":1000,"GRW":2})", &clara);
    for (GameClient* each : {anna.get(), bruno.get(), &clara})
        each->SendToGame("UPDATE_LOADING_END", "\"UT\":0");
    ReadUntil(*anna, "SYNC_ROUND_TIME");
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    bruno->SendToGame("UPDATE_EXIT_WORLD", "\"x\":0");  // the only one of his side
    ReadUntil(*anna, "SYNC_PLAYER_OUT");
    for (int shot = 0; shot < 5; ++shot) Shoot(*anna, 1);
    const std::string won = ReadUntil(*anna, "SYNC_GAME_END"), lost = ReadUntil(clara, "SYNC_GAME_END");
    EXPECT_EQ(FindJsonValue(won, "winTeam") + FindJsonValue(lost, "winTeam"), "01");
    const auto gain = [&](const std::string& name) {
        return std::stoi(FindJsonValue(won.substr(won.find("\"nn\":\"" + name)), "GE"));
    };
    EXPECT_GT(gain("Anna"), gain("Clara"));
}

TEST_F(Matches, ABombDecidesARound) {
    Begin(R"("eMI":8,"RO":{"GK":1,"GT":120,"GRW":1})");
    for (GameClient* each : Both()) each->SendToGame("UPDATE_LOADING_END", "\"UT\":0");
    EXPECT_EQ(FindJsonValue(ReadUntil(*bruno, "SYNC_ROUND_START_READY"), "HBCI"), "0");
    ReadUntil(*anna, "SYNC_ROUND_TIME");
    const std::string site = R"("SI":1,"Pos":{"x":1,"y":0,"z":0},"Rot":{"x":0,"y":0,"z":0})";
    bruno->SendToGame("UPDATE_FINISH_SETUP_C4", site);  // he has none
    anna->SendToGame("UPDATE_FINISH_SETUP_C4", site);   // she hasn't begun
    anna->SendToGame("UPDATE_START_SETUP_C4", "\"SI\":1");
    anna->SendToGame("UPDATE_CANCEL_SETUP_C4", "\"SI\":1");
    anna->SendToGame("UPDATE_FINISH_SETUP_C4", site);
    anna->SendToGame("UPDATE_START_SETUP_C4", "\"SI\":1");
    anna->SendToGame("UPDATE_FINISH_SETUP_C4", site);  // the line has held the first one back
    anna->CallGame("ANS_ROOM_LIST");
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    anna->SendToGame("UPDATE_START_SETUP_C4", "\"SI\":1");  // she hears nothing, and tries again
    EXPECT_EQ(FindJsonValue(ReadUntil(*bruno, "SYNC_FINISH_SETUP_C4"), "CI"), "0");
    bruno->SendToGame("UPDATE_START_DEFUSE_C4", "\"SI\":1");
    bruno->SendToGame("UPDATE_FINISH_DEFUSE_C4", "\"SI\":1");  // much too fast
    bruno->SendToGame("UPDATE_CANCEL_DEFUSE_C4", "\"SI\":1");
    ReadUntil(*bruno, "SYNC_DIE");  // whoever stands there
    EXPECT_EQ(ReadUntil(*bruno, "SYNC_ROUND_END"),
              R"(SYNC_ROUND_END {"winTeam":0,"EndType":1,"teamAScore":1,"teamBScore":0,"ATS":0})");
    const std::string end = ReadUntil(*bruno, "SYNC_GAME_END");
    EXPECT_EQ(FindJsonValue(end, "winTeam"), "0");
    EXPECT_EQ(FindJsonValue(end.substr(end.find("\"nn\":\"Anna\"")), "S"), "300") << "for the bomb";
}

TEST_F(Matches, WhoHelpsWithTheBombTakesNobodysWork) {
    GameClient clara(port, "Clara");
    Begin(R"("eMI":8,"RO":{"GK":1,"GT":120,"GRW":1})", &clara, 1);
    for (GameClient* each : {anna.get(), bruno.get(), &clara})
        each->SendToGame("UPDATE_LOADING_END", "\"UT\":0");
    ReadUntil(*anna, "SYNC_ROUND_TIME");
    anna->SendToGame("UPDATE_START_SETUP_C4", "\"SI\":1");
    anna->SendToGame("UPDATE_FINISH_SETUP_C4",
                     R"("SI":1,"Pos":{"x":1,"y":0,"z":0},"Rot":{"x":0,"y":0,"z":0})");
    ReadUntil(*bruno, "SYNC_FINISH_SETUP_C4");
    bruno->SendToGame("UPDATE_START_DEFUSE_C4", "\"SI\":1");
    std::this_thread::sleep_for(std::chrono::milliseconds(150));  // three seconds here
    clara.SendToGame("UPDATE_START_DEFUSE_C4", "\"SI\":1");
    clara.SendToGame("UPDATE_CANCEL_DEFUSE_C4", "\"SI\":1");
    ReadUntil(*anna, "SYNC_CANCEL_DEFUSE_C4");
    bruno->SendToGame("UPDATE_FINISH_DEFUSE_C4", "\"SI\":1");
    EXPECT_EQ(FindJsonValue(ReadUntil(*anna, "SYNC_FINISH_DEFUSE_C4"), "CI"), "8");
}

// The sites are near where the defenders begin: teams change sides with their roles.
TEST_F(Matches, AttackersBeginWhereAttackersDo) {
    Begin(R"("eMI":8,"RO":{"GK":1,"GT":120,"GRW":2,"TC":true})");
    for (GameClient* each : Both()) each->SendToGame("UPDATE_LOADING_END", "\"UT\":0");
    for (const int round : {1, 2}) {
        for (int i = 0; i < 2; ++i) {
            const std::string back = ReadUntil(*anna, "SYNC_RESPAWN");
            const bool attacks = (FindJsonValue(back, "charIndex") == "0") == (round == 1);
            EXPECT_EQ(back.find("\"vPos\":{\"x\":5,") == back.npos, attacks) << round << ": " << back;
        }
        ReadUntil(*anna, "SYNC_ROUND_TIME");
        if (round == 2) break;
        anna->SendToGame("UPDATE_START_SETUP_C4", "\"SI\":2");
        anna->SendToGame("UPDATE_FINISH_SETUP_C4",
                         R"("SI":2,"Pos":{"x":1,"y":0,"z":0},"Rot":{"x":0,"y":0,"z":0})");
        ReadUntil(*anna, "SYNC_FINISH_SETUP_C4");
        GameClient clara(port, "Clara");
        EXPECT_EQ(FindJsonValue(clara.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")"), "S"), "2");
        clara.CallGame("ANS_INTRUSION_START");
        clara.CallGame("ANS_INTRUSION_LOADING_END");
        EXPECT_EQ(FindJsonValue(ReadUntil(clara, "SYNC_BLASTING_MODE_STATE_INFO"), "BS"), "2");
        clara.SendToGame("UPDATE_EXIT_WORLD", "\"x\":0");
    }
}

TEST_F(Matches, SomebodyComesLate) {
    Begin(R"("eMI":0,"RO":{"GK":20,"GT":1000,"GRW":2})");
    GameClient clara(port, "Clara");
    EXPECT_EQ(FindJsonValue(clara.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")"), "RS"), "2050")
        << "it still loads";
    for (GameClient* each : Both()) each->SendToGame("UPDATE_LOADING_END", "\"UT\":0");
    ReadUntil(*anna, "SYNC_ROUND_TIME");
    EXPECT_EQ(FindJsonValue(clara.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")"), "S"), "2");
    const std::string loads = clara.CallGame("ANS_INTRUSION_START");
    EXPECT_NE(loads.find("{\"UKey\":\"" + clara.userKey + "\",\"CID\":1131000014,\"BID\":[1110000005,"),
              loads.npos)
        << loads;
    const std::string in = clara.CallGame("ANS_INTRUSION_LOADING_END");
    EXPECT_NE(
        in.find("{\"UKey\":\"" + clara.userKey + R"(","NN":"Clara","T":0,"TE":0,"CID":1131000014,"CI":1,)"),
        in.npos)
        << in;
    EXPECT_NE(ReadUntil(*bruno, "SYNC_INTRUSION_START_PLAYER_INFO").find(R"("NN":"Clara")"), in.npos);
    const std::string comes = ReadUntil(clara, "SYNC_RESPAWN");
    EXPECT_EQ(FindJsonValue(comes, "charIndex"), "1");
    EXPECT_NE(comes.find(R"("vPos":{"x":0,)"), comes.npos) << "beside her friend, not in him: " << comes;
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    Shoot(*bruno, 1);
    EXPECT_EQ(FindJsonValue(ReadUntil(clara, "SYNC_DAMAGE"), "victimCharIndex"), "1");

    GameClient dora(port, "Dora");
    dora.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
    dora.SendToGame("UPDATE_CHANGE_TEAM", R"("RN":1,"TI":0)");
    dora.CallGame("ANS_INTRUSION_START");
    const std::string chosen = dora.CallGame("ANS_INTRUSION_LOADING_END");
    EXPECT_NE(chosen.find(R"("NN":"Dora","T":0,)"), chosen.npos) << "not with Bruno, who is alone";
}

TEST_F(Matches, WhoWaitsInTheRoomHearsWhenItHasGone) {
    Begin(R"("eMI":0,"RO":{"GK":20,"GT":1000,"GRW":2})");
    for (GameClient* each : Both()) each->SendToGame("UPDATE_LOADING_END", "\"UT\":0");
    ReadUntil(*anna, "SYNC_ROUND_TIME");
    GameClient clara(port, "Clara");
    EXPECT_EQ(FindJsonValue(clara.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")"), "S"), "2");
    anna->SendToGame("UPDATE_EXIT_WORLD", "\"x\":0");
    EXPECT_EQ(ReadUntil(clara, "SYNC_FORCED_EXIT"), R"(SYNC_FORCED_EXIT_WAITING_ROOM {"RN":1,"RLT":2})");
    EXPECT_EQ(FindJsonValue(clara.CallGame("ANS_ROOM_LIST"), "RC"), "0");
}

TEST_F(Matches, OneClassOfWeaponsIsLentToThoseWithout) {
    Begin(R"("eMI":0,"RO":{"GK":20,"GT":300,"GRW":2,"SPW":true,"SPWT":4})");
    const std::string in = ReadUntil(*anna, "SYNC_PLAYER_IN");
    EXPECT_NE(
        in.find(
            R"("equipWeaponInfos":[{"ES":0,"WID":1110000009,"CMA":90,"MG":30},{"ES":3,"WID":1110000007,)"),
        in.npos)
        << in;
}

TEST_F(Matches, ARocketIsSeenByAllAndHurtsWhoeverIsNearItOnce) {
    Begin(R"("eMI":0,"RO":{"GK":20,"GT":1000,"GRW":2,"SPW":true,"SPWT":8})");
    for (GameClient* each : Both()) each->SendToGame("UPDATE_LOADING_END", "\"UT\":0");
    ReadUntil(*anna, "SYNC_ROUND_TIME");
    std::this_thread::sleep_for(std::chrono::milliseconds(300));  // until nobody is safe any more
    const std::string explodes = R"("WI":1110000215,"EP":{"x":5,"y":0,"z":0},"CIL":[8,8])";
    anna->SendToGame("UPDATE_EXPLOSION_LAUNCHER", explodes);  // of nothing
    anna->SendToGame("UPDATE_FIRE_LAUNCHER",
                     R"("WI":1110000215,"SP":{"x":-5,"y":3,"z":0},"DP":{"x":5,"y":0,"z":0})");
    for (int i = 0; i < 2; ++i) anna->SendToGame("UPDATE_EXPLOSION_LAUNCHER", explodes);
    EXPECT_EQ(FindJsonValue(ReadUntil(*bruno, "SYNC_FIRE_LAUNCHER"), "WI"), "1110000215");
    const std::string damage = ReadUntil(*bruno, "SYNC_DAMAGE");
    EXPECT_EQ(FindJsonValue(damage, "health"),
              std::to_string(100 - std::stoi(FindJsonValue(damage, "damage"))));
    anna->SendToGame("UPDATE_FIRE_LAUNCHER",  // the other way
                     R"("WI":1110000215,"SP":{"x":-5,"y":3,"z":0},"DP":{"x":-50,"y":3,"z":0})");
    anna->SendToGame("UPDATE_EXPLOSION_LAUNCHER", explodes);
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    anna->SendToGame("UPDATE_PLAYER_POS_STATE", "\"state\":1");
    for (std::string push; !push.starts_with("SYNC_PLAYER_POS_STATE"); push = Next(*bruno))
        EXPECT_FALSE(push.starts_with("SYNC_DAMAGE"));
}

TEST_F(Matches, WhoIsAloneHasWon) {
    Begin(R"("eMI":0,"RO":{"GK":2,"GT":300,"GRW":2})");
    for (GameClient* each : Both()) each->SendToGame("UPDATE_LOADING_END", "\"UT\":0");
    ReadUntil(*anna, "SYNC_ROUND_TIME");
    bruno->SendToGame("UPDATE_EXIT_WORLD", "\"x\":0");
    EXPECT_EQ(Next(*anna), R"(SYNC_PLAYER_OUT {"charIndex":8})");
    EXPECT_EQ(FindJsonValue(Next(*anna), "winTeam"), "0");
    const std::string profile = anna->CallLobby("ANS_USER_PROFILE");
    EXPECT_NE(profile.find(",0,0,0,0,0,0,"), profile.npos) << "two friends could farm victories: " << profile;
    EXPECT_EQ(anna->CallGame("ANS_TRAINING_GAME_END", R"("Kill":1000000,"Death":0)").find("1000000"),
              std::string::npos);
}

TEST_F(Matches, WhoseGameDiesWhileTheyLoadKeepsNobodyWaiting) {
    GameClient clara(port, "Clara");
    Begin(R"("eMI":0,"RO":{"GK":2,"GT":300,"GRW":2})", &clara);
    clara.game->DropConnection();
    for (GameClient* each : Both()) each->SendToGame("UPDATE_LOADING_END", "\"UT\":0");
    for (std::string next; !next.starts_with("SYNC_ROUND_START "); next = Next(*anna))
        ASSERT_FALSE(next.starts_with("SYNC_LEAVE_WAITING_ROOM")) << "she may come back for half a minute";
}

TEST_F(Matches, WhoLosesHisLineFindsHisPlaceAgain) {
    Begin(R"("eMI":2,"RO":{"GK":20,"GT":300,"GRW":2})");  // a mode in which nobody else may come late
    for (GameClient* each : Both()) each->SendToGame("UPDATE_LOADING_END", "\"UT\":0");
    ReadUntil(*anna, "SYNC_ROUND_TIME");
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    for (int shot = 0; shot < 5; ++shot) Shoot(*bruno, 0);
    ReadUntil(*anna, "SYNC_DIE");

    GameClient again(port, "Bruno"),
        clara(port, "Clara");  // his game has crashed, and he has started it anew
    ReadUntil(*anna, "SYNC_PLAYER_OUT");
    EXPECT_EQ(Next(*anna), "SYNC_WAIT_OTHER_PLAYER {}");
    const std::string seen = again.CallGame("ANS_ROOM_LIST"), byOthers = clara.CallGame("ANS_ROOM_LIST");
    EXPECT_EQ(FindJsonValue(seen, "GST") + FindJsonValue(seen, "AI"), "11");
    EXPECT_EQ(FindJsonValue(byOthers, "GST") + FindJsonValue(byOthers, "AI"), "00");
    EXPECT_EQ(FindJsonValue(clara.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")"), "RS"), "2048");
    const std::string in = again.CallGame("ANS_QUICK_JOIN");
    EXPECT_EQ(FindJsonValue(in, "S"), "2") << "into the running match";
    EXPECT_NE(in.find("{\"TI\":1,\"UKey\":\"" + again.userKey), in.npos) << in;
    EXPECT_EQ(FindJsonValue(again.CallGame("ANS_INTRUSION_START"), "RS"), "0");
    const std::string all = again.CallGame("ANS_INTRUSION_LOADING_END");
    EXPECT_EQ(FindJsonValue(all.substr(all.find("\"NN\":\"Bruno\"")), "KC"), "1")
        << "with all that he had done";
    ReadUntil(*anna, "SYNC_INTRUSION_START_PLAYER_INFO");
    for (GameClient* each : {anna.get(), &again}) {
        ReadUntil(*each, "SYNC_ROUND_START_READY");
        EXPECT_LT(std::stoi(FindJsonValue(ReadUntil(*each, "SYNC_ROUND_TIME"), "roundTime")), 300);
    }

    GameClient third(port, "Bruno");
    ReadUntil(*anna, "SYNC_WAIT_OTHER_PLAYER");
    third.SendToGame("UPDATE_EXIT_WORLD", "\"x\":0");  // who doesn't want to come back isn't waited for
    ReadUntil(*anna, "SYNC_LEAVE_WAITING_ROOM");
    EXPECT_EQ(FindJsonValue(Next(*anna), "winTeam"), "0");
}

TEST_F(Matches, NobodyGetsOutOfARoundByClosingHisGame) {
    Begin(R"("eMI":8,"RO":{"GK":3,"GT":120,"GRW":3})");
    for (GameClient* each : Both()) each->SendToGame("UPDATE_LOADING_END", "\"UT\":0");
    ReadUntil(*anna, "SYNC_ROUND_TIME");
    GameClient again(port, "Bruno");
    EXPECT_EQ(FindJsonValue(ReadUntil(*anna, "SYNC_ROUND_END"), "teamAScore"), "1");
    ReadUntil(*anna, "SYNC_WAIT_OTHER_PLAYER");
    again.CallGame("ANS_QUICK_JOIN");
    again.CallGame("ANS_INTRUSION_START");
    EXPECT_EQ(FindJsonValue(again.CallGame("ANS_INTRUSION_LOADING_END"), "ATS"), "1");
    ReadUntil(again, "SYNC_ROUND_START {}");
}

TEST_F(Matches, NobodyWaitsForEverForALostLine) {
    Begin(R"("eMI":8,"RO":{"GK":3,"GT":120,"GRW":3})");
    anna->SendToGame("UPDATE_LOADING_END", "\"UT\":0");
    const GameClient again(port, "Bruno");  // his game ended while it loaded
    ReadUntil(*anna, "SYNC_ROUND_START_READY");
    ReadUntil(*anna, "SYNC_WAIT_OTHER_PLAYER");
    EXPECT_EQ(FindJsonValue(Next(*anna), "winTeam"), "0");
}

TEST_F(Matches, WhoPlayedTogetherMeetsAgainForTheSameGame) {
    Begin(R"("eMI":8,"RO":{"GK":3,"GT":120,"GRW":3})");
    for (GameClient* each : Both()) each->SendToGame("UPDATE_LOADING_END", "\"UT\":0");
    ReadUntil(*anna, "SYNC_ROUND_TIME");
    bruno->SendToGame("UPDATE_EXIT_WORLD", "\"x\":0");
    ReadUntil(*anna, "SYNC_GAME_END");
    GameClient clara(port, "Clara"), dora(port, "Dora");
    const std::string first = anna->CallGame("ANS_QUICK_JOIN");
    EXPECT_EQ(FindJsonValue(first, "RS") + FindJsonValue(first, "eMI") + FindJsonValue(first, "MC"), "081");
    clara.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
    dora.CallGame("ANS_JOIN_ROOM", R"("RN":2,"PW":"")");
    EXPECT_EQ(FindJsonValue(bruno->CallGame("ANS_QUICK_JOIN"), "RT"), "Anna")
        << "though there is a fuller room";
}

TEST_F(Matches, NobodyDoesMoreThanHeAndHisWeaponsCan) {
    Begin(R"("eMI":0,"RO":{"GK":20,"GT":1000,"GRW":2})");
    for (GameClient* each : Both()) each->SendToGame("UPDATE_LOADING_END", "\"UT\":0");
    ReadUntil(*anna, "SYNC_ROUND_TIME");
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    bruno->SendToGame("UPDATE_VELOCITY_ROTATION", R"("vPos":{"x":40,"y":0,"z":0})");
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    int marks = 0;
    const auto damages = [&] {  // that Bruno has heard of since
        const std::string mark = std::to_string(++marks);
        anna->SendToGame("UPDATE_PLAYER_POS_STATE", "\"state\":" + mark);
        for (int count = 0;;) {
            const std::string push = Next(*bruno);
            count += push.starts_with("SYNC_DAMAGE");
            if (push.starts_with("SYNC_PLAYER_POS_STATE") && FindJsonValue(push, "state") == mark)
                return count;
        }
    };
    const std::string hit = R"({"hitCharIndex":8,"hitNodeType":0})",
                      blast = R"("weaponIndex":1110000008,"hitCharIndex":8,"boomPos":{"x":40,"y":0,"z":0})",
                      far = R"("weaponIndex":1110000008,"hitCharIndex":8,"boomPos":{"x":900,"y":0,"z":0})",
                      thrown =
                          R"("weaponIndex":1110000008,"shotPos":{"x":-5,"y":3,"z":0},"shotVel":{"x":9000})";
    const struct {
        const char* what;
        std::vector<std::pair<const char*, std::string>> deeds;
        int damages;
    } cases[] = {
        {"many hits with one shot",
         {{"UPDATE_FIRE", R"("weaponIndex":1110000005,"bulletList":[)" + hit + "," + hit + "," + hit + "]"}},
         0},
        {"a weapon he hasn't got",
         {{"UPDATE_FIRE", R"("weaponIndex":1110000009,"bulletList":[)" + hit + "]"}},
         0},
        {"an explosion of nothing", {{"UPDATE_HIT_GRENADE", blast}}, 0},
        {"a knife across the map",
         {{"UPDATE_VELOCITY_ROTATION", R"("vPos":{"x":400,"y":0,"z":0})"},
          {"UPDATE_KNIFE_ATTACK", R"("weaponIndex":1110000007,"hitCharIndex":8,"hitNodeType":1)"}},
         0},
        {"a grenade that explodes elsewhere",
         {{"UPDATE_THROW_GRENADE", thrown}, {"UPDATE_HIT_GRENADE", far}},
         0},
        {"a grenade that explodes three times",
         {{"UPDATE_HIT_GRENADE", blast}, {"UPDATE_HIT_GRENADE", blast}, {"UPDATE_HIT_GRENADE", blast}},
         1},
        {"more grenades than he has", {{"UPDATE_THROW_GRENADE", thrown}, {"UPDATE_HIT_GRENADE", blast}}, 0},
    };
    for (const auto& [what, deeds, expected] : cases) {
        for (const auto& [method, fields] : deeds) anna->SendToGame(method, fields);
        std::this_thread::sleep_for(std::chrono::milliseconds(200));  // a fuse burns for three seconds
        EXPECT_EQ(damages(), expected) << what;
    }
}

// What she says of herself and the bomb would win every round, and what she shows would hold up the others.
TEST_F(Matches, NobodyHidesBelowTheMapOrTakesTheBombOffIt) {
    Begin(R"("eMI":8,"RO":{"GK":1,"GT":1000,"GRW":2})");
    for (GameClient* each : Both()) each->SendToGame("UPDATE_LOADING_END", "\"UT\":0");
    ReadUntil(*bruno, "SYNC_ROUND_TIME");
    std::string many = "8";
    for (int i = 0; i < 5000; ++i) many += ",8";
    anna->SendToGame("UPDATE_VELOCITY_ROTATION", R"("vPos":{"x":-5,"y":-3,"z":0})");
    anna->SendToGame("UPDATE_EXPLOSION_LAUNCHER",
                     R"("WI":1110000215,"EP":{"x":5,"y":0,"z":0},"CIL":[)" + many + "]");
    anna->SendToGame("UPDATE_START_SETUP_C4", "\"SI\":1");
    std::this_thread::sleep_for(std::chrono::milliseconds(300));  // six seconds here
    anna->SendToGame("UPDATE_FINISH_SETUP_C4",
                     R"("SI":1,"Pos":{"x":-9,"y":0,"z":0},"Rot":{"x":0,"y":0,"z":0})");
    anna->SendToGame("UPDATE_DROP_C4_POS", R"("Pos":{"vP":{"x":0,"y":-40,"z":0}})");
    const std::string begins = Next(*bruno), dropped = Next(*bruno);
    EXPECT_TRUE(begins.starts_with("SYNC_START_SETUP_C4")) << begins.substr(0, 200);
    EXPECT_TRUE(dropped.starts_with("SYNC_DROP_C4_POS")) << dropped;
    EXPECT_EQ(FindJsonValue(dropped, "x"), "-5") << "at her feet";
}

// Anna's client thinks for the monsters; the server says what their blows and the players' shots do.
TEST_F(Matches, ARaidGoesFromStageToStageUntilTheBossFalls) {
    const std::string vest = bruno->CallLobby("ANS_BUY_ITEM", "\"ID\":6");
    bruno->CallLobby("ANS_BAGPACK_EVENT", "\"EL\":[{\"bagpackIndex\":0,\"slotIndex\":7,\"uid\":" +
                                              FindJsonValue(vest, "UID") + ",\"itemID\":0,\"equip\":true}]");
    Begin(R"("eMI":14,"MI":75,"RO":{"GK":1,"GT":600,"GRW":1})");
    for (GameClient* each : Both()) each->SendToGame("UPDATE_LOADING_END", "\"UT\":0");
    EXPECT_EQ(ReadUntil(*bruno, "SYNC_STAGE"),
              R"(SYNC_STAGE_START_READY {"waitingTime":5,"StartStageID":1})");
    for (GameClient* each : Both()) ReadUntil(*each, "SYNC_STAGE_START {}");
    std::this_thread::sleep_for(std::chrono::milliseconds(200));  // they are safe for a moment

    bruno->SendToGame("UPDATE_MONSTER_ATTACK_PLAYER", R"("UID":1000,"VI":0)");  // it isn't for him to say
    const std::string step = R"("UID":1000,"vFromPos":{"x":2,"y":0,"z":0},"vToPos":{"x":1,"y":0,"z":0})";
    anna->SendToGame("UPDATE_MONSTER_VELOCITY_ROTATION", step);
    for (GameClient* each : Both()) EXPECT_EQ(Next(*each), "SYNC_MONSTER_VELOCITY_ROTATION {" + step + "}");
    anna->SendToGame("UPDATE_MONSTER_ATTACK_PLAYER", R"("UID":1000,"VI":1)");
    EXPECT_EQ(Next(*bruno), R"(SYNC_MONSTER_ATTACK_PLAYER {"UID":1000,"VI":1})");
    EXPECT_EQ(
        Next(*bruno),
        R"(SYNC_DAMAGE {"victimCharIndex":1,"attackerIndex":1000,"damage":30,"hitNodeType":1,"health":70,"WID":0,"AC":80})")
        << "his vest takes a quarter";
    EXPECT_EQ(Next(*bruno), R"(SYNC_USER_REPLICATION_INFO {"charIndex":1,"type":0,"value":70})");
    bruno->SendToGame("UPDATE_STAGE_GET_ITEM", R"("UID":1002)");
    EXPECT_EQ(Next(*bruno), R"(SYNC_STAGE_GET_ITEM {"UID":1002,"CI":1,"FT":1,"TV":100})");
    bruno->SendToGame("UPDATE_STAGE_GET_ITEM", R"("UID":1002)");
    EXPECT_EQ(Next(*bruno), R"(SYNC_REMOVE_DROP_ITEM {"GUID":1002})");

    const auto shoot = [&](int monster) {
        bruno->SendToGame(
            "UPDATE_PLAYER_ATTACK_MONSTER",
            R"("weaponIndex":1110000005,"shotCount":1,"bulletList":[{"hitCharIndex":99,"hitNodeType":1}],"ml":[)" +
                std::to_string(monster) + "]");
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    };
    shoot(1000);
    EXPECT_EQ(Next(*bruno),
              R"(SYNC_MONSTER_DAMAGE {"UID":1000,"AI":1,"MD":24,"MH":6,"WID":1110000005,"hbt":[1]})");
    shoot(1000);
    EXPECT_NE(ReadUntil(*bruno, "SYNC_MONSTER_DIE").find(R"("UID":1000,"DropItemUID":0,"MDC":1,)"),
              std::string::npos);
    for (int i = 0; i < 2; ++i) shoot(1001);
    EXPECT_EQ(ReadUntil(*bruno, "SYNC_STAGE"), R"(SYNC_STAGE_END {"NextStageID":2})")
        << "he waits with nobody left to wait for";

    // Anna is called away from her phone, and Bruno leads until he is silent, too.
    for (int i = 0; i < 2; ++i) {
        std::this_thread::sleep_for(std::chrono::milliseconds(700));
        (i == 0 ? bruno : anna)->SendToGame("UPDATE_GAME_FRAME", "\"frame\":20");
        EXPECT_EQ(ReadUntil(*bruno, "SYNC_CHANGE_HOST"),
                  "SYNC_CHANGE_HOST {\"CI\":" + std::to_string(1 - i) + "}");
    }

    bruno->SendToGame("UPDATE_DROP_ITEM", R"("SI":0,"NEWSI":2,"CA":1,"MA":0,"pos":{"vP":{"x":1}})");

    // The boss fells Bruno, who comes back for a coin, with his rifle; Anna leaves, and he is the one who
    // leads.
    anna->SendToGame("UPDATE_MONSTER_ATTACK_PLAYER", R"("UID":1003,"VI":1)");
    EXPECT_EQ(FindJsonValue(ReadUntil(*bruno, "SYNC_DIE"), "RDW"), "60");
    EXPECT_EQ(bruno->CallGame("ANS_PLAYER_REVIVAL", "\"UT\":1"), R"({"RS":0,"UT":1,"RaidCoin":2})");
    const std::string back = ReadUntil(*bruno, "SYNC_RESPAWN");
    EXPECT_EQ(FindJsonValue(back, "charIndex") + FindJsonValue(back, "x"), "130")
        << "right before the boss: " << back;
    bruno->SendToGame("UPDATE_VELOCITY_ROTATION", R"("vPos":{"x":3,"y":0,"z":0})");
    anna->SendToGame("UPDATE_EXIT_WORLD", "\"x\":0");
    EXPECT_EQ(ReadUntil(*bruno, "SYNC_CHANGE_HOST"), R"(SYNC_CHANGE_HOST {"CI":1})");
    bruno->SendToGame("UPDATE_SYNC_GV_ANIM_TYPE",
                      "\"animType\":" + std::to_string(GamePlayer::GVSync_KnifeBitShot));
    bruno->SendToGame("UPDATE_PLAYER_ATTACK_MONSTER",
                      R"("weaponIndex":1110000007,"shotCount":1,"ml":[1003])");
    EXPECT_EQ(FindJsonValue(ReadUntil(*bruno, "SYNC_MONSTER_DAMAGE"), "MD"), "70") << "a heavy blow";
    for (int i = 0; i < 2; ++i) shoot(1003);
    EXPECT_EQ(ReadUntil(*bruno, "SYNC_STAGE"), R"(SYNC_STAGE_END {"NextStageID":0})");
    const std::string end = ReadUntil(*bruno, "SYNC_GAME_END");
    EXPECT_EQ(FindJsonValue(end, "winTeam"), "0") << end;
    EXPECT_NE(end.find(R"("cil":[{"UID":)"), end.npos) << "he has fallen, but is the first: " << end;
    const std::string profile = bruno->CallLobby("ANS_USER_PROFILE");
    EXPECT_NE(profile.find(R"("userweaponlog":[0,0,0,0,0,0,0,0,0,0,0,0,0,0,0])"), profile.npos)
        << "the record is of players who fought each other: " << profile;
}

TEST_F(Matches, WhoLosesHisLineInARaidLiesThereUntilHeIsBack) {
    Begin(R"("eMI":14,"MI":75,"RO":{"GK":1,"GT":600,"GRW":1})");
    for (GameClient* each : Both()) each->SendToGame("UPDATE_LOADING_END", "\"UT\":0");
    ReadUntil(*bruno, "SYNC_STAGE_START {}");
    bruno->SendToGame("UPDATE_VELOCITY_ROTATION", R"("vPos":{"x":3,"y":0,"z":0})");
    for (int shot = 0; shot < 2; ++shot) {
        bruno->SendToGame(
            "UPDATE_PLAYER_ATTACK_MONSTER",
            R"("weaponIndex":1110000005,"shotCount":1,"bulletList":[{"hitCharIndex":99,"hitNodeType":1}],"ml":[1000])");
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    ReadUntil(*bruno, "SYNC_MONSTER_DIE");

    GameClient again(port, "Anna");  // she led
    EXPECT_EQ(FindJsonValue(ReadUntil(*bruno, "SYNC_DIE"), "charIndex"), "0");
    ReadUntil(*bruno, "SYNC_CHANGE_HOST");
    EXPECT_EQ(FindJsonValue(again.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")"), "S"), "2");
    EXPECT_EQ(FindJsonValue(again.CallGame("ANS_INTRUSION_START"), "RS"), "0");
    const std::string list = ReadUntil(again, "SYNC_STAGE_LIST_INFO");
    EXPECT_EQ(FindJsonValue(list, "hostIndex"), "1");
    EXPECT_NE(list.find("{\"UKey\":\"" + again.userKey + "\",\"CI\":0,"), list.npos) << list;
    const auto raid = engine::FromJson<QivServerCommon::GameProtocol::ANS_INTRUSION_LOADING_END>(
                          again.CallGame("ANS_INTRUSION_LOADING_END"))
                          .RSI;
    const std::string back = ReadUntil(*bruno, "SYNC_RESPAWN");
    EXPECT_EQ(FindJsonValue(back, "charIndex"), "0");
    EXPECT_EQ(raid.SID, 1);
    ASSERT_EQ(raid.RL.size(), 2u);
    EXPECT_EQ(FindJsonValue(back, "x"), std::to_string(static_cast<int>(raid.RL[1].vPos.x)));
    EXPECT_EQ(raid.RL[0].vPos.x, 3);
    EXPECT_NE(raid.RL[1].vPos.x, 3) << "in her friend";
    ASSERT_EQ(raid.ML.size(), 1u) << "the other one is dead";
    EXPECT_EQ(raid.ML[0].UID, 1001);
}

TEST_F(Matches, WhoGoesIntoARaidAloneMeetsFewerMonsters) {
    anna->CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
    anna->CallGame("ANS_CHANGE_WAITING_ROOM_INFO",
                   R"("RN":1,"eMI":14,"MI":75,"RO":{"GK":1,"GT":600,"GRW":1})");
    anna->SendToGame("UPDATE_GAME_START_COUNT", "\"RN\":1");
    ReadUntil(*anna, "SYNC_GAME_START_GAME_COUNT");
    anna->SendToGame("UPDATE_GAME_START", "\"RN\":1");
    const std::string stages = ReadUntil(*anna, "SYNC_STAGE_LIST_INFO");
    EXPECT_NE(stages.find(R"("sml":[1000],)"), stages.npos) << "one of the first stage's two: " << stages;
}

}  // namespace
