#include "client/social/chat/lobby_chat_hub.h"

#include <algorithm>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/ui/ui_label_ex.h"
#include "client/data/text_ids.h"
#include "client/lobby/rooms/game_room.h"
#include "client/login/my_info.h"
#include "client/net/chat_hubs.h"
#include "client/net/manager.h"
#include "client/net/protocol/chat_protocol.h"
#include "client/net/push_handlers.h"
#include "client/player/game_player.h"
#include "client/social/chat/chatting_manager.h"

using namespace QivServerCommon::ChatProtocol;
using QivSignalR::eHubType;
using QivSignalR::Manager;

namespace {

constexpr int kNoRoom = -2;

bool Say(eHubType hub, ChattingType type, const std::string& msg, const std::string& target) {
    UPDATE_USER_CHAT chat;
    chat.CT = static_cast<std::uint8_t>(type);
    chat._msg = msg;
    chat.UN = target;
    return Manager::Notify(hub, chat);
}

// The chat window's button tries it again, and so does the lobby when he comes back to it.
void SayThatThereIsNone() {
    auto& chat = ChattingManager::Instance();
    chat.LobbyChatting_ChangeState(ChattingManager::eState::eDisable);
    chat.ShowSystemLine(UILabelEx::GetString(text_id::kConnectionLost));
}

void OnLogin(const ANS_LOBBY_CHAT_LOGIN& answer) {
    answer.RS == 0 ? ChattingManager::Instance().OnLogin() : SayThatThereIsNone();
}

// Nobody waits for the chat: the lobby goes on without it.
void LogIn() {
    ChattingManager::Instance().LobbyChatting_ChangeState(ChattingManager::eState::eWaiting);
    REQ_LOBBY_CHAT_LOGIN login;
    login.NN = MyInfo::Instance().NickName;
    Manager::Request<ANS_LOBBY_CHAT_LOGIN>(eHubType::chatLobby, login, &OnLogin);
}

void OnClosed(bool /*byClient*/, QivSignalR::SignalR::Reason) { SayThatThereIsNone(); }

}  // namespace

void LobbyChatHub::Connect() {
    const auto* hub = Manager::GetHub(eHubType::chatLobby);
    const bool wasRefused = ChattingManager::Instance().State() == ChattingManager::eState::eDisable;
    if (hub && hub->IsConnected() && wasRefused) return LogIn();
    QivSignalR::ChatLobbyHub::Connecting(&LogIn, &OnClosed);
}

void LobbyChatHub::JoinWaitGameRoom(int roomNumber, int team) {
    REQ_JOIN_WATING_ROOM request;
    request.RN = roomNumber;
    request.team = static_cast<std::uint8_t>(team);
    auto& chat = ChattingManager::Instance();
    const auto answered = [&chat, roomNumber](const ANS_JOIN_WATING_ROOM& answer) {
        if (answer.RS == 0) chat.OnChangeRoom(roomNumber);
    };
    Manager::Request<ANS_JOIN_WATING_ROOM>(eHubType::chatLobby, request, {&chat, answered});
}

void LobbyChatHub::ExitWaitGameRoom() { JoinWaitGameRoom(kNoRoom, 0); }

bool LobbyChatHub::SendChat(ChattingType type, const std::string& msg, const std::string& target) {
    return Say(eHubType::chatLobby, type, msg, target);
}

REGISTER_PUSH_HANDLER("SYNC_SERVER_BROADCAST", &LobbyChatHub::FUNC_SYNC_SERVER_BROADCAST, lobby)
// Servers may tell each other such things over their players; there is nothing to show.
void LobbyChatHub::FUNC_SYNC_SERVER_BROADCAST(engine::HubProxy&, const engine::HubMessage&) {}

// ---- of a match ----

namespace {

void OnGameLogin(const ANS_GAME_CHAT_LOGIN& answer) {
    if (answer.RS != 0) return;
    ChattingManager::Instance().OnGetChatting_Game("", ChattingType::SystemMessage,
                                                   UILabelEx::GetString(100414));
}

void OnGameConnected() {
    const auto client = Define::QivClient();
    const GamePlayer* me = client ? client->GetGamePlayer() : nullptr;
    REQ_GAME_CHAT_LOGIN login;
    login.NN = MyInfo::Instance().NickName;
    login.team = static_cast<std::uint8_t>(me ? std::max<int>(me->team, 0) : 0);
    login.RN = GameRoom::currentRoomInfo().RN;
    Manager::Request<ANS_GAME_CHAT_LOGIN>(eHubType::chatGame, login, &OnGameLogin);
}

}  // namespace

bool GameChatHub::Connect() {
    if (!Manager::GetConnectAddressInfo(QivSignalR::eConnectAddressType::chatGame)) return false;
    QivSignalR::ChatGameHub::Connecting(&OnGameConnected);
    return true;
}

bool GameChatHub::SendChat(ChattingType type, const std::string& msg, const std::string& target) {
    return Say(eHubType::chatGame, type, msg, target);
}
