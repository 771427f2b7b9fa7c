// Clients that attack the servers, other players, or the balance of the game. Each test repeats an attack
// that once worked.
#include <future>

#include "tests/host/offline_host.h"

namespace {

using MaliciousClients = TestHost;

std::string Code(const std::string& answer) { return TestHost::FindJsonValue(answer, "RS"); }

// Otherwise a room could outlive its master, and the next request for the list of rooms would use a deleted
// player.
TEST_F(MaliciousClients, CallsToAHubNeedAConnectionToThatHub) {
    Start({.keepAliveInterval = 1e9, .reconnectTimeout = 1e9, .timeScale = 5000});
    GameClient bruno(port, "Bruno");
    {
        LobbyClient anna(port, "Anna");
        // Anna's key is valid, but the call names the GameHub on a connection that was opened for
        // the AuthHub, so it has to be refused with 2000.
        anna.auth->SendFrame(R"({"H":"GameHub","M":"FUNC_ANS_MAKE_ROOM","A":["{\"UKey\":\")" + anna.userKey +
                             R"(\",\"PW\":\"\"}"],"I":77})");
        std::string answer;
        while (answer.find("\"I\":") == answer.npos)
            answer = anna.auth->ReadFrame();  // keep-alive messages come first
        EXPECT_NE(answer.find(R"("R":"{\"RS\":2000}")"), answer.npos) << answer;
        // Decoded, the name reads AuthHub"},{"name":"GameHub, which puts two hubs into the list of
        // one connection. The frame read below isn't compared; the room list at the end shows
        // whether a room was made.
        RawClient bothHubs(port, "AuthHub%22%7D%2C%7B%22name%22%3A%22GameHub",
                           "&ukey=" + anna.userKey + "&nick=Anna");
        bothHubs.SendFrame(R"({"H":"GameHub","M":"FUNC_ANS_MAKE_ROOM","A":["{\"UKey\":\")" + anna.userKey +
                           R"(\",\"PW\":\"\"}"],"I":77})");
        bothHubs.ReadFrame();
    }
    // At a time scale of 5000, these 300 milliseconds are 1500 seconds on the servers' clock.
    std::this_thread::sleep_for(std::chrono::milliseconds(300));  // until her session has ended
    EXPECT_EQ(FindJsonValue(bruno.CallGame("ANS_ROOM_LIST"), "RC"), "0");
    EXPECT_EQ(Code(bruno.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")")), "7");  // eRtn_JoinRoom_EmptyRoom
}

TEST_F(MaliciousClients, TrainingGoldIsLimitedAcrossSessions) {
    // Each round is a new session of the same player. The total has to stay at 5000, the gold of a
    // new player, however often 100 kills are reported.
    for (int i = 0; i < 5; ++i) {
        GameClient anna(port, "Anna");
        const std::string answer = anna.CallGame("ANS_TRAINING_GAME_END", R"("Kill":100,"Death":0)");
        EXPECT_EQ(FindJsonValue(answer, "TotalGold"), "5000") << answer;
    }
}

using AbuseLimits = OfflineHost;

TEST_F(AbuseLimits, NewGuestsOfOneMachineAreLimited) {
    FakeConnection auth("authhub");
    const auto createGuest = [&](int number) {
        const std::string device = R"({"UDID":"crowd)" + std::to_string(number) + "\"}";
        return Code(hubs->Call(auth, "authhub", "FUNC_ANS_CREATE_GUEST", device).value_or(""));
    };
    // The devices crowd0 to crowd999 use up the limit, so the next new one gets 203. Device crowd7
    // already has its guest, so asking for it again creates nothing and must still succeed.
    for (int i = 0; i < 1000; ++i) ASSERT_EQ(createGuest(i), "0");
    EXPECT_EQ(createGuest(1000), "203");
    EXPECT_EQ(createGuest(7), "0") << "an existing guest was refused";
}

