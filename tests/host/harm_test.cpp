// Clients that mean harm: to the host, to other players, or to the balance of the game. Each does what once
// worked.
#include <future>

#include "tests/host/still_host.h"

namespace {

using Harm = SmallHost;

std::string Code(const std::string& answer) { return SmallHost::Field(answer, "RS"); }

// What follows has to find the room's owner alive.
TEST_F(Harm, AGameIsPlayedOverItsOwnLine) {
    Start({.keepAlive = 1e9, .reconnectTimeout = 1e9, .timeScale = 5000});
    Visitor bruno(port, "Bruno");
    {
        Guest anna(port, "Anna");
        anna.auth->SendFrame(R"({"H":"GameHub","M":"FUNC_ANS_MAKE_ROOM","A":["{\"UKey\":\")" + anna.key +
                             R"(\",\"PW\":\"\"}"],"I":77})");
        std::string answer;
        while (answer.find("\"I\":") == answer.npos)
            answer = anna.auth->ReadFrame();  // signs of life come first
        EXPECT_NE(answer.find(R"("R":"{\"RS\":2000}")"), answer.npos) << answer;
        RawClient both(port, "AuthHub%22%7D%2C%7B%22name%22%3A%22GameHub",
                       "&ukey=" + anna.key + "&nick=Anna");
        both.SendFrame(R"({"H":"GameHub","M":"FUNC_ANS_MAKE_ROOM","A":["{\"UKey\":\")" + anna.key +
                       R"(\",\"PW\":\"\"}"],"I":77})");
        both.ReadFrame();
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(300));  // in which the host forgets her
    EXPECT_EQ(Field(bruno.Game("ANS_ROOM_LIST"), "RC"), "0");
    EXPECT_EQ(Code(bruno.Game("ANS_JOIN_ROOM", R"("RN":1,"PW":"")")), "7");
}

TEST_F(Harm, ANewSessionBringsNoNewGold) {
    for (int i = 0; i < 5; ++i) {
        Visitor anna(port, "Anna");
        const std::string end = anna.Game("ANS_TRAINING_GAME_END", R"("Kill":100,"Death":0)");
        EXPECT_EQ(Field(end, "TotalGold"), "5000") << end;
    }
}

TEST_F(StillHost, NobodyFillsTheDiskWithGuests) {
    Line auth("authhub");
    const auto make = [&](int number) {
        const std::string device = R"({"UDID":"crowd)" + std::to_string(number) + "\"}";
        return Code(hubs->Call(auth, "authhub", "FUNC_ANS_CREATE_GUEST", device).value_or(""));
    };
    for (int i = 0; i < 1000; ++i) ASSERT_EQ(make(i), "0");
    EXPECT_EQ(make(1000), "203");
    EXPECT_EQ(make(7), "0") << "who has been here may come back";
}

TEST_F(Harm, UnusedConnectionsMakeRoom) {
    Start({.connectionTimeout = 1e6});  // a busy machine takes long for so many
    Guest anna(port, "Anna");
    for (int i = 0; i < 2100; ++i)
        ASSERT_NE(RawClient::Get(port, "/hub/negotiate?connectionData=%5B%5D"), "503") << i;
    Guest bruno(port, "Bruno");
    EXPECT_EQ(Code(bruno.Lobby("ANS_SERVER_TIME")), "0");
    EXPECT_EQ(Code(anna.Lobby("ANS_SERVER_TIME")), "0");
}

TEST_F(Harm, NobodyTakesUpAllConnectionsBySayingNothing) {
    std::deque<RawSocket> silent;
    for (int i = 0; i < 1100; ++i) silent.emplace_back(port);
    EXPECT_TRUE(silent.front().IsClosed());
    EXPECT_NE(RawClient::Get(port, "/Android"), "503");
}

