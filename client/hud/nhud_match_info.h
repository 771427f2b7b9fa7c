// Who won the round, and whether the teams change sides.
#pragma once

#include "client/hud/nhud_base.h"

class NHUDMatchInfo : public NHUDBase {
public:
    void OnRecRoundStartReady(int winTeam, bool UseTeamChange);
};
