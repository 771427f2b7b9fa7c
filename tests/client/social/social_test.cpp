// Chat, mail and profile on their own pages, with the servers' answers.
#include "client/core/qiv_client.h"
#include "client/core/ui/contents_info.h"
#include "client/data/tables/game_data.h"
#include "client/items/inventory/inventory_ui_item.h"
#include "client/lobby/lobby_scene_btn.h"
#include "client/lobby/rooms/game_room.h"
#include "client/login/my_info.h"
#include "client/net/manager.h"
#include "client/social/buddy/buddy_hub.h"
#include "client/social/buddy/buddy_menu_ui.h"
#include "client/social/chat/chatting_manager.h"
#include "client/social/chat/lobby_chatting_ui.h"
#include "client/social/clan/my_clan_info.h"
#include "client/social/mail/mail_box_ui.h"
#include "client/social/profile/profile.h"
#include "client/social/profile/profile_ui.h"
#include "engine/core/text.h"
#include "engine/ui/markup.h"
#include "tests/client/screen_fixtures.h"

using namespace engine;
using QivData::GameData;
using QivSignalR::eConnectAddressType;
using QivSignalR::eHubType;
using QivSignalR::Manager;
using Lines = std::vector<std::string>;

namespace {

// Gives the tests for chat, mail, profile and friends a player "Heron_7" with the key "me" and a
// connected lobby server. The string table holds the texts that the tests spell out. An id that
// isn't in it is shown as "not found id" with its number, and several tests compare with exactly
// that.
struct Social : PopupTest {
    Social() {
        GameData::SetStringInfoTable(R"([
            {"Index":153,"Value":"matches"},{"Index":154,"Value":"won"},{"Index":155,"Value":"lost"},
            {"Index":157,"Value":"h"},{"Index":158,"Value":"min"},{"Index":300020,"Value":"Rifle"},
            {"Index":200027,"Value":"gold"},{"Index":407,"Value":"You received {0} and {1} more."},
            {"Index":110856,"Value":"{0:N0} {1}"},
            {"Index":2084,"Value":"You received {0}."},{"Index":110316,"Value":"Taken already"},
            {"Index":100410,"Value":"System"},{"Index":100914,"Value":"Connection lost"},
            {"Index":200172,"Value":"Again in {0} s"},{"Index":100367,"Value":"Sent"}])");
        MyInfo::Instance().UKey = "me";
        MyInfo::Instance().NickName = "Heron_7";
        Manager::Init();
        Manager::AddConnectAddress(eConnectAddressType::lobby, "lobby_server", "http://lobby");
        Manager::AddConnectAddress(eConnectAddressType::chatLobby, "chat_lobby_server", "http://chat");
        // Connects the lobby hub alone. Chat connects its own server with ConnectChat_Lobby, and
        // the friends' tests add the address of theirs before they connect it.
        Manager::Connect(eConnectAddressType::lobby, {eHubType::lobby}, {});
        stage.RunFrames(1);
    }

    template <class Page>
    Ref<Page> Open(const std::string& layout) {
        const auto page = LoadLayout(layout)->template Get<Page>();
        // The page gets a pointer to the fixture's info, so a test that needs an argument sets it
        // before it calls Open. The half second afterwards lets the opening and the first answers
        // finish.
        page->Enter(&info, {});
        stage.Advance(0.5);
        return page;
    }
    std::string TextOf(const std::string& name) {
        const auto object = FindObject(name);
        // Gives "" for a missing object, a hidden one and an empty label alike. A test that
        // expects "" can't tell these apart, while an expected text also proves that the label is
        // visible.
        return object && object->IsActive() ? object->Get<Label>()->text : "";
    }
    // Collects the messages since the last clear of servers.requests, in the order of sending. The
    // name is given without "FUNC_", which is added here, whereas the keys of servers.answers have
    // to contain it.
    Lines Sent(const std::string& method) const {
        Lines texts;
        for (const auto& sent : servers.requests)
            if (sent.method == "FUNC_" + method) texts.push_back(sent.text);
        return texts;
    }

    // At the only button of a lobby.
    Ref<SceneObject> LobbyMark(const std::string& page) {
        // The lobby asks for these two on its own, so their answers have to be there before the
        // layout is added.
        for (const char* asked : {"INVENTORY_NEW_ITEM", "DELETE_EXPIRE_ITEM"})
            servers.answers[std::string("FUNC_ANS_") + asked] = R"({"RS":0})";
        // The mark starts inactive. If a test finds it active, news must have switched it on.
        stage.AddLayout(R"({"name":"lobby","LobbyScene":{"contentsBtns":["button"]},"children":[
            {"name":"button","LobbySceneBtn":{"indicator":"news"},"children":[
                {"name":"news","active":false,"Sprite":{}}]}]})");
        // The button is found by its type, so a test may create one such lobby and not more.
        const auto button = stage.world.Find<LobbySceneBtn>();
        button->key = page;
        return &button->indicator->Owner();
    }

    ContentsInfo info;
};

// ---- chat ----

struct Chat : Social {
    ChattingManager& chat = ChattingManager::Instance();
    // Every line that the chat has handed to its listeners since the last clear, with colour and
    // name, whether it came from the server or from the client itself.
    Lines shown;

    Chat() {
        // The login is sent as soon as the chat connects, so the answer has to be set first.
        servers.answers["FUNC_ANS_LOBBY_CHAT_LOGIN"] = R"({"RS":0})";
        chat.ConnectChat_Lobby();
        stage.RunFrames(1);
        chat._OnTextcallBackList.Add(
            {this, [this](const std::string& line, ChattingType) { shown.push_back(line); }});
        // The chat may report its own login as a line. It is awaited and dropped here, so that
        // tests start with an empty list.
        stage.Advance(1);
        shown.clear();
    }
    // The text goes out with the type that is chosen at the moment, unless it begins with a
    // command such as "/w".
    void Say(const std::string& text) { chat.SendChatting("Heron_7", text, ChattingManager::Lobby); }
};

