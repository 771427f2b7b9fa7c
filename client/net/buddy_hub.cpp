/*
 * Connects the buddy hub through Manager and binds its push handlers. Once
 * ChannelListManager::SetConnectionAddress has run, the address is the lobby server's.
 */
#include "client/net/buddy_hub.h"

#include "client/net/manager.h"
#include "client/net/push_handlers.h"

namespace QivSignalR {

void BuddyHub::Connecting(engine::Handler<> onConnected, SignalR::OnClose onClose) {
    Manager::Connect(eConnectAddressType::buddy, {eHubType::buddy}, std::move(onConnected), {},
                     std::move(onClose));
}

void BuddyHub::SyncMethodOn() { BindPushHandlers(*this, eHubType::buddy); }

}  // namespace QivSignalR
