// Which bundles are opened when, what happens if one is missing, and which bundles are closed again.
#include "client/core/define.h"
#include "client/core/ui/localizing_system_manager.h"
#include "client/core/ui/ui_label_ex.h"
#include "client/data/asset_bundle_manager.h"
#include "client/data/qiv_data_loader.h"
#include "client/data/tables/game_data.h"
#include "engine/application/application.h"
#include "engine/assets/bundle.h"
#include "engine/assets/font.h"
#include "engine/assets/manifest.h"
#include "engine/assets/material.h"
#include "engine/net/http.h"
#include "engine/ui/atlas.h"
#include "engine/ui/shared_font.h"
#include "tests/test_app.h"

using namespace engine;
using AssetBundles::AssetBundleManager;
using Lines = std::vector<std::string>;

namespace {

// A server with some bundles, each of which holds one asset: the bundle "page" holds the asset "in page".
struct BundleLoader : testing::Test, Object {
    // The process ID keeps apart the caches of test programs that run at the same time.
    const std::filesystem::path cacheFolder =
        std::filesystem::temp_directory_path() / ("loader_test" + std::to_string(getpid()));
    TestApp stage;
    std::map<std::string, std::string> bundlesOnServer;  // by name; a test can remove or damage them
    std::map<std::string, Bundle::AssetToPack> assets;   // by bundle; those that a test doesn't set are texts
    Lines requestedBundles, calledHandlers;

    // Creates the loader, and the bundles with their direct dependencies.
    void StartLoader(std::map<std::string, Lines> dependencies, eDataLoaderType type, int parallelLoads = 1) {
        Application::Instance().dataFolder = cacheFolder;
        std::string assetRows;
        for (const auto& [bundle, dependenciesOfBundle] : dependencies) {
            // emplace keeps an asset that the test set before StartLoader. Otherwise "page" gets a
            // text named "in page" that contains "page".
            const auto& asset =
                assets.emplace(bundle, Bundle::AssetToPack{"in " + bundle, "text", bundle}).first->second;
            bundlesOnServer[bundle] = Bundle::Write({asset});
            // The hash is read from the bundle that was just written, so a row and its bundle
            // agree.
            assetRows += (assetRows.empty() ? "[" : ",") + (R"({"Name":")" + asset.name) +
                         R"(","QivABData":")" + bundle + R"(","Manifest":")" +
                         Bundle::ReadHash(bundlesOnServer[bundle]) + "\"}";
        }
        QivData::GameData::SetDataInfoTable(assetRows + "]");
        const auto manifest = std::make_shared<Manifest>();
        // The loop above still reads `dependencies`, so they can't be moved any earlier.
        manifest->directDependencies = std::move(dependencies);
        AssetBundleManager::SetManifest(manifest);
        // Looks the bundle up at each request, so a test can remove, damage or restore it after
        // StartLoader. Requests that end in a 404 are recorded too.
        Http::SetMockServer([this](const HttpRequest& request) {
            const std::string name = request.url.substr(0, request.url.find('?'));
            requestedBundles.push_back(name);
            const auto bundle = bundlesOnServer.find(name);
            return bundle == bundlesOnServer.end() ? HttpResponse{.status = 404}
                                                   : HttpResponse{.status = 200, .body = bundle->second};
        });
        Define::CreateQivDataLoader(type);
        Loader().StartLoadCoroutine(parallelLoads);
    }
    ~BundleLoader() override { std::filesystem::remove_all(cacheFolder); }

