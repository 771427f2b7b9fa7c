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
constexpr int kNoAnswerYet = 110003, kMissingThere = 110009;  // with the seconds until the next try
}

void PatchScene::OnStart() {
    const auto& config = ServiceManager::Instance().platformConfig;
    if (versionLabel) versionLabel->text = "Ver : " + config.Version + "_" + config.BuildVersion;
    SetProgressValue(0);

    BundlePatcher* patcher = BundlePatcher::Instance();
    if (!patcher) return;  // somebody only looks at the scene
    patcher->onRetryCountdown.Add({this, &PatchScene::OnRetryCountdown});
    const auto next = [this] { RunCoroutine(Initialize()); };
    patcher->StartBundlePreDownload(this, {this, next}, {this, &PatchScene::SetProgressValue});
}

void PatchScene::SetProgressValue(float value) {
    this->value = value;
    if (percentageLabel) percentageLabel->text = engine::Format("{0:F2}%", value * 10);
    if (progressbar) progressbar->value = value / 10;
}

void PatchScene::OnRetryCountdown(int seconds, const std::string& missing) {
    if (seconds == 0) return SetProgressValue(value);
    const std::string text = UILabelEx::GetString(missing.empty() ? kNoAnswerYet : kMissingThere);
    if (percentageLabel) percentageLabel->text = engine::Format(text, seconds, missing);
}

engine::Coroutine PatchScene::Initialize() {
    WeaponButeManager::Initialize();
    co_await BundlePatcher::Instance()->DownloadAssetBundleManifest();
    SetProgressValue(value + 1);

    auto& loader = *Define::QivDataLoader();
    auto& service = ServiceManager::Instance();
    const float progress = value;
    for (int failures = 0;; co_await BundlePatcher::Instance()->WaitBeforeRetry(++failures, "")) {
        AssetBundleManager::ClearErrors();
        loader.PreLoadBundle();
        for (const auto& asset : service.localizing.UpdateLocalizing(service.localizingType()))
            loader.LoadResourceBundle(asset, {}, 100);
        SetProgressValue(progress + 1);
        while (loader.IsDownloading()) co_await engine::EndOfFrame();
        if (!AssetBundleManager::ShouldRetryErrors()) break;
    }

    if (auto* store = PlatformDependency::Elements::iap()) co_await store->Init();
    AtlasManager::AddDownloadedAtlases();
    Define::SoundMgr().PreloadUiSound();
    service.localizing.UpdateLocalizing(service.localizingType());
    SetProgressValue(10);
    Define::QivClient()->SceneSwitcher()->SwitchScene(eSceneName::mobileloginscene_new);
}
