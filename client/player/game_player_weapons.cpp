// What the local player does with his hands beside firing guns: knife, grenades, zoom, reloading, changing
// weapons.
#include <algorithm>

#include "client/core/define.h"
#include "client/data/json_loader.h"
#include "client/data/tables/game_data.h"
#include "client/login/options/game_option.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/match/game_interwork.h"
#include "client/match/game_mode.h"
#include "client/match/match_view.h"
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
using Cameras = GameCameraManager;

namespace {

bool Is(const WEAPONINFO& weapon, GunAttributeType type, int bits) {
    return weapon.CheckGunAttribute(type, bits);
}
constexpr glm::vec3 kAhead{0, 0, 1};

// Whoever stands with his nose at something has the muzzle in it, or behind it.
bool HasRoom(const glm::vec3& eye, const glm::vec3& muzzle, const glm::vec3& target, Hits inTheWay) {
    constexpr float kRoom = 0.5f;
    const glm::vec3 way = muzzle - eye;
    return glm::dot(target - muzzle, Normalised(target - eye)) > kRoom &&
           !CastRay(eye, way, glm::length(way), inTheWay);
}

}  // namespace

glm::quat GamePlayer::AimRotation(float recoil) const {
    const glm::vec2 aim = glm::vec2(m_fMousePitch, m_fMouseYaw) + _steadied;
    return FromAngles(
        glm::degrees(glm::vec3(m_fAddPitch * recoil + aim.x, m_fAddYaw * recoil + aim.y, m_fAddRoll)));
}

// ---- the arms ----

void GamePlayer::PlayPVAnimation(PV_ANIM_IDX animation, float speed) {
    _curAnimIndex = animation;
    Mode().GetPvPlayerViewer().PlayPVAnimation(animation, speed);
}

void GamePlayer::PlayPVGunFireSound() {
    const WEAPONINFO* weapon = CurWeaponInfo();
    if (!weapon || weapon->_soundCount < 0 || weapon->_PVGunSoundName[0].empty()) return;
    Define::SoundMgr().PlayOwnShot(weapon->_PVGunSoundName[0]);
    constexpr int kBurst = 8, kLastPart = 4;  // in what holds less, one counts along
    if (_curWeapon && _curWeapon->Magazine >= kBurst &&
        _curWeapon->CurAmmo * kLastPart <= _curWeapon->Magazine)
        Define::SoundMgr().PlaySound("last_bullets", nullptr, false);
    if (Is(*weapon, eGunTypeLeftClick, GUN_LEFTCLICK::eSingleFire)) SetFireState(false);
}

// The arms of the dead go on with their clip, and nothing comes of it.
void GamePlayer::QivOnModelKey(QivModelObject&, KeyType type) {
    if (_bDead && type != KeyType::KnifeOff) return;
    switch (type) {
        case KeyType::KnifeOn:
            ProcessClientShootingKnife();
            break;
        case KeyType::KnifeOff:
            _knifeSwing.Stop();
            break;
        case KeyType::ThrowGrenade:
            ThrowGrenade();
            break;
        case KeyType::ThrowGrenadeEnd:
            CheckGrenadeAmmo();
            break;
        case KeyType::Reload:
            LoadMagazine();
            break;
        case KeyType::GunFireSound:
            PlayPVGunFireSound();
            if (_curWeapon && !_curWeapon->IsExistAmmo()) OnCommandOn_WeaponReaload();
            break;
        case KeyType::DoneFire: {
            const WEAPONINFO* weapon = CurWeaponInfo();
            if (!weapon || weapon->nWeaponClass != WEAPON_CLASS_LAUNCHER || _curWeapon->IsExistAmmo()) break;
            if (_curWeapon->CanReload())
                OnCommandOn_WeaponReaload();
            else
                ChangePreWeapon();
            break;
        }
        default:
            break;
    }
}

// ---- reloading ----

