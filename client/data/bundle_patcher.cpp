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
#include "engine/core/json_path.h"
#include "engine/core/process_state.h"
#include "engine/core/text.h"
#include "engine/net/http.h"

using QivData::GameData;

namespace {

constexpr int kMaxRetryDelay = 30;                          // seconds between two tries
constexpr int kMostTries = 3;                               // of a host that lacks what isn't needed
constexpr std::chrono::seconds kGlance{4};                  // for what one can do without
constexpr int kFilePriority = 1000, kBundlePriority = 256;  // all are asked for at once
// Of the 10 that the patch scene shows.
constexpr float kAfterTables = 1, kAfterAgreements = 2, kAfterBundles = 7;

struct PatcherInstance {
    engine::Owned<BundlePatcher> patcher;
};

using Fetched = std::shared_ptr<std::optional<engine::HttpResponse>>;  // none while it is on its way

Fetched Fetch(const engine::Object* owner, const std::string& url) {
    const auto fetched = std::make_shared<std::optional<engine::HttpResponse>>();
    engine::Http::Get({.url = url, .priority = kFilePriority},
                      {owner, [fetched](const engine::HttpResponse& answer) { *fetched = answer; }});
    return fetched;
}

// None if it isn't known whether the host has it.
std::string FileMissingOnHost(const std::string& file, const engine::HttpResponse& answer) {
    return answer.IsFile() || answer.IsNotFound() ? file : "";
}

bool Take(const DownloadFileSettingInfo& file, const engine::HttpResponse& answer) {
    if (answer.IsFile()) return file.DecryptAndApply(answer.body);
    QivLog::LogError("not fetched: " + file.FileName + " " + std::to_string(answer.status) + " " +
                     answer.error);
    return false;
}

// Answers whether the game goes on without it, after the host has said so often that it hasn't got it.
bool TrySkipFile(const DownloadFileSettingInfo& file, int absences) {
    if (file.IsRequired || absences < (file.FallbackText.empty() ? 1 : kMostTries)) return false;
    if (file.FallbackText.empty()) return true;
    QivLog::LogError("the host doesn't have " + file.FileName);
    file.OnHandleDownloadData(file.FallbackText);
    return true;
}

// ---- what there is to fetch ----

DownloadFileSettingInfo ConfigFile(const std::string& host, DownloadFileSettingInfo::OnText set) {
    const std::string now =
        engine::Date::UtcNow().Format("MM/dd/yyyy HH:mm:ss");  // so no copy on the way will do
    return {host, "config.json", now, std::move(set), false};
}

DownloadFileSettingInfo Table(const std::string& name, DownloadFileSettingInfo::OnText set) {
    const auto& service = ServiceManager::Instance();
    return {service.serverURL.AssetURL, name, service.platformConfig.TableVersion, std::move(set), true};
}

// Without it the pages that it fills are empty.
DownloadFileSettingInfo OptionalTable(const std::string& name, DownloadFileSettingInfo::OnText set,
                                      const std::string& empty = "[]") {
    DownloadFileSettingInfo file = Table(name, std::move(set));
    file.IsRequired = false;
    file.FallbackText = empty;
    return file;
}

int CurrentLanguage() { return static_cast<int>(ServiceManager::Instance().localizingType()); }

DownloadFileSettingInfo LanguageFile(int language) {
    const std::string suffix = LocalizingSystemManager::SuffixOf(static_cast<eLocalizing>(language));
    return Table("json/StringInfoTable_Client_" + suffix + ".json", &GameData::SetStringInfoTable);
}

DownloadFileSettingInfo ResourcesMapFile() {
    DownloadFileSettingInfo file = Table("QivDataTable_Client.json", &GameData::SetDataInfoTable);
    const auto& service = ServiceManager::Instance();
    return {service.serverURL.AssetURL, file.FileName, service.platformConfig.Version,
            file.OnHandleDownloadData, true};
}

// It is read when the first effect shows; a damaged one must not get that far.
void SetEffects(const std::string& json) {
    engine::ValueAt(json, {});
    EffectManager::SetEffectData(json);
}

// Nobody can play without weapons, figures, maps, modes and items.
std::vector<DownloadFileSettingInfo> DataTables() {
    return {
        Table("json/WeaponProperties_Client.json", &GameData::SetWeaponInfo),
        OptionalTable("json/BotLevelTable_Client.json", &GameData::SetBotLevelInfo),
        Table("json/CharacaterInfoTable_Client.json", &GameData::SetCharacterInfoTable),
        Table("json/MapInfoTable_Client.json", &GameData::SetMapInfoTable),
        Table("json/ModeInfoTable_Client.json", &GameData::SetModeInfoTable),
        OptionalTable("json/SoundTable_Client.json", &GameData::SetSoundTableInfo),
        OptionalTable("json/ExpInfoTable_Client.json", &GameData::SetExpInfoTable),
        OptionalTable("json/SlangTable_Client.json", &GameData::SetSlangChatTable),
        OptionalTable("json/CreateCheckWordsTable_Client.json", &GameData::SetSlangNameTable),
        OptionalTable("json/WeaponSpawnNumTable_Client.json", &GameData::SetWeaponSpawnNumTable),
        OptionalTable("json/CostumeTable_Client.json", &GameData::SetCostumeTable),
        OptionalTable("json/ServiceItemTable_Client.json", &GameData::SetServiceItemTable),
        OptionalTable("json/ItemCategoryTable_Client.json", &GameData::SetItemCategoryTable),
        OptionalTable("json/ShopTable_Client.json", &GameData::SetShopItemTable),
        OptionalTable("json/ZombieInfo_Client.json", &GameData::SetZombieTable),
        OptionalTable("json/ZombieRoundInfo_Client.json", &GameData::SetZombieRoundInfoTable),
        OptionalTable("json/BuffSkillTable_Client.json", &GameData::SetBuffSkillTable),
        OptionalTable("json/ClanMarkTable_Client.json", &GameData::SetClanMarkTable),
        OptionalTable("json/MissionInfoTable_Client.json", &GameData::SetMissionInfoTable),
        Table("json/ItemInfoTable_Client.json", &GameData::SetItemInfoTable),
        OptionalTable("json/RandomboxTable_Client.json", &GameData::SetRandomBoxInfoTable),
        OptionalTable("json/ConsumableItemTable_Client.json", &GameData::SetConsumableInfo),
        OptionalTable("json/FixedItemTable_Client.json", &GameData::SetFixedItemTable),
        OptionalTable("json/Eventdata_Client.json", &GameData::SetEventDataTable),
        OptionalTable("json/AttendanceRewardItemTable_Client.json", &GameData::SetAttendanceRewardTable),
        OptionalTable("json/PackageTable_Client.json", &GameData::SetPackageInfoTable),
        OptionalTable("json/EffectDataTable.json", &SetEffects),
        OptionalTable("json/ItemPieceTable_Client.json", &GameData::SetItemPieceInfoTable),
        OptionalTable("json/RewardInfoTable_Client.json", &GameData::SetRewardInfoTable),
        OptionalTable("json/ZombieRewardTable_Client.json", &GameData::SetZombieRewordInfoTable),
        OptionalTable("json/PVEMapData.json", &MapTool::DataV2::MapDataManager::LoadDone, "{}"),
    };
}

std::vector<DownloadFileSettingInfo> Agreements(int language) {
    static constexpr const char* kLanguages[] = {"ko", "en", "cn", "br"};
    if (language < 1 || language > 4) {
        QivLog::LogError(" *** [ BundlePatcher.DownloadAgreements ] Localize System Not Initialized");
        return {};
    }
    std::vector<DownloadFileSettingInfo> files;
    const auto add = [&](const std::string& in) {
        files.push_back(Table("agreements/ToS_" + in + ".txt", &PopupManager::SetTermsOfService));
        files.push_back(Table("agreements/PP_" + in + ".txt", &PopupManager::SetPrivacyPolicy));
    };
    add("en");  // they stay where the host has none in the player's language
    if (language != static_cast<int>(eLocalizing::en)) add(kLanguages[language - 1]);
    for (auto& file : files) file.IsEncrypt = file.IsRequired = false;
    return files;
}

DownloadFileSettingInfo ManifestFile() {
    const auto& service = ServiceManager::Instance();
    const auto take = [](const std::string& bytes) {
        const auto bundle = engine::Bundle::Open("manifest", bytes);
        const auto manifest = bundle ? bundle->Find<engine::Manifest>("AssetBundleManifest") : nullptr;
        if (!manifest) throw std::runtime_error("no manifest in it");
        AssetBundles::AssetBundleManager::SetManifest(manifest);
    };
    return {service.serverURL.AssetURL, AssetBundles::Utility::GetPlatformName(),
            service.platformConfig.Version, take, false};
}

}  // namespace

