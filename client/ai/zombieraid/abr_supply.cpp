#include "client/ai/zombieraid/abr_supply.h"

#include "client/ai/zombieraid/abr_game_mode.h"
#include "client/ai/zombieraid/abr_players.h"
#include "client/ai/zombieraid/ai_manager.h"
#include "client/player/game_player_object.h"
#include "engine/scene/class_info.h"

using namespace engine;

FIELDS(ABRSupply, TriggerVolume, SupplyIndex, SeeTargetObject, SupplyType, SupplyValue, IsImmediately,
       IsInfinity, CanInterect, ShowRound)
REGISTER_COMPONENT(ABRSupply)

void ABRSupply::OnCreated() {
    if (ShowRound == -1) return;
    AIManager::AddRoundStartObject(ShowRound, this);
    Active(false);
}

void ABRSupply::OnTriggerEnter(Collider& other) {
    TriggerVolume::OnTriggerEnter(other);
    if (!CanInterect || other.Owner().tag != "Player" || !other.Owner().Get<GamePlayerObject>()) return;
    const auto* const mode = ABRGameMode::Current();
    const auto player = mode ? mode->LocalPlayer() : nullptr;
    const auto slots = player && player->GetMy3rdPlayer() ? player->weaponSlotMgr() : nullptr;
    if (!slots || slots->curSlot == eEquipSlot::WEAPONSLOT_MAX || player->isUsingSpecialWeapon) return;
    if (IsImmediately) return GetSupply();
    _user = player;
    player->SetInterectSupply(SupplyType, SeeTargetObject, {this, &ABRSupply::GetSupply});
}

void ABRSupply::OnTriggerExit(Collider& other) {
    TriggerVolume::OnTriggerExit(other);
    if (_user && &_user->Owner() == &other.Owner()) CancelUse();
}

// It goes with its wave, even from under his hands.
void ABRSupply::OnDeactivated() { CancelUse(); }

void ABRSupply::CancelUse() {
    if (const auto user = std::exchange(_user, nullptr)) user->SetInterectSupply(0, {}, {});
}

void ABRSupply::GetSupply() {
    auto* const mode = ABRGameMode::Current();
    if (!mode || !mode->GetGamePlayer()) return;
    mode->SendSupply(mode->GetGamePlayer()->GetPlayerIndex(), SupplyType, SupplyValue, SupplyIndex);
    OnGetEnd();
}

void ABRSupply::OnGetEnd() {
    if (!IsInfinity) Active(false);
}
