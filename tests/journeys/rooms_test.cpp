// What a client sees of rooms on a real host: of others' and of its own.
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

struct Client : JourneyClient {
    int result = -1;
    const GameHub::OnResult answered{this, [this](int code) { result = code; }};

    Client(int port, const std::string& name) : JourneyClient(port, name, eConnectAddressType::game) {
        bool connected = false;
        GameHub::Connecting({this, [&] { connected = true; }}, {{"ukey", account.userKey}, {"nick", name}});
        WaitUntil("connected", [&] { return connected; });
        GameHub::SetSyncLobby();
    }
    int Answer() {
        result = -1;
        WaitUntil("answer", [this] { return result != -1; });
        return result;
    }
};

struct RoomsOfAHost : TestHost {};

// Every room is in the list, and something happens before he wants to join.
TEST_F(RoomsOfAHost, ThoseThatTakeNobodySayWhy) {
    std::vector<std::unique_ptr<GameClient>> others;
    const auto come = [&](int room) {
        others.push_back(std::make_unique<GameClient>(port, "Guest" + std::to_string(others.size())));
        GameClient& who = *others.back();
        if (room == 0)
            who.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
        else
            who.CallGame("ANS_JOIN_ROOM", "\"RN\":" + std::to_string(room) + R"(,"PW":"")");
        return &who;
    };
    const auto start = [](const std::vector<GameClient*>& room, int number) {
        const std::string it = "\"RN\":" + std::to_string(number);
        room[0]->SendToGame("UPDATE_GAME_START_COUNT", it);
        while (!room[1]->game->ReadPush().starts_with("SYNC_GAME_START_GAME_COUNT")) continue;
        return it;
    };
    GameClient* const raiders = come(0);
    GameClient* const locked = come(0);
    const std::vector<GameClient*> counting{come(0), come(3)}, playing{come(0), come(4)};
    GameClient* const leaves = come(0);

    Client anna(port, "Anna");
    GameHub::Instance()->RequestRoomList(anna.answered);
    ASSERT_EQ(anna.Answer(), eRtn_Success);
    ContentsInfo info{eLoadContents::roomlist, "roomlist_new", "", ""};
    const auto page = anna.OpenPage<RoomListUi>("rooms/roomlist_new", info);
    const auto message = engine::World::current->Find<MessageElement>(engine::ObjectFilter::All);

    const struct {
        const char* why;
        std::function<void()> before;
        int text;
    } rooms[] = {
        {"full",
         [&] {
             raiders->CallGame("ANS_CHANGE_WAITING_ROOM_INFO",
                               R"("RN":1,"eMI":14,"MI":75,"RO":{"GK":1,"GT":600,"GRW":1})");
             for (int i = 0; i < 3; ++i) come(1);
         },
         1207},
        {"locked", [&] { locked->CallGame("ANS_CHANGE_WAITING_ROOM_PASSWORD", R"("RN":2,"PW":"7")"); },
         100907},
        {"counting", [&] { start(counting, 3); }, 1208},
        {"running",
         [&] {
             const std::string it = start(playing, 4);
             for (GameClient* each : playing) each->SendToGame("UPDATE_GAME_START", it);
             while (!playing[1]->game->ReadPush().starts_with("SYNC_GAME_START ")) continue;
         },
         101118},
        {"vanished",
         [&] {
             leaves->SendToGame("UPDATE_LEAVE_WAITING_ROOM", R"("RN":5)"), leaves->CallGame("ANS_ROOM_LIST");
         },
         1209},
    };
    for (int i = 0; const auto& room : rooms) {
        SCOPED_TRACE(room.why);
        room.before();
        page->MovePage(i / 4);
        page->roomlistElements[i++ % 4]->UiBtn_Click();
        page->OnClickJoinRoom();
        const std::string says = "No Message" + std::to_string(room.text);  // there are no texts here
        anna.WaitUntil(room.why, [&] { return message->m_Label->text == says; });
    }
    EXPECT_LE(GameRoom::currentRoomInfo().RN, 0) << "he is in none";
    anna.stage.TakeLog();
}

