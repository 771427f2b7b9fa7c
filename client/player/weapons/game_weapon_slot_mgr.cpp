#include "client/player/weapons/game_weapon_slot_mgr.h"

#include "client/match/game_mode.h"
#include "client/net/protocol/base_protocol.h"

using namespace engine;

namespace {

using enum eEquipSlot;

constexpr eEquipSlot kGunSlots[] = {WEAPONSLOT_MAIN_1, WEAPONSLOT_MAIN_2, WEAPONSLOT_PISTOL};
constexpr eEquipSlot kWeaponSlots[] = {WEAPONSLOT_MAIN_1, WEAPONSLOT_MAIN_2, WEAPONSLOT_PISTOL,
                                       WEAPONSLOT_MELEE, WEAPONSLOT_THROWN};

}  // namespace

// Remembers the weapons with which the player starts each round, as the server has sent them.
void GameWeaponSlotMgr::InitByServerData(
    const std::vector<QivServerCommon::BaseProtocol::EquipWeaponInfo>& list) {
    _originalEquipWeapons.clear();
    for (const auto& entry : list) {
        const auto slot = static_cast<eEquipSlot>(entry.Slot());
        SetStartingWeapon(slot, entry.WeaponId(), entry.ReserveAmmo(), entry.MagazineSize());
    }
}

// Sets the weapon that RestoreToOriginal() puts into a slot, with a full magazine.
void GameWeaponSlotMgr::SetStartingWeapon(eEquipSlot slot, int weaponItemID, int reserveAmmo,
                                          int magazineSize) {
    Owned<PlayerWeapon> weapon(new PlayerWeapon);
    weapon->Initialize(weaponItemID);
    weapon->CurrentEquipedSlot = slot;
    weapon->SetAmmo(reserveAmmo, /*roundsInMagazine=*/magazineSize, magazineSize);
    _originalEquipWeapons[slot] = std::move(weapon);
}

void GameWeaponSlotMgr::RestoreToOriginal() {
    curSlot = eEquipSlot::WEAPONSLOT_MAIN_1;
    prevSlot = eEquipSlot::None;
    _currentEquipWeapons.clear();
    for (const auto& [slot, weapon] : _originalEquipWeapons)
        if (weapon->weaponItemID != 0)
            Replace(slot, weapon->weaponItemID, weapon->CurMaxAmmo, weapon->CurAmmo, weapon->Magazine);
}

void GameWeaponSlotMgr::Clear() {
    _originalEquipWeapons.clear();
    _currentEquipWeapons.clear();
    curSlot = prevSlot = eEquipSlot::None;
}

int GameWeaponSlotMgr::InitialReserveAmmo(eEquipSlot slot) const {
    const auto original = _originalEquipWeapons.find(slot);
    const Weapon current = GetPlayerWeapon(slot);
    if (!current || original == _originalEquipWeapons.end()) return 0;
    const bool isSameWeapon = original->second->weaponItemID == current->weaponItemID;
    return isSameWeapon ? original->second->CurMaxAmmo : 0;
}

GameWeaponSlotMgr::Weapon GameWeaponSlotMgr::GetPlayerWeapon(eEquipSlot slot) const {
    const auto found = _currentEquipWeapons.find(slot);
    return found == _currentEquipWeapons.end() ? nullptr : found->second.get();
}

eEquipSlot GameWeaponSlotMgr::GetFirstEquipSlot() const {
    for (const eEquipSlot slot : kWeaponSlots) {
        const Weapon weapon = GetPlayerWeapon(slot);
        if (weapon && weapon->enable && weapon->weaponInfo) return slot;
    }
    return WEAPONSLOT_MELEE;
}

// The first slot with a gun that can still fire, otherwise that of the knife.
eEquipSlot GameWeaponSlotMgr::GetFirstEquipSlot_Bullet() const {
    for (const eEquipSlot slot : kGunSlots) {
        const Weapon weapon = GetPlayerWeapon(slot);
        if (!weapon) continue;
        const bool canReload = weapon->enable && weapon->weaponInfo && weapon->CurMaxAmmo > 0;
        if (canReload || weapon->CurAmmo > 0) return slot;
    }
    return WEAPONSLOT_MELEE;
}

std::vector<eEquipSlot> GameWeaponSlotMgr::GetEmptySlotList() const {
    std::vector<eEquipSlot> empty;
    for (const eEquipSlot slot : kWeaponSlots) {
        const Weapon weapon = GetPlayerWeapon(slot);
        if (!weapon || !weapon->enable) empty.push_back(slot);
    }
    return empty;
}

bool GameWeaponSlotMgr::IsEnableTargetSlot(eEquipSlot slot) const {
    const auto weapon = GetPlayerWeapon(slot);
    return slot != curSlot && weapon && weapon->enable;
}

void GameWeaponSlotMgr::SelectSlot(eEquipSlot slot) {
    ++weaponSwitchCount;
    if (slot != curSlot) {
        prevSlot = curSlot;
        curSlot = slot;
    }
    OnSelectSlot(slot);
}

GameWeaponSlotMgr::Weapon GameWeaponSlotMgr::SetEnable(bool value, eEquipSlot slot) {
    if (slot == eEquipSlot::None) slot = curSlot;
    const auto weapon = GetPlayerWeapon(slot);
    if (!weapon) return nullptr;
    weapon->enable = value;
    OnChangeEnable(value, slot);
    return weapon;
}

GameWeaponSlotMgr::Weapon GameWeaponSlotMgr::GetOrCreateWeapon(eEquipSlot slot) {
    auto& weapon = _currentEquipWeapons[slot];
    if (!weapon) {
        weapon = Owned<PlayerWeapon>(new PlayerWeapon);
        weapon->OnAmmoChange.Add({this, [this](eEquipSlot changedSlot, int current, int reserve) {
                                      OnAmmoChange(changedSlot, current, reserve);
                                  }});
    }
    return weapon.get();
}

// Puts a weapon into a slot, in place of the one that was there. The slot keeps its PlayerWeapon object, so
// everybody who refers to it has the new weapon.
GameWeaponSlotMgr::Weapon GameWeaponSlotMgr::Replace(eEquipSlot slot, int weaponItemID, int reserveAmmo,
                                                     int roundsInMagazine, int magazineSize) {
    const Weapon weapon = GetOrCreateWeapon(slot);
    weapon->Initialize(weaponItemID);
    weapon->CurrentEquipedSlot = slot;
    weapon->SetAmmo(reserveAmmo, roundsInMagazine, magazineSize);
    OnSlotDataChange(slot);  // updates the HUD
    return weapon;
}

void GameWeaponSlotMgr::Remove(eEquipSlot slot) {
    if (_currentEquipWeapons.erase(slot) > 0) OnRemoveSlot(slot);
}
