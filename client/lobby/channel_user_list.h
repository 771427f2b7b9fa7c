// Waits for servers that send such lists; friends stand in `social/buddy/buddy_interwork.h`.
//
// The players of the channel, as far as the server names them.
#pragma once

#include <string>

#include "client/net/protocol/base_protocol.h"
#include "engine/net/hub_client.h"

class ChannelUserList {
public:
    using QivUserInfo = QivServerCommon::BaseProtocol::QivUserInfo;

    static void Add(const QivUserInfo& info);  // in place of what was known of him
    static void Remove(const std::string& uid);
    static const QivUserInfo* GetUser(const std::string& uid);  // none for who isn't there

    static void FUNC_SYNC_CHANNEL_USERLIST(engine::HubProxy& hub, const engine::HubMessage& push);
    static void FUNC_SYNC_CHANNEL_USERINFO(engine::HubProxy& hub, const engine::HubMessage& push);
};