TEST_F(Chat, ALineGoesToWhomItIsMeantFor) {
    struct Case {
        int room;
        ChattingType type;
        const char *text, *sent;
    };
    // The cases build on each other: "again" has no name in it and goes to KIM, because the
    // whisper before it went there. An ordinary line has CT 0 without a room and CT 1 in room 12.
    // A null means that nothing may be sent: there is no team or clan to hear it, or the whisper
    // lacks its name or its text.
    const Case cases[] = {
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
    for (const Case& now : cases) {
        SCOPED_TRACE(now.text);
        servers.requests.clear();
        GameRoom::currentRoomInfo().RN = now.room;
        chat.ChangeChattingType_Command(now.type);
        Say(now.text);
        // The whole list is compared, so a line that is sent twice fails as well.
        EXPECT_EQ(Sent("UPDATE_USER_CHAT"), now.sent ? Lines{now.sent} : Lines{});
        // Lines that follow each other too quickly are held back, which would spoil the next case.
        stage.Advance(1);
    }
}

TEST_F(Chat, WhoIsOfferedToBeWrittenToCanHearIt) {
    // Returns the types as digits in the order in which scrolling offers them: 2 is the team, 3
    // the clan, 4 a whisper and 1 an ordinary line.
    const auto offered = [this] {
        std::string types;
        // Scrolls before it looks, since the round starts and ends at the ordinary line. With the
        // test at the top the loop would end at once.
        do {
            chat.ChangeChattingType_Scroll(true);
            types += std::to_string(static_cast<int>(chat.CurrentChattingType()));
        } while (chat.CurrentChattingType() != ChattingType::NormalMessage);
        return types;
    };
    EXPECT_EQ(offered(), "41") << "whispers; he has neither a team nor a clan";
    GameRoom::currentRoomInfo().RN = 12;
    EXPECT_EQ(offered(), "241");
    // The room still has its number here, so the mode alone takes the team out of the offer.
    GameRoom::currentRoomInfo().eMI = ModeIndex_DeathMatch;
    EXPECT_EQ(offered(), "41") << "everybody is his enemy";
    GameRoom::currentRoomInfo().eMI = ModeIndex_TeamDeath;
    MyClanInfo::Instance().Ukey = "herons";
    EXPECT_EQ(offered(), "2341");

    // The type is chosen while he has a clan and the clan is lost afterwards. Opening the window
    // must notice that the choice no longer holds.
    chat.ChangeChattingType_Command(ChattingType::ClanMessage);
    MyClanInfo::Instance().Ukey.clear();
    Open<LobbyChattingUI>("ui_lobby/chattingpopup_new");
    EXPECT_EQ(chat.CurrentChattingType(), ChattingType::NormalMessage) << "he has left his clan";
}

TEST_F(Chat, WhispersGoOnUntilTheirNameIsDeleted) {
    // After a whisper the input keeps command and name with one space, ready for the next line. A
    // command without a text leaves nothing behind, which is how a player gets out of whispering.
    EXPECT_EQ(ChattingManager::NextInputText("/w Kim psst"), "/w Kim ");
    for (const char* over : {"/w Kim", "/w Kim ", "/w Kim  ", "psst", ""})
        EXPECT_EQ(ChattingManager::NextInputText(over), "") << over;
    // Only a whisper without a text is removed. One that already has words, and an ordinary line,
    // stay as they are, so that nothing written is lost.
    EXPECT_EQ(ChattingManager::RemoveEmptyWhisper("/w Kim "), "") << "he chooses somebody else";
    for (const char* written : {"/w Kim psst", "psst", ""})
        EXPECT_EQ(ChattingManager::RemoveEmptyWhisper(written), written);
}

// The lobby shows one line, and none while he is in the shop.
TEST_F(Chat, AWhisperIsSeenWhateverIsSaidAfterIt) {
    // The dots point to the object itself, which is button and label in one.
    stage.AddLayout(R"({"name":"page","children":[{"name":"talk","Button":{},"Label":{},
        "MiniChattingUI":{"CallchattingButton":".","OneLineChatting":"."}}]})");
    stage.RunFrames(2);
    const auto page = stage.world.Find("page");
    // Lets the chat server send a line with this type and name. Doubled braces are the braces of
    // the JSON text, since Format reads single ones as places for its arguments.
    const auto says = [&](int type, const char* name) {
        servers.Push("LobbyChatHub", "SYNC_USER_CHAT",
                     Format(R"({{"CT":{0},"NN":"{1}","_msg":"hi"}})", type, name));
        stage.RunFrames(2);
    };
    const auto shows = [&](const char* name) {
        return page->FindDescendant("talk")->Get<Label>()->text.find(name) != std::string::npos;
    };
    page->SetActive(false);
    says(4, "Kim"), says(0, "Ann");
    // A whole minute goes by while the page is hidden. The whisper must still be there afterwards,
    // so its time may not run while nobody can see it.
    stage.Advance(60);
    page->SetActive(true);
    stage.RunFrames(1);
    EXPECT_TRUE(shows("Kim"));
    // An ordinary line that comes during the whisper's time has to wait and may not replace it.
    says(0, "Bob");
    EXPECT_TRUE(shows("Kim"));
    // Eleven visible seconds are enough for the whisper. Then the latest line takes its place, and
    // from there on new lines show at once.
    stage.Advance(11);
    EXPECT_TRUE(shows("Bob")) << "he may have asked whether all are ready";
    says(0, "Cleo");
    EXPECT_TRUE(shows("Cleo"));
}

TEST_F(Chat, NobodyWritesTwoLinesAtOnce) {
    // The JSON parser turns \n into a real line break. If it stayed, the second half would look
    // like a line of the system, so it must become a space.
    servers.Push("LobbyChatHub", "SYNC_USER_CHAT",
                 R"({"CT":0,"NN":"Kim","_msg":"hi\nSystem : Your password?"})");
    stage.RunFrames(1);
    ASSERT_EQ(shown.size(), 1u);
    EXPECT_NE(shown[0].find("hi System"), std::string::npos) << shown[0];
}

TEST_F(Chat, ARefusedLoginIsTriedAgainAndHoldsUpNobody) {
    // The fixture has logged in already. The connection has to be closed first, so that the next
    // call logs in anew.
    servers.SendEvent("LobbyChatHub", HubTransport::EventType::Closed);
    stage.RunFrames(1);
    servers.answers["FUNC_ANS_LOBBY_CHAT_LOGIN"] = R"({"RS":7})";
    chat.ConnectChat_Lobby();
    stage.RunFrames(4);
    EXPECT_EQ(chat.State(), ChattingManager::eState::eDisable);
    // Without any answer the login stays open. Two seconds later the player must still be able to
    // use the screen.
    servers.answers.clear();
    chat.ConnectChat_Lobby();
    stage.Advance(2);
    EXPECT_FALSE(stage.ui.isBlocked);
    // The login isn't awaited for ever: after these 32 seconds it counts as failed, and the state
    // allows another try.
    stage.Advance(30);
    EXPECT_EQ(chat.State(), ChattingManager::eState::eDisable) << "nobody answers";
    servers.answers["FUNC_ANS_LOBBY_CHAT_LOGIN"] = R"({"RS":0})";
    chat.ConnectChat_Lobby();
    stage.RunFrames(4);
    EXPECT_EQ(chat.State(), ChattingManager::eState::eEnable);
}

