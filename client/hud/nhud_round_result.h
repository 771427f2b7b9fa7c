// Shows at the end of a match who has won, and then changes to the scene with the results.
#pragma once

#include "client/hud/nhud_base.h"

namespace engine {
class AlphaTween;
}

class NHUDRoundResult : public NHUDBase {
public:
    engine::Ref<engine::SceneObject> gameWin, gameLose, gameDraw;  // banners, each with a TweenPlayer
    engine::Ref<engine::AlphaTween> endGameSceneBG;                // turns the screen black
    HAS_FIELDS(NHUDRoundResult)

    void OnInit() override { Hide(); }
    void AddPacketListner() override;
    void ExitWorld() override;
    void SetResult(int winningTeam);  // -1 for a draw

private:
    const engine::Ref<engine::SceneObject>& BannerFor(int winningTeam) const;
    void ShowResultBanner(int winningTeam);
    void PlayBanner(const engine::Ref<engine::SceneObject>& banner);
    void HideOtherElements();
    void ShowWinnerName(int team);
    void OnTweenFinished();
    engine::Coroutine _waitForChangeScene() { return FadeToResults(); }
    engine::Coroutine FadeToResults();

    engine::CoroutineHandle _sceneChange;  // leads to the scene with the results of the match
};
