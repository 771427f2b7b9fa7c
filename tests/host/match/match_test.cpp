// Matches over real connections, from the loading screen to the results.
#include "tests/host/match/match_over_network.h"

namespace {

using HostMatches = MatchOverNetwork;

// Follows one match push by push. NextPush fixes the exact order where it matters, while ReadUntil
// skips pushes that may come in between.
TEST_F(HostMatches, TheFirstTeamToReachTheGoalWins) {
    StartLoading(R"("eMI":0,"RO":{"GK":2,"GT":300,"GRW":2})");
    // Each client gets all players, its own included.
    EXPECT_EQ(NextPush(*anna), "SYNC_ENTER_WORLD {\"RUI\":[\"" + anna->userKey + "\",\"p2\"]}");
    EXPECT_EQ(NextPush(*anna), R"(SYNC_ENTER_MY_INFO {"charIndex":0,"team":0,"nickName":"Anna"})");
    for (const auto& [index, name] : {std::pair(0, "Anna"), {8, "Bruno"}}) {
        const std::string playerInfo = NextPush(*anna);
        // The first 14 characters are the name of the push. Joined with the index and the
        // nickname, they give "SYNC_PLAYER_IN0Anna" and "SYNC_PLAYER_IN8Bruno", so that one
        // comparison checks all three.
        EXPECT_EQ(playerInfo.substr(0, 14) + FindJsonValue(playerInfo, "charIndex") +
                      FindJsonValue(playerInfo, "nickName"),
                  "SYNC_PLAYER_IN" + std::to_string(index) + name);
        EXPECT_NE(
            playerInfo.find(
                R"("equipWeaponInfos":[{"ES":0,"WID":1110000005,"CMA":90,"MG":30},{"ES":1,"WID":1110000011,"CMA":85,"MG":35},)"),
            playerInfo.npos)
            << playerInfo;
    }
    anna->SendToGame("UPDATE_LOADING_END", "\"UT\":0");
    EXPECT_EQ(NextPush(*anna), "SYNC_WAIT_OTHER_PLAYER {}");
    bruno->SendToGame("UPDATE_LOADING_END", "\"UT\":0");
    // The match begins only now, when the last player has finished loading.
    EXPECT_EQ(
        NextPush(*anna),
        R"(SYNC_GAME_REPLICATION_INFO_ALL {"blScore":0,"grScore":0,"goalKill":2,"goalTime":300,"goalRoundWin":2})");
    EXPECT_EQ(
        NextPush(*anna),
        R"(SYNC_RESPAWN {"charIndex":0,"vPos":{"x":-5,"y":0,"z":0},"rot":{"x":0,"y":0,"z":0,"w":1},"superModeTime":3})");
    EXPECT_EQ(FindJsonValue(NextPush(*anna), "charIndex"), "8");
    EXPECT_EQ(
        NextPush(*anna),
        R"(SYNC_ROUND_START_READY {"waitingTime":5,"goalKill":2,"goalTime":300,"goalRoundWin":2,"HBCI":-1})");
    EXPECT_EQ(NextPush(*anna), "SYNC_ROUND_START {}");

    for (int kill = 1; kill <= 2; ++kill) {
        // Before the first kill, the round must have begun. Before the second, Bruno must have
        // respawned, as shots at a dead player would do nothing.
        ReadUntil(*anna, kill == 1 ? "SYNC_ROUND_TIME" : "SYNC_RESPAWN");
        // The servers' clock runs twenty times as fast here, so that three seconds of protection
        // last 150 milliseconds. The other 50 are a reserve.
        std::this_thread::sleep_for(
            std::chrono::milliseconds(3000 / 20 + 50));  // players are protected after they have spawned
        for (int shot = 1; shot <= 5; ++shot) {
            std::this_thread::sleep_for(std::chrono::milliseconds(25));  // the weapon doesn't fire faster
            Shoot(*anna, 8, 0);
            EXPECT_TRUE(ReadUntil(*bruno, "SYNC_FIRE")
                            .starts_with(R"(SYNC_FIRE {"charIndex":0,"weaponIndex":1110000005,)"));
            // Each hit takes 24 points, which leaves 76, 52, 28 and 4. The fifth takes only the 4
            // points that are left, so that health ends at exactly 0.
            EXPECT_EQ(ReadUntil(*anna, "SYNC_DAMAGE"),
                      "SYNC_DAMAGE {\"victimCharIndex\":8,\"attackerIndex\":0,\"damage\":" +
                          std::to_string(shot < 5 ? 24 : 4) + ",\"hitNodeType\":0,\"health\":" +
                          std::to_string(shot < 5 ? 100 - 24 * shot : 0) + ",\"WID\":1110000005,\"AC\":0}");
        }
        const std::string death = NextPush(*anna);
        EXPECT_EQ(FindJsonValue(death, "killerIndex") + FindJsonValue(death, "hitNode"), "00")
            << "she isn't the killer, or it wasn't a head shot";
        EXPECT_EQ(NextPush(*anna), "SYNC_USER_REPLICATION_INFO {\"charIndex\":0,\"type\":1,\"value\":" +
                                       std::to_string(kill) + "}");
        // The closing part of the push is left out, because only the first team's score matters
        // here.
        ReadUntil(*anna, "SYNC_GAME_REPLICATION_INFO {\"type\":0,\"value1\":" + std::to_string(kill));
    }
    const std::string end = NextPush(*anna);
    EXPECT_TRUE(end.starts_with(R"(SYNC_GAME_END {"winTeam":0,"teamAScore":2,"teamBScore":0)")) << end;
    // Without the limit, substr would throw if her key were missing, and the message of the check
    // above would be the only hint. Now the rest is simply empty.
    const std::string annasResult = end.substr(std::min(end.find("\"ukey\":\"" + anna->userKey), end.size()));
    const int experience = std::stoi(FindJsonValue(annasResult, "GE")),
              gold = std::stoi(FindJsonValue(annasResult, "GG"));
    EXPECT_TRUE(experience >= 50 && gold >= 50)
        << "she has got too little for the victory and the kills: " << annasResult;
    // She began without experience, so that her total equals what she has gained. Gold starts at
    // 5000 and grows by the gain.
    EXPECT_EQ(FindJsonValue(annasResult, "TE"), std::to_string(experience));
    EXPECT_EQ(FindJsonValue(annasResult, "TG"), std::to_string(5000 + gold));
    // Bruno's key must not reach Anna, not even in the results.
    EXPECT_EQ(end.find(bruno->userKey), end.npos);
    // Asks again until no room is left. Only then is the match completely over, and the profile
    // can be compared with the results.
    while (FindJsonValue(anna->CallGame("ANS_ROOM_LIST"), "RC") != "0") {
    }
    const std::string profile = anna->CallLobby("ANS_USER_PROFILE");
    EXPECT_NE(profile.find("\"userbaselog\":[" + std::to_string(experience) + ",1,0,2,0,0,2,"), profile.npos)
        << profile;
    // Two kills with five shots each make ten shots, and all ten have hit.
    EXPECT_NE(profile.find("\"userweaponlog\":[10,10,0,"), profile.npos) << profile;
    // A normal match must leave nothing in the log.
    EXPECT_EQ(TakeLog(), std::vector<std::string>());
}

TEST_F(HostMatches, PlayersDoNotSpawnBesideEnemies) {
    StartLoading(R"("eMI":2,"RO":{"GK":2,"GT":300,"GRW":2})");
    for (GameClient* client : BothPlayers()) client->SendToGame("UPDATE_LOADING_END", "\"UT\":0");
    // The two declarations are evaluated from left to right, so that the pushes are read in the
    // order in which they came.
    const std::string first = ReadUntil(*anna, "SYNC_RESPAWN"), second = ReadUntil(*anna, "SYNC_RESPAWN");
    // The second player must appear 60 units away from the first, not at a neighbouring point.
    EXPECT_NE(first.find(R"("vPos":{"x":0,)"), first.npos) << first;
    EXPECT_NE(second.find(R"("vPos":{"x":60,)"), second.npos) << second;
}

// In the waiting room, all three were in teams, which have no meaning in a death match.
TEST_F(HostMatches, OnlyOnePlayerWinsADeathMatch) {
    GameClient clara(port, "Clara");
    StartLoading(R"("eMI":2,"RO":{"GK":1,"GT":1000,"GRW":2})", &clara);
    for (GameClient* client : {anna.get(), bruno.get(), &clara})
        client->SendToGame("UPDATE_LOADING_END", "\"UT\":0");
    ReadUntil(*anna, "SYNC_ROUND_TIME");
    // Four seconds on the servers' clock, one more than the protection lasts.
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    // If teams counted, this would leave one side empty and end the match. It must go on until
    // Anna has killed Clara.
    bruno->SendToGame("UPDATE_EXIT_WORLD", "\"x\":0");  // the only player in his team
    ReadUntil(*anna, "SYNC_PLAYER_OUT");
    for (int shot = 0; shot < 5; ++shot) Shoot(*anna, 1);
    const std::string won = ReadUntil(*anna, "SYNC_GAME_END"), lost = ReadUntil(clara, "SYNC_GAME_END");
    // Each client gets its own version of the result: 0 for Anna, who has won, and 1 for Clara,
    // although both have low character indexes.
    EXPECT_EQ(FindJsonValue(won, "winTeam") + FindJsonValue(lost, "winTeam"), "01");
    const auto gain = [&](const std::string& name) {
        // Cuts off everything before the player's name, so that the first "GE" found is that
        // player's own.
        return std::stoi(FindJsonValue(won.substr(won.find("\"nn\":\"" + name)), "GE"));
    };
    EXPECT_GT(gain("Anna"), gain("Clara"));
}

TEST_F(HostMatches, APlantedBombDecidesTheRound) {
    StartLoading(R"("eMI":8,"RO":{"GK":1,"GT":120,"GRW":1})");
    for (GameClient* client : BothPlayers()) client->SendToGame("UPDATE_LOADING_END", "\"UT\":0");
    // Anna, who has index 0, carries the bomb.
    EXPECT_EQ(FindJsonValue(ReadUntil(*bruno, "SYNC_ROUND_START_READY"), "HBCI"), "0");
    ReadUntil(*anna, "SYNC_ROUND_TIME");
    const std::string site = R"("SI":1,"Pos":{"x":1,"y":0,"z":0},"Rot":{"x":0,"y":0,"z":0})";
    bruno->SendToGame("UPDATE_FINISH_SETUP_C4", site);  // Bruno doesn't have the bomb
    anna->SendToGame("UPDATE_FINISH_SETUP_C4", site);   // Anna hasn't started
    anna->SendToGame("UPDATE_START_SETUP_C4", "\"SI\":1");
    // The cancelled attempt must not count, so that the finish in the next line has nothing to
    // complete.
    anna->SendToGame("UPDATE_CANCEL_SETUP_C4", "\"SI\":1");
    anna->SendToGame("UPDATE_FINISH_SETUP_C4", site);
    anna->SendToGame("UPDATE_START_SETUP_C4", "\"SI\":1");
    anna->SendToGame("UPDATE_FINISH_SETUP_C4",
                     site);  // the connection has delayed the start, so that both messages arrive together
    // Waits for an answer on the same connection, so that the messages above have reached the
    // server before the pause begins.
    anna->CallGame("ANS_ROOM_LIST");
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    // This second start must neither cancel nor replace the planting that is under way.
    anna->SendToGame("UPDATE_START_SETUP_C4", "\"SI\":1");  // Anna gets no answer, and tries again
    EXPECT_EQ(FindJsonValue(ReadUntil(*bruno, "SYNC_FINISH_SETUP_C4"), "CI"), "0");
    bruno->SendToGame("UPDATE_START_DEFUSE_C4", "\"SI\":1");
    bruno->SendToGame("UPDATE_FINISH_DEFUSE_C4", "\"SI\":1");  // much too early
    // The early finish must not have defused the bomb. After the cancellation, the fuse burns down
    // as if Bruno had done nothing.
    bruno->SendToGame("UPDATE_CANCEL_DEFUSE_C4", "\"SI\":1");
    ReadUntil(*bruno, "SYNC_DIE");  // everybody near the bomb
    // The explosion itself wins the round for the first team, which leads by 1 to 0 and so reaches
    // the goal of the match.
    EXPECT_EQ(ReadUntil(*bruno, "SYNC_ROUND_END"),
              R"(SYNC_ROUND_END {"winTeam":0,"EndType":1,"teamAScore":1,"teamBScore":0,"ATS":0})");
    const std::string end = ReadUntil(*bruno, "SYNC_GAME_END");
    EXPECT_EQ(FindJsonValue(end, "winTeam"), "0");
    EXPECT_EQ(FindJsonValue(end.substr(end.find("\"nn\":\"Anna\"")), "S"), "300")
        << "the bomb isn't in her score";
}

TEST_F(HostMatches, ASecondDefuserDoesNotInterruptTheFirst) {
    GameClient clara(port, "Clara");
    // The last argument puts Clara into Bruno's team, so that both are defenders.
    StartLoading(R"("eMI":8,"RO":{"GK":1,"GT":120,"GRW":1})", &clara, 1);
    for (GameClient* client : {anna.get(), bruno.get(), &clara})
        client->SendToGame("UPDATE_LOADING_END", "\"UT\":0");
    ReadUntil(*anna, "SYNC_ROUND_TIME");
    anna->SendToGame("UPDATE_START_SETUP_C4", "\"SI\":1");
    anna->SendToGame("UPDATE_FINISH_SETUP_C4",
                     R"("SI":1,"Pos":{"x":1,"y":0,"z":0},"Rot":{"x":0,"y":0,"z":0})");
    ReadUntil(*bruno, "SYNC_FINISH_SETUP_C4");
    bruno->SendToGame("UPDATE_START_DEFUSE_C4", "\"SI\":1");
    std::this_thread::sleep_for(std::chrono::milliseconds(150));  // three seconds on the servers' clock
    clara.SendToGame("UPDATE_START_DEFUSE_C4", "\"SI\":1");
    clara.SendToGame("UPDATE_CANCEL_DEFUSE_C4", "\"SI\":1");
    // Clara's messages travel over another connection than Bruno's. Waiting for this push makes
    // sure that the server has handled them before Bruno finishes. Otherwise his message could
    // overtake hers, and the test would prove nothing.
    ReadUntil(*anna, "SYNC_CANCEL_DEFUSE_C4");
    bruno->SendToGame("UPDATE_FINISH_DEFUSE_C4", "\"SI\":1");
    // Bruno has index 8. His progress must have survived both Clara's start and her cancellation.
    EXPECT_EQ(FindJsonValue(ReadUntil(*anna, "SYNC_FINISH_DEFUSE_C4"), "CI"), "8");
}

// The bomb sites are near the defenders' spawn points, so that the teams swap spawn points with their sides.
TEST_F(HostMatches, TeamsSwapSpawnPointsWithTheirSides) {
    StartLoading(R"("eMI":8,"RO":{"GK":1,"GT":120,"GRW":2,"TC":true})");
    for (GameClient* client : BothPlayers()) client->SendToGame("UPDATE_LOADING_END", "\"UT\":0");
    for (const int round : {1, 2}) {
        // Both respawns are read in each round, whichever player comes first.
        for (int i = 0; i < 2; ++i) {
            const std::string respawn = ReadUntil(*anna, "SYNC_RESPAWN");
            // In round 1, character 0 attacks. In round 2, the comparison with "0" must be false,
            // so that character 8 is the attacker.
            const bool isAttacker = (FindJsonValue(respawn, "charIndex") == "0") == (round == 1);
            // Defenders spawn at x = 5. The push must lack this position exactly if the player
            // attacks.
            EXPECT_EQ(respawn.find("\"vPos\":{\"x\":5,") == respawn.npos, isAttacker)
                << round << ": " << respawn;
        }
        ReadUntil(*anna, "SYNC_ROUND_TIME");
        if (round == 2) break;
        // The bomb goes to the second site here. Its explosion ends the round, which leads to the
        // swap.
        anna->SendToGame("UPDATE_START_SETUP_C4", "\"SI\":2");
        anna->SendToGame("UPDATE_FINISH_SETUP_C4",
                         R"("SI":2,"Pos":{"x":1,"y":0,"z":0},"Rot":{"x":0,"y":0,"z":0})");
        ReadUntil(*anna, "SYNC_FINISH_SETUP_C4");
        // Joins while the bomb is planted, because a late player must also learn about the bomb.
        GameClient clara(port, "Clara");
        EXPECT_EQ(FindJsonValue(clara.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")"), "S"), "2");
        clara.CallGame("ANS_INTRUSION_START");
        clara.CallGame("ANS_INTRUSION_LOADING_END");
        EXPECT_EQ(FindJsonValue(ReadUntil(clara, "SYNC_BLASTING_MODE_STATE_INFO"), "BS"), "2");
        // She leaves before the next round, since the loop reads just two respawns per round.
        clara.SendToGame("UPDATE_EXIT_WORLD", "\"x\":0");
    }
}