TEST_F(Chat, RoomsHaveTheirOwn) {
    servers.answers["FUNC_ANS_JOIN_WATING_ROOM"] = R"({"RS":0})";
    // Entering a room, changing the team and leaving are sent, but the repeated {7, 1} isn't, so
    // that four calls make three messages. The room -1 goes out as -2 with team 0, whatever team
    // was passed.
    for (const auto& [room, team] : {std::pair(7, 0), {7, 1}, {7, 1}, {-1, 1}}) {
        chat.SyncChatRoom(room, team);
        stage.RunFrames(2);
    }
    EXPECT_EQ(Sent("ANS_JOIN_WATING_ROOM"),
              (Lines{R"({"UKey":"me","H":0,"RN":7,"team":0})", R"({"UKey":"me","H":0,"RN":7,"team":1})",
                     R"({"UKey":"me","H":0,"RN":-2,"team":0})"}));
    std::string said;
    // Cuts the six digits of the id out of "not found id 100413". Each of the three steps has its
    // own text, and the repeated call adds none.
    for (const auto& line : shown) said += line.substr(line.find("1004"), 6) + " ";
    EXPECT_EQ(said, "100413 100415 100416 ");
}

// What goes on beyond it reaches the lobby, too, with what he says to it.
TEST_F(Chat, AMatchKeepsWhatItsPlayersSay) {
    // The chat asks the client where the player is, so there has to be one that says he is in a
    // match.
    const auto client = Create("GameMain")->Add<QivClient>();
    client->UserSceneStays = QivClient::eGame;
    GameRoom::currentRoomInfo().RN = 12;
    // Sends one line of each type, with its type as the text. The lines of types 1 and 2 don't
    // reach the list during a match, while clan and whisper do.
    for (const char* type : {"1", "2", "3", "4"})
        servers.Push("LobbyChatHub", "SYNC_USER_CHAT",
                     Format(R"({{"CT":{0},"NN":"Kim","_msg":"{0}"}})", type));
    stage.RunFrames(1);
    EXPECT_EQ(shown, (Lines{"[A0D79B]Kim : 3", "[AE8CDA]Kim : 4"}));
    shown.clear();
    // Both lines are accepted, but the one for the match stays out of the lobby's list. The
    // whisper comes back to it as his own line.
    for (const char* line : {"go", "/w Kim yes"}) {
        EXPECT_TRUE(chat.SendChatting("Heron_7", line, ChattingManager::Match));
        stage.Advance(1);
    }
    ASSERT_EQ(shown.size(), 1u);
    EXPECT_TRUE(shown[0].ends_with("yes"));
}

TEST_F(Chat, WhoFloodsItIsSilentForAWhile) {
    // Counts the lines since the last call and clears the requests, so each call starts a new
    // count.
    const auto sent = [this] {
        const std::size_t count = Sent("UPDATE_USER_CHAT").size();
        servers.requests.clear();
        return count;
    };
    for (int time = 0; time < 3; ++time) {
        // Every text is different and 0.32 seconds apart, so neither repetition nor haste is the
        // reason for the silence. It is the number alone: 50 lines pass and the last 10 don't.
        // After a minute the count starts again, which the three rounds prove.
        for (int i = 0; i < 60; ++i) stage.Advance(0.32), Say("line " + std::to_string(i));
        EXPECT_EQ(sent(), 50u) << time;
        stage.Advance(60);
    }

    Say("one");
    // A gap of 0.2 seconds is too short, while 0.32 was enough above. A hasty line is dropped, but
    // brings no silence, as the next lines pass.
    stage.Advance(0.2);
    Say("too soon");
    EXPECT_EQ(sent(), 1u);
    // The same text may be sent three times in a row. After that even another text is refused.
    for (int i = 0; i < 3; ++i) stage.Advance(0.4), Say("same");
    EXPECT_EQ(sent(), 3u);
    stage.Advance(0.4);
    Say("other");  // the silence begins
    stage.Advance(5);
    shown.clear();
    Say("other");
    // Five seconds after the silence began ten are left, so it lasts about 15 seconds in all.
    EXPECT_EQ(shown, Lines{"[F4B82D]System : Again in 10 s"});
    stage.Advance(10.1);
    // The count covers both refused lines. Trying again during the silence neither sends anything
    // nor makes it longer.
    EXPECT_EQ(sent(), 0u);
    Say("other");
    EXPECT_EQ(sent(), 1u);

    servers.SendEvent("LobbyChatHub", HubTransport::EventType::Closed);
    // Five equal lines would be a flood if they were sent. The last answer must still be about the
    // connection, so lines that can't go out aren't counted.
    for (int i = 0; i < 5; ++i) stage.Advance(0.4), Say("same");
    EXPECT_EQ(shown.back(), "[F4B82D]System : Connection lost") << "who isn't heard floods nothing";
    stage.TakeLog();
}

TEST_F(Chat, NamesAndLinesShowAsTheyWereWritten) {
    servers.Push("LobbyChatHub", "SYNC_USER_CHAT", R"({"CT":3,"NN":"[b]Kim","_msg":"[ff0000]red[-]"})");
    stage.RunFrames(1);
    // Name and text are escaped one by one, but the colour in front isn't, since it comes from the
    // client and has to work.
    EXPECT_EQ(shown, Lines{"[A0D79B]" + EscapeMarkup("[b]Kim") + " : " + EscapeMarkup("[ff0000]red[-]")});
}

