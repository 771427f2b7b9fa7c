// Rules for what an explosion damages.
#pragma once

#include "client/data/tables/damage_rules.h"
#include "client/player/weapons/weapon_info.h"
#include "engine/physics/casts.h"

// Whether a ray from the explosion to its victim has hit solid cover. Bodies and fences give none.
inline bool BlocksBlast(const engine::Hit& hit) {
    if (!hit) return false;
    const std::string& material = hit.Object().tag;
    return material == "Metal" || material == "Stone" || material == "Wood";
}

// Whether the explosion does any damage at this distance. Damage falls with the distance, and less than one
// health point doesn't count.
inline bool DealsBlastDamage(const WEAPONINFO& weapon, float distance) {
    return QivData::DamageRules::ExplosionDamage(weapon.fAmmoDamage, weapon.fRange, distance) >= 1;
}
