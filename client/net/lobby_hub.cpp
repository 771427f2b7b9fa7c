/*
 * Opens the lobby connection, with popups for its loss and errors, and binds its push handlers.
 */
#include "client/net/lobby_hub.h"

#include "client/net/connection_popups.h"
#include "client/net/manager.h"
#include "client/net/push_handlers.h"

namespace QivSignalR {

void LobbyHub::Connecting(engine::Handler<> onConnected) {
    Manager::Connect(eConnectAddressType::lobby, {eHubType::lobby}, std::move(onConnected), {},
                     &EndSessionAfterConnectionLoss, &ShowConnectionError);
}

// Manager::Connect calls this before connecting, so early pushes find their handlers.
void LobbyHub::SyncMethodOn() { BindPushHandlers(*this, eHubType::lobby); }

}  // namespace QivSignalR
