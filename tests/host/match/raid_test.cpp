// Raids: who stands where, and what they bring.
#include "tests/host/offline_host.h"

namespace {

constexpr int kBoss = 1003;

struct Raids : OfflineHost {
    TestPlayer anna{*this, "Anna"}, bruno{*this, "Bruno"}, clara{*this, "Clara"};

    void Begin(const std::vector<TestPlayer*>& all) {
        anna.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
        for (TestPlayer* each : all)
            if (each != &anna) each->CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
        anna.CallGame("ANS_CHANGE_WAITING_ROOM_INFO",
                      R"("RN":1,"eMI":14,"MI":75,"RO":{"GK":1,"GT":600,"GRW":1})");
        anna.CallGame("UPDATE_GAME_START_COUNT", "\"RN\":1");
        for (TestPlayer* each : all) each->CallGame("UPDATE_GAME_START", "\"RN\":1");
        for (TestPlayer* each : all) each->CallGame("UPDATE_LOADING_END");
        Advance(10);
    }
    void Kill(TestPlayer& who, int monster) {
        for (int shot = 0; shot < 9; ++shot, Advance(0.5))
            who.CallGame(
                "UPDATE_PLAYER_ATTACK_MONSTER",
                R"("weaponIndex":1110000005,"shotCount":1,"bulletList":[{"hitCharIndex":99,"hitNodeType":1}],)"
                "\"ml\":[" +
                    std::to_string(monster) + "]");
    }
    void IsStruckByBoss(int victim) {  // Anna's client thinks for it
        anna.CallGame("UPDATE_MONSTER_ATTACK_PLAYER",
                      "\"UID\":" + std::to_string(kBoss) + ",\"VI\":" + std::to_string(victim));
    }
    void FallInTheFirstStage(const std::vector<int>& victims) {
        const std::string monster = "\"UID\":1000,";
        anna.CallGame("UPDATE_MONSTER_VELOCITY_ROTATION",
                      monster + R"("vFromPos":{"x":0,"y":0,"z":0},"vToPos":{"x":0,"y":0,"z":0})");
        for (int blow = 0; blow < 3; ++blow, Advance(1))
            for (const int victim : victims)
                anna.CallGame("UPDATE_MONSTER_ATTACK_PLAYER", monster + "\"VI\":" + std::to_string(victim));
    }
};

TEST_F(Raids, OfThoseWhoCloseTheirGamesBeforeItsEndOneIsTheFirst) {
    Begin({&anna, &bruno, &clara});
    Kill(bruno, 1000);
    Kill(clara, 1001);
    IsStruckByBoss(0);
    EXPECT_EQ(TestHost::FindJsonValue(anna.CallGame("ANS_PLAYER_REVIVAL", "\"UT\":1"), "RS"), "0");
    for (TestPlayer* each : {&bruno, &clara}) hubs->OnDisconnected(each->game);
    Advance(10);
    Kill(anna, kBoss);
    EXPECT_EQ(TestHost::FindJsonValue(anna.LastPush("SYNC_GAME_END"), "winTeam"), "0");
    const std::string prize = "\"ID\":1110000011,", gold = "\"ID\":1200000002,";
    EXPECT_EQ(anna.Call(anna.lobby, "ANS_INVENTORY_NEW_ITEM").find("[]"), std::string::npos);
    const auto hasMail = [](TestPlayer& who, const std::string& gift) {
        return who.Call(who.lobby, "ANS_MAILBOX_LIST", R"("LUID":0,"MT":0)").find(gift) != std::string::npos;
    };
    EXPECT_NE(hasMail(bruno, prize), hasMail(clara, prize));
    EXPECT_TRUE(hasMail(bruno, gold) && hasMail(clara, gold)) << "they weren't there to hear of it";
    const std::string profile = anna.Call(anna.lobby, "ANS_USER_PROFILE"),
                      record = profile.substr(profile.find(',', profile.find("userbaselog\":[")));
    EXPECT_TRUE(record.starts_with(",0,0,0,0,")) << "monsters are no players: " << record;
}

TEST_F(Raids, BringNoPrizeToWhoLosesThem) {
    Begin({&anna});
    Advance(60);
    FallInTheFirstStage({0});
    anna.CallGame("ANS_PLAYER_REVIVAL", "\"UT\":0");
    const std::string end = anna.LastPush("SYNC_GAME_END");
    EXPECT_EQ(TestHost::FindJsonValue(end, "winTeam"), "1");
    EXPECT_NE(end.find("\"nrl\":[]"), end.npos) << end;
}

TEST_F(Raids, AreHarderWhereTheirOwnerWantsIt) {
    const auto toughness = [&](const char* difficulty) {
        anna.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
        anna.CallGame(
            "ANS_CHANGE_WAITING_ROOM_INFO",
            std::string(R"("RN":1,"eMI":14,"MI":75,"RO":{"GK":1,"GT":600,"GRW":1,"D":)") + difficulty + "}");
        anna.CallGame("UPDATE_GAME_START_COUNT", "\"RN\":1");
        anna.CallGame("UPDATE_GAME_START", "\"RN\":1");
        const std::string stages = anna.LastPush("SYNC_STAGE_LIST_INFO");
        anna.CallGame("UPDATE_EXIT_WORLD");
        return std::stoi(TestHost::FindJsonValue(stages, "HP"));
    };
    const int usual = toughness("0"), harder = toughness("1");
    EXPECT_LT(usual, harder);
    EXPECT_LT(harder, toughness("2"));
}

// Who closes his game is neither healed nor armed by it.
TEST_F(Raids, WhoComesBackIsAsHeWasWhenHeLeft) {
    Begin({&anna, &bruno});
    anna.CallGame("UPDATE_MONSTER_ATTACK_PLAYER", R"("UID":1000,"VI":1)");
    bruno.CallGame("UPDATE_CHANGE_WEAPON_SLOT", "\"slot\":3");
    Kill(bruno, 1001);
    hubs->OnDisconnected(bruno.game);
    Advance(10);
    TestPlayer back(*this, "Bruno");
    back.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
    back.CallGame("ANS_INTRUSION_START");
    const std::string now = back.CallGame("ANS_INTRUSION_LOADING_END");
    for (const char* part :
         {R"("PB":false)", R"("CI":1,"HP":60,)", R"("WID":1110000007,"WS":3)", R"("CA":21,"MA":90,"WS":0)"})
        EXPECT_NE(now.find(part), std::string::npos) << part << " in " << now;
    EXPECT_EQ(anna.LastPush("SYNC_USER_REPLICATION_INFO"),
              R"(SYNC_USER_REPLICATION_INFO {"charIndex":1,"type":0,"value":60})");
}

// Or closing the game would pay: a breath less than the others', and another gun for the same points.
TEST_F(Raids, WhoIsAwayForAMomentGetsWhatAllGetAndNothingTwice) {
    constexpr int kBox = 1004;
    Begin({&anna, &bruno});
    anna.CallGame("UPDATE_MONSTER_ATTACK_PLAYER", R"("UID":1000,"VI":1)");
    const auto leave = [&] {
        hubs->OnDisconnected(bruno.game);
        Advance(1);
    };
    const auto comeBack = [&] {
        hubs->OnConnected(bruno.game);
        bruno.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
        bruno.CallGame("ANS_INTRUSION_START");
        return bruno.CallGame("ANS_INTRUSION_LOADING_END");
    };
    leave();
    for (const int monster : {1000, 1001}) Kill(anna, monster);
    EXPECT_NE(anna.LastPush("SYNC_STAGE_END"), "");
    std::string now = comeBack();
    EXPECT_NE(now.find(R"("CI":1,"HP":100,)"), now.npos) << now;

    const std::string pick = "\"GUID\":" + std::to_string(kBox) + R"(,"WS":0,"ISCW":true)";
    EXPECT_EQ(TestHost::FindJsonValue(bruno.CallGame("ANS_GET_DROP_ITEM", pick), "RS"), "0");
    Advance(35);
    leave();
    bruno.CountNewPushes("");
    now = comeBack();
    EXPECT_EQ(TestHost::FindJsonValue(now, "PB"), "true") << now;
    EXPECT_EQ(bruno.CountNewPushes("SYNC_ITEM_RESPAWN"), 1) << "it is full again, and free for all";
}

// He sees the question when he takes up his phone again, and counts from there.
TEST_F(Raids, WhoFallsWhileHisPhoneIsAwayHearsHowLongHeMayStillDecide) {
    Begin({&anna, &bruno});
    for (const int monster : {1000, 1001}) Kill(anna, monster);
    IsStruckByBoss(1);
    const auto left = [&] {
        return TestHost::FindJsonValue(bruno.LastPush("SYNC_GAME_REPLICATION_INFO"), "value1");
    };
    for (int second = 0; second < 41; ++second) Advance(1);
    EXPECT_EQ(left(), "20");
    for (int second = 0; second < 30; ++second) Advance(1);
    EXPECT_EQ(left(), "0");
    EXPECT_NE(TestHost::FindJsonValue(anna.LastPush("SYNC_GAME_REPLICATION_INFO"), "type"), "4");
}

TEST_F(Raids, NobodyOutlivesASiegeLyingDown) {
    constexpr double kSiege = 900, kReads = 5;  // seconds
    for (const auto& [left, getsUp] : {std::pair(25.0, true), {25.0, false}, {3.5, true}, {3.5, false}}) {
        SCOPED_TRACE(left);
        Begin({&anna, &bruno});
        Advance(kSiege - left - 5);
        FallInTheFirstStage({0, 1});
        const auto mayDecide = [](TestPlayer& who) {
            return std::stoi(TestHost::FindJsonValue(who.LastPush("SYNC_GAME_REPLICATION_INFO"), "value1"));
        };
        for (TestPlayer* each : {&anna, &bruno}) {
            EXPECT_LE(mayDecide(*each), left + kReads) << "one of them has to";
            EXPECT_GT(mayDecide(*each), kReads);
        }
        Advance(2);
        if (getsUp)
            EXPECT_EQ(TestHost::FindJsonValue(anna.CallGame("ANS_PLAYER_REVIVAL", "\"UT\":1"), "RS"), "0");
        Advance(left + kReads);
        EXPECT_EQ(TestHost::FindJsonValue(anna.LastPush("SYNC_GAME_END"), "winTeam"), getsUp ? "" : "1");
        if (getsUp) EXPECT_GT(mayDecide(bruno), 0) << "she stands, and he still may";
        EXPECT_EQ(bruno.CountNewPushes("SYNC_STAGE_END"), getsUp);
        for (TestPlayer* each : {&anna, &bruno}) each->CallGame("UPDATE_EXIT_WORLD");
        Advance(1);
        anna.CountNewPushes("");
    }
}

TEST_F(Raids, OfTwoThatAreLostTheLongerWayPaysMore) {
    const auto gain = [this](bool getsFarther) {
        Begin({&anna, &bruno});
        if (getsFarther) {
            for (const int monster : {1000, 1001}) Kill(anna, monster);
            for (const int victim : {0, 1}) IsStruckByBoss(victim);
        } else {
            Advance(6);
            FallInTheFirstStage({0, 1});
        }
        for (TestPlayer* each : {&anna, &bruno}) each->CallGame("ANS_PLAYER_REVIVAL", "\"UT\":0");
        const std::string end = bruno.LastPush("SYNC_GAME_END");
        EXPECT_EQ(TestHost::FindJsonValue(end, "winTeam"), "1");
        Advance(1);
        bruno.CountNewPushes("");
        return std::stoi(TestHost::FindJsonValue(end, "GE"));
    };
    EXPECT_GE(gain(true), gain(false) + 10);
}

// A client that thinks for the monsters could set them at its own feet.
TEST_F(Raids, WonFasterThanAnybodyCanTheyBringNoPrizes) {
    for (const bool isHonest : {false, true}) {
        Begin({&anna, &bruno});
        for (const int monster : {1000, 1001}) Kill(anna, monster);
        if (isHonest) Advance(10);
        Kill(anna, kBoss);
        const std::string end = anna.LastPush("SYNC_GAME_END");
        EXPECT_EQ(TestHost::FindJsonValue(end, "winTeam"), "0");
        EXPECT_EQ(end.find(R"("nrl":[])") == end.npos, isHonest) << end;
        anna.CountNewPushes("");
    }
}

// Over a slow line he sees a blow late, and is heard of late.
TEST_F(Raids, WhoStepsBackBeforeABlowLandsOnHisOwnScreenIsntHurt) {
    Begin({&anna, &bruno});
    bruno.CallGame("UPDATE_GAME_FRAME");
    Advance(0.4);
    bruno.CallGame("UPDATE_PONG");
    for (const bool stays : {false, true}) {
        bruno.CountNewPushes("");
        anna.CallGame("UPDATE_MONSTER_VELOCITY_ROTATION",
                      R"("UID":1000,"vFromPos":{"x":0},"vToPos":{"x":0})");
        anna.CallGame("UPDATE_MONSTER_ATTACK_PLAYER", R"("UID":1000,"VI":1)");
        Advance(0.2);
        bruno.CallGame("UPDATE_VELOCITY_ROTATION", stays ? R"("vPos":{"x":1})" : R"("vPos":{"x":1.8})");
        Advance(0.2);
        EXPECT_EQ(bruno.CountNewPushes("SYNC_DAMAGE"), stays);
        bruno.CallGame("UPDATE_VELOCITY_ROTATION", R"("vPos":{"x":1})");
    }
}

// His client puts him there, far from where he was.
TEST_F(Raids, WhoIsPutBeforeTheBossHitsItAtOnce) {
    Begin({&anna, &bruno});
    for (const int monster : {1000, 1001}) Kill(anna, monster);
    anna.CallGame("UPDATE_VELOCITY_ROTATION", R"("vPos":{"x":30,"y":0,"z":0})");
    anna.CallGame("UPDATE_PLAYER_ATTACK_MONSTER", R"("weaponIndex":1110000005,"ml":[1003])");
    EXPECT_NE(anna.LastPush("SYNC_MONSTER_DAMAGE").find("\"UID\":1003"), std::string::npos);
}

TEST_F(Raids, FriendsWhoGetUpTogetherDontStandInEachOther) {
    Begin({&anna, &bruno});
    for (const int monster : {1000, 1001}) Kill(bruno, monster);
    for (const int victim : {0, 1}) IsStruckByBoss(victim);
    Advance(65);  // a bad line has brought them the question late
    std::set<std::string> places;
    for (TestPlayer* each : {&anna, &bruno}) {
        EXPECT_EQ(TestHost::FindJsonValue(each->CallGame("ANS_PLAYER_REVIVAL", "\"UT\":1"), "RS"), "0");
        places.insert(TestHost::FindJsonValue(each->LastPush("SYNC_RESPAWN"), "x"));
    }
    EXPECT_EQ(places.size(), 2u) << *places.begin();
}

}  // namespace
