#include "client/net/clan_hub.h"

#include "client/net/manager.h"
#include "client/net/push_handlers.h"

namespace QivSignalR {

// The caller supplies the reaction to a closed connection. Arguments go by position, so the empty
// braces fill the parameter before it.
void ClanHub::Connecting(engine::Handler<> onConnected, SignalR::OnClose onClose) {
    Manager::Connect(eConnectAddressType::clan, {eHubType::clan}, std::move(onConnected), {},
                     std::move(onClose));
}

void ClanHub::SyncMethodOn() { BindPushHandlers(*this, eHubType::clan); }

}  // namespace QivSignalR
