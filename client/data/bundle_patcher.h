// Downloads everything that the game needs before it can start: configuration, texts, data tables,
// agreements, and the asset bundles.
//
// A file that can't be downloaded or read is requested again after 1, 2, 4, ... 30 seconds, so that the game
// never starts with incomplete data. Only files that the game works without are skipped, if the server
// doesn't have them. `onRetryCountdown` lets a scene show the player what is going on.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "client/data/download_file_setting_info.h"
#include "engine/scene/component.h"

enum class eDataLoaderType : int;
enum class eLocalizing : int;
namespace engine {
struct HttpResponse;
}
namespace QivData::ResourcesMap {
struct Info;
}

class BundlePatcher : public engine::Object {
public:
    using OnProgress = engine::Handler<float>;  // from 0 to 10, which is the end of the patch scene

    // Replaces the current patcher, which stops its downloads.
    static void CreateBundlePatcher(eDataLoaderType type);
    static BundlePatcher* Instance();

    void Init(std::string configAssetPath) { _configAssetPath = std::move(configAssetPath); }

    // For the boot scene: downloads the configuration, the texts and the list of all assets, and then calls
    // `moveToPatchScene`. `onFinishDownloadConfig` gets the configuration as JSON. If it throws an exception,
    // the file is downloaded again.
    void StartDownloadConfig(engine::Ref<engine::Component> routineHost, engine::Handler<> moveToPatchScene,
                             std::function<void(const std::string&)> onFinishDownloadConfig);

    // For the patch scene: downloads data tables and agreements. The patcher for eDataLoaderType::Predownload
    // also downloads all bundles.
    void StartBundlePreDownload(engine::Ref<engine::Component> routineHost, engine::Handler<> onFinished,
                                OnProgress progress);
    engine::Coroutine DownloadAssetBundleManifest();

    // Restarts the game from its first scene if the server has new versions of the data, because old and new
    // files don't fit together. Otherwise, or if the server doesn't answer in time, calls `onContinue`.
    static void RestartIfOutdated(engine::Handler<> onContinue);

    // Downloads the texts of a language that the player has chosen. Tries the download only once, and
    // reports whether it has succeeded.
    engine::Coroutine DownloadLanguageDataFile(eLocalizing language, engine::Handler<bool> onFinished);

    // Waits longer after each failure. `missingFile` is passed on to onRetryCountdown.
    engine::Coroutine WaitBeforeRetry(int failures, std::string missingFile);
    // Sent every second while the patcher waits for a retry, with the remaining seconds; 0 when the retry
    // begins. The text names the file that the server doesn't have or has in a damaged form; it is empty if
    // the server doesn't answer.
    engine::Signal<int, const std::string&> onRetryCountdown;
    bool hasCertificateDateError = false;  // the last download failed because this device's date is wrong

    using Files = std::vector<DownloadFileSettingInfo>;
    // The files that the game downloads when it starts, without the bundles. Texts are in the current
    // language.
    static Files StartupFiles();

protected:
    virtual engine::Coroutine PreDownload();

    struct Request {
        DownloadFileSettingInfo file;
        // The server's response. The optional is null until the response arrives. The pointer is null if
        // nothing has to be downloaded (any more), for example because the program contains the file.
        std::shared_ptr<std::optional<engine::HttpResponse>> download;
        int notFoundCount = 0;  // how often the server has answered that it doesn't have the file

        bool NeedsDownload() const;
        bool HasResponse() const;
        const engine::HttpResponse& Response() const;  // only valid if there is one
    };
    using Requests = std::vector<Request>;
    // All files are requested at once. FinishDownloads() then waits for them, and applies them in order.
    Requests StartDownloads(Files files);
    static bool ApplyOrSkip(Request& request);
    engine::Coroutine WaitAfterFailure(const Request& request, int failures);
    void RetryDownloads(Requests& requests, std::size_t failedIndex);
    engine::Coroutine FinishDownloads(Requests requests, float progressAtEnd);
    engine::Coroutine WaitForResponse(const Request* request);
    engine::Coroutine FinishRequest(Requests* requests, std::size_t index);
    void ReportProgress(float progress);
    virtual void ReportBundleProgress() {}  // called each frame while FinishDownloads() waits

    float _progress = 0;

private:
    engine::Coroutine DownloadConfig(std::function<void(const std::string&)> onFinishDownloadConfig,
                                     engine::Handler<> moveToPatchScene);
    engine::Coroutine RunPreDownload(engine::Handler<> onFinished);
    static engine::Coroutine WaitForResponses(const Requests* requests);
    static bool ReadIntoGame(const Request& request);

    std::string _configAssetPath;  // the address of the server's folder with the configuration
    OnProgress _progressCallback;
    Requests _manifestRequest;  // requested early, together with the tables
};

// Also downloads all bundles into the cache, before the game opens any.
class DownloadedBundlePatcher : public BundlePatcher {
protected:
    engine::Coroutine PreDownload() override;
    void ReportBundleProgress() override;

private:
    struct BundleDownloads;
    static std::shared_ptr<BundleDownloads> ListBundles();
    void RequestMissingBundles();
    void StartBundleDownload(const QivData::ResourcesMap::Info* asset);
    engine::Coroutine FinishBundleDownloads();
    std::string NameOfBundleMissingOnServer() const;

    std::shared_ptr<BundleDownloads> _bundleDownloads;  // null unless PreDownload() runs
};
