// The player's progress in missions, and the page on which rewards are claimed.
#include "client/core/ui/contents_info.h"
#include "client/data/tables/game_data.h"
#include "client/items/events/alarm.h"
#include "client/items/events/mission_rows.h"
#include "client/items/events/mission_ui.h"
#include "client/items/model/item_manager.h"
#include "client/login/my_info.h"
#include "client/net/lobby_hub.h"
#include "client/net/manager.h"
#include "tests/client/screen_fixtures.h"

using namespace engine;
using QivData::GameData;

namespace {

// The daily missions 1 to 6 ask for 1 to 6 matches against bots. The missions 11 to 14 are special ones, of
// which 12 and 14 are completed.
struct MissionPage : PopupTest {
    ContentsInfo info;

    MissionPage() {
        GameData::SetItemInfoTable(R"([{"ID":1200000002,"LinkID":200000002}])");
        GameData::SetFixedItemTable(R"([{"Index":0,"ItemID":1},{"Index":1,"ItemID":1200000002}])");
        std::string rows;
        // The ids are out of order on purpose of the checks below, which expect daily missions
        // sorted by id. Ids below 10 get Data1 and no class, which makes them daily; the others
        // get class 2, which makes them special. The target equals the id, so mission 6 needs 6
        // matches.
        for (const int id : {6, 5, 4, 3, 2, 1, 11, 12, 13, 14})
            rows += (rows.empty() ? "" : ",") + ("{\"ID\":" + std::to_string(id)) +
                    (id < 10 ? ",\"Data1\":11" : ",\"Class\":2") + ",\"Value\":" + std::to_string(id) +
                    ",\"RewardItem\":1200000002,\"RewardValue\":50}";
        GameData::SetMissionInfoTable("[" + rows + "]");
        MyInfo::Instance().UKey = "me";
        QivSignalR::Manager::Init();
        QivSignalR::Manager::AddConnectAddress(QivSignalR::eConnectAddressType::lobby, "lobby_server",
                                               "http://lobby");
        QivSignalR::LobbyHub::Connecting({});
        stage.RunFrames(2);
        std::vector<MissionUI::MissionData> data;
        // No progress is given, so each mission starts at 0. An id without a row in the table must
        // be skipped.
        for (const int id : {6, 5, 4, 99, 3, 2, 1, 13, 11}) data.push_back({.ID = id});  // 99 is unknown
        // The second list holds completed missions. They appear with their full progress, such as
        // "12:12+", although only their ids are sent.
        MissionUI::Login(data, {14, 12});
    }
    // Lists the missions as "id:progress", with a "-" if the reward can be claimed and a "+" if it was
    // claimed.
    static std::string ListMissions(MissionUI::MissionType type) {
        // The state is used as an index, so the marks have to stay in the order of the enum values
        // 0, 1 and 2. A mission without a mark leaves a blank, which is why the expected texts
        // contain double spaces.
        constexpr char kStateMarks[] = {' ', '-', '+'};  // by MissionInfo::eState
        std::string list;
        for (const auto& mission : MissionUI::DisplayedMissions(type))
            list += std::to_string(mission->_id) + ":" + std::to_string(mission->_data.V) +
                    kStateMarks[mission->_state] + " ";
        return list;
    }
};

TEST_F(MissionPage, MatchesAgainstBotsAreCountedAndReportedOnce) {
    // Special missions keep the order of the login data, 13 before 11, and the completed ones
    // follow.
    EXPECT_EQ(ListMissions(MissionUI::Special), "13:0  11:0  12:12+ 14:14+ ");
    EXPECT_FALSE(MissionUI::IsRemainReward());
    // This mode doesn't count for the missions. Only the match against bots that follows raises
    // each of them by 1.
    MissionUI::GameEndSync(ModeIndex_TeamDeath);
    MissionUI::GameEndSync(ModeIndex_BotMode_TD);
    stage.RunFrames(2);
    // Only mission 1 has reached its target, 1 of 1.
    EXPECT_EQ(ListMissions(MissionUI::Daily), "1:1- 2:1  3:1  4:1  5:1  6:1  ");
    EXPECT_TRUE(MissionUI::IsRemainReward());
    ASSERT_EQ(
        std::ranges::count(servers.requests, "FUNC_UPDATE_MISSION_DATA", &MockHubServer::Request::method), 1);
    // The request also contains missions that aren't finished, with their new progress.
    EXPECT_NE(servers.requests.back().text.find(R"({"ID":6,"V":1,"IC":false})"), std::string::npos);

    // The server corrects the progress. On the next day, completed missions start again.
    servers.Push("LobbyHub", "SYNC_MISSION_DATA", R"({"MD":[{"ID":1,"V":0,"IC":true},{"ID":2,"V":2}]})");
    stage.RunFrames(2);
    // A claimed mission shows its full target even though the server sent 0. Mission 2 can be
    // claimed because 2 of 2 is reached. Missions 3 to 6 weren't in the message and keep their
    // progress.
    EXPECT_EQ(ListMissions(MissionUI::Daily), "1:1+ 2:2- 3:1  4:1  5:1  6:1  ");
    servers.Push("LobbyHub", "SYNC_NEW_MISSION_DATA", R"({"MD":[{"ID":3,"V":0},{"ID":1,"V":0}]})");
    stage.RunFrames(2);
    // Unlike the correction before, this message replaces the daily missions: those it doesn't
    // name are gone, and mission 1 is no longer claimed.
    EXPECT_EQ(ListMissions(MissionUI::Daily), "1:0  3:0  ");
    // 11 is the Data1 of the daily missions. The progress changes at once, without waiting for the
    // server.
    MissionUI::PlayGameSync(11);
    EXPECT_EQ(ListMissions(MissionUI::Daily), "1:1- 3:1  ");
    stage.TakeLog();
}

TEST_F(MissionPage, RewardsAreClaimedOnThePage) {
    servers.Push("LobbyHub", "SYNC_MISSION_DATA", R"({"MD":[{"ID":5,"V":5}]})");
    LoadLayout("ui_lobby/mission")->Get<MissionUI>()->Enter(&info, {});
    stage.Advance(0.5);
    EXPECT_TRUE(FindObject("daily/news")->IsLocallyActive());
    EXPECT_FALSE(FindObject("special/news")->IsLocallyActive());
    // Four missions fit on a page, so 5 and 6 are the first two rows of the second page. Mission 6
    // isn't finished yet, and the third row stays empty.
    EXPECT_TRUE(FindObject("dailyRows/row2/later")->IsLocallyActive());
    EXPECT_FALSE(FindObject("dailyRows/row3/mission")->IsActive())
        << "the first page was opened, although the reward is on the last one";
    // C is the new total of the item with index 1, and MI is the mission as it is after the claim.
    servers.answers["FUNC_ANS_MISSION_REWARD"] = R"({"RS":0,"GI":1,"C":150,"MI":{"ID":5,"V":5,"IC":true}})";
    Tap("dailyRows/row1/claim");
    stage.Advance(0.2);
    EXPECT_EQ(ItemManager::Instance().GetFixedItemCountByIdx(1), 150);
    Tap("received/okay");
    EXPECT_TRUE(FindObject("dailyRows/row1/done")->IsLocallyActive());
    // A claimed mission stays in the list instead of being removed.
    EXPECT_EQ(MissionUI::DisplayedMissions(MissionUI::Daily).size(), 6u);
    EXPECT_FALSE(FindObject("daily/news")->IsLocallyActive())
        << "the tab is still marked after its last reward was claimed";

    // The answer to a refused claim contains the real progress. The one to an accepted claim can contain the
    // mission that follows.
    Tap("head/special");
    // Both missions reach their targets, so that one claim can be refused and the other accepted.
    servers.Push("LobbyHub", "SYNC_MISSION_DATA", R"({"MD":[{"ID":13,"V":13},{"ID":11,"V":11}]})");
    stage.Advance(0.2);
    // The refusal lowers mission 13 from 13 to 2, so its reward can't be claimed any more.
    servers.answers["FUNC_ANS_MISSION_REWARD"] = R"({"RS":2800,"MI":{"ID":13,"V":2}})";
    Tap("specialRows/row1/claim");
    EXPECT_FALSE(FindObject("received")->IsActive());
    EXPECT_EQ(ListMissions(MissionUI::Special), "13:2  11:11- 12:12+ 14:14+ ");
    // MI names mission 6 instead of the claimed mission 11. The client therefore has to mark 11 as
    // claimed by itself.
    servers.answers["FUNC_ANS_MISSION_REWARD"] = R"({"RS":0,"GI":1,"C":200,"MI":{"ID":6,"V":0}})";
    Tap("specialRows/row2/claim");
    EXPECT_EQ(ListMissions(MissionUI::Special), "13:2  11:11+ 12:12+ 14:14+ ");
    stage.TakeLog();
}

TEST_F(MissionPage, NewMissionsComeAtTheServersMidnightInLocalTime) {
    Date::SetFixedTime(Date::FromParts(2024, 5, 1, 12)->ToUtc());  // a Wednesday
    // The server is 3 hours, 1 minute and 7 seconds ahead of the local noon. Only the 3 whole
    // hours count as the time difference, so its midnight is at 21:00 here and not at 20:58.
    servers.answers["FUNC_ANS_SERVER_TIME"] = R"({"RS":0,"dt":"2024-05-01 15:01:07"})";
    Alarm::instance().Request_ServerTime({});
    // The text consists of the second placeholder alone, so the label shows nothing but the time.
    GameData::SetStringInfoTable(R"([{"Index":200023,"Value":"{1}"}])");
    LoadLayout("ui_lobby/mission")->Get<MissionUI>()->Enter(&info, {});
    stage.Advance(0.5);
    const auto tip = FindObject("tip")->Get<UILabelEx>();
    EXPECT_EQ(tip->text, "2024-05-01 21:00");
    Tap("head/weekly");
    // The week changes at 00:00 on Monday on the server, which is still Sunday, 21:00, for the
    // player.
    EXPECT_EQ(tip->text, "2024-05-05 21:00") << "it isn't the night to Monday on the server";
    // The fixed time is shared by the whole program and would carry over to later tests.
    Date::SetFixedTime({});
    stage.TakeLog();
}

// Only the fifth click completes a double click, 0.1 seconds after the fourth. The third comes
// after a click on the other cell, the fourth is too late, and the sixth can't use the fifth
// again, because that one already ended a pair.
TEST_F(MissionPage, OnlyTwoQuickClicksOnTheSameCellAreADoubleClick) {
    const auto first = Create("first", root)->Add<MissionUIGoods>();
    const auto second = Create("second", root)->Add<MissionUIGoods>();
    for (const auto& cell : {first, second})
        cell->_doubleClickEvent.Add(RecordingHandler(cell->Owner().name));
    // The first pair sets the type for the rest of the list. With 0 instead of 0.0 the delays
    // would be integers, and 0.1 wouldn't compile.
    for (const auto& [clickedCell, delay] :
         {std::pair(first, 0.0), {second, 0.1}, {first, 0.1}, {first, 0.5}, {first, 0.1}, {first, 0.1}}) {
        stage.Advance(delay);
        clickedCell->OnClick();
    }
    EXPECT_EQ(TakeCalledHandlers(), std::vector<std::string>{"first"});
    stage.TakeLog();
}

}  // namespace
