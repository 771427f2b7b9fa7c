// The local player's guns: the fire button, the rate of fire, spread and recoil. This client decides what a
// shot hits, the server how much damage that does.
#include <algorithm>
#include <cmath>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/data/json_loader.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/match/game_mode.h"
#include "client/match/match_events.h"
#include "client/net/protocol/action_protocol.h"
#include "client/player/game_player.h"
#include "client/player/pv_player_viewer.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/player/weapons/cross_hair_state.h"
#include "client/player/weapons/weapon_info.h"
#include "client/world/models/ak47_controller.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/core/maths.h"
#include "engine/core/random.h"
#include "engine/input/controls.h"
#include "engine/scene/transform.h"
#include "engine/scene/world.h"

using namespace engine;
using RecoilSide = GUN_ROTATION_LEFT_CENTER_RIGHT;
using Cameras = GameCameraManager;
using QivServerCommon::GameProtocol::FIREBULLETINFO;

namespace {

double NowInMilliseconds() { return World::current->clock.realTime * 1000; }
double HalfFrameInMilliseconds() { return World::current->clock.deltaTime * 1000 / 2; }

// Semi-automatic guns need a press of the button for each shot.
bool IsSemiAutomatic(const WEAPONINFO& weapon) {
    return weapon.CheckGunAttribute(eGunTypeLeftClick, GUN_LEFTCLICK::eSingleFire);
}
bool IsAutomatic(const WEAPONINFO& weapon) {
    return weapon.CheckGunAttribute(eGunTypeLeftClick, GUN_LEFTCLICK::eRepeatFire) ||
           weapon.CheckGunAttribute(eGunTypeZoom, GUN_ZOOM::eRepeatFireInZoom);
}
// Whether the gun is a heavy machine gun, which has to spin up its barrels before it fires.
bool HasSpinningBarrels(const WEAPONINFO& weapon) {
    return weapon.CheckGunAttribute(eGunTypeLeftClick, GUN_LEFTCLICK::eDelayFire);
}

// What the hands are doing in each animation state of the arms. In all other states they are idle.
struct HandActOfState {
    PV_ANIM_STATE state;
    WEAPON_HANDACT act;
};
constexpr HandActOfState kHandActs[] = {
    {PV_ANIM_STATE::Attack_Semi, HANDACT_ATTACK},
    {PV_ANIM_STATE::Attack_Burst, HANDACT_ATTACK},
    {PV_ANIM_STATE::Reload, HANDACT_RELOAD},
    {PV_ANIM_STATE::Select, HANDACT_SELECT},
    {PV_ANIM_STATE::AttackA, HANDACT_ATTACK},
    {PV_ANIM_STATE::AttackB, HANDACT_ATTACK},
    {PV_ANIM_STATE::GrenadeReadyBegin, HANDACT_READYACT_BEGIN},
    {PV_ANIM_STATE::GrenadeReadyPause, HANDACT_READYACT_PAUSE},
    {PV_ANIM_STATE::GrenadeReadyEnd, HANDACT_READYACT_END},
    {PV_ANIM_STATE::Reload_Zoom, HANDACT_ZOOM_RELOAD},
    {PV_ANIM_STATE::Zoom, HANDACT_ZOOM},
    {PV_ANIM_STATE::BigShot, HANDACT_KNIFE_NORMAL_TO_CRITICAL},
    {PV_ANIM_STATE::Dash, HANDACT_DASH},
    {PV_ANIM_STATE::DashToIdle, HANDACT_DASH_TO_IDLE},
    {PV_ANIM_STATE::IdleToDash, HANDACT_IDLE_TO_DASH},
    {PV_ANIM_STATE::ZoomToIdle, HANDACT_ZOOM_TO_IDLE},
    {PV_ANIM_STATE::IdleToZoom, HANDACT_IDLE_TO_ZOOM},
    {PV_ANIM_STATE::Zoom_Fire, HANDACT_ZOOM_FIRE},
    {PV_ANIM_STATE::IdleToCharge, HANDACT_IDLE_TO_CHARGE},
    {PV_ANIM_STATE::ChargeCancel, HANDACT_CHARGE_CANCEL},
    {PV_ANIM_STATE::ChargeReady, HANDACT_CHARGE_READY},
    {PV_ANIM_STATE::IdleToReload, HANDACT_RELOAD},
    {PV_ANIM_STATE::ReloadToIdle, HANDACT_RELOAD},
};

// The animation states in which the arms hold or fire a gun.
constexpr PV_ANIM_STATE kGunStates[] = {
    PV_ANIM_STATE::Idle,         PV_ANIM_STATE::run,        PV_ANIM_STATE::Attack_Semi,
    PV_ANIM_STATE::Attack_Burst, PV_ANIM_STATE::Jump,       PV_ANIM_STATE::JumpEnd,
    PV_ANIM_STATE::Zoom,         PV_ANIM_STATE::Dash,       PV_ANIM_STATE::DashToIdle,
    PV_ANIM_STATE::IdleToDash,   PV_ANIM_STATE::ZoomToIdle, PV_ANIM_STATE::IdleToZoom,
    PV_ANIM_STATE::Zoom_Fire};

// Whether a shot that is fired in this animation state counts as part of a burst. The length of the burst
// decides about the recoil. Throwing a grenade also causes recoil, but isn't part of a burst.
bool IsCountedInBurst(PV_ANIM_STATE state) {
    return std::ranges::find(kGunStates, state) != std::end(kGunStates);
}

}  // namespace

