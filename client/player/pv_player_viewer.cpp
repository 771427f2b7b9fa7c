#include "client/player/pv_player_viewer.h"

#include <optional>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/qiv_log.h"
#include "client/data/json_loader.h"
#include "client/data/tables/game_data.h"
#include "client/match/attack_ray_result.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/match/game_mode.h"
#include "client/match/match_events.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "client/world/effects/effect_manager.h"
#include "client/world/models/ak47_controller.h"
#include "client/world/models/qiv_pv_model_factory.h"
#include "client/world/models/qiv_pv_model_object.h"
#include "client/world/sound/sound_mgr.h"
#include "client/world/sound/sound_object.h"
#include "engine/core/maths.h"
#include "engine/scene/world.h"

using namespace engine;
using AnimationEvent = KeyType;
using Cameras = GameCameraManager;
using CameraType = Cameras::CameraType;

struct PvPlayerViewer::State {
    AK47Controller armsAnimator;  // chooses the animations of the arms, for all weapons
    OnKey onAnimationKey;         // receives the events in the animation clips of the arms
    Ref<QivPVModelObject> armsModel;
    // Transitions that are running. A new one stops the previous one of its kind.
    CoroutineHandle cameraHeightChange, armsMove, armsZoom, worldZoom;
    glm::vec3 armsPosition{0};  // relative to the camera, like the rotation
    glm::quat armsRotation{1, 0, 0, 0};
    glm::quat sightRotation{1, 0, 0, 0};  // see TurnWeapon

    void UpdateArmsTransform() {
        if (!armsModel) return;
        armsModel->Owner().SetLocalPosition(sightRotation * armsPosition);
        armsModel->Owner().SetLocalRotation(sightRotation * armsRotation);
    }
};

namespace {

void Restart(CoroutineHandle& running, Coroutine next) {
    running.Stop();
    running = Define::QivClient()->RunCoroutine(std::move(next));
}

double CurrentAnimationSeconds(const Ref<QivPVModelObject>& model) {
    return model && model->GetAnimator() ? model->GetAnimator()->CurrentState().duration : 0;
}

// How much of a transition has passed, from 0 to 1. `startTime` is on the real-time clock.
float TransitionProgress(double startTime, double duration) {
    const double elapsed = World::current->clock.realTime - startTime;
    return duration > 0 ? Clamp01(static_cast<float>(elapsed / duration)) : 1;
}

// Maps each animation of the arms to the animator's state. PV_ANIM_IDX is named after what the player does,
// like the first strike of a combo, and PV_ANIM_STATE after the clip, like AttackA.
struct StateOfArms {
    PV_ANIM_IDX animation;
    PV_ANIM_STATE state;
};
constexpr StateOfArms kStatesOfArms[] = {
    {PV_ANIM_IDX_SELECT, PV_ANIM_STATE::Select},
    {PV_ANIM_IDX_IDLE, PV_ANIM_STATE::Idle},
    {PV_ANIM_IDX_DUAL_FIRE, PV_ANIM_STATE::Dual_rightAttack_Semi},
    {PV_ANIM_IDX_FIRE, PV_ANIM_STATE::Attack_Semi},
    {PV_ANIM_IDX_RELOAD, PV_ANIM_STATE::Reload},
    {PV_ANIM_IDX_COMBO1, PV_ANIM_STATE::AttackA},
    {PV_ANIM_IDX_COMBO2, PV_ANIM_STATE::AttackB},
    {PV_ANIM_IDX_BIGSHOT, PV_ANIM_STATE::BigShot},
    {PV_ANIM_IDX_GRENADEBEGIN, PV_ANIM_STATE::GrenadeReadyBegin},
    {PV_ANIM_IDX_GRENADEPAUSE, PV_ANIM_STATE::GrenadeReadyPause},
    {PV_ANIM_IDX_GRENADEEND, PV_ANIM_STATE::GrenadeReadyEnd},
    {PV_ANIM_IDX_ZOOM, PV_ANIM_STATE::Zoom},
    {PV_ANIM_IDX_ZOOM_TO_IDLE, PV_ANIM_STATE::ZoomToIdle},
    {PV_ANIM_IDX_IDLE_TO_ZOOM, PV_ANIM_STATE::IdleToZoom},
    {PV_ANIM_IDX_DASH, PV_ANIM_STATE::Dash},
    {PV_ANIM_IDX_DASH_TO_IDLE, PV_ANIM_STATE::DashToIdle},
    {PV_ANIM_IDX_IDLE_TO_DASH, PV_ANIM_STATE::IdleToDash},
    {PV_ANIM_IDX_PUT_DOWN, PV_ANIM_STATE::PutDown},
    {PV_ANIM_IDX_ZOOM_FIRE, PV_ANIM_STATE::Zoom_Fire},
    {PV_ANIM_IDX_CHARGE_READY, PV_ANIM_STATE::ChargeReady},
    {PV_ANIM_IDX_IDLE_TO_CHARGE, PV_ANIM_STATE::IdleToCharge},
    {PV_ANIM_IDX_CHARGE_CANCEL, PV_ANIM_STATE::ChargeCancel},
    {PV_ANIM_IDX_RELOAD_TO_IDLE, PV_ANIM_STATE::ReloadToIdle},
    {PV_ANIM_IDX_IDLE_TO_RELOAD, PV_ANIM_STATE::IdleToReload},
    {PV_ANIM_IDX_CUSTOM_A, PV_ANIM_STATE::Custom_A},
};

// Returns the animator's state that plays this animation, or none if the table has no such state.
std::optional<PV_ANIM_STATE> StateOfAnimation(PV_ANIM_IDX animation) {
    for (const StateOfArms& row : kStatesOfArms)
        if (row.animation == animation) return row.state;
    return std::nullopt;
}

}  // namespace

