/*
 * Opens the mail page on mocked servers and checks its boxes, pages, notes and messages, and the
 * item cell of the inventory. A test first sets the servers' answers, then opens the page and taps
 * objects by name, and at last reads the visible texts and the messages that were sent. An answer
 * stays in place until the test replaces it, so a new one has to be set before the tap or push
 * that makes the client ask for it. An id that the string table lacks is shown as "not found id"
 * and its number, which some tests expect.
 */
#include "client/items/inventory/inventory_ui_item.h"
#include "client/social/mail/mail_box_ui.h"
#include "engine/core/text.h"
#include "tests/client/social/social_fixtures.h"

using namespace engine;
using QivData::GameData;

namespace {

constexpr const char* kMailPage = "ui_lobby/mail_new";

// The general box has four mails, each with a rifle. Taking an item succeeds, unless a test sets another
// answer.
struct Mail : SocialTest {
    Mail() {
        // NameStringID leads to the string table of SocialTest: 300020 is "Rifle" and 200027 is
        // "gold".
        GameData::SetItemInfoTable(R"([{"ID":1110000005,"LinkID":110000005,"NameStringID":300020},
                                       {"ID":1200000002,"LinkID":200000002,"NameStringID":200027}])");
        // "GI" in an answer is an index into this list, so "GI":1 means item 1200000002, the gold.
        ItemManager::fixedItemIds() = {0, 1200000002};
        servers.answers["FUNC_ANS_MAILBOX_LIST"] = MakeMails(4);
        servers.answers["FUNC_ANS_TAKE_MAILBOX"] =
            R"({"RS":0,"UID":1,"ERT":60,"II":{"UID":77,"ID":1110000005,"C":1,"EH":168}})";
    }
    // The server's answer with a list of mails.
    static std::string MakeMails(int count) {
        std::string list;
        // Format turns doubled braces into single ones, and {0} becomes the comma before each mail
        // but the first. The title carries the uid, so that "Gift 3" on the page proves that uid 3
        // is in that row.
        for (int uid = 1; uid <= count; ++uid)
            list += Format(
                R"({0}{{"UID":{1},"SN":"Crew","TT":"Gift {1}","ID":1110000005,"C":1,"IEH":168,"ERT":-1}})",
                list.empty() ? "" : ",", uid);
        return R"({"RS":0,"ML":[)" + list + "]}";
    }
    // TextOf gives "" for a hidden object, so a match with a message also proves that the popup is
    // open.
    std::string PopupText() { return TextOf("commonpopup/content"); }
};

// ---- general mail ----

TEST_F(Mail, DeletingMailsUpdatesThePages) {
    OpenPage<MailBoxUI>(kMailPage);
    EXPECT_EQ(TextOf("itemRows/row3/title"), "Gift 3");
    // A page has three rows: uids 1 to 3 fill the first one and uid 4 is alone on the second.
    Tap("numbers/2 2");
    EXPECT_EQ(TextOf("itemRows/row1/title"), "Gift 4");
    EXPECT_EQ(TextOf("itemRows/row2/title"), "");

    // "DM" names the uids that are gone. Without uid 4 the other three fit on one page, so the
    // page has to go back to the first.
    servers.answers["FUNC_ANS_DELETE_MAILBOX"] = R"({"RS":0,"DM":[4]})";
    Tap("itemRows/row1/title");
    Tap("detail/remove");
    Tap("two/okay");
    EXPECT_EQ(SentMessages("ANS_DELETE_MAILBOX"), Strings{R"({"UKey":"me","H":0,"UID":4,"MT":0,"RT":0})"});
    EXPECT_EQ(TextOf("itemRows/row1/title"), "Gift 1") << "the empty second page is still shown";

    servers.answers["FUNC_ANS_DELETE_MAILBOX"] = R"({"RS":0,"DM":[1,2,3]})";
    // This has to be set before the taps, because the page asks for the list again as soon as its
    // last three mails are deleted.
    servers.answers["FUNC_ANS_MAILBOX_LIST"] = R"({"RS":0,"ML":[{"UID":0,"TT":"Old news"}]})";
    Tap("bottom/removeAll");
    Tap("two/okay");
    EXPECT_EQ(TextOf("itemRows/row1/title"), "Old news")
        << "mails that had no room in the first list aren't requested";

    // An empty answer makes the fetch fail. The clan box is fetched with the same message as the
    // general box, so this answer reaches it.
    servers.answers["FUNC_ANS_MAILBOX_LIST"] = "";
    Tap("head/clan");
    EXPECT_EQ(PopupText(), "not found id 100459");
    EXPECT_EQ(TextOf("rows/empty"), "") << "a box that couldn't be fetched is shown as empty";
    stage.TakeLog();
}

