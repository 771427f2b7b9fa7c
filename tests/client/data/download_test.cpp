// Downloads everything that the game needs at its start from a real web server, which has all kinds of
// faults.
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
#include "engine/core/global_objects.h"
#include "engine/net/http.h"
#include "engine/net/net_settings.h"
#include "engine/scene/world.h"
#include "tests/client/data/file_server.h"

using namespace engine;
using QivData::GameData;
using Lines = std::vector<std::string>;

namespace {

// The tables that a start in English requests from the folder json, 32 in all. The first test
// checks that number, so a new table has to be added both here and there.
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

// Starts the game up to the point at which the login would open.
struct StartupDownloads : testing::Test, Object {
    // The process id keeps tests that run at the same time from sharing a cache.
    const std::filesystem::path cacheFolder =
        std::filesystem::temp_directory_path() / ("downloads_test" + std::to_string(getpid()));
    FileServer server;
    // Declared before the world, whose callback writes to it: members are destroyed in reverse
    // order, so the log still exists while the world is torn down.
    Lines log;
    Lines retryCountdowns;  // the missing file, if it is known, and the seconds until the next try
    World world{[this](const std::string& line) { log.push_back(line); }};
    // Runs the coroutines of the downloads, as a component of a real scene would.
    Ref<Component> scene = Create("scene")->Add<Component>();
    std::vector<float> progress;  // as the patch scene shows it, from 0 to 10
    // RunUntil calls this before each frame. A test can replace it to change settings while
    // downloads are running.
    std::function<void()> onFrame = [] {};

