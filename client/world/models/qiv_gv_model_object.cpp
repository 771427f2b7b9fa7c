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

namespace {

float Heading(const glm::quat& rotation) {
    const glm::vec3 ahead = rotation * glm::vec3(0, 0, 1);
    return glm::degrees(std::atan2(ahead.x, ahead.z));
}

}  // namespace

void QivGVModelObject::OnCreated() {
    QivModelObject::OnCreated();
    if (Owner().Get<BoxCollider>()) return;
    const auto body = Owner().Add<BoxCollider>();
    body->centre = {0, 2, 0};
    body->size = {1.3f, 3.8f, 1.3f};
}

void QivGVModelObject::OnFrame() {
    const auto seconds = static_cast<float>(World::current->clock.delta);
    _goalLookRotDelta += seconds * 5;
    _lookRot = Nlerp(_startLookRot, _goalLookRot, Clamp01(_goalLookRotDelta));
    if (_turnsLowerBody) TurnLowerBody();
    if (EnableLookIK && _AimIK) _AimIK->target = GetLookPos();
}

// Whoever runs has his feet below him. Whoever stands turns them once he looks too far aside.
void QivGVModelObject::SetLookRot(const glm::quat& rotation, bool isMove) {
    constexpr float kMost = 45;
    _startLookRot = _lookRot;
    _goalLookRot = rotation;
    _goalLookRotDelta = 0;
    const float turn = AngleDifference(Heading(Owner().Global().rotation), Heading(rotation));
    if (!EnableLookIK || (!isMove && std::abs(turn) < kMost)) return;
    _turnsLowerBody = true;
    AnimateTurn(isMove ? 0 : turn);
}

glm::vec3 QivGVModelObject::GetLookPos() const {
    return Owner().Global().position + _lookAtOffset + _lookRot * glm::vec3(0, 0, 10);
}

void QivGVModelObject::SetLookIKActive(bool on) {
    EnableLookIK = on;
    _turnsLowerBody &= on;  // who falls turns no further
    if (_AimIK) _AimIK->SetEnabled(on);
    if (on) SetLookRot(_goalLookRot, false);  // he may have looked behind him
}

void QivGVModelObject::TurnBody(const glm::quat& towards) {
    constexpr float kPace = 14;
    const auto seconds = static_cast<float>(World::current->clock.delta);
    const float from = Heading(Owner().Global().rotation), turn = AngleDifference(from, Heading(towards));
    Owner().SetRotation(FromEuler({0, from + turn * (1 - std::exp(-kPace * seconds)), 0}));
}

// After the look that he has by now, not the one he will have: so both go the same way round. Hands that aim
// never rest, so the feet needn't get there exactly.
void QivGVModelObject::TurnLowerBody() {
    constexpr float kThere = 3;
    const float from = Heading(Owner().Global().rotation);
    TurnBody(_lookRot);
    if (std::abs(AngleDifference(from, Heading(_goalLookRot))) > kThere) return;
    _turnsLowerBody = false;
    AnimateTurn(0);
}

void QivGVModelObject::ForceClampLowerBody() {
    _lookRot = _startLookRot = _goalLookRot;
    Owner().SetRotation(FromEuler({0, Heading(_lookRot), 0}));
    _turnsLowerBody = false;
    AnimateTurn(0);
}

// In steps on the spot.
void QivGVModelObject::AnimateTurn(float degrees) {
    if (!GetAnimator()) return;
    GetAnimator()->SetBool("RightTurn", degrees > 0);
    GetAnimator()->SetBool("LeftTurn", degrees < 0);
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

void QivGVModelObject::SetTeamOutfit(int team) {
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
    _turnsLowerBody = false;
    SetTeamOutfit(-1);
    WearCostumes({});
    if (GetAnimator()) GetAnimator()->SetEnabled(true);
}
