// What the local player does with his weapons, except for firing guns: knife, grenades, zoom, reloading, and
// changing weapons. Guns are in game_player_shooting.cpp.
#include <algorithm>

#include "client/core/define.h"
#include "client/data/json_loader.h"
#include "client/data/tables/game_data.h"
#include "client/login/options/game_option.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/match/game_interwork.h"
#include "client/match/game_mode.h"
#include "client/match/match_events.h"
#include "client/net/protocol/action_protocol.h"
#include "client/player/game_player.h"
#include "client/player/pv_player_viewer.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "client/world/map/breakables.h"
#include "client/world/map/rocket.h"
#include "client/world/models/qiv_model_object.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/core/maths.h"
#include "engine/physics/casts.h"
#include "engine/scene/world.h"

using namespace engine;
using AnimationEvent = KeyType;
using Cameras = GameCameraManager;
using QivData::WeaponInfo::kHeavyMeleeAttack;

namespace {

constexpr glm::vec3 kForward{0, 0, 1};
constexpr int kNextSlot = 1, kPreviousSlot = -1;  // directions in which the player looks for a weapon
// Messages about knife attacks need a direction, but the server ignores it, so it is always the same.
constexpr glm::vec3 kStrikeDirection = kForward;

// Whether a rocket can start at the muzzle. If the player stands close to a wall, the muzzle is inside or
// behind that wall, and the rocket starts at his eyes.
bool IsMuzzleClear(const glm::vec3& eye, const glm::vec3& muzzle, const glm::vec3& target,
                   CastFilter obstacles) {
    constexpr float kClearance = 0.5f;
    const glm::vec3 eyeToMuzzle = muzzle - eye;
    const bool isTargetInFront = glm::dot(target - muzzle, Normalised(target - eye)) > kClearance;
    return isTargetInFront && !CastRay(eye, eyeToMuzzle, glm::length(eyeToMuzzle), obstacles);
}

// Plays a sound of the local player, which has no position in the world.
void PlayOwnSound(const std::string& name) {
    Define::SoundMgr().PlaySound(name, nullptr, /*is3rdPlayer=*/false);
}

// By how many degrees a grenade is thrown higher than the player looks. The angle gets smaller the further
// down he looks, and is 0 if he looks steeply up or down.
float ThrowLift(float pitch) {
    constexpr float kMaxLift = 6, kSteepestUp = -60, kSteepestDown = 40;  // degrees
    const float signedPitch = pitch > 180 ? pitch - 360 : pitch;          // positive is down
    const bool isLifted = signedPitch >= kSteepestUp && signedPitch <= kSteepestDown;
    return isLifted ? (1 - std::max(signedPitch, 0.0f) / 90) * kMaxLift : 0;
}

// The force that throws a grenade while the player looks in this direction.
glm::vec3 ThrowForce(const glm::quat& look) {
    constexpr float kForce = QivServerCommon::GameProtocol::UPDATE_THROW_GRENADE::kThrowForce;
    const float pitch = ToEuler(look).x;  // degrees
    const glm::quat upwards = AxisAngle({1, 0, 0}, -ThrowLift(pitch));
    return look * upwards * kForward * kForce;
}

// Describes where a strike has hit a wall or an object, for the mark that it leaves there.
AttackRayResult StrikeOnSurface(const Hit& surface) {
    AttackRayResult strike;
    strike.IsHit = true;
    strike.point = surface.point;
    strike.normal = surface.normal;
    strike.hitLayer = surface.Object().layer;
    strike.hitTag = surface.Object().tag;
    return strike;
}

// Whether the last quarter of the magazine has begun. Always false for very small magazines, because their
// shots are easy to count without a warning.
bool IsMagazineNearlyEmpty(const PlayerWeapon& weapon) {
    constexpr int kSmallMagazine = 8;
    const int magazineSize = weapon.Magazine, roundsLeft = weapon.CurAmmo;
    return magazineSize >= kSmallMagazine && roundsLeft * 4 <= magazineSize;
}

bool CanZoom(const WEAPONINFO& weapon) {
    return weapon.CheckGunAttribute(eGunTypeRightClick, GUN_RIGHTCLICK::eZoomMode);
}

// Whether the second mouse button attacks with this weapon. Only knives have such an attack.
bool HasSecondaryAttack(const WEAPONINFO& weapon) {
    constexpr int kSecondaryAttacks =
        KNIFE_RIGHTCLICK::eKnifeSpecialAttack | KNIFE_RIGHTCLICK::eKnifeCriticalMode |
        KNIFE_RIGHTCLICK::eKnifeLinkAttack | KNIFE_RIGHTCLICK::eKnifeChargeAttack |
        KNIFE_RIGHTCLICK::eKnifeThrowAttack;
    const bool isKnife = weapon.equipSlot == eEquipSlot::WEAPONSLOT_MELEE;
    return isKnife && (weapon.GetKnifeAttribute(eKnifeTypeRightClick) & kSecondaryAttacks) != 0;
}

}  // namespace

