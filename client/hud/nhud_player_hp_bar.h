// The bars above the heads of one's own team.
#pragma once

#include <vector>

#include "client/hud/nhud_base.h"

class NHUDPlayerHpBar : public NHUDBase {
public:
    void OnPlayersIn(const std::vector<std::string>& ukeys);
};
