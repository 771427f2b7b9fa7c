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

// Hides a supply that belongs to a certain wave until that wave begins.
void ABRSupply::OnCreated() {
    if (ShowRound == -1) return;
    AIManager::AddRoundStartObject(ShowRound, this);
    Active(false);
}

// The local player starts to use the supply, unless he holds a special weapon.
void ABRSupply::OnTriggerEnter(Collider& other) {
    TriggerVolume::OnTriggerEnter(other);
    const SceneObject& visitor = other.Owner();
    const bool isLocalPlayer = visitor.tag == "Player" && visitor.Get<GamePlayerObject>();
    if (!CanInterect || !isLocalPlayer) return;

    const auto* const mode = ABRGameMode::Current();
    const auto player = mode ? mode->LocalPlayer() : nullptr;
    const auto slots = player && player->GetMy3rdPlayer() ? player->weaponSlotMgr() : nullptr;
    const bool hasWeaponInHand = slots && slots->curSlot != eEquipSlot::WEAPONSLOT_MAX;
    if (!hasWeaponInHand || player->isUsingSpecialWeapon) return;
    const bool needsNoWaiting = IsImmediately;
    if (needsNoWaiting) return GetSupply();
    _user = player;
    player->SetInterectSupply(SupplyType, SeeTargetObject, {this, &ABRSupply::GetSupply});
}

void ABRSupply::OnTriggerExit(Collider& other) {
    TriggerVolume::OnTriggerExit(other);
    const bool isUser = _user && &_user->Owner() == &other.Owner();
    if (isUser) CancelUse();
}

// The supply disappears at the end of its wave, even while a player uses it.
void ABRSupply::OnDeactivated() { CancelUse(); }

void ABRSupply::CancelUse() {
    const auto user = std::exchange(_user, nullptr);
    if (user) user->StopUsingSupply();
}

// Asks the server for the content of the supply.
void ABRSupply::GetSupply() {
    auto* const mode = ABRGameMode::Current();
    if (!mode || !mode->GetGamePlayer()) return;
    mode->SendSupply(mode->GetGamePlayer()->GetPlayerIndex(), SupplyType, SupplyValue, SupplyIndex);
    OnGetEnd();
}

// Removes a supply that has been used and can be used only once.
void ABRSupply::OnGetEnd() {
    if (!IsInfinity) Active(false);
}
