#include "client/data/tables/damage_rules.h"

#include <algorithm>

#include "client/data/tables/match_tables.h"

namespace QivData::DamageRules {

double ExplosionDamage(double damage, double radius, double distance) {
    return radius > 0 ? damage * std::max(1 - distance / radius, 0.0) : 0;
}

// The helmet protects the head, the vest the body and arms, and the boots protect the legs.
eEquipSlot ArmourSlotFor(int hitBox) {
    const auto type = static_cast<eHitBoxType>(hitBox);
    if (type == eHitBoxType::Head) return eEquipSlot::HELMET;
    return type <= eHitBoxType::ForeArm ? eEquipSlot::ARMOR : eEquipSlot::BOOT;
}

double AbsorbedFraction(const CostumeTable::Info& costume) {
    const bool isArmour = ItemFuncType{costume.FuncType} == ItemFuncType::ReduceDamageByShiled;
    return isArmour ? std::clamp(costume.FuncValue, 0, 100) / 100.0 : 0;
}

// Splits the damage of an attack between a player's armour and his health. Bullets wear the armour down by
// the damage that it absorbs, knives by the damage that it lets through.
DamageResult ApplyArmour(const CostumeTable::Info* costume, int armour, AttackKind kind, double damage) {
    if (kind == AttackKind::Explosion) return {damage, armour};
    constexpr double kArmourPointsPerDamage = 2;
    const bool isProtected = costume && armour > 0;
    const double absorbed = isProtected ? damage * AbsorbedFraction(*costume) : 0;
    const double remaining = damage - absorbed;
    const double wear = kind == AttackKind::Melee ? remaining : absorbed;
    return {remaining, std::max(armour - static_cast<int>(wear * kArmourPointsPerDamage), 0)};
}

}  // namespace QivData::DamageRules
