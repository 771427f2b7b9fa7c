#include "client/player/weapons/game_weapon_slot_mgr.h"

#include "client/match/game_mode.h"
#include "client/net/protocol/base_protocol.h"

using namespace engine;

namespace {

constexpr int kGuns[] = {0, 1, 2}, kWeapons[] = {0, 1, 2, 3, 4};

eEquipSlot SlotOf(int number) { return static_cast<eEquipSlot>(number); }

}  // namespace

// ---- the slots ----

void GameWeaponSlotMgr::InitByServerData(
    const std::vector<QivServerCommon::BaseProtocol::EquipWeaponInfo>& list) {
    _originalEquipWeapons.clear();
    for (const auto& entry : list) {
        Owned<PlayerWeapon> weapon(new PlayerWeapon);
        weapon->Initialize(entry.WID);
        weapon->CurrentEquipedSlot = SlotOf(entry.ES);
        weapon->SetAmmo(entry.CMA, entry.MG, entry.MG);
        _originalEquipWeapons[SlotOf(entry.ES)] = std::move(weapon);
    }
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
    const auto first = _originalEquipWeapons.find(slot);
    const Weapon now = GetPlayerWeapon(slot);
    const bool isSame =
        now && first != _originalEquipWeapons.end() && first->second->weaponItemID == now->weaponItemID;
    return isSame ? first->second->CurMaxAmmo : 0;
}

GameWeaponSlotMgr::Weapon GameWeaponSlotMgr::GetPlayerWeapon(eEquipSlot slot) const {
    const auto found = _currentEquipWeapons.find(slot);
    return found == _currentEquipWeapons.end() ? nullptr : found->second.get();
}

eEquipSlot GameWeaponSlotMgr::GetFirstEquipSlot() const {
    for (const int slot : kWeapons)
        if (const auto weapon = GetPlayerWeapon(SlotOf(slot)); weapon && weapon->enable && weapon->weaponInfo)
            return SlotOf(slot);
    return eEquipSlot::WEAPONSLOT_MELEE;
}

eEquipSlot GameWeaponSlotMgr::GetFirstEquipSlot_Bullet() const {
    for (const int slot : kGuns) {
        const auto weapon = GetPlayerWeapon(SlotOf(slot));
        if (!weapon) continue;
        if ((weapon->enable && weapon->weaponInfo && weapon->CurMaxAmmo > 0) || weapon->CurAmmo > 0)
            return SlotOf(slot);
    }
    return eEquipSlot::WEAPONSLOT_MELEE;
}

std::vector<eEquipSlot> GameWeaponSlotMgr::GetEmptySlotList() const {
    std::vector<eEquipSlot> empty;
    for (const int slot : kWeapons)
        if (const auto weapon = GetPlayerWeapon(SlotOf(slot)); !weapon || !weapon->enable)
            empty.push_back(SlotOf(slot));
    return empty;
}

bool GameWeaponSlotMgr::IsEnableTargetSlot(eEquipSlot slot) const {
    const auto weapon = GetPlayerWeapon(slot);
    return slot != curSlot && weapon && weapon->enable;
}

void GameWeaponSlotMgr::SelectSlot(eEquipSlot slot) {
    ++selectionCount;
    if (slot != curSlot) prevSlot = std::exchange(curSlot, slot);
    OnSelectSlot(slot);
}

GameWeaponSlotMgr::Weapon GameWeaponSlotMgr::SetEnable(bool value, eEquipSlot slot) {
    if (slot == eEquipSlot::None) slot = curSlot;
    const auto weapon = GetPlayerWeapon(slot);
    if (!weapon) return {};
    weapon->enable = value;
    OnChangeEnable(value, slot);
    return weapon;
}

GameWeaponSlotMgr::Weapon GameWeaponSlotMgr::Replace(eEquipSlot slot, int weaponItemID, int maxAmmo,
                                                     int curAmmo, int magazine) {
    auto& weapon = _currentEquipWeapons[slot];
    if (!weapon) {
        weapon = Owned<PlayerWeapon>(new PlayerWeapon);
        weapon->OnAmmoChange.Add(
            {this, [this](eEquipSlot at, int current, int reserve) { OnAmmoChange(at, current, reserve); }});
    }
    const Weapon replaced = weapon.get();
    replaced->Initialize(weaponItemID);
    replaced->CurrentEquipedSlot = slot;
    replaced->SetAmmo(maxAmmo, curAmmo, magazine);
    OnSlotDataChange(slot);
    return replaced;
}

void GameWeaponSlotMgr::Remove(eEquipSlot slot) {
    if (_currentEquipWeapons.erase(slot) > 0) OnRemoveSlot(slot);
}