    StartupDownloads() {
        // Gives each table an encrypted empty list first. The lines below replace the few whose
        // content matters.
        for (const char* name : kTables) server.files["json/" + std::string(name) + ".json"] = Encrypt("[]");
        // This item and the text with index 5 are what ExpectEverythingLoaded looks for. The
        // umlauts show that UTF-8 survives encryption and parsing.
        server.files["json/ItemInfoTable_Client.json"] = Encrypt(R"([{"ID":5,"LinkID":110000007}])");
        server.files["json/StringInfoTable_Client_ENG.json"] = Encrypt(R"([{"Index":5,"Value":"Grüße"}])");
        // This table is an object and not a list of rows.
        server.files["json/PVEMapData.json"] = Encrypt("{}");
        server.files["config.json"] = Configuration("8");
        server.files["agreements/ToS_en.txt"] = "Be kind.";
        server.files["agreements/PP_en.txt"] = "We keep nothing.";
        Manifest manifest;
        // The page needs the atlas and the font, and the atlas needs the font too. StartGame
        // recognizes the loaded manifest by the dependencies of the page.
        manifest.directDependencies = {{"page", {"atlas", "font"}}, {"atlas", {"font"}}};
        // The manifest is itself an asset in a bundle, which is named after the platform.
        server.files["Android"] = Bundle::Write({{"AssetBundleManifest", "manifest", manifest.Write()}});
        std::string assetRows;
        for (const char* name : {"page", "atlas", "font"}) {
            // The bundle lies at the root of the server under its bare name and has one text
            // asset, such as a_page with "text of page".
            const auto& bundle = server.files[name] =
                Bundle::Write({{std::string("a_") + name, "text", std::string("text of ") + name}});
            // The row connects the asset with its bundle and the bundle's hash. The hash is read
            // from the bytes just written, so table and bundle agree.
            assetRows += std::string(assetRows.empty() ? "[" : ",") + R"({"Name":"a_)" + name +
                         R"(","QivABData":")" + name + R"(","Manifest":")" + Bundle::ReadHash(bundle) + "\"}";
        }
        server.files["QivDataTable_Client.json"] = Encrypt(assetRows + "]");
    }
    // Each line left in the log fails the test. Tests that expect messages therefore have to clear
    // the log before they end.
    ~StartupDownloads() override {
        for (const auto& line : log) ADD_FAILURE() << "in the log: " << line;
        GlobalObjects::ResetAll();
        std::filesystem::remove_all(cacheFolder);
    }
    // The first version is 7, which appears in the address of the asset table. The table version
    // is a parameter, because it appears in the addresses of the tables and one test raises it.
    static std::string Configuration(const std::string& tableVersion) {
        return R"({"AOS":{"US":{"production":{"Version":"7","BinaryVersion":"1.0.0","TableVersion":")" +
               tableVersion + "\"}}}}";
    }
    // Takes a copy of the text, because AES::Encrypt changes its argument in place.
    static std::string Encrypt(std::string text) {
        Utils::AES::Encrypt(text);
        return text;
    }

    // The test has no scenes, so the game logs an error when it wants to start again from the first one.
    bool HasRestarted() const { return std::ranges::count(log, "no such scene: firstScene") > 0; }

    // Returns false if the game restarts, or if the condition isn't fulfilled within 100 seconds. Game time
    // passes much faster than real time, so that waiting for a retry doesn't slow the test down.
    template <class Condition>
    [[nodiscard]] bool RunUntil(Condition condition) {
        const auto start = std::chrono::steady_clock::now();
        while (!condition()) {
            // After a restart the condition would probably stay false, so waiting for the time
            // limit would be pointless.
            if (HasRestarted()) return false;
            // The limit uses the real clock, since the world's clock runs ahead of it.
            if (std::chrono::steady_clock::now() - start > std::chrono::seconds(100)) return false;
            // Leaves real time for the network between frames, because answers don't arrive any
            // faster when game time does.
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            onFrame();
            world.RunFrame(world.clock.realTime + 0.1);
        }
        return true;
    }

    // Downloads what the boot scene, the patch scene and the login need. Returns false if that fails.
    [[nodiscard]] bool StartGame() {
        // The cache folder, language and region have to be set before the downloads begin, since
        // they decide where files are stored and which ones are requested.
        Application::Instance().dataFolder = cacheFolder;
        auto& service = ServiceManager::Instance();
        service.localizing.SetLocalizingType(eLocalizing::en);
        service.SetServiceRegion("US");
        Define::CreateQivDataLoader(eDataLoaderType::Predownload);
        BundlePatcher::CreateBundlePatcher(eDataLoaderType::Predownload);
        auto& patcher = *BundlePatcher::Instance();
        // Records entries like "page 2". If the file isn't known, the entry starts with the space,
        // as in " 2".
        const auto onRetryCountdown = [this](int seconds, const std::string& missingFile) {
            retryCountdowns.push_back(missingFile + " " + std::to_string(seconds));
        };
        patcher.onRetryCountdown.Add({this, onRetryCountdown});
        patcher.Init(server.Address());

        bool isFinished = false;
        const Handler<> onFinished(this, [&isFinished] { isFinished = true; });
        // The address for all further files and the platform's versions come from the
        // configuration. They have to be in place before the next stage starts.
        patcher.StartDownloadConfig(scene, onFinished, [this](const std::string& json) {
            auto& currentService = ServiceManager::Instance();
            currentService.serverURL.AssetURL = server.Address();
            currentService.platformConfig = currentService.ParsePlatformConfig(json);
        });
        if (!RunUntil([&] { return isFinished; })) return false;
        // Both stages use the same handler, so without this reset the second wait would end at
        // once.
        isFinished = false;
        patcher.StartBundlePreDownload(scene, onFinished,
                                       {this, [this](float value) { progress.push_back(value); }});
        if (!RunUntil([&] { return isFinished; })) return false;
        // This coroutine has no handler for its end, so the next wait looks for its result
        // instead.
        scene->RunCoroutine(patcher.DownloadAssetBundleManifest());
        const auto hasManifest = [] {
            return !AssetBundles::AssetBundleManager::GetAssetbundleDependencies("page").empty();
        };
        if (!RunUntil(hasManifest)) return false;
        auto& loader = *Define::QivDataLoader();
        // Comes last, because loading bundles needs both the asset table and the manifest.
        loader.PreLoadBundle();
        return RunUntil([&] { return !loader.IsDownloading(); });
    }
    void ExpectEverythingLoaded() {
        EXPECT_EQ(GameData::getStringInfoTable()->GetItem(5), "Grüße");
        EXPECT_EQ(GameData::getItemInfoTable()->GetItem(5)->LinkID, 110000007);
        for (const std::string name : {"page", "atlas", "font"}) {
            const auto asset = Define::QivDataLoader()->GetAsset<TextFile>("a_" + name);
            // A failed ASSERT leaves only this function. The calling test goes on but counts as
            // failed.
            ASSERT_TRUE(asset) << name;
            EXPECT_EQ(asset->text, "text of " + name);
        }
    }
};

