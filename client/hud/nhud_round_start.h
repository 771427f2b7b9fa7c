// Before a round: waits for the others, says what is to be done, and counts down.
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

    bool IsFirstRoundByRule = true;  // on this side: the goal is told before it

    void Hide() override;
    void OnInit() override;
    void AddPacketListner() override;
    void OnRoundStartReady(float waitTime);
    void OnLateJoin();  // in a match that runs

private:
    void OnMsgSCWaitOtherPlayer();
    void ShowWaitReason(int text);
    void OnRoundStart();
    void ShowGoal();
    engine::Coroutine RoundStart(float waitTime);

    engine::CoroutineHandle _coRoundStart;
};
