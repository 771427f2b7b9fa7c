/*
 * Sets the game server's address entry first, then has Manager connect the game hub by that
 * address type.
 */
#include "client/net/ai_game_hub.h"

#include "client/net/manager.h"

namespace QivSignalR {

void AIGameHub::Connecting(engine::Handler<> onConnected) {
    Manager::AddConnectAddress(eConnectAddressType::game, "game_server", "");
    Manager::Connect(eConnectAddressType::game, {eHubType::game}, std::move(onConnected));
}

}  // namespace QivSignalR
