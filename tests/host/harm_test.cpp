// Clients that mean harm: to the host, to other players, or to the balance of the game. Each does what once
// worked.
#include <future>

#include "tests/host/offline_host.h"

namespace {

using MaliciousClients = TestHost;

// Plays clients that overstep their bounds and checks that the host refuses or limits them while
// other players carry on. Some tests talk to a running host through its port, with real sockets,
// threads and waits; those built on OfflineHost call the hubs directly and move time on with
// Advance, so that their limits can be counted exactly. Answers are strings of JSON from which a
// code is picked, "0" where a request was accepted. A typical test uses up a limit, expects the
// next request to be refused, and then shows that somebody else, or the same player later, still
// gets through.
std::string Code(const std::string& answer) { return TestHost::FindJsonValue(answer, "RS"); }

// What follows has to find the room's owner alive.
TEST_F(MaliciousClients, AGameIsPlayedOverItsOwnLine) {
    // Both timeouts are far too long to run out during the test, so neither can be the reason why
    // Anna's line or room disappears.
    Start({.keepAliveInterval = 1e9, .reconnectTimeout = 1e9, .timeScale = 5000});
    GameClient bruno(port, "Bruno");
    {
        LobbyClient anna(port, "Anna");
        // The frame names GameHub but travels over the line of the sign-in hub. The host has to go
        // by the line on which a call arrives and not by the hub that the call claims.
        anna.auth->SendFrame(R"({"H":"GameHub","M":"FUNC_ANS_MAKE_ROOM","A":["{\"UKey\":\")" + anna.userKey +
                             R"(\",\"PW\":\"\"}"],"I":77})");
        std::string answer;
        // Frames that carry no "I": belong to no call. Without the loop, the check below could
        // look at one of them instead of the refusal.
        while (answer.find("\"I\":") == answer.npos)
            answer = anna.auth->ReadFrame();  // signs of life come first
        EXPECT_NE(answer.find(R"("R":"{\"RS\":2000}")"), answer.npos) << answer;
        // Percent-decoded, the name closes its own quotes and braces and opens a second entry, so
        // one line asks for AuthHub and GameHub at the same time. The call that was refused above
        // is then repeated on it.
        RawClient both(port, "AuthHub%22%7D%2C%7B%22name%22%3A%22GameHub",
                       "&ukey=" + anna.userKey + "&nick=Anna");
        both.SendFrame(R"({"H":"GameHub","M":"FUNC_ANS_MAKE_ROOM","A":["{\"UKey\":\")" + anna.userKey +
                       R"(\",\"PW\":\"\"}"],"I":77})");
        // The content of this answer doesn't matter. Reading it makes sure that the host has dealt
        // with the call before the line closes; the result is judged by the list of rooms below.
        both.ReadFrame();
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(300));  // in which the host forgets her
    // Bruno connected before Anna and outlives her, so his line also shows that the host still
    // works. No room may be left, neither in the list nor to be joined by its number.
    EXPECT_EQ(FindJsonValue(bruno.CallGame("ANS_ROOM_LIST"), "RC"), "0");
    EXPECT_EQ(Code(bruno.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")")), "7");
}

TEST_F(MaliciousClients, ANewSessionBringsNoNewGold) {
    // Every pass is a new connection under the same name that reports 100 kills. The total has to
    // be 5000 all five times; a reward for each session would make it grow from pass to pass.
    for (int i = 0; i < 5; ++i) {
        GameClient anna(port, "Anna");
        const std::string end = anna.CallGame("ANS_TRAINING_GAME_END", R"("Kill":100,"Death":0)");
        EXPECT_EQ(FindJsonValue(end, "TotalGold"), "5000") << end;
    }
}

