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
class GameMode;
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
    void SetGameInfo(int roundsToWin, int roundSeconds, int killsToWin);
    // Called when the player has joined a running match. Right afterwards, the server sends the time left.
    void OnLateJoin();
    void CountDown(float seconds);  // to the end of the round, or to the explosion of the bomb

private:
    void PauseClock();
    void SyncTimeLeft(int secondsLeft);
    void StartClock();
    void UpdateClock(const GameMode& mode);
    void ShowGoal(int roundsToWin, int killsToWin);
    void HighlightOwnScore();
    void ShowTeamScores(const GameMode& mode);
    void ShowDeathmatchScores(const DMGameMode& deathmatch);

    double GameEndTime = 0;  // when the round ends, on the real-time clock; only valid while the clock runs
    // The seconds on the clock while it doesn't run: the length of the next round, or the time left in a
    // round that is interrupted because the match waits for a player.
    float GoalTime = 0;
    bool GameStarted = false;  // whether the clock runs
};