// Where the player's shots go before they spread. `recoilFraction` is how much of the recoil moves them.
glm::quat GamePlayer::AimRotation(float recoilFraction) const {
    const glm::vec2 aim = glm::vec2(m_fMousePitch, m_fMouseYaw) + _recoilCompensation;
    return FromEuler(glm::degrees(
        glm::vec3(m_fAddPitch * recoilFraction + aim.x, m_fAddYaw * recoilFraction + aim.y, m_fAddRoll)));
}

// ---- the arms ----

void GamePlayer::PlayPVAnimation(PV_ANIM_IDX animation, float speed) {
    _curAnimIndex = animation;
    Mode().GetPvPlayerViewer().PlayPVAnimation(animation, speed);
}

// Plays the sound of a shot, and a warning when the magazine is nearly empty. For a semi-automatic weapon
// this also ends the firing animation, because each of its shots needs a new press of the button.
void GamePlayer::PlayPVGunFireSound() {
    const WEAPONINFO* weapon = CurWeaponInfo();
    if (!weapon || weapon->_soundCount < 0) return;
    const std::string& shotSound = weapon->_PVGunSoundName[0];
    if (shotSound.empty()) return;
    Define::SoundMgr().PlayFirstPersonShot(shotSound);
    if (IsMagazineNearlyEmpty(*_curWeapon)) PlayOwnSound("last_bullets");
    const bool isSemiAutomatic = weapon->CheckGunAttribute(eGunTypeLeftClick, GUN_LEFTCLICK::eSingleFire);
    if (isSemiAutomatic) SetFireState(false);
}

void GamePlayer::QivOnModelKey(QivModelObject&, AnimationEvent event) { OnAnimationEvent(event); }

// Called when an animation clip of the arms reaches a moment in which something happens, for example in which
// a grenade leaves the hand.
void GamePlayer::OnAnimationEvent(AnimationEvent event) {
    if (event == AnimationEvent::KnifeOff) return _knifeSwing.Stop();  // even if the player has died
    if (_bDead) return;  // the clip of a player who has died plays on
    switch (event) {
        case AnimationEvent::KnifeOn:
            return ProcessClientShootingKnife();  // from now on, the blade can hit something
        case AnimationEvent::ThrowGrenade:
            return ThrowGrenade();
        case AnimationEvent::ThrowGrenadeEnd:
            return CheckGrenadeAmmo();  // takes the next grenade, or another weapon
        case AnimationEvent::Reload:
            return LoadMagazineOrShell();
        case AnimationEvent::GunFireSound:
            return PlayShotSoundAndReloadIfEmpty();
        case AnimationEvent::DoneFire:
            return ReloadOrReplaceLauncher();
        default:
            return;
    }
}

void GamePlayer::PlayShotSoundAndReloadIfEmpty() {
    PlayPVGunFireSound();
    const bool isMagazineEmpty = _curWeapon && !_curWeapon->IsExistAmmo();
    if (isMagazineEmpty) ReloadWeapon();
}

// ---- reloading ----

void GamePlayer::OnCommandOn_WeaponReaload() { ReloadWeapon(); }
bool GamePlayer::IsReloading() const { return GetHandAct() == HANDACT_RELOAD; }

// Starts to reload, if the gun isn't full and there is ammunition in reserve. This also ends the zoom.
void GamePlayer::ReloadWeapon() {
    const WEAPONINFO* weapon = CurWeaponInfo();
    if (!weapon || !CanAct() || IsReloading()) return;
    const bool isThrown = weapon->equipSlot == eEquipSlot::WEAPONSLOT_THROWN;
    if (isThrown || !_curWeapon->CanReload()) return;
    CancelZoom(*weapon);
    Mode().GetPvPlayerViewer().StartReload(ReloadSpeed());
    SendReload();
}

// The player's reload speed with all buffs. In spite of the name AddReloadSpeed_Percent, this is a factor.
float GamePlayer::ReloadSpeed() const {
    return _my3rdPlayer->GetBuffedValue(ItemFuncType::AddReloadSpeed_Percent);
}

