/*
 * Keeps two separate chat connections, one for the lobby and one for matches, and passes the chat
 * messages they receive to ChattingManager. Both hubs handle a message named SYNC_USER_CHAT, so
 * the hub type given at registration, and again in SyncMethodOn, keeps the two handlers apart.
 */
#include "client/net/chat_hubs.h"

#include "client/net/manager.h"
#include "client/net/protocol/chat_protocol.h"
#include "client/net/push_handlers.h"
#include "client/social/chat/chatting_manager.h"

namespace QivSignalR {

void ChatLobbyHub::Connecting(engine::Handler<> onConnected, SignalR::OnClose onClose) {
    Manager::Connect(eConnectAddressType::chatLobby, {eHubType::chatLobby}, std::move(onConnected), {},
                     std::move(onClose));
}

void ChatLobbyHub::SyncMethodOn() { BindPushHandlers(*this, eHubType::chatLobby); }

// Adds a player's message to the lobby's chat.
REGISTER_PUSH_HANDLER("SYNC_USER_CHAT", &ChatLobbyHub::FUNC_SYNC_USER_CHAT, chatLobby)
void ChatLobbyHub::FUNC_SYNC_USER_CHAT(engine::HubProxy&, const engine::HubMessage& push) {
    const auto chat = ReadPush<QivServerCommon::ChatProtocol::SYNC_USER_CHAT>(push);
    const ChattingType receivers{chat.Type()};
    ChattingManager::Instance().OnGetChatting(chat.SenderName(), receivers, chat.Text());
}

// Takes no close callback, unlike the lobby's version, so Manager::Connect falls back on its
// defaults for the remaining parameters.
void ChatGameHub::Connecting(engine::Handler<> onConnected) {
    Manager::Connect(eConnectAddressType::chatGame, {eHubType::chatGame}, std::move(onConnected));
}

void ChatGameHub::SyncMethodOn() { BindPushHandlers(*this, eHubType::chatGame); }

// Adds a player's message to the match's chat.
REGISTER_PUSH_HANDLER("SYNC_USER_CHAT", &ChatGameHub::FUNC_SYNC_USER_CHAT, chatGame)
void ChatGameHub::FUNC_SYNC_USER_CHAT(engine::HubProxy&, const engine::HubMessage& push) {
    const auto chat = ReadPush<QivServerCommon::ChatProtocol::SYNC_USER_CHAT>(push);
    const ChattingType receivers{chat.Type()};
    // Match chat enters ChattingManager through its own method; the lobby's handler calls
    // OnGetChatting instead.
    ChattingManager::Instance().OnGetChatting_Game(chat.SenderName(), receivers, chat.Text());
}

}  // namespace QivSignalR
