// The second scene of a run: shows how far the downloads are, then goes to the login.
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
    void SetProgressValue(float value);  // 0 to 10
    void OnRetryCountdown(int seconds, const std::string& missing);

    float value = 0;
};