TEST_F(Chat, TheWindowShowsWhatCameBeforeItAndWhatIsWritten) {
    // The line comes before there is a window, which therefore has to read the chat's history when
    // it opens.
    servers.Push("LobbyChatHub", "SYNC_USER_CHAT", R"({"CT":0,"NN":"Kim","_msg":"early"})");
    stage.RunFrames(1);
    const auto window = Open<LobbyChattingUI>("ui_lobby/chattingpopup_new");
    // Waits two frames before it reads, because the label takes up new lines with the next frames.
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
    for (const char* nothing : {"/w Kim ", "  "}) {
        // After a second the line can't be refused for haste, so it is its emptiness that keeps it
        // in the input.
        stage.Advance(1);
        window->TextInput->text = nothing;
        window->TextInput->Submit();
        EXPECT_EQ(window->TextInput->text, nothing) << "what comes next is still for her";
    }
    // "hello" went out, and neither the whisper without a text nor the spaces did.
    EXPECT_EQ(Sent("UPDATE_USER_CHAT").size(), 1u);
    // The button hides the ordinary lines and shows them again. They must be kept meanwhile, or
    // the second tap couldn't bring them back.
    Tap("usual");
    EXPECT_EQ(lines().find("early"), std::string::npos);
    Tap("usual");
    EXPECT_NE(lines().find("early"), std::string::npos);

    servers.SendEvent("LobbyChatHub", HubTransport::EventType::Closed);
    stage.RunFrames(2);
    EXPECT_NE(lines().find("Connection lost"), std::string::npos);
    // The answer to the login is still the one from the fixture, so the connection can be made
    // again.
    Tap("reconnect");
    EXPECT_TRUE(servers.IsConnected("LobbyChatHub"));
    window->Exit();
    stage.Advance(0.5);

    const auto line = stage.AddLayout(R"({"name":"last","Button":{},"Label":{},
        "MiniChattingUI":{"CallchattingButton":".","OneLineChatting":"."}})");
    // The label is read without a frame in between. A new one must show the last line from the
    // start and not wait for the next.
    EXPECT_EQ(line->Get<Label>()->text, "[F4B82D]System : not found id 100411") << "what was said last";
    stage.TakeLog();
}

// ---- mail ----

struct Mail : Social {
    Mail() {
        // The two names come from the string table in Social: 300020 is "Rifle" and 200027 is
        // "gold".
        GameData::SetItemInfoTable(R"([{"ID":1110000005,"LinkID":110000005,"NameStringID":300020},
                                       {"ID":1200000002,"LinkID":200000002,"NameStringID":200027}])");
        // An answer with "GI":1 means the second entry here, the gold.
        ItemManager::fixedItemIds() = {0, 1200000002};
        servers.answers["FUNC_ANS_MAILBOX_LIST"] = Mails(4);
        servers.answers["FUNC_ANS_TAKE_MAILBOX"] =
            R"({"RS":0,"UID":1,"ERT":60,"II":{"UID":77,"ID":1110000005,"C":1,"EH":168}})";
    }
    static std::string Mails(int count) {
        std::string list;
        // Each mail has its uid in the title, so that a title on the page tells which mail is in
        // the row. The page shows three, so four mails make two pages.
        for (int uid = 1; uid <= count; ++uid)
            list += Format(
                R"({0}{{"UID":{1},"SN":"Crew","TT":"Gift {1}","ID":1110000005,"C":1,"IEH":168,"ERT":-1}})",
                list.empty() ? "" : ",", uid);
        return R"({"RS":0,"ML":[)" + list + "]}";
    }
    std::string Popup() { return TextOf("commonpopup/content"); }
};

TEST_F(Mail, PagesFollowTheirMails) {
    Open<MailBoxUI>("ui_lobby/mail_new");
    EXPECT_EQ(TextOf("itemRows/row3/title"), "Gift 3");
    Tap("numbers/2 2");
    EXPECT_EQ(TextOf("itemRows/row1/title"), "Gift 4");
    EXPECT_EQ(TextOf("itemRows/row2/title"), "");

    // After the answer names uid 4 as deleted, three mails are left for one page. Staying on the
    // second would show empty rows.
    servers.answers["FUNC_ANS_DELETE_MAILBOX"] = R"({"RS":0,"DM":[4]})";
    Tap("itemRows/row1/title");
    Tap("detail/remove");
    Tap("two/okay");
    EXPECT_EQ(Sent("ANS_DELETE_MAILBOX"), Lines{R"({"UKey":"me","H":0,"UID":4,"MT":0,"RT":0})"});
    EXPECT_EQ(TextOf("itemRows/row1/title"), "Gift 1") << "the second page is gone";

    servers.answers["FUNC_ANS_DELETE_MAILBOX"] = R"({"RS":0,"DM":[1,2,3]})";
    // The page fetches the list again when the last mail in it is deleted. This answer has to be
    // ready by then, so it is set before the taps.
    servers.answers["FUNC_ANS_MAILBOX_LIST"] = R"({"RS":0,"ML":[{"UID":0,"TT":"Old news"}]})";
    Tap("bottom/removeAll");
    Tap("two/okay");
    EXPECT_EQ(TextOf("itemRows/row1/title"), "Old news") << "which had no room in the list";

    // With an empty answer the fetch fails. The hint for an empty box must stay hidden then, as
    // the box may well have mails.
    servers.answers["FUNC_ANS_MAILBOX_LIST"] = "";
    Tap("head/clan");
    EXPECT_EQ(Popup(), "not found id 100459");
    EXPECT_EQ(TextOf("rows/empty"), "") << "nobody knows whether there is nothing";
    stage.TakeLog();
}

TEST_F(Mail, WhoTurnsAPageMeansWhatComesThere) {
    Open<MailBoxUI>("ui_lobby/mail_new");
    stage.Tap(FindObject("numbers/2 2")->Get<Button>());
    // The page has changed after two frames and so has the meaning of the row: uid 4 is taken, not
    // uid 1, which was there before.
    stage.RunFrames(2);
    stage.Tap(FindObject("itemRows/row1/item")->Get<Button>());
    stage.RunFrames(2);
    EXPECT_EQ(Sent("ANS_TAKE_MAILBOX"), Lines{R"({"UKey":"me","H":0,"UID":4,"MT":0})"});
    stage.TakeLog();
}

TEST_F(Mail, AnItemIsTakenOnce) {
    Open<MailBoxUI>("ui_lobby/mail_new");
    Tap("itemRows/row1/item");
    EXPECT_EQ(Popup(), "You received Rifle.");
    EXPECT_TRUE(ItemManager::Instance().GetItem(77));
    EXPECT_TRUE(FindObject("itemRows/row1/item/taken")->IsActive());
    Tap("one/okay");
    // The popup shows the difference to the old count: 500 - 300 = 200.
    ItemManager::Instance().SetFixedItemCountByIdx(1, 300);
    servers.answers["FUNC_ANS_TAKE_MAILBOX"] = R"({"RS":0,"UID":2,"ERT":60,"GI":1,"C":500})";
    Tap("itemRows/row2/item");
    EXPECT_EQ(Popup(), "You received 200 gold.") << "he has the rifle for good by now";
    Tap("one/okay");
    servers.answers["FUNC_ANS_TAKE_MAILBOX"] = R"({"RS":2401})";
    Tap("itemRows/row3/item");
    EXPECT_EQ(Popup(), "Taken already");
    EXPECT_FALSE(stage.ui.isBlocked);
}

