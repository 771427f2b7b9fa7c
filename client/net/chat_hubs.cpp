#include "client/net/chat_hubs.h"

#include "client/items/events/mission_ui.h"
#include "client/items/events/notification.h"
#include "client/net/manager.h"
#include "client/net/protocol/chat_protocol.h"
#include "client/social/chat/chatting_manager.h"

namespace QivSignalR {

namespace {

void BindChat(Hub& hub, OnPush onChat) {
    hub.OffAll();
    hub.OnSyncAdd("SYNC_USER_CHAT", std::move(onChat));
    hub.OnSyncAdd("SYNC_MISSION_DATA", &MissionUI::FUNC_SYNC_MISSION_DATA);
    hub.OnSyncAdd("SYNC_EMERGENCY_NOTICE", &Notification::FUNC_SYNC_EMERGENCY_NOTICE);
    hub.OnSyncAdd("SYNC_CANCEL_EMERGENCY_NOTICE", &Notification::FUNC_SYNC_CANCEL_EMERGENCY_NOTICE);
}

}  // namespace

void ChatLobbyHub::Connecting(engine::Handler<> onConnected, SignalR::OnClose onClose) {
    Manager::Connect(eConnectAddressType::chatLobby, {eHubType::chatLobby}, std::move(onConnected), {},
                     std::move(onClose));
}

void ChatLobbyHub::SyncMethodOn() { BindChat(*this, &ChatLobbyHub::FUNC_SYNC_USER_CHAT); }

void ChatLobbyHub::FUNC_SYNC_USER_CHAT(engine::HubProxy&, const engine::HubMessage& push) {
    const auto chat = ReadPush<QivServerCommon::ChatProtocol::SYNC_USER_CHAT>(push);
    ChattingManager::Instance().OnGetChatting_Lobby(chat.NN, ChattingType(chat.CT), chat._msg);
}

void ChatGameHub::Connecting(engine::Handler<> onConnected) {
    Manager::Connect(eConnectAddressType::chatGame, {eHubType::chatGame}, std::move(onConnected));
}

void ChatGameHub::SyncMethodOn() { BindChat(*this, &ChatGameHub::FUNC_SYNC_USER_CHAT); }

void ChatGameHub::FUNC_SYNC_USER_CHAT(engine::HubProxy&, const engine::HubMessage& push) {
    const auto chat = ReadPush<QivServerCommon::ChatProtocol::SYNC_USER_CHAT>(push);
    ChattingManager::Instance().OnGetChatting_Game(chat.NN, ChattingType(chat.CT), chat._msg);
}

}  // namespace QivSignalR