// The player touches the row right after turning the page, when the row has just changed.
TEST_F(Mail, ATouchRightAfterTurningThePageMeansTheNewPage) {
    OpenPage<MailBoxUI>(kMailPage);
    stage.Tap(FindObject("numbers/2 2")->Get<Button>());
    // After these two frames the first row must already stand for uid 4. If the touch still used
    // the old contents, uid 1 would be sent, and the player would take another item than the one
    // on the screen.
    stage.RunFrames(2);
    stage.Tap(FindObject("itemRows/row1/item")->Get<Button>());
    stage.RunFrames(2);
    EXPECT_EQ(SentMessages("ANS_TAKE_MAILBOX"), Strings{R"({"UKey":"me","H":0,"UID":4,"MT":0})"});
    stage.TakeLog();
}

TEST_F(Mail, TakingAnItemShowsWhatThePlayerReceives) {
    OpenPage<MailBoxUI>(kMailPage);
    Tap("itemRows/row1/item");
    EXPECT_EQ(PopupText(), "You received Rifle.");
    EXPECT_TRUE(ItemManager::Instance().GetItem(77));
    EXPECT_TRUE(FindObject("itemRows/row1/item/taken")->IsActive());
    Tap("one/okay");
    // The message tells the gain and not the "C" of the answer: 500 minus the 300 set here is 200
    // gold. The count must therefore be set before the tap.
    ItemManager::Instance().SetFixedItemCountByIdx(1, 300);
    servers.answers["FUNC_ANS_TAKE_MAILBOX"] = R"({"RS":0,"UID":2,"ERT":60,"GI":1,"C":500})";
    Tap("itemRows/row2/item");
    EXPECT_EQ(PopupText(), "You received 200 gold.")
        << "the gold for an item that the player already owns isn't shown";
    Tap("one/okay");
    // A refusal has its own text and must release the input as well, or the player couldn't touch
    // anything afterwards.
    servers.answers["FUNC_ANS_TAKE_MAILBOX"] = R"({"RS":2401})";
    Tap("itemRows/row3/item");
    EXPECT_EQ(PopupText(), "Taken already");
    EXPECT_FALSE(stage.ui.isInputBlocked);
}

TEST_F(Mail, TakingAllItemsEndsWithOneMessageAndUnblocksInput) {
    struct Case {
        const char *answer, *message;
        std::size_t requestCount;
    };
    servers.answers["FUNC_ANS_MAILBOX_LIST"] = MakeMails(24);
    // The gold of all answers is added up: 24 times 500 is 12,000. The same rifle in 24 answers is
    // named once. A refusal doesn't stop the other requests, but without an answer the page gives
    // up after 10 of the 24.
    const Case cases[] = {{R"({"RS":0,"UID":1,"ERT":-1,"GI":1,"C":500})", "You received 12,000 gold.", 24},
                          {R"({"RS":0,"UID":1,"ERT":-1,"II":{"UID":77,"ID":1110000005,"C":1,"EH":336}})",
                           "You received Rifle.", 24},
                          {R"({"RS":2401})", "Taken already", 24},
                          {"", "not found id 100459", 10}};
    for (const Case& testCase : cases) {
        SCOPED_TRACE(testCase.message);
        servers.answers["FUNC_ANS_TAKE_MAILBOX"] = testCase.answer;
        const auto page = OpenPage<MailBoxUI>(kMailPage);
        // Drops the requests of the case before, which would otherwise be counted again.
        servers.requests.clear();
        Tap("getAll");
        stage.Advance(1);
        EXPECT_EQ(SentMessages("ANS_TAKE_MAILBOX").size(), testCase.requestCount);
        EXPECT_EQ(PopupText(), testCase.message);
        EXPECT_FALSE(stage.ui.isInputBlocked);
        Tap("one/okay");
        // The next case loads the page anew, so the old one has to go, or names would be found
        // twice.
        DestroyNow(&page->Owner());
        stage.TakeLog();
    }
}