void GamePlayer::OnCommandOn_WeaponReaload() {
    const WEAPONINFO* weapon = CurWeaponInfo();
    if (!weapon || !_curWeapon->CanReload() || GetHandAct() == HANDACT_RELOAD || !CanAct() ||
        weapon->equipSlot == eEquipSlot::WEAPONSLOT_THROWN)
        return;
    SetZoom(*weapon, 0, true);
    Mode().GetPvPlayerViewer().StartReload(
        _my3rdPlayer->GetBuffedValue(ItemFuncType::AddReloadSpeed_Percent));
    SendReload();
}

// The arms have the bullets in their hands.
void GamePlayer::LoadMagazine() {
    const WEAPONINFO* weapon = CurWeaponInfo();
    if (!weapon) return;
    _curWeapon->ProcReload();
    if (_curWeapon->CanReload()) {  // one by one
        PlayPVAnimation(PV_ANIM_IDX_RELOAD,
                        _my3rdPlayer->GetBuffedValue(ItemFuncType::AddReloadSpeed_Percent));
        return;
    }
    const bool isShotgun = weapon->nWeaponClass == WEAPON_CLASS_SHOTGUN;
    if (isShotgun && _curAnimIndex == PV_ANIM_IDX_RELOAD_TO_IDLE) return;
    PlayPVAnimation(isShotgun ? PV_ANIM_IDX_RELOAD_TO_IDLE : PV_ANIM_IDX_IDLE);
    SendReloadFinish();
    Mode().GetPvPlayerViewer().ResetWeaponAnimationState();
}

void GamePlayer::OnMessageReloadFinish() { Mode().GetPvPlayerViewer().FinishReload(); }

// ---- zoom, and the weapon's second action ----

void GamePlayer::OnCommandOn_WeaponSpecial() {
    const WEAPONINFO* weapon = RequestedWeaponInfo();
    if (!weapon || !CanAct() || GetHandAct() == HANDACT_RELOAD) return;
    if (Is(*weapon, eGunTypeRightClick, GUN_RIGHTCLICK::eZoomMode)) return OnZoomKeyDown();
    constexpr int kSpecial = KNIFE_RIGHTCLICK::eKnifeSpecialAttack | KNIFE_RIGHTCLICK::eKnifeCriticalMode |
                             KNIFE_RIGHTCLICK::eKnifeLinkAttack | KNIFE_RIGHTCLICK::eKnifeChargeAttack |
                             KNIFE_RIGHTCLICK::eKnifeThrowAttack;
    if (weapon->equipSlot == eEquipSlot::WEAPONSLOT_MELEE &&
        (weapon->GetKnifeAttribute(eKnifeTypeRightClick) & kSpecial))
        OnAttackKeyDown(true);
}

void GamePlayer::OnZoomKeyDown() {
    const WEAPONINFO& weapon = *RequestedWeaponInfo();
    const WEAPON_HANDACT act = GetHandAct();
    const bool isSniper = weapon.nWeaponClass == WEAPON_CLASS_SNIPER;
    if (act == HANDACT_IDLE_TO_ZOOM) return;
    const bool waits =  // until the weapon is up and its bolt is worked
        IsChangingWeapon() || (isSniper && act == HANDACT_ATTACK && m_uCurZoomStep == 0);
    _queuedInput.action = waits ? QueuedInput::Action::Zoom : QueuedInput::Action::None;
    if (waits) return;
    const int step = NextZoomStep();
    if (weapon.isZoomAnimationAction && step == 1 && m_uCurZoomStep != 2) {
        PlayPVAnimation(PV_ANIM_IDX_IDLE_TO_ZOOM);
        SendSyncGVAnimType(GVSync_ZoomIn);
    } else if (weapon.isZoomAnimationAction && step == 0 && m_uCurZoomStep != 0) {
        PlayPVAnimation(PV_ANIM_IDX_IDLE);
        SendSyncGVAnimType(GVSync_ZoomOut);
    }
    SetZoom(weapon, step, !weapon.isZoomAnimationAction);
    if (isSniper)
        Define::SoundMgr().PlaySound(step != 0 ? "sound_scope_zoom_01" : "sound_scope_zoom_out_01", nullptr,
                                     false);
}

