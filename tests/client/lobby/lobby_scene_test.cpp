#include "client/lobby/lobby_scene.h"

#include "client/core/blackboard.h"
#include "client/core/ui/dialog_popup.h"
#include "client/core/ui/ignore_ui_event_manager.h"
#include "client/core/ui/popup_manager.h"
#include "client/items/events/reward_manager.h"
#include "client/items/model/item_manager.h"
#include "client/lobby/lobby_scene_btn.h"
#include "client/lobby/rooms/game_room.h"
#include "client/login/platform/platform_dependency.h"
#include "client/login/service_manager.h"
#include "client/net/protocol/room_info.h"
#include "engine/input/controls.h"
#include "engine/render/screen.h"
#include "engine/ui/button.h"
#include "engine/ui/text_input.h"
#include "tests/client/lobby/lobby_fixtures.h"

using namespace engine;
using QivSignalR::eConnectAddressType;
using enum eLoadContents;

namespace {

struct LobbySceneTest : LobbyTest {
    int RequestCount(const std::string& request) const {
        return static_cast<int>(
            std::ranges::count(servers.requests, "FUNC_ANS_" + request, &MockHubServer::Request::method));
    }
};

// ---- connections ----

// The servers for chat, friends and clan don't report that they have given up an interrupted connection.
TEST_F(LobbySceneTest, ReconnectingToTheLobbyReconnectsTheOtherHubs) {
    for (const auto& [type, server] : {std::pair(eConnectAddressType::chatLobby, "chat"),
                                       {eConnectAddressType::buddy, "friends"},
                                       {eConnectAddressType::clan, "clan"}})
        QivSignalR::Manager::AddConnectAddress(type, server, "http://" + std::string(server));
    for (const char* method : {"FUNC_ANS_LOGIN", "FUNC_ANS_BUDDY_LIST"})
        servers.answers[method] = R"({"RS":0})";
    ConnectLobbyServer();
    OpenScene("lobbyscene_new");
    stage.RunFrames(3);
    const char* const hubs[] = {"LobbyHub", "LobbyChatHub", "BuddyHub", "ClanHub"};
    for (const char* hub : hubs) servers.SendEvent(hub, HubTransport::EventType::Interrupted);
    servers.SendEvent("LobbyHub", HubTransport::EventType::Connected);
    stage.RunFrames(2);
    for (const char* hub : hubs)
        if (hub != hubs[0]) servers.SendEvent(hub, HubTransport::EventType::Closed);
    stage.RunFrames(2);
    for (const char* hub : hubs) EXPECT_TRUE(servers.IsConnected(hub)) << hub;
}

TEST_F(LobbySceneTest, ALoginOnAnotherDeviceLeadsToTheLoginScene) {
    ConnectLobbyServer();
    servers.Push("LobbyHub", "SYNC_DUPLICATE_LOGIN", "{}");
    OpenScene("lobbyscene_new");
    EXPECT_FALSE(servers.IsConnected("LobbyHub"));
    EXPECT_NE(PopupText().find("100458"), std::string::npos);
    ConfirmPopup();
    EXPECT_TRUE(HasRequestedScene("mobileloginscene_new"));
    EXPECT_TRUE(Blackboard::Instance().FromOption) << "the player is logged in again without being asked";
}

TEST_F(LobbySceneTest, LeavingTheLobbyCanBeRetriedAfterARefusal) {
    ConnectLobbyServer();
    OpenScene("lobbyscene_new");
    const auto lobby = LobbyScene::instance();
    int exitCount = 0;
    const Handler<> onLeft(&*client, [&] { ++exitCount; });
    SetAnswer("CHANNEL_LEAVE", R"({"RS":4})");
    EXPECT_TRUE(lobby->ExitServer(onLeft));
    EXPECT_FALSE(lobby->ExitServer(onLeft)) << "a second request was sent before the first answer";
    stage.RunFrames(2);
    SetAnswer("CHANNEL_LEAVE", R"({"RS":0})");
    EXPECT_TRUE(lobby->ExitServer(onLeft));
    stage.RunFrames(2);
    EXPECT_EQ(exitCount, 1);
}

// ---- pages ----

// The player has left a match early, whose rewards arrive while the lobby is open.
TEST_F(LobbySceneTest, DelayedRewardsOfAMatchAreShownInTheLobby) {
    QivData::GameData::SetExpInfoTable(
        R"([{"Level":1,"Value":800,"Max_Value":800},{"Level":2,"Value":800,"Max_Value":1600}])");
    AddPages({{"lobbymain_new", ReadPage("ui_lobby/lobbymain_new")}});
    SetAnswer("USER_BLOB_DATA", R"({"RS":0,"BSB":[1],"BPB":[0]})");
    SetAnswer("REFERRAL_REWARD", R"({"RS":0,"LUR":[]})");
    ConnectLobbyServer();
    MyInfo::Instance().SetExp(700);
    OpenScene("lobbyscene_new");
    stage.Advance(1);
    servers.requests.clear();
    MyInfo::Instance().SetExp(1000);
    RewardManager::Instance().LevelUpRewardExist();
    {
        const auto loadingPage = IgnoreUiEventManager::BlockInput("");
        stage.Advance(1);
        EXPECT_EQ(RequestCount("REFERRAL_REWARD"), 0);
    }
    stage.Advance(1);
    EXPECT_EQ(FindObject("pages")->FindDescendant("exp")->Get<Label>()->text, "25%");
    EXPECT_EQ(RequestCount("REFERRAL_REWARD"), 1);

    servers.requests.clear();
    PopupManager::ShowCommonPopup(ePopupType::TwoButton, "", "Leave?", {}, {});
    servers.Push("LobbyHub", "SYNC_NEW_MISSION_DATA", R"({"MD":[]})");  // a new day has begun
    stage.Advance(1);
    EXPECT_EQ(RequestCount("USER_BLOB_DATA"), 0) << "the daily rewards would appear behind the open popup";
    PopupManager::HideCommomPopup();
    stage.Advance(1);
    EXPECT_EQ(RequestCount("USER_BLOB_DATA"), 1) << "the rewards of the new day aren't requested";
}

TEST_F(LobbySceneTest, TheBackButtonClosesThePageOnTop) {
    std::vector<Page> pages;
    for (const std::string name : {"lobbymain_new", "roomlist_new", "popupui", "profile_new", "friend"})
        pages.push_back({name, MakeEmptyPage(name)});
    AddPages(pages);
    DialogPopup::closeContentsList() = {Friend};
    OpenScene("lobbyscene_new");
    const auto lobby = LobbyScene::instance();
    const auto openPages = [&] {
        stage.Advance(0.5);
        std::string names;
        for (const auto& page : FindObject("pages")->Children())
            if (page->IsActive()) names += page->name + " ";
        return names;
    };
    EXPECT_EQ(openPages(), "lobbymain_new ");
    EXPECT_FALSE(FindObject("back")->IsActive());
    lobby->ContentsToBack();
    EXPECT_EQ(openPages(), "lobbymain_new ");
    lobby->LoadContents(inven, "");
    EXPECT_EQ(openPages(), "lobbymain_new ") << "a page without a layout has replaced the first page";
    lobby->LoadContents_popup(Friend, "");
    EXPECT_EQ(openPages(), "lobbymain_new ") << "a page that the servers have closed was opened";
    EXPECT_TRUE(FindObject("dialogs")->FindDescendant("shown")->IsActive());

    lobby->LoadContents(roomlist, "");
    lobby->LoadContents_popup(profile, "");
    lobby->LoadContents_popup(popup, "620,100815");
    EXPECT_EQ(lobby->uiContentsLoader->GetCurrentActiveContents()->contentsInfo.argm, "popup,620,100815");
    EXPECT_EQ(openPages(), "roomlist_new profile_new popupui ");
    EXPECT_TRUE(FindObject("back")->IsActive());
    for (const char* remainingPages : {"roomlist_new profile_new ", "roomlist_new ", "lobbymain_new "}) {
        lobby->ContentsToBack();
        EXPECT_EQ(openPages(), remainingPages);
    }
    EXPECT_FALSE(FindObject("back")->IsActive());
}

// The player is looking at an empty bag, and then joins the running match.
TEST_F(LobbySceneTest, JoiningAMatchSelectsABagWithWeapons) {
    AddPages({{"gameroom_new", ReadPage("rooms/gameroom_new")},
              {"bagpreset_new", ReadPage("ui_lobby/bagpreset_new")}});
    ItemManager& inventory = ItemManager::Instance();
    ItemManager::CreateItem(5, 1110000005, -1, true, -1, 1, true, &inventory);
    inventory.InitBag(0, {5});
    inventory.InitBag(1, {});
    OpenScene("lobbyscene_new");
    GameRoom::currentRoomInfo().S = eRoom_Playing;
    LobbyScene::instance()->LoadContents(joinroom, "");
    LobbyScene::instance()->LoadContents_addon(bagpreset);
    stage.Advance(0.5);
    Tap("bag2");
    EXPECT_EQ(inventory.currentBagIndex, 1);
    Tap("start");
    EXPECT_EQ(inventory.currentBagIndex, 0);
}

// Opening a page blocks input until it has faded in. The scene can end before that.
TEST_F(LobbySceneTest, APageThatIsDestroyedWhileOpeningUnblocksInput) {
    AddPages({{"lobbymain_new", MakeEmptyPage("page")}, {"roomlist_new", MakeEmptyPage("page")}});
    OpenScene("lobbyscene_new");
    stage.Advance(1.5);
    EXPECT_FALSE(stage.ui.isInputBlocked);
    LobbyScene::instance()->LoadContents(roomlist, "");
    EXPECT_TRUE(stage.ui.isInputBlocked);
    DestroyNow(root);
    stage.RunFrames(2);
    EXPECT_FALSE(stage.ui.isInputBlocked);
}

// ---- the menu, and what lies around the pages ----

TEST_F(LobbySceneTest, NewMailMarksBelongToOneAccount) {
    OpenScene("lobbyscene_new");
    const auto isMailMarked = [this] {
        return FindObject("mail")->Get<LobbySceneBtn>()->indicator->Owner().IsLocallyActive();
    };
    LobbyScene::AddNewEventIndicator("mail");
    EXPECT_TRUE(isMailMarked());
    OpenScene("lobbyscene_new");
    EXPECT_TRUE(isMailMarked()) << "the mark is gone before the player has looked at the mail";
    MyInfo::Instance().Initialize();  // before another account logs in
    OpenScene("lobbyscene_new");
    EXPECT_FALSE(isMailMarked());
}

TEST_F(LobbySceneTest, ANewLanguageAppliesToTheOpenLobby) {
    AddPages({{"lobbymain_new", ReadPage("ui_lobby/lobbymain_new")}});
    QivData::GameData::SetExpInfoTable(R"([{"Level":3,"Value":1000,"Max_Value":1000}])");
    QivData::GameData::SetStringInfoTable(
        R"([{"Index":100455,"Value":"Lv. {0}"},{"Index":100502,"Value":"Channel"}])");
    MyInfo::Instance().channelNum = 7;
    OpenScene("lobbyscene_new");
    const auto textOf = [this](const char* name) { return FindObject(name)->Get<Label>()->text; };
    EXPECT_EQ(textOf("level") + " " + textOf("channel"), "Lv. 3 Channel. 7");
    QivData::GameData::SetStringInfoTable(
        R"([{"Index":100455,"Value":"Nv. {0}"},{"Index":100502,"Value":"Canal"}])");
    ServiceManager::Instance().localizing.onLanguageChanged();
    EXPECT_EQ(textOf("level") + " " + textOf("channel"), "Nv. 3 Canal. 7");
}

// Records the calls that the lobby makes.
struct MockForum : PlatformDependency::NaverCafe {
    std::string calls;

