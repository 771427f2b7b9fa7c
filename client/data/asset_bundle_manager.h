// Downloads, opens and closes asset bundles, and knows which other bundles each one needs.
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
    static std::string GetPlatformName();  // the name of the manifest's file on the server
};

class AssetBundleManager {
public:
    struct State;

    static void SetManifest(std::shared_ptr<const engine::Manifest> manifest);
    // Returns all bundles that have to be open for this one, including the dependencies of its dependencies.
    static std::vector<std::string> GetAssetbundleDependencies(const std::string& bundleName);

    // Downloads a bundle into the cache, if the cache doesn't have it yet. The hash is the bundle's version;
    // older versions are deleted. The handler always runs, perhaps immediately, and is told whether the
    // bundle is there.
    static void PrefetchBundle(const std::string& bundleName, const std::string& hash, int priority,
                               engine::Handler<bool> onFinished);
    // Opens a bundle, and downloads it first if necessary. The handler gets null if that isn't possible.
    static void OpenBundle(const std::string& bundleName, const std::string& hash, int priority,
                           engine::Handler<std::shared_ptr<engine::Bundle>> onFinished);

    // Adds a bundle that OpenBundle has opened, so that its assets can be found. Null marks the bundle as
    // failed. Bundles with a priority up to 100 stay open until they are closed by name; UnloadByList closes
    // the others.
    static bool AddLoadedAssetBundle(const std::string& bundleName, int priority,
                                     std::shared_ptr<engine::Bundle> openedBundle);
    static bool IsLoaded(const std::string& bundleName);
    static std::shared_ptr<engine::Asset> GetAsset(const std::string& bundleName,
                                                   const std::string& assetName);

    // Returns the number of bundles that have failed since the last ClearErrors() and haven't been opened
    // since.
    static int GetErrorKey();
    static void ClearErrors();

    // Whether the server has answered the last request for the bundle. "Not found" is an answer, too.
    static bool HasServerAnswered(const std::string& bundleName);

    // Call one of these after each failed try, before asking whether to try again.
    static void CountFailedTry(const std::string& bundleName);
    static void CountFailedTries();  // counts one for each bundle that couldn't be opened

    // Whether another try makes sense: always while the server can't be reached, but only a few times if the
    // server doesn't have the bundle.
    static bool ShouldRetry(const std::string& bundleName);
    static bool ShouldRetryErrors();  // whether it makes sense for any bundle that couldn't be opened

    // Closes bundles. Does nothing unless the game streams its bundles (eDataLoaderType::Streaming).
    static bool Unload(const std::string& bundleName);
    static void UnloadByList(const std::vector<std::string>& neededBundles);  // all but these
};

}  // namespace AssetBundles
