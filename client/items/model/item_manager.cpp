#include "client/items/model/item_manager.h"

#include <algorithm>

#include "client/core/define.h"
#include "client/core/ui/ui_label_ex.h"
#include "client/data/texture_manager.h"
#include "client/items/model/inventory.h"
#include "client/login/my_info.h"
#include "client/net/manager.h"
#include "client/net/protocol/item_protocol.h"
#include "client/player/weapons/weapon_info.h"
#include "engine/core/text.h"

using namespace QivServerCommon::LobbyProtocol;
using engine::Owned;
using QivSignalR::eHubType;
using QivSignalR::Manager;
using Kind = ItemBase::Kind;

struct ItemManager::State : engine::Object {
    std::map<std::string, Owned<ItemManager>> managers;  // by user key
    std::int64_t lastClientUID = 0;

    // Items that the client makes get negative unique ids, because the server's are positive.
    std::int64_t NextClientUID() { return --lastClientUID; }

    static State& Instance() { return engine::GlobalObjects::Get<State>(); }
};

namespace {

// Passed as `bagChanges` if the changes needn't be sent to the server.
constexpr ItemManager::BagChanges* kServerKnowsChanges = nullptr;

// Whether the number is the eFixedItem of a counted item, such as gold or tickets.
bool IsCountedItemIndex(int countedItem) {
    return countedItem >= 0 && countedItem < static_cast<int>(eFixedItem::Max);
}
bool IsExperienceOrCurrency(int countedItem) {
    return countedItem >= 0 && countedItem <= static_cast<int>(eFixedItem::Point2);
}

template <class T>
Owned<ItemBase> New() {
    return Owned<ItemBase>(new T);
}

// Counted items have two classes: one for experience and the currencies, and one for the others, like tickets.
Owned<ItemBase> NewCountedItem(int itemID) {
    const int countedItem = ItemManager::GetFixedItemIndexByItemID(itemID);
    return IsExperienceOrCurrency(countedItem) ? New<GoodsItem>() : New<FixedItem>();
}

// Makes an object of the class for this item. Returns null if a player can't own such an item.
Owned<ItemBase> NewObjectFor(int itemID, Kind kind) {
    switch (kind) {
        case Kind::weapon:
            return New<WeaponItem>();
        case Kind::costumeItem:
            return New<CostumeItem>();
        case Kind::character:
            return New<CharacterItem>();
        case Kind::RandomBox:
            return New<RandomBoxItem>();
        case Kind::Package:
            return New<PackageItem>();
        case Kind::fixedItem:  // items of which the player only has a number, like gold
            return NewCountedItem(itemID);
        case Kind::Item_Piece:  // several pieces make a whole item
            return New<ItemPiece>();
        default:
            return nullptr;
    }
}

// Makes an item that belongs to no account yet. Null if a player can't own such an item.
Owned<ItemBase> NewItem(std::int64_t uid, int id) {
    const Kind kind = id == 0 ? Kind::none : QivData::Table::GetCode(id);
    auto item = NewObjectFor(id, kind);
    if (!item) return nullptr;
    item->UID = uid;
    item->itemID = id;
    item->kind = kind;
    return item;
}

}  // namespace

// ---- accounts ----

ItemManager& ItemManager::Instance() { return Get(MyInfo::Instance().UKey); }

ItemManager& ItemManager::Get(const std::string& uKey) {
    auto& manager = State::Instance().managers[uKey];
    if (!manager) manager = Owned<ItemManager>(new ItemManager);
    return *manager;
}

void ItemManager::Clear(const std::string& uKey) {
    if (uKey.empty())
        State::Instance().managers.clear();
    else
        State::Instance().managers.erase(uKey);
}

int ItemManager::GetFixedItemID(eFixedItem type) {
    const auto& ids = fixedItemIds();
    const auto index = static_cast<std::size_t>(type);
    return type != eFixedItem::None && index < ids.size() ? ids[index] : 0;
}

int ItemManager::GetFixedItemIndexByItemID(int itemID) {
    const auto& ids = fixedItemIds();
    const auto found = std::ranges::find(ids, itemID);
    const int index = static_cast<int>(found - ids.begin());
    return found != ids.end() && IsCountedItemIndex(index) ? index : -1;
}

