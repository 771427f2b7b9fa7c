// Scores, time and goal of the match.
#pragma once

#include "client/hud/nhud_base.h"

namespace engine {
class Label;
class ProgressBar;
}  // namespace engine

class NHUDScoreBoard : public NHUDBase {
public:
    engine::Ref<engine::Label> MyScore, EnemyScore, _gameTimeText, _goalText;
    HAS_FIELDS(NHUDScoreBoard)

    void AddPacketListner() override;
    void OnUpdate() override;
    void SetGameInfo(int goalRoundWin, int goalTime, int goalKill);
    void OnMsgSCRoundStart() { GameStarted = true; }

private:
    double GameEndTime = 0;  // on the real-time clock
    float GoalTime = 0;
    bool GameStarted = false;
};
