// Packages that pay their rewards over time.
#pragma once

#include "engine/net/hub_client.h"

class EventPackageShop {
public:
    static void FUNC_SYNC_PACKAGE_REWARD(engine::HubProxy& hub, const engine::HubMessage& push);
};
