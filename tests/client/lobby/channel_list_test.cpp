/*
 * Plays a player's way through the channel scene against mocked servers: tapping a channel, being
 * refused, waiting for a lost connection and paging through the list. Each test prepares its state
 * first, that is the channels, the MyInfo singleton or the server answers, because OpenScene runs
 * half a second of the app at once. It then taps or presses keys and checks labels, recorded
 * requests or the log, where a change of scene shows up as a message. Tests that open a second
 * scene destroy the first root beforehand.
 */
#include "client/core/ui/ignore_ui_event_manager.h"
#include "client/items/model/item_manager.h"
#include "client/lobby/channel_list_ui.h"
#include "client/net/auth_hub.h"
#include "engine/input/controls.h"
#include "engine/ui/button.h"
#include "tests/client/lobby/lobby_fixtures.h"

using namespace engine;

namespace {

struct ChannelListTest : LobbyTest {};

TEST_F(ChannelListTest, EnteringAChannelLoadsThePlayersDataAndOpensTheLobby) {
    AddChannels(1);
    // The mocked answer carries a blank XjTokenNew, so this token has to survive; the joined
    // string "a1stokenAnna" below checks that it does.
    MyInfo::Instance().XjToken = "token";
    OpenScene("channelscene_new");
    Tap("row1");
    stage.Advance(1);
    EXPECT_TRUE(HasRequestedScene("lobbyscene_new"));
    EXPECT_EQ(servers.connectedUrls, (std::vector<std::string>{"http://channel1", "http://channel1"}));
    EXPECT_EQ(servers.lastQuery, (HubTransport::Query{{"ukey", "a1"}, {"nick", "Anna"}}));
    const MyInfo& my = MyInfo::Instance();
    EXPECT_EQ(my.UKey + my.SKey + my.XjToken + my.NickName, "a1stokenAnna");
    // GD in the mocked answer is [700,5000]: position 0 becomes the experience and position 1 the
    // count of fixed item 1.
    EXPECT_EQ(my.CurExp, 700);
    EXPECT_EQ(my.CurrentPackageList, std::vector<int>{3});
    EXPECT_TRUE(Define::isNewMail());
    const ItemManager& inventory = ItemManager::Instance();
    EXPECT_EQ(inventory.GetFixedItemCountByIdx(1), 5000);
    EXPECT_EQ(inventory.GetEquipFirstWeapon()->UID, 11);

    ItemManager::Instance().currentBagIndex = 0;  // a bag whose only weapon has expired
    DestroyNow(root);
    OpenScene("lobbyscene_new");
    // The mocked answer puts weapon 11 in bag 2, so opening the lobby moves the choice from 0 to
    // 2.
    EXPECT_EQ(inventory.currentBagIndex, 2);
}

TEST_F(ChannelListTest, ARefusalByTheLobbyServerLeadsBackToTheLogin) {
    const struct {
        const char* answer;
        const char* textId;  // the message that the player reads
    } refusals[] = {{R"({"RS":2013})", "100457"},
                    {R"({"RS":2017})", "100811"},
                    {R"({"RS":5})", "100459"},
                    {"<html>", "100459"}};
    AddChannels(1);
    for (const auto& refusal : refusals) {
        SCOPED_TRACE(refusal.answer);
        SetAnswer("XJ_LOBBY_ENTER", refusal.answer);
        OpenScene("channelscene_new");
        Tap("row1");
        EXPECT_NE(PopupText().find(refusal.textId), std::string::npos) << PopupText();
        EXPECT_FALSE(servers.IsConnected("LobbyHub")) << "a reconnection would hide the message";
        ConfirmPopup();
        EXPECT_TRUE(HasRequestedScene("mobileloginscene_new"));
        DestroyNow(root);
    }
}

// Most lost connections are restored at once, so that the back key only works after some seconds.
TEST_F(ChannelListTest, TheBackKeyEndsALongReconnection) {
    AddChannels(1);
    OpenScene("channelscene_new");
    // The guard lives until the test ends, so the back key has to work although input is blocked.
    const auto inputBlock = IgnoreUiEventManager::BlockInput("a purchase");
    client->ShowReconnecting();
    const auto hasBackKeyLedToLogin = [this] {
        stage.SendKey(keys::Escape, true);
        stage.RunFrames(1);
        stage.SendKey(keys::Escape, false);
        stage.RunFrames(1);
        return HasRequestedScene("mobileloginscene_new");
    };
    EXPECT_FALSE(hasBackKeyLedToLogin()) << "the player has left the game during a short interruption";
    stage.Advance(3.5);
    EXPECT_TRUE(hasBackKeyLedToLogin());
}

TEST_F(ChannelListTest, ReconnectingToAnEndedSessionIsTriedThreeTimes) {
    MyInfo::Instance().channelNum = MyInfo::kReconnectAuthHub;
    SetAnswer("CHANNEL_MOVER_ENTRY", R"({"RS":2017})");
    OpenScene("channelscene_new");
    EXPECT_FALSE(FindObject("list")->IsActive());
    // OpenScene has already used 0.5 s, so this check falls at 5.5 s and the next at 10.5 s, when
    // the third refusal has ended the attempts.
    stage.Advance(5);
    EXPECT_FALSE(HasRequestedScene("mobileloginscene_new"));
    stage.Advance(5);
    EXPECT_EQ(
        std::ranges::count(servers.requests, "FUNC_ANS_CHANNEL_MOVER_ENTRY", &MockHubServer::Request::method),
        3);
    EXPECT_TRUE(HasRequestedScene("mobileloginscene_new"));

    DestroyNow(root);  // the player logs in again
    AddChannels(1);
    QivSignalR::AuthHub::Connecting({});
    OpenScene("channelscene_new");
    EXPECT_TRUE(FindObject("row1")->IsActive());
}

TEST_F(ChannelListTest, ShowsChannelsInPages) {
    AddChannels(41);
    OpenScene("channelscene_new");
    const auto pageNumbers = [&] {
        std::string shown;
        for (const auto& number : FindObject("numbers")->Children())
            if (number->IsActive()) shown += number->FindDescendant("text")->Get<Label>()->text + " ";
        return shown;
    };
    // Eight rows fit a page: 41 channels make five full pages and a sixth with one row. The
    // numbers appear in groups of five, so the sixth stands alone after "right".
    EXPECT_EQ(pageNumbers(), "1 2 3 4 5 ");
    const auto stateText = [&](const char* row) {
        return FindObject(row)->FindDescendant("state")->Get<Label>()->text;
    };
    EXPECT_NE(stateText("row1").find("100496"), std::string::npos) << "channel 1 isn't shown as open";
    EXPECT_NE(stateText("row2").find("100499"), std::string::npos) << "channel 2 isn't shown as full";
    EXPECT_FALSE(FindObject("left")->Get<Button>()->IsEnabled());
    Tap("right");
    EXPECT_EQ(pageNumbers(), "6 ");
    EXPECT_TRUE(FindObject("row1")->IsActive());
    EXPECT_FALSE(FindObject("row2")->IsActive());
    Tap("left");
    EXPECT_EQ(pageNumbers(), "1 2 3 4 5 ");
}

}  // namespace
