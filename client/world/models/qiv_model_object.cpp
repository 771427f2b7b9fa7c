#include "client/world/models/qiv_model_object.h"

#include "client/core/define.h"
#include "client/core/qiv_log.h"
#include "client/world/effects/effect_manager.h"
#include "client/world/models/qiv_gv_model_object.h"
#include "client/world/models/qiv_pv_model_object.h"
#include "engine/core/maths.h"
#include "engine/physics/collider.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;

FIELDS(QivModelObject, void, _itemID, AssetBundleFileName)
FIELDS(ModelSocket, void, _SocketName)
FIELDS(QivAnimKey, void, _qivModel)
FIELDS(QivGVModelObject, QivModelObject, _RightWeaponPoint, _LeftWeaponPoint, InfoPos, _AimIK, _redWear,
       _blueWear)
FIELDS(QivPVModelObject, QivModelObject, _WeaponParent)
METHODS(QivAnimKey, OnAnimKey, ReloadFinished, ThrowGrenade, ThrowGrenadeDone, ZoomAction, KnifeOn, KnifeOff,
        SpecialEffect, DoneFire, PlaySoundEvent, PlayPVWeaponAnimation)
REGISTER_COMPONENT(QivModelObject)
REGISTER_COMPONENT(ModelSocket)
REGISTER_COMPONENT(QivAnimKey)
REGISTER_COMPONENT(QivGVModelObject)
REGISTER_COMPONENT(QivPVModelObject)

void SetObjectLayer(SceneObject& object, const char* layer) {
    const int number = World::now->layers.Number(layer);
    object.Walk([&](SceneObject& each) {
        each.layer = number;
        return false;
    });
}

// ---- any model ----

void QivModelObject::OnCreated() {
    _Animator = Owner().GetBelow<Animator>();
    _renderers = Owner().GetAllBelow<Renderer>();
}

void QivModelObject::SetAnimatorController(const std::shared_ptr<AnimationController>& controller) {
    if (!_Animator) return;
    _Animator->SetController(controller);
    _Animator->rootMotion = false;
    if (_Animator->Running()) _Animator->Advance(0);
}

void QivModelObject::PlayAnimState(NameHash state, int layer, double start) {
    if (!_Animator) return;
    _Animator->SetEnabled(true);
    _Animator->Play(state, layer, start);
}

void QivModelObject::RebindAnimator() {
    if (!_Animator) return;
    _Animator->Owner().SetActive(true);
    _Animator->Rebind();
    if (_Animator->Running()) _Animator->Advance(0);
}

void QivModelObject::SetVisible(bool visible) {
    for (const auto& renderer : _renderers)
        if (renderer) renderer->SetEnabled(visible);
}

void QivModelObject::SetShadowCastingMode(Renderer::Shadows mode) {
    for (const auto& renderer : _renderers)
        if (renderer) renderer->shadows = mode;
}

bool QivModelObject::IsVisible() const {
    return !_renderers.empty() && _renderers[0] && _renderers[0]->Visible();
}

QivModelObject::Ref<SceneObject> QivModelObject::GetSocket(const std::string& name) const {
    for (const auto& socket : Owner().GetAllBelow<ModelSocket>())
        if (socket->_SocketName == name) return &socket->Owner();
    return nullptr;
}

void QivModelObject::SetSlerpRot(const glm::quat& rotation) {
    constexpr float kSeconds = 0.25f;
    _SlerpToRotCouroutine.Stop();
    _SlerpToRotCouroutine = StartRoutine(SlerpToRotation(Owner().Global().rotation, rotation, kSeconds));
}

void QivModelObject::SetHighlight(bool on) {
    for (const auto& renderer : _renderers)
        for (std::size_t i = 0; renderer && i < renderer->materials.size(); ++i) {
            auto& material = renderer->materials[i];
            if (material && !_hasOwnMaterials) material = std::make_shared<Material>(*material);
            if (material) material->numbers["_HighlightedOn"] = on ? 1.0f : 0.0f;
        }
    _hasOwnMaterials = true;
}

void QivModelObject::SetSuperMode(float time) {
    _highlight.Stop();
    _highlight = StartRoutine(StartHighlight(time));
}

Routine QivModelObject::StartHighlight(float waitTime) {
    SetHighlight(true);
    co_await Seconds(waitTime);
    SetHighlight(false);
}

// It stays upright.
Routine QivModelObject::SlerpToRotation(glm::quat from, glm::quat to, float time) {
    for (float passed = 0; passed < time;) {
        passed += static_cast<float>(World::now->clock.delta);
        const float yaw = ToAngles(Slerp(from, to, passed / time)).y;
        Owner().SetRotation(FromAngles({0, yaw, 0}));
        co_await EndOfFrame();
    }
    OnTurned();
}

