#include "client/net/lobby_hub.h"

#include "client/core/qiv_client.h"
#include "client/items/events/mission_ui.h"
#include "client/items/events/notification.h"
#include "client/items/shop/event_package_shop.h"
#include "client/items/shop/gacha.h"
#include "client/lobby/channel_user_list.h"
#include "client/lobby/rooms/game_room.h"
#include "client/login/my_info.h"
#include "client/net/connection_popups.h"
#include "client/net/manager.h"
#include "client/social/chat/lobby_chat_hub.h"
#include "client/social/mail/mail_box_ui.h"

namespace QivSignalR {

void LobbyHub::Connecting(engine::Handler<> onConnected) {
    Manager::Connect(eConnectAddressType::lobby, {eHubType::lobby}, std::move(onConnected), {},
                     &ShowConnectionClosed, &ShowConnectionError);
}

void LobbyHub::SyncMethodOn() {
    OffAll();
    OnSyncAdd("SYNC_NEW_MAIL", &MailBoxUI::FUNC_SYNC_NEW_MAIL);
    OnSyncAdd("SYNC_MISSION_DATA", &MissionUI::FUNC_SYNC_MISSION_DATA);
    OnSyncAdd("SYNC_NEW_MISSION_DATA", &MissionUI::FUNC_SYNC_NEW_MISSION_DATA);
    OnSyncAdd("SYNC_NOTICE", &Notification::FUNC_SYNC_NOTICE);
    OnSyncAdd("SYNC_SERVER_BROADCAST", &LobbyChatHub::FUNC_SYNC_SERVER_BROADCAST);
    OnSyncAdd("SYNC_DUPLICATE_LOGIN", &QivClient::FUNC_SYNC_DUPLICATE_LOGIN);
    OnSyncAdd("SYNC_PING", &QivClient::FUNC_SYNC_PING);
    OnSyncAdd("SYNC_OPEN_RANDOMBOX", &Gacha::OnReciveGachaResult);
    OnSyncAdd("SYNC_VIP_STATE", &GameRoom::FUNC_SYNC_VIP_STATE);
    OnSyncAdd("SYNC_PACKAGE_REWARD", &EventPackageShop::FUNC_SYNC_PACKAGE_REWARD);
    OnSyncAdd("SYNC_XJ_REFRESH_TOKEN", &MyInfo::FUNC_SYNC_XJ_REFRESH_TOKEN);
    OnSyncAdd("SYNC_CHANNEL_USERLIST", &ChannelUserList::FUNC_SYNC_CHANNEL_USERLIST);
    OnSyncAdd("SYNC_CHANNEL_USERINFO", &ChannelUserList::FUNC_SYNC_CHANNEL_USERINFO);
}

}  // namespace QivSignalR
