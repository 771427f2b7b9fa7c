#include "client/hud/nhud_player_infomation.h"

#include <algorithm>

#include "client/data/tables/game_data.h"
#include "client/hud/nhud_manager.h"
#include "client/hud/nhud_match.h"
#include "client/hud/nhud_mobile_input_ui.h"
#include "client/hud/nhud_mobile_weapon_info.h"
#include "client/hud/nhud_weapon_change.h"
#include "client/login/my_info.h"
#include "client/net/protocol/game_protocol.h"
#include "client/player/game_player.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/player/weapons/player_weapon.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "engine/core/text.h"
#include "engine/input/controls.h"
#include "engine/scene/class_info.h"
#include "engine/ui/button.h"
#include "engine/ui/progress_bar.h"
#include "engine/ui/tween.h"

using namespace engine;
using namespace QivServerCommon::GameProtocol;
using hud::Switch, hud::Write;

FIELDS(NHUDPlayerInfomation, NHUDBase, PlayerHp, PlayerAP, PlayerHpText, PlayerApText, UserName,
       _characterThumbnail, _bombMark)
FIELDS(MobileWeaponSlot, void, _slotType, _weaponTexture, _weaponNameText, _ammoText, _selectedSprite,
       _weaponInfomationRoot, _selectButton)
FIELDS(NHUDWeaponChange, NHUDBase, _weaponChangeBtn, _weaponTexture, _weaponNameText, _weaponChangeTweener)
REGISTER_COMPONENT(NHUDWeaponChange)
FIELDS(NHUDMobileWeaponInfo, NHUDBase, _slotList)
REGISTER_COMPONENT(NHUDPlayerInfomation)
REGISTER_COMPONENT(MobileWeaponSlot)
REGISTER_COMPONENT(NHUDMobileWeaponInfo)

// ---- health ----

void NHUDPlayerInfomation::OnInit() {
    SetC4Slot(false);
    Write(UserName, MyInfo::Instance().NickName);
    SetupCharacterThumbnail();
}

void NHUDPlayerInfomation::AddPacketListner() {
    AddListner("SYNC_ROUND_START_READY",
               hud::Reads<SYNC_ROUND_START_READY>(this, [this](const SYNC_ROUND_START_READY&) {
                   InitWeaponSlot();
                   SetupCharacterThumbnail();
               }));
    AddListner("SYNC_RESPAWN", hud::Reads<SYNC_RESPAWN>(this, [this](const SYNC_RESPAWN& push) {
                   if (hud::IsMe(push.charIndex)) SetupCharacterThumbnail();  // he may have come late
               }));
}

void NHUDPlayerInfomation::OnUpdate() {
    const auto mine = hud::MyRecord();
    if (!mine) return;
    const auto show = [](const Ref<ProgressBar>& bar, const Ref<Label>& text, int value) {
        constexpr float kFull = 100;
        Write(text, std::to_string(std::max(value, 0)));
        if (bar) bar->value = static_cast<float>(value) / kFull;
    };
    show(PlayerHp, PlayerHpText, mine->replicationData._hp);
    show(PlayerAP, PlayerApText, mine->replicationData._ap);
    if (PlayerHp) hud::Paint(PlayerHp->bar, PlayerHp->value < 0.5f ? hud::kRed : hud::kWhite);
}

void NHUDPlayerInfomation::SetupCharacterThumbnail() {
    const auto mine = hud::MyRecord();
    const auto* items = QivData::GameData::getItemInfoTable();
    const auto* item = mine && items ? items->GetItem(mine->characterID) : nullptr;
    if (item) hud::ShowPicture(_characterThumbnail, item->LobbyIcon);
}

void NHUDPlayerInfomation::InitWeaponSlot() {
    if (const auto slots = NHUDManager::Find<NHUDMobileWeaponInfo>()) slots->UpdateInfomation();
}
void NHUDPlayerInfomation::SetC4Slot(bool isGet) { Switch(_bombMark, isGet); }

// ---- weapons ----

