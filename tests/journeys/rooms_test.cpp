// Clients on real servers see rooms of others in the list, and are in rooms themselves.
#include "client/core/ui/message_manager.h"
#include "client/data/text_ids.h"
#include "client/lobby/rooms/game_room_ui.h"
#include "client/lobby/rooms/room_list_ui.h"
#include "client/net/game_hub.h"
#include "client/net/protocol/return_type.h"
#include "client/net/protocol/room_protocol.h"
#include "tests/engine/net/relay.h"
#include "tests/journeys/client.h"

using namespace QivSignalR;

namespace {

constexpr const char* kOpenRoom = R"("PW":"","AO":0)";  // for ANS_MAKE_ROOM: no password, no observers
constexpr const char* kFirstRoom = R"("RN":1)";
constexpr const char* kJoinFirstRoom = R"("RN":1,"PW":"")";

// A player with a client like that of the game.
struct Client : JourneyClient {
    int result = -1;  // an eReturnType, or -1 until there is an answer
    const GameHub::OnResult onAnswer{this, [this](int code) { result = code; }};

    Client(int port, const std::string& name) : JourneyClient(port, name, eConnectAddressType::game) {
        bool isConnected = false;
        GameHub::Connecting({this, [&] { isConnected = true; }}, {{"ukey", account.userKey}, {"nick", name}});
        WaitUntil("a connection to the game hub", [&] { return isConnected; });
        GameHub::SetSyncLobby();
    }
    // Waits for the answer to the last request that had `onAnswer`, and returns its result code.
    int WaitForAnswer() {
        result = -1;
        WaitUntil("an answer", [this] { return result != -1; });
        return result;
    }
};

struct RoomsOnServers : TestHost {
    // Other players, who send messages directly.
    std::vector<std::unique_ptr<GameClient>> guests;

    GameClient* AddGuest() {
        guests.push_back(std::make_unique<GameClient>(port, "Guest" + std::to_string(guests.size())));
        return guests.back().get();
    }
    GameClient* AddRoomOwner() {
        GameClient* const owner = AddGuest();
        owner->CallGame("ANS_MAKE_ROOM", kOpenRoom);
        return owner;
    }
    GameClient* AddRoomMember(int room) {
        GameClient* const member = AddGuest();
        member->CallGame("ANS_JOIN_ROOM", "\"RN\":" + std::to_string(room) + R"(,"PW":"")");
        return member;
    }

    // Ignores the messages to a player until one begins with this text.
    static void WaitForPush(GameClient& player, const std::string& beginning) {
        while (!player.game->ReadPush().starts_with(beginning)) continue;
    }

