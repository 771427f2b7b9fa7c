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

constexpr float kPlanting = 5, kDefusing = 7;  // seconds
constexpr int kPlantingText = 1430, kDefusingText = 1431;
constexpr eEquipSlot kC4Slot = eEquipSlot::MODEITEMSLOT1;

}  // namespace

void BombGamePlayer::OnRespawn(const glm::vec3& pos, const glm::quat& rot) {
    GamePlayer::OnRespawn(pos, rot);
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

bool BombGamePlayer::HasFloor() const {
    return bool(CastRay(_PlayerObj->Position() + glm::vec3(0, 0.5f, 0), {0, -1, 0}, 10,
                        World::current->layers.Mask({"WorldModel"})));
}

// He looks at it, or stands at it.
bool BombGamePlayer::CheckCanDefuseBomb() const {
    constexpr float kAtHisFeet = 4;
    if (PlayerRule == BombRule::Attack || playerBombState != PLAYER_BOMB_NONE) return false;
    const auto* mode = BombGameMode::Current();
    if (mode && mode->dropedC4 && mode->dropedC4->IsPlanted() && mode->DroppedC4ActiveSelf() &&
        glm::distance(mode->GetDroppedC4Transform()->Global().position, _PlayerObj->Position()) < kAtHisFeet)
        return true;
    return bool(CastRay(Cameras::ViewPosition(), Cameras::ViewDirection(), 5,
                        {World::current->layers.Mask({"C4"}), Triggers::Hit}));
}

// ---- the frame ----

void BombGamePlayer::UpdateCheckInput() {
    _isActing = false;
    GamePlayer::UpdateCheckInput();
    if (_bDead) return SetToCancleState();
    const auto thumbs = MatchEvents::Instance().touchInput;
    if ((_isActing || (thumbs && thumbs->IsAction)) && Define::QivClient()->CanInputPlayer())
        _actionButton.Press();
    else
        _actionButton.Release();
    UpdateAction();
    MatchEvents::Instance().canPlant(CanPlant());
    MatchEvents::Instance().canDefuse(playerBombState == PLAYER_BOMB_DEFUSE || CheckCanDefuseBomb());
}

void BombGamePlayer::UpdateAction() {
    const bool moves = movement.GetIsMoved() || movement.GetInAirState() == PLAYER_JUMP_STATE;
    if (playerBombState != PLAYER_BOMB_NONE) {
        if (moves || !_actionButton.IsActive() || !HasFloor()) SetToCancleState();
        return;
    }
    const WEAPON_HANDACT act = GetHandAct();
    const bool isNextWeaponNear =  // it would break it off
        act == HANDACT_SELECT || act == HANDACT_READYACT_END || Mode().IsPickupPending();
    if (moves || !_actionButton.IsPending() || movement.IsInAir() || isNextWeaponNear) return;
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

bool BombGamePlayer::CanPlant() const {
    const auto* mode = BombGameMode::Current();
    const auto slots = weaponSlotMgr();
    const auto bomb = slots ? slots->GetPlayerWeapon(kC4Slot) : nullptr;
    return PlayerRule == BombRule::Attack && _CanInterectC4 && mode &&
           mode->c4HavePlayerIndex == m_nPlayerIndex && bomb && bomb->enable && HasFloor();
}

void BombGamePlayer::SetToPlaceState(const glm::vec3& Pos, const glm::vec3& Rot) {
    const auto* mode = BombGameMode::Current();
    if (!mode || mode->CurrentBombSite() != BOBMSITE_NONE) return;
    if (weaponSlotMgr()->curSlot != kC4Slot) SendChangeWeaponSlot(kC4Slot);
    playerBombState = PLAYER_BOMB_SETUP;
    _actionButton.Consume();
    PlayPVAnimation(PV_ANIM_IDX_CUSTOM_A);
    Game_Interwork::update_START_BATTLE_ENGAGEMENT();
    Game_Interwork::update_START_SETUP_C4(PlayerInBombsite, Pos, Rot);
    SendSyncGVAnimType(GVSync_Custom_A);
    MatchEvents::Instance().progressStarted(kPlantingText, kPlanting,
                                            {this, [this, Pos, Rot] { DonePlaceC4(Pos, Rot); }});
}

void BombGamePlayer::DonePlaceC4(const glm::vec3& Pos, const glm::vec3& Rot) {
    if (_bDead || playerBombState != PLAYER_BOMB_SETUP) return;
    Game_Interwork::update_FINISH_SETUP_C4(Pos, Rot, PlayerInBombsite);
    EndAction();
    PutAwayC4();
}

void BombGamePlayer::PutAwayC4() {
    const auto slots = _bDead || !_my3rdPlayer ? nullptr : weaponSlotMgr();
    if (!slots || slots->curSlot != kC4Slot) return;
    if (RequestedSlot() != kC4Slot) return SendChangeWeaponSlot(RequestedSlot());
    if (!ChangePreWeapon()) SendChangeWeaponSlot(slots->GetFirstEquipSlot());
}

// ---- defusing ----

void BombGamePlayer::StartDefuseBomb() {
    if (playerBombState != PLAYER_BOMB_NONE) return;
    playerBombState = PLAYER_BOMB_DEFUSE;
    _actionButton.Consume();
    Game_Interwork::update_START_DEFUSE_C4(PlayerInBombsite);
    MatchEvents::Instance().progressStarted(kDefusingText, kDefusing, {this, &BombGamePlayer::DoneDefuse});
}

void BombGamePlayer::DoneDefuse() {
    if (playerBombState != PLAYER_BOMB_DEFUSE) return;
    EndAction();
    Game_Interwork::update_FINISH_DEFUSE_C4(PlayerInBombsite);
}

// ---- what ends it early ----

void BombGamePlayer::EndAction() {
    playerBombState = PLAYER_BOMB_NONE;
    _actionButton.Cancel();
    _fireButton.Cancel();  // or the next weapon would go on with it
    MatchEvents::Instance().progressEnded();
}

void BombGamePlayer::SetToCancleState() {
    const PlayerBombState was = playerBombState;
    if (was == PLAYER_BOMB_NONE) return;
    EndAction();
    if (was == PLAYER_BOMB_SETUP) {
        if (weaponSlotMgr()->curSlot == kC4Slot) PlayPVAnimation(PV_ANIM_IDX_IDLE);
        Game_Interwork::update_CANCEL_SETUP_C4(PlayerInBombsite);
        SendSyncGVAnimType(GVSync_C4_SetUp_Cancel);
    } else {
        Game_Interwork::update_CANCEL_DEFUSE_C4(PlayerInBombsite);
        SendSyncGVAnimType(GVSync_C4_Defuse_Cancel);
    }
}