int GamePlayer::NextZoomStep() const {
    const int steps = std::min<int>(CurWeaponInfo()->uZoomFOVFullStep, 3);  // the tables know three
    return steps > 0 ? (m_uCurZoomStep + 1) % steps : 0;
}

void GamePlayer::SetZoom(const WEAPONINFO& weapon, int step, bool immediate) {
    const int before = std::exchange(m_uCurZoomStep, step);
    Mode().GetPvPlayerViewer().SetZoom(weapon, step, before, immediate);
    Mode().SendUserZoomStep(*_my3rdPlayer, step);
}

// A bolt has to be drawn after each shot.
void GamePlayer::ZoomFireStepAction(const WEAPONINFO& weapon) {
    const int zoom = weapon.GetGunAttribute(eGunTypeZoom);
    const bool stays = zoom & (GUN_ZOOM::eRepeatFireInZoom | GUN_ZOOM::eSingleFireInZoom);
    if ((zoom & GUN_ZOOM::eFullZoom) && !stays && m_uCurZoomStep != 0)
        SetZoom(weapon, 0, !weapon.isZoomAnimationAction);
}

// After the last one comes the first again.
void GamePlayer::SwitchZoom() {
    if (!CanAct() || m_uCurZoomStep == 0) return;
    const WEAPONINFO& weapon = *CurWeaponInfo();
    Define::SoundMgr().PlaySound("sound_scope_zoom_01", nullptr, false);
    SetZoom(weapon, std::max(NextZoomStep(), 1), !weapon.isZoomAnimationAction);
}

void GamePlayer::ExitZoom() {
    const WEAPONINFO* weapon = CurWeaponInfo();
    if (!weapon || _bDead) return;
    Define::SoundMgr().PlaySound("sound_scope_zoom_out_01", nullptr, false);
    SetZoom(*weapon, 0, !weapon->isZoomAnimationAction);
}

// ---- the knife ----

void GamePlayer::OnAttackKeyDownKnife(bool special) {
    const WEAPON_HANDACT act = GetHandAct();
    if (act == HANDACT_ATTACK || act == HANDACT_CHARGE_READY || act == HANDACT_KNIFE_NORMAL_TO_CRITICAL)
        return;
    const WEAPONINFO* weapon = CurWeaponInfo();
    const int second = weapon->GetKnifeAttribute(eKnifeTypeRightClick);
    const auto blow = [&](PV_ANIM_IDX index, GVSyncIndex sync) {
        PlayPVAnimation(index);
        SendSyncGVAnimType(sync);
    };
    if (!special)
        blow(PV_ANIM_IDX_COMBO1, GVSync_KnifeCombo1);
    else if (second & KNIFE_RIGHTCLICK::eKnifeSpecialAttack)
        blow(PV_ANIM_IDX_BIGSHOT, GVSync_KnifeBitShot);
    else if (second & KNIFE_RIGHTCLICK::eKnifeChargeAttack)
        blow(PV_ANIM_IDX_IDLE_TO_CHARGE, GVSync_ChargeBegin);
}

// The finger leaves the second button: a charged blow comes down, or nothing does if it was too early. The
// arms may not have begun yet.
void GamePlayer::ReleaseChargedAttack() {
    const bool ready = GetHandAct() == HANDACT_CHARGE_READY;
    if (_bDead || (!ready && _curAnimIndex != PV_ANIM_IDX_IDLE_TO_CHARGE)) return;
    PlayPVAnimation(ready ? PV_ANIM_IDX_BIGSHOT : PV_ANIM_IDX_CHARGE_CANCEL);
    SendSyncGVAnimType(ready ? GVSync_KnifeBitShot : GVSync_ChargeCancel);
}

int GamePlayer::KnifeAttackType() const {
    const WEAPONINFO* weapon = CurWeaponInfo();
    if (!weapon || Is(*weapon, eGunTypeRightClick, GUN_RIGHTCLICK::eStab)) return 0;
    return _curAnimIndex == PV_ANIM_IDX_BIGSHOT ? 2 : _curAnimIndex == PV_ANIM_IDX_COMBO2 ? 1 : 0;
}

