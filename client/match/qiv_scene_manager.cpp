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

constexpr const char* kHud = "ingamehud";
constexpr double kLongest = 20;  // seconds for a map to show its world

}  // namespace

void QivSceneManager::LoadMap(eModeIndex _modeType, int _mapIndex) {
    const auto* maps = GameData::getMapInfoTable();
    const auto* map = maps ? maps->GetItem(_mapIndex) : nullptr;
    if (!map) {
        QivLog::LogError("StartDownLoadMapData MapTable Error Index - " + std::to_string(_mapIndex));
        return LeaveMatchWithError();
    }
    curModeType = _modeType;
    curMapIndex = _mapIndex;
    curMapName = map->MapData;
    qivWorld = nullptr;
    const auto arrived = [this, load = ++loadCount] {
        if (load == loadCount) OnSceneBundleDownloaded();
    };
    Define::QivDataLoader()->LoadSceneBundle(curMapName, {this, arrived});
}

void QivSceneManager::Stop() {
    ++loadCount;
    waitForSceneLoadDone.Stop();
}

void QivSceneManager::LeaveMatchWithError() { Define::QivClient()->LeaveMatch(text_id::kConnectionFailed); }

void QivSceneManager::OnSceneBundleDownloaded() {
    const auto* assets = GameData::getResourcesTable();
    const auto* record = assets ? assets->GetData(curMapName) : nullptr;
    const auto load = record ? SceneLoad::Begin(record->LocalData) : nullptr;
    if (!load) {
        QivLog::LogError("[QivSceneManager::OnSceneBundleDownloaded] Scene data is null. scene name : " +
                         curMapName);
        return LeaveMatchWithError();
    }
    waitForSceneLoadDone.Stop();
    waitForSceneLoadDone = Define::QivClient()->RunCoroutine(WaitForSceneLoadDone(load));
}

Coroutine QivSceneManager::WaitForSceneLoadDone(std::shared_ptr<SceneLoad> load) {
    while (load->Progress() < 0.9f) co_await NextFrame();
    while (Window::instance && Window::instance->WarmUpShaders())
        co_await EndOfFrame();  // before anything of it is drawn
    load->Activate();
    const double start = World::current->clock.realTime;
    while (!QivWorld::instance() && World::current->clock.realTime - start < kLongest) co_await EndOfFrame();
    qivWorld = QivWorld::instance();

    auto& loader = *Define::QivDataLoader();
    const auto isDoneLoadIngameHud = std::make_shared<bool>(false);  // the answer may outlive this coroutine
    loader.LoadResourceBundle(kHud, {this, [isDoneLoadIngameHud] { *isDoneLoadIngameHud = true; }}, 256);
    while (!*isDoneLoadIngameHud) co_await NextFrame();
    if (const auto hud = loader.GetAsset<Template>(kHud)) hud->Copy();
    if (!qivWorld || !MatchEvents::Instance().hud) {
        QivLog::LogError("the map has no " + std::string(qivWorld ? "HUD" : "world") + " : " + curMapName);
        LeaveMatchWithError();
        co_return;
    }
    MatchEvents::Instance().shown(false);  // the match shows it later
    loader.StopLoadCoroutine();
    try {
        DoAfterSceneLoad();
    } catch (...) {  // or he would wait behind the loading picture for ever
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