void NHUDMobileWeaponInfo::OnInit() {
    for (const auto& slot : _slotList)
        if (slot && slot->_selectButton)
            slot->_selectButton->onClick.Add(
                {this, [this, type = slot->_slotType] { OnClickWeaponSlot(type); }});
}

void NHUDMobileWeaponInfo::UpdateInfomation() {
    const auto watched = hud::Watched();
    const GameWeaponSlotMgr* slots = watched ? watched->weaponSlotMgr.get() : nullptr;
    for (const auto& slot : _slotList) {
        if (!slot) continue;
        const auto weapon = slots ? slots->GetPlayerWeapon(slot->_slotType) : nullptr;
        if (weapon && weapon->enable && weapon->weaponInfo)
            slot->SetInfo(*weapon, slots->curSlot == slot->_slotType);
        else
            slot->SetEmpty();
    }
}

void NHUDMobileWeaponInfo::OnClickWeaponSlot(eEquipSlot slotType) {
    if (hud::Me()) hud::Me()->WantWeapon(slotType);
}

void MobileWeaponSlot::SetInfo(const PlayerWeapon& weapon, bool isSelected) {
    SetSelect(isSelected);
    const bool isCounted = _slotType != eEquipSlot::WEAPONSLOT_MELEE;
    Write(_ammoText, isCounted ? Format("[b]{0}[/b]/{1}", weapon.CurAmmo, weapon.CurMaxAmmo) : "");
    if (std::exchange(shown_, weapon.weaponItemID) == weapon.weaponItemID) return;
    Switch(_weaponInfomationRoot, true);
    Write(_weaponNameText, hud::ItemName(weapon.weaponItemID));
    hud::ShowPicture(_weaponTexture, weapon.weaponInfo->szHudIcon);
}

void MobileWeaponSlot::SetEmpty() {
    shown_ = 0;
    SetSelect(false);
    if (_selectButton) _selectButton->SetEnabled(false);
    Switch(_weaponInfomationRoot, false);
}

void MobileWeaponSlot::SetSelect(bool isSelected) {
    if (_selectButton) _selectButton->SetEnabled(!isSelected);
    Switch(_selectedSprite, isSelected);
}

// ---- the weapon on the ground ----

void NHUDWeaponChange::OnInit() {
    Hide();
    if (_weaponChangeBtn) _weaponChangeBtn->onClick.Add({this, &NHUDWeaponChange::OnClickWeaponChangeBtn});
    if (_weaponChangeTweener) _weaponChangeTweener->finished.Add({this, &NHUDWeaponChange::OnTweenFinished});
}

void NHUDWeaponChange::ShowWeaponChange(OnClickChange onClickChange, int itemID) {
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(itemID);
    const auto* items = QivData::GameData::getItemInfoTable();
    const auto* item = items ? items->GetItem(itemID) : nullptr;
    if (!weapon && !item) return;
    _currentShow = itemID;
    _onClickChangeCallBack = std::move(onClickChange);
    Write(_weaponNameText, hud::ItemName(itemID));
    hud::ShowPicture(_weaponTexture,
                     weapon ? weapon->szHudIcon : item->LobbyIcon);  // boxes hold medicine too
    Show();
    if (_weaponChangeTweener) _weaponChangeTweener->Restart();
}

void NHUDWeaponChange::HideWeaponChange(int itemID) {
    if (itemID != _currentShow) return;
    _currentShow = -1;
    _onClickChangeCallBack = {};
    if (_weaponChangeTweener)
        _weaponChangeTweener->Play(false);
    else
        Hide();
}

void NHUDWeaponChange::OnTweenFinished() {
    if (_currentShow == -1) Hide();
}

void NHUDWeaponChange::OnFrame() {
    if (hud::Me() && hud::Me()->GetDeadState()) HideWeaponChange(_currentShow);
    if (_currentShow != -1 && Controls::Now().locked && Controls::Now().Pressed('f'))
        OnClickWeaponChangeBtn();
}

void NHUDWeaponChange::OnClickWeaponChangeBtn() {
    const auto ask = _onClickChangeCallBack;  // it may withdraw the offer
    if (ask && ask()) HideWeaponChange(_currentShow);
}
