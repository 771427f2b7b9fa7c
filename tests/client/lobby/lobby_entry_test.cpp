// From the list of channels into the lobby and back, against servers that say what the test wants.
#include "client/core/blackboard.h"
#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/ui/common_popup.h"
#include "client/core/ui/dialog_popup.h"
#include "client/core/ui/ignore_ui_event_manager.h"
#include "client/core/ui/popup_manager.h"
#include "client/data/asset_bundle_manager.h"
#include "client/data/qiv_data_loader.h"
#include "client/data/tables/game_data.h"
#include "client/items/events/reward_manager.h"
#include "client/items/model/item_manager.h"
#include "client/lobby/channel_list_ui.h"
#include "client/lobby/lobby_scene.h"
#include "client/lobby/lobby_scene_btn.h"
#include "client/lobby/rooms/game_room.h"
#include "client/login/my_info.h"
#include "client/login/platform/platform_dependency.h"
#include "client/login/service_manager.h"
#include "client/net/auth_hub.h"
#include "client/net/lobby_hub.h"
#include "client/net/manager.h"
#include "client/net/protocol/room_info.h"
#include "engine/assets/bundle.h"
#include "engine/input/controls.h"
#include "engine/render/screen.h"
#include "engine/ui/button.h"
#include "engine/ui/text_input.h"
#include "tests/mock_hub_server.h"
#include "tests/test_app.h"
#include "tools/sources.h"

using namespace engine;
using QivSignalR::eConnectAddressType;
using enum eLoadContents;

namespace {

// Builds a client with the player "a1" and servers that answer from a table. Members are
// constructed in the order of their declaration, so the servers and the app stand before the
// client is created. A test sets answers and singletons first, then calls Show, which already runs
// the app.
struct LobbyEntry : testing::Test {
    MockHubServer servers;
    TestApp stage;
    std::shared_ptr<Bundle> sources = tools::OpenSources("content");
    Ref<QivClient> client = Create("GameMain")->Add<QivClient>();
    Ref<SceneObject> root;

    LobbyEntry() {
        stage.world.layers[5] = "UI";
        stage.RunFrames(1);
        QivSignalR::Manager::Init();
        QivSignalR::Manager::AddConnectAddress(eConnectAddressType::auth, "auth_server", "http://auth");
        Define::CreateQivDataLoader(eDataLoaderType::Predownload);
        QivData::GameData::SetItemInfoTable(
            R"([{"ID":1110000005,"LinkID":110000005},{"ID":1200000002,"LinkID":200000002}])");
        // An index here is a position in the answer's GD list: with GD [700,5000], index 1 stands
        // for the 5000.
        QivData::GameData::SetFixedItemTable(R"([{"Index":0,"ItemID":1},{"Index":1,"ItemID":1200000002}])");
        for (const auto& [name, file] :
             {std::pair("commonpopup", "ui_core/commonpopup"), {"subloading", "builtin/subloading"}}) {
            auto popup = std::make_shared<Template>();
            popup->root = tools::ReadSourceLayout("content", file);
            const_cast<Bundle&>(Bundle::BuiltIn()).Add(name, popup);
        }
        MyInfo::Instance().UKey = "a1";
        MyInfo::Instance().SKey = "s";
        // Accepts the player. The list IL holds one weapon, UID 11, and BPL places it in bag 2,
        // the bag that the first test expects to be chosen. XjTokenNew is a blank, which must not
        // replace the token that the client has.
        Answer(
            "XJ_LOBBY_ENTER",
            R"({"RS":0,"NN":"Anna","GI":{"LBP":2,"CUID":9,"INM":1},"OD":{"BM":255},"GD":[700,5000],"XjTokenNew":" ",
            "IL":[{"UID":11,"ID":1110000005,"RemainTime":-1,"IA":true}],"BPL":[{"Idx":2,"UID":[11]}]})");
        Answer("PACKAGE_INFO", R"({"RS":0,"PC":[{"GID":3}]})");
        // The text "soon" is no date, so entering the lobby has to succeed without a readable
        // server time.
        Answer("SERVER_TIME", R"({"RS":0,"dt":"soon"})");
        Answer("INVENTORY_NEW_ITEM", R"({"RS":0})");
        Answer("DELETE_EXPIRE_ITEM", R"({"RS":0})");
        Answer("CHANNEL_MOVER_ENTRY", R"({"RS":0,"SKey":"s2","ChList":[{"ChNum":7,"ChName":"Yard"}]})");
    }
    // Takes the log that the test hasn't looked at and drops it; changes of scene leave messages
    // there.
    ~LobbyEntry() override { stage.TakeLog(); }

