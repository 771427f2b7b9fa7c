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
    std::int64_t lastMade = 0;                           // the client's own unique ids run downwards

    static State& Instance() { return engine::ProcessState::Of<State>(); }
};

namespace {

template <class T>
Owned<ItemBase> Make() {
    return Owned<ItemBase>(new T);
}

// None for what can't be owned.
Owned<ItemBase> MakeOfKind(Kind kind, int fixedIndex) {
    switch (kind) {
        case Kind::weapon:
            return Make<WeaponItem>();
        case Kind::costumeItem:
            return Make<CostumeItem>();
        case Kind::character:
            return Make<CharacterItem>();
        case Kind::RandomBox:
            return Make<RandomBoxItem>();
        case Kind::Package:
            return Make<PackageItem>();
        case Kind::fixedItem:
            return fixedIndex >= 0 && fixedIndex <= static_cast<int>(eFixedItem::Point2) ? Make<GoodsItem>()
                                                                                         : Make<FixedItem>();
        case Kind::Item_Piece:
            return Make<ItemPiece>();
        default:
            return nullptr;
    }
}

Owned<ItemBase> MakeRecord(std::int64_t uid, int id) {
    const Kind kind = id == 0 ? Kind::none : QivData::Table::GetCode(id);
    auto item = MakeOfKind(kind, ItemManager::GetFixedItemIndexByItemID(id));
    if (!item) return nullptr;
    item->UID = uid;
    item->itemID = id;
    item->kind = kind;
    return item;
}

bool IsCounter(int idx) { return idx >= 0 && idx < static_cast<int>(eFixedItem::Max); }

}  // namespace

// ---- whose ----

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
    const auto idx = static_cast<std::size_t>(type);
    return type != eFixedItem::None && idx < ids.size() ? ids[idx] : 0;
}

int ItemManager::GetFixedItemIndexByItemID(int itemID) {
    const auto& ids = fixedItemIds();
    const auto found = std::ranges::find(ids, itemID);
    const int idx = static_cast<int>(found - ids.begin());
    return found != ids.end() && IsCounter(idx) ? idx : -1;
}

std::string ItemManager::FormatItemCount(int itemID, int count) {
    constexpr int kOfMoney = 110856;
    const auto* item = QivData::GameData::ItemOf(itemID);
    if (!item) return "";
    const std::string name = UILabelEx::GetString(item->NameStringID);
    const int counter = GetFixedItemIndexByItemID(itemID);
    const bool isMoney = counter >= 0 && counter <= static_cast<int>(eFixedItem::Point2);
    if (!isMoney && count <= 1) return name;
    return engine::Format(isMoney ? UILabelEx::GetString(kOfMoney) : "{1} x{0:N0}", count, name);
}

// ---- items ----

ItemManager::Item ItemManager::CreateItem(std::int64_t uid, int id, int remainTime, bool isActive,
                                          int expireHour, int count, bool applyRealTime,
                                          ItemManager* manager) {
    if (id == 0 || !manager) return nullptr;
    const int counter = GetFixedItemIndexByItemID(id);
    if (uid == 0 && counter >= 0) uid = manager->fixedItemUID[counter];
    Item item = uid ? manager->GetItem(uid) : nullptr;
    if (!item) {
        auto made = MakeRecord(uid ? uid : --State::Instance().lastMade, id);
        if (!made) return nullptr;
        item = made.get();
        if (counter >= 0) manager->fixedItemUID[counter] = made->UID;
        manager->_items.push_back(std::move(made));
    }
    item->Set(count, remainTime, isActive, expireHour, applyRealTime);
    return item;
}

ItemManager::Item ItemManager::CreateItem(const InventoryItem& item) {
    return CreateItem(item.UID, item.ID, item.RemainTime, item.IA, item.EH, item.C, true, &Instance());
}

// Pieces come with how many there are now: none once they have become what they are pieces of.
void ItemManager::ApplyReceivedItem(const InventoryItem& item) {
    const auto known = CreateItem(item);
    if (known && known->kind == Kind::Item_Piece && known->ItemCount == 0) {
        Instance().Remove(item.UID);
        Remove_Inven_NewItem(item.UID);
    } else if (known) {
        Add_Inven_NewItem(item.UID);
    }
}

Owned<ItemBase> ItemManager::CreatePreviewItem(int id, int remainTime, bool isActive, int expireHour,
                                               int count) {
    auto item = MakeRecord(--State::Instance().lastMade, id);
    if (item) item->Set(count, remainTime, isActive, expireHour, false);
    return item;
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
    auto all = All();
    std::erase_if(all, [&](const Item& item) { return item->itemID != itemID; });
    return all;
}

int ItemManager::AddItemCount(std::int64_t uid, int count, bool zeroIsRemove) {
    const Item item = GetItem(uid);
    if (!item) return -1;
    const int now = item->ItemCount += count;
    if (now == 0 && zeroIsRemove) Remove(uid);
    return now;
}