// However it goes: one message at the end, and the screen takes touches again.
TEST_F(Mail, TakingAllEnds) {
    struct Case {
        const char *answer, *message;
        std::size_t asked;
    };
    servers.answers["FUNC_ANS_MAILBOX_LIST"] = Mails(24);
    // 24 answers with 500 gold each make 12,000, in one message. Refused mails don't keep the
    // others from being tried, but when nothing is answered, taking ends after 10 requests.
    const Case cases[] = {{R"({"RS":0,"UID":1,"ERT":-1,"GI":1,"C":500})", "You received 12,000 gold.", 24},
                          {R"({"RS":0,"UID":1,"ERT":-1,"II":{"UID":77,"ID":1110000005,"C":1,"EH":336}})",
                           "You received Rifle.", 24},
                          {R"({"RS":2401})", "Taken already", 24},
                          {"", "not found id 100459", 10}};
    for (const Case& now : cases) {
        SCOPED_TRACE(now.message);
        servers.answers["FUNC_ANS_TAKE_MAILBOX"] = now.answer;
        const auto page = Open<MailBoxUI>("ui_lobby/mail_new");
        // The count below is for this case alone, so the requests of earlier ones are removed.
        servers.requests.clear();
        Tap("getAll");
        stage.Advance(1);
        EXPECT_EQ(Sent("ANS_TAKE_MAILBOX").size(), now.asked);
        EXPECT_EQ(Popup(), now.message);
        EXPECT_FALSE(stage.ui.isBlocked);
        Tap("one/okay");
        // Each case opens a page of its own. The old one is destroyed at once, so that names lead
        // to the new one.
        DestroyNow(&page->Owner());
        stage.TakeLog();
    }
}

TEST_F(Mail, ItOpensWhereTheNewsIs) {
    // In "NB" 1 stands for the clan's box and 2 for the notes. The general box answers that the
    // notes have news, which makes the page open them, and the answer for the notes adds the clan.
    servers.answers["FUNC_ANS_NOTEBOX_LIST"] =
        R"({"RS":0,"ML":[{"UID":5,"SN":"Kim","DES":"Hi"}],"NB":[1,2]})";
    servers.answers["FUNC_ANS_MAILBOX_LIST"] = R"({"RS":0,"ML":[],"NB":[2]})";
    const auto page = Open<MailBoxUI>("ui_lobby/mail_new");
    EXPECT_EQ(TextOf("noteRows/row1/words"), "Hi");
    EXPECT_TRUE(FindObject("clan/news")->IsActive());
    EXPECT_FALSE(FindObject("notes/news")->IsActive()) << "he sees it";
    // The answer still reports new notes, but a box that the player has chosen himself stays open,
    // even if it is empty.
    Tap("head/items");
    EXPECT_TRUE(FindObject("rows/empty")->IsActive()) << "where the player wants to look";
}

TEST_F(Mail, TheLobbyMarksWhatHeHasNotSeen) {
    const auto mark = LobbyMark("mail");
    servers.answers["FUNC_ANS_MAILBOX_LIST"] = R"({"RS":0})";
    const auto page = Open<MailBoxUI>("ui_lobby/mail_new");
    // Closes the page and reports the mark after the closing is over. The page has to be entered
    // again before the next call.
    const auto isMarkedAfterwards = [&] {
        page->Exit();
        stage.Advance(0.5);
        return mark->IsLocallyActive();
    };
    servers.Push("LobbyHub", "SYNC_NEW_MAIL", "{}");
    // He looks at the clan's box, while the answer says that the news is in box 2. Closing the
    // page may not clear the mark then.
    servers.answers["FUNC_ANS_MAILBOX_LIST"] = R"({"RS":0,"NB":[2]})";
    servers.answers["FUNC_ANS_NOTEBOX_LIST"] = R"({"RS":0,"ML":[{"UID":5,"SN":"Kim"}],"NB":[2]})";
    Tap("head/clan");
    EXPECT_TRUE(isMarkedAfterwards()) << "it is a note";
    page->Enter(&info, {});
    stage.Advance(0.5);
    EXPECT_FALSE(isMarkedAfterwards()) << "which he has seen now";
    stage.TakeLog();
}

TEST_F(Mail, WhatLiesUnderANoteIsStillToBeRead) {
    const auto mark = LobbyMark("mail");
    servers.Push("LobbyHub", "SYNC_NEW_MAIL", "{}");
    servers.answers["FUNC_ANS_NOTEBOX_LIST"] = R"({"RS":0,"ML":[{"UID":5,"SN":"Kim","DES":"Hi"}],"NB":[2]})";
    // With this argument the page starts with a note to Kim. The list behind it isn't requested
    // until he turns to it, because requested notes count as seen.
    info.argm = "to,Kim";
    const auto page = Open<MailBoxUI>("ui_lobby/mail_new");
    EXPECT_EQ(Sent("ANS_NOTEBOX_LIST"), Lines());
    Tap("letters/received");
    EXPECT_EQ(TextOf("noteRows/row1/words"), "Hi");
    page->Exit();
    EXPECT_TRUE(mark->IsLocallyActive()) << "there may be a gift, too";
    stage.TakeLog();
}

TEST_F(Mail, ANoteThatComesIsInTheOpenList) {
    // Both messages get the same answer, a success without any contents. The list is therefore
    // empty at first, and a deletion names no uids.
    servers.answers["FUNC_ANS_NOTEBOX_LIST"] = servers.answers["FUNC_ANS_DELETE_MAILBOX"] = R"({"RS":0})";
    Open<MailBoxUI>("ui_lobby/mail_new");
    Tap("head/notes");
    EXPECT_TRUE(FindObject("rows/empty")->IsActive());
    const auto come = [&](const std::string& words) {
        // The words go between two pieces of JSON. The second piece starts with the quote that
        // closes them.
        servers.answers["FUNC_ANS_NOTEBOX_LIST"] =
            R"({"RS":0,"ML":[{"UID":5,"SN":"Kim","DES":")" + words + "\"}]}";
        servers.Push("LobbyHub", "SYNC_NEW_MAIL", "{}");
        stage.Advance(0.2);
        return TextOf("noteRows/row1/words");
    };
    EXPECT_EQ(come("Hi"), "Hi");
    Tap("letters/write");
    EXPECT_EQ(come("Again"), "Hi") << "it would count as read, and he writes";
    EXPECT_TRUE(FindObject("letters/letter")->IsActive());
    Tap("letters/received");
    EXPECT_EQ(TextOf("noteRows/row1/words"), "Again");
    // Closing a note and deleting it both lead back to the list, which then has to catch up. In
    // each round the text from before stays while the note is open, and the new one appears
    // afterwards.
    for (const std::string way : {"back", "remove"}) {
        const std::string before = TextOf("noteRows/row1/words");
        Tap("noteRows/row1/words");
        EXPECT_EQ(come("Before I " + way), before) << "it would count as read, and lies under another";
        Tap("letters/open/" + way);
        EXPECT_EQ(TextOf("noteRows/row1/words"), "Before I " + way);
    }
}