TEST_F(Harm, PasswordsCantBeTriedOut) {
    const auto signIn = [&](const std::string& who, const std::string& password,
                            const std::string& device = "") {
        RawClient auth(port, "AuthHub", device);  // a new connection is nothing new
        return Field(auth.Ask("ANS_XJ_AUTH", R"({"UKey":"","Email":")" + who + R"(@b.example","PW":")" +
                                                 password + "\",\"Platform\":1}"),
                     "XjCode");
    };
    const std::string known = "&udid=tablet";
    RawClient auth(port, "AuthHub", known);
    for (const char* name : {"Anna", "Berta"})
        EXPECT_EQ(Code(auth.Ask("ANS_XJ_REGISTER", R"({"UKey":"","Email":")" + std::string(name) +
                                                       R"(@b.example","PW":"secret","NN":")" + name +
                                                       "\",\"Platform\":1}")),
                  "0");
    for (int i = 0; i < 10; ++i) EXPECT_EQ(signIn("anna", "secret" + std::to_string(i)), "100");
    EXPECT_EQ(signIn("anna", "secret"), "100") << "not even the right one, for a while";
    EXPECT_EQ(signIn("anna", "secret", known), "0") << "but her own device isn't locked out";
    EXPECT_EQ(signIn("berta", "secret"), "0");

    Visitor mallory(port, "Mallory"), owner(port, "Owner"), guest(port, "Friend");
    owner.Game("ANS_MAKE_ROOM", R"("PW":"000123","AO":0)");
    int found = 0;
    for (int guess = 100; guess < 130; ++guess)
        found +=
            Code(mallory.Game("ANS_JOIN_ROOM", R"("RN":1,"PW":"000)" + std::to_string(guess) + "\"")) == "0";
    EXPECT_EQ(found, 0);
    EXPECT_EQ(Code(guest.Game("ANS_JOIN_ROOM", R"("RN":1,"PW":"000123")")), "0");
}

TEST_F(Harm, NobodyWaitsForTheNewPasswordsOfOthers) {
    using Clock = std::chrono::steady_clock;
    Start({.connectionTimeout = 1e6});  // a busy machine takes long for so many passwords
    Guest anna(port, "Anna");
    std::vector<std::unique_ptr<RawClient>> crowd;
    for (int i = 0; i < 8; ++i) crowd.push_back(std::make_unique<RawClient>(port, "AuthHub"));
    for (std::size_t i = 0; i < crowd.size(); ++i) {
        const std::string name = "Mallory" + std::to_string(i);
        crowd[i]->Tell("ANS_XJ_REGISTER",
                       R"({"Email":")" + name + R"(@b.example","PW":"secret","NN":")" + name + "\"}");
    }
    auto last = std::async(std::launch::async, [&] {
        for (const auto& each : crowd) each->Ask("ANS_NOTHING", "{}");  // after its own answer
        return Clock::now();
    });
    EXPECT_EQ(Code(anna.Lobby("ANS_SERVER_TIME")), "0");
    const auto answered = Clock::now();
    EXPECT_LT(answered, last.get());
}

TEST_F(Harm, NobodyWaitsForThePasswordsOfThoseWhoHaveGone) {
    const auto registration = [](int number) {
        const std::string name = "Mallory" + std::to_string(number);
        return R"({"Email":")" + name + R"(@b.example","PW":"secret","NN":")" + name + "\"}";
    };
    constexpr int kCrowd = 12;
    std::vector<std::unique_ptr<RawClient>> crowd;
    for (int i = 0; i < kCrowd; ++i) crowd.push_back(std::make_unique<RawClient>(port, "AuthHub"));
    for (int i = 0; i < kCrowd; ++i) crowd[i]->Tell("ANS_XJ_REGISTER", registration(i));
    for (const auto& each : crowd) each->Die();
    RawClient late(port, "AuthHub");
    int isFree = 0;
    for (int i = 0; i < kCrowd; ++i) isFree += Code(late.Ask("ANS_XJ_REGISTER", registration(i))) == "0";
    EXPECT_GT(isFree, kCrowd / 2);
}

TEST_F(Harm, TheServersEndWhileAPasswordIsWorkedOut) {
    RawClient anna(port, "AuthHub");
    anna.Tell("ANS_XJ_REGISTER", R"({"Email":"anna@b.example","PW":"secret","NN":"Anna"})");
    std::this_thread::sleep_for(std::chrono::milliseconds(30));
    host.reset();
}

TEST_F(StillHost, RightPasswordsAreFewAtOnce) {
    Line auth("authhub");
    int workedOut = 0;
    const auto ask = [&](const std::string& method) {
        const std::string who = R"({"Email":"anna@b.example","PW":"secret","NN":"Anna"})";
        try {
            return Code(hubs->Call(auth, "authhub", "FUNC_ANS_XJ_" + method, who).value_or(""));
        } catch (host::BackgroundWork& slow) {
            ++workedOut;
            auth.workedOut = slow.work();
        }
        return Code(hubs->Call(auth, "authhub", "FUNC_ANS_XJ_" + method, who).value_or(""));
    };
    EXPECT_EQ(ask("REGISTER"), "0");
    while (ask("AUTH") == "0") ASSERT_LT(workedOut, 100);
    EXPECT_EQ(workedOut, 30);
    Wait(2);
    EXPECT_EQ(ask("AUTH"), "0");
}

