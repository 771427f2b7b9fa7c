#include "client/data/bundle_patcher.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <unordered_set>

#include "client/core/define.h"
#include "client/core/qiv_log.h"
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

constexpr int kLongestPause = 30;  // seconds between two tries
constexpr int kPriority = 256;
constexpr float kAfterTables = 1, kAfterAgreements = 2,
                kAfterBundles = 7;  // of the 10 that the patch scene shows

struct ThePatcher {
    engine::Owned<BundlePatcher> patcher;
};

using Fetched = std::shared_ptr<std::optional<engine::HttpAnswer>>;  // none while it is on its way

Fetched Fetch(const engine::Object* owner, const std::string& url) {
    const auto fetched = std::make_shared<std::optional<engine::HttpAnswer>>();
    engine::Http::Get({.url = url},
                      {owner, [fetched](const engine::HttpAnswer& answer) { *fetched = answer; }});
    return fetched;
}

// A web page is what a hotel's network answers in place of any file.
bool IsFile(const engine::HttpAnswer& answer) {
    const auto type = answer.headers.find("content-type");
    return answer.Ok() && (type == answer.headers.end() || !type->second.starts_with("text/html"));
}

bool Take(const DownloadFileSettingInfo& file, const engine::HttpAnswer& answer) {
    if (IsFile(answer)) return file.Take(answer.body);
    QivLog::LogError("not fetched: " + file.FileName + " " + std::to_string(answer.status) + " " +
                     answer.error);
    return false;
}

// ---- what there is to fetch ----

DownloadFileSettingInfo Table(const std::string& name, DownloadFileSettingInfo::OnText set) {
    const auto& service = ServiceManager::Instance();
    return {service.serverURL.AssetURL, name, service.platformConfig.TableVersion, std::move(set), true};
}

DownloadFileSettingInfo LanguageFile(int language) {
    static constexpr const char* kSuffixes[] = {"", "KOR", "ENG", "CN", "PTBR"};
    std::string suffix = ServiceManager::Instance().GetStringTableSuffix();
    if (engine::IsBlank(suffix) && language > 0 && language < 5) suffix = kSuffixes[language];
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

std::vector<DownloadFileSettingInfo> DataTables() {
    return {
        Table("json/WeaponProperties_Client.json", &GameData::SetWeaponInfo),
        Table("json/BotLevelTable_Client.json", &GameData::SetBotLevelInfo),
        Table("json/CharacaterInfoTable_Client.json", &GameData::SetCharacterInfoTable),
        Table("json/MapInfoTable_Client.json", &GameData::SetMapInfoTable),
        Table("json/ModeInfoTable_Client.json", &GameData::SetModeInfoTable),
        Table("json/SoundTable_Client.json", &GameData::SetSoundTableInfo),
        Table("json/ExpInfoTable_Client.json", &GameData::SetExpInfoTable),
        Table("json/SlangTable_Client.json", &GameData::SetSlangChatTable),
        Table("json/CreateCheckWordsTable_Client.json", &GameData::SetSlangNameTable),
        Table("json/WeaponSpawnNumTable_Client.json", &GameData::SetWeaponSpawnNumTable),
        Table("json/CostumeTable_Client.json", &GameData::SetCostumeTable),
        Table("json/ServiceItemTable_Client.json", &GameData::SetServiceItemTable),
        Table("json/ItemCategoryTable_Client.json", &GameData::SetItemCategoryTable),
        Table("json/ShopTable_Client.json", &GameData::SetShopItemTable),
        Table("json/ZombieInfo_Client.json", &GameData::SetZombieTable),
        Table("json/ZombieRoundInfo_Client.json", &GameData::SetZombieRoundInfoTable),
        Table("json/BuffSkillTable_Client.json", &GameData::SetBuffSkillTable),
        Table("json/ClanMarkTable_Client.json", &GameData::SetClanMarkTable),
        Table("json/MissionInfoTable_Client.json", &GameData::SetMissionInfoTable),
        Table("json/ItemInfoTable_Client.json", &GameData::SetItemInfoTable),
        Table("json/RandomboxTable_Client.json", &GameData::SetRandomBoxInfoTable),
        Table("json/ConsumableItemTable_Client.json", &GameData::SetConsumableInfo),
        Table("json/FixedItemTable_Client.json", &GameData::SetFixedItemTable),
        Table("json/Eventdata_Client.json", &GameData::SetEventDataTable),
        Table("json/AttendanceRewardItemTable_Client.json", &GameData::SetAttendanceRewardTable),
        Table("json/PackageTable_Client.json", &GameData::SetPackageInfoTable),
        Table("json/EffectDataTable.json", &SetEffects),
        Table("json/ItemPieceTable_Client.json", &GameData::SetItemPieceInfoTable),
        Table("json/RewardInfoTable_Client.json", &GameData::SetRewardInfoTable),
        Table("json/ZombieRewardTable_Client.json", &GameData::SetZombieRewordInfoTable),
        Table("json/PVEMapData.json", &MapTool::DataV2::MapDataManager::LoadDone),
    };
}

std::vector<DownloadFileSettingInfo> Agreements() {
    static constexpr const char* kLanguages[] = {"ko", "en", "cn", "br"};
    const int language = static_cast<int>(ServiceManager::Instance().localizingType());
    if (language < 1 || language > 4) {
        QivLog::LogError(" *** [ BundlePatcher.DownloadAgreements ] Localize System Not Initialized");
        return {};
    }
    const auto text = [&](const char* name, DownloadFileSettingInfo::OnText set) {
        auto file =
            Table(std::string("agreements/") + name + kLanguages[language - 1] + ".txt", std::move(set));
        file.IsEncrypt = false;
        return file;
    };
    return {text("ToS_", &PopupManager::SetTermsOfService), text("PP_", &PopupManager::SetPrivacyPolicy)};
}

}  // namespace

