// Whom an explosion hurts.
#pragma once

#include "client/data/tables/harm.h"
#include "client/player/weapons/weapon_info.h"
#include "engine/physics/casts.h"

// Whether what a ray to somebody met keeps it off him: solid things do, bodies and fences don't.
inline bool BlocksBlast(const engine::Hit& hit) {
    if (!hit) return false;
    const std::string& tag = hit.Object().tag;
    return tag == "Metal" || tag == "Stone" || tag == "Wood";
}

// Whether any of its damage is left so far away.
inline bool DealsBlastDamage(const WEAPONINFO& weapon, float distance) {
    return QivData::Harm::BlastAt(weapon.fAmmoDamage, weapon.fRange, distance) >= 1;
}