// ---- new mail ----

TEST_F(Mail, ThePageOpensTheBoxWithNewMail) {
    // "NB" lists the boxes with new mail: 1 is the clan's box and 2 the notes. The general box is
    // empty and its answer names 2, so the page moves on to the notes.
    servers.answers["FUNC_ANS_NOTEBOX_LIST"] =
        R"({"RS":0,"ML":[{"UID":5,"SN":"Kim","DES":"Hi"}],"NB":[1,2]})";
    servers.answers["FUNC_ANS_MAILBOX_LIST"] = R"({"RS":0,"ML":[],"NB":[2]})";
    const auto page = OpenPage<MailBoxUI>(kMailPage);
    EXPECT_EQ(TextOf("noteRows/row1/words"), "Hi");
    EXPECT_TRUE(FindObject("clan/news")->IsActive());
    EXPECT_FALSE(FindObject("notes/news")->IsActive()) << "the open box is marked as having new mail";
    // The answer for the general box still names the notes, but the move to another box happens on
    // opening and not after the player's own choice.
    Tap("head/items");
    EXPECT_TRUE(FindObject("rows/empty")->IsActive()) << "the player can't open a box without new mail";
}

TEST_F(Mail, TheMenuMarkStaysUntilAllBoxesWereSeen) {
    const auto mark = CreateMenuMark("mail");
    servers.answers["FUNC_ANS_MAILBOX_LIST"] = R"({"RS":0})";
    const auto page = OpenPage<MailBoxUI>(kMailPage);
    // Calling this closes the page, so that Enter is needed before it can be used a second time.
    const auto isMarkedAfterClosing = [&] {
        page->Exit();
        stage.Advance(0.5);
        return mark->IsLocallyActive();
    };
    servers.Push("LobbyHub", "SYNC_NEW_MAIL", "{}");
    // Box 2 is still new in this answer. Looking at the clan's box must therefore leave the mark
    // on.
    servers.answers["FUNC_ANS_MAILBOX_LIST"] = R"({"RS":0,"NB":[2]})";
    servers.answers["FUNC_ANS_NOTEBOX_LIST"] = R"({"RS":0,"ML":[{"UID":5,"SN":"Kim"}],"NB":[2]})";
    Tap("head/clan");
    EXPECT_TRUE(isMarkedAfterClosing()) << "the mark is gone, although the player hasn't seen the new note";
    page->Enter(&info, {});
    stage.Advance(0.5);
    EXPECT_FALSE(isMarkedAfterClosing()) << "the mark stays after the player has seen the new note";
    stage.TakeLog();
}

// The server marks all notes that it sends as seen, also those that the player can't see behind the form.
TEST_F(Mail, NotesBehindAnOpenFormStayUnread) {
    const auto mark = CreateMenuMark("mail");
    servers.Push("LobbyHub", "SYNC_NEW_MAIL", "{}");
    servers.answers["FUNC_ANS_NOTEBOX_LIST"] = R"({"RS":0,"ML":[{"UID":5,"SN":"Kim","DES":"Hi"}],"NB":[2]})";
    // The page reads this argument when it is opened and starts with the form for a note to Kim,
    // in front of the list.
    info.argm = "to,Kim";
    const auto page = OpenPage<MailBoxUI>(kMailPage);
    EXPECT_EQ(SentMessages("ANS_NOTEBOX_LIST"), Strings());
    Tap("letters/received");
    EXPECT_EQ(TextOf("noteRows/row1/words"), "Hi");
    page->Exit();
    EXPECT_TRUE(mark->IsLocallyActive()) << "the mark is gone, although the general box wasn't opened";
    stage.TakeLog();
}

