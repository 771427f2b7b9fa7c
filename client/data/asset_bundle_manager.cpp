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
#include "engine/core/global_objects.h"
#include "engine/net/http.h"

namespace AssetBundles {

namespace {

using BundlesByName = std::unordered_map<std::string, std::shared_ptr<engine::Bundle>>;
constexpr int kMaxKeptPriority = 100;  // UnloadByList() doesn't close bundles up to this priority
constexpr int kMaxTries = 4;           // for a bundle that the server doesn't have

void DownloadBundle(const std::string& bundle, const std::string& hash, int priority,
                    engine::BundleCache::FetchCallback onFetched);

// Tells whether a bundle's name is safe to append to the server's address. Names come from a downloaded
// table, and must not lead to another folder or server.
bool IsSafeName(const std::string& name) {
    return !name.empty() && name.front() != '/' && name.find("..") == name.npos &&
           name.find_first_of("\\:?#%") == name.npos;
}

}  // namespace

struct AssetBundleManager::State : engine::Object {
    engine::BundleCache cache{engine::Application::Instance().dataFolder / "bundles", &DownloadBundle};
    std::shared_ptr<const engine::Manifest> manifest;
    BundlesByName keepingAssetBundles;                  // open bundles that only Unload() closes
    BundlesByName loadedAssetBundles;                   // open bundles that UnloadByList() closes, too
    std::unordered_set<std::string> downloadErrorList;  // bundles that have failed
    // Bundles whose last request has brought neither a file nor a "not found" from the server.
    std::unordered_set<std::string> unreachableBundles;
    std::unordered_map<std::string, int> failedTries;  // by bundle; only tries that the server has answered