PvPlayerViewer::PvPlayerViewer() : _state(std::make_unique<State>()) {}
PvPlayerViewer::~PvPlayerViewer() = default;

void PvPlayerViewer::Initialize() { cameraPos = Cameras::PV_STAND_POSITION; }

// Removes the arms when the match ends.
void PvPlayerViewer::OnExitWorld() {
    for (CoroutineHandle* transition :
         {&_state->cameraHeightChange, &_state->armsMove, &_state->armsZoom, &_state->worldZoom})
        transition->Stop();
    _state->onAnimationKey = {};
    _state->armsAnimator = {};
    RemoveArms();
    currentCharacterID = currentWeapon = -1;
}

// Gives the model of the arms back to the factory, which can use it again.
void PvPlayerViewer::RemoveArms() {
    if (const auto model = std::exchange(_state->armsModel, nullptr))
        Define::QivPVModelFactory().RemovePvModel(model);
}

// ---- arms and weapon ----

// Shows the arms of a character, unless they are already shown.
void PvPlayerViewer::ChangePVModel(int characterID) {
    if (characterID == currentCharacterID) return;
    currentCharacterID = characterID;
    SetCharacter(characterID);
}

// Activates the loaded model of a character's arms. Returns null if there is none.
static Ref<QivPVModelObject> ActivateArms(int characterID) {
    const auto* character = QivData::GameData::FindCharacter(characterID);
    if (!character) return nullptr;
    const auto object = Define::QivPVModelFactory().GetPVModel(character->PVModel);
    if (!object) return nullptr;
    object->SetActive(true);
    const auto arms = object->Get<QivPVModelObject>();
    if (!arms) QivLog::LogError(" *** [PvPlayerViewer.SetCharacter] no arms in " + character->PVModel);
    return arms;
}

// Shows the arms of a character in front of the camera, as the player sees his own arms.
void PvPlayerViewer::SetCharacter(int characterID) {
    RemoveArms();
    const auto arms = ActivateArms(characterID);
    if (!arms) return;
    _state->armsModel = arms;
    ListenToAnimationEvents(*arms);
    Cameras::Instance().AttachPVModel(arms->Owner());
    arms->Owner().SetLocalPose({});  // exactly at the camera
}

// The animation clips of the arms contain events, by which the game knows when a magazine is in the gun, or
// when a sound has to start.
void PvPlayerViewer::ListenToAnimationEvents(QivPVModelObject& arms) {
    arms._OnModelKeyFunc = {this, &PvPlayerViewer::OnModelKey};
    arms._onAnimationSoundEvent = {this, &PvPlayerViewer::OnAnimationSoundEvent};
    arms._onPlayWeaponAnimation = {this, &PvPlayerViewer::PlayWeaponAnimation};
}

