// The first-person view of another player: the arms and the weapon repeat what the watched player does.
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

GameMode& CurrentMode() { return *Define::QivClient()->GetGameMode(); }

// The arms and the weapon of the first-person view.
PvPlayerViewer& Viewer() { return CurrentMode().GetPvPlayerViewer(); }

// Repeats the reload animation of a weapon that is loaded cartridge by cartridge. It ends when the server
// says that the player has finished.
void LoadNextCartridge() {
    // Such a weapon has one animation before the first cartridge and one after the last.
    constexpr int kLoadsSingleCartridges = GUN_RELOAD::eHasPreReload | GUN_RELOAD::eHasPostReload;
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(Viewer().currentWeapon);
    const auto player = CurrentMode().Get3rdPlayer(GameCameraManager::Instance().currentPlayer);
    if (!player || !weapon) return;
    const int reloadFlags = weapon->GetGunAttribute(eGunTypeReload);
    if ((reloadFlags & kLoadsSingleCartridges) != kLoadsSingleCartridges) return;
    const float reloadSpeed = player->GetBuffedValue(ItemFuncType::AddReloadSpeed_Percent);
    Viewer().PlayPVAnimation(PV_ANIM_IDX_RELOAD, reloadSpeed);
}

// Shows the zoom and the posture in which the player is at the moment. Neither is animated (`true`), because
// the player took them before the camera came.
void ShowPresentPose(const Game3rdPlayer& player) {
    PvPlayerViewer& viewer = Viewer();
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(viewer.currentWeapon);
    // The steps are applied one after the other, because a later one only changes the magnification.
    for (int step = 0; weapon && step <= player.curZoomStep; ++step)
        viewer.SetZoom(*weapon, step, step - 1, true);
    if (player.curZoomStep <= 0 || !weapon)
        viewer.PlayPVAnimation(PV_ANIM_IDX_IDLE, 1);
    else if (weapon->isZoomAnimationAction)
        viewer.PlayPVAnimation(PV_ANIM_IDX_ZOOM, 1);
    viewer.SetSitDown(player.PoseState == CharPoseState::Pose_Sit, true);
}

}  // namespace

// Begins to watch the current player in first person. The player can be missing after leaving during a cut
// scene.
void GameCameraManager::OnChangePVObserver() {
    QivSceneManager::UnLoadInGameLoadingScene({});
    const auto player = CurrentMode().Get3rdPlayer(currentPlayer);
    if (!player) return;
    PvPlayerViewer& viewer = Viewer();
    viewer.ChangePVModel(player->characterID);
    viewer.SetWeaponModel(player->curWeaponItemID);
    // The values of KeyType are events of animations, not keys.
    const auto onAnimationEvent = [this](QivModelObject&, KeyType event) {
        if (event == KeyType::Reload && currentState == CameraState::ObservePV) LoadNextCartridge();
    };
    viewer.SetOnAnimationKeyEvent({this, onAnimationEvent});
    CurrentMode().OnVisibleGVModel(player, false);
    ShowPresentPose(*player);
    pvObserveObject->SetPosition(player->GetPos());
}

// Ends the zoom and hides the cross-hair of the player who is no longer watched.
void GameCameraManager::OnLeavePVObserver() {
    if (const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(Viewer().currentWeapon))
        Viewer().SetZoom(*weapon, 0, 0, true);
    MatchEvents::Instance().crossHairVisibilityChanged(false, 0);
}

// Shows the watched player's new zoom step. This has to happen before Game3rdPlayer::SetCurZoomStep, because
// the animation depends on the old step.
void GameCameraManager::OnChangeZoom(int charIndex, int toZoomStep) {
    if (!IsPVObserve(charIndex)) return;
    const auto player = CurrentMode().Get3rdPlayer(charIndex);
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(Viewer().currentWeapon);
    if (!player || !weapon) return;
    const bool hasZoomAnimation = weapon->isZoomAnimationAction;
    // Only raising and lowering the weapon is animated, not a change of the scope's magnification.
    const bool endsZoom = toZoomStep == 0 && player->curZoomStep != player->prevZoomStep;
    constexpr int kHighMagnification = 2;
    const bool beginsZoom = toZoomStep == 1 && player->prevZoomStep != kHighMagnification;
    if (hasZoomAnimation && endsZoom) PlayPVAnimation(GamePlayer::GVSync_ZoomOut);
    if (hasZoomAnimation && beginsZoom) PlayPVAnimation(GamePlayer::GVSync_ZoomIn);
    Viewer().SetZoom(*weapon, toZoomStep, player->curZoomStep, !hasZoomAnimation);
}

void GameCameraManager::OnPoseStateChange(int charIndex, int state) {
    if (IsPVObserve(charIndex))
        Viewer().SetSitDown(state == static_cast<int>(CharPoseState::Pose_Sit), false);
}

void GameCameraManager::OnAnimSync(int charIndex, int animType) {
    if (IsPVObserve(charIndex)) PlayPVAnimation(animType);
}

void GameCameraManager::OnReload(int charIndex) {
    const auto player = IsPVObserve(charIndex) ? CurrentMode().Get3rdPlayer(charIndex) : nullptr;
    if (player) Viewer().StartReload(player->GetBuffedValue(ItemFuncType::AddReloadSpeed_Percent));
}

void GameCameraManager::OnReloadFinish(int charIndex) {
    if (IsPVObserve(charIndex)) Viewer().FinishReload();
}

// A player has taken another weapon in hand. If the camera looks through that player's eyes, it shows the new
// weapon, without the zoom of the old one.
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

