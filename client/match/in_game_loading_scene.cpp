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
#include "engine/core/global_objects.h"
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

// The map's lighting is computed when the map has been loaded. After this time, the loading screen goes away
// even if the lighting isn't finished. Slow phones then show the map without its full light for a while.
constexpr double kMaxLightBakingSeconds = 2;
constexpr int kFirstTip = 48, kLastTip = 73;  // numbers of the texts with tips

struct CurrentLoadingScene {
    Ref<InGameLoadingScene> scene;
};

bool IsBakingMapLight() { return Window::instance && Window::instance->IsBakingLight(); }

}  // namespace

bool InGameLoadingScene::IsShown() {
    const auto& scene = GlobalObjects::Get<CurrentLoadingScene>().scene;
    return scene && !scene->_isFadingOut;
}

// Shows the map's name and a tip. The map's picture is invisible until it is downloaded. If the map isn't in
// the map table, nothing is shown, and OnStart() makes the player leave the match.
void InGameLoadingScene::OnCreated() {
    GlobalObjects::Get<CurrentLoadingScene>().scene = this;
    LoadingImageTexture->alpha = 0;
    const int mapIndex = GameRoom::currentRoomInfo().MapID();
    const auto* mapTable = GameData::getMapInfoTable();
    loadMapInfo = mapTable ? mapTable->GetItem(mapIndex) : nullptr;
    if (!loadMapInfo) return QivLog::LogError("map data is null : " + std::to_string(mapIndex));
    if (MapnameLabel) MapnameLabel->SetStringID(loadMapInfo->NameStringID);
    if (LoadingTipLabel) LoadingTipLabel->SetStringID(Random::Instance().NextInt(kFirstTip, kLastTip + 1));
    StopTweens();
    KeepUntilMapIsShown();
}

// The picture fades in when it has been downloaded, so its tweens have to wait.
void InGameLoadingScene::StopTweens() {
    Tweens = LoadingImageTexture->Owner().FindAllInDescendants<Tween>();
    for (const auto& tween : Tweens) tween->SetEnabled(false);
}

