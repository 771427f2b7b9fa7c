#include "host/match/fighter.h"

#include <algorithm>

namespace host {

const EquipWeaponInfo* Fighter::WeaponIn(int wanted) const {
    const auto weapon = std::ranges::find(weapons, wanted, &EquipWeaponInfo::ES);
    return weapon == weapons.end() ? nullptr : &*weapon;
}

const EquipWeaponInfo* Fighter::Holds(int item) const {
    const auto weapon = std::ranges::find(weapons, item, &EquipWeaponInfo::WID);
    return weapon == weapons.end() ? nullptr : &*weapon;
}

void Fighter::Take(const EquipWeaponInfo& weapon) {
    std::erase_if(weapons, [&](const EquipWeaponInfo& old) { return old.ES == weapon.ES; });
    weapons.insert(std::ranges::upper_bound(weapons, weapon.ES, {}, &EquipWeaponInfo::ES), weapon);
}

}  // namespace host