// The reload animation has put a magazine or a single shell into the gun. If shells are missing, the
// animation plays again for the next one.
void GamePlayer::LoadMagazineOrShell() {
    const WEAPONINFO* weapon = CurWeaponInfo();
    if (!weapon) return;
    _curWeapon->ProcReload();  // moves the ammunition from the reserve into the gun
    const bool isShellMissing = _curWeapon->CanReload();
    if (!isShellMissing) return EndReload(*weapon);
    PlayPVAnimation(PV_ANIM_IDX_RELOAD, ReloadSpeed());
}

// Puts the arms back into their normal pose, and tells the server that the gun is loaded. Shotguns have an
// animation that returns to the normal pose. If that animation was the last to be started, the reload has
// already been ended, and nothing is done.
void GamePlayer::EndReload(const WEAPONINFO& weapon) {
    const bool isShotgun = weapon.nWeaponClass == WEAPON_CLASS_SHOTGUN;
    const bool hasEndedAlready = isShotgun && _curAnimIndex == PV_ANIM_IDX_RELOAD_TO_IDLE;
    if (hasEndedAlready) return;
    PlayPVAnimation(isShotgun ? PV_ANIM_IDX_RELOAD_TO_IDLE : PV_ANIM_IDX_IDLE);
    SendReloadFinish();
    Mode().GetPvPlayerViewer().ResetWeaponAnimationState();
}

// Called when the end of the reload has been confirmed, in online matches by the server. The arms return to
// their normal pose.
void GamePlayer::OnMessageReloadFinish() { Mode().GetPvPlayerViewer().FinishReload(); }

// ---- zoom, and the weapon's second action ----

void GamePlayer::OnCommandOn_WeaponSpecial() { UseSecondaryAction(); }

// Changes the zoom of a gun, or strikes heavily with a knife.
void GamePlayer::UseSecondaryAction() {
    const WEAPONINFO* weapon = SelectedWeaponInfo();
    if (!weapon || !CanAct() || IsReloading()) return;
    if (CanZoom(*weapon)) return OnZoomKeyDown();
    if (HasSecondaryAttack(*weapon)) OnAttackKeyDown(/*isSecondaryAttack=*/true);
}

// Changes to the next zoom step. While the player changes his weapon or works the bolt of a rifle, the zoom
// waits until his hands are free.
void GamePlayer::OnZoomKeyDown() {
    const WEAPONINFO& weapon = *SelectedWeaponInfo();
    const bool isRaisingGunToEye = GetHandAct() == HANDACT_IDLE_TO_ZOOM;
    if (isRaisingGunToEye) return;
    const bool areHandsBusy = IsChangingWeapon() || IsWorkingBolt(weapon);
    _queuedInput.action = areHandsBusy ? QueuedInput::Action::Zoom : QueuedInput::Action::None;
    if (!areHandsBusy) ZoomTo(weapon, NextZoomStep());
}

// Whether the player works the bolt of a sniper rifle. He does that after each shot, while the view isn't
// zoomed.
bool GamePlayer::IsWorkingBolt(const WEAPONINFO& weapon) const {
    const bool isSniper = weapon.nWeaponClass == WEAPON_CLASS_SNIPER;
    return isSniper && GetHandAct() == HANDACT_ATTACK && m_uCurZoomStep == 0;
}

// Changes to another zoom step. Guns that are raised to the eye take a moment for that, other guns zoom at
// once.
void GamePlayer::ZoomTo(const WEAPONINFO& weapon, int step) {
    const bool hasAnimation = weapon.isZoomAnimationAction;
    if (hasAnimation) PlayZoomAnimation(step);
    SetZoom(weapon, step, /*isImmediate=*/!hasAnimation);
    const bool isSniper = weapon.nWeaponClass == WEAPON_CLASS_SNIPER;
    if (isSniper) PlayOwnSound(step != 0 ? "sound_scope_zoom_01" : "sound_scope_zoom_out_01");
}

// Raises the gun to the eye or lowers it. Between two magnifications of a scope, the gun stays where it is.
void GamePlayer::PlayZoomAnimation(int nextStep) {
    const bool wasRaised = m_uCurZoomStep != 0, isRaised = nextStep != 0;
    if (isRaised == wasRaised) return;
    PlayPVAnimation(isRaised ? PV_ANIM_IDX_IDLE_TO_ZOOM : PV_ANIM_IDX_IDLE);
    SendSyncGVAnimType(isRaised ? GVSync_ZoomIn : GVSync_ZoomOut);  // shows it to the other players
}

int GamePlayer::NextZoomStep() const {
    constexpr int kMaxSteps = 3;  // the spread and recoil tables have no more rows
    const int stepCount = std::min<int>(CurWeaponInfo()->uZoomFOVFullStep, kMaxSteps);
    return stepCount > 0 ? (m_uCurZoomStep + 1) % stepCount : 0;
}

