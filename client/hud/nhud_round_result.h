// Who won the match; then it leads to the results.
#pragma once

#include "client/hud/nhud_base.h"

namespace engine {
class AlphaTween;
}

class NHUDRoundResult : public NHUDBase {
public:
    engine::Ref<engine::SceneObject> gameWin, gameLose, gameDraw;  // each with a tween player
    engine::Ref<engine::AlphaTween> endGameSceneBG;
    HAS_FIELDS(NHUDRoundResult)

    void OnInit() override { Hide(); }
    void AddPacketListner() override;
    void ExitWorld() override;
    void SetResult(int winTeam);  // -1 is a draw

private:
    void HideOtherElements();
    void ShowWinnerName(int team);
    void OnTweenFinished();
    engine::Coroutine _waitForChangeScene();

    engine::CoroutineHandle _leaving;
};
