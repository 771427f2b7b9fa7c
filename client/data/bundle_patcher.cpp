#include "client/data/bundle_patcher.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <unordered_set>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/qiv_log.h"
#include "client/core/scene_switcher.h"
#include "client/core/ui/localizing_system_manager.h"
#include "client/core/ui/popup_manager.h"
#include "client/data/asset_bundle_manager.h"
#include "client/data/frame_budget.h"
#include "client/data/tables/game_data.h"
#include "client/data/tables/map_data_manager.h"
#include "client/login/service_manager.h"
#include "client/world/effects/effect_manager.h"
#include "engine/assets/bundle.h"
#include "engine/assets/manifest.h"
#include "engine/core/date.h"
#include "engine/core/global_objects.h"
#include "engine/core/json_path.h"
#include "engine/core/text.h"
#include "engine/net/http.h"

using QivData::GameData;

namespace {

constexpr int kMaxRetryDelay = 30;          // seconds
constexpr int kMaxTriesOfOptionalFile = 3;  // after so many "not found" answers, FallbackText is used
constexpr std::chrono::seconds kVersionCheckTimeout{4};
// All downloads are queued at once. Those of higher priority come first.
constexpr int kFilePriority = 1000, kBundlePriority = 256;
// The progress bar of the patch scene goes from 0 to 10. These are its values after each step.
constexpr float kProgressAfterTables = 1, kProgressAfterAgreements = 2, kProgressAfterBundles = 7;

struct PatcherInstance {
    engine::Owned<BundlePatcher> patcher;
};

using PendingResponse = std::shared_ptr<std::optional<engine::HttpResponse>>;

// Requests a file. The result is null until the server's answer arrives, or until the request has failed.
PendingResponse StartDownload(const engine::Object* owner, const std::string& url) {
    const auto pending = std::make_shared<std::optional<engine::HttpResponse>>();
    engine::Http::Get({.url = url, .priority = kFilePriority},
                      {owner, [pending](const engine::HttpResponse& response) { *pending = response; }});
    return pending;
}

// Returns the file's name if the server doesn't have the file, or has only a damaged one. The name is empty
// if the server couldn't be reached.
std::string NameIfMissingOnServer(const std::string& fileName, const engine::HttpResponse& response) {
    const bool hasServerAnswered = response.IsFile() || response.IsNotFound();
    return hasServerAnswered ? fileName : "";
}

// Reads a downloaded file into the game. Returns false if the download has failed, or if the file is damaged.
bool ApplyDownload(const DownloadFileSettingInfo& file, const engine::HttpResponse& response) {
    if (response.IsFile()) return file.DecryptAndApply(response.body);
    QivLog::LogError("not fetched: " + file.FileName + " " + std::to_string(response.status) + " " +
                     response.error);
    return false;
}

// Decides whether the game starts without a file that the server doesn't have. Uses the file's fallback text,
// if it has one.
bool TrySkipFile(const DownloadFileSettingInfo& file, int notFoundCount) {
    if (file.IsRequired) return false;
    const bool hasFallback = !file.FallbackText.empty();
    const int maxTries = hasFallback ? kMaxTriesOfOptionalFile : 1;
    if (notFoundCount < maxTries) return false;
    if (hasFallback) {
        QivLog::LogError("the host doesn't have " + file.FileName);
        file.OnHandleDownloadData(file.FallbackText);
    }
    return true;
}

// ---- the files to download ----

// The time in the address keeps caches between server and client from answering with an old configuration.
DownloadFileSettingInfo ConfigFile(const std::string& host, DownloadFileSettingInfo::TextHandler apply) {
    const std::string now = engine::Date::UtcNow().Format("MM/dd/yyyy HH:mm:ss");
    return {host, "config.json", now, std::move(apply), false};
}

std::string ConfigUrl(const std::string& host) { return ConfigFile(host, /*apply=*/{}).Url; }

// A data table that the game needs.
DownloadFileSettingInfo RequiredTableFile(const std::string& name,
                                          DownloadFileSettingInfo::TextHandler apply) {
    const auto& service = ServiceManager::Instance();
    return {service.serverURL.AssetURL, name, service.platformConfig.TableVersion, std::move(apply), true};
}

// A data table that the game works without: some pages are empty then.
DownloadFileSettingInfo OptionalTableFile(const std::string& name, DownloadFileSettingInfo::TextHandler apply,
                                          const std::string& emptyTable = "[]") {
    DownloadFileSettingInfo file = RequiredTableFile(name, std::move(apply));
    file.IsRequired = false;
    file.FallbackText = emptyTable;
    return file;
}

eLocalizing CurrentLanguage() { return ServiceManager::Instance().localizingType(); }

// The game's texts in one language.
DownloadFileSettingInfo LanguageFile(eLocalizing language) {
    const std::string suffix = LocalizingSystemManager::SuffixOf(language);
    return RequiredTableFile("json/StringInfoTable_Client_" + suffix + ".json",
                             &GameData::SetStringInfoTable);
}

// The list of all assets and the bundles that hold them. Its version is that of the assets, not that of the
// tables.
DownloadFileSettingInfo ResourcesMapFile() {
    const auto& service = ServiceManager::Instance();
    return {service.serverURL.AssetURL, "QivDataTable_Client.json", service.platformConfig.Version,
            &GameData::SetDataInfoTable, true};
}

// Sets the table of effects. The table is only read when the first effect is shown, so FindJsonValue checks
// the file here: it throws an exception if the file is damaged.
void SetEffects(const std::string& json) {
    engine::FindJsonValue(json, {});
    EffectManager::SetEffectData(json);
}

// All data tables. If the server doesn't have an optional table, the game uses an empty one.
std::vector<DownloadFileSettingInfo> DataTables() {
    return {
        RequiredTableFile("json/WeaponProperties_Client.json", &GameData::SetWeaponInfo),
        OptionalTableFile("json/BotLevelTable_Client.json", &GameData::SetBotLevelInfo),
        RequiredTableFile("json/CharacaterInfoTable_Client.json", &GameData::SetCharacterInfoTable),  // sic
        RequiredTableFile("json/MapInfoTable_Client.json", &GameData::SetMapInfoTable),
        RequiredTableFile("json/ModeInfoTable_Client.json", &GameData::SetModeInfoTable),
        OptionalTableFile("json/SoundTable_Client.json", &GameData::SetSoundTableInfo),
        OptionalTableFile("json/ExpInfoTable_Client.json", &GameData::SetExpInfoTable),
        OptionalTableFile("json/SlangTable_Client.json", &GameData::SetSlangChatTable),
        OptionalTableFile("json/CreateCheckWordsTable_Client.json", &GameData::SetSlangNameTable),
        OptionalTableFile("json/WeaponSpawnNumTable_Client.json", &GameData::SetWeaponSpawnNumTable),
        OptionalTableFile("json/CostumeTable_Client.json", &GameData::SetCostumeTable),
        OptionalTableFile("json/ServiceItemTable_Client.json", &GameData::SetServiceItemTable),
        OptionalTableFile("json/ItemCategoryTable_Client.json", &GameData::SetItemCategoryTable),
        OptionalTableFile("json/ShopTable_Client.json", &GameData::SetShopItemTable),
        OptionalTableFile("json/ZombieInfo_Client.json", &GameData::SetZombieTable),
        OptionalTableFile("json/ZombieRoundInfo_Client.json", &GameData::SetZombieRoundInfoTable),
        OptionalTableFile("json/BuffSkillTable_Client.json", &GameData::SetBuffSkillTable),
        OptionalTableFile("json/ClanMarkTable_Client.json", &GameData::SetClanMarkTable),
        OptionalTableFile("json/MissionInfoTable_Client.json", &GameData::SetMissionInfoTable),
        RequiredTableFile("json/ItemInfoTable_Client.json", &GameData::SetItemInfoTable),
        OptionalTableFile("json/RandomboxTable_Client.json", &GameData::SetRandomBoxInfoTable),
        OptionalTableFile("json/ConsumableItemTable_Client.json", &GameData::SetConsumableInfo),
        OptionalTableFile("json/FixedItemTable_Client.json", &GameData::SetFixedItemTable),
        OptionalTableFile("json/Eventdata_Client.json", &GameData::SetEventDataTable),
        OptionalTableFile("json/AttendanceRewardItemTable_Client.json", &GameData::SetAttendanceRewardTable),
        OptionalTableFile("json/PackageTable_Client.json", &GameData::SetPackageInfoTable),
        OptionalTableFile("json/EffectDataTable.json", &SetEffects),
        OptionalTableFile("json/ItemPieceTable_Client.json", &GameData::SetItemPieceInfoTable),
        OptionalTableFile("json/RewardInfoTable_Client.json", &GameData::SetRewardInfoTable),
        OptionalTableFile("json/ZombieRewardTable_Client.json", &GameData::SetZombieRewordInfoTable),
        OptionalTableFile("json/PVEMapData.json", &MapTool::DataV2::MapDataManager::LoadDone,
                          /*emptyTable=*/"{}"),  // this file contains an object, and the other files lists
    };
}

// Returns the code of a language in the names of the agreements' files: "cn" is Chinese, "br" the Portuguese
// of Brazil. Null for eLocalizing::none.
const char* AgreementLanguageCode(eLocalizing language) {
    switch (language) {
        case eLocalizing::ko:
            return "ko";
        case eLocalizing::en:
            return "en";
        case eLocalizing::cn:
            return "cn";
        case eLocalizing::br:
            return "br";
        default:
            return nullptr;
    }
}

// A legal text. The game works without it, because not every server has one.
DownloadFileSettingInfo AgreementFile(const std::string& name, DownloadFileSettingInfo::TextHandler apply) {
    DownloadFileSettingInfo file = RequiredTableFile("agreements/" + name + ".txt", std::move(apply));
    file.IsEncrypt = false;
    file.IsRequired = false;
    return file;
}

// Adds the terms of service and the privacy policy in one language.
void AddAgreements(std::vector<DownloadFileSettingInfo>& files, const std::string& languageCode) {
    files.push_back(AgreementFile("ToS_" + languageCode, &PopupManager::SetTermsOfService));
    files.push_back(AgreementFile("PP_" + languageCode, &PopupManager::SetPrivacyPolicy));
}

// Returns the files of the legal texts. English comes first, because each file replaces the text of an
// earlier one: the English text remains if the server has none in the player's language.
std::vector<DownloadFileSettingInfo> AgreementFiles(eLocalizing language) {
    const char* const playersLanguageCode = AgreementLanguageCode(language);
    if (!playersLanguageCode) {
        QivLog::LogError(" *** [ BundlePatcher.DownloadAgreements ] Localize System Not Initialized");
        return {};
    }
    std::vector<DownloadFileSettingInfo> files;
    AddAgreements(files, "en");
    if (language != eLocalizing::en) AddAgreements(files, playersLanguageCode);
    return files;
}

// The manifest tells which other bundles a bundle needs.
DownloadFileSettingInfo ManifestFile() {
    const auto& service = ServiceManager::Instance();
    const auto readManifest = [](const std::string& bytes) {
        const auto bundle = engine::Bundle::Open("manifest", bytes);
        const auto manifest = bundle ? bundle->Find<engine::Manifest>("AssetBundleManifest") : nullptr;
        if (!manifest) throw std::runtime_error("the bundle contains no manifest");
        AssetBundles::AssetBundleManager::SetManifest(manifest);
    };
    return {service.serverURL.AssetURL, AssetBundles::Utility::GetPlatformName(),
            service.platformConfig.Version, readManifest, false};
}

}  // namespace

