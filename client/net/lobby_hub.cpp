#include "client/net/lobby_hub.h"

#include "client/lobby/lobby_scene.h"
#include "client/net/connection_popups.h"
#include "client/net/manager.h"
#include "client/net/standing_pushes.h"

namespace QivSignalR {

// While this line was broken, others may have been given up.
void LobbyHub::Connecting(engine::Handler<> onConnected) {
    Manager::Connect(eConnectAddressType::lobby, {eHubType::lobby}, std::move(onConnected),
                     &LobbyScene::ConnectOthers, &ShowConnectionClosed, &ShowConnectionError);
}

void LobbyHub::SyncMethodOn() { BindStandingPushes(*this, eHubType::lobby); }

}  // namespace QivSignalR
