// A weapon as a player carries it: its record and what it holds.
#pragma once

#include <functional>

#include "client/net/protocol/weapon_types.h"
#include "engine/core/signal.h"

struct WEAPONINFO;

class PlayerWeapon : public engine::Object {
public:
    void Initialize(int itemID);
    void SetAmmo(int maxAmmo, int curAmmo, int magazine);
    void SyncAmmoHud();

    bool IsExistAmmo() const { return CurAmmo > 0; }
    bool IsExistFullAmmo() const { return CurMaxAmmo > 0; }
    bool CanReload() const { return CurAmmo < Magazine && CurMaxAmmo > 0; }
    bool CanChangePreWeapon() const { return CurAmmo > 0 || CurMaxAmmo > 0; }
    bool GetIsDualLeftAttack() const { return CurAmmo % 2 == 0; }
    void ProcFire();
    bool ProcReload();

    // What the weapon holds at the start of a match.
    static void SetAmmoByLocalData(
        const WEAPONINFO& weapon,
        const std::function<void(int maxAmmo, int curAmmo, int magazine)>& OnSetAmmo);

    int weaponItemID = 0;
    const WEAPONINFO* weaponInfo = nullptr;
    bool enable = true;
    int CurMaxAmmo = 0;        // beside the magazine
    int CurAmmo = 0;           // in it
    int Magazine = 0;          // its size
    double m_dwShootTime = 0;  // when its next shot is due, in ms
    eEquipSlot CurrentEquipedSlot = eEquipSlot::None;
    engine::Signal<eEquipSlot, int /*current*/, int /*reserve*/> OnAmmoChange;
};
