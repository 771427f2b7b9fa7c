// Random boxes: what came out.
#pragma once

#include <vector>

#include "client/net/protocol/lobby_protocol.h"
#include "engine/net/hub_client.h"

class Gacha {
public:
    static void OnReciveGachaResult(engine::HubProxy& hub, const engine::HubMessage& push);

    static const std::vector<QivServerCommon::LobbyProtocol::SelectedItem>&
    GetGachaItemResult();  // last time
};
