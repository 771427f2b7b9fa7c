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
    static std::string GetPlatformName();  // the folder of its bundles: "Android"
};

class AssetBundleManager {
public:
    struct State;

    static void SetManifest(std::shared_ptr<const engine::Manifest> manifest);
    static std::vector<std::string> GetAssetbundleDependencies(
        const std::string& abPath);  // also indirect ones

    // Opens the bundle, or only fetches it into the cache. Either answers in the end, with success or not.
    static void Open(const std::string& abName, const std::string& hash, int priority,
                     engine::Handler<bool> answer);
    static void Fetch(const std::string& abName, const std::string& hash, int priority,
                      engine::Handler<bool> answer);

    // Up to priority 100 a bundle is kept; ordinary content above that can be closed in one go.
    static bool AddAssetBundle(const std::string& key, int priority, std::shared_ptr<engine::Bundle> ab);
    static bool IsLoaded(const std::string& _abName);
    static std::shared_ptr<engine::Asset> GetAsset(const std::string& abName, const std::string& assetName);
    static int GetErrorKey();  // how many bundles could not be had, and have not come since

    // Only the streaming loader closes bundles.
    static bool Unload(const std::string& abName);
    static void UnloadByList(const std::vector<std::string>& execeptionList);
};

}  // namespace AssetBundles
