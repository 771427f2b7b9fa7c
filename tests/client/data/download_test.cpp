// From the host's files to open bundles, over a real connection.
#include <gtest/gtest.h>

#include <chrono>
#include <fstream>
#include <optional>
#include <thread>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/data/asset_bundle_manager.h"
#include "client/data/bundle_patcher.h"
#include "client/data/qiv_data_loader.h"
#include "client/data/tables/aes.h"
#include "client/data/tables/game_data.h"
#include "client/login/service_manager.h"
#include "engine/application/application.h"
#include "engine/assets/bundle.h"
#include "engine/assets/manifest.h"
#include "engine/assets/text_file.h"
#include "engine/core/files.h"
#include "engine/core/process_state.h"
#include "engine/net/http.h"
#include "engine/net/net_settings.h"
#include "engine/scene/world.h"
#include "tests/client/data/file_server.h"

using namespace engine;
using QivData::GameData;
using Lines = std::vector<std::string>;

namespace {

constexpr const char* kTables[] = {"WeaponProperties_Client",
                                   "BotLevelTable_Client",
                                   "CharacaterInfoTable_Client",
                                   "MapInfoTable_Client",
                                   "ModeInfoTable_Client",
                                   "SoundTable_Client",
                                   "ExpInfoTable_Client",
                                   "SlangTable_Client",
                                   "CreateCheckWordsTable_Client",
                                   "CostumeTable_Client",
                                   "WeaponSpawnNumTable_Client",
                                   "ServiceItemTable_Client",
                                   "ShopTable_Client",
                                   "ItemCategoryTable_Client",
                                   "ZombieInfo_Client",
                                   "ZombieRoundInfo_Client",
                                   "BuffSkillTable_Client",
                                   "ClanMarkTable_Client",
                                   "MissionInfoTable_Client",
                                   "ItemInfoTable_Client",
                                   "RandomboxTable_Client",
                                   "ConsumableItemTable_Client",
                                   "FixedItemTable_Client",
                                   "Eventdata_Client",
                                   "AttendanceRewardItemTable_Client",
                                   "PackageTable_Client",
                                   "EffectDataTable",
                                   "ItemPieceTable_Client",
                                   "RewardInfoTable_Client",
                                   "ZombieRewardTable_Client",
                                   "PVEMapData",
                                   "StringInfoTable_Client_ENG"};

struct Downloads : testing::Test, Object {
    const std::filesystem::path folder =
        std::filesystem::temp_directory_path() / ("downloads_test" + std::to_string(getpid()));
    FileServer host;
    Lines log, waited;
    World world{[this](const std::string& line) { log.push_back(line); }};
    Ref<Component> scene = Create("scene")->Add<Component>();
    std::vector<float> progress;
    std::function<void()> onFrame = [] {};

