#include "client/world/map/trigger_volume.h"

#include <algorithm>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/player/game_player.h"
#include "engine/core/maths.h"
#include "engine/core/process_state.h"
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
std::vector<Ref<LadderTrigger>>& AllLadders() { return ProcessState::Of<Ladders>().list; }

ITriggerVoulmeEvent* Listener(const Ref<Component>& component) {
    return dynamic_cast<ITriggerVoulmeEvent*>(component.Get());
}

Ref<GamePlayer> LocalPlayer() {
    const auto client = Define::QivClient();
    return client ? client->GetGamePlayer() : nullptr;
}

// If it is his body that has come.
Ref<GamePlayer> LocalPlayer(const Collider& other) {
    const auto player = LocalPlayer();
    return player && &player->Owner() == &other.Owner() ? player : nullptr;
}

}  // namespace

// ---- who is inside ----

bool IsInBox(const SceneObject& zone, const glm::vec3& place) {
    const auto box = zone.Get<BoxCollider>();
    return box && glm::all(glm::lessThanEqual(glm::abs(zone.Global().ToLocal(place) - box->centre),
                                              box->size / 2.0f));
}

void TriggerVolume::OnTriggerEnter(Collider& other) {
    for (const auto& component : other.Owner().Components()) {
        const Ref<Component> object = component.get();
        auto* const listener = Listener(object);
        if (!listener) continue;
        const bool counts = listener->CheckTriggerCondition(*this);
        if (counts == (std::ranges::count(_objectList, object) > 0)) return;
        if (!counts) return OnTriggerExit(other);
        _objectList.push_back(object);
        return listener->_OnTriggerEnter(*this);
    }
}

// Whoever falls there leaves it, and comes in anew when he gets up.
void TriggerVolume::OnTriggerStay(Collider& other) { TriggerVolume::OnTriggerEnter(other); }

void TriggerVolume::OnTriggerExit(Collider& other) {
    const auto inside = std::ranges::find_if(
        _objectList, [&](const auto& object) { return object && &object->Owner() == &other.Owner(); });
    if (inside == _objectList.end()) return;
    const Ref<Component> object = *inside;
    _objectList.erase(inside);
    Listener(object)->_OnTriggerExit(*this);
}

void TriggerVolume::NotifyExitAll() {
    for (const auto& object : std::exchange(_objectList, {}))
        if (object) Listener(object)->_OnTriggerExit(*this);
}

void TriggerVolume::Retrigger() {
    NotifyExitAll();
    if (_collider) _collider->SetEnabled(true);
}

void TriggerVolume::Active(bool active) {
    Owner().SetActive(active);
    if (_collider) _collider->trigger = active;
    if (!active) NotifyExitAll();
}

// ---- out of the map ----

void DeadZone::OnActivated() {
    if (const auto collider = Owner().Get<Collider>()) collider->trigger = true;
}

void DeadZone::OnTriggerEnter(Collider& other) {
    const auto player = LocalPlayer();
    if (player && other.Owner().layer == World::current->layers.Number("PV")) player->OnCommandOn_Suicide();
}

// ---- ladders ----

void LadderTrigger::OnActivated() { AllLadders().push_back(this); }
void LadderTrigger::OnDeactivated() { std::erase(AllLadders(), this); }

const LadderTrigger* LadderTrigger::FindAt(const glm::vec3& place) {
    const auto found = std::ranges::find_if(AllLadders(), [&](const Ref<LadderTrigger>& ladder) {
        return ladder && IsInBox(ladder->Owner(), place);
    });
    return found == AllLadders().end() ? nullptr : found->Get();
}
glm::quat LadderTrigger::ClimbRotation() const {
    return RotationFacing(Owner().Global().rotation * glm::vec3(0, 0, -1));
}

void LadderTrigger::OnTriggerEnter(Collider& other) {
    if (LocalPlayer(other)) bIsPlayerOn = true;
}

void LadderTrigger::OnTriggerStay(Collider& other) {
    constexpr float kGetsOn = 45, kLetsGo = 90;  // degrees between his eyes and the ladder
    const auto player = bIsPlayerOn ? LocalPlayer(other) : nullptr;
    if (!player) return;
    const glm::vec3 look = GameCameraManager::Instance().GetTransformDirection(
        GameCameraManager::CameraType::GameCamera, {0, 0, 1});
    const float angle =
        AngleBetween(Normalised({-look.x, 0, -look.z}), Owner().Global().rotation * glm::vec3(0, 0, 1));
    const bool climbs = player->movement.GetLadderState() != PLAYER_LADDER_NONE_STATE;
    if (angle <= kGetsOn && !climbs) player->movement.SetLadderState(PLAYER_LADDER_IN_TRIGGER_STATE);
    if (angle >= kLetsGo && climbs) player->movement.SetLadderState(PLAYER_LADDER_NONE_STATE);
}

void LadderTrigger::OnTriggerExit(Collider& other) {
    const auto player = LocalPlayer(other);
    if (!player) return;
    player->movement.SetLadderState(PLAYER_LADDER_NONE_STATE);
    bIsPlayerOn = false;
}

void LadderFlowTrigger::OnTriggerEnter(Collider& other) {
    if (ParentTrigger && LocalPlayer(other)) ParentTrigger->bIsPlayerOn = true;
}

// ---- what a blow meets ----

void CollisionDetector::SetStartCheck(bool TF) {
    Owner().layer = World::current->layers.Number("Character_Collider");
    StartCheck = TF;
    Owner().SetActive(TF);
}

void CollisionDetector::ResetCheck() {
    FindDone = StartCheck = false;
    FindObject = nullptr;
    Owner().SetActive(false);
}

void CollisionDetector::Find(SceneObject& object) {
    FindObject = &object;
    targetPos = object.Global().position;
    FindDone = true;
}

void CollisionDetector::OnTriggerEnter(Collider& other) {
    SceneObject& object = other.Owner();
    if (!StartCheck || CheckMode != DetectMode::Trigger || FindObject == &object) return;
    if (CheckTag && std::ranges::count(Tags, object.tag) > 0) Find(object);
    if (!CheckLayer || std::ranges::count(DetactLayer, object.layer) == 0) return;
    Find(object);
    _Detector(object);
    ResetCheck();
}

void CollisionDetector::OnCollisionEnter(Collider& other) {
    if (CheckMode != DetectMode::Collision) return;
    SceneObject& object = other.Owner();
    if ((CheckTag && std::ranges::count(Tags, object.tag) > 0) ||
        (CheckLayer && std::ranges::count(DetactLayer, object.layer) > 0))
        Find(object);
    if (CheckLayer) _Detector(object);
}