// Returns to the normal view, as fast as the arms lower the weapon.
void GamePlayer::EndZoom(const WEAPONINFO& weapon) {
    SetZoom(weapon, /*step=*/0, /*isImmediate=*/!weapon.isZoomAnimationAction);
}

void GamePlayer::CancelZoom(const WEAPONINFO& weapon) { SetZoom(weapon, /*step=*/0, /*isImmediate=*/true); }

void GamePlayer::SetZoom(const WEAPONINFO& weapon, int step, bool isImmediate) {
    const int previousStep = m_uCurZoomStep;
    m_uCurZoomStep = step;
    Mode().GetPvPlayerViewer().SetZoom(weapon, step, previousStep, isImmediate);
    Mode().SendUserZoomStep(*_my3rdPlayer, step);
}

// Leaves the scope after a shot with a bolt-action rifle, because the player has to work the bolt.
void GamePlayer::ZoomFireStepAction(const WEAPONINFO& weapon) {
    constexpr int kFiresAgainInScope = GUN_ZOOM::eRepeatFireInZoom | GUN_ZOOM::eSingleFireInZoom;
    const bool isBoltAction =
        weapon.HasScope() && !weapon.CheckGunAttribute(eGunTypeZoom, kFiresAgainInScope);
    if (isBoltAction && m_uCurZoomStep != 0) EndZoom(weapon);
}

void GamePlayer::SwitchZoom() {
    if (!CanAct() || m_uCurZoomStep == 0) return;
    const WEAPONINFO& weapon = *CurWeaponInfo();
    PlayOwnSound("sound_scope_zoom_01");
    const int step = std::max(NextZoomStep(), 1);  // step 0 would leave the scope
    SetZoom(weapon, step, /*isImmediate=*/!weapon.isZoomAnimationAction);
}

void GamePlayer::ExitZoom() {
    const WEAPONINFO* weapon = CurWeaponInfo();
    if (!weapon || _bDead) return;
    PlayOwnSound("sound_scope_zoom_out_01");
    EndZoom(*weapon);
}

// ---- the knife ----

void GamePlayer::OnAttackKeyDownKnife(bool isSecondaryAttack) {
    const WEAPON_HANDACT act = GetHandAct();
    const bool isStriking = act == HANDACT_ATTACK || act == HANDACT_KNIFE_NORMAL_TO_CRITICAL;
    const bool isCharged = act == HANDACT_CHARGE_READY;
    if (!isStriking && !isCharged) StartKnifeAttack(isSecondaryAttack);
}

// Plays an attack for the local player, and lets the other clients play it, too.
void GamePlayer::PlayKnifeAttack(PV_ANIM_IDX animation, GVSyncIndex animationForOthers) {
    PlayPVAnimation(animation);
    SendSyncGVAnimType(animationForOthers);
}

// Starts a strike with the knife. The second button strikes heavily or, with some knives, charges a strike
// that follows when the button is released.
void GamePlayer::StartKnifeAttack(bool isSecondaryAttack) {
    const int secondaryAttacks = CurWeaponInfo()->GetKnifeAttribute(eKnifeTypeRightClick);
    const bool hasHeavyStrike = secondaryAttacks & KNIFE_RIGHTCLICK::eKnifeSpecialAttack;
    const bool hasChargedStrike = secondaryAttacks & KNIFE_RIGHTCLICK::eKnifeChargeAttack;
    if (!isSecondaryAttack)
        PlayKnifeAttack(PV_ANIM_IDX_COMBO1, GVSync_KnifeCombo1);
    else if (hasHeavyStrike)
        PlayKnifeAttack(PV_ANIM_IDX_BIGSHOT, GVSync_KnifeBitShot);
    else if (hasChargedStrike)
        PlayKnifeAttack(PV_ANIM_IDX_IDLE_TO_CHARGE, GVSync_ChargeBegin);
}

// The player has released the button of a charged attack. It strikes if it is fully charged, and is cancelled
// otherwise.
void GamePlayer::ReleaseChargedAttack() {
    const bool isCharged = GetHandAct() == HANDACT_CHARGE_READY;
    const bool isCharging = _curAnimIndex == PV_ANIM_IDX_IDLE_TO_CHARGE;
    if (_bDead || (!isCharged && !isCharging)) return;
    PlayPVAnimation(isCharged ? PV_ANIM_IDX_BIGSHOT : PV_ANIM_IDX_CHARGE_CANCEL);
    SendSyncGVAnimType(isCharged ? GVSync_KnifeBitShot : GVSync_ChargeCancel);
}