WEAPON_HANDACT GamePlayer::GetHandAct() const {
    const PV_ANIM_STATE state = Mode().GetPvPlayerViewer().getAnimStateController().GetCurAnimState();
    for (const HandActOfState& row : kHandActs)
        if (row.state == state) return row.act;
    return HANDACT_IDLE;
}

// ---- the fire button ----

void GamePlayer::OnCommandOn_Shoot() { PressFireButton(); }
void GamePlayer::OnCommandBtnUpOn_Shoot() { ReleaseFireButton(); }

// Runs in every frame while the button is down.
void GamePlayer::PressFireButton() {
    const bool isShotQueued = _queuedInput.action == QueuedInput::Action::Shoot;
    if (isShotQueued) _queuedInput.action = QueuedInput::Action::None;  // the new press replaces that shot
    if (!CanAct()) return;
    _fireButton.Press();
    if (_fireButton.IsActive()) OnAttackKeyDown(/*isSecondaryAttack=*/false);
}

// Runs when the button is released. If the press hasn't fired a shot yet, this tries once more to fire, and
// otherwise queues the shot.
void GamePlayer::ReleaseFireButton() {
    if (_fireButton.HasUnusedPress() && CanAct()) OnAttackKeyDown(/*isSecondaryAttack=*/false);
    if (_fireButton.HasUnusedPress() && CanQueueShot()) _queuedInput.action = QueuedInput::Action::Shoot;
    _fireButton.Release();
    // A grenade is only thrown if the player can act: not while he is dead, or before the round starts.
    OnCancelAttackKeyDown(/*throwGrenade=*/CanAct());
}

// Whether a press that comes too early is remembered. That is so while the player takes a grenade into his
// hand, or finishes reloading a shotgun.
bool GamePlayer::CanQueueShot() const {
    const WEAPONINFO* weapon = SelectedWeaponInfo();
    if (IsChangingWeapon()) return weapon && weapon->equipSlot == eEquipSlot::WEAPONSLOT_THROWN;
    return Mode().GetPvPlayerViewer().getAnimStateController().GetCurAnimState() ==
           PV_ANIM_STATE::ReloadToIdle;
}

void GamePlayer::CancelFireInput() {
    _queuedInput.action = QueuedInput::Action::None;
    _fireButton.Cancel();
    OnCancelAttackKeyDown(/*throwGrenade=*/false);
}

void GamePlayer::OnAttackKeyDown(bool isSecondaryAttack) {
    const WEAPONINFO* weapon = CurWeaponInfo();
    if (weapon && !_bDead) TryAttack(*weapon, isSecondaryAttack);
}

