// Helpers without a screen of their own: lists of records, object pools, durations, rotations, and the log.
#include "client/core/etc.h"
#include "client/core/extensions.h"
#include "client/core/object_pool.h"
#include "client/core/page_controller.h"
#include "client/core/qiv_client.h"
#include "client/core/qiv_log.h"
#include "client/core/server_data_manager.h"
#include "client/core/timestamp.h"
#include "client/data/tables/game_data.h"
#include "client/net/protocol/buddy_protocol.h"
#include "engine/assets/bundle.h"
#include "tests/test_app.h"

using namespace engine;
using QivServerCommon::BuddyProtocol::QivBuddyInfo;

namespace {

// Remembers what a row of the friends list was told to show.
struct FriendRow : Object {
    // Keeps the whole history, so a test can check how often a row was refreshed as well as with
    // what.
    std::vector<std::string> shownValues;
    // A null record tells the row that its record is gone, and "removed" stands for that in the
    // history.
    void UpdateUi(const QivBuddyInfo* friendInfo) {
        shownValues.push_back(friendInfo ? friendInfo->LS : "removed");
    }
};

TEST(ServerRecords, UpdateTheirRowUntilTheyAreRemoved) {
    // The second template argument names the member that supplies the key, so records are found by
    // nickname below.
    ServerDataManager<QivBuddyInfo, &QivBuddyInfo::Nickname> friends;
    const auto update = [&](const char* nickname, const char* lastSeen) {
        QivBuddyInfo info;
        info.NN = nickname;
        info.LS = lastSeen;
        friends.Update(info);
    };
    FriendRow annRow, bobRow;
    update("Ann", "1");
    update("Bob", "1");
    // The rows are attached after the first updates, so the "1" of neither record reaches them.
    friends.Get("Ann")->onUpdateUi = {&annRow, &FriendRow::UpdateUi};
    friends.Get("Bob")->onUpdateUi = {&bobRow, &FriendRow::UpdateUi};
    // An update with a known key changes the record in place: the list still has two entries and
    // the callback of Ann's row stays attached.
    update("Ann", "2");
    EXPECT_EQ(friends.list().size(), 2u);
    EXPECT_FALSE(friends.Get("Ann")->needUpdate);
    // Remove hands back the record with its latest values and tells the row. The second call finds
    // nothing and returns an empty result.
    EXPECT_EQ(friends.Remove("Ann")->LS, "2");
    EXPECT_FALSE(friends.Remove("Ann"));
    EXPECT_EQ(annRow.shownValues, (std::vector<std::string>{"2", "removed"}));

    // Detaches Bob's row. The following update therefore reaches no row, and needUpdate stays true
    // until something shows the record.
    friends.ResetUpdateUiCallback();
    update("Bob", "2");
    EXPECT_TRUE(friends.Get("Bob")->needUpdate) << "a record without a row counts as shown";
    friends.Get("Bob")->onUpdateUi = {&bobRow, &FriendRow::UpdateUi};
    // Bob's history has only "removed": "1" came before his row was attached, and "2" while it was
    // detached.
    friends.RemoveAll();
    EXPECT_EQ(bobRow.shownValues, std::vector<std::string>{"removed"});
    EXPECT_TRUE(friends.list().empty());
}

TEST(ObjectPools, ReuseTheObjectThatWasTakenLongestAgo) {
    TestApp stage;
    Bundle bundle("test");
    bundle.Add("spark", Template::Read("spark", [](auto&) { return R"({"name": "spark"})"; }));
    Create("GameMain")->Add<QivClient>();
    const auto storage = Create("storage"), wall = Create("wall");
    // Fills the pool with two sparks, which wait under the storage object until they are taken.
    ObjectPoolMgr::Create("spark", 2, storage);
    const auto takeSpark = [&] { return ObjectPoolMgr::NewItemRotation("spark", true, wall); };
    const auto first = takeSpark(), second = takeSpark();
    EXPECT_TRUE(first->IsActive() && second->IsActive() && first != second);
    // Both sparks are in use, so rotation takes back the older one instead of creating a third.
    EXPECT_EQ(takeSpark(), first);
    EXPECT_EQ(takeSpark(), second);
    // The delayed return must be pending at 0.4 seconds and done at 0.6.
    ObjectPoolMgr::Destroy(second, 0.5f);
    stage.Advance(0.4);
    EXPECT_TRUE(second->IsActive());
    stage.Advance(0.2);
    EXPECT_FALSE(second->IsActive());
    // An idle spark is preferred to one in use. By age alone it would be the turn of the first.
    EXPECT_EQ(takeSpark(), second);
    ObjectPoolMgr::Release(first);
    EXPECT_EQ(first->Parent(), storage);
    EXPECT_EQ(ObjectPoolMgr::NewItem("spark", wall), first);
    // Both sparks are in use again. NewItem creates another one here, where NewItemRotation would
    // reuse one.
    EXPECT_NE(ObjectPoolMgr::NewItem("spark", wall), nullptr) << "the pool didn't grow";
    EXPECT_EQ(ObjectPoolMgr::NewItem("stone", wall), nullptr);
    // One frame has to run before the objects are gone from the wall, including the one that was
    // added to the full pool.
    ObjectPoolMgr::Dispose();
    stage.RunFrames(1);
    EXPECT_EQ(wall->ChildCount(), 0u);
}

TEST(RemainingTime, IsShownInTheLongestUnitThatFits) {
    TestApp stage;
    QivData::GameData::SetStringInfoTable(
        R"([{"Index":1031,"Value":"for good"},{"Index":1032,"Value":"{0} d"},{"Index":1033,"Value":"{0} h"},
            {"Index":1034,"Value":"{0} min"},{"Index":100943,"Value":"moments"}])");
    // With a clock at zero, a moment and a duration would be the same number, and mixing them up
    // would go unnoticed.
    stage.Advance(7);
    constexpr int kHour = 3600, kDay = 24 * kHour;
    const auto now = static_cast<std::int64_t>(stage.world.clock.realTime);
    // A duration is rounded down. The time until a moment is rounded to the nearest unit.
    const struct {
        // The unit is chosen before the number is rounded. Five seconds less than a day are 23
        // full hours, and the nearest hour is 24, so the text is "24 h" and not "1 d". Likewise,
        // 3599 seconds become "60 min".
        std::int64_t seconds;
        const char *asDuration, *untilMoment;
    } cases[] = {{30 * kDay, "30 d", "30 d"},      {30 * kDay - 11 * kHour, "29 d", "30 d"},
                 {29 * kDay + 61, "29 d", "29 d"}, {kDay + kHour + 61, "1 d", "1 d"},
                 {kDay - 5, "23 h", "24 h"},       {22 * kHour, "22 h", "22 h"},
                 {kHour - 1, "59 min", "60 min"},  {80, "1 min", "1 min"},
                 {59, "moments", "moments"}};
    for (const auto& [seconds, asDuration, untilMoment] : cases) {
        EXPECT_EQ(Utils::Etc::GetRemainTime(seconds), asDuration) << seconds;
        // With true as the second argument, the number is a moment on the clock, from which the
        // current time is subtracted.
        EXPECT_EQ(Utils::Etc::GetRemainTime(now + seconds, true), untilMoment) << seconds;
    }
    // A negative moment stands for something that doesn't expire.
    EXPECT_EQ(Utils::Etc::GetRemainTime(-1, true), "for good");
}

