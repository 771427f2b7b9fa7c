/*
 * Checks the chat from the typed line to the sent message, and from a received message to the
 * shown line, against a mocked lobby chat server. The manager is one shared instance that
 * remembers the selected type and the last recipient of a whisper, while the room and the clan
 * come from global records. Tests change these and then compare the sent messages, the shown lines
 * or the labels of the window. Time often has to pass between two lines, because lines that follow
 * too fast aren't sent.
 */
#include "client/core/qiv_client.h"
#include "client/lobby/rooms/game_room.h"
#include "client/social/chat/chatting_manager.h"
#include "client/social/chat/lobby_chatting_ui.h"
#include "client/social/clan/my_clan_info.h"
#include "engine/core/text.h"
#include "engine/ui/markup.h"
#include "tests/client/social/social_fixtures.h"

using namespace engine;

namespace {

// The player is connected to the lobby chat.
struct Chat : SocialTest {
    ChattingManager& chat = ChattingManager::Instance();
    Strings shownLines;  // the lines that the lobby chat has shown

    // The login's answer is set before connecting. The handler is added a frame later, and the
    // lines of the login are cleared after a second, so that a test finds only its own lines in
    // shownLines.
    Chat() {
        servers.answers["FUNC_ANS_LOBBY_CHAT_LOGIN"] = R"({"RS":0})";
        chat.ConnectChat_Lobby();
        stage.RunFrames(1);
        chat._OnTextcallBackList.Add(
            {this, [this](const std::string& line, ChattingType) { shownLines.push_back(line); }});
        stage.Advance(1);
        shownLines.clear();
    }
    void Write(const std::string& text) { chat.SendChatting("Heron_7", text, ChattingManager::Lobby); }
    // Another player writes a line. `type` is the number of a ChattingType.
    void ReceiveLine(int type, const std::string& sender, const std::string& text) {
        // Doubled braces stand for single ones in Format. The text goes into the JSON unescaped,
        // so a backslash and an n in it reach the client as a line break.
        servers.Push("LobbyChatHub", "SYNC_USER_CHAT",
                     Format(R"({{"CT":{0},"NN":"{1}","_msg":"{2}"}})", type, sender, text));
        stage.RunFrames(1);
    }
};

// ---- writing ----

TEST_F(Chat, LinesAreSentToTheirRecipients) {
    // The order counts: the line "again" goes to KIM because the case before it has whispered to
    // that name. A normal line becomes CT 0 outside a room and CT 1 in room 12. A whisper without
    // a name or without a text, such as "/w Kim", must send nothing.
    const struct {
        int roomNumber;
        ChattingType type;
        const char *text, *sentMessage;  // `sentMessage` is null if nobody would receive the line
    } cases[] = {
        {-1, ChattingType::NormalMessage, "hi", R"({"UKey":"me","CT":0,"_msg":"hi","UN":""})"},
        {12, ChattingType::NormalMessage, "hi", R"({"UKey":"me","CT":1,"_msg":"hi","UN":""})"},
        {12, ChattingType::GroupMessage, "go", R"({"UKey":"me","CT":2,"_msg":"go","UN":""})"},
        {0, ChattingType::NormalMessage, "/w Kim hi you",
         R"({"UKey":"me","CT":4,"_msg":"hi you","UN":"Kim"})"},
        {0, ChattingType::NormalMessage, "/W KIM HI", R"({"UKey":"me","CT":4,"_msg":"HI","UN":"KIM"})"},
        {0, ChattingType::WhisperMessage, "again", R"({"UKey":"me","CT":4,"_msg":"again","UN":"KIM"})"},
        {0, ChattingType::GroupMessage, "go", nullptr},
        {0, ChattingType::NormalMessage, "/w Kim", nullptr},
        {0, ChattingType::NormalMessage, "/w  hi", nullptr},
        {0, ChattingType::ClanMessage, "hi", nullptr},
    };
    for (const auto& testCase : cases) {
        SCOPED_TRACE(testCase.text);
        servers.requests.clear();
        GameRoom::currentRoomInfo().RN = testCase.roomNumber;
        chat.ChangeChattingType_Command(testCase.type);
        Write(testCase.text);
        EXPECT_EQ(SentMessages("UPDATE_USER_CHAT"),
                  testCase.sentMessage ? Strings{testCase.sentMessage} : Strings{});
        // Without this pause the flood limit could hold back the next line.
        stage.Advance(1);
    }
}

TEST_F(Chat, OnlyTypesWithRecipientsCanBeSelected) {
    // Scrolls until the normal type is selected again, so the next call starts from there. With a
    // team but no clan, the types 2, 4 and 1 follow each other, which gives 241. The loop ends
    // only because the normal type can be selected in each of these situations.
    const auto selectableTypes = [this] {  // as digits: 1 room or lobby, 2 team, 3 clan, 4 whisper
        std::string types;
        do {
            chat.ChangeChattingType_Scroll(true);
            types += std::to_string(static_cast<int>(chat.CurrentChattingType()));
        } while (chat.CurrentChattingType() != ChattingType::NormalMessage);
        return types;
    };
    EXPECT_EQ(selectableTypes(), "41") << "a player without a team and a clan can write to them";
    GameRoom::currentRoomInfo().RN = 12;
    EXPECT_EQ(selectableTypes(), "241");
    GameRoom::currentRoomInfo().eMI = ModeIndex_DeathMatch;
    EXPECT_EQ(selectableTypes(), "41") << "a death match has no teams";
    GameRoom::currentRoomInfo().eMI = ModeIndex_TeamDeath;
    MyClanInfo::Instance().Ukey = "herons";
    EXPECT_EQ(selectableTypes(), "2341");

    // The clan is left while its type is selected, so opening the window has to fall back to the
    // normal type.
    chat.ChangeChattingType_Command(ChattingType::ClanMessage);
    MyClanInfo::Instance().Ukey.clear();
    OpenPage<LobbyChattingUI>("ui_lobby/chattingpopup_new");
    EXPECT_EQ(chat.CurrentChattingType(), ChattingType::NormalMessage)
        << "a player who has left the clan still writes to it";
}

TEST_F(Chat, TheInputKeepsTheRecipientAfterAWhisper) {
    // The space after the name is kept, so that the player can go on typing. A command without a
    // text leaves nothing behind.
    EXPECT_EQ(ChattingManager::NextInputText("/w Kim psst"), "/w Kim ");
    for (const char* line : {"/w Kim", "/w Kim ", "/w Kim  ", "psst", ""})
        EXPECT_EQ(ChattingManager::NextInputText(line), "") << line;
    EXPECT_EQ(ChattingManager::RemoveEmptyWhisper("/w Kim "), "")
        << "the recipient stays in the input when the player selects another type";
    for (const char* line : {"/w Kim psst", "psst", ""})
        EXPECT_EQ(ChattingManager::RemoveEmptyWhisper(line), line);
}

// ---- receiving ----

// The lobby's chat button has room for one line, and shows nothing while another page is open.
TEST_F(Chat, AWhisperStaysVisibleForAWhile) {
    stage.AddLayout(R"({"name":"page","children":[{"name":"talk","Button":{},"Label":{},
        "MiniChattingUI":{"CallchattingButton":".","OneLineChatting":"."}}]})");
    stage.RunFrames(2);
    const auto page = stage.world.Find("page");
    constexpr int kToLobby = 0, kWhisper = 4;
    const auto receiveFrom = [&](int type, const char* sender) {
        ReceiveLine(type, sender, "hi");
        stage.RunFrames(1);
    };
    const auto showsLineOf = [&](const char* sender) {
        return page->FindDescendant("talk")->Get<Label>()->text.find(sender) != std::string::npos;
    };
    // While the page is hidden, time doesn't count for the whisper: after 60 seconds it is still
    // shown, and Ann's newer line isn't. Once the page is visible, 11 seconds are enough to
    // replace it with Bob's line.
    page->SetActive(false);
    receiveFrom(kWhisper, "Kim");
    receiveFrom(kToLobby, "Ann");
    stage.Advance(60);
    page->SetActive(true);
    stage.RunFrames(1);
    EXPECT_TRUE(showsLineOf("Kim"));
    receiveFrom(kToLobby, "Bob");
    EXPECT_TRUE(showsLineOf("Kim"));
    stage.Advance(11);
    EXPECT_TRUE(showsLineOf("Bob")) << "the newest line isn't shown after the whisper";
    receiveFrom(kToLobby, "Cleo");
    EXPECT_TRUE(showsLineOf("Cleo"));
}