TEST_F(MaliciousClients, UnopenedConnectionsMakeRoomForNewOnes) {
    Start({.connectionTimeout = 1e6});  // a busy machine takes long for so many
    LobbyClient anna(port, "Anna");
    // These connections are negotiated but never opened. With the long timeout above they don't
    // expire during the test, so the servers have to drop old ones to admit Bruno. Anna's open
    // connection must not be among those dropped.
    for (int i = 0; i < 2100; ++i)
        ASSERT_NE(RawClient::Get(port, "/hub/negotiate?connectionData=%5B%5D"), "503") << i;
    LobbyClient bruno(port, "Bruno");
    EXPECT_EQ(Code(bruno.CallLobby("ANS_SERVER_TIME")), "0");
    EXPECT_EQ(Code(anna.CallLobby("ANS_SERVER_TIME")), "0");
}

TEST_F(MaliciousClients, SilentConnectionsAreClosedWhenThereAreTooMany) {
    // A deque doesn't move its elements when it grows, so the sockets stay where they were built.
    // They send nothing, and the front one, which is the oldest, has to be closed first.
    std::deque<RawSocket> connections;
    for (int i = 0; i < 1100; ++i) connections.emplace_back(port);
    EXPECT_TRUE(connections.front().IsClosed());
    EXPECT_NE(RawClient::Get(port, "/Android"), "503");
}

TEST_F(MaliciousClients, PasswordsCannotBeGuessed) {
    const auto signIn = [&](const std::string& name, const std::string& password,
                            const std::string& device = "") {
        RawClient auth(port, "AuthHub", device);  // a new connection must not reset the limit
        return FindJsonValue(
            auth.Call("ANS_XJ_AUTH", R"({"UKey":"","Email":")" + name + R"(@b.example","PW":")" + password +
                                         "\",\"Platform\":1}"),
            "XjCode");
    };
    const std::string knownDevice = "&udid=tablet";
    RawClient auth(port, "AuthHub", knownDevice);
    for (const char* name : {"Anna", "Berta"})
        EXPECT_EQ(Code(auth.Call("ANS_XJ_REGISTER", R"({"UKey":"","Email":")" + std::string(name) +
                                                        R"(@b.example","PW":"secret","NN":")" + name +
                                                        "\",\"Platform\":1}")),
                  "0");
    for (int i = 0; i < 10; ++i)
        EXPECT_EQ(signIn("anna", "secret" + std::to_string(i)), "100");  // INVALID_EMAIL_OR_PASSWORD
    // The right password gets the same code as a wrong one, so the answer doesn't tell a guesser
    // that he has found it. The limit belongs to the account and to unknown devices: the device
    // that registered still gets in, and so does Berta.
    EXPECT_EQ(signIn("anna", "secret"), "100") << "the right password was accepted after too many wrong ones";
    EXPECT_EQ(signIn("anna", "secret", knownDevice), "0") << "her own device is locked out";
    EXPECT_EQ(signIn("berta", "secret"), "0");

    GameClient mallory(port, "Mallory"), owner(port, "Owner"), guest(port, "Friend");
    owner.CallGame("ANS_MAKE_ROOM", R"("PW":"000123","AO":0)");
    int joinedRooms = 0;
    // The guesses run from 000100 to 000129, so the 24th is the right password. No room may be
    // joined, which means that the limit has to take effect before that guess.
    for (int guess = 100; guess < 130; ++guess)
        joinedRooms += Code(mallory.CallGame("ANS_JOIN_ROOM",
                                             R"("RN":1,"PW":"000)" + std::to_string(guess) + "\"")) == "0";
    EXPECT_EQ(joinedRooms, 0);
    EXPECT_EQ(Code(guest.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"000123")")), "0");
}