    // Starts the countdown to the match. The first player is the room's owner.
    static void StartCountdown(const std::vector<GameClient*>& players, const std::string& room) {
        players[0]->SendToGame("UPDATE_GAME_START_COUNT", room);
        WaitForPush(*players[1], "SYNC_GAME_START_GAME_COUNT");
    }
};

// All rooms are open when Anna gets the list. Each of them changes before she tries to join it.
TEST_F(RoomsOnServers, RefuseToLetPlayersJoinWithAReason) {
    constexpr int kMatchHasBegun = 1208,
                  kRoomIsGone = 1209;  // texts, as in client/lobby/rooms/room_errors.cpp
    GameClient* const raidOwner = AddRoomOwner();
    GameClient* const lockedOwner = AddRoomOwner();
    const std::vector<GameClient*> countingPlayers{AddRoomOwner(), AddRoomMember(3)};
    const std::vector<GameClient*> loadingPlayers{AddRoomOwner(), AddRoomMember(4)};
    GameClient* const leavingOwner = AddRoomOwner();

    Client anna(port, "Anna");
    GameHub::Instance()->RequestRoomList(anna.onAnswer);
    ASSERT_EQ(anna.WaitForAnswer(), eRtn_Success);
    ContentsInfo info{eLoadContents::roomlist, "roomlist_new", "", ""};
    const auto page = anna.OpenPage<RoomListUi>("rooms/roomlist_new", info);
    const auto message = engine::World::current->Find<MessageElement>(engine::ObjectFilter::All);

    const struct {
        const char* description;
        std::function<void()> change;
        int textId;  // the message that Anna gets
    } rooms[] = {
        {"a full room",
         [&] {
             raidOwner->CallGame("ANS_CHANGE_WAITING_ROOM_INFO",  // a raid has places for four players
                                 R"("RN":1,"eMI":14,"MI":75,"RO":{"GK":1,"GT":600,"GRW":1})");
             for (int i = 0; i < 3; ++i) AddRoomMember(1);
         },
         text_id::kRoomFull},
        {"a locked room",
         [&] { lockedOwner->CallGame("ANS_CHANGE_WAITING_ROOM_PASSWORD", R"("RN":2,"PW":"7")"); },
         text_id::kWrongRoomPassword},
        {"a room whose countdown runs", [&] { StartCountdown(countingPlayers, R"("RN":3)"); },
         kMatchHasBegun},
        {"a room whose match is loading",
         [&] {
             const std::string room = R"("RN":4)";
             StartCountdown(loadingPlayers, room);
             for (GameClient* player : loadingPlayers) player->SendToGame("UPDATE_GAME_START", room);
             WaitForPush(*loadingPlayers[1], "SYNC_GAME_START ");
         },
         text_id::kMatchIsLoading},
        {"a room that is gone",
         [&] {
             leavingOwner->SendToGame("UPDATE_LEAVE_WAITING_ROOM", R"("RN":5)");
             leavingOwner->CallGame(
                 "ANS_ROOM_LIST");  // the answer comes after the servers have removed the room
         },
         kRoomIsGone},
    };
    constexpr int kRoomsPerPage = 4;
    for (int i = 0; i < static_cast<int>(std::size(rooms)); ++i) {
        const auto& room = rooms[i];
        SCOPED_TRACE(room.description);
        room.change();
        page->MovePage(i / kRoomsPerPage);
        page->roomlistElements[i % kRoomsPerPage]->UiBtn_Click();
        page->OnClickJoinRoom();
        const std::string text =
            "No Message" + std::to_string(room.textId);  // this test has no table of texts
        anna.WaitUntil(room.description, [&] { return message->m_Label->text == text; });
    }
    EXPECT_LE(GameRoom::currentRoomInfo().RN, 0) << "Anna is in a room";
    anna.stage.TakeLog();
}

TEST_F(RoomsOnServers, TheLastPlayerBecomesTheOwner) {
    GameClient anna(port, "Anna");
    anna.CallGame("ANS_MAKE_ROOM", kOpenRoom);
    Client bruno(port, "Bruno");
    GameHub::Instance()->RequestJoinRoom(1, "", bruno.onAnswer);
    ASSERT_EQ(bruno.WaitForAnswer(), eRtn_Success);
    ContentsInfo info{eLoadContents::joinroom, "gameroom_new", "", ""};
    const auto page = bruno.OpenPage<GameRoomUi>("rooms/gameroom_new", info);
    const auto canStart = [&] { return page->StartButton->Owner().IsActive(); };
    EXPECT_FALSE(canStart());

    anna.SendToGame("UPDATE_GAME_START_COUNT", kFirstRoom);
    const auto& modalObjects = bruno.stage.ui.modalObjects;  // the countdown blocks the page
    bruno.WaitUntil("the countdown", [&] { return !modalObjects.empty(); });
    anna.game.reset();  // Anna's connection breaks
    bruno.WaitUntil("the end of the countdown", [&] { return modalObjects.empty(); });
    bruno.WaitUntil("the start button", canStart);
    EXPECT_EQ(GameRoom::sData().ToArrayKey(), std::vector<std::string>{bruno.account.userKey});
    page->Exit();
    bruno.stage.TakeLog();
}

// The other players don't wait for Anna, and she joins the match as soon as she is connected again.
TEST_F(RoomsOnServers, DisconnectingDuringTheCountdownLeadsToALateJoin) {
    Start({.reconnectTimeout = 150, .timeScale = 5});
    engine::Relay relay(port);
    GameClient bruno(port, "Bruno"), carla(port, "Carla");
    bruno.CallGame("ANS_MAKE_ROOM", kOpenRoom);
    carla.CallGame("ANS_JOIN_ROOM", kJoinFirstRoom);
    Client anna(relay.Port(), "Anna");
    GameHub::Instance()->RequestJoinRoom(1, "", anna.onAnswer);
    ASSERT_EQ(anna.WaitForAnswer(), eRtn_Success);
    ContentsInfo info{eLoadContents::joinroom, "gameroom_new", "", ""};
    const auto page = anna.OpenPage<GameRoomUi>("rooms/gameroom_new", info);
    bruno.SendToGame("UPDATE_GAME_START_COUNT", kFirstRoom);
    anna.WaitUntil("the countdown", [&] { return !anna.stage.ui.modalObjects.empty(); });
    relay.RefuseConnections(true);
    relay.CloseConnections();
    for (const auto& [message, answer] : {std::pair("UPDATE_GAME_START", "SYNC_GAME_START "),
                                          {"UPDATE_LOADING_END", "SYNC_ROUND_START_READY"}}) {
        for (GameClient* player : {&bruno, &carla}) player->SendToGame(message, kFirstRoom);
        WaitForPush(bruno, answer);
    }
    relay.RefuseConnections(false);
    anna.WaitUntil("the match", [] { return GameRoom::currentRoomInfo().S == eRoom_Playing; });
    WaitForPush(bruno, "SYNC_INTRUSION_START");
    page->Exit();
    anna.stage.TakeLog();
}

// Anna's connection doesn't carry any data, but her client and the servers don't know that yet.
TEST_F(RoomsOnServers, LeavingARoomWorksOverADeadConnection) {
    Start({.keepAliveInterval = 0.1, .connectionTimeout = 1});
    engine::Relay relay(port);
    Client anna(relay.Port(), "Anna");
    GameHub::Instance()->RequestMakeRoom("", true, true, anna.onAnswer);
    ASSERT_EQ(anna.WaitForAnswer(), eRtn_Success);
    relay.KillConnections();
    GameRoom::update_leave_waiting_room();
    GameHub::Instance()->RequestMakeRoom("", true, true, anna.onAnswer);
    ASSERT_EQ(anna.WaitForAnswer(), eRtn_Success);
    GameHub::Instance()->RequestRoomList(anna.onAnswer);
    ASSERT_EQ(anna.WaitForAnswer(), eRtn_Success);
    EXPECT_EQ(RoomList::sDataList().size(), 1u) << "the first room still exists";
    anna.stage.TakeLog();
}

}  // namespace
