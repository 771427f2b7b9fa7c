#include "client/world/map/trigger_volume.h"

#include <algorithm>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/player/game_player.h"
#include "engine/core/global_objects.h"
#include "engine/core/maths.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;

FIELDS(TriggerVolume, void, _collider)
FIELDS(DeadZone, void)
FIELDS(LadderTrigger, void)
FIELDS(LadderFlowTrigger, void, ParentTrigger)
FIELDS(CollisionDetector, void, CheckMode, CheckLayer, DetactLayer, CheckTag, Tags)
REGISTER_COMPONENT(TriggerVolume)
REGISTER_COMPONENT(DeadZone)
REGISTER_COMPONENT(LadderTrigger)
REGISTER_COMPONENT(LadderFlowTrigger)
REGISTER_COMPONENT(CollisionDetector)

namespace {

struct Ladders {
    std::vector<Ref<LadderTrigger>> list;
};
std::vector<Ref<LadderTrigger>>& AllLadders() { return GlobalObjects::Get<Ladders>().list; }

// Returns the first component of the object that wants to be notified of trigger volumes, or null.
Ref<Component> FindListener(const SceneObject& object) {
    for (const auto& component : object.Components())
        if (dynamic_cast<ITriggerVoulmeEvent*>(component.get())) return component.get();
    return nullptr;
}

ITriggerVoulmeEvent& AsListener(const Ref<Component>& component) {
    return dynamic_cast<ITriggerVoulmeEvent&>(*component);
}

Ref<GamePlayer> LocalPlayer() {
    const auto client = Define::QivClient();
    return client ? client->GetGamePlayer() : nullptr;
}

// The local player if the collider belongs to his body, otherwise null.
Ref<GamePlayer> LocalPlayerOf(const Collider& other) {
    const auto player = LocalPlayer();
    return player && &player->Owner() == &other.Owner() ? player : nullptr;
}

// How far the local player looks past a ladder, in degrees: 0 if he faces it, 180 if it is behind him. The
// vertical direction of his view doesn't count.
float AngleFromViewToLadder(const SceneObject& ladder) {
    const glm::vec3 view = GameCameraManager::Instance().GetTransformDirection(
        GameCameraManager::CameraType::GameCamera, {0, 0, 1});
    const glm::vec3 fromLadderToPlayer = ladder.WorldPose().rotation * glm::vec3(0, 0, 1);
    const glm::vec3 oppositeOfView = Normalised({-view.x, 0, -view.z});
    return AngleBetween(oppositeOfView, fromLadderToPlayer);
}

}  // namespace

// ---- trigger volumes ----

bool IsInBox(const SceneObject& zone, const glm::vec3& position) {
    const auto box = zone.Get<BoxCollider>();
    if (!box) return false;
    const glm::vec3 distanceFromCentre = glm::abs(zone.WorldPose().ToLocal(position) - box->centre);
    return glm::all(glm::lessThanEqual(distanceFromCentre, box->size / 2.0f));
}

// Also called in each physics step while an object stays in the volume, because CheckTriggerCondition() can
// change: a player who dies counts as outside, and enters again when he respawns in the volume.
void TriggerVolume::OnTriggerEnter(Collider& other) {
    const Ref<Component> listener = FindListener(other.Owner());
    if (!listener) return;
    const bool wasInside = std::ranges::count(_objectList, listener) > 0;
    const bool isInside = AsListener(listener).CheckTriggerCondition(*this);
    if (isInside == wasInside) return;
    if (!isInside) return OnTriggerExit(other);
    _objectList.push_back(listener);
    AsListener(listener)._OnTriggerEnter(*this);
}

void TriggerVolume::OnTriggerStay(Collider& other) { TriggerVolume::OnTriggerEnter(other); }

// Notifies the listener of an object that has left the volume.
void TriggerVolume::OnTriggerExit(Collider& other) {
    const auto found = std::ranges::find_if(
        _objectList, [&](const auto& listener) { return listener && &listener->Owner() == &other.Owner(); });
    if (found == _objectList.end()) return;
    const Ref<Component> listener = *found;
    _objectList.erase(found);
    AsListener(listener)._OnTriggerExit(*this);
}

void TriggerVolume::NotifyExitAll() {
    const auto listeners = std::exchange(_objectList, {});
    for (const auto& listener : listeners)
        if (listener) AsListener(listener)._OnTriggerExit(*this);
}

void TriggerVolume::Retrigger() {
    NotifyExitAll();
    if (_collider) _collider->SetEnabled(true);
}

void TriggerVolume::Active(bool active) {
    Owner().SetActive(active);
    if (_collider) _collider->isTrigger = active;
    if (!active) NotifyExitAll();
}

// ---- dead zone ----

