// Between the waiting room and the map: the map's picture, a tip, and all that has to be fetched. It stays
// over the map until the player first appears there.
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

    static bool IsShown();  // until it begins to fade out

    // Fades it out and shows the HUD; then the handler runs, and this is gone.
    void RemoveLoadingUI(engine::Handler<> callback);

    // The match has ended before: only its picture stays, as long as this scene does.
    void KeepOnlyPicture();

private:
    void OnCreated() override;
    void OnStart() override;
    void OnDownloadDoneThumbnail();
    void PreloadMap();
    engine::Coroutine WaitLoadingTexture(float tweenLength);
    engine::Coroutine ShowProgress();
    engine::Coroutine WarmUpShaders();
    engine::Coroutine FadeOut(engine::Handler<> callback);
    float LongestTween() const;

    std::vector<engine::Ref<engine::Tween>> Tweens;  // of the picture
    engine::Ref<engine::SceneObject> UIRoot;
    const QivData::MapInfoTable::Info* loadMapInfo = nullptr;
    engine::CoroutineHandle _coUpdateLoadingPer;
    bool _isFadingOut = false;
};
