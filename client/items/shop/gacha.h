// Random boxes: the server opens one and says what came out.
#pragma once

#include <vector>

#include "client/net/protocol/shop_protocol.h"
#include "engine/net/hub_client.h"

class Gacha {
public:
    using SelectedItem = QivServerCommon::LobbyProtocol::SelectedItem;

    static void OnReciveGachaResult(engine::HubProxy& hub, const engine::HubMessage& push);
    static const std::vector<SelectedItem>& GetGachaItemResult();  // last time
    static int OpenedBoxID();
};
