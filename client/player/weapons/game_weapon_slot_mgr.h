// The nine weapon slots of a player: what the server gave, and what is in them now.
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

    Weapon GetPlayerWeapon(eEquipSlot slot) const;  // none for an empty slot
    Weapon GetCurPlayerWeapon() const { return GetPlayerWeapon(curSlot); }
    int InitialReserveAmmo(eEquipSlot slot) const;  // of the weapon that is still there; otherwise 0
    eEquipSlot GetFirstEquipSlot() const;
    eEquipSlot GetFirstEquipSlot_Bullet() const;
    std::vector<eEquipSlot> GetEmptySlotList() const;
    bool IsEnableTargetSlot(eEquipSlot slot) const;

    void SelectSlot(eEquipSlot slot);
    Weapon SetEnable(bool value, eEquipSlot slot = eEquipSlot::None);  // None: the current slot
    Weapon Replace(eEquipSlot slot, int weaponItemID, int maxAmmo, int curAmmo, int magazine);
    void Remove(eEquipSlot slot);

    eEquipSlot curSlot = eEquipSlot::None, prevSlot = eEquipSlot::None;
    int selectionCount = 0;  // how often one was asked for or selected

    engine::Signal<eEquipSlot> OnSelectSlot, OnRemoveSlot, OnSlotDataChange;
    engine::Signal<bool, eEquipSlot> OnChangeEnable;
    engine::Signal<eEquipSlot, int, int> OnAmmoChange;

private:
    std::map<eEquipSlot, engine::Owned<PlayerWeapon>> _originalEquipWeapons, _currentEquipWeapons;
};
