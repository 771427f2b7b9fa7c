// Changes from one of the client's scenes to another. The maps of a match have a loader of their own.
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
    bool IsAssetBundle;  // otherwise it came with the program

    static const SceneConfigInfo& Of(eSceneName scene);
};

class SceneSwitcher : public engine::Component {
public:
    // The last request wins. A scene that can't be had leads to the login scene.
    void SwitchScene(eSceneName sceneName);
    void BlockSceneChanges();  // here, until the player goes to the login: he has no session any more

    const std::string& PrevSceneName() const { return _prevSceneName; }  // of the scenes from bundles

    HAS_FIELDS(SceneSwitcher)

private:
    void OnSceneBundleDownloaded();
    engine::Coroutine WaitForSceneLoadDone(std::shared_ptr<engine::SceneLoad> load, std::string scene);

    std::string _prevSceneName, _lastLoadScene;
    const SceneConfigInfo* _sceneConfigInfo = nullptr;  // what was asked for last
    bool _isBlocked = false;
    engine::CoroutineHandle _waitForSceneLoadDone;
};