TEST_F(HostMatches, PlayersCanJoinARunningMatch) {
    StartLoading(R"("eMI":0,"RO":{"GK":20,"GT":1000,"GRW":2})");
    GameClient clara(port, "Clara");
    // Joining is refused between the loading screen and the start. The same request succeeds
    // below, once the round is running.
    EXPECT_EQ(FindJsonValue(clara.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")"), "RS"), "2050")
        << "she joined while the match was loading";
    for (GameClient* client : BothPlayers()) client->SendToGame("UPDATE_LOADING_END", "\"UT\":0");
    ReadUntil(*anna, "SYNC_ROUND_TIME");
    EXPECT_EQ(FindJsonValue(clara.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")"), "S"), "2");
    const std::string loadingInfo = clara.CallGame("ANS_INTRUSION_START");
    EXPECT_NE(loadingInfo.find("{\"UKey\":\"" + clara.userKey + "\",\"CID\":1131000014,\"BID\":[1110000005,"),
              loadingInfo.npos)
        << loadingInfo;
    const std::string snapshot = clara.CallGame("ANS_INTRUSION_LOADING_END");
    // With one player on each side, she gets a place in the first team and the next free index
    // there, 1.
    EXPECT_NE(snapshot.find("{\"UKey\":\"" + clara.userKey +
                            R"(","NN":"Clara","T":0,"TE":0,"CID":1131000014,"CI":1,)"),
              snapshot.npos)
        << snapshot;
    // npos is the same constant for every string, so that it doesn't matter which one supplies it
    // here.
    EXPECT_NE(ReadUntil(*bruno, "SYNC_INTRUSION_START_PLAYER_INFO").find(R"("NN":"Clara")"), snapshot.npos);
    const std::string respawn = ReadUntil(clara, "SYNC_RESPAWN");
    EXPECT_EQ(FindJsonValue(respawn, "charIndex"), "1");
    // Anna has spawned at x = -5, and Clara should appear a few units beside her.
    EXPECT_NE(respawn.find(R"("vPos":{"x":0,)"), respawn.npos)
        << "she didn't spawn beside her team mate: " << respawn;
    // Lets her protection run out, or Bruno's shot would do nothing.
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    Shoot(*bruno, 1);
    EXPECT_EQ(FindJsonValue(ReadUntil(clara, "SYNC_DAMAGE"), "victimCharIndex"), "1");

    GameClient dora(port, "Dora");
    dora.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
    // The first team already has two players and the second only one. Her wish must still count,
    // so it is sent before she begins to load.
    dora.SendToGame("UPDATE_CHANGE_TEAM", R"("RN":1,"TI":0)");
    dora.CallGame("ANS_INTRUSION_START");
    const std::string snapshotAfterChoice = dora.CallGame("ANS_INTRUSION_LOADING_END");
    EXPECT_NE(snapshotAfterChoice.find(R"("NN":"Dora","T":0,)"), snapshotAfterChoice.npos)
        << "her choice of the team was ignored";
}

