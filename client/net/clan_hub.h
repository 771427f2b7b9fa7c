// The connection to the clan server.
#pragma once

#include "client/net/hub.h"
#include "client/net/signal_r.h"

namespace QivSignalR {

class ClanHub : public Hub {
public:
    ClanHub() : Hub(eHubType::clan) {}

    static void Connecting(engine::Handler<> onConnected, SignalR::OnClose onClose);
    void SyncMethodOn() override;
};

}  // namespace QivSignalR
