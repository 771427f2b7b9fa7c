#include "client/player/pv_player_viewer.h"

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
using Cameras = GameCameraManager;
using CameraType = Cameras::CameraType;

struct PvPlayerViewer::Parts {
    AK47Controller arms;
    OnKey onKey;
    Ref<QivPVModelObject> model;
    CoroutineHandle sitDown, modelMove, pvFov, gameFov;  // one of each kind at a time
    glm::vec3 place{0};                                  // of the model before the eyes
    glm::quat turn{1, 0, 0, 0}, lift{1, 0, 0, 0};

    void Put() {
        if (!model) return;
        model->Owner().SetLocalPosition(lift * place);
        model->Owner().SetLocalRotation(lift * turn);
    }
};

namespace {

void Restart(CoroutineHandle& running, Coroutine next) {
    running.Stop();
    running = Define::QivClient()->RunCoroutine(std::move(next));
}

bool HasFullZoom(const WEAPONINFO& weapon) {
    return weapon.CheckGunAttribute(eGunTypeZoom, GUN_ZOOM::eFullZoom);
}

double Length(const Ref<QivPVModelObject>& model) {
    return model && model->GetAnimator() ? model->GetAnimator()->CurrentState().seconds : 0;
}

}  // namespace

PvPlayerViewer::PvPlayerViewer() : _parts(std::make_unique<Parts>()) {}
PvPlayerViewer::~PvPlayerViewer() = default;

void PvPlayerViewer::Initialize() { cameraPos = Cameras::PV_STAND_POSITION; }

void PvPlayerViewer::OnExitWorld() {
    for (CoroutineHandle* running : {&_parts->sitDown, &_parts->modelMove, &_parts->pvFov, &_parts->gameFov})
        running->Stop();
    _parts->onKey = {};
    _parts->arms = {};
    if (const auto model = std::exchange(_parts->model, nullptr))
        Define::QivPVModelFactory().RemovePvModel(model);
    currentCharacterID = currentWeapon = -1;
}

// ---- arms and weapon ----

void PvPlayerViewer::ChangePVModel(int _characterID) {
    if (_characterID == currentCharacterID) return;
    currentCharacterID = _characterID;
    if (const auto model = std::exchange(_parts->model, nullptr))
        Define::QivPVModelFactory().RemovePvModel(model);
    SetCharacter(_characterID);
}

void PvPlayerViewer::SetCharacter(int _characterID) {
    const auto* character = QivData::GameData::CharacterOf(_characterID);
    const auto arms = character ? Define::QivPVModelFactory().GetPVModel(character->PVModel) : nullptr;
    if (!arms) return;
    arms->SetActive(true);
    const auto model = _parts->model = arms->Get<QivPVModelObject>();
    if (!model)
        return QivLog::LogError(" *** [PvPlayerViewer.SetCharacter] no arms in " + character->PVModel);
    model->_OnModelKeyFunc = {this, [this](QivModelObject& of, KeyType key) {
                                  const bool flies = key == KeyType::ThrowGrenade;
                                  const auto held = _parts->model ? _parts->model->_WeaponObj : nullptr;
                                  if (flies && held) held->Hide();
                                  _parts->onKey(of, key);
                              }};
    model->_onAnimationSoundEvent = {this, &PvPlayerViewer::OnAnimationSoundEvent};
    model->_onPlayWeaponAnimation = {this, &PvPlayerViewer::PlayWeaponAnimation};
    Cameras::Instance().AttachPVModel(*arms);
    arms->SetLocal({{0, 0, 0}, {1, 0, 0, 0}, glm::vec3(1)});
}

void PvPlayerViewer::SetWeaponModel(int itemID) {
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(itemID);
    if (!weapon) return;
    currentWeapon = itemID;
    const auto& model = _parts->model;
    if (!model) return;
    if (const auto& old = model->_WeaponObj; old && old->GetAnimator())
        old->RebindAnimator();  // at rest in its pool
    Define::QivPVModelFactory().ChangeWeapondDummy(model, itemID);
    model->SetShadowCastingMode(Renderer::Shadows::Off);
    ShowModel(true);
    model->Owner().SetLocalScale(weapon->vModelScale);
    _parts->place = weapon->vModelPos, _parts->turn = weapon->qModelRot;
    _parts->Put();
    _parts->arms.SetModelObj(model);
    _parts->modelMove.Stop();
    ResetCameraFov(*weapon);
}

