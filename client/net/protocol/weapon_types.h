// Numbers that tables and messages use for classes of weapons, equipment slots, parts of the body, and
// effects of items.
#pragma once

#include <cstdint>

enum eWeaponClass : int {
    WEAPON_CLASS_PISTOL,
    WEAPON_CLASS_SHOTGUN,
    WEAPON_CLASS_SUBMACHINEGUN,
    WEAPON_CLASS_RIFLE,
    WEAPON_CLASS_SNIPER,
    WEAPON_CLASS_MACHINEGUN,
    WEAPON_CLASS_THROWN,
    WEAPON_CLASS_STRIKE,
    WEAPON_CLASS_LAUNCHER,
    WEAPON_CLASS_NUM
};

// Where a player carries a weapon or a piece of armour.
enum class eEquipSlot : int {
    None = -1,
    WEAPONSLOT_MAIN_1,
    WEAPONSLOT_MAIN_2,
    WEAPONSLOT_PISTOL,
    WEAPONSLOT_MELEE,
    WEAPONSLOT_THROWN,
    WEAPONSLOT_MAX,
    MODEITEMSLOT1 = WEAPONSLOT_MAX,
    HELMET,
    ARMOR,
    BOOT,
    MAX
};

inline bool IsMainWeaponSlot(eEquipSlot slot) {
    return slot == eEquipSlot::WEAPONSLOT_MAIN_1 || slot == eEquipSlot::WEAPONSLOT_MAIN_2;
}
inline bool IsGunSlot(eEquipSlot slot) {
    return IsMainWeaponSlot(slot) || slot == eEquipSlot::WEAPONSLOT_PISTOL;
}

// A player has two slots for main weapons. Returns the one that isn't `slot`.
inline eEquipSlot OtherMainWeaponSlot(eEquipSlot slot) {
    return slot == eEquipSlot::WEAPONSLOT_MAIN_1 ? eEquipSlot::WEAPONSLOT_MAIN_2
                                                 : eEquipSlot::WEAPONSLOT_MAIN_1;
}

enum GRENADE_TYPE_e : int {
    GRENADE_TYPE_EXPLOSION,
    GRENADE_TYPE_SMOKE,
    GRENADE_TYPE_FLASH_BANG,
    GRENADE_TYPE_NUM
};

// The part of a player's body that was hit.
enum class eHitBoxType : std::int16_t { Head, Body, UpperArm, ForeArm, Thigh, Calf, Foot, Max };

// What an item does for the player who uses or wears it.
enum class ItemFuncType : int {
    None,
    HealPlayer_Absolute,
    RevivalPlayer,
    ReduceDamageByShiled,
    AdditionalAmmo_Absolute,
    AdditionalMaxAmmo_Absolute,
    AddReloadSpeed_Percent,
    AddFirerate_Percent,
    AdditionalExp_Percent,
    AdditionalGold_Percent,
    AdditionalExpGlobal_Percent,
    AdditionalGoldGlobal_Percent,
    FallDamageReduce_Percent,
    AllAmmoRefill,
    Max
};
