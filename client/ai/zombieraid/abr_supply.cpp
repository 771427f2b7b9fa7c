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

// Hides a supply (a crate, ammunition or a special weapon) until its wave begins, if it belongs to a certain
// wave.
void ABRSupply::OnCreated() {
    if (ShowRound == -1) return;
    AIManager::AddRoundStartObject(ShowRound, this);
    Active(false);
}

namespace {

// Returns whether a player can use supplies. He needs a weapon in his hand, and it can't be a special one.
bool CanUseSupplies(const ABRGamePlayer& player) {
    const auto slots = player.GetMy3rdPlayer() ? player.weaponSlotMgr() : nullptr;
    constexpr auto kNoSlot = eEquipSlot::WEAPONSLOT_MAX;
    const bool hasWeaponInHand = slots && slots->curSlot != kNoSlot;
    return hasWeaponInHand && !player.isUsingSpecialWeapon;
}

// Returns the local player if `visitor` is his object and he can use supplies, otherwise null.
Ref<ABRGamePlayer> FindSupplyUser(const SceneObject& visitor) {
    const bool isLocalPlayer = visitor.tag == "Player" && visitor.Get<GamePlayerObject>();
    const auto* const mode = isLocalPlayer ? ABRGameMode::Current() : nullptr;
    const auto player = mode ? mode->LocalPlayer() : nullptr;
    return player && CanUseSupplies(*player) ? player : nullptr;
}

}  // namespace

// The local player has touched the supply. He gets it immediately, or starts to use it for some seconds.
void ABRSupply::OnTriggerEnter(Collider& other) {
    TriggerVolume::OnTriggerEnter(other);
    const auto player = CanInterect ? FindSupplyUser(other.Owner()) : nullptr;
    if (!player) return;
    if (IsImmediately) return GetSupply();
    _user = player;
    player->StartUsingSupply(SupplyType, SeeTargetObject, {this, &ABRSupply::GetSupply});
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
