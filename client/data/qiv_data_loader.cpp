#include "client/data/qiv_data_loader.h"

#include <algorithm>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/qiv_log.h"
#include "client/data/asset_bundle_manager.h"
#include "client/data/frame_budget.h"
#include "client/data/tables/game_data.h"
#include "client/data/texture_manager.h"
#include "client/match/qiv_scene_manager.h"
#include "client/world/effects/effect_manager.h"
#include "client/world/models/qiv_gv_model_factory.h"
#include "client/world/models/qiv_pv_model_factory.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/scene/world.h"

using AssetBundles::AssetBundleManager;
using QivData::GameData;

namespace {

constexpr int kKeptPriority = 100;     // bundles up to this priority stay open
constexpr int kContentPriority = 256;  // the streaming loader closes bundles from this priority on after use

// Returns the asset's row in the list of all assets, which names its bundle. Null if there is no such asset.
const QivData::ResourcesMap::Info* FindAssetRow(const std::string& assetName) {
    const auto* resources = GameData::getResourcesTable();
    return resources ? resources->GetData(assetName) : nullptr;
}

// Returns the row of any asset in a bundle. Null if there is no such bundle.
const QivData::ResourcesMap::Info* FindBundleRow(const std::string& bundleName) {
    const auto* resources = GameData::getResourcesTable();
    return resources ? resources->GetBundleData(bundleName) : nullptr;
}

// Returns the row of a bundle by its name, or by the name of an asset in it. Null if there is neither.
const QivData::ResourcesMap::Info* FindBundleRowOf(const std::string& name) {
    if (const auto* bundleRow = FindBundleRow(name)) return bundleRow;
    const auto* assetRow = FindAssetRow(name);
    return assetRow ? FindBundleRow(assetRow->BundleName()) : nullptr;
}

}  // namespace

// ---- requests ----

void QivDataLoader::LoadResourceBundle(const std::string& assetName, engine::Handler<> onFinished,
                                       int priority) {
    LoadBundle(assetName, std::move(onFinished), /*isScene=*/false, priority);
}

// Opens the bundle that holds a scene. The bundle stays open.
void QivDataLoader::LoadSceneBundle(const std::string& assetName, engine::Handler<> onFinished) {
    const auto* assetRow = FindAssetRow(assetName);
    const std::string& bundleName = assetRow ? assetRow->BundleName() : assetName;
    LoadBundle(bundleName, std::move(onFinished), /*isScene=*/true, kKeptPriority);
}

// Opens a bundle and all bundles that it depends on. `onFinished` is also called if that fails, because the
// caller waits for it.
void QivDataLoader::LoadBundle(const std::string& bundleOrAssetName, engine::Handler<> onFinished,
                               bool isScene, int priority) {
    const auto* bundleRow = FindBundleRowOf(bundleOrAssetName);
    if (!bundleRow) {
        QivLog::LogError("not found asset : " + bundleOrAssetName);
        return onFinished();
    }
    const std::string& bundle = bundleRow->BundleName();
    // Comes before IsLoaded(), because an open bundle can still wait for its dependencies.
    if (AssetLoadInfo* const pendingLoad = FindLoadInfo(bundle))
        return pendingLoad->AddRequest(std::move(onFinished), priority);
    if (AssetBundleManager::IsLoaded(bundle)) return onFinished();
    AssetLoadInfo& load = QueueLoad(*bundleRow, isScene, priority);
    load.AddRequest(std::move(onFinished), priority);
    LoadResourceBundleByDependencies(load);
}

// Queues the loading of a bundle, in front of all others.
QivDataLoader::AssetLoadInfo& QivDataLoader::QueueLoad(const QivData::ResourcesMap::Info& bundleRow,
                                                       bool isScene, int priority) {
    AssetLoadInfo& load = CreateLoadInfo(bundleRow, isScene, priority);
    _waitingList.push_front(&load);
    return load;
}

