// The connection to the game server. This class finds, makes and changes rooms; Game_Interwork has the
// messages of a match, which uses the same connection.
#pragma once

#include <vector>

#include "client/net/hub.h"

namespace QivServerCommon::LobbyProtocol {
struct QivRoomInfo;
struct RoomUserInfo;
}  // namespace QivServerCommon::LobbyProtocol

namespace QivSignalR {

// While a room request is pending, the player's input is blocked. The callback receives the result code, 0
// for success. After a success, GameRoom and RoomList are updated before the callback runs. The hub keeps one
// callback for each kind of request: if a request is sent again before its answer has come, the second
// callback receives both answers.
class GameHub : public Hub {
public:
    using OnResult = engine::Handler<int>;

    GameHub() : Hub(eHubType::game) {}
    static GameHub* Instance();  // null before Manager::Init

    // `query` identifies the player by "ukey" and "nick". Connecting removes all push handlers. `onLost` is
    // called when the connection is lost, or can't be opened at all. If there is no `onLost`, or the object
    // that `onLost` belongs to has been destroyed, a popup tells the player instead.
    static void Connecting(engine::Handler<> onConnected, const engine::HubTransport::Query& query,
                           engine::Handler<> onLost = {});

    // Replaces all push handlers by those of the waiting room.
    static void SetSyncLobby();

    void RequestJoinRoom(int roomNo, const std::string& password, OnResult onResult);
    void RequestLockRoom(int roomNo, const std::string& password, OnResult onResult);  // "" unlocks the room
    void RequestMakeRoom(const std::string& password, bool allowObserver, bool allowIntrusion,
                         OnResult onResult);
    void RequestQuickJoinRoom(OnResult onResult);
    void RequestRoomList(OnResult onResult);

    // Updates the list of rooms in the background: input isn't blocked, and a failure is ignored.
    void RefreshRoomList(engine::Handler<> onRefreshed);

    static void FUNC_SYNC_CHANGE_WAITING_ROOM_PASSWORD(engine::HubProxy& hub, const engine::HubMessage& push);

    engine::Handler<> onChangeLockRoomState;  // called when the room's password was set or removed

private:
    template <class Answer, class Message, class Apply>
    void SendRoomRequest(const Message& request, OnResult GameHub::* storedCallback, Apply applyAnswer);
    void JoinRoomDataUpdate(const QivServerCommon::LobbyProtocol::QivRoomInfo& room,
                            const std::vector<QivServerCommon::LobbyProtocol::RoomUserInfo>& users);
    void LockRoomUpdateData(const std::string& password);

    // Callbacks of the last request of each kind.
    OnResult onJoinRoomRequestResult, onLockRoomRequestResult, onMakeRoomRequestResult,
        onQuickJoinRoomRequestResult, onRoomListRequestResult;
};

}  // namespace QivSignalR
