// Who is whose friend, and who of them is here.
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
