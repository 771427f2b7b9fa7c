// Shown before a round: that the match waits for other players, then the goal of the round and the countdown.
#pragma once

#include "client/hud/nhud_base.h"

namespace engine {
class Label;
class ScaleTween;
class Sprite;
class Widget;
}  // namespace engine

class NHUDRoundStart : public NHUDBase {
public:
    engine::Ref<engine::Widget> Filter, ModeGoalPanel;
    engine::Ref<engine::Sprite> ModeIcon;
    engine::Ref<engine::Label> ModeGoalDescription, CountDownText, WaitMessage;
    engine::Ref<engine::ScaleTween> CountDownScaleTween;
    HAS_FIELDS(NHUDRoundStart)

    // Whether the next round is the first one of the match, or the first after the teams have changed sides.
    // Only then, the goal is shown.
    bool IsFirstRoundByRule = true;

    void Hide() override;
    void OnInit() override;
    void AddPacketListner() override;
    void OnRoundStartReady(float waitTime);  // waitTime: seconds until the round starts
    void OnLateJoin();                       // the player has joined a running match

private:
    void OnMsgSCWaitOtherPlayer();
    void ShowWaitReason(int stringID);
    void EndCountdown();
    void ShowGoal();
    engine::Coroutine RoundStart(float secondsToStart) { return RunCountdown(secondsToStart); }
    engine::Coroutine RunCountdown(float secondsToStart);
    engine::Coroutine CountDownLastSeconds(double roundStart);

    engine::CoroutineHandle _coRoundStart;
};
