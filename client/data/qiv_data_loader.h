// Opens the bundles that hold the client's assets.
//
//     Define::QivDataLoader()->LoadResourceBundle("mailpage", {this, &Lobby::OnMailPage}, 256);
//     // then: Define::QivDataLoader()->GetAsset<engine::Template>("mailpage")
//
// Bundles come with all they depend on, the latest request first. Every request ends: the handler is called
// once, also when the bundle can't be had (GetAsset then answers none), and at once when it is open already.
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

class QivDataLoader : public engine::Object {
public:
    // By the name of an asset, or of a bundle. Bundles of priority 256 and more are ordinary content, which
    // the streaming loader closes after use; those up to 100 stay open whatever happens.
    void LoadResourceBundle(const std::string& assetName, engine::Handler<> onloadFinished, int priority);
    void LoadSceneBundle(const std::string& assetName, engine::Handler<> onloadFinished);
    void LoadBundle(const std::string& bundleName, engine::Handler<> onloadFinished, bool isScene,
                    int priority);

    // Out of an open bundle; none otherwise.
    std::shared_ptr<engine::Asset> GetAsset(const std::string& assetName) const;
    std::shared_ptr<engine::Asset> GetAsset(const std::string& assetName,
                                            const std::string& bundleName) const;
    template <std::derived_from<engine::Asset> T>
    std::shared_ptr<T> GetAsset(const std::string& assetName) const {
        return std::dynamic_pointer_cast<T>(GetAsset(assetName));
    }
    bool IsLoaded(const std::string& _assetName) const;
    bool IsDownloading() const { return !_infos.empty(); }

    void StartLoadCoroutine(int loaderCount);  // from now on at least so many bundles load side by side
    void StopLoadCoroutine() { _maxParallelLoads = 0; }  // what has begun still ends; the rest waits

    virtual void PreLoadBundle() = 0;  // at the end of the patch scene

    void UnLoadGameMapAssets();  // after a map has been entered
    void UnLoadAllAssets();      // at the borders between login, lobby and match
    void DisposeAllData();

protected:
    // A bundle on its way. It has ended when it and all it depends on are open, or can't be had.
    struct AssetLoadInfo {
        std::string bundle, hash;
        bool isScene;
        int priority;
        std::vector<engine::Handler<>> onLoadDone;

        bool isOpenedOrFailed = false;           // open, or known not to come
        std::size_t missing = 0;                 // how many of its dependencies are not settled
        std::vector<AssetLoadInfo*> dependants;  // who waits for this one; they all live longer
    };

    virtual void OnLoaded(const AssetLoadInfo& /*info*/) {}  // after its handlers have run
    void UnLoadAsset(const AssetLoadInfo& _assetLoadInfo);

private:
    AssetLoadInfo* CreateLoadInfo(const std::string& bundle, bool isScene, int priority);
    void LoadResourceBundleByDependencies(AssetLoadInfo& info);
    void StartQueuedLoads();
    void OnBundleOpened(AssetLoadInfo& info, std::shared_ptr<engine::Bundle> bundle);
    void FinishIfComplete(AssetLoadInfo& info);

    std::unordered_map<std::string, std::unique_ptr<AssetLoadInfo>> _infos;  // all that have not ended
    std::deque<AssetLoadInfo*> _waitingList;                                 // the next one in front
    std::vector<std::string> _soundUnloadList;                               // their release is put off
    int _maxParallelLoads = 0, _activeLoads = 0;
};

// Opens everything in the patch scene and keeps it open.
class QivDownloadedDataLoader : public QivDataLoader {
public:
    void PreLoadBundle() override;
};

// Opens what is needed when it is needed, and closes ordinary content after use.
class QivStreamingDataLoader : public QivDataLoader {
public:
    void PreLoadBundle() override;

protected:
    void OnLoaded(const AssetLoadInfo& info) override;
};