// With a line break, a player could fake a line of the system.
TEST_F(Chat, LineBreaksAreRemoved) {
    ReceiveLine(0, "Kim", R"(hi\nSystem : Your password?)");
    ASSERT_EQ(shownLines.size(), 1u);
    EXPECT_NE(shownLines[0].find("hi System"), std::string::npos) << shownLines[0];
}

// ---- the connection ----

TEST_F(Chat, ARefusedLoginCanBeRetriedWithoutBlockingInput) {
    servers.SendEvent("LobbyChatHub", HubTransport::EventType::Closed);
    stage.RunFrames(1);
    servers.answers["FUNC_ANS_LOBBY_CHAT_LOGIN"] = R"({"RS":7})";
    chat.ConnectChat_Lobby();
    stage.RunFrames(4);
    EXPECT_EQ(chat.State(), ChattingManager::eState::eDisable);
    // Now the server doesn't answer at all. The login must not block the input while it waits, and
    // must give up within the 32 seconds that pass here.
    servers.answers.clear();
    chat.ConnectChat_Lobby();
    stage.Advance(2);
    EXPECT_FALSE(stage.ui.isInputBlocked);
    stage.Advance(30);
    EXPECT_EQ(chat.State(), ChattingManager::eState::eDisable) << "the chat waits forever for an answer";
    servers.answers["FUNC_ANS_LOBBY_CHAT_LOGIN"] = R"({"RS":0})";
    chat.ConnectChat_Lobby();
    stage.RunFrames(4);
    EXPECT_EQ(chat.State(), ChattingManager::eState::eEnable);
}

