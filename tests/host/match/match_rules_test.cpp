// Rules of running matches: respawning, dropped weapons, the bomb, and messages to the team.
#include "tests/host/match/running_match.h"

namespace {

using HostMatchRules = RunningMatch;

TEST_F(HostMatchRules, RespawnedPlayersAreProtectedAsLongAsTheyAreTold) {
    StartMatch({&anna, &bruno}, R"("eMI":0,"RO":{"GK":40,"GT":300,"GRW":1})");
    // The start of the match has brought respawn pushes of its own. They are discarded so that the
    // loop below waits for the respawn after the suicide.
    anna.CountNewPushes("");
    anna.CallGame("UPDATE_SUICIDE");
    while (anna.LastPush("SYNC_RESPAWN").empty()) Advance(0.1);
    // Stops 0.6 seconds before the announced end. If 3 seconds are announced, the first attack
    // lasts from 2.4 to 2.9 and must do nothing, while the second begins at 3.1 and must hurt. The
    // steps of the loop above can shift this by up to 0.1 seconds.
    Advance(std::stod(TestHost::FindJsonValue(anna.LastPush("SYNC_RESPAWN"), "superModeTime")) - 0.6);
    for (const bool isSafe : {true, false}) {
        Kill(bruno, 0);  // takes half a second
        EXPECT_EQ(anna.CountNewPushes("SYNC_DAMAGE") == 0, isSafe);
        Advance(0.2);
    }
}

TEST_F(HostMatchRules, PlantingAndTheFuseTakeAsLongAsPlayersAreTold) {
    StartMatch({&anna, &bruno}, R"("eMI":8,"RO":{"GK":1,"GT":120,"GRW":1})");
    // Gives up after 100 seconds, so that a push that never comes fails the comparison instead of
    // hanging the test.
    const auto secondsUntil = [&](const char* push) {
        double seconds = 0;
        for (; bruno.LastPush(push).empty() && seconds < 100; seconds += 0.1) Advance(0.1);
        return seconds;
    };
    const auto announcedTime = [&](const char* push, const char* time) {
        return std::stod(TestHost::FindJsonValue(bruno.LastPush(push), time));
    };
    anna.CallGame("UPDATE_START_SETUP_C4", "\"SI\":1");
    // Sent without waiting for the planting time. The push about the planted bomb must still come
    // only when the announced time has passed.
    anna.CallGame("UPDATE_FINISH_SETUP_C4", R"("SI":1,"Pos":{"x":1,"y":0,"z":0},"Rot":{"x":0,"y":0,"z":0})");
    // The arguments may be evaluated in either order. This does no harm, because the push with the
    // announced time has arrived before each wait begins.
    EXPECT_NEAR(secondsUntil("SYNC_FINISH_SETUP_C4"), announcedTime("SYNC_START_SETUP_C4", "ST"), 0.2);
    EXPECT_NEAR(secondsUntil("SYNC_ROUND_END"), announcedTime("SYNC_FINISH_SETUP_C4", "bombTime"), 0.2);
}

TEST_F(HostMatchRules, ASuicidalPlayerGivesTheEnemiesOnlyFewPoints) {
    StartMatch({&anna, &bruno, &clara}, R"("eMI":0,"RO":{"GK":40,"GT":300,"GRW":2})");
    const auto killHerselfFor = [&](double seconds) {
        bruno.CountNewPushes("");
        // Repeats the message every half second whether she is alive or not, so that she dies
        // again as soon as she can.
        for (double i = 0; i < seconds; i += 0.5, Advance(0.5)) anna.CallGame("UPDATE_SUICIDE");
        return bruno.LastPush("SYNC_GAME_REPLICATION_INFO");
    };
    const std::string firstPoint = killHerselfFor(1);
    EXPECT_EQ(TestHost::FindJsonValue(firstPoint, "type") + TestHost::FindJsonValue(firstPoint, "value1"),
              "11")
        << "the enemies didn't get a point";
    // Five points in all, the first one included, although she has gone on for 200 more seconds.
    EXPECT_EQ(TestHost::FindJsonValue(killHerselfFor(200), "value1"), "5");
    EXPECT_LT(bruno.CountNewPushes("SYNC_RESPAWN"), 15) << "her respawn time doesn't grow";
    Advance(35);
    Kill(bruno, 0);
    Advance(2);
    // One respawn ends the long wait, and the other follows Bruno's kill within the two seconds.
    EXPECT_EQ(bruno.CountNewPushes("SYNC_RESPAWN"), 2)
        << "her respawn time is still long although an enemy has killed her";
}

// Otherwise a player could get new grenades again and again.
TEST_F(HostMatchRules, RepeatedSuicidesDelayTheRespawn) {
    StartMatch({&anna, &bruno, &clara}, R"("eMI":0,"RO":{"GK":40,"GT":1000,"GRW":2})");
    // Returns the respawn time after three lives, each with a kill and a suicide.
    const auto respawnTime = [&](double lifetime) {
        double seconds = 0;
        for (int life = 0; life < 3; ++life) {
            Advance(lifetime);
            // A kill of her own doesn't spare her the delay: the time must grow although she kills
            // an enemy in each life.
            Kill(anna, 8);
            anna.CallGame("UPDATE_SUICIDE");
            clara.CountNewPushes("");
            // The prefix names character 0, because Bruno has just been killed and respawns too.
            // The limit leaves room for the longest expected wait, which is below 10 * 8 = 80
            // seconds.
            for (seconds = 0; clara.CountNewPushes(R"(SYNC_RESPAWN {"charIndex":0,)") == 0 && seconds < 100;
                 ++seconds)
                Advance(1);
        }
        return seconds;
    };
    const double normalTime = respawnTime(30);
    EXPECT_LT(normalTime, 10);
    // Each of the three short lives doubles the time: 4 seconds would become 8, 16 and then 32.
    // After lives of 30 seconds, it must not grow. Both results are whole numbers of steps, so
    // that they can be compared exactly.
    EXPECT_EQ(respawnTime(5), normalTime * 8) << "the respawn time doesn't double with each suicide";
}

// In the waiting room, Clara was in the same team as Anna.
TEST_F(HostMatchRules, TeamMessagesReachNoEnemies) {
    FakeConnection annasChat("lobbychathub"), clarasChat("lobbychathub");
    anna.Call(annasChat, "ANS_LOBBY_CHAT_LOGIN", R"("NN":"Anna")");
    clara.Call(clarasChat, "ANS_LOBBY_CHAT_LOGIN", R"("NN":"Clara")");
    for (const auto& [mode, areTeammates] : {std::pair("0", true), {"2", false}}) {
        StartMatch({&anna, &bruno, &clara},
                   "\"eMI\":" + std::string(mode) + R"(,"RO":{"GK":5,"GT":60,"GRW":1})");
        clara.CountNewPushes("");
        clarasChat.pushes.clear();
        anna.Call(annasChat, "UPDATE_USER_CHAT", R"("CT":2,"_msg":"I hide behind the crane")");
        anna.CallGame("UPDATE_RADIO_MESSAGE", R"("voiceType":1,"voiceCategory":3)");
        // The bool counts as 1 or 0, so that a team mate must get the message exactly once.
        EXPECT_EQ(clarasChat.pushes.size(), areTeammates);
        EXPECT_EQ(clara.CountNewPushes("SYNC_RADIO_MESSAGE"), areTeammates);
        // Passes the time limit of 60 seconds, so that this match is over before the next one
        // starts.
        Advance(70);
    }
    // Both connections are local to this test, so the hubs must hear of their end before they are
    // destroyed.
    for (FakeConnection* connection : {&annasChat, &clarasChat}) hubs->OnDisconnected(*connection);
}

TEST_F(HostMatchRules, EliminationPlayersFightWithTheGunsThatTheyFind) {
    StartMatch({&anna, &bruno}, R"("eMI":13,"RO":{"GK":5,"GT":60,"GRW":1})");
    Kill(anna, 8);
    EXPECT_EQ(bruno.LastPush("SYNC_DAMAGE"), "") << "she started with a gun";
    // Returns the result code, which is "0" if the player has got the gun.
    const auto pickUp = [](TestPlayer& player, int weaponNumber) {
        return TestHost::FindJsonValue(
            player.CallGame("ANS_GET_DROP_ITEM",
                            "\"WS\":0,\"ISCW\":true,\"GUID\":" + std::to_string(weaponNumber)),
            "RS");
    };
    EXPECT_NE(pickUp(anna, 2), "0") << "she picked up a gun that lies too far away";
    EXPECT_EQ(pickUp(anna, 1), "0");
    EXPECT_EQ(bruno.LastPush("SYNC_WEAPON_INFO"),
              R"(SYNC_WEAPON_INFO {"charIndex":0,"weaponIndex":1110000005,"WS":0})");
    // Anna holds this gun now, and nobody else can take it.
    EXPECT_NE(pickUp(bruno, 1), "0");
    EXPECT_EQ(pickUp(bruno, 2), "0");
    Kill(anna, 8);
    EXPECT_EQ(TestHost::FindJsonValue(bruno.LastPush("SYNC_DIE"), "ID"), "1110000009")
        << "he dropped his knife instead of his gun";
    Advance(10);
    EXPECT_EQ(Winner(bruno), 0);
}

TEST_F(HostMatchRules, DroppedGunsDisappearForEverybodyAtOnce) {
    StartMatch({&anna, &bruno}, R"("eMI":0,"RO":{"GK":40,"GT":600,"GRW":1})");
    bruno.CallGame("UPDATE_SUICIDE");
    const std::string weaponNumber = TestHost::FindJsonValue(anna.LastPush("SYNC_DIE"), "GUID");
    Advance(20);
    // The gun must still lie there after 20 seconds and be gone after 24.
    EXPECT_EQ(anna.LastPush("SYNC_REMOVE_DROP_ITEM"), "");
    Advance(4);
    EXPECT_EQ(anna.LastPush("SYNC_REMOVE_DROP_ITEM"),
              "SYNC_REMOVE_DROP_ITEM {\"GUID\":" + weaponNumber + "}");
}

TEST_F(HostMatchRules, PlayersWithOnlyAKnifeDropNothing) {
    StartMatch({&anna, &bruno}, R"("eMI":13,"RO":{"GK":5,"GT":60,"GRW":1})");
    bruno.CallGame("UPDATE_SUICIDE");
    EXPECT_EQ(TestHost::FindJsonValue(anna.LastPush("SYNC_DIE"), "ID"), "0");
}

// All players start a round with the weapons that they have brought, but their clients are told a moment
// later.
TEST_F(HostMatchRules, WeaponsCannotBeDroppedAsARoundBegins) {
    StartMatch({&anna, &bruno}, R"("eMI":8,"RO":{"GK":5,"GT":60,"GRW":3})");
    bruno.CallGame("UPDATE_SUICIDE");
    Advance(5);
    // Two players in two rounds make four respawns, counted from the start of the match.
    EXPECT_EQ(bruno.CountNewPushes("SYNC_RESPAWN"), 4) << "two players didn't respawn in both rounds";
    anna.CallGame("UPDATE_DROP_ITEM", R"("SI":0,"NEWSI":1,"CA":10,"MA":20)");
    // Until this message, her request to drop the gun is ignored. The push below shows that she
    // still has it, and the same request succeeds afterwards.
    anna.CallGame("UPDATE_CHANGE_WEAPON_SLOT", "\"slot\":0");
    EXPECT_EQ(bruno.LastPush("SYNC_DROP_ITEM"), "");
    EXPECT_EQ(bruno.LastPush("SYNC_WEAPON_INFO"),
              R"(SYNC_WEAPON_INFO {"charIndex":0,"weaponIndex":1110000005,"WS":0})");
    anna.CallGame("UPDATE_DROP_ITEM", R"("SI":0,"NEWSI":1,"CA":10,"MA":20)");
    EXPECT_NE(bruno.LastPush("SYNC_DROP_ITEM"), "");
}

}  // namespace