// Attacks with the weapon in the player's hands, or reloads it if the magazine is empty. Runs in every frame
// while the button is down. The secondary attack is that of a knife, and has a button of its own.
void GamePlayer::TryAttack(const WEAPONINFO& weapon, bool isSecondaryAttack) {
    const WEAPON_HANDACT act = GetHandAct();
    const bool isThrowingGrenade = act == HANDACT_READYACT_END, isReloading = act == HANDACT_RELOAD;
    if (IsChangingWeapon()) return StopShooting();  // the next weapon starts a new burst
    if (isThrowingGrenade) return;
    const bool isMagazineEmpty = !_curWeapon->IsExistAmmo();
    if (isMagazineEmpty) return OnFireWithoutAmmo();
    if (isReloading) return InterruptReload(weapon);
    // While the button stays down, only automatic weapons go on. Others need a new press for each attack.
    const bool isNewPress = _fireButton.HasUnusedPress();
    if (isSecondaryAttack || isNewPress || IsAutomatic(weapon)) StartAttack(weapon, isSecondaryAttack);
}

// Readies a grenade, strikes with a knife, plants the bomb or fires a gun.
void GamePlayer::StartAttack(const WEAPONINFO& weapon, bool isSecondaryAttack) {
    switch (weapon.equipSlot) {
        case eEquipSlot::WEAPONSLOT_THROWN:
            return ReadyGrenade();
        case eEquipSlot::WEAPONSLOT_MELEE:
            return OnAttackKeyDownKnife(isSecondaryAttack);  // strikes, unless a strike is going on
        case kBombSlot:
            return ActionByModeItem();  // plants the bomb
        default:
            return OnAttackKeyDownShot();  // fires a gun, if its rate of fire allows it
    }
}

bool GamePlayer::HoldsGrenadeReady() const {
    const WEAPON_HANDACT act = GetHandAct();
    return act == HANDACT_READYACT_BEGIN || act == HANDACT_READYACT_PAUSE;
}

// Raises the grenade. The player throws it when he releases the button.
void GamePlayer::ReadyGrenade() {
    if (HoldsGrenadeReady()) return;
    PlayPVAnimation(PV_ANIM_IDX_GRENADEBEGIN);
    SendSyncGVAnimType(GVSync_GrenadeBegin);
}

// Reloads, or takes another gun if no ammunition is left. If the player keeps the button down, the gun fires
// as soon as it is reloaded. Another gun only goes on firing if it is automatic.
void GamePlayer::OnFireWithoutAmmo() {
    StopShooting();
    if (IsReloading()) return;
    const std::string& emptyClick = CurWeaponInfo()->SoundOf(eAnimationSoundEvent::Fire1);
    const bool isNewPress = _fireButton.HasUnusedPress();
    if (isNewPress && !emptyClick.empty())
        Define::SoundMgr().PlaySound(emptyClick, nullptr, /*is3rdPlayer=*/false);
    const bool hasReserveAmmo = _curWeapon->IsExistFullAmmo();
    if (hasReserveAmmo) return ReloadWeapon();
    _fireButton.ConsumePress();
    ChangeWeaponSlot(weaponSlotMgr()->GetFirstEquipSlot_Bullet());
}

// Shotguns stop reloading when the player presses the fire button again. A button that is still down from the
// last shot doesn't interrupt the reload.
void GamePlayer::InterruptReload(const WEAPONINFO& weapon) {
    StopShooting();
    const bool canInterrupt = weapon.CheckGunAttribute(eGunTypeReload, GUN_RELOAD::eEnableInterruptReload);
    if (!canInterrupt || !_fireButton.HasUnusedPress()) return;
    const auto state = Mode().GetPvPlayerViewer().getAnimStateController().GetCurAnimState();
    if (state == PV_ANIM_STATE::ReloadToIdle) return;  // reloading is ending already
    SendReloadFinish();
    PlayPVAnimation(PV_ANIM_IDX_RELOAD_TO_IDLE);
}

void GamePlayer::OnAttackKeyDownShot() { TryFireGun(*CurWeaponInfo()); }

// Fires the gun if its rate of fire allows it. Called in each frame in which the player wants to fire.
void GamePlayer::TryFireGun(const WEAPONINFO& weapon) {
    if (HasSpinningBarrels(weapon)) {
        SpinUpBarrels();
        if (!AreBarrelsReady()) return;
    }
    if (!IsShotDue()) return DropEarlyPress(weapon);
    const bool isFirstShotOfPress = _fireButton.HasUnusedPress();
    _fireButton.ConsumePress();
    ScheduleNextShot(weapon);
    FireShot(weapon, isFirstShotOfPress);
}

