// The second scene of the game: shows the progress of the downloads, and then opens the login.
#pragma once

#include "engine/scene/component.h"

class UILabelEx;
namespace engine {
class ProgressBar;
}

class PatchScene : public engine::Component {
public:
    engine::Ref<UILabelEx> versionLabel, percentageLabel;
    engine::Ref<engine::ProgressBar> progressbar;
    HAS_FIELDS(PatchScene)

    void OnStart() override;

private:
    engine::Coroutine Initialize();
    engine::Coroutine LoadGameAndOpenLogin();
    engine::Coroutine OpenStartupBundles();
    engine::Coroutine TryToOpenStartupBundles(float progress);
    void RequestStartupBundles();
    static void UseLanguageAssets();
    void SetProgressValue(float progress);
    void OnRetryCountdown(int seconds, const std::string& missingFile);

    float value = 0;  // the progress, from 0 to 10
};
