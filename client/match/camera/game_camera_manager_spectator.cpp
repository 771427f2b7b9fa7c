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
PvPlayerViewer& FirstPersonView() { return CurrentMode().GetPvPlayerViewer(); }

// The weapon in the first-person view, null if there is none.
const WEAPONINFO* ShownWeapon() {
    const int weaponItemID = FirstPersonView().currentWeapon;
    return WeaponButeManager::GetWeaponInfo(weaponItemID);
}

// Whether a gun is loaded shell by shell. Such a gun has one animation before the first shell and one after
// the last.
bool LoadsSingleShells(const WEAPONINFO& gun) {
    constexpr int kHasAnimationBefore = GUN_RELOAD::eHasPreReload;
    constexpr int kHasAnimationAfter = GUN_RELOAD::eHasPostReload;
    const int reloadFlags = gun.GetGunAttribute(eGunTypeReload);
    return (reloadFlags & kHasAnimationBefore) && (reloadFlags & kHasAnimationAfter);
}

// Called when the arms have finished a reload animation. If the watched player loads single shells, the
// animation starts again for the next shell, until the server says that the player has finished reloading.
void RepeatShellAnimation() {
    const WEAPONINFO* gun = ShownWeapon();
    const auto watchedPlayer = CurrentMode().Get3rdPlayer(GameCameraManager::Instance().currentPlayer);
    if (!watchedPlayer || !gun || !LoadsSingleShells(*gun)) return;
    const float animationSpeed = watchedPlayer->GetBuffedValue(ItemFuncType::AddReloadSpeed_Percent);
    FirstPersonView().PlayPVAnimation(PV_ANIM_IDX_RELOAD, animationSpeed);
}

// Shows the watched player's zoom without animation. All steps up to the present one are applied, because
// step 1 raises the weapon or shows the scope, and step 2 only changes the magnification.
void ShowPresentZoom(const Game3rdPlayer& player, const WEAPONINFO& weapon) {
    constexpr bool kIsImmediate = true;
    const int zoomStep = player.curZoomStep;
    for (int step = 0; step <= zoomStep; ++step)
        FirstPersonView().SetZoom(weapon, step, step - 1, kIsImmediate);
    const bool isZoomed = zoomStep > 0, hasZoomAnimation = weapon.isZoomAnimationAction;
    if (!isZoomed) FirstPersonView().PlayPVAnimation(PV_ANIM_IDX_IDLE, 1);
    if (isZoomed && hasZoomAnimation) FirstPersonView().PlayPVAnimation(PV_ANIM_IDX_ZOOM, 1);
}

// Shows the watched player's present zoom and posture at once, without animation, because the player had them
// already when the camera switched to this player.
void ShowPresentPose(const Game3rdPlayer& player) {
    constexpr bool kIsImmediate = true;
    if (const WEAPONINFO* weapon = ShownWeapon())
        ShowPresentZoom(player, *weapon);
    else
        FirstPersonView().PlayPVAnimation(PV_ANIM_IDX_IDLE, 1);
    const bool isCrouching = player.PoseState == CharPoseState::Pose_Sit;
    FirstPersonView().SetSitDown(isCrouching, kIsImmediate);
}

}  // namespace

// Begins to watch the current player in first person. If the local player has just joined a running match,
// the loading screen is removed. The watched player may have left the match during a cut scene.
void GameCameraManager::OnChangePVObserver() {
    QivSceneManager::UnLoadInGameLoadingScene({});
    if (const auto player = CurrentMode().Get3rdPlayer(currentPlayer)) ShowFirstPersonViewOf(player);
}

// Shows what a player sees: the arms and the weapon instead of the third-person model.
void GameCameraManager::ShowFirstPersonViewOf(const Ref<Game3rdPlayer>& player) {
    ShowArmsAndWeaponOf(*player);
    const auto onAnimationEvent = [this](QivModelObject&, KeyType event) {
        const bool isReloadFinished = event == KeyType::Reload;  // the animation, not the whole reloading
        if (isReloadFinished && IsWatchingInFirstPerson()) RepeatShellAnimation();
    };
    FirstPersonView().SetOnAnimationKeyEvent({this, onAnimationEvent});
    CurrentMode().SetPlayerModelVisible(player, false);
    ShowPresentPose(*player);
    const auto& viewpoint = pvObserveObject;  // the camera is attached to it
    viewpoint->SetPosition(player->GetPos());
}

