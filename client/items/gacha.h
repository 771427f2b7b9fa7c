// Random boxes: what came out.
#pragma once

#include "engine/net/hub_client.h"

class Gacha {
public:
    static void OnReciveGachaResult(engine::HubProxy& hub, const engine::HubMessage& push);
};