// Passes on events in the animation clips of the arms. A grenade leaves the hand when it is thrown.
void PvPlayerViewer::OnModelKey(QivModelObject& model, AnimationEvent event) {
    const auto weaponModel = _state->armsModel ? _state->armsModel->_WeaponObj : nullptr;
    if (event == AnimationEvent::ThrowGrenade && weaponModel) weaponModel->Hide();
    _state->onAnimationKey(model, event);
}

namespace {

void ReplaceWeaponInHands(const Ref<QivPVModelObject>& arms, int itemID) {
    const auto& previousWeapon = arms->_WeaponObj;
    if (previousWeapon && previousWeapon->GetAnimator())
        previousWeapon->RebindAnimator();  // the model will be reused, and has to start in its normal pose
    Define::QivPVModelFactory().ChangeWeapondDummy(arms, itemID);
    arms->SetShadowCastingMode(Renderer::Shadows::Off);
}

}  // namespace

// Lets the arms hold a weapon. Without arms, only the weapon's item id is remembered.
void PvPlayerViewer::SetWeaponModel(int itemID) {
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(itemID);
    if (!weapon) return;
    currentWeapon = itemID;
    const auto& arms = _state->armsModel;
    if (!arms) return;
    ReplaceWeaponInHands(arms, itemID);
    ShowArms(true);
    // The weapon table describes the size and position of the arms for each weapon.
    arms->Owner().SetLocalScale(weapon->vModelScale);
    PlaceArms(weapon->vModelPos, weapon->qModelRot);
    _state->armsAnimator.SetModelObj(arms);  // the arms may be those of another character by now
    ResetCameraFov(*weapon);                 // ends any zoom
}

// Shows or hides the arms and what they hold.
void PvPlayerViewer::ShowArms(bool isShown) {
    const auto& model = _state->armsModel;
    if (!model) return;
    for (const Ref<QivModelObject>& part :
         {Ref<QivModelObject>(model), model->_WeaponObj, model->_DualWeaponObj})
        if (part) isShown ? part->Show() : part->Hide();
}

void PvPlayerViewer::SetSuperMode(float seconds) {
    if (_state->armsModel) _state->armsModel->SetSuperMode(seconds);
}

// ---- animations ----

AK47Controller& PvPlayerViewer::getAnimStateController() const { return _state->armsAnimator; }
void PvPlayerViewer::SetOnAnimationKeyEvent(OnKey callBack) { _state->onAnimationKey = std::move(callBack); }

// The reload speed of the player whose view is shown, with all buffs. 0 if there is no such player.
float PvPlayerViewer::ReloadSpeed() const {
    const auto* mode = Define::QivClient()->GetGameMode();
    const auto player = mode ? mode->Get3rdPlayer(Cameras::Instance().currentPlayer) : nullptr;
    return player ? player->GetBuffedValue(ItemFuncType::AddReloadSpeed_Percent) : 0;
}

// Plays an animation of the arms. `animationSpeed` is a factor. A launcher that is raised or reloaded shows
// its rocket again.
void PvPlayerViewer::PlayPVAnimation(PV_ANIM_IDX animationIndex, float animationSpeed) {
    SetAnimatorSpeed(animationSpeed);
    const bool isSpinningUp = animationIndex == PV_ANIM_IDX_PREFIRE;  // the barrels of a heavy machine gun
    const bool isRaisingWeapon = animationIndex == PV_ANIM_IDX_SELECT;
    const bool isReloading = animationIndex == PV_ANIM_IDX_RELOAD;
    // This animation has no PV_ANIM_STATE, and is played by its name.
    if (isSpinningUp) return _state->armsAnimator.PlayAnimState("PreFire");
    if (isRaisingWeapon || isReloading) ShowLoadedRocket(true);
    if (const auto state = StateOfAnimation(animationIndex)) PlayArmsState(*state, animationSpeed);
    if (isRaisingWeapon) ApplyPoseNow();  // otherwise the new weapon could be seen in the old pose
}

void PvPlayerViewer::PlayArmsState(PV_ANIM_STATE state, float animationSpeed) {
    const float speed = StateSpeed(state, animationSpeed);
    if (speed > 0) _state->armsAnimator.SetPVAnimState(state, speed);  // ReloadSpeed is 0 without a player
}

