// Shows between two rounds who won, and whether attackers and defenders switch sides.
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
    // Shows who has won the round; winningTeam is -1 for a draw. In spite of its name, the function is called
    // when a round has ended.
    void OnRecRoundStartReady(int winningTeam, bool teamsSwitchSides) {
        ShowRoundResult(winningTeam, teamsSwitchSides);
    }

private:
    void ShowRoundResult(int winningTeam, bool teamsSwitchSides);
    const engine::Ref<engine::Label>& ResultLabel(int winningTeam) const;
    void MakeInvisible();
    engine::Coroutine Anima(int winningTeam, bool teamsSwitchSides) {
        return FadeRoundResultInAndOut(winningTeam, teamsSwitchSides);
    }
    engine::Coroutine FadeRoundResultInAndOut(int winningTeam, bool teamsSwitchSides);
    engine::Coroutine HoldAndFadeOut(double startTime, engine::Ref<engine::Label> result);
    engine::Coroutine ShowSideChangeAndFadeOut(double startTime, engine::Ref<engine::Label> result);
    engine::Coroutine BlendSideColours(double panelStartTime, float oldColours, float newColours);
    engine::Coroutine ShowSideChange(double panelStartTime);
    void ShowSidePanel(float sideColours);
    void Fade(const engine::Ref<engine::Widget>& widget, float alpha, float seconds);
    void SetSideColours(float blueAttackFraction);

    engine::CoroutineHandle AnimaCo;
};
