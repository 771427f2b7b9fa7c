#include "client/hud/nhud_mobile_weapon_info.h"

#include "client/core/qiv_client.h"
#include "client/hud/hud_helpers.h"
#include "client/hud/nhud_manager.h"
#include "client/hud/nhud_mobile_input_ui.h"
#include "client/player/game_player.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/player/weapons/player_weapon.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"
#include "engine/ui/button.h"

using namespace engine;
using hud::SetActive, hud::SetText;

FIELDS(MobileWeaponSlot, void, _slotType, _weaponTexture, _weaponNameText, _ammoText, _selectedSprite,
       _weaponInfomationRoot, _selectButton)
FIELDS(NHUDMobileWeaponInfo, NHUDBase, _slotList)
REGISTER_COMPONENT(MobileWeaponSlot)
REGISTER_COMPONENT(NHUDMobileWeaponInfo)

void NHUDMobileWeaponInfo::OnInit() {
    for (const auto& slot : _slotList)
        if (slot && slot->_selectButton)
            slot->_selectButton->onPress.Add(
                {this, [this, type = slot->_slotType] { OnClickWeaponSlot(type); }});
}

// Shows the weapons of the watched player, and which one is selected.
void NHUDMobileWeaponInfo::UpdateInfomation() {
    const auto watched = hud::WatchedPlayer();
    const GameWeaponSlotMgr* weapons = watched ? watched->weaponSlotMgr.get() : nullptr;
    const bool isLocalPlayer = watched && hud::IsLocalPlayer(watched->playerIndex);
    eEquipSlot selectedSlot = weapons ? weapons->curSlot : eEquipSlot::None;
    // A touched slot is marked at once, although the player needs some time to change weapons.
    if (isLocalPlayer) selectedSlot = hud::LocalPlayer()->SelectedSlot();
    ShowWeapons(weapons, selectedSlot);
}

// Shows in each slot on the screen the weapon that the player can select there. Without weapons (null), all
// slots are empty.
void NHUDMobileWeaponInfo::ShowWeapons(const GameWeaponSlotMgr* weapons, eEquipSlot selectedSlot) {
    for (const auto& slotWidget : _slotList) {
        if (!slotWidget) continue;
        const eEquipSlot slot = slotWidget->_slotType;
        const auto weapon = weapons ? weapons->GetPlayerWeapon(slot) : nullptr;
        // Used-up grenades keep their slot, but are disabled.
        const bool isSelectable = weapon && weapon->enable && weapon->weaponInfo;
        if (isSelectable)
            slotWidget->SetInfo(*weapon, slot == selectedSlot);  // shows the weapon
        else
            slotWidget->SetEmpty();
    }
}

void NHUDMobileWeaponInfo::OnClickWeaponSlot(eEquipSlot slotType) {
    if (!QivClient::CanInputPlayer()) return;
    if (const auto controls = NHUDManager::Find<NHUDMobileInputUI>()) controls->Clear();
    if (hud::LocalPlayer()) hud::LocalPlayer()->RequestWeapon(slotType);
}

// Shows a weapon with its ammunition. Name and picture are only loaded when the weapon has changed.
void MobileWeaponSlot::SetInfo(const PlayerWeapon& weapon, bool isSelected) {
    SetSelect(isSelected);
    const bool usesAmmo = _slotType != eEquipSlot::WEAPONSLOT_MELEE;
    SetText(_ammoText, usesAmmo ? Format("[b]{0}[/b]/{1}", weapon.CurAmmo, weapon.CurMaxAmmo) : "");
    if (_shownItemID == weapon.weaponItemID) return;
    _shownItemID = weapon.weaponItemID;
    SetActive(_weaponInfomationRoot, true);
    SetText(_weaponNameText, hud::ItemName(weapon.weaponItemID));
    hud::ShowPicture(_weaponTexture, weapon.weaponInfo->szHudIcon);
}

void MobileWeaponSlot::SetEmpty() {
    _shownItemID = 0;
    SetSelect(false);
    if (_selectButton) _selectButton->SetEnabled(false);
    SetActive(_weaponInfomationRoot, false);
}

void MobileWeaponSlot::SetSelect(bool isSelected) {
    if (_selectButton) _selectButton->SetEnabled(!isSelected);
    SetActive(_selectedSprite, isSelected);
}
