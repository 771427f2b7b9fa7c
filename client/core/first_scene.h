// The first scene of the client. It lets the player choose region and language, downloads the configuration,
// and goes on to the patch scene. The client returns to this scene when the player changes the region, or
// when the server has new content.
#pragma once

#include "client/login/region_select_popup.h"
#include "engine/ui/label.h"

class FirstScene : public engine::Component {
public:
    engine::Ref<engine::SceneObject> _regionSelectPopupRoot;
    engine::Ref<engine::Label> _status;  // what the scene is waiting for
    HAS_FIELDS(FirstScene)

private:
    void OnStart() override;
    void OnRegionPopupConfirm(eLocalizing toLanguage, const std::string& toRegion);
    engine::Coroutine SetUp();
    void StartDownloads(const std::string& configPath);
    void OnFinishDownloadConfig(const std::string& configJson);
    void MoveToPatchScene();
    void AskForRegion();
    void ShowConnecting();
    void ShowConnectingIfSlow();
    void OnRetryCountdown(int secondsLeft, const std::string& missingFile);
    void ShowStatus(const char* inEnglish, const char* inPortuguese, int secondsLeft = 0,
                    const std::string& detail = "");

    static void SetupServiceManagerConfig(const std::string& json);  // throws if the JSON is unusable
    static void SetContentsOnoff(const std::string& json);
    static void SetSlangFilterDataRange();

    engine::Owned<RegionSelectPopupUiImpl> _regionSelectPopup;
};