BundlePatcher::Files BundlePatcher::StartupFiles() {
    const eLocalizing language = CurrentLanguage();
    Files files{LanguageFile(language), ResourcesMapFile()};
    for (const auto& group : {DataTables(), AgreementFiles(language)})
        files.insert(files.end(), group.begin(), group.end());
    return files;
}

void BundlePatcher::CreateBundlePatcher(eDataLoaderType type) {
    auto& patcher = engine::GlobalObjects::Get<PatcherInstance>().patcher;
    if (type == eDataLoaderType::Streaming) patcher.reset(new BundlePatcher);
    if (type == eDataLoaderType::Predownload) patcher.reset(new DownloadedBundlePatcher);
}

BundlePatcher* BundlePatcher::Instance() {
    return engine::GlobalObjects::Get<PatcherInstance>().patcher.get();
}

// Shows the progress of the patch scene. The progress bar never moves back.
void BundlePatcher::ReportProgress(float progress) {
    _progress = std::max(_progress, progress);
    _progressCallback(_progress);
}

// ---- downloads and retries ----

bool BundlePatcher::Request::NeedsDownload() const { return download != nullptr; }
bool BundlePatcher::Request::HasResponse() const { return download && download->has_value(); }

const engine::HttpResponse& BundlePatcher::Request::Response() const {
    const std::optional<engine::HttpResponse>& response = *download;
    return *response;
}

