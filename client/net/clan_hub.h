// The clan server's hub.
#pragma once

#include "client/net/hub.h"

namespace QivSignalR {

class ClanHub : public Hub {
public:
    ClanHub() : Hub(eHubType::clan) {}

    static void Connecting(engine::Handler<> onConnected);
    void SyncMethodOn() override;
};

}  // namespace QivSignalR
