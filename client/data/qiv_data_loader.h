// Opens the bundles that hold the client's assets.
//
//     Define::QivDataLoader()->LoadResourceBundle("mailpage", {this, &Lobby::OnMailPage}, 256);
//     // then: Define::QivDataLoader()->GetAsset("mailpage")
//
// Bundles come with all they depend on, the latest request first. Every request ends: the handler is called
// once, also when the bundle can't be had (GetAsset then answers none), and at once when it is open already.
#pragma once

#include <list>
#include <memory>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "engine/assets/asset.h"
#include "engine/core/signal.h"

struct AssetLoadInfo;

class QivDataLoader : public engine::Object {
public:
    QivDataLoader();
    ~QivDataLoader() override;

    // By the name of an asset, or of a bundle. Priorities above 100 are ordinary content, which the streaming
    // loader closes after use.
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
    bool IsDownloading() const;

    void StartLoadCoroutine(int loaderCount);  // from now on at least so many load side by side
    void StopLoadCoroutine();                  // what they had begun waits for the next ones

    virtual void PreLoadBundle() = 0;  // at the end of the patch scene

    void UnLoadGameMapAssets();  // after a map has been entered
    void UnLoadAllAssets();      // at the borders between login, lobby and match
    void DisposeAllData();

protected:
    virtual void OnLoaded(const AssetLoadInfo& /*info*/) {}  // after its handlers have run
    void UnLoadAsset(const AssetLoadInfo& _assetLoadInfo);
    void AddUnLoadListForSoundAsset(const AssetLoadInfo& _assetLoadInfo);

private:
    using Info = std::shared_ptr<AssetLoadInfo>;

    Info CreateLoadInfo(const std::string& key, bool isScene, engine::Handler<> onLoadDone, int priority);
    void LoadResourceBundleByDependencies(const Info& assetLoadInfo, int priority);
    void Serve();
    void OnOpened(const Info& info);
    void Finish(const Info& info);

    std::list<Info> _waitingList;                  // the next one in front
    std::unordered_map<std::string, Info> _infos;  // all that wait or load, by bundle
    std::vector<std::string> _soundUnloadList;     // their release is put off
    int _loaders = 0, _loading = 0;
    int _run = 0;  // answers to loaders that were stopped are no longer theirs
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
