#include "client/match/qiv_scene_manager.h"

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/qiv_log.h"
#include "client/core/ui/popup_manager.h"
#include "client/data/qiv_data_loader.h"
#include "client/data/tables/game_data.h"
#include "client/data/text_ids.h"
#include "client/login/options/game_option.h"
#include "client/match/in_game_loading_scene.h"
#include "client/match/match_events.h"
#include "client/world/map/qiv_world.h"
#include "engine/assets/scene_load.h"
#include "engine/assets/template.h"
#include "engine/render/window.h"
#include "engine/scene/world.h"

using namespace engine;
using QivData::GameData;

namespace {

constexpr const char* kHudName = "ingamehud";
constexpr int kHudLoadPriority = 256;
constexpr double kMaxWorldSeconds = 20;  // until a loaded map must have created its QivWorld

}  // namespace

// Downloads a map's scene. A later call or Stop() makes this one's answer invalid.
void QivSceneManager::LoadMap(eModeIndex mode, int mapIndex) {
    const auto* mapTable = GameData::getMapInfoTable();
    const auto* map = mapTable ? mapTable->GetItem(mapIndex) : nullptr;
    if (!map) {
        QivLog::LogError("StartDownLoadMapData MapTable Error Index - " + std::to_string(mapIndex));
        return LeaveMatchWithError();
    }
    curModeType = mode;
    curMapIndex = mapIndex;
    curMapName = map->MapData;
    qivWorld = nullptr;
    ++loadCount;
    const auto onDownloaded = [this, requestNumber = loadCount] {
        const bool isLatestRequest = requestNumber == loadCount;
        if (isLatestRequest) OnSceneBundleDownloaded();
    };
    Define::QivDataLoader()->LoadSceneBundle(curMapName, {this, onDownloaded});
}

void QivSceneManager::Stop() {
    ++loadCount;
    waitForSceneLoadDone.Stop();
}

void QivSceneManager::LeaveMatchWithError() { Define::QivClient()->LeaveMatch(text_id::kConnectionFailed); }

// Starts to load the map's scene from the downloaded bundle. Without it, the player leaves the match.
void QivSceneManager::OnSceneBundleDownloaded() {
    const auto* resourceTable = GameData::getResourcesTable();
    const auto* mapResource = resourceTable ? resourceTable->GetData(curMapName) : nullptr;
    const auto sceneLoad = mapResource ? SceneLoad::Begin(mapResource->LocalData) : nullptr;
    if (!sceneLoad) {
        QivLog::LogError("[QivSceneManager::OnSceneBundleDownloaded] Scene data is null. scene name : " +
                         curMapName);
        return LeaveMatchWithError();
    }
    waitForSceneLoadDone.Stop();
    waitForSceneLoadDone = Define::QivClient()->RunCoroutine(WaitForSceneLoadDone(sceneLoad));
}

// Shows the map as soon as it is loaded, then loads the HUD and starts the match. If the map's QivWorld or
// the HUD is missing, the player leaves the match with an error.
Coroutine QivSceneManager::WaitForSceneLoadDone(std::shared_ptr<SceneLoad> sceneLoad) {
    constexpr float kReadyToActivate = 0.9f;  // the rest of the progress is the activation itself
    while (sceneLoad->Progress() < kReadyToActivate) co_await NextFrame();
    // The map's shaders are compiled before the map is drawn, so that its first frames don't stutter.
    while (Window::instance && Window::instance->WarmUpShaders()) co_await EndOfFrame();
    sceneLoad->Activate();
    const double startTime = World::current->clock.realTime;
    while (!QivWorld::instance() && World::current->clock.realTime - startTime < kMaxWorldSeconds)
        co_await EndOfFrame();
    qivWorld = QivWorld::instance();

    auto& loader = *Define::QivDataLoader();
    const auto isHudLoaded = std::make_shared<bool>(false);  // shared, because the handler can outlive this
    loader.LoadResourceBundle(kHudName, {this, [isHudLoaded] { *isHudLoaded = true; }}, kHudLoadPriority);
    while (!*isHudLoaded) co_await NextFrame();
    if (const auto hud = loader.GetAsset<Template>(kHudName)) hud->Copy();
    if (!qivWorld || !MatchEvents::Instance().hud) {
        const std::string missingPart = qivWorld ? "HUD" : "world";
        QivLog::LogError("the map has no " + missingPart + " : " + curMapName);
        LeaveMatchWithError();
        co_return;
    }
    MatchEvents::Instance().hudActiveChanged(false);  // GameMode::EnterWorld shows the HUD
    loader.StopLoadCoroutine();
    try {
        DoAfterSceneLoad();
    } catch (...) {  // the player must not be left behind the loading screen
        ReportError(this);
        LeaveMatchWithError();
    }
}

void QivSceneManager::DoAfterSceneLoad() {
    const auto client = Define::QivClient();
    client->InitClient();
    client->IsStart = true;
    GameOption::Apply();
    client->OnEnterWorld();
    Define::QivDataLoader()->UnLoadGameMapAssets();
}

bool QivSceneManager::IsLoadingScreenShown() { return bool(World::current->Find<InGameLoadingScene>()); }

void QivSceneManager::UnLoadInGameLoadingScene(Handler<> callback) {
    if (const auto loading = World::current->Find<InGameLoadingScene>())
        loading->RemoveLoadingUI(std::move(callback));
}