TEST(Extensions, SplitRotationsIntoTheirAngles) {
    float yaw, pitch, roll;
    // Angles go in as degrees in the order pitch, yaw, roll, but come out as radians in the order
    // yaw, pitch, roll.
    QuaternionExtensions::EulerAngle(engine::FromEuler({20, 30, 10}), yaw, pitch, roll);
    EXPECT_NEAR(glm::degrees(pitch), 20, 0.01);
    EXPECT_NEAR(glm::degrees(yaw), 30, 0.01);
    EXPECT_NEAR(glm::degrees(roll), 10, 0.01);
    // Starts from the identity rotation, whose w comes first. A quarter turn about the vertical
    // axis must point forward along +x.
    const auto rotationToRight = QuaternionExtensions::RotateAround({1, 0, 0, 0}, 90, {0, 1, 0});
    EXPECT_TRUE(
        VectorExtensions::NearlyEquals(QuaternionExtensions::Forward(rotationToRight), {1, 0, 0}, 1e-5f));
    // A zero vector has no direction to scale, so it must stay zero instead of becoming NaN.
    EXPECT_EQ(VectorExtensions::Norm({0, 0, 0}, 3), glm::vec3(0));
    EXPECT_EQ(VectorExtensions::Norm({0, 2, 0}, 3), glm::vec3(0, 3, 0));
}

TEST(PageController, BlocksOfPageNumbersFollowTheCurrentPage) {
    PageController<int> pages;
    Object owner;
    std::vector<int> shownItems;
    std::pair<int, int> shownPageNumbers;  // the first and the last
    pages.showPerPage = 2;
    pages.pagePerBlock = 2;
    pages.onPageChange = {&owner, [&](const std::vector<int>& items) { shownItems = items; }};
    pages.onBlockChange = {&owner, [&](int first, int last) { shownPageNumbers = {first, last}; }};
    // Five items at two per page give pages 0 to 2, and two pages per block give the blocks 0 to 1
    // and 2 to 2.
    pages.SetItem({1, 2, 3, 4, 5});
    pages.SettingPage();
    EXPECT_EQ(shownItems, (std::vector<int>{1, 2}));
    EXPECT_EQ(shownPageNumbers, std::pair(0, 1));
    // Lands on the first page of the next block. That is page 2, which holds only the fifth item.
    pages.ToNextBlock();
    EXPECT_EQ(shownItems, std::vector<int>{5});
    EXPECT_EQ(shownPageNumbers, std::pair(2, 2));
    // Page 2 is the last, so moving forward is refused. Moving back reaches page 1, and the block
    // changes with it.
    EXPECT_FALSE(pages.MovePage(true));
    EXPECT_TRUE(pages.MovePage(false));
    EXPECT_EQ(shownPageNumbers, std::pair(0, 1));
}

TEST(ClientLog, LeavesBracesInTheTextUnchanged) {
    TestApp stage;
    // The text isn't used as a format: both kinds of placeholders stay, and the arguments are
    // appended after it.
    QivLog::LogErrorFormat("{0} of %s", {"1", "2"});
    EXPECT_EQ(stage.TakeLog(), "error: [Info]{0} of %s 1  2 \n");
    QivLog::WriteErrorLogCallStack();
    EXPECT_TRUE(stage.TakeLog().starts_with("error: [Info] 0-[CallStack] : "));
}

TEST(Timestamps, AreLoggedOnlyForKeysThatMatchTheFilter) {
    TestApp stage;
    auto& timestamps = Utils::Timestamp::Instance();
    // The filter matches the start of "lobby" although the case differs.
    timestamps.Fillter = "Lob";
    for (const char* key : {"lobby", "shop"}) {
        timestamps.Log(key);
        timestamps.Log(key, "open");
    }
    const std::string log = stage.TakeLog();
    EXPECT_TRUE(log.starts_with("[Info] @ lobby : ") && log.ends_with(" - open\n")) << log;
    EXPECT_EQ(log.find("shop"), log.npos);
}

}  // namespace
