/*
 * Keeps an item's expiry time and finds its table rows by itemID. Set() and IsExpired() share
 * remainTime and the world's real-time clock, so IsExpired() is only meaningful after Set() with
 * `applyRealTime`.
 */
#include "client/items/model/item_base.h"

#include <algorithm>
#include <limits>

#include "client/player/weapons/weapon_bute_manager.h"
#include "engine/scene/world.h"

using QivData::GameData;

// Sets everything about an item that can change. With `applyRealTime`, remainTime becomes the time on the
// real-time clock at which the item expires. Without it, remainTime stays a number of seconds.
void ItemBase::Set(int count, int remainingSeconds, bool isInUse, int lifetimeHours, bool applyRealTime) {
    ItemCount = count;
    isActive = isInUse;
    expiredHour = static_cast<std::int16_t>(lifetimeHours);
    remainTime = remainingSeconds;
    const bool isPermanent = remainingSeconds == kForever;
    // Adding the clock to kForever (-1) would give a time one second ago, and the permanent item
    // would count as expired.
    if (isPermanent || !applyRealTime) return;
    const auto now = static_cast<std::int64_t>(engine::World::current->clock.realTime);
    const std::int64_t expiryTime = remainingSeconds + now;
    // The sum is made in 64 bits and capped: 2,000,000,000 seconds at clock time 1,000,000,000 is
    // stored as 2,147,483,647 instead of overflowing.
    remainTime = static_cast<int>(std::min<std::int64_t>(expiryTime, std::numeric_limits<int>::max()));
}

bool ItemBase::IsExpired() const {
    // An item that expires at 500 is still valid at 500 and expired at 501.
    return isActive && remainTime != kForever &&
           remainTime < static_cast<int>(engine::World::current->clock.realTime);
}

const QivData::ItemInfoTable::Info* ItemBase::data() const { return GameData::FindItem(itemID); }

const WEAPONINFO* WeaponItem::linkData() const { return WeaponButeManager::GetWeaponInfo(itemID); }
eWeaponClass WeaponItem::weaponClass() const {
    return linkData() ? linkData()->nWeaponClass : WEAPON_CLASS_NUM;
}
eEquipSlot WeaponItem::equipSlot() const { return linkData() ? linkData()->equipSlot : eEquipSlot::None; }

const QivData::CharacterInfoTable::Info* CharacterItem::linkData() const {
    return GameData::FindCharacter(itemID);
}

const QivData::CostumeTable::Info* CostumeItem::linkData() const { return GameData::FindCostume(itemID); }
eEquipSlot CostumeItem::equipSlot() const {
    // The cast requires the table's numbers to match eEquipSlot.
    return linkData() ? static_cast<eEquipSlot>(linkData()->EquipSlot) : eEquipSlot::None;
}
