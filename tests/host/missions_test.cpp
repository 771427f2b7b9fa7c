// Missions on the local servers: who says how far one is, what is paid, and when they are new.
#include "engine/core/date.h"
#include "host/bonus.h"
#include "tests/host/full_disk.h"
#include "tests/host/offline_host.h"

using engine::Date;

namespace {

std::string Field(const std::string& json, const std::string& key) {
    return TestHost::FindJsonValue(json, key);
}

struct MissionHost : TestHost {
    MissionHost() {
        Date::SetFixedTime(Date::FromParts(2026, 3, 4, 12));
    }  // far from midnight, which comes fast here
    ~MissionHost() override { Date::SetFixedTime({}); }
};

TEST_F(MissionHost, AMissionIsPaidOnceWhenTheHostHasSeenItDone) {
    Start({.callsPerSecond = 1e6, .timeScale = 200});
    GameClient anna(port, "Anna");
    EXPECT_NE(
        anna.lobbyEntryAnswer.find(R"("MD":[{"ID":1,"V":0,"IC":false},{"ID":2,"V":0,"IC":false}],"CSM":[])"),
        std::string::npos)
        << anna.lobbyEntryAnswer;
    const std::string report =
        anna.RequestJson(R"("MD":[{"ID":1,"V":1000,"IC":true},{"ID":2,"V":9,"IC":true}])");
    anna.lobby->Send("UPDATE_MISSION_DATA", report);  // of what?
    EXPECT_EQ(FindJsonValue(anna.CallLobby("ANS_MISSION_REWARD", "\"MI\":1"), "RS"), "2800");
    EXPECT_EQ(FindJsonValue(anna.CallLobby("ANS_MISSION_REWARD", "\"MI\":3"), "RS"), "2014")
        << "it comes after 2";

    std::this_thread::sleep_for(std::chrono::milliseconds(200));  // as long as a match against bots
    const int had = std::stoi(
        FindJsonValue(anna.CallGame("ANS_TRAINING_GAME_END", R"("Kill":1,"Death":0)"), "TotalGold"));
    for (int i = 0; i < 2; ++i) anna.lobby->Send("UPDATE_MISSION_DATA", report);
    EXPECT_EQ(anna.lobby->ReadPush(), R"(SYNC_MISSION_DATA {"MD":[{"ID":1,"V":1,"IC":false}]})");
    const std::string paid = anna.CallLobby("ANS_MISSION_REWARD", "\"MI\":1");
    EXPECT_NE(paid.find("\"GI\":1,\"C\":" + std::to_string(had + 70) + R"(,"MI":{"ID":1,"V":1,"IC":true}})"),
              paid.npos)
        << paid;
    EXPECT_EQ(FindJsonValue(anna.CallLobby("ANS_MISSION_REWARD", "\"MI\":1"), "RS"), "2800");
    EXPECT_EQ(anna.lobby->ReadPush(), R"(SYNC_MISSION_DATA {"MD":[{"ID":2,"V":1,"IC":false}]})");
    EXPECT_EQ(FindJsonValue(anna.CallLobby("ANS_MISSION_REWARD", "\"MI\":2"), "ID"), "3");

    Start();
    const LobbyClient again(port, "Anna");
    EXPECT_NE(
        again.lobbyEntryAnswer.find(R"("MD":[{"ID":1,"V":1,"IC":true},{"ID":3,"V":1,"IC":false}],"CSM":[2])"),
        std::string::npos)
        << again.lobbyEntryAnswer;
}

TEST_F(OfflineHost, AtMidnightTheDaysMissionsAreNew) {
    Date::SetFixedTime(Date::FromParts(2026, 3, 1, 23, 59, 50)->ToUtc());
    Start();
    Date::SetFixedTime({});
    TestPlayer anna(*this, "Anna");
    Advance(9);
    EXPECT_TRUE(anna.lobby.pushes.empty());
    int complaints = 0;
    log = [&](const std::string&) { ++complaints; };
    {
        const FullDisk disk;
        Advance(60);
    }
    EXPECT_EQ(complaints, 1);
    EXPECT_TRUE(anna.lobby.pushes.empty());
    Advance(5);
    EXPECT_EQ(anna.lobby.pushes,
              std::vector<std::string>{R"(SYNC_NEW_MISSION_DATA {"MD":[{"ID":1,"V":0,"IC":false}]})"});
}

TEST_F(OfflineHost, AWeeksMissionsLastUntilItsEnd) {
    std::string facts = TestHost::TablesJson();
    const std::string missions = "\"MissionInfoTable\":[";
    std::ofstream(folder / "host.json")
        << facts.insert(facts.find(missions) + missions.size(), R"({"ID":9,"Class":1,"Value":5},)");
    Date::SetFixedTime(*Date::FromParts(2026, 3, 2, 12));  // a Monday
    Start();
    Date::SetFixedTime({});
    TestPlayer anna(*this, "Anna");
    const auto areNewAfter = [&](int days) {
        anna.lobby.pushes.clear();
        timers->clockOffset = days * 86'400;
        Advance(6);
        return anna.lobby.pushes.at(0).find("\"ID\":9,") != std::string::npos;
    };
    for (int day = 1; day < 7; ++day) EXPECT_FALSE(areNewAfter(day)) << day;
    EXPECT_TRUE(areNewAfter(7));
}

// Clients hear today what comes tomorrow; matches pay what runs now.
TEST(Bonus, IsPaidWhileItRuns) {
    for (int day = 0; day < 14; ++day) {
        const Date now = Date::FromParts(2026, 3, 1, 12)->PlusSeconds(day * 86'400.0);
        const host::Bonus bonus(now);
        const std::int64_t utc = now.ToUtc().ticks;
        int running = 0;
        for (const auto& event : bonus.events) {
            if (utc < event.TS || event.TE <= utc) continue;
            ++running;
            const auto& gain = event.contents.at(0);
            EXPECT_EQ(bonus.Apply(host::Bonus::Kind(gain.Key), 100), 100 + gain.Value) << day;
        }
        EXPECT_EQ(running, 2) << day;
        EXPECT_GT(bonus.events.size(), 2u) << day;
    }
}

// The machine's clock was set, or it has slept.
TEST_F(OfflineHost, ADayThatComesSuddenlyIsNewTooAndPaysWhatWasDone) {
    TestPlayer anna(*this, "Anna"), bruno(*this, "Bruno");
    Advance(300);
    for (TestPlayer* each : {&anna, &bruno}) {
        each->CallGame("ANS_TRAINING_GAME_END", R"("Kill":1,"Death":0)");
        each->Call(each->lobby, "UPDATE_MISSION_DATA");
    }
    EXPECT_EQ(Field(bruno.Call(bruno.lobby, "ANS_MISSION_REWARD", "\"MI\":1"), "RS"), "0");
    anna.lobby.pushes.clear();
    timers->clockOffset = 86'400;
    Advance(61);
    EXPECT_EQ(anna.lobby.pushes.size(), 3u);
    EXPECT_EQ(
        std::ranges::count(anna.lobby.pushes, R"(SYNC_MISSION_DATA {"MD":[{"ID":2,"V":1,"IC":false}]})"), 1)
        << "it counts among those that she has completed";
    const auto isPaid = [](TestPlayer& who) {
        const std::string mails = who.Call(who.lobby, "ANS_MAILBOX_LIST", R"("LUID":0,"MT":0)");
        return mails.find("\"C\":70,") != mails.npos;
    };
    EXPECT_TRUE(isPaid(anna));
    EXPECT_FALSE(isPaid(bruno)) << "he has had it";
}

TEST_F(OfflineHost, TrainingPaysByItsOwnLengthNotByTheTimeSinceTheLastOne) {
    Date::SetFixedTime(*Date::FromParts(2026, 3, 4, 12));  // one day's bonus for both
    Start();
    Date::SetFixedTime({});
    TestPlayer anna(*this, "Anna"), bruno(*this, "Bruno");
    const auto gain = [](TestPlayer& who) {
        return Field(who.CallGame("ANS_TRAINING_GAME_END", R"("Kill":9,"Death":0,"PlayTime":40)"), "GainExp");
    };
    Advance(40);
    const std::string hers = gain(anna);
    Advance(3600);
    EXPECT_EQ(gain(bruno), hers);
}

TEST_F(OfflineHost, EachLevelIsRewardedOnce) {
    std::string facts = TestHost::TablesJson();
    std::ofstream(folder / "host.json")
        << facts.insert(1, R"("ExpInfoTable":[{"Level":1,"Value":5,"Max_Value":5},{"Level":2}],)");
    Start();
    TestPlayer anna(*this, "Anna");
    const auto rewards = [&] { return Field(anna.Call(anna.lobby, "ANS_REFERRAL_REWARD"), "Level"); };
    EXPECT_EQ(rewards(), "");
    Advance(300);
    anna.CallGame("ANS_TRAINING_GAME_END", R"("Kill":5,"Death":0)");
    EXPECT_EQ(rewards(), "2");
    EXPECT_EQ(rewards(), "");
}

// He hears of it when he comes back; meanwhile others can bring him further.
TEST_F(OfflineHost, WhoIsAwayMayHaveAMissionThatIsNoMore) {
    const auto ask = [](TestPlayer& who, const std::string& method, const std::string& name) {
        FakeConnection buddy("buddyhub");
        who.Call(buddy, "ANS_LOGIN", "\"NN\":\"" + who.name + "\"");
        const std::string answer = who.Call(buddy, method, "\"R\":1,\"NN\":\"" + name + "\"");
        who.host.hubs->OnDisconnected(buddy);
        return answer;
    };
    {
        TestPlayer anna(*this, "Anna"), bruno(*this, "Bruno");
        EXPECT_EQ(ask(anna, "ANS_REQUEST_BUDDY", "Bruno"), R"({"RS":0})");
    }
    std::string facts = TestHost::TablesJson();
    const std::string mission = R"("MissionInfoTable":[{"ID":1,)";
    std::ofstream(folder / "host.json")
        << facts.replace(facts.find(mission), mission.size(), R"("MissionInfoTable":[{"ID":9,)");
    Start();
    TestPlayer bruno(*this, "Bruno");
    EXPECT_EQ(ask(bruno, "ANS_PROCESS_BUDDY_REQUEST", "Anna"), R"({"RS":0})");
    log = [](const std::string&) {};
    const FullDisk disk;  // so that he keeps it
    TestPlayer anna(*this, "Anna");
    EXPECT_EQ(Field(anna.Call(anna.lobby, "ANS_MISSION_REWARD", "\"MI\":1"), "RS"), "2014");
}

}  // namespace
