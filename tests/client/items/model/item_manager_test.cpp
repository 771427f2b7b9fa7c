// What an account owns: items, counters such as gold, and the contents of the bags.
#include "client/items/model/item_manager.h"

#include "client/login/my_info.h"
#include "client/net/protocol/item_protocol.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "tests/test_app.h"

using namespace QivData;
using enum eEquipSlot;

namespace {

// Item ids.
constexpr int kRifle = 1110000005, kPistol = 1110000006, kKnife = ItemManager::kDefaultKnifeID,
              kCharacter = 1131000014, kGold = 1200000002, kTicket = 1200000007, kClanMark = 5;

// The tests work on the one inventory of the program, with its four bags emptied first. They give
// items their unique ids themselves, so that the ids can be found again in the bag events.
struct Items : testing::Test {
    engine::TestApp stage;
    ItemManager& inventory = ItemManager::Instance();
    ItemManager::EventLog bagEvents;

    Items() {
        GameData::SetItemInfoTable(
            R"([{"ID":1110000005,"LinkID":110000005},{"ID":1110000006,"LinkID":110000006},
            {"ID":1110000007,"LinkID":110000007},{"ID":1131000014,"LinkID":131000014},{"ID":1200000001,"LinkID":200000001},
            {"ID":1200000002,"LinkID":200000002},{"ID":1200000007,"LinkID":200000007},{"ID":5,"LinkID":140000001}])");
        // Index 1 is gold and index 6 the ticket. An ItemID of 0 marks an index without an item.
        GameData::SetFixedItemTable(
            R"([{"Index":0,"ItemID":1200000001},{"Index":1,"ItemID":1200000002},{"Index":2,"ItemID":0},
                {"Index":3,"ItemID":0},{"Index":4,"ItemID":0},{"Index":5,"ItemID":0},{"Index":6,"ItemID":1200000007}])");
        for (int bag = 0; bag < 4; ++bag) inventory.InitBag(bag, {});
    }
    void AddItem(std::int64_t uid, int id) {
        // The first -1 means that the item has no time limit, and the 1 after the second is its
        // count.
        ItemManager::CreateItem(uid, id, -1, true, -1, 1, true, &inventory);
    }

    // Returns the changes to the bags since the last call, like "11 out of 0/0, 12 into 0/0": the item's
    // unique id, the bag and the slot.
    std::string TakeBagEvents() {
        std::string text;
        // std::exchange hands over the events and leaves the log empty, so the next call starts
        // from nothing.
        for (const auto& event : std::exchange(bagEvents, {}))
            text += (text.empty() ? "" : ", ") + std::to_string(event.uid) +
                    (event.equip ? " into " : " out of ") + std::to_string(event.bagpackIndex) + "/" +
                    std::to_string(event.slotIndex);
        return text;
    }
};