TEST_F(StartupDownloads, TheSecondStartTakesBundlesFromTheCache) {
    for (const bool isFirstStart : {true, false}) {
        SCOPED_TRACE(isFirstStart ? "first start" : "second start");
        ASSERT_TRUE(StartGame());
        ExpectEverythingLoaded();
        // The progress bar must not jump back.
        EXPECT_TRUE(std::ranges::is_sorted(progress));
        // These downloads fill less than 7 of the 10 units, because the bundles are loaded after
        // them.
        EXPECT_LT(progress.back(), 7);
        const Lines requests = server.TakeRequests();
        // Compares only the start of each path, because the version follows as a query.
        const auto count = [&](const std::string& start) {
            return std::ranges::count_if(requests, [&](const auto& path) { return path.starts_with(start); });
        };
        // On the second start the bundles come from the cache folder, so none is requested.
        const auto bundleRequests = count("page?version=") + count("atlas?version=") + count("font?version=");
        EXPECT_EQ(count("json/"), 32);
        EXPECT_EQ(count("json/ShopTable_Client.json?version=8"), 1);
        EXPECT_EQ(count("QivDataTable_Client.json?version=7_US"), 1);
        EXPECT_EQ(bundleRequests, isFirstStart ? 3 : 0);
        // 32 tables, the configuration, two agreements, the asset table and the manifest make 37.
        // The first start adds three bundles.
        EXPECT_EQ(requests.size(), isFirstStart ? 40u : 37u);
        // The second start begins at a low value again, which would break the check for rising
        // progress.
        progress.clear();
        // Resets the game but leaves the cache folder, which is what the second round is about.
        GlobalObjects::ResetGame();
    }
}

TEST_F(StartupDownloads, EveryFaultOfTheServerIsRetriedUntilItIsGone) {
    struct Case {
        const char* description;
        FileServer::Fault fault;
        const char* file;
    };
    const Case cases[] = {
        {"no answer", FileServer::NoAnswer, "config.json"},
        {"a login page instead of the configuration", FileServer::CaptivePortal, "config.json"},
        {"missing texts", FileServer::Missing, "json/StringInfoTable_Client_ENG.json"},
        {"a closed connection", FileServer::ClosedConnection, "QivDataTable_Client.json"},
        {"a damaged table", FileServer::Damaged, "json/ItemInfoTable_Client.json"},
        {"damaged effects", FileServer::Damaged, "json/EffectDataTable.json"},
        {"an empty table", FileServer::Empty, "json/ShopTable_Client.json"},
        {"a login page instead of the terms", FileServer::CaptivePortal, "agreements/ToS_en.txt"},
        {"a damaged bundle", FileServer::Damaged, "atlas"},
        {"a truncated bundle", FileServer::Truncated, "page"},
        {"a damaged manifest", FileServer::Damaged, "Android"},
    };
    // After these faults, the player reads which file the server lacks.
    static constexpr FileServer::Fault kFaultsThatNameTheFile[] = {FileServer::Missing, FileServer::Damaged,
                                                                   FileServer::Empty};
    FileServer::Fault fault = FileServer::None;
    // The server asks for faults while it answers requests, outside the test's own flow, so the
    // counter is atomic.
    std::atomic<int> remainingFaults = 0;
    std::string faultyFile;
    server.chooseFault = [&](const std::string& file) {
        // The counter goes down only for the faulty file, because && skips the second part for
        // others. Once it is used up, the file is served normally.
        return file == faultyFile && remainingFaults-- > 0 ? fault : FileServer::None;
    };
    // A short timeout while the server doesn't answer keeps the test fast. Otherwise the timeout is long, so
    // that a busy machine doesn't cause further failures.
    onFrame = [&] {
        // The timeout goes back to 60 seconds as soon as no faults remain, so that the successful
        // try has enough time.
        const bool isServerSilent = fault == FileServer::NoAnswer && remainingFaults > 0;
        NetSettings::Instance().readTimeout = std::chrono::seconds(isServerSilent ? 1 : 60);
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(test.description);
        fault = test.fault;
        faultyFile = test.file;
        // Two failures are enough to see that the delay grows from one try to the next.
        remainingFaults = 2;
        retryCountdowns.clear();
        // Sets the timeout for this case before the first request goes out, which happens before
        // the first frame.
        onFrame();
        ASSERT_TRUE(StartGame());
        ExpectEverythingLoaded();
        // The other faults leave no name in the countdown, because the player should check the
        // connection rather than the server.
        const bool isFileNamed = std::ranges::count(kFaultsThatNameTheFile, fault) > 0;
        const std::string name = isFileNamed ? faultyFile : "";
        // The first failure counts down from 1 and the second from 2, both to 0. The third try
        // succeeds.
        const Lines expected{name + " 1", name + " 0", name + " 2", name + " 1", name + " 0"};
        EXPECT_EQ(retryCountdowns, expected);
        // Each of the two failures has left at least one line. The wording depends on the fault
        // and isn't checked.
        EXPECT_GE(log.size(), 2u);
        log.clear();
        GlobalObjects::ResetGame();
        // Without this, the bundles would come from the cache in the next case, and faults in
        // "atlas" or "page" would have no request to hit.
        std::filesystem::remove_all(cacheFolder);
    }
}