// The number of the knife attack whose animation is playing. Messages and the weapon table use these numbers.
int GamePlayer::KnifeAttackType() const {
    constexpr int kFirstSlash = 0, kSecondSlash = 1;
    const WEAPONINFO* weapon = CurWeaponInfo();
    if (!weapon || weapon->CheckGunAttribute(eGunTypeRightClick, GUN_RIGHTCLICK::eStab)) return kFirstSlash;
    if (_curAnimIndex == PV_ANIM_IDX_BIGSHOT) return kHeavyMeleeAttack;
    return _curAnimIndex == PV_ANIM_IDX_COMBO2 ? kSecondSlash : kFirstSlash;
}

// An event in the animation of a strike calls this: from then on, the blade can hit something. This also
// tells the server that the player has joined the fight, if it hasn't been told in this match.
void GamePlayer::ProcessClientShootingKnife() {
    Game_Interwork::update_START_BATTLE_ENGAGEMENT();
    if (!CurWeaponInfo()) return;
    _knifeSwing.Stop();
    _knifeSwing = RunCoroutine(SwingKnife());
}

// Looks for a target in every frame until the blade has hit one. The animation clip stops this at the end of
// the swing.
Coroutine GamePlayer::SwingKnife() {
    while (!_bDead && CurWeaponInfo()) {
        const bool hasHit = TryHitWithKnife(*CurWeaponInfo());
        if (hasHit) co_return;
        co_await NextFrame();
    }
}

// How far the current attack with the knife reaches. All strikes of a combo reach as far as the first one.
float GamePlayer::KnifeRange(const WEAPONINFO& weapon) const {
    const bool isHeavy = KnifeAttackType() == kHeavyMeleeAttack;
    const auto& rangeByStrike = isHeavy ? weapon.fKnifeBigshotRange : weapon.fKnifeNormalRange;
    return rangeByStrike[0];
}

// Finds an enemy in front of the blade, also if he is a little beside the cross-hair. The search starts
// behind the eye, because a sphere doesn't find what it touches at its start.
Hit GamePlayer::FindEnemyInFrontOfBlade(const glm::vec3& eye, const glm::vec3& aim, float range) const {
    constexpr float kBladeRadius = 0.5f;
    const auto enemies = static_cast<LayerMask>(GetEnemyHitBoxLayer());
    return CastSphere(eye - aim * kBladeRadius, kBladeRadius, aim, range, {enemies, Triggers::Hit});
}

namespace {

// Returns whether the blade reaches a wall or an object before it reaches an enemy. Hit::distance can't be
// compared, because the two searches started at different positions.
bool IsSurfaceHitFirst(const Hit& surface, const Hit& enemy, const glm::vec3& eye, const glm::vec3& aim) {
    if (!surface) return false;
    if (!enemy) return true;
    return glm::dot(surface.point - eye, aim) < glm::dot(enemy.point - eye, aim);
}

}  // namespace

// Looks for an enemy, a wall or an object in front of the blade, and strikes the nearest. Returns whether
// something was hit.
bool GamePlayer::TryHitWithKnife(const WEAPONINFO& weapon) {
    const LayerMask wallsAndBreakables = World::current->layers.Mask({"WorldModel", "Explosion"});
    const float range = KnifeRange(weapon);
    const glm::vec3 eye = Cameras::ViewPosition(), aimDirection = AimRotation() * kForward;
    const Hit enemyHit = FindEnemyInFrontOfBlade(eye, aimDirection, range);
    const Hit surfaceHit = CastRay(eye, aimDirection, range, wallsAndBreakables);
    if (IsSurfaceHitFirst(surfaceHit, enemyHit, eye, aimDirection)) {
        HitSurfaceWithKnife(surfaceHit, aimDirection);
        return true;
    }
    const auto hitBox = enemyHit ? enemyHit.Object().Get<HitBox>() : nullptr;
    if (!hitBox) return false;
    HitEnemyWithKnife(hitBox->ParentCharacterIndex, hitBox->type);
    return true;
}

// Tells the server whom the knife has hit, and confirms the hit to the player.
void GamePlayer::HitEnemyWithKnife(int characterIndex, eHitBoxType bodyPart) {
    constexpr bool kIsKill = false;  // the server tells later whether it was one
    movement.SendPosition();         // the server judges from there whether the player can have hit anybody
    Mode().SendKnifeAttack(*_my3rdPlayer, KnifeAttackType(), _curWeapon->weaponItemID, characterIndex,
                           static_cast<int>(bodyPart), kStrikeDirection);
    PlayOwnSound("sound_karambit_hit_body");
    MatchEvents::Instance().hitConfirmed(kIsKill);
}

