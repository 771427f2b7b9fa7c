#include "client/data/tables/harm.h"

#include <algorithm>

#include "client/data/tables/match_tables.h"

namespace QivData::Harm {

double BlastAt(double damage, double reach, double distance) {
    return reach > 0 ? damage * std::max(1 - distance / reach, 0.0) : 0;
}

eEquipSlot GuardOf(int part) {
    const auto node = static_cast<eHitBoxType>(part);
    return node == eHitBoxType::Head      ? eEquipSlot::HELMET
           : node <= eHitBoxType::ForeArm ? eEquipSlot::ARMOR
                                          : eEquipSlot::BOOT;
}

double ShareOf(const CostumeTable::Info& guard) {
    const bool shields = ItemFuncType{guard.FuncType} == ItemFuncType::ReduceDamageByShiled;
    return shields ? std::clamp(guard.FuncValue, 0, 100) / 100.0 : 0;
}

Wound Through(const CostumeTable::Info* guard, int armour, Kind kind, double damage) {
    constexpr double kWear = 2;  // points for each of damage
    if (kind == Kind::Blast) return {damage, armour};
    const double taken = guard && armour > 0 ? damage * ShareOf(*guard) : 0;
    const double wears = kind == Kind::Blade ? damage - taken : taken;
    return {damage - taken, std::max(armour - static_cast<int>(wears * kWear), 0)};
}

}  // namespace QivData::Harm
