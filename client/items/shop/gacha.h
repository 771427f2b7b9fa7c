// Random boxes. The server opens a box and sends what it contained.
#pragma once

#include <vector>

#include "client/net/protocol/shop_protocol.h"
#include "engine/net/hub_client.h"

class Gacha {
public:
    using SelectedItem = QivServerCommon::LobbyProtocol::SelectedItem;

    static void OnReciveGachaResult(engine::HubProxy& hub, const engine::HubMessage& push);
    static const std::vector<SelectedItem>& GetGachaItemResult();  // contents of the last box
    static int OpenedBoxID();                                      // id of the last box in the box table
};
