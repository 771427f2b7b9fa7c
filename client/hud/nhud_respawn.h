// Who shot the player, and when it is back.
#pragma once

#include "client/hud/nhud_base.h"

class NHUDRespawn : public NHUDBase {
public:
    void RespawnStart(const std::string& enemyName, int weaponIndex);
};