// An item's name with its number, like "3,000 Gold" or "Crate Ticket x3". A single item is only named.
std::string ItemManager::FormatItemCount(int itemID, int count) {
    constexpr int kAmountOfCurrency = 110856;  // "{0:N0} {1}"
    const auto* item = QivData::GameData::FindItem(itemID);
    if (!item) return "";
    const std::string name = UILabelEx::GetString(item->NameStringID);
    if (IsExperienceOrCurrency(GetFixedItemIndexByItemID(itemID)))
        return engine::Format(UILabelEx::GetString(kAmountOfCurrency), count, name);
    return count > 1 ? engine::Format("{1} x{0:N0}", count, name) : name;
}

// ---- items ----

// Updates an item of the account, or adds it if it isn't there yet. `remainTime` is in seconds, `expireHour`
// the full lifetime in hours. With `applyRealTime`, the remaining time runs down from now on.
ItemManager::Item ItemManager::CreateItem(std::int64_t uid, int id, int remainTime, bool isActive,
                                          int expireHour, int count, bool applyRealTime,
                                          ItemManager* manager) {
    if (id == 0 || !manager) return nullptr;
    const Item item = manager->FindOrAddItem(uid, id);
    if (item) item->Set(count, remainTime, isActive, expireHour, applyRealTime);
    return item;
}

// Returns the item with this unique id, and adds it if the account doesn't have it yet. If `uid` is 0, a new
// item is added, except for counted items like gold: an account has only one of each, which is returned.
// Returns null if a player can't own such an item.
ItemManager::Item ItemManager::FindOrAddItem(std::int64_t uid, int itemID) {
    const int countedItem = GetFixedItemIndexByItemID(itemID);
    const bool isCounted = countedItem >= 0;
    if (uid == 0 && isCounted) uid = fixedItemUID[countedItem];  // stays 0 if the account has none yet
    if (uid == 0) return AddItem(State::Instance().NextClientUID(), itemID);
    const Item existingItem = GetItem(uid);
    return existingItem ? existingItem : AddItem(uid, itemID);
}

ItemManager::Item ItemManager::AddItem(std::int64_t uid, int id) {
    auto newItem = NewItem(uid, id);
    if (!newItem) return nullptr;
    const int countedItem = GetFixedItemIndexByItemID(id);
    if (countedItem >= 0) fixedItemUID[countedItem] = uid;
    _items.push_back(std::move(newItem));
    return _items.back().get();
}

ItemManager::Item ItemManager::CreateItem(const InventoryItem& item) {
    return CreateItem(item.Uid(), item.ItemId(), item.RemainTime, item.IsActive(), item.LifetimeHours(),
                      item.Count(), true, &Instance());
}

// Adds or updates an item that the server has sent, and marks it as new. Pieces are removed when the server
// says that none are left, because they have been exchanged for the whole item.
void ItemManager::ApplyReceivedItem(const InventoryItem& received) {
    const Item item = CreateItem(received);
    if (!item) return;
    const bool areAllPiecesUsed = item->kind == Kind::Item_Piece && item->ItemCount == 0;
    if (areAllPiecesUsed) {
        Instance().Remove(received.Uid());
        Remove_Inven_NewItem(received.Uid());
    } else {
        Add_Inven_NewItem(received.Uid());
    }
}

Owned<ItemBase> ItemManager::CreatePreviewItem(int id, int remainTime, bool isActive, int expireHour,
                                               int count) {
    auto item = NewItem(State::Instance().NextClientUID(), id);
    if (item) item->Set(count, remainTime, isActive, expireHour, false);
    return item;
}

Owned<ItemBase> ItemManager::CreatePreviewItem(const InventoryItem& item) {
    return CreatePreviewItem(item.ItemId(), item.RemainTime, item.IsActive(), item.LifetimeHours(),
                             item.Count());
}

Owned<ItemBase> ItemManager::CreateCountedPreview(int itemID, int count) {
    constexpr int kRemainingSeconds = ItemBase::kForever, kLifetimeHours = ItemBase::kForever;
    constexpr bool kIsInUse = false;
    return CreatePreviewItem(itemID, kRemainingSeconds, kIsInUse, kLifetimeHours, count);
}