    // Names go without their FUNC_ANS_ prefix. A second call with the same name replaces the
    // first, so a test can change an answer halfway.
    void Answer(const std::string& name, const std::string& json) {
        servers.answers["FUNC_ANS_" + name] = json;
    }
    // Goes from the highest number down, so the ascending order on the screen can't come from the
    // input. Channel 2 has 10 of 10 users, the others 9 of 10. A channel's three URLs are equal,
    // so connectedUrls tells the channel but not the kind of server.
    void Channels(int count) {
        std::vector<ChannelListManager::ChannelInfo> list;
        for (int i = count; i > 0; --i) {
            ChannelListManager::ChannelInfo channel;
            channel.ChNum = i;
            channel.LobbyURL = channel.GameURL = channel.ChatURL = "http://channel" + std::to_string(i);
            channel.MU = 10, channel.CCU = i == 2 ? 10 : 9;
            list.push_back(channel);
        }
        ChannelListManager::Instance().SetChannelList(list);
    }
    // Connects to a lobby server directly, without the channel list. The address has to be
    // registered before Connecting, and the two frames let the mocked answers arrive.
    void Connect() {
        QivSignalR::Manager::AddConnectAddress(eConnectAddressType::lobby, "lobby_server", "http://lobby");
        QivSignalR::LobbyHub::Connecting({});
        stage.RunFrames(2);
    }
    // Puts a copy of the scene's layout into the world and points root to it. An earlier scene
    // stays until a test destroys it, but FindObject no longer searches it.
    void Show(const std::string& scene) {
        root = Copy(tools::ReadSourceLayout("content", "scenes/" + scene).get());
        stage.Advance(0.5);
    }
    Ref<SceneObject> FindObject(const std::string& name) { return root->FindDescendant(name); }
    void Tap(const std::string& name) {
        stage.Tap(FindObject(name)->Get<TouchArea>());
        stage.Advance(0.5);
    }
    bool HasRequestedScene(const std::string& scene) {  // of which there is none here
        return stage.TakeLog().find("scene name : " + scene) != std::string::npos;
    }
    // Without an active popup the text is empty, so a search for a message number fails as an
    // ordinary expectation instead of a null access.
    std::string PopupText() {
        const auto popup = stage.world.Find<CommonPopup>(ObjectFilter::Active);
        return popup ? popup->_contentLabel->text : "";
    }
};

TEST_F(LobbyEntry, LeadsThroughAChannelIntoTheLobby) {
    Channels(1);
    MyInfo::Instance().XjToken = "token";
    Show("channelscene_new");
    Tap("row1");
    stage.Advance(1);
    EXPECT_TRUE(HasRequestedScene("lobbyscene_new"));
    EXPECT_EQ(servers.connectedUrls, (std::vector<std::string>{"http://channel1", "http://channel1"}));
    EXPECT_EQ(servers.lastQuery, (HubTransport::Query{{"ukey", "a1"}, {"nick", "Anna"}}));
    const MyInfo& my = MyInfo::Instance();
    EXPECT_EQ(my.UKey + my.SKey + my.XjToken + my.NickName, "a1stokenAnna");
    EXPECT_EQ(my.CurExp, 700);
    EXPECT_EQ(my.CurrentPackageList, std::vector<int>{3});
    EXPECT_TRUE(Define::isNewMail());
    const ItemManager& mine = ItemManager::Instance();
    EXPECT_EQ(mine.GetFixedItemCountByIdx(1), 5000);
    EXPECT_EQ(mine.GetEquipFirstWeapon()->UID, 11);

    ItemManager::Instance().currentBagIndex = 0;  // whose only gun has run out
    DestroyNow(root);
    Show("lobbyscene_new");
    EXPECT_EQ(mine.currentBagIndex, 2);
}

