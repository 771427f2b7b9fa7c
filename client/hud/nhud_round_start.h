// Counts down to the round.
#pragma once

#include "client/hud/nhud_base.h"

class NHUDRoundStart : public NHUDBase {
public:
    void OnRoundStartReady(float waitTime);
};
