/*
 * Runs the room list page and the popup for making a room against a mocked server. ListRooms
 * stores an answer and fetches it at once, and the page fills its rows from the fetched list when
 * it is entered, turned, sorted or updated. The tests of the page therefore list rooms before they
 * call Enter. They read the result from the visible rows and from the requests that the mock has
 * recorded. An answer that is changed without a fetch has to be collected by the page itself.
 */
#include "client/core/ui/contents_info.h"
#include "client/core/ui/load_contents.h"
#include "client/data/tables/game_data.h"
#include "client/lobby/rooms/room_list_ui.h"
#include "client/lobby/rooms/room_popups.h"
#include "client/net/game_hub.h"
#include "client/net/manager.h"
#include "tests/mock_hub_server.h"
#include "tests/test_app.h"
#include "tools/sources.h"

using namespace QivSignalR;
using QivData::GameData;
using Strings = std::vector<std::string>;

namespace {

// The page with the room list, with its own layout. It has four rows.
struct RoomListPage : testing::Test {
    // Declared before the stage, so that it is constructed first and destroyed last.
    engine::MockHubServer servers;
    engine::TestApp stage;
    // Enter takes the address of this record, so it lives as long as the fixture. The tests of the
    // popup set its `argm` to kPopup first.
    ContentsInfo info{eLoadContents::roomlist, "roomlist_new", "", ""};
    engine::Ref<RoomListUi> page;

