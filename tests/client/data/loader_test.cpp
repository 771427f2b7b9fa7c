// Which bundles are opened when, what becomes of those that can't be had, and which are closed again.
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

struct Loader : testing::Test, Object {
    const std::filesystem::path folder =
        std::filesystem::temp_directory_path() / ("loader_test" + std::to_string(getpid()));
    TestApp stage;
    std::map<std::string, std::string> host;            // bundles by name
    std::map<std::string, Bundle::PackedAsset> assets;  // what is in them; others hold a text
    Lines asked, calledHandlers;

    void Serve(std::map<std::string, Lines> needs, eDataLoaderType type, int loaders = 1) {
        Application::Instance().dataFolder = folder;
        auto manifest = std::make_shared<Manifest>();
        std::string map;
        for (const auto& [name, others] : needs) {
            const auto& asset =
                assets.emplace(name, Bundle::PackedAsset{"in " + name, "text", name}).first->second;
            host[name] = Bundle::Write({asset});
            map += (map.empty() ? "[" : ",") + (R"({"Name":")" + asset.name) + R"(","QivABData":")" + name +
                   R"(","Manifest":")" + Bundle::ReadHash(host[name]) + "\"}";
        }
        manifest->directDependencies = std::move(needs);
        QivData::GameData::SetDataInfoTable(map + "]");
        AssetBundleManager::SetManifest(manifest);
        Http::SetMockServer([this](const HttpRequest& request) {
            const std::string name = request.url.substr(0, request.url.find('?'));
            asked.push_back(name);
            const auto bundle = host.find(name);
            return bundle == host.end() ? HttpResponse{.status = 404}
                                        : HttpResponse{.status = 200, .body = bundle->second};
        });
        Define::CreateQivDataLoader(type);
        Now().StartLoadCoroutine(loaders);
    }
    ~Loader() override { std::filesystem::remove_all(folder); }

    static QivDataLoader& Now() { return *Define::QivDataLoader(); }
    void Load(const std::string& asset, int priority = 256) {
        Now().LoadResourceBundle(asset, RecordingHandler(asset), priority);
    }
    Handler<> RecordingHandler(const std::string& asset) {
        return {this, [this, asset] {
                    calledHandlers.push_back(asset + (Now().GetAsset(asset) ? "" : " is missing"));
                }};
    }
    void Finish() {
        stage.RunFrames(100);
        EXPECT_FALSE(Now().IsDownloading());
    }
};

TEST_F(Loader, TheLatestRequestGoesFirstAndWhatItNeedsBeforeIt) {
    Serve({{"page", {"atlas", "font"}}, {"atlas", {}}, {"font", {}}, {"icon", {}}},
          eDataLoaderType::Predownload);
    Load("in icon");
    Load("in page");
    Load("page", 100);  // a bundle's name will do
    EXPECT_TRUE(calledHandlers.empty());
    Finish();
    EXPECT_EQ(asked, (Lines{"font", "atlas", "page", "icon"}));
    EXPECT_EQ(calledHandlers, (Lines{"in page", "page is missing", "in icon"}));
    Load("in page");
    EXPECT_EQ(calledHandlers.back(), "in page") << "at once";
    Load("nowhere");
    EXPECT_EQ(calledHandlers.back(), "nowhere is missing");
    stage.TakeLog();
}

TEST_F(Loader, WhatCantBeHadEndsTooAndIsFetchedAgainWhenAskedFor) {
    Serve({{"page", {"atlas", "unlisted"}}, {"atlas", {"page"}}}, eDataLoaderType::Predownload);
    const std::string atlas = std::exchange(host["atlas"], "");
    Load("in page");
    Load("in atlas");
    Finish();
    EXPECT_EQ(calledHandlers, (Lines{"in page", "in atlas is missing"}));
    EXPECT_EQ(AssetBundleManager::GetErrorKey(), 2);
    host["atlas"] = atlas;
    Load("in atlas");
    Finish();
    EXPECT_EQ(calledHandlers.back(), "in atlas");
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
    EXPECT_EQ(calledHandlers.size(), 201u);
}

TEST_F(Loader, ContentIsClosedAfterUseWhenStreaming) {
    Serve({{"page", {"atlas"}}, {"atlas", {}}, {"font", {}}, {"yard", {}}, {"sound_ui", {}}},
          eDataLoaderType::Streaming, 10);
    Load("in page");
    Load("in font", 100);
    Load("in sound_ui");
    Now().LoadSceneBundle("in yard", RecordingHandler("in yard"));
    Finish();
    EXPECT_EQ(std::set(calledHandlers.begin(), calledHandlers.end()),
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

TEST_F(Loader, EachLanguageBringsItsTextsLettersAndBadges) {
    const auto layout = [](const std::string& json) {
        return Template::Write("", [&](const std::string&) { return std::optional(json); });
    };
    assets = {
        {"font", {"dynamicfonttype2", "template", layout(R"({"SharedFont":{}})")}},
        {"ranks", {"atlas_rank_ko_obj", "template", layout(R"({"Atlas":{}})")}},
        {"latin", {"sdswaggerttf", "font", Font::Write("latin", "", "")}},
        {"chinese", {"notosanscjksc-regular", "font", Font::Write("chinese", "", "")}},
        {"narrow", {"bebasneue-regular", "font", Font::Write("narrow", "", "")}},
        {"usual badges", {"atlas_rank_ko_mat", "material", R"({"queue":1})"}},
        {"chinese badges", {"atlas_rank_cn_mat", "material", R"({"queue":2})"}},
    };
    std::map<std::string, Lines> needs;
    for (const auto& [name, asset] : assets) needs[name];
    Serve(needs, eDataLoaderType::Predownload);
    const auto label = Create("label")->Add<UILabelEx>();
    label->SetStringID(5);

    struct {
        eLocalizing language;
        const char *text, *letters;
        int badges;
    } const cases[] = {{eLocalizing::ko, "확인", "latin", 1},
                       {eLocalizing::cn, "确定", "chinese", 2},
                       {eLocalizing::en, "Okay", "latin", 1},
                       {eLocalizing::br, "Certo", "narrow", 1}};
    LocalizingSystemManager localizing;
    for (const auto& [language, text, letters, badges] : cases) {
        SCOPED_TRACE(text);
        const std::string before = label->text;
        QivData::GameData::SetStringInfoTable(std::string(R"([{"Index":5,"Value":")") + text + "\"}]");
        if (const auto missing = localizing.UpdateLocalizing(language); !missing.empty()) {
            EXPECT_EQ(label->text, before) << "nothing changes before all is there";
            for (const auto& asset : missing) Load(asset, 100);
            Finish();
        }
        EXPECT_TRUE(localizing.UpdateLocalizing(language).empty());
        EXPECT_EQ(label->text, text);
        EXPECT_EQ(SharedFont::defaultFont->font->regular, letters);
        EXPECT_EQ(Now().GetAsset<Template>("atlas_rank_ko_obj")->root->Get<Atlas>()->material->queue, badges);
    }
}

}  // namespace
