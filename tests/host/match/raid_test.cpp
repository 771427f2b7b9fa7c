// Raids: death and revival, players who return, prizes and difficulties.
#include "tests/host/offline_host.h"

namespace {

// Monsters and items share one row of numbers: 1000 and 1001 are the monsters of the siege, 1003
// is the boss, and 1004 is a box that players can use after the siege.
constexpr int kBoss = 1003;

// Anna (index 0) is the leader, whose client moves the monsters. The first stage is a siege with the monsters
// 1000 and 1001, the second one has the boss.
struct HostRaids : OfflineHost {
    TestPlayer anna{*this, "Anna"}, bruno{*this, "Bruno"}, clara{*this, "Clara"};

    // Brings these players from the lobby into the first stage. Anna has to be among them, because
    // she makes the room and starts the countdown. The others join in the order of the list, so
    // that the second player has index 1. The messages name room 1, so a test that calls this
    // again needs the former room to be gone.
    void StartRaid(const std::vector<TestPlayer*>& players) {
        anna.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
        for (TestPlayer* player : players)
            if (player != &anna) player->CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
        anna.CallGame("ANS_CHANGE_WAITING_ROOM_INFO",
                      R"("RN":1,"eMI":14,"MI":75,"RO":{"GK":1,"GT":600,"GRW":1})");
        anna.CallGame("UPDATE_GAME_START_COUNT", "\"RN\":1");
        for (TestPlayer* player : players) player->CallGame("UPDATE_GAME_START", "\"RN\":1");
        for (TestPlayer* player : players) player->CallGame("UPDATE_LOADING_END");
        // Five of the ten seconds are the wait before the stage begins. The rest lets the
        // protection at its start run out.
        Advance(10);
    }
    // Fires nine shots in 4.5 seconds without looking at the result, which is enough for each
    // monster in these tests. Shots at a dead monster still cost ammunition: a full magazine of 30
    // has 21 left.
    void KillMonster(TestPlayer& player, int monster) {
        for (int shot = 0; shot < 9; ++shot, Advance(0.5))
            player.CallGame(
                "UPDATE_PLAYER_ATTACK_MONSTER",
                R"("weaponIndex":1110000005,"shotCount":1,"bulletList":[{"hitCharIndex":99,"hitNodeType":1}],)"
                "\"ml\":[" +
                    std::to_string(monster) + "]");
    }
    // One attack of the boss kills a player with full health. The second stage must have begun.
    void LetBossAttack(int victim) {  // Anna's client controls the boss
        anna.CallGame("UPDATE_MONSTER_ATTACK_PLAYER",
                      "\"UID\":" + std::to_string(kBoss) + ",\"VI\":" + std::to_string(victim));
    }
    // Lets a monster of the first stage kill these players.
    void LetMonsterKill(const std::vector<int>& victims) {
        const std::string monster = "\"UID\":1000,";
        // Attacks count only near the victim, so the monster is put where the players stand at the
        // start.
        anna.CallGame("UPDATE_MONSTER_VELOCITY_ROTATION",
                      monster + R"("vFromPos":{"x":0,"y":0,"z":0},"vToPos":{"x":0,"y":0,"z":0})");
        // Each attack costs 40 health, so three are needed: 100, 60, 20, dead. They take three
        // seconds, which the tests have to include in their times.
        for (int attack = 0; attack < 3; ++attack, Advance(1))
            for (const int victim : victims)
                anna.CallGame("UPDATE_MONSTER_ATTACK_PLAYER", monster + "\"VI\":" + std::to_string(victim));
    }
};

TEST_F(HostRaids, OnlyOneOfSeveralDisconnectedPlayersGetsTheFirstPrize) {
    StartRaid({&anna, &bruno, &clara});
    // Bruno and Clara kill one monster each, so that neither of them is ahead of the other.
    KillMonster(bruno, 1000);
    KillMonster(clara, 1001);
    LetBossAttack(0);
    EXPECT_EQ(TestHost::FindJsonValue(anna.CallGame("ANS_PLAYER_REVIVAL", "\"UT\":1"), "RS"), "0");
    for (TestPlayer* player : {&bruno, &clara}) hubs->OnDisconnected(player->game);
    // These ten seconds keep the raid from counting as won too fast, which would give no prizes.
    Advance(10);
    KillMonster(anna, kBoss);
    EXPECT_EQ(TestHost::FindJsonValue(anna.LastPush("SYNC_GAME_END"), "winTeam"), "0");
    const std::string prize = "\"ID\":1110000011,", gold = "\"ID\":1200000002,";
    // Anna is still connected and finds her item in the inventory. An empty list would be "[]".
    EXPECT_EQ(anna.Call(anna.lobby, "ANS_INVENTORY_NEW_ITEM").find("[]"), std::string::npos);
    const auto hasMail = [](TestPlayer& player, const std::string& item) {
        return player.Call(player.lobby, "ANS_MAILBOX_LIST", R"("LUID":0,"MT":0)").find(item) !=
               std::string::npos;
    };
    // The inequality of two truth values demands exactly one prize: it fails if both players have
    // it and also if neither has.
    EXPECT_NE(hasMail(bruno, prize), hasMail(clara, prize));
    EXPECT_TRUE(hasMail(bruno, gold) && hasMail(clara, gold)) << "they didn't get their gold by mail";
    // Cuts off everything up to the first number of the record, so that the text begins with the
    // comma behind it. The next four numbers have to stay 0, although Anna has killed the boss and
    // was killed by it.
    const std::string profile = anna.Call(anna.lobby, "ANS_USER_PROFILE"),
                      record = profile.substr(profile.find(',', profile.find("userbaselog\":[")));
    EXPECT_TRUE(record.starts_with(",0,0,0,0,")) << "monsters count like players in the record: " << record;
}

TEST_F(HostRaids, LostRaidsGiveNoPrize) {
    StartRaid({&anna});
    // With the time in StartRaid she has played for over a minute, so it is the loss that costs
    // her the prize, and not a raid that was too short.
    Advance(60);
    LetMonsterKill({0});
    // She declines her revival. As nobody else plays, the raid ends at once, and the result can be
    // read without waiting.
    anna.CallGame("ANS_PLAYER_REVIVAL", "\"UT\":0");
    const std::string end = anna.LastPush("SYNC_GAME_END");
    EXPECT_EQ(TestHost::FindJsonValue(end, "winTeam"), "1");
    EXPECT_NE(end.find("\"nrl\":[]"), end.npos) << end;
}

TEST_F(HostRaids, MonstersAreStrongerAtHigherDifficulties) {
    // Starts a raid with Anna alone and reads the health of a monster from the list of stages.
    // That list comes at the start, so she doesn't have to finish loading.
    const auto monsterHealth = [&](const char* difficulty) {
        anna.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
        anna.CallGame(
            "ANS_CHANGE_WAITING_ROOM_INFO",
            std::string(R"("RN":1,"eMI":14,"MI":75,"RO":{"GK":1,"GT":600,"GRW":1,"D":)") + difficulty + "}");
        anna.CallGame("UPDATE_GAME_START_COUNT", "\"RN\":1");
        anna.CallGame("UPDATE_GAME_START", "\"RN\":1");
        const std::string stages = anna.LastPush("SYNC_STAGE_LIST_INFO");
        // She has to leave, so that the next call can make room 1 again.
        anna.CallGame("UPDATE_EXIT_WORLD");
        return std::stoi(TestHost::FindJsonValue(stages, "HP"));
    };
    const int normal = monsterHealth("0"), harder = monsterHealth("1");
    EXPECT_LT(normal, harder);
    EXPECT_LT(harder, monsterHealth("2"));
}

// Otherwise players could close the game to be healed or to get new ammunition.
TEST_F(HostRaids, ReturningPlayersKeepTheirHealthAndAmmunition) {
    StartRaid({&anna, &bruno});
    anna.CallGame("UPDATE_MONSTER_ATTACK_PLAYER", R"("UID":1000,"VI":1)");
    bruno.CallGame("UPDATE_CHANGE_WEAPON_SLOT", "\"slot\":3");
    // Nine shots leave 21 of 30 rounds in slot 0. The messages name the rifle themselves, so the
    // knife in slot 3 stays selected for the snapshot.
    KillMonster(bruno, 1001);
    hubs->OnDisconnected(bruno.game);
    Advance(10);
    TestPlayer returned(*this, "Bruno");
    returned.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
    returned.CallGame("ANS_INTRUSION_START");
    const std::string snapshot = returned.CallGame("ANS_INTRUSION_LOADING_END");
    for (const char* part :
         {R"("PB":false)", R"("CI":1,"HP":60,)", R"("WID":1110000007,"WS":3)", R"("CA":21,"MA":90,"WS":0)"})
        EXPECT_NE(snapshot.find(part), std::string::npos) << part << " in " << snapshot;
    // Anna has to see the same 60 that Bruno's snapshot has, and not the full health of a new
    // player.
    EXPECT_EQ(anna.LastPush("SYNC_USER_REPLICATION_INFO"),
              R"(SYNC_USER_REPLICATION_INFO {"charIndex":1,"type":0,"value":60})");
}

// Closing the game must neither cost a player what all others get, nor get him a second gun for the same
// points.
TEST_F(HostRaids, ReturningPlayersAreHealedAfterAStageButGetNoSecondGun) {
    constexpr int kBox = 1004;
    StartRaid({&anna, &bruno});
    // Wounds Bruno to 60, so that the 100 in his later snapshot can only come from the healing
    // after the stage.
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
    // The siege ends while Bruno is offline, so he can't get the healing at the moment when it is
    // given.
    for (const int monster : {1000, 1001}) KillMonster(anna, monster);
    EXPECT_NE(anna.LastPush("SYNC_STAGE_END"), "");
    std::string snapshot = comeBack();
    EXPECT_NE(snapshot.find(R"("CI":1,"HP":100,)"), snapshot.npos) << snapshot;

    const std::string pick = "\"GUID\":" + std::to_string(kBox) + R"(,"WS":0,"ISCW":true)";
    EXPECT_EQ(TestHost::FindJsonValue(bruno.CallGame("ANS_GET_DROP_ITEM", pick), "RS"), "0");
    Advance(35);
    leave();
    // The earlier pushes are counted off, so that the check below sees just those of his return.
    bruno.CountNewPushes("");
    snapshot = comeBack();
    EXPECT_EQ(TestHost::FindJsonValue(snapshot, "PB"), "true") << snapshot;
    EXPECT_EQ(bruno.CountNewPushes("SYNC_ITEM_RESPAWN"), 1) << "the refilled box isn't free for him";
}

// Bruno's client shows the offer when it is online again, and counts down from then.
TEST_F(HostRaids, TheTimeForARevivalIsSentAgainToAPlayerWhoWasOffline) {
    StartRaid({&anna, &bruno});
    for (const int monster : {1000, 1001}) KillMonster(anna, monster);
    LetBossAttack(1);
    const auto remainingTime = [&] {
        return TestHost::FindJsonValue(bruno.LastPush("SYNC_GAME_REPLICATION_INFO"), "value1");
    };
    for (int second = 0; second < 41; ++second) Advance(1);
    // LastPush gives the newest message, so a value of 20 has to come from a later message than
    // the one at his death.
    EXPECT_EQ(remainingTime(), "20");
    for (int second = 0; second < 30; ++second) Advance(1);
    EXPECT_EQ(remainingTime(), "0");
    // Anna is alive and must not get Bruno's countdown, which has type 4.
    EXPECT_NE(TestHost::FindJsonValue(anna.LastPush("SYNC_GAME_REPLICATION_INFO"), "type"), "4");
}

TEST_F(HostRaids, DeadPlayersCannotSurviveASiege) {
    constexpr double kSiegeDuration = 900, kReadingTime = 5;  // seconds
    for (const auto& [timeLeft, isRevived] :
         {std::pair(25.0, true), {25.0, false}, {3.5, true}, {3.5, false}}) {
        SCOPED_TRACE(timeLeft);
        StartRaid({&anna, &bruno});
        // StartRaid has already used five seconds of the siege. For 25 remaining seconds, 870 more
        // have to pass: 5 + 870 = 875 of 900.
        Advance(kSiegeDuration - timeLeft - 5);
        LetMonsterKill({0, 1});
        const auto decisionTime = [](TestPlayer& player) {
            return std::stoi(
                TestHost::FindJsonValue(player.LastPush("SYNC_GAME_REPLICATION_INFO"), "value1"));
        };
        // The offer may last up to five seconds longer than the siege, but has to be longer than
        // these five seconds alone. With 3.5 seconds left, it has to be above 5 and at most 8.5.
        for (TestPlayer* player : {&anna, &bruno}) {
            EXPECT_LE(decisionTime(*player), timeLeft + kReadingTime)
                << "the offer lasts longer than the siege";
            EXPECT_GT(decisionTime(*player), kReadingTime);
        }
        // The attacks have taken three seconds, and here are two more. In the cases with 3.5
        // seconds the siege is over by now, and Anna must still be able to pay.
        Advance(2);
        if (isRevived)
            EXPECT_EQ(TestHost::FindJsonValue(anna.CallGame("ANS_PLAYER_REVIVAL", "\"UT\":1"), "RS"), "0");
        // Goes past the end of the siege and past the time for the decision.
        Advance(timeLeft + kReadingTime);
        // If Anna was revived, there is no SYNC_GAME_END and the value is empty, as the raid goes
        // on. Otherwise the raid is lost.
        EXPECT_EQ(TestHost::FindJsonValue(anna.LastPush("SYNC_GAME_END"), "winTeam"), isRevived ? "" : "1");
        if (isRevived) EXPECT_GT(decisionTime(bruno), 0) << "he can't decide any more although she is alive";
        EXPECT_EQ(bruno.CountNewPushes("SYNC_STAGE_END"), isRevived);
        for (TestPlayer* player : {&anna, &bruno}) player->CallGame("UPDATE_EXIT_WORLD");
        Advance(1);
        // The next case may expect that Anna gets no SYNC_GAME_END, so that of this case must not
        // be found any more.
        anna.CountNewPushes("");
    }
}

TEST_F(HostRaids, LostRaidsPayMoreTheFartherThePlayersGot) {
    // Returns what Bruno earns in a lost raid. Anna does the killing, so his own kills can't make
    // the difference.
    const auto gain = [this](bool getsFarther) {
        StartRaid({&anna, &bruno});
        if (getsFarther) {
            for (const int monster : {1000, 1001}) KillMonster(anna, monster);
            for (const int victim : {0, 1}) LetBossAttack(victim);
        } else {
            // Both ways take nine seconds: 4.5 for each of two monsters, or these six and three
            // for the attacks. The gain can't differ because of the time.
            Advance(6);
            LetMonsterKill({0, 1});
        }
        for (TestPlayer* player : {&anna, &bruno}) player->CallGame("ANS_PLAYER_REVIVAL", "\"UT\":0");
        const std::string end = bruno.LastPush("SYNC_GAME_END");
        EXPECT_EQ(TestHost::FindJsonValue(end, "winTeam"), "1");
        Advance(1);
        bruno.CountNewPushes("");
        return std::stoi(TestHost::FindJsonValue(end, "GE"));
    };
    EXPECT_GE(gain(true), gain(false) + 10);
}

// A manipulated client that controls the monsters could place them right in front of its player.
TEST_F(HostRaids, RaidsThatAreWonTooFastGiveNoPrizes) {
    for (const bool isHonest : {false, true}) {
        StartRaid({&anna, &bruno});
        for (const int monster : {1000, 1001}) KillMonster(anna, monster);
        if (isHonest) Advance(10);
        KillMonster(anna, kBoss);
        const std::string end = anna.LastPush("SYNC_GAME_END");
        EXPECT_EQ(TestHost::FindJsonValue(end, "winTeam"), "0");
        // The victory counts in both raids, but the list of prizes has to be empty in the one
        // without the pause.
        EXPECT_EQ(end.find(R"("nrl":[])") == end.npos, isHonest) << end;
        anna.CountNewPushes("");
    }
}

// A player with a slow connection sees an attack late, and his movement arrives late.
TEST_F(HostRaids, PlayersWithASlowConnectionCanAvoidAttacks) {
    StartRaid({&anna, &bruno});
    // Bruno's answer comes after 0.4 seconds, which shows the server how slow his connection is.
    bruno.CallGame("UPDATE_GAME_FRAME");
    Advance(0.4);
    bruno.CallGame("UPDATE_PONG");
    for (const bool stays : {false, true}) {
        bruno.CountNewPushes("");
        anna.CallGame("UPDATE_MONSTER_VELOCITY_ROTATION",
                      R"("UID":1000,"vFromPos":{"x":0},"vToPos":{"x":0})");
        anna.CallGame("UPDATE_MONSTER_ATTACK_PLAYER", R"("UID":1000,"VI":1)");
        Advance(0.2);
        // His step arrives 0.2 seconds after the attack, still within his delay of 0.4. The
        // monster at x 0 reaches him at x 1, but not at x 1.8.
        bruno.CallGame("UPDATE_VELOCITY_ROTATION", stays ? R"("vPos":{"x":1})" : R"("vPos":{"x":1.8})");
        Advance(0.2);
        EXPECT_EQ(bruno.CountNewPushes("SYNC_DAMAGE"), stays);
        // Puts him back within reach for the second round, in which he stays and has to be hit
        // once.
        bruno.CallGame("UPDATE_VELOCITY_ROTATION", R"("vPos":{"x":1})");
    }
}

// At the start of a stage, clients move their players to its beginning themselves.
TEST_F(HostRaids, PlayersCanAttackRightAfterAStageBegins) {
    StartRaid({&anna, &bruno});
    for (const int monster : {1000, 1001}) KillMonster(anna, monster);
    // She is at x 30 with a single message and no time for the way. The server has to accept this
    // here, so that her attack from there counts.
    anna.CallGame("UPDATE_VELOCITY_ROTATION", R"("vPos":{"x":30,"y":0,"z":0})");
    anna.CallGame("UPDATE_PLAYER_ATTACK_MONSTER", R"("weaponIndex":1110000005,"ml":[1003])");
    EXPECT_NE(anna.LastPush("SYNC_MONSTER_DAMAGE").find("\"UID\":1003"), std::string::npos);
}

TEST_F(HostRaids, RevivedPlayersDoNotStandInsideEachOther) {
    StartRaid({&anna, &bruno});
    for (const int monster : {1000, 1001}) KillMonster(bruno, monster);
    // The first attack kills Anna, but her client still leads the monsters, so that the second one
    // reaches Bruno.
    for (const int victim : {0, 1}) LetBossAttack(victim);
    Advance(65);  // a slow connection has delayed the offer
    // A set keeps equal values once, so two players on the same spot would leave a single element.
    std::set<std::string> positions;
    for (TestPlayer* player : {&anna, &bruno}) {
        EXPECT_EQ(TestHost::FindJsonValue(player->CallGame("ANS_PLAYER_REVIVAL", "\"UT\":1"), "RS"), "0");
        positions.insert(TestHost::FindJsonValue(player->LastPush("SYNC_RESPAWN"), "x"));
    }
    EXPECT_EQ(positions.size(), 2u) << *positions.begin();
}

}  // namespace