TEST_F(HostMatches, WaitingPlayersAreToldThatTheMatchHasEnded) {
    StartLoading(R"("eMI":0,"RO":{"GK":20,"GT":1000,"GRW":2})");
    for (GameClient* client : BothPlayers()) client->SendToGame("UPDATE_LOADING_END", "\"UT\":0");
    ReadUntil(*anna, "SYNC_ROUND_TIME");
    GameClient clara(port, "Clara");
    // Clara is in the room but hasn't begun to load, so that she isn't a player of the match yet.
    EXPECT_EQ(FindJsonValue(clara.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")"), "S"), "2");
    // Bruno is the only player left, which ends the match.
    anna->SendToGame("UPDATE_EXIT_WORLD", "\"x\":0");
    // ReadUntil compares only the beginning, so that the short name also finds this longer one.
    EXPECT_EQ(ReadUntil(clara, "SYNC_FORCED_EXIT"), R"(SYNC_FORCED_EXIT_WAITING_ROOM {"RN":1,"RLT":2})");
    EXPECT_EQ(FindJsonValue(clara.CallGame("ANS_ROOM_LIST"), "RC"), "0");
}

TEST_F(HostMatches, PlayersWithoutAnAllowedWeaponAreLentOne) {
    StartLoading(R"("eMI":0,"RO":{"GK":20,"GT":300,"GRW":2,"SPW":true,"SPWT":4})");
    const std::string playerInfo = ReadUntil(*anna, "SYNC_PLAYER_IN");
    // The gun in slot 0 has been replaced by one that the room allows. The entry for slot 3
    // follows directly, which shows that the gun in slot 1 is gone and the knife has stayed.
    EXPECT_NE(
        playerInfo.find(
            R"("equipWeaponInfos":[{"ES":0,"WID":1110000009,"CMA":90,"MG":30},{"ES":3,"WID":1110000007,)"),
        playerInfo.npos)
        << playerInfo;
}

