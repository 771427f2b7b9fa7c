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
// How long a loaded map may take to create its QivWorld, the object with the map's spawn points and cameras.
constexpr double kMaxMapActivationSeconds = 20;

// Compiles a part of the shaders that the loaded map needs. Returns false when all are done.
bool CompileNextMapShaders() { return Window::instance && Window::instance->WarmUpShaders(); }

// Creates the HUD's objects. If the HUD couldn't be loaded, StartMatch() reports the error.
void CreateHud() {
    if (const auto hudTemplate = Define::QivDataLoader()->GetAsset<Template>(kHudName)) hudTemplate->Copy();
}

void HideHud() { MatchEvents::Instance().hudActivationRequested(false); }

}  // namespace

// Downloads a map's scene and then loads it. If LoadMap() or Stop() is called before the download has ended,
// the downloaded scene is ignored.
void QivSceneManager::LoadMap(eModeIndex mode, int mapIndex) {
    const auto* mapTable = GameData::getMapInfoTable();
    const auto* map = mapTable ? mapTable->GetItem(mapIndex) : nullptr;
    if (!map) {
        QivLog::LogError("StartDownLoadMapData MapTable Error Index - " + std::to_string(mapIndex));
        return LeaveMatchWithError();
    }
    curModeType = mode;
    curMapIndex = mapIndex;
    curMapName = map->MapData;  // the name of the map's scene
    qivWorld = nullptr;         // the new map isn't loaded yet
    ++latestRequest;
    const auto onDownloaded = [this, requestNumber = latestRequest] {
        const bool isLatestRequest = requestNumber == latestRequest;
        if (isLatestRequest) OnSceneBundleDownloaded();
    };
    Define::QivDataLoader()->LoadSceneBundle(curMapName, {this, onDownloaded});
}

void QivSceneManager::Stop() {
    ++latestRequest;  // the result of a running download is ignored
    waitForSceneLoadDone.Stop();
}

void QivSceneManager::LeaveMatchWithError() { Define::QivClient()->LeaveMatch(text_id::kConnectionFailed); }

// Starts to load a map's scene. Returns null if the bundle doesn't contain it.
static std::shared_ptr<SceneLoad> BeginLoadingScene(const std::string& mapName) {
    const auto* resourceTable = GameData::getResourcesTable();
    const auto* map = resourceTable ? resourceTable->GetData(mapName) : nullptr;
    return map ? SceneLoad::Begin(/*scenePath=*/map->LocalData) : nullptr;
}

// Starts to load the map from the downloaded bundle. If that fails, the player leaves the match.
void QivSceneManager::OnSceneBundleDownloaded() {
    const auto sceneLoad = BeginLoadingScene(curMapName);
    if (!sceneLoad) {
        QivLog::LogError("[QivSceneManager::OnSceneBundleDownloaded] Scene data is null. scene name : " +
                         curMapName);
        return LeaveMatchWithError();
    }
    waitForSceneLoadDone.Stop();  // an earlier map may still be loading
    waitForSceneLoadDone = Define::QivClient()->RunCoroutine(WaitForSceneLoadDone(sceneLoad));
}

// Waits until the map has created its QivWorld, the object with the map's spawn points and cameras. If a
// faulty map has none, the wait ends after a time limit, and StartMatch() reports the error.
static Coroutine WaitForQivWorld() {
    const double startTime = World::current->clock.realTime;
    while (!QivWorld::instance() && World::current->clock.realTime - startTime < kMaxMapActivationSeconds)
        co_await EndOfFrame();
}

// Shows the map as soon as it is loaded, then loads the HUD and starts the match.
Coroutine QivSceneManager::ShowMapAndStartMatch(std::shared_ptr<SceneLoad> mapLoad) {
    constexpr float kReadyToActivate = 0.9f;  // the rest of the progress is the activation itself
    while (mapLoad->Progress() < kReadyToActivate) co_await NextFrame();
    while (CompileNextMapShaders()) co_await EndOfFrame();  // keeps the first frames from stuttering
    mapLoad->Activate();
    co_await WaitForQivWorld();
    qivWorld = QivWorld::instance();
    co_await LoadHud();
    CreateHud();
    StartMatch();
}

// Waits until the HUD is loaded, or until loading it has failed.
Coroutine QivSceneManager::LoadHud() {
    // Shared, because onFinished can be called after this coroutine was stopped and its variables are gone.
    const auto isFinished = std::make_shared<bool>(false);
    const auto onFinished = [isFinished] { *isFinished = true; };
    Define::QivDataLoader()->LoadResourceBundle(kHudName, {this, onFinished}, kHudLoadPriority);
    while (!*isFinished) co_await NextFrame();
}

// Starts the match, now that the map and the HUD should be there. If one is missing, or if something fails,
// the player leaves the match with an error.
void QivSceneManager::StartMatch() {
    const bool hasWorld = bool(qivWorld), hasHud = bool(MatchEvents::Instance().hud);
    if (!hasWorld || !hasHud) {
        const std::string missingPart = hasWorld ? "HUD" : "world";
        QivLog::LogError("the map has no " + missingPart + " : " + curMapName);
        return LeaveMatchWithError();
    }
    HideHud();                                     // until GameMode::EnterWorld()
    Define::QivDataLoader()->StopLoadCoroutine();  // no new downloads start
    EnterMatchOrLeave();
}

// Enters the match. If that fails, the player leaves the match, because otherwise the loading screen would
// stay for ever.
void QivSceneManager::EnterMatchOrLeave() {
    try {
        DoAfterSceneLoad();
    } catch (...) {
        ReportError(this);
        LeaveMatchWithError();
    }
}

// Enters the match, now that its map and HUD are loaded: prepares the input, applies the player's options and
// starts the game mode.
void QivSceneManager::EnterMatch() {
    const auto client = Define::QivClient();
    client->InitClient();
    client->IsStart = true;  // the match updates each frame from now on
    GameOption::Apply();
    client->OnEnterWorld();
    Define::QivDataLoader()->UnLoadGameMapAssets();
}

bool QivSceneManager::IsLoadingScreenShown() { return bool(World::current->Find<InGameLoadingScene>()); }

void QivSceneManager::UnLoadInGameLoadingScene(Handler<> callback) {
    if (const auto loading = World::current->Find<InGameLoadingScene>())
        loading->RemoveLoadingUI(std::move(callback));
}
