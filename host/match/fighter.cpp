#include "host/match/fighter.h"

#include <algorithm>

using QivServerCommon::GameProtocol::EquipWeaponInfo;

namespace host {

const EquipWeaponInfo* Fighter::WeaponIn(int wanted) const {
    const auto weapon = std::ranges::find(weapons, wanted, &EquipWeaponInfo::ES);
    return weapon == weapons.end() ? nullptr : &*weapon;
}

const EquipWeaponInfo* Fighter::Holds(int item) const {
    const auto weapon = std::ranges::find(weapons, item, &EquipWeaponInfo::WID);
    return weapon == weapons.end() ? nullptr : &*weapon;
}

}  // namespace host