// A press that comes before a semi-automatic gun can fire again is lost.
void GamePlayer::DropEarlyPress(const WEAPONINFO& weapon) {
    if (IsSemiAutomatic(weapon)) _fireButton.ConsumePress();
}

// Fires one shot. With weapons of the second main slot, the first shot of a press fires no bullet and only
// plays the animation and the sound. At present, the weapon table has no such weapons.
void GamePlayer::FireShot(const WEAPONINFO& weapon, bool isFirstShotOfPress) {
    const bool isSecondMainWeapon = weapon.equipSlot == eEquipSlot::WEAPONSLOT_MAIN_2;
    if (isFirstShotOfPress && isSecondMainWeapon)
        PlayStateFire();  // the animation and the sound
    else
        ProcessClientShooting();  // also the bullet
}

// Whether the gun's rate of fire allows a shot in this frame. Each shot is fired in the frame that is nearest
// to its time.
bool GamePlayer::IsShotDue() const {
    const double dueTime = _curWeapon->m_dwShootTime;
    return dueTime <= NowInMilliseconds() + HalfFrameInMilliseconds();
}

// Sets when the gun can fire again. The interval is counted from when this shot was due, and not from the
// current frame, so that a low frame rate doesn't slow the gun down.
void GamePlayer::ScheduleNextShot(const WEAPONINFO& weapon) {
    double& dueTime = _curWeapon->m_dwShootTime;
    dueTime = std::max(dueTime, NowInMilliseconds() - HalfFrameInMilliseconds()) + ShotInterval(weapon);
}

// The barrels of a heavy machine gun have to turn for a moment before it can fire. They keep turning until
// the button is released.
void GamePlayer::SpinUpBarrels() {
    constexpr double kSpinUpTime = 300;  // milliseconds
    const bool areSpinning = _barrelsReadyTime != 0;
    if (areSpinning) return;
    PlayPVAnimation(PV_ANIM_IDX_PREFIRE);
    _barrelsReadyTime = NowInMilliseconds() + kSpinUpTime;
    Define::SoundMgr().PlaySound("barrels_spin", nullptr, /*is3rdPlayer=*/false);
}

bool GamePlayer::AreBarrelsReady() const { return NowInMilliseconds() >= _barrelsReadyTime; }

// The time between two shots, in whole milliseconds. In spite of its name, AddFirerate_Percent returns this
// time with all buffs, and not a percentage. Bolt-action rifles, and guns that fire automatically through a
// scope, always use the time that the weapon table has for the zoomed view.
double GamePlayer::ShotInterval(const WEAPONINFO& weapon) const {
    const bool isBoltAction = IsSemiAutomatic(weapon) && weapon.HasScope();
    const bool hasScopeRate =
        isBoltAction || weapon.CheckGunAttribute(eGunTypeZoom, GUN_ZOOM::eRepeatFireInZoom);
    return std::trunc(hasScopeRate ? weapon.fZoomShootPerMilliseconds
                                   : _my3rdPlayer->GetBuffedValue(ItemFuncType::AddFirerate_Percent));
}

// Ends what the fire button has started. With `throwGrenade` a grenade that the player holds ready is thrown.
void GamePlayer::OnCancelAttackKeyDown(bool throwGrenade) {
    if (!CurWeaponInfo()) return;
    StopShooting();
    if (!throwGrenade || !HoldsGrenadeReady() || _bDead) return;
    PlayPVAnimation(PV_ANIM_IDX_GRENADEEND);  // an event in this clip calls ThrowGrenade
    OnShotAck();                              // a throw has recoil like a shot
}

// Ends the burst, the firing animation and the spinning of barrels.
void GamePlayer::StopShooting() {
    if (m_nShotRepeatCount > 0) {
        m_nOneShotRepeatCount = m_nShotRepeatCount;  // the next shot continues this burst if it follows soon
        m_nShotRepeatCount = 0;
    }
    _barrelsReadyTime = 0;
    SetFireState(false);
    const bool areBarrelsSpinning = _curAnimIndex == PV_ANIM_IDX_PREFIRE;
    if (areBarrelsSpinning) PlayPVAnimation(PV_ANIM_IDX_IDLE);
}