// Shows a shot of the watched player with the first-person weapon: its animation, sound and muzzle flash, and
// the tracer and impact of each bullet. Hits have no effect here, because the shooter's client reports them
// to the server.
void GameCameraManager::OnFire(int charIndex, const std::vector<glm::vec3>& directions) {
    const auto player = IsPVObserve(charIndex) ? CurrentMode().Get3rdPlayer(charIndex) : nullptr;
    const WEAPONINFO* weapon = player ? WeaponButeManager::GetWeaponInfo(Viewer().currentWeapon) : nullptr;
    if (!weapon) return;
    const bool isZoomed = player->curZoomStep > 0 && weapon->isZoomAnimationAction;
    // The two weapons of a pair fire alternately: the left one if an even number of rounds is left.
    const bool firesLeftWeapon = weapon->bPairWeapon && player->ammoPerMagazine % 2 == 0;
    PV_ANIM_IDX animation = firesLeftWeapon ? PV_ANIM_IDX_DUAL_FIRE : PV_ANIM_IDX_FIRE;
    if (isZoomed) animation = PV_ANIM_IDX_ZOOM_FIRE;
    Viewer().PlayPVAnimation(animation, 1);
    Define::SoundMgr().PlayLocalPlayerShot(weapon->_PVGunSoundName[0]);
    Viewer().PlayFireEffect(*weapon, firesLeftWeapon);
    constexpr bool kIsOwnShot = false;
    const glm::vec3 eyePosition = ViewPosition();
    for (const glm::vec3& direction : directions) {
        const AttackRayResult hit = CurrentMode().ProcFire(*weapon, eyePosition, direction,
                                                           player->GetEnemyHitBoxLayer(), kIsOwnShot);
        Viewer().PlayTracerEffect(*weapon, hit, direction, firesLeftWeapon);
    }
}

namespace {

constexpr int kNoKnifeAttack = -1;

// The first-person animation that belongs to an animation of the third-person model.
struct SyncedAnimation {
    int syncType;  // a GamePlayer::GVSync_…
    PV_ANIM_IDX animation;
    int knifeAttack = kNoKnifeAttack;  // index into WEAPONINFO::fKnifeMarkAngle
};

constexpr SyncedAnimation kSyncedAnimations[] = {
    {GamePlayer::GVSync_GrenadeBegin, PV_ANIM_IDX_GRENADEBEGIN},
    {GamePlayer::GVSync_KnifeCombo1, PV_ANIM_IDX_COMBO1, 0},
    {GamePlayer::GVSync_KnifeCombo2, PV_ANIM_IDX_COMBO2, 1},
    {GamePlayer::GVSync_KnifeBitShot, PV_ANIM_IDX_BIGSHOT, 2},
    {GamePlayer::GVSync_Fire, PV_ANIM_IDX_FIRE},
    {GamePlayer::GVSync_C4_Defuse_Cancel, PV_ANIM_IDX_IDLE},
    {GamePlayer::GVSync_C4_SetUp_Cancel, PV_ANIM_IDX_IDLE},
    {GamePlayer::GVSync_ZoomOut, PV_ANIM_IDX_IDLE},
    {GamePlayer::GVSync_DashStart, PV_ANIM_IDX_IDLE_TO_DASH},
    {GamePlayer::GVSync_DashEnd, PV_ANIM_IDX_DASH_TO_IDLE},
    {GamePlayer::GVSync_ZoomIn, PV_ANIM_IDX_IDLE_TO_ZOOM},
    {GamePlayer::GVSync_ZoomFire, PV_ANIM_IDX_ZOOM_FIRE},
    {GamePlayer::GVSync_ChargeBegin, PV_ANIM_IDX_IDLE_TO_CHARGE},
    {GamePlayer::GVSync_ChargeCancel, PV_ANIM_IDX_CHARGE_CANCEL},
    {GamePlayer::GVSync_Custom_A, PV_ANIM_IDX_CUSTOM_A},
};

}  // namespace

// Plays an animation of the watched player with the arms of the first-person view. A grenade throw begins in
// the middle of its clip, because the message is sent when the grenade leaves the hand.
void GameCameraManager::PlayPVAnimation(int animType) {
    constexpr double kThrowStart = 0.28;  // as a fraction of the clip
    if (animType == GamePlayer::GVSync_GrenadeThrow)
        Viewer().getAnimStateController().SetPVAnimState(PV_ANIM_STATE::GrenadeReadyEnd, 0, kThrowStart);
    for (const SyncedAnimation& synced : kSyncedAnimations) {
        if (synced.syncType != animType) continue;
        Viewer().PlayPVAnimation(synced.animation, 1);
        if (synced.knifeAttack != kNoKnifeAttack) CheckPVObserverKnifeAttack(synced.knifeAttack);
    }
}

// Leaves the mark of the watched player's knife on the wall in front of the camera.
void GameCameraManager::CheckPVObserverKnifeAttack(int attackNumber) {
    const auto player = CurrentMode().Get3rdPlayer(currentPlayer);
    if (!player)
        return QivLog::LogError(
            " *** [GameCameraManager.Observe.CheckPVObserverKnifeAttack] current 3rdPlayer is null : " +
            std::to_string(currentPlayer));
    const WEAPONINFO* weapon = player->curWeaponInfo;
    if (!weapon) return;
    const float range = weapon->fKnifeNormalRange[0];
    const float markAngle = weapon->fKnifeMarkAngle[static_cast<std::size_t>(attackNumber)];
    constexpr int kNoHitBoxes = 0;  // only walls get marks
    const AttackRayResult hit =
        CurrentMode().CheckAttackRay(ViewPosition(), ViewDirection(), range, kNoHitBoxes);
    CurrentMode().LeaveKnifeMark(hit, markAngle);
}