// The speed of an animation state, as a factor. It is 1 except for reloading, which buffs make faster.
float PvPlayerViewer::StateSpeed(PV_ANIM_STATE state, float animationSpeed) const {
    if (state == PV_ANIM_STATE::Reload) return animationSpeed;
    return state == PV_ANIM_STATE::IdleToReload ? ReloadSpeed() : 1;
}

// After a throw, or the last shot of a launcher, the next weapon comes when the arms have already been posed
// for this frame. They are posed again, so that the weapon isn't seen in the old pose.
void PvPlayerViewer::ApplyPoseNow() {
    const auto animator = _state->armsModel ? _state->armsModel->GetAnimator() : nullptr;
    if (animator && animator->IsRunning()) animator->UpdateNow(0);
}

void PvPlayerViewer::SetAnimatorSpeed(float speed) {
    if (!_state->armsModel)
        return QivLog::LogError(" *** [PvPlayerViewer.SetAnimatorSpeed] PvModelObject is null");
    if (const auto& animator = _state->armsModel->GetAnimator()) animator->speed = speed;
}

bool PvPlayerViewer::IsAnimationBlending() const {
    constexpr double kBeginning = 0.7;
    const auto animator = _state->armsModel ? _state->armsModel->GetAnimator() : nullptr;
    return animator && animator->TransitionProgress() > 0 &&
           animator->CurrentState().normalisedTime < kBeginning;
}

constexpr const char* kReloadAnimation = "W_Reload";

namespace {

// Does nothing if there is no model, or if the model has no animations.
void PlayModelAnimation(const Ref<QivModelObject>& model, const std::string& animName, float speed) {
    if (!model || !model->GetAnimator()) return;
    model->GetAnimator()->speed = speed;
    model->GetAnimator()->Play(animName, 0);
}

}  // namespace

// Plays an animation of the weapon itself, like a moving bolt. The left weapon of a pair only plays the one
// for reloading.
void PvPlayerViewer::PlayWeaponAnimation(const std::string& animName) {
    const auto& arms = _state->armsModel;
    const auto weapon = arms ? arms->_WeaponObj : nullptr;
    if (!weapon || !weapon->GetAnimator()) return;
    const bool isReload = animName == kReloadAnimation;
    const float speed = isReload ? ReloadSpeed() : 1;
    if (speed <= 0) return;  // ReloadSpeed is 0 while no player is shown
    PlayModelAnimation(weapon, animName, speed);
    const auto& leftWeapon = arms->_DualWeaponObj;
    if (isReload) PlayModelAnimation(leftWeapon, animName, speed);
}

void PvPlayerViewer::ResetWeaponAnimationState() { PlayWeaponAnimation("W_Idle"); }

// Plays the reload animation. Some weapons start with another animation (pre-reload). `buffedSpeed` is a
// factor.
void PvPlayerViewer::StartReload(float buffedSpeed) {
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(currentWeapon);
    const bool hasPreReload = weapon && weapon->CheckGunAttribute(eGunTypeReload, GUN_RELOAD::eHasPreReload);
    PlayPVAnimation(hasPreReload ? PV_ANIM_IDX_IDLE_TO_RELOAD : PV_ANIM_IDX_RELOAD, buffedSpeed);
}

// Weapons that take shell by shell have an animation that ends the reload. Others just return to idle.
void PvPlayerViewer::FinishReload() {
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(currentWeapon);
    const bool isShellByShell = weapon &&
                                weapon->CheckGunAttribute(eGunTypeReload, GUN_RELOAD::eHasPreReload) &&
                                weapon->CheckGunAttribute(eGunTypeReload, GUN_RELOAD::eHasPostReload);
    PlayPVAnimation(isShellByShell ? PV_ANIM_IDX_RELOAD_TO_IDLE : PV_ANIM_IDX_IDLE, 1);
    if (isShellByShell) ResetWeaponAnimationState();
}