BundlePatcher::Files BundlePatcher::AllFiles() {
    const int language = CurrentLanguage();
    Files files{LanguageFile(language), ResourcesMapFile()};
    for (const auto& more : {DataTables(), Agreements(language)})
        files.insert(files.end(), more.begin(), more.end());
    return files;
}

void BundlePatcher::CreateBundlePatcher(eDataLoaderType type) {
    auto& patcher = engine::ProcessState::Of<PatcherInstance>().patcher;
    if (type == eDataLoaderType::Streaming) patcher.reset(new BundlePatcher);
    if (type == eDataLoaderType::Predownload) patcher.reset(new DownloadedBundlePatcher);
}

BundlePatcher* BundlePatcher::Instance() { return engine::ProcessState::Of<PatcherInstance>().patcher.get(); }

void BundlePatcher::ReportProgress(float progress) {
    _progress = std::max(_progress, progress);
    _progressCallback(_progress);
}

// ---- one file, or many ----

engine::Coroutine BundlePatcher::WaitBeforeRetry(int failures, std::string missing) {
    for (int left = std::min(1 << std::min(failures - 1, 5), kMaxRetryDelay); left > 0; --left) {
        onRetryCountdown(left, missing);
        co_await engine::Seconds(1);
    }
    onRetryCountdown(0, missing);
    RestartIfOutdated({});  // the host may have something else by now
}