// ---- notes ----

// The server marks all notes that it sends as seen, so that a hidden list is only requested when it is
// visible again.
TEST_F(Mail, NewNotesAppearInTheListOnceItIsVisible) {
    servers.answers["FUNC_ANS_NOTEBOX_LIST"] = servers.answers["FUNC_ANS_DELETE_MAILBOX"] = R"({"RS":0})";
    OpenPage<MailBoxUI>(kMailPage);
    Tap("head/notes");
    EXPECT_TRUE(FindObject("rows/empty")->IsActive());
    const auto receiveNote = [&](const std::string& text) {  // returns the text of the first row
        // The raw string ends before the closing quote of the text, which the last part adds: "Hi"
        // gives "DES":"Hi"}]}.
        servers.answers["FUNC_ANS_NOTEBOX_LIST"] =
            R"({"RS":0,"ML":[{"UID":5,"SN":"Kim","DES":")" + text + "\"}]}";
        servers.Push("LobbyHub", "SYNC_NEW_MAIL", "{}");
        stage.Advance(0.2);
        return TextOf("noteRows/row1/words");
    };
    EXPECT_EQ(receiveNote("Hi"), "Hi");
    Tap("letters/write");
    EXPECT_EQ(receiveNote("Again"), "Hi") << "the list was updated behind the form for a new note";
    EXPECT_TRUE(FindObject("letters/letter")->IsActive());
    Tap("letters/received");
    EXPECT_EQ(TextOf("noteRows/row1/words"), "Again");
    // Both ways out of an open note must fetch what came meanwhile. The first round ends with
    // "Before back" in the row, which is the text that the second round expects to stay while its
    // note is open.
    for (const std::string button : {"back", "remove"}) {
        const std::string textBefore = TextOf("noteRows/row1/words");
        Tap("noteRows/row1/words");
        EXPECT_EQ(receiveNote("Before " + button), textBefore) << "the list was updated behind an open note";
        Tap("letters/open/" + button);
        EXPECT_EQ(TextOf("noteRows/row1/words"), "Before " + button);
    }
}

TEST_F(Mail, ANoteCanBeReadAndAnswered) {
    servers.answers["FUNC_ANS_NOTEBOX_LIST"] =
        R"({"RS":0,"ML":[{"UID":5,"SN":"[b]Kim","DES":"Join us tonight?","RD":"2026-02-14"}]})";
    servers.answers["FUNC_ANS_SEND_NOTE"] = R"({"RS":2403})";
    const auto page = OpenPage<MailBoxUI>(kMailPage);
    Tap("head/notes");
    EXPECT_TRUE(FindObject("noteRows/row1/new")->IsActive());
    Tap("noteRows/row1/words");
    EXPECT_FALSE(FindObject("noteRows/row1/new")->IsActive());
    EXPECT_EQ(TextOf("letters/open/words"), "Join us tonight?");
    // The name has a markup tag in it. With markup on, the label would swallow "[b]" and show
    // another name.
    EXPECT_FALSE(FindObject("letters/open/sender")->Get<Label>()->markup);
    Tap("letters/open/reply");
    stage.SendKey(keys::Escape, true);
    stage.RunFrames(2);
    stage.SendKey(keys::Escape, false);
    EXPECT_FALSE(FindObject("letters/letter")->IsActive()) << "the back key doesn't close the form";
    Tap("noteRows/row1/words");
    Tap("letters/open/reply");
    EXPECT_TRUE(page->_letterSystem->_sendLetter._msg->IsFocused());
    page->_letterSystem->_sendLetter._msg->text = "Yes";
    // The form is already open here, and the tap must neither empty the text nor lose the
    // receiver, as the message below proves.
    Tap("letters/write");
    Tap("letters/letter/send");
    EXPECT_EQ(SentMessages("ANS_SEND_NOTE"), Strings{R"({"UKey":"me","H":0,"SN":"[b]Kim","DES":"Yes"})"});
    Tap("one/okay");
    EXPECT_EQ(page->_letterSystem->_sendLetter._msg->text, "Yes") << "the refused note has lost its text";
    servers.answers["FUNC_ANS_SEND_NOTE"] = R"({"RS":0})";
    Tap("letters/letter/send");
    EXPECT_EQ(PopupText(), "Sent");
    EXPECT_FALSE(FindObject("letters/letter")->IsActive());
    Tap("one/okay");
    // The answer for the list is still the one that first showed the note as new, so it is the
    // client that remembers the reading.
    Tap("head/items");
    Tap("head/notes");
    EXPECT_FALSE(FindObject("noteRows/row1/new")->IsActive()) << "a note that was read is marked as new";
}