void PvPlayerViewer::ShowModel(bool shown) {
    const auto& model = _parts->model;
    if (!model) return;
    for (const Ref<QivModelObject>& part :
         {Ref<QivModelObject>(model), model->_WeaponObj, model->_DualWeaponObj})
        if (part) shown ? part->Show() : part->Hide();
}

void PvPlayerViewer::SetSuperMode(float seconds) {
    if (_parts->model) _parts->model->SetSuperMode(seconds);
}

// ---- what the arms do ----

AK47Controller& PvPlayerViewer::getAnimStateController() const { return _parts->arms; }
void PvPlayerViewer::SetOnAnimationKeyEvent(OnKey callBack) { _parts->onKey = std::move(callBack); }

float PvPlayerViewer::ReloadSpeed() const {
    const auto* mode = Define::QivClient()->GetGameMode();
    const auto watched = mode ? mode->Get3rdPlayer(Cameras::Instance().currentPlayer) : nullptr;
    return watched ? watched->GetBuffedValue(ItemFuncType::AddReloadSpeed_Percent) : 0;
}

void PvPlayerViewer::PlayPVAnimation(PV_ANIM_IDX animationIndex, float animationSpeed) {
    static constexpr struct {
        PV_ANIM_IDX index;
        PV_ANIM_STATE state;
    } kStates[] = {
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
    SetAnimatorSpeed(animationSpeed);
    if (animationIndex == PV_ANIM_IDX_PREFIRE) return _parts->arms.PlayAnimState("PreFire");
    if (animationIndex == PV_ANIM_IDX_SELECT || animationIndex == PV_ANIM_IDX_RELOAD) ShowLoadedRocket(true);
    for (const auto& row : kStates) {
        if (row.index != animationIndex) continue;
        float speed = row.state == PV_ANIM_STATE::Reload ? animationSpeed : 1;
        if (row.state == PV_ANIM_STATE::IdleToReload) speed = ReloadSpeed();
        if (speed > 0) _parts->arms.SetPVAnimState(row.state, speed);
    }
    // A throw or an empty launcher brings the next one when the arms have already moved for this frame.
    const auto animator = _parts->model ? _parts->model->GetAnimator() : nullptr;
    if (animationIndex == PV_ANIM_IDX_SELECT && animator && animator->IsRunning()) animator->Advance(0);
}

void PvPlayerViewer::SetAnimatorSpeed(float speed) {
    if (!_parts->model)
        return QivLog::LogError(" *** [PvPlayerViewer.SetAnimatorSpeed] PvModelObject is null");
    if (const auto& animator = _parts->model->GetAnimator()) animator->speed = speed;
}

bool PvPlayerViewer::IsAnimationBlending() const {
    const auto animator = _parts->model ? _parts->model->GetAnimator() : nullptr;
    return animator && animator->TransitionProgress() > 0 && animator->CurrentState().time < 0.7;
}

void PvPlayerViewer::PlayWeaponAnimation(const std::string& animName) {
    const auto weapon = _parts->model ? _parts->model->_WeaponObj : nullptr;
    if (!weapon || !weapon->GetAnimator()) return;
    const bool isReload = animName == "W_Reload";
    const float speed = isReload ? ReloadSpeed() : 1;
    if (speed <= 0) return;
    for (const auto& each : {weapon, _parts->model->_DualWeaponObj}) {
        if (!each || !each->GetAnimator() || (each != weapon && !isReload)) continue;
        each->GetAnimator()->speed = speed;
        each->GetAnimator()->Play(animName, 0);
    }
}
void PvPlayerViewer::ResetWeaponAnimationState() { PlayWeaponAnimation("W_Idle"); }

void PvPlayerViewer::StartReload(float buffedSpeed) {
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(currentWeapon);
    const bool begins = weapon && weapon->CheckGunAttribute(eGunTypeReload, GUN_RELOAD::eHasPreReload);
    PlayPVAnimation(begins ? PV_ANIM_IDX_IDLE_TO_RELOAD : PV_ANIM_IDX_RELOAD, buffedSpeed);
}

void PvPlayerViewer::FinishReload() {
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(currentWeapon);
    const bool ends = weapon && weapon->CheckGunAttribute(eGunTypeReload, GUN_RELOAD::eHasPreReload) &&
                      weapon->CheckGunAttribute(eGunTypeReload, GUN_RELOAD::eHasPostReload);
    PlayPVAnimation(ends ? PV_ANIM_IDX_RELOAD_TO_IDLE : PV_ANIM_IDX_IDLE, 1);
    if (ends) ResetWeaponAnimationState();
}

void PvPlayerViewer::OnAnimationSoundEvent(QivModelObject&, eAnimationSoundEvent eventKey) {
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(currentWeapon);
    const auto index = static_cast<std::size_t>(eventKey);  // None is beyond the last one
    if (!weapon || index >= weapon->soundNameByEvent.size() || weapon->soundNameByEvent[index].empty())
        return;
    const auto sound = Define::SoundMgr().PlaySound(weapon->soundNameByEvent[index], nullptr, false);
    if (!sound || !IsReload(eventKey)) return;
    sound->shouldContinue = [me = Ref<PvPlayerViewer>(this), item = currentWeapon,
                             eyes = Cameras::Instance().currentState] {
        return me && me->currentWeapon == item && Cameras::Instance().currentState == eyes;
    };
}

// ---- what leaves the barrel ----

Ref<SceneObject> PvPlayerViewer::GetWeaponSocket(const WEAPONINFO& weapon, const std::string& socketName,
                                                 bool isDualWeaponSocket) const {
    const auto& model = _parts->model;
    if (!model) return nullptr;
    const auto& held = weapon.bPairWeapon && isDualWeaponSocket ? model->_DualWeaponObj : model->_WeaponObj;
    return held ? held->GetSocket(socketName) : nullptr;
}

glm::vec3 PvPlayerViewer::MuzzlePosition(const WEAPONINFO& weapon, bool isDualLeft) const {
    const auto muzzle = GetWeaponSocket(weapon, "gunfire", isDualLeft);
    if (!muzzle) return glm::vec3(0);
    auto& cameras = Cameras::Instance();
    return cameras.GetScreenToWorldPoint(
        CameraType::GameCamera,
        cameras.GetWorldToScreenPoint(CameraType::PvCamera, muzzle->Global().position));
}

void PvPlayerViewer::PlayFireEffect(const WEAPONINFO& weaponInfo, bool isDualLeft) {
    ShowLoadedRocket(false);
    auto& effects = Define::EffectManager();
    const auto& model = _parts->model;
    const auto fired = !weaponInfo.bPairWeapon || !model ? nullptr
                       : isDualLeft                      ? model->_DualWeaponObj
                                                         : model->_WeaponObj;
    if (fired && fired->GetAnimator()) fired->GetAnimator()->Play("W_Fire", 0);  // the other one keeps still
    if (const auto muzzle = GetWeaponSocket(weaponInfo, "gunfire", isDualLeft)) {
        const float size = weaponInfo.nWeaponClass == WEAPON_CLASS_PISTOL ? 0.7f : 1;
        const glm::vec3 scale = glm::max(muzzle->Global().scale, glm::vec3(1e-4f));
        effects.Spawn(eEventName::PVMuzzle_Target, muzzle, 2, glm::vec3(size) / scale);
    }
    if (const auto shell = GetWeaponSocket(weaponInfo, "shell", isDualLeft))
        effects.Spawn(eEventName::Shell_Target, shell, 2);
}

void PvPlayerViewer::PlayTracerEffect(const WEAPONINFO& weapon, const AttackRayResult& rayResult,
                                      const glm::vec3& shootDir, bool isDualLeft) {
    const auto& layers = World::current->layers;
    if (rayResult.IsHit && (layers.Mask({"HitBox_BL", "HitBox_GR"}) >> rayResult.hitLayer & 1)) {
        const bool head = rayResult.hitNodeType == eHitBoxType::Head;
        if (std::exchange(_lastHitFrame, World::current->clock.frame) !=
            World::current->clock.frame)  // a shell has many
            Define::SoundMgr().PlaySound(head ? "headshot_e" : "hit_mark", nullptr, false);
        MatchEvents::Instance().hitConfirmed(false);
    }
    const glm::vec3 start = MuzzlePosition(weapon, isDualLeft);
    const glm::vec3 way = Normalised(rayResult.IsHit ? rayResult.point - start : shootDir);
    Define::EffectManager().Spawn(eEventName::BulletTracer, start + way * 2.0f, RotationFacing(way), 1);
}

glm::vec3 PvPlayerViewer::PlayLauncherEffect(const PlayerWeapon& weapon, const glm::vec3& /*targetPos*/,
                                             int /*characterIdx*/) {
    if (!weapon.weaponInfo) return glm::vec3(0);
    PlayFireEffect(*weapon.weaponInfo, false);
    return MuzzlePosition(*weapon.weaponInfo, false);
}

void PvPlayerViewer::ShowLoadedRocket(bool shown) {  // the one that sticks out of a launcher
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(currentWeapon);
    if (const auto bullet = weapon ? GetWeaponSocket(*weapon, "bullet", false) : nullptr)
        bullet->SetActive(shown);
}

void PvPlayerViewer::PlayHealEffect() {
    if (_parts->model) Define::EffectManager().Spawn(eEventName::PVHeal_Target, &_parts->model->Owner(), 3);
}

// ---- zoom ----

void PvPlayerViewer::SetZoom(const WEAPONINFO& weapon, int toZoomStep, int prevZoomStep, bool isImmediate) {
    MatchEvents& view = MatchEvents::Instance();
    const bool full = HasFullZoom(weapon);
    if (toZoomStep == 2) return SetZoomCameraFov(weapon, 2, true);
    if (toZoomStep == 1) {
        if (full) {
            ShowModel(false);
            view.scopeVisibilityChanged(true);
        } else {
            view.crossHairVisibilityChanged(false, 0);
        }
        const bool immediate = prevZoomStep == 2 || isImmediate;
        SetZoomCameraFov(weapon, 1, immediate);
        SetPVModelCameraFov(weapon, immediate);
        PlaceModel(weapon.ZoomPos, weapon.ZoomRot, !isImmediate);
    } else if (toZoomStep == 0) {
        ShowModel(true);
        ResetCameraFov(weapon);
        PlaceModel(weapon.vModelPos, weapon.qModelRot, false);
        view.scopeVisibilityChanged(false);
        view.crossHairVisibilityChanged(!full, weapon.weaponItemID);
    }
}

void PvPlayerViewer::ResetCameraFov(const WEAPONINFO& weapon) {
    _parts->gameFov.Stop();
    _parts->pvFov.Stop();
    auto& cameras = Cameras::Instance();
    cameras.SetGameCameraFov(Define::_DEFAULT_FOV);
    cameras.SetCameraFov(CameraType::PvCamera,
                         weapon._pvModelFov[0] > 0 ? weapon._pvModelFov[0] : Define::DefaultPVFov);
}

void PvPlayerViewer::SetZoomCameraFov(const WEAPONINFO& weapon, int toZoomStep, bool isImmediate) {
    const float factor = weapon.fZoomFOV.at(static_cast<std::size_t>(toZoomStep));
    const bool zooms = !weapon.CheckGunAttribute(eGunTypeZoom, GUN_ZOOM::eNoZoom) && factor > 0;
    const float target = zooms ? Define::_DEFAULT_FOV / factor : Define::_DEFAULT_FOV;
    _parts->gameFov.Stop();
    if (isImmediate || weapon.fZoomInSpeedFOV <= 0)
        Cameras::Instance().SetGameCameraFov(target);
    else
        Restart(_parts->gameFov, ZoomGameCamera(target, weapon.fZoomInSpeedFOV));
}

Coroutine PvPlayerViewer::ZoomGameCamera(float target, float speed) {
    auto& cameras = Cameras::Instance();
    for (float fov = cameras.GetGameCameraFov(); fov != target;) {
        const float step = static_cast<float>(World::current->clock.delta) * speed;
        fov = std::abs(target - fov) <= step ? target : fov + (target > fov ? step : -step);
        cameras.SetGameCameraFov(fov);
        co_await NextFrame();
    }
}

void PvPlayerViewer::SetPVModelCameraFov(const WEAPONINFO& weapon, bool isImmediate) {
    const auto& fov = weapon._pvModelFov;
    _parts->pvFov.Stop();
    if (isImmediate)
        Cameras::Instance().SetCameraFov(CameraType::PvCamera, fov[1]);
    else
        Restart(_parts->pvFov, ZoomPVCamera(fov[0], fov[1]));
}

// As long as the arms take to raise the weapon.
Coroutine PvPlayerViewer::ZoomPVCamera(float from, float to) {
    do co_await NextFrame();
    while (_parts->arms.GetCurAnimState() != PV_ANIM_STATE::IdleToZoom);
    const double start = World::current->clock.realTime, length = Length(_parts->model);
    for (float part = 0; part < 1;) {
        part =
            length > 0 ? Clamp01(static_cast<float>((World::current->clock.realTime - start) / length)) : 1;
        Cameras::Instance().SetCameraFov(CameraType::PvCamera, Lerp(from, to, part));
        co_await NextFrame();
    }
}

void PvPlayerViewer::PlaceModel(const glm::vec3& position, const glm::quat& rotation, bool isSmoothMove) {
    _parts->modelMove.Stop();
    if (!_parts->model) return;
    if (isSmoothMove) return Restart(_parts->modelMove, MoveModel(position, rotation));
    _parts->place = position, _parts->turn = rotation;
    _parts->Put();
}

// The model has a lens of its own: what is so far up there is farther in the world, or nearer.
void PvPlayerViewer::SetSightOffset(const glm::vec2& angles) {
    if (angles == glm::vec2(0) && _parts->lift == glm::quat(1, 0, 0, 0)) return;
    const auto half = [](CameraType type) {
        return std::tan(glm::radians(Cameras::Instance().GetCameraFov(type) / 2));
    };
    const float lens = half(CameraType::PvCamera) / std::max(half(CameraType::GameCamera), 0.01f);
    _parts->lift = FromEuler(glm::degrees(glm::vec3(glm::atan(glm::tan(angles) * lens), 0)));
    _parts->Put();
}

Coroutine PvPlayerViewer::MoveModel(glm::vec3 position, glm::quat rotation) {
    co_await NextFrame();
    const Ref<QivPVModelObject> model = _parts->model;
    if (!model) co_return;
    const glm::vec3 place = _parts->place;
    const glm::quat turn = _parts->turn;
    const double start = World::current->clock.realTime, length = Length(model);
    for (float part = 0; part < 1 && model;) {
        part =
            length > 0 ? Clamp01(static_cast<float>((World::current->clock.realTime - start) / length)) : 1;
        _parts->place = Lerp(place, position, part);
        _parts->turn = Nlerp(turn, rotation, part);
        _parts->Put();
        co_await NextFrame();
    }
}

// ---- crouching ----

void PvPlayerViewer::SetSitDown(bool isSit, bool isImmediate) {
    _parts->sitDown.Stop();
    if (isImmediate)
        cameraPos = isSit ? Cameras::PV_SIT_POSITION : Cameras::PV_STAND_POSITION;
    else
        Restart(_parts->sitDown, MoveCameraHeight(isSit));
}

// At the same speed at any frame rate: 0.1 a frame at 60 frames a second.
Coroutine PvPlayerViewer::MoveCameraHeight(bool isSit) {
    const float goal = (isSit ? Cameras::PV_SIT_POSITION : Cameras::PV_STAND_POSITION).y;
    while (cameraPos.y != goal) {
        const float step = static_cast<float>(World::current->clock.delta) * 6;
        cameraPos.y = isSit ? std::max(goal, cameraPos.y - step) : std::min(goal, cameraPos.y + step);
        co_await NextFrame();
    }
}