TEST_F(StartupDownloads, TheGameStartsWithoutACacheFolder) {
    std::filesystem::create_directories(cacheFolder);
    // The folder can't be created while a file has its name, so nothing can be stored. The bundles
    // must then be used straight from the download.
    std::ofstream(cacheFolder / "bundles");  // a file where the cache's folder should be
    ASSERT_TRUE(StartGame());
    ExpectEverythingLoaded();
    // Problems with the cache must not count as failed downloads, so no countdown may appear.
    // Messages in the log are allowed.
    EXPECT_EQ(retryCountdowns, Lines());
    log.clear();
}

TEST_F(StartupDownloads, AnUpdateOfTheServerRestartsTheGame) {
    Create("GameMain")->Add<QivClient>();
    // The server gets new tables just as the client downloads a bundle. The damaged answer makes
    // the client try again, and it then has to notice the new version instead of repeating the old
    // request.
    server.chooseFault = [this](const std::string& file) {
        if (file != "atlas") return FileServer::None;
        // The fault is chosen anew for each request, but repeating this assignment changes
        // nothing.
        server.files["config.json"] = Configuration("9");
        return FileServer::Damaged;
    };
    // StartGame also returns false when time runs out, so the next line checks that a restart was
    // the reason.
    EXPECT_FALSE(StartGame());
    EXPECT_TRUE(HasRestarted());
    log.clear();
}

TEST_F(StartupDownloads, AChosenLanguageBringsItsTextsAndAgreements) {
    // The language has two short names: PTBR for the table of texts and br for the agreements.
    server.files["json/StringInfoTable_Client_PTBR.json"] = Encrypt(R"([{"Index":5,"Value":"Olá"}])");
    server.files["agreements/ToS_br.txt"] = "Seja gentil.";
    server.files["agreements/PP_br.txt"] = "Nada fica aqui.";
    // The game first starts in English, so the new text has to replace one that is already loaded.
    ASSERT_TRUE(StartGame());
    // Empty until the answer arrives, which keeps "not finished" apart from "finished without
    // texts".
    std::optional<bool> result;
    const Handler<bool> onAnswer(this, [&result](bool hasTexts) { result = hasTexts; });
    scene->RunCoroutine(BundlePatcher::Instance()->DownloadLanguageDataFile(eLocalizing::br, onAnswer));
    ASSERT_TRUE(RunUntil([&] { return result.has_value(); }));
    EXPECT_TRUE(*result);
    // Index 5 was "Grüße" after the start.
    EXPECT_EQ(GameData::getStringInfoTable()->GetItem(5), "Olá");
    const Lines requests = server.TakeRequests();
    const auto isTermsOfService = [](const std::string& path) {
        return path.starts_with("agreements/ToS_br.txt");
    };
    EXPECT_TRUE(std::ranges::any_of(requests, isTermsOfService));
}

