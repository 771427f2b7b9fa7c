#include "client/net/game_hub.h"

#include <algorithm>

#include "client/core/ui/message_manager.h"
#include "client/data/text_ids.h"
#include "client/lobby/rooms/game_room.h"
#include "client/lobby/rooms/room_list.h"
#include "client/login/my_info.h"
#include "client/match/game_mode.h"
#include "client/match/game_mode_adapter.h"
#include "client/net/connection_popups.h"
#include "client/net/manager.h"
#include "client/net/protocol/room_info.h"
#include "client/net/protocol/room_protocol.h"
#include "client/net/push_handlers.h"
#include "client/player/game_player.h"

namespace QivSignalR {

using namespace QivServerCommon::LobbyProtocol;

namespace {

void StoreRoomList(const ANS_ROOM_LIST& answer) {
    auto& rooms = RoomList::sDataList();
    rooms = answer.Rooms();
    std::ranges::sort(rooms, {}, &RoomSimpleInfo::Number);
}

// The local player as the owner of a new room. `wearsPremium` is true if the player wears a premium item.
RoomUserInfo RoomOwner(bool wearsPremium) {
    const MyInfo& account = MyInfo::Instance();
    RoomUserInfo owner;
    owner.UKey = account.UKey;  // the player's key
    owner.SetNickname(account.NickName);
    owner.SetTotalExperience(account.CurExp);
    owner.SetState(eRoom_Waiting);
    owner.SetMaster(true);
    owner.SetWearsPremiumItem(wearsPremium);
    return owner;
}

// The server may have missed the player's last movements while the connection was broken, so the player's
// client sends the position again.
void ResendPosition() {
    auto* const match = GameModeAdapter::Instance().GameMode();
    if (const auto player = match ? match->GetGamePlayer() : nullptr)
        player->movement.ForceNextPositionUpdate();
}

}  // namespace

GameHub* GameHub::Instance() { return dynamic_cast<GameHub*>(Manager::GetHub(eHubType::game)); }

// Connects to the game server. If the connection is lost and there is no `onLost`, the session ends with a
// popup.
void GameHub::Connecting(engine::Handler<> onConnected, const engine::HubTransport::Query& query,
                         engine::Handler<> onLost) {
    const auto onClosed = [onLost](bool stoppedByClient, SignalR::Reason reason) {
        if (onLost.IsValid()) return onLost();
        EndSessionAfterConnectionLoss(stoppedByClient, reason);
    };
    Hub* const gameHub = Manager::GetHub(eHubType::game);
    const engine::Handler<> onReconnected{gameHub, &ResendPosition};
    const SignalR::OnError ignoreErrors;  // the connection stays open after an error
    Manager::Connect(eConnectAddressType::game, {eHubType::game}, std::move(onConnected), onReconnected,
                     {gameHub, onClosed}, ignoreErrors, query);
}

void GameHub::SetSyncLobby() {
    if (Hub* hub = Manager::GetHub(eHubType::game)) BindPushHandlers(*hub, eHubType::game);
}

// Sends a request about rooms and blocks input until it has ended. `applyAnswer` updates the room's data if
// the request succeeds. `storedCallback` is the member that keeps the caller's callback, which receives the
// result code.
template <class Answer, class Message, class Apply>
void GameHub::SendRoomRequest(const Message& request, OnResult GameHub::* storedCallback, Apply applyAnswer) {
    const auto onAnswer = [this, storedCallback, applyAnswer](const Answer& answer) {
        const int resultCode = answer.ResultCode();
        if (resultCode == 0) applyAnswer(answer);
        (this->*storedCallback)(resultCode);
    };
    Manager::Request<Answer>(eHubType::game, request, {this, onAnswer}, Manager::kBlockInput);
}

// Joins a room, and stores its data.
void GameHub::RequestJoinRoom(int roomNo, const std::string& password, OnResult onResult) {
    onJoinRoomRequestResult = std::move(onResult);
    REQ_JOIN_ROOM request;
    request.SetRoomNumber(roomNo);
    request.SetPassword(password);
    SendRoomRequest<ANS_JOIN_ROOM>(request, &GameHub::onJoinRoomRequestResult, [this](const auto& answer) {
        JoinRoomDataUpdate(answer.Room(), answer.Users());
    });
}

// Joins any suitable room, and stores its data.
void GameHub::RequestQuickJoinRoom(OnResult onResult) {
    onQuickJoinRoomRequestResult = std::move(onResult);
    SendRoomRequest<ANS_QUICK_JOIN>(
        REQ_QUICK_JOIN(), &GameHub::onQuickJoinRoomRequestResult,
        [this](const auto& answer) { JoinRoomDataUpdate(answer.Room(), answer.Users()); });
}

// Sets the room's password, or removes it if `password` is empty.
void GameHub::RequestLockRoom(int roomNo, const std::string& password, OnResult onResult) {
    onLockRoomRequestResult = std::move(onResult);
    REQ_CHANGE_WAITING_ROOM_PASSWORD request;
    request.SetRoomNumber(roomNo);
    request.SetPassword(password);
    SendRoomRequest<ANS_CHANGE_WAITING_ROOM_PASSWORD>(
        request, &GameHub::onLockRoomRequestResult,
        [this](const auto& answer) { LockRoomUpdateData(answer.Password()); });
}

// Opens a new room with the player as its owner. `allowIntrusion`, whether players may join the running
// match, is ignored, because the request has no field for it.
void GameHub::RequestMakeRoom(const std::string& password, bool allowObserver, bool /*allowIntrusion*/,
                              OnResult onResult) {
    onMakeRoomRequestResult = std::move(onResult);
    REQ_MAKE_ROOM request;
    request.SetPassword(password);
    request.SetAllowsObservers(allowObserver);
    SendRoomRequest<ANS_MAKE_ROOM>(request, &GameHub::onMakeRoomRequestResult, [this](const auto& answer) {
        JoinRoomDataUpdate(answer.Room(), {RoomOwner(answer.Owner().WearsPremiumItem())});  // stores the room
    });
}

void GameHub::RequestRoomList(OnResult onResult) {
    onRoomListRequestResult = std::move(onResult);
    SendRoomRequest<ANS_ROOM_LIST>(REQ_ROOM_LIST(), &GameHub::onRoomListRequestResult, StoreRoomList);
}

// Updates the list of rooms in the background. If the request fails, nothing happens.
void GameHub::RefreshRoomList(engine::Handler<> onRefreshed) {
    const auto onAnswer = [onRefreshed](const ANS_ROOM_LIST& answer) {
        if (answer.ResultCode() != 0) return;
        StoreRoomList(answer);
        onRefreshed();
    };
    Manager::Request<ANS_ROOM_LIST>(eHubType::game, REQ_ROOM_LIST(), {this, onAnswer});
}

// Stores the room that the player has joined, and the players in it.
void GameHub::JoinRoomDataUpdate(const QivRoomInfo& room, const std::vector<RoomUserInfo>& users) {
    GameRoom::currentRoomInfo() = room;
    GameRoom::sData().Clear();
    for (const auto& user : users) GameRoom::sData().Set(user.UKey, user);
}

// Stores the room's new password, and updates the room's page. An empty password means that the room has none
// any more.
void GameHub::LockRoomUpdateData(const std::string& password) {
    GameRoom::currentRoomInfo().SetPassword(password);
    onChangeLockRoomState();
}

// The room's owner has set or removed the password. Shows that to this player, and updates the room's data.
REGISTER_PUSH_HANDLER("SYNC_CHANGE_WAITING_ROOM_PASSWORD", &GameHub::FUNC_SYNC_CHANGE_WAITING_ROOM_PASSWORD,
                      game)
void GameHub::FUNC_SYNC_CHANGE_WAITING_ROOM_PASSWORD(engine::HubProxy& hub, const engine::HubMessage& push) {
    constexpr float kMessageSeconds = 2;
    if (!GameRoom::IsInOnlineRoom()) return;
    const std::string password = ReadPush<SYNC_CHANGE_WAITING_ROOM_PASSWORD>(push).Password();
    MessageManager::AddMessage(password.empty() ? text_id::kRoomUnlocked : text_id::kRoomLocked,
                               kMessageSeconds);
    dynamic_cast<GameHub&>(hub).LockRoomUpdateData(password);
}

}  // namespace QivSignalR
