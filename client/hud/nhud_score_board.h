// Scores, time and goal of the match.
#pragma once

#include "client/hud/nhud_base.h"

class NHUDScoreBoard : public NHUDBase {
public:
    void SetGameInfo(int goalRoundWin, int goalTime, int goalKill);
    void OnMsgSCRoundStart();
};
