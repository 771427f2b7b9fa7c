// The local player of a bomb match: where and when he may plant or defuse, and what ends it early.
#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/hud/nhud_c4_have_ui.h"
#include "client/hud/nhud_manager.h"
#include "client/hud/nhud_mobile_input_ui.h"
#include "client/hud/nhud_progress_bar.h"
#include "client/items/item_manager.h"
#include "client/match/bomb_game_mode.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/match/game_interwork.h"
#include "client/player/game_player_object.h"
#include "client/player/mode_players.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "engine/input/controls.h"
#include "engine/physics/casts.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;
using Cameras = GameCameraManager;
using CameraType = Cameras::CameraType;

REGISTER_COMPONENT(BombGamePlayer)

namespace {

constexpr float kPlanting = 5, kDefusing = 7;  // seconds
constexpr int kPlantingText = 1430, kDefusingText = 1431;
constexpr eEquipSlot kC4Slot = eEquipSlot::MODEITEMSLOT1;

const WEAPONINFO* C4() { return WeaponButeManager::GetWeaponInfo(ItemManager::GetFixedItemID(eFixedItem::C4)); }
glm::vec3 Eye() { return Cameras::Instance().GetCameraPosition(CameraType::GameCamera, false); }
glm::quat Look() { return Cameras::Instance().GetCameraRotation(CameraType::GameCamera, false); }

bool Moves() {
    const Controls& controls = Controls::Now();
    for (const int key : {int('w'), int('a'), int('s'), int('d'), int(keys::Space)})
        if (controls.Held(key)) return true;
    return false;
}

template <class T>
void HideHud() {
    if (const auto element = NHUDManager::Find<T>()) element->Hide();
}

}  // namespace

void BombGamePlayer::Initialize() { GamePlayer::Initialize(); }

void BombGamePlayer::OnRespawn(const glm::vec3& pos, const glm::quat& rot) {
    GamePlayer::OnRespawn(pos, rot);
    playerBombState = PLAYER_BOMB_NONE;
    _CanInterectC4 = _isDefusingBomb = false;
}

void BombGamePlayer::SetDeadState(bool dead) {
    GamePlayer::SetDeadState(dead);
    HideHud<NHUDC4HaveUi>();
}

void BombGamePlayer::SendChangeWeaponSlot(eEquipSlot slot) {
    GamePlayer::SendChangeWeaponSlot(slot);
    CheckCancelC4SetUpDefuse(false);
}

void BombGamePlayer::SetCanInterectC4(bool TF) { _CanInterectC4 = TF || PlayerRule == BombRule::Defense; }
void BombGamePlayer::SetPlayerInBombsite(bool isInBombsite, int bombsiteIndex) {
    PlayerInBombsite = isInBombsite ? bombsiteIndex : -1;
}

bool BombGamePlayer::HasFloor() const {
    return bool(CastRay(_PlayerObj->Position() + glm::vec3(0, 0.5f, 0), {0, -1, 0}, 10,
                        World::now->layers.Mask({"WorldModel"})));
}

bool BombGamePlayer::CheckCanDefuseBomb() const {
    if (PlayerRule == BombRule::Attack || playerBombState != PLAYER_BOMB_NONE) return false;
    return bool(CastRay(Eye(), Look() * glm::vec3(0, 0, 1), 5, {World::now->layers.Mask({"C4"}), Triggers::Hit}));
}

// ---- the frame ----

void BombGamePlayer::UpdateCheckInput() {
    GamePlayer::UpdateCheckInput();
    if (_bDead) return CheckCancelC4SetUpDefuse(false);
    if (!Define::QivClient()->CanInputPlayer()) return;
    if (playerBombState != PLAYER_BOMB_NONE && (Moves() || _movePower != 0)) SetToCancleState();
    if (playerBombState == PLAYER_BOMB_DEFUSE && !HasFloor()) SetToCancleState();
    if (!_isDefusingBomb) _canDefuseBomb = CheckCanDefuseBomb();
    if (!isMouseInput) UpdateKeyboardStart();
    if (const auto thumbs = NHUDManager::Find<NHUDMobileInputUI>()) thumbs->EnableDisarmBomb(_canDefuseBomb);
}

void BombGamePlayer::UpdateKeyboardStart() {
    if (!Controls::Now().Pressed('e') || GetHandAct() == HANDACT_SELECT || !_CanInterectC4 ||
        m_ePlayerInAirState != PLAYER_INAIR_NONE_STATE)
        return;
    isKeyBoardInput = true;
    if (PlayerRule == BombRule::Defense) {
        if (_canDefuseBomb) StartDefuseBomb();
        return;
    }
    const auto* mode = BombGameMode::Now();
    const auto bomb = weaponSlotMgr()->GetPlayerWeapon(kC4Slot);
    if (mode && mode->c4HavePlayerIndex == m_nPlayerIndex && bomb && bomb->enable &&
        playerBombState == PLAYER_BOMB_NONE && HasFloor())
        SetToPlaceState(_PlayerObj->Position(), ToAngles(Look()));
}

