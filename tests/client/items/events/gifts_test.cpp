// Rewards for coming every day, and all else that the lobby opens by itself.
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

struct DailyRewards : PopupTest {
    ContentsInfo info;

    DailyRewards() {
        GameData::SetItemInfoTable(R"([{"ID":1200000002,"LinkID":200000002}])");
        GameData::SetFixedItemTable(R"([{"Index":0,"ItemID":1},{"Index":1,"ItemID":1200000002}])");
        GameData::SetEventDataTable(R"([{"EventID":7,"EventType":1,"RewardGroupID":3}])");
        std::string days;
        for (int turn = 0; turn < 4; ++turn)
            days += (turn ? "," : "") + ("{\"RewardGroupID\":3,\"AttendanceTurn\":" + std::to_string(turn)) +
                    R"(,"RewardItemID":1200000002,"RewardItemHour":-1,"RewardItemCount":50,)"
                    R"("exteraattendaceItemID":1200000002,"exteraattendacePrice":200})";
        GameData::SetAttendanceRewardTable("[" + days + "]");
        MyInfo::Instance().UKey = "me";
        QivSignalR::Manager::Init();
        QivSignalR::Manager::AddConnectAddress(QivSignalR::eConnectAddressType::lobby, "lobby_server",
                                               "http://lobby");
        QivSignalR::LobbyHub::Connecting({});
        servers.answers["FUNC_ANS_SERVER_TIME"] = R"({"RS":0,"dt":"2024-05-01 18:30:00"})";
        servers.answers["FUNC_ANS_ATTENDANCE_EVENT_LIST"] =
            R"({"RS":0,"al":[{"EventID":7,"CurAttendanceTurn":2}],"cal":[{"EventID":7,"AttendanceTurn":0}]})";
        servers.answers["FUNC_ANS_CHECK_ATTENDANCE_EVENT"] = R"({"RS":0,"GI":1,"C":40})";
        stage.RunFrames(2);
        Data().SendEventList({});
        stage.RunFrames(4);
        LoadLayout("ui_lobby/attendanceevent")->Get<AttendanceEventUI>()->Enter(&info, {});
        stage.Advance(0.5);
    }
    static AttendanceEventDataHandler& Data() { return AttendanceEventDataHandler::Instance(); }
    bool Shows(const std::string& name) { return FindObject(name)->IsLocallyActive(); }
    int Claims() const {
        return static_cast<int>(std::ranges::count(servers.requests, "FUNC_ANS_CHECK_ATTENDANCE_EVENT",
                                                   &MockHubServer::Request::method));
    }
};

TEST_F(DailyRewards, TodayIsFreeAndAMissedDayHasToBePaidFor) {
    EXPECT_TRUE(Shows("day1/claimed") && !Shows("day1/claim"));
    EXPECT_TRUE(Shows("day2/coin") && Shows("day3/today") && !Shows("day4/claim"));
    EXPECT_TRUE(Data().isCollectibleEvent());

    Tap("day2/claim");
    Tap("late/yes");
    stage.Advance(0.2);
    EXPECT_EQ(Claims(), 0) << "there is no gold to pay with";
    ItemManager::Instance().SetFixedItemCountByIdx(1, 240);
    Tap("two/cancel");
    Tap("day2/claim");
    Tap("late/yes");
    stage.Advance(0.2);
    EXPECT_EQ(Claims(), 1);
    EXPECT_EQ(ItemManager::Instance().GetFixedItemCountByIdx(1), 40);
    EXPECT_TRUE(Shows("day2/claimed"));

    Tap("one/okay");
    Tap("day3/claim");
    stage.Advance(0.2);
    EXPECT_TRUE(Shows("day3/claimed"));
    EXPECT_FALSE(Data().isCollectibleEvent());
    stage.TakeLog();
}

TEST_F(DailyRewards, WhoClaimsYesterdaysAfterMidnightSeesTheNewDay) {
    servers.answers["FUNC_ANS_CHECK_ATTENDANCE_EVENT"] = R"({"RS":3303})";
    servers.answers["FUNC_ANS_ATTENDANCE_EVENT_LIST"] =
        R"({"RS":0,"al":[{"EventID":7,"CurAttendanceTurn":3}],"cal":[{"EventID":7,"AttendanceTurn":0}]})";
    Tap("day3/claim");
    stage.Advance(0.2);
    EXPECT_TRUE(Shows("day4/today") && Shows("day3/coin"));
    EXPECT_FALSE(Data().HasUnseenReward()) << "the page would open again once he has closed it";
    servers.answers["FUNC_ANS_SERVER_TIME"] = R"({"RS":0,"dt":"2024-05-02 00:00:01"})";
    Data().SendEventList({});
    stage.RunFrames(4);
    EXPECT_TRUE(Data().HasUnseenReward());
    stage.TakeLog();
}

