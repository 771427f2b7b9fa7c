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

// Sent as room number, this tells the chat server that the player is back in the lobby.
constexpr int kLobbyRoom = -2;
constexpr int kEnteredMatchChat = 100414;  // "You are in the match chat."

bool SendLine(eHubType hub, ChattingType type, const std::string& text, const std::string& recipient) {
    UPDATE_USER_CHAT message;
    message.SetType(static_cast<std::uint8_t>(type));
    message.SetText(text);
    message.SetReceiverName(recipient);
    return Manager::Notify(hub, message);
}

// Disables the lobby chat and tells the player. The next attempt follows when the player presses the chat
// window's reconnect button or returns to the lobby.
void HandleConnectionLost() {
    auto& chat = ChattingManager::Instance();
    chat.LobbyChatting_ChangeState(ChattingManager::eState::eDisable);
    chat.ShowSystemLine(UILabelEx::GetString(text_id::kConnectionLost));
}

void OnLobbyLogin(const ANS_LOBBY_CHAT_LOGIN& answer) {
    const bool isAccepted = answer.ResultCode() == 0;
    if (isAccepted)
        ChattingManager::Instance().OnLogin();
    else
        HandleConnectionLost();
}

// Logs in to the lobby chat. Input isn't blocked meanwhile, because the lobby works without the chat.
void LogIn() {
    ChattingManager::Instance().LobbyChatting_ChangeState(ChattingManager::eState::eWaiting);
    REQ_LOBBY_CHAT_LOGIN login;
    login.SetNickname(MyInfo::Instance().NickName);
    Manager::Request<ANS_LOBBY_CHAT_LOGIN>(eHubType::chatLobby, login, &OnLobbyLogin);
}

void OnClosed(bool /*byClient*/, QivSignalR::SignalR::Reason) { HandleConnectionLost(); }

}  // namespace

// Connects to the lobby chat. If the connection is open but the login was refused before, only the login is
// repeated.
void LobbyChatHub::Connect() {
    const auto* hub = Manager::GetHub(eHubType::chatLobby);
    const bool isConnected = hub && hub->IsConnected();
    const bool isDisabled = ChattingManager::Instance().State() == ChattingManager::eState::eDisable;
    if (isConnected && isDisabled)
        LogIn();
    else
        QivSignalR::ChatLobbyHub::Connecting(&LogIn, &OnClosed);
}

// Moves the player from the lobby's chat to the chat of a room, in which players wait for a match. Lines to
// the team go to all players of the room with the same `team`.
void LobbyChatHub::JoinWaitGameRoom(int roomNumber, int team) {
    REQ_JOIN_WATING_ROOM request;
    request.SetRoomNumber(roomNumber);
    request.team = static_cast<std::uint8_t>(team);
    auto& chat = ChattingManager::Instance();
    const auto onAnswer = [&chat, roomNumber](const ANS_JOIN_WATING_ROOM& answer) {
        if (answer.ResultCode() == 0) chat.OnChangeRoom(roomNumber);
    };
    Manager::Request<ANS_JOIN_WATING_ROOM>(eHubType::chatLobby, request, {&chat, onAnswer});
}

void LobbyChatHub::ExitWaitGameRoom() { JoinWaitGameRoom(kLobbyRoom, 0); }

bool LobbyChatHub::SendChat(ChattingType type, const std::string& msg, const std::string& target) {
    return SendLine(eHubType::chatLobby, type, msg, target);
}

REGISTER_PUSH_HANDLER("SYNC_SERVER_BROADCAST", &LobbyChatHub::FUNC_SYNC_SERVER_BROADCAST, lobby)
// Ignored, because the client has no use for this message. This project's servers never send it.
void LobbyChatHub::FUNC_SYNC_SERVER_BROADCAST(engine::HubProxy&, const engine::HubMessage&) {}

// ---- the chat of a match ----

namespace {

void OnGameLogin(const ANS_GAME_CHAT_LOGIN& answer) {
    if (answer.ResultCode() != 0) return;
    ChattingManager::Instance().OnGetChatting_Game("", ChattingType::SystemMessage,
                                                   UILabelEx::GetString(kEnteredMatchChat));
}

// Logs in to the match chat with the player's team, so that lines to the team reach the right players.
void OnGameConnected() {
    const auto client = Define::QivClient();
    const GamePlayer* localPlayer = client ? client->GetGamePlayer() : nullptr;
    const int team = localPlayer ? std::max<int>(localPlayer->team, 0) : 0;
    REQ_GAME_CHAT_LOGIN login;
    login.SetNickname(MyInfo::Instance().NickName);
    login.team = static_cast<std::uint8_t>(team);
    login.SetRoomNumber(GameRoom::currentRoomInfo().Number());
    Manager::Request<ANS_GAME_CHAT_LOGIN>(eHubType::chatGame, login, &OnGameLogin);
}

}  // namespace

bool GameChatHub::Connect() {
    if (!Manager::GetConnectAddressInfo(QivSignalR::eConnectAddressType::chatGame)) return false;
    QivSignalR::ChatGameHub::Connecting(&OnGameConnected);
    return true;
}

bool GameChatHub::SendChat(ChattingType type, const std::string& msg, const std::string& target) {
    return SendLine(eHubType::chatGame, type, msg, target);
}