TEST_F(HostMatches, RocketsAreShownToEverybodyAndHurtOnce) {
    StartLoading(R"("eMI":0,"RO":{"GK":20,"GT":1000,"GRW":2,"SPW":true,"SPWT":8})");
    for (GameClient* client : BothPlayers()) client->SendToGame("UPDATE_LOADING_END", "\"UT\":0");
    ReadUntil(*anna, "SYNC_ROUND_TIME");
    std::this_thread::sleep_for(std::chrono::milliseconds(300));  // until nobody is protected any more
    // Bruno is listed twice on purpose. One explosion may hurt him only once.
    const std::string explosion = R"("WI":1110000215,"EP":{"x":5,"y":0,"z":0},"CIL":[8,8])";
    anna->SendToGame("UPDATE_EXPLOSION_LAUNCHER", explosion);  // no rocket was fired yet
    anna->SendToGame("UPDATE_FIRE_LAUNCHER",
                     R"("WI":1110000215,"SP":{"x":-5,"y":3,"z":0},"DP":{"x":5,"y":0,"z":0})");
    // The second message has no rocket left to explode.
    for (int i = 0; i < 2; ++i) anna->SendToGame("UPDATE_EXPLOSION_LAUNCHER", explosion);
    EXPECT_EQ(FindJsonValue(ReadUntil(*bruno, "SYNC_FIRE_LAUNCHER"), "WI"), "1110000215");
    const std::string damage = ReadUntil(*bruno, "SYNC_DAMAGE");
    // Exactly one hit must be missing from his health. If the damage were 60, it would have to be
    // 40. Repeated hits would show up in the loop at the end.
    EXPECT_EQ(FindJsonValue(damage, "health"),
              std::to_string(100 - std::stoi(FindJsonValue(damage, "damage"))));
    anna->SendToGame("UPDATE_FIRE_LAUNCHER",  // in the other direction
                     R"("WI":1110000215,"SP":{"x":-5,"y":3,"z":0},"DP":{"x":-50,"y":3,"z":0})");
    // The rocket flies towards x = -50, so that it can't explode at x = 5, where Bruno stands.
    anna->SendToGame("UPDATE_EXPLOSION_LAUNCHER", explosion);
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    // Serves as an end mark. It follows the explosions on Anna's connection, so that any damage
    // they cause reaches Bruno before it.
    anna->SendToGame("UPDATE_PLAYER_POS_STATE", "\"state\":1");
    // The first round of the loop checks an empty string, which passes. After that, each push
    // before the mark is checked, including late damage from the first rocket.
    for (std::string push; !push.starts_with("SYNC_PLAYER_POS_STATE"); push = NextPush(*bruno))
        EXPECT_FALSE(push.starts_with("SYNC_DAMAGE"));
}

