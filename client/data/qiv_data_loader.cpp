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

constexpr int kKeptPriority = 100, kContentPriority = 256;

// By the name of an asset, none if there is no such.
const QivData::ResourcesMap::Info* RecordOf(const std::string& asset) {
    const auto* map = GameData::getResourcesTable();
    return map ? map->GetData(asset) : nullptr;
}

}  // namespace

// ---- requests ----

void QivDataLoader::LoadResourceBundle(const std::string& assetName, engine::Handler<> onloadFinished,
                                       int priority) {
    LoadBundle(assetName, std::move(onloadFinished), false, priority);
}

void QivDataLoader::LoadSceneBundle(const std::string& assetName, engine::Handler<> onloadFinished) {
    const auto* record = RecordOf(assetName);
    LoadBundle(record ? record->QivABData : assetName, std::move(onloadFinished), true, kKeptPriority);
}

void QivDataLoader::LoadBundle(const std::string& bundleName, engine::Handler<> onloadFinished, bool isScene,
                               int priority) {
    const auto* map = GameData::getResourcesTable();
    const auto* record = map ? map->GetBundleData(bundleName) : nullptr;
    if (!record) record = RecordOf(bundleName);
    if (!record) {
        QivLog::LogError("not found asset : " + bundleName);
        return onloadFinished();
    }
    const std::string& bundle = record->QivABData;
    const auto known = _infos.find(bundle);
    if (known != _infos.end()) {
        known->second->priority = priority;
        known->second->onLoadDone.push_back(std::move(onloadFinished));
        return;
    }
    if (AssetBundleManager::IsLoaded(bundle)) return onloadFinished();
    AssetLoadInfo& info = *CreateLoadInfo(bundle, isScene, priority);
    info.onLoadDone.push_back(std::move(onloadFinished));
    LoadResourceBundleByDependencies(info);
}

QivDataLoader::AssetLoadInfo* QivDataLoader::CreateLoadInfo(const std::string& bundle, bool isScene,
                                                            int priority) {
    const auto* record = GameData::getResourcesTable()->GetBundleData(bundle);
    if (!record) return nullptr;
    auto& info = _infos[bundle];
    info = std::make_unique<AssetLoadInfo>();
    info->bundle = bundle;
    info->hash = record->Manifest;
    info->isScene = isScene;
    info->priority = priority;
    _waitingList.push_front(info.get());
    return info.get();
}

// What is new among them has dependencies of its own, which this list names already: they only have to be
// linked.
void QivDataLoader::LoadResourceBundleByDependencies(AssetLoadInfo& requested) {
    std::vector<AssetLoadInfo*> fresh{&requested};
    for (std::size_t i = 0; i < fresh.size(); ++i) {
        AssetLoadInfo& info = *fresh[i];
        int priority = info.priority;
        for (const std::string& name : AssetBundleManager::GetAssetbundleDependencies(info.bundle)) {
            --priority;
            const auto known = _infos.find(name);
            AssetLoadInfo* dependency = known == _infos.end() ? nullptr : known->second.get();
            if (!dependency) {
                if (AssetBundleManager::IsLoaded(name)) continue;
                dependency = CreateLoadInfo(name, false, priority);
                if (!dependency) {
                    AssetBundleManager::AddLoadedAssetBundle(name, priority, nullptr);
                    continue;
                }
                fresh.push_back(dependency);
            } else if (i == 0) {
                dependency->priority = priority;
            }
            if (dependency->isOpenedOrFailed || dependency == &info) continue;
            dependency->dependants.push_back(&info);
            ++info.missing;
        }
    }
}

// ---- loading ----

void QivDataLoader::StartLoadCoroutine(int loaderCount) {
    _maxParallelLoads = std::max(_maxParallelLoads, loaderCount);
    engine::World::current->onInput.Add({this, &QivDataLoader::StartQueuedLoads});
}