TEST_F(OfflineHost, NobodyFillsTheDiskWithGuests) {
    FakeConnection auth("authhub");
    // The guests differ in nothing but the number in their device id, and they all come over one
    // connection, so what is counted is new accounts and not lines.
    const auto make = [&](int number) {
        const std::string device = R"({"UDID":"crowd)" + std::to_string(number) + "\"}";
        return Code(hubs->Call(auth, "authhub", "FUNC_ANS_CREATE_GUEST", device).value_or(""));
    };
    // Numbers 0 to 999 make a thousand accounts, and number 1000 is the first to be refused.
    // ASSERT stops at the first failure, because the checks below mean nothing if the limit was
    // reached early.
    for (int i = 0; i < 1000; ++i) ASSERT_EQ(make(i), "0");
    EXPECT_EQ(make(1000), "203");
    // Device 7 already has its account, so nothing new is stored and the limit doesn't apply.
    EXPECT_EQ(make(7), "0") << "who has been here may come back";
}

TEST_F(MaliciousClients, UnusedConnectionsMakeRoom) {
    Start({.connectionTimeout = 1e6});  // a busy machine takes long for so many
    // Anna is connected before the crowd and asked after it. Room has to be made at the cost of
    // connections that were negotiated and not used, and not at the cost of hers, although hers is
    // older.
    LobbyClient anna(port, "Anna");
    for (int i = 0; i < 2100; ++i)
        ASSERT_NE(RawClient::Get(port, "/hub/negotiate?connectionData=%5B%5D"), "503") << i;
    LobbyClient bruno(port, "Bruno");
    EXPECT_EQ(Code(bruno.CallLobby("ANS_SERVER_TIME")), "0");
    EXPECT_EQ(Code(anna.CallLobby("ANS_SERVER_TIME")), "0");
}

TEST_F(MaliciousClients, NobodyTakesUpAllConnectionsBySayingNothing) {
    // A deque adds elements at its end without moving the others, so the open sockets stay where
    // they are.
    std::deque<RawSocket> silent;
    for (int i = 0; i < 1100; ++i) silent.emplace_back(port);
    // The first socket has been silent for longest. The host has to close it in favour of
    // newcomers, instead of answering the next request with 503.
    EXPECT_TRUE(silent.front().IsClosed());
    EXPECT_NE(RawClient::Get(port, "/Android"), "503");
}

TEST_F(MaliciousClients, PasswordsCantBeTriedOut) {
    // Opens a new connection for every attempt, so a count that was kept for each connection would
    // start again at zero. Without a device argument the host isn't told any device id.
    const auto signIn = [&](const std::string& who, const std::string& password,
                            const std::string& device = "") {
        RawClient auth(port, "AuthHub", device);  // a new connection is nothing new
        return FindJsonValue(
            auth.Call("ANS_XJ_AUTH", R"({"UKey":"","Email":")" + who + R"(@b.example","PW":")" + password +
                                         "\",\"Platform\":1}"),
            "XjCode");
    };
    const std::string known = "&udid=tablet";
    // Both accounts are registered from the known device, which is what lets Anna in later while
    // strangers are locked out of her account. They are registered with a capital letter and
    // signed in with a small one, so the case of the address must not matter.
    RawClient auth(port, "AuthHub", known);
    for (const char* name : {"Anna", "Berta"})
        EXPECT_EQ(Code(auth.Call("ANS_XJ_REGISTER", R"({"UKey":"","Email":")" + std::string(name) +
                                                        R"(@b.example","PW":"secret","NN":")" + name +
                                                        "\",\"Platform\":1}")),
                  "0");
    // The guesses run from secret0 to secret9. After these ten, the correct password gets the same
    // answer as a wrong one, so somebody who guesses can't tell when he has hit it.
    for (int i = 0; i < 10; ++i) EXPECT_EQ(signIn("anna", "secret" + std::to_string(i)), "100");
    EXPECT_EQ(signIn("anna", "secret"), "100") << "not even the right one, for a while";
    EXPECT_EQ(signIn("anna", "secret", known), "0") << "but her own device isn't locked out";
    // The lock belongs to Anna's account: Berta signs in from an unknown device at the same
    // moment.
    EXPECT_EQ(signIn("berta", "secret"), "0");

    GameClient mallory(port, "Mallory"), owner(port, "Owner"), guest(port, "Friend");
    owner.CallGame("ANS_MAKE_ROOM", R"("PW":"000123","AO":0)");
    int found = 0;
    // The guesses run from 000100 to 000129, so the 24th of them is the right one, 000123. That
    // found stays 0 proves that Mallory was shut out within the first 23.
    for (int guess = 100; guess < 130; ++guess)
        found += Code(mallory.CallGame("ANS_JOIN_ROOM",
                                       R"("RN":1,"PW":"000)" + std::to_string(guess) + "\"")) == "0";
    EXPECT_EQ(found, 0);
    // The friend hasn't guessed, so the right password works for him at once. The room itself
    // isn't locked.
    EXPECT_EQ(Code(guest.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"000123")")), "0");
}