// Plays the weapon's sound for an event in an animation clip. The sounds of reloading stop when the player
// changes his weapon, or when the camera changes to another view.
void PvPlayerViewer::OnAnimationSoundEvent(QivModelObject&, eAnimationSoundEvent eventKey) {
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(currentWeapon);
    if (!weapon || weapon->SoundOf(eventKey).empty()) return;
    const auto sound =
        Define::SoundMgr().PlaySound(weapon->SoundOf(eventKey), nullptr, /*is3rdPlayer=*/false);
    if (!sound || !IsReload(eventKey)) return;
    sound->shouldContinue = [self = Ref<PvPlayerViewer>(this), weaponItemID = currentWeapon,
                             view = Cameras::Instance().currentState] {
        return self && self->currentWeapon == weaponItemID && Cameras::Instance().currentState == view;
    };
}

// ---- effects of shots ----

// A named point on the weapon's model, or on the left one of a pair. Null if the model hasn't got it.
Ref<SceneObject> PvPlayerViewer::GetWeaponSocket(const WEAPONINFO& weapon, const std::string& socketName,
                                                 bool isDualWeaponSocket) const {
    const auto& model = _state->armsModel;
    if (!model) return nullptr;
    const bool isLeftWeapon = weapon.bPairWeapon && isDualWeaponSocket;
    const auto& weaponModel = isLeftWeapon ? model->_DualWeaponObj : model->_WeaponObj;
    return weaponModel ? weaponModel->GetSocket(socketName) : nullptr;
}

// The point in the world where the player sees the muzzle. That isn't the position of the muzzle's model,
// because the arms are drawn by a camera of their own with another field of view.
glm::vec3 PvPlayerViewer::MuzzlePosition(const WEAPONINFO& weapon, bool isDualLeft) const {
    const auto muzzle = GetWeaponSocket(weapon, "gunfire", isDualLeft);
    if (!muzzle) return glm::vec3(0);
    auto& cameras = Cameras::Instance();
    const glm::vec3 screenPoint =
        cameras.GetWorldToScreenPoint(CameraType::PvCamera, muzzle->WorldPose().position);
    return cameras.GetScreenToWorldPoint(CameraType::GameCamera, screenPoint);
}

// Shows a shot of the player's own weapon: the muzzle flash and the ejected shell, and a launcher without
// its rocket.
void PvPlayerViewer::PlayFireEffect(const WEAPONINFO& weaponInfo, bool isLeftWeapon) {
    constexpr float kShellDuration = 2;  // seconds
    ShowLoadedRocket(false);
    if (weaponInfo.bPairWeapon) MoveFiredWeapon(isLeftWeapon);
    if (const auto muzzle = GetWeaponSocket(weaponInfo, "gunfire", isLeftWeapon))
        SpawnMuzzleFlash(weaponInfo, muzzle);
    if (const auto shell = GetWeaponSocket(weaponInfo, "shell", isLeftWeapon))
        Define::EffectManager().Spawn(eEventName::Shell_Target, shell, kShellDuration);
}

// Plays the firing animation of one weapon of a pair. Single weapons are moved by events in the animation of
// the arms instead, see PlayWeaponAnimation.
void PvPlayerViewer::MoveFiredWeapon(bool isLeftWeapon) {
    const auto& model = _state->armsModel;
    if (!model) return;
    const auto& firedWeapon = isLeftWeapon ? model->_DualWeaponObj : model->_WeaponObj;
    if (firedWeapon && firedWeapon->GetAnimator()) firedWeapon->GetAnimator()->Play("W_Fire", 0);
}

// Shows the flash at the muzzle. The size of the flash doesn't depend on the scale of the weapon's model, but
// pistols have a smaller flash.
void PvPlayerViewer::SpawnMuzzleFlash(const WEAPONINFO& weapon, const Ref<SceneObject>& muzzle) {
    constexpr float kDuration = 2;  // seconds
    const float size = weapon.nWeaponClass == WEAPON_CLASS_PISTOL ? 0.7f : 1;
    const glm::vec3 modelScale = glm::max(muzzle->WorldPose().scale, glm::vec3(1e-4f));
    Define::EffectManager().Spawn(eEventName::PVMuzzle_Target, muzzle, kDuration,
                                  glm::vec3(size) / modelScale);
}