TEST_F(HostMatches, TheLastPlayerWins) {
    StartLoading(R"("eMI":0,"RO":{"GK":2,"GT":300,"GRW":2})");
    for (GameClient* client : BothPlayers()) client->SendToGame("UPDATE_LOADING_END", "\"UT\":0");
    ReadUntil(*anna, "SYNC_ROUND_TIME");
    bruno->SendToGame("UPDATE_EXIT_WORLD", "\"x\":0");
    EXPECT_EQ(NextPush(*anna), R"(SYNC_PLAYER_OUT {"charIndex":8})");
    EXPECT_EQ(FindJsonValue(NextPush(*anna), "winTeam"), "0");
    const std::string profile = anna->CallLobby("ANS_USER_PROFILE");
    // Winning because the opponent has left must not add to the record.
    EXPECT_NE(profile.find(",0,0,0,0,0,0,"), profile.npos)
        << "two friends could collect victories: " << profile;
    // The client reports its own training result, and a million kills must not appear in the
    // answer.
    EXPECT_EQ(anna->CallGame("ANS_TRAINING_GAME_END", R"("Kill":1000000,"Death":0)").find("1000000"),
              std::string::npos);
}

TEST_F(HostMatches, ACrashWhileLoadingDoesNotDelayTheMatch) {
    GameClient clara(port, "Clara");
    StartLoading(R"("eMI":0,"RO":{"GK":2,"GT":300,"GRW":2})", &clara);
    // Clara never reports the end of loading, and she doesn't say goodbye either.
    clara.game->DropConnection();
    for (GameClient* client : BothPlayers()) client->SendToGame("UPDATE_LOADING_END", "\"UT\":0");
    // The space after the name keeps SYNC_ROUND_START_READY from ending the loop.
    for (std::string next; !next.starts_with("SYNC_ROUND_START "); next = NextPush(*anna))
        ASSERT_FALSE(next.starts_with("SYNC_LEAVE_WAITING_ROOM"))
            << "the match started only after her session had ended";
}

