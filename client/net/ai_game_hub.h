// Connects the game hub to no server, by clearing the game server's address.
//
// Not used yet: in training, `ai/bots/ai_bot_local_server.h` plays the server.
#pragma once

#include "client/net/hub.h"

namespace QivSignalR {

class AIGameHub : public Hub {
public:
    AIGameHub() : Hub(eHubType::game) {}
    static void Connecting(engine::Handler<> onConnected);
};

}  // namespace QivSignalR
