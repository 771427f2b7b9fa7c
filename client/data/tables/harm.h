// What an attack takes from whom it hits: the rules of matches, raids and training alike. How strong a weapon
// is stands in its row.
#pragma once

#include <array>

#include "client/net/protocol/weapon_types.h"

namespace QivData::CostumeTable {
struct Info;
}

namespace QivData::Harm {

enum class Kind { Bullet, Blade, Blast };

constexpr Kind KindOf(int weaponClass) {
    return weaponClass == WEAPON_CLASS_STRIKE  ? Kind::Blade
           : weaponClass < WEAPON_CLASS_THROWN ? Kind::Bullet
                                               : Kind::Blast;  // the bomb's, too
}

// What is left of it for oneself and one's mates.
constexpr double ShareOfMates(Kind kind) { return kind == Kind::Blast ? 0.2 : 0; }

// A blast fades up to where it ends.
double BlastAt(double damage, double reach, double distance);
// How high above his feet it has to reach him: at one of these. Figures that nobody sees hold no pose to ask.
constexpr std::array<float, 2> HeadAndChest(bool ducks) {
    return ducks ? std::array{2.8f, 2.1f} : std::array{3.5f, 2.8f};
}

// A helmet guards the head, a vest the body and arms, boots the legs.
eEquipSlot GuardOf(int part);
double ShareOf(const CostumeTable::Info& guard);  // that it takes: 0 to 1

struct Wound {
    double damage = 0;  // that got through
    int armour = 0;     // that he has left
};

// `guard` is what he wears there, if anything. It holds bullets back until his armour is worn out, and no
// blast. Blades ruin it.
Wound Through(const CostumeTable::Info* guard, int armour, Kind kind, double damage);

constexpr int Score(int feats, int assists) { return 300 * feats + 100 * assists; }

}  // namespace QivData::Harm