struct Crowd : StillHost {
    // Over the lines of the lobby's screens, which he opens for it.
    std::string Ask(Person& who, const std::string& hub, const std::string& method,
                    const std::string& fields = "\"x\":0") {
        Line line(hub);
        line.address = who.auth.address;
        const bool isChat = hub == "lobbychathub";
        who.Ask(line, isChat ? "ANS_LOBBY_CHAT_LOGIN" : "ANS_LOGIN", "\"NN\":\"" + who.name + "\"");
        const std::string answer = who.Ask(line, method, fields);
        hubs->OnDisconnected(line);
        return answer;
    }
    std::string AskForFriendship(Person& who, const std::string& whom = "Anna") {
        return Code(Ask(who, "buddyhub", "ANS_REQUEST_BUDDY", "\"NN\":\"" + whom + "\""));
    }
    std::string AskForTheClan(Person& who) {
        return Code(Ask(who, "clanhub", "ANS_CLAN_JOIN", R"("CU":"c1")"));
    }
    bool IsWaiting(const std::string& name) {  // for both
        const std::string friends = Ask(anna, "buddyhub", "ANS_BUDDY_LIST");
        const std::string clan = Ask(anna, "clanhub", "ANS_CLAN_MEMBER_LIST", R"("CU":"c1","T":0)");
        const bool isFriend = friends.find("\"" + name + "\",\"BS\":4") != friends.npos;
        EXPECT_EQ(clan.find("\"" + name + "\"") != clan.npos, isFriend) << clan << friends;
        return isFriend;
    }

    Person anna{*this, "Anna"};

    Crowd() {
        Ask(anna, "clanhub", "ANS_CLAN_CREATE",
            R"("CN":"Yard","DSC":"All are welcome","JT":1,"MI":{"M":1,"BG":2,"F":3})");
    }
};

TEST_F(Crowd, StrangersKeepNoFriendOut) {
    Person igor(*this, "Igor", "igor's"), jana(*this, "Jana", "jana's");
    Play({&igor, &jana}, R"("eMI":0,"RO":{"GK":1,"GT":100,"GRW":2})");
    Wait(60);
    jana.Game("UPDATE_SUICIDE");
    Wait(1);
    for (int i = 0; i <= 50; ++i) {
        const std::string name = i == 0 ? "Igor" : i < 50 ? "Mallory" + std::to_string(i) : "Bruno";
        Person each(*this, name, name);
        EXPECT_EQ(AskForFriendship(each), "0") << name;
        for (int again = 0; again < 2; ++again) EXPECT_EQ(AskForTheClan(each), "0") << name;
    }
    EXPECT_TRUE(IsWaiting("Bruno"));
    EXPECT_FALSE(IsWaiting("Mallory1"));
    EXPECT_TRUE(IsWaiting("Mallory2"));
    EXPECT_TRUE(IsWaiting("Igor")) << "he has played";
}

TEST_F(Crowd, NobodyFillsAnothersMailbox) {
    std::vector<std::unique_ptr<Person>> crowd;
    const auto write = [&](Person& who) {
        return Code(who.Ask(who.lobby, "ANS_SEND_NOTE", R"("SN":"Anna","DES":"Buy!")"));
    };
    int refused = 0;
    for (int i = 0; i < 12; ++i) {
        const std::string name = "Mallory" + std::to_string(i);
        crowd.push_back(std::make_unique<Person>(*this, name, name));
        for (int note = 0; note < 12; ++note) refused += write(*crowd.back()) == "203";
    }
    EXPECT_EQ(refused, 12 * 12 - 100);
    const auto list = [&](const std::string& from) {
        return anna.Ask(anna.lobby, "ANS_NOTEBOX_LIST", "\"LUID\":" + from);
    };
    EXPECT_NE(list(SmallHost::Field(list("0"), "UID")).find("Buy!"), std::string::npos) << "the rest of it";
    EXPECT_EQ(write(*crowd[3]), "0") << "she has read the others";

    // Asking for a place in a clan, over and over again.
    for (int i = 0; i < 20; ++i) {
        EXPECT_EQ(AskForTheClan(*crowd[0]), "0");
        Ask(*crowd[0], "clanhub", "ANS_CLAN_JOIN_CANCEL");
    }
    EXPECT_EQ(AskForTheClan(*crowd[0]), "203") << "she has heard him";
    const std::string news = anna.Ask(anna.lobby, "ANS_MAILBOX_LIST", R"("LUID":0,"MT":1)");
    EXPECT_EQ(news.find("\"UID\":"), news.rfind("\"UID\":")) << news;
}