// Tells the player that he has hit somebody. The pellets of a shotgun make only one sound together.
void PvPlayerViewer::ConfirmHit(bool isHeadShot) {
    const auto currentFrame = World::current->clock.frameNumber;
    if (_lastHitFrame != currentFrame)
        Define::SoundMgr().PlaySound(isHeadShot ? "headshot_e" : "hit_mark", nullptr,
                                     /*is3rdPlayer=*/false);
    _lastHitFrame = currentFrame;
    MatchEvents::Instance().hitConfirmed(false);  // the server tells later whether it was a kill
}

// Shows the flight of a bullet from the muzzle to what it has hit. If the bullet has hit a player, a sound
// confirms that. Players are recognised by the layers of their hit boxes, one for each team.
void PvPlayerViewer::PlayTracerEffect(const WEAPONINFO& weapon, const AttackRayResult& rayResult,
                                      const glm::vec3& shootDir, bool isDualLeft) {
    constexpr float kDistanceFromMuzzle = 2;
    const LayerMask players = World::current->layers.Mask({"HitBox_BL", "HitBox_GR"});
    const bool hasHitPlayer = rayResult.IsHit && (players >> rayResult.hitLayer & 1) != 0;
    if (hasHitPlayer) ConfirmHit(rayResult.hitNodeType == eHitBoxType::Head);
    const glm::vec3 muzzle = MuzzlePosition(weapon, isDualLeft);
    const glm::vec3 direction = Normalised(rayResult.IsHit ? rayResult.point - muzzle : shootDir);
    Define::EffectManager().Spawn(eEventName::BulletTracer, muzzle + direction * kDistanceFromMuzzle,
                                  RotationFacing(direction), 1);
}

// Shows the shot of a launcher on the player's own weapon, and returns the position from which the rocket
// flies.
glm::vec3 PvPlayerViewer::PlayLauncherEffect(const PlayerWeapon& weapon, const glm::vec3& /*targetPos*/,
                                             int /*characterIdx*/) {
    if (!weapon.weaponInfo) return glm::vec3(0);
    PlayFireEffect(*weapon.weaponInfo, false);
    return MuzzlePosition(*weapon.weaponInfo, false);
}

// Shows or hides the head of the loaded rocket at the muzzle of a launcher.
void PvPlayerViewer::ShowLoadedRocket(bool isShown) {
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(currentWeapon);
    if (const auto rocket = weapon ? GetWeaponSocket(*weapon, "bullet", false) : nullptr)
        rocket->SetActive(isShown);
}

void PvPlayerViewer::PlayHealEffect() {
    constexpr float kDuration = 3;  // seconds
    if (_state->armsModel)
        Define::EffectManager().Spawn(eEventName::PVHeal_Target, &_state->armsModel->Owner(), kDuration);
}

// ---- zoom ----

namespace {

constexpr int kNormalView = 0, kFirstZoom = 1;
constexpr int kSecondZoom = 2;  // a higher magnification of the same scope

}  // namespace

// Changes to another zoom step. Between the two magnifications of a scope, only the field of view differs.
void PvPlayerViewer::SetZoom(const WEAPONINFO& weapon, int toZoomStep, int prevZoomStep, bool isImmediate) {
    if (toZoomStep == kNormalView) ShowNormalView(weapon);
    if (toZoomStep == kFirstZoom) ShowFirstZoom(weapon, prevZoomStep, isImmediate);
    if (toZoomStep == kSecondZoom) SetZoomCameraFov(weapon, kSecondZoom, /*isImmediate=*/true);
}

// Ends the zoom: the arms hold the weapon in its normal position again. The cross-hair returns, too, except
// for sniper rifles, which have none without zoom.
void PvPlayerViewer::ShowNormalView(const WEAPONINFO& weapon) {
    MatchEvents& events = MatchEvents::Instance();
    ShowArms(true);
    ResetCameraFov(weapon);
    PlaceArms(weapon.vModelPos, weapon.qModelRot);
    events.scopeVisibilityChanged(false);
    const bool hasCrossHair = !weapon.HasScope();
    events.crossHairVisibilityChanged(hasCrossHair, weapon.weaponItemID);
}

