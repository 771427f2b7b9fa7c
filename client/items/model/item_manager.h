// Everything that an account owns: items, the contents of the bags, and which items are marked as new.
//
// Counted items are those of which every account has a number, which can be 0: experience, gold, cash,
// tickets and the like. Each has an eFixedItem, which is the index `idx` of the functions below.
//
//     ItemManager& inventory = ItemManager::Instance();
//     if (const auto weapon = inventory.GetEquipFirstWeapon()) Show(weapon->itemID);
//
// Changes to the bags are made here first and reported to the server afterwards (see Inventory).
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "client/data/tables/fixed_items.h"
#include "client/items/model/bag_info.h"
#include "client/items/model/item_base.h"

namespace QivServerCommon::BaseProtocol {
struct BagPackItem;
}
namespace QivServerCommon::LobbyProtocol {
struct BagPackEvent;
struct InventoryItem;
}  // namespace QivServerCommon::LobbyProtocol

class ItemManager : public engine::Object {
public:
    struct State;
    using Item = engine::Ref<ItemBase>;
    using BagPackItem = QivServerCommon::BaseProtocol::BagPackItem;
    using InventoryItem = QivServerCommon::LobbyProtocol::InventoryItem;

    // Every item that was put into a bag or taken out of it. The server repeats these changes in this order.
    using EventLog = std::vector<QivServerCommon::LobbyProtocol::BagPackEvent>;
    using BagChanges = EventLog;

    static constexpr int MaxWeaponSlot = 5;  // number of weapon slots in a bag
    static constexpr int kBagItemCount = 8;  // a bag's weapon slots, followed by its three costume slots
    static constexpr int kDefaultKnifeID = 1110000007;  // the knife that every player always has

    static ItemManager& Instance();  // for the account that is logged in
    static ItemManager& Get(const std::string& uKey);
    static void Clear(const std::string& uKey);  // "" clears all accounts

    static constexpr eFixedItem kGold = eFixedItem::Point1, kCash = eFixedItem::Point2;

    static std::vector<int>& fixedItemIds() { return FixedItemIds(); }
    static int GetFixedItemID(eFixedItem type);        // the id of a counted item; 0 if it isn't in the table
    static int GetFixedItemIndexByItemID(int itemID);  // the item's eFixedItem; -1 if the item isn't counted
    static eFixedItem CurrencyTypeOf(int itemID) {     // None if the item isn't counted
        return static_cast<eFixedItem>(GetFixedItemIndexByItemID(itemID));
    }
    static bool IsCountedItem(int itemID) { return GetFixedItemIndexByItemID(itemID) >= 0; }
    static std::string FormatItemCount(int itemID, int count);  // "3,000 Gold", "Crate Ticket x3"

    // ---- items ----

    // Updates the item with this unique id, or adds it to the account. Without a unique id (0), a counted
    // item is updated, and any other item is added with an id made by the client. Null if a player can't own
    // such an item.
    static Item CreateItem(std::int64_t uid, int id, int remainTime, bool isActive, int expireHour, int count,
                           bool applyRealTime, ItemManager* manager);
    // Updates or adds an item that the server has just sent. ApplyReceivedItem also marks the item as new.
    static Item CreateItem(const InventoryItem& item);
    static void ApplyReceivedItem(const InventoryItem& received);

    // Makes an item that is only displayed: no account owns it, and its remaining time doesn't run down.
    static engine::Owned<ItemBase> CreatePreviewItem(int id, int remainTime, bool isActive, int expireHour,
                                                     int count);
    static engine::Owned<ItemBase> CreatePreviewItem(const InventoryItem& item);
    static engine::Owned<ItemBase> CreateCountedPreview(int itemID, int count);  // never expires

    Item GetItem(std::int64_t _uid) const;
    Item GetItemByID(int itemID) const;  // the first one, if there are several
    std::vector<Item> GetAllItemByID(int itemID) const;
    template <class T = ItemBase>  // all items of a class, the oldest first
    std::vector<engine::Ref<T>> All() const;
    // Returns the new count, or -1 if there is no such item. `zeroIsRemove` removes items that are used up.
    int AddItemCount(std::int64_t uid, int count, bool zeroIsRemove);
    int currentCharactorID() const;  // item id of the current character, -1 without one

    // Asks the server which items have expired, and calls `done` after they have been replaced.
    static void RequestExpiredItemRemoval(engine::Handler<> done);
    void RemoveExpiredItem(const std::vector<std::int64_t>& expiredUIDs, std::int64_t newCharacterUID,
                           const std::vector<BagPackItem>& newBagContents) {
        RemoveExpiredItems(expiredUIDs, newCharacterUID, newBagContents);
    }
    void DownLoadTextures() const;  // loads the weapons' icons for the lobby's pages in advance

    // ---- counted items, by eFixedItem ----

    Item GetFixedItemBaseByIdx(int _idx) const;
    int GetFixedItemIndexByUID(std::int64_t _uid) const;  // -1 if the item isn't counted
    int GetFixedItemCountByIdx(int idx) const;            // -1 if there is no such counted item
    int GetBalance(eFixedItem currency) const { return GetFixedItemCountByIdx(static_cast<int>(currency)); }
    int GetBalance(int currencyItemID) const { return GetBalance(CurrencyTypeOf(currencyItemID)); }
    void SetBalance(eFixedItem currency, int newBalance) {
        SetFixedItemCountByIdx(static_cast<int>(currency), newBalance);
    }
    void SetFixedItemCountByIdx(int idx, int count);
    void SetFixedItemByArray(const std::vector<int>& counts);  // the first one is the experience

