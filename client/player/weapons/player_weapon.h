// A weapon that a player carries, with its ammunition.
#pragma once

#include <functional>

#include "client/net/protocol/weapon_types.h"
#include "engine/core/signal.h"

struct WEAPONINFO;

class PlayerWeapon : public engine::Object {
public:
    void Initialize(int itemID);
    void SetAmmo(int reserveAmmo, int roundsInMagazine, int magazineSize);
    void SyncAmmoHud();

    bool IsExistAmmo() const { return CurAmmo > 0; }         // in the magazine
    bool IsExistFullAmmo() const { return CurMaxAmmo > 0; }  // in reserve
    bool CanReload() const { return CurAmmo < Magazine && CurMaxAmmo > 0; }
    bool CanChangePreWeapon() const { return CurAmmo > 0 || CurMaxAmmo > 0; }
    bool GetIsDualLeftAttack() const { return CurAmmo % 2 == 0; }
    void ProcFire();    // uses up one round
    bool ProcReload();  // fills the magazine, or adds one shell; false if it is full or nothing is in reserve

    // Works out the ammunition that a weapon has at the start of a match, and passes it to the callback.
    static void SetAmmoByLocalData(
        const WEAPONINFO& weapon,
        const std::function<void(int reserveAmmo, int roundsInMagazine, int magazineSize)>& OnSetAmmo);

    int weaponItemID = 0;
    const WEAPONINFO* weaponInfo = nullptr;
    bool enable = true;        // whether the player can select this weapon
    int CurMaxAmmo = 0;        // rounds in reserve, without the magazine
    int CurAmmo = 0;           // rounds in the magazine
    int Magazine = 0;          // size of the magazine
    double m_dwShootTime = 0;  // when the next shot may be fired, in milliseconds
    eEquipSlot CurrentEquipedSlot = eEquipSlot::None;
    engine::Signal<eEquipSlot, int /*current*/, int /*reserve*/> OnAmmoChange;

private:
    int RoundsToLoad() const;
};
