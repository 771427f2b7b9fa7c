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

constexpr int kLongestPause = 30;                           // seconds between two tries
constexpr int kMostTries = 3;                               // of a host that lacks what isn't needed
constexpr std::chrono::seconds kGlance{4};                  // for what one can do without
constexpr int kFilePriority = 1000, kBundlePriority = 256;  // all are asked for at once
// Of the 10 that the patch scene shows.
constexpr float kAfterTables = 1, kAfterAgreements = 2, kAfterBundles = 7;

struct ThePatcher {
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
std::string MissingThere(const std::string& file, const engine::HttpResponse& answer) {
    return answer.IsFile() || answer.IsNotFound() ? file : "";
}

bool Take(const DownloadFileSettingInfo& file, const engine::HttpResponse& answer) {
    if (answer.IsFile()) return file.Take(answer.body);
    QivLog::LogError("not fetched: " + file.FileName + " " + std::to_string(answer.status) + " " +
                     answer.error);
    return false;
}

// Answers whether the game goes on without it, after the host has said so often that it hasn't got it.
bool CanBeLeftOut(const DownloadFileSettingInfo& file, int absences) {
    if (file.IsNeeded || absences < (file.Empty.empty() ? 1 : kMostTries)) return false;
    if (file.Empty.empty()) return true;
    QivLog::LogError("the host doesn't have " + file.FileName);
    file.OnHandleDownloadData(file.Empty);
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
DownloadFileSettingInfo SpareTable(const std::string& name, DownloadFileSettingInfo::OnText set,
                                   const std::string& empty = "[]") {
    DownloadFileSettingInfo file = Table(name, std::move(set));
    file.IsNeeded = false;
    file.Empty = empty;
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
        SpareTable("json/BotLevelTable_Client.json", &GameData::SetBotLevelInfo),
        Table("json/CharacaterInfoTable_Client.json", &GameData::SetCharacterInfoTable),
        Table("json/MapInfoTable_Client.json", &GameData::SetMapInfoTable),
        Table("json/ModeInfoTable_Client.json", &GameData::SetModeInfoTable),
        SpareTable("json/SoundTable_Client.json", &GameData::SetSoundTableInfo),
        SpareTable("json/ExpInfoTable_Client.json", &GameData::SetExpInfoTable),
        SpareTable("json/SlangTable_Client.json", &GameData::SetSlangChatTable),
        SpareTable("json/CreateCheckWordsTable_Client.json", &GameData::SetSlangNameTable),
        SpareTable("json/WeaponSpawnNumTable_Client.json", &GameData::SetWeaponSpawnNumTable),
        SpareTable("json/CostumeTable_Client.json", &GameData::SetCostumeTable),
        SpareTable("json/ServiceItemTable_Client.json", &GameData::SetServiceItemTable),
        SpareTable("json/ItemCategoryTable_Client.json", &GameData::SetItemCategoryTable),
        SpareTable("json/ShopTable_Client.json", &GameData::SetShopItemTable),
        SpareTable("json/ZombieInfo_Client.json", &GameData::SetZombieTable),
        SpareTable("json/ZombieRoundInfo_Client.json", &GameData::SetZombieRoundInfoTable),
        SpareTable("json/BuffSkillTable_Client.json", &GameData::SetBuffSkillTable),
        SpareTable("json/ClanMarkTable_Client.json", &GameData::SetClanMarkTable),
        SpareTable("json/MissionInfoTable_Client.json", &GameData::SetMissionInfoTable),
        Table("json/ItemInfoTable_Client.json", &GameData::SetItemInfoTable),
        SpareTable("json/RandomboxTable_Client.json", &GameData::SetRandomBoxInfoTable),
        SpareTable("json/ConsumableItemTable_Client.json", &GameData::SetConsumableInfo),
        SpareTable("json/FixedItemTable_Client.json", &GameData::SetFixedItemTable),
        SpareTable("json/Eventdata_Client.json", &GameData::SetEventDataTable),
        SpareTable("json/AttendanceRewardItemTable_Client.json", &GameData::SetAttendanceRewardTable),
        SpareTable("json/PackageTable_Client.json", &GameData::SetPackageInfoTable),
        SpareTable("json/EffectDataTable.json", &SetEffects),
        SpareTable("json/ItemPieceTable_Client.json", &GameData::SetItemPieceInfoTable),
        SpareTable("json/RewardInfoTable_Client.json", &GameData::SetRewardInfoTable),
        SpareTable("json/ZombieRewardTable_Client.json", &GameData::SetZombieRewordInfoTable),
        SpareTable("json/PVEMapData.json", &MapTool::DataV2::MapDataManager::LoadDone, "{}"),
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
    for (auto& file : files) file.IsEncrypt = file.IsNeeded = false;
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
    auto& patcher = engine::ProcessState::Of<ThePatcher>().patcher;
    if (type == eDataLoaderType::Streaming) patcher.reset(new BundlePatcher);
    if (type == eDataLoaderType::Predownload) patcher.reset(new DownloadedBundlePatcher);
}

BundlePatcher* BundlePatcher::Instance() { return engine::ProcessState::Of<ThePatcher>().patcher.get(); }

void BundlePatcher::Report(float progress) {
    _progress = std::max(_progress, progress);
    _progressCallback(_progress);
}

// ---- one file, or many ----

engine::Coroutine BundlePatcher::WaitForNextTry(int failures, std::string missing) {
    for (int left = std::min(1 << std::min(failures - 1, 5), kLongestPause); left > 0; --left) {
        waiting(left, missing);
        co_await engine::Seconds(1);
    }
    waiting(0, missing);
    FollowUpdate({});  // the host may have something else by now
}

BundlePatcher::Requests BundlePatcher::Ask(Files files) {
    Requests requests;
    for (auto& file : files) {
        const auto copy = file.LoadByResources();
        const bool isHere = copy && file.Take(*copy);
        auto answer = isHere ? nullptr : Fetch(this, file.Url);
        requests.push_back({std::move(file), std::move(answer)});
    }
    return requests;
}

// For the one that was waited for, and for all after it that haven't come either: they don't wait one by one.
void BundlePatcher::AskAgain(Requests& requests, std::size_t first) {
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
        Report(from + step * static_cast<float>(i));
        for (int failures = 0; answer;) {
            for (; !*answer; co_await engine::NextFrame()) ReportOthers();
            if (Take(file, **answer)) break;
            if ((*answer)->IsNotFound() && CanBeLeftOut(file, absences + 1)) break;
            hasCertificateDateError = (*answer)->hasCertificateDateError;
            co_await WaitForNextTry(++failures, MissingThere(file.FileName, **answer));
            AskAgain(requests, i);
        }
        answer = nullptr;
        if (!budget.Spent()) continue;
        co_await engine::NextFrame();
        budget = {};
    }
    Report(progressUntil);
}

// ---- the boot scene ----

void BundlePatcher::StartDownloadConfig(engine::Ref<engine::Component> routineHost,
                                        engine::Handler<> moveToPatchScene,
                                        std::function<void(const std::string&)> onFinishDownloadConfig) {
    routineHost->RunCoroutine(DownloadConfig(std::move(onFinishDownloadConfig), std::move(moveToPatchScene)));
}

engine::Coroutine BundlePatcher::DownloadConfig(
    std::function<void(const std::string&)> onFinishDownloadConfig, engine::Handler<> moveToPatchScene) {
    co_await Download(Ask({ConfigFile(_configAssetPath, std::move(onFinishDownloadConfig))}), 0);
    co_await Download(Ask({LanguageFile(CurrentLanguage()), ResourcesMapFile()}), 0);
    moveToPatchScene();
}

void BundlePatcher::FollowUpdate(engine::Handler<> otherwise) {
    BundlePatcher* const patcher = Instance();
    if (!patcher || ServiceManager::Instance().platformConfig.Version.empty()) return otherwise();
    const auto isNew = std::make_shared<bool>(false);
    const auto compare = [isNew](const std::string& json) {
        const auto& service = ServiceManager::Instance();
        const auto there = service.PlatformConfigIn(json), &here = service.platformConfig;
        *isNew = there.Version != here.Version || there.TableVersion != here.TableVersion;
    };
    const auto config = ConfigFile(patcher->_configAssetPath, compare);
    const auto answered = [config, isNew, otherwise](const engine::HttpResponse& answer) {
        if (answer.IsFile()) config.Take(answer.body);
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
    Requests tables = Ask(DataTables()), agreements = Ask(Agreements(CurrentLanguage()));
    _manifest = Ask({ManifestFile()});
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
            if (isHere || !AssetBundles::AssetBundleManager::IsWorthAnotherTry(file->QivABData))
                ++bundles->done;
            else
                bundles->missing.push_back(file);
        };
        AssetBundles::AssetBundleManager::Fetch(file->QivABData, file->Manifest, kBundlePriority,
                                                {this, answer});
    }
}

