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

// Repeats the reload animation of a weapon that is loaded shell by shell. It ends when the server says that
// the player has finished.
void ReloadNextShell() {
    // Such a weapon has one animation before the first shell and one after the last.
    constexpr int kLoadsSingleShells = GUN_RELOAD::eHasPreReload | GUN_RELOAD::eHasPostReload;
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(Viewer().currentWeapon);
    const auto player = CurrentMode().Get3rdPlayer(GameCameraManager::Instance().currentPlayer);
    if (!player || !weapon) return;
    const int reloadFlags = weapon->GetGunAttribute(eGunTypeReload);
    if ((reloadFlags & kLoadsSingleShells) != kLoadsSingleShells) return;
    const float reloadSpeed = player->GetBuffedValue(ItemFuncType::AddReloadSpeed_Percent);
    Viewer().PlayPVAnimation(PV_ANIM_IDX_RELOAD, reloadSpeed);
}

// Shows the watched player's present zoom and posture at once, without animation, because the player had them
// already when the camera switched to this player.
void ShowPresentPose(const Game3rdPlayer& player) {
    constexpr bool kIsImmediate = true;
    PvPlayerViewer& viewer = Viewer();
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(viewer.currentWeapon);
    // All steps up to the current one are applied: step 1 raises the weapon or shows the scope, and step 2
    // only changes the magnification.
    for (int step = 0; weapon && step <= player.curZoomStep; ++step)
        viewer.SetZoom(*weapon, step, step - 1, kIsImmediate);
    if (player.curZoomStep <= 0 || !weapon)
        viewer.PlayPVAnimation(PV_ANIM_IDX_IDLE, 1);
    else if (weapon->isZoomAnimationAction)
        viewer.PlayPVAnimation(PV_ANIM_IDX_ZOOM, 1);
    const bool isCrouching = player.PoseState == CharPoseState::Pose_Sit;
    viewer.SetSitDown(isCrouching, kIsImmediate);
}

}  // namespace

// Begins to watch the current player in first person. If the local player has just joined a running match,
// the loading screen is still there and has to go. The watched player can be missing after leaving during a
// cut scene.
void GameCameraManager::OnChangePVObserver() {
    QivSceneManager::UnLoadInGameLoadingScene({});
    if (const auto player = CurrentMode().Get3rdPlayer(currentPlayer)) ShowFirstPersonViewOf(player);
}

// Shows what a player sees: the arms and the weapon instead of the third-person model.
void GameCameraManager::ShowFirstPersonViewOf(const Ref<Game3rdPlayer>& player) {
    PvPlayerViewer& viewer = Viewer();
    viewer.ChangePVModel(player->characterID);
    viewer.SetWeaponModel(player->curWeaponItemID);
    // The values of KeyType are events of animations, not keys.
    const auto onAnimationEvent = [this](QivModelObject&, KeyType event) {
        if (event == KeyType::Reload && currentState == CameraState::ObservePV) ReloadNextShell();
    };
    viewer.SetOnAnimationKeyEvent({this, onAnimationEvent});
    CurrentMode().SetPlayerModelVisible(player, false);
    ShowPresentPose(*player);
    const auto& viewpoint = pvObserveObject;  // the camera is attached to it
    viewpoint->SetPosition(player->GetPos());
}

// Ends the zoom and hides the cross-hair of the player who is no longer watched.
void GameCameraManager::StopFirstPersonView() {
    constexpr int kNoZoom = 0, kNoWeapon = 0;
    if (const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(Viewer().currentWeapon))
        Viewer().SetZoom(*weapon, kNoZoom, kNoZoom, true);
    MatchEvents::Instance().crossHairVisibilityChanged(false, kNoWeapon);
}

// Shows the watched player's new zoom step. This has to happen before Game3rdPlayer::SetCurZoomStep, because
// the animation depends on the old step.
void GameCameraManager::OnChangeZoom(int charIndex, int toZoomStep) {
    if (!IsPVObserve(charIndex)) return;
    const auto player = CurrentMode().Get3rdPlayer(charIndex);
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(Viewer().currentWeapon);
    if (!player || !weapon) return;
    const bool hasZoomAnimation = weapon->isZoomAnimationAction;
    const int currentStep = player->curZoomStep, stepBefore = player->prevZoomStep;
    // Only raising and lowering the weapon is animated, not a change of the scope's magnification.
    constexpr int kNoZoom = 0, kLowMagnification = 1, kHighMagnification = 2;
    const bool endsZoom = toZoomStep == kNoZoom && currentStep != stepBefore;
    const bool beginsZoom = toZoomStep == kLowMagnification && stepBefore != kHighMagnification;
    if (hasZoomAnimation && endsZoom) PlayPVAnimation(GamePlayer::GVSync_ZoomOut);
    if (hasZoomAnimation && beginsZoom) PlayPVAnimation(GamePlayer::GVSync_ZoomIn);
    Viewer().SetZoom(*weapon, toZoomStep, currentStep, /*isImmediate=*/!hasZoomAnimation);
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
    const int roundsLeft = player->roundsInMagazine;
    const bool firesLeftWeapon = weapon->bPairWeapon && roundsLeft % 2 == 0;
    constexpr PV_ANIM_IDX kFireLeft = PV_ANIM_IDX_DUAL_FIRE, kFireRight = PV_ANIM_IDX_FIRE;
    PV_ANIM_IDX animation = firesLeftWeapon ? kFireLeft : kFireRight;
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

namespace {

// Leaves the mark of a knife on the wall in front of the camera, if the wall is in reach.
void LeaveKnifeMarkInView(const WEAPONINFO& knife, float markAngle) {
    const float range = knife.fKnifeNormalRange[0];
    constexpr int kNoHitBoxes = 0;  // only walls get marks
    const AttackRayResult hit = CurrentMode().CheckAttackRay(
        GameCameraManager::ViewPosition(), GameCameraManager::ViewDirection(), range, kNoHitBoxes);
    CurrentMode().LeaveKnifeMark(hit, markAngle);
}

}  // namespace

// The watched player has attacked with a knife: leaves its mark. `knifeAttack` is one of the two slashes or
// the heavy attack, and its mark has the angle of that movement.
void GameCameraManager::CheckPVObserverKnifeAttack(int knifeAttack) {
    const auto player = CurrentMode().Get3rdPlayer(currentPlayer);
    if (!player)
        return QivLog::LogError(
            " *** [GameCameraManager.Observe.CheckPVObserverKnifeAttack] current 3rdPlayer is null : " +
            std::to_string(currentPlayer));
    const WEAPONINFO* weapon = player->curWeaponInfo;
    if (weapon) LeaveKnifeMarkInView(*weapon, weapon->fKnifeMarkAngle[static_cast<std::size_t>(knifeAttack)]);
}
