// The waiting room of a raid.
#include "client/ai/raid/pve_user_viewer.h"

#include "client/data/tables/game_data.h"
#include "client/items/model/item_manager.h"
#include "tests/client/screen_fixtures.h"

using QivData::GameData;

namespace {

struct RaidRoom : ScreenTest {
    // For each rank that the popup shows: its title, and how many rewards it has.
    std::vector<std::string> VisibleRewards() const {
        std::vector<std::string> rewardsByRank;
        // The search also returns hidden slots and slots elsewhere in the layout. Only active ones
        // directly below "groups" count, and their order in the result is the order of the search.
        for (const auto& rank : root->FindAllInDescendants<PVERewardPopupSlot>())
            if (rank->Owner().IsActive() && rank->Owner().Parent()->name == "groups")
                rewardsByRank.push_back(rank->_titleText->text + ":" +
                                        std::to_string(CountVisibleItems(*rank)));
        return rewardsByRank;
    }
    static int CountVisibleItems(PVERewardPopupSlot& rank) {
        int count = 0;
        // Hidden items stay in the layout, so their number alone would be too high; each active
        // one adds 1.
        for (const auto& item : rank._itemSlotRoot->Owner().FindAllInDescendants<RewardUIItem>())
            count += item->Owner().IsActive();
        return count;
    }
};

TEST_F(RaidRoom, ShowsRevivalCoinsAndTheRewardsOfEachRank) {
    // The expected texts come from these patterns: "{0}." with rank 1 gives "1.", and "{0} coins"
    // with none gives "0 coins".
    GameData::SetStringInfoTable(
        R"([{"Index":101019,"Value":"{0} coins"},{"Index":101023,"Value":"{0}."},{"Index":7,"Value":"Gold"},
            {"Index":300173,"Value":"None, {0} gold each"}])");
    GameData::SetItemInfoTable(R"([{"ID":1200000002,"LinkID":200000002,"NameStringID":7}])");
    GameData::SetRewardInfoTable(
        R"([{"RewardID":1,"RewardItemID":1200000002,"RewardItemHour":-1,"RewardItemCount":5}])");
    // Difficulty 0 has two rows for rank 1 and one each for ranks 2 and 3. Difficulty 1 has no row
    // for rank 1, and its rank 3 names reward 9, which the reward table lacks.
    GameData::SetZombieRewordInfoTable(R"([
        {"MapID":75,"Mode_Level":0,"Mode_Rank":1,"RewardID":1},{"MapID":75,"Mode_Level":0,"Mode_Rank":1,"RewardID":1},
        {"MapID":75,"Mode_Level":0,"Mode_Rank":2,"RewardID":1},{"MapID":75,"Mode_Level":0,"Mode_Rank":3,"RewardID":1},
        {"MapID":75,"Mode_Level":1,"Mode_Rank":2,"RewardID":1},{"MapID":75,"Mode_Level":1,"Mode_Rank":3,"RewardID":9}])");
    const auto viewer = LoadLayout("parts/room_raid")->Get<PVEUserViewer>();
    viewer->SetupUiElements();
    viewer->SetActive(true);
    GameRoom::RoomInfo room;
    room.MI = 75;  // the map
    viewer->OnUpdateRoomInfo(room);
    EXPECT_EQ(viewer->_reviveCoinCountText->text, "0 coins");
    ItemManager::fixedItemIds() = {0, 0, 0, 0, 0, 1200000006};
    // The shop row is matched to the coin by GetItemCode, and its price of 100 fills the {0} of
    // the text. Both the item id and this row are set before the next update, which then switches
    // from the count to the price.
    GameData::SetShopItemTable(R"([{"ID":45,"Price":100,"GetItemCode":1200000006}])");
    viewer->OnUpdateRoomInfo(room);
    EXPECT_EQ(viewer->_reviveCoinCountText->text, "None, 100 gold each");
    stage.RunFrames(1);
    GameData::SetPackageInfoTable("[]");
    Tap("coins");
    EXPECT_TRUE(FindObject("buy/window")->IsActive()) << "the room has no popup to buy coins";
    Tap("buy/window/close");

    Tap("prizes");
    EXPECT_EQ(VisibleRewards(), (std::vector<std::string>{"1.:2", "2.:1", "3.:1"}));
    Tap("plate/close");
    // Changed while the popup is closed. Opening it again must rebuild the list: rank 1
    // disappears, and rank 3 stays visible with 0 rewards because reward 9 is unknown.
    room.RO.D = 1;  // difficulty
    viewer->OnUpdateRoomInfo(room);
    Tap("prizes");
    EXPECT_EQ(VisibleRewards(), (std::vector<std::string>{"2.:1", "3.:0"}))
        << "rewards of the other difficulty are still visible";
    stage.TakeLog();  // drops messages about missing pictures
}

}  // namespace