// Beside the lobby's own line, those for chat, friends and clan end without a word.
TEST_F(LobbyEntry, WhoseLineIsBackHasAllOthersToo) {
    // These three servers need addresses before the lobby opens, because the test later expects
    // their hubs to be connected beside LobbyHub.
    for (const auto& [slot, server] : {std::pair(eConnectAddressType::chatLobby, "chat"),
                                       {eConnectAddressType::buddy, "friends"},
                                       {eConnectAddressType::clan, "clan"}})
        QivSignalR::Manager::AddConnectAddress(slot, server, "http://" + std::string(server));
    for (const char* method : {"FUNC_ANS_LOGIN", "FUNC_ANS_BUDDY_LIST"})
        servers.answers[method] = R"({"RS":0})";
    Connect();
    Show("lobbyscene_new");
    stage.RunFrames(3);
    const char* const hubs[] = {"LobbyHub", "LobbyChatHub", "BuddyHub", "ClanHub"};
    // All four lose their connection, but just LobbyHub reports itself as connected again. The
    // other three then receive Closed, which ends their own attempts, so their return depends on
    // the client opening them anew.
    for (const char* hub : hubs) servers.SendEvent(hub, HubTransport::EventType::Interrupted);
    servers.SendEvent("LobbyHub", HubTransport::EventType::Connected);
    stage.RunFrames(2);
    for (const char* hub : hubs)
        if (hub != hubs[0]) servers.SendEvent(hub, HubTransport::EventType::Closed);
    stage.RunFrames(2);
    for (const char* hub : hubs) EXPECT_TRUE(servers.IsConnected(hub)) << hub;
}

TEST_F(LobbyEntry, EndsAtTheLoginIfTheLobbyRefuses) {
    const struct {
        const char* answer;
        // The number of the message that has to appear. Codes 2013 and 2017 have their own
        // messages, while code 5 and an answer that isn't JSON share 100459.
        const char* says;
    } refusals[] = {{R"({"RS":2013})", "100457"},
                    {R"({"RS":2017})", "100811"},
                    {R"({"RS":5})", "100459"},
                    {"<html>", "100459"}};
    Channels(1);
    for (const auto& refusal : refusals) {
        SCOPED_TRACE(refusal.answer);
        Answer("XJ_LOBBY_ENTER", refusal.answer);
        Show("channelscene_new");
        Tap("row1");
        EXPECT_NE(PopupText().find(refusal.says), std::string::npos) << PopupText();
        EXPECT_FALSE(servers.IsConnected("LobbyHub")) << "were it mended, that would hide why";
        stage.Tap(stage.world.Find<CommonPopup>()->_oneBtnSet._confirmBtn);
        stage.Advance(0.5);
        EXPECT_TRUE(HasRequestedScene("mobileloginscene_new"));
        DestroyNow(root);
    }
}

TEST_F(LobbyEntry, WhoWaitsForALostLineCanLeave) {
    Channels(1);
    Show("channelscene_new");
    // Held until the end of the test, so the way out has to work while other input is blocked.
    const auto held = IgnoreUiEventManager::BlockInput("a purchase");
    client->ShowReconnecting();
    const auto leave = [this] {
        stage.SendKey(keys::Escape, true);
        stage.RunFrames(1);
        stage.SendKey(keys::Escape, false);
        stage.RunFrames(1);
        return HasRequestedScene("mobileloginscene_new");
    };
    EXPECT_FALSE(leave()) << "most lines are back at once";
    stage.Advance(3.5);
    EXPECT_TRUE(leave());
}

TEST_F(LobbyEntry, AnEndedSessionIsTriedThreeTimes) {
    // This special number makes the channel scene renew the session instead of listing channels,
    // which is why the list is hidden below.
    MyInfo::Instance().channelNum = MyInfo::kReconnectAuthHub;
    Answer("CHANNEL_MOVER_ENTRY", R"({"RS":2017})");
    Show("channelscene_new");
    EXPECT_FALSE(FindObject("list")->IsActive());
    stage.Advance(5);
    EXPECT_FALSE(HasRequestedScene("mobileloginscene_new"));
    stage.Advance(5);
    EXPECT_EQ(
        std::ranges::count(servers.requests, "FUNC_ANS_CHANNEL_MOVER_ENTRY", &MockHubServer::Request::method),
        3);
    EXPECT_TRUE(HasRequestedScene("mobileloginscene_new"));

    DestroyNow(root);  // he signs in again
    Channels(1);
    // The test doesn't reset channelNum, yet the list must appear now: nothing of the failed
    // attempts may keep the scene in its reconnecting state.
    QivSignalR::AuthHub::Connecting({});
    Show("channelscene_new");
    EXPECT_TRUE(FindObject("row1")->IsActive());
}

