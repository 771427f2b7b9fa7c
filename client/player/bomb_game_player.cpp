#include "client/player/bomb_game_player.h"

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/match/bomb_game_mode.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/match/game_interwork.h"
#include "client/match/match_events.h"
#include "client/player/game_player_object.h"
#include "client/player/input/touch_input.h"
#include "client/player/weapons/game_weapon_slot_mgr.h"
#include "engine/physics/casts.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;
using Cameras = GameCameraManager;

REGISTER_COMPONENT(BombGamePlayer)

namespace {

constexpr float kPlantingTime = 5, kDefusingTime = 7;          // seconds
constexpr int kPlantingTextID = 1430, kDefusingTextID = 1431;  // texts above the progress bar

}  // namespace

void BombGamePlayer::OnRespawn(const glm::vec3& pos, const glm::quat& rotation) {
    GamePlayer::OnRespawn(pos, rotation);
    playerBombState = PLAYER_BOMB_NONE;
    _CanInterectC4 = false;
    _actionButton = {};
}

void BombGamePlayer::ChangeWeapon(const Weapon& weapon) {
    GamePlayer::ChangeWeapon(weapon);
    SetToCancleState();
}

void BombGamePlayer::SetCanInterectC4(bool TF) { _CanInterectC4 = TF || PlayerRule == BombRule::Defense; }

void BombGamePlayer::SetPlayerInBombsite(bool isInBombsite, int bombsiteIndex) {
    PlayerInBombsite = isInBombsite ? bombsiteIndex : -1;
}

// Whether there is ground below the player that the bomb can lie on.
bool BombGamePlayer::HasFloor() const {
    constexpr float kMaxDepth = 10;
    return bool(CastRay(_PlayerObj->Position() + glm::vec3(0, 0.5f, 0), {0, -1, 0}, kMaxDepth,
                        World::current->layers.Mask({"WorldModel"})));
}

// Whether the player stands next to the planted bomb. `dropedC4` is the bomb that lies on the ground, whether
// it was dropped or planted.
bool BombGamePlayer::IsNearPlantedBomb() const {
    constexpr float kMaxDistance = 4;
    const auto* mode = BombGameMode::Current();
    const bool isPlanted =
        mode && mode->dropedC4 && mode->dropedC4->IsPlanted() && mode->DroppedC4ActiveSelf();
    if (!isPlanted) return false;
    const glm::vec3 bombPosition = mode->GetDroppedC4Transform()->WorldPose().position;
    return glm::distance(bombPosition, _PlayerObj->Position()) < kMaxDistance;
}

// Whether the player could start to defuse the bomb: he defends, isn't busy with the bomb already, and stands
// next to it or looks at it from nearby.
bool BombGamePlayer::CheckCanDefuseBomb() const {
    constexpr float kLookingDistance = 5;
    const bool isAttacker = PlayerRule == BombRule::Attack, isBusy = playerBombState != PLAYER_BOMB_NONE;
    if (isAttacker || isBusy) return false;
    if (IsNearPlantedBomb()) return true;
    return bool(CastRay(Cameras::ViewPosition(), Cameras::ViewDirection(), kLookingDistance,
                        {World::current->layers.Mask({"C4"}), Triggers::Hit}));
}

// ---- the frame ----

// Runs in every frame, and tells the HUD whether to show the buttons for planting and defusing.
void BombGamePlayer::UpdateCheckInput() {
    _isActionKeyDown = false;
    GamePlayer::UpdateCheckInput();
    if (_bDead) return SetToCancleState();
    UpdateActionButton();
    UpdateAction();
    MatchEvents::Instance().canPlant(CanPlant());
    MatchEvents::Instance().canDefuse(playerBombState == PLAYER_BOMB_DEFUSE || CheckCanDefuseBomb());
}

void BombGamePlayer::UpdateActionButton() {
    const auto touchInput = MatchEvents::Instance().touchInput;
    const bool isDown = _isActionKeyDown || (touchInput && touchInput->IsBombButtonDown);
    if (isDown && Define::QivClient()->CanInputPlayer())
        _actionButton.Press();
    else
        _actionButton.Release();
}

bool BombGamePlayer::IsMoving() const {
    return movement.GetIsMoved() || movement.GetInAirState() == PLAYER_JUMP_STATE;
}

// Starts to plant or defuse when the button is pressed, and stops when it is released or the player moves.
void BombGamePlayer::UpdateAction() {
    if (playerBombState == PLAYER_BOMB_NONE) return TryStartAction();
    if (IsMoving() || !_actionButton.IsActive() || !HasFloor()) SetToCancleState();
}

// Plants or defuses the bomb if the player has just pressed the button, stands still, and is allowed to.
void BombGamePlayer::TryStartAction() {
    if (!_actionButton.HasUnusedPress() || IsMoving() || movement.IsInAir()) return;
    const WEAPON_HANDACT act = GetHandAct();
    // Changing to another weapon would cancel planting or defusing at once.
    const bool isWeaponChanging =
        act == HANDACT_SELECT || act == HANDACT_READYACT_END || Mode().IsPickupPending();
    if (isWeaponChanging) return;
    if (CheckCanDefuseBomb())
        StartDefuseBomb();
    else if (CanPlant())
        SetToPlaceState(_PlayerObj->Position(), ToEuler(Cameras::ViewRotation()));
}