namespace {

// Returns how many seconds to wait after so many failures: 1, 2, 4, 8, 16, and then always 30.
int RetryDelay(int failures) {
    constexpr int kMaxDoublings = 5;
    const int doublings = std::min(failures - 1, kMaxDoublings);
    return std::min(1 << doublings, kMaxRetryDelay);
}

}  // namespace

// Waits longer after each failure. Then restarts the game if the server has new versions of the data by now,
// because that could be the reason for the failures.
engine::Coroutine BundlePatcher::WaitBeforeRetry(int failures, std::string missingFile) {
    for (int secondsLeft = RetryDelay(failures); secondsLeft > 0; --secondsLeft) {
        onRetryCountdown(secondsLeft, missingFile);
        co_await engine::Seconds(1);
    }
    onRetryCountdown(0, missingFile);
    const engine::Handler<> doNothing;  // if there are no new versions, the caller goes on by itself
    RestartIfOutdated(doNothing);
}

// Requests files from the server. A file that the program contains in the same version is read from there
// instead.
BundlePatcher::Requests BundlePatcher::StartDownloads(Files files) {
    Requests requests;
    for (auto& file : files) {
        const auto builtInCopy = file.LoadByResources();
        const bool isAvailable = builtInCopy && file.DecryptAndApply(*builtInCopy);
        auto download = isAvailable ? nullptr : StartDownload(this, file.Url);
        requests.push_back({std::move(file), std::move(download)});
    }
    return requests;
}

