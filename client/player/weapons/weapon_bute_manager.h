// All kinds of weapons, parsed from the weapon table.
#pragma once

#include <unordered_map>
#include <vector>

#include "client/player/weapons/weapon_info.h"

class WeaponButeManager {
public:
    static void Initialize();  // reads the weapon table, and forgets what was read before

    static const WEAPONINFO* GetWeaponInfo(int itemID);  // null if the item isn't a weapon
    // All weapons by weapon id. Items have ids of their own, so use GetWeaponInfo for an item id.
    static const std::unordered_map<int, WEAPONINFO>& weaponInfoMap();
    static void InitBuffs(int itemID);  // reads the buffs of this weapon item into its WEAPONINFO

    // Attributes are flags, see json_loader.h. The checks ask for any of those in `bits`. An item that isn't
    // a weapon counts as having all of them.
    static bool CheckGunAttribute(GunAttributeType type, int itemID, int bits);
    static int GetGunAttribute(GunAttributeType type, int itemID);
    static bool CheckKnifeAttribute(KnifeAttributeType type, int itemID, int bits);

    // `hitNode` is the part of the body that was hit, an eHitBoxType.
    static float GetDamage(const WEAPONINFO& weapon, float distance, int hitNode);
    static float GetKnifeDamage(const WEAPONINFO& weapon, int attackType, int hitNode);
};