// ---- what clips say ----

void QivAnimKey::OnAnimKey(KeyType key) {
    if (_qivModel) _qivModel->_OnModelKeyFunc(*_qivModel, key);
}

void QivAnimKey::PlaySoundEvent(eAnimationSoundEvent event) {
    if (_qivModel)
        _qivModel->_onAnimationSoundEvent(*_qivModel, event);
    else
        QivLog::LogError("***[ QivAnimKey.PlaySound ] qivModel Is null Run Resource Setting Again : " +
                         Owner().name);
}

void QivAnimKey::PlayPVWeaponAnimation(const std::string& name) {
    if (auto* const arms = dynamic_cast<QivPVModelObject*>(_qivModel.Get()))
        arms->_onPlayWeaponAnimation(name);
}

// ---- a figure ----

void QivGVModelObject::OnCreated() {
    QivModelObject::OnCreated();
    if (Owner().Get<BoxCollider>()) return;
    const auto body = Owner().Add<BoxCollider>();
    body->centre = {0, 2, 0};
    body->size = {1.3f, 3.8f, 1.3f};
}

void QivGVModelObject::OnFrame() {
    _goalLookRotDelta += static_cast<float>(World::now->clock.delta) * 5;
    _lookRot = Blend(_startLookRot, _goalLookRot, Clamp01(_goalLookRotDelta));
    if (EnableLookIK && _AimIK) _AimIK->target = GetLookPos();
}

void QivGVModelObject::SetLookRot(const glm::quat& rotation, bool isMove) {
    _startLookRot = _lookRot;
    _goalLookRot = rotation;
    _goalLookRotDelta = 0;
    if (!isMove) CheckClampLowerBody();
}

glm::vec3 QivGVModelObject::GetLookPos() const {
    return Owner().Global().position + _lookAtOffset + _lookRot * glm::vec3(0, 0, 10);
}

void QivGVModelObject::SetLookIKActive(bool on) {
    EnableLookIK = on;
    if (_AimIK) _AimIK->SetEnabled(on);
}

glm::quat QivGVModelObject::FlatLook(const glm::quat& look) {
    const glm::vec3 ahead = look * glm::vec3(0, 0, 1);
    return Looking({ahead.x, 0, ahead.z});
}

// Whoever stands turns his feet once he looks too far aside.
void QivGVModelObject::CheckClampLowerBody() {
    constexpr float kMost = 45;
    const glm::quat look = FlatLook(_lookRot);
    const float turn = TurnTo(ToAngles(_lowerBodyRot).y, ToAngles(look).y);
    if (std::abs(turn) < kMost) return;
    if (GetAnimator()) GetAnimator()->SetBool(turn > 0 ? "RightTurn" : "LeftTurn", true);
    _lowerBodyRot = look;
    SetSlerpRot(_lookRot);
}

void QivGVModelObject::ForceClampLowerBody() {
    _lowerBodyRot = FlatLook(_goalLookRot);
    Owner().SetRotation(_lowerBodyRot);
}

void QivGVModelObject::OnTurned() {
    _lowerBodyRot = _lookRot;
    if (!GetAnimator()) return;
    GetAnimator()->SetBool("RightTurn", false);
    GetAnimator()->SetBool("LeftTurn", false);
}

void QivGVModelObject::SetDashAnim(bool on) {
    if (!GetAnimator()) return;
    GetAnimator()->SetLayerWeight(1, on ? 0 : 1);
    GetAnimator()->SetBool("Dash", on);
}

void QivGVModelObject::SetTeam(int team) {
    ReleaseIndentifications();
    if (team != 0) return;
    for (const auto mark : {eEventName::VeconRed001_Target, eEventName::VeconRed002_Target})
        _veconSpawnIndex.push_back(Define::EffectManager().Spawn(mark, &Owner(), -1));
}

void QivGVModelObject::Dress(int team) {
    for (const auto& [pieces, of] : {std::pair(_redWear, 0), {_blueWear, 1}})
        for (const auto& piece : pieces)
            if (piece) piece->SetActive(team == of);
}

void QivGVModelObject::ReleaseIndentifications() {
    for (const int mark : std::exchange(_veconSpawnIndex, {})) Define::EffectManager().Despawn(mark, true);
}

void QivGVModelObject::ModelClear() {
    Dress(-1);
    if (GetAnimator()) GetAnimator()->SetEnabled(true);
}