// ---- planting ----

bool BombGamePlayer::ActionByModeItem() {
    if (!_isFirstShot || !BombGameMode::Now() || GetHandAct() == HANDACT_SELECT) return false;
    isMouseInput = true;
    ClearAssistAim();
    if (!_CanInterectC4 || playerBombState != PLAYER_BOMB_NONE || !HasFloor()) return true;
    SetToPlaceState(_PlayerObj->Position(), ToAngles(Look()));
    _isFirstShot = false;
    return true;
}

void BombGamePlayer::SetToPlaceState(const glm::vec3& Pos, const glm::vec3& Rot) {
    const auto* mode = BombGameMode::Now();
    if (!mode || mode->CurrentBombSite() != BOBMSITE_NONE) return;
    if (weaponSlotMgr()->curSlot != kC4Slot) SendChangeWeaponSlot(kC4Slot);
    playerBombState = PLAYER_BOMB_SETUP;
    PlayPVAnimation(PV_ANIM_IDX_CUSTOM_A, C4(), false, 1);
    Game_Interwork::update_START_BATTLE_ENGAGEMENT();
    Game_Interwork::update_START_SETUP_C4(PlayerInBombsite, Pos, Rot);
    SendSyncGVAnimType(GVSync_Custom_A);
    if (const auto bar = NHUDManager::Find<NHUDProgressBar>())
        bar->ShowProgress(kPlantingText, kPlanting, {this, [this, Pos, Rot] { DonePlaceC4(Pos, Rot); }});
}

void BombGamePlayer::DonePlaceC4(const glm::vec3& Pos, const glm::vec3& Rot) {
    if (_bDead || playerBombState != PLAYER_BOMB_SETUP) return;
    Game_Interwork::update_FINISH_SETUP_C4(Pos, Rot, PlayerInBombsite);
    EndAction();
    if (!ChangePreWeapon()) {
        Weapon first;
        ChangeWeaponSlot(weaponSlotMgr()->GetFirstEquipSlot(first));
    }
    HideHud<NHUDC4HaveUi>();
}

// ---- defusing ----

void BombGamePlayer::StartDefuseBomb() {
    if (playerBombState != PLAYER_BOMB_NONE) return;
    _isDefusingBomb = true;
    playerBombState = PLAYER_BOMB_DEFUSE;
    Game_Interwork::update_START_DEFUSE_C4(PlayerInBombsite);
    if (const auto bar = NHUDManager::Find<NHUDProgressBar>())
        bar->ShowProgress(kDefusingText, kDefusing, {this, &BombGamePlayer::DoneDefuse});
}

void BombGamePlayer::DoneDefuse() {
    if (playerBombState != PLAYER_BOMB_DEFUSE) return;
    EndAction();
    Game_Interwork::update_FINISH_DEFUSE_C4(PlayerInBombsite);
}

// ---- what ends it early ----

void BombGamePlayer::EndAction() {
    playerBombState = PLAYER_BOMB_NONE;
    isMouseInput = isKeyBoardInput = _isDefusingBomb = false;
    HideHud<NHUDProgressBar>();
}

void BombGamePlayer::SetToCancleState() {
    const PlayerBombState was = playerBombState;
    EndAction();
    if (was == PLAYER_BOMB_SETUP) {
        PlayPVAnimation(PV_ANIM_IDX_IDLE, C4(), false, 1);
        Game_Interwork::update_CANCEL_SETUP_C4(PlayerInBombsite);
        SendSyncGVAnimType(GVSync_C4_SetUp_Cancel);
    } else if (was == PLAYER_BOMB_DEFUSE) {
        Game_Interwork::update_CANCEL_DEFUSE_C4(PlayerInBombsite);
        SendSyncGVAnimType(GVSync_C4_Defuse_Cancel);
    }
}

// Death, another weapon and the end of the round: the server knows of these without being told.
void BombGamePlayer::CheckCancelC4SetUpDefuse(bool /*isChangeSlot*/) {
    if (playerBombState == PLAYER_BOMB_NONE) return;
    const bool plants = playerBombState == PLAYER_BOMB_SETUP;
    EndAction();
    SendSyncGVAnimType(plants ? GVSync_C4_SetUp_Cancel : GVSync_C4_Defuse_Cancel);
    const auto* mode = BombGameMode::Now();
    if (!plants && mode && mode->dropedC4) mode->dropedC4->StopDiffuseSound();
}

void BombGamePlayer::OnTriggerReleased() {
    if (PlayerRule != BombRule::Attack || playerBombState != PLAYER_BOMB_SETUP || !isMouseInput) return;
    SetToCancleState();
}
