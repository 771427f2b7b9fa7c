// Loads the map of a match and enters it.
#pragma once

#include <memory>
#include <string>

#include "client/net/protocol/mode_index.h"
#include "engine/core/coroutine.h"
#include "engine/core/signal.h"

class QivWorld;
namespace engine {
class SceneLoad;
}

class QivSceneManager : public engine::Object {
public:
    void LoadMap(eModeIndex _modeType, int _mapIndex);
    void Stop();                                                       // the map no longer comes
    static bool IsLoadingScreenShown();                                // by the loading screen
    static void UnLoadInGameLoadingScene(engine::Handler<> callback);  // the loading screen goes

    std::string curMapName;  // the scene's, as bundles name it
    int curMapIndex = 0;
    eModeIndex curModeType = ModeIndex_None;
    engine::Ref<QivWorld> qivWorld;  // none until the map is there

private:
    void OnSceneBundleDownloaded();
    engine::Coroutine WaitForSceneLoadDone(std::shared_ptr<engine::SceneLoad> load);
    void DoAfterSceneLoad();
    static void LeaveMatchWithError();  // out of the match, with a word about it

    int loadCount = 0;  // so far: who has waited for an earlier map is late
    engine::CoroutineHandle waitForSceneLoadDone;
};
