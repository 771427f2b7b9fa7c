// Messages to the server about the local player. A mode without a server overrides these functions. Shots,
// reloads and the work on a bomb are sent elsewhere: by game_player.cpp and bomb_game_player.cpp.
#include "client/core/qiv_client.h"
#include "client/match/game_interwork.h"
#include "client/match/game_mode.h"
#include "client/net/protocol/joining_protocol.h"
#include "client/net/protocol/return_type.h"
#include "client/player/game_player.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/world/map/drop_item_element.h"
#include "client/world/map/interact_item_element.h"
#include "engine/scene/world.h"

using namespace engine;

void GameMode::SendEnterWorld() { Game_Interwork::update_ENTER_WORLD(); }
void GameMode::SendExitWorld() { Game_Interwork::update_EXIT_WORLD(); }
void GameMode::SendLoadingEnd() { Game_Interwork::update_LOADING_END(); }
void GameMode::SendChangeWeaponSlot(Game3rdPlayer&, eEquipSlot slot) {
    Game_Interwork::update_CHANGE_WEAPON_SLOT(static_cast<int>(slot));
}
void GameMode::SendHitGrenade(int attackerIndex, const glm::vec3& explosion, int weaponItemID,
                              int hitCharIndex) {
    Game_Interwork::update_HIT_GRENADE(attackerIndex, explosion, weaponItemID, hitCharIndex);
}
void GameMode::SendPlayerPoseState(Game3rdPlayer&, CharPoseState poseState) {
    Game_Interwork::update_PLAYER_POS_STATE(static_cast<int>(poseState));
}
void GameMode::SendKnifeAttack(Game3rdPlayer&, int attackType, int weaponItemID, int hitCharIndex,
                               int hitBoxType, const glm::vec3& shotDir) {
    Game_Interwork::update_KNIFE_ATTACK(attackType, weaponItemID, hitCharIndex, hitBoxType, shotDir);
}
void GameMode::SendVelocityRotation(const glm::vec3& position, const glm::vec3& velocity,
                                    const glm::quat& rotation) {
    Game_Interwork::update_VELOCITY_ROTATION(position, velocity, rotation);
}
void GameMode::SendGvAnimType(Game3rdPlayer&, int type) { Game_Interwork::update_SYNC_GV_ANIM_TYPE(type); }
void GameMode::SendRadioMessage(int voiceCategory, int voiceType) {
    Game_Interwork::update_RADIO_MESSAGE(voiceCategory, voiceType);
}
void GameMode::SendUserZoomStep(Game3rdPlayer& sender, int step) {
    sender.SetCurZoomStep(static_cast<std::int16_t>(step));
    Game_Interwork::update_USER_ZOOM_STEP(step);
}

// Drops the weapon of `droppedSlot`, and takes the one of `nextSlot` in hand.
void GameMode::SendDropItem(Game3rdPlayer&, eEquipSlot nextSlot, eEquipSlot droppedSlot,
                            const glm::vec3& position, const glm::vec3& velocity, const glm::quat& rotation,
                            int reserveAmmo, int ammo) {
    if (_gamePlayer) _gamePlayer->EquipWeapon(nextSlot);
    Game_Interwork::update_DROP_ITEM(static_cast<int>(nextSlot), static_cast<int>(droppedSlot), position,
                                     velocity, rotation, reserveAmmo, ammo);
}

namespace {

// Whether the player has switched weapons since sending a request. `switchCountAtRequest` is how often the
// player had switched weapons until then.
bool HasSwitchedWeapons(const GameWeaponSlotMgr& slots, int switchCountAtRequest) {
    return slots.weaponSwitchCount != switchCountAtRequest;
}

}  // namespace

bool GameMode::SendGetDropItem(Game3rdPlayer& sender, int itemUid, eEquipSlot slot, bool equip, int price) {
    if (_pendingPickup) return false;
    RequestPickup(sender.weaponSlotMgr.get(), itemUid, slot, equip, price);
    return true;
}

// Asks the server for a weapon on the ground. In a raid, the weapon costs `price` points.
void GameMode::RequestPickup(const Ref<GameWeaponSlotMgr>& playerWeapons, int itemUid, eEquipSlot slot,
                             bool equip, int price) {
    const Ref<GameMode> mode = this;  // null if the match has ended before the answer arrives
    // Tells later whether the player has switched weapons, and no longer wants to hold the requested one.
    const int switchCountAtRequest = playerWeapons->weaponSwitchCount;
    _pendingPickup = {
        .uid = itemUid, .price = price, .slot = slot, .weaponSwitchCount = switchCountAtRequest};
    const auto onAnswer = [mode, playerWeapons, itemUid, switchCountAtRequest](int resultCode,
                                                                               const GrantedWeapon& weapon) {
        if (!mode) return;
        const bool isGranted = resultCode == eRtn_Success;
        mode->FinishPickup(itemUid, isGranted);  // pays the price if granted
        if (isGranted && playerWeapons) mode->ReceiveWeapon(*playerWeapons, weapon, switchCountAtRequest);
    };
    SendPickupRequest(itemUid, slot, equip, onAnswer);
}

// Sends the request for a weapon on the ground. `onAnswer` gets the result code, which is 0 for success, and
// the weapon.
void GameMode::SendPickupRequest(int itemUid, eEquipSlot slot, bool equip,
                                 std::function<void(int resultCode, const GrantedWeapon& weapon)> onAnswer) {
    const auto onServerAnswer = [onAnswer = std::move(onAnswer)](int resultCode, int uid, int weaponItemID,
                                                                 int weaponSlot, int reserveAmmo, int ammo,
                                                                 int magazineSize, bool equip) {
        onAnswer(resultCode, {uid, weaponItemID, weaponSlot, reserveAmmo, ammo, magazineSize, equip});
    };
    Game_Interwork::req_get_drop_item(itemUid, static_cast<int>(slot), equip, onServerAnswer);
}