// ---- one shot ----

// Fires one shot: recoil, animation, bullet or rocket, and ammunition.
void GamePlayer::ProcessClientShooting() {
    const WEAPONINFO& weapon = *CurWeaponInfo();
    OnShotAck();      // burst and recoil
    PlayStateFire();  // animation and sound
    if (weapon.nWeaponClass == WEAPON_CLASS_LAUNCHER)
        ShootLauncher();
    else
        ProcessShooting();
    _curWeapon->ProcFire();      // uses up one round
    ZoomFireStepAction(weapon);  // bolt-action rifles leave the scope
}

// Adds the shot to the burst, and its recoil to the view.
void GamePlayer::OnShotAck() {
    if (!CurWeaponInfo()) return;
    if (IsCountedInBurst(Mode().GetPvPlayerViewer().getAnimStateController().GetCurAnimState()))
        m_nShotRepeatCount = CountShotInBurst();
    OnWeaponShotReact();
}

// Returns the number of this shot in its burst, by which the weapon table chooses the recoil. If the burst
// has more shots than the magazine holds, further shots get a random earlier number.
int GamePlayer::CountShotInBurst() {
    const int count = ShotsInBurst() + 1;
    m_dwPreviousShotTime = NowInMilliseconds();
    const auto magazineSize =
        static_cast<int>(_my3rdPlayer->GetBuffedValue(ItemFuncType::AdditionalAmmo_Absolute));
    return magazineSize >= 2 && count > magazineSize ? Define::rand() % (magazineSize - 1) : count;
}

// The number of shots in the current burst. After the button has been released, this is the length of the
// last burst for a moment, because the next shot would continue that burst.
int GamePlayer::ShotsInBurst() const {
    const WEAPONINFO* weapon = CurWeaponInfo();
    if (m_nShotRepeatCount > 0 || !weapon) return m_nShotRepeatCount;
    const int shotsInLastBurst = m_nOneShotRepeatCount;
    const double sinceLastShot = NowInMilliseconds() - m_dwPreviousShotTime;
    const bool isSoonEnough = sinceLastShot < weapon->dwDelayOneShootTimeMax;
    const bool canContinueBurst = !IsSemiAutomatic(*weapon) && !HasSpinningBarrels(*weapon) && isSoonEnough;
    return canContinueBurst ? shotsInLastBurst : 0;
}

// The column in the spread and recoil tables of WEAPONINFO. There is one for each way to move: standing,
// crouching, running, walking, and in the air.
std::size_t GamePlayer::MovementColumn() {
    const auto crossHair = MatchEvents::Instance().crossHair;
    return crossHair ? crossHair->m_nCurDetailMoveIndex : 0;
}

namespace {

// The recoil of one shot, pitch and yaw, in radians. It depends on how the player moves. The weapon table
// also has values for the zoom steps, but the game uses those of the normal view at every step.
glm::vec2 RecoilPerShot(const WEAPONINFO& weapon, std::size_t movementColumn) {
    return {weapon.fDetailReactPitchShotRatio[WEAPONINFO::kNormalView][movementColumn],
            weapon.fDetailReactYawShotRatio[WEAPONINFO::kNormalView][movementColumn]};
}

int RandomPercent() { return Define::rand() % 100; }

// The columns of the table uSideReactDirect: the last shot of a burst to which the row applies, then the
// chances for each side in percent.
enum RecoilSideColumn : std::size_t { kLastShotOfRow, kLeftChance, kCentreChance, kRightChance };

// The side that a random number from 0 to 99 chooses, by the chances for left and centre in percent. The
// centre gets one percent more than its chance, at the expense of the right.
RecoilSide PickRecoilSide(int randomPercent, int leftChance, int centreChance) {
    if (randomPercent < leftChance) return GUN_ROTATION_LEFT;
    return randomPercent <= leftChance + centreChance ? GUN_ROTATION_CENTER : GUN_ROTATION_RIGHT;
}

}  // namespace

void GamePlayer::OnWeaponShotReact() {
    if (const WEAPONINFO* weapon = CurWeaponInfo()) AddRecoil(*weapon);
}