TEST_F(MaliciousClients, HashingPasswordsDoesNotDelayOtherPlayers) {
    using Clock = std::chrono::steady_clock;
    Start({.connectionTimeout = 1e6});  // a busy machine takes long for so many passwords
    LobbyClient anna(port, "Anna");
    std::vector<std::unique_ptr<RawClient>> attackers;
    for (int i = 0; i < 8; ++i) attackers.push_back(std::make_unique<RawClient>(port, "AuthHub"));
    for (std::size_t i = 0; i < attackers.size(); ++i) {
        const std::string name = "Mallory" + std::to_string(i);
        // Send doesn't wait for an answer, so all eight registrations are pending when Anna makes
        // her call.
        attackers[i]->Send("ANS_XJ_REGISTER",
                           R"({"Email":")" + name + R"(@b.example","PW":"secret","NN":")" + name + "\"}");
    }
    // std::launch::async matters here. A deferred task would only run inside get(), after
    // answeredAt was taken, and the comparison would hold even if Anna had waited for all the
    // hashing.
    auto lastAnswer = std::async(std::launch::async, [&] {
        for (const auto& attacker : attackers)
            attacker->Call("ANS_NOTHING", "{}");  // is answered after the registration
        return Clock::now();
    });
    EXPECT_EQ(Code(anna.CallLobby("ANS_SERVER_TIME")), "0");
    const auto answeredAt = Clock::now();
    EXPECT_LT(answeredAt, lastAnswer.get());
}

TEST_F(MaliciousClients, PasswordsOfDisconnectedClientsAreNotHashed) {
    const auto registration = [](int number) {
        const std::string name = "Mallory" + std::to_string(number);
        return R"({"Email":")" + name + R"(@b.example","PW":"secret","NN":")" + name + "\"}";
    };
    constexpr int kAttackers = 12;
    std::vector<std::unique_ptr<RawClient>> attackers;
    for (int i = 0; i < kAttackers; ++i) attackers.push_back(std::make_unique<RawClient>(port, "AuthHub"));
    for (int i = 0; i < kAttackers; ++i) attackers[i]->Send("ANS_XJ_REGISTER", registration(i));
    // The registrations are dropped while most should still be waiting. Repeating them with the
    // same names and addresses shows what became of them: code 0 means that the earlier one never
    // created an account.
    for (const auto& attacker : attackers) attacker->DropConnection();
    RawClient client(port, "AuthHub");
    int freeNames = 0;
    for (int i = 0; i < kAttackers; ++i)
        freeNames += Code(client.Call("ANS_XJ_REGISTER", registration(i))) == "0";
    // Some passwords may be hashed before the connections are dropped, so not all 12 names have to
    // be free, but at least 7.
    EXPECT_GT(freeNames, kAttackers / 2);
}

TEST_F(MaliciousClients, TheServersCanStopWhileAPasswordIsHashed) {
    RawClient anna(port, "AuthHub");
    anna.Send("ANS_XJ_REGISTER", R"({"Email":"anna@b.example","PW":"secret","NN":"Anna"})");
    // Gives the servers time to start on the password. There is no expectation after this; the
    // test passes if destroying the host neither hangs nor crashes.
    std::this_thread::sleep_for(std::chrono::milliseconds(30));
    host.reset();
}

TEST_F(AbuseLimits, CorrectPasswordsAreRateLimited) {
    FakeConnection auth("authhub");
    int hashedPasswords = 0;
    // A call that needs a password hash throws NeedsBackgroundWork. The lambda then does the work
    // itself, stores the result in the connection and repeats the call, which can now finish. A
    // call that is refused without hashing returns from the try block and isn't counted.
    const auto call = [&](const std::string& method) {
        const std::string account = R"({"Email":"anna@b.example","PW":"secret","NN":"Anna"})";
        try {
            return Code(hubs->Call(auth, "authhub", "FUNC_ANS_XJ_" + method, account).value_or(""));
        } catch (host::NeedsBackgroundWork& background) {
            ++hashedPasswords;
            auth.backgroundResult = background.work();
        }
        return Code(hubs->Call(auth, "authhub", "FUNC_ANS_XJ_" + method, account).value_or(""));
    };
    EXPECT_EQ(call("REGISTER"), "0");
    while (call("AUTH") == "0") ASSERT_LT(hashedPasswords, 100);
    // The hash of the registration is one of the 30, so the limit covers both methods. Advancing
    // the clock by 2 is enough to allow another sign-in.
    EXPECT_EQ(hashedPasswords, 30);
    Advance(2);
    EXPECT_EQ(call("AUTH"), "0");
}