// The map's scene replaces that of the loading screen, but the picture has to cover the map until the match
// begins.
void InGameLoadingScene::KeepUntilMapIsShown() {
    UIRoot = LoadingImageTexture->Owner().Parent();  // the panel with the picture
    KeepAcrossScenes(UIRoot);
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

// Compiles shaders while the player waits. Otherwise the match would stutter at the first shadow, shot and
// explosion.
Coroutine InGameLoadingScene::WarmUpShaders() {
    co_await NextFrame();  // the first frame draws the picture, which shouldn't be late
    while (Window::instance && Window::instance->WarmUpShaders()) co_await EndOfFrame();
}

float InGameLoadingScene::LongestTween() const {
    float longest = 0;
    for (const auto& tween : Tweens) longest = std::max(longest, tween->duration);
    return longest;
}

// Loads the map's scene early, because its navigation mesh takes a while to build.
void InGameLoadingScene::PreloadMap() {
    const auto* resourceTable = GameData::getResourcesTable();
    const auto* mapResource = resourceTable ? resourceTable->GetData(loadMapInfo->MapData) : nullptr;
    if (mapResource) FindAsset<Scene>(mapResource->LocalData);
}

// The map's picture has been downloaded: fades it in, and starts to load the match when it is fully visible.
void InGameLoadingScene::OnDownloadDoneThumbnail() {
    Define::QivDataLoader()->LoadSceneBundle(loadMapInfo->MapData, {this, &InGameLoadingScene::PreloadMap});
    LoadingImageTexture->texture = Define::TextureMgr().GetTexture(ToLower(loadMapInfo->LoadingImageName));
    for (const auto& tween : Tweens) {
        tween->SetEnabled(true);
        tween->Restart();
    }
    if (Tweens.empty()) LoadingImageTexture->alpha = 1;
    RunCoroutine(WaitLoadingTexture(LongestTween()));
}

// Starts to load the match when the map's picture has faded in.
Coroutine InGameLoadingScene::WaitLoadingTexture(float tweenLength) {
    co_await Seconds(tweenLength);
    StartLoadingMatch();
}

namespace {

// Stores which characters, weapons and costumes the players bring along, and applies the mode's rules: some
// weapons aren't allowed, others are added.
void StorePlayersEquipment(GameMode& mode) {
    const auto& equipmentOfAll = GameRoom::GetUEDList();
    GameMode::SetPlayerEquipData(equipmentOfAll);
    mode.UpdateModeItem(equipmentOfAll);
}

}  // namespace

// Creates the match's game mode, and starts to download what the mode, the players and the map need.
void InGameLoadingScene::StartLoadingMatch() {
    const auto& room = GameRoom::currentRoomInfo();
    const auto modeIndex = static_cast<eModeIndex>(room.Mode());
    GameMode* const mode = GameModeAdapter::Instance().CreateMode(modeIndex);
    if (!mode) {
        QivLog::LogError("unknown game mode: " + std::to_string(modeIndex));
        return Define::QivClient()->LeaveMatch(text_id::kConnectionFailed);
    }
    AssetBundles::AssetBundleManager::ClearErrors();  // earlier errors must not end this match
    mode->RegisterPacketMessages();
    StorePlayersEquipment(*mode);          // IngameLoader downloads it
    mode->DownloadResource(*loadMapInfo);  // only what this mode needs in addition, like the bomb
    IngameLoader::Instance().StartLoading(modeIndex, *loadMapInfo);
    StartShowingProgress();
}

void InGameLoadingScene::StartShowingProgress() {
    if (!_coUpdateLoadingPer.IsRunning()) _coUpdateLoadingPer = RunCoroutine(ShowProgress());
}

// Lets the dots after "Loading" appear one by one.
Coroutine InGameLoadingScene::ShowProgress() {
    constexpr std::size_t kMaxDots = 4;
    constexpr double kSecondsPerDot = 0.2;
    if (!LoadingProgressLabel) co_return;
    const std::string text = UILabelEx::GetString(text_id::kLoading);
    const std::string textWithoutDots = text.substr(0, text.find_last_not_of('.') + 1);
    for (std::size_t dotCount = 1; dotCount <= kMaxDots; ++dotCount) {
        LoadingProgressLabel->text = textWithoutDots + std::string(dotCount, '.');
        co_await Seconds(kSecondsPerDot);
    }
    LoadingProgressLabel->text = text;
}

void InGameLoadingScene::KeepOnlyPicture() {
    if (UIRoot) UIRoot->SetParent(&World::current->Scene());
    DestroyNow(this);
}

void InGameLoadingScene::RemoveLoadingUI(Handler<> onFadedOut) {
    _isFadingOut = true;
    RunCoroutine(FadeOut(std::move(onFadedOut)));
}

namespace {

// Fades the picture out: plays the animations backwards that have faded it in.
void PlayBackwards(const std::vector<Ref<Tween>>& fadeInAnimations) {
    for (const auto& animation : fadeInAnimations) animation->Play(/*forward=*/false);
}

}  // namespace

// Waits until the map's light is calculated, but not for ever.
static Coroutine WaitForMapLight() {
    const double startTime = World::current->clock.realTime;
    while (IsBakingMapLight() && World::current->clock.realTime - startTime < kMaxLightBakingSeconds)
        co_await EndOfFrame();
}

// Removes the loading screen: waits for the map's light, hides the texts, fades out the picture, and shows
// the HUD.
Coroutine InGameLoadingScene::FadeOut(Handler<> onFadedOut) {
    co_await WaitForMapLight();
    for (const auto& animation : Tweens) animation->SetEnabled(true);
    HideMapNamePanel();
    co_await EndOfFrame();
    PlayBackwards(Tweens);
    co_await Seconds(LongestTween());
    ShowHud();
    DestroyScreenAndNotify(onFadedOut);
}

void InGameLoadingScene::DestroyScreenAndNotify(const Handler<>& onDestroyed) {
    Destroy(UIRoot);
    onDestroyed();
    // This component can belong to UIRoot itself, or to another object of the scene.
    const bool belongsToOtherObject = UIRoot != &Owner();
    if (belongsToOtherObject) Destroy(&Owner());
}

void InGameLoadingScene::ShowHud() const {
    constexpr bool kIsVisible = true;
    constexpr float kNoFade = 0;
    if (auto* mode = Define::QivClient()->GetGameMode()) mode->SetGameHudRootAlpha(kIsVisible, kNoFade);
}

void InGameLoadingScene::HideMapNamePanel() {
    const auto mapNameBox = MapnameLabel ? MapnameLabel->Owner().Parent() : nullptr;
    const auto panel = mapNameBox ? mapNameBox->Parent() : nullptr;
    if (panel && panel != UIRoot) panel->SetActive(false);
}
