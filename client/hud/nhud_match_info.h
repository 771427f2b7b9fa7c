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
    // Shows who has won the round; winTeam is -1 for a draw. In spite of its name, the function is called
    // when a round has ended.
    void OnRecRoundStartReady(int winTeam, bool isSideChange) { ShowRoundResult(winTeam, isSideChange); }

private:
    void ShowRoundResult(int winTeam, bool isSideChange);
    const engine::Ref<engine::Label>& ResultLabel(int winTeam) const;
    void MakeInvisible();
    engine::Coroutine Anima(int winTeam, bool isSideChange) { return PlayResult(winTeam, isSideChange); }
    engine::Coroutine PlayResult(int winTeam, bool isSideChange);
    engine::Coroutine HoldAndFadeOut(double startTime, engine::Ref<engine::Label> result);
    engine::Coroutine ShowSideChangeAndFadeOut(double startTime, engine::Ref<engine::Label> result);
    engine::Coroutine BlendSideColours(double panelStartTime, float oldColours, float newColours);
    engine::Coroutine ShowSideChange(double panelStartTime);
    void ShowSidePanel(float sideColours);
    void Fade(const engine::Ref<engine::Widget>& widget, float alpha, float seconds);
    void SetSideColours(float blueAttackFraction);

    engine::CoroutineHandle AnimaCo;
};
