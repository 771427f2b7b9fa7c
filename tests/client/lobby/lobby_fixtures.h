// The channel list and the lobby with their own layouts, on mocked servers.
#pragma once

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/ui/common_popup.h"
#include "client/data/asset_bundle_manager.h"
#include "client/data/qiv_data_loader.h"
#include "client/data/tables/game_data.h"
#include "client/login/my_info.h"
#include "client/net/channel_list_manager.h"
#include "client/net/lobby_hub.h"
#include "client/net/manager.h"
#include "engine/assets/bundle.h"
#include "tests/mock_hub_server.h"
#include "tests/test_app.h"
#include "tools/sources.h"

// The player "Anna" is logged in. The lobby server accepts her, unless a test sets another answer.
//
//     AddChannels(1);
//     OpenScene("channelscene_new");
//     Tap("row1");
struct LobbyTest : testing::Test {
    template <class T>
    using Ref = engine::Ref<T>;

    // Members are constructed in this order, so the servers and the app exist before the client is
    // created in the world.
    engine::MockHubServer servers;
    engine::TestApp stage;
    std::shared_ptr<engine::Bundle> sources = tools::MakeSourceBundle("content");
    Ref<QivClient> client = engine::Create("GameMain")->Add<QivClient>();
    Ref<engine::SceneObject> root;  // the open scene's root

    // Works from the bottom up: the client gets its first frame, then come the connection manager
    // and the data loader, then tables and answers. All of it stands before a test opens a scene,
    // because OpenScene runs the app at once.
    LobbyTest() {
        using QivSignalR::Manager;
        stage.world.layers[5] = "UI";
        stage.RunFrames(1);
        Manager::Init();
        Manager::AddConnectAddress(QivSignalR::eConnectAddressType::auth, "auth_server", "http://auth");
        Define::CreateQivDataLoader(eDataLoaderType::Predownload);
        // These IDs turn up elsewhere: 1110000005 is the weapon in the lobby's default answer,
        // 1200000002 the fixed item with index 1, whose count is the second number of GD.
        QivData::GameData::SetItemInfoTable(
            R"([{"ID":1110000005,"LinkID":110000005},{"ID":1200000002,"LinkID":200000002}])");
        QivData::GameData::SetFixedItemTable(R"([{"Index":0,"ItemID":1},{"Index":1,"ItemID":1200000002}])");
        for (const auto& [name, file] :
             {std::pair("commonpopup", "ui_core/commonpopup"), {"subloading", "builtin/subloading"}})
            const_cast<engine::Bundle&>(engine::Bundle::BuiltIn()).Add(name, ReadPage(file));
        MyInfo::Instance().UKey = "a1";
        MyInfo::Instance().SKey = "s";
        SetDefaultAnswers();
    }
    ~LobbyTest() override { stage.TakeLog(); }

    // Replaces the answer to this request from now on, also one from SetDefaultAnswers. The name
    // goes without its FUNC_ANS_ prefix; the requests recorded in servers carry the full one.
    void SetAnswer(const std::string& request, const std::string& json) {
        servers.answers["FUNC_ANS_" + request] = json;
    }

    // Fills the list of channels. Channel 2 is full.
    void AddChannels(int count) {
        std::vector<ChannelListManager::ChannelInfo> channels;
        // Goes from the highest number down, so a list that appears in ascending order has been
        // sorted by the client.
        for (int number = count; number > 0; --number) {
            constexpr int kMaxUsers = 10;
            const bool isFull = number == 2;
            ChannelListManager::ChannelInfo channel;
            channel.ChNum = number;
            channel.LobbyURL = channel.GameURL = channel.ChatURL = "http://channel" + std::to_string(number);
            channel.MU = kMaxUsers;
            channel.CCU = isFull ? kMaxUsers : kMaxUsers - 1;
            channels.push_back(channel);
        }
        ChannelListManager::Instance().SetChannelList(channels);
    }
    // Reaches the lobby server without the channel list. The address has to be registered before
    // Connecting, and the two frames let the mocked answers come in.
    void ConnectLobbyServer() {
        QivSignalR::Manager::AddConnectAddress(QivSignalR::eConnectAddressType::lobby, "lobby_server",
                                               "http://lobby");
        QivSignalR::LobbyHub::Connecting({});
        stage.RunFrames(2);
    }

