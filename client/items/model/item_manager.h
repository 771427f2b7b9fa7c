// What an account owns: its items, the counters that everybody has, its bags, and what is new.
//
//     ItemManager& mine = ItemManager::Instance();
//     if (const auto weapon = mine.GetEquipFirstWeapon()) Show(weapon->itemID);
//
// Bags change here first, and the server is told afterwards (see Inventory).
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

    // What happened to the bags, in order, as the server wants to hear it.
    using EventLog = std::vector<QivServerCommon::LobbyProtocol::BagPackEvent>;

    static constexpr int MaxWeaponSlot = 5;  // in a list of equipment, costumes come after them
    static constexpr int kDefaultKnifeID = 1110000007;

    static ItemManager& Instance();  // of who is signed in
    static ItemManager& Get(const std::string& uKey);
    static void Clear(const std::string& uKey);  // "": of everybody

    static std::vector<int>& fixedItemIds() { return FixedItemIds(); }
    static int GetFixedItemID(eFixedItem type);  // 0 if there is none
    static int GetFixedItemIndexByItemID(int itemID);
    static std::string FormatItemCount(int itemID, int count);  // "3,000 Gold", "Crate Ticket x3"

    // ---- items ----

    // Refreshes the item with that unique id, or makes it. Without an id, a counter's item is refreshed and
    // others get one from the client. None for what can't be owned.
    static Item CreateItem(std::int64_t uid, int id, int remainTime, bool isActive, int expireHour, int count,
                           bool applyRealTime, ItemManager* manager);
    static Item CreateItem(const InventoryItem& item);         // the player's, as the server has just sent it
    static void ApplyReceivedItem(const InventoryItem& item);  // the same, and marks it as new

    // To be shown only: nobody owns it, and its time stands still.
    static engine::Owned<ItemBase> CreatePreviewItem(int id, int remainTime, bool isActive, int expireHour,
                                                     int count);

    Item GetItem(std::int64_t _uid) const;
    Item GetItemByID(int itemID) const;  // the first
    std::vector<Item> GetAllItemByID(int itemID) const;
    template <class T = ItemBase>  // all of a kind, in the order they came
    std::vector<engine::Ref<T>> All() const;
    int AddItemCount(std::int64_t uid, int count, bool zeroIsRemove);  // the new count; -1 for no such item
    int currentCharactorID() const;                                    // its item id; -1 if there is none

    static void RequestExpiredItemRemoval(
        engine::Handler<> done);  // the server says which, and what takes their places
    void RemoveExpiredItem(const std::vector<std::int64_t>& ItemUID, std::int64_t defaultCharcterUID,
                           const std::vector<BagPackItem>& BPL);
    void DownLoadTextures() const;  // of the weapons, for the lobby's pages

    // ---- counters ----

    Item GetFixedItemBaseByIdx(int _idx) const;
    int GetFixedItemIndexByUID(std::int64_t _uid) const;  // -1 if it is none
    int GetFixedItemCountByIdx(int idx) const;            // -1 if there is no such counter
    void SetFixedItemCountByIdx(int idx, int count);
    void SetFixedItemByArray(const std::vector<int>& counts);  // by eFixedItem, experience first

    // ---- bags; -1 is the current one ----

    void InitBag(int idx, const std::vector<std::int64_t>& uids);  // by slot; the rest stays empty

    // An item sits in one bag only. Where it leaves, the second weapon moves up and a default knife comes in.
    void SetEquipWeapon(std::int64_t uid, eEquipSlot slot, int bagIdx = -1, EventLog* eventLog = nullptr);
    void UnEquipWeapon(std::int64_t uid, bool autoEquip, EventLog* eventLog = nullptr);

    Item GetItemByEquipInfo(eEquipSlot slot, int bagIdx = -1) const;
    Item GetEquipFirstWeapon() const;                           // nothing that is thrown
    std::array<std::int64_t, 8> GetBagItemUIDs() const;         // of the current bag: weapons, then costumes
    std::array<int, 8> GetBagItemIDs() const;                   // the same by item, -1 where it is empty
    std::vector<int> GetAllEqupItemIDs() const;                 // of all bags
    int GetEquipBagIdx(std::int64_t uid) const;                 // -1 if it is in none
    eEquipSlot GetEquipSlot(std::int64_t uid) const;            // in whatever bag it is
    eEquipSlot GetCurrentBagEquipSlot(std::int64_t uid) const;  // None if it isn't in that one

    // ---- new items, of who is signed in ----

    static void RequestInventoryNewItems(engine::Handler<> callback);  // called if the server told them
    static void NotifyInventoryNewItems();                             // what was seen is no longer new
    static int InvenNewItemUID_Count();
    static bool Add_Inven_NewItem(std::int64_t uid);  // false if it is marked already
    static bool Check_Inven_NewItem(std::int64_t uid);
    static void Remove_Inven_NewItem(std::int64_t uid);
    static void Add_Checked_NewItem(std::int64_t uid);  // the player has seen it

    std::array<std::int64_t, static_cast<int>(eFixedItem::Max)> fixedItemUID{};  // 0 where there is none yet
    std::int64_t currentCharacterUID = 0;
    int currentBagIndex = 0;

private:
    struct BagPosition {
        int bag = -1;
        eEquipSlot slot = eEquipSlot::None;
    };

    void Remove(std::int64_t uid);
    BagPosition RemoveFromBag(std::int64_t uid, EventLog* eventLog);
    void FillEmptySlot(const BagPosition& place, std::int64_t except, EventLog* eventLog);
    const BagInfo* Bag(int idx) const;
    BagInfo* Bag(int idx) { return const_cast<BagInfo*>(std::as_const(*this).Bag(idx)); }

    std::vector<engine::Owned<ItemBase>> _items;  // in the order they came
    std::map<int, BagInfo> _bags;
    std::vector<std::int64_t> inventoryNewUIDList, checkedInvenNewItems;
};

template <class T>
std::vector<engine::Ref<T>> ItemManager::All() const {
    std::vector<engine::Ref<T>> all;
    for (const auto& item : _items)
        if (T* fits = dynamic_cast<T*>(item.get())) all.push_back(fits);
    return all;
}