// Creates the state of a load. The bundle must not be loading already: its old state would be deleted,
// although the queue still points to it.
QivDataLoader::AssetLoadInfo& QivDataLoader::CreateLoadInfo(const QivData::ResourcesMap::Info& bundleRow,
                                                            bool isScene, int priority) {
    auto& load = _infos[bundleRow.BundleName()];
    load = std::make_unique<AssetLoadInfo>();
    load->bundle = bundleRow.BundleName();
    load->hash = bundleRow.BundleHash();
    load->isScene = isScene;
    load->priority = priority;
    return *load;
}

// Returns the load of a bundle that is queued or running, or null.
QivDataLoader::AssetLoadInfo* QivDataLoader::FindLoadInfo(const std::string& bundle) const {
    const auto found = _infos.find(bundle);
    return found == _infos.end() ? nullptr : found->second.get();
}

// Queues all bundles that the requested one depends on, directly or not. Each load waits for those that it
// depends on itself.
void QivDataLoader::LoadResourceBundleByDependencies(AssetLoadInfo& requested) {
    const auto newDependencies = QueueDependencies(requested);
    WaitForDependencies(requested);
    for (AssetLoadInfo* dependency : newDependencies) WaitForDependencies(*dependency);
}

// Queues the dependencies of a bundle that are neither open nor loading, and returns them. All dependencies
// get lower priorities than the bundle, because bundles of high priority are closed first.
std::vector<QivDataLoader::AssetLoadInfo*> QivDataLoader::QueueDependencies(const AssetLoadInfo& requested) {
    std::vector<AssetLoadInfo*> newLoads;
    int priority = requested.priority;
    for (const std::string& name : AssetBundleManager::GetAssetbundleDependencies(requested.bundle)) {
        --priority;
        if (AssetLoadInfo* const pendingLoad = FindLoadInfo(name))
            pendingLoad->priority = priority;
        else if (const auto* row = FindBundleRow(name); row && !AssetBundleManager::IsLoaded(name))
            newLoads.push_back(&QueueLoad(*row, /*isScene=*/false, priority));
    }
    return newLoads;
}

// Lets a load wait for the bundles that it depends on. Records an error for those that don't exist.
void QivDataLoader::WaitForDependencies(AssetLoadInfo& load) {
    for (const std::string& name : AssetBundleManager::GetAssetbundleDependencies(load.bundle)) {
        AssetLoadInfo* const dependency = FindLoadInfo(name);
        if (dependency && !dependency->isOpenedOrFailed) load.WaitFor(*dependency);
        const bool isMissing = !dependency && !AssetBundleManager::IsLoaded(name);
        if (isMissing) AssetBundleManager::AddLoadedAssetBundle(name, load.priority, nullptr);
    }
}

// ---- loading ----

void QivDataLoader::StartLoadCoroutine(int loaderCount) {
    _maxOpeningCount = std::max(_maxOpeningCount, loaderCount);
    engine::World::current->onFrameStart.Add({this, &QivDataLoader::OpenQueuedBundles});
}

// Called in each frame. Starts to open queued bundles until the frame's time is spent, or until
// `_maxOpeningCount` bundles are being opened.
void QivDataLoader::OpenQueuedBundles() {
    const FrameBudget budget;
    while (!_waitingList.empty() && _openingCount < _maxOpeningCount && !budget.IsSpent()) {
        AssetLoadInfo& load = *_waitingList.front();  // `_infos` owns it until it is complete
        _waitingList.pop_front();
        ++_openingCount;
        const auto onOpened = [this, &load](std::shared_ptr<engine::Bundle> bundle) {
            --_openingCount;
            OnBundleOpened(load, std::move(bundle));
        };
        AssetBundleManager::OpenBundle(load.bundle, load.hash, load.priority, {this, onOpened});
    }
}

// Called when a bundle has been opened; `bundle` is null if that has failed. Finishes the load if nothing
// else is missing, and also other loads that were only waiting for this bundle.
void QivDataLoader::OnBundleOpened(AssetLoadInfo& load, std::shared_ptr<engine::Bundle> bundle) {
    AssetBundleManager::AddLoadedAssetBundle(load.bundle, load.priority, std::move(bundle));
    load.isOpenedOrFailed = true;
    const auto dependants = std::move(load.dependants);
    for (AssetLoadInfo* dependant : dependants) --dependant->unopenedDependencies;
    FinishIfComplete(load);  // can delete `load`
    for (AssetLoadInfo* dependant : dependants) FinishIfComplete(*dependant);
}

