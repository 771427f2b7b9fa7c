#include "client/net/buddy_hub.h"

#include "client/items/events/mission_ui.h"
#include "client/net/manager.h"
#include "client/social/buddy/buddy_hub.h"

namespace QivSignalR {

void BuddyHub::Connecting(engine::Handler<> onConnected, SignalR::OnClose onClose) {
    Manager::Connect(eConnectAddressType::buddy, {eHubType::buddy}, std::move(onConnected), {},
                     std::move(onClose));
}

void BuddyHub::SyncMethodOn() {
    OffAll();
    OnSyncAdd("SYNC_CHANGE_USER_STATE", &::BuddyHub::FUNC_SYNC_CHANGE_USER_STATE);
    OnSyncAdd("SYNC_NEW_REQUEST_BUDDY", &::BuddyHub::FUNC_SYNC_NEW_REQUEST_BUDDY);
    OnSyncAdd("SYNC_DELETE_ALL_TEMP_BUDDY", &::BuddyHub::FUNC_SYNC_DELETE_ALL_TEMP_BUDDY);
    OnSyncAdd("SYNC_MISSION_DATA", &MissionUI::FUNC_SYNC_MISSION_DATA);
}

}  // namespace QivSignalR
