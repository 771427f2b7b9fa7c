// The HUD of raids against monsters, where a dead player can revive for a coin.
#include "client/data/tables/map_data_manager.h"
#include "client/hud/hud_helpers.h"
#include "client/hud/nhud_game_menu.h"
#include "client/hud/nhud_mobile_input_ui.h"
#include "client/hud/nhud_raid.h"
#include "client/hud/nhud_talk.h"
#include "client/match/match_events.h"
#include "engine/ui/text_input.h"
#include "tests/client/hud/hud_fixtures.h"
#include "tests/client/match_fixtures.h"

using namespace engine;

namespace {

// Adds the push that corrects the time left for a revival. The tests open the question directly
// with ShowRevivePopup() and then use this push to shorten its time as the server would.
struct RaidHud : HudTest {
    // Sends the seconds left to decide about a revival. Type 4 is eRevivalRemainTime.
    void ReceiveReviveTime(const std::string& secondsLeft) {
        // The text goes into the JSON without quotes, so it has to be a number: "10" becomes
        // {"type":4,"value1":10}.
        ReceivePush("SYNC_GAME_REPLICATION_INFO", R"({"type":4,"value1":)" + secondsLeft + "}");
    }
};

// Checks an order of precedence: the scores close the radio messages, and the question about a
// revival closes the scores.
TEST_F(RaidHud, TheScoresReplaceTheRadioMessagesButNotTheReviveQuestion) {
    GiveTwoRevivalCoins();
    StartMatch(ModeIndex_AIRaid);
    mode->GetGamePlayer()->SetDeadState(false);
    HudElement<NHUDMobileInputUI>()->OnRadioButton();
    EXPECT_TRUE(FindObject("calls")->IsActive());
    const auto scores = HudElement<NHUDZombieTabBoard>();
    scores->Show();
    EXPECT_FALSE(FindObject("calls")->IsActive());
    HudElement<NHUDZombieReviveMenu>()->ShowRevivePopup(10);
    EXPECT_FALSE(scores->UiRoot->IsActive());
    // While the question is open, Show() must do nothing. The same call works again after
    // HidePopups().
    scores->Show();
    EXPECT_FALSE(scores->UiRoot->IsActive());
    HudElement<NHUDZombieReviveMenu>()->HidePopups();
    scores->Show();
    EXPECT_TRUE(scores->UiRoot->IsActive());
}

TEST_F(RaidHud, ARefusedRevivalCanBeTriedAgainUntilTheTimeIsOver) {
    using enum MapTool::eStageClearCondition;
    GiveTwoRevivalCoins();
    StartMatch(ModeIndex_AIRaid);
    EXPECT_FALSE(FindObject("scores/top")->IsActive())
        << "the scores of other modes show beside those of the raid";
    // A raid can have several goals at once. The kill count fills the field for the goal, and the
    // limit of 90 seconds fills the clock as "1 : 30".
    HudElement<NHUDZombieScoreBoard>()->InitGoalUi(monsterKillCount, 30);
    HudElement<NHUDZombieScoreBoard>()->InitGoalUi(limitTime, 90);
    EXPECT_EQ(VisibleText("raid scores/goal/value") + ", " + VisibleText("raid scores/time"), "0/30, 1 : 30");
    // The second message claims more time than the first and has to be ignored. After 0.2 s, 79.8
    // seconds are left, shown as "1 : 19"; had 83 been accepted, the clock would show "1 : 22".
    for (const char* secondsLeft : {"80", "83"})
        ReceivePush("SYNC_ROUND_TIME", std::string("{\"roundTime\":") + secondsLeft + "}");
    stage.Advance(0.2);
    EXPECT_EQ(VisibleText("raid scores/time"), "1 : 19") << "a delayed message changed the clock";

    const auto menu = HudElement<NHUDZombieReviveMenu>();
    // With no seconds left, there is nothing to decide, so the question doesn't open.
    menu->ShowRevivePopup(0);
    EXPECT_FALSE(menu->IsRevivePopupActive());
    menu->ShowRevivePopup(10);
    EXPECT_EQ(VisibleText("offer/coins"), "X 2");
    // The question ignores answers right after it appears, as the next test shows, so the tap has
    // to wait.
    stage.Advance(1.1);
    Tap("revive");  // fails, because there is no server
    stage.Advance(0.5);
    // After the failure, the question is still open and no longer waits for a reply, so the player
    // can tap again.
    EXPECT_TRUE(menu->IsRevivePopupActive());
    EXPECT_FALSE(FindObject("offer/waiting")->IsActive());

    mode->GetGamePlayer()->SetDeadState(false);  // otherwise the camera would move on to other players
    menu->HidePopups();
    menu->ShowRevivePopup(60);
    // Again the later, longer time must lose. After 9 s the question is still open, and after 11.2
    // s it is closed: more than 10 but less than 13, so only the first message can have set the
    // end.
    for (const char* secondsLeft : {"10", "13"}) ReceiveReviveTime(secondsLeft);
    stage.Advance(9);
    EXPECT_TRUE(menu->IsRevivePopupActive());
    stage.Advance(2.2);
    EXPECT_FALSE(menu->IsRevivePopupActive()) << "the question stays after its time";

    menu->ShowRevivePopup(60);
    ReceiveReviveTime("10");
    // The news of a revived teammate lifts the shortened limit. Otherwise the question would close
    // after 10 s, before the check at 12 s.
    menu->ShowReviveMessage("Kim");
    stage.Advance(12);
    EXPECT_TRUE(menu->IsRevivePopupActive()) << "the time stays short although a teammate is alive again";
}

// A revival costs a coin. Players who are still shooting or writing when the question appears must not answer
// it by accident.
TEST_F(RaidHud, KeysReviveOnlyOnceThePlayerHasSeenTheQuestion) {
    ConnectToGameServer();
    GiveTwoRevivalCoins();
    StartMatch(ModeIndex_AIRaid);
    HudElement<NHUDOption>()->Show();
    HudElement<NHUDZombieReviveMenu>()->ShowRevivePopup(60);
    EXPECT_FALSE(HudElement<NHUDOption>()->IsShown()) << "the options cover the question";

    const auto chat = HudElement<NHUDMobileChatting>();
    // The mode handles its keys while Return is still down, so its update is called by hand
    // between press and release. The release makes the next call count as a new press.
    const auto pressEnter = [&] {
        stage.SendKey(keys::Return, true);
        stage.RunFrames(1);
        mode->OnKeyInputUpdate();
        stage.SendKey(keys::Return, false);
        stage.RunFrames(1);
    };
    // Comes too early and must not cost a coin. No request is checked here, but the totals of 0
    // and 1 below would be too high if this tap had counted.
    Tap("revive");
    stage.SendKey('h', true);
    stage.RunFrames(1);
    pressEnter();
    EXPECT_TRUE(chat->isChattingShow);
    const auto widget = [&](const char* name) -> Widget& { return *FindObject(name)->Get<Widget>(); };
    EXPECT_FALSE(hud::AreOverlapping(widget("offer/plate"), widget("writing/back")))
        << "the question covers the chat";

    // By now the question would accept an answer, but the text field keeps the focus, so what the
    // player types still goes to the chat.
    stage.Advance(2);
    EXPECT_TRUE(chat->_TextInput->IsFocused());
    chat->SendChatting();
    MatchEvents::Instance().hudVisibilityRequested(false);  // as during a cut scene
    chat->HideChatting();
    pressEnter();
    EXPECT_EQ(CountRequests("ANS_PLAYER_REVIVAL"), 0) << "a key answered the invisible question";
    MatchEvents::Instance().hudVisibilityRequested(true);
    // The same key press as before, but with the question visible and the chat closed. It answers
    // the question and doesn't open the chat.
    pressEnter();
    EXPECT_FALSE(chat->isChattingShow);
    EXPECT_EQ(CountRequests("ANS_PLAYER_REVIVAL"), 1);

    mode->GetGamePlayer()->SetDeadState(false);  // otherwise the camera would move on to other players
    // Longer than the 60 s of the question. The count is cumulative: one request from the key and
    // one because the time is over.
    stage.Advance(62);
    EXPECT_EQ(CountRequests("ANS_PLAYER_REVIVAL"), 2) << "the server isn't notified that the time is over";
}

}  // namespace