TEST_F(LobbyEntry, ChannelsAreListedPageByPage) {
    Channels(41);
    Show("channelscene_new");
    const auto numbers = [&] {
        std::string shown;
        for (const auto& number : FindObject("numbers")->Children())
            if (number->IsActive()) shown += number->FindDescendant("text")->Get<Label>()->text + " ";
        return shown;
    };
    EXPECT_EQ(numbers(), "1 2 3 4 5 ");
    const auto state = [&](const char* row) {
        return FindObject(row)->FindDescendant("state")->Get<Label>()->text;
    };
    // Channel 1 has 9 of 10 users and reads as open, channel 2 with 10 of 10 as full. This also
    // checks the sorting.
    EXPECT_NE(state("row1").find("100496"), std::string::npos);
    EXPECT_NE(state("row2").find("100499"), std::string::npos) << "it is full";
    EXPECT_FALSE(FindObject("left")->Get<Button>()->IsEnabled());
    Tap("right");
    EXPECT_EQ(numbers(), "6 ");
    // Page 6 holds channel 41 alone, so the first row is in use and the second hidden.
    EXPECT_TRUE(FindObject("row1")->IsActive());
    EXPECT_FALSE(FindObject("row2")->IsActive());
    Tap("left");
    EXPECT_EQ(numbers(), "1 2 3 4 5 ");
}

// He has left it already when its server answers.
TEST_F(LobbyEntry, WhatAMatchBringsLateShowsInTheLobby) {
    // Level 2 runs from 800 to 1600. With 1000 points the player is 200 of 800 into it, which
    // makes the 25% checked below.
    QivData::GameData::SetExpInfoTable(
        R"([{"Level":1,"Value":800,"Max_Value":800},{"Level":2,"Value":800,"Max_Value":1600}])");
    const auto page = std::make_shared<Template>();
    page->root = tools::ReadSourceLayout("content", "ui_lobby/lobbymain_new");
    // A page can be loaded once three things agree: a template in a bundle, a table row from the
    // page's name to the bundle's, and the bundle registered as loaded under that name.
    const auto pages = std::make_shared<Bundle>("pages");
    pages->Add("lobbymain_new", page);
    QivData::GameData::SetDataInfoTable(R"([{"Name":"lobbymain_new","QivABData":"pages"}])");
    AssetBundles::AssetBundleManager::AddLoadedAssetBundle("pages", 1, pages);
    Answer("USER_BLOB_DATA", R"({"RS":0,"BSB":[1],"BPB":[0]})");
    Answer("REFERRAL_REWARD", R"({"RS":0,"LUR":[]})");
    Connect();
    MyInfo::Instance().SetExp(700);
    Show("lobbyscene_new");
    stage.Advance(1);
    servers.requests.clear();
    MyInfo::Instance().SetExp(1000);
    RewardManager::Instance().LevelUpRewardExist();
    const auto asked = [&] {
        return std::ranges::count(servers.requests, "FUNC_ANS_REFERRAL_REWARD",
                                  &MockHubServer::Request::method);
    };
    {
        // While this guard exists, the request for the reward must wait. It goes out once after
        // the block is left and the guard destroyed.
        const auto anotherPageComes = IgnoreUiEventManager::BlockInput("");
        stage.Advance(1);
        EXPECT_EQ(asked(), 0);
    }
    stage.Advance(1);
    EXPECT_EQ(FindObject("pages")->FindDescendant("exp")->Get<Label>()->text, "25%");
    EXPECT_EQ(asked(), 1);

    servers.requests.clear();
    const auto gifts = [&] {
        return std::ranges::count(servers.requests, "FUNC_ANS_USER_BLOB_DATA",
                                  &MockHubServer::Request::method);
    };
    // An open question holds back the daily gifts in the same way: the pushed event may not lead
    // to a request until the popup is hidden.
    PopupManager::ShowCommonPopup(ePopupType::TwoButton, "", "Leave?", {}, {});
    servers.Push("LobbyHub", "SYNC_NEW_MISSION_DATA", R"({"MD":[]})");
    stage.Advance(1);
    EXPECT_EQ(gifts(), 0) << "they would come behind the question, or in its place";
    PopupManager::HideCommomPopup();
    stage.Advance(1);
    EXPECT_EQ(gifts(), 1) << "midnight: the new day's gifts are asked for at once";
}

