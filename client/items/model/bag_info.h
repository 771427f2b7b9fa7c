// A bag, of which the player has four: a set of weapons and costume parts that can be taken into a match.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

#include "client/net/protocol/weapon_types.h"

struct BagInfo {
    static constexpr int kSlotCount = static_cast<int>(eEquipSlot::MAX);

    std::array<std::int64_t, kSlotCount> items{};  // the items' unique ids by eEquipSlot, 0 for an empty slot

    static bool IsValidSlot(eEquipSlot slot) { return slot > eEquipSlot::None && slot < eEquipSlot::MAX; }

    std::int64_t GetSlotItemUID(eEquipSlot slot) const {
        return IsValidSlot(slot) ? items[static_cast<std::size_t>(slot)] : 0;
    }
    eEquipSlot GetEquipSlot(std::int64_t uid) const {  // None if the item isn't in this bag
        if (uid == 0) return eEquipSlot::None;
        const auto found = std::ranges::find(items, uid);
        return found == items.end() ? eEquipSlot::None : static_cast<eEquipSlot>(found - items.begin());
    }
    void Equip(eEquipSlot slot, std::int64_t uid) {
        if (IsValidSlot(slot)) items[static_cast<std::size_t>(slot)] = uid;
    }
    void UnEquip(std::int64_t uid) { Equip(GetEquipSlot(uid), 0); }
};
