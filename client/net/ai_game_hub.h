// Waits for callers; in training `ai/bots/ai_bot_local_server.h` plays the server.
//
// Stands in for the game hub where no game server is wanted: it clears the game server's address.
#pragma once

#include "client/net/hub.h"

namespace QivSignalR {

class AIGameHub : public Hub {
public:
    AIGameHub() : Hub(eHubType::game) {}
    static void Connecting(engine::Handler<> onConnected);
};

}  // namespace QivSignalR