void GamePlayer::ProcessClientShootingKnife() {
    Game_Interwork::update_START_BATTLE_ENGAGEMENT();
    if (!CurWeaponInfo()) return;
    _knifeSwing.Stop();
    _knifeSwing = StartRoutine(SwingKnife());
}

// Until the clip says that the blade is past, or it has met somebody.
Routine GamePlayer::SwingKnife() {
    while (!_bDead && !KnifeBlow()) co_await NextFrame();
}

bool GamePlayer::KnifeBlow() {
    const WEAPONINFO* weapon = CurWeaponInfo();
    if (!weapon) return true;
    constexpr float kBlade = 0.5f;  // how far beside his aim it still cuts
    const int type = KnifeAttackType();
    const float range = (type == 2 ? weapon->fKnifeBigshotRange : weapon->fKnifeNormalRange)[0];
    const glm::vec3 eye = Cameras::Eye(), aim = AimRotation() * kAhead;
    const auto& layers = World::now->layers;
    const Hit body = CastSphere(eye - aim * kBlade, kBlade, aim, range,
                                {static_cast<LayerMask>(GetEnemyHitBoxLayer()), Triggers::Hit});
    const Hit wall = CastRay(eye, aim, range, layers.Mask({"WorldModel", "Explosion"}));
    const auto away = [&](const Hit& hit) { return glm::dot(hit.point - eye, aim); };
    if (wall && (!body || away(wall) < away(body))) {  // only what stands before somebody protects him
        AttackRayResult mark;
        mark.IsHit = true;
        mark.point = wall.point;
        mark.normal = wall.normal;
        mark.hitLayer = wall.Object().layer;
        mark.hitTag = wall.Object().tag;
        Mode().LeaveKnifeMark(mark, weapon->fKnifeMarkAngle[type == 2 ? 2 : 0]);
        if (const auto thing = wall.Object().GetAbove<QivBreakableObject>()) {
            thing->GetHit(*weapon, aim);
            Mode().SendKnifeAttack(*_my3rdPlayer, type, _curWeapon->weaponItemID, AttackRayResult::NOBODY, 0,
                                   kAhead);  // it breaks for all
        }
        return true;
    }
    const auto box = body ? body.Object().Get<HitBox>() : nullptr;
    if (!box) return false;
    feet.TellPlace();
    Mode().SendKnifeAttack(*_my3rdPlayer, type, _curWeapon->weaponItemID, box->ParentCharacterIndex,
                           static_cast<int>(box->type), kAhead);
    Define::SoundMgr().PlaySound("sound_karambit_hit_body", nullptr, false);
    MatchView::Now().hits(false);
    return true;
}

void GamePlayer::KnifeAttactCameraWave(float direction, float distance, float time) {
    _knifeAttackCoroutine.Stop();
    _knifeAttackCoroutine = StartRoutine(StartKnifeAttactCameraWave(direction, distance, time));
}

Routine GamePlayer::StartKnifeAttactCameraWave(float direction, float distance, float time) {
    constexpr float kOut = 0.3f;  // of the time; the way back takes the rest
    const float angle = glm::radians(direction);
    const glm::vec2 farthest = glm::vec2(std::cos(angle), std::sin(angle)) * distance;
    const double start = World::now->clock.real;
    for (float part = 0; part < 1; co_await NextFrame()) {
        part = time > 0 ? static_cast<float>(World::now->clock.real - start) / time : 1;
        _AddRotCamera =
            farthest * std::clamp(part < kOut ? part / kOut : (1 - part) / (1 - kOut), 0.0f, 1.0f);
    }
    _AddRotCamera = {0, 0};
}

// ---- grenades and launchers ----