// Calls the handlers of a load if nothing is missing any more, and deletes the load.
void QivDataLoader::FinishIfComplete(AssetLoadInfo& load) {
    const bool isComplete = load.isOpenedOrFailed && load.unopenedDependencies == 0;
    if (!isComplete) return;
    const auto finishedLoad = _infos.extract(load.bundle);  // `load` lives until the end of this function
    for (const auto& handler : load.onLoadDone) handler();
    OnLoaded(load);
}

// ---- assets ----

std::shared_ptr<engine::Asset> QivDataLoader::GetAsset(const std::string& assetName) const {
    if (const auto* assetRow = FindAssetRow(assetName))
        return GetAsset(assetRow->Name, assetRow->BundleName());
    QivLog::LogError("##### GetAsset. " + assetName + " resource info is invalid.");
    return nullptr;
}

std::shared_ptr<engine::Asset> QivDataLoader::GetAsset(const std::string& assetName,
                                                       const std::string& bundleName) const {
    return AssetBundleManager::GetAsset(bundleName, assetName);
}

bool QivDataLoader::IsLoaded(const std::string& assetName) const {
    const auto* assetRow = FindAssetRow(assetName);
    return assetRow && AssetBundleManager::IsLoaded(assetRow->BundleName());
}

// ---- closing ----

// Closes a bundle after use. Bundles with sounds stay open until UnLoadAllAssets() is called.
void QivDataLoader::UnLoadAsset(const AssetLoadInfo& load) {
    const std::string& bundle = load.bundle;
    const bool hasSounds = bundle.find("sound") != bundle.npos;
    if (!hasSounds) {
        AssetBundleManager::Unload(bundle);
        return;
    }
    const bool isListed = std::ranges::find(_soundUnloadList, bundle) != _soundUnloadList.end();
    if (!isListed) _soundUnloadList.push_back(bundle);
}

// Closes the bundles that aren't needed any more when a map has been entered: the map's own bundle, and all
// others that UnloadByList() closes, except for sounds.
void QivDataLoader::UnLoadGameMapAssets() {
    const auto client = Define::QivClient();
    const auto* mapRow = client ? FindAssetRow(client->QivSceneManager().curMapName) : nullptr;
    if (mapRow) AssetBundleManager::Unload(mapRow->BundleName());
    AssetBundleManager::UnloadByList(_soundUnloadList);
}

void QivDataLoader::UnLoadAllAssets() {
    AssetBundleManager::UnloadByList({});
    _soundUnloadList.clear();
    DisposeAllData();
}

// Forgets the models, sounds, effects and textures that have been loaded from bundles.
void QivDataLoader::DisposeAllData() {
    Define::QivGVModelFactory().DisposePool();
    Define::QivPVModelFactory().DisposePool();
    Define::SoundMgr().DisposePool();
    Define::EffectManager().ReleasePool();
    Define::TextureMgr().DisposePool();
}

// ---- QivDownloadedDataLoader and QivStreamingDataLoader ----

void QivDownloadedDataLoader::PreLoadBundle() {
    constexpr int kParallelLoads = 50;
    if (const auto* resources = GameData::getResourcesTable())
        for (const auto& asset : resources->GetDataList()) LoadResourceBundle(asset.Name, {}, kKeptPriority);
    StartLoadCoroutine(kParallelLoads);
}

// Opens the bundles that every screen needs.
void QivStreamingDataLoader::PreLoadBundle() {
    constexpr int kParallelLoads = 10;
    StartLoadCoroutine(kParallelLoads);
    for (const char* asset : {"dynamicfonttype2", "dynamicfonttype1", "commonpopup", "textviewpopup"})
        LoadResourceBundle(asset, {}, kKeptPriority);
}

void QivStreamingDataLoader::OnLoaded(const AssetLoadInfo& load) {
    const bool isOrdinaryContent = !load.isScene && load.priority >= kContentPriority;
    if (isOrdinaryContent) UnLoadAsset(load);
}