// Strangers send friend requests, clan applications and messages to Anna, who leads the clan "c1".
struct RequestSpam : OfflineHost {
    // Calls a method on another hub than the lobby, over a connection that is only used for this call.
    std::string CallHub(TestPlayer& sender, const std::string& hub, const std::string& method,
                        const std::string& fields = "\"x\":0") {
        FakeConnection connection(hub);
        // Uses the player's own address, so that limits per machine treat this connection like his
        // others.
        connection.address = sender.auth.address;
        const bool isChat = hub == "lobbychathub";
        sender.Call(connection, isChat ? "ANS_LOBBY_CHAT_LOGIN" : "ANS_LOGIN",
                    "\"NN\":\"" + sender.name + "\"");
        const std::string answer = sender.Call(connection, method, fields);
        hubs->OnDisconnected(connection);
        return answer;
    }
    std::string RequestFriendship(TestPlayer& sender, const std::string& receiver = "Anna") {
        return Code(CallHub(sender, "buddyhub", "ANS_REQUEST_BUDDY", "\"NN\":\"" + receiver + "\""));
    }
    std::string ApplyToClan(TestPlayer& sender) {
        return Code(CallHub(sender, "clanhub", "ANS_CLAN_JOIN", R"("CU":"c1")"));
    }
    // Whether Anna's lists contain the player's friend request and his clan application.
    bool HasBothRequests(const std::string& name) {
        const std::string friends = CallHub(anna, "buddyhub", "ANS_BUDDY_LIST");
        const std::string clan = CallHub(anna, "clanhub", "ANS_CLAN_MEMBER_LIST", R"("CU":"c1","T":0)");
        const bool hasFriendRequest = friends.find("\"" + name + "\",\"BS\":4") != friends.npos;
        // Fails the test if the name is in only one of the two lists, so a result of false means
        // that both requests are gone.
        EXPECT_EQ(clan.find("\"" + name + "\"") != clan.npos, hasFriendRequest) << clan << friends;
        return hasFriendRequest;
    }

    // Members are initialized before the constructor's body runs, so Anna already exists when the
    // body founds the clan in her name.
    TestPlayer anna{*this, "Anna"};

    RequestSpam() {
        CallHub(anna, "clanhub", "ANS_CLAN_CREATE",
                R"("CN":"Yard","DSC":"All are welcome","JT":1,"MI":{"M":1,"BG":2,"F":3})");
    }
};

TEST_F(RequestSpam, RequestsOfNewPlayersAreDroppedFirst) {
    TestPlayer igor(*this, "Igor", "igor's"), jana(*this, "Jana", "jana's");
    StartMatch({&igor, &jana}, R"("eMI":0,"RO":{"GK":1,"GT":100,"GRW":2})");
    Advance(60);
    jana.CallGame("UPDATE_SUICIDE");
    Advance(1);
    // The loop sends 51 requests: Igor's, then 49 from Mallory1 to Mallory49, then Bruno's. One
    // too many arrives, and Mallory1 is dropped although Igor's request is older, because Igor has
    // played a match.
    for (int i = 0; i <= 50; ++i) {
        const std::string name = i == 0 ? "Igor" : i < 50 ? "Mallory" + std::to_string(i) : "Bruno";
        TestPlayer stranger(*this, name, name);
        EXPECT_EQ(RequestFriendship(stranger), "0") << name;
        // Applies twice, because a repeated application must not take up a second place and push
        // out somebody else's.
        for (int again = 0; again < 2; ++again) EXPECT_EQ(ApplyToClan(stranger), "0") << name;
    }
    EXPECT_TRUE(HasBothRequests("Bruno"));
    EXPECT_FALSE(HasBothRequests("Mallory1"));
    EXPECT_TRUE(HasBothRequests("Mallory2"));
    EXPECT_TRUE(HasBothRequests("Igor")) << "the request of a player who has played before was dropped";
}