void GamePlayer::ThrowGrenade() {
    if (!_curWeapon) return;
    constexpr float kForce = QivServerCommon::GameProtocol::UPDATE_THROW_GRENADE::kForce;
    const glm::quat look = Cameras::Look();
    const float pitch = ToAngles(look).x;  // 0 to 360, down first
    const float lift = pitch >= 300 ? -6 : pitch <= 40 ? (pitch / -90 + 1) * -6 : 0;
    const glm::vec3 force = look * AroundAxis({1, 0, 0}, lift) * kAhead * kForce;

    const auto* character = QivData::GameData::CharacterOf(Mode().GetPvPlayerViewer().currentCharacterID);
    const bool isMan = character && character->Gender == "man";
    Define::SoundMgr().PlaySound(isMan ? "sound_sol_bat_grthr_our_01" : "sound_w_sol_bat_grthr_our_01",
                                 nullptr, false);

    SendThrowGrenade(_curWeapon->weaponItemID, Cameras::Eye(), force);
    SendSyncGVAnimType(GVSync_GrenadeThrow);
    _curWeapon->ProcFire();
    if (!_curWeapon->ProcReload()) weaponSlotMgr()->SetEnable(false);
}

void GamePlayer::CheckGrenadeAmmo() {
    const WEAPONINFO* weapon = CurWeaponInfo();
    if (!weapon || weapon->equipSlot != eEquipSlot::WEAPONSLOT_THROWN) return;
    const auto slots = weaponSlotMgr();
    if (!slots) return;
    if (_curWeapon->IsExistAmmo()) return SendChangeWeaponSlot(eEquipSlot::WEAPONSLOT_THROWN);  // the next
    if (ChangeWeaponSlot(slots->prevSlot) == eEquipSlot::None) FindChangeEnableWeapon(1);
}

void GamePlayer::ShootLauncher() {
    constexpr float kFar = 3000;
    const glm::vec3 eye = Cameras::Eye(), aim = AimRotation() * kAhead;
    const Hits obstacles = QivRoketObject::Obstacles(GetEnemyHitBoxLayer());
    const Hit hit = CastRay(eye, aim, kFar, obstacles);
    const glm::vec3 target = hit ? hit.point : eye + aim * kFar;
    const glm::vec3 muzzle =
        Mode().GetPvPlayerViewer().PlayLauncherEffect(*_curWeapon, target, m_nPlayerIndex);
    const glm::vec3 start = HasRoom(eye, muzzle, target, obstacles) ? muzzle : eye;
    SendFireRoket(_curWeapon->weaponItemID, start, target);
    QivRoketObject::Launch(_curWeapon->weaponItemID, m_nPlayerIndex, start, target);
}

// ---- changing weapons ----

void GamePlayer::ChangeWeapon(const Weapon& weapon) {
    _knifeSwing.Stop();
    _curWeapon = weapon;
    const WEAPONINFO* info = CurWeaponInfo();
    if (!info) return;
    _my3rdPlayer->ChangeWeapon(weapon->weaponItemID);
    MatchView::Now().tookWeapon(m_nPlayerIndex, weapon->weaponItemID);
    MatchView::Now().aims(!Is(*info, eGunTypeZoom, GUN_ZOOM::eFullZoom), weapon->weaponItemID);
    Mode().GetPvPlayerViewer().SetWeaponModel(weapon->weaponItemID);
    SetZoom(*info, 0, true);
}

bool GamePlayer::CanEquip(eEquipSlot slot) const {
    const auto slots = weaponSlotMgr();
    const Weapon weapon = slots ? slots->GetPlayerWeapon(slot) : nullptr;
    return weapon && weapon->enable && (slot != eEquipSlot::WEAPONSLOT_THROWN || weapon->IsExistAmmo());
}

eEquipSlot GamePlayer::ChangeWeaponSlot(eEquipSlot slot) {
    if (_bDead || GetHandAct() == HANDACT_SELECT || !CanEquip(slot) || slot == weaponSlotMgr()->curSlot)
        return eEquipSlot::None;
    SendChangeWeaponSlot(slot);
    return slot;
}

void GamePlayer::SendChangeWeaponSlot(eEquipSlot slot) {
    Mode().SendChangeWeaponSlot(*_my3rdPlayer, slot);
    EquipWeapon(slot);
}

