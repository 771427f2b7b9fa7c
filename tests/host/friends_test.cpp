// Friends on the servers: finding players, friend requests, blocking, and what friends see of each other.
#include "tests/host/offline_host.h"

namespace {

using HostFriends = TestHost;
using HostFriendLists = OfflineHost;

// A player who is in the lobby and connected to the hub for friends.
struct BuddyClient : GameClient {
    // The hub knows the connection as this player only after ANS_LOGIN, so the login is done here,
    // before a test can send anything else.
    BuddyClient(int port, const std::string& name) : GameClient(port, name), buddy(port, "BuddyHub") {
        EXPECT_EQ(Code("ANS_LOGIN", name), "0");
    }
    // Sends a request about the player with that name, and returns the result code.
    std::string Code(const std::string& method, const std::string& name, const std::string& moreFields = "") {
        // NN comes first and moreFields follows it directly, so a caller has to start moreFields
        // with a comma, as in ",\"R\":1".
        return TestHost::FindJsonValue(
            buddy.Call(method, RequestJson("\"NN\":\"" + name + "\"" + moreFields)), "RS");
    }
    // Returns what the player's list of friends says about that player: the relation BS (an eBuddyState), the
    // state US (an eUserState) and the level E. Returns "" if the list doesn't contain him.
    std::string FindListEntry(const std::string& name) {
        const std::string list = buddy.Call("ANS_BUDDY_LIST", RequestJson());
        // If the name isn't found, begin is npos and so is end, and the next line returns ""
        // without calling substr. If no LS follows, the rest of the list is returned.
        const std::size_t begin = list.find("\"NN\":\"" + name + "\""), end = list.find(",\"LS\"", begin);
        return begin == list.npos ? "" : list.substr(begin, end - begin);
    }
    // Waits for the next message that starts with this text.
    std::string WaitForPush(const std::string& start) {
        // Messages that don't match are lost. A test that expects two of them has to wait for the
        // earlier one first.
        for (;;)
            if (const std::string push = buddy.ReadPush(); push.starts_with(start)) return push;
    }
    RawClient buddy;
};

TEST_F(HostFriends, RequestsMakeFriendsWhoSeeEachOthersState) {
    BuddyClient anna(port, "Anna"), bruno(port, "Bruno");
    // The comparison covers the whole entry, so it also fails if a field is added before LS or the
    // order changes.
    EXPECT_EQ(anna.FindListEntry("Bruno"), R"("NN":"Bruno","BS":3,"US":1,"E":1)")
        << "a new player isn't recommended";
    EXPECT_EQ(anna.Code("ANS_FIND_BUDDY", "bruno"), "0");
    EXPECT_EQ(anna.Code("ANS_FIND_BUDDY", "Nobody"), "2600");   // eRtn_Buddy_Unknown_User_NickName
    EXPECT_EQ(anna.Code("ANS_REQUEST_BUDDY", "Anna"), "2602");  // eRtn_Buddy_Dont_Find_My_NickName
    EXPECT_EQ(bruno.Code("ANS_PROCESS_BUDDY_REQUEST", "Anna", ",\"R\":1"), "201")
        << "a request that was never sent was accepted";

    EXPECT_EQ(anna.Code("ANS_REQUEST_BUDDY", "Bruno"), "0");
    // While the request is open Anna sees no entry for Bruno, neither as recommended nor as a
    // friend. Bruno in turn gets hers with BS 4.
    EXPECT_EQ(anna.FindListEntry("Bruno"), "") << "they became friends without his answer";
    EXPECT_NE(bruno.WaitForPush("SYNC_NEW").find(R"("UKey":"p1","NN":"Anna","BS":4,"US":1)"),
              std::string::npos);
    EXPECT_EQ(bruno.Code("ANS_PROCESS_BUDDY_REQUEST", "Anna", ",\"R\":1"), "0");
    EXPECT_NE(anna.WaitForPush("SYNC_NEW").find(R"("UKey":"p2","NN":"Bruno","BS":1,"US":1)"),
              std::string::npos);
    EXPECT_EQ(anna.Code("ANS_REQUEST_BUDDY", "Bruno"), "202");  // eRtn_DB_Already_Exists_Friend

    // Both changes reach Anna as pushes: US 2 when Bruno is in a room, then 0 when he has left the
    // channel. In the lobby it was 1.
    bruno.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
    EXPECT_EQ(anna.WaitForPush("SYNC_CHANGE"), R"(SYNC_CHANGE_USER_STATE {"NN":"Bruno","US":2})");
    bruno.CallLobby("ANS_CHANNEL_LEAVE");
    EXPECT_EQ(anna.WaitForPush("SYNC_CHANGE"), R"(SYNC_CHANGE_USER_STATE {"NN":"Bruno","US":0})");

    EXPECT_EQ(anna.Code("ANS_DELETE_BUDDY", "Bruno"), "0");
    // Deleting works on both sides. Bruno gets Anna's entry again with BS 0, and the check after
    // Start() makes sure that the friendship doesn't come back.
    bruno.WaitForPush(R"(SYNC_NEW_REQUEST_BUDDY {"bi":{"UKey":"p1","NN":"Anna","BS":0)");
    Start();
    EXPECT_EQ(BuddyClient(port, "Bruno").FindListEntry("Anna").find("\"BS\":1"), std::string::npos);
}

TEST_F(HostFriends, QuickJoinPrefersTheRoomOfAFriend) {
    BuddyClient anna(port, "Anna"), bruno(port, "Bruno");
    GameClient clara(port, "Clara"), dora(port, "Dora");
    // The results aren't checked here. If the friendship failed, the quick join below would show
    // it by choosing another room.
    anna.Code("ANS_REQUEST_BUDDY", "Bruno");
    bruno.Code("ANS_PROCESS_BUDDY_REQUEST", "Anna", ",\"R\":1");
    clara.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
    dora.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
    // Bruno is alone in his room while Clara's has two players, so by size alone hers would win.
    bruno.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
    EXPECT_EQ(FindJsonValue(anna.CallGame("ANS_QUICK_JOIN"), "RT"), "Bruno") << "a fuller room was chosen";
}

TEST_F(HostFriendLists, ShowAFriendsNewLevel) {
    // Adds a table with two levels behind the opening brace of the JSON. The host has to be
    // started again to use it, and the players are made after that.
    std::ofstream(folder / "host.json") << TestHost::TablesJson().insert(
        1, R"("ExpInfoTable":[{"Level":1,"Value":1,"Max_Value":1},{"Level":2,"Value":9,"Max_Value":9}],)");
    Start();
    TestPlayer anna(*this, "Anna"), bruno(*this, "Bruno");
    FakeConnection annasFriends("buddyhub"), brunosFriends("buddyhub");
    anna.Call(annasFriends, "ANS_LOGIN", R"("NN":"Anna")");
    bruno.Call(brunosFriends, "ANS_LOGIN", R"("NN":"Bruno")");
    anna.Call(annasFriends, "ANS_REQUEST_BUDDY", R"("NN":"Bruno")");
    bruno.Call(brunosFriends, "ANS_PROCESS_BUDDY_REQUEST", R"("NN":"Anna","R":1)");
    // Lets everything that the friendship sets off go out first. After the clear, the single push
    // counted below must come from the training game, which lifts Bruno to level 2.
    Advance(300);
    annasFriends.pushes.clear();
    bruno.CallGame("ANS_TRAINING_GAME_END", R"("Kill":20,"Death":0)");
    Advance(1);
    ASSERT_EQ(annasFriends.pushes.size(), 1u);
    EXPECT_EQ(TestHost::FindJsonValue(annasFriends.pushes[0], "E"), "2") << annasFriends.pushes[0];
    // The connections are locals of this test, so the hubs have to be told that they are gone
    // before they are destroyed.
    for (FakeConnection* connection : {&annasFriends, &brunosFriends}) hubs->OnDisconnected(*connection);
}

TEST_F(HostFriends, PlayersOfTheSameMatchAreListed) {
    BuddyClient anna(port, "Anna"), bruno(port, "Bruno"), clara(port, "Clara");
    // Keeps the number as a ready field, for example "RN":1, which is sent alone or with more
    // fields behind it.
    const std::string room =
        "\"RN\":" + FindJsonValue(anna.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)"), "RN");
    bruno.CallGame("ANS_JOIN_ROOM", room + R"(,"PW":"")");
    // The loop below waits until the count has reached Bruno. That proves that the host has
    // handled this message before the two report the start.
    anna.SendToGame("UPDATE_GAME_START_COUNT", room);
    while (!bruno.game->ReadPush().starts_with("SYNC_GAME_START_GAME_COUNT")) continue;
    for (BuddyClient* player : {&anna, &bruno}) player->SendToGame("UPDATE_GAME_START", room);
    // The list of players from earlier matches is emptied before Bruno is added with BS 2. Waiting
    // in this order checks that too, since a skipped push is lost.
    anna.WaitForPush("SYNC_DELETE_ALL_TEMP_BUDDY");
    EXPECT_NE(anna.WaitForPush("SYNC_NEW").find(R"("NN":"Bruno","BS":2,"US":3)"), std::string::npos);
    EXPECT_NE(bruno.FindListEntry("Anna").find(R"("BS":2,"US":3)"), std::string::npos);

    for (BuddyClient* player : {&anna, &bruno}) player->SendToGame("UPDATE_LOADING_END", room);
    // Clara enters the running match in three steps, and each needs the one before it. They all
    // take the same fields here.
    for (const char* step : {"ANS_JOIN_ROOM", "ANS_INTRUSION_START", "ANS_INTRUSION_LOADING_END"})
        EXPECT_EQ(FindJsonValue(clara.CallGame(step, room + R"(,"PW":"")"), "RS"), "0") << step;
    anna.WaitForPush(R"(SYNC_NEW_REQUEST_BUDDY {"bi":{"UKey":"p3","NN":"Clara","BS":2)");
    // Clara's arrival adds to Anna's list and doesn't replace it, so Bruno has to be there still.
    EXPECT_NE(anna.FindListEntry("Bruno").find("\"BS\":2"), std::string::npos);
    EXPECT_NE(clara.FindListEntry("Anna").find("\"BS\":2"), std::string::npos);
}

TEST_F(HostFriendLists, KeepPlayersWhoHaveLeftTheMatchAfterAReconnect) {
    TestPlayer anna(*this, "Anna"), bruno(*this, "Bruno"), clara(*this, "Clara");
    StartMatch({&anna, &bruno, &clara}, R"("eMI":0,"RO":{"GK":9,"GT":300,"GRW":1})");
    clara.CallGame("UPDATE_EXIT_WORLD");
    // Only Bruno's game connection breaks off, and the same object connects again after the pause.
    // He then has to go through the three steps of joining a running match.
    hubs->OnDisconnected(bruno.game);
    Advance(2);
    hubs->OnConnected(bruno.game);
    for (const char* step : {"ANS_JOIN_ROOM", "ANS_INTRUSION_START", "ANS_INTRUSION_LOADING_END"})
        EXPECT_EQ(TestHost::FindJsonValue(bruno.CallGame(step, R"("RN":1,"PW":"")"), "RS"), "0") << step;
    Advance(2);
    FakeConnection buddy{"buddyhub"};
    bruno.Call(buddy, "ANS_LOGIN", R"("NN":"Bruno")");
    const std::string list = bruno.Call(buddy, "ANS_BUDDY_LIST");
    // Clara left the match before Bruno's connection broke, and she still has to be listed with BS
    // 2 just like Anna, who stayed.
    for (const char* name : {"Anna", "Clara"})
        EXPECT_NE(list.find("\"NN\":\"" + std::string(name) + "\",\"BS\":2"), std::string::npos) << list;
    hubs->OnDisconnected(buddy);
}

TEST_F(HostFriends, RenamedPlayersAreStillFoundByTheirFormerNames) {
    BuddyClient anna(port, "Anna"), bruno(port, "Bruno");
    GameClient clara(port, "Clara");
    const auto rename = [](GameClient& client, const std::string& name) {
        return FindJsonValue(client.CallLobby("ANS_XJ_SET_NICKNAME", "\"NN\":\"" + name + "\""), "RS");
    };
    anna.Code("ANS_REQUEST_BUDDY", "Bruno");
    bruno.Code("ANS_PROCESS_BUDDY_REQUEST", "Anna", ",\"R\":1");
    EXPECT_EQ(rename(bruno, "Bertram"), "0");
    // Anna gets the new name under the old key p2 and with BS 1, so the friendship belongs to the
    // player and not to his name.
    anna.WaitForPush(R"(SYNC_NEW_REQUEST_BUDDY {"bi":{"UKey":"p2","NN":"Bertram","BS":1)");
    for (const char* name : {"Bruno", "bruno"})
        EXPECT_EQ(rename(clara, name), "2008");  // eRtn_NameAlreadyUse
    // Anna still writes to "Bruno" although he is called Bertram now. The message has to reach
    // him, and not Clara, who has just tried to take that name.
    anna.chat->Send("UPDATE_USER_CHAT", anna.RequestJson(R"("CT":4,"_msg":"Hello","UN":"Bruno")"));
    EXPECT_EQ(bruno.chat->ReadPush(), R"(SYNC_USER_CHAT {"CT":4,"NN":"Anna","_msg":"Hello"})");
    EXPECT_TRUE(clara.chat->HasNoPush());
    EXPECT_EQ(rename(bruno, "BERTRAM"), "0") << "he can't change the case of his own name";
    EXPECT_EQ(rename(bruno, "Bruno"), "0") << "he can't have his former name back";
    // After these four his former names are, from the newest, Bastian, Basil, Boris and Bruno.
    // Three are kept, so Bruno is the first to become free and Basil is still taken.
    for (const char* name : {"Boris", "Basil", "Bastian", "Barnabas"}) EXPECT_EQ(rename(bruno, name), "0");
    EXPECT_EQ(rename(clara, "Bruno"), "0") << "more than three former names are reserved";
    EXPECT_EQ(rename(clara, "Basil"), "2008");  // eRtn_NameAlreadyUse
}

// The two players get no messages from each other, and the blocked one can't notice that he is blocked.
TEST_F(HostFriends, BlockedPlayersReachNobody) {
    BuddyClient anna(port, "Anna"), bruno(port, "Bruno");
    EXPECT_EQ(anna.Code("ANS_REGISTER_BLOCKLIST", "Bruno"), "0");
    EXPECT_EQ(bruno.Code("ANS_REQUEST_BUDDY", "Anna"), "204");  // eRtn_DB_Max_Request_Buddy
    // Bruno gets the usual RS 0 although the note is thrown away. The chat message gets no
    // delivery either, and the checks below look at both from Anna's side.
    EXPECT_EQ(bruno.CallLobby("ANS_SEND_NOTE", R"("SN":"Anna","DES":"Hello?")"), R"({"RS":0})");
    bruno.chat->Send("UPDATE_USER_CHAT", bruno.RequestJson(R"("CT":4,"_msg":"Hello?","UN":"Anna")"));
    EXPECT_TRUE(anna.chat->HasNoPush());
    EXPECT_EQ(anna.CallLobby("ANS_NOTEBOX_LIST").find("Hello"), std::string::npos);

    // This ends the block, so Bruno's request, refused with 204 before, now goes through.
    EXPECT_EQ(anna.Code("ANS_DELETE_BUDDY", "Bruno"), "0");
    EXPECT_EQ(bruno.Code("ANS_REQUEST_BUDDY", "Anna"), "0");
    // His request is still open, so hers counts as the answer to it. BS is 1 at once, without
    // ANS_PROCESS_BUDDY_REQUEST.
    EXPECT_EQ(anna.Code("ANS_REQUEST_BUDDY", "Bruno"), "0")
        << "two players who have asked each other didn't become friends";
    EXPECT_NE(anna.FindListEntry("Bruno").find("\"BS\":1"), std::string::npos);
}

}  // namespace