// Sets how far the recoil of this shot lifts and turns the gun. In the next frames, UpdateAddAngles moves
// the gun towards these goals. Negative pitch lifts the gun.
void GamePlayer::AddRecoil(const WEAPONINFO& weapon) {
    constexpr float kGoalFraction = 0.3f;  // keeps the recoil of a long burst from growing without end
    const glm::vec2 shotRecoil = RecoilPerShot(weapon, MovementColumn()) * -RecoilStrength(weapon);
    const float pitch = shotRecoil.x, yaw = ChooseRecoilSide(shotRecoil.y);
    const float currentPitch = m_fAddPitch, currentYaw = m_fAddYaw, currentRoll = m_fAddRoll;
    m_fAddGoalPitch = (pitch + currentPitch) * kGoalFraction;
    m_fAddGoalYaw = (yaw + currentYaw) * kGoalFraction;
    m_fAddGoalRoll = currentRoll * kGoalFraction;
}

// The strength of a shot's recoil, as a factor for the angles in the weapon table. The cross-hair opens with
// each shot, and the wider it is open, the stronger is the recoil. For sniper rifles, only the zoom step
// counts.
float GamePlayer::RecoilStrength(const WEAPONINFO& weapon) const {
    constexpr float kMinStrength = 0.15f, kFactorInAir = 1.5f;
    if (weapon.nWeaponClass == WEAPON_CLASS_SNIPER) return RecoilFractionAtZoom(weapon);
    const auto crossHair = MatchEvents::Instance().crossHair;
    const float opening = crossHair ? crossHair->m_fCircleRealSize : 0;
    const float minOpening = 1 - weapon.fDetailPerturbShotRatio[WEAPONINFO::kNormalView][MovementColumn()];
    const float strength = (opening > 0 ? opening : minOpening) + kMinStrength;
    return movement.IsInAir() ? strength * kFactorInAir : strength;
}

// Chooses at random whether the gun kicks to the left, to the right or to neither side. Returns `yaw` as it
// is for the left, negated for the right, or 0.
float GamePlayer::ChooseRecoilSide(float yaw) {
    constexpr std::size_t kFirstPartOfBurst = 1;
    const bool hasChances = CurWeaponInfo()->uSideReactDirect[kFirstPartOfBurst][kCentreChance] != 0;
    if (!hasChances) return ChooseAnyRecoilSide(yaw);
    const auto side = DrawRecoilSide();
    m_byGunRotLeftCenterRight = side;  // the bullets of this shot spread to the same side
    if (side == GUN_ROTATION_CENTER) return 0;
    return side == GUN_ROTATION_LEFT ? yaw : -yaw;
}

// Chooses the side at random, once for each part of a burst. The weapon table divides a burst into parts, by
// the number of the shot, and each part has its own chances.
RecoilSide GamePlayer::DrawRecoilSide() {
    const auto crossHair = MatchEvents::Instance().crossHair;
    const int partOfBurst = crossHair ? crossHair->m_nCurSideDirectState : 0;  // a row of the table
    UpdateRecoilRandomness(partOfBurst);
    const bool areSidesSwapped = !m_bLeftOrRight;
    const auto& chances = CurWeaponInfo()->uSideReactDirect.at(static_cast<std::size_t>(partOfBurst));
    const int leftChance = chances[areSidesSwapped ? kRightChance : kLeftChance];
    return PickRecoilSide(m_iProbability, leftChance, chances[kCentreChance]);
}

// Draws new random numbers for the side of the recoil when a burst or a part of it begins. In between they
// stay the same, so that shots that follow each other kick to the same side. In some bursts left and right
// are swapped, so that a gun doesn't always drift to the same side.
void GamePlayer::UpdateRecoilRandomness(int partOfBurst) {
    constexpr std::size_t kUnswappedRow = 0, kUnswappedColumn = 1;
    const bool isFirstShot = m_nShotRepeatCount == 1;
    const bool isNewPartOfBurst = partOfBurst != m_nPreSideDirectState;
    if (isFirstShot) {
        const int unswappedChance = CurWeaponInfo()->uSideReactDirect[kUnswappedRow][kUnswappedColumn];
        const bool areSidesSwapped = RandomPercent() >= unswappedChance;  // during this burst
        m_bLeftOrRight = !areSidesSwapped;
    }
    if (isFirstShot || isNewPartOfBurst) m_iProbability = RandomPercent();  // chooses the side
    m_nPreSideDirectState = partOfBurst;
}

