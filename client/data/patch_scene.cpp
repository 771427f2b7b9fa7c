#include "client/data/patch_scene.h"

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/scene_switcher.h"
#include "client/core/ui/atlas_manager.h"
#include "client/core/ui/ui_label_ex.h"
#include "client/data/asset_bundle_manager.h"
#include "client/data/bundle_patcher.h"
#include "client/data/qiv_data_loader.h"
#include "client/login/options/game_option.h"
#include "client/login/platform/platform_dependency.h"
#include "client/login/service_manager.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"
#include "engine/ui/progress_bar.h"

using AssetBundles::AssetBundleManager;

FIELDS(PatchScene, void, versionLabel, percentageLabel, progressbar)
REGISTER_COMPONENT(PatchScene)

namespace {
constexpr int kLanguageAssetPriority = 100;  // UnloadByList() doesn't close bundles of this priority
constexpr float kFullProgress = 10, kProgressPerStep = 1;
constexpr int kServerDoesntAnswer = 110003;  // "The server doesn't answer. Next try in {0} s"
constexpr int kServerLacksFile = 110009;     // "The server lacks {1}. Next try in {0} s"
}  // namespace

// Shows the version, and downloads the data tables and agreements. Then opens the bundles that the game needs
// from the start, and the login scene.
void PatchScene::OnStart() {
    const auto& config = ServiceManager::Instance().platformConfig;
    if (versionLabel) versionLabel->text = "Ver : " + config.Version + "_" + config.BuildVersion;
    SetProgressValue(0);

    BundlePatcher* patcher = BundlePatcher::Instance();
    if (!patcher) return;  // the scene was opened on its own, to look at it
    patcher->onRetryCountdown.Add({this, &PatchScene::OnRetryCountdown});
    const auto onFinished = [this] { RunCoroutine(Initialize()); };
    patcher->StartBundlePreDownload(this, {this, onFinished}, {this, &PatchScene::SetProgressValue});
}

// Shows the progress, which goes from 0 to kFullProgress.
void PatchScene::SetProgressValue(float progress) {
    value = progress;
    if (percentageLabel) percentageLabel->text = engine::Format("{0:F2}%", progress * 10);
    if (progressbar) progressbar->value = progress / kFullProgress;
}

// Tells the player why the download waits, and how long. After the countdown the progress is shown again.
void PatchScene::OnRetryCountdown(int seconds, const std::string& missingFile) {
    if (seconds == 0) return SetProgressValue(value);
    const int textId = missingFile.empty() ? kServerDoesntAnswer : kServerLacksFile;
    if (percentageLabel)
        percentageLabel->text = engine::Format(UILabelEx::GetString(textId), seconds, missingFile);
}

// Loads what the login and the lobby need, after the data tables have been downloaded. Then opens the login.
// The manifest has to come before the bundles, and the bundles before all that is taken from them: atlases,
// sounds, and the assets of the player's language.
engine::Coroutine PatchScene::LoadGameAndOpenLogin() {
    WeaponButeManager::Initialize();                                    // reads the weapon table
    co_await BundlePatcher::Instance()->DownloadAssetBundleManifest();  // the bundles' dependencies
    SetProgressValue(value + kProgressPerStep);
    co_await OpenStartupBundles();
    if (auto* inAppShop = PlatformDependency::Elements::iap()) co_await inAppShop->Init();
    AtlasManager::AddDownloadedAtlases();
    Define::SoundMgr().PreloadUiSound();
    UseLanguageAssets();
    SetProgressValue(kFullProgress);
    Define::QivClient()->SceneSwitcher()->SwitchScene(eSceneName::mobileloginscene_new);
}

engine::Coroutine PatchScene::Initialize() { return LoadGameAndOpenLogin(); }

// Changes all screens to the player's language. OpenStartupBundles() must have loaded the language's assets.
void PatchScene::UseLanguageAssets() {
    auto& service = ServiceManager::Instance();
    service.localizing.UpdateLocalizing(service.localizingType());
}

// Starts to open the bundles that the loader needs from the start, and those of the player's language.
void PatchScene::RequestStartupBundles() {
    auto& loader = *Define::QivDataLoader();
    auto& service = ServiceManager::Instance();
    AssetBundleManager::ClearErrors();
    loader.PreLoadBundle();
    const auto missingAssets = service.localizing.UpdateLocalizing(service.localizingType());
    for (const auto& asset : missingAssets) loader.LoadResourceBundle(asset, {}, kLanguageAssetPriority);
}

// Requests the bundles, shows the progress, and waits until each bundle is open or has failed.
engine::Coroutine PatchScene::TryToOpenStartupBundles(float progress) {
    RequestStartupBundles();
    SetProgressValue(progress);
    while (Define::QivDataLoader()->IsDownloading()) co_await engine::EndOfFrame();
    AssetBundleManager::CountFailedTries();
}

// Opens the bundles that the game needs from the start. If some fail, tries again until they are open, or
// until the server has said often enough that it doesn't have them.
engine::Coroutine PatchScene::OpenStartupBundles() {
    const float progressWhileLoading = value + kProgressPerStep;
    co_await TryToOpenStartupBundles(progressWhileLoading);
    for (int failures = 1; AssetBundleManager::ShouldRetryErrors(); ++failures) {
        co_await BundlePatcher::Instance()->WaitBeforeRetry(failures, /*missingFile=*/"");
        co_await TryToOpenStartupBundles(progressWhileLoading);
    }
}
