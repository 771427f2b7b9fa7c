// Messages about the player's items, bags and characters.
#pragma once

#include "client/net/protocol/belongings.h"

namespace QivServerCommon::LobbyProtocol {

using namespace BaseProtocol;

// A change to the player's bags.
struct BagPackEvent {
    int bagpackIndex = 0;  // index of the bag
    int slotIndex = 0;     // eEquipSlot
    std::int64_t uid = 0;  // UID of the item
    int itemID = 0;        // item id: which kind of item this is
    bool equip = false;    // true puts the item into the slot, false takes it out
    HAS_FIELDS(BagPackEvent)
};

// The player has changed the contents of bags.
struct REQ_BAGPACK_EVENT : REQ_BASE {
    std::vector<BagPackEvent> EL;  // the changes
    HAS_FIELDS(REQ_BAGPACK_EVENT)

    const std::vector<BagPackEvent>& Changes() const { return EL; }
    void SetChanges(const std::vector<BagPackEvent>& changes) { EL = changes; }
};

struct ANS_BAGPACK_EVENT : ANS_BASE {
    std::vector<InventoryItem> II;  // items whose time runs from now on
    HAS_FIELDS(ANS_BAGPACK_EVENT)

    const std::vector<InventoryItem>& StartedItems() const { return II; }
    void SetStartedItems(std::vector<InventoryItem> items) { II = std::move(items); }
};

// The player selects another bag.
struct UPDATE_CHANGE_BAGPACK : UPDATE_BASE {
    int Idx = 0;  // index of the bag
    HAS_FIELDS(UPDATE_CHANGE_BAGPACK)

    int BagIndex() const { return Idx; }
    void SetBagIndex(int bagIndex) { Idx = bagIndex; }
};

// The player selects another character.
struct REQ_CHANGE_CHARACTER : REQ_BASE {
    std::int64_t UID = 0;  // UID of the character in the inventory
    HAS_FIELDS(REQ_CHANGE_CHARACTER)

    std::int64_t CharacterUid() const { return UID; }
    void SetCharacterUid(std::int64_t uid) { UID = uid; }
};

struct ANS_CHANGE_CHARACTER : ANS_BASE {
    InventoryItem activeCharacter;
    HAS_FIELDS(ANS_CHANGE_CHARACTER)
};

// The client asks the server to remove all items whose time is over.
struct REQ_DELETE_EXPIRE_ITEM : REQ_BASE {
    HAS_FIELDS(REQ_DELETE_EXPIRE_ITEM)
};

struct ANS_DELETE_EXPIRE_ITEM : ANS_BASE {
    std::vector<std::int64_t> ItemUID;    // UIDs of the removed items
    std::vector<BagPackItem> BPL;         // contents of the bags now
    std::int64_t defaultCharcterUID = 0;  // UID of the character that the player has now
    HAS_FIELDS(ANS_DELETE_EXPIRE_ITEM)

    const std::vector<BagPackItem>& Bags() const { return BPL; }
    void SetBags(std::vector<BagPackItem> bags) { BPL = std::move(bags); }
};

// The client asks for the items that every player gets at the start.
struct REQ_PLAYER_DEFAULT_ITEM : REQ_BASE {
    HAS_FIELDS(REQ_PLAYER_DEFAULT_ITEM)
};

struct ANS_PLAYER_DEFAULT_ITEM : ANS_BASE {
    std::vector<InventoryItem> IL;  // the items
    // Counts of gold, coins and the like, by eFixedItem.
    std::vector<int> GD = std::vector<int>(7);
    HAS_FIELDS(ANS_PLAYER_DEFAULT_ITEM)

    const std::vector<InventoryItem>& Items() const { return IL; }
    const std::vector<int>& CurrencyAmounts() const { return GD; }

    void SetItems(std::vector<InventoryItem> items) { IL = std::move(items); }
    void SetCurrencyAmounts(const std::vector<int>& amounts) { GD = amounts; }
};

// The client asks which items the player hasn't looked at yet.
struct REQ_INVENTORY_NEW_ITEM : REQ_BASE {
    HAS_FIELDS(REQ_INVENTORY_NEW_ITEM)
};

struct ANS_INVETORY_NEW_ITEM : ANS_BASE {
    std::vector<std::int64_t> NewItemList;  // UIDs of the items
    HAS_FIELDS(ANS_INVETORY_NEW_ITEM)
};

// The client stores which items the player hasn't looked at yet.
struct UPDATE_INVENTORY_NEW_ITEM : UPDATE_BASE {
    std::vector<std::int64_t> NewItemList;  // UIDs of the items
    HAS_FIELDS(UPDATE_INVENTORY_NEW_ITEM)
};

}  // namespace QivServerCommon::LobbyProtocol