// Puts a weapon that the local player has picked up into its slot. The player also takes the weapon in hand
// if the player wanted that and hasn't switched weapons since, or if the slot is the one in hand.
void GameMode::ReceiveWeapon(const GameWeaponSlotMgr& slots, const GrantedWeapon& weapon,
                             int switchCountAtRequest) {
    const bool isEquipStillWanted = weapon.equip && !HasSwitchedWeapons(slots, switchCountAtRequest);
    const bool replacesWeaponInHand = slots.curSlot == static_cast<eEquipSlot>(weapon.slot);
    const bool equip = isEquipStillWanted || replacesWeaponInHand;
    OnRecevieSetGetDropItem(eRtn_Success, weapon.uid, weapon.itemID, weapon.slot, weapon.reserveAmmo,
                            weapon.ammo, weapon.magazineSize, equip);
}

// Lets the player ask again for a weapon on the ground or for a box of a raid. Only one of them has this uid,
// and the other call has no effect.
static void AllowPickupAgain(int itemUid) {
    DropItemElement::AllowPickupAgain(itemUid);
    InteractItemElement::AllowPickupAgain(itemUid);
}

// Ends the wait for an item that the local player has asked for. A granted item is paid. After a refusal, the
// player gets back the weapon that was dropped to make room, and can ask again.
void GameMode::FinishPickup(int itemUid, bool isGranted) {
    if (!_pendingPickup || _pendingPickup->uid != itemUid) return;
    const PendingPickup pickup = *_pendingPickup;
    _pendingPickup.reset();
    if (isGranted) return SpendPoints(pickup.price);
    RequestDroppedWeaponBack(pickup);
    AllowPickupAgain(itemUid);
}

// The server has refused a new weapon. If the local player has dropped the old weapon to make room, requests
// the old weapon back. The player takes it in hand again, unless the player has switched weapons in the
// meantime.
void GameMode::RequestDroppedWeaponBack(const PendingPickup& pickup) {
    const auto localPlayer = _gamePlayer ? _gamePlayer->GetMy3rdPlayer() : nullptr;
    if (!localPlayer || pickup.droppedItemUid == 0) return;
    const bool equip = !HasSwitchedWeapons(*localPlayer->weaponSlotMgr, pickup.weaponSwitchCount);
    SendGetDropItem(*localPlayer, pickup.droppedItemUid, pickup.slot, equip);
}

void GameMode::SendDropC4(Game3rdPlayer& sender, eEquipSlot nextEquipSlot, const glm::vec3& position,
                          const glm::vec3& velocity, const glm::quat& rotation) {
    if (_gamePlayer) _gamePlayer->SendChangeWeaponSlot(nextEquipSlot);
    Game_Interwork::update_DROP_C4(sender.playerIndex, position, velocity, rotation);
}

void GameMode::SendExplosion(int weaponItemID, const glm::vec3& position,
                             const std::vector<int>& hitCharIndices) {
    Game_Interwork::update_EXPLOSION_LAUNCHER(weaponItemID, position, hitCharIndices);
}
void GameMode::SendSuicide() { Game_Interwork::update_SUICIDE(); }
void GameMode::SendBreakObject(int objectNumber) { Game_Interwork::update_BREAK_OBJECT(objectNumber); }
void GameMode::SendUseObject(int objectNumber, int state) {
    Game_Interwork::update_USE_OBJECT(objectNumber, state);
}

// Tells the server that this client has loaded a running match, and asks for the match's present state.
void GameMode::SendIntrusionLoadingEnd() {
    const auto onAnswer = [this](const std::string& answer) {
        const bool isInMatch = _subscriptionOwner != nullptr;  // the player may have left in the meantime
        if (isInMatch) OnReceiveIntrusionLoadingEnd(answer);
    };
    Game_Interwork::REQ_INTRUSION_LOADING_END({this, onAnswer});
}

// ---- voices ----

// Whether enemies, too, hear this voice line of a player. They only hear the one about the bomb.
static bool IsForBothTeams(PlayerVoiceType call) {
    constexpr auto kBombCall = PlayerVoiceType::C4Deplite;
    return call == kBombCall;
}

// Answers whether the local player has just heard the same call, from any player.
bool GameMode::WasHeardRecently(PlayerVoiceType call) const {
    constexpr double kSecondsBetweenRepeats = 6;
    const auto lastTime = _lastVoiceTimes.find(call);
    return lastTime != _lastVoiceTimes.end() &&
           World::current->clock.realTime - lastTime->second < kSecondsBetweenRepeats;
}

// Lets the local player hear what a player calls out. Calls of enemies to their teammates stay silent, and so
// do calls that have just been heard.
void GameMode::PlayVoiceSound(int charIndex, PlayerVoiceType voiceType) {
    if (!_gamePlayer || !_3rdPlayers.contains(charIndex)) return;
    const Player speaker = _3rdPlayers.at(charIndex);
    if (!IsForBothTeams(voiceType) && !IsSameTeam(*_gamePlayer, *speaker)) return;
    if (WasHeardRecently(voiceType)) return;
    _lastVoiceTimes[voiceType] = World::current->clock.realTime;
    speaker->PlayVoice(voiceType);
}
