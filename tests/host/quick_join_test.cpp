// Quick join, which leads a player to a room with others, or back to the match that he was disconnected from.
#include "tests/host/offline_host.h"

namespace {

struct HostQuickJoin : OfflineHost {
    // Searches for as long as the servers let a player wait for others. Returns a field of the last answer.
    static std::string Search(TestPlayer& player, const char* field) {
        EXPECT_THROW(player.CallGame("ANS_QUICK_JOIN"), host::RetryLater);
        player.host.Advance(2);
        return TestHost::FindJsonValue(player.CallGame("ANS_QUICK_JOIN"), field);
    }
};

TEST_F(HostQuickJoin, PrefersFullRoomsWhereAMatchCanStart) {
    TestPlayer anna(*this, "Anna"), bruno(*this, "Bruno"), clara(*this, "Clara"), dora(*this, "Dora");
    const auto roomOf = [](TestPlayer& player) {
        return TestHost::FindJsonValue(player.CallGame("ANS_QUICK_JOIN"), "RT");
    };
    for (TestPlayer* master : {&anna, &bruno}) master->CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
    clara.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
    EXPECT_EQ(roomOf(dora), "Anna") << "the room with fewer players was chosen";
    dora.CallGame("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
    EXPECT_EQ(roomOf(dora), "Bruno") << "she was sent back to the room that she has just left";
    EXPECT_EQ(roomOf(dora), "Anna") << "she wasn't sent on to another room";
    dora.CallGame("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
    anna.game.disconnectedAt = timers->Now();
    TestPlayer emil(*this, "Emil");
    EXPECT_EQ(roomOf(emil), "Bruno") << "a room was chosen whose master is disconnected";
}

// Bruno's client still loads the match when all others leave. The place that is kept for him is in this room.
TEST_F(HostQuickJoin, KeepsAPlayerInTheRoomOfHisMatch) {
    TestPlayer anna(*this, "Anna");
    auto bruno = std::make_unique<TestPlayer>(*this, "Bruno");
    anna.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
    bruno->CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
    anna.CallGame("UPDATE_GAME_START_COUNT", "\"RN\":1");
    for (TestPlayer* player : {&anna, bruno.get()}) player->CallGame("UPDATE_GAME_START", "\"RN\":1");
    bruno.reset();
    bruno = std::make_unique<TestPlayer>(*this, "Bruno");
    EXPECT_EQ(TestHost::FindJsonValue(bruno->CallGame("ANS_QUICK_JOIN"), "MC"), "2");
    anna.CallGame("UPDATE_EXIT_WORLD");
    EXPECT_EQ(TestHost::FindJsonValue(bruno->CallGame("ANS_QUICK_JOIN"), "MC"), "1");
}

TEST_F(HostQuickJoin, FindsPlayersWhoTrainAlone) {
    TestPlayer anna(*this, "Anna"), bruno(*this, "Bruno"), clara(*this, "Clara");
    const auto search = [&](TestPlayer& player) { return Search(player, "RS"); };
    {
        TestPlayer dora(*this, "Dora");
        EXPECT_EQ(search(dora), "2052");  // eRtn_Room_User_Go_To_Training
    }
    EXPECT_EQ(search(anna), "2052") << "a player who has gone offline counts as searching";
    const auto listRooms = [&] { return TestHost::FindJsonValue(anna.CallGame("ANS_ROOM_LIST"), "RT"); };
    // Once, her client doesn't ask for a long time.
    for (const double pause : {3, 20, 3}) Advance(pause), listRooms();
    EXPECT_EQ(search(bruno), "0") << "he got no room in which she can find him";
    EXPECT_EQ(listRooms(), "Bruno") << "she isn't shown his room";
    bruno.CallGame("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
    Advance(100);  // Anna's client is in the background
    EXPECT_EQ(listRooms(), "");
    EXPECT_EQ(search(clara), "0") << "she doesn't count as searching any more";
    EXPECT_EQ(TestHost::FindJsonValue(anna.CallGame("ANS_QUICK_JOIN"), "MC"), "2");

    for (TestPlayer* player : {&anna, &clara}) player->CallGame("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
    listRooms();
    EXPECT_EQ(search(bruno), "2052") << "she counts as searching although she only reads the list";
}

TEST_F(HostQuickJoin, AvoidsAMasterWhoDoesNotStart) {
    TestPlayer anna(*this, "Anna"), bruno(*this, "Bruno");
    const auto shownState = [](TestPlayer& player) {
        return TestHost::FindJsonValue(player.CallGame("ANS_ROOM_LIST"), "GST");
    };
    anna.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
    const auto visit = [&](TestPlayer& player, int times, double duration) {
        for (int time = 0; time < times; ++time) {
            EXPECT_EQ(shownState(player), "2");
            EXPECT_EQ(TestHost::FindJsonValue(player.CallGame("ANS_QUICK_JOIN"), "RT"), "Anna")
                << "the only room wasn't chosen";
            Advance(duration);
            player.CallGame("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
        }
    };
    visit(bruno, 4, 10);  // no other player is online
    TestPlayer clara(*this, "Clara"), dora(*this, "Dora");
    visit(clara, 4, 5);  // short visits don't count
    visit(clara, 2, 10);
    EXPECT_EQ(Search(bruno, "RS"), "2052");  // eRtn_Room_User_Go_To_Training
    EXPECT_EQ(shownState(bruno), "0") << "the room is still recommended";
    EXPECT_EQ(Search(clara, "RT"), "Clara")
        << "she got no room of her own although another player is searching";
    clara.CallGame("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":2");
    FakeConnection annasFriends("buddyhub"), clarasFriends("buddyhub");
    anna.Call(annasFriends, "ANS_LOGIN", R"("NN":"Anna")");
    clara.Call(clarasFriends, "ANS_LOGIN", R"("NN":"Clara")");
    anna.Call(annasFriends, "ANS_REQUEST_BUDDY", R"("NN":"Clara")");
    clara.Call(clarasFriends, "ANS_PROCESS_BUDDY_REQUEST", R"("NN":"Anna","R":1)");
    EXPECT_EQ(shownState(clara), "2") << "the room of a friend isn't recommended";
    for (FakeConnection* connection : {&annasFriends, &clarasFriends}) hubs->OnDisconnected(*connection);

    dora.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
    anna.CallGame("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
    EXPECT_EQ(shownState(bruno) + shownState(anna), "22")
        << "the room is avoided although it has a new master";
}

}  // namespace