// For guns whose table has no chances: the side to which the shots spread and the side to which the view
// turns are chosen independently, with equal chances.
float GamePlayer::ChooseAnyRecoilSide(float yaw) {
    m_byGunRotLeftCenterRight = Define::rand() % 2 == 0 ? GUN_ROTATION_RIGHT : GUN_ROTATION_LEFT;
    const bool keepsSign = Define::rand() % 2 != 0;
    return keepsSign ? yaw : -yaw;
}

void GamePlayer::SetFireState(bool on) {
    if (isFire == on) return;
    isFire = on;
    Mode().GetPvPlayerViewer().getAnimStateController().SetFireState(on);
}

// Plays the firing animation of the arms and the sound. While the arms raise the gun to the eye or lower it,
// their animation state machine decides when the firing animation starts. If the animation of the last shot
// has only just begun, it plays on, and only the sound is added.
void GamePlayer::PlayStateFire() {
    const WEAPON_HANDACT act = GetHandAct();
    const bool isMovingGun = act == HANDACT_IDLE_TO_ZOOM || act == HANDACT_ZOOM_TO_IDLE;
    const bool isFiring = act == HANDACT_ZOOM_FIRE || act == HANDACT_ATTACK;
    const bool hasJustBegun = Mode().GetPvPlayerViewer().IsAnimationBlending();
    if (isMovingGun) return SetFireState(true);
    if (isFiring && hasJustBegun) return PlayPVGunFireSound();
    PlayFireAnimation(/*isZoomed=*/act == HANDACT_ZOOM || act == HANDACT_ZOOM_FIRE);
}

void GamePlayer::PlayFireAnimation(bool isZoomed) {
    const bool isLeftHand = CurWeaponInfo()->bPairWeapon && _curWeapon->GetIsDualLeftAttack();
    if (isZoomed)
        PlayPVAnimation(PV_ANIM_IDX_ZOOM_FIRE);
    else
        PlayPVAnimation(isLeftHand ? PV_ANIM_IDX_DUAL_FIRE : PV_ANIM_IDX_FIRE);
}

void GamePlayer::ProcessShooting() {
    const WEAPONINFO& weapon = *CurWeaponInfo();
    const bool isLeftHand = _curWeapon->GetIsDualLeftAttack();  // only used for pairs of weapons
    Mode().GetPvPlayerViewer().PlayFireEffect(weapon, isLeftHand);
    FireBullets(weapon, isLeftHand);
}

// Fires the pellets of a shot, and tells the server whom they have hit. The server decides about the damage.
void GamePlayer::FireBullets(const WEAPONINFO& weapon, bool isLeftHand) {
    const glm::quat gunRotation = AimRotation(ShotRecoilFraction());
    const glm::vec3 eye = Cameras::ViewPosition();
    const int pelletCount = weapon.shotsPerAmmo;
    Bullets pellets;
    for (int i = 0; i < pelletCount; ++i) {
        const glm::vec3 direction = CalculateWeaponPath(weapon, gunRotation);  // with a random spread
        pellets.push_back(FirePellet(weapon, eye, direction, isLeftHand));
    }
    SendFire(_curWeapon->weaponItemID, pellets);
}

namespace {

// Describes a pellet and what it has hit for the message to the server.
FIREBULLETINFO DescribePellet(const glm::vec3& direction, const AttackRayResult& hit) {
    FIREBULLETINFO pellet;
    pellet.shotDir = direction;
    pellet.hitCharIndex = hit.hitCharIndex;
    pellet.hitNodeType = static_cast<std::int16_t>(hit.hitNodeType);  // the part of the body
    return pellet;
}

}  // namespace

// Fires one pellet of a shot, shows its flight to the player, and returns what it has hit.
FIREBULLETINFO GamePlayer::FirePellet(const WEAPONINFO& weapon, const glm::vec3& eye,
                                      const glm::vec3& direction, bool isLeftHand) {
    // ProcFire finds out what the pellet hits. It also damages objects that can break, and marks walls.
    const AttackRayResult hit =
        Mode().ProcFire(weapon, eye, direction, GetEnemyHitBoxLayer(), /*isMyShoot=*/true);
    FIREBULLETINFO pellet = DescribePellet(direction, hit);
    OnPelletTraced(hit, eye, pellet);  // in raids, remembers the monster that was hit
    Mode().GetPvPlayerViewer().PlayTracerEffect(weapon, hit, direction, isLeftHand);
    return pellet;
}