    void Init() override { calls += "init "; }
    void OnClickGlinkButton() override { calls += "open "; }
    void Login() override {}
    void Logout() override {}
    void SyncGameUserID(const std::string&) override {}
    void ArticlePostWithImage(const std::string&) override {}
};

TEST_F(LobbySceneTest, TheForumButtonIsShownIfThePlatformHasAForum) {
    ConnectLobbyServer();
    OpenScene("lobbyscene_new");
    EXPECT_FALSE(FindObject("forum")->IsActive());

    DestroyNow(root);
    const auto forum = std::make_shared<MockForum>();
    PlatformDependency::Elements::Set(std::static_pointer_cast<PlatformDependency::NaverCafe>(forum));
    OpenScene("lobbyscene_new");
    stage.Tap(FindObject("forum")->FindDescendant("open")->Get<Button>());
    EXPECT_EQ(forum->calls, "init open ");
}

// Shift and 1 choose the high quality, but not while the player writes an exclamation mark.
TEST_F(LobbySceneTest, DevelopersChooseTheQualityByKeys) {
    ConnectLobbyServer();
    OpenScene("lobbyscene_new");
    const auto pressKey = [this](int key) {
        Controls::Instance().QueueKey(key, true);
        stage.RunFrames(1);
        Controls::Instance().QueueKey(key, false);
        stage.RunFrames(1);
    };
    pressKey(keys::F2);
    stage.Tap(FindObject("quality")->FindDescendant("low")->Get<Button>());
    EXPECT_EQ(Screen::Instance().samples, 0);
    const auto input = Create("text", root)->Add<TextInput>();
    input->Focus();
    Controls::Instance().QueueKey(keys::LeftShift, true);
    pressKey('1');
    EXPECT_EQ(Screen::Instance().samples, 0);
    input->Focus(false);
    pressKey('1');
    EXPECT_EQ(Screen::Instance().samples, 4);
}

}  // namespace
