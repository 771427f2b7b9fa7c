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
using Lines = std::vector<std::string>;

namespace {

struct RoomPage : testing::Test {
    engine::MockHubServer servers;
    engine::TestApp stage;
    ContentsInfo info{eLoadContents::roomlist, "roomlist_new", "", ""};
    engine::Ref<RoomListUi> page;

    RoomPage() {
        GameData::SetStringInfoTable(
            R"([{"Index":98,"Value":"Playing"},{"Index":99,"Value":"Waiting"},{"Index":1,"Value":"Team"},{"Index":2,"Value":"Special"}])");
        GameData::SetModeInfoTable(R"([{"ModeType":0,"NameStringID":1},{"ModeType":12,"NameStringID":2}])");
        Manager::Init();
        Manager::AddConnectAddress(eConnectAddressType::game, "game_server", "http://game_server");
        GameHub::Connecting({}, {});
        stage.RunFrames(1);
        const auto layout = tools::ReadSourceLayout("content", "rooms/roomlist_new");
        layout->SetActive(false);  // as the lobby's loader leaves it
        page = engine::Copy(layout.get())->Get<RoomListUi>();
        stage.TakeLog();
    }
    // Titles and players run against the numbers; every other title is in capitals.
    void List(int rooms) {
        std::string json;
        for (int i = rooms; i > 0; --i)
            json += (json.empty() ? "{\"RN\":" : ",{\"RN\":") + std::to_string(i) + ",\"RT\":\"" +
                    static_cast<char>((i % 2 ? 'z' : 'Z') - i) +
                    "\",\"ST\":1,\"MC\":" + std::to_string(10 - i) + "}";
        servers.answers["FUNC_ANS_ROOM_LIST"] = R"({"RS":0,"RIL":[)" + json + "]}";
        GameHub::Instance()->RequestRoomList({});
        stage.RunFrames(1);
    }
    // The rows' names are what they are ordered by.
    Lines Rows() {
        Lines names;
        for (const auto& row : page->roomlistElements)
            if (row->Owner().IsActive()) names.push_back(row->Owner().name);
        return names;
    }
    int Asked(const std::string& method) {
        return static_cast<int>(
            std::ranges::count(servers.requests, method, &engine::MockHubServer::Request::method));
    }
};

TEST_F(RoomPage, FourRoomsStandOnAPage) {
    List(9);
    page->Enter(&info, {});
    EXPECT_EQ(Rows(), (Lines{"0001", "0002", "0003", "0004"}));
    page->MovePage(2);
    EXPECT_EQ(Rows(), Lines{"0009"});
    List(8);
    page->MovePage(2);
    EXPECT_EQ(Rows(), (Lines{"0005", "0006", "0007", "0008"})) << "there is no third page any more";
    List(0);
    page->MovePage(2);
    EXPECT_EQ(Rows(), Lines());
    EXPECT_TRUE(page->emptyRoomList->IsActive());
    stage.TakeLog();
}

TEST_F(RoomPage, HeadsOrderTheWholeList) {
    List(5);
    page->Enter(&info, {});
    for (const auto& [head, rows] : {std::pair("by_title", Lines{"u", "V", "w", "X"}),
                                     {"by_title", Lines{"y", "X", "w", "V"}},
                                     {"by_players", Lines{"0005", "0006", "0007", "0008"}},
                                     {"by_number", Lines{"0001", "0002", "0003", "0004"}}}) {
        page->Owner().FindDescendant(head)->Get<RoomListUiSortBtn>()->UiClickBtn();
        EXPECT_EQ(Rows(), rows) << head;
    }
    stage.TakeLog();
}

TEST_F(RoomPage, ALockedRoomAsksForItsPasswordTheNextTime) {
    List(2);
    page->Enter(&info, {});
    EXPECT_FALSE(page->_joinBtn->IsEnabled());
    page->OnClickJoinRoom();
    EXPECT_EQ(Asked("FUNC_ANS_JOIN_ROOM"), 0);
    page->roomlistElements[1]->UiBtn_Click();
    EXPECT_TRUE(page->_joinBtn->IsEnabled());
    servers.answers["FUNC_ANS_JOIN_ROOM"] = R"({"RS":4})";
    page->OnClickJoinRoom();
    stage.RunFrames(2);
    EXPECT_EQ(RoomList::Find(2)->HasPW, 1);
    page->UpdateUi_List();
    EXPECT_TRUE(page->roomlistElements[1]->_Lock->Owner().IsActive()) << "also when the list is shown anew";
    stage.TakeLog();
}

TEST_F(RoomPage, APasswordIsOnlyTypedWhereItIsWanted) {
    const auto layout = tools::ReadSourceLayout("content", "rooms/roommakepopup");
    layout->SetActive(false);
    const auto popup = engine::Copy(layout.get())->Get<RoomMakePopupUI>();
    info.argm = ContentsInfo::kPopup;
    for (int visit = 0; visit < 2; ++visit) {
        popup->Enter(&info, {});
        stage.Advance(0.5);
        stage.Tap(popup->_inputField);
        EXPECT_FALSE(popup->_inputField->IsFocused()) << "on visit " << visit;
        stage.Tap(popup->_usePassword);
        EXPECT_TRUE(popup->_inputField->IsFocused());
        popup->Exit();
        stage.Advance(0.5);
    }
    stage.TakeLog();
}

TEST_F(RoomPage, ReturnOpensANewRoomOnce) {
    const auto layout = tools::ReadSourceLayout("content", "rooms/roommakepopup");
    const auto popup = engine::Copy(layout.get())->Get<RoomMakePopupUI>();
    info.argm = ContentsInfo::kPopup;
    popup->Enter(&info, {});
    stage.Advance(0.5);
    for (const bool down : {true, false}) {
        stage.SendKey(engine::keys::Return, down);
        stage.Advance(0.2);
    }
    EXPECT_EQ(Asked("FUNC_ANS_MAKE_ROOM"), 1);
    stage.TakeLog();
}

TEST_F(RoomPage, FollowsWhatOthersDo) {
    List(6);
    page->Enter(&info, {});
    page->MovePage(1);
    page->roomlistElements[1]->UiBtn_Click();
    servers.answers["FUNC_ANS_ROOM_LIST"] =
        R"({"RS":0,"RIL":[{"RN":1},{"RN":2},{"RN":3},{"RN":4},{"RN":6},{"RN":7}]})";
    stage.Advance(5.5);
    EXPECT_EQ(Rows(), (Lines{"0006", "0007"})) << "on the page that was open";
    EXPECT_EQ(RoomListUiElement::sSelect(), page->roomlistElements[0]) << "what was chosen stays so";
}

TEST_F(RoomPage, ANewListCanBeHadEveryThreeSeconds) {
    List(1);
    page->Enter(&info, {});
    const auto& button = page->_refreshBtn->_enableRefresh;
    const int before = Asked("FUNC_ANS_ROOM_LIST");
    for (const auto& [wait, asked, shown] :
         {std::tuple(0.0, 1, false), {1.0, 1, false}, {2.2, 2, false}, {3.6, 2, true}}) {
        stage.Advance(wait);
        if (shown) {
            EXPECT_TRUE(button->Owner().IsActive());
            continue;
        }
        page->OnClickRefreshList();
        EXPECT_EQ(Asked("FUNC_ANS_ROOM_LIST") - before, asked) << "after " << wait;
        EXPECT_FALSE(button->Owner().IsActive());
    }
    stage.TakeLog();
}

}  // namespace
