// The connection to the lobby server.
#pragma once

#include "client/net/hub.h"

namespace QivSignalR {

class LobbyHub : public Hub {
public:
    LobbyHub() : Hub(eHubType::lobby) {}

    static void Connecting(engine::Handler<> onConnected);
    void SyncMethodOn() override;
};

}  // namespace QivSignalR