TEST_F(RequestSpam, DoesNotFillTheMailbox) {
    std::vector<std::unique_ptr<TestPlayer>> strangers;
    const auto sendNote = [&](TestPlayer& sender) {
        return Code(sender.Call(sender.lobby, "ANS_SEND_NOTE", R"("SN":"Anna","DES":"Buy!")"));
    };
    int refused = 0;
    for (int i = 0; i < 12; ++i) {
        const std::string name = "Mallory" + std::to_string(i);
        strangers.push_back(std::make_unique<TestPlayer>(*this, name, name));
        for (int note = 0; note < 12; ++note) refused += sendNote(*strangers.back()) == "203";
    }
    // The 12 strangers send 144 notes, of which 100 are accepted and 44 refused. Nobody sends more
    // than 12, so the limit is on Anna's unread notes and not on one sender.
    EXPECT_EQ(refused, 12 * 12 - 100);
    const auto list = [&](const std::string& lastUid) {
        return anna.Call(anna.lobby, "ANS_NOTEBOX_LIST", "\"LUID\":" + lastUid);
    };
    EXPECT_NE(list(TestHost::FindJsonValue(list("0"), "UID")).find("Buy!"), std::string::npos)
        << "the second page is missing";
    EXPECT_EQ(sendNote(*strangers[3]), "0") << "notes are refused although she has read the old ones";

    // A stranger applies to the clan again and again.
    for (int i = 0; i < 20; ++i) {
        // Applying and cancelling works 20 times, and the next application is refused. Anna may
        // have at most one mail about it, which is why the first and the last UID have to be at
        // the same position.
        EXPECT_EQ(ApplyToClan(*strangers[0]), "0");
        CallHub(*strangers[0], "clanhub", "ANS_CLAN_JOIN_CANCEL");
    }
    EXPECT_EQ(ApplyToClan(*strangers[0]), "203") << "his applications aren't limited";
    const std::string clanMails = anna.Call(anna.lobby, "ANS_MAILBOX_LIST", R"("LUID":0,"MT":1)");
    EXPECT_EQ(clanMails.find("\"UID\":"), clanMails.rfind("\"UID\":")) << clanMails;
}

// Otherwise a player could get around the limits by creating many guests.
TEST_F(RequestSpam, GuestsOfOneMachineShareTheirLimits) {
    TestPlayer bruno(*this, "Bruno", "bruno's"), clara(*this, "Clara", "clara's");
    EXPECT_EQ(RequestFriendship(bruno) + ApplyToClan(bruno), "00");
    FakeConnection chat("lobbychathub");
    anna.Call(chat, "ANS_LOBBY_CHAT_LOGIN", R"("NN":"Anna")");
    for (int i = 0; i < 60; ++i) {
        TestPlayer guest(*this, "Mallory" + std::to_string(i), "mallory's");
        const bool isAllowed = i < 20;
        EXPECT_EQ(RequestFriendship(guest) == "0", isAllowed) << i;
        EXPECT_EQ(ApplyToClan(guest) == "0", isAllowed) << i;
        // Guests 0 to 19 use up the machine's 20 requests to Bruno, so guests 20 to 39 get 203.
        // From 40 on the requests go to Clara, who has a count of her own, and they succeed again.
        EXPECT_EQ(RequestFriendship(guest, i < 40 ? "Bruno" : "Clara"), i / 20 == 1 ? "203" : "0")
            << "requests to one player don't have a limit of their own";
        for (int message = 0; message < 20; ++message)
            CallHub(guest, "lobbychathub", "UPDATE_USER_CHAT", R"("CT":0,"_msg":"Buy!")");
    }
    EXPECT_TRUE(HasBothRequests("Bruno"));
    // The guests send 60 * 20 = 1200 messages from one machine, and Anna may receive no more than
    // 60 pushes.
    EXPECT_LE(chat.pushes.size(), 60u);
    hubs->OnDisconnected(chat);
}

