// The loading screen between the waiting room and a match. It shows a picture of the map and a tip, downloads
// what the match needs, and covers the map until the player first spawns there.
#pragma once

#include "client/core/ui/ui_label_ex.h"
#include "client/data/tables/match_tables.h"
#include "engine/ui/picture.h"
#include "engine/ui/tween.h"

class InGameLoadingScene : public engine::Component {
public:
    engine::Ref<UILabelEx> MapnameLabel, LoadingTipLabel;
    engine::Ref<engine::Label> LoadingProgressLabel;
    engine::Ref<engine::Picture> LoadingImageTexture;
    HAS_FIELDS(InGameLoadingScene)

    static bool IsShown();  // false as soon as the fade-out begins

    // Fades the loading screen out, shows the HUD, calls the handler and destroys this object.
    void RemoveLoadingUI(engine::Handler<> onFadedOut);

    // For a match that ends while it loads: stops loading. The picture stays until the next scene comes.
    void KeepOnlyPicture();

private:
    void OnCreated() override;
    void OnStart() override;
    void OnDownloadDoneThumbnail();
    void PreloadMap();
    engine::Coroutine WaitLoadingTexture(float tweenLength);
    void StartLoadingMatch();
    engine::Coroutine ShowProgress();
    void StartShowingProgress();
    engine::Coroutine WarmUpShaders();
    engine::Coroutine FadeOut(engine::Handler<> onFadedOut);
    void DestroyScreenAndNotify(const engine::Handler<>& onDestroyed);
    void HideMapNamePanel();
    void ShowHud() const;
    void StopTweens();
    void KeepUntilMapIsShown();
    float LongestTween() const;

    std::vector<engine::Ref<engine::Tween>> Tweens;  // fade the picture in; backwards, they fade it out
    engine::Ref<engine::SceneObject> UIRoot;
    const QivData::MapInfoTable::Info* loadMapInfo = nullptr;
    engine::CoroutineHandle _coUpdateLoadingPer;  // ShowProgress() while it runs
    bool _isFadingOut = false;
};