int ItemManager::currentCharactorID() const {
    const Item character = GetItem(currentCharacterUID);
    return character ? character->itemID : -1;
}

void ItemManager::Remove(std::int64_t uid) {
    std::erase_if(_items, [&](const auto& item) { return item->UID == uid; });
}

void ItemManager::RequestExpiredItemRemoval(engine::Handler<> done) {
    ItemManager* const mine = &Instance();
    const auto answered = [mine, done](const ANS_DELETE_EXPIRE_ITEM& answer) {
        mine->RemoveExpiredItem(answer.ItemUID, answer.defaultCharcterUID, answer.BPL);
        done();
    };
    Manager::Request<ANS_DELETE_EXPIRE_ITEM>(eHubType::lobby, REQ_DELETE_EXPIRE_ITEM(), {mine, answered},
                                             true);
}

void ItemManager::RemoveExpiredItem(const std::vector<std::int64_t>& ItemUID, std::int64_t defaultCharcterUID,
                                    const std::vector<BagPackItem>& BPL) {
    for (const std::int64_t uid : ItemUID) {
        UnEquipWeapon(uid, false);
        Remove(uid);
    }
    if (defaultCharcterUID != 0) {
        currentCharacterUID = defaultCharcterUID;  // at once: the one before is gone
        Inventory::request_ChangeCharacter(defaultCharcterUID, {});
    }
    for (const BagPackItem& bag : BPL) InitBag(bag.Idx, bag.UID);
}

void ItemManager::DownLoadTextures() const {
    for (const auto& weapon : All<WeaponItem>())
        if (weapon->linkData() && weapon->linkData()->_isUseWeapon)
            Define::TextureMgr().DownloadBundle(weapon->IconBundle(), weapon->lobbyIcon(), {});
}

// ---- counters ----

ItemManager::Item ItemManager::GetFixedItemBaseByIdx(int _idx) const {
    return IsCounter(_idx) ? GetItem(fixedItemUID[_idx]) : nullptr;
}

int ItemManager::GetFixedItemIndexByUID(std::int64_t _uid) const {
    const auto found = std::ranges::find(fixedItemUID, _uid);
    return found == fixedItemUID.end() ? -1 : static_cast<int>(found - fixedItemUID.begin());
}

int ItemManager::GetFixedItemCountByIdx(int idx) const {
    if (!IsCounter(idx)) return -1;
    const Item item = GetFixedItemBaseByIdx(idx);
    return item ? item->ItemCount : 0;
}

void ItemManager::SetFixedItemCountByIdx(int idx, int count) {
    if (!IsCounter(idx)) return;
    if (fixedItemUID[idx] == 0)
        CreateItem(0, GetFixedItemID(static_cast<eFixedItem>(idx)), -1, true, -1, count, true, this);
    else if (const Item item = GetFixedItemBaseByIdx(idx))
        item->ItemCount = count;
}

void ItemManager::SetFixedItemByArray(const std::vector<int>& counts) {
    if (!counts.empty()) MyInfo::Instance().SetExp(counts[0]);
    for (std::size_t i = 1; i < counts.size(); ++i) SetFixedItemCountByIdx(static_cast<int>(i), counts[i]);
}

// ---- bags ----

const BagInfo* ItemManager::Bag(int idx) const {
    const auto found = _bags.find(idx == -1 ? currentBagIndex : idx);
    return found == _bags.end() ? nullptr : &found->second;
}

void ItemManager::InitBag(int idx, const std::vector<std::int64_t>& uids) {
    if (idx < 0) return;
    _bags[idx] = {};
    for (std::size_t slot = 0; slot < uids.size(); ++slot) {
        const Item item = GetItem(uids[slot]);
        if (item && (item->kind == Kind::weapon || item->kind == Kind::costumeItem))
            SetEquipWeapon(item->UID, static_cast<eEquipSlot>(slot), idx);
    }
}

namespace {

void Record(ItemManager::EventLog* log, const ItemManager& manager, int bag, eEquipSlot slot,
            std::int64_t uid, bool equipped) {
    if (!log) return;
    BagPackEvent event;
    event.bagpackIndex = bag;
    event.slotIndex = static_cast<int>(slot);
    event.uid = uid;
    event.equip = equipped;
    if (const auto item = manager.GetItem(uid)) event.itemID = item->itemID;
    log->push_back(event);
}

}  // namespace

void ItemManager::SetEquipWeapon(std::int64_t uid, eEquipSlot slot, int bagIdx, EventLog* eventLog) {
    using enum eEquipSlot;
    if (bagIdx == -1) bagIdx = currentBagIndex;
    BagInfo* bag = Bag(bagIdx);
    if (!bag || uid == 0 || !BagInfo::IsValidSlot(slot)) return;
    if (slot == WEAPONSLOT_MAIN_1 && bag->GetSlotItemUID(slot) != 0) {
        if (bag->GetSlotItemUID(slot) == uid) return;
        if (bag->GetSlotItemUID(WEAPONSLOT_MAIN_2) == 0) slot = WEAPONSLOT_MAIN_2;
    }
    FillEmptySlot(RemoveFromBag(uid, eventLog), uid, eventLog);
    RemoveFromBag(bag->GetSlotItemUID(slot), eventLog);
    bag->Equip(slot, uid);
    Record(eventLog, *this, bagIdx, slot, uid, true);
}