// Reads a downloaded file into the game. If that fails, decides whether the game starts without the file, and
// returns false if the download has to be repeated.
bool BundlePatcher::ApplyOrSkip(Request& request) {
    if (ApplyDownload(request.file, request.Response())) return true;
    if (!request.Response().IsNotFound()) return false;
    ++request.notFoundCount;
    return TrySkipFile(request.file, request.notFoundCount);
}

// Requests a file again that couldn't be downloaded or read. Also repeats the failed downloads of the files
// behind it in `requests`. Otherwise the player would have to wait for the retries of each file, one after
// the other.
void BundlePatcher::RetryDownloads(Requests& requests, std::size_t failedIndex) {
    Request& failedRequest = requests[failedIndex];
    failedRequest.download = StartDownload(this, failedRequest.file.Url);
    for (std::size_t i = failedIndex + 1; i < requests.size(); ++i) {
        Request& laterRequest = requests[i];
        const bool hasFailed = laterRequest.HasResponse() && !laterRequest.Response().IsFile();
        if (!hasFailed) continue;
        if (laterRequest.Response().IsNotFound()) ++laterRequest.notFoundCount;
        laterRequest.download = StartDownload(this, laterRequest.file.Url);
    }
}

// Waits until a request has been answered or has failed. Meanwhile the progress bar shows the downloads of
// bundles, which run at the same time.
engine::Coroutine BundlePatcher::WaitForResponse(const Request* request) {
    while (!request->HasResponse()) {
        ReportBundleProgress();
        co_await engine::NextFrame();
    }
}

