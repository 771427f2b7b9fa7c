// Friends on the host: they find, ask and answer each other, see who is here, and part.
#include "tests/host/offline_host.h"

namespace {

using Buddies = TestHost;

// A GameClient with one more connection, to the BuddyHub. The base is built first, then buddy, and
// the login comes last, so both are ready when Code uses them.
struct BuddyClient : GameClient {
    BuddyClient(int port, const std::string& name) : GameClient(port, name), buddy(port, "BuddyHub") {
        EXPECT_EQ(Code("ANS_LOGIN", name), "0");
    }
    // The text in more is put right behind the closing quote of the name, so it has to bring its
    // own comma: with "Anna" and ",\"R\":1" the fields become "NN":"Anna","R":1.
    std::string Code(const std::string& method, const std::string& name, const std::string& more = "") {
        return TestHost::FindJsonValue(buddy.Call(method, RequestJson("\"NN\":\"" + name + "\"" + more)),
                                       "RS");
    }
    // How the host's records name that player: his state, whether he is here, his level.
    std::string Record(const std::string& name) {
        const std::string list = buddy.Call("ANS_BUDDY_LIST", RequestJson());
        // Cuts the entry from its NN up to the next LS, so that a test can compare it whole. For
        // an unknown name from is npos, and the next line answers "" before substr could throw.
        const std::size_t from = list.find("\"NN\":\"" + name + "\""), to = list.find(",\"LS\"", from);
        return from == list.npos ? "" : list.substr(from, to - from);
    }
    // The next news of that kind.
    std::string Hears(const std::string& push) {
        // Other news is read and dropped on the way, so a test has to wait for pushes in the order
        // in which they come. What was skipped can't be heard later.
        for (;;)
            if (const std::string news = buddy.ReadPush(); news.starts_with(push)) return news;
    }
    RawClient buddy;
};

// Here BS goes from 3 (recommended) to 4 (she asks him), 1 (friends) and 0 (parted). The keys p1
// and p2 follow the order in which the clients are made, so Anna has to come before Bruno.
TEST_F(Buddies, AskAnswerSeeEachOtherAndPart) {
    BuddyClient anna(port, "Anna"), bruno(port, "Bruno");
    EXPECT_EQ(anna.Record("Bruno"), R"("NN":"Bruno","BS":3,"US":1,"E":1)") << "somebody new is recommended";
    EXPECT_EQ(anna.Code("ANS_FIND_BUDDY", "bruno"), "0");
    EXPECT_EQ(anna.Code("ANS_FIND_BUDDY", "Nobody"), "2600");
    EXPECT_EQ(anna.Code("ANS_REQUEST_BUDDY", "Anna"), "2602");
    EXPECT_EQ(bruno.Code("ANS_PROCESS_BUDDY_REQUEST", "Anna", ",\"R\":1"), "201") << "she hasn't asked";

    EXPECT_EQ(anna.Code("ANS_REQUEST_BUDDY", "Bruno"), "0");
    // Her request takes Bruno out of the recommended players, but he isn't a friend yet, so her
    // list has no entry for him at all.
    EXPECT_EQ(anna.Record("Bruno"), "") << "he has to say yes";
    EXPECT_NE(bruno.Hears("SYNC_NEW").find(R"("UKey":"p1","NN":"Anna","BS":4,"US":1)"), std::string::npos);
    EXPECT_EQ(bruno.Code("ANS_PROCESS_BUDDY_REQUEST", "Anna", ",\"R\":1"), "0");
    EXPECT_NE(anna.Hears("SYNC_NEW").find(R"("UKey":"p2","NN":"Bruno","BS":1,"US":1)"), std::string::npos);
    EXPECT_EQ(anna.Code("ANS_REQUEST_BUDDY", "Bruno"), "202");

    bruno.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
    EXPECT_EQ(anna.Hears("SYNC_CHANGE"), R"(SYNC_CHANGE_USER_STATE {"NN":"Bruno","US":2})");
    bruno.CallLobby("ANS_CHANNEL_LEAVE");
    EXPECT_EQ(anna.Hears("SYNC_CHANGE"), R"(SYNC_CHANGE_USER_STATE {"NN":"Bruno","US":0})");

    EXPECT_EQ(anna.Code("ANS_DELETE_BUDDY", "Bruno"), "0");
    bruno.Hears(R"(SYNC_NEW_REQUEST_BUDDY {"bi":{"UKey":"p1","NN":"Anna","BS":0)");
    Start();
    // This client is made after the second Start(), so it sees what the host has kept. The check
    // also holds if Anna isn't listed, because Record returns "" then.
    EXPECT_EQ(BuddyClient(port, "Bruno").Record("Anna").find("\"BS\":1"), std::string::npos);
}

TEST_F(Buddies, AQuickMatchIsAFriendsFirst) {
    BuddyClient anna(port, "Anna"), bruno(port, "Bruno");
    GameClient clara(port, "Clara"), dora(port, "Dora");
    anna.Code("ANS_REQUEST_BUDDY", "Bruno");
    bruno.Code("ANS_PROCESS_BUDDY_REQUEST", "Anna", ",\"R\":1");
    // Clara's room has to be made first, since Dora joins it as number 1. It then holds two
    // players against one in Bruno's, so only the friendship speaks for his.
    clara.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
    dora.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
    bruno.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
    EXPECT_EQ(FindJsonValue(anna.CallGame("ANS_QUICK_JOIN"), "RT"), "Bruno")
        << "though there is a fuller room";
}

TEST_F(OfflineHost, AQuickMatchLeadsWhereOneCanPlay) {
    TestPlayer anna(*this, "Anna"), bruno(*this, "Bruno"), clara(*this, "Clara"), dora(*this, "Dora");
    // Each call is a real quick join and not just a question: the player is in the returned room
    // afterwards, which the next call takes into account.
    const auto roomOf = [](TestPlayer& who) {
        return TestHost::FindJsonValue(who.CallGame("ANS_QUICK_JOIN"), "RT");
    };
    for (TestPlayer* owner : {&anna, &bruno}) owner->CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
    clara.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
    EXPECT_EQ(roomOf(dora), "Anna") << "it is the fuller one";
    dora.CallGame("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
    EXPECT_EQ(roomOf(dora), "Bruno") << "she has just left the other";
    // Dora asks while she is still in Bruno's room, and that counts as leaving it. The room she
    // was in last is passed over, and Anna's, which she left earlier, is open to her again.
    EXPECT_EQ(roomOf(dora), "Anna") << "and now this one, too";
    dora.CallGame("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
    // Sets just the time of the disconnection, so Anna's room stays and is still the fuller one.
    // Emil has to be new, as Dora's result would also depend on the rooms she has left.
    anna.game.disconnectedAt = timers->Now();
    TestPlayer emil(*this, "Emil");
    EXPECT_EQ(roomOf(emil), "Bruno") << "nobody can start there";
}

TEST_F(OfflineHost, FriendsSeeEachOthersLevelAsItIs) {
    // Position 1 is right behind the opening brace, and the inserted text ends with a comma so
    // that the other tables can follow. The temporary stream closes at the end of this statement,
    // so the file is complete before Start() runs.
    std::ofstream(folder / "host.json") << TestHost::TablesJson().insert(
        1, R"("ExpInfoTable":[{"Level":1,"Value":1,"Max_Value":1},{"Level":2,"Value":9,"Max_Value":9}],)");
    Start();
    TestPlayer anna(*this, "Anna"), bruno(*this, "Bruno");
    FakeConnection hers("buddyhub"), his("buddyhub");
    anna.Call(hers, "ANS_LOGIN", R"("NN":"Anna")");
    bruno.Call(his, "ANS_LOGIN", R"("NN":"Bruno")");
    anna.Call(hers, "ANS_REQUEST_BUDDY", R"("NN":"Bruno")");
    bruno.Call(his, "ANS_PROCESS_BUDDY_REQUEST", R"("NN":"Anna","R":1)");
    Advance(300);
    // Drops the pushes that came from making friends, so that the one counted below can only be
    // about the training result.
    hers.pushes.clear();
    bruno.CallGame("ANS_TRAINING_GAME_END", R"("Kill":20,"Death":0)");
    Advance(1);
    ASSERT_EQ(hers.pushes.size(), 1u);
    EXPECT_EQ(TestHost::FindJsonValue(hers.pushes[0], "E"), "2") << hers.pushes[0];
    for (FakeConnection* line : {&hers, &his}) hubs->OnDisconnected(*line);
}

TEST_F(Buddies, WhoPlayedTogetherFindsEachOtherAgain) {
    BuddyClient anna(port, "Anna"), bruno(port, "Bruno"), clara(port, "Clara");
    const std::string it =
        "\"RN\":" + FindJsonValue(anna.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)"), "RN");
    bruno.CallGame("ANS_JOIN_ROOM", it + R"(,"PW":"")");
    anna.SendToGame("UPDATE_GAME_START_COUNT", it);
    while (!bruno.game->ReadPush().starts_with("SYNC_GAME_START_GAME_COUNT")) continue;
    for (BuddyClient* each : {&anna, &bruno}) each->SendToGame("UPDATE_GAME_START", it);
    // The old match mates are cleared before the new ones are named. If Bruno's entry came first,
    // this call would swallow it and the next one would wait in vain.
    anna.Hears("SYNC_DELETE_ALL_TEMP_BUDDY");
    EXPECT_NE(anna.Hears("SYNC_NEW").find(R"("NN":"Bruno","BS":2,"US":3)"), std::string::npos);
    EXPECT_NE(bruno.Record("Anna").find(R"("BS":2,"US":3)"), std::string::npos);

    for (BuddyClient* each : {&anna, &bruno}) each->SendToGame("UPDATE_LOADING_END", it);
    for (const char* step : {"ANS_JOIN_ROOM", "ANS_INTRUSION_START", "ANS_INTRUSION_LOADING_END"})
        EXPECT_EQ(FindJsonValue(clara.CallGame(step, it + R"(,"PW":"")"), "RS"), "0") << step;
    anna.Hears(R"(SYNC_NEW_REQUEST_BUDDY {"bi":{"UKey":"p3","NN":"Clara","BS":2)");
    EXPECT_NE(anna.Record("Bruno").find("\"BS\":2"), std::string::npos);
    EXPECT_NE(clara.Record("Anna").find("\"BS\":2"), std::string::npos);
}

TEST_F(OfflineHost, WhoComesBackIntoAMatchStillKnowsWhoHasLeftIt) {
    TestPlayer anna(*this, "Anna"), bruno(*this, "Bruno"), clara(*this, "Clara");
    StartMatch({&anna, &bruno, &clara}, R"("eMI":0,"RO":{"GK":9,"GT":300,"GRW":1})");
    clara.CallGame("UPDATE_EXIT_WORLD");
    hubs->OnDisconnected(bruno.game);
    Advance(2);
    hubs->OnConnected(bruno.game);
    for (const char* step : {"ANS_JOIN_ROOM", "ANS_INTRUSION_START", "ANS_INTRUSION_LOADING_END"})
        EXPECT_EQ(TestHost::FindJsonValue(bruno.CallGame(step, R"("RN":1,"PW":"")"), "RS"), "0") << step;
    Advance(2);
    FakeConnection buddy{"buddyhub"};
    // Bruno connects to this hub only after he is back in the match, so his list has to come from
    // what the host remembers and not from earlier pushes.
    bruno.Call(buddy, "ANS_LOGIN", R"("NN":"Bruno")");
    const std::string known = bruno.Call(buddy, "ANS_BUDDY_LIST");
    for (const char* mate : {"Anna", "Clara"})
        EXPECT_NE(known.find("\"NN\":\"" + std::string(mate) + "\",\"BS\":2"), std::string::npos) << known;
    hubs->OnDisconnected(buddy);
}

TEST_F(Buddies, WhoChangesHisNameIsStillKnown) {
    BuddyClient anna(port, "Anna"), bruno(port, "Bruno");
    GameClient clara(port, "Clara");
    const auto rename = [](GameClient& who, const std::string& name) {
        return FindJsonValue(who.CallLobby("ANS_XJ_SET_NICKNAME", "\"NN\":\"" + name + "\""), "RS");
    };
    anna.Code("ANS_REQUEST_BUDDY", "Bruno");
    bruno.Code("ANS_PROCESS_BUDDY_REQUEST", "Anna", ",\"R\":1");
    EXPECT_EQ(rename(bruno, "Bertram"), "0");
    // The key p2 and BS 1 stay the same under the new name, so Anna still has the same friend.
    anna.Hears(R"(SYNC_NEW_REQUEST_BUDDY {"bi":{"UKey":"p2","NN":"Bertram","BS":1)");
    for (const char* name : {"Bruno", "bruno"}) EXPECT_EQ(rename(clara, name), "2008");
    anna.chat->Send("UPDATE_USER_CHAT", anna.RequestJson(R"("CT":4,"_msg":"Hello","UN":"Bruno")"));
    EXPECT_EQ(bruno.chat->ReadPush(), R"(SYNC_USER_CHAT {"CT":4,"NN":"Anna","_msg":"Hello"})");
    EXPECT_TRUE(clara.chat->HasNoPush());
    EXPECT_EQ(rename(bruno, "BERTRAM"), "0") << "his own name";
    EXPECT_EQ(rename(bruno, "Bruno"), "0") << "he may have it back";
    for (const char* name : {"Boris", "Basil", "Bastian", "Barnabas"}) EXPECT_EQ(rename(bruno, name), "0");
    // Bruno's last names before Barnabas are Bastian, Basil and Boris. With these three kept, the
    // older "Bruno" is free for Clara, while "Basil" below is still refused.
    EXPECT_EQ(rename(clara, "Bruno"), "0") << "nobody keeps more than a few";
    EXPECT_EQ(rename(clara, "Basil"), "2008");
}

// Neither hears of it from the other again, and nobody is told.
TEST_F(Buddies, WhoIsBlockedReachesNobody) {
    BuddyClient anna(port, "Anna"), bruno(port, "Bruno");
    EXPECT_EQ(anna.Code("ANS_REGISTER_BLOCKLIST", "Bruno"), "0");
    EXPECT_EQ(bruno.Code("ANS_REQUEST_BUDDY", "Anna"), "204");
    // The answer is the same as for a note that arrives, so Bruno can't tell that he is blocked.
    // Anna's note box below shows that it was dropped.
    EXPECT_EQ(bruno.CallLobby("ANS_SEND_NOTE", R"("SN":"Anna","DES":"Hello?")"), R"({"RS":0})");
    bruno.chat->Send("UPDATE_USER_CHAT", bruno.RequestJson(R"("CT":4,"_msg":"Hello?","UN":"Anna")"));
    EXPECT_TRUE(anna.chat->HasNoPush());
    EXPECT_EQ(anna.CallLobby("ANS_NOTEBOX_LIST").find("Hello"), std::string::npos);

    // Deleting also lifts the block, although the two were never friends: the same request that
    // got 204 above is now accepted.
    EXPECT_EQ(anna.Code("ANS_DELETE_BUDDY", "Bruno"), "0");
    EXPECT_EQ(bruno.Code("ANS_REQUEST_BUDDY", "Anna"), "0");
    EXPECT_EQ(anna.Code("ANS_REQUEST_BUDDY", "Bruno"), "0") << "who asks back says yes";
    EXPECT_NE(anna.Record("Bruno").find("\"BS\":1"), std::string::npos);
}

}  // namespace