BundlePatcher::Requests BundlePatcher::StartDownloads(Files files) {
    Requests requests;
    for (auto& file : files) {
        const auto copy = file.LoadByResources();
        const bool isHere = copy && file.DecryptAndApply(*copy);
        auto answer = isHere ? nullptr : Fetch(this, file.Url);
        requests.push_back({std::move(file), std::move(answer)});
    }
    return requests;
}

// For the one that was waited for, and for all after it that haven't come either: they don't wait one by one.
void BundlePatcher::RetryDownloads(Requests& requests, std::size_t first) {
    for (std::size_t i = first; i < requests.size(); ++i) {
        auto& [file, answer, absences] = requests[i];
        if (!answer || !*answer || ((*answer)->IsFile() && i != first)) continue;
        absences += (*answer)->IsNotFound();
        answer = Fetch(this, file.Url);
    }
}

engine::Coroutine BundlePatcher::Download(Requests requests, float progressUntil) {
    const float from = _progress, step = (progressUntil - from) / static_cast<float>(requests.size());
    FrameBudget budget;
    for (std::size_t i = 0; i < requests.size(); ++i) {
        auto& [file, answer, absences] = requests[i];
        ReportProgress(from + step * static_cast<float>(i));
        for (int failures = 0; answer;) {
            for (; !*answer; co_await engine::NextFrame()) ReportBundleProgress();
            if (Take(file, **answer)) break;
            if ((*answer)->IsNotFound() && TrySkipFile(file, absences + 1)) break;
            hasCertificateDateError = (*answer)->hasCertificateDateError;
            co_await WaitBeforeRetry(++failures, FileMissingOnHost(file.FileName, **answer));
            RetryDownloads(requests, i);
        }
        answer = nullptr;
        if (!budget.IsSpent()) continue;
        co_await engine::NextFrame();
        budget = {};
    }
    ReportProgress(progressUntil);
}

// ---- the boot scene ----

void BundlePatcher::StartDownloadConfig(engine::Ref<engine::Component> routineHost,
                                        engine::Handler<> moveToPatchScene,
                                        std::function<void(const std::string&)> onFinishDownloadConfig) {
    routineHost->RunCoroutine(DownloadConfig(std::move(onFinishDownloadConfig), std::move(moveToPatchScene)));
}

engine::Coroutine BundlePatcher::DownloadConfig(
    std::function<void(const std::string&)> onFinishDownloadConfig, engine::Handler<> moveToPatchScene) {
    co_await Download(StartDownloads({ConfigFile(_configAssetPath, std::move(onFinishDownloadConfig))}), 0);
    co_await Download(StartDownloads({LanguageFile(CurrentLanguage()), ResourcesMapFile()}), 0);
    moveToPatchScene();
}

void BundlePatcher::RestartIfOutdated(engine::Handler<> otherwise) {
    BundlePatcher* const patcher = Instance();
    if (!patcher || ServiceManager::Instance().platformConfig.Version.empty()) return otherwise();
    const auto isNew = std::make_shared<bool>(false);
    const auto compare = [isNew](const std::string& json) {
        const auto& service = ServiceManager::Instance();
        const auto there = service.ParsePlatformConfig(json), &here = service.platformConfig;
        *isNew = there.Version != here.Version || there.TableVersion != here.TableVersion;
    };
    const auto config = ConfigFile(patcher->_configAssetPath, compare);
    const auto answered = [config, isNew, otherwise](const engine::HttpResponse& answer) {
        if (answer.IsFile()) config.DecryptAndApply(answer.body);
        if (!*isNew) return otherwise();
        Define::QivClient()->SceneSwitcher()->SwitchScene(eSceneName::firstScene);
    };
    engine::Http::Get({.url = config.Url, .priority = kFilePriority, .timeout = kGlance},
                      {patcher, answered});
}

