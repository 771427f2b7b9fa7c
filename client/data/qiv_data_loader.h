// Opens the asset bundles that the game needs, and finds assets in them.
//
//     Define::QivDataLoader()->LoadResourceBundle("mailpage", {this, &Lobby::OnMailPage}, 256);
//     // In OnMailPage():
//     Define::QivDataLoader()->GetAsset<engine::Template>("mailpage")
//
// A bundle is opened together with all bundles that it depends on. The latest request comes first. The
// handler of a request always runs once: immediately if the bundle is open already, and also if the bundle
// can't be opened (GetAsset returns null then).
#pragma once

#include <deque>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "engine/assets/asset.h"
#include "engine/core/signal.h"

namespace engine {
class Bundle;
}
namespace QivData::ResourcesMap {
struct Info;
}

class QivDataLoader : public engine::Object {
public:
    // `assetName` is the name of an asset or of a bundle. The streaming loader closes bundles with a priority
    // of 256 or more after use. Those with a priority up to 100 always stay open.
    void LoadResourceBundle(const std::string& assetName, engine::Handler<> onFinished, int priority);
    void LoadSceneBundle(const std::string& assetName, engine::Handler<> onFinished);
    void LoadBundle(const std::string& bundleOrAssetName, engine::Handler<> onFinished, bool isScene,
                    int priority);

    // Return null if the asset's bundle isn't open.
    std::shared_ptr<engine::Asset> GetAsset(const std::string& assetName) const;
    std::shared_ptr<engine::Asset> GetAsset(const std::string& assetName,
                                            const std::string& bundleName) const;
    template <std::derived_from<engine::Asset> T>
    std::shared_ptr<T> GetAsset(const std::string& assetName) const {
        return std::dynamic_pointer_cast<T>(GetAsset(assetName));
    }
    bool IsLoaded(const std::string& assetName) const;
    bool IsDownloading() const { return !_infos.empty(); }

    // Lets at least `loaderCount` bundles load in parallel. Without this call, nothing loads.
    void StartLoadCoroutine(int loaderCount);
    void StopLoadCoroutine() { _maxOpeningCount = 0; }  // running loads go on, but no new ones start

    virtual void PreLoadBundle() = 0;  // called at the end of the patch scene

    void UnLoadGameMapAssets();  // called after a map has been entered
    void UnLoadAllAssets();      // called between login, lobby and match
    void DisposeAllData();

protected:
    // The loading of a bundle. It is complete when the bundle and all bundles that it depends on have been
    // opened or have failed.
    struct AssetLoadInfo {
        std::string bundle, hash;
        bool isScene;
        int priority;
        std::vector<engine::Handler<>> onLoadDone;

        bool isOpenedOrFailed = false;           // about the bundle itself, without its dependencies
        std::size_t unopenedDependencies = 0;    // how many dependencies are neither opened nor failed
        std::vector<AssetLoadInfo*> dependants;  // loads that wait for this one; they always end later

        // Adds a request for this bundle.
        void AddRequest(engine::Handler<> onFinished, int newPriority) {
            onLoadDone.push_back(std::move(onFinished));
            priority = newPriority;  // the latest request counts
        }
        void WaitFor(AssetLoadInfo& dependency) {
            dependency.dependants.push_back(this);
            ++unopenedDependencies;
        }
    };

    virtual void OnLoaded(const AssetLoadInfo& /*load*/) {}  // called after the load's handlers
    void UnLoadAsset(const AssetLoadInfo& load);

private:
    AssetLoadInfo& QueueLoad(const QivData::ResourcesMap::Info& bundleRow, bool isScene, int priority);
    AssetLoadInfo& CreateLoadInfo(const QivData::ResourcesMap::Info& bundleRow, bool isScene, int priority);
    AssetLoadInfo* FindLoadInfo(const std::string& bundle) const;
    void LoadResourceBundleByDependencies(AssetLoadInfo& requested);
    std::vector<AssetLoadInfo*> QueueDependencies(const AssetLoadInfo& requested);
    void WaitForDependencies(AssetLoadInfo& load);
    void OpenQueuedBundles();
    void OnBundleOpened(AssetLoadInfo& load, std::shared_ptr<engine::Bundle> bundle);
    void FinishIfComplete(AssetLoadInfo& load);

    std::unordered_map<std::string, std::unique_ptr<AssetLoadInfo>> _infos;  // incomplete loads, by bundle
    std::deque<AssetLoadInfo*> _waitingList;      // loads that haven't started; the first one starts next
    std::vector<std::string> _soundUnloadList;    // sound bundles that aren't needed, but stay open for now
    int _maxOpeningCount = 0, _openingCount = 0;  // limit and number of bundles that are being opened now
};

// Opens all bundles in the patch scene and keeps them open.
class QivDownloadedDataLoader : public QivDataLoader {
public:
    void PreLoadBundle() override;
};

// Opens bundles when they are needed, and closes them after use, except scenes and bundles of low priority.
class QivStreamingDataLoader : public QivDataLoader {
public:
    void PreLoadBundle() override;

protected:
    void OnLoaded(const AssetLoadInfo& load) override;
};
