/*
 * Checks the friends page and the stored list of players behind it against a mocked friends
 * server. A test puts answers into servers.answers under the name of the message with the prefix
 * FUNC_, connects, and then taps on the page, calls the hub or pushes an event. The result is read
 * from the list in Buddy_Interwork, which the page and the hub share, or from the sent messages.
 * An answer has to be set before the step that sends its request, and some frames must run before
 * the result is visible.
 */
#include "client/social/buddy/buddy_hub.h"
#include "client/social/buddy/buddy_menu_ui.h"
#include "tests/client/social/social_fixtures.h"

using namespace engine;

namespace {

// In the JSON records of players, BS is the list that contains them, an eBuddyState: 0 none, 1 friends, 2
// recent fellow players, 4 players who have sent a friend request.
struct FriendsPage : SocialTest {
    // The address has to be registered before Connect. A test that needs an accepted login sets
    // the answer before this call, because the four frames give the hub time to log in.
    void ConnectFriendsServer() {
        QivSignalR::Manager::AddConnectAddress(QivSignalR::eConnectAddressType::buddy, "buddy_server",
                                               "http://buddy");
        Buddy_Interwork::buddyHub().Connect();
        stage.RunFrames(4);
    }
};

// After the refusals 203 and 204, "too many requests", the player leaves the list as if the request was sent.
TEST_F(FriendsPage, AFailedRequestKeepsThePlayerInTheList) {
    servers.answers["FUNC_ANS_LOGIN"] = R"({"RS":0})";
    servers.answers["FUNC_ANS_BUDDY_LIST"] = R"({"RS":0})";
    ConnectFriendsServer();
    LoadLayout("ui_lobby/friend")->Get<BuddyMenuUi>()->ShowSubMenu(BuddyMenuUi::eBuddySubMenu::BuddyList);
    Tap("mates/head");
    const struct {
        int code;
        bool staysInList;
    } answers[] = {{0, false}, {203, false}, {204, false}, {2601, true}, {5, true}};
    for (const auto& answer : answers) {
        SCOPED_TRACE(answer.code);
        // Asking Kim and rejecting Lee get the same code but are judged differently. After 203,
        // for example, Kim leaves the list while Lee stays, as a rejection counts only with the
        // code 0.
        servers.answers["FUNC_ANS_REQUEST_BUDDY"] = servers.answers["FUNC_ANS_PROCESS_BUDDY_REQUEST"] =
            R"({"RS":)" + std::to_string(answer.code) + "}";
        Buddy_Interwork::AddBuddyInfo(FromJson<QivBuddyInfo>(R"({"UKey":"p7","NN":"Kimberley","BS":2})"));
        // Both records have the key p7, so the second one has to rename the stored player and not
        // add another.
        Buddy_Interwork::AddBuddyInfo(FromJson<QivBuddyInfo>(R"({"UKey":"p7","NN":"Kim","BS":2})"));
        EXPECT_FALSE(Buddy_Interwork::Find("Kimberley")) << "a renamed player is listed twice";
        Buddy_Interwork::AddBuddyInfo(FromJson<QivBuddyInfo>(R"({"NN":"Lee","BS":4})"));
        stage.RunFrames(2);
        Tap("mates/players/friend/ask");
        EXPECT_FALSE(FindObject("popups")->IsActive()) << "the button has also opened the player's menu";
        EXPECT_EQ(Buddy_Interwork::Find("Kim") != nullptr, answer.staysInList);
        Buddy_Interwork::buddyHub().req_process_buddy_request("Lee", false,
                                                              &Buddy_Interwork::RemoveBuddyInfo);
        stage.Advance(0.3);
        EXPECT_EQ(Buddy_Interwork::Find("Lee") != nullptr, answer.code != 0);
    }
    stage.TakeLog();
}

// The list is sorted by name, so that the new request of another player moves the row away from under the
// finger.
TEST_F(FriendsPage, ATouchMeansThePlayerWhoWasShownWhenItBegan) {
    ConnectFriendsServer();
    const auto receiveRequestFrom = [this](const std::string& name) {
        Buddy_Interwork::AddBuddyInfo(FromJson<QivBuddyInfo>(R"({"NN":")" + name + R"(","BS":4})"));
        stage.RunFrames(2);
    };
    LoadLayout("ui_lobby/friend")->Get<BuddyMenuUi>()->ShowSubMenu(BuddyMenuUi::eBuddySubMenu::WaitingList);
    receiveRequestFrom("Kim");
    stage.Advance(1);
    const auto rejectButton = FindObject("pages/requests/list/players/friend/no")->Get<Button>();
    // The touch begins while Kim's is the only request.
    stage.Press(rejectButton);
    receiveRequestFrom("Ann");
    EXPECT_EQ(TextOf("pages/requests/list/players/friend/name"), "Ann");
    // The release aims at where the button is now, so that it still counts as a tap on the same
    // button after the list has been sorted again. The rejection must name Kim, although the first
    // row now shows Ann.
    stage.Release(TestApp::CentreInPixels(rejectButton->Owner()));
    stage.RunFrames(2);
    const Strings messages = SentMessages("ANS_PROCESS_BUDDY_REQUEST");
    // The test stops here if nothing was sent, as messages[0] wouldn't exist.
    ASSERT_EQ(messages.size(), 1u);
    EXPECT_NE(messages[0].find("Kim"), std::string::npos) << messages[0];
    stage.TakeLog();
}

TEST_F(FriendsPage, TheMenuMarkStaysUntilRequestsAreAnswered) {
    constexpr int kInNoList = 0, kHasSentRequest = 4;  // eBuddyState
    const auto mark = CreateMenuMark("friend");
    const auto changeStateOfKim = [this](int state) {
        servers.Push("BuddyHub", "SYNC_NEW_REQUEST_BUDDY",
                     R"({"bi":{"UKey":"p7","NN":"Kim","BS":)" + std::to_string(state) + "}}");
        stage.RunFrames(2);
    };
    ConnectFriendsServer();
    changeStateOfKim(kHasSentRequest);
    EXPECT_TRUE(mark->IsLocallyActive());
    changeStateOfKim(kInNoList);
    EXPECT_FALSE(mark->IsLocallyActive()) << "the mark stays after the request was withdrawn";
    changeStateOfKim(kHasSentRequest);
    // Opening the page from the lobby's button and leaving it again only shows the request to the
    // player, which mustn't clear the mark.
    mark->Parent()->Get<LobbySceneBtn>()->OnClickBtn();
    OpenPage<BuddyMenuUi>("ui_lobby/friend")->Exit();
    EXPECT_TRUE(mark->IsLocallyActive()) << "the mark is gone before the request was answered";
    stage.TakeLog();
}

// The player can leave the page before the friends server answers, and a match destroys the page.
TEST_F(FriendsPage, AnswersThatArriveAfterThePageHasClosedAreApplied) {
    for (const char* request : {"LOGIN", "BUDDY_LIST", "REGISTER_BLOCKLIST", "REQUEST_BUDDY"})
        servers.answers[std::string("FUNC_ANS_") + request] = R"({"RS":0})";
    servers.answers["FUNC_ANS_FIND_BUDDY"] = R"({"RS":0,"bi":{"UKey":"p7","NN":"Kim"}})";
    ConnectFriendsServer();
    Buddy_Interwork::AddBuddyInfo(FromJson<QivBuddyInfo>(R"({"UKey":"p7","NN":"Kim","BS":1})"));
    const auto openTab = [this](BuddyMenuUi::eBuddySubMenu tab) {
        const auto page = LoadLayout("ui_lobby/friend");
        page->Get<BuddyMenuUi>()->ShowSubMenu(tab);
        stage.RunFrames(2);
        return page;
    };
    // The page has to be gone before the connection returns. In the other order the held request
    // could be answered while the page still exists, and the test would prove nothing.
    const auto closePageAndReconnect = [this](const Ref<SceneObject>& page) {
        DestroyNow(page);
        servers.SendEvent("BuddyHub", HubTransport::EventType::Connected);
        stage.RunFrames(3);
    };

    auto page = openTab(BuddyMenuUi::eBuddySubMenu::BuddyList);
    servers.SendEvent("BuddyHub", HubTransport::EventType::Interrupted);
    Tap("mine/players/friend");
    Tap("ofFriend/block");
    Tap("two/okay");
    closePageAndReconnect(page);
    EXPECT_EQ(Buddy_Interwork::Find("Kim")->BS, eBuddyState::BlockList);

    page = openTab(BuddyMenuUi::eBuddySubMenu::Search);
    FindObject("pages/search/field")->Get<TextInput>()->text = "Kim";
    Tap("pages/search/find");
    // The connection is interrupted after the search here, because the row with the ask button
    // needs the answer to the search. Only the friend request is held back.
    servers.SendEvent("BuddyHub", HubTransport::EventType::Interrupted);
    Tap("pages/search/friend/ask");
    closePageAndReconnect(page);
    EXPECT_FALSE(Buddy_Interwork::Find("Kim")) << "a player is still blocked after a friend request";
    stage.TakeLog();
}

}  // namespace
