#include "client/data/tables/damage_rules.h"

#include <algorithm>

#include "client/data/tables/match_tables.h"

namespace QivData::DamageRules {

double ExplosionDamage(double damage, double reach, double distance) {
    return reach > 0 ? damage * std::max(1 - distance / reach, 0.0) : 0;
}

eEquipSlot ArmourSlotFor(int part) {
    const auto node = static_cast<eHitBoxType>(part);
    return node == eHitBoxType::Head      ? eEquipSlot::HELMET
           : node <= eHitBoxType::ForeArm ? eEquipSlot::ARMOR
                                          : eEquipSlot::BOOT;
}

double AbsorbedFraction(const CostumeTable::Info& guard) {
    const bool shields = ItemFuncType{guard.FuncType} == ItemFuncType::ReduceDamageByShiled;
    return shields ? std::clamp(guard.FuncValue, 0, 100) / 100.0 : 0;
}

DamageResult ApplyArmour(const CostumeTable::Info* guard, int armour, AttackKind kind, double damage) {
    constexpr double kWear = 2;  // points for each of damage
    if (kind == AttackKind::Explosion) return {damage, armour};
    const double taken = guard && armour > 0 ? damage * AbsorbedFraction(*guard) : 0;
    const double wears = kind == AttackKind::Melee ? damage - taken : taken;
    return {damage - taken, std::max(armour - static_cast<int>(wears * kWear), 0)};
}

}  // namespace QivData::DamageRules
