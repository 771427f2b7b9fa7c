// Attendance rewards, gifts, and everything else that the lobby opens by itself.
#include "client/core/ui/contents_info.h"
#include "client/data/tables/game_data.h"
#include "client/items/events/attendance_event_ui.h"
#include "client/items/events/open_event_manager.h"
#include "client/items/model/item_manager.h"
#include "client/login/my_info.h"
#include "client/login/platform/platform_dependency.h"
#include "client/net/lobby_hub.h"
#include "client/net/manager.h"
#include "client/world/map/event_object_manager.h"
#include "tests/client/screen_fixtures.h"

using namespace engine;
using QivData::GameData;

namespace {

// The page of an attendance event with four days. Today is the third one, and the player has claimed the
// first. A missed day costs 200 gold.
struct AttendanceRewards : PopupTest {
    // The same object is passed to the attendance page and to the gift pages, for which openEvent
    // is set first.
    ContentsInfo info;

    // The order matters here: the tables and the answers are in place before the event list is
    // requested, and the list has arrived before the page is entered. A page entered earlier would
    // have no days to show.
    AttendanceRewards() {
        GameData::SetItemInfoTable(R"([{"ID":1200000002,"LinkID":200000002}])");
        GameData::SetFixedItemTable(R"([{"Index":0,"ItemID":1},{"Index":1,"ItemID":1200000002}])");
        GameData::SetEventDataTable(R"([{"EventID":7,"EventType":1,"RewardGroupID":3}])");
        std::string rewardRows;
        // Turns count from 0 while the objects on the page count from 1, so turn 0 belongs to
        // "day1" and turn 3 to "day4". Every row but the first starts with a comma. The inner
        // parentheses make a std::string first, because two string literals can't be added.
        for (int day = 0; day < 4; ++day)
            rewardRows += (day > 0 ? "," : "") +
                          ("{\"RewardGroupID\":3,\"AttendanceTurn\":" + std::to_string(day)) +
                          R"(,"RewardItemID":1200000002,"RewardItemHour":-1,"RewardItemCount":50,)"
                          R"("exteraattendaceItemID":1200000002,"exteraattendacePrice":200})";
        GameData::SetAttendanceRewardTable("[" + rewardRows + "]");
        MyInfo::Instance().UKey = "me";
        QivSignalR::Manager::Init();
        QivSignalR::Manager::AddConnectAddress(QivSignalR::eConnectAddressType::lobby, "lobby_server",
                                               "http://lobby");
        QivSignalR::LobbyHub::Connecting({});
        servers.answers["FUNC_ANS_SERVER_TIME"] = R"({"RS":0,"dt":"2024-05-01 18:30:00"})";
        // Turn 2 is today, which is "day3", and the claimed turn 0 is "day1". That leaves turn 1
        // as the missed day and turn 3 as the day to come.
        servers.answers["FUNC_ANS_ATTENDANCE_EVENT_LIST"] =
            R"({"RS":0,"al":[{"EventID":7,"CurAttendanceTurn":2}],"cal":[{"EventID":7,"AttendanceTurn":0}]})";
        // C is the gold that is left after paying, not a difference: 240 - 200 = 40.
        servers.answers["FUNC_ANS_CHECK_ATTENDANCE_EVENT"] = R"({"RS":0,"GI":1,"C":40})";
        stage.RunFrames(2);
        // The frames after this call give the answers time to arrive.
        Attendance().SendEventList({});
        stage.RunFrames(4);
        LoadLayout("ui_lobby/attendanceevent")->Get<AttendanceEventUI>()->Enter(&info, {});
        stage.Advance(0.5);
    }
    static AttendanceEventDataHandler& Attendance() { return AttendanceEventDataHandler::Instance(); }
    bool IsVisible(const std::string& name) { return FindObject(name)->IsLocallyActive(); }
    // Counts from the start of the fixture, since the requests of the constructor stay in the
    // list. Every attempt that reaches the server counts, whether it is accepted or refused.
    int CountClaims() const {
        return static_cast<int>(std::ranges::count(servers.requests, "FUNC_ANS_CHECK_ATTENDANCE_EVENT",
                                                   &MockHubServer::Request::method));
    }
};

// Goes through all four states of a day: claimed, missed, today and still to come.
TEST_F(AttendanceRewards, TodaysRewardIsFreeAndMissedDaysHaveAPrice) {
    EXPECT_TRUE(IsVisible("day1/claimed"));
    EXPECT_FALSE(IsVisible("day1/claim"));
    EXPECT_TRUE(IsVisible("day2/coin"));
    EXPECT_TRUE(IsVisible("day3/today"));
    EXPECT_FALSE(IsVisible("day4/claim"));
    EXPECT_TRUE(Attendance().isCollectibleEvent());

    // No gold has been set yet, so the purchase has to fail on the client, before a request is
    // sent.
    Tap("day2/claim");
    Tap("late/yes");
    stage.Advance(0.2);
    EXPECT_EQ(CountClaims(), 0) << "a missed day was claimed without gold";
    // Enough for one missed day, with 40 left over.
    ItemManager::Instance().SetFixedItemCountByIdx(1, 240);
    // The failed attempt leaves a popup open, which has to be closed before the day can be tapped
    // again.
    Tap("two/cancel");
    Tap("day2/claim");
    Tap("late/yes");
    stage.Advance(0.2);
    EXPECT_EQ(CountClaims(), 1);
    EXPECT_EQ(ItemManager::Instance().GetFixedItemCountByIdx(1), 40);
    EXPECT_TRUE(IsVisible("day2/claimed"));

    Tap("one/okay");
    Tap("day3/claim");
    stage.Advance(0.2);
    EXPECT_TRUE(IsVisible("day3/claimed"));
    // Days 1 to 3 are claimed by now, and day 4 can't be claimed yet.
    EXPECT_FALSE(Attendance().isCollectibleEvent());
    stage.TakeLog();
}

TEST_F(AttendanceRewards, AClaimAfterMidnightShowsTheNewDay) {
    servers.answers["FUNC_ANS_CHECK_ATTENDANCE_EVENT"] = R"({"RS":3303})";  // the claimed day is over
    // The new list has to be in place before the tap, because the refused claim makes the page
    // request it again. Turn 3 is now today, so "day3" turns from a free day into a missed one.
    servers.answers["FUNC_ANS_ATTENDANCE_EVENT_LIST"] =
        R"({"RS":0,"al":[{"EventID":7,"CurAttendanceTurn":3}],"cal":[{"EventID":7,"AttendanceTurn":0}]})";
    Tap("day3/claim");
    stage.Advance(0.2);
    EXPECT_TRUE(IsVisible("day4/today"));
    EXPECT_TRUE(IsVisible("day3/coin"));
    // The open page already shows the new list, so it counts as seen.
    EXPECT_FALSE(Attendance().HasUnseenReward()) << "the page would open again after it is closed";
    // The list stays the same as before and only the server's date moves on. This shows that the
    // date decides whether there is something unseen.
    servers.answers["FUNC_ANS_SERVER_TIME"] = R"({"RS":0,"dt":"2024-05-02 00:00:01"})";
    Attendance().SendEventList({});
    stage.RunFrames(4);
    EXPECT_TRUE(Attendance().HasUnseenReward());
    stage.TakeLog();
}

// The first page sorts the items of a new account by kind. The second page lists all of them, and the third
// the reward of players who registered before the release.
TEST_F(AttendanceRewards, GiftPagesShowTheItemsThatTheServerSends) {
    // This replaces the whole table, so the row for gold has to be repeated. Index 1 of the fixed
    // items still points to it, and the 5000 in "GD" below needs it.
    GameData::SetItemInfoTable(R"([{"ID":5,"LinkID":110000005},{"ID":14,"LinkID":130000014},
        {"ID":16,"LinkID":160000001},{"ID":1200000002,"LinkID":200000002}])");
    servers.answers["FUNC_ANS_PLAYER_DEFAULT_ITEM"] =
        R"({"RS":0,"IL":[{"ID":5},{"ID":14},{"ID":5},{"ID":16}],"GD":[0,5000]})";
    servers.answers["FUNC_ANS_PRE_REGISTER_REWARD"] = R"({"RS":0,"rewardList":[{"ID":16}]})";
    // openEvent is set before Enter, so that the page finds it there when it opens.
    const auto open = [this](const std::string& layout, eLoadContents contents) {
        info.openEvent = contents;
        LoadLayout(layout)->Get<UiContents>()->Enter(&info, {});
        stage.Advance(0.5);
    };
    // Inactive children are left out, so a grid may keep cells that it doesn't need at the moment.
    const auto countVisibleCells = [this](const std::string& grid) {
        return std::ranges::count_if(FindObject(grid)->Children(),
                                     [](const auto& cell) { return cell->IsActive(); });
    };
    open("look/first_login", eLoadContents::firstLoginPopup);
    // Item 5 was sent twice and gets two cells, as equal items aren't merged. Item 16 is neither a
    // weapon nor a character.
    EXPECT_EQ(countVisibleCells("first_login/weapons"), 2);
    EXPECT_EQ(countVisibleCells("first_login/characters"), 1);
    open("ui_lobby/startgiftpopup_new", eLoadContents::firstLoginrewardPopup);
    // Four items plus one cell for the 5000 gold. The count of 0 at index 0 of "GD" gets no cell.
    EXPECT_EQ(countVisibleCells("startgiftpopup_new/gifts"), 5);
    open("ui_lobby/preregistpopup", eLoadContents::preResisterRewardPopup);
    EXPECT_EQ(countVisibleCells("preregistpopup/gifts"), 1);
    stage.TakeLog();
}