TEST_F(Items, AnItemIsInOneBagOnlyAndFreeSlotsAreFilled) {
    for (const std::int64_t rifle : {11, 12, 13}) AddItem(rifle, kRifle);
    for (const std::int64_t knife : {21, 22}) AddItem(knife, kKnife);
    // The position in the list is the slot, and 0 leaves it empty: the rifle goes into slot 0 and
    // the knife into slot 3.
    inventory.InitBag(0, {11, 0, 0, 21});
    // A bag of -1 stands for the current one, which is bag 0 here.
    const auto equip = [&](std::int64_t uid, eEquipSlot slot, int bag = -1) {
        inventory.SetEquipWeapon(uid, slot, bag, &bagEvents);
        return TakeBagEvents();
    };
    // The rifle is already in that slot, so nothing changes and no event is logged.
    EXPECT_EQ(equip(11, WEAPONSLOT_MAIN_1), "");
    EXPECT_EQ(equip(12, WEAPONSLOT_MAIN_1), "12 into 0/1");  // the second slot is free
    // Both rifles are taken out before either is put back, so no slot ever holds two items.
    EXPECT_EQ(equip(11, WEAPONSLOT_MAIN_2), "11 out of 0/0, 12 out of 0/1, 12 into 0/0, 11 into 0/1");
    // Both slots are taken now, so the new rifle pushes out the one in the slot that was asked
    // for.
    EXPECT_EQ(equip(13, WEAPONSLOT_MAIN_1), "12 out of 0/0, 13 into 0/0");
    // Moving 13 to bag 1 leaves the first slot of bag 0 empty, and 11 moves up from the second
    // slot to fill it.
    EXPECT_EQ(equip(13, WEAPONSLOT_MAIN_1, 1), "13 out of 0/0, 11 out of 0/1, 11 into 0/0, 13 into 1/0");
    EXPECT_EQ(equip(12, WEAPONSLOT_MAIN_1, 1), "12 into 1/1");  // bag 1, although bag 0 is the current one
    inventory.UnEquipWeapon(21, true, &bagEvents);
    // The first default knife that is in no bag is the one that was just taken out.
    EXPECT_EQ(TakeBagEvents(), "21 out of 0/3, 21 into 0/3");
    // Bag 0 must not be left without a knife. 21 is on its way to bag 2, so the other default
    // knife, 22, takes its place.
    inventory.SetEquipWeapon(21, WEAPONSLOT_MELEE, 2, &bagEvents);
    EXPECT_EQ(TakeBagEvents(), "21 out of 0/3, 22 into 0/3, 21 into 2/3");
    EXPECT_EQ(inventory.GetEquipFirstWeapon()->UID, 11);
    EXPECT_EQ(inventory.GetBagItemIDs()[0], kRifle);
    // An empty slot is reported as -1 here, while InitBag takes 0 for it.
    EXPECT_EQ(inventory.GetBagItemIDs()[1], -1);
}

TEST_F(Items, BagsContainOnlyOwnedWeaponsAndCostumes) {
    AddItem(11, kRifle);
    AddItem(31, kCharacter);
    // Only 11 may stay. 31 is a character and 99 isn't owned, and the repeated 11 at the end of
    // the list must not cause trouble.
    inventory.InitBag(2, {11, 31, 99, 0, 0, 0, 0, 0, 0, 11, 11});
    EXPECT_EQ(inventory.GetEquipBagIdx(11), 2);
    EXPECT_EQ(inventory.GetEquipBagIdx(31), -1);
    inventory.InitBag(2, {});
    EXPECT_EQ(inventory.GetEquipBagIdx(11), -1);
    // A bag that doesn't exist is ignored, and a current bag out of range gives no weapon instead
    // of reading past the bags.
    inventory.InitBag(-7, {11});
    inventory.currentBagIndex = 77;
    EXPECT_FALSE(inventory.GetEquipFirstWeapon());
}

TEST_F(Items, PiecesAreRemovedWhenTheyAreExchanged) {
    GameData::SetItemInfoTable(R"([{"ID":1220000001,"LinkID":220000001}])");
    // C is the new total and not an addition. The result is the number of items marked as new.
    const auto receive = [](int count) {
        ItemManager::InventoryItem pieces;
        pieces.UID = 7;
        pieces.ID = 1220000001;
        pieces.C = count;
        ItemManager::ApplyReceivedItem(pieces);
        return ItemManager::InvenNewItemUID_Count();
    };
    EXPECT_EQ(receive(9), 1);
    EXPECT_EQ(inventory.GetItem(7)->ItemCount, 9);
    // A count of 0 removes the item and its mark as a new one.
    EXPECT_EQ(receive(0), 0);
    EXPECT_FALSE(inventory.GetItem(7));
}