TEST_F(RoomsOfAHost, WhoIsLeftOwnsTheRoom) {
    GameClient anna(port, "Anna");
    anna.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
    Client bruno(port, "Bruno");
    GameHub::Instance()->RequestJoinRoom(1, "", bruno.answered);
    ASSERT_EQ(bruno.Answer(), eRtn_Success);
    ContentsInfo info{eLoadContents::joinroom, "gameroom_new", "", ""};
    const auto page = bruno.OpenPage<GameRoomUi>("rooms/gameroom_new", info);
    const auto canStart = [&] { return page->StartButton->Owner().IsActive(); };
    EXPECT_FALSE(canStart());

    anna.SendToGame("UPDATE_GAME_START_COUNT", R"("RN":1)");
    const auto& only = bruno.stage.ui.modalObjects;
    bruno.WaitUntil("the count", [&] { return !only.empty(); });
    anna.game.reset();  // her line breaks
    bruno.WaitUntil("its end", [&] { return only.empty(); });
    bruno.WaitUntil("the start button", canStart);
    EXPECT_EQ(GameRoom::sData().ToArrayKey(), std::vector<std::string>{bruno.account.userKey});
    page->Exit();
    bruno.stage.TakeLog();
}

// The others don't wait for her, and she doesn't stay behind.
TEST_F(RoomsOfAHost, WhoseLineBreaksInTheCountComesLate) {
    Start({.reconnectTimeout = 150, .timeScale = 5});
    engine::Relay line(port);
    GameClient bruno(port, "Bruno"), carla(port, "Carla");
    bruno.CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
    carla.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
    Client anna(line.Port(), "Anna");
    GameHub::Instance()->RequestJoinRoom(1, "", anna.answered);
    ASSERT_EQ(anna.Answer(), eRtn_Success);
    ContentsInfo info{eLoadContents::joinroom, "gameroom_new", "", ""};
    const auto page = anna.OpenPage<GameRoomUi>("rooms/gameroom_new", info);
    bruno.SendToGame("UPDATE_GAME_START_COUNT", R"("RN":1)");
    anna.WaitUntil("the count", [&] { return !anna.stage.ui.modalObjects.empty(); });
    line.RefuseConnections(true);
    line.CloseConnections();
    for (const auto& [step, next] : {std::pair("UPDATE_GAME_START", "SYNC_GAME_START "),
                                     {"UPDATE_LOADING_END", "SYNC_ROUND_START_READY"}}) {
        for (GameClient* each : {&bruno, &carla}) each->SendToGame(step, R"("RN":1)");
        while (!bruno.game->ReadPush().starts_with(next)) continue;
    }
    line.RefuseConnections(false);
    anna.WaitUntil("the match", [] { return GameRoom::currentRoomInfo().S == eRoom_Playing; });
    while (!bruno.game->ReadPush().starts_with("SYNC_INTRUSION_START")) continue;
    page->Exit();
    anna.stage.TakeLog();
}

// Her line is dead, and nobody knows it yet.
TEST_F(RoomsOfAHost, WhoLeavesOverADeadLineIsOutOfTheRoom) {
    Start({.keepAliveInterval = 0.1, .connectionTimeout = 1});
    engine::Relay line(port);
    Client anna(line.Port(), "Anna");
    GameHub::Instance()->RequestMakeRoom("", true, true, anna.answered);
    ASSERT_EQ(anna.Answer(), eRtn_Success);
    line.KillConnections();
    GameRoom::update_leave_waiting_room();
    GameHub::Instance()->RequestMakeRoom("", true, true, anna.answered);
    ASSERT_EQ(anna.Answer(), eRtn_Success);
    GameHub::Instance()->RequestRoomList(anna.answered);
    ASSERT_EQ(anna.Answer(), eRtn_Success);
    EXPECT_EQ(RoomList::sDataList().size(), 1u);
    anna.stage.TakeLog();
}

}  // namespace
