// What an attack takes from whom it hits: the rules of matches, raids and training alike. How strong a weapon
// is stands in its row.
#pragma once

#include <array>

#include "client/net/protocol/weapon_types.h"

namespace QivData::CostumeTable {
struct Info;
}

namespace QivData::DamageRules {

enum class AttackKind { Bullet, Melee, Explosion };

constexpr AttackKind AttackKindOf(int weaponClass) {
    return weaponClass == WEAPON_CLASS_STRIKE  ? AttackKind::Melee
           : weaponClass < WEAPON_CLASS_THROWN ? AttackKind::Bullet
                                               : AttackKind::Explosion;  // the bomb's, too
}

// What is left of it for oneself and one's mates.
constexpr double FriendlyFireFactor(AttackKind kind) { return kind == AttackKind::Explosion ? 0.2 : 0; }

// A blast fades up to where it ends.
double ExplosionDamage(double damage, double reach, double distance);
// How high above his feet it has to reach him: at one of these. Figures that nobody sees hold no pose to ask.
constexpr std::array<float, 2> HeadAndChestHeights(bool ducks) {
    return ducks ? std::array{2.8f, 2.1f} : std::array{3.5f, 2.8f};
}

// A helmet guards the head, a vest the body and arms, boots the legs.
eEquipSlot ArmourSlotFor(int part);
double AbsorbedFraction(const CostumeTable::Info& guard);  // that it takes: 0 to 1

struct DamageResult {
    double damage = 0;  // that got through
    int armour = 0;     // that he has left
};

// `guard` is what he wears there, if anything. It holds bullets back until his armour is worn out, and no
// blast. Blades ruin it.
DamageResult ApplyArmour(const CostumeTable::Info* guard, int armour, AttackKind kind, double damage);

constexpr int Score(int feats, int assists) { return 300 * feats + 100 * assists; }

}  // namespace QivData::DamageRules