BundlePatcher::Files BundlePatcher::AllFiles() {
    Files files{LanguageFile(static_cast<int>(ServiceManager::Instance().localizingType())),
                ResourcesMapFile()};
    for (const auto& more : {DataTables(), Agreements()}) files.insert(files.end(), more.begin(), more.end());
    return files;
}

void BundlePatcher::CreateBundlePatcher(eDataLoaderType type) {
    auto& patcher = engine::ProcessState::Of<ThePatcher>().patcher;
    if (type == eDataLoaderType::Streaming) patcher.reset(new BundlePatcher);
    if (type == eDataLoaderType::Predownload) patcher.reset(new DownloadedBundlePatcher);
}

BundlePatcher* BundlePatcher::Instance() { return engine::ProcessState::Of<ThePatcher>().patcher.get(); }

void BundlePatcher::Report(float progress) {
    _progress = progress;
    _progressCallback(progress);
}

// ---- one file, or many ----

engine::Routine BundlePatcher::WaitForNextTry(int failures, std::string file) {
    for (int left = std::min(1 << std::min(failures - 1, 5), kLongestPause); left > 0; --left) {
        waiting(left, file);
        co_await engine::Seconds(1);
    }
    waiting(0, file);
}

engine::Routine BundlePatcher::Download(Files files, float progressUntil) {
    std::vector<Fetched> fetched;
    for (const auto& file : files) {
        const auto copy = file.LoadByResources();
        fetched.push_back(copy && file.Take(*copy) ? nullptr : Fetch(this, file.Url));
    }
    const float from = _progress,
                step = (progressUntil - from) / static_cast<float>(std::max(files.size(), std::size_t{1}));
    FrameBudget budget;
    for (std::size_t i = 0; i < files.size(); ++i) {
        Report(from + step * static_cast<float>(i));
        for (int failures = 0; fetched[i];) {
            while (!*fetched[i]) co_await engine::NextFrame();
            if (Take(files[i], **fetched[i])) break;
            co_await WaitForNextTry(++failures, files[i].FileName);
            fetched[i] = Fetch(this, files[i].Url);
        }
        fetched[i] = nullptr;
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
    routineHost->StartRoutine(DownloadConfig(std::move(onFinishDownloadConfig), std::move(moveToPatchScene)));
}

engine::Routine BundlePatcher::DownloadConfig(std::function<void(const std::string&)> onFinishDownloadConfig,
                                              engine::Handler<> moveToPatchScene) {
    const std::string now = engine::Date::Utc().Show("MM/dd/yyyy HH:mm:ss");  // so no copy on the way will do
    co_await Download({{_configAssetPath, "config.json", now, std::move(onFinishDownloadConfig), false}}, 0);
    const int language = static_cast<int>(ServiceManager::Instance().localizingType());
    co_await Download({LanguageFile(language), ResourcesMapFile()}, 0);
    moveToPatchScene();
}

// ---- the patch scene ----

void BundlePatcher::StartBundlePreDownload(engine::Ref<engine::Component> routineHost, engine::Handler<> next,
                                           OnProgress progress) {
    _progressCallback = std::move(progress);
    _progress = 0;
    routineHost->StartRoutine(RunPreDownload(std::move(next)));
}

engine::Routine BundlePatcher::RunPreDownload(engine::Handler<> next) {
    co_await PreDownload();
    _progressCallback = {};
    next();
}

engine::Routine BundlePatcher::PreDownload() {
    co_await Download(DataTables(), kAfterTables);
    const Files agreements = Agreements();
    if (!agreements.empty()) co_await Download(agreements, kAfterAgreements);
}

engine::Routine DownloadedBundlePatcher::PreDownload() {
    co_await BundlePatcher::PreDownload();

    struct Progress {
        std::size_t total = 0, done = 0;
        std::vector<const QivData::ResourcesMap::Info*> missing;
    };
    const auto progress = std::make_shared<Progress>();
    std::unordered_set<std::string> seen;  // several assets share a bundle
    for (const auto& record : GameData::getResourcesTable()->GetDataList())
        if (seen.insert(record.QivABData).second) progress->missing.push_back(&record);
    progress->total = progress->missing.size();
    const float from = _progress;

    for (int failures = 0; !progress->missing.empty();) {
        const auto files = std::exchange(progress->missing, {});
        const auto asked = std::make_shared<std::size_t>(files.size());
        for (const auto* file : files) {
            const auto answer = [this, progress, asked, file, from](bool isHere) {
                --*asked;
                if (!isHere && AssetBundles::AssetBundleManager::IsWorthAnotherTry(file->QivABData))
                    return progress->missing.push_back(file);
                const float part = static_cast<float>(progress->done++) / static_cast<float>(progress->total);
                Report(from + (kAfterBundles - from) * part);
            };
            AssetBundles::AssetBundleManager::Fetch(file->QivABData, file->Manifest, kPriority,
                                                    {this, answer});
        }
        while (*asked > 0) co_await engine::NextFrame();
        if (!progress->missing.empty())
            co_await WaitForNextTry(++failures, progress->missing.front()->QivABData);
    }
}

engine::Routine BundlePatcher::DownloadAssetBundleManifest() {
    const auto& service = ServiceManager::Instance();
    const auto take = [](const std::string& bytes) {
        const auto bundle = engine::Bundle::Open("manifest", bytes);
        const auto manifest = bundle ? bundle->Find<engine::Manifest>("AssetBundleManifest") : nullptr;
        if (!manifest) throw std::runtime_error("no manifest in it");
        AssetBundles::AssetBundleManager::SetManifest(manifest);
    };
    co_await Download({{service.serverURL.AssetURL, AssetBundles::Utility::GetPlatformName(),
                        service.platformConfig.Version, take, false}},
                      _progress);
}

// ---- a change of language ----

engine::Routine BundlePatcher::DownloadLanguageDataFile(int languageType, engine::Handler<bool> answer) {
    const DownloadFileSettingInfo file = LanguageFile(languageType);
    const auto copy = file.LoadByResources();
    if (copy && file.Take(*copy)) {
        answer(true);
        co_return;
    }
    const Fetched fetched = Fetch(this, file.Url);
    while (!*fetched) co_await engine::NextFrame();
    answer(Take(file, **fetched));
}