ItemManager::Item ItemManager::GetItem(std::int64_t _uid) const {
    const auto found = std::ranges::find(_items, _uid, &ItemBase::UID);
    return found == _items.end() ? nullptr : found->get();
}

ItemManager::Item ItemManager::GetItemByID(int itemID) const {
    const auto found = std::ranges::find(_items, itemID, &ItemBase::itemID);
    return found == _items.end() ? nullptr : found->get();
}

std::vector<ItemManager::Item> ItemManager::GetAllItemByID(int itemID) const {
    auto items = All();
    std::erase_if(items, [&](const Item& item) { return item->itemID != itemID; });
    return items;
}

int ItemManager::AddItemCount(std::int64_t uid, int count, bool zeroIsRemove) {
    const Item item = GetItem(uid);
    if (!item) return -1;
    item->ItemCount += count;
    const int newCount = item->ItemCount;
    if (newCount == 0 && zeroIsRemove) Remove(uid);
    return newCount;
}

int ItemManager::currentCharactorID() const {
    const Item character = GetItem(currentCharacterUID);
    return character ? character->itemID : -1;
}

void ItemManager::Remove(std::int64_t uid) {
    std::erase_if(_items, [&](const auto& item) { return item->UID == uid; });
}

// Asks the server which items have expired and what replaces them, and applies the answer.
void ItemManager::RequestExpiredItemRemoval(engine::Handler<> done) {
    ItemManager* const inventory = &Instance();
    const auto onAnswer = [inventory, done](const ANS_DELETE_EXPIRE_ITEM& answer) {
        inventory->RemoveExpiredItem(answer.ItemUID, answer.defaultCharcterUID, answer.Bags());
        done();
    };
    Manager::Request<ANS_DELETE_EXPIRE_ITEM>(eHubType::lobby, REQ_DELETE_EXPIRE_ITEM(), {inventory, onAnswer},
                                             Manager::kBlockInput);
}

// Removes items whose time has run out. `replacementCharacterUID` is 0 if the player's character hasn't
// expired.
void ItemManager::RemoveExpiredItems(const std::vector<std::int64_t>& expiredUIDs,
                                     std::int64_t replacementCharacterUID,
                                     const std::vector<BagPackItem>& newBagContents) {
    for (const std::int64_t uid : expiredUIDs) {
        RemoveFromBag(uid, kServerKnowsChanges);
        Remove(uid);
    }
    if (replacementCharacterUID != 0) ReplaceCurrentCharacter(replacementCharacterUID);
    for (const BagPackItem& bag : newBagContents) InitBag(bag.BagIndex(), bag.ItemUidsBySlot());
}

// Makes another character the current one without waiting for the server, because the old one no longer
// exists. The server is still asked to change the character, because its answer says for how long the new one
// can be used.
void ItemManager::ReplaceCurrentCharacter(std::int64_t newCharacterUID) {
    currentCharacterUID = newCharacterUID;
    Inventory::request_ChangeCharacter(newCharacterUID, {});
}

void ItemManager::DownLoadTextures() const {
    for (const auto& weapon : All<WeaponItem>())
        if (weapon->linkData() && weapon->linkData()->_isUseWeapon)
            Define::TextureMgr().DownloadBundle(weapon->IconBundle(), weapon->lobbyIcon(), {});
}

// ---- counted items ----

ItemManager::Item ItemManager::GetFixedItemBaseByIdx(int _idx) const {
    return IsCountedItemIndex(_idx) ? GetItem(fixedItemUID[_idx]) : nullptr;
}

int ItemManager::GetFixedItemIndexByUID(std::int64_t _uid) const {
    const auto found = std::ranges::find(fixedItemUID, _uid);
    return found == fixedItemUID.end() ? -1 : static_cast<int>(found - fixedItemUID.begin());
}

int ItemManager::GetFixedItemCountByIdx(int idx) const {
    if (!IsCountedItemIndex(idx)) return -1;
    const Item item = GetFixedItemBaseByIdx(idx);
    return item ? item->ItemCount : 0;
}