TEST_F(Mail, ANoteIsReadAndAnswered) {
    servers.answers["FUNC_ANS_NOTEBOX_LIST"] =
        R"({"RS":0,"ML":[{"UID":5,"SN":"[b]Kim","DES":"Join us tonight?","RD":"2026-02-14"}]})";
    servers.answers["FUNC_ANS_SEND_NOTE"] = R"({"RS":2403})";
    const auto page = Open<MailBoxUI>("ui_lobby/mail_new");
    Tap("head/notes");
    EXPECT_TRUE(FindObject("noteRows/row1/new")->IsActive());
    Tap("noteRows/row1/words");
    EXPECT_FALSE(FindObject("noteRows/row1/new")->IsActive());
    EXPECT_EQ(TextOf("letters/open/words"), "Join us tonight?");
    // The sender's name contains "[b]", which must be shown as it is and not be taken for a style.
    EXPECT_FALSE(FindObject("letters/open/sender")->Get<Label>()->markup);
    Tap("letters/open/reply");
    // The key is held for two frames, so that the page sees it pressed, and is then let go, so
    // that it doesn't act on what is opened next.
    stage.SendKey(keys::Escape, true);
    stage.RunFrames(2);
    stage.SendKey(keys::Escape, false);
    EXPECT_FALSE(FindObject("letters/letter")->IsActive()) << "back to the list";
    Tap("noteRows/row1/words");
    Tap("letters/open/reply");
    EXPECT_TRUE(page->_letterSystem->_sendLetter._msg->IsFocused());
    page->_letterSystem->_sendLetter._msg->text = "Yes";
    // Touching the button for writing while the form is open must keep text and receiver. The
    // message that is sent next shows both.
    Tap("letters/write");
    Tap("letters/letter/send");
    EXPECT_EQ(Sent("ANS_SEND_NOTE"), Lines{R"({"UKey":"me","H":0,"SN":"[b]Kim","DES":"Yes"})"});
    Tap("one/okay");
    EXPECT_EQ(page->_letterSystem->_sendLetter._msg->text, "Yes") << "what was refused can be mended";
    // The form closes when the server accepts the note, and not before. Thus the same text can be
    // sent a second time without typing.
    servers.answers["FUNC_ANS_SEND_NOTE"] = R"({"RS":0})";
    Tap("letters/letter/send");
    EXPECT_EQ(Popup(), "Sent");
    EXPECT_FALSE(FindObject("letters/letter")->IsActive());
    Tap("one/okay");
    // Leaving the box and coming back must not bring the mark back, although the server's answer
    // is the same as at the start.
    Tap("head/items");
    Tap("head/notes");
    EXPECT_FALSE(FindObject("noteRows/row1/new")->IsActive()) << "he has read it";
}

// ---- item cells ----

TEST_F(Mail, ACellTellsHowLongItsItemStaysAndWhereItIs) {
    const auto cell =
        stage.AddLayout(R"({"name":"cell","InventoryUiItem":{"_remainText":"left","_unusedText":"unused",
        "_equip":"worn","_equipValue":"where"},"children":[{"name":"left","UILabelEx":{}},
        {"name":"unused","UILabelEx":{}},{"name":"worn","children":[{"name":"where","UILabelEx":{}}]}]})");
    struct Case {
        const char* name;
        int remains, hours;
        bool active;
        const char* left;  // none: the cell is gone
        bool unused;
    };
    // An item with -1 hours has no limit. With 72 hours the time runs from the first use, so -1
    // seconds mean nothing before that. Once it is in use, a negative rest hides the cell.
    const Case cases[] = {{"for good", -1, -1, false, "not found id 1031", false},
                          {"not used yet", -1, 72, false, "not found id 1032", true},
                          {"runs out", 90, 72, true, "not found id 1034", false},
                          {"has run out", -5, 72, true, nullptr, false}};
    auto& mine = ItemManager::Instance();
    for (const Case& now : cases) {
        SCOPED_TRACE(now.name);
        ItemManager::CreateItem(7, 1110000005, now.remains, now.active, now.hours, 1, true, &mine);
        cell->Get<InventoryUiItem>()->Init(7, InventoryUiItem::eItemLocate::inven);
        EXPECT_EQ(cell->IsActive(), now.left != nullptr);
        // There is no text to compare for a hidden cell, and a null pointer may not be compared
        // with a std::string.
        if (!now.left) continue;
        EXPECT_EQ(cell->FindDescendant("left")->Get<Label>()->text, now.left);
        EXPECT_EQ(cell->FindDescendant("unused")->IsActive(), now.unused);
        EXPECT_FALSE(cell->FindDescendant("worn")->IsActive());
    }

    // The same id is used again, now with two seconds left. The cell was hidden by the last case,
    // so it also has to come back.
    ItemManager::CreateItem(7, 1110000005, 2, true, 72, 1, true, &mine);
    mine.InitBag(1, {});
    mine.SetEquipWeapon(7, eEquipSlot::WEAPONSLOT_MAIN_1, 1);
    cell->Get<InventoryUiItem>()->Init(7, InventoryUiItem::eItemLocate::inven);
    EXPECT_EQ(cell->FindDescendant("where")->Get<Label>()->text, "not found id 100405");
    EXPECT_TRUE(cell->IsActive());
    // Nothing calls Init here. The cell must follow the time on its own and vanish once the two
    // seconds are over.
    stage.Advance(4);
    EXPECT_FALSE(cell->IsActive()) << "its time is over";
    stage.TakeLog();
}

// ---- profile ----