TEST_F(StartupDownloads, TheGameStartsWithoutOptionalFilesThatTheServerLacks) {
    constexpr const char *kOptionalTable = "json/ShopTable_Client.json",
                         *kRequiredTable = "json/ItemInfoTable_Client.json";
    for (const int status : {404, 410, 403}) {
        SCOPED_TRACE(status);
        // Declared inside the loop, so each status starts with four failures. Three fall together
        // with the tries of the shop table, and the fourth follows this table's own first
        // countdown. The try after its second countdown succeeds.
        int failuresOfRequiredTable = 4;
        // This server answers immediately, because the order of the retries depends on it: files that haven't
        // been answered yet aren't requested again together with the others.
        Http::SetMockServer([&, status](const HttpRequest& request) -> HttpResponse {
            // What remains after the server's address is the key in server.files.
            std::string file = request.url.substr(server.Address().size());
            // Cuts off the query. Each address must have one, since resize would throw if find
            // returned npos.
            file.resize(file.find('?'));
            // These four files stay missing for the whole start, and the game has to get by
            // without them.
            const bool isOptionalFile = file == "page" || file == "agreements/ToS_en.txt" ||
                                        file == kOptionalTable || file == "json/PackageTable_Client.json";
            // Only requests for the required table use up its failures, because && is evaluated
            // from the left.
            const bool isMissing =
                isOptionalFile || (file == kRequiredTable && failuresOfRequiredTable-- > 0);
            // The function at throws for a file that the fixture doesn't provide, so an unexpected
            // request can't pass unnoticed.
            return isMissing ? HttpResponse{.status = status}
                             : HttpResponse{.status = 200, .body = server.files.at(file)};
        });
        ASSERT_TRUE(StartGame());
        // Counts down 1, then 2 and 4 seconds. The other missing files are requested again together with
        // these, and so have no countdown of their own.
        Lines expectedCountdowns;
        // Two tries mean the delays 1 and 2, three mean 1, 2 and 4. The page therefore counts 1 0,
        // 2 1 0 and 4 3 2 1 0. The tables come first, since bundles are loaded only after them.
        for (const auto& [file, tries] : {std::pair(kOptionalTable, 2), {kRequiredTable, 2}, {"page", 3}})
            for (int delay = 1; delay < 1 << tries; delay *= 2)
                for (int seconds = delay; seconds >= 0; --seconds)
                    expectedCountdowns.push_back(file + (" " + std::to_string(seconds)));
        EXPECT_EQ(retryCountdowns, expectedCountdowns);
        // A missing optional table acts like an empty one, so code that reads it finds a list
        // without entries.
        EXPECT_TRUE(GameData::getShopInfoTabel()->Infos.Info.empty());
        EXPECT_EQ(GameData::getItemInfoTable()->GetItem(5)->LinkID, 110000007);
        // The atlas must load although the page, which depends on it, is missing.
        EXPECT_TRUE(Define::QivDataLoader()->GetAsset<TextFile>("a_atlas"));
        EXPECT_EQ(AssetBundles::AssetBundleManager::GetErrorKey(), 1);
        // Even after one more counted failure, the manager must not ask for another round for the
        // missing page.
        AssetBundles::AssetBundleManager::CountFailedTries();
        EXPECT_FALSE(AssetBundles::AssetBundleManager::ShouldRetryErrors());
        EXPECT_TRUE(log.back().ends_with("the host doesn't have the bundle page")) << log.back();
        // The messages about missing files are expected here. Left in place, they would fail the
        // test in the destructor, and old countdowns would spoil the comparison for the next
        // status.
        log.clear();
        retryCountdowns.clear();
        GlobalObjects::ResetGame();
    }
}

}  // namespace