void GameCameraManager::ShowArmsAndWeaponOf(const Game3rdPlayer& player) {
    FirstPersonView().ChangePVModel(player.characterID);  // the arms
    FirstPersonView().SetWeaponModel(player.curWeaponItemID);
}

// Ends the zoom and hides the cross-hair of the player who is no longer watched.
void GameCameraManager::StopFirstPersonView() {
    constexpr int kNoZoom = 0, kNoWeapon = 0;
    constexpr bool kIsCrossHairVisible = false;
    if (const WEAPONINFO* weapon = ShownWeapon())
        FirstPersonView().SetZoom(*weapon, kNoZoom, kNoZoom, /*isImmediate=*/true);
    MatchEvents::Instance().crossHairVisibilityChanged(kIsCrossHairVisible, kNoWeapon);
}

// Shows the watched player's new zoom step. This has to happen before Game3rdPlayer::SetCurZoomStep, because
// the animation depends on the old step.
void GameCameraManager::OnChangeZoom(int charIndex, int newStep) {
    if (!IsPVObserve(charIndex)) return;
    const auto player = CurrentMode().Get3rdPlayer(charIndex);
    const WEAPONINFO* weapon = ShownWeapon();
    if (!player || !weapon) return;
    const int oldStep = player->curZoomStep;
    const bool hasZoomAnimation = weapon->isZoomAnimationAction;
    if (hasZoomAnimation) PlayZoomAnimation(*player, newStep);
    FirstPersonView().SetZoom(*weapon, newStep, oldStep, /*isImmediate=*/!hasZoomAnimation);
}

// Lets the arms raise or lower the weapon when the watched player begins or ends to zoom. A change of the
// scope's magnification has no animation.
void GameCameraManager::PlayZoomAnimation(const Game3rdPlayer& player, int newStep) {
    constexpr int kNoZoom = 0, kLowMagnification = 1, kHighMagnification = 2;
    const int oldStep = player.curZoomStep, secondLastStep = player.prevZoomStep;
    const bool endsZoom = newStep == kNoZoom && oldStep != secondLastStep;
    const bool beginsZoom = newStep == kLowMagnification && secondLastStep != kHighMagnification;
    if (endsZoom) PlayPVAnimation(GamePlayer::GVSync_ZoomOut);
    if (beginsZoom) PlayPVAnimation(GamePlayer::GVSync_ZoomIn);
}

void GameCameraManager::OnPoseStateChange(int charIndex, int state) {
    if (IsPVObserve(charIndex))
        FirstPersonView().SetSitDown(state == static_cast<int>(CharPoseState::Pose_Sit), false);
}

void GameCameraManager::OnAnimSync(int charIndex, int animType) {
    if (IsPVObserve(charIndex)) PlayPVAnimation(animType);
}

void GameCameraManager::OnReload(int charIndex) {
    const auto player = IsPVObserve(charIndex) ? CurrentMode().Get3rdPlayer(charIndex) : nullptr;
    if (player) FirstPersonView().StartReload(player->GetBuffedValue(ItemFuncType::AddReloadSpeed_Percent));
}

void GameCameraManager::OnReloadFinish(int charIndex) {
    if (IsPVObserve(charIndex)) FirstPersonView().FinishReload();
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
    constexpr int kNoZoom = 0;
    FirstPersonView().SetZoom(*weapon, kNoZoom, kNoZoom, /*isImmediate=*/true);
    FirstPersonView().SetWeaponModel(weaponItemID);
    FirstPersonView().PlayPVAnimation(PV_ANIM_IDX_SELECT, 1);  // raises the weapon
}

