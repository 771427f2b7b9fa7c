// What items do when they are used or worn.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <initializer_list>

#include "client/net/protocol/weapon_types.h"

struct WEAPONINFO;

class ActionManager {
public:
    enum class WeaponActionType : int { None, UseItem };

    // The buffs of one character or weapon.
    struct Passive {
        explicit Passive(int itemID) { InitValue(itemID); }
        void InitValue(int itemID);

        std::array<int, static_cast<int>(ItemFuncType::Max)> buffValue{};
    };

    static int& revivalTarget();  // the character index that revival requests name

    static float GetBuffedWeaponValue(ItemFuncType type, const WEAPONINFO& weapon,
                                      std::initializer_list<const Passive*> passives);
    static bool IsPossible(WeaponActionType type, int value);
    static bool DoWeaponAction(WeaponActionType type, int value, const std::function<void()>& done);
    static bool Func_Heal_Absolute(std::int64_t uid);
    static bool Func_RevivalPlayer(std::int64_t uid);
};
