// The chat of a match, and the radio messages that players send to their team.
#include "client/core/ui/popup_manager.h"
#include "client/hud/nhud_mobile_input_ui.h"
#include "client/hud/nhud_talk.h"
#include "client/lobby/rooms/game_room.h"
#include "client/match/match_events.h"
#include "client/social/chat/chatting_manager.h"
#include "engine/ui/button.h"
#include "engine/ui/text_input.h"
#include "tests/client/match_fixtures.h"

using namespace engine;

namespace {

struct HudChat : HudTest {
    // Messages to the team need a room with teams.
    static void JoinRoomWithTeams() { GameRoom::currentRoomInfo().RN = 12; }  // room number

    // The two newest lines, which show while the chat is closed.
    std::string RecentLines() {
        stage.RunFrames(1);
        return VisibleText("line0") + "|" + VisibleText("line1");
    }
};

TEST_F(HudChat, RadioMessagesAreRateLimited) {
    StartMatch(ModeIndex_TeamDeath);
    mode->GetGamePlayer()->SetDeadState(false);
    const auto sendAndReadLines = [this](int message) {
        const bool isListOpen = FindObject("calls")->IsActive();
        if (!isListOpen) HudElement<NHUDMobileInputUI>()->OnRadioButton();
        HudElement<NHUDMobileRadioMessage>()->InputPlayRadioSoundKey(message);
        return RecentLines();
    };
    EXPECT_NE(sendAndReadLines(0).find("Roger"), std::string::npos);
    EXPECT_FALSE(FindObject("calls")->IsActive());
    stage.Advance(1);
    EXPECT_EQ(sendAndReadLines(1).find("Negative"), std::string::npos);
    EXPECT_NE(sendAndReadLines(1).find("Too many"), std::string::npos);
    stage.Advance(3.1);
    EXPECT_NE(sendAndReadLines(1).find("Negative"), std::string::npos);

    HudElement<NHUDMobileInputUI>()->OnRadioButton();
    mode->GetGamePlayer()->SetDeadState(true);
    stage.Advance(0.2);
    EXPECT_FALSE(FindObject("calls")->IsActive()) << "the list covers who has killed the player";
    EXPECT_FALSE(FindObject("common/radio")->Get<Button>()->IsEnabled()) << "a dead player can send messages";
}

TEST_F(HudChat, RecentLinesDisappearAfterFifteenSeconds) {
    StartMatch(ModeIndex_AIRaid);
    const auto addLine = [](const char* line) {
        MatchEvents::Instance().chatMessageAdded(line, ChattingType::SystemMessage);
    };
    addLine("Dirk has fallen");
    stage.Advance(10);
    addLine("Mira has fallen");
    EXPECT_EQ(RecentLines(), "Dirk has fallen|Mira has fallen");
    stage.Advance(5);
    EXPECT_EQ(RecentLines(), "Mira has fallen|");
    addLine("Dirk is back");
    addLine("The gate is open");
    EXPECT_EQ(RecentLines(), "Dirk is back|The gate is open") << "the oldest line didn't make room";
    stage.Advance(15);
    EXPECT_EQ(RecentLines(), "|");
    HudElement<NHUDMobileChatting>()->ShowChatting();
    EXPECT_NE(VisibleText("matchLines/lines").find("Dirk has fallen"), std::string::npos)
        << "the open chat lacks old lines";
    EXPECT_EQ(RecentLines(), "|") << "lines show twice while the chat is open";
}

TEST_F(HudChat, EnterOpensTheChatSendsLinesAndClosesItAfterAnEmptyOne) {
    StartMatch(ModeIndex_TeamDeath);
    JoinRoomWithTeams();
    const auto chat = HudElement<NHUDMobileChatting>();
    const auto pressEnter = [&] {
        // The program passes Enter to the text input that has the focus, otherwise to the match.
        if (chat->isChattingShow)
            chat->_TextInput->Submit();
        else
            stage.SendKey(keys::Return, true);
        stage.RunFrames(1);
        QivInputManager::OnUpdate();
        stage.SendKey(keys::Return, false);
        stage.Advance(0.3);
    };
    mode->GetGamePlayer()->SetDeadState(false);
    HudElement<NHUDMobileInputUI>()->OnRadioButton();
    EXPECT_TRUE(FindObject("calls")->IsActive());
    pressEnter();
    EXPECT_TRUE(chat->isChattingShow);
    EXPECT_FALSE(FindObject("calls")->IsActive()) << "the radio messages cover the chat";

    for (const char* line : {"Hello", "/w Mira hello"}) {
        chat->_TextInput->text = line;
        pressEnter();
        EXPECT_TRUE(chat->isChattingShow) << "the chat closed after a message";
    }
    EXPECT_EQ(VisibleText("writing/to"), "Mira") << "the next message doesn't go to the same player";

    for (const char* emptyLine : {"", "/w Mira ", "/w Mira"}) {
        chat->_TextInput->text = emptyLine;
        pressEnter();
        EXPECT_FALSE(chat->isChattingShow) << emptyLine;
        pressEnter();
        EXPECT_TRUE(chat->isChattingShow);
        EXPECT_EQ(chat->_TextInput->text, "") << "the next message would still go to one player";
        EXPECT_NE(VisibleText("writing/to"), "Mira");
    }
    stage.Advance(15.2);
    EXPECT_FALSE(chat->isChattingShow);

    chat->SwitchChatType();
    EXPECT_EQ(ChattingManager::Instance().CurrentChattingType(), ChattingType::GroupMessage);
    chat->ExitWorld();
    EXPECT_EQ(ChattingManager::Instance().CurrentChattingType(), ChattingType::NormalMessage)
        << "messages in the lobby would go to a team that doesn't exist there";
}

TEST_F(HudChat, ScrollingAndChoosingRecipientsLeaveTheChatOpen) {
    using enum TouchEvent::Phase;
    StartMatch(ModeIndex_TeamDeath);
    JoinRoomWithTeams();
    const auto chat = HudElement<NHUDMobileChatting>();
    for (int line = 0; line < 20; ++line)
        MatchEvents::Instance().chatMessageAdded("line " + std::to_string(line), ChattingType::NormalMessage);
    const auto drag = [&](const char* widget, float pixelsUp) {
        const glm::vec2 start = TestApp::CentreInPixels(*FindObject(widget));
        const glm::vec2 end = start + glm::vec2(0, pixelsUp);
        stage.SendTouch(1, Down, start);
        stage.Advance(0.2);
        stage.SendTouch(1, Moved, end);
        stage.Advance(0.2);
        stage.SendTouch(1, Up, end);
        stage.Advance(0.2);
    };
    const auto tap = [&](const char* widget) { drag(widget, 0); };
    const auto showsNewestLine = [&] {
        return VisibleText("matchLines/lines").find("line 19") != std::string::npos;
    };
    chat->ShowChatting();
    tap("writing/to");
    EXPECT_EQ(ChattingManager::Instance().CurrentChattingType(), ChattingType::GroupMessage);
    drag("writing/back", -100);
    EXPECT_TRUE(chat->isChattingShow && chat->_TextInput->IsFocused());
    EXPECT_FALSE(showsNewestLine());
    tap("live/look");  // beside the chat
    EXPECT_FALSE(chat->isChattingShow);
    chat->ShowChatting();
    EXPECT_TRUE(showsNewestLine());
}

TEST_F(HudChat, EnterAnswersAPopupWithoutOpeningTheChat) {
    StartMatch(ModeIndex_TeamDeath);
    PopupManager::Token popup;
    popup.Acquire();
    stage.Advance(0.4);
    stage.SendKey(keys::Return, true);
    stage.RunFrames(1);
    EXPECT_TRUE(popup.TryConsumeKey(keys::Return));
    popup.Release();
    QivInputManager::OnUpdate();
    EXPECT_FALSE(HudElement<NHUDMobileChatting>()->isChattingShow);
}

}  // namespace