TEST_F(HostMatches, DisconnectedPlayersCanReturn) {
    StartLoading(
        R"("eMI":2,"RO":{"GK":20,"GT":300,"GRW":2})");  // other players can't join a match of this mode late
    for (GameClient* client : BothPlayers()) client->SendToGame("UPDATE_LOADING_END", "\"UT\":0");
    ReadUntil(*anna, "SYNC_ROUND_TIME");
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    // Gives Bruno one kill, which must still be there when he returns.
    for (int shot = 0; shot < 5; ++shot) Shoot(*bruno, 0);
    ReadUntil(*anna, "SYNC_DIE");

    // A second login under the same name replaces the first connection while Bruno is in the
    // match.
    GameClient returned(port, "Bruno");  // Bruno has restarted his game after a crash
    GameClient clara(port, "Clara");
    ReadUntil(*anna, "SYNC_PLAYER_OUT");
    EXPECT_EQ(NextPush(*anna), "SYNC_WAIT_OTHER_PLAYER {}");
    const std::string roomsForBruno = returned.CallGame("ANS_ROOM_LIST"),
                      roomsForClara = clara.CallGame("ANS_ROOM_LIST");
    // The room list marks the running match as open to Bruno, while Clara, who has never played in
    // it, gets zeros in both fields.
    EXPECT_EQ(FindJsonValue(roomsForBruno, "GST") + FindJsonValue(roomsForBruno, "AI"), "11");
    EXPECT_EQ(FindJsonValue(roomsForClara, "GST") + FindJsonValue(roomsForClara, "AI"), "00");
    EXPECT_EQ(FindJsonValue(clara.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")"), "RS"),
              "2048");  // eRtn_Room_Disallow_Intrusion
    // Quick join must lead him back to his own match instead of a new room.
    const std::string joinedRoom = returned.CallGame("ANS_QUICK_JOIN");
    EXPECT_EQ(FindJsonValue(joinedRoom, "S"), "2") << "he isn't in the running match";
    EXPECT_NE(joinedRoom.find("{\"TI\":1,\"UKey\":\"" + returned.userKey), joinedRoom.npos) << joinedRoom;
    EXPECT_EQ(FindJsonValue(returned.CallGame("ANS_INTRUSION_START"), "RS"), "0");
    const std::string snapshot = returned.CallGame("ANS_INTRUSION_LOADING_END");
    EXPECT_EQ(FindJsonValue(snapshot.substr(snapshot.find("\"NN\":\"Bruno\"")), "KC"), "1")
        << "his kills are lost";
    ReadUntil(*anna, "SYNC_INTRUSION_START_PLAYER_INFO");
    for (GameClient* client : {anna.get(), &returned}) {
        ReadUntil(*client, "SYNC_ROUND_START_READY");
        // The round goes on with the time that was left. A value of 300 would mean that it had
        // started again.
        EXPECT_LT(std::stoi(FindJsonValue(ReadUntil(*client, "SYNC_ROUND_TIME"), "roundTime")), 300);
    }

    GameClient restarted(port, "Bruno");
    ReadUntil(*anna, "SYNC_WAIT_OTHER_PLAYER");
    // He hasn't joined again, so that this message gives up the place that was kept for him. Anna
    // then needn't wait any longer and wins at once.
    restarted.SendToGame("UPDATE_EXIT_WORLD", "\"x\":0");  // Bruno declines to return
    ReadUntil(*anna, "SYNC_LEAVE_WAITING_ROOM");
    EXPECT_EQ(FindJsonValue(NextPush(*anna), "winTeam"), "0");
}

