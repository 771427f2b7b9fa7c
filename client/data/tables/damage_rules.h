// How much damage attacks do, after armour and distance. The same rules hold for matches, raids and training.
// How strong each weapon is stands in the weapon table.
#pragma once

#include <array>

#include "client/net/protocol/weapon_types.h"

namespace QivData::CostumeTable {
struct Info;
}

namespace QivData::DamageRules {

enum class AttackKind { Bullet, Melee, Explosion };

// `weaponClass` is an eWeaponClass. For the bomb, it is WEAPON_CLASS_NUM, which counts as an explosion, too.
constexpr AttackKind AttackKindOf(int weaponClass) {
    if (weaponClass == WEAPON_CLASS_STRIKE) return AttackKind::Melee;
    return weaponClass < WEAPON_CLASS_THROWN ? AttackKind::Bullet : AttackKind::Explosion;
}

// The fraction of the damage that an attack does to the attacker and his team.
constexpr double FriendlyFireFactor(AttackKind kind) { return kind == AttackKind::Explosion ? 0.2 : 0; }

// The damage points of an explosion at a distance from its centre. They fall evenly from `damage` at the
// centre to 0 at `radius`.
double ExplosionDamage(double damage, double radius, double distance);

// Heights of a player's head and chest above his feet. An explosion damages him if one of the two isn't
// behind cover. The heights are fixed, because players out of sight aren't animated.
constexpr std::array<float, 2> HeadAndChestHeights(bool isCrouching) {
    return isCrouching ? std::array{2.8f, 2.1f} : std::array{3.5f, 2.8f};
}

// The slot of the armour that protects a part of the body, which is an eHitBoxType.
eEquipSlot ArmourSlotFor(int hitBox);
// The fraction of the damage that a costume absorbs. 0 if it is no armour.
double AbsorbedFraction(const CostumeTable::Info& costume);

struct DamageResult {
    double damage = 0;  // health points that the player loses
    int armour = 0;     // armour points that the player has left
};

// Splits the damage of an attack between a player's armour and his health. Armour protects from bullets and
// knives until its points are used up, but not from explosions. `costume` is what the player wears on the
// part of the body that was hit, or null.
DamageResult ApplyArmour(const CostumeTable::Info* costume, int armour, AttackKind kind, double damage);

// Points of a player. Planting or defusing the bomb counts as a kill.
constexpr int Score(int kills, int assists) { return 300 * kills + 100 * assists; }

}  // namespace QivData::DamageRules
