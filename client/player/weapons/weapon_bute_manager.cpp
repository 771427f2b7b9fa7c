#include "client/player/weapons/weapon_bute_manager.h"

#include "client/data/tables/game_data.h"
#include "engine/core/process_state.h"

using QivData::GameData;

namespace {

struct Weapons {
    std::unordered_map<int, WEAPONINFO> byID;
};

}  // namespace

void WeaponButeManager::Initialize() {
    auto& weapons = engine::ProcessState::Of<Weapons>().byID;
    weapons.clear();
    const auto* table = GameData::getWeaponInfoTable();
    if (!table) return;
    for (const auto& row : table->Infos.Info) {
        WEAPONINFO& weapon = weapons[row.ID];
        weapon.nWeaponClass = static_cast<eWeaponClass>(row.Class);
        weapon.equipSlot = static_cast<eEquipSlot>(row.TargetSlot);
        weapon._isUseWeapon = row.Use;
        weapon.bPairWeapon = row.PairWeapon;
        weapon._PVManAnimController = row.PVManAnimController;
        weapon._PVWomanAnimController = row.PVWomanAnimController;
        weapon._PVWeaponModel = row.PVWeaponModel;
        weapon._GVManAnimController = row.GVManAnimController;
        weapon._GVWomanAnimController = row.GVWomanAnimController;
        weapon._GVWeaponModel = row.GVWeaponModel;
        weapon._GVDualWeaponModel = row.GVDualWeaponModel;
        weapon._GVModelScale = row.GvModelSacle;
        weapon.szHudIcon = row.HudIcon;
        weapon.szKillLogIcon = row.KillLogIcon;
    }
}

const std::unordered_map<int, WEAPONINFO>& WeaponButeManager::weaponInfoMap() {
    return engine::ProcessState::Of<Weapons>().byID;
}

const WEAPONINFO* WeaponButeManager::GetWeaponInfo(int itemID) {
    const auto* items = GameData::getItemInfoTable();
    const auto* item = items ? items->GetItem(itemID) : nullptr;
    const auto found = item ? weaponInfoMap().find(item->LinkID) : weaponInfoMap().end();
    return found == weaponInfoMap().end() ? nullptr : &found->second;
}