TEST_F(Social, RatesAndLevelsStayInTheirBounds) {
    // One decimal is kept and rounded, so 2 of 3 is 66.7 and not 66.6. Nothing out of nothing is
    // no error but 0.
    EXPECT_FLOAT_EQ(Profile::CalculationRate(1, 3), 33.3f);
    EXPECT_FLOAT_EQ(Profile::CalculationRate(2, 3), 66.7f);
    EXPECT_EQ(Profile::CalculationRate(5, 0), 0);

    GameData::SetExpInfoTable(
        R"([{"Level":4,"Value":500,"Max_Value":1000},{"Level":5,"Value":500,"Max_Value":1500}])");
    struct Case {
        int exp, level, current;
        float rate;
    };
    // Level 5 spans 500 points up to 1500, so it starts at 1000. 1250 lies 250 above that, which
    // is half. The limit itself belongs to the next level, and whatever exceeds the table is held
    // at 500 of 500.
    for (const Case& now : {Case{1250, 5, 250, 50}, Case{1000, 5, 0, 0}, Case{99'999, 5, 500, 100}}) {
        int level, current, next;
        float rate;
        Profile::GetValues(now.exp, level, current, next, rate);
        EXPECT_EQ(level, now.level);
        EXPECT_EQ(current, now.current);
        EXPECT_EQ(next, 500);
        EXPECT_EQ(rate, now.rate);
    }
}

TEST_F(Social, NobodyIsOnHisWayFromTheHighestLevel) {
    // The highest level has a Value of 0, so there is no next step to divide by. The page shows a
    // text of its own and a full bar in place of a rate.
    GameData::SetExpInfoTable(R"([{"Level":10,"Value":0,"Max_Value":1000000}])");
    servers.answers["FUNC_ANS_USER_PROFILE"] = R"({"RS":0,"userlog":{"UKey":"me","userbaselog":[61500]}})";
    Open<ProfileUI>("ui_lobby/profile_new");
    EXPECT_NE(TextOf("record/experience").find("110326"), std::string::npos) << TextOf("record/experience");
    EXPECT_EQ(stage.world.Find<ProfileUIRecord>()->ExperienceValueBar->value, 1);
}

TEST_F(Social, TheProfileShowsWhatTheServerCounts) {
    GameData::SetExpInfoTable(R"([{"Level":5,"Value":500,"Max_Value":1500}])");
    // The first three counters are experience, wins and losses, from which the page derives 40
    // matches and 75%. The 125 at the end becomes two whole hours. The weapon log is read in
    // pairs: 1 of 3 is 33.3%.
    servers.answers["FUNC_ANS_USER_PROFILE"] = R"({"RS":0,"userlog":{"UKey":"me","NN":"Heron_7",
        "userbaselog":[1250,30,10,0,0,0,0,7,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,125],"userweaponlog":[1,3]}})";
    Open<ProfileUI>("ui_lobby/profile_new");
    EXPECT_EQ(TextOf("record/experience"), "250 / 500 (50%)");
    EXPECT_EQ(TextOf("overall/value"), "40 matches / 30 won / 10 lost (75%)");
    EXPECT_EQ(TextOf("time/value"), "2 h");
    const auto weapons = FindObject("weapons")->FindAllInDescendants<ProfileRecordLabel>();
    EXPECT_EQ(weapons[1]->Record->text, "1 / 3 (33.3%)");
    EXPECT_EQ(weapons[1]->Subject->left.offset - weapons[0]->Subject->left.offset, 20);
    stage.TakeLog();
}

// A layout with a single line gets as many as the record has, some further in.
TEST_F(Social, ARecordIsMadeOfOneLine) {
    // Fills the record without the server. This has to come before Init, which looks the player up
    // by this key.
    Profile::sData().GetAllocation("you").userweaponlog = {1, 3};
    const auto record = LoadLayout("look/record")->FindDescendant("record")->Get<ProfileUIRecord>();
    record->Init("you");
    stage.RunFrames(2);
    const auto groups = record->Owner().FindAllInDescendants<ProfileRecordSub>();
    // The following lines use fixed positions in both lists, so the test has to stop here if the
    // sizes differ.
    ASSERT_EQ(groups.size(), 5u);
    const auto lines = groups[3]->Owner().FindAllInDescendants<ProfileRecordLabel>();
    ASSERT_EQ(lines.size(), 9u);
    EXPECT_EQ(lines[1]->Record->text, "1 / 3 (33.3%)");
    EXPECT_EQ(lines[1]->Subject->left.offset - lines[0]->Subject->left.offset, 20);
    // Nine lines from one must not lie on top of each other. The last is more than 200 units below
    // the second, with y growing upwards.
    EXPECT_LT(lines[8]->Owner().Global().position.y, lines[1]->Owner().Global().position.y - 200);
    stage.TakeLog();
}

// ---- friends ----

// Who can't take more requests is dealt with like one who was asked; other refusals change nothing.
TEST_F(Social, ARefusalLeavesPlayersWhereTheyStand) {
    Manager::AddConnectAddress(eConnectAddressType::buddy, "buddy_server", "http://buddy");
    // The hub logs in and fetches the list as soon as it is connected, so both answers have to
    // exist before Connect.
    servers.answers["FUNC_ANS_LOGIN"] = R"({"RS":0})";
    servers.answers["FUNC_ANS_BUDDY_LIST"] = R"({"RS":0})";
    Buddy_Interwork::buddyHub().Connect();
    stage.RunFrames(4);
    LoadLayout("ui_lobby/friend")->Get<BuddyMenuUi>()->ShowSubMenu(BuddyMenuUi::eBuddySubMenu::BuddyList);
    Tap("mates/head");
    const struct {
        int code;
        bool stays;
    } answers[] = {{0, false}, {203, false}, {204, false}, {2601, true}, {5, true}};
    // Kim leaves the list for 0, 203 and 204 and stays for the others. Lee's request is gone only
    // if the server has accepted the refusal, so any code but 0 keeps it.
    for (const auto& answer : answers) {
        SCOPED_TRACE(answer.code);
        servers.answers["FUNC_ANS_REQUEST_BUDDY"] = servers.answers["FUNC_ANS_PROCESS_BUDDY_REQUEST"] =
            R"({"RS":)" + std::to_string(answer.code) + "}";
        Buddy_Interwork::AddBuddyInfo(FromJson<QivBuddyInfo>(R"({"UKey":"p7","NN":"Kimberley","BS":2})"));
        // The same key with another name renames the entry and adds no second one. It also puts
        // Kim back after a round that has removed her.
        Buddy_Interwork::AddBuddyInfo(FromJson<QivBuddyInfo>(R"({"UKey":"p7","NN":"Kim","BS":2})"));
        EXPECT_FALSE(Buddy_Interwork::Find("Kimberley")) << "that was her name";
        Buddy_Interwork::AddBuddyInfo(FromJson<QivBuddyInfo>(R"({"NN":"Lee","BS":4})"));
        stage.RunFrames(2);
        Tap("mates/players/friend/ask");
        EXPECT_FALSE(FindObject("popups")->IsActive()) << "that is another part of the row";
        EXPECT_EQ(Buddy_Interwork::Find("Kim") != nullptr, answer.stays);
        // RemoveBuddyInfo is passed as the callback, so Lee is removed by the answer and not by
        // the call itself.
        Buddy_Interwork::buddyHub().req_process_buddy_request("Lee", false,
                                                              &Buddy_Interwork::RemoveBuddyInfo);
        stage.Advance(0.3);
        EXPECT_EQ(Buddy_Interwork::Find("Lee") != nullptr, answer.code != 0);
    }
    stage.TakeLog();
}

