// The local player's guns: the fire key, the rate of fire, spread, and the kick of each shot. He decides what
// his shots hit; the server what they do.
#include <cmath>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/data/json_loader.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/match/game_mode.h"
#include "client/match/match_view.h"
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
using Cameras = GameCameraManager;

namespace {

double Milliseconds() { return World::now->clock.real * 1000; }

bool FiresOnce(const WEAPONINFO& weapon) {
    return weapon.CheckGunAttribute(eGunTypeLeftClick, GUN_LEFTCLICK::eSingleFire);
}
bool FiresOn(const WEAPONINFO& weapon) {  // for as long as the finger stays
    return weapon.CheckGunAttribute(eGunTypeLeftClick, GUN_LEFTCLICK::eRepeatFire) ||
           weapon.CheckGunAttribute(eGunTypeZoom, GUN_ZOOM::eRepeatFireInZoom);
}
bool HasHeavyBarrels(const WEAPONINFO& weapon) {
    return weapon.CheckGunAttribute(eGunTypeLeftClick, GUN_LEFTCLICK::eDelayFire);
}

// What the arms' state means to the hands. Others mean that they are idle.
struct HandRow {
    PV_ANIM_STATE state;
    WEAPON_HANDACT act;
};
constexpr HandRow kHands[] = {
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

// Shots in other states don't lengthen the burst.
bool CountsShots(PV_ANIM_STATE state) {
    switch (state) {
        case PV_ANIM_STATE::Idle:
        case PV_ANIM_STATE::run:
        case PV_ANIM_STATE::Attack_Semi:
        case PV_ANIM_STATE::Attack_Burst:
        case PV_ANIM_STATE::Jump:
        case PV_ANIM_STATE::JumpEnd:
        case PV_ANIM_STATE::Zoom:
        case PV_ANIM_STATE::Dash:
        case PV_ANIM_STATE::DashToIdle:
        case PV_ANIM_STATE::IdleToDash:
        case PV_ANIM_STATE::ZoomToIdle:
        case PV_ANIM_STATE::IdleToZoom:
        case PV_ANIM_STATE::Zoom_Fire:
            return true;
        default:
            return false;
    }
}

}  // namespace

// ---- the hands ----

WEAPON_HANDACT GamePlayer::GetHandAct() const {
    const PV_ANIM_STATE state = Mode().GetPvPlayerViewer().getAnimStateController().GetCurAnimState();
    for (const HandRow& row : kHands)
        if (row.state == state) return row.act;
    return HANDACT_IDLE;
}

// ---- the fire key ----

void GamePlayer::OnCommandOn_Shoot() {
    if (_queuedInput.action == QueuedInput::Action::Shoot)
        _queuedInput.action = QueuedInput::Action::None;  // this pull is for it
    if (!CanAct()) return;
    _fireButton.Press();
    if (_fireButton.IsActive()) OnAttackKeyDown(false);
}
void GamePlayer::OnCommandBtnUpOn_Shoot() {
    if (_fireButton.IsPending() && CanAct()) OnAttackKeyDown(false);  // if his hands have just become free
    if (_fireButton.IsPending() && CanQueueShot()) _queuedInput.action = QueuedInput::Action::Shoot;
    _fireButton.Release();
    OnCancelAttackKeyDown(CanAct());  // nothing is thrown in a cut scene
}

// A short tap counts, too, while the hand still takes a grenade up, or ends the loading of a shotgun.
bool GamePlayer::CanQueueShot() const {
    const WEAPONINFO* weapon = RequestedWeaponInfo();
    if (IsChangingWeapon()) return weapon && weapon->equipSlot == eEquipSlot::WEAPONSLOT_THROWN;
    return Mode().GetPvPlayerViewer().getAnimStateController().GetCurAnimState() ==
           PV_ANIM_STATE::ReloadToIdle;
}

void GamePlayer::CancelFireInput() {
    _queuedInput.action = QueuedInput::Action::None;
    _fireButton.Cancel();
    OnCancelAttackKeyDown(false);
}

void GamePlayer::OnAttackKeyDown(bool special) {
    const WEAPONINFO* weapon = CurWeaponInfo();
    if (!weapon || _bDead) return;
    const WEAPON_HANDACT act = GetHandAct();
    if (IsChangingWeapon()) return OnCancelAttackKeyDown(false);
    if (act == HANDACT_READYACT_END) return;  // the throw goes on
    if (!_curWeapon->IsExistAmmo()) return OnFireWithoutAmmo();
    if (act == HANDACT_RELOAD) return InterruptReload(*weapon);
    if (!special && !_fireButton.IsPending() && !FiresOn(*weapon)) return;  // it wants another pull
    switch (weapon->equipSlot) {
        case eEquipSlot::WEAPONSLOT_THROWN:
            if (act == HANDACT_READYACT_BEGIN || act == HANDACT_READYACT_PAUSE) return;
            PlayPVAnimation(PV_ANIM_IDX_GRENADEBEGIN);
            SendSyncGVAnimType(GVSync_GrenadeBegin);
            return;
        case eEquipSlot::WEAPONSLOT_MELEE:
            return OnAttackKeyDownKnife(special);
        case eEquipSlot::MODEITEMSLOT1:
            return ActionByModeItem();
        default:
            return OnAttackKeyDownShot();
    }
}

// Whoever still holds on when it is loaded shoots. Where nothing is left another weapon comes, and goes on by
// the same pull if it fires on.
void GamePlayer::OnFireWithoutAmmo() {
    OnCancelAttackKeyDown(false);
    if (GetHandAct() == HANDACT_RELOAD) return;
    const auto& click =
        CurWeaponInfo()->soundNameByEvent[static_cast<std::size_t>(eAnimationSoundEvent::Fire1)];
    if (_fireButton.IsPending() && !click.empty()) Define::SoundMgr().PlaySound(click, nullptr, false);
    if (_curWeapon->IsExistFullAmmo()) return OnCommandOn_WeaponReaload();
    _fireButton.Consume();
    ChangeWeaponSlot(weaponSlotMgr()->GetFirstEquipSlot_Bullet());
}

// A finger that has fired already lets it go on.
void GamePlayer::InterruptReload(const WEAPONINFO& weapon) {
    OnCancelAttackKeyDown(false);
    const auto state = Mode().GetPvPlayerViewer().getAnimStateController().GetCurAnimState();
    if (!_fireButton.IsPending() ||
        !weapon.CheckGunAttribute(eGunTypeReload, GUN_RELOAD::eEnableInterruptReload) ||
        state == PV_ANIM_STATE::ReloadToIdle)
        return;
    SendReloadFinish();
    PlayPVAnimation(PV_ANIM_IDX_RELOAD_TO_IDLE);
}

void GamePlayer::OnAttackKeyDownShot() {
    const WEAPONINFO& weapon = *CurWeaponInfo();
    if (!SpinUpBarrels(weapon)) return;
    const bool isFirst = _fireButton.IsPending();
    if (FiresOnce(weapon)) _fireButton.Consume();  // too early, it comes to nothing
    // In the frame nearest to its time, from which the next one counts: a gun is as fast on a slow phone.
    const double now = Milliseconds(), half = World::now->clock.delta * 1000 / 2;
    double& due = _curWeapon->m_dwShootTime;
    if (due > now + half) return;
    due = std::max(due, now - half) + ShotInterval(weapon);
    _fireButton.Consume();
    if (isFirst && weapon.equipSlot == eEquipSlot::WEAPONSLOT_MAIN_2) return PlayStateFire();
    ProcessClientShooting();
}

// Heavy barrels have to turn before they shoot, and do so until the finger leaves.
bool GamePlayer::SpinUpBarrels(const WEAPONINFO& weapon) {
    constexpr double kSpinsUp = 300;
    if (!HasHeavyBarrels(weapon)) return true;
    if (_barrelsReadyTime == 0) {
        PlayPVAnimation(PV_ANIM_IDX_PREFIRE);
        _barrelsReadyTime = Milliseconds() + kSpinsUp;
        Define::SoundMgr().PlaySound("barrels_spin", nullptr, false);
    }
    return Milliseconds() >= _barrelsReadyTime;
}

// From one shot to the next, in whole milliseconds.
double GamePlayer::ShotInterval(const WEAPONINFO& weapon) const {
    const bool byScope = weapon.CheckGunAttribute(eGunTypeZoom, GUN_ZOOM::eRepeatFireInZoom) ||
                         (FiresOnce(weapon) && weapon.CheckGunAttribute(eGunTypeZoom, GUN_ZOOM::eFullZoom));
    return std::trunc(byScope ? weapon.fZoomShootPerMilliseconds
                              : _my3rdPlayer->GetBuffedValue(ItemFuncType::AddFirerate_Percent));
}

void GamePlayer::OnCancelAttackKeyDown(bool keyUp) {
    const WEAPONINFO* weapon = CurWeaponInfo();
    if (!weapon) return;
    if (m_nShotRepeatCount > 0) m_nOneShotRepeatCount = std::exchange(m_nShotRepeatCount, 0);
    _barrelsReadyTime = 0;  // also if a grenade has taken the gun's place
    SetFireState(false);
    if (_curAnimIndex == PV_ANIM_IDX_PREFIRE) PlayPVAnimation(PV_ANIM_IDX_IDLE);
    const WEAPON_HANDACT act = GetHandAct();
    if (!keyUp || _bDead || (act != HANDACT_READYACT_BEGIN && act != HANDACT_READYACT_PAUSE)) return;
    PlayPVAnimation(PV_ANIM_IDX_GRENADEEND);  // the throw comes with it
    OnShotAck();
}

// ---- one shot ----

void GamePlayer::ProcessClientShooting() {
    const WEAPONINFO& weapon = *CurWeaponInfo();
    OnShotAck();
    PlayStateFire();
    weapon.nWeaponClass == WEAPON_CLASS_LAUNCHER ? ShootLauncher() : ProcessShooting();
    _curWeapon->ProcFire();
    ZoomFireStepAction(weapon);
}

void GamePlayer::OnShotAck() {
    const WEAPONINFO* weapon = CurWeaponInfo();
    if (!weapon) return;
    if (CountsShots(Mode().GetPvPlayerViewer().getAnimStateController().GetCurAnimState()))
        m_nShotRepeatCount = NextShotRepeatCount();
    OnWeaponShotReact();
}

// What is more than a magazine holds becomes any number.
int GamePlayer::NextShotRepeatCount() {
    const int count = ShotsInBurst() + 1;
    m_dwPreviousShotTime = Milliseconds();
    const auto magazine =
        static_cast<int>(_my3rdPlayer->GetBuffedValue(ItemFuncType::AdditionalAmmo_Absolute));
    return magazine >= 2 && count > magazine ? Define::rand() % (magazine - 1) : count;
}

int GamePlayer::ShotsInBurst() const {
    const WEAPONINFO* weapon = CurWeaponInfo();
    if (m_nShotRepeatCount > 0 || !weapon) return m_nShotRepeatCount;
    const bool goesOn = !FiresOnce(*weapon) && !HasHeavyBarrels(*weapon) &&
                        Milliseconds() - m_dwPreviousShotTime < weapon->dwDelayOneShootTimeMax;
    return goesOn ? m_nOneShotRepeatCount : 0;
}

void GamePlayer::OnWeaponShotReact() {
    const WEAPONINFO* weapon = CurWeaponInfo();
    if (!weapon) return;
    const auto cross = MatchView::Now().crossHair;
    const std::size_t column = cross ? cross->m_nCurDetailMoveIndex : 0;
    float yaw = weapon->fDetailReactYawShotRatio[0][column],
          pitch = weapon->fDetailReactPitchShotRatio[0][column];
    if (weapon->nWeaponClass == WEAPON_CLASS_SNIPER) {
        const float share = weapon->_zoomReactRate[weapon->ZoomTableRow(m_uCurZoomStep)];
        yaw *= -share;
        pitch *= -share;
    } else {
        const float open = cross ? cross->m_fCircleRealSize : 0;
        const float size = (open > 0 ? open : 1 - weapon->fDetailPerturbShotRatio[0][column]) + 0.15f;
        const float sign = feet.IsInAir() ? -1.5f : -1;
        yaw *= size * sign;
        pitch *= size * sign;
    }
    m_fAddGoalYaw = (SideOf(yaw) + m_fAddYaw) * 0.3f;
    m_fAddGoalPitch = (pitch + m_fAddPitch) * 0.3f;
    m_fAddGoalRoll = m_fAddRoll * 0.3f;
}

// To which side the weapon kicks: by the weapon's table of chances, or by chance alone.
float GamePlayer::SideOf(float yaw) {
    const auto& chances = CurWeaponInfo()->uSideReactDirect;
    if (chances[1][2] == 0) {
        m_byGunRotLeftCenterRight = Define::rand() % 2 == 0 ? GUN_ROTATION_RIGHT : GUN_ROTATION_LEFT;
        return yaw * static_cast<float>(Define::rand() % 2 * 2 - 1);
    }
    const auto cross = MatchView::Now().crossHair;
    const int state = cross ? cross->m_nCurSideDirectState : 0;
    if (m_nShotRepeatCount == 1) {
        m_bLeftOrRight = Define::rand() % 100 < chances[0][1];
        m_iProbability = Define::rand() % 100;
    } else if (state != m_nPreSideDirectState) {
        m_iProbability = Define::rand() % 100;
    }
    m_nPreSideDirectState = state;
    const auto& row = chances.at(static_cast<std::size_t>(state));
    const int left = m_bLeftOrRight ? row[1] : row[3];
    m_byGunRotLeftCenterRight = m_iProbability < left             ? GUN_ROTATION_LEFT
                                : m_iProbability <= left + row[2] ? GUN_ROTATION_CENTER
                                                                  : GUN_ROTATION_RIGHT;
    return m_byGunRotLeftCenterRight == GUN_ROTATION_LEFT     ? yaw
           : m_byGunRotLeftCenterRight == GUN_ROTATION_CENTER ? 0
                                                              : -yaw;
}

void GamePlayer::SetFireState(bool on) {
    if (std::exchange(isFire, on) != on) Mode().GetPvPlayerViewer().getAnimStateController().SetFireState(on);
}

void GamePlayer::PlayStateFire() {
    const WEAPON_HANDACT act = GetHandAct();
    const bool blends = Mode().GetPvPlayerViewer().IsAnimationBlending();
    if (act == HANDACT_IDLE_TO_ZOOM || act == HANDACT_ZOOM_TO_IDLE) return SetFireState(true);
    if (blends && (act == HANDACT_ZOOM_FIRE || act == HANDACT_ATTACK)) return PlayPVGunFireSound();
    const bool zoomed = act == HANDACT_ZOOM || act == HANDACT_ZOOM_FIRE;
    const bool isLeft = CurWeaponInfo()->bPairWeapon && _curWeapon->GetIsDualLeftAttack();
    PlayPVAnimation(zoomed ? PV_ANIM_IDX_ZOOM_FIRE : isLeft ? PV_ANIM_IDX_DUAL_FIRE : PV_ANIM_IDX_FIRE);
}

void GamePlayer::ProcessShooting() {
    const WEAPONINFO& weapon = *CurWeaponInfo();
    PvPlayerViewer& viewer = Mode().GetPvPlayerViewer();
    const bool isLeft = _curWeapon->GetIsDualLeftAttack();
    viewer.PlayFireEffect(weapon, isLeft);

    const glm::quat gun =
        AimRotation(m_uCurZoomStep > 0 && weapon.nWeaponClass != WEAPON_CLASS_SNIPER ? GunRate2 : 1);
    const glm::vec3 eye = Cameras::Eye();
    Bullets bullets;
    for (int pellet = 0; pellet < weapon.shotsPerAmmo; ++pellet) {
        const glm::vec3 way = CalculateWeaponPath(weapon, gun);
        const AttackRayResult hit = Mode().ProcFire(weapon, eye, way, GetEnemyHitBoxLayer(), true);
        auto& bullet = bullets.emplace_back();
        bullet.shotDir = way;
        bullet.hitCharIndex = hit.hitCharIndex;
        bullet.hitNodeType = static_cast<std::int16_t>(hit.hitNodeType);
        OnPelletTraced(hit, eye, bullet);
        viewer.PlayTracerEffect(weapon, hit, way, isLeft);
    }
    SendFire(_curWeapon->weaponItemID, bullets);
}

glm::vec3 GamePlayer::CalculateWeaponPath(const WEAPONINFO& weapon, const glm::quat& gun) const {
    const glm::vec3 ahead = gun * glm::vec3(0, 0, 1);
    const auto cross = MatchView::Now().crossHair;
    const std::size_t row = weapon.ZoomTableRow(m_uCurZoomStep),
                      column = cross ? cross->m_nCurDetailMoveIndex : 0;
    const float low = weapon.fMinPerturb[row][column], high = weapon.fMaxPerturb[row][column];
    if (low > high || high <= 0) return ahead;
    Random& random = Random::Now();
    const float spread = Lerp(low, high, cross ? cross->m_fLastTargetSize : 0);
    float right = random.Real(-spread, spread), up = random.Real(-spread, spread);
    const bool inAir = feet.IsInAir();
    if (m_byGunRotLeftCenterRight != GUN_ROTATION_CENTER) {
        right = m_byGunRotLeftCenterRight == GUN_ROTATION_LEFT ? -std::abs(right) : std::abs(right);
        up *= 0.5f;
    } else if (!inAir) {
        const bool wide =
            weapon.nWeaponClass == WEAPON_CLASS_PISTOL || weapon.nWeaponClass == WEAPON_CLASS_SHOTGUN;
        right *= wide ? 0.5f : 0.3f;
        up *= wide ? 0.5f : 0;
    }
    if (inAir) {
        const float more = high * 0.3f;
        up = Define::rand() % 2 != 0 ? up + more : -up - more;
        right = Define::rand() % 2 != 0 ? right + more : -right - more;
    }
    return glm::normalize(ahead + gun * glm::vec3(right, up, 0));
}
