#include "client/data/asset_bundle_manager.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "client/core/define.h"
#include "client/core/qiv_log.h"
#include "client/login/service_manager.h"
#include "engine/application/application.h"
#include "engine/assets/bundle_cache.h"
#include "engine/assets/manifest.h"
#include "engine/core/process_state.h"
#include "engine/net/http.h"

namespace AssetBundles {

namespace {

using Bundles = std::unordered_map<std::string, std::shared_ptr<engine::Bundle>>;
constexpr int kMaxKeptPriority = 100;  // priority up to which a bundle is kept
constexpr int kMaxTries = 4;

void FetchFromHost(const std::string& bundle, const std::string& hash, int priority,
                   engine::BundleCache::Answer answer);

// Names come from a downloaded table: they must stay below the host's address.
bool IsBelowHost(const std::string& name) {
    return !name.empty() && name.front() != '/' && name.find("..") == name.npos &&
           name.find_first_of("\\:?#%") == name.npos;
}

}  // namespace

struct AssetBundleManager::State : engine::Object {
    engine::BundleCache cache{engine::Application::Instance().dataFolder / "bundles", &FetchFromHost};
    std::shared_ptr<const engine::Manifest> manifest;
    Bundles keepingAssetBundles, loadedAssetBundles;
    std::unordered_set<std::string> downloadErrorList;
    std::unordered_set<std::string> unansweredBundles;  // the host could not be asked for them
    std::unordered_map<std::string, int> failedTries;

    engine::Bundle* Find(const std::string& name) const {
        for (const Bundles* set : {&keepingAssetBundles, &loadedAssetBundles})
            if (const auto found = set->find(name); found != set->end()) return found->second.get();
        return nullptr;
    }
};

namespace {

AssetBundleManager::State& ManagerState() { return engine::ProcessState::Of<AssetBundleManager::State>(); }

void FetchFromHost(const std::string& bundle, const std::string& hash, int priority,
                   engine::BundleCache::Answer answer) {
    const std::string url = ServiceManager::Instance().serverURL.AssetURL + bundle + "?version=" + hash;
    const auto fetched = [bundle, answer = std::move(answer)](const engine::HttpResponse& file) {
        if (file.IsFile() || file.IsNotFound())
            ManagerState().unansweredBundles.erase(bundle);
        else
            ManagerState().unansweredBundles.insert(bundle);
        using Fetched = engine::BundleCache::Fetched;
        answer(file.Ok() ? std::optional(Fetched(file.body, file.isValid)) : std::nullopt);
    };
    engine::Http::Get({.url = url, .priority = priority, .validate = &engine::Bundle::IsIntact},
                      {&ManagerState(), fetched});
}

}  // namespace

std::string Utility::GetPlatformName() { return "Android"; }

void AssetBundleManager::SetManifest(std::shared_ptr<const engine::Manifest> manifest) {
    ManagerState().manifest = std::move(manifest);
}

std::vector<std::string> AssetBundleManager::GetAssetbundleDependencies(const std::string& abPath) {
    const auto& manifest = ManagerState().manifest;
    return manifest ? manifest->Dependencies(abPath) : std::vector<std::string>();
}

void AssetBundleManager::Fetch(const std::string& abName, const std::string& hash, int priority,
                               engine::Handler<bool> answer) {
    if (!IsBelowHost(abName)) return answer(false);
    ManagerState().cache.Prefetch(abName, hash, priority, std::move(answer));
}

void AssetBundleManager::Open(const std::string& abName, const std::string& hash, int priority,
                              engine::Handler<std::shared_ptr<engine::Bundle>> answer) {
    if (!IsBelowHost(abName)) return answer(nullptr);
    ManagerState().cache.Open(abName, hash, priority, std::move(answer));
}

bool AssetBundleManager::AddLoadedAssetBundle(const std::string& key, int priority,
                                              std::shared_ptr<engine::Bundle> ab) {
    if (!ab) {
        QivLog::LogError("no such bundle : " + key);
        ManagerState().downloadErrorList.insert(key);
        return false;
    }
    ManagerState().downloadErrorList.erase(key);
    auto& set =
        priority > kMaxKeptPriority ? ManagerState().loadedAssetBundles : ManagerState().keepingAssetBundles;
    return set.emplace(key, std::move(ab)).second;
}

bool AssetBundleManager::IsLoaded(const std::string& _abName) {
    return ManagerState().Find(_abName) != nullptr;
}

std::shared_ptr<engine::Asset> AssetBundleManager::GetAsset(const std::string& abName,
                                                            const std::string& assetName) {
    const engine::Bundle* bundle = ManagerState().Find(abName);
    return bundle ? bundle->Find(assetName) : nullptr;
}

int AssetBundleManager::GetErrorKey() { return static_cast<int>(ManagerState().downloadErrorList.size()); }
void AssetBundleManager::ClearErrors() { ManagerState().downloadErrorList.clear(); }

bool AssetBundleManager::HasHostAnswered(const std::string& abName) {
    return !ManagerState().unansweredBundles.contains(abName);
}

bool AssetBundleManager::ShouldRetry(const std::string& abName) {
    if (!HasHostAnswered(abName) || ++ManagerState().failedTries[abName] < kMaxTries) return true;
    QivLog::LogError("the host doesn't have the bundle " + abName);
    return false;
}

bool AssetBundleManager::ShouldRetryErrors() {
    return std::ranges::count_if(ManagerState().downloadErrorList, &ShouldRetry) > 0;  // asks for each
}

bool AssetBundleManager::Unload(const std::string& abName) {
    if (::Define::DataLoaderType() != eDataLoaderType::Streaming) return false;
    return ManagerState().loadedAssetBundles.erase(abName) ||
           ManagerState().keepingAssetBundles.erase(abName);
}

void AssetBundleManager::UnloadByList(const std::vector<std::string>& execeptionList) {
    std::vector<std::string> names;
    for (const auto& [name, bundle] : ManagerState().loadedAssetBundles)
        if (std::ranges::find(execeptionList, name) == execeptionList.end()) names.push_back(name);
    for (const auto& name : names) Unload(name);
}

}  // namespace AssetBundles