    static QivDataLoader& Loader() { return *Define::QivDataLoader(); }
    void Load(const std::string& asset, int priority = 256) {
        Loader().LoadResourceBundle(asset, RecordingHandler(asset), priority);
    }
    // Checks at the time of the call whether the asset is there, so `calledHandlers` shows both
    // the order and the outcome. The name is copied because the handler can run long after Load
    // has returned.
    Handler<> RecordingHandler(const std::string& asset) {
        return {this, [this, asset] {
                    calledHandlers.push_back(asset + (Loader().GetAsset(asset) ? "" : " is missing"));
                }};
    }
    // The fixed number of frames makes a loader that is stuck fail the test instead of blocking
    // it.
    void FinishLoading() {
        stage.RunFrames(100);
        EXPECT_FALSE(Loader().IsDownloading());
    }
};

// With one load at a time, the order of requests is fixed. "page" is requested after "icon" and
// overtakes it, but its dependencies go first, the last listed one in front. The two requests for
// "page" cause one download and two handler calls.
TEST_F(BundleLoader, TheLatestRequestComesFirstAfterItsDependencies) {
    StartLoader({{"page", {"atlas", "font"}}, {"atlas", {}}, {"font", {}}, {"icon", {}}},
                eDataLoaderType::Predownload);
    Load("in icon");
    Load("in page");
    // The bundle opens, but the handler looks for an asset called "page", which doesn't exist, and
    // so records "page is missing".
    Load("page", 100);  // the name of the bundle instead of the asset
    EXPECT_TRUE(calledHandlers.empty());
    FinishLoading();
    EXPECT_EQ(requestedBundles, (Lines{"font", "atlas", "page", "icon"}));
    EXPECT_EQ(calledHandlers, (Lines{"in page", "page is missing", "in icon"}));
    Load("in page");
    EXPECT_EQ(calledHandlers.back(), "in page") << "the handler for an open bundle wasn't called immediately";
    // A name that is neither an asset nor a bundle has nothing to wait for, so its handler is
    // called within Load.
    Load("nowhere");
    EXPECT_EQ(calledHandlers.back(), "nowhere is missing");
    stage.TakeLog();
}

TEST_F(BundleLoader, FailedBundlesCallTheirHandlersAndCanBeRequestedAgain) {
    // "page" and "atlas" depend on each other, and there is no bundle "unlisted". Neither may keep
    // the loader waiting forever.
    StartLoader({{"page", {"atlas", "unlisted"}}, {"atlas", {"page"}}}, eDataLoaderType::Predownload);
    // This has to follow StartLoader, which writes the bundle. The server now answers with status
    // 200 and an empty body, which is a different failure from a 404.
    const std::string atlas = std::exchange(bundlesOnServer["atlas"], "");
    Load("in page");
    Load("in atlas");
    FinishLoading();
    // "page" opens even without its two dependencies. The error key is 2 while both are
    // unavailable, and 1 after "atlas" has loaded.
    EXPECT_EQ(calledHandlers, (Lines{"in page", "in atlas is missing"}));
    EXPECT_EQ(AssetBundleManager::GetErrorKey(), 2);
    bundlesOnServer["atlas"] = atlas;
    Load("in atlas");
    FinishLoading();
    EXPECT_EQ(calledHandlers.back(), "in atlas");
    EXPECT_EQ(AssetBundleManager::GetErrorKey(), 1);
    stage.TakeLog();
}

// Each of the 200 later requests comes before the shared bundle, but also needs it.
TEST_F(BundleLoader, ManyLaterRequestsDoNotBlockASharedDependency) {
    std::map<std::string, Lines> dependencies{{"shared", {}}};
    for (int i = 0; i < 200; ++i) dependencies["page" + std::to_string(i)] = {"shared"};
    // If pages that wait for "shared" held all three places, it could never be loaded.
    StartLoader(dependencies, eDataLoaderType::Predownload, 3);
    Load("in shared");
    for (int i = 0; i < 200; ++i) Load("in page" + std::to_string(i));
    FinishLoading();
    // One call for "shared" and one for each of the 200 pages.
    EXPECT_EQ(calledHandlers.size(), 201u);
}

TEST_F(BundleLoader, TheStreamingLoaderClosesOrdinaryContentAfterUse) {
    StartLoader({{"page", {"atlas"}}, {"atlas", {}}, {"font", {}}, {"yard", {}}, {"sound_ui", {}}},
                eDataLoaderType::Streaming, 10);
    // This also brings in "atlas", which the test doesn't request by itself.
    Load("in page");
    Load("in font", 100);  // this priority keeps the bundle open
    Load("in sound_ui");
    Loader().LoadSceneBundle("in yard", RecordingHandler("in yard"));
    FinishLoading();
    // With up to ten loads at once, the order of the handlers isn't part of the test, so sets are
    // compared.
    EXPECT_EQ(std::set(calledHandlers.begin(), calledHandlers.end()),
              (std::set<std::string>{"in page", "in font", "in sound_ui", "in yard"}));
    // Lists the names in the order of this array, whatever order the bundles were opened in.
    const auto openBundles = [] {
        Lines names;
        for (const char* name : {"page", "atlas", "font", "yard", "sound_ui"})
            if (AssetBundleManager::IsLoaded(name)) names.push_back(name);
        return names;
    };
    // "page" is closed by now, but not before its handler ran, which still found the asset.
    EXPECT_EQ(openBundles(), (Lines{"atlas", "font", "yard", "sound_ui"}));
    // The two calls close more step by step: this one the dependency "atlas", the next one
    // "sound_ui" as well. "font", with its priority of 100, and the scene "yard" outlast both.
    Loader().UnLoadGameMapAssets();
    EXPECT_EQ(openBundles(), (Lines{"font", "yard", "sound_ui"}));
    Loader().UnLoadAllAssets();
    EXPECT_EQ(openBundles(), (Lines{"font", "yard"}));
}

TEST_F(BundleLoader, ALanguageChangesTextsFontAndRankBadgesTogether) {
    // The callback returns the same JSON whatever name it is asked for.
    const auto packLayout = [](const std::string& json) {
        return Template::Write("", [&](const std::string&) { return std::optional(json); });
    };
    // These have to be set before StartLoader, which would otherwise create texts for the bundles.
    // The font data and the queue numbers differ so that the checks below can tell which asset is
    // in use.
    assets = {
        {"font", {"dynamicfonttype2", "template", packLayout(R"({"SharedFont":{}})")}},
        {"ranks", {"atlas_rank_ko_obj", "template", packLayout(R"({"Atlas":{}})")}},
        {"latin", {"sdswaggerttf", "font", Font::Write("latin", "", "")}},
        {"chinese", {"notosanscjksc-regular", "font", Font::Write("chinese", "", "")}},
        {"narrow", {"bebasneue-regular", "font", Font::Write("narrow", "", "")}},
        {"default badges", {"atlas_rank_ko_mat", "material", R"({"queue":1})"}},
        {"chinese badges", {"atlas_rank_cn_mat", "material", R"({"queue":2})"}},
    };
    std::map<std::string, Lines> dependencies;
    // Indexing alone adds the bundle, with an empty list of dependencies.
    for (const auto& [bundle, asset] : assets) dependencies[bundle];
    StartLoader(dependencies, eDataLoaderType::Predownload);
    const auto label = Create("label")->Add<UILabelEx>();
    label->SetStringID(5);

    // The order matters: `cn` replaces the font and badges of `ko`, and `en` must bring the first
    // ones back. `br` then changes the font, but not the badges.
    struct {
        eLocalizing language;
        const char *text, *font;
        int badgeQueue;  // tells the two materials for badges apart
    } const cases[] = {{eLocalizing::ko, "확인", "latin", 1},
                       {eLocalizing::cn, "确定", "chinese", 2},
                       {eLocalizing::en, "Okay", "latin", 1},
                       {eLocalizing::br, "Certo", "narrow", 1}};
    LocalizingSystemManager localizing;
    for (const auto& [language, text, font, badgeQueue] : cases) {
        SCOPED_TRACE(text);
        const std::string previousText = label->text;
        // Row 5 is the label's text. The new text is in the table before the font is loaded, so a
        // label that is updated too early would show it and fail the check below.
        QivData::GameData::SetStringInfoTable(std::string(R"([{"Index":5,"Value":")") + text + "\"}]");
        const auto missingAssets = localizing.UpdateLocalizing(language);
        // A language whose assets are all open changes in the first call, and the call after this
        // block must then find nothing missing either.
        if (!missingAssets.empty()) {
            EXPECT_EQ(label->text, previousText) << "the text changed before its font was loaded";
            for (const auto& asset : missingAssets) Load(asset, 100);
            FinishLoading();
        }
        EXPECT_TRUE(localizing.UpdateLocalizing(language).empty());
        EXPECT_EQ(label->text, text);
        EXPECT_EQ(SharedFont::defaultFont->font->regularData, font);
        // The layout keeps its "ko" name in each language, and just its material is exchanged.
        const auto ranks = Loader().GetAsset<Template>("atlas_rank_ko_obj");
        EXPECT_EQ(ranks->root->Get<Atlas>()->material->renderQueue, badgeQueue);
    }
}

}  // namespace