// ---- planting ----

void BombGamePlayer::ActionByModeItem() {
    ClearAssistAim();
    OnCommandOn_Action();
}

// Whether the player is an attacker who carries the bomb (C4), and stands in a bomb site (_CanInterectC4).
// c4HavePlayerIndex is the number of the player who carries the bomb.
bool BombGamePlayer::CanPlant() const {
    const auto* mode = BombGameMode::Current();
    if (!mode || PlayerRule != BombRule::Attack || !_CanInterectC4) return false;
    const auto slots = weaponSlotMgr();
    const auto bomb = slots ? slots->GetPlayerWeapon(kBombSlot) : nullptr;
    const bool hasBomb = bomb && bomb->enable && mode->c4HavePlayerIndex == m_nPlayerIndex;
    return hasBomb && HasFloor();
}

void BombGamePlayer::SetToPlaceState(const glm::vec3& position, const glm::vec3& angles) {
    const auto* mode = BombGameMode::Current();
    const bool isPlantedAlready = mode && mode->CurrentBombSite() != BOBMSITE_NONE;
    if (mode && !isPlantedAlready) StartPlanting(position, angles);
}

// Starts to plant the bomb, and tells the server, by the functions of Game_Interwork. The bomb is planted
// once the progress bar is full.
void BombGamePlayer::StartPlanting(const glm::vec3& position, const glm::vec3& angles) {
    if (weaponSlotMgr()->curSlot != kBombSlot) SendChangeWeaponSlot(kBombSlot);
    playerBombState = PLAYER_BOMB_SETUP;
    _actionButton.ConsumePress();
    PlayPVAnimation(PV_ANIM_IDX_CUSTOM_A);             // the player's own arms plant the bomb
    Game_Interwork::update_START_BATTLE_ENGAGEMENT();  // planting counts as joining the fight
    Game_Interwork::update_START_SETUP_C4(PlayerInBombsite, position, angles);
    SendSyncGVAnimType(GVSync_Custom_A);  // shows the planting to the other players
    const auto finishPlanting = [this, position, angles] { DonePlaceC4(position, angles); };
    MatchEvents::Instance().progressStarted(kPlantingTextID, kPlantingTime, {this, finishPlanting});
}

// Called when the progress bar is full. Tells the server that the bomb is planted.
void BombGamePlayer::DonePlaceC4(const glm::vec3& position, const glm::vec3& angles) {
    if (_bDead || playerBombState != PLAYER_BOMB_SETUP) return;
    Game_Interwork::update_FINISH_SETUP_C4(position, angles, PlayerInBombsite);
    EndAction();
    PutAwayC4();
}

// Changes to the weapon that the player asked for while he held the bomb, otherwise to his previous weapon,
// otherwise to the first that he has.
void BombGamePlayer::PutAwayC4() {
    if (_bDead || !_my3rdPlayer) return;
    const auto slots = weaponSlotMgr();
    if (!slots || slots->curSlot != kBombSlot) return;
    if (SelectedSlot() != kBombSlot) return SendChangeWeaponSlot(SelectedSlot());
    if (!ChangePreWeapon()) SendChangeWeaponSlot(slots->GetFirstEquipSlot());
}

// ---- defusing ----

void BombGamePlayer::StartDefuseBomb() {
    if (playerBombState != PLAYER_BOMB_NONE) return;
    playerBombState = PLAYER_BOMB_DEFUSE;
    _actionButton.ConsumePress();
    Game_Interwork::update_START_DEFUSE_C4(PlayerInBombsite);
    MatchEvents::Instance().progressStarted(kDefusingTextID, kDefusingTime,
                                            {this, &BombGamePlayer::DoneDefuse});
}

void BombGamePlayer::DoneDefuse() {
    if (playerBombState != PLAYER_BOMB_DEFUSE) return;
    EndAction();
    Game_Interwork::update_FINISH_DEFUSE_C4(PlayerInBombsite);
}

// ---- finishing and cancelling ----

void BombGamePlayer::EndAction() {
    playerBombState = PLAYER_BOMB_NONE;
    _actionButton.Cancel();
    _fireButton.Cancel();  // otherwise the next weapon would fire, if the player still holds the button
    MatchEvents::Instance().progressEnded();
}

void BombGamePlayer::SetToCancleState() {
    if (playerBombState != PLAYER_BOMB_NONE) CancelAction(playerBombState);
}

// Stops planting or defusing before it is finished. The functions of Game_Interwork tell the server, and
// SendSyncGVAnimType ends the animation that the other players see.
void BombGamePlayer::CancelAction(PlayerBombState action) {
    const bool wasPlanting = action == PLAYER_BOMB_SETUP;
    EndAction();
    if (wasPlanting) {
        if (weaponSlotMgr()->curSlot == kBombSlot) PlayPVAnimation(PV_ANIM_IDX_IDLE);
        Game_Interwork::update_CANCEL_SETUP_C4(PlayerInBombsite);
        SendSyncGVAnimType(GVSync_C4_SetUp_Cancel);
    } else {
        Game_Interwork::update_CANCEL_DEFUSE_C4(PlayerInBombsite);
        SendSyncGVAnimType(GVSync_C4_Defuse_Cancel);
    }
}