// Leaves the mark of a strike on a wall or another object, and damages the object if it can break.
void GamePlayer::HitSurfaceWithKnife(const Hit& surface, const glm::vec3& aim) {
    constexpr std::size_t kFirstStrike = 0, kHeavyStrike = 2;  // 1 is the second strike of a combo
    const WEAPONINFO& weapon = *CurWeaponInfo();
    const int attackType = KnifeAttackType();
    const bool isHeavy = attackType == kHeavyMeleeAttack;
    const float markAngle = weapon.fKnifeMarkAngle[isHeavy ? kHeavyStrike : kFirstStrike];
    Mode().LeaveKnifeMark(StrikeOnSurface(surface), markAngle);
    const auto breakable = surface.Object().FindInAncestors<QivBreakableObject>();
    if (!breakable) return;
    breakable->GetHit(weapon, aim);
    SendBreakableHit(attackType);
}

// Lets the other clients damage the object that the knife has hit. Clients repeat every attack that the
// server announces, and damage what is in its way. So this sends an attack without a victim.
void GamePlayer::SendBreakableHit(int attackType) {
    constexpr int kNoBodyPart = 0;
    Mode().SendKnifeAttack(*_my3rdPlayer, attackType, _curWeapon->weaponItemID, AttackRayResult::NOBODY,
                           kNoBodyPart, kStrikeDirection);
}

// Starts to swing the camera, and ends a swing that is still going on.
void GamePlayer::KnifeAttactCameraWave(float direction, float distance, float time) {
    _knifeAttackCoroutine.Stop();
    _knifeAttackCoroutine = RunCoroutine(StartKnifeAttactCameraWave(direction, distance, time));
}

namespace {

// How far the camera has swung out during a knife attack, from 0 to 1. It swings out quickly and back slowly.
float CameraSwing(float progress) {
    constexpr float kTurningPoint = 0.3f;  // fraction of the time after which the camera swings back
    const bool isSwingingOut = progress < kTurningPoint;
    const float swing = isSwingingOut ? progress / kTurningPoint : (1 - progress) / (1 - kTurningPoint);
    return std::clamp(swing, 0.0f, 1.0f);
}

}  // namespace

// Swings the camera in this direction and back, during a knife attack. `direction` is in degrees: 0 swings
// the camera down, 90 to the right. `amplitude` is in radians, `time` in seconds.
Coroutine GamePlayer::StartKnifeAttactCameraWave(float direction, float amplitude, float time) {
    const float angle = glm::radians(direction);
    return SwingCamera(glm::vec2(std::cos(angle), std::sin(angle)) * amplitude, time);
}

// Swings the camera out and back, to show the weight of a strike. `time` is in seconds.
Coroutine GamePlayer::SwingCamera(glm::vec2 farthestPitchAndYaw, float time) {
    const double start = World::current->clock.realTime;
    float progress = 0;
    while (progress < 1) {
        progress = time > 0 ? static_cast<float>(World::current->clock.realTime - start) / time : 1;
        _AddRotCamera = farthestPitchAndYaw * CameraSwing(progress);  // PointCamera adds it to the view
        co_await NextFrame();
    }
    _AddRotCamera = {0, 0};
}

// ---- grenades and launchers ----

// Throws the grenade in the player's hand. An event in the throwing animation calls this.
void GamePlayer::ThrowGrenade() {
    if (!_curWeapon) return;
    const glm::vec3 force = ThrowForce(Cameras::ViewRotation());
    PlayThrowCallout();
    SendThrowGrenade(_curWeapon->weaponItemID, Cameras::ViewPosition(), force);
    SendSyncGVAnimType(GVSync_GrenadeThrow);             // shows the throw to the others
    _curWeapon->ProcFire();                              // uses the grenade up
    const bool hasAnother = _curWeapon->ProcReload();    // takes one from the reserve
    if (!hasAnother) weaponSlotMgr()->SetEnable(false);  // disables the slot of grenades
}

// The player's character calls out that he throws a grenade.
void GamePlayer::PlayThrowCallout() const {
    const int characterID = Mode().GetPvPlayerViewer().currentCharacterID;
    const auto* character = QivData::GameData::FindCharacter(characterID);
    const bool isMan = character && character->Gender == "man";
    PlayOwnSound(isMan ? "sound_sol_bat_grthr_our_01" : "sound_w_sol_bat_grthr_our_01");
}

// Takes the next grenade after a throw. If no grenade is left, takes the previous weapon or, if there is
// none, any other that the player can use.
void GamePlayer::CheckGrenadeAmmo() {
    const WEAPONINFO* weapon = CurWeaponInfo();
    if (!weapon || weapon->equipSlot != eEquipSlot::WEAPONSLOT_THROWN) return;
    const auto slots = weaponSlotMgr();
    if (!slots) return;
    if (_curWeapon->IsExistAmmo()) return SendChangeWeaponSlot(eEquipSlot::WEAPONSLOT_THROWN);
    const bool hasPreviousWeapon = ChangeWeaponSlot(slots->prevSlot) != eEquipSlot::None;
    if (!hasPreviousWeapon) FindChangeEnableWeapon(kNextSlot);
}