TEST_F(HostMatches, ClosingTheGameDoesNotSaveALostRound) {
    StartLoading(R"("eMI":8,"RO":{"GK":3,"GT":120,"GRW":3})");
    for (GameClient* client : BothPlayers()) client->SendToGame("UPDATE_LOADING_END", "\"UT\":0");
    ReadUntil(*anna, "SYNC_ROUND_TIME");
    GameClient returned(port, "Bruno");
    // His new login takes him out of the round, which counts for Anna's team.
    EXPECT_EQ(FindJsonValue(ReadUntil(*anna, "SYNC_ROUND_END"), "teamAScore"), "1");
    ReadUntil(*anna, "SYNC_WAIT_OTHER_PLAYER");
    returned.CallGame("ANS_QUICK_JOIN");
    returned.CallGame("ANS_INTRUSION_START");
    // The score that he gets on his return already includes the lost round.
    EXPECT_EQ(FindJsonValue(returned.CallGame("ANS_INTRUSION_LOADING_END"), "ATS"), "1");
    // The braces exclude SYNC_ROUND_START_READY, so that this waits until the next round really
    // begins.
    ReadUntil(returned, "SYNC_ROUND_START {}");
}

TEST_F(HostMatches, DisconnectedPlayersAreNotAwaitedForever) {
    StartLoading(R"("eMI":8,"RO":{"GK":3,"GT":120,"GRW":3})");
    anna->SendToGame("UPDATE_LOADING_END", "\"UT\":0");
    // The object stays until the end of the test, so that Bruno is logged in but never returns to
    // the match.
    const GameClient returned(port, "Bruno");  // Bruno's game ended while it was loading
    ReadUntil(*anna, "SYNC_ROUND_START_READY");
    ReadUntil(*anna, "SYNC_WAIT_OTHER_PLAYER");
    // When the waiting time is over, the match ends in Anna's favour.
    EXPECT_EQ(FindJsonValue(NextPush(*anna), "winTeam"), "0");
}

TEST_F(HostMatches, PlayersOfAMatchMeetAgainWithQuickJoin) {
    StartLoading(R"("eMI":8,"RO":{"GK":3,"GT":120,"GRW":3})");
    for (GameClient* client : BothPlayers()) client->SendToGame("UPDATE_LOADING_END", "\"UT\":0");
    ReadUntil(*anna, "SYNC_ROUND_TIME");
    bruno->SendToGame("UPDATE_EXIT_WORLD", "\"x\":0");
    ReadUntil(*anna, "SYNC_GAME_END");
    GameClient clara(port, "Clara"), dora(port, "Dora");
    const std::string newRoom = anna->CallGame("ANS_QUICK_JOIN");
    // Expects success ("0"), the mode of the last match ("8") and one member ("1"), which means a
    // new room with Anna alone.
    EXPECT_EQ(FindJsonValue(newRoom, "RS") + FindJsonValue(newRoom, "eMI") + FindJsonValue(newRoom, "MC"),
              "081");
    clara.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
    dora.CallGame("ANS_JOIN_ROOM", R"("RN":2,"PW":"")");
    // Clara and Dora are two in their room, and Anna is alone in hers. Bruno must still meet Anna,
    // because they have just played together.
    EXPECT_EQ(FindJsonValue(bruno->CallGame("ANS_QUICK_JOIN"), "RT"), "Anna") << "a fuller room was chosen";
}