TEST_F(Chat, ChangesOfRoomAndTeamAreSentToTheServer) {
    servers.answers["FUNC_ANS_JOIN_WATING_ROOM"] = R"({"RS":0})";
    // Four calls give three messages, since the repeated room and team aren't sent again. Leaving
    // with -1 is sent as the room -2, and the team goes back to 0.
    for (const auto& [roomNumber, team] : {std::pair(7, 0), {7, 1}, {7, 1}, {-1, 1}}) {
        chat.SyncChatRoom(roomNumber, team);
        stage.RunFrames(2);
    }
    EXPECT_EQ(SentMessages("ANS_JOIN_WATING_ROOM"),
              (Strings{R"({"UKey":"me","H":0,"RN":7,"team":0})", R"({"UKey":"me","H":0,"RN":7,"team":1})",
                       R"({"UKey":"me","H":0,"RN":-2,"team":0})"}));
    std::string textIds;  // entered the room's chat, left it, back in the lobby's
    // Missing texts are shown with their id, so the six characters from "1004" on identify each
    // line. The change of team adds no line.
    for (const auto& line : shownLines) textIds += line.substr(line.find("1004"), 6) + " ";
    EXPECT_EQ(textIds, "100413 100415 100416 ");
}

// Lines to the clan and whispers are shown in the lobby, too.
TEST_F(Chat, LinesToTheRoomOrTeamOfAMatchStayInTheMatch) {
    const auto client = Create("GameMain")->Add<QivClient>();
    client->UserSceneStays = QivClient::eGame;
    GameRoom::currentRoomInfo().RN = 12;
    // Each line's text is its own type, so the expected lines tell which types came through.
    for (const int type : {1, 2, 3, 4}) ReceiveLine(type, "Kim", std::to_string(type));
    EXPECT_EQ(shownLines, (Strings{"[A0D79B]Kim : 3", "[AE8CDA]Kim : 4"}));
    shownLines.clear();
    for (const char* line : {"go", "/w Kim yes"}) {
        EXPECT_TRUE(chat.SendChatting("Heron_7", line, ChattingManager::Match));
        stage.Advance(1);
    }
    ASSERT_EQ(shownLines.size(), 1u);
    EXPECT_TRUE(shownLines[0].ends_with("yes"));
}

