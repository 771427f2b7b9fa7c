// All players with their scores.
#pragma once

#include "client/hud/nhud_base.h"

class NHUDTabBoard : public NHUDBase {
public:
    void OnMsgSCPlayerIn(int charIndex, int team);
    virtual void OnMsgSCRoundStartReadyInfo() = 0;
};
