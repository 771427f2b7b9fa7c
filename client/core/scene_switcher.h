// Changes between the scenes of the client. The maps of matches are loaded by
// `client/match/qiv_scene_manager.h`.
//
//     Define::QivClient()->SceneSwitcher()->SwitchScene(eSceneName::lobbyscene_new);
#pragma once

#include <memory>
#include <string>

#include "engine/scene/component.h"

namespace engine {
class SceneLoad;
}

enum class eSceneName : int {
    firstScene,
    patchScene,
    mobileloginscene_new,
    channelscene_new,
    lobbyscene_new,
    ingameloadingscene,
    endgamescene_new,
    serverCheckScene
};

struct SceneConfigInfo {
    const char* SceneName;
    bool IsAssetBundle;  // whether the scene has to be downloaded; otherwise it is part of the program

    static const SceneConfigInfo& Of(eSceneName scene);
};

class SceneSwitcher : public engine::Component {
public:
    // Loads a scene and changes to it. A later request replaces one that isn't finished. If the scene can't
    // be loaded, the login scene opens instead.
    void SwitchScene(eSceneName sceneName);
    // Keeps the current scene after the session has ended. Only the login and the server-check scene can open
    // then.
    void BlockSceneChanges();

    // The downloaded scene that was open before the current one.
    const std::string& PrevSceneName() const { return _prevSceneName; }

    HAS_FIELDS(SceneSwitcher)

private:
    void DownloadScene();
    void OnSceneBundleDownloaded();
    engine::Coroutine WaitForSceneLoadDone(std::shared_ptr<engine::SceneLoad> load, std::string scene);

    std::string _prevSceneName, _lastLoadScene;         // the previous and the current downloaded scene
    const SceneConfigInfo* _sceneConfigInfo = nullptr;  // the scene that was requested last
    bool _isBlocked = false;
    engine::CoroutineHandle _waitForSceneLoadDone;
};