// Pages lie on each other as their arguments say.
TEST_F(LobbyEntry, BackClosesWhatLiesOnTop) {
    const auto pages = std::make_shared<Bundle>("pages");
    std::string map;
    for (const std::string page : {"lobbymain_new", "roomlist_new", "popupui", "profile_new", "friend"}) {
        map += (map.empty() ? "[" : ",") + (R"({"Name":")" + page + R"(","QivABData":"pages"})");
        pages->Add(
            page, Template::Read(page, [&](const std::string&) {
                return R"({"name": ")" + page +
                       R"(", "Panel": {}, "AlphaTween": {"enabled": false}, "UiContents": {"contentsRoot": "."}})";
            }));
    }
    QivData::GameData::SetDataInfoTable(map + "]");
    AssetBundles::AssetBundleManager::AddLoadedAssetBundle("pages", 1, pages);
    // Friend has a page, yet this list closes it: the request must end in a dialog and not in the
    // page.
    DialogPopup::closeContentsList() = {Friend};
    Show("lobbyscene_new");
    const auto lobby = LobbyScene::instance();
    // Lets the pages settle, then names the active ones in the order of the children, so one
    // string tells both which are open and how they are stacked.
    const auto open = [&] {
        stage.Advance(0.5);
        std::string all;
        for (const auto& page : FindObject("pages")->Children())
            if (page->IsActive()) all += page->name + " ";
        return all;
    };
    EXPECT_EQ(open(), "lobbymain_new ");
    EXPECT_FALSE(FindObject("back")->IsActive());
    lobby->ContentsToBack();
    EXPECT_EQ(open(), "lobbymain_new ");
    // There is no table row for this page, which leaves the open one as it was.
    lobby->LoadContents(inven, "");
    EXPECT_EQ(open(), "lobbymain_new ") << "that page is still to come";
    lobby->LoadContents_popup(Friend, "");
    EXPECT_EQ(open(), "lobbymain_new ") << "that one is closed";
    EXPECT_TRUE(FindObject("dialogs")->FindDescendant("shown")->IsActive());

    // LoadContents puts the room list in place of the main page, while the two LoadContents_popup
    // calls lay theirs on top. Hence three steps back: popup, profile, then the room list, which
    // brings back the main page.
    lobby->LoadContents(roomlist, "");
    lobby->LoadContents_popup(profile, "");
    lobby->LoadContents_popup(popup, "620,100815");
    // The contents' own name is put before the argument: "620,100815" becomes "popup,620,100815".
    EXPECT_EQ(lobby->uiContentsLoader->GetCurrentActiveContents()->contentsInfo.argm, "popup,620,100815");
    EXPECT_EQ(open(), "roomlist_new profile_new popupui ");
    EXPECT_TRUE(FindObject("back")->IsActive());
    for (const char* left : {"roomlist_new profile_new ", "roomlist_new ", "lobbymain_new "}) {
        lobby->ContentsToBack();
        EXPECT_EQ(open(), left);
    }
    EXPECT_FALSE(FindObject("back")->IsActive());
}

