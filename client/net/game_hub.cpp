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

void KeepRoomList(const ANS_ROOM_LIST& answer) {
    auto& rooms = RoomList::sDataList();
    rooms = answer.RIL;
    std::ranges::sort(rooms, {}, &RoomSimpleInfo::RN);
}

}  // namespace

GameHub* GameHub::Instance() { return dynamic_cast<GameHub*>(Manager::GetHub(eHubType::game)); }

void GameHub::Connecting(engine::Handler<> onConnected, const engine::HubTransport::Query& query,
                         engine::Handler<> onLost) {
    const auto closed = [onLost](bool stoppedByClient, SignalR::Reason reason) {
        onLost.Alive() ? onLost() : ShowConnectionClosed(stoppedByClient, reason);
    };
    const auto mended = [] {  // the break has swallowed where he went meanwhile
        auto* const match = GameModeAdapter::Instance().GameMode();
        if (const auto me = match ? match->GetGamePlayer() : nullptr) me->movement.ForceNextPositionUpdate();
    };
    Hub* const hub = Manager::GetHub(eHubType::game);
    Manager::Connect(eConnectAddressType::game, {eHubType::game}, std::move(onConnected), {hub, mended},
                     {hub, closed}, {}, query);
}

void GameHub::SetSyncLobby() {
    if (Hub* hub = Manager::GetHub(eHubType::game)) BindPushHandlers(*hub, eHubType::game);
}

template <class Answer, class Message, class Apply>
void GameHub::SendRoomRequest(const Message& request, OnResult GameHub::* result, Apply apply) {
    const auto answered = [this, result, apply](const Answer& answer) {
        if (answer.RS == 0) apply(answer);
        (this->*result)(answer.RS);
    };
    Manager::Request<Answer>(eHubType::game, request, {this, answered}, true);
}

void GameHub::RequestJoinRoom(int roomNo, const std::string& password, OnResult requestResult) {
    onJoinRoomRequestResult = std::move(requestResult);
    REQ_JOIN_ROOM request;
    request.RN = roomNo;
    request.PW = password;
    SendRoomRequest<ANS_JOIN_ROOM>(request, &GameHub::onJoinRoomRequestResult,
                                   [this](const auto& answer) { JoinRoomDataUpdate(answer.RI, answer.UL); });
}

void GameHub::RequestQuickJoinRoom(OnResult requestResult) {
    onQuickJoinRoomRequestResult = std::move(requestResult);
    SendRoomRequest<ANS_QUICK_JOIN>(REQ_QUICK_JOIN(), &GameHub::onQuickJoinRoomRequestResult,
                                    [this](const auto& answer) { JoinRoomDataUpdate(answer.RI, answer.UL); });
}

void GameHub::RequestLockRoom(int roomNo, const std::string& password, OnResult requestResult) {
    onLockRoomRequestResult = std::move(requestResult);
    REQ_CHANGE_WAITING_ROOM_PASSWORD request;
    request.RN = roomNo;
    request.PW = password;
    SendRoomRequest<ANS_CHANGE_WAITING_ROOM_PASSWORD>(
        request, &GameHub::onLockRoomRequestResult,
        [this](const auto& answer) { LockRoomUpdateData(answer.PW); });
}

void GameHub::RequestMakeRoom(const std::string& password, bool allowObserver, bool /*allowIntrusion*/,
                              OnResult requestResult) {
    onMakeRoomRequestResult = std::move(requestResult);
    REQ_MAKE_ROOM request;
    request.PW = password;
    request.AO = allowObserver;
    SendRoomRequest<ANS_MAKE_ROOM>(request, &GameHub::onMakeRoomRequestResult, [this](const auto& answer) {
        const MyInfo& my = MyInfo::Instance();
        RoomUserInfo me;
        me.UKey = my.UKey;
        me.NN = my.NickName;
        me.TE = my.CurExp;
        me.ST = eRoom_Waiting;
        me.RM = true;
        me.VIP = answer.RUI.VIP;
        JoinRoomDataUpdate(answer.RI, {me});
    });
}

void GameHub::RequestRoomList(OnResult requestResult) {
    onRoomListRequestResult = std::move(requestResult);
    SendRoomRequest<ANS_ROOM_LIST>(REQ_ROOM_LIST(), &GameHub::onRoomListRequestResult, KeepRoomList);
}

void GameHub::RefreshRoomList(engine::Handler<> renewed) {
    const auto answered = [renewed](const ANS_ROOM_LIST& answer) {
        if (answer.RS != 0) return;
        KeepRoomList(answer);
        renewed();
    };
    Manager::Request<ANS_ROOM_LIST>(eHubType::game, REQ_ROOM_LIST(), {this, answered});
}

void GameHub::JoinRoomDataUpdate(const QivRoomInfo& room, const std::vector<RoomUserInfo>& users) {
    GameRoom::currentRoomInfo() = room;
    GameRoom::sData().Clear();
    for (const auto& user : users) GameRoom::sData().Set(user.UKey, user);
}

void GameHub::LockRoomUpdateData(const std::string& password) {
    auto& room = GameRoom::currentRoomInfo();
    room.HasPW = password.empty() ? 0 : 1;
    room.PW = password;
    onChangeLockRoomState();
}

REGISTER_PUSH_HANDLER("SYNC_CHANGE_WAITING_ROOM_PASSWORD", &GameHub::FUNC_SYNC_CHANGE_WAITING_ROOM_PASSWORD,
                      game)
void GameHub::FUNC_SYNC_CHANGE_WAITING_ROOM_PASSWORD(engine::HubProxy& hub, const engine::HubMessage& push) {
    if (!GameRoom::IsInOnlineRoom()) return;
    const auto change = ReadPush<SYNC_CHANGE_WAITING_ROOM_PASSWORD>(push);
    MessageManager::AddMessage(change.PW.empty() ? text_id::kRoomUnlocked : text_id::kRoomLocked, 2);
    dynamic_cast<GameHub&>(hub).LockRoomUpdateData(change.PW);
}

}  // namespace QivSignalR