// Lets the player aim. Sniper rifles show a scope instead of the arms. Other guns are raised to the eye,
// where their own sights replace the cross-hair.
void PvPlayerViewer::ShowFirstZoom(const WEAPONINFO& weapon, int prevZoomStep, bool isImmediate) {
    if (weapon.HasScope())
        ReplaceArmsByScope();
    else
        HideCrossHair();
    // From the second magnification of a scope the player returns to the first one, without a transition.
    const bool isFovImmediate = prevZoomStep == kSecondZoom || isImmediate;
    SetZoomCameraFov(weapon, kFirstZoom, isFovImmediate);  // the camera that shows the world
    SetPVModelCameraFov(weapon, isFovImmediate);           // the camera that shows the arms
    MoveArmsToEye(weapon, isImmediate);
}

// Moves the arms so that the player looks along the weapon's sights.
void PvPlayerViewer::MoveArmsToEye(const WEAPONINFO& weapon, bool isImmediate) {
    if (isImmediate)
        PlaceArms(weapon.ZoomPos, weapon.ZoomRot);
    else
        StartMovingArms(weapon.ZoomPos, weapon.ZoomRot);
}

void PvPlayerViewer::ReplaceArmsByScope() {
    ShowArms(false);
    MatchEvents::Instance().scopeVisibilityChanged(true);
}

void PvPlayerViewer::HideCrossHair() {
    constexpr int kAnyWeapon = 0;  // the weapon doesn't matter while the cross-hair is hidden
    MatchEvents::Instance().crossHairVisibilityChanged(false, kAnyWeapon);
}

// Gives both cameras their field of view without zoom.
void PvPlayerViewer::ResetCameraFov(const WEAPONINFO& weapon) {
    _state->worldZoom.Stop();
    _state->armsZoom.Stop();
    auto& cameras = Cameras::Instance();
    cameras.SetGameCameraFov(Define::_DEFAULT_FOV);
    const float armsFov = weapon._pvModelFov[0] > 0 ? weapon._pvModelFov[0] : Define::DefaultPVFov;
    cameras.SetCameraFov(CameraType::PvCamera, armsFov);
}

// Zooms the camera that shows the world, by making its field of view (FOV) smaller. fZoomInSpeedFOV is in
// radians per second; weapons without such a speed zoom at once.
void PvPlayerViewer::SetZoomCameraFov(const WEAPONINFO& weapon, int toZoomStep, bool isImmediate) {
    const float magnification = weapon.fZoomFOV.at(static_cast<std::size_t>(toZoomStep));
    const bool canZoom = weapon.HasZoom() && magnification > 0;
    const float target = canZoom ? Define::_DEFAULT_FOV / magnification : Define::_DEFAULT_FOV;
    _state->worldZoom.Stop();
    if (isImmediate || weapon.fZoomInSpeedFOV <= 0)
        Cameras::Instance().SetGameCameraFov(target);
    else
        Restart(_state->worldZoom, ZoomWorldCamera(target, weapon.fZoomInSpeedFOV));
}

// Changes the field of view of the camera that shows the world, at the same speed at any frame rate. `target`
// is in radians, `speed` in radians per second.
Coroutine PvPlayerViewer::ZoomWorldCamera(float target, float speed) {
    auto& cameras = Cameras::Instance();
    float fov = cameras.GetGameCameraFov();
    while (fov != target) {
        const float step = static_cast<float>(World::current->clock.deltaTime) * speed;
        if (std::abs(target - fov) <= step)
            fov = target;
        else
            fov += target > fov ? step : -step;
        cameras.SetGameCameraFov(fov);
        co_await NextFrame();
    }
}

// Zooms the camera that shows the arms.
void PvPlayerViewer::SetPVModelCameraFov(const WEAPONINFO& weapon, bool isImmediate) {
    const float normalFov = weapon._pvModelFov[0], zoomedFov = weapon._pvModelFov[1];
    _state->armsZoom.Stop();
    if (isImmediate)
        Cameras::Instance().SetCameraFov(CameraType::PvCamera, zoomedFov);
    else
        Restart(_state->armsZoom, ZoomPVCamera(normalFov, zoomedFov));
}

// Changes the field of view of the camera that shows the arms, in degrees. The transition takes as long as
// the arms need to raise the weapon to the eye.
Coroutine PvPlayerViewer::ZoomPVCamera(float startFov, float endFov) {
    co_await NextFrame();
    while (_state->armsAnimator.GetCurAnimState() != PV_ANIM_STATE::IdleToZoom) co_await NextFrame();
    const double startTime = World::current->clock.realTime;
    const double duration = CurrentAnimationSeconds(_state->armsModel);
    float progress = 0;
    while (progress < 1) {
        progress = TransitionProgress(startTime, duration);
        Cameras::Instance().SetCameraFov(CameraType::PvCamera, Lerp(startFov, endFov, progress));
        co_await NextFrame();
    }
}