// Sets how much the player has of a counted item, like gold or tickets; `idx` is its eFixedItem. The item is
// created when its number is set for the first time.
void ItemManager::SetFixedItemCountByIdx(int idx, int count) {
    if (!IsCountedItemIndex(idx)) return;
    const bool isNew = fixedItemUID[idx] == 0;
    if (isNew)
        CreateItem(0, GetFixedItemID(static_cast<eFixedItem>(idx)), ItemBase::kForever, true,
                   ItemBase::kForever, count, true, this);
    else if (const Item item = GetFixedItemBaseByIdx(idx))
        item->ItemCount = count;
}

// Sets the player's experience and the numbers of all other counted items, which the server sends in the
// order of eFixedItem.
void ItemManager::SetFixedItemByArray(const std::vector<int>& counts) {
    if (!counts.empty()) MyInfo::Instance().SetExp(counts[0]);
    for (std::size_t i = 1; i < counts.size(); ++i) SetFixedItemCountByIdx(static_cast<int>(i), counts[i]);
}

// ---- bags ----

const BagInfo* ItemManager::Bag(int idx) const {
    const auto found = _bags.find(idx == kCurrentBag ? currentBagIndex : idx);
    return found == _bags.end() ? nullptr : &found->second;
}

// Replaces the contents of a bag (a loadout) with those that the server has sent: an item's unique id for
// each slot, or 0. Ignores items that the player doesn't own or that can't be put into a bag.
void ItemManager::ReplaceBagContents(int bagIndex, const std::vector<std::int64_t>& itemUIDs) {
    _bags[bagIndex] = {};
    for (std::size_t slot = 0; slot < itemUIDs.size(); ++slot) {
        const Item item = GetItem(itemUIDs[slot]);
        const bool fitsIntoBag = item && (item->kind == Kind::weapon || item->kind == Kind::costumeItem);
        if (fitsIntoBag) PutIntoBag(item->UID, static_cast<eEquipSlot>(slot), bagIndex, kServerKnowsChanges);
    }
}

namespace {

// Adds to the log that an item was put into a bag (`isEquipped`) or taken out of it. The server makes the
// logged changes in the same order. The log is null if the server knows the change already.
void LogBagEvent(ItemManager::BagChanges* log, const ItemManager& manager, int bag, eEquipSlot slot,
                 std::int64_t uid, bool isEquipped) {
    if (!log) return;
    BagPackEvent event;
    event.bagpackIndex = bag;
    event.slotIndex = static_cast<int>(slot);
    event.uid = uid;
    event.equip = isEquipped;
    if (const auto item = manager.GetItem(uid)) event.itemID = item->itemID;
    log->push_back(event);
}

// Returns the slot for a new main weapon: the second one if only that is free, and the first one otherwise.
eEquipSlot ChooseMainWeaponSlot(const BagInfo& bag) {
    const bool isFirstTaken = bag.GetSlotItemUID(eEquipSlot::WEAPONSLOT_MAIN_1) != 0;
    const bool isSecondTaken = bag.GetSlotItemUID(eEquipSlot::WEAPONSLOT_MAIN_2) != 0;
    return isFirstTaken && !isSecondTaken ? eEquipSlot::WEAPONSLOT_MAIN_2 : eEquipSlot::WEAPONSLOT_MAIN_1;
}

}  // namespace

// Puts a weapon or a part of a costume into a slot of a bag (a loadout). An item that is already in another
// slot moves to the new one. The changes are added to `bagChanges`, unless that is null.
void ItemManager::PutIntoBag(std::int64_t uid, eEquipSlot slot, int bagIndex, BagChanges* bagChanges) {
    const BagInfo* bag = Bag(bagIndex);
    if (!bag || uid == 0 || !BagInfo::IsValidSlot(slot)) return;

    const bool isMainWeapon = slot == eEquipSlot::WEAPONSLOT_MAIN_1;
    const bool isAlreadyThere = bag->GetSlotItemUID(slot) == uid;
    if (isMainWeapon && isAlreadyThere) return;  // otherwise the weapon would move to the second slot
    const eEquipSlot chosenSlot = isMainWeapon ? ChooseMainWeaponSlot(*bag) : slot;
    const int chosenBag = bagIndex == kCurrentBag ? currentBagIndex : bagIndex;
    EquipItem(uid, {chosenBag, chosenSlot}, bagChanges);  // the item that was in the slot is taken out
}

