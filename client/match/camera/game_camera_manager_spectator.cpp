// Who watches another player through his eyes sees his arms do what he does.
#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/qiv_log.h"
#include "client/data/json_loader.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/match/game_mode.h"
#include "client/match/match_events.h"
#include "client/match/qiv_scene_manager.h"
#include "client/player/game_player.h"
#include "client/player/pv_anim.h"
#include "client/player/pv_player_viewer.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "client/world/models/ak47_controller.h"
#include "client/world/models/qiv_model_object.h"
#include "client/world/sound/sound_mgr.h"

using namespace engine;

namespace {

GameMode& Mode() { return *Define::QivClient()->GetGameMode(); }
PvPlayerViewer& Viewer() { return Mode().GetPvPlayerViewer(); }

// Where they go in one by one, he does so until the server says that he is done.
void LoadNextShell() {
    constexpr int kOneByOne = GUN_RELOAD::eHasPreReload | GUN_RELOAD::eHasPostReload;
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(Viewer().currentWeapon);
    const auto player = Mode().Get3rdPlayer(GameCameraManager::Instance().currentPlayer);
    if (player && weapon && (weapon->GetGunAttribute(eGunTypeReload) & kOneByOne) == kOneByOne)
        Viewer().PlayPVAnimation(PV_ANIM_IDX_RELOAD,
                                 player->GetBuffedValue(ItemFuncType::AddReloadSpeed_Percent));
}

}  // namespace

void GameCameraManager::OnChangePVObserver() {
    QivSceneManager::UnLoadInGameLoadingScene({});
    const auto player = Mode().Get3rdPlayer(currentPlayer);
    if (!player) return;  // he has left during a cut scene
    PvPlayerViewer& viewer = Viewer();
    viewer.ChangePVModel(player->characterID);
    viewer.SetWeaponModel(player->curWeaponItemID);
    viewer.SetOnAnimationKeyEvent({this, [this](QivModelObject&, KeyType key) {
                                       if (key == KeyType::Reload && currentState == CameraState::ObservePV)
                                           LoadNextShell();
                                   }});
    Mode().OnVisibleGVModel(player, false);
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(viewer.currentWeapon);
    for (int step = 0; weapon && step <= player->curZoomStep; ++step)  // the second one only comes nearer
        viewer.SetZoom(*weapon, step, step - 1, true);
    if (player->curZoomStep <= 0 || !weapon)
        viewer.PlayPVAnimation(PV_ANIM_IDX_IDLE, 1);
    else if (weapon->isZoomAnimationAction)
        viewer.PlayPVAnimation(PV_ANIM_IDX_ZOOM, 1);
    viewer.SetSitDown(player->PoseState == CharPoseState::Pose_Sit, true);
    pvObserveObject->SetPosition(player->GetPos());
}

// What he aimed with goes with his eyes.
void GameCameraManager::OnLeavePVObserver() {
    if (const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(Viewer().currentWeapon))
        Viewer().SetZoom(*weapon, 0, 0, true);
    MatchEvents::Instance().crossHairVisibilityChanged(false, 0);
}

// Comes before the player's own record of his zoom changes.
void GameCameraManager::OnChangeZoom(int charIndex, int toZoomStep) {
    if (!IsPVObserve(charIndex)) return;
    const auto player = Mode().Get3rdPlayer(charIndex);
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(Viewer().currentWeapon);
    if (!player || !weapon) return;
    if (weapon->isZoomAnimationAction) {
        if (toZoomStep == 0 && player->curZoomStep != player->prevZoomStep)
            PlayPVAnimation(GamePlayer::GVSync_ZoomOut);
        if (toZoomStep == 1 && player->prevZoomStep != 2) PlayPVAnimation(GamePlayer::GVSync_ZoomIn);
    }
    Viewer().SetZoom(*weapon, toZoomStep, player->curZoomStep, !weapon->isZoomAnimationAction);
}

void GameCameraManager::OnPoseStateChange(int charIndex, int state) {
    if (IsPVObserve(charIndex))
        Viewer().SetSitDown(state == static_cast<int>(CharPoseState::Pose_Sit), false);
}

void GameCameraManager::OnAnimSync(int charIndex, int animType) {
    if (IsPVObserve(charIndex)) PlayPVAnimation(animType);
}

void GameCameraManager::OnReload(int charIndex) {
    const auto player = IsPVObserve(charIndex) ? Mode().Get3rdPlayer(charIndex) : nullptr;
    if (player) Viewer().StartReload(player->GetBuffedValue(ItemFuncType::AddReloadSpeed_Percent));
}

void GameCameraManager::OnReloadFinish(int charIndex) {
    if (IsPVObserve(charIndex)) Viewer().FinishReload();
}

