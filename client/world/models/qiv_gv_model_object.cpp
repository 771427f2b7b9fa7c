#include "client/world/models/qiv_gv_model_object.h"

#include "client/core/define.h"
#include "client/data/tables/game_data.h"
#include "client/world/effects/effect_manager.h"
#include "client/world/models/qiv_model_object.h"
#include "engine/core/maths.h"
#include "engine/physics/collider.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;

FIELDS(QivGVModelObject::Costume, void, ID, pieces, inPlaceOf)
FIELDS(QivGVModelObject, QivModelObject, _RightWeaponPoint, _LeftWeaponPoint, InfoPos, _AimIK, _redWear,
       _blueWear, _costumes)
REGISTER_COMPONENT(QivGVModelObject)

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

void QivGVModelObject::WearCostumes(const std::vector<int>& itemIDs) {
    const auto isWorn = [&](const Costume& costume) {
        return std::ranges::any_of(itemIDs, [&](int id) {
            const auto* item = QivData::GameData::ItemOf(id);
            return item && item->LinkID == costume.ID;
        });
    };
    const auto hide = [](const Costume& costume, bool hides) {
        for (const auto& other : costume.inPlaceOf)
            if (other) other->SetLocalScale(glm::vec3(hides ? 0.0f : 1.0f));
    };
    for (const Costume& costume : _costumes) hide(costume, false);
    for (const Costume& costume : _costumes) {
        const bool isOn = isWorn(costume);
        for (const auto& piece : costume.pieces)
            if (piece) piece->SetActive(isOn);
        if (isOn) hide(costume, true);
    }
}

void QivGVModelObject::ReleaseIndentifications() {
    for (const int mark : std::exchange(_veconSpawnIndex, {})) Define::EffectManager().Despawn(mark, true);
}

void QivGVModelObject::ModelClear() {
    QivModelObject::ModelClear();
    Dress(-1);
    WearCostumes({});
    if (GetAnimator()) GetAnimator()->SetEnabled(true);
}