TEST_F(MaliciousClients, NobodyWaitsForTheNewPasswordsOfOthers) {
    using Clock = std::chrono::steady_clock;
    Start({.connectionTimeout = 1e6});  // a busy machine takes long for so many passwords
    LobbyClient anna(port, "Anna");
    std::vector<std::unique_ptr<RawClient>> crowd;
    // The lines are opened before the first registration is sent, so that the eight passwords
    // reach the host close together and not one connection at a time.
    for (int i = 0; i < 8; ++i) crowd.push_back(std::make_unique<RawClient>(port, "AuthHub"));
    for (std::size_t i = 0; i < crowd.size(); ++i) {
        const std::string name = "Mallory" + std::to_string(i);
        crowd[i]->Send("ANS_XJ_REGISTER",
                       R"({"Email":")" + name + R"(@b.example","PW":"secret","NN":")" + name + "\"}");
    }
    // Takes the time at which the last of the crowd has its answer, on a thread of its own, as
    // this thread waits for Anna meanwhile. The future is declared after crowd and therefore
    // destroyed first; its destructor waits for the thread, so the lambda can't touch clients that
    // are gone.
    auto last = std::async(std::launch::async, [&] {
        for (const auto& each : crowd) each->Call("ANS_NOTHING", "{}");  // after its own answer
        return Clock::now();
    });
    EXPECT_EQ(Code(anna.CallLobby("ANS_SERVER_TIME")), "0");
    const auto answered = Clock::now();
    // Anna's answer has to come before the crowd is finished. If the passwords were worked out on
    // the thread that answers, she would be served after them.
    EXPECT_LT(answered, last.get());
}

TEST_F(MaliciousClients, NobodyWaitsForThePasswordsOfThoseWhoHaveGone) {
    const auto registration = [](int number) {
        const std::string name = "Mallory" + std::to_string(number);
        return R"({"Email":")" + name + R"(@b.example","PW":"secret","NN":")" + name + "\"}";
    };
    constexpr int kCrowd = 12;
    std::vector<std::unique_ptr<RawClient>> crowd;
    for (int i = 0; i < kCrowd; ++i) crowd.push_back(std::make_unique<RawClient>(port, "AuthHub"));
    for (int i = 0; i < kCrowd; ++i) crowd[i]->Send("ANS_XJ_REGISTER", registration(i));
    // The lines are dropped without reading an answer, while the registrations are probably still
    // queued.
    for (const auto& each : crowd) each->DropConnection();
    RawClient late(port, "AuthHub");
    // Counts the names that can still be registered, which means that the work for the one who
    // left was skipped. A few may have been worked out before the lines dropped, so more than 6 of
    // 12 is enough.
    int isFree = 0;
    for (int i = 0; i < kCrowd; ++i) isFree += Code(late.Call("ANS_XJ_REGISTER", registration(i))) == "0";
    EXPECT_GT(isFree, kCrowd / 2);
}

TEST_F(MaliciousClients, TheServersEndWhileAPasswordIsWorkedOut) {
    RawClient anna(port, "AuthHub");
    anna.Send("ANS_XJ_REGISTER", R"({"Email":"anna@b.example","PW":"secret","NN":"Anna"})");
    // Gives the registration time to reach the host, so that the password is in work when the host
    // is destroyed.
    std::this_thread::sleep_for(std::chrono::milliseconds(30));
    // There is nothing to compare here: the test passes if the host can be destroyed without
    // hanging or crashing.
    host.reset();
}