TEST_F(LobbyEntry, NobodyJoinsAMatchWithTheEmptyBagThatHeLooksInto) {
    const auto pages = std::make_shared<Bundle>("pages");
    for (const auto& [name, file] :
         {std::pair("gameroom_new", "rooms/gameroom_new"), {"bagpreset_new", "ui_lobby/bagpreset_new"}}) {
        const auto page = std::make_shared<Template>();
        page->root = tools::ReadSourceLayout("content", file);
        pages->Add(name, page);
    }
    QivData::GameData::SetDataInfoTable(
        R"([{"Name":"gameroom_new","QivABData":"pages"},{"Name":"bagpreset_new","QivABData":"pages"}])");
    AssetBundles::AssetBundleManager::AddLoadedAssetBundle("pages", 1, pages);
    ItemManager& mine = ItemManager::Instance();
    ItemManager::CreateItem(5, 1110000005, -1, true, -1, 1, true, &mine);
    // Bag 0 gets the item and bag 1 stays empty, so one bag can be played with and the other
    // can't.
    mine.InitBag(0, {5});
    mine.InitBag(1, {});
    Show("lobbyscene_new");
    GameRoom::currentRoomInfo().S = eRoom_Playing;
    LobbyScene::instance()->LoadContents(joinroom, "");
    LobbyScene::instance()->LoadContents_addon(bagpreset);
    stage.Advance(0.5);
    // "bag2" is the second bag, index 1. Looking into it does change currentBagIndex, so the start
    // button has to go back to bag 0.
    Tap("bag2");
    EXPECT_EQ(mine.currentBagIndex, 1);
    Tap("start");
    EXPECT_EQ(mine.currentBagIndex, 0);
}

TEST_F(LobbyEntry, APageThatNeverCameBlocksNobody) {
    const auto pages = std::make_shared<Bundle>("pages");
    for (const char* page : {"lobbymain_new", "roomlist_new"})
        pages->Add(page, Template::Read(page, [](const std::string&) {
                       return R"({"name": "page", "Panel": {}, "AlphaTween": {"enabled": false},
                               "UiContents": {"contentsRoot": "."}})";
                   }));
    QivData::GameData::SetDataInfoTable(
        R"([{"Name":"lobbymain_new","QivABData":"pages"},{"Name":"roomlist_new","QivABData":"pages"}])");
    AssetBundles::AssetBundleManager::AddLoadedAssetBundle("pages", 1, pages);
    Show("lobbyscene_new");
    // With the half second in Show this makes 2 s, enough for the first page to fade in and
    // release the input; the block seen next therefore belongs to the room list.
    stage.Advance(1.5);
    EXPECT_FALSE(stage.ui.isBlocked);
    LobbyScene::instance()->LoadContents(roomlist, "");
    EXPECT_TRUE(stage.ui.isBlocked);
    // The page that would lift the block goes away with the scene, so its removal has to lift it,
    // or no later scene could be used.
    DestroyNow(root);  // the servers close while it fades in
    stage.RunFrames(2);
    EXPECT_FALSE(stage.ui.isBlocked);
}

TEST_F(LobbyEntry, NewsAreTheirsWhoGotThem) {
    Show("lobbyscene_new");
    const auto hasMail = [this] {
        return FindObject("mail")->Get<LobbySceneBtn>()->indicator->Owner().IsLocallyActive();
    };
    LobbyScene::AddNewEventIndicator("mail");
    EXPECT_TRUE(hasMail());
    // A new copy of the scene, to which root now points: the news has to outlive the scene in
    // which it arrived.
    Show("lobbyscene_new");
    EXPECT_TRUE(hasMail()) << "she hasn't looked";
    // Initialize resets the player's data, and the news of the previous player must go with it.
    MyInfo::Instance().Initialize();
    Show("lobbyscene_new");
    EXPECT_FALSE(hasMail());
}

TEST_F(LobbyEntry, TheLobbyChangesItsLanguageAtOnce) {
    const auto pages = std::make_shared<Bundle>("pages");
    auto page = std::make_shared<Template>();
    page->root = tools::ReadSourceLayout("content", "ui_lobby/lobbymain_new");
    pages->Add("lobbymain_new", page);
    QivData::GameData::SetDataInfoTable(R"([{"Name":"lobbymain_new","QivABData":"pages"}])");
    AssetBundles::AssetBundleManager::AddLoadedAssetBundle("pages", 1, pages);
    QivData::GameData::SetExpInfoTable(R"([{"Level":3,"Value":1000,"Max_Value":1000}])");
    QivData::GameData::SetStringInfoTable(
        R"([{"Index":100455,"Value":"Lv. {0}"},{"Index":100502,"Value":"Channel"}])");
    MyInfo::Instance().channelNum = 7;
    Show("lobbyscene_new");
    const auto reads = [this](const char* name) { return FindObject(name)->Get<Label>()->text; };
    EXPECT_EQ(reads("level") + " " + reads("channel"), "Lv. 3 Channel. 7");
    // The new texts must be in the table before the signal, because the labels are filled again
    // from it. No frame runs in between, so the change has to happen within the call.
    QivData::GameData::SetStringInfoTable(
        R"([{"Index":100455,"Value":"Nv. {0}"},{"Index":100502,"Value":"Canal"}])");
    ServiceManager::Instance().localizing.onLanguageChanged();
    EXPECT_EQ(reads("level") + " " + reads("channel"), "Nv. 3 Canal. 7");
}

