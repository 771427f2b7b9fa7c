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

const SceneConfigInfo& SceneConfigInfo::Of(eSceneName scene) {
    static constexpr SceneConfigInfo scenes[] = {
        {"firstScene", false},      {"patchScene", false},       {"mobileloginscene_new", true},
        {"channelscene_new", true}, {"lobbyscene_new", true},    {"ingameloadingscene", true},
        {"endgamescene_new", true}, {"serverCheckScene", false},
    };
    return scenes[static_cast<int>(scene)];
}

void SceneSwitcher::BlockSceneChanges() {
    _waitForSceneLoadDone.Stop();
    _sceneConfigInfo = nullptr;
    _isBlocked = true;
}

void SceneSwitcher::SwitchScene(eSceneName sceneName) {
    using enum eSceneName;
    if (_isBlocked && sceneName != mobileloginscene_new && sceneName != serverCheckScene) return;
    _isBlocked = false;
    _sceneConfigInfo = &SceneConfigInfo::Of(sceneName);
    if (const auto client = Define::QivClient()) {
        client->SetUserSceneStays(_sceneConfigInfo->SceneName);
        if (client->latencyListener) client->latencyListener->ResetLatencyListener();
    }
    _waitForSceneLoadDone.Stop();
    if (!_sceneConfigInfo->IsAssetBundle) {
        LoadScene(_sceneConfigInfo->SceneName);
        return;
    }
    const auto arrived = [this, asked = _sceneConfigInfo] {
        if (asked == _sceneConfigInfo) OnSceneBundleDownloaded();
    };
    Define::QivDataLoader()->LoadSceneBundle(_sceneConfigInfo->SceneName, {this, arrived});
}

void SceneSwitcher::OnSceneBundleDownloaded() {
    const std::string name = _sceneConfigInfo->SceneName;
    const auto* map = QivData::GameData::getResourcesTable();
    const auto* record = map ? map->GetData(name) : nullptr;
    const auto load = record ? SceneLoad::Begin(record->LocalData) : nullptr;
    if (load) {
        _waitForSceneLoadDone.Stop();
        _waitForSceneLoadDone = RunCoroutine(WaitForSceneLoadDone(load, name));
        return;
    }
    QivLog::LogError("Scene data is null. scene name : " + name);
    if (_sceneConfigInfo != &SceneConfigInfo::Of(eSceneName::mobileloginscene_new))
        SwitchScene(eSceneName::mobileloginscene_new);
}

Coroutine SceneSwitcher::WaitForSceneLoadDone(std::shared_ptr<SceneLoad> load, std::string scene) {
    while (load->Progress() < 0.9f) co_await EndOfFrame();
    load->Activate();
    if (!_lastLoadScene.empty()) AssetBundles::AssetBundleManager::Unload(_lastLoadScene);
    _prevSceneName = std::exchange(_lastLoadScene, scene);
}
