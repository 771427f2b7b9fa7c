// Shows between two rounds who won, and whether attackers and defenders change sides.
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
    void OnRecRoundStartReady(int winTeam, bool isSideChange);  // winTeam is -1 for a draw

private:
    engine::Coroutine Anima(int winTeam, bool isSideChange);
    engine::Coroutine ChangeSides(double startTime);
    void Fade(const engine::Ref<engine::Widget>& widget, float alpha, float seconds);
    // Colours the icons of attack and defence. At 0 the red team attacks, at 1 the blue team.
    void SetSideColours(float blueAttacks);

    engine::CoroutineHandle AnimaCo;
};
