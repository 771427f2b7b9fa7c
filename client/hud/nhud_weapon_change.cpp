#include "client/hud/nhud_weapon_change.h"

#include "client/core/qiv_client.h"
#include "client/data/tables/game_data.h"
#include "client/hud/hud_helpers.h"
#include "client/hud/nhud_mobile_input_ui.h"
#include "client/match/game_mode.h"
#include "client/player/game_player.h"
#include "client/player/weapons/player_weapon.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "engine/input/controls.h"
#include "engine/scene/class_info.h"
#include "engine/ui/touch_area.h"
#include "engine/ui/tween.h"

using namespace engine;
using hud::SetText;

FIELDS(NHUDWeaponChange, NHUDBase, _weaponChangeBtn, _weaponTexture, _weaponNameText, _weaponChangeTweener)
REGISTER_COMPONENT(NHUDWeaponChange)

void NHUDWeaponChange::OnInit() {
    Hide();
    if (_weaponChangeBtn) _weaponChangeBtn->onClick.Add({this, &NHUDWeaponChange::OnClickWeaponChangeBtn});
    if (_weaponChangeTweener) _weaponChangeTweener->finished.Add({this, &NHUDWeaponChange::OnTweenFinished});
}

// Offers an item that the player can pick up, such as a weapon on the ground. When the player accepts,
// `pickUp` requests the item from the server. The offer stays if `pickUp` returns false.
void NHUDWeaponChange::OfferPickup(OnClickChange pickUp, int itemID) {
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(itemID);
    const auto* item = QivData::GameData::FindItem(itemID);
    if (!item) return;
    _currentShow = itemID;
    _onClickChangeCallBack = std::move(pickUp);
    SetText(_weaponNameText, hud::ItemName(itemID));
    // Boxes can also contain other items, such as medicine, which have no icon for the HUD.
    hud::ShowPicture(_weaponTexture, weapon ? weapon->szHudIcon : item->LobbyIcon);
    Show();
    if (_weaponChangeTweener) _weaponChangeTweener->Restart();
}

// Withdraws the offer of this item, and fades the offer out.
void NHUDWeaponChange::WithdrawOffer(int itemID) {
    if (itemID != _currentShow) return;
    _currentShow = -1;
    _onClickChangeCallBack = {};
    if (_weaponChangeTweener)
        _weaponChangeTweener->Play(false);
    else
        Hide();
}

// Called when the offer has faded in or out. Hides it after fading out.
void NHUDWeaponChange::OnTweenFinished() {
    if (_currentShow == -1) Hide();
}

// Withdraws the offer when the player dies or the round ends. The F key accepts the offer.
void NHUDWeaponChange::OnFrame() {
    const GameMode* mode = hud::Mode();
    const bool isRoundOver = !mode || IsRoundOver(mode->phase);
    const bool isDead = hud::IsLocalPlayerDead();
    if (isRoundOver || isDead) WithdrawOffer(_currentShow);
    if (_currentShow != -1 && Controls::Instance().WasPressed('f')) OnClickWeaponChangeBtn();
}

void NHUDWeaponChange::OnClickWeaponChangeBtn() {
    if (!QivClient::CanInputPlayer()) return;
    // Copied, because picking the item up can withdraw the offer or replace it by the next one.
    const auto pickUp = _onClickChangeCallBack;
    const int itemID = _currentShow;
    if (pickUp && pickUp()) WithdrawOffer(itemID);
}