void ItemManager::UnEquipWeapon(std::int64_t uid, bool autoEquip, EventLog* eventLog) {
    const BagPosition left = RemoveFromBag(uid, eventLog);
    if (autoEquip) FillEmptySlot(left, 0, eventLog);
}

ItemManager::BagPosition ItemManager::RemoveFromBag(std::int64_t uid, EventLog* eventLog) {
    const BagPosition place{GetEquipBagIdx(uid), GetEquipSlot(uid)};
    if (place.bag == -1) return place;
    _bags[place.bag].UnEquip(uid);
    Record(eventLog, *this, place.bag, place.slot, uid, false);
    return place;
}

void ItemManager::FillEmptySlot(const BagPosition& place, std::int64_t except, EventLog* eventLog) {
    using enum eEquipSlot;
    if (place.slot == WEAPONSLOT_MELEE) {
        for (const Item& knife : GetAllItemByID(kDefaultKnifeID))
            if (knife->UID != except && GetEquipBagIdx(knife->UID) == -1)
                return SetEquipWeapon(knife->UID, WEAPONSLOT_MELEE, place.bag, eventLog);
    } else if (place.slot == WEAPONSLOT_MAIN_1) {
        SetEquipWeapon(_bags[place.bag].GetSlotItemUID(WEAPONSLOT_MAIN_2), WEAPONSLOT_MAIN_1, place.bag,
                       eventLog);
    }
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

std::array<std::int64_t, 8> ItemManager::GetBagItemUIDs() const {
    std::array<std::int64_t, 8> uids{};
    const BagInfo* bag = Bag(-1);
    if (!bag) return uids;
    const auto costumes = bag->items.begin() + static_cast<int>(eEquipSlot::HELMET);
    std::copy(costumes, bag->items.end(), std::copy_n(bag->items.begin(), MaxWeaponSlot, uids.begin()));
    return uids;
}

std::array<int, 8> ItemManager::GetBagItemIDs() const {
    std::array<int, 8> ids{};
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
    return -1;
}

eEquipSlot ItemManager::GetEquipSlot(std::int64_t uid) const {
    const auto bag = _bags.find(GetEquipBagIdx(uid));
    return bag == _bags.end() ? eEquipSlot::None : bag->second.GetEquipSlot(uid);
}

eEquipSlot ItemManager::GetCurrentBagEquipSlot(std::int64_t uid) const {
    const BagInfo* bag = Bag(-1);
    return bag ? bag->GetEquipSlot(uid) : eEquipSlot::None;
}

// ---- new items ----

void ItemManager::RequestInventoryNewItems(engine::Handler<> callback) {
    ItemManager* const mine = &Instance();
    const auto answered = [mine, callback](const ANS_INVETORY_NEW_ITEM& answer) {
        if (answer.RS != 0) return;
        mine->inventoryNewUIDList = answer.NewItemList;
        callback();
    };
    Manager::Request<ANS_INVETORY_NEW_ITEM>(eHubType::lobby, "ANS_INVENTORY_NEW_ITEM",
                                            REQ_INVENTORY_NEW_ITEM(), {mine, answered}, true);
}

void ItemManager::NotifyInventoryNewItems() {
    ItemManager& mine = Instance();
    auto& marked = mine.inventoryNewUIDList;
    const auto seen = std::exchange(mine.checkedInvenNewItems, {});
    std::erase_if(marked, [&](std::int64_t uid) { return uid == 0 || std::ranges::count(seen, uid) > 0; });
    UPDATE_INVENTORY_NEW_ITEM notification;
    notification.NewItemList = marked;
    Manager::Notify(eHubType::lobby, notification);
}

int ItemManager::InvenNewItemUID_Count() { return static_cast<int>(Instance().inventoryNewUIDList.size()); }

bool ItemManager::Check_Inven_NewItem(std::int64_t uid) {
    return std::ranges::count(Instance().inventoryNewUIDList, uid) > 0;
}

bool ItemManager::Add_Inven_NewItem(std::int64_t uid) {
    if (Check_Inven_NewItem(uid)) return false;
    auto& marked = Instance().inventoryNewUIDList;
    marked.push_back(uid);
    std::ranges::sort(marked);
    return true;
}

void ItemManager::Remove_Inven_NewItem(std::int64_t uid) { std::erase(Instance().inventoryNewUIDList, uid); }

void ItemManager::Add_Checked_NewItem(std::int64_t uid) {
    auto& seen = Instance().checkedInvenNewItems;
    if (std::ranges::count(seen, uid) == 0) seen.push_back(uid);
}
