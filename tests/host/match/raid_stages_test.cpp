// Raids over real connections: monsters, stages, revival, and players who return.
#include "client/net/protocol/joining_protocol.h"
#include "client/player/game_player.h"
#include "tests/host/match/match_over_network.h"

namespace {

using HostRaidStages = MatchOverNetwork;

// Anna's client moves the monsters. The server decides how much damage they and the players do.
TEST_F(HostRaidStages, ARaidLeadsThroughAllStagesToTheBoss) {
    // The answer names the UID of the bought item, which the next call needs to put it on. The
    // vest shows in the first hit: a monster's 40 damage becomes 30.
    const std::string vest = bruno->CallLobby("ANS_BUY_ITEM", "\"ID\":6");
    bruno->CallLobby("ANS_BAGPACK_EVENT", "\"EL\":[{\"bagpackIndex\":0,\"slotIndex\":7,\"uid\":" +
                                              FindJsonValue(vest, "UID") + ",\"itemID\":0,\"equip\":true}]");
    StartLoading(R"("eMI":14,"MI":75,"RO":{"GK":1,"GT":600,"GRW":1})");
    for (GameClient* client : BothPlayers()) client->SendToGame("UPDATE_LOADING_END", "\"UT\":0");
    EXPECT_EQ(ReadUntil(*bruno, "SYNC_STAGE"),
              R"(SYNC_STAGE_START_READY {"waitingTime":5,"StartStageID":1})");
    // Both queues are emptied up to the same message, because the checks with NextPush compare the
    // very next one.
    for (GameClient* client : BothPlayers()) ReadUntil(*client, "SYNC_STAGE_START {}");
    std::this_thread::sleep_for(std::chrono::milliseconds(200));  // players are protected at first

    bruno->SendToGame("UPDATE_MONSTER_ATTACK_PLAYER",
                      R"("UID":1000,"VI":0)");  // only Anna's client can report this
    const std::string step = R"("UID":1000,"vFromPos":{"x":2,"y":0,"z":0},"vToPos":{"x":1,"y":0,"z":0})";
    anna->SendToGame("UPDATE_MONSTER_VELOCITY_ROTATION", step);
    // The next message to both is the step and not an attack on Anna, which proves that the server
    // ignored Bruno's report. The same string is sent and compared, so the server has to pass it
    // on unchanged.
    for (GameClient* client : BothPlayers())
        EXPECT_EQ(NextPush(*client), "SYNC_MONSTER_VELOCITY_ROTATION {" + step + "}");
    anna->SendToGame("UPDATE_MONSTER_ATTACK_PLAYER", R"("UID":1000,"VI":1)");
    EXPECT_EQ(NextPush(*bruno), R"(SYNC_MONSTER_ATTACK_PLAYER {"UID":1000,"VI":1})");
    // A quarter of 40 is absorbed, so 30 reach him and his health falls from 100 to 70. The order
    // is checked, too: attack, damage, then the new health.
    EXPECT_EQ(
        NextPush(*bruno),
        R"(SYNC_DAMAGE {"victimCharIndex":1,"attackerIndex":1000,"damage":30,"hitNodeType":1,"health":70,"WID":0,"AC":80})")
        << "his vest doesn't absorb a quarter of the damage";
    EXPECT_EQ(NextPush(*bruno), R"(SYNC_USER_REPLICATION_INFO {"charIndex":1,"type":0,"value":70})");
    bruno->SendToGame("UPDATE_STAGE_GET_ITEM", R"("UID":1002)");
    EXPECT_EQ(NextPush(*bruno), R"(SYNC_STAGE_GET_ITEM {"UID":1002,"CI":1,"FT":1,"TV":100})");
    // An item works once. The second request brings no effect, just the message to remove the
    // item.
    bruno->SendToGame("UPDATE_STAGE_GET_ITEM", R"("UID":1002)");
    EXPECT_EQ(NextPush(*bruno), R"(SYNC_REMOVE_DROP_ITEM {"GUID":1002})");

    // Index 99 belongs to neither player, as the target stands in the list "ml" instead.
    const auto shoot = [&](int monster) {
        bruno->SendToGame(
            "UPDATE_PLAYER_ATTACK_MONSTER",
            R"("weaponIndex":1110000005,"shotCount":1,"bulletList":[{"hitCharIndex":99,"hitNodeType":1}],"ml":[)" +
                std::to_string(monster) + "]");
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    };
    // The monster has 30 health: the first hit does 24 and leaves 6, and the second kills it. Two
    // hits are enough for monster 1001 below, too.
    shoot(1000);
    EXPECT_EQ(NextPush(*bruno),
              R"(SYNC_MONSTER_DAMAGE {"UID":1000,"AI":1,"MD":24,"MH":6,"WID":1110000005,"hbt":[1]})");
    shoot(1000);
    EXPECT_NE(ReadUntil(*bruno, "SYNC_MONSTER_DIE").find(R"("UID":1000,"DropItemUID":0,"MDC":1,)"),
              std::string::npos);
    for (int i = 0; i < 2; ++i) shoot(1001);
    // The search text is the common start of the stage messages, so another one of them in front
    // of the end would fail the comparison.
    EXPECT_EQ(ReadUntil(*bruno, "SYNC_STAGE"), R"(SYNC_STAGE_END {"NextStageID":2})")
        << "the siege didn't end with the last monster";

    // Anna's client is silent, so that Bruno becomes the leader. When he is silent, too, it is Anna again.
    for (int i = 0; i < 2; ++i) {
        // The pause is longer than the server waits for a silent leader. Whoever sends a frame
        // then takes over: Bruno with index 1 in the first round, Anna with index 0 in the second.
        std::this_thread::sleep_for(std::chrono::milliseconds(700));
        (i == 0 ? bruno : anna)->SendToGame("UPDATE_GAME_FRAME", "\"frame\":20");
        EXPECT_EQ(ReadUntil(*bruno, "SYNC_CHANGE_HOST"),
                  "SYNC_CHANGE_HOST {\"CI\":" + std::to_string(1 - i) + "}");
    }

    // He reports that he drops slot 0, the slot of his rifle, before he dies. The shots at the end
    // of this test are fired with that rifle, so he must have it after his revival.
    bruno->SendToGame("UPDATE_DROP_ITEM", R"("SI":0,"NEWSI":2,"CA":1,"MA":0,"pos":{"vP":{"x":1}})");

    // The boss kills Bruno, who pays a coin for his revival, and still has his rifle. Anna leaves, and Bruno
    // becomes the leader.
    anna->SendToGame("UPDATE_MONSTER_ATTACK_PLAYER", R"("UID":1003,"VI":1)");
    EXPECT_EQ(FindJsonValue(ReadUntil(*bruno, "SYNC_DIE"), "RDW"), "60");
    EXPECT_EQ(bruno->CallGame("ANS_PLAYER_REVIVAL", "\"UT\":1"), R"({"RS":0,"UT":1,"RaidCoin":2})");
    const std::string respawn = ReadUntil(*bruno, "SYNC_RESPAWN");
    // The two values are joined as text: index "1" and x "30" give "130".
    EXPECT_EQ(FindJsonValue(respawn, "charIndex") + FindJsonValue(respawn, "x"), "130")
        << "he was revived right in front of the boss: " << respawn;
    // The revival has put him at x 30, and he comes back because the next attack is made with the
    // knife.
    bruno->SendToGame("UPDATE_VELOCITY_ROTATION", R"("vPos":{"x":3,"y":0,"z":0})");
    anna->SendToGame("UPDATE_EXIT_WORLD", "\"x\":0");
    EXPECT_EQ(ReadUntil(*bruno, "SYNC_CHANGE_HOST"), R"(SYNC_CHANGE_HOST {"CI":1})");
    // The attack message doesn't say how he stabs, so the animation has to be sent first. The
    // heavy attack does 70 damage.
    bruno->SendToGame("UPDATE_SYNC_GV_ANIM_TYPE",
                      "\"animType\":" + std::to_string(GamePlayer::GVSync_KnifeBitShot));
    bruno->SendToGame("UPDATE_PLAYER_ATTACK_MONSTER",
                      R"("weaponIndex":1110000007,"shotCount":1,"ml":[1003])");
    EXPECT_EQ(FindJsonValue(ReadUntil(*bruno, "SYNC_MONSTER_DAMAGE"), "MD"), "70")
        << "the heavy attack did another damage";
    for (int i = 0; i < 2; ++i) shoot(1003);
    // Stage 0 means that no other stage follows, so the end of the game comes next.
    EXPECT_EQ(ReadUntil(*bruno, "SYNC_STAGE"), R"(SYNC_STAGE_END {"NextStageID":0})");
    const std::string end = ReadUntil(*bruno, "SYNC_GAME_END");
    // The players are team 0. A lost raid would have 1 here.
    EXPECT_EQ(FindJsonValue(end, "winTeam"), "0") << end;
    EXPECT_NE(end.find(R"("cil":[{"UID":)"), end.npos) << "he got no prize although he is the first: " << end;
    const std::string profile = bruno->CallLobby("ANS_USER_PROFILE");
    EXPECT_NE(profile.find(R"("userweaponlog":[0,0,0,0,0,0,0,0,0,0,0,0,0,0,0])"), profile.npos)
        << "attacks on monsters are in the record: " << profile;
}

TEST_F(HostRaidStages, DisconnectedRaidersAreShownAsDeadUntilTheyReturn) {
    StartLoading(R"("eMI":14,"MI":75,"RO":{"GK":1,"GT":600,"GRW":1})");
    for (GameClient* client : BothPlayers()) client->SendToGame("UPDATE_LOADING_END", "\"UT\":0");
    ReadUntil(*bruno, "SYNC_STAGE_START {}");
    bruno->SendToGame("UPDATE_VELOCITY_ROTATION", R"("vPos":{"x":3,"y":0,"z":0})");
    for (int shot = 0; shot < 2; ++shot) {
        bruno->SendToGame(
            "UPDATE_PLAYER_ATTACK_MONSTER",
            R"("weaponIndex":1110000005,"shotCount":1,"bulletList":[{"hitCharIndex":99,"hitNodeType":1}],"ml":[1000])");
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    // The shots are sent without waiting for an answer. Only this message proves that monster 1000
    // is dead before Anna returns, which the check of the snapshot needs.
    ReadUntil(*bruno, "SYNC_MONSTER_DIE");

    // A second connection under her name replaces the first, which the test leaves open. The
    // server has to treat the old one as lost and show her as dead.
    GameClient returned(port, "Anna");  // Anna was the leader
    EXPECT_EQ(FindJsonValue(ReadUntil(*bruno, "SYNC_DIE"), "charIndex"), "0");
    ReadUntil(*bruno, "SYNC_CHANGE_HOST");
    // Returning takes three calls in this order: she joins the room, starts to load and reports
    // the end of loading. Her revival comes after the last one.
    EXPECT_EQ(FindJsonValue(returned.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")"), "S"), "2");
    EXPECT_EQ(FindJsonValue(returned.CallGame("ANS_INTRUSION_START"), "RS"), "0");
    const std::string list = ReadUntil(returned, "SYNC_STAGE_LIST_INFO");
    EXPECT_EQ(FindJsonValue(list, "hostIndex"), "1");
    EXPECT_NE(list.find("{\"UKey\":\"" + returned.userKey + "\",\"CI\":0,"), list.npos) << list;
    const auto snapshot = engine::FromJson<QivServerCommon::GameProtocol::ANS_INTRUSION_LOADING_END>(
                              returned.CallGame("ANS_INTRUSION_LOADING_END"))
                              .RSI;
    const std::string respawn = ReadUntil(*bruno, "SYNC_RESPAWN");
    EXPECT_EQ(FindJsonValue(respawn, "charIndex"), "0");
    EXPECT_EQ(snapshot.SID, 1);
    ASSERT_EQ(snapshot.RL.size(), 2u);
    // Bruno is the first in this list and Anna the second, so its order isn't that of their
    // indices. Her x is cut to a whole number to compare it with the text of the message.
    EXPECT_EQ(FindJsonValue(respawn, "x"), std::to_string(static_cast<int>(snapshot.RL[1].vPos.x)));
    EXPECT_EQ(snapshot.RL[0].vPos.x, 3);
    EXPECT_NE(snapshot.RL[1].vPos.x, 3) << "she was revived inside her friend";
    ASSERT_EQ(snapshot.ML.size(), 1u) << "the dead monster is in the snapshot";
    EXPECT_EQ(snapshot.ML[0].UID, 1001);
}

TEST_F(HostRaidStages, ASinglePlayerMeetsFewerMonstersInARaid) {
    anna->CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
    anna->CallGame("ANS_CHANGE_WAITING_ROOM_INFO",
                   R"("RN":1,"eMI":14,"MI":75,"RO":{"GK":1,"GT":600,"GRW":1})");
    anna->SendToGame("UPDATE_GAME_START_COUNT", "\"RN\":1");
    ReadUntil(*anna, "SYNC_GAME_START_GAME_COUNT");
    anna->SendToGame("UPDATE_GAME_START", "\"RN\":1");
    const std::string stages = ReadUntil(*anna, "SYNC_STAGE_LIST_INFO");
    // Two players meet the monsters 1000 and 1001 in this stage. Anna is alone and gets just the
    // first.
    EXPECT_NE(stages.find(R"("sml":[1000],)"), stages.npos)
        << "the first stage doesn't have one monster instead of two: " << stages;
}

}  // namespace
