// Two clients, each in a process of its own, meet in a room of a real host: they change teams and rules, stop
// a count, let the next one run out, and log in to the match. And what one of them sees of others' rooms.
#include <sys/wait.h>

#include <cstdlib>

#include "client/core/ui/message_manager.h"
#include "client/lobby/rooms/game_room_ui.h"
#include "client/lobby/rooms/room_list_ui.h"
#include "client/net/game_hub.h"
#include "client/net/protocol/return_type.h"
#include "client/net/protocol/room_protocol.h"
#include "tests/engine/net/relay.h"
#include "tests/journeys/client.h"

using namespace QivSignalR;

namespace {

constexpr const char* kPort = "ROOMS_TEST_PORT";

struct Client : JourneyClient {
    int counts = 0, cancels = 0, result = -1;
    const GameHub::OnResult answered{this, [this](int code) { result = code; }};

    Client(int port, const std::string& name) : JourneyClient(port, name, eConnectAddressType::game) {
        bool connected = false;
        GameHub::Connecting({this, [&] { connected = true; }}, {{"ukey", account.key}, {"nick", name}});
        Until("connected", [&] { return connected; });
        GameHub::SetSyncLobby();
        GameRoom::onGameStartCount() = {this, [this] { ++counts; }};
        GameRoom::onGameStartCancel() = {this, [this] { ++cancels; }};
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
        for (const char* share : {"GTEST_TOTAL_SHARDS", "GTEST_SHARD_INDEX"})
            unsetenv(share);  // it runs in any share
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

// Every room is in the list, and something happens before he wants to join.
TEST_F(RoomsOfAHost, ThoseThatTakeNobodySayWhy) {
    std::vector<std::unique_ptr<Visitor>> others;
    const auto come = [&](int room) {
        others.push_back(std::make_unique<Visitor>(port, "Guest" + std::to_string(others.size())));
        Visitor& who = *others.back();
        if (room == 0)
            who.Game("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
        else
            who.Game("ANS_JOIN_ROOM", "\"RN\":" + std::to_string(room) + R"(,"PW":"")");
        return &who;
    };
    const auto start = [](const std::vector<Visitor*>& room, int number) {
        const std::string it = "\"RN\":" + std::to_string(number);
        room[0]->Tell("UPDATE_GAME_START_COUNT", it);
        while (!room[1]->game->Push().starts_with("SYNC_GAME_START_GAME_COUNT")) continue;
        return it;
    };
    Visitor* const raiders = come(0);
    Visitor* const locked = come(0);
    const std::vector<Visitor*> counting{come(0), come(3)}, playing{come(0), come(4)};
    Visitor* const leaves = come(0);

    Client anna(port, "Anna");
    GameHub::Now()->RequestRoomList(anna.answered);
    ASSERT_EQ(anna.Answer(), eRtn_Success);
    ContentsInfo info{eLoadContents::roomlist, "roomlist_new", "", ""};
    const auto page = anna.Open<RoomListUi>("rooms/roomlist_new", info);
    const auto message = engine::World::now->Find<MessageElement>(engine::Among::All);

    const struct {
        const char* why;
        std::function<void()> before;
        int text;
    } rooms[] = {
        {"full",
         [&] {
             raiders->Game("ANS_CHANGE_WAITING_ROOM_INFO",
                           R"("RN":1,"eMI":14,"MI":75,"RO":{"GK":1,"GT":600,"GRW":1})");
             for (int i = 0; i < 3; ++i) come(1);
         },
         1207},
        {"locked", [&] { locked->Game("ANS_CHANGE_WAITING_ROOM_PASSWORD", R"("RN":2,"PW":"7")"); }, 100907},
        {"counting", [&] { start(counting, 3); }, 1208},
        {"running",
         [&] {
             const std::string it = start(playing, 4);
             for (Visitor* each : playing) each->Tell("UPDATE_GAME_START", it);
             while (!playing[1]->game->Push().starts_with("SYNC_GAME_START ")) continue;
         },
         101118},
        {"vanished",
         [&] { leaves->Tell("UPDATE_LEAVE_WAITING_ROOM", R"("RN":5)"), leaves->Game("ANS_ROOM_LIST"); },
         1209},
    };
    for (int i = 0; const auto& room : rooms) {
        SCOPED_TRACE(room.why);
        room.before();
        page->MovePage(i / 4);
        page->roomlistElements[i++ % 4]->UiBtn_Click();
        page->OnClickJoinRoom();
        const std::string says = "No Message" + std::to_string(room.text);  // there are no texts here
        anna.Until(room.why, [&] { return message->m_Label->text == says; });
    }
    EXPECT_LE(GameRoom::currentRoomInfo().RN, 0) << "he is in none";
    anna.stage.TakeLog();
}

TEST_F(RoomsOfAHost, WhoIsLeftOwnsTheRoom) {
    Visitor anna(port, "Anna");
    anna.Game("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
    Client bruno(port, "Bruno");
    GameHub::Now()->RequestJoinRoom(1, "", bruno.answered);
    ASSERT_EQ(bruno.Answer(), eRtn_Success);
    ContentsInfo info{eLoadContents::joinroom, "gameroom_new", "", ""};
    const auto page = bruno.Open<GameRoomUi>("rooms/gameroom_new", info);
    const auto canStart = [&] { return page->StartButton->Owner().Active(); };
    EXPECT_FALSE(canStart());

    anna.Tell("UPDATE_GAME_START_COUNT", R"("RN":1)");
    const auto& only = bruno.stage.ui.only;
    bruno.Until("the count", [&] { return !only.empty(); });
    anna.game.reset();  // her line breaks
    bruno.Until("its end", [&] { return only.empty(); });
    bruno.Until("the start button", canStart);
    EXPECT_EQ(GameRoom::sData().ToArrayKey(), std::vector<std::string>{bruno.account.key});
    page->Exit();
    bruno.stage.TakeLog();
}

// Her line is dead, and nobody knows it yet.
TEST_F(RoomsOfAHost, WhoLeavesOverADeadLineIsOutOfTheRoom) {
    Start({.keepAlive = 0.1, .silence = 1});
    engine::Relay line(port);
    Client anna(line.Port(), "Anna");
    GameHub::Now()->RequestMakeRoom("", true, true, anna.answered);
    ASSERT_EQ(anna.Answer(), eRtn_Success);
    line.Kill();
    GameRoom::update_leave_waiting_room();
    GameHub::Now()->RequestMakeRoom("", true, true, anna.answered);
    ASSERT_EQ(anna.Answer(), eRtn_Success);
    GameHub::Now()->RequestRoomList(anna.answered);
    ASSERT_EQ(anna.Answer(), eRtn_Success);
    EXPECT_EQ(RoomList::sDataList().size(), 1u);
    anna.stage.TakeLog();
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