// Whatever he gets into his hands comes this way.
void GamePlayer::EquipWeapon(eEquipSlot slot) {
    _queuedInput = {};
    const auto slots = weaponSlotMgr();
    slots->SelectSlot(slot);
    ChangeWeapon(slots->GetPlayerWeapon(slot));
    PlayPVAnimation(PV_ANIM_IDX_SELECT, GameOption::Now().ReloadRateDefault);
}

// A number names a weapon. Where he has that or it is missing, the other main weapon is meant.
void GamePlayer::UpdateInputWeaponSlot(int key) {
    const auto entry = weaponSlotTargetByKey.find(key);
    if (_bDead || entry == weaponSlotTargetByKey.end() || !weaponSlotMgr()) return;
    const eEquipSlot slot = entry->second, other = IsMain(slot) ? OtherMain(slot) : slot;
    const bool isMeant = slot != RequestedSlot() && CanEquip(slot);
    RequestWeapon(isMeant || !CanEquip(other) ? slot : other);
}

void GamePlayer::RequestWeapon(eEquipSlot slot) {
    if (!CanEquip(slot)) return;
    const auto slots = weaponSlotMgr();
    ++slots->selectionCount;
    _queuedInput = {slot == slots->curSlot ? eEquipSlot::None : slot};
    if (IsMain(slot)) weaponSlotTargetByKey['1'] = slot;
    RunQueuedInput();
    MatchView::Now().slotsChanged();  // they show which one comes
}

// Once his hands are free: the weapon first, and what was asked of it when that is up.
void GamePlayer::RunQueuedInput() {
    if (GetHandAct() == HANDACT_SELECT) return;
    const QueuedInput input = std::exchange(_queuedInput, {});
    if (input.weaponSlot != eEquipSlot::None) {
        if (ChangeWeaponSlot(input.weaponSlot) == eEquipSlot::None) return;
        _queuedInput.action = input.action;
    } else if (input.action == QueuedInput::Action::Zoom) {
        OnCommandOn_WeaponSpecial();
    } else if (input.action == QueuedInput::Action::Shoot) {
        OnCommandOn_Shoot();
        OnCommandBtnUpOn_Shoot();
    }
}

// He does so, or will as soon as he can.
bool GamePlayer::IsChangingWeapon() const {
    return _queuedInput.weaponSlot != eEquipSlot::None || GetHandAct() == HANDACT_SELECT;
}

eEquipSlot GamePlayer::RequestedSlot() const {
    return _queuedInput.weaponSlot != eEquipSlot::None ? _queuedInput.weaponSlot : weaponSlotMgr()->curSlot;
}
const WEAPONINFO* GamePlayer::RequestedWeaponInfo() const {
    const Weapon next = _queuedInput.weaponSlot != eEquipSlot::None
                            ? weaponSlotMgr()->GetPlayerWeapon(_queuedInput.weaponSlot)
                            : nullptr;
    return next ? next->weaponInfo : CurWeaponInfo();
}

bool GamePlayer::ChangePreWeapon() {
    const auto slots = weaponSlotMgr();
    if (_bDead || !slots || !slots->IsEnableTargetSlot(slots->prevSlot) ||
        !slots->GetPlayerWeapon(slots->prevSlot)->CanChangePreWeapon())
        return false;
    SendChangeWeaponSlot(slots->prevSlot);
    return true;
}

// From the weapon in his hands, or the one to come, to the next that he can use.
void GamePlayer::WheelSlotChange(float scroll) {
    if (scroll != 0) FindChangeEnableWeapon(scroll > 0 ? 1 : -1);
}

void GamePlayer::FindChangeEnableWeapon(int direction) {
    if (!weaponSlotMgr()) return;
    constexpr int kSlots = 6;
    const int from = static_cast<int>(RequestedSlot());
    for (int step = 1; step < kSlots; ++step) {
        const auto slot = static_cast<eEquipSlot>((from + direction * step + 2 * kSlots) % kSlots);
        if (CanEquip(slot)) return RequestWeapon(slot);
    }
}

void GamePlayer::OnSlotEvent(eEquipSlot) {
    MatchView::Now().slotsChanged();
    if (!_dropItemElements.empty()) UpdateDisplayDropItem();  // he may need it now, or no longer
}