void DownloadedBundlePatcher::ReportOthers() {
    if (!_bundles || _bundles->total == 0) return;
    const auto total = static_cast<float>(_bundles->total);
    const float done = static_cast<float>(_bundles->done) + engine::Http::ProgressOfRunningDownloads();
    Report(kAfterBundles * std::min(done, total - 1) / total);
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
        ReportOthers();
        if (_bundles->asked == 0) {
            const std::string& first = _bundles->missing.front()->QivABData;
            const bool isReached = AssetBundles::AssetBundleManager::IsReached(first);
            co_await WaitForNextTry(++failures, isReached ? first : "");
            Fetch();
        }
        co_await engine::NextFrame();
    }
    ReportOthers();
    _bundles = nullptr;
}

engine::Coroutine BundlePatcher::DownloadAssetBundleManifest() {
    Requests manifest = std::exchange(_manifest, {});
    co_await Download(manifest.empty() ? Ask({ManifestFile()}) : std::move(manifest), _progress);
}

// ---- a change of language ----

engine::Coroutine BundlePatcher::DownloadLanguageDataFile(int languageType, engine::Handler<bool> answer) {
    Files files = Agreements(languageType);
    files.insert(files.begin(), LanguageFile(languageType));
    Requests requests = Ask(std::move(files));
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