// One page sorts what a new account begins with, the other shows all of it, or what early players get.
TEST_F(DailyRewards, PagesWithGiftsShowWhatTheServerGives) {
    GameData::SetItemInfoTable(R"([{"ID":5,"LinkID":110000005},{"ID":14,"LinkID":130000014},
        {"ID":16,"LinkID":160000001},{"ID":1200000002,"LinkID":200000002}])");
    servers.answers["FUNC_ANS_PLAYER_DEFAULT_ITEM"] =
        R"({"RS":0,"IL":[{"ID":5},{"ID":14},{"ID":5},{"ID":16}],"GD":[0,5000]})";
    servers.answers["FUNC_ANS_PRE_REGISTER_REWARD"] = R"({"RS":0,"rewardList":[{"ID":16}]})";
    const auto open = [this](const std::string& layout, eLoadContents contents) {
        info.openEvent = contents;
        LoadLayout(layout)->Get<UiContents>()->Enter(&info, {});
        stage.Advance(0.5);
    };
    const auto shown = [this](const std::string& grid) {
        return std::ranges::count_if(FindObject(grid)->Children(),
                                     [](const auto& cell) { return cell->IsActive(); });
    };
    open("look/first_login", eLoadContents::firstLoginPopup);
    EXPECT_EQ(shown("first_login/weapons"), 2);
    EXPECT_EQ(shown("first_login/characters"), 1);
    open("ui_lobby/startgiftpopup_new", eLoadContents::firstLoginrewardPopup);
    EXPECT_EQ(shown("startgiftpopup_new/gifts"), 5);
    open("ui_lobby/preregistpopup", eLoadContents::preResisterRewardPopup);
    EXPECT_EQ(shown("preregistpopup/gifts"), 1);
    stage.TakeLog();
}

struct Phone : PlatformDependency::INativeProxy {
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

// The first visit asks what waits, then goes through it one by one; what a partner's SIM card shows on maps
// stays.
TEST_F(DailyRewards, TheLobbyOpensWhatWaitsInOrder) {
    PlatformDependency::Elements::Set(
        std::static_pointer_cast<PlatformDependency::INativeProxy>(std::make_shared<Phone>()));
    const auto sign = Create("map", root)->Add<EventObject>();
    sign->_eventType = EventObjectManager::eEventType::ktUser;
    sign->_root = Create("sign", &sign->Owner());
    EventObjectManager::AddEventObject(sign->_eventType, *sign);
    EventObjectManager::SetEventObjectActive(true);
    EXPECT_FALSE(sign->_root->IsActive()) << "not for everybody";

    servers.answers["FUNC_ANS_USER_BLOB_DATA"] = R"({"RS":0,"BSB":[4],"BPB":[11]})";
    servers.answers["FUNC_ANS_KT_REWARD"] = R"({"RS":3204,"receiveReward":true})";
    servers.answers["FUNC_ANS_REFERRAL_REWARD"] = R"({"RS":0,"LUR":[]})";
    Data().Init();
    servers.requests.clear();
    OpenEventManager::Instance().InitOpenEvent();
    stage.RunFrames(12);
    std::string asked;
    for (const auto& each : servers.requests) asked += each.method.substr(9) + " ";
    EXPECT_EQ(asked, "USER_BLOB_DATA KT_REWARD REFERRAL_REWARD SERVER_TIME ATTENDANCE_EVENT_LIST ");
    EXPECT_NE(servers.requests.at(1).text.find(R"("modelID":"Brick 3","simOP":"Partner")"),
              std::string::npos);
    EXPECT_TRUE(sign->_root->IsActive());
    sign->_root->SetActive(false);
    EventObjectManager::SetEventObjectActive(true);
    EXPECT_TRUE(sign->_root->IsActive()) << "at the start of every round";

    servers.requests.clear();
    OpenEventManager::Instance().InitOpenEvent();
    stage.RunFrames(4);
    EXPECT_TRUE(servers.requests.empty()) << "no new level";

    MyInfo::Instance().Initialize();
    OpenEventManager::Instance().InitOpenEvent();
    stage.RunFrames(12);
    EXPECT_GT(servers.requests.size(), 1u) << "who signs in next has gifts of his own";

    servers.requests.clear();
    servers.Push("LobbyHub", "SYNC_NEW_MISSION_DATA", R"({"MD":[]})");
    stage.RunFrames(2);
    OpenEventManager::Instance().InitOpenEvent();
    stage.RunFrames(12);
    EXPECT_GT(servers.requests.size(), 1u) << "who plays past midnight gets what the new day brings";
    stage.TakeLog();
}

}  // namespace