namespace {

// The two weapons of a pair fire alternately: the left one if an even number of rounds is left.
bool FiresLeftWeapon(const Game3rdPlayer& shooter, const WEAPONINFO& weapon) {
    return weapon.bPairWeapon && shooter.roundsInMagazine % 2 == 0;
}

PV_ANIM_IDX FireAnimation(const Game3rdPlayer& shooter, const WEAPONINFO& weapon) {
    constexpr PV_ANIM_IDX kFireLeft = PV_ANIM_IDX_DUAL_FIRE, kFireRight = PV_ANIM_IDX_FIRE;
    const bool isZoomed = shooter.curZoomStep > 0 && weapon.isZoomAnimationAction;
    if (isZoomed) return PV_ANIM_IDX_ZOOM_FIRE;
    return FiresLeftWeapon(shooter, weapon) ? kFireLeft : kFireRight;
}

// Shows the tracer and the impact of each bullet that the watched player has fired.
void ShowBullets(const Game3rdPlayer& shooter, const WEAPONINFO& weapon,
                 const std::vector<glm::vec3>& directions) {
    constexpr bool kIsLocalPlayersShot = false;
    const glm::vec3 eyePosition = GameCameraManager::ViewPosition();
    for (const glm::vec3& direction : directions) {
        const AttackRayResult hit = CurrentMode().ProcFire(
            weapon, eyePosition, direction, shooter.GetEnemyHitBoxLayer(), kIsLocalPlayersShot);
        FirstPersonView().PlayTracerEffect(weapon, hit, direction, FiresLeftWeapon(shooter, weapon));
    }
}

}  // namespace

// A player has fired. If the camera looks through that player's eyes, it shows the shot with the first-person
// weapon. Nobody is hurt here, because the shooter's client reports hits to the server.
void GameCameraManager::OnFire(int charIndex, const std::vector<glm::vec3>& directions) {
    const auto shooter = IsPVObserve(charIndex) ? CurrentMode().Get3rdPlayer(charIndex) : nullptr;
    const WEAPONINFO* weapon = shooter ? ShownWeapon() : nullptr;
    if (!weapon) return;
    const std::string& shotSound = weapon->_PVGunSoundName[0];
    FirstPersonView().PlayPVAnimation(FireAnimation(*shooter, *weapon), 1);
    Define::SoundMgr().PlayFirstPersonShot(shotSound);  // as loud as the local player's shots
    FirstPersonView().PlayFireEffect(*weapon, FiresLeftWeapon(*shooter, *weapon));
    ShowBullets(*shooter, *weapon, directions);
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

// Plays an animation of the watched player with the first-person arms. `animType` is a GVSyncIndex, by which
// all clients know the animation. The message for a grenade throw is sent only when the grenade leaves the
// hand, so its clip starts there.
void GameCameraManager::PlayPVAnimation(int animType) {
    constexpr double kThrowStart = 0.28;  // as a fraction of the clip
    if (animType == GamePlayer::GVSync_GrenadeThrow)
        FirstPersonView().getAnimStateController().SetPVAnimState(PV_ANIM_STATE::GrenadeReadyEnd, 0,
                                                                  kThrowStart);
    for (const SyncedAnimation& synced : kSyncedAnimations) {
        if (synced.syncType != animType) continue;
        FirstPersonView().PlayPVAnimation(synced.animation, 1);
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

// The watched player has attacked with a knife: leaves a scratch on the wall. `knifeAttack`, which is the
// first slash, the second slash or the heavy attack, decides the angle of the scratch.
void GameCameraManager::CheckPVObserverKnifeAttack(int knifeAttack) {
    const auto player = CurrentMode().Get3rdPlayer(currentPlayer);
    if (!player)
        return QivLog::LogError(
            " *** [GameCameraManager.Observe.CheckPVObserverKnifeAttack] current 3rdPlayer is null : " +
            std::to_string(currentPlayer));
    const WEAPONINFO* weapon = player->curWeaponInfo;
    if (weapon) LeaveKnifeMarkInView(*weapon, weapon->fKnifeMarkAngle[static_cast<std::size_t>(knifeAttack)]);
}