// One machine can make a thousand guests.
TEST_F(Crowd, GuestsOfOneMachineDoNoMoreThanOne) {
    Person bruno(*this, "Bruno", "bruno's"), clara(*this, "Clara", "clara's");
    EXPECT_EQ(AskForFriendship(bruno) + AskForTheClan(bruno), "00");
    Line chat("lobbychathub");
    anna.Ask(chat, "ANS_LOBBY_CHAT_LOGIN", R"("NN":"Anna")");
    for (int i = 0; i < 60; ++i) {
        Person each(*this, "Mallory" + std::to_string(i), "mallory's");
        const bool isFirst = i < 20;
        EXPECT_EQ(AskForFriendship(each) == "0", isFirst) << i;
        EXPECT_EQ(AskForTheClan(each) == "0", isFirst) << i;
        EXPECT_EQ(AskForFriendship(each, i < 40 ? "Bruno" : "Clara"), i / 20 == 1 ? "203" : "0")
            << "a school makes friends, too";
        for (int line = 0; line < 20; ++line)
            Ask(each, "lobbychathub", "UPDATE_USER_CHAT", R"("CT":0,"_msg":"Buy!")");
    }
    EXPECT_TRUE(IsWaiting("Bruno"));
    EXPECT_LE(chat.pushes.size(), 60u);
    hubs->OnDisconnected(chat);
}

// He leaves shortly before each count ends, and comes again, also as another guest.
TEST_F(StillHost, NobodyKeepsARoomFromStarting) {
    Person anna(*this, "Anna"), bruno(*this, "Bruno"), clara(*this, "Clara", "clara's");
    anna.Game("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
    const auto joins = [&](Person& who) { return Code(who.Game("ANS_JOIN_ROOM", R"("RN":1,"PW":"")")); };
    EXPECT_EQ(joins(bruno), "0");
    const auto count = [&] { anna.Game("UPDATE_GAME_START_COUNT", "\"RN\":1"); };
    {
        Person mallory(*this, "Mallory", "mallory's");
        EXPECT_EQ(joins(mallory), "0");
        mallory.Game("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
        EXPECT_EQ(joins(mallory), "0") << "nobody had counted";
        count();
        Wait(4);
        mallory.Game("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
        EXPECT_NE(anna.Last("SYNC_GAME_START_CANCEL"), "");
        EXPECT_EQ(joins(mallory), "8");
        EXPECT_EQ(SmallHost::Field(mallory.Game("ANS_ROOM_LIST"), "GST"), "0") << "nor is he asked to come";
        EXPECT_THROW(mallory.Game("ANS_QUICK_JOIN"), host::RetryLater) << "he looks out for another room";
    }
    Person sister(*this, "Molly", "mallory's"), again(*this, "Mallory2", "mallory's");
    EXPECT_EQ(joins(sister), "0") << "she has done nothing";
    for (const bool isFirst : {true, false}) {
        EXPECT_EQ(joins(again), isFirst ? "0" : "8");
        if (isFirst) count();
        again.Game("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
    }
    for (int i = 3; i < 5; ++i) {
        Person next(*this, "Mallory" + std::to_string(i), "mallory's");
        EXPECT_EQ(joins(next), i == 3 ? "0" : "8") << "there is no end of them";
        count();
        next.Game("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
    }
    sister.Game("UPDATE_LEAVE_WAITING_ROOM", "\"RN\":1");
    EXPECT_EQ(joins(clara), "0");
    count();
    for (Person* each : {&anna, &bruno, &clara}) each->Game("UPDATE_GAME_START", "\"RN\":1");
    for (Person* each : {&anna, &bruno, &clara}) each->Game("UPDATE_LOADING_END");
    Wait(10);
    EXPECT_EQ(joins(again), "0") << "the match has begun";
}

TEST_F(Harm, TheLogDoesNotGrowWithEachComplaint) {
    for (int i = 0; i < 50; ++i)
        EXPECT_THROW(RawClient(port, "GameHub", "&ukey=p7&nick=Mallory"), std::exception);
    EXPECT_EQ(TakeLog().size(), 10u);
}

}  // namespace
