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

// The horizontal direction in degrees.
float YawOf(const glm::quat& rotation) {
    const glm::vec3 forward = rotation * glm::vec3(0, 0, 1);
    return glm::degrees(std::atan2(forward.x, forward.z));
}

void SetPiecesActive(const std::vector<Ref<SceneObject>>& pieces, bool isActive) {
    for (const auto& piece : pieces)
        if (piece) piece->SetActive(isActive);
}

// Whether one of the items that a player wears is this costume.
bool IsWorn(const QivGVModelObject::Costume& costume, const std::vector<int>& itemIDs) {
    return std::ranges::any_of(itemIDs, [&](int itemID) {
        const auto* item = QivData::GameData::FindItem(itemID);
        return item && item->LinkID == costume.ID;
    });
}

// Shows or hides the parts of the character that a costume replaces.
void SetReplacedPartsVisible(const QivGVModelObject::Costume& costume, bool isVisible) {
    constexpr glm::vec3 kNormalSize{1}, kHidden{0};
    for (const auto& part : costume.inPlaceOf)
        if (part) part->SetLocalScale(isVisible ? kNormalSize : kHidden);
}

}  // namespace

// Adds a collider around the character if the model has none.
void QivGVModelObject::OnCreated() {
    QivModelObject::OnCreated();
    if (Owner().Get<BoxCollider>()) return;
    const auto collider = Owner().Add<BoxCollider>();
    collider->centre = {0, 2, 0};
    collider->size = {1.3f, 3.8f, 1.3f};
}

// Turns the character's look smoothly to the new direction, and lets the lower body follow.
void QivGVModelObject::OnFrame() {
    constexpr float kLookSpeed = 5;  // a change of the look direction takes a fifth of a second
    const auto frameTime = static_cast<float>(World::current->clock.deltaTime);
    float& progress = _goalLookRotDelta;  // 1 when the character looks in the new direction
    progress += frameTime * kLookSpeed;
    _lookRot = Nlerp(_startLookRot, _goalLookRot, Clamp01(progress));
    if (_isLowerBodyTurning) TurnLowerBody();
    if (EnableLookIK && _AimIK) _AimIK->target = GetLookPos();
}

// Changes the direction in which the character looks. The lower body of a moving character always follows. A
// standing character follows only after looking too far aside, with an animation of the steps.
void QivGVModelObject::SetLookRot(const glm::quat& rotation, bool isMove) {
    constexpr float kMaxAngle = 45;  // degrees between the look and the lower body of a standing character
    _startLookRot = _lookRot;
    _goalLookRot = rotation;
    _goalLookRotDelta = 0;  // OnFrame() turns the character from here on
    const float angle = AngleDifference(YawOf(Owner().WorldPose().rotation), YawOf(rotation));
    const bool hasToFollow = isMove || std::abs(angle) >= kMaxAngle;
    if (!EnableLookIK || !hasToFollow) return;
    _isLowerBodyTurning = true;
    AnimateTurn(isMove ? 0 : angle);
}

glm::vec3 QivGVModelObject::GetLookPos() const {
    constexpr glm::vec3 kAhead{0, 0, 10};
    return Owner().WorldPose().position + _lookAtOffset + _lookRot * kAhead;
}

// Sets whether the character's body turns to where the player looks. Dying characters don't turn.
void QivGVModelObject::SetLookIKActive(bool on) {
    EnableLookIK = on;
    if (!on) _isLowerBodyTurning = false;
    if (_AimIK) _AimIK->SetEnabled(on);
    if (on) SetLookRot(_goalLookRot, false);  // the player may have turned around while this was off
}

// The rotation is fast at first, and slows down towards the target.
void QivGVModelObject::TurnBodyTowards(const glm::quat& targetRotation) {
    constexpr float kSpeed = 14;
    const auto frameTime = static_cast<float>(World::current->clock.deltaTime);
    const float yaw = YawOf(Owner().WorldPose().rotation);
    const float remainingAngle = AngleDifference(yaw, YawOf(targetRotation));
    const float fraction = 1 - std::exp(-kSpeed * frameTime);
    Owner().SetRotation(FromEuler({0, yaw + remainingAngle * fraction, 0}));
}

// Lets the lower body follow the current look direction, not the final one: otherwise the upper and the lower
// body could turn in opposite directions. The lower body stops a few degrees before the final direction,
// because players who aim never hold quite still.
void QivGVModelObject::TurnLowerBody() {
    constexpr float kTolerance = 3;  // degrees
    const float yawBefore = YawOf(Owner().WorldPose().rotation);
    TurnBodyTowards(_lookRot);
    const bool hasArrived = std::abs(AngleDifference(yawBefore, YawOf(_goalLookRot))) <= kTolerance;
    if (!hasArrived) return;
    _isLowerBodyTurning = false;
    AnimateTurn(0);
}

void QivGVModelObject::ForceClampLowerBody() {
    _lookRot = _startLookRot = _goalLookRot;
    Owner().SetRotation(FromEuler({0, YawOf(_lookRot), 0}));
    _isLowerBodyTurning = false;
    AnimateTurn(0);
}

// Plays the steps of a character who turns on the spot: to the right for positive angles, to the left for
// negative ones. 0 ends the steps.
void QivGVModelObject::AnimateTurn(float degrees) {
    if (!GetAnimator()) return;
    GetAnimator()->SetBool("RightTurn", degrees > 0);
    GetAnimator()->SetBool("LeftTurn", degrees < 0);
}

void QivGVModelObject::SetDashAnim(bool on) {
    constexpr int kUpperBodyLayer = 1;  // switched off, so that the dash animation moves the arms, too
    if (!GetAnimator()) return;
    GetAnimator()->SetLayerWeight(kUpperBodyLayer, on ? 0 : 1);
    GetAnimator()->SetBool("Dash", on);
}

// Shows two red lights on the character of an enemy.
void QivGVModelObject::SetTeam(int team) {
    constexpr int kEnemy = 0;
    constexpr float kUntilDespawned = -1;
    ReleaseIndentifications();  // removes the lights of the last player with this model
    if (team != kEnemy) return;
    for (const auto mark : {eEventName::VeconRed001_Target, eEventName::VeconRed002_Target})
        _veconSpawnIndex.push_back(Define::EffectManager().Spawn(mark, &Owner(), kUntilDespawned));
}

void QivGVModelObject::SetTeamOutfit(int team) {
    constexpr int kRed = 0, kBlue = 1;
    SetPiecesActive(_redWear, team == kRed);
    SetPiecesActive(_blueWear, team == kBlue);
}

// Shows the costumes of these items, and hides the parts of the character that they replace.
void QivGVModelObject::WearCostumes(const std::vector<int>& itemIDs) {
    for (const Costume& costume : _costumes) SetReplacedPartsVisible(costume, true);
    for (const Costume& costume : _costumes) {
        const bool isVisible = IsWorn(costume, itemIDs);
        SetPiecesActive(costume.pieces, isVisible);
        if (isVisible) SetReplacedPartsVisible(costume, false);
    }
}

void QivGVModelObject::ReleaseIndentifications() {
    for (const int effect : _veconSpawnIndex) Define::EffectManager().Despawn(effect, true);
    _veconSpawnIndex.clear();
}

// Resets the character before another player gets the model from the pool.
void QivGVModelObject::ModelClear() {
    QivModelObject::ModelClear();
    _isLowerBodyTurning = false;
    SetTeamOutfit(-1);
    WearCostumes({});
    if (GetAnimator()) GetAnimator()->SetEnabled(true);
}
