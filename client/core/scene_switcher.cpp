#include "client/core/scene_switcher.h"

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/qiv_log.h"
#include "client/data/asset_bundle_manager.h"
#include "client/data/qiv_data_loader.h"
#include "client/data/tables/game_data.h"
#include "client/net/latency_listener.h"
#include "engine/assets/scene_load.h"
#include "engine/scene/class_info.h"

using namespace engine;

FIELDS(SceneSwitcher, void)
REGISTER_COMPONENT(SceneSwitcher)

// Returns the name of a scene, and whether it has to be downloaded. The list has the order of eSceneName.
const SceneConfigInfo& SceneConfigInfo::Of(eSceneName scene) {
    static constexpr SceneConfigInfo scenes[] = {
        {"firstScene", false},      {"patchScene", false},       {"mobileloginscene_new", true},
        {"channelscene_new", true}, {"lobbyscene_new", true},    {"ingameloadingscene", true},
        {"endgamescene_new", true}, {"serverCheckScene", false},
    };
    return scenes[static_cast<int>(scene)];
}

namespace {

constexpr eSceneName kLoginScene = eSceneName::mobileloginscene_new;

// Tells the client where the player is from now on, and measures the latency anew, because the next scene may
// use another server.
void NotifyClientOfScene(const char* sceneName) {
    const auto client = Define::QivClient();
    if (!client) return;
    client->SetUserSceneStays(sceneName);
    if (client->latencyListener) client->latencyListener->ResetLatencyListener();
}

// Starts to load a scene from its downloaded bundle. Returns null if no bundle contains the scene.
std::shared_ptr<SceneLoad> LoadFromBundle(const std::string& sceneName) {
    const auto* resources = QivData::GameData::getResourcesTable();
    const auto* sceneRow = resources ? resources->GetData(sceneName) : nullptr;
    if (!sceneRow) return nullptr;
    const std::string& pathInBundle = sceneRow->LocalData;
    return SceneLoad::Begin(pathInBundle);
}

}  // namespace

void SceneSwitcher::BlockSceneChanges() {
    _waitForSceneLoadDone.Stop();
    _sceneConfigInfo = nullptr;
    _isBlocked = true;
}

// Opens a scene: at once if it is part of the program, otherwise when its bundle has been downloaded. After
// BlockSceneChanges(), only a scene that needs no session can open, for example the login.
void SceneSwitcher::SwitchScene(eSceneName sceneName) {
    const bool needsSession = sceneName != kLoginScene && sceneName != eSceneName::serverCheckScene;
    if (_isBlocked && needsSession) return;
    _isBlocked = false;  // the player can start a new session from here
    _sceneConfigInfo = &SceneConfigInfo::Of(sceneName);
    NotifyClientOfScene(_sceneConfigInfo->SceneName);
    _waitForSceneLoadDone.Stop();  // the new request replaces one that isn't finished
    if (_sceneConfigInfo->IsAssetBundle)
        DownloadScene();
    else
        LoadScene(_sceneConfigInfo->SceneName);
}

// Downloads the bundle of the requested scene, and then opens the scene, unless another one has been
// requested meanwhile.
void SceneSwitcher::DownloadScene() {
    const auto onDownloaded = [this, requestedScene = _sceneConfigInfo] {
        const bool isLastRequest = requestedScene == _sceneConfigInfo;
        if (isLastRequest) OnSceneBundleDownloaded();
    };
    Define::QivDataLoader()->LoadSceneBundle(_sceneConfigInfo->SceneName, {this, onDownloaded});
}

// Starts to load the requested scene from its downloaded bundle. If that fails, the login scene opens
// instead.
void SceneSwitcher::OnSceneBundleDownloaded() {
    const std::string sceneName = _sceneConfigInfo->SceneName;
    if (const auto sceneLoad = LoadFromBundle(sceneName)) {
        _waitForSceneLoadDone.Stop();
        _waitForSceneLoadDone = RunCoroutine(WaitForSceneLoadDone(sceneLoad, sceneName));
        return;
    }
    QivLog::LogError("Scene data is null. scene name : " + sceneName);
    // If the login scene itself is missing, another attempt would fail again, and so on for ever.
    const bool isLoginScene = _sceneConfigInfo == &SceneConfigInfo::Of(kLoginScene);
    if (!isLoginScene) SwitchScene(kLoginScene);
}

// Activates the scene when it is loaded, and unloads the bundle of the previous one.
Coroutine SceneSwitcher::WaitForSceneLoadDone(std::shared_ptr<SceneLoad> load, std::string scene) {
    constexpr float kReadyToActivate = 0.9f;  // the progress stops here until Activate() is called
    while (load->Progress() < kReadyToActivate) co_await EndOfFrame();
    load->Activate();
    if (!_lastLoadScene.empty()) AssetBundles::AssetBundleManager::Unload(_lastLoadScene);
    _prevSceneName = _lastLoadScene;
    _lastLoadScene = scene;
}