void QivDataLoader::StartQueuedLoads() {
    for (FrameBudget budget;
         _activeLoads < _maxParallelLoads && !_waitingList.empty() && !budget.IsSpent();) {
        AssetLoadInfo& info = *_waitingList.front();
        _waitingList.pop_front();
        ++_activeLoads;
        const auto opened = [this, &info](std::shared_ptr<engine::Bundle> bundle) {
            --_activeLoads;
            OnBundleOpened(info, std::move(bundle));
        };
        AssetBundleManager::Open(info.bundle, info.hash, info.priority, {this, opened});
    }
}

void QivDataLoader::OnBundleOpened(AssetLoadInfo& info, std::shared_ptr<engine::Bundle> bundle) {
    AssetBundleManager::AddLoadedAssetBundle(info.bundle, info.priority, std::move(bundle));
    info.isOpenedOrFailed = true;
    const auto dependants = std::move(info.dependants);
    for (AssetLoadInfo* dependant : dependants) --dependant->missing;
    FinishIfComplete(info);  // it may be gone now; the others can't be before they are looked at
    for (AssetLoadInfo* dependant : dependants) FinishIfComplete(*dependant);
}

void QivDataLoader::FinishIfComplete(AssetLoadInfo& info) {
    if (!info.isOpenedOrFailed || info.missing > 0) return;
    const auto ended = _infos.extract(info.bundle);
    for (const auto& handler : info.onLoadDone) handler();
    OnLoaded(info);
}

// ---- assets ----

std::shared_ptr<engine::Asset> QivDataLoader::GetAsset(const std::string& assetName) const {
    if (const auto* record = RecordOf(assetName)) return GetAsset(record->Name, record->QivABData);
    QivLog::LogError("##### GetAsset. " + assetName + " resource info is invalid.");
    return nullptr;
}

std::shared_ptr<engine::Asset> QivDataLoader::GetAsset(const std::string& assetName,
                                                       const std::string& bundleName) const {
    return AssetBundleManager::GetAsset(bundleName, assetName);
}

bool QivDataLoader::IsLoaded(const std::string& _assetName) const {
    const auto* record = RecordOf(_assetName);
    return record && AssetBundleManager::IsLoaded(record->QivABData);
}

// ---- releasing ----

void QivDataLoader::UnLoadAsset(const AssetLoadInfo& _assetLoadInfo) {
    const std::string& name = _assetLoadInfo.bundle;
    if (name.find("sound") == name.npos)
        AssetBundleManager::Unload(name);
    else if (std::ranges::find(_soundUnloadList, name) == _soundUnloadList.end())
        _soundUnloadList.push_back(name);
}

void QivDataLoader::UnLoadGameMapAssets() {
    const auto client = Define::QivClient();
    if (const auto* map = client ? RecordOf(client->QivSceneManager().curMapName) : nullptr)
        AssetBundleManager::Unload(map->QivABData);
    AssetBundleManager::UnloadByList(_soundUnloadList);
}

void QivDataLoader::UnLoadAllAssets() {
    AssetBundleManager::UnloadByList({});
    _soundUnloadList.clear();
    DisposeAllData();
}

void QivDataLoader::DisposeAllData() {
    Define::QivGVModelFactory().DisposePool();
    Define::QivPVModelFactory().DisposePool();
    Define::SoundMgr().DisposePool();
    Define::EffectManager().ReleasePool();
    Define::TextureMgr().DisposePool();
}

// ---- the two kinds ----

void QivDownloadedDataLoader::PreLoadBundle() {
    if (const auto* map = GameData::getResourcesTable())
        for (const auto& record : map->GetDataList()) LoadResourceBundle(record.Name, {}, kKeptPriority);
    StartLoadCoroutine(50);
}

void QivStreamingDataLoader::PreLoadBundle() {
    StartLoadCoroutine(10);
    for (const char* asset : {"dynamicfonttype2", "dynamicfonttype1", "commonpopup", "textviewpopup"})
        LoadResourceBundle(asset, {}, kKeptPriority);
}

void QivStreamingDataLoader::OnLoaded(const AssetLoadInfo& info) {
    if (!info.isScene && info.priority >= kContentPriority) UnLoadAsset(info);
}
