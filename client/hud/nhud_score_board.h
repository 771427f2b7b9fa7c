// Scores, time and goal of the match, and who of each team lives.
#pragma once

#include <vector>

#include "client/hud/nhud_base.h"

namespace engine {
class Label;
class Sprite;
}  // namespace engine
class UILabelEx;

class NHUDScoreBoard : public NHUDBase {
public:
    engine::Ref<engine::Label> MyScore,
        EnemyScore;  // of the red and the blue team; alone, his and the leader's
    engine::Ref<engine::Label> _gameTimeText, _goalValueText;
    engine::Ref<UILabelEx> _goalText;
    std::vector<engine::Ref<engine::Sprite>> LeftTeamUnit, RightTeamUnit;  // one a player
    HAS_FIELDS(NHUDScoreBoard)

    void AddPacketListner() override;
    void OnUpdate() override;
    void SetGameInfo(int goalRoundWin, int goalTime, int goalKill);
    void OnLateJoin();              // in a match that runs; the time left is told next
    void CountDown(float seconds);  // to what decides the round now

private:
    double GameEndTime = 0;  // on the real-time clock
    float GoalTime = 0;
    bool GameStarted = false;
};
