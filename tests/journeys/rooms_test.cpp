// Two clients, each in a process of its own, meet in a room of a real host: they change teams and rules, stop
// a count, let the next one run out, and log in to the match.
#include <sys/wait.h>

#include <chrono>
#include <cstdlib>

#include "client/lobby/game_room.h"
#include "client/lobby/room_list.h"
#include "client/login/my_info.h"
#include "client/net/game_hub.h"
#include "client/net/manager.h"
#include "client/net/protocol/return_type.h"
#include "tests/host/small_host.h"
#include "tests/stage.h"

using namespace QivSignalR;

namespace {

constexpr const char* kPort = "ROOMS_TEST_PORT";

// One player's client, from the lobby on.
struct Client : engine::Object {
    engine::Stage stage;
    const Guest account;
    int counts = 0, cancels = 0, result = -1;
    const GameHub::OnResult answered{this, [this](int code) { result = code; }};

    Client(int port, const std::string& name) : account(port, name) {
        MyInfo::Instance().UKey = account.key;
        MyInfo::Instance().NickName = name;
        Manager::Init();
        Manager::AddConnectAddress(eConnectAddressType::game, "game",
                                   "http://127.0.0.1:" + std::to_string(port) + "/hub");
        bool connected = false;
        GameHub::Connecting({this, [&] { connected = true; }}, {{"ukey", account.key}, {"nick", name}});
        Until("connected", [&] { return connected; });
        GameHub::SetSyncLobby();
        GameRoom::onGameStartCount() = {this, [this] { ++counts; }};
        GameRoom::onGameStartCancel() = {this, [this] { ++cancels; }};
    }
    ~Client() override { Manager::CloseAll(); }

    void Until(const char* what, const std::function<bool()>& reached) {
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
        while (!reached() && std::chrono::steady_clock::now() < end) {
            stage.Frames(1);
            std::this_thread::sleep_for(std::chrono::milliseconds(4));
        }
        ASSERT_TRUE(reached()) << account.device << ": " << what;
    }
    int Answer() {
        result = -1;
        Until("answer", [this] { return result != -1; });
        return result;
    }
    // Without a loading scene the way into the match leads back to the list.
    void StartAndComeBack() {
        GameRoom::update_game_start();
        Until("match", [] { return !GameRoom::_sync_game_start().UED.empty(); });
        EXPECT_EQ(GameRoom::GetUEDList().size(), 2u);
        RoomList::sDataList().emplace_back();
        int frames = 0;
        Until("an empty list", [&frames] {
            if (++frames % 50 == 0) GameHub::Now()->RequestRoomList({});
            return RoomList::sDataList().empty();
        });
    }
};

bool Has(int team, const std::string& name) {
    const auto users = GameRoom::GetTeamToList(team);
    return std::ranges::count(users, name, &GameRoom::User::NN) > 0;
}

struct RoomsOfAHost : SmallHost {};

TEST_F(RoomsOfAHost, TwoClientsMeetAndStart) {
    setenv(kPort, std::to_string(port).c_str(), 1);
    const pid_t other = fork();
    if (other == 0) {
        for (const char* share : {"GTEST_TOTAL_SHARDS", "GTEST_SHARD_INDEX"}) unsetenv(share);  // it runs in any share
        execl("/proc/self/exe", "tests", "--gtest_filter=OtherClient.*", "--gtest_also_run_disabled_tests",
              "--gtest_brief=1", nullptr);
        _exit(127);
    }
    {
        Client anna(port, "Anna");
        GameHub::Now()->RequestMakeRoom("12", true, true, anna.answered);
        ASSERT_EQ(anna.Answer(), eRtn_Success);
        anna.Until("Bruno watches", [] { return Has(2, "Bruno"); });
        GameRoom::ChangeRoomInfo(8, RoomSettingCategory::Mode);
        anna.Until("Bruno plays", [] { return Has(1, "Bruno"); });
        EXPECT_EQ(GameRoom::currentRoomInfo().eMI, 8);

        GameRoom::update_game_start_count();
        anna.Until("count", [&] { return anna.counts == 1; });
        GameRoom::update_game_start_cancel();
        anna.Until("cancel", [&] { return anna.cancels == 1; });
        GameRoom::update_game_start_count();
        anna.Until("count again", [&] { return anna.counts == 2; });
        anna.StartAndComeBack();
    }
    int ended = -1;
    waitpid(other, &ended, 0);
    EXPECT_EQ(ended, 0) << "what the other client missed stands above";
}

// Runs only when the test above starts it.
TEST(OtherClient, DISABLED_Joins) {
    const char* port = std::getenv(kPort);
    ASSERT_TRUE(port);
    Client bruno(std::atoi(port), "Bruno");
    bruno.Until("a room", [&] {
        GameHub::Now()->RequestRoomList(bruno.answered);
        return bruno.Answer() == eRtn_Success && !RoomList::sDataList().empty();
    });
    const int room = RoomList::sDataList()[0].RN;
    GameHub::Now()->RequestJoinRoom(room, "21", bruno.answered);
    EXPECT_EQ(bruno.Answer(), eRtn_JoinRoom_WrongPassword);
    GameHub::Now()->RequestJoinRoom(room, "12", bruno.answered);
    ASSERT_EQ(bruno.Answer(), eRtn_Success);
    EXPECT_TRUE(Has(0, "Anna") && Has(1, "Bruno"));
    GameRoom::update_change_team(2);
    bruno.Until("the other mode", [] { return GameRoom::currentRoomInfo().eMI == 8; });
    GameRoom::update_change_team(1);
    bruno.Until("two counts", [&] { return bruno.counts == 2 && bruno.cancels == 1; });
    bruno.StartAndComeBack();
}

}  // namespace
