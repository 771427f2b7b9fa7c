// A player's weapon slots: what they hold now, and what the server put in them for the start of each round.
#pragma once

#include <map>
#include <vector>

#include "client/player/weapons/player_weapon.h"

namespace QivServerCommon::BaseProtocol {
struct EquipWeaponInfo;
}

class GameWeaponSlotMgr : public engine::Object {
public:
    using Weapon = engine::Ref<PlayerWeapon>;

    void InitByServerData(const std::vector<QivServerCommon::BaseProtocol::EquipWeaponInfo>& list);
    void RestoreToOriginal();
    void Clear();

    Weapon GetPlayerWeapon(eEquipSlot slot) const;  // null for an empty slot
    Weapon GetCurPlayerWeapon() const { return GetPlayerWeapon(curSlot); }
    // Rounds in reserve that the slot's weapon had at the start of the round. 0 if the slot held another
    // weapon then.
    int InitialReserveAmmo(eEquipSlot slot) const;
    eEquipSlot GetFirstEquipSlot() const;
    eEquipSlot GetFirstEquipSlot_Bullet() const;       // the first gun with ammunition, otherwise the knife
    std::vector<eEquipSlot> GetEmptySlotList() const;  // empty, or with a disabled weapon
    bool IsEnableTargetSlot(eEquipSlot slot) const;    // whether the player can change to this slot

    void SelectSlot(eEquipSlot slot);
    // Enables or disables the weapon of a slot, and returns that weapon. A disabled one can't be selected,
    // like a grenade that was thrown. None stands for the current slot.
    Weapon SetEnable(bool value, eEquipSlot slot = eEquipSlot::None);
    Weapon Replace(eEquipSlot slot, int weaponItemID, int reserveAmmo, int roundsInMagazine,
                   int magazineSize);
    void Remove(eEquipSlot slot);

    eEquipSlot curSlot = eEquipSlot::None, prevSlot = eEquipSlot::None;
    // Counts every weapon change, also those that wait until the player's hands are free. Who remembers the
    // number can tell later whether the player has chosen another weapon since.
    int weaponSwitchCount = 0;

    engine::Signal<eEquipSlot> OnSelectSlot, OnRemoveSlot, OnSlotDataChange;
    engine::Signal<bool, eEquipSlot> OnChangeEnable;
    engine::Signal<eEquipSlot, int /*current*/, int /*reserve*/> OnAmmoChange;

private:
    Weapon GetOrCreateWeapon(eEquipSlot slot);
    void SetStartingWeapon(eEquipSlot slot, int weaponItemID, int reserveAmmo, int magazineSize);

    std::map<eEquipSlot, engine::Owned<PlayerWeapon>> _originalEquipWeapons, _currentEquipWeapons;
};