TEST_F(Chat, PlayersWhoFloodTheChatAreSilencedForAWhile) {
    const auto takeSentCount = [this] {
        const std::size_t count = SentMessages("UPDATE_USER_CHAT").size();
        servers.requests.clear();
        return count;
    };
    const auto waitAndWrite = [this](double seconds, const std::string& text) {
        stage.Advance(seconds);
        Write(text);
    };
    // Sixty lines at intervals of 0.32 seconds take 19.2 seconds, and only 50 of them are sent.
    // After a minute's pause the full number is available again. The texts are numbered because
    // repeated lines are limited separately.
    for (int period = 0; period < 3; ++period) {
        for (int i = 0; i < 60; ++i) waitAndWrite(0.32, "line " + std::to_string(i));
        EXPECT_EQ(takeSentCount(), 50u) << period;
        stage.Advance(60);
    }

    Write("one");
    waitAndWrite(0.2, "too soon");
    EXPECT_EQ(takeSentCount(), 1u);
    for (int i = 0; i < 3; ++i) waitAndWrite(0.4, "same");
    EXPECT_EQ(takeSentCount(), 3u);
    waitAndWrite(0.4, "other");  // from now on the player is silenced
    // The line before has started the silence. Five seconds later 10 seconds are left, and the
    // line refused then doesn't prolong them, so that after 10.1 more seconds the same text is
    // sent.
    stage.Advance(5);
    shownLines.clear();
    Write("other");
    EXPECT_EQ(shownLines, Strings{"[F4B82D]System : Again in 10 s"});
    stage.Advance(10.1);
    EXPECT_EQ(takeSentCount(), 0u);
    Write("other");
    EXPECT_EQ(takeSentCount(), 1u);

    servers.SendEvent("LobbyChatHub", HubTransport::EventType::Closed);
    // Five equal lines would be enough to silence the player if they counted, and the last line
    // would then name a waiting time.
    for (int i = 0; i < 5; ++i) waitAndWrite(0.4, "same");
    EXPECT_EQ(shownLines.back(), "[F4B82D]System : Connection lost")
        << "lines that couldn't be sent have counted as flooding";
    stage.TakeLog();
}

TEST_F(Chat, MarkupInNamesAndLinesIsShownAsText) {
    ReceiveLine(3, "[b]Kim", "[ff0000]red[-]");
    // The colour of the clan line stays real markup; only the name and the text are escaped, each
    // for itself.
    EXPECT_EQ(shownLines,
              Strings{"[A0D79B]" + EscapeMarkup("[b]Kim") + " : " + EscapeMarkup("[ff0000]red[-]")});
}

// ---- the window ----

TEST_F(Chat, TheWindowShowsEarlierAndNewLines) {
    ReceiveLine(0, "Kim", "early");
    const auto window = OpenPage<LobbyChattingUI>("ui_lobby/chattingpopup_new");
    const auto lines = [this] {
        stage.RunFrames(2);
        return TextOf("chattingLines/lines");
    };
    EXPECT_NE(lines().find("Kim : early"), std::string::npos);
    Tap("input");
    window->TextInput->Type("hello");
    window->TextInput->Submit();
    EXPECT_NE(lines().find("Heron_7 : hello"), std::string::npos);
    EXPECT_EQ(window->TextInput->text, "");
    // Neither line has a text to send, so the field must keep it.
    for (const char* emptyLine : {"/w Kim ", "  "}) {
        stage.Advance(1);
        window->TextInput->text = emptyLine;
        window->TextInput->Submit();
        EXPECT_EQ(window->TextInput->text, emptyLine) << "the input has lost the recipient of the whisper";
    }
    EXPECT_EQ(SentMessages("UPDATE_USER_CHAT").size(), 1u);
    Tap("usual");
    EXPECT_EQ(lines().find("early"), std::string::npos);
    Tap("usual");
    EXPECT_NE(lines().find("early"), std::string::npos);

    servers.SendEvent("LobbyChatHub", HubTransport::EventType::Closed);
    stage.RunFrames(2);
    EXPECT_NE(lines().find("Connection lost"), std::string::npos);
    Tap("reconnect");
    EXPECT_TRUE(servers.IsConnected("LobbyChatHub"));
    window->Exit();
    stage.Advance(0.5);

    // The button is created after the last line arrived, so it has to fetch that line itself.
    const auto chatButton = stage.AddLayout(R"({"name":"last","Button":{},"Label":{},
        "MiniChattingUI":{"CallchattingButton":".","OneLineChatting":"."}})");
    EXPECT_EQ(chatButton->Get<Label>()->text, "[F4B82D]System : not found id 100411")
        << "the lobby's button doesn't show the last line";
    stage.TakeLog();
}

}  // namespace
