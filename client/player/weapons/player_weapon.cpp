#include "client/player/weapons/player_weapon.h"

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/data/json_loader.h"
#include "client/data/tables/weapon_table.h"
#include "client/match/game_mode.h"
#include "client/player/weapons/weapon_bute_manager.h"

using namespace engine;

void PlayerWeapon::Initialize(int itemID) {
    weaponItemID = itemID;
    weaponInfo = WeaponButeManager::GetWeaponInfo(itemID);
    enable = weaponInfo != nullptr;
    m_dwShootTime = 0;
}

void PlayerWeapon::SetAmmo(int maxAmmo, int curAmmo, int magazine) {
    CurMaxAmmo = maxAmmo;
    CurAmmo = curAmmo;
    Magazine = magazine;
    SyncAmmoHud();
}

void PlayerWeapon::SyncAmmoHud() { OnAmmoChange(CurrentEquipedSlot, CurAmmo, CurMaxAmmo); }

void PlayerWeapon::ProcFire() {
    if (CurAmmo <= 0) return;
    --CurAmmo;
    SyncAmmoHud();
}

// Moves ammunition from the reserve into the magazine, or the next grenade into the hand. Answers false if
// that isn't possible.
bool PlayerWeapon::ProcReload() {
    if (!CanReload()) return false;
    // Weapons with a motion before and after reloading take shell by shell in between.
    constexpr int kShellByShell = GUN_RELOAD::eHasPreReload | GUN_RELOAD::eHasPostReload;
    const bool isShellByShell =
        weaponInfo && (weaponInfo->GetGunAttribute(eGunTypeReload) & kShellByShell) == kShellByShell;
    int &reserve = CurMaxAmmo, &roundsInMagazine = CurAmmo;
    const int magazineSize = Magazine;
    const int loaded = isShellByShell ? 1 : std::min(reserve, magazineSize - roundsInMagazine);
    reserve -= loaded;
    roundsInMagazine += loaded;
    const auto client = Define::QivClient();
    const auto* mode = client ? client->GetGameMode() : nullptr;
    // SetAmmoByLocalData only works the numbers out. This fills the reserve up again.
    if (mode && mode->HasInfiniteReserveAmmo() && weaponInfo)
        SetAmmoByLocalData(*weaponInfo, [&reserve](int fullReserve, int, int) { reserve = fullReserve; });
    SyncAmmoHud();
    return true;
}

// Works out the full ammunition of a weapon, with its buffs, and passes it to the callback.
void PlayerWeapon::SetAmmoByLocalData(
    const WEAPONINFO& weapon, const std::function<void(int maxAmmo, int curAmmo, int magazine)>& OnSetAmmo) {
    const auto buffedValue = [&](ItemFuncType type) {
        return static_cast<int>(
            ActionManager::GetBuffedWeaponValue(type, weapon, {weapon.weaponPassive.get()}));
    };
    const QivData::WeaponInfo::Ammo rounds(buffedValue(ItemFuncType::AdditionalMaxAmmo_Absolute),
                                           buffedValue(ItemFuncType::AdditionalAmmo_Absolute));
    OnSetAmmo(rounds.reserve, rounds.magazine, rounds.magazine);
}