// Waits before a request is repeated, and shows the player meanwhile why it has failed.
engine::Coroutine BundlePatcher::WaitAfterFailure(const Request& request, int failures) {
    hasCertificateDateError = request.Response().hasCertificateDateError;
    return WaitBeforeRetry(failures, NameIfMissingOnServer(request.file.FileName, request.Response()));
}

// Waits for one of the requested files, and reads it into the game. If that fails, requests it again, together
// with the later files that have failed, unless the game works without the file.
engine::Coroutine BundlePatcher::FinishRequest(Requests* requests, std::size_t index) {
    Request& request = (*requests)[index];
    if (!request.NeedsDownload()) co_return;  // the file was read from the program itself
    co_await WaitForResponse(&request);
    for (int failures = 1; !ApplyOrSkip(request); ++failures) {
        co_await WaitAfterFailure(request, failures);
        RetryDownloads(*requests, index);
        co_await WaitForResponse(&request);
    }
    request.download = nullptr;  // frees the file's memory
}

// Waits for files that StartDownloads() has requested, and reads each into the game. Meanwhile the progress
// bar moves from its current value to `progressAtEnd`.
engine::Coroutine BundlePatcher::FinishDownloads(Requests requests, float progressAtEnd) {
    const float progressAtStart = _progress;
    const float progressPerFile = (progressAtEnd - progressAtStart) / static_cast<float>(requests.size());
    FrameBudget budget;
    for (std::size_t i = 0; i < requests.size(); ++i) {
        ReportProgress(progressAtStart + progressPerFile * static_cast<float>(i));
        co_await FinishRequest(&requests, i);
        if (budget.IsSpent()) {
            co_await engine::NextFrame();  // otherwise the picture would freeze while many files are read
            budget = FrameBudget();
        }
    }
    ReportProgress(progressAtEnd);
}

// ---- the boot scene ----

void BundlePatcher::StartDownloadConfig(engine::Ref<engine::Component> routineHost,
                                        engine::Handler<> moveToPatchScene,
                                        std::function<void(const std::string&)> onFinishDownloadConfig) {
    routineHost->RunCoroutine(DownloadConfig(std::move(onFinishDownloadConfig), std::move(moveToPatchScene)));
}

// Downloads the configuration first, because it holds the addresses and versions of all other files.
engine::Coroutine BundlePatcher::DownloadConfig(
    std::function<void(const std::string&)> onFinishDownloadConfig, engine::Handler<> moveToPatchScene) {
    co_await FinishDownloads(
        StartDownloads({ConfigFile(_configAssetPath, std::move(onFinishDownloadConfig))}), 0);
    co_await FinishDownloads(StartDownloads({LanguageFile(CurrentLanguage()), ResourcesMapFile()}), 0);
    moveToPatchScene();
}

namespace {

// Returns whether the server's configuration has other versions than those with which the game has started.
// False if the configuration is missing or damaged.
bool HasNewVersions(const engine::HttpResponse& configResponse) {
    if (!configResponse.IsFile()) return false;
    bool hasNewVersions = false;
    const auto compareVersions = [&hasNewVersions](const std::string& json) {
        const auto& service = ServiceManager::Instance();
        const auto latest = service.ParsePlatformConfig(json);
        const auto& current = service.platformConfig;
        hasNewVersions = latest.Version != current.Version || latest.TableVersion != current.TableVersion;
    };
    ConfigFile(/*host=*/"", compareVersions).DecryptAndApply(configResponse.body);
    return hasNewVersions;
}

// Starts the game again from its first scene. The scenes after it load all data again.
void RestartFromFirstScene() { Define::QivClient()->SceneSwitcher()->SwitchScene(eSceneName::firstScene); }

}  // namespace

// Asks the server whether there are new versions of the game's data. If so, restarts the game, because old
// and new files don't fit together. Otherwise, or if the server doesn't answer, calls `onContinue`.
void BundlePatcher::RestartIfOutdated(engine::Handler<> onContinue) {
    BundlePatcher* const patcher = Instance();
    const bool isVersionKnown = !ServiceManager::Instance().platformConfig.Version.empty();
    if (!patcher || !isVersionKnown) return onContinue();

    const auto onResponse = [onContinue](const engine::HttpResponse& response) {
        if (HasNewVersions(response))
            RestartFromFirstScene();
        else
            onContinue();
    };
    engine::Http::Get({.url = ConfigUrl(patcher->_configAssetPath),
                       .priority = kFilePriority,
                       .timeout = kVersionCheckTimeout},
                      {patcher, onResponse});
}