TEST_F(OfflineHost, RightPasswordsAreFewAtOnce) {
    FakeConnection auth("authhub");
    int workedOut = 0;
    // Plays the part of the server's worker. A call that needs a slow calculation throws
    // BackgroundWork; the work is done here, its result is put on the connection, and the same
    // call is repeated to get the answer. The second call is outside the try, so asking for more
    // work again would fail the test.
    const auto ask = [&](const std::string& method) {
        const std::string who = R"({"Email":"anna@b.example","PW":"secret","NN":"Anna"})";
        try {
            return Code(hubs->Call(auth, "authhub", "FUNC_ANS_XJ_" + method, who).value_or(""));
        } catch (host::BackgroundWork& slow) {
            ++workedOut;
            auth.backgroundResult = slow.work();
        }
        return Code(hubs->Call(auth, "authhub", "FUNC_ANS_XJ_" + method, who).value_or(""));
    };
    EXPECT_EQ(ask("REGISTER"), "0");
    while (ask("AUTH") == "0") ASSERT_LT(workedOut, 100);
    // The count includes any work for the registration as well as that for the sign-ins. The
    // password was right every time, so this limits the cost of the calculation and not wrong
    // guesses.
    EXPECT_EQ(workedOut, 30);
    Advance(2);
    EXPECT_EQ(ask("AUTH"), "0");
}

// Lets other players ask Anna for her friendship and for a place in her clan, and looks at her
// lists to see whose requests are still waiting.
struct RequestSpam : OfflineHost {
    // Over the lines of the lobby's screens, which he opens for it.
    std::string Ask(TestPlayer& who, const std::string& hub, const std::string& method,
                    const std::string& fields = "\"x\":0") {
        FakeConnection line(hub);
        // The new line gets the address of the player, because the host tells machines apart by
        // it.
        line.address = who.auth.address;
        const bool isChat = hub == "lobbychathub";
        who.Call(line, isChat ? "ANS_LOBBY_CHAT_LOGIN" : "ANS_LOGIN", "\"NN\":\"" + who.name + "\"");
        const std::string answer = who.Call(line, method, fields);
        // The line is a local variable, so the host has to let go of it before it is destroyed.
        hubs->OnDisconnected(line);
        return answer;
    }
    std::string AskForFriendship(TestPlayer& who, const std::string& whom = "Anna") {
        return Code(Ask(who, "buddyhub", "ANS_REQUEST_BUDDY", "\"NN\":\"" + whom + "\""));
    }
    std::string AskForTheClan(TestPlayer& who) {
        return Code(Ask(who, "clanhub", "ANS_CLAN_JOIN", R"("CU":"c1")"));
    }
    bool IsWaiting(const std::string& name) {  // for both
        const std::string friends = Ask(anna, "buddyhub", "ANS_BUDDY_LIST");
        const std::string clan = Ask(anna, "clanhub", "ANS_CLAN_MEMBER_LIST", R"("CU":"c1","T":0)");
        // A friend request is recognised by the name directly followed by the state, as in
        // "Bruno","BS":4. For the clan the name is enough. Both lists have to agree, or the test
        // fails, so one result can stand for both.
        const bool isFriend = friends.find("\"" + name + "\",\"BS\":4") != friends.npos;
        EXPECT_EQ(clan.find("\"" + name + "\"") != clan.npos, isFriend) << clan << friends;
        return isFriend;
    }

    // Anna is made after the base class, whose hubs she needs, and before the body of the
    // constructor, which calls through her.
    TestPlayer anna{*this, "Anna"};

    RequestSpam() {
        Ask(anna, "clanhub", "ANS_CLAN_CREATE",
            R"("CN":"Yard","DSC":"All are welcome","JT":1,"MI":{"M":1,"BG":2,"F":3})");
    }
};

