// What items do: the buffs of worn items and weapons, and the supplies that a player uses in a match.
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

    // The buffs that a character or a weapon always has.
    struct Passive {
        explicit Passive(int itemID) { InitValue(itemID); }
        void InitValue(int itemID);

        std::array<int, static_cast<int>(ItemFuncType::Max)> buffValue{};  // by ItemFuncType
    };

    // Character index of the player that the next revival item is used on. -1: the local player.
    static int& revivalTarget();

    // A value of the weapon with all buffs added: magazine size, all rounds at the start of a match, reload
    // speed as a factor, or milliseconds between two shots. -1 for any other type.
    static float GetBuffedWeaponValue(ItemFuncType type, const WEAPONINFO& weapon,
                                      std::initializer_list<const Passive*> buffs);

    // Whether the local player can do this action now. `value` is the id of the item that the action uses up.
    static bool IsPossible(WeaponActionType type, int value);
    static bool DoWeaponAction(WeaponActionType type, int value, const std::function<void()>& done);
    static bool Func_Heal_Absolute(std::int64_t uid);
    static bool Func_RevivalPlayer(std::int64_t uid);
};