    // Returns an open bundle, or null.
    engine::Bundle* FindOpenBundle(const std::string& name) const {
        for (const BundlesByName* bundles : {&keepingAssetBundles, &loadedAssetBundles}) {
            const auto found = bundles->find(name);
            if (found != bundles->end()) return found->second.get();
        }
        return nullptr;
    }
};

namespace {

AssetBundleManager::State& BundleState() { return engine::GlobalObjects::Get<AssetBundleManager::State>(); }

// Records whether the server could be reached. ShouldRetry() only gives up on a bundle if the server has
// answered that it doesn't have the bundle.
void RecordReachability(const std::string& bundle, const engine::HttpResponse& response) {
    const bool hasServerAnswered = response.IsFile() || response.IsNotFound();
    if (hasServerAnswered)
        BundleState().unreachableBundles.erase(bundle);
    else
        BundleState().unreachableBundles.insert(bundle);
}

// Downloads one version of a bundle for the cache. `onFetched` receives null if that fails.
void DownloadBundle(const std::string& bundle, const std::string& hash, int priority,
                    engine::BundleCache::FetchCallback onFetched) {
    const std::string url = ServiceManager::Instance().serverURL.AssetURL + bundle + "?version=" + hash;
    const auto onResponse = [bundle, onFetched = std::move(onFetched)](const engine::HttpResponse& response) {
        RecordReachability(bundle, response);
        if (!response.Ok()) return onFetched(std::nullopt);
        onFetched(engine::BundleCache::FetchedFile(response.body, /*isVerified=*/response.isValid));
    };
    // The network thread checks the file for damage, because that is too slow for the main thread.
    engine::Http::Get({.url = url, .priority = priority, .validate = &engine::Bundle::IsIntact},
                      {&BundleState(), onResponse});
}

}  // namespace

std::string Utility::GetPlatformName() { return "Android"; }

void AssetBundleManager::SetManifest(std::shared_ptr<const engine::Manifest> manifest) {
    BundleState().manifest = std::move(manifest);
}

std::vector<std::string> AssetBundleManager::GetAssetbundleDependencies(const std::string& bundleName) {
    const auto& manifest = BundleState().manifest;
    return manifest ? manifest->AllDependencies(bundleName) : std::vector<std::string>();
}

void AssetBundleManager::PrefetchBundle(const std::string& bundleName, const std::string& hash, int priority,
                                        engine::Handler<bool> onFinished) {
    if (!IsSafeName(bundleName)) return onFinished(false);
    BundleState().cache.Prefetch(bundleName, hash, priority, std::move(onFinished));
}

void AssetBundleManager::OpenBundle(const std::string& bundleName, const std::string& hash, int priority,
                                    engine::Handler<std::shared_ptr<engine::Bundle>> onFinished) {
    if (!IsSafeName(bundleName)) return onFinished(nullptr);
    BundleState().cache.Open(bundleName, hash, priority, std::move(onFinished));
}

// Adds an open bundle, so that its assets can be found. If it couldn't be opened (null), adds it to the
// errors instead. Returns whether the bundle is open now and wasn't before.
bool AssetBundleManager::AddLoadedAssetBundle(const std::string& bundleName, int priority,
                                              std::shared_ptr<engine::Bundle> openedBundle) {
    if (!openedBundle) {
        QivLog::LogError("no such bundle : " + bundleName);
        BundleState().downloadErrorList.insert(bundleName);
        return false;
    }
    BundleState().downloadErrorList.erase(bundleName);
    const bool staysOpen = priority <= kMaxKeptPriority;  // UnloadByList() doesn't close the bundle
    auto& bundles = staysOpen ? BundleState().keepingAssetBundles : BundleState().loadedAssetBundles;
    return bundles.emplace(bundleName, std::move(openedBundle)).second;
}

bool AssetBundleManager::IsLoaded(const std::string& bundleName) {
    return BundleState().FindOpenBundle(bundleName) != nullptr;
}

std::shared_ptr<engine::Asset> AssetBundleManager::GetAsset(const std::string& bundleName,
                                                            const std::string& assetName) {
    const engine::Bundle* bundle = BundleState().FindOpenBundle(bundleName);
    return bundle ? bundle->Find(assetName) : nullptr;
}

int AssetBundleManager::GetErrorKey() { return static_cast<int>(BundleState().downloadErrorList.size()); }
void AssetBundleManager::ClearErrors() { BundleState().downloadErrorList.clear(); }

bool AssetBundleManager::HasServerAnswered(const std::string& bundleName) {
    return !BundleState().unreachableBundles.contains(bundleName);
}

// Counts a failed try, unless the server couldn't be reached.
void AssetBundleManager::CountFailedTry(const std::string& bundleName) {
    if (!HasServerAnswered(bundleName)) return;
    const int failedTries = ++BundleState().failedTries[bundleName];
    if (failedTries >= kMaxTries) QivLog::LogError("the host doesn't have the bundle " + bundleName);
}

void AssetBundleManager::CountFailedTries() {
    for (const std::string& bundleName : BundleState().downloadErrorList) CountFailedTry(bundleName);
}

bool AssetBundleManager::ShouldRetry(const std::string& bundleName) {
    return !HasServerAnswered(bundleName) || BundleState().failedTries[bundleName] < kMaxTries;
}

bool AssetBundleManager::ShouldRetryErrors() {
    return std::ranges::any_of(BundleState().downloadErrorList, &ShouldRetry);
}

// Closes a bundle and returns whether it was open. Does nothing if the game opens all bundles before the
// login (eDataLoaderType::Predownload).
bool AssetBundleManager::Unload(const std::string& bundleName) {
    if (::Define::DataLoaderType() != eDataLoaderType::Streaming) return false;
    return BundleState().loadedAssetBundles.erase(bundleName) ||
           BundleState().keepingAssetBundles.erase(bundleName);
}

// Closes all bundles except those in the list, and those with a priority up to kMaxKeptPriority.
void AssetBundleManager::UnloadByList(const std::vector<std::string>& neededBundles) {
    std::vector<std::string> unneededBundles;  // collected first, because Unload changes the map
    for (const auto& [name, bundle] : BundleState().loadedAssetBundles)
        if (std::ranges::find(neededBundles, name) == neededBundles.end()) unneededBundles.push_back(name);
    for (const auto& name : unneededBundles) Unload(name);
}

}  // namespace AssetBundles