    Downloads() {
        for (const char* name : kTables) host.files["json/" + std::string(name) + ".json"] = Sealed("[]");
        host.files["json/ItemInfoTable_Client.json"] = Sealed(R"([{"ID":5,"LinkID":110000007}])");
        host.files["json/StringInfoTable_Client_ENG.json"] = Sealed(R"([{"Index":5,"Value":"Grüße"}])");
        host.files["json/PVEMapData.json"] = Sealed("{}");
        host.files["config.json"] = Configuration("8");
        host.files["agreements/ToS_en.txt"] = "Be kind.";
        host.files["agreements/PP_en.txt"] = "We keep nothing.";
        Manifest manifest;
        manifest.directDependencies = {{"page", {"atlas", "font"}}, {"atlas", {"font"}}};
        host.files["Android"] = Bundle::Write({{"AssetBundleManifest", "manifest", manifest.Write()}});
        std::string map;
        for (const char* name : {"page", "atlas", "font"}) {
            const auto& bytes = host.files[name] =
                Bundle::Write({{std::string("a_") + name, "text", std::string("text of ") + name}});
            map += std::string(map.empty() ? "[" : ",") + R"({"Name":"a_)" + name + R"(","QivABData":")" +
                   name + R"(","Manifest":")" + Bundle::ReadHash(bytes) + "\"}";
        }
        host.files["QivDataTable_Client.json"] = Sealed(map + "]");
    }
    ~Downloads() override {
        for (const auto& line : log) ADD_FAILURE() << "in the log: " << line;
        ProcessState::ResetAll();
        std::filesystem::remove_all(folder);
    }
    static std::string Configuration(const std::string& tables) {
        return R"({"AOS":{"US":{"production":{"Version":"7","BinaryVersion":"1.0.0","TableVersion":")" +
               tables + "\"}}}}";
    }
    static std::string Sealed(std::string text) {
        Utils::AES::Encrypt(text);
        return text;
    }

    bool HasBegunAnew() const {
        return std::ranges::count(log, "no such scene: firstScene") > 0;  // there are none here
    }

    // Time flies while the client waits for its next try.
    template <class Condition>
    [[nodiscard]] bool Until(Condition condition) {
        const auto start = std::chrono::steady_clock::now();
        while (!condition()) {
            if (HasBegunAnew()) return false;
            if (std::chrono::steady_clock::now() - start > std::chrono::seconds(100)) return false;
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            onFrame();
            world.RunFrame(world.clock.realTime + 0.1);
        }
        return true;
    }

    // What the first two scenes and the login ask for.
    [[nodiscard]] bool StartUp() {
        Application::Instance().dataFolder = folder;
        auto& service = ServiceManager::Instance();
        service.localizing.SetLocalizingType(eLocalizing::en);
        service.SetServiceRegion("US");
        Define::CreateQivDataLoader(eDataLoaderType::Predownload);
        BundlePatcher::CreateBundlePatcher(eDataLoaderType::Predownload);
        auto& patcher = *BundlePatcher::Instance();
        patcher.onRetryCountdown.Add({this, [this](int seconds, const std::string& file) {
                                          waited.push_back(file + " " + std::to_string(seconds));
                                      }});
        patcher.Init(host.Address());

        bool done = false;
        const auto hear = [&] { return Handler<>(this, [&done] { done = true; }); };
        patcher.StartDownloadConfig(scene, hear(), [this](const std::string& json) {
            auto& fresh = ServiceManager::Instance();
            fresh.serverURL.AssetURL = host.Address();
            fresh.platformConfig = fresh.ParsePlatformConfig(json);
        });
        if (!Until([&] { return done; })) return false;
        done = false;
        patcher.StartBundlePreDownload(scene, hear(), {this, [this](float p) { progress.push_back(p); }});
        if (!Until([&] { return done; })) return false;
        scene->RunCoroutine(patcher.DownloadAssetBundleManifest());
        auto& loader = *Define::QivDataLoader();
        if (!Until([&] {
                return !AssetBundles::AssetBundleManager::GetAssetbundleDependencies("page").empty();
            }))
            return false;
        loader.PreLoadBundle();
        return Until([&] { return !loader.IsDownloading(); });
    }
    void ExpectAllThere() {
        EXPECT_EQ(GameData::getStringInfoTable()->GetItem(5), "Grüße");
        EXPECT_EQ(GameData::getItemInfoTable()->GetItem(5)->LinkID, 110000007);
        for (const std::string name : {"page", "atlas", "font"}) {
            const auto asset = Define::QivDataLoader()->GetAsset<TextFile>("a_" + name);
            ASSERT_TRUE(asset) << name;
            EXPECT_EQ(asset->text, "text of " + name);
        }
    }
};

TEST_F(Downloads, TheSecondStartFetchesNoBundleAgain) {
    for (const bool cold : {true, false}) {
        SCOPED_TRACE(cold ? "cold" : "warm");
        ASSERT_TRUE(StartUp());
        ExpectAllThere();
        EXPECT_TRUE(std::ranges::is_sorted(progress));
        EXPECT_LT(progress.back(), 7);
        const Lines asked = host.TakeRequests();
        const auto count = [&](const std::string& start) {
            return std::ranges::count_if(asked, [&](const auto& file) { return file.starts_with(start); });
        };
        EXPECT_EQ(count("json/"), 32);
        EXPECT_EQ(count("json/ShopTable_Client.json?version=8"), 1);
        EXPECT_EQ(count("QivDataTable_Client.json?version=7_US"), 1);
        EXPECT_EQ(count("page?version=") + count("atlas?version=") + count("font?version="), cold ? 3 : 0);
        EXPECT_EQ(asked.size(), cold ? 40u : 37u);
        progress.clear();
        ProcessState::ResetGame();
    }
}

TEST_F(Downloads, WhateverTheHostDoesTheClientTriesAgainUntilItIsWell) {
    struct Case {
        const char* what;
        FileServer::Fault trouble;
        const char* file;
    };
    const Case cases[] = {
        {"silent", FileServer::NoAnswer, "config.json"},
        {"a hotel's page", FileServer::CaptivePortal, "config.json"},
        {"not there", FileServer::Missing, "json/StringInfoTable_Client_ENG.json"},
        {"stopped", FileServer::ClosedConnection, "QivDataTable_Client.json"},
        {"a damaged table", FileServer::Damaged, "json/ItemInfoTable_Client.json"},
        {"damaged effects", FileServer::Damaged, "json/EffectDataTable.json"},
        {"an empty table", FileServer::Empty, "json/ShopTable_Client.json"},
        {"a page for terms", FileServer::CaptivePortal, "agreements/ToS_en.txt"},
        {"a damaged bundle", FileServer::Damaged, "atlas"},
        {"a bundle cut in the middle", FileServer::Truncated, "page"},
        {"a damaged manifest", FileServer::Damaged, "Android"},
    };
    static constexpr FileServer::Fault kAnswered[] = {FileServer::Missing, FileServer::Damaged,
                                                      FileServer::Empty};
    FileServer::Fault trouble = FileServer::None;
    std::atomic<int> left = 0;
    std::string file;
    host.chooseFault = [&](const std::string& asked) {
        return asked == file && left-- > 0 ? trouble : FileServer::None;
    };
    for (const Case& now : cases) {
        SCOPED_TRACE(now.what);
        trouble = now.trouble;
        file = now.file;
        left = 2;
        waited.clear();
        onFrame = [&] {  // nobody waits long for what never comes, nor loses patience with a busy machine
            NetSettings::Instance().readTimeout =
                std::chrono::seconds(trouble == FileServer::NoAnswer && left > 0 ? 1 : 60);
        };
        onFrame();
        ASSERT_TRUE(StartUp());
        ExpectAllThere();
        const bool isThere = std::ranges::count(kAnswered, trouble) > 0;  // the player reads what is missing
        const std::string says = isThere ? file : "";
        const Lines expected{says + " 1", says + " 0", says + " 2", says + " 1", says + " 0"};
        EXPECT_EQ(waited, expected);
        EXPECT_GE(log.size(), 2u);
        log.clear();
        ProcessState::ResetGame();
        std::filesystem::remove_all(folder);
    }
}