TEST_F(HostMatches, ImpossibleAttacksAreIgnored) {
    StartLoading(R"("eMI":0,"RO":{"GK":20,"GT":1000,"GRW":2})");
    for (GameClient* client : BothPlayers()) client->SendToGame("UPDATE_LOADING_END", "\"UT\":0");
    ReadUntil(*anna, "SYNC_ROUND_TIME");
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    bruno->SendToGame("UPDATE_VELOCITY_ROTATION", R"("vPos":{"x":40,"y":0,"z":0})");
    // Bruno's position arrives over his own connection. The pause makes sure that the server knows
    // it before Anna attacks, and it also lets the protection end.
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    int marks = 0;
    // Counts the damage messages that Bruno has got since the last call.
    const auto countDamages = [&] {
        // A new number for each call, so that an older mark can't end the count too early.
        const std::string mark = std::to_string(++marks);
        // Anna sends the mark because her attacks use the same connection, so that it can't
        // overtake them.
        anna->SendToGame("UPDATE_PLAYER_POS_STATE", "\"state\":" + mark);
        for (int count = 0;;) {
            const std::string push = NextPush(*bruno);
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
    // The order of the cases matters, as they share one match. The grenade thrown in the fifth
    // case doesn't explode far away, so that it is still there for the sixth, where only the first
    // of three explosions counts. The seventh then has no grenade left to throw.
    const struct {
        const char* description;
        std::vector<std::pair<const char*, std::string>> attacks;
        int expectedDamages;
    } cases[] = {
        {"many hits with one shot",
         {{"UPDATE_FIRE", R"("weaponIndex":1110000005,"bulletList":[)" + hit + "," + hit + "," + hit + "]"}},
         0},
        {"a weapon that she doesn't have",
         {{"UPDATE_FIRE", R"("weaponIndex":1110000009,"bulletList":[)" + hit + "]"}},
         0},
        {"an explosion without a grenade", {{"UPDATE_HIT_GRENADE", blast}}, 0},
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
        {"more grenades than she has", {{"UPDATE_THROW_GRENADE", thrown}, {"UPDATE_HIT_GRENADE", blast}}, 0},
    };
    for (const auto& [description, attacks, expected] : cases) {
        for (const auto& [method, fields] : attacks) anna->SendToGame(method, fields);
        std::this_thread::sleep_for(std::chrono::milliseconds(200));  // a fuse burns for three seconds
        // countDamages also consumes the pushes of this case, so that the next one starts from
        // zero.
        EXPECT_EQ(countDamages(), expected) << description;
    }
}

// Below the map, nobody could reach her or the bomb, so that she would win every round. Long lists in a
// message must not delay the match for the others.
TEST_F(HostMatches, PlayersAndTheBombCannotLeaveTheMap) {
    StartLoading(R"("eMI":8,"RO":{"GK":1,"GT":1000,"GRW":2})");
    for (GameClient* client : BothPlayers()) client->SendToGame("UPDATE_LOADING_END", "\"UT\":0");
    ReadUntil(*bruno, "SYNC_ROUND_TIME");
    std::string manyVictims = "8";
    // The list grows to 5001 entries, all naming Bruno.
    for (int i = 0; i < 5000; ++i) manyVictims += ",8";
    // Three units below her spawn point at x = -5. The server must not accept this height.
    anna->SendToGame("UPDATE_VELOCITY_ROTATION", R"("vPos":{"x":-5,"y":-3,"z":0})");
    anna->SendToGame("UPDATE_EXPLOSION_LAUNCHER",
                     R"("WI":1110000215,"EP":{"x":5,"y":0,"z":0},"CIL":[)" + manyVictims + "]");
    anna->SendToGame("UPDATE_START_SETUP_C4", "\"SI\":1");
    std::this_thread::sleep_for(std::chrono::milliseconds(300));  // six seconds on the servers' clock
    // Enough time has passed, but the bomb is claimed to be at x = -9, away from where she stands.
    anna->SendToGame("UPDATE_FINISH_SETUP_C4",
                     R"("SI":1,"Pos":{"x":-9,"y":0,"z":0},"Rot":{"x":0,"y":0,"z":0})");
    anna->SendToGame("UPDATE_DROP_C4_POS", R"("Pos":{"vP":{"x":0,"y":-40,"z":0}})");
    // Two reads in a row show that nothing came in between: Bruno has heard of no planted bomb,
    // and the long list of victims has caused no damage.
    const std::string firstPush = NextPush(*bruno), dropped = NextPush(*bruno);
    // The text is cut to 200 characters, since a push with thousands of entries would flood the
    // output.
    EXPECT_TRUE(firstPush.starts_with("SYNC_START_SETUP_C4")) << firstPush.substr(0, 200);
    EXPECT_TRUE(dropped.starts_with("SYNC_DROP_C4_POS")) << dropped;
    // The bomb must lie at her own position, not at the x = 0 and y = -40 that she has sent.
    EXPECT_EQ(FindJsonValue(dropped, "x"), "-5") << "the bomb isn't at her feet";
}

}  // namespace