// ---- the patch scene ----

void BundlePatcher::StartBundlePreDownload(engine::Ref<engine::Component> routineHost,
                                           engine::Handler<> onFinished, OnProgress progress) {
    _progressCallback = std::move(progress);
    _progress = 0;
    routineHost->RunCoroutine(RunPreDownload(std::move(onFinished)));
}

engine::Coroutine BundlePatcher::RunPreDownload(engine::Handler<> onFinished) {
    co_await PreDownload();
    _progressCallback = {};
    onFinished();
}

// Downloads data tables and agreements. Also requests the manifest, which DownloadAssetBundleManifest() waits
// for later.
engine::Coroutine BundlePatcher::PreDownload() {
    Requests tables = StartDownloads(DataTables());
    Requests agreements = StartDownloads(AgreementFiles(CurrentLanguage()));
    _manifestRequest = StartDownloads({ManifestFile()});
    co_await FinishDownloads(std::move(tables), kProgressAfterTables);
    if (!agreements.empty()) co_await FinishDownloads(std::move(agreements), kProgressAfterAgreements);
}

struct DownloadedBundlePatcher::BundleDownloads {
    // The bundles that still have to be requested. Each is represented by one of its assets.
    std::vector<const QivData::ResourcesMap::Info*> missing;
    std::size_t total = 0;          // how many bundles there are
    std::size_t activeCount = 0;    // how many are being downloaded
    std::size_t finishedCount = 0;  // how many are in the cache, or were given up

    bool AreAllFinished() const { return finishedCount == total; }

    // The download of an asset's bundle has ended. If it has failed, the bundle is requested again later, or
    // given up.
    void OnDownloadEnded(const QivData::ResourcesMap::Info* asset, bool isInCache) {
        --activeCount;
        const bool needsRetry = !isInCache && CountFailureAndCheckRetry(asset->BundleName());
        if (needsRetry)
            missing.push_back(asset);
        else
            ++finishedCount;
    }

    // Returns false if the server has said often enough that it doesn't have the bundle.
    static bool CountFailureAndCheckRetry(const std::string& bundleName) {
        AssetBundles::AssetBundleManager::CountFailedTry(bundleName);
        return AssetBundles::AssetBundleManager::ShouldRetry(bundleName);
    }
};

// Lists each bundle once, although many assets can share one.
std::shared_ptr<DownloadedBundlePatcher::BundleDownloads> DownloadedBundlePatcher::ListBundles() {
    const auto bundles = std::make_shared<BundleDownloads>();
    std::unordered_set<std::string> bundleNames;
    for (const auto& asset : GameData::getResourcesTable()->GetDataList()) {
        const std::string& bundleName = asset.BundleName();
        const bool isNew = bundleNames.insert(bundleName).second;
        if (isNew) bundles->missing.push_back(&asset);
    }
    bundles->total = bundles->missing.size();
    return bundles;
}

// Requests all bundles in `missing` and empties the list. Bundles whose download fails can be put back into
// it.
void DownloadedBundlePatcher::RequestMissingBundles() {
    const auto requested = std::exchange(_bundleDownloads->missing, {});
    for (const auto* asset : requested) StartBundleDownload(asset);
}

// Requests the bundle that holds an asset.
void DownloadedBundlePatcher::StartBundleDownload(const QivData::ResourcesMap::Info* asset) {
    ++_bundleDownloads->activeCount;
    const std::string &bundleName = asset->BundleName(), &bundleHash = asset->BundleHash();
    const auto onEnded = [downloads = _bundleDownloads, asset](bool isInCache) {
        downloads->OnDownloadEnded(asset, isInCache);
    };
    AssetBundles::AssetBundleManager::PrefetchBundle(bundleName, bundleHash, kBundlePriority,
                                                     {this, onEnded});
}

