// The scores at the top of the screen, with the time left, the goal of the match and the living players of
// each team.
#pragma once

#include <vector>

#include "client/hud/nhud_base.h"

namespace engine {
class Label;
class Sprite;
}  // namespace engine
class DMGameMode;
class UILabelEx;

class NHUDScoreBoard : public NHUDBase {
public:
    // The scores of the red and the blue team. In a deathmatch, the kills of the player and of the best
    // player.
    engine::Ref<engine::Label> MyScore, EnemyScore;
    engine::Ref<engine::Label> _gameTimeText, _goalValueText;
    engine::Ref<UILabelEx> _goalText;
    std::vector<engine::Ref<engine::Sprite>> LeftTeamUnit, RightTeamUnit;  // an icon for each player
    HAS_FIELDS(NHUDScoreBoard)

    void AddPacketListner() override;
    void OnUpdate() override;
    // Shows how many rounds or kills win the match, and how many seconds a round lasts.
    void SetGameInfo(int goalRoundWin, int goalTime, int goalKill);
    // The player has joined a running match. The server sends the time left right after that.
    void OnLateJoin();
    void CountDown(float seconds);  // to the end of the round, or to the explosion of the bomb

private:
    void OnWaitForOtherPlayer();
    void OnTimeUpdate(int secondsLeft);
    void ShowDeathmatchScores(const DMGameMode& deathmatch);

    double GameEndTime = 0;    // on the real-time clock, while GameStarted is set
    float GoalTime = 0;        // seconds of the next round, or those that are left while the match waits
    bool GameStarted = false;  // whether the clock runs
};