TEST_F(RequestSpam, StrangersKeepNoFriendOut) {
    // Igor plays a match before he asks, which is what sets him apart from the strangers below.
    TestPlayer igor(*this, "Igor", "igor's"), jana(*this, "Jana", "jana's");
    StartMatch({&igor, &jana}, R"("eMI":0,"RO":{"GK":1,"GT":100,"GRW":2})");
    Advance(60);
    jana.CallGame("UPDATE_SUICIDE");
    Advance(1);
    // 51 players ask: Igor first, then Mallory1 to Mallory49, then Bruno. Asking the clan twice
    // must not take up a second place.
    for (int i = 0; i <= 50; ++i) {
        const std::string name = i == 0 ? "Igor" : i < 50 ? "Mallory" + std::to_string(i) : "Bruno";
        TestPlayer each(*this, name, name);
        EXPECT_EQ(AskForFriendship(each), "0") << name;
        for (int again = 0; again < 2; ++again) EXPECT_EQ(AskForTheClan(each), "0") << name;
    }
    EXPECT_TRUE(IsWaiting("Bruno"));
    // One request too many was made, so one had to go. Igor's is the oldest but he has played, so
    // the oldest stranger, Mallory1, makes way and Mallory2 stays.
    EXPECT_FALSE(IsWaiting("Mallory1"));
    EXPECT_TRUE(IsWaiting("Mallory2"));
    EXPECT_TRUE(IsWaiting("Igor")) << "he has played";
}

TEST_F(RequestSpam, NobodyFillsAnothersMailbox) {
    std::vector<std::unique_ptr<TestPlayer>> crowd;
    const auto write = [&](TestPlayer& who) {
        return Code(who.Call(who.lobby, "ANS_SEND_NOTE", R"("SN":"Anna","DES":"Buy!")"));
    };
    int refused = 0;
    for (int i = 0; i < 12; ++i) {
        const std::string name = "Mallory" + std::to_string(i);
        crowd.push_back(std::make_unique<TestPlayer>(*this, name, name));
        for (int note = 0; note < 12; ++note) refused += write(*crowd.back()) == "203";
    }
    // Twelve senders write twelve notes each, 144 in all. Anna's box takes 100, so 44 are refused,
    // although no single sender wrote more than 12.
    EXPECT_EQ(refused, 12 * 12 - 100);
    const auto list = [&](const std::string& from) {
        return anna.Call(anna.lobby, "ANS_NOTEBOX_LIST", "\"LUID\":" + from);
    };
    // The UID found on the first page is where the next page starts. That there are notes on it
    // shows that they don't fit on one page.
    EXPECT_NE(list(TestHost::FindJsonValue(list("0"), "UID")).find("Buy!"), std::string::npos)
        << "the rest of it";
    EXPECT_EQ(write(*crowd[3]), "0") << "she has read the others";

    // Asking for a place in a clan, over and over again.
    for (int i = 0; i < 20; ++i) {
        EXPECT_EQ(AskForTheClan(*crowd[0]), "0");
        Ask(*crowd[0], "clanhub", "ANS_CLAN_JOIN_CANCEL");
    }
    // Each cancelled request still counts: the 21st is refused although none is waiting.
    EXPECT_EQ(AskForTheClan(*crowd[0]), "203") << "she has heard him";
    const std::string news = anna.Call(anna.lobby, "ANS_MAILBOX_LIST", R"("LUID":0,"MT":1)");
    // The first and the last UID are at the same position, so the twenty requests have left no
    // more than one mail.
    EXPECT_EQ(news.find("\"UID\":"), news.rfind("\"UID\":")) << news;
}

// One machine can make a thousand guests.
TEST_F(RequestSpam, GuestsOfOneMachineDoNoMoreThanOne) {
    TestPlayer bruno(*this, "Bruno", "bruno's"), clara(*this, "Clara", "clara's");
    EXPECT_EQ(AskForFriendship(bruno) + AskForTheClan(bruno), "00");
    FakeConnection chat("lobbychathub");
    anna.Call(chat, "ANS_LOBBY_CHAT_LOGIN", R"("NN":"Anna")");
    for (int i = 0; i < 60; ++i) {
        TestPlayer each(*this, "Mallory" + std::to_string(i), "mallory's");
        // The 60 guests share one address. For Anna the first 20 are accepted and the other 40
        // refused, for friendship and clan alike.
        const bool isFirst = i < 20;
        // The limit holds for each pair of machine and receiver. Guests 0 to 19 reach Bruno, 20 to
        // 39 are too many for him, and 40 to 59 are accepted again because they turn to Clara.
        EXPECT_EQ(AskForFriendship(each) == "0", isFirst) << i;
        EXPECT_EQ(AskForTheClan(each) == "0", isFirst) << i;
        EXPECT_EQ(AskForFriendship(each, i < 40 ? "Bruno" : "Clara"), i / 20 == 1 ? "203" : "0")
            << "a school makes friends, too";
        for (int line = 0; line < 20; ++line)
            Ask(each, "lobbychathub", "UPDATE_USER_CHAT", R"("CT":0,"_msg":"Buy!")");
    }
    EXPECT_TRUE(IsWaiting("Bruno"));
    // The guests have sent 60 * 20 = 1200 lines of chat, of which Anna may see 60 at most.
    EXPECT_LE(chat.pushes.size(), 60u);
    hubs->OnDisconnected(chat);
}

