// Who won the round, and whether the teams change sides.
#pragma once

#include "client/hud/nhud_base.h"

namespace engine {
class Label;
class RotationTween;
class Widget;
}  // namespace engine

class NHUDMatchInfo : public NHUDBase {
public:
    engine::Ref<engine::Label> SucceseLabel, FailedLabel, DrawLabel;
    engine::Ref<engine::Widget> BackGround, RuleChangeRoot;
    engine::Ref<engine::Widget> AttackIcon, DeffendIcon, AttackLabel, DeffendLabel;
    engine::Ref<engine::RotationTween> RotationTweener;
    engine::Ref<engine::SceneObject> StartSecondRoundText;
    HAS_FIELDS(NHUDMatchInfo)

    void OnInit() override { Hide(); }
    void OnRecRoundStartReady(int WinTeam, bool UseTeamChange);

private:
    engine::Coroutine Anima(int winTeam, bool UseTeamChange);
    engine::Coroutine ChangeSides(double begins);
    void Fade(const engine::Ref<engine::Widget>& widget, float alpha, float time);
    void PaintSides(float attackIsBlue);  // 0 to 1

    engine::CoroutineHandle AnimaCo;
};
