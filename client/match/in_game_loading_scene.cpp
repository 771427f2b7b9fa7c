#include "client/match/in_game_loading_scene.h"

#include <algorithm>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/qiv_log.h"
#include "client/core/ui/popup_manager.h"
#include "client/data/asset_bundle_manager.h"
#include "client/data/qiv_data_loader.h"
#include "client/data/tables/game_data.h"
#include "client/data/text_ids.h"
#include "client/data/texture_manager.h"
#include "client/lobby/rooms/game_room.h"
#include "client/match/game_mode.h"
#include "client/match/game_mode_adapter.h"
#include "client/match/ingame_loader.h"
#include "engine/assets/scene.h"
#include "engine/core/process_state.h"
#include "engine/core/random.h"
#include "engine/core/text.h"
#include "engine/render/window.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;
using QivData::GameData;

FIELDS(InGameLoadingScene, void, MapnameLabel, LoadingTipLabel, LoadingProgressLabel, LoadingImageTexture)
REGISTER_COMPONENT(InGameLoadingScene)

namespace {

constexpr double kLongestLight = 2;  // seconds that a map may take to be lit, on a slow phone

struct Latest {
    Ref<InGameLoadingScene> scene;
};

}  // namespace

bool InGameLoadingScene::IsShown() {
    const auto& scene = ProcessState::Of<Latest>().scene;
    return scene && !scene->_isFadingOut;
}

void InGameLoadingScene::OnCreated() {
    ProcessState::Of<Latest>().scene = this;
    LoadingImageTexture->alpha = 0;
    const int map = GameRoom::currentRoomInfo().MI;
    const auto* maps = GameData::getMapInfoTable();
    loadMapInfo = maps ? maps->GetItem(map) : nullptr;
    if (!loadMapInfo) return QivLog::LogError("map data is null : " + std::to_string(map));
    if (MapnameLabel) MapnameLabel->SetStringID(loadMapInfo->NameStringID);
    if (LoadingTipLabel) LoadingTipLabel->SetStringID(Random::Instance().NextInt(48, 74));
    Tweens = LoadingImageTexture->Owner().FindAllInDescendants<Tween>();
    for (const auto& tween : Tweens) tween->SetEnabled(false);
    UIRoot = LoadingImageTexture->Owner().Parent();
    KeepAcrossScenes(UIRoot);  // the map comes in place of this scene
    KeepAcrossScenes(&Owner());
}

void InGameLoadingScene::OnStart() {
    Define::QivClient()->UserSceneStays = QivClient::eLoading;
    if (!loadMapInfo) return Define::QivClient()->LeaveMatch(text_id::kConnectionFailed);
    Define::QivDataLoader()->UnLoadAllAssets();
    Define::TextureMgr().Download(loadMapInfo->LoadingImageName,
                                  {this, &InGameLoadingScene::OnDownloadDoneThumbnail});
    RunCoroutine(WarmUpShaders());
}

// Else the match would stand still for a moment with each first shadow, shot and explosion.
Coroutine InGameLoadingScene::WarmUpShaders() {
    co_await NextFrame();  // this one has the picture to draw
    while (Window::instance && Window::instance->WarmUpShaders()) co_await EndOfFrame();
}

float InGameLoadingScene::LongestTween() const {
    float longest = 0;
    for (const auto& tween : Tweens) longest = std::max(longest, tween->duration);
    return longest;
}

// The ground that bots walk on takes a while to grow, so it begins as soon as it can.
void InGameLoadingScene::PreloadMap() {
    const auto* assets = GameData::getResourcesTable();
    if (const auto* map = assets ? assets->GetData(loadMapInfo->MapData) : nullptr)
        FindAsset<Scene>(map->LocalData);
}

void InGameLoadingScene::OnDownloadDoneThumbnail() {
    Define::QivDataLoader()->LoadSceneBundle(loadMapInfo->MapData, {this, &InGameLoadingScene::PreloadMap});
    LoadingImageTexture->texture = Define::TextureMgr().GetTexture(ToLower(loadMapInfo->LoadingImageName));
    for (const auto& tween : Tweens) tween->SetEnabled(true), tween->Restart();
    if (Tweens.empty()) LoadingImageTexture->alpha = 1;
    RunCoroutine(WaitLoadingTexture(LongestTween()));
}

Coroutine InGameLoadingScene::WaitLoadingTexture(float tweenLength) {
    co_await Seconds(tweenLength);
    const auto kind = static_cast<eModeIndex>(GameRoom::currentRoomInfo().eMI);
    GameMode* const mode = GameModeAdapter::Instance().CreateMode(kind);
    if (!mode) {
        QivLog::LogError("no such match: " + std::to_string(kind));
        Define::QivClient()->LeaveMatch(text_id::kConnectionFailed);
        co_return;
    }
    AssetBundles::AssetBundleManager::ClearErrors();  // only what this match lacks keeps him out
    mode->RegisterPacketMessages();
    GameMode::SetPlayerEquipData(GameRoom::GetUEDList());
    mode->UpdateModeItem(GameRoom::GetUEDList());
    mode->DownloadResource(*loadMapInfo);
    IngameLoader::Instance().StartLoading(kind, *loadMapInfo);
    if (!_coUpdateLoadingPer.IsRunning()) _coUpdateLoadingPer = RunCoroutine(ShowProgress());
}

Coroutine InGameLoadingScene::ShowProgress() {
    if (!LoadingProgressLabel) co_return;
    const std::string text = UILabelEx::GetString(text_id::kLoading);  // with three dots of its own
    const std::string words = text.substr(0, text.find_last_not_of('.') + 1);
    for (std::size_t dots = 1; dots <= 4; ++dots) {
        LoadingProgressLabel->text = words + std::string(dots, '.');
        co_await Seconds(0.2);
    }
    LoadingProgressLabel->text = text;
}

void InGameLoadingScene::KeepOnlyPicture() {
    if (UIRoot) UIRoot->SetParent(&World::current->Scene());
    DestroyNow(this);
}

void InGameLoadingScene::RemoveLoadingUI(Handler<> callback) {
    _isFadingOut = true;
    RunCoroutine(FadeOut(std::move(callback)));
}

Coroutine InGameLoadingScene::FadeOut(Handler<> callback) {
    const double start = World::current->clock.realTime;
    while (Window::instance && Window::instance->IsBakingLight() &&
           World::current->clock.realTime - start < kLongestLight)
        co_await EndOfFrame();
    for (const auto& tween : Tweens) tween->SetEnabled(true);
    if (const auto label = MapnameLabel ? MapnameLabel->Owner().Parent() : nullptr)
        if (const auto panel = label->Parent(); panel && panel != UIRoot) panel->SetActive(false);
    co_await EndOfFrame();
    for (const auto& tween : Tweens) tween->Play(false);
    co_await Seconds(LongestTween());
    if (auto* mode = Define::QivClient()->GetGameMode()) mode->SetGameHudRootAlpha(true, 0);
    Destroy(UIRoot);
    callback();
    if (UIRoot != &Owner()) Destroy(&Owner());
}