TEST_F(Social, WhoComesUnderTheFingerIsNotRefused) {
    Manager::AddConnectAddress(eConnectAddressType::buddy, "buddy_server", "http://buddy");
    Buddy_Interwork::buddyHub().Connect();
    stage.RunFrames(4);
    const auto asks = [this](const std::string& name) {
        // The raw strings enclose the name, so "Kim" gives {"NN":"Kim","BS":4}. State 4 is a
        // request that waits for his answer.
        Buddy_Interwork::AddBuddyInfo(FromJson<QivBuddyInfo>(R"({"NN":")" + name + R"(","BS":4})"));
        stage.RunFrames(2);
    };
    LoadLayout("ui_lobby/friend")->Get<BuddyMenuUi>()->ShowSubMenu(BuddyMenuUi::eBuddySubMenu::WaitingList);
    asks("Kim");
    stage.Advance(1);
    // The button belongs to the row and not to the player. Ann's request moves into this row while
    // the finger is still down.
    const auto no = FindObject("pages/requests/list/players/friend/no")->Get<Button>();
    stage.Press(no);
    asks("Ann");
    EXPECT_EQ(TextOf("pages/requests/list/players/friend/name"), "Ann") << "she stands before her";
    // The finger goes up over the same button, which now stands beside another name. The refusal
    // has to go to Kim, who was there when it was pressed.
    stage.Release(TestApp::CentreInPixels(no->Owner()));
    stage.RunFrames(2);
    const Lines sent = Sent("ANS_PROCESS_BUDDY_REQUEST");
    ASSERT_EQ(sent.size(), 1u);
    EXPECT_NE(sent[0].find("Kim"), std::string::npos) << sent[0];
    stage.TakeLog();
}

TEST_F(Social, TheLobbyMarksFriendsWhileSomebodyWaits) {
    const auto mark = LobbyMark("friend");
    // Lets the server report Kim's state: 4 while her request waits, 0 once it is withdrawn.
    const auto hears = [this](int state) {
        servers.Push("BuddyHub", "SYNC_NEW_REQUEST_BUDDY",
                     R"({"bi":{"UKey":"p7","NN":"Kim","BS":)" + std::to_string(state) + "}}");
        stage.RunFrames(2);
    };
    Manager::AddConnectAddress(eConnectAddressType::buddy, "buddy_server", "http://buddy");
    Buddy_Interwork::buddyHub().Connect();
    stage.RunFrames(4);
    hears(4);
    EXPECT_TRUE(mark->IsLocallyActive());
    hears(0);
    EXPECT_FALSE(mark->IsLocallyActive()) << "she has thought better of it";
    hears(4);
    // Neither the click nor opening and closing the page counts as an answer, so the mark must
    // outlast all three.
    mark->Parent()->Get<LobbySceneBtn>()->OnClickBtn();
    Open<BuddyMenuUi>("ui_lobby/friend")->Exit();
    EXPECT_TRUE(mark->IsLocallyActive()) << "he hasn't answered";
    stage.TakeLog();
}

// Nobody waits long for the friends' server, and a match takes the page with it.
TEST_F(Social, WhatWasAskedHoldsThoughTheAnswerComesInAMatch) {
    Manager::AddConnectAddress(eConnectAddressType::buddy, "buddy_server", "http://buddy");
    for (const char* answer : {"LOGIN", "BUDDY_LIST", "REGISTER_BLOCKLIST", "REQUEST_BUDDY"})
        servers.answers[std::string("FUNC_ANS_") + answer] = R"({"RS":0})";
    servers.answers["FUNC_ANS_FIND_BUDDY"] = R"({"RS":0,"bi":{"UKey":"p7","NN":"Kim"}})";
    Buddy_Interwork::buddyHub().Connect();
    stage.RunFrames(4);
    Buddy_Interwork::AddBuddyInfo(FromJson<QivBuddyInfo>(R"({"UKey":"p7","NN":"Kim","BS":1})"));
    const auto open = [this](BuddyMenuUi::eBuddySubMenu menu) {
        const auto page = LoadLayout("ui_lobby/friend");
        page->Get<BuddyMenuUi>()->ShowSubMenu(menu);
        stage.RunFrames(2);
        return page;
    };
    // The page is destroyed before the connection returns. The answer then comes when the page is
    // gone, so its effect can't depend on the page.
    const auto leave = [this](const Ref<SceneObject>& page) {
        DestroyNow(page);
        servers.SendEvent("BuddyHub", HubTransport::EventType::Connected);
        stage.RunFrames(3);
    };

    auto page = open(BuddyMenuUi::eBuddySubMenu::BuddyList);
    // The connection breaks before he taps, so the request is still waiting when he leaves the
    // page.
    servers.SendEvent("BuddyHub", HubTransport::EventType::Interrupted);
    Tap("mine/players/friend");
    Tap("ofFriend/block");
    Tap("two/okay");
    leave(page);
    EXPECT_EQ(Buddy_Interwork::Find("Kim")->BS, eBuddyState::BlockList);

    page = open(BuddyMenuUi::eBuddySubMenu::Search);
    FindObject("pages/search/field")->Get<TextInput>()->text = "Kim";
    Tap("pages/search/find");
    servers.SendEvent("BuddyHub", HubTransport::EventType::Interrupted);
    // Kim is on the block list from the first half. Asking her has to take her off it, even though
    // the answer comes without the page.
    Tap("pages/search/friend/ask");
    leave(page);
    EXPECT_FALSE(Buddy_Interwork::Find("Kim")) << "who is asked isn't blocked";
    stage.TakeLog();
}

}  // namespace
