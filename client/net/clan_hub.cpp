#include "client/net/clan_hub.h"

#include "client/items/events/mission_ui.h"
#include "client/net/manager.h"

namespace QivSignalR {

void ClanHub::Connecting(engine::Handler<> onConnected, SignalR::OnClose onClose) {
    Manager::Connect(eConnectAddressType::clan, {eHubType::clan}, std::move(onConnected), {},
                     std::move(onClose));
}

void ClanHub::SyncMethodOn() {
    OffAll();
    OnSyncAdd("SYNC_MISSION_DATA", &MissionUI::FUNC_SYNC_MISSION_DATA);
}

}  // namespace QivSignalR
