// All open bundles, and the manifest that tells which need which others.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "engine/assets/asset.h"
#include "engine/core/signal.h"

namespace engine {
class Bundle;
class Manifest;
}  // namespace engine

namespace AssetBundles {

struct Utility {
    static std::string GetPlatformName();  // the folder of its bundles
};

class AssetBundleManager {
public:
    struct State;

    static void SetManifest(std::shared_ptr<const engine::Manifest> manifest);
    // Also indirect ones.
    static std::vector<std::string> GetAssetbundleDependencies(const std::string& abPath);

    // Fetches one version of a bundle into the cache, where it takes the place of older ones; or opens it
    // from there. Both answer in the end, perhaps inside the call: false or none when it can't be had.
    static void Fetch(const std::string& abName, const std::string& hash, int priority,
                      engine::Handler<bool> answer);
    static void Open(const std::string& abName, const std::string& hash, int priority,
                     engine::Handler<std::shared_ptr<engine::Bundle>> answer);

    // Takes over what Open answered. Up to priority 100 a bundle is kept; ordinary content above that can be
    // closed in one go.
    static bool AddLoadedAssetBundle(const std::string& key, int priority,
                                     std::shared_ptr<engine::Bundle> ab);
    static bool IsLoaded(const std::string& _abName);
    static std::shared_ptr<engine::Asset> GetAsset(const std::string& abName, const std::string& assetName);

    // How many bundles could not be had since errors were last cleared, and have not come yet.
    static int GetErrorKey();
    static void ClearErrors();

    // After a failure: whether a bundle may still come. One that the map names but the host lacks doesn't,
    // however often it is asked for; as long as the host can't be reached, any may.
    static bool HasHostAnswered(const std::string& abName);  // the host has answered, with the bundle or not
    static bool ShouldRetry(const std::string& abName);
    static bool ShouldRetryErrors();

    // Only the streaming loader closes bundles.
    static bool Unload(const std::string& abName);
    static void UnloadByList(const std::vector<std::string>& execeptionList);
};

}  // namespace AssetBundles