    // ---- bags: the player's loadouts, from which he chooses one for a match ----

    static constexpr int kCurrentBag = -1;  // for SetEquipWeapon() and GetItemByEquipInfo()
    static constexpr int kNoBag = -1;       // returned by GetEquipBagIdx() if the item is in no bag

    void InitBag(int idx, const std::vector<std::int64_t>& uids) {  // unique ids by slot
        if (idx >= 0) ReplaceBagContents(idx, uids);
    }

    // Puts an item into a bag, and takes it out of the bag in which it was before, because an item can be in
    // one bag only. The slot that becomes free is filled with the second main weapon or a default knife.
    void SetEquipWeapon(std::int64_t uid, eEquipSlot slot, int bagIdx = kCurrentBag,
                        BagChanges* bagChanges = nullptr) {
        PutIntoBag(uid, slot, bagIdx, bagChanges);
    }
    void UnEquipWeapon(std::int64_t uid, bool autoEquip, BagChanges* bagChanges = nullptr);

    Item GetItemByEquipInfo(eEquipSlot slot, int bagIdx = kCurrentBag) const;
    Item GetEquipFirstWeapon() const;  // the first gun of the current bag, otherwise the knife
    // The current bag's weapons, followed by its costume parts: unique ids (0 for empty slots), and item ids
    // (-1 for empty slots).
    std::array<std::int64_t, kBagItemCount> GetBagItemUIDs() const;
    std::array<int, kBagItemCount> GetBagItemIDs() const;
    std::vector<int> GetAllEqupItemIDs() const;                 // item ids of what is in any bag
    int GetEquipBagIdx(std::int64_t uid) const;                 // kNoBag if the item isn't in a bag
    eEquipSlot GetEquipSlot(std::int64_t uid) const;            // in whichever bag the item is
    eEquipSlot GetCurrentBagEquipSlot(std::int64_t uid) const;  // None if it isn't in the current bag

    // ---- items that are marked as new, of the account that is logged in ----

    static void RequestInventoryNewItems(engine::Handler<> callback) {  // not called if the server refuses
        Instance().RequestNewItemMarks(std::move(callback));
    }
    static void NotifyInventoryNewItems();  // removes the marks of items that the player has seen
    static int InvenNewItemUID_Count();
    static bool Add_Inven_NewItem(std::int64_t uid);  // false if the item was already marked
    static bool Check_Inven_NewItem(std::int64_t uid);
    static void Remove_Inven_NewItem(std::int64_t uid);
    static void Add_Checked_NewItem(std::int64_t uid);  // remembers that the player has seen the item

    // Unique ids of the counted items, by eFixedItem; 0 if the account has no such item yet.
    std::array<std::int64_t, static_cast<int>(eFixedItem::Max)> fixedItemUID{};
    std::int64_t currentCharacterUID = 0;
    int currentBagIndex = 0;

private:
    struct BagPosition {
        int bag = kNoBag;
        eEquipSlot slot = eEquipSlot::None;
    };

    Item FindOrAddItem(std::int64_t uid, int itemID);
    Item AddItem(std::int64_t uid, int id);
    void Remove(std::int64_t uid);
    void RequestNewItemMarks(engine::Handler<> onStored);
    void RemoveExpiredItems(const std::vector<std::int64_t>& expiredUIDs,
                            std::int64_t replacementCharacterUID,
                            const std::vector<BagPackItem>& newBagContents);
    void ReplaceCurrentCharacter(std::int64_t newCharacterUID);
    void ReplaceBagContents(int bagIndex, const std::vector<std::int64_t>& itemUIDs);
    void PutIntoBag(std::int64_t uid, eEquipSlot slot, int bagIndex, BagChanges* bagChanges);
    void EquipItem(std::int64_t uid, const BagPosition& position, BagChanges* bagChanges);
    BagPosition RemoveFromBag(std::int64_t uid, BagChanges* bagChanges);
    void FillEmptySlot(const BagPosition& position, std::int64_t removedUID, BagChanges* bagChanges);
    void AddDefaultKnife(int bagIndex, std::int64_t excludedUID, BagChanges* bagChanges);
    void MoveSecondWeaponToFirstSlot(int bagIndex, BagChanges* bagChanges);
    const BagInfo* Bag(int idx) const;
    BagInfo* Bag(int idx) { return const_cast<BagInfo*>(std::as_const(*this).Bag(idx)); }

    std::vector<engine::Owned<ItemBase>> _items;  // the oldest first
    std::map<int, BagInfo> _bags;
    std::vector<std::int64_t> inventoryNewUIDList;   // items that are marked as new
    std::vector<std::int64_t> checkedInvenNewItems;  // new items that the player has seen
};

template <class T>
std::vector<engine::Ref<T>> ItemManager::All() const {
    std::vector<engine::Ref<T>> items;
    for (const auto& item : _items)
        if (T* itemOfClass = dynamic_cast<T*>(item.get())) items.push_back(itemOfClass);
    return items;
}