// ---- item cells, which the inventory uses, too ----

TEST_F(Mail, AnItemCellShowsTheRemainingTimeAndTheBag) {
    const auto cell =
        stage.AddLayout(R"({"name":"cell","InventoryUiItem":{"_remainText":"left","_unusedText":"unused",
        "_equip":"worn","_equipValue":"where"},"children":[{"name":"left","UILabelEx":{}},
        {"name":"unused","UILabelEx":{}},{"name":"worn","children":[{"name":"where","UILabelEx":{}}]}]})");
    struct Case {
        const char* name;
        int remainingSeconds, hours;
        bool isActivated;
        const char* timeText;  // null: the cell is hidden
        bool isMarkedUnused;
    };
    // An item without a time limit has -1 hours. The second item also has -1 seconds left, but
    // isn't expired, since its time starts with the first use.
    const Case cases[] = {{"permanent", -1, -1, false, "not found id 1031", false},
                          {"not used yet", -1, 72, false, "not found id 1032", true},
                          {"in use", 90, 72, true, "not found id 1034", false},
                          {"expired", -5, 72, true, nullptr, false}};
    auto& inventory = ItemManager::Instance();
    for (const Case& item : cases) {
        SCOPED_TRACE(item.name);
        ItemManager::CreateItem(7, 1110000005, item.remainingSeconds, item.isActivated, item.hours, 1, true,
                                &inventory);
        cell->Get<InventoryUiItem>()->Init(7, InventoryUiItem::eItemLocate::inven);
        EXPECT_EQ(cell->IsActive(), item.timeText != nullptr);
        // A std::string can't be compared with a null pointer, and a hidden cell has no texts to
        // check.
        if (!item.timeText) continue;
        EXPECT_EQ(cell->FindDescendant("left")->Get<Label>()->text, item.timeText);
        EXPECT_EQ(cell->FindDescendant("unused")->IsActive(), item.isMarkedUnused);
        EXPECT_FALSE(cell->FindDescendant("worn")->IsActive());
    }

    // The last case has hidden the cell, so Init must also show it again for the new item.
    ItemManager::CreateItem(7, 1110000005, 2, true, 72, 1, true, &inventory);  // two seconds are left
    inventory.InitBag(1, {});
    inventory.SetEquipWeapon(7, eEquipSlot::WEAPONSLOT_MAIN_1, 1);
    cell->Get<InventoryUiItem>()->Init(7, InventoryUiItem::eItemLocate::inven);
    EXPECT_EQ(cell->FindDescendant("where")->Get<Label>()->text, "not found id 100405");
    EXPECT_TRUE(cell->IsActive());
    // Four seconds are more than the two that are left. The cell has to notice this by itself,
    // without another Init.
    stage.Advance(4);
    EXPECT_FALSE(cell->IsActive()) << "an expired item is still shown";
    stage.TakeLog();
}

}  // namespace