// Puts the arms at a position in front of the camera.
void PvPlayerViewer::PlaceArms(const glm::vec3& position, const glm::quat& rotation) {
    _state->armsMove.Stop();
    if (!_state->armsModel) return;
    _state->armsPosition = position;
    _state->armsRotation = rotation;
    _state->UpdateArmsTransform();
}

namespace {

// The world and the arms are drawn by two cameras with different fields of view. This converts the angles
// between a point and the centre of the screen from the world's camera to that of the arms, so that both draw
// the point at the same position on the screen.
glm::vec2 WorldToArmsAngles(const glm::vec2& angles) {
    constexpr float kMinTangent = 0.01f;  // avoids a division by zero
    const auto tangentOfHalfFov = [](CameraType type) {
        return std::tan(glm::radians(Cameras::Instance().GetCameraFov(type) / 2));
    };
    const float ratio = tangentOfHalfFov(CameraType::PvCamera) /
                        std::max(tangentOfHalfFov(CameraType::GameCamera), kMinTangent);
    return glm::atan(glm::tan(angles) * ratio);
}

}  // namespace

// Turns the weapon by these angles, pitch and yaw, so that its sight points to where the shots go.
void PvPlayerViewer::TurnWeapon(const glm::vec2& angles) {
    constexpr glm::quat kNoRotation{1, 0, 0, 0};
    const bool isTurnedAlready = angles == glm::vec2(0) && _state->sightRotation == kNoRotation;
    if (isTurnedAlready) return;
    _state->sightRotation = FromEuler(glm::degrees(glm::vec3(WorldToArmsAngles(angles), 0)));
    _state->UpdateArmsTransform();
}

void PvPlayerViewer::StartMovingArms(const glm::vec3& position, const glm::quat& rotation) {
    _state->armsMove.Stop();
    if (_state->armsModel) Restart(_state->armsMove, MoveArms(position, rotation));
}

// Moves the arms smoothly to a position in front of the camera, for as long as their current animation takes.
Coroutine PvPlayerViewer::MoveArms(glm::vec3 targetPosition, glm::quat targetRotation) {
    co_await NextFrame();  // until then, CurrentAnimationSeconds would measure the previous animation
    const Ref<QivPVModelObject> arms = _state->armsModel;
    if (!arms) co_return;
    const glm::vec3 startPosition = _state->armsPosition;
    const glm::quat startRotation = _state->armsRotation;
    const double startTime = World::current->clock.realTime;
    const double duration = CurrentAnimationSeconds(arms);
    while (arms) {  // the arms can be removed during the move
        const float progress = TransitionProgress(startTime, duration);
        _state->armsPosition = Lerp(startPosition, targetPosition, progress);
        _state->armsRotation = Nlerp(startRotation, targetRotation, progress);
        _state->UpdateArmsTransform();
        if (progress >= 1) co_return;
        co_await NextFrame();
    }
}

// ---- ducking ----

// Lowers the camera to the eyes of a ducking player, or raises it again.
void PvPlayerViewer::SetSitDown(bool isSit, bool isImmediate) {
    _state->cameraHeightChange.Stop();
    if (isImmediate)
        cameraPos = isSit ? Cameras::PV_SIT_POSITION : Cameras::PV_STAND_POSITION;
    else
        Restart(_state->cameraHeightChange, MoveCameraHeight(isSit));
}

// Moves the camera at the same speed at any frame rate.
Coroutine PvPlayerViewer::MoveCameraHeight(bool isSit) {
    constexpr float kSpeed = 6;  // world units per second
    const float targetHeight = (isSit ? Cameras::PV_SIT_POSITION : Cameras::PV_STAND_POSITION).y;
    while (cameraPos.y != targetHeight) {
        const float step = static_cast<float>(World::current->clock.deltaTime) * kSpeed;
        cameraPos.y =
            isSit ? std::max(targetHeight, cameraPos.y - step) : std::min(targetHeight, cameraPos.y + step);
        co_await NextFrame();
    }
}