void DeadZone::OnActivated() {
    if (const auto collider = Owner().Get<Collider>()) collider->isTrigger = true;
}

void DeadZone::OnTriggerEnter(Collider& other) {
    const auto player = LocalPlayer();
    const bool isPlayerBody = other.Owner().layer == World::current->layers.IndexOf("PV");
    if (player && isPlayerBody) player->OnCommandOn_Suicide();
}

// ---- ladders ----

void LadderTrigger::OnActivated() { AllLadders().push_back(this); }
void LadderTrigger::OnDeactivated() { std::erase(AllLadders(), this); }

// Returns the ladder that a character at this position can climb, or null.
const LadderTrigger* LadderTrigger::FindAt(const glm::vec3& position) {
    const auto found = std::ranges::find_if(AllLadders(), [&](const Ref<LadderTrigger>& ladder) {
        return ladder && IsInBox(ladder->Owner(), position);
    });
    return found == AllLadders().end() ? nullptr : found->Get();
}
glm::quat LadderTrigger::ClimbRotation() const {
    return RotationFacing(Owner().WorldPose().rotation * glm::vec3(0, 0, -1));
}

void LadderTrigger::OnTriggerEnter(Collider& other) {
    if (LocalPlayerOf(other)) bIsPlayerOn = true;
}

// Lets the local player climb the ladder once he looks at it. He lets go by looking away.
void LadderTrigger::OnTriggerStay(Collider& other) {
    constexpr PLAYER_LADDER_STATE kReadyToClimb = PLAYER_LADDER_IN_TRIGGER_STATE;
    constexpr PLAYER_LADDER_STATE kOffLadder = PLAYER_LADDER_NONE_STATE;
    constexpr float kMountAngle = 45, kReleaseAngle = 90;  // degrees
    const auto player = bIsPlayerOn ? LocalPlayerOf(other) : nullptr;
    if (!player) return;
    const float angle = AngleFromViewToLadder(Owner());
    const bool isOffLadder = player->movement.GetLadderState() == kOffLadder;
    if (angle <= kMountAngle && isOffLadder) player->movement.SetLadderState(kReadyToClimb);
    if (angle >= kReleaseAngle && !isOffLadder) player->movement.SetLadderState(kOffLadder);
}

void LadderTrigger::OnTriggerExit(Collider& other) {
    const auto player = LocalPlayerOf(other);
    if (!player) return;
    player->movement.SetLadderState(PLAYER_LADDER_NONE_STATE);
    bIsPlayerOn = false;
}

void LadderFlowTrigger::OnTriggerEnter(Collider& other) {
    if (ParentTrigger && LocalPlayerOf(other)) ParentTrigger->bIsPlayerOn = true;
}

// ---- hit areas of melee attacks ----

void CollisionDetector::SetStartCheck(bool TF) {
    Owner().layer = World::current->layers.IndexOf("Character_Collider");
    StartCheck = TF;
    Owner().SetActive(TF);
}

void CollisionDetector::ResetCheck() {
    FindDone = StartCheck = false;
    FindObject = nullptr;
    Owner().SetActive(false);
}

bool CollisionDetector::HasDetectedTag(const SceneObject& object) const {
    return CheckTag && std::ranges::count(Tags, object.tag) > 0;
}

bool CollisionDetector::HasDetectedLayer(const SceneObject& object) const {
    return CheckLayer && std::ranges::count(DetactLayer, object.layer) > 0;
}

void CollisionDetector::SetFoundObject(SceneObject& object) {
    FindObject = &object;
    targetPos = object.WorldPose().position;
    FindDone = true;
}

// The melee attack has touched an object. A tag in `Tags` only makes the detector remember the object in
// FindObject. A layer in `DetactLayer` counts as a hit: `_Detector` is called, and the search ends until the
// next attack.
void CollisionDetector::OnTriggerEnter(Collider& other) {
    SceneObject& object = other.Owner();
    const bool isAttacking = StartCheck && CheckMode == DetectMode::Trigger;
    const bool isAlreadyHit = FindObject == &object;
    if (!isAttacking || isAlreadyHit) return;
    if (HasDetectedTag(object)) SetFoundObject(object);
    if (!HasDetectedLayer(object)) return;
    SetFoundObject(object);
    _Detector(object);
    ResetCheck();
}

// The hit area has bumped into an object. With `CheckLayer`, each such object is passed to `_Detector`,
// whatever its layer is.
void CollisionDetector::OnCollisionEnter(Collider& other) {
    if (CheckMode != DetectMode::Collision) return;
    SceneObject& object = other.Owner();
    if (HasDetectedTag(object) || HasDetectedLayer(object)) SetFoundObject(object);
    if (CheckLayer) _Detector(object);
}