    RoomListPage() {
        GameData::SetStringInfoTable(
            R"([{"Index":98,"Value":"Playing"},{"Index":99,"Value":"Waiting"},{"Index":1,"Value":"Team"},{"Index":2,"Value":"Special"}])");
        // NameStringID points into the string table above: mode 0 is called "Team" and mode 12
        // "Special".
        GameData::SetModeInfoTable(R"([{"ModeType":0,"NameStringID":1},{"ModeType":12,"NameStringID":2}])");
        Manager::Init();
        Manager::AddConnectAddress(eConnectAddressType::game, "game_server", "http://game_server");
        GameHub::Connecting({}, {});
        stage.RunFrames(1);
        const auto layout = tools::ReadSourceLayout("content", "rooms/roomlist_new");
        layout->SetActive(false);  // the lobby also loads pages inactive
        page = engine::Copy(layout.get())->Get<RoomListUi>();
        stage.TakeLog();
    }
    // Fetches a list with this number of rooms. Sorting by title or players reverses their order by number.
    // Every other title is a capital letter.
    void ListRooms(int count) {
        std::string json;
        // The rooms are sent in descending order, so that rows in ascending order prove that the
        // page sorts. Five rooms get the titles y, X, w, V, u and 9 to 5 players, counted from
        // room 1. The count should stay below 11, as room 11 would have -1 players.
        for (int number = count; number > 0; --number) {
            const char title = static_cast<char>((number % 2 ? 'z' : 'Z') - number);
            const int playerCount = 10 - number;
            json += (json.empty() ? "{\"RN\":" : ",{\"RN\":") + std::to_string(number) + ",\"RT\":\"" +
                    title + "\",\"ST\":1,\"MC\":" + std::to_string(playerCount) + "}";
        }
        servers.answers["FUNC_ANS_ROOM_LIST"] = R"({"RS":0,"RIL":[)" + json + "]}";
        GameHub::Instance()->RequestRoomList({});
        stage.RunFrames(1);
    }
    // The names of the visible rows. A row is named after the text that the list is sorted by.
    Strings RowNames() {
        Strings names;
        // The page keeps its row objects and hides the spare ones, so a last page with one room
        // gives one name.
        for (const auto& row : page->roomlistElements)
            if (row->Owner().IsActive()) names.push_back(row->Owner().name);
        return names;
    }
    // Counts since the fixture was built, as nothing here clears the requests. Compare with an
    // earlier count if only new ones matter.
    int RequestCount(const std::string& method) {
        return static_cast<int>(
            std::ranges::count(servers.requests, method, &engine::MockHubServer::Request::method));
    }
};

TEST_F(RoomListPage, ShowsFourRoomsAtATime) {
    ListRooms(9);
    page->Enter(&info, {});
    EXPECT_EQ(RowNames(), (Strings{"0001", "0002", "0003", "0004"}));
    // Pages count from 0, so 2 is the third page, which holds only the ninth room.
    page->MovePage(2);
    EXPECT_EQ(RowNames(), Strings{"0009"});
    ListRooms(8);
    page->MovePage(2);
    EXPECT_EQ(RowNames(), (Strings{"0005", "0006", "0007", "0008"}))
        << "the third page is shown, although it has no rooms any more";
    ListRooms(0);
    page->MovePage(2);
    EXPECT_EQ(RowNames(), Strings());
    EXPECT_TRUE(page->emptyRoomList->IsActive());
    stage.TakeLog();
}

TEST_F(RoomListPage, ColumnHeadersSortTheWholeList) {
    ListRooms(5);
    page->Enter(&info, {});
    // The steps build on each other: a second click on the same header reverses the order. Titles
    // are compared without regard to case, since "V" would otherwise come before "u". The players'
    // rows 5 to 8 are rooms 5 to 2, and the room with 9 players falls on the next page.
    for (const auto& [header, rows] : {std::pair("by_title", Strings{"u", "V", "w", "X"}),
                                       {"by_title", Strings{"y", "X", "w", "V"}},
                                       {"by_players", Strings{"0005", "0006", "0007", "0008"}},
                                       {"by_number", Strings{"0001", "0002", "0003", "0004"}}}) {
        page->Owner().FindDescendant(header)->Get<RoomListUiSortBtn>()->UiClickBtn();
        EXPECT_EQ(RowNames(), rows) << header;
    }
    stage.TakeLog();
}

// The room has got its password after the list was fetched.
TEST_F(RoomListPage, ARoomThatRefusesThePlayerForItsPasswordIsMarkedAsLocked) {
    ListRooms(2);
    page->Enter(&info, {});
    EXPECT_FALSE(page->_joinBtn->IsEnabled());
    page->OnClickJoinRoom();
    EXPECT_EQ(RequestCount("FUNC_ANS_JOIN_ROOM"), 0);
    // The second row is room 2, as the page starts sorted by number.
    page->roomlistElements[1]->UiBtn_Click();
    EXPECT_TRUE(page->_joinBtn->IsEnabled());
    servers.answers["FUNC_ANS_JOIN_ROOM"] = R"({"RS":4})";  // wrong password
    page->OnClickJoinRoom();
    stage.RunFrames(2);
    EXPECT_EQ(RoomList::Find(2)->HasPW, 1);
    // Fills the rows again from the stored rooms, so a lock that was only switched on in the row
    // would vanish here.
    page->UpdateUi_List();
    EXPECT_TRUE(page->roomlistElements[1]->_Lock->Owner().IsActive())
        << "the lock is gone after the list was updated";
    stage.TakeLog();
}

TEST_F(RoomListPage, ANewRoomsPasswordCanBeTypedOnceItIsSwitchedOn) {
    const auto layout = tools::ReadSourceLayout("content", "rooms/roommakepopup");
    layout->SetActive(false);
    const auto popup = engine::Copy(layout.get())->Get<RoomMakePopupUI>();
    info.argm = ContentsInfo::kPopup;
    // The first visit leaves the password switched on. The second one proves that Enter switches
    // it off again.
    for (int visit = 0; visit < 2; ++visit) {
        popup->Enter(&info, {});
        stage.Advance(0.5);
        stage.Tap(popup->_inputField);
        EXPECT_FALSE(popup->_inputField->IsFocused())
            << "a room without a password takes one, at visit " << visit;
        stage.Tap(popup->_usePassword);
        EXPECT_TRUE(popup->_inputField->IsFocused());
        popup->Exit();
        stage.Advance(0.5);
    }
    stage.TakeLog();
}

TEST_F(RoomListPage, TheEnterKeyMakesOneRoom) {
    const auto layout = tools::ReadSourceLayout("content", "rooms/roommakepopup");
    const auto popup = engine::Copy(layout.get())->Get<RoomMakePopupUI>();
    info.argm = ContentsInfo::kPopup;
    popup->Enter(&info, {});
    stage.Advance(0.5);
    // Both the press and the release are sent, because a popup that reacts to each of them would
    // make two rooms.
    for (const bool isPressed : {true, false}) {
        stage.SendKey(engine::keys::Return, isPressed);
        stage.Advance(0.2);
    }
    EXPECT_EQ(RequestCount("FUNC_ANS_MAKE_ROOM"), 1);
    stage.TakeLog();
}

TEST_F(RoomListPage, AutomaticUpdatesKeepThePageAndTheSelectedRoom) {
    ListRooms(6);
    page->Enter(&info, {});
    page->MovePage(1);
    page->roomlistElements[1]->UiBtn_Click();
    // Room 5 has gone and room 7 is new, so room 6 moves from the second row of this page to the
    // first. The selection has to follow the room and not the row.
    servers.answers["FUNC_ANS_ROOM_LIST"] =
        R"({"RS":0,"RIL":[{"RN":1},{"RN":2},{"RN":3},{"RN":4},{"RN":6},{"RN":7}]})";
    stage.Advance(5.5);
    EXPECT_EQ(RowNames(), (Strings{"0006", "0007"})) << "the second page isn't shown with the new list";
    EXPECT_EQ(RoomListUiElement::sSelect(), page->roomlistElements[0]) << "room 6 isn't selected any more";
}

TEST_F(RoomListPage, TheRefreshButtonWorksEveryThreeSeconds) {
    ListRooms(1);
    page->Enter(&info, {});
    const auto& button = page->_refreshBtn->_enableRefresh;
    const int requestsBefore = RequestCount("FUNC_ANS_ROOM_LIST");
    // The waits add up, so the clicks come after 0, 1 and 3.2 seconds. The second is ignored and
    // must not restart the wait, or the third would come only 2.2 seconds later and be ignored,
    // too.
    for (const auto& [wait, requestCount] : {std::pair(0.0, 1), {1.0, 1}, {2.2, 2}}) {
        stage.Advance(wait);
        page->OnClickRefreshList();
        EXPECT_EQ(RequestCount("FUNC_ANS_ROOM_LIST") - requestsBefore, requestCount) << "after " << wait;
        EXPECT_FALSE(button->Owner().IsActive());
    }
    stage.Advance(3.6);
    EXPECT_TRUE(button->Owner().IsActive());
    stage.TakeLog();
}

}  // namespace
