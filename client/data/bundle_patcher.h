// Fetches what the client can't start without: configuration, texts, tables, agreements, bundles.
//
// What can't be fetched or read is tried again, after 1, 2, 4, ... 30 seconds, until it is there: nothing
// goes on with half the data, but for what one can play without and the host turns out not to have. `waiting`
// tells who shows it to the player.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "client/data/download_file_setting_info.h"
#include "engine/scene/component.h"

enum class eDataLoaderType : int;
namespace engine {
struct HttpResponse;
}

class BundlePatcher : public engine::Object {
public:
    using OnProgress = engine::Handler<float>;  // 0 to 10 over the whole patch scene

    // One at a time; a new one ends what the old one was doing.
    static void CreateBundlePatcher(eDataLoaderType type);
    static BundlePatcher* Instance();

    void Init(std::string configAssetPath) { _configAssetPath = std::move(configAssetPath); }

    // In the boot scene: the configuration, texts and the map of all assets; then on to the patch scene.
    // `onFinishDownloadConfig` gets the configuration as JSON. If it throws, the file is fetched again.
    void StartDownloadConfig(engine::Ref<engine::Component> routineHost, engine::Handler<> moveToPatchScene,
                             std::function<void(const std::string&)> onFinishDownloadConfig);

    // In the patch scene: tables, agreements and, for the loader that wants them all, bundles.
    void StartBundlePreDownload(engine::Ref<engine::Component> routineHost, engine::Handler<> next,
                                OnProgress progress);
    engine::Coroutine DownloadAssetBundleManifest();

    // Begins anew with the configuration if it names other versions by now: old files and new ones don't go
    // together. Goes on otherwise, also if it can't be had.
    static void RestartIfOutdated(engine::Handler<> otherwise);

    // When the player changes the language. Tries once; answers whether its texts are there.
    engine::Coroutine DownloadLanguageDataFile(int languageType, engine::Handler<bool> answer);

    // The longer, the more failures there were.
    engine::Coroutine WaitBeforeRetry(int failures, std::string missing);
    // Seconds until the next try, 0 while it lasts, and the file that the host has not, or only damaged; none
    // if it doesn't answer.
    engine::Signal<int, const std::string&> onRetryCountdown;
    bool hasCertificateDateError = false;  // because this device's date is wrong

    using Files = std::vector<DownloadFileSettingInfo>;
    static Files AllFiles();  // what a start fetches besides bundles, in the chosen language

protected:
    virtual engine::Coroutine PreDownload();

    // Files on their way, side by side. Download waits for them and hands them over in order.
    struct Request {
        DownloadFileSettingInfo file;
        std::shared_ptr<std::optional<engine::HttpResponse>> answer;  // none while it is to come
        int notFoundCount = 0;                                        // so often the host hadn't got it
    };
    using Requests = std::vector<Request>;
    Requests StartDownloads(Files files);
    void RetryDownloads(Requests& requests, std::size_t first);
    engine::Coroutine Download(Requests requests, float progressUntil);
    void ReportProgress(float progress);    // never goes back
    virtual void ReportBundleProgress() {}  // what else is on its way meanwhile

    float _progress = 0;

private:
    engine::Coroutine DownloadConfig(std::function<void(const std::string&)> onFinishDownloadConfig,
                                     engine::Handler<> moveToPatchScene);
    engine::Coroutine RunPreDownload(engine::Handler<> next);

    std::string _configAssetPath;
    OnProgress _progressCallback;
    Requests _manifest;  // asked for early
};

// Fetches all bundles into the cache before anything opens one.
class DownloadedBundlePatcher : public BundlePatcher {
protected:
    engine::Coroutine PreDownload() override;
    void ReportBundleProgress() override;

private:
    struct Bundles;
    void Fetch();

    std::shared_ptr<Bundles> _bundles;
};
