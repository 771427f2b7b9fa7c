// Hubs whose servers have no address yet. Connecting them does nothing.
#pragma once

#include "client/net/hub.h"

namespace QivSignalR {

// Stands in for the game hub where no game server is wanted: it clears the game server's address.
class AIGameHub : public Hub {
public:
    AIGameHub() : Hub(eHubType::game) {}
    static void Connecting(engine::Handler<> onConnected);
};

}  // namespace QivSignalR
