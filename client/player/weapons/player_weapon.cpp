#include "client/player/weapons/player_weapon.h"

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/data/json_loader.h"
#include "client/data/tables/weapon_table.h"
#include "client/match/game_mode.h"
#include "client/player/weapons/weapon_bute_manager.h"

using namespace engine;

namespace {

// The full ammunition of a weapon with its buffs, as at the start of a match.
QivData::WeaponInfo::Ammo FullAmmo(const WEAPONINFO& weapon) {
    const auto buffedValue = [&](ItemFuncType type) {
        return static_cast<int>(
            ActionManager::GetBuffedWeaponValue(type, weapon, {weapon.weaponPassive.get()}));
    };
    const int allRounds = buffedValue(ItemFuncType::AdditionalMaxAmmo_Absolute);  // magazine included
    const int magazineSize = buffedValue(ItemFuncType::AdditionalAmmo_Absolute);
    return {allRounds, magazineSize};
}

// In some modes, the reserve is full again after each reload.
bool IsReserveInfinite() {
    const auto client = Define::QivClient();
    const auto* mode = client ? client->GetGameMode() : nullptr;
    return mode && mode->HasInfiniteReserveAmmo();
}

}  // namespace

void PlayerWeapon::Initialize(int itemID) {
    weaponItemID = itemID;
    weaponInfo = WeaponButeManager::GetWeaponInfo(itemID);
    enable = weaponInfo != nullptr;
    m_dwShootTime = 0;
}

void PlayerWeapon::SetAmmo(int reserveAmmo, int roundsInMagazine, int magazineSize) {
    CurMaxAmmo = reserveAmmo;
    CurAmmo = roundsInMagazine;
    Magazine = magazineSize;
    SyncAmmoHud();
}

void PlayerWeapon::SyncAmmoHud() { OnAmmoChange(CurrentEquipedSlot, CurAmmo, CurMaxAmmo); }

void PlayerWeapon::ProcFire() {
    if (CurAmmo <= 0) return;
    --CurAmmo;
    SyncAmmoHud();
}

// Moves ammunition from the reserve into the magazine, or the next grenade into the hand. Returns false if
// that isn't possible.
bool PlayerWeapon::ProcReload() {
    if (!CanReload()) return false;
    const int loadedRounds = RoundsToLoad();
    CurMaxAmmo -= loadedRounds;  // the reserve
    CurAmmo += loadedRounds;     // in the magazine
    if (IsReserveInfinite() && weaponInfo) CurMaxAmmo = FullAmmo(*weaponInfo).reserve;
    SyncAmmoHud();
    return true;
}

// A single shell for weapons that take shell by shell: those with a motion before and after reloading. For
// others as many rounds as are missing.
int PlayerWeapon::RoundsToLoad() const {
    constexpr int kShellByShell = GUN_RELOAD::eHasPreReload | GUN_RELOAD::eHasPostReload;
    const bool isShellByShell =
        weaponInfo && (weaponInfo->GetGunAttribute(eGunTypeReload) & kShellByShell) == kShellByShell;
    const int reserveAmmo = CurMaxAmmo, missingRounds = Magazine - CurAmmo;
    return isShellByShell ? 1 : std::min(reserveAmmo, missingRounds);
}

void PlayerWeapon::SetAmmoByLocalData(
    const WEAPONINFO& weapon,
    const std::function<void(int reserveAmmo, int roundsInMagazine, int magazineSize)>& OnSetAmmo) {
    const QivData::WeaponInfo::Ammo full = FullAmmo(weapon);
    OnSetAmmo(full.reserve, full.magazine, full.magazine);
}
