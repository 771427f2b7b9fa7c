// The connection to the buddy server, which knows the player's friends and what they are doing.
#pragma once

#include "client/net/hub.h"
#include "client/net/signal_r.h"

namespace QivSignalR {

class BuddyHub : public Hub {
public:
    BuddyHub() : Hub(eHubType::buddy) {}

    static void Connecting(engine::Handler<> onConnected, SignalR::OnClose onClose);
    void SyncMethodOn() override;
};

}  // namespace QivSignalR
