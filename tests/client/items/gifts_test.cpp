// Rewards for coming every day.
#include "client/data/tables/game_data.h"
#include "client/items/attendance_event_ui.h"
#include "client/items/item_manager.h"
#include "client/login/my_info.h"
#include "client/net/lobby_hub.h"
#include "client/net/manager.h"
#include "tests/client/screen_kit.h"

using namespace engine;
using QivData::GameData;

namespace {

struct DailyRewards : Popups {
    ContentsInfo info;

    // Everything the page reads is prepared first: tables, connection and answers, then the event
    // list. The page is entered last, when the list has arrived.
    DailyRewards() {
        GameData::SetItemInfoTable(R"([{"ID":1200000002,"LinkID":200000002}])");
        GameData::SetFixedItemTable(R"([{"Index":0,"ItemID":1},{"Index":1,"ItemID":1200000002}])");
        GameData::SetEventDataTable(R"([{"EventID":7,"EventType":1,"RewardGroupID":3}])");
        std::string days;
        // Builds turns 0 to 3, which the page shows as "day1" to "day4". Each gives 50 gold, and
        // catching up on one costs 200.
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
        // The current turn 2 is "day3". Only turn 0 has been claimed, so "day2" was missed.
        servers.answers["FUNC_ANS_ATTENDANCE_EVENT_LIST"] =
            R"({"RS":0,"al":[{"EventID":7,"CurAttendanceTurn":2}],"cal":[{"EventID":7,"AttendanceTurn":0}]})";
        // The answer contains the new total of gold, 240 - 200 = 40.
        servers.answers["FUNC_ANS_CHECK_ATTENDANCE_EVENT"] = R"({"RS":0,"GI":1,"C":40})";
        stage.Frames(2);
        Data().SendEventList({});
        stage.Frames(4);
        Add("ui_lobby/attendanceevent")->Get<AttendanceEventUI>()->Enter(&info, {});
        stage.Advance(0.5);
    }
    static AttendanceEventDataHandler& Data() { return AttendanceEventDataHandler::Instance(); }
    bool Shows(const std::string& name) { return At(name)->SwitchedOn(); }
    // Only requests that were really sent are counted, so a purchase refused by the client leaves
    // the number unchanged.
    int Claims() const {
        return static_cast<int>(
            std::ranges::count(servers.sent, "FUNC_ANS_CHECK_ATTENDANCE_EVENT", &HubStandIn::Sent::method));
    }
};

TEST_F(DailyRewards, TodayIsFreeAndAMissedDayHasToBePaidFor) {
    EXPECT_TRUE(Shows("day1/claimed") && !Shows("day1/claim"));
    EXPECT_TRUE(Shows("day2/coin") && Shows("day3/today") && !Shows("day4/claim"));
    EXPECT_TRUE(Data().isCollectibleEvent());

    // A missed day asks for confirmation first. Without gold the confirmed purchase ends there,
    // and the server hears nothing of it.
    Tap("day2/claim");
    Tap("late/yes");
    stage.Advance(0.2);
    EXPECT_EQ(Claims(), 0) << "there is no gold to pay with";
    ItemManager::Instance().SetFixedItemCountByIdx(1, 240);
    // Closes the popup left by the failed purchase, so that the day can be tapped again.
    Tap("two/cancel");
    Tap("day2/claim");
    Tap("late/yes");
    stage.Advance(0.2);
    EXPECT_EQ(Claims(), 1);
    // The price was taken once, although the player confirmed twice.
    EXPECT_EQ(ItemManager::Instance().GetFixedItemCountByIdx(1), 40);
    EXPECT_TRUE(Shows("day2/claimed"));

    // The popup for the received reward has to be closed before the next day can be claimed.
    Tap("one/okay");
    Tap("day3/claim");
    stage.Advance(0.2);
    EXPECT_TRUE(Shows("day3/claimed"));
    // With days 1 to 3 claimed, only the future day 4 is left.
    EXPECT_FALSE(Data().isCollectibleEvent());
    stage.TakeLog();
}

}  // namespace