// The server sends the counts of gold and the like as a list, and sometimes as single items.
TEST_F(Items, EachCounterHasOneItemWhoseCountIsUpdated) {
    // The position is the index of the counter. Index 0 is the experience, 1 is gold and 6 the
    // tickets. The valid indexes end at 12, so the 9 at index 13 is ignored.
    inventory.SetFixedItemByArray({700, 50, 0, 0, 0, 0, 3, 0, 0, 0, 0, 0, 0, 9});
    EXPECT_EQ(MyInfo::Instance().CurExp, 700);
    const auto gold = inventory.GetItemByID(kGold);
    // Counters have no unique id from the server, so they get a negative one that can't be
    // mistaken for a real one.
    EXPECT_LT(gold->UID, 0);
    EXPECT_TRUE(dynamic_cast<GoodsItem*>(gold.Get()));
    EXPECT_TRUE(dynamic_cast<FixedItem*>(inventory.GetItemByID(kTicket).Get()));
    // A unique id of 0 finds the existing gold item and sets its count, instead of creating a
    // second one.
    EXPECT_EQ(ItemManager::CreateItem(0, kGold, -1, true, -1, 80, true, &inventory), gold);
    EXPECT_EQ(inventory.GetFixedItemCountByIdx(1), 80);
    // Even with a unique id of its own, the item only updates the counter.
    ItemManager::CreateItem(500, kGold, -1, true, -1, 90, true, &inventory);
    EXPECT_EQ(inventory.GetFixedItemCountByIdx(1), 90);
    for (const int invalidIndex : {-1, 13}) EXPECT_EQ(inventory.GetFixedItemCountByIdx(invalidIndex), -1);
    // Index 8 is valid although no item belongs to it, so it gives its count of 0 and not -1.
    EXPECT_EQ(inventory.GetFixedItemCountByIdx(8), 0);
}

TEST_F(Items, RemainingTimeIsCountedFromWhenTheItemArrives) {
    stage.Advance(20.7);
    const auto item = ItemManager::CreateItem(7, kRifle, 3600, true, 24, 1, true, &inventory);
    // The whole seconds that the program has run are added, 3600 + 20, so the value is the moment
    // at which the item ends.
    EXPECT_EQ(item->remainTime, 3620);
    // The sum 2147483020 still fits into 32 bits. The unique id decides which item is updated, so
    // the different item id is ignored.
    ItemManager::CreateItem(7, kPistol, 2147483000, true, 24, 1, true, &inventory);
    EXPECT_EQ(item->remainTime, 2147483020);
    EXPECT_EQ(item->itemID, kRifle) << "an item has become another one";
    ItemManager::CreateItem(7, kRifle, -1, true, -1, 1, true, &inventory);
    // -1 means no limit and must stay as it is. Adding the 20 seconds would turn it into an end at
    // 19.
    EXPECT_EQ(item->remainTime, -1);
    // A preview isn't owned, so its time stays the plain duration.
    EXPECT_EQ(ItemManager::CreatePreviewItem(kRifle, 3600, false, 24, 1)->remainTime, 3600);
    // Neither a clan mark nor the id 0 becomes an item, so callers have to expect an empty result.
    EXPECT_FALSE(ItemManager::CreateItem(8, kClanMark, -1, true, -1, 1, true, &inventory));
    EXPECT_FALSE(ItemManager::CreateItem(8, 0, -1, true, -1, 1, true, &inventory));
}

TEST_F(Items, ExpiredItemsAreRemovedFromInventoryAndBags) {
    AddItem(11, kRifle);
    AddItem(12, kRifle);
    inventory.InitBag(0, {11, 12});
    QivServerCommon::BaseProtocol::BagPackItem bag;
    bag.UID = {12, 11};
    // 404 isn't owned and is skipped. The bag sent along still names the expired 11, which must
    // not get back in.
    inventory.RemoveExpiredItem({11, 404}, 0, {bag});
    EXPECT_FALSE(inventory.GetItem(11));
    EXPECT_EQ(inventory.All<WeaponItem>().size(), 1u);
    // 12 was in the second slot and is now in the first, where the new bag lists it.
    EXPECT_EQ(inventory.GetEquipSlot(12), WEAPONSLOT_MAIN_1);
}

}  // namespace