// Adds up finished and running downloads. The running ones can include files that aren't bundles, which
// makes the sum too high. So the sum is limited, because the progress must not look complete while a bundle
// is missing.
void DownloadedBundlePatcher::ReportBundleProgress() {
    if (!_bundleDownloads || _bundleDownloads->total == 0) return;
    const auto total = static_cast<float>(_bundleDownloads->total);
    const float finished =
        static_cast<float>(_bundleDownloads->finishedCount) + engine::Http::ProgressOfRunningDownloads();
    ReportProgress(kProgressAfterBundles * std::min(finished, total - 1) / total);
}

// Returns the name of the first missing bundle if the server has answered that it doesn't have the bundle.
// Empty if the server hasn't answered.
std::string DownloadedBundlePatcher::NameOfBundleMissingOnServer() const {
    const std::string& bundle = _bundleDownloads->missing.front()->BundleName();
    return AssetBundles::AssetBundleManager::HasServerAnswered(bundle) ? bundle : "";
}

// Downloads everything that the login needs: the data tables, the agreements and all bundles.
engine::Coroutine DownloadedBundlePatcher::PreDownload() {
    _bundleDownloads = ListBundles();
    RequestMissingBundles();
    co_await BundlePatcher::PreDownload();  // the tables and agreements, while the bundles are downloaded
    co_await FinishBundleDownloads();
    _bundleDownloads = nullptr;
}

// Waits until each bundle is in the cache, or was given up because the server doesn't have it. Bundles that
// have failed are requested again when all other downloads have ended.
engine::Coroutine DownloadedBundlePatcher::FinishBundleDownloads() {
    int failedAttempts = 0;
    while (!_bundleDownloads->AreAllFinished()) {
        ReportBundleProgress();
        const bool areOnlyFailedOnesLeft = _bundleDownloads->activeCount == 0;
        if (areOnlyFailedOnesLeft) {
            ++failedAttempts;
            co_await WaitBeforeRetry(failedAttempts, NameOfBundleMissingOnServer());
            RequestMissingBundles();
        }
        co_await engine::NextFrame();
    }
    ReportBundleProgress();
}

// Waits for the manifest. If PreDownload() hasn't requested it already, it is requested now.
engine::Coroutine BundlePatcher::DownloadAssetBundleManifest() {
    Requests manifest = std::exchange(_manifestRequest, {});
    if (manifest.empty()) manifest = StartDownloads({ManifestFile()});
    co_await FinishDownloads(std::move(manifest), _progress);
}

// ---- changing the language ----

// Waits until the server has answered all requests, whether it has sent the files or not.
engine::Coroutine BundlePatcher::WaitForResponses(const Requests* requests) {
    for (const Request& request : *requests)
        while (request.NeedsDownload() && !request.HasResponse()) co_await engine::NextFrame();
}

// Reads an answered file into the game. Files that are part of the program need no download, and were read by
// StartDownloads() already. Returns false if the file can't be read.
bool BundlePatcher::ReadIntoGame(const Request& request) {
    const bool isBuiltIn = !request.NeedsDownload();
    return isBuiltIn || ApplyDownload(request.file, request.Response());
}

// Downloads the texts and agreements of a language, and reads them into the game. If the texts fail, the
// agreements aren't read either, because both have to be in the same language. `onFinished` receives whether
// the game has the texts. The caller switches the language itself.
engine::Coroutine BundlePatcher::DownloadLanguageDataFile(eLocalizing language,
                                                          engine::Handler<bool> onFinished) {
    const Requests textDownloads = StartDownloads({LanguageFile(language)});
    const Requests agreementDownloads = StartDownloads(AgreementFiles(language));
    co_await WaitForResponses(&textDownloads);
    co_await WaitForResponses(&agreementDownloads);

    const bool hasTexts = ReadIntoGame(textDownloads.front());
    if (hasTexts)
        for (const Request& agreement : agreementDownloads) ReadIntoGame(agreement);
    onFinished(hasTexts);
}
