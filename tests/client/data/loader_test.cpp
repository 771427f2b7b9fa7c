// Which bundles are opened when, what becomes of those that can't be had, and which are closed again.
#include "client/core/define.h"
#include "client/data/asset_bundle_manager.h"
#include "client/data/qiv_data_loader.h"
#include "client/data/tables/game_data.h"
#include "engine/application/application.h"
#include "engine/assets/bundle.h"
#include "engine/assets/manifest.h"
#include "engine/net/http.h"
#include "tests/stage.h"

using namespace engine;
using AssetBundles::AssetBundleManager;
using Lines = std::vector<std::string>;

namespace {

struct Loader : testing::Test, Object {
    const std::filesystem::path folder =
        std::filesystem::temp_directory_path() / ("loader_test" + std::to_string(getpid()));
    Stage stage;
    std::map<std::string, std::string> host;  // bundles by name
    Lines asked, heard;

    void Serve(std::map<std::string, Lines> needs, eDataLoaderType type, int loaders = 1) {
        Application::Now().dataFolder = folder;
        auto manifest = std::make_shared<Manifest>();
        std::string map;
        for (const auto& [name, others] : needs) {
            host[name] = Bundle::Write({{"in " + name, "text", name}});
            map += (map.empty() ? "[" : ",") + (R"({"Name":"in )" + name) + R"(","QivABData":")" + name +
                   R"(","Manifest":")" + Bundle::HashIn(host[name]) + "\"}";
        }
        manifest->needs = std::move(needs);
        QivData::GameData::SetDataInfoTable(map + "]");
        AssetBundleManager::SetManifest(manifest);
        Http::AnswerBy([this](const HttpRequest& request) {
            const std::string name = request.url.substr(0, request.url.find('?'));
            asked.push_back(name);
            const auto bundle = host.find(name);
            return bundle == host.end() ? HttpAnswer{.status = 404}
                                        : HttpAnswer{.status = 200, .body = bundle->second};
        });
        Define::CreateQivDataLoader(type);
        Now().StartLoadCoroutine(loaders);
    }
    ~Loader() override { std::filesystem::remove_all(folder); }

    static QivDataLoader& Now() { return *Define::QivDataLoader(); }
    void Load(const std::string& asset, int priority = 256) {
        Now().LoadResourceBundle(asset, Hears(asset), priority);
    }
    Handler<> Hears(const std::string& asset) {
        return {this,
                [this, asset] { heard.push_back(asset + (Now().GetAsset(asset) ? "" : " is missing")); }};
    }
    void Finish() {
        stage.Frames(100);
        EXPECT_FALSE(Now().IsDownloading());
    }
};

TEST_F(Loader, TheLatestRequestGoesFirstAndWhatItNeedsBeforeIt) {
    Serve({{"page", {"atlas", "font"}}, {"atlas", {}}, {"font", {}}, {"icon", {}}},
          eDataLoaderType::Predownload);
    Load("in icon");
    Load("in page");
    Load("page", 100);  // a bundle's name will do
    EXPECT_TRUE(heard.empty());
    Finish();
    EXPECT_EQ(asked, (Lines{"font", "atlas", "page", "icon"}));
    EXPECT_EQ(heard, (Lines{"in page", "page is missing", "in icon"}));
    Load("in page");
    EXPECT_EQ(heard.back(), "in page") << "at once";
    Load("nowhere");
    EXPECT_EQ(heard.back(), "nowhere is missing");
    stage.TakeLog();
}

TEST_F(Loader, WhatCantBeHadEndsTooAndIsFetchedAgainWhenAskedFor) {
    Serve({{"page", {"atlas", "unlisted"}}, {"atlas", {"page"}}}, eDataLoaderType::Predownload);
    const std::string atlas = std::exchange(host["atlas"], "");
    Load("in page");
    Load("in atlas");
    Finish();
    EXPECT_EQ(heard, (Lines{"in page", "in atlas is missing"}));
    EXPECT_EQ(AssetBundleManager::GetErrorKey(), 2);
    host["atlas"] = atlas;
    Load("in atlas");
    Finish();
    EXPECT_EQ(heard.back(), "in atlas");
    EXPECT_EQ(AssetBundleManager::GetErrorKey(), 1);
    stage.TakeLog();
}

TEST_F(Loader, ManyBundlesThatShareAnOlderOneDontStarveIt) {
    std::map<std::string, Lines> needs{{"shared", {}}};
    for (int i = 0; i < 200; ++i) needs["page" + std::to_string(i)] = {"shared"};
    Serve(needs, eDataLoaderType::Predownload, 3);
    Load("in shared");
    for (int i = 0; i < 200; ++i) Load("in page" + std::to_string(i));
    Finish();
    EXPECT_EQ(heard.size(), 201u);
}

TEST_F(Loader, ContentIsClosedAfterUseWhenStreaming) {
    Serve({{"page", {"atlas"}}, {"atlas", {}}, {"font", {}}, {"yard", {}}, {"sound_ui", {}}},
          eDataLoaderType::Streaming, 10);
    Load("in page");
    Load("in font", 100);
    Load("in sound_ui");
    Now().LoadSceneBundle("in yard", Hears("in yard"));
    Finish();
    EXPECT_EQ(std::set(heard.begin(), heard.end()),
              (std::set<std::string>{"in page", "in font", "in sound_ui", "in yard"}));
    const auto open = [] {
        Lines names;
        for (const char* name : {"page", "atlas", "font", "yard", "sound_ui"})
            if (AssetBundleManager::IsLoaded(name)) names.push_back(name);
        return names;
    };
    EXPECT_EQ(open(), (Lines{"atlas", "font", "yard", "sound_ui"}));
    Now().UnLoadGameMapAssets();
    EXPECT_EQ(open(), (Lines{"font", "yard", "sound_ui"}));
    Now().UnLoadAllAssets();
    EXPECT_EQ(open(), (Lines{"font", "yard"}));
}

}  // namespace