void GameCameraManager::OnChangeWeapon(int charIndex, int weaponItemID) {
    if (!IsPVObserve(charIndex)) return;
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(weaponItemID);
    if (!weapon)
        return QivLog::LogError(
            " *** [GameCameraManager.Observer.OnChangeWeapon] targetWeapon Is Null Caller : " +
            std::to_string(charIndex) + "   weaponIndex : " + std::to_string(weaponItemID));
    Viewer().SetZoom(*weapon, 0, 0, true);
    Viewer().SetWeaponModel(weaponItemID);
    Viewer().PlayPVAnimation(PV_ANIM_IDX_SELECT, 1);
}

// Impacts and tracers only: the server hears of the hits from the one who shot.
void GameCameraManager::OnFire(int charIndex, const std::vector<glm::vec3>& directions) {
    const auto player = IsPVObserve(charIndex) ? Mode().Get3rdPlayer(charIndex) : nullptr;
    const WEAPONINFO* weapon = player ? WeaponButeManager::GetWeaponInfo(Viewer().currentWeapon) : nullptr;
    if (!weapon) return;
    const bool zoomed = player->curZoomStep > 0 && weapon->isZoomAnimationAction;
    const bool isLeft = weapon->bPairWeapon && player->ammoPerMagazine % 2 == 0;
    Viewer().PlayPVAnimation(zoomed   ? PV_ANIM_IDX_ZOOM_FIRE
                             : isLeft ? PV_ANIM_IDX_DUAL_FIRE
                                      : PV_ANIM_IDX_FIRE,
                             1);
    Define::SoundMgr().PlayOwnShot(weapon->_PVGunSoundName[0]);
    Viewer().PlayFireEffect(*weapon, isLeft);
    const glm::vec3 eye = ViewPosition();
    for (const glm::vec3& direction : directions) {
        const AttackRayResult ray =
            Mode().ProcFire(*weapon, eye, direction, player->GetEnemyHitBoxLayer(), false);
        Viewer().PlayTracerEffect(*weapon, ray, direction, isLeft);
    }
}

void GameCameraManager::PlayPVAnimation(int animType) {
    using Sync = GamePlayer;
    static constexpr struct {
        int sync;
        PV_ANIM_IDX animation;
        int knifeMark;  // by the blow; -1 for what is none
    } kAnimations[] = {
        {Sync::GVSync_GrenadeBegin, PV_ANIM_IDX_GRENADEBEGIN, -1},
        {Sync::GVSync_KnifeCombo1, PV_ANIM_IDX_COMBO1, 0},
        {Sync::GVSync_KnifeCombo2, PV_ANIM_IDX_COMBO2, 1},
        {Sync::GVSync_KnifeBitShot, PV_ANIM_IDX_BIGSHOT, 2},
        {Sync::GVSync_Fire, PV_ANIM_IDX_FIRE, -1},
        {Sync::GVSync_C4_Defuse_Cancel, PV_ANIM_IDX_IDLE, -1},
        {Sync::GVSync_C4_SetUp_Cancel, PV_ANIM_IDX_IDLE, -1},
        {Sync::GVSync_ZoomOut, PV_ANIM_IDX_IDLE, -1},
        {Sync::GVSync_DashStart, PV_ANIM_IDX_IDLE_TO_DASH, -1},
        {Sync::GVSync_DashEnd, PV_ANIM_IDX_DASH_TO_IDLE, -1},
        {Sync::GVSync_ZoomIn, PV_ANIM_IDX_IDLE_TO_ZOOM, -1},
        {Sync::GVSync_ZoomFire, PV_ANIM_IDX_ZOOM_FIRE, -1},
        {Sync::GVSync_ChargeBegin, PV_ANIM_IDX_IDLE_TO_CHARGE, -1},
        {Sync::GVSync_ChargeCancel, PV_ANIM_IDX_CHARGE_CANCEL, -1},
        {Sync::GVSync_Custom_A, PV_ANIM_IDX_CUSTOM_A, -1},
    };
    constexpr double kThrown = 0.28;  // part of the clip: it is told as the grenade leaves the hand
    if (animType == Sync::GVSync_GrenadeThrow)
        Viewer().getAnimStateController().SetPVAnimState(PV_ANIM_STATE::GrenadeReadyEnd, 0, kThrown);
    for (const auto& row : kAnimations)
        if (row.sync == animType) {
            Viewer().PlayPVAnimation(row.animation, 1);
            if (row.knifeMark >= 0) CheckPVObserverKnifeAttack(row.knifeMark);
        }
}

void GameCameraManager::CheckPVObserverKnifeAttack(int blow) {
    const auto player = Mode().Get3rdPlayer(currentPlayer);
    if (!player)
        return QivLog::LogError(
            " *** [GameCameraManager.Observe.CheckPVObserverKnifeAttack] current 3rdPlayer is null : " +
            std::to_string(currentPlayer));
    const WEAPONINFO* weapon = player->curWeaponInfo;
    if (!weapon) return;
    Mode().LeaveKnifeMark(
        Mode().CheckAttackRay(ViewPosition(), ViewDirection(), weapon->fKnifeNormalRange[0], 0),
        weapon->fKnifeMarkAngle[static_cast<std::size_t>(blow)]);
}
