// The chat's connection while the player is in the lobby.
#pragma once

#include "engine/net/hub_client.h"

struct LobbyChatHub {
    static void Connect();
    static void FUNC_SYNC_SERVER_BROADCAST(engine::HubProxy& hub, const engine::HubMessage& push);
};