TEST_F(Downloads, WhereNothingCanBeKeptTheGameStartsAllTheSame) {
    std::filesystem::create_directories(folder);
    std::ofstream(folder / "bundles");  // no folder can be made there
    ASSERT_TRUE(StartUp());
    ExpectAllThere();
    EXPECT_EQ(waited, Lines());
    log.clear();
}

TEST_F(Downloads, AnUpdateMeanwhileMakesAllBeginAnew) {
    Create("GameMain")->Add<QivClient>();
    host.chooseFault = [this](const std::string& asked) {
        if (asked != "atlas") return FileServer::None;
        host.files["config.json"] = Configuration("9");
        return FileServer::Damaged;
    };
    EXPECT_FALSE(StartUp());
    EXPECT_TRUE(HasBegunAnew());
    log.clear();
}

// The current one is another until then: its screens change once all is there.
TEST_F(Downloads, AChosenLanguageBringsItsTextsAndItsTerms) {
    host.files["json/StringInfoTable_Client_PTBR.json"] = Sealed(R"([{"Index":5,"Value":"Olá"}])");
    host.files["agreements/ToS_br.txt"] = "Seja gentil.";
    host.files["agreements/PP_br.txt"] = "Nada fica aqui.";
    ASSERT_TRUE(StartUp());
    std::optional<bool> hasTexts;
    const Handler<bool> answered(this, [&hasTexts](bool are) { hasTexts = are; });
    scene->RunCoroutine(
        BundlePatcher::Instance()->DownloadLanguageDataFile(static_cast<int>(eLocalizing::br), answered));
    ASSERT_TRUE(Until([&] { return hasTexts.has_value(); }));
    EXPECT_TRUE(*hasTexts);
    EXPECT_EQ(GameData::getStringInfoTable()->GetItem(5), "Olá");
    const Lines asked = host.TakeRequests();
    const auto isTerms = [](const std::string& file) { return file.starts_with("agreements/ToS_br.txt"); };
    EXPECT_TRUE(std::ranges::any_of(asked, isTerms));
}

TEST_F(Downloads, WhatTheHostLacksForGoodKeepsNobodyOut) {
    constexpr const char *kSpare = "json/ShopTable_Client.json", *kNeeded = "json/ItemInfoTable_Client.json";
    for (const int lack : {404, 410, 403}) {
        SCOPED_TRACE(lack);
        int left = 4;  // that one comes late, but it comes
        // At once, as a busy machine doesn't: what hasn't been answered isn't asked for again meanwhile.
        Http::SetMockServer([&, lack](const HttpRequest& request) -> HttpResponse {
            std::string file = request.url.substr(host.Address().size());
            file.resize(file.find('?'));
            const bool isAway = file == "page" || file == "agreements/ToS_en.txt" || file == kSpare ||
                                file == "json/PackageTable_Client.json" || (file == kNeeded && left-- > 0);
            return isAway ? HttpResponse{.status = lack}
                          : HttpResponse{.status = 200, .body = host.files.at(file)};
        });
        ASSERT_TRUE(StartUp());
        Lines expected;  // what is asked for again meanwhile has no wait of its own
        for (const auto& [file, tries] : {std::pair(kSpare, 2), {kNeeded, 2}, {"page", 3}})
            for (int pause = 1; pause < 1 << tries; pause *= 2)
                for (int seconds = pause; seconds >= 0; --seconds)
                    expected.push_back(file + (" " + std::to_string(seconds)));
        EXPECT_EQ(waited, expected);
        EXPECT_TRUE(GameData::getShopInfoTabel()->Infos.Info.empty());
        EXPECT_EQ(GameData::getItemInfoTable()->GetItem(5)->LinkID, 110000007);
        EXPECT_TRUE(Define::QivDataLoader()->GetAsset<TextFile>("a_atlas"));
        EXPECT_EQ(AssetBundles::AssetBundleManager::GetErrorKey(), 1);
        EXPECT_FALSE(AssetBundles::AssetBundleManager::ShouldRetryErrors());
        EXPECT_TRUE(log.back().ends_with("the host doesn't have the bundle page")) << log.back();
        log.clear();
        waited.clear();
        ProcessState::ResetGame();
    }
}

}  // namespace
