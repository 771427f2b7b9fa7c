// Clients that mean harm: to the host, to other players, or to the balance of the game. Each does what once
// worked.
#include <future>

#include "tests/host/still_host.h"

namespace {

using Harm = SmallHost;

std::string Code(const std::string& answer) { return SmallHost::Field(answer, "RS"); }

// What follows has to find the room's owner alive.
TEST_F(Harm, AGameIsPlayedOverItsOwnLine) {
    Start({.keepAlive = 1e9, .absence = 1e9, .hurry = 5000});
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

TEST_F(Harm, NobodyFillsAnothersMailbox) {
    Guest anna(port, "Anna");
    std::vector<std::unique_ptr<Guest>> crowd;
    int refused = 0;
    for (int i = 0; i < 12; ++i) {
        crowd.push_back(std::make_unique<Guest>(port, "Mallory" + std::to_string(i)));
        for (int note = 0; note < 12; ++note)
            refused += Code(crowd.back()->Lobby("ANS_SEND_NOTE", R"("SN":"Anna","DES":"Buy!")")) == "203";
    }
    EXPECT_EQ(refused, 12 * 12 - 100);
    const std::string notes = anna.Lobby("ANS_NOTEBOX_LIST", R"("LUID":0)");
    EXPECT_EQ(Code(notes), "0");
    EXPECT_EQ(anna.Lobby("ANS_NOTEBOX_LIST", "\"LUID\":" + Field(notes, "UID")).find("Buy!") == notes.npos,
              false)
        << "the rest of the list";
    EXPECT_EQ(Code(crowd[3]->Lobby("ANS_SEND_NOTE", R"("SN":"Anna","DES":"Sorry")")), "0")
        << "she has read the others";

    // Asking for a place in a clan, over and over again.
    RawClient hers(port, "ClanHub"), his(port, "ClanHub");
    hers.Ask("ANS_LOGIN", anna.Said("\"NN\":\"Anna\""));
    his.Ask("ANS_LOGIN", crowd[0]->Said("\"NN\":\"Mallory0\""));
    hers.Ask("ANS_CLAN_CREATE",
             anna.Said(R"("CN":"Yard","DSC":"All are welcome","JT":1,"MI":{"M":1,"BG":2,"F":3})"));
    for (int i = 0; i < 20; ++i) {
        EXPECT_EQ(Code(his.Ask("ANS_CLAN_JOIN", crowd[0]->Said(R"("CU":"c1")"))), "0");
        his.Ask("ANS_CLAN_JOIN_CANCEL", crowd[0]->Said());
    }
    EXPECT_EQ(Code(his.Ask("ANS_CLAN_JOIN", crowd[0]->Said(R"("CU":"c1")"))), "203") << "she has heard him";
    const std::string news = anna.Lobby("ANS_MAILBOX_LIST", R"("LUID":0,"MT":1)");
    EXPECT_EQ(news.find("\"UID\":"), news.rfind("\"UID\":")) << news;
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
    Start({.silence = 1e6});  // a busy machine takes long for so many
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
    Start({.silence = 1e6});  // a busy machine takes long for so many passwords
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
        } catch (host::Slow& slow) {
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

TEST_F(StillHost, StrangersKeepNoFriendOut) {
    Person anna(*this, "Anna");
    Line buddy("buddyhub"), clan("clanhub");
    const auto ask = [&](Person& who, Line& line, const std::string& method, const std::string& fields) {
        who.Ask(line, "ANS_LOGIN", "\"NN\":\"" + who.name + "\"");
        return who.Ask(line, method, fields);
    };
    ask(anna, clan, "ANS_CLAN_CREATE",
        R"("CN":"Yard","DSC":"All are welcome","JT":1,"MI":{"M":1,"BG":2,"F":3})");
    for (int i = 0; i <= 50; ++i) {
        const std::string name = i < 50 ? "Mallory" + std::to_string(i) : "Bruno";
        Person each(*this, name);
        Line hisBuddy("buddyhub"), hisClan("clanhub");
        EXPECT_EQ(Code(ask(each, hisBuddy, "ANS_REQUEST_BUDDY", R"("NN":"Anna")")), "0") << name;
        for (int again = 0; again < 2; ++again)
            EXPECT_EQ(Code(ask(each, hisClan, "ANS_CLAN_JOIN", R"("CU":"c1")")), "0") << name;
    }
    const std::string friends = ask(anna, buddy, "ANS_BUDDY_LIST", "\"x\":0");
    const std::string waiting = ask(anna, clan, "ANS_CLAN_MEMBER_LIST", R"("CU":"c1","T":0)");
    for (const auto& [list, asks] : {std::pair(friends, "\",\"BS\":4"), {waiting, "\""}}) {
        EXPECT_NE(list.find("\"Bruno" + std::string(asks)), list.npos) << list;
        EXPECT_EQ(list.find("\"Mallory0" + std::string(asks)), list.npos) << list;
        EXPECT_NE(list.find("\"Mallory1" + std::string(asks)), list.npos) << list;
    }
}

TEST_F(Harm, TheLogDoesNotGrowWithEachComplaint) {
    for (int i = 0; i < 50; ++i)
        EXPECT_THROW(RawClient(port, "GameHub", "&ukey=p7&nick=Mallory"), std::exception);
    EXPECT_EQ(TakeLog().size(), 10u);
}

}  // namespace
