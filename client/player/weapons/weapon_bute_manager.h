// The weapons' records by number.
#pragma once

#include <unordered_map>
#include <vector>

#include "client/player/weapons/weapon_info.h"

class WeaponButeManager {
public:
    static void Initialize();  // anew from the weapon table

    static const WEAPONINFO* GetWeaponInfo(int itemID);  // by the item; none if it is no weapon
    static void InitBuffs(int itemID);                   // what the item does beside being a weapon
    static const std::unordered_map<int, WEAPONINFO>& weaponInfoMap();  // by the weapon's own number

    // A missing item counts as having every attribute.
    static bool CheckGunAttribute(GunAttributeType type, int itemID, int bits);
    static int GetGunAttribute(GunAttributeType type, int itemID);
    static bool CheckKnifeAttribute(KnifeAttributeType type, int itemID, int bits);

    static float GetDamage(const WEAPONINFO& weapon, float distance, int hitNode);
    static float GetKnifeDamage(const WEAPONINFO& weapon, int attackType, int hitNode);
};