// He leaves shortly before each count ends, and comes again, also as another guest.
TEST_F(OfflineHost, NobodyKeepsARoomFromStarting) {
    TestPlayer anna(*this, "Anna"), bruno(*this, "Bruno"), clara(*this, "Clara", "clara's");
    anna.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
    const auto joins = [&](TestPlayer& who) {
        return Code(who.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")"));
    };
    EXPECT_EQ(joins(bruno), "0");
    const auto count = [&] { anna.CallGame("UPDATE_GAME_START_COUNT", "\"RN\":1"); };
    {
        TestPlayer mallory(*this, "Mallory", "mallory's");
        EXPECT_EQ(joins(mallory), "0");
        mallory.CallGame("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
        EXPECT_EQ(joins(mallory), "0") << "nobody had counted";
        count();
        Advance(4);
        // He leaves while the count is running, which cancels it. From then on this room is closed
        // to him, while leaving before a count had cost him nothing.
        mallory.CallGame("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
        EXPECT_NE(anna.LastPush("SYNC_GAME_START_CANCEL"), "");
        EXPECT_EQ(joins(mallory), "8");
        EXPECT_EQ(TestHost::FindJsonValue(mallory.CallGame("ANS_ROOM_LIST"), "GST"), "0")
            << "nor is he asked to come";
        EXPECT_THROW(mallory.CallGame("ANS_QUICK_JOIN"), host::RetryLater) << "he looks out for another room";
    }
    // Both come from Mallory's machine, but under other names. One broken count bars the guest who
    // broke it and not yet everybody at his address.
    TestPlayer sister(*this, "Molly", "mallory's"), again(*this, "Mallory2", "mallory's");
    EXPECT_EQ(joins(sister), "0") << "she has done nothing";
    // In the first pass he joins, breaks a count and is barred; in the second he is refused, and
    // no count is started.
    for (const bool isFirst : {true, false}) {
        EXPECT_EQ(joins(again), isFirst ? "0" : "8");
        if (isFirst) count();
        again.CallGame("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
    }
    // Mallory, Mallory2 and Mallory3 have now broken one count each. After these three the whole
    // machine is barred, so Mallory4 is refused although he is new.
    for (int i = 3; i < 5; ++i) {
        TestPlayer next(*this, "Mallory" + std::to_string(i), "mallory's");
        EXPECT_EQ(joins(next), i == 3 ? "0" : "8") << "there is no end of them";
        count();
        next.CallGame("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
    }
    // Molly had joined before the machine was barred and was allowed to stay. Clara comes from
    // elsewhere and isn't affected.
    sister.CallGame("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
    EXPECT_EQ(joins(clara), "0");
    count();
    for (TestPlayer* each : {&anna, &bruno, &clara}) each->CallGame("UPDATE_GAME_START", "\"RN\":1");
    for (TestPlayer* each : {&anna, &bruno, &clara}) each->CallGame("UPDATE_LOADING_END");
    Advance(10);
    // The bar protects the start of a match. Once it is running, even one who broke a count may
    // come in.
    EXPECT_EQ(joins(again), "0") << "the match has begun";
}

TEST_F(MaliciousClients, TheLogDoesNotGrowWithEachComplaint) {
    for (int i = 0; i < 50; ++i)
        EXPECT_THROW(RawClient(port, "GameHub", "&ukey=p7&nick=Mallory"), std::exception);
    // Fifty refused connections leave exactly ten entries.
    EXPECT_EQ(TakeLog().size(), 10u);
}

}  // namespace
