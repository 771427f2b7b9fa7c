// Where the client begins: region and language, the configuration, then on to the patch scene. The player
// comes back here when he changes the region.
#pragma once

#include "client/login/region_select_popup.h"
#include "engine/ui/label.h"

class FirstScene : public engine::Component {
public:
    engine::Ref<engine::SceneObject> _regionSelectPopupRoot;
    engine::Ref<engine::Label> _status;  // says what it waits for
    HAS_FIELDS(FirstScene)

private:
    void OnStart() override;
    void OnRegionPopupConfirm(eLocalizing toLanguage, const std::string& toRegion);
    engine::Coroutine SetUp();
    void OnFinishDownloadConfig(const std::string& configJson);
    void MoveToPatchScene();
    void AskForRegion();
    void OnRetryCountdown(int seconds, const std::string& missing);
    void ShowStatus(const char* inEnglish, const char* inPortuguese, int number = 0,
                    const std::string& name = "");

    static void SetupServiceManagerConfig(const std::string& json);  // throws if it is unusable
    static void SetContentsOnoff(const std::string& json);
    static void SetSlangFilterDataRange();

    engine::Owned<RegionSelectPopupUiImpl> _regionSelectPopup;
};