// ---- the patch scene ----

void BundlePatcher::StartBundlePreDownload(engine::Ref<engine::Component> routineHost, engine::Handler<> next,
                                           OnProgress progress) {
    _progressCallback = std::move(progress);
    _progress = 0;
    routineHost->RunCoroutine(RunPreDownload(std::move(next)));
}

engine::Coroutine BundlePatcher::RunPreDownload(engine::Handler<> next) {
    co_await PreDownload();
    _progressCallback = {};
    next();
}

engine::Coroutine BundlePatcher::PreDownload() {
    Requests tables = StartDownloads(DataTables()),
             agreements = StartDownloads(Agreements(CurrentLanguage()));
    _manifest = StartDownloads({ManifestFile()});
    co_await Download(std::move(tables), kAfterTables);
    if (!agreements.empty()) co_await Download(std::move(agreements), kAfterAgreements);
}

struct DownloadedBundlePatcher::Bundles {
    std::vector<const QivData::ResourcesMap::Info*> missing;
    std::size_t total = 0, asked = 0, done = 0;
};

void DownloadedBundlePatcher::Fetch() {
    const auto files = std::exchange(_bundles->missing, {});
    _bundles->asked = files.size();
    for (const auto* file : files) {
        const auto answer = [bundles = _bundles, file](bool isHere) {
            --bundles->asked;
            if (isHere || !AssetBundles::AssetBundleManager::ShouldRetry(file->QivABData))
                ++bundles->done;
            else
                bundles->missing.push_back(file);
        };
        AssetBundles::AssetBundleManager::Fetch(file->QivABData, file->Manifest, kBundlePriority,
                                                {this, answer});
    }
}

void DownloadedBundlePatcher::ReportBundleProgress() {
    if (!_bundles || _bundles->total == 0) return;
    const auto total = static_cast<float>(_bundles->total);
    const float done = static_cast<float>(_bundles->done) + engine::Http::ProgressOfRunningDownloads();
    ReportProgress(kAfterBundles * std::min(done, total - 1) / total);
}

// They are on their way while the tables are read.
engine::Coroutine DownloadedBundlePatcher::PreDownload() {
    _bundles = std::make_shared<Bundles>();
    std::unordered_set<std::string> seen;  // several assets share a bundle
    for (const auto& record : GameData::getResourcesTable()->GetDataList())
        if (seen.insert(record.QivABData).second) _bundles->missing.push_back(&record);
    _bundles->total = _bundles->missing.size();
    Fetch();
    co_await BundlePatcher::PreDownload();

    for (int failures = 0; _bundles->done < _bundles->total;) {
        ReportBundleProgress();
        if (_bundles->asked == 0) {
            const std::string& first = _bundles->missing.front()->QivABData;
            const bool isReached = AssetBundles::AssetBundleManager::HasHostAnswered(first);
            co_await WaitBeforeRetry(++failures, isReached ? first : "");
            Fetch();
        }
        co_await engine::NextFrame();
    }
    ReportBundleProgress();
    _bundles = nullptr;
}

engine::Coroutine BundlePatcher::DownloadAssetBundleManifest() {
    Requests manifest = std::exchange(_manifest, {});
    co_await Download(manifest.empty() ? StartDownloads({ManifestFile()}) : std::move(manifest), _progress);
}

// ---- a change of language ----

engine::Coroutine BundlePatcher::DownloadLanguageDataFile(int languageType, engine::Handler<bool> answer) {
    Files files = Agreements(languageType);
    files.insert(files.begin(), LanguageFile(languageType));
    Requests requests = StartDownloads(std::move(files));
    for (auto& [file, fetched, absences] : requests)
        while (fetched && !*fetched) co_await engine::NextFrame();
    bool hasTexts = false;
    for (auto& [file, fetched, absences] : requests) {
        const bool isHere = !fetched || Take(file, **fetched);
        if (&file == &requests.front().file) hasTexts = isHere;
        if (!hasTexts) break;  // the agreements, too, stay as they are
    }
    answer(hasTexts);
}