// Records Init and the click in the order in which they come. Login, Logout and the others leave
// no trace in heard, so the test doesn't notice whether they are called.
struct Forum : PlatformDependency::NaverCafe {
    std::string heard;

    void Init() override { heard += "init "; }
    void OnClickGlinkButton() override { heard += "open "; }
    void Login() override {}
    void Logout() override {}
    void SyncGameUserID(const std::string&) override {}
    void ArticlePostWithImage(const std::string&) override {}
};

TEST_F(LobbyEntry, TheLobbyOffersAForumWhereThereIsOne) {
    Connect();
    Show("lobbyscene_new");
    EXPECT_FALSE(FindObject("forum")->IsActive());

    DestroyNow(root);
    const auto forum = std::make_shared<Forum>();
    PlatformDependency::Elements::Set(std::static_pointer_cast<PlatformDependency::NaverCafe>(forum));
    Show("lobbyscene_new");
    stage.Tap(FindObject("forum")->FindDescendant("open")->Get<Button>());
    EXPECT_EQ(forum->heard, "init open ");
}

// Who writes "Hello!" wants no other picture.
TEST_F(LobbyEntry, DevelopersChooseTheQualityByKeys) {
    Connect();
    Show("lobbyscene_new");
    const auto press = [this](int key) {
        Controls::Instance().QueueKey(key, true);
        stage.RunFrames(1);
        Controls::Instance().QueueKey(key, false);
        stage.RunFrames(1);
    };
    press(keys::F2);
    stage.Tap(FindObject("quality")->FindDescendant("low")->Get<Button>());
    EXPECT_EQ(Screen::Instance().samples, 0);
    const auto text = Create("text", root)->Add<TextInput>();
    text->Focus();
    // Shift is never released, so both presses of 1 below are the same combination. Just the focus
    // differs: while the text field has it, the samples stay at 0.
    Controls::Instance().QueueKey(keys::LeftShift, true);
    press('1');
    EXPECT_EQ(Screen::Instance().samples, 0);
    text->Focus(false);
    press('1');
    EXPECT_EQ(Screen::Instance().samples, 4);
}

TEST_F(LobbyEntry, WhoSignsInElsewhereIsAskedAtTheLogin) {
    Connect();
    // Arrives before the lobby scene is open, so the notice has to be kept until the scene can
    // show it.
    servers.Push("LobbyHub", "SYNC_DUPLICATE_LOGIN", "{}");
    Show("lobbyscene_new");
    EXPECT_FALSE(servers.IsConnected("LobbyHub"));
    EXPECT_NE(PopupText().find("100458"), std::string::npos);
    stage.Tap(stage.world.Find<CommonPopup>()->_oneBtnSet._confirmBtn);
    stage.Advance(0.5);
    EXPECT_TRUE(HasRequestedScene("mobileloginscene_new"));
    EXPECT_TRUE(Blackboard::Instance().FromOption);
}

TEST_F(LobbyEntry, ARefusedWayOutCanBeTriedAgain) {
    Connect();
    Show("lobbyscene_new");
    const auto lobby = LobbyScene::instance();
    int left = 0;
    // Runs when leaving has succeeded. Counting the calls shows that neither the refused attempt
    // nor the rejected second call reaches it.
    const Handler<> leaves(&*client, [&] { ++left; });
    Answer("CHANNEL_LEAVE", R"({"RS":4})");
    EXPECT_TRUE(lobby->ExitServer(leaves));
    EXPECT_FALSE(lobby->ExitServer(leaves)) << "one is under way";
    // The refusal arrives within these frames and must free the way for another attempt; otherwise
    // the next ExitServer would return false.
    stage.RunFrames(2);
    Answer("CHANNEL_LEAVE", R"({"RS":0})");
    EXPECT_TRUE(lobby->ExitServer(leaves));
    stage.RunFrames(2);
    EXPECT_EQ(left, 1);
}

}  // namespace
