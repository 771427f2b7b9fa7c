#include "client/items/model/item_base.h"

#include <algorithm>
#include <limits>

#include "client/player/weapons/weapon_bute_manager.h"
#include "engine/scene/world.h"

using QivData::GameData;

void ItemBase::Set(int count, int remainTime, bool isActive, int expireHour, bool applyRealTime) {
    ItemCount = count;
    this->isActive = isActive;
    expiredHour = static_cast<std::int16_t>(expireHour);
    this->remainTime = remainTime;
    if (remainTime == -1 || !applyRealTime) return;
    const auto end = remainTime + static_cast<std::int64_t>(engine::World::current->clock.realTime);
    this->remainTime = static_cast<int>(std::min<std::int64_t>(end, std::numeric_limits<int>::max()));
}

bool ItemBase::IsExpired() const {
    return isActive && remainTime != -1 &&
           remainTime < static_cast<int>(engine::World::current->clock.realTime);
}

const QivData::ItemInfoTable::Info* ItemBase::data() const { return GameData::ItemOf(itemID); }

const WEAPONINFO* WeaponItem::linkData() const { return WeaponButeManager::GetWeaponInfo(itemID); }
eWeaponClass WeaponItem::weaponClass() const {
    return linkData() ? linkData()->nWeaponClass : WEAPON_CLASS_NUM;
}
eEquipSlot WeaponItem::equipSlot() const { return linkData() ? linkData()->equipSlot : eEquipSlot::None; }

const QivData::CharacterInfoTable::Info* CharacterItem::linkData() const {
    return GameData::CharacterOf(itemID);
}

const QivData::CostumeTable::Info* CostumeItem::linkData() const { return GameData::CostumeOf(itemID); }
eEquipSlot CostumeItem::equipSlot() const {
    return linkData() ? static_cast<eEquipSlot>(linkData()->EquipSlot) : eEquipSlot::None;
}