// The attacker leaves shortly before each countdown ends, and returns, also as another guest.
TEST_F(AbuseLimits, LeavingDuringACountdownLocksThePlayerOut) {
    TestPlayer anna(*this, "Anna"), bruno(*this, "Bruno"), clara(*this, "Clara", "clara's");
    anna.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
    const auto join = [&](TestPlayer& player) {
        return Code(player.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")"));
    };
    EXPECT_EQ(join(bruno), "0");
    const auto startCountdown = [&] { anna.CallGame("UPDATE_GAME_START_COUNT", "\"RN\":1"); };
    {
        TestPlayer mallory(*this, "Mallory", "mallory's");
        EXPECT_EQ(join(mallory), "0");
        mallory.CallGame("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
        EXPECT_EQ(join(mallory), "0") << "he is locked out although no countdown was running";
        startCountdown();
        Advance(4);
        // Leaving now cancels the countdown for the whole room, unlike the earlier leave, which
        // happened while none was running and had no consequence.
        mallory.CallGame("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
        EXPECT_NE(anna.LastPush("SYNC_GAME_START_CANCEL"), "");
        EXPECT_EQ(join(mallory), "8");  // eRtn_JoinRoom_Already_Started
        EXPECT_EQ(TestHost::FindJsonValue(mallory.CallGame("ANS_ROOM_LIST"), "GST"), "0")
            << "the room is recommended to a player who is locked out";
        EXPECT_THROW(mallory.CallGame("ANS_QUICK_JOIN"), host::RetryLater)
            << "quick join led him back to the room";
    }
    TestPlayer neighbour(*this, "Molly", "mallory's"), secondGuest(*this, "Mallory2", "mallory's");
    EXPECT_EQ(join(neighbour), "0") << "another player of the same machine is locked out";
    // In the first round the second guest joins and leaves during a countdown. In the second he is
    // refused, so his leave call has no effect.
    for (const bool isFirst : {true, false}) {
        EXPECT_EQ(join(secondGuest), isFirst ? "0" : "8");  // eRtn_JoinRoom_Already_Started
        if (isFirst) startCountdown();
        secondGuest.CallGame("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
    }
    // Mallory, Mallory2 and Mallory3 have each left one countdown. After these three the machine
    // itself is locked out, so Mallory4 is refused although he has never been in the room.
    for (int i = 3; i < 5; ++i) {
        TestPlayer nextGuest(*this, "Mallory" + std::to_string(i), "mallory's");
        EXPECT_EQ(join(nextGuest), i == 3 ? "0" : "8") << "new guests of the same machine aren't locked out";
        startCountdown();
        nextGuest.CallGame("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
    }
    // Only Anna, Bruno and Clara send the start and loading messages below, so Molly has to leave
    // first.
    neighbour.CallGame("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
    EXPECT_EQ(join(clara), "0");
    startCountdown();
    for (TestPlayer* player : {&anna, &bruno, &clara}) player->CallGame("UPDATE_GAME_START", "\"RN\":1");
    for (TestPlayer* player : {&anna, &bruno, &clara}) player->CallGame("UPDATE_LOADING_END");
    Advance(10);
    EXPECT_EQ(join(secondGuest), "0") << "he is still locked out after the start of the match";
}

TEST_F(MaliciousClients, RepeatedLogLinesAreLimited) {
    // The key belongs to no session, so the constructor throws each time. The 50 failures may
    // leave only 10 lines in the log.
    for (int i = 0; i < 50; ++i)
        EXPECT_THROW(RawClient(port, "GameHub", "&ukey=p7&nick=Mallory"), std::exception);
    EXPECT_EQ(TakeLog().size(), 10u);
}

}  // namespace
