// The players in the channel, as the lobby server reports them. The local servers don't send these lists yet.
// The player's friends are in `social/buddy/buddy_interwork.h`.
#pragma once

#include <string>

#include "client/net/protocol/base_protocol.h"
#include "engine/net/hub_client.h"

class ChannelUserList {
public:
    using QivUserInfo = QivServerCommon::BaseProtocol::QivUserInfo;

    static void Add(const QivUserInfo& info);  // replaces an older entry of the same player
    static void Remove(const std::string& uid);
    static const QivUserInfo* GetUser(const std::string& uid);  // null if the player isn't in the channel

    static void FUNC_SYNC_CHANNEL_USERLIST(engine::HubProxy& hub, const engine::HubMessage& push);
    static void FUNC_SYNC_CHANNEL_USERINFO(engine::HubProxy& hub, const engine::HubMessage& push);
};