namespace {

// Adds `distance` to the horizontal or vertical offset of a shot from the centre. In half of the cases the
// result changes its sign, so that shots go to both sides.
float SpreadFurther(float offset, float distance) {
    const bool isMirrored = Define::rand() % 2 == 0;
    return isMirrored ? -offset - distance : offset + distance;
}

// Shots of a player who jumps or falls spread further, by a fraction of the weapon's largest spread.
glm::vec2 SpreadInAir(const glm::vec2& offset, float maxSpread) {
    constexpr float kExtraFraction = 0.3f;
    const float extraSpread = maxSpread * kExtraFraction;
    const float up = SpreadFurther(offset.y, extraSpread);
    const float right = SpreadFurther(offset.x, extraSpread);
    return {right, up};
}

// Moves a shot to the side to which recoil turns the gun. If recoil turns the gun to neither side, the shot
// moves closer to the centre. `offset` is how far the shot is to the right of the centre (x) and above it
// (y).
glm::vec2 FollowRecoil(const glm::vec2& offset, RecoilSide recoilSide, const WEAPONINFO& weapon) {
    constexpr float kVerticalFraction = 0.5f, kPistolFraction = 0.5f, kOtherFraction = 0.3f;
    if (recoilSide == GUN_ROTATION_LEFT) return {-std::abs(offset.x), offset.y * kVerticalFraction};
    if (recoilSide == GUN_ROTATION_RIGHT) return {std::abs(offset.x), offset.y * kVerticalFraction};
    const bool isPistolOrShotgun =
        weapon.nWeaponClass == WEAPON_CLASS_PISTOL || weapon.nWeaponClass == WEAPON_CLASS_SHOTGUN;
    if (isPistolOrShotgun) return offset * kPistolFraction;
    return {offset.x * kOtherFraction, offset.y * 0};  // other guns spread only sideways
}

}  // namespace

// The random direction of a shot. It is within the spread, which is as wide as the cross-hair shows.
glm::vec3 GamePlayer::CalculateWeaponPath(const WEAPONINFO& weapon, const glm::quat& gunRotation) const {
    const glm::vec3 forward = gunRotation * glm::vec3(0, 0, 1);
    const std::size_t row = weapon.ZoomTableRow(m_uCurZoomStep), column = MovementColumn();
    const float minSpread = weapon.fMinPerturb[row][column], maxSpread = weapon.fMaxPerturb[row][column];
    if (minSpread > maxSpread || maxSpread <= 0) return forward;  // the weapon table has no spread

    const auto crossHair = MatchEvents::Instance().crossHair;
    const float opening = crossHair ? crossHair->m_fLastTargetSize : 0;  // 0: closed, 1: wide open
    const float spread = Lerp(minSpread, maxSpread, opening);
    const glm::vec2 offset = RandomShotOffset(weapon, spread, maxSpread);
    return glm::normalize(forward + gunRotation * glm::vec3(offset, 0));
}

// How far a shot goes to the right of the cross-hair's centre and above it, per unit of distance. Shots
// spread to the side to which recoil turns the gun, or stay closer to the centre if it turns to neither side.
// In the air they spread more.
glm::vec2 GamePlayer::RandomShotOffset(const WEAPONINFO& weapon, float spread, float maxSpread) const {
    Random& random = Random::Instance();
    const float right = random.NextFloat(-spread, spread), up = random.NextFloat(-spread, spread);
    glm::vec2 offset(right, up);
    const auto recoilSide = m_byGunRotLeftCenterRight;
    const bool isInAir = movement.IsInAir();
    // FollowRecoil moves shots without a recoil side closer to the centre. Shots in the air have to spread
    // more.
    const bool followsRecoil = recoilSide != GUN_ROTATION_CENTER || !isInAir;
    if (followsRecoil) offset = FollowRecoil(offset, recoilSide, weapon);
    return isInAir ? SpreadInAir(offset, maxSpread) : offset;
}
