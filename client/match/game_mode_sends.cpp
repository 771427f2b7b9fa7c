// What the server hears of the local player, where modes without a server do something else instead. Shots,
// reloads and the work on a bomb don't come through here: game_player.cpp and bomb_game_player.cpp send them.
#include "client/core/qiv_client.h"
#include "client/match/game_interwork.h"
#include "client/match/game_mode.h"
#include "client/net/protocol/joining_protocol.h"
#include "client/player/game_player.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/world/map/drop_item_element.h"
#include "client/world/map/interact_item_element.h"
#include "engine/scene/world.h"

using namespace engine;

void GameMode::SendEnterWorld() { Game_Interwork::update_ENTER_WORLD(); }
void GameMode::SendExitWorld() { Game_Interwork::update_EXIT_WORLD(); }
void GameMode::SendLoadingEnd() { Game_Interwork::update_LOADING_END(); }
void GameMode::SendChangeWeaponSlot(Game3rdPlayer&, eEquipSlot _weaponSlot) {
    Game_Interwork::update_CHANGE_WEAPON_SLOT(static_cast<int>(_weaponSlot));
}
void GameMode::SendHitGrenade(int AttackerIndex, const glm::vec3& boomPos, int weaponIndex,
                              int hitCharIndex) {
    Game_Interwork::update_HIT_GRENADE(AttackerIndex, boomPos, weaponIndex, hitCharIndex);
}
void GameMode::SendPlayerPoseState(Game3rdPlayer&, CharPoseState poseState) {
    Game_Interwork::update_PLAYER_POS_STATE(static_cast<int>(poseState));
}
void GameMode::SendKnifeAttack(Game3rdPlayer&, int attackType, int weaponIndex, int hitCharIndex, int hitNode,
                               const glm::vec3& shotDir) {
    Game_Interwork::update_KNIFE_ATTACK(attackType, weaponIndex, hitCharIndex, hitNode, shotDir);
}
void GameMode::SendVelocityRotation(const glm::vec3& _pos, const glm::vec3& _vel, const glm::quat& _rot) {
    Game_Interwork::update_VELOCITY_ROTATION(_pos, _vel, _rot);
}
void GameMode::SendGvAnimType(Game3rdPlayer&, int _type) { Game_Interwork::update_SYNC_GV_ANIM_TYPE(_type); }
void GameMode::SendRadioMessage(int voiceCategory, int voiceType) {
    Game_Interwork::update_RADIO_MESSAGE(voiceCategory, voiceType);
}
void GameMode::SendUserZoomStep(Game3rdPlayer& sender, int step) {
    sender.SetCurZoomStep(static_cast<std::int16_t>(step));
    Game_Interwork::update_USER_ZOOM_STEP(step);
}

void GameMode::SendDropItem(Game3rdPlayer&, eEquipSlot _nextEquipSlot, eEquipSlot _dropSlot,
                            const glm::vec3& _pos, const glm::vec3& _vel, const glm::quat& _rot, int maxAmmo,
                            int curAmmo) {
    if (_gamePlayer) _gamePlayer->EquipWeapon(_nextEquipSlot);
    Game_Interwork::update_DROP_ITEM(static_cast<int>(_nextEquipSlot), static_cast<int>(_dropSlot), _pos,
                                     _vel, _rot, maxAmmo, curAmmo);
}

bool GameMode::SendGetDropItem(Game3rdPlayer& sender, int _guid, eEquipSlot _slot, bool _change, int points) {
    if (_pendingPickup) return false;
    const Ref<GameMode> mode = this;
    const Ref<GameWeaponSlotMgr> slots = sender.weaponSlotMgr.get();
    _pendingPickup = {.uid = _guid, .points = points, .slot = _slot, .selectionCount = slots->selectionCount};
    const auto take = [mode, _guid, slots, changes = slots->selectionCount](int result, int guid, int item,
                                                                            int slot, int maxAmmo, int ammo,
                                                                            int magazine, bool change) {
        if (mode) mode->FinishPickup(_guid, result == 0);
        if (!mode || !slots) return;
        change = (change && slots->selectionCount == changes) ||   // else he has taken up another one since
                 slots->curSlot == static_cast<eEquipSlot>(slot);  // which this one replaces
        mode->OnRecevieSetGetDropItem(result, guid, item, slot, maxAmmo, ammo, magazine, change);
    };
    Game_Interwork::req_get_drop_item(_guid, static_cast<int>(_slot), _change, take);
    return true;
}

// What he didn't get is his to ask for again, if it is still there.
void GameMode::FinishPickup(int uid, bool hasIt) {
    if (!_pendingPickup || _pendingPickup->uid != uid) return;
    const Find find = *std::exchange(_pendingPickup, std::nullopt);
    if (hasIt) return SpendPoints(find.points);
    if (const auto mine = _gamePlayer ? _gamePlayer->GetMy3rdPlayer() : nullptr;
        mine && find.droppedItemUid != 0)
        SendGetDropItem(*mine, find.droppedItemUid, find.slot,
                        mine->weaponSlotMgr->selectionCount == find.selectionCount);
    DropItemElement::AllowPickupAgain(uid);
    InteractItemElement::AllowPickupAgain(uid);
}

void GameMode::SendDropC4(Game3rdPlayer& sender, eEquipSlot nextEquipSlot, const glm::vec3& _pos,
                          const glm::vec3& _vel, const glm::quat& _rot) {
    if (_gamePlayer) _gamePlayer->SendChangeWeaponSlot(nextEquipSlot);  // whatever his arms do
    Game_Interwork::update_DROP_C4(sender.playerIndex, _pos, _vel, _rot);
}

void GameMode::SendExplosion(int weaponItemID, const glm::vec3& place, const std::vector<int>& hurt) {
    Game_Interwork::update_EXPLOSION_LAUNCHER(weaponItemID, place, hurt);
}
void GameMode::SendSuicide() { Game_Interwork::update_SUICIDE(); }
void GameMode::SendBreakObject(int number) { Game_Interwork::update_BREAK_OBJECT(number); }
void GameMode::SendUseObject(int number, int state) { Game_Interwork::update_USE_OBJECT(number, state); }

void GameMode::SendIntrusionLoadingEnd() {
    const auto comeIn = [this](const std::string& answer) {
        if (_subscriptionOwner) OnReceiveIntrusionLoadingEnd(answer);  // else he has left meanwhile
    };
    Game_Interwork::REQ_INTRUSION_LOADING_END({this, comeIn});
}

// ---- voices ----

void GameMode::PlayVoiceSound(int charIndex, PlayerVoiceType voiceType) {
    const auto found = _3rdPlayers.find(charIndex);
    if (found == _3rdPlayers.end() || !_gamePlayer) return;
    const Player& player = found->second;
    if (voiceType != PlayerVoiceType::C4Deplite && !IsSameTeam(*_gamePlayer, *player)) return;
    constexpr double kEcho = 6;  // nobody repeats what another one has just called
    const double now = World::current->clock.realTime;
    const auto [last, isFirst] = _lastVoiceTimes.try_emplace(voiceType, now);
    if (!isFirst && now - last->second < kEcho) return;
    last->second = now;
    player->PlayVoice(voiceType);
}
