// Missions, bonus events and rewards for levels: what is paid, and when missions are renewed.
#include "engine/core/date.h"
#include "host/bonus.h"
#include "tests/host/full_disk.h"
#include "tests/host/offline_host.h"

using engine::Date;

namespace {

std::string Field(const std::string& json, const std::string& key) {
    return TestHost::FindJsonValue(json, key);
}

using HostMissions = OfflineHost;

struct MissionRewards : TestHost {
    MissionRewards() {
        Date::SetFixedTime(Date::FromParts(2026, 3, 4, 12));
    }  // far from midnight, because the servers' clock runs fast
    ~MissionRewards() override { Date::SetFixedTime({}); }
};

TEST_F(MissionRewards, ArePaidOnceIfTheServerHasSeenTheMissionDone) {
    Start({.callsPerSecond = 1e6, .timeScale = 200});
    GameClient anna(port, "Anna");
    EXPECT_NE(
        anna.lobbyEntryAnswer.find(R"("MD":[{"ID":1,"V":0,"IC":false},{"ID":2,"V":0,"IC":false}],"CSM":[])"),
        std::string::npos)
        << anna.lobbyEntryAnswer;
    const std::string report =
        anna.RequestJson(R"("MD":[{"ID":1,"V":1000,"IC":true},{"ID":2,"V":9,"IC":true}])");
    anna.lobby->Send("UPDATE_MISSION_DATA", report);  // although she has done nothing
    EXPECT_EQ(FindJsonValue(anna.CallLobby("ANS_MISSION_REWARD", "\"MI\":1"), "RS"),
              "2800");  // eRtn_Mission_Not_Complete
    EXPECT_EQ(FindJsonValue(anna.CallLobby("ANS_MISSION_REWARD", "\"MI\":3"), "RS"), "2014")
        << "a mission is active before the one that it follows is completed";

    std::this_thread::sleep_for(std::chrono::milliseconds(200));  // long enough for a match against bots
    const int goldBefore = std::stoi(
        FindJsonValue(anna.CallGame("ANS_TRAINING_GAME_END", R"("Kill":1,"Death":0)"), "TotalGold"));
    for (int i = 0; i < 2; ++i) anna.lobby->Send("UPDATE_MISSION_DATA", report);
    EXPECT_EQ(anna.lobby->ReadPush(), R"(SYNC_MISSION_DATA {"MD":[{"ID":1,"V":1,"IC":false}]})");
    const std::string answer = anna.CallLobby("ANS_MISSION_REWARD", "\"MI\":1");
    EXPECT_NE(answer.find("\"GI\":1,\"C\":" + std::to_string(goldBefore + 70) +
                          R"(,"MI":{"ID":1,"V":1,"IC":true}})"),
              answer.npos)
        << answer;
    EXPECT_EQ(FindJsonValue(anna.CallLobby("ANS_MISSION_REWARD", "\"MI\":1"), "RS"),
              "2800");  // eRtn_Mission_Not_Complete
    EXPECT_EQ(anna.lobby->ReadPush(), R"(SYNC_MISSION_DATA {"MD":[{"ID":2,"V":1,"IC":false}]})");
    EXPECT_EQ(FindJsonValue(anna.CallLobby("ANS_MISSION_REWARD", "\"MI\":2"), "ID"), "3");

    Start();
    const LobbyClient returned(port, "Anna");
    EXPECT_NE(returned.lobbyEntryAnswer.find(
                  R"("MD":[{"ID":1,"V":1,"IC":true},{"ID":3,"V":1,"IC":false}],"CSM":[2])"),
              std::string::npos)
        << returned.lobbyEntryAnswer;
}

TEST_F(HostMissions, DailyMissionsAreRenewedAtMidnight) {
    Date::SetFixedTime(Date::FromParts(2026, 3, 1, 23, 59, 50)->ToUtc());
    Start();
    Date::SetFixedTime({});
    TestPlayer anna(*this, "Anna");
    Advance(9);
    EXPECT_TRUE(anna.lobby.pushes.empty());
    int errors = 0;
    log = [&](const std::string&) { ++errors; };
    {
        const FullDisk disk;
        Advance(60);
    }
    EXPECT_EQ(errors, 1);
    EXPECT_TRUE(anna.lobby.pushes.empty());
    Advance(5);
    EXPECT_EQ(anna.lobby.pushes,
              std::vector<std::string>{R"(SYNC_NEW_MISSION_DATA {"MD":[{"ID":1,"V":0,"IC":false}]})"});
}

TEST_F(HostMissions, WeeklyMissionsLastUntilTheEndOfTheWeek) {
    std::string tables = TestHost::TablesJson();
    const std::string missions = "\"MissionInfoTable\":[";
    std::ofstream(folder / "host.json")
        << tables.insert(tables.find(missions) + missions.size(), R"({"ID":9,"Class":1,"Value":5},)");
    Date::SetFixedTime(*Date::FromParts(2026, 3, 2, 12));  // a Monday
    Start();
    Date::SetFixedTime({});
    TestPlayer anna(*this, "Anna");
    const auto areRenewedAfter = [&](int days) {
        anna.lobby.pushes.clear();
        timers->calendarOffset = days * 86'400;
        Advance(6);
        return anna.lobby.pushes.at(0).find("\"ID\":9,") != std::string::npos;
    };
    for (int day = 1; day < 7; ++day) EXPECT_FALSE(areRenewedAfter(day)) << day;
    EXPECT_TRUE(areRenewedAfter(7));
}

// Clients get tomorrow's events today, but a match pays only those that are running.
TEST(Bonus, EventsArePaidOnlyWhileTheyRun) {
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

// The date changes suddenly if the machine's clock was set, or if the machine has slept.
TEST_F(HostMissions, UnclaimedRewardsAreMailedWhenTheDateChanges) {
    TestPlayer anna(*this, "Anna"), bruno(*this, "Bruno");
    Advance(300);
    for (TestPlayer* player : {&anna, &bruno}) {
        player->CallGame("ANS_TRAINING_GAME_END", R"("Kill":1,"Death":0)");
        player->Call(player->lobby, "UPDATE_MISSION_DATA");
    }
    EXPECT_EQ(Field(bruno.Call(bruno.lobby, "ANS_MISSION_REWARD", "\"MI\":1"), "RS"), "0");
    anna.lobby.pushes.clear();
    timers->calendarOffset = 86'400;
    Advance(61);
    EXPECT_EQ(anna.lobby.pushes.size(), 3u);
    EXPECT_EQ(
        std::ranges::count(anna.lobby.pushes, R"(SYNC_MISSION_DATA {"MD":[{"ID":2,"V":1,"IC":false}]})"), 1)
        << "the mission doesn't count for the one that asks to complete missions";
    const auto isPaid = [](TestPlayer& player) {
        const std::string mails = player.Call(player.lobby, "ANS_MAILBOX_LIST", R"("LUID":0,"MT":0)");
        return mails.find("\"C\":70,") != mails.npos;
    };
    EXPECT_TRUE(isPaid(anna));
    EXPECT_FALSE(isPaid(bruno)) << "he got the same reward twice";
}

TEST_F(HostMissions, TrainingIsPaidByItsLength) {
    Date::SetFixedTime(*Date::FromParts(2026, 3, 4, 12));  // the same bonus for both players
    Start();
    Date::SetFixedTime({});
    TestPlayer anna(*this, "Anna"), bruno(*this, "Bruno");
    const auto gain = [](TestPlayer& player) {
        return Field(player.CallGame("ANS_TRAINING_GAME_END", R"("Kill":9,"Death":0,"PlayTime":40)"),
                     "GainExp");
    };
    Advance(40);
    const std::string annasGain = gain(anna);
    Advance(3600);
    EXPECT_EQ(gain(bruno), annasGain);
}

TEST_F(HostMissions, EachLevelIsRewardedOnce) {
    std::string tables = TestHost::TablesJson();
    std::ofstream(folder / "host.json")
        << tables.insert(1, R"("ExpInfoTable":[{"Level":1,"Value":5,"Max_Value":5},{"Level":2}],)");
    Start();
    TestPlayer anna(*this, "Anna");
    const auto rewards = [&] { return Field(anna.Call(anna.lobby, "ANS_REFERRAL_REWARD"), "Level"); };
    EXPECT_EQ(rewards(), "");
    Advance(300);
    anna.CallGame("ANS_TRAINING_GAME_END", R"("Kill":5,"Death":0)");
    EXPECT_EQ(rewards(), "2");
    EXPECT_EQ(rewards(), "");
}

// The player keeps the mission until the next visit, and other players can still cause progress before.
TEST_F(HostMissions, OfflinePlayersCanHaveMissionsThatWereRemoved) {
    const auto callFriendsHub = [](TestPlayer& player, const std::string& method, const std::string& name) {
        FakeConnection connection("buddyhub");
        player.Call(connection, "ANS_LOGIN", "\"NN\":\"" + player.name + "\"");
        const std::string answer = player.Call(connection, method, "\"R\":1,\"NN\":\"" + name + "\"");
        player.host.hubs->OnDisconnected(connection);
        return answer;
    };
    {
        TestPlayer anna(*this, "Anna"), bruno(*this, "Bruno");
        EXPECT_EQ(callFriendsHub(anna, "ANS_REQUEST_BUDDY", "Bruno"), R"({"RS":0})");
    }
    std::string tables = TestHost::TablesJson();
    const std::string mission = R"("MissionInfoTable":[{"ID":1,)";
    std::ofstream(folder / "host.json")
        << tables.replace(tables.find(mission), mission.size(), R"("MissionInfoTable":[{"ID":9,)");
    Start();
    TestPlayer bruno(*this, "Bruno");
    EXPECT_EQ(callFriendsHub(bruno, "ANS_PROCESS_BUDDY_REQUEST", "Anna"), R"({"RS":0})");
    log = [](const std::string&) {};
    const FullDisk disk;  // Anna's missions can't be renewed
    TestPlayer anna(*this, "Anna");
    EXPECT_EQ(Field(anna.Call(anna.lobby, "ANS_MISSION_REWARD", "\"MI\":1"), "RS"),
              "2014");  // eRtn_User_Mission_Not_Found
}

}  // namespace