    // ---- pages ----

    struct Page {
        // Serves both as the key in the bundle and as Name in the data table, so the lobby can get
        // from one to the other. It goes into JSON unescaped and must not contain quotes.
        std::string name;
        std::shared_ptr<engine::Template> layout;
    };
    // Makes pages available to the lobby. It reports all other pages as missing.
    static void AddPages(const std::vector<Page>& pages) {
        const auto bundle = std::make_shared<engine::Bundle>("pages");
        std::string tableRows;
        for (const auto& [name, layout] : pages) {
            tableRows +=
                (tableRows.empty() ? "" : ",") + (R"({"Name":")" + name + R"(","QivABData":"pages"})");
            bundle->Add(name, layout);
        }
        QivData::GameData::SetDataInfoTable("[" + tableRows + "]");
        AssetBundles::AssetBundleManager::AddLoadedAssetBundle("pages", 1, bundle);
    }
    static std::shared_ptr<engine::Template> ReadPage(const std::string& layoutFile) {
        const auto page = std::make_shared<engine::Template>();
        page->root = tools::ReadSourceLayout("content", layoutFile);
        return page;
    }
    // A page without content, whose object has this name.
    static std::shared_ptr<engine::Template> MakeEmptyPage(const std::string& name) {
        const std::string layout =
            R"({"name": ")" + name +
            R"(", "Panel": {}, "AlphaTween": {"enabled": false}, "UiContents": {"contentsRoot": "."}})";
        // The callback ignores what it is asked for and returns the one layout built above, so no
        // layout file is needed.
        return engine::Template::Read(name, [&](const std::string&) { return layout; });
    }

    // ---- the screen ----

    void OpenScene(const std::string& scene) {
        // Doesn't remove an earlier scene: call DestroyNow(root) first if that one shouldn't go on
        // running. From here on FindObject and Tap search the new root.
        root = Copy(tools::ReadSourceLayout("content", "scenes/" + scene).get());
        stage.Advance(0.5);
    }
    Ref<engine::SceneObject> FindObject(const std::string& name) { return root->FindDescendant(name); }
    void Tap(const std::string& name) {
        // The named object must exist and carry a TouchArea itself; the half second afterwards
        // gives the client time to react.
        stage.Tap(FindObject(name)->Get<engine::TouchArea>());
        stage.Advance(0.5);
    }
    std::string PopupText() {
        const auto popup = stage.world.Find<CommonPopup>(engine::ObjectFilter::Active);
        // No popup gives an empty text, in which a test finds no message number.
        return popup ? popup->_contentLabel->text : "";
    }
    void ConfirmPopup() {
        stage.Tap(stage.world.Find<CommonPopup>()->_oneBtnSet._confirmBtn);
        stage.Advance(0.5);
    }
    // Whether the client has changed to this scene. Tests have no scenes, so that the client reports it as
    // missing.
    bool HasRequestedScene(const std::string& scene) {
        return stage.TakeLog().find("scene name : " + scene) != std::string::npos;
    }

private:
    void SetDefaultAnswers() {
        // The one weapon, UID 11, lies in bag 2. XjTokenNew is a blank, at which the client keeps
        // the token that it has.
        SetAnswer(
            "XJ_LOBBY_ENTER",
            R"({"RS":0,"NN":"Anna","GI":{"LBP":2,"CUID":9,"INM":1},"OD":{"BM":255},"GD":[700,5000],"XjTokenNew":" ",
            "IL":[{"UID":11,"ID":1110000005,"RemainTime":-1,"IA":true}],"BPL":[{"Idx":2,"UID":[11]}]})");
        SetAnswer("PACKAGE_INFO", R"({"RS":0,"PC":[{"GID":3}]})");
        SetAnswer("SERVER_TIME", R"({"RS":0,"dt":"soon"})");
        SetAnswer("INVENTORY_NEW_ITEM", R"({"RS":0})");
        SetAnswer("DELETE_EXPIRE_ITEM", R"({"RS":0})");
        SetAnswer("CHANNEL_MOVER_ENTRY", R"({"RS":0,"SKey":"s2","ChList":[{"ChNum":7,"ChName":"Yard"}]})");
    }
};