// Moves an item to a slot of a bag, and takes out what was in that slot.
void ItemManager::EquipItem(std::int64_t uid, const BagPosition& position, BagChanges* bagChanges) {
    BagInfo& bag = _bags[position.bag];
    const BagPosition previousPosition = RemoveFromBag(uid, bagChanges);
    FillEmptySlot(previousPosition, uid, bagChanges);
    // The new slot is emptied last, because FillEmptySlot() may have moved an item into it.
    RemoveFromBag(bag.GetSlotItemUID(position.slot), bagChanges);
    bag.Equip(position.slot, uid);
    constexpr bool kIsEquipped = true;
    LogBagEvent(bagChanges, *this, position.bag, position.slot, uid, kIsEquipped);
}

void ItemManager::UnEquipWeapon(std::int64_t uid, bool autoEquip, BagChanges* bagChanges) {
    const BagPosition freePosition = RemoveFromBag(uid, bagChanges);
    if (autoEquip) FillEmptySlot(freePosition, 0, bagChanges);
}

// Takes the item out of its bag, and returns the bag and slot in which it was.
ItemManager::BagPosition ItemManager::RemoveFromBag(std::int64_t uid, BagChanges* bagChanges) {
    const BagPosition position{GetEquipBagIdx(uid), GetEquipSlot(uid)};
    if (position.bag == kNoBag) return position;
    _bags[position.bag].UnEquip(uid);
    constexpr bool kIsEquipped = false;
    LogBagEvent(bagChanges, *this, position.bag, position.slot, uid, kIsEquipped);
    return position;
}

// Fills the slot that an item has left, because a bag shouldn't be without a knife or a first main weapon.
// `removedUID` is an item that must not be put back there; 0: none.
void ItemManager::FillEmptySlot(const BagPosition& position, std::int64_t removedUID,
                                BagChanges* bagChanges) {
    if (position.slot == eEquipSlot::WEAPONSLOT_MELEE) AddDefaultKnife(position.bag, removedUID, bagChanges);
    if (position.slot == eEquipSlot::WEAPONSLOT_MAIN_1) MoveSecondWeaponToFirstSlot(position.bag, bagChanges);
}

// Puts a default knife other than `excludedUID` into the bag, if the player has one that is in no bag.
void ItemManager::AddDefaultKnife(int bagIndex, std::int64_t excludedUID, BagChanges* bagChanges) {
    for (const Item& knife : GetAllItemByID(kDefaultKnifeID)) {
        const bool isAvailable = knife->UID != excludedUID && GetEquipBagIdx(knife->UID) == kNoBag;
        if (isAvailable) return PutIntoBag(knife->UID, eEquipSlot::WEAPONSLOT_MELEE, bagIndex, bagChanges);
    }
}

void ItemManager::MoveSecondWeaponToFirstSlot(int bagIndex, BagChanges* bagChanges) {
    const std::int64_t secondWeapon = _bags[bagIndex].GetSlotItemUID(eEquipSlot::WEAPONSLOT_MAIN_2);
    const bool hasSecondWeapon = secondWeapon != 0;
    if (hasSecondWeapon) PutIntoBag(secondWeapon, eEquipSlot::WEAPONSLOT_MAIN_1, bagIndex, bagChanges);
}

ItemManager::Item ItemManager::GetItemByEquipInfo(eEquipSlot slot, int bagIdx) const {
    const BagInfo* bag = Bag(bagIdx);
    return bag ? GetItem(bag->GetSlotItemUID(slot)) : nullptr;
}

ItemManager::Item ItemManager::GetEquipFirstWeapon() const {
    using enum eEquipSlot;
    for (const auto slot : {WEAPONSLOT_MAIN_1, WEAPONSLOT_MAIN_2, WEAPONSLOT_PISTOL, WEAPONSLOT_MELEE})
        if (const Item weapon = GetItemByEquipInfo(slot)) return weapon;
    return nullptr;
}

