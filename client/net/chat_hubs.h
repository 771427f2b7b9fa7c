// The connections to the chat servers, one for the lobby and one for matches. Mission progress and emergency
// notices arrive over them, too.
#pragma once

#include "client/net/hub.h"
#include "client/net/signal_r.h"

namespace QivSignalR {

class ChatLobbyHub : public Hub {
public:
    ChatLobbyHub() : Hub(eHubType::chatLobby) {}

    static void Connecting(engine::Handler<> onConnected, SignalR::OnClose onClose);
    void SyncMethodOn() override;
    static void FUNC_SYNC_USER_CHAT(engine::HubProxy& hub, const engine::HubMessage& push);
};

class ChatGameHub : public Hub {
public:
    ChatGameHub() : Hub(eHubType::chatGame) {}

    static void Connecting(engine::Handler<> onConnected);
    void SyncMethodOn() override;
    static void FUNC_SYNC_USER_CHAT(engine::HubProxy& hub, const engine::HubMessage& push);
};

}  // namespace QivSignalR
