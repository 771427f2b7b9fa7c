// Fetches what the client can't start without: configuration, texts, tables, agreements, the list of bundles.
//
// What can't be fetched or read is tried again, after 1, 2, 4, ... 30 seconds, until it is there: nothing
// goes on with half the data. `waiting` tells who shows it to the player.
#pragma once

#include <string>
#include <vector>

#include "client/data/download_file_setting_info.h"
#include "engine/scene/component.h"

enum class eLocalizing : int;
enum class eDataLoaderType : int;
namespace engine {
struct HttpAnswer;
}

class BundlePatcher : public engine::Object {
public:
    using OnProgress = engine::Handler<float>;             // 0 to 10 over the whole patch scene
    using OnConfig = engine::Handler<const std::string&>;  // the configuration, as JSON

    // One at a time; a new one ends what the old one was doing.
    static void CreateBundlePatcher(eDataLoaderType type);
    static BundlePatcher* Instance();

    void Init(std::string configAssetPath);

    // In the boot scene: configuration, texts and the map of all assets; then on to the patch scene. The
    // configuration's handler throws if it is unusable: then it is fetched again.
    void StartDownloadConfig(engine::Ref<engine::Component> routineHost, engine::Handler<> moveToPatchScene,
                             OnConfig onFinishDownloadConfig);

    // In the patch scene: tables, agreements and, as the type of the loader wants it, bundles.
    void StartBundlePreDownload(engine::Ref<engine::Component> routineHost, engine::Handler<> next,
                                OnProgress progress);
    engine::Routine DownloadAssetBundleManifest(std::string platform);

    // When the player changes the language. Answers whether its texts are there; tries once.
    engine::Routine DownloadLanguageDataFile(eLocalizing language, engine::Handler<bool> answer);

    // Seconds until the next try, and the file; 0 when it has come.
    engine::Signal<int, const std::string&> waiting;

protected:
    virtual engine::Routine PreDownload() = 0;

    engine::Routine DownloadDataTables();
    engine::Routine DownloadAgreements();
    void Report(float progress);

    engine::Ref<engine::Component> _routineHost;
    float _progress = 0;

private:
    engine::Routine DownloadConfig();
    engine::Routine RunPreDownload();
    engine::Routine Download(DownloadFileSettingInfo file);

    std::string _configAssetPath;
    engine::Handler<> _moveToPatchScene, _next;
    OnConfig _onFinishDownloadConfig;
    OnProgress _progressCallback;
};