// Unique ids of what is in the current bag: first the weapons, then the parts of the costume, and 0 for empty
// slots.
std::array<std::int64_t, ItemManager::kBagItemCount> ItemManager::GetBagItemUIDs() const {
    std::array<std::int64_t, kBagItemCount> uids{};
    const BagInfo* bag = Bag(kCurrentBag);
    if (!bag) return uids;
    const auto firstWeapon = bag->items.begin();
    const auto firstCostume = bag->items.begin() + static_cast<int>(eEquipSlot::HELMET);
    const auto endOfWeapons = std::copy_n(firstWeapon, MaxWeaponSlot, uids.begin());
    std::copy(firstCostume, bag->items.end(), endOfWeapons);
    return uids;
}

std::array<int, ItemManager::kBagItemCount> ItemManager::GetBagItemIDs() const {
    std::array<int, kBagItemCount> ids{};
    std::ranges::transform(GetBagItemUIDs(), ids.begin(), [this](std::int64_t uid) {
        const Item item = GetItem(uid);
        return item ? item->itemID : -1;
    });
    return ids;
}

std::vector<int> ItemManager::GetAllEqupItemIDs() const {
    std::vector<int> ids;
    for (const auto& [idx, bag] : _bags)
        for (const std::int64_t uid : bag.items)
            if (const Item item = GetItem(uid)) ids.push_back(item->itemID);
    return ids;
}

int ItemManager::GetEquipBagIdx(std::int64_t uid) const {
    for (const auto& [idx, bag] : _bags)
        if (bag.GetEquipSlot(uid) != eEquipSlot::None) return idx;
    return kNoBag;
}

eEquipSlot ItemManager::GetEquipSlot(std::int64_t uid) const {
    const auto bag = _bags.find(GetEquipBagIdx(uid));
    return bag == _bags.end() ? eEquipSlot::None : bag->second.GetEquipSlot(uid);
}

eEquipSlot ItemManager::GetCurrentBagEquipSlot(std::int64_t uid) const {
    const BagInfo* bag = Bag(kCurrentBag);
    return bag ? bag->GetEquipSlot(uid) : eEquipSlot::None;
}

// ---- new items ----

// Asks the server which items are marked as new, and stores them. `onStored` doesn't run if the server
// refuses.
void ItemManager::RequestNewItemMarks(engine::Handler<> onStored) {
    const auto onAnswer = [this, onStored](const ANS_INVETORY_NEW_ITEM& answer) {
        const bool hasSucceeded = answer.ResultCode() == 0;
        if (!hasSucceeded) return;
        inventoryNewUIDList = answer.NewItemList;
        onStored();
    };
    constexpr const char* kAnswerName = "ANS_INVENTORY_NEW_ITEM";  // the struct's name has a typo
    Manager::Request<ANS_INVETORY_NEW_ITEM>(eHubType::lobby, kAnswerName, REQ_INVENTORY_NEW_ITEM(),
                                            {this, onAnswer}, Manager::kBlockInput);
}

// Removes the marks of all items that the player has seen, and tells the server which ones are still new.
void ItemManager::NotifyInventoryNewItems() {
    auto& newItems = Instance().inventoryNewUIDList;
    auto& seenItems = Instance().checkedInvenNewItems;
    std::erase_if(newItems,
                  [&](std::int64_t uid) { return uid == 0 || std::ranges::count(seenItems, uid) > 0; });
    seenItems.clear();
    UPDATE_INVENTORY_NEW_ITEM notification;
    notification.NewItemList = newItems;
    Manager::Notify(eHubType::lobby, notification);
}

int ItemManager::InvenNewItemUID_Count() { return static_cast<int>(Instance().inventoryNewUIDList.size()); }

bool ItemManager::Check_Inven_NewItem(std::int64_t uid) {
    return std::ranges::count(Instance().inventoryNewUIDList, uid) > 0;
}

bool ItemManager::Add_Inven_NewItem(std::int64_t uid) {
    if (Check_Inven_NewItem(uid)) return false;
    auto& newItems = Instance().inventoryNewUIDList;
    newItems.push_back(uid);
    std::ranges::sort(newItems);
    return true;
}

void ItemManager::Remove_Inven_NewItem(std::int64_t uid) { std::erase(Instance().inventoryNewUIDList, uid); }

void ItemManager::Add_Checked_NewItem(std::int64_t uid) {
    auto& seenItems = Instance().checkedInvenNewItems;
    if (std::ranges::count(seenItems, uid) == 0) seenItems.push_back(uid);
}