// Reloads a launcher after its last shot, or takes the previous weapon if there is nothing to load.
void GamePlayer::ReloadOrReplaceLauncher() {
    const WEAPONINFO* weapon = CurWeaponInfo();
    if (!weapon || weapon->nWeaponClass != WEAPON_CLASS_LAUNCHER || _curWeapon->IsExistAmmo()) return;
    if (_curWeapon->CanReload())
        ReloadWeapon();
    else
        ChangePreWeapon();
}

// Fires a rocket from the muzzle to what the cross-hair points at.
void GamePlayer::ShootLauncher() {
    constexpr float kRange = 3000;
    const glm::vec3 eye = Cameras::ViewPosition(), aim = AimRotation() * kForward;
    const CastFilter obstacles = QivRoketObject::Obstacles(GetEnemyHitBoxLayer());
    const Hit hit = CastRay(eye, aim, kRange, obstacles);
    const glm::vec3 target = hit ? hit.point : eye + aim * kRange;
    const glm::vec3 muzzle =
        Mode().GetPvPlayerViewer().PlayLauncherEffect(*_curWeapon, target, m_nPlayerIndex);
    const glm::vec3 start = IsMuzzleClear(eye, muzzle, target, obstacles) ? muzzle : eye;
    SendFireRoket(_curWeapon->weaponItemID, start, target);
    QivRoketObject::Launch(_curWeapon->weaponItemID, m_nPlayerIndex, start, target);
}

// ---- changing weapons ----

// Puts a weapon into the player's hands, and shows it there and on the HUD.
void GamePlayer::ChangeWeapon(const Weapon& weapon) {
    _knifeSwing.Stop();
    _curWeapon = weapon;
    if (!weapon || !weapon->weaponInfo) return;  // the view and the HUD go on showing the last weapon
    const WEAPONINFO& info = *weapon->weaponInfo;
    const int itemID = weapon->weaponItemID;
    _my3rdPlayer->ChangeWeapon(itemID);
    MatchEvents::Instance().weaponChanged(m_nPlayerIndex, itemID);
    const bool hasCrossHair = !info.HasScope();
    MatchEvents::Instance().crossHairVisibilityChanged(hasCrossHair, itemID);
    Mode().GetPvPlayerViewer().SetWeaponModel(itemID);
    CancelZoom(info);
}

bool GamePlayer::CanEquip(eEquipSlot slot) const {
    const auto slots = weaponSlotMgr();
    const Weapon weapon = slots ? slots->GetPlayerWeapon(slot) : nullptr;
    if (!weapon || !weapon->enable) return false;
    return slot != eEquipSlot::WEAPONSLOT_THROWN || weapon->IsExistAmmo();
}

// Changes to the weapon in this slot, if the player can do that now. Returns the slot, otherwise None.
eEquipSlot GamePlayer::ChangeWeaponSlot(eEquipSlot slot) {
    if (_bDead || GetHandAct() == HANDACT_SELECT) return eEquipSlot::None;
    if (!CanEquip(slot) || slot == weaponSlotMgr()->curSlot) return eEquipSlot::None;
    SendChangeWeaponSlot(slot);
    return slot;
}

void GamePlayer::SendChangeWeaponSlot(eEquipSlot slot) {
    Mode().SendChangeWeaponSlot(*_my3rdPlayer, slot);
    EquipWeapon(slot);
}

// Takes a weapon from its slot, and raises it. Whatever the player has requested before is forgotten.
void GamePlayer::EquipWeapon(eEquipSlot slot) {
    _queuedInput = {};
    const auto slots = weaponSlotMgr();
    slots->SelectSlot(slot);
    ChangeWeapon(slots->GetPlayerWeapon(slot));
    PlayPVAnimation(PV_ANIM_IDX_SELECT, GameOption::Current().ReloadRateDefault);
}

void GamePlayer::UpdateInputWeaponSlot(int key) { SelectWeaponByKey(key); }

