// The waiting room's requests and pushes; during a match, the match's (see Game_Interwork).
#pragma once

#include <vector>

#include "client/net/hub.h"

namespace QivServerCommon::LobbyProtocol {
struct QivRoomInfo;
struct RoomUserInfo;
}  // namespace QivServerCommon::LobbyProtocol

namespace QivSignalR {

// Room requests block the screens until they have ended, and end with a result code; the room's data change
// on success only. One callback is kept for each kind: a second request takes the first one's answer too.
class GameHub : public Hub {
public:
    using OnResult = engine::Handler<int>;

    GameHub() : Hub(eHubType::game) {}
    static GameHub* Instance();  // none before the hubs are made

    // The query says who connects: "ukey" and "nick". Connecting drops all bindings. `onLost` is also called
    // if it never comes to a connection; once its owner has gone, the player is told himself.
    static void Connecting(engine::Handler<> onConnected, const engine::HubTransport::Query& query,
                           engine::Handler<> onLost = {});
    static void SetSyncLobby();  // binds the waiting room's pushes in place of all others

    void RequestJoinRoom(int roomNo, const std::string& password, OnResult requestResult);
    void RequestLockRoom(int roomNo, const std::string& password, OnResult requestResult);  // "" unlocks
    void RequestMakeRoom(const std::string& password, bool allowObserver, bool allowIntrusion,
                         OnResult requestResult);
    void RequestQuickJoinRoom(OnResult requestResult);
    void RequestRoomList(OnResult requestResult);
    void RefreshRoomList(engine::Handler<> renewed);  // blocks nothing, and is silent if it fails

    static void FUNC_SYNC_CHANGE_WAITING_ROOM_PASSWORD(engine::HubProxy& hub, const engine::HubMessage& push);

    engine::Handler<> onChangeLockRoomState;  // the room got or lost its password

private:
    // Changes the room's data by `apply` if the answer is a success; then tells whoever asked last.
    template <class Answer, class Message, class Apply>
    void SendRoomRequest(const Message& request, OnResult GameHub::*result, Apply apply);
    void JoinRoomDataUpdate(const QivServerCommon::LobbyProtocol::QivRoomInfo& room,
                            const std::vector<QivServerCommon::LobbyProtocol::RoomUserInfo>& users);
    void LockRoomUpdateData(const std::string& password);

    OnResult onJoinRoomRequestResult, onLockRoomRequestResult, onMakeRoomRequestResult,
        onQuickJoinRoomRequestResult, onRoomListRequestResult;
};

}  // namespace QivSignalR