// Only the device data matters to the test. The other methods return neutral values.
struct FakePhone : PlatformDependency::INativeProxy {
    Coroutine Init() override { co_return; }
    std::string GetDeviceUDID() const override { return ""; }
    std::string GetStoreName() const override { return ""; }
    std::string GetDeviceDataJson() const override {
        return R"({"deviceSpec":{"MODEL":"Brick 3","UsimOperator":"Partner"}})";
    }
    void LoadNetworkState(std::string&, int&) const override {}
    bool IsDeviceNetworkAvailable() const override { return true; }
    void Quit() override {}
};

TEST_F(AttendanceRewards, TheLobbyOpensPendingEventsOnceADay) {
    // The cast registers the fake under the interface type instead of its own. This has to happen
    // before the lobby sends its requests, as one of them contains the device data.
    PlatformDependency::Elements::Set(
        std::static_pointer_cast<PlatformDependency::INativeProxy>(std::make_shared<FakePhone>()));
    // An object in maps that only customers of a partner's mobile network see.
    const auto sign = Create("map", root)->Add<EventObject>();
    sign->_eventType = EventObjectManager::eEventType::ktUser;
    sign->_root = Create("sign", &sign->Owner());
    // The type and the root are set before the object is registered.
    EventObjectManager::AddEventObject(sign->_eventType, *sign);
    EventObjectManager::SetEventObjectActive(true);
    EXPECT_FALSE(sign->_root->IsActive()) << "players who aren't customers see it";

    servers.answers["FUNC_ANS_USER_BLOB_DATA"] = R"({"RS":0,"BSB":[4],"BPB":[11]})";
    // The result code isn't 0, but receiveReward alone is enough to make the player a customer, as
    // the sign shows afterwards.
    servers.answers["FUNC_ANS_KT_REWARD"] = R"({"RS":3204,"receiveReward":true})";
    servers.answers["FUNC_ANS_REFERRAL_REWARD"] = R"({"RS":0,"LUR":[]})";
    // The constructor has already fetched the list once, so the handler starts afresh before the
    // lobby does its own round.
    Attendance().Init();
    servers.requests.clear();
    OpenEventManager::Instance().InitOpenEvent();
    stage.RunFrames(12);
    std::string requests;
    // Cuts off the common prefix of 9 characters to keep the expected text short. A shorter method
    // name would make substr throw.
    for (const auto& request : servers.requests)
        requests += request.method.substr(std::string("FUNC_ANS_").size()) + " ";
    EXPECT_EQ(requests, "USER_BLOB_DATA KT_REWARD REFERRAL_REWARD SERVER_TIME ATTENDANCE_EVENT_LIST ");
    // Index 1 is the partner's reward request, as the order checked above shows.
    EXPECT_NE(servers.requests.at(1).text.find(R"("modelID":"Brick 3","simOP":"Partner")"),
              std::string::npos);
    EXPECT_TRUE(sign->_root->IsActive());
    // Hiding the sign by hand shows that the next call brings it back, so the player is still
    // known as a customer.
    sign->_root->SetActive(false);
    EventObjectManager::SetEventObjectActive(true);
    EXPECT_TRUE(sign->_root->IsActive()) << "the object disappeared when the next round started";

    servers.requests.clear();
    OpenEventManager::Instance().InitOpenEvent();
    stage.RunFrames(4);
    EXPECT_TRUE(servers.requests.empty()) << "the events were requested again on the same day";

    // Resetting the account also ends the rule of once a day, although the date hasn't changed.
    MyInfo::Instance().Initialize();
    OpenEventManager::Instance().InitOpenEvent();
    stage.RunFrames(12);
    EXPECT_GT(servers.requests.size(), 1u) << "the events of another account weren't requested";

    servers.requests.clear();
    // New missions mean that a new day has begun. The message needs its frames before
    // InitOpenEvent is called, or the lobby would still count this as the same day.
    servers.Push("LobbyHub", "SYNC_NEW_MISSION_DATA", R"({"MD":[]})");
    stage.RunFrames(2);
    OpenEventManager::Instance().InitOpenEvent();
    stage.RunFrames(12);
    EXPECT_GT(servers.requests.size(), 1u) << "the events of the new day weren't requested";
    stage.TakeLog();
}

}  // namespace