// Selects the weapon slot that belongs to a number key. The two main weapons share a key: it switches between
// them, or selects the one that the player has.
void GamePlayer::SelectWeaponByKey(int key) {
    const auto entry = weaponSlotTargetByKey.find(key);
    if (_bDead || entry == weaponSlotTargetByKey.end() || !weaponSlotMgr()) return;
    const eEquipSlot slot = entry->second;
    const eEquipSlot otherSlot = IsMainWeaponSlot(slot) ? OtherMainWeaponSlot(slot) : slot;
    const bool canChangeToSlot = slot != SelectedSlot() && CanEquip(slot);
    RequestWeapon(!canChangeToSlot && CanEquip(otherSlot) ? otherSlot : slot);
}

// Changes to a weapon now or, while another one is being raised, after that.
void GamePlayer::RequestWeapon(eEquipSlot slot) {
    if (!CanEquip(slot)) return;
    const auto slots = weaponSlotMgr();
    ++slots->weaponSwitchCount;  // a weapon that the player is just picking up isn't taken in hand any more
    _queuedInput = {.weaponSlot = slot == slots->curSlot ? eEquipSlot::None : slot};
    if (IsMainWeaponSlot(slot)) weaponSlotTargetByKey[kMainWeaponKey] = slot;
    RunQueuedInput();
    // The HUD highlights the requested weapon, even if the change has to wait.
    MatchEvents::Instance().weaponSlotsChanged();
}

// Does what the player has asked for while his hands were busy: changes to the requested weapon or, if there
// is none, zooms or fires. Runs in every frame.
void GamePlayer::RunQueuedInput() {
    const bool isRaisingWeapon = GetHandAct() == HANDACT_SELECT;
    if (isRaisingWeapon) return;
    const QueuedInput input = std::exchange(_queuedInput, {});
    if (input.weaponSlot != eEquipSlot::None) return ChangeToQueuedWeapon(input);
    // Both actions queue themselves again if the hands are still busy.
    if (input.action == QueuedInput::Action::Zoom) UseSecondaryAction();
    if (input.action == QueuedInput::Action::Shoot) {
        PressFireButton();
        ReleaseFireButton();
    }
}

// Changes to the requested weapon. What the player wants to do with it waits until it has been raised.
void GamePlayer::ChangeToQueuedWeapon(const QueuedInput& input) {
    const bool hasChanged = ChangeWeaponSlot(input.weaponSlot) != eEquipSlot::None;
    if (hasChanged) _queuedInput.action = input.action;
}

// Whether a weapon is being raised, or is going to be.
bool GamePlayer::IsChangingWeapon() const {
    return _queuedInput.weaponSlot != eEquipSlot::None || GetHandAct() == HANDACT_SELECT;
}

eEquipSlot GamePlayer::SelectedSlot() const {
    return _queuedInput.weaponSlot != eEquipSlot::None ? _queuedInput.weaponSlot : weaponSlotMgr()->curSlot;
}

const WEAPONINFO* GamePlayer::SelectedWeaponInfo() const {
    if (_queuedInput.weaponSlot == eEquipSlot::None) return CurWeaponInfo();
    const Weapon weapon = weaponSlotMgr()->GetPlayerWeapon(_queuedInput.weaponSlot);
    return weapon ? weapon->weaponInfo : CurWeaponInfo();
}

// Changes to the weapon that the player held before. Returns false if there is none, or if it has no
// ammunition.
bool GamePlayer::ChangePreWeapon() {
    const auto slots = weaponSlotMgr();
    if (_bDead || !slots || !slots->IsEnableTargetSlot(slots->prevSlot)) return false;
    if (!slots->GetPlayerWeapon(slots->prevSlot)->CanChangePreWeapon()) return false;
    SendChangeWeaponSlot(slots->prevSlot);
    return true;
}

void GamePlayer::WheelSlotChange(float scroll) {
    if (scroll != 0) FindChangeEnableWeapon(scroll > 0 ? kNextSlot : kPreviousSlot);
}

// Changes to the nearest slot with a usable weapon. `direction` is kNextSlot or kPreviousSlot. After the
// last slot comes the first.
void GamePlayer::FindChangeEnableWeapon(int direction) {
    if (!weaponSlotMgr()) return;
    constexpr int kSlotCount = static_cast<int>(kBombSlot) + 1;  // the bomb's slot is the last one
    const int startSlot = static_cast<int>(SelectedSlot());
    for (int step = 1; step < kSlotCount; ++step) {
        const int index = startSlot + direction * step + 2 * kSlotCount;  // never negative
        const auto slot = static_cast<eEquipSlot>(index % kSlotCount);
        if (CanEquip(slot)) return RequestWeapon(slot);
    }
}

void GamePlayer::OnSlotEvent(eEquipSlot) {
    MatchEvents::Instance().weaponSlotsChanged();
    // Whether the player is offered an item that lies near him depends on the weapons that he has.
    if (!_dropItemElements.empty()) UpdateDisplayDropItem();
}
