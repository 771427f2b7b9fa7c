// Loads the map of a match and starts the match there.
#pragma once

#include <memory>
#include <string>
#include <utility>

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
    void Stop();  // cancels loading
    static bool IsLoadingScreenShown();
    static void UnLoadInGameLoadingScene(engine::Handler<> callback);  // fades out the loading screen

    std::string curMapName;  // name of the scene, as in the resource table
    int curMapIndex = 0;
    eModeIndex curModeType = ModeIndex_None;
    engine::Ref<QivWorld> qivWorld;  // null until the map is loaded

private:
    void OnSceneBundleDownloaded();
    engine::Coroutine WaitForSceneLoadDone(std::shared_ptr<engine::SceneLoad> mapLoad) {
        return ShowMapAndStartMatch(std::move(mapLoad));
    }
    engine::Coroutine ShowMapAndStartMatch(std::shared_ptr<engine::SceneLoad> mapLoad);
    engine::Coroutine LoadHud();
    void StartMatch();
    static void DoAfterSceneLoad() { EnterMatch(); }
    static void EnterMatch();
    void EnterMatchOrLeave();
    static void LeaveMatchWithError();  // tells the player that the connection has failed

    int latestRequest = 0;  // number of the latest LoadMap(); downloads for earlier maps are ignored
    engine::CoroutineHandle waitForSceneLoadDone;  // loads the map and the HUD, then starts the match
};
