#include "client/world/map/map_props.h"

#include <algorithm>

#include "client/core/qiv_log.h"
#include "client/world/map/interaction.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/core/maths.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;

FIELDS(CaptureVolume, TriggerVolume)
FIELDS(ServiceDoor, void, doorOpenAngle, doorClosedAngle, speed, openSound, closeSound)
FIELDS(Gate, void, gateSound, gates)
FIELDS(LeftDoor, void)
FIELDS(RightDoor, void)
FIELDS(TicketMachine, void, ticketing)
FIELDS(VendingMachine, TicketMachine, sodaPrefab, vendingMachine)
FIELDS(Train_PA, void, announcement, ambient)
FIELDS(Script_ObjectRotate_001, void)
REGISTER_COMPONENT(CaptureVolume)
REGISTER_COMPONENT(ServiceDoor)
REGISTER_COMPONENT(Gate)
REGISTER_COMPONENT(LeftDoor)
REGISTER_COMPONENT(RightDoor)
REGISTER_COMPONENT(TicketMachine)
REGISTER_COMPONENT(VendingMachine)
REGISTER_COMPONENT(Train_PA)
REGISTER_COMPONENT(Script_ObjectRotate_001)

namespace {

constexpr int kUsePrompt = 110656;    // "Press {0} to interact"
constexpr int kDrinkPrompt = 110657;  // "Press {0} for a pop"
constexpr glm::vec3 kUp{0, 1, 0};

// Whether a collider in a door's trigger is a character, rather than a part of the map or a weapon on the
// ground.
bool IsVisitor(const Collider& other) { return !other.isStatic && !other.isTrigger; }

}  // namespace

// ---- doors ----

// Opens the door for a character nearby. The door swings away from him.
void ServiceDoor::OnTriggerStay(Collider& other) {
    if (!IsVisitor(other)) return;
    const bool isPartOfDoor = other.Owner().FindInAncestors<ServiceDoor>() != nullptr;
    if (isPartOfDoor) return;
    _lastVisitTime = World::current->clock.gameTime;
    if (doorStatus) return;  // open already
    const glm::vec3 visitor = other.Owner().WorldPose().position;
    const auto doorFrame = Owner().Parent();
    const glm::vec3 visitorInFrame = doorFrame ? doorFrame->WorldPose().ToLocal(visitor) : visitor;
    const bool isBehindDoor = visitorInFrame.z - Owner().LocalPose().position.z < 0;
    SetDoor(true, isBehindDoor ? -doorOpenAngle : doorOpenAngle);
}

void ServiceDoor::OnFrame() {
    constexpr double kCloseDelay = 0.6;  // seconds since the last visitor
    const bool isUnused = World::current->clock.gameTime - _lastVisitTime > kCloseDelay;
    if (doorStatus && isUnused) SetDoor(false, doorClosedAngle);
}

// Starts to open or close the door, with its sound.
void ServiceDoor::SetDoor(bool open, float angle) {
    doorStatus = open;
    if (open) SetSolid(false);
    SoundMgr::PlayClip(open ? openSound : closeSound, Owner().WorldPose().position);
    _movement.Stop();
    _movement = RunCoroutine(MoveDoor(AxisAngle(kUp, angle)));
}

// Rotates the door until it has almost reached its target. The rotation slows down towards the end.
Coroutine ServiceDoor::MoveDoor(glm::quat targetRotation) {
    constexpr float kTolerance = 0.5f;  // degrees
    while (AngleBetween(Owner().LocalPose().rotation, targetRotation) > kTolerance) {
        const float fraction = std::min(static_cast<float>(World::current->clock.deltaTime) * speed, 1.0f);
        Owner().SetLocalRotation(Slerp(Owner().LocalPose().rotation, targetRotation, fraction));
        co_await NextFrame();
    }
    SetSolid(!doorStatus);
}

// Switches the door's colliders on or off. Only a closed door has colliders, because they are static and
// can't move with the door. Movable colliders would be tested against everything nearby in each physics step.
void ServiceDoor::SetSolid(bool isSolid) {
    for (const auto& collider : Owner().FindAllInDescendants<BoxCollider>())
        if (!collider->isTrigger) collider->SetEnabled(isSolid);
}

// Collects the colliders of the arms. A gate without arms is removed.
void Gate::OnStart() {
    // Players stand in the middle of the map for a moment before they are moved to their spawn points. A gate
    // that is there mustn't open for them.
    constexpr double kSpawnSeconds = 1;
    _startTime = World::current->clock.gameTime + kSpawnSeconds;
    for (const auto& arm : gates)
        if (const auto collider = arm ? arm->FindInDescendants<BoxCollider>() : nullptr)
            boxColliders.push_back(collider);
    if (!gates.empty()) return;
    QivLog::Log("Gate has no rotating parts assigned in inspector. Ignoring this gate");
    Destroy(this);
}

// Opens the gate for a character who stands in it. The gate's own arms are ignored.
void Gate::OnTriggerStay(Collider& other) {
    if (World::current->clock.gameTime < _startTime || !IsVisitor(other)) return;
    const Ref<BoxCollider> box = dynamic_cast<BoxCollider*>(&other);
    const bool isArm = std::ranges::count(boxColliders, box) > 0;
    if (isArm) return;
    _lastVisitTime = World::current->clock.gameTime;
    if (_isOpen) return;
    _isOpen = true;
    RunCoroutine(Open());
}

// Lets a character through: switches off the collider that blocks the way, rotates the turnstile from one of
// its three arms to the next, and blocks the way again after some seconds, when nobody stands there.
Coroutine Gate::Open() {
    constexpr float kRotationSeconds = kAngleBetweenArms / kSpeed;
    constexpr float kOpenSeconds = 3;  // shortest time that the gate stays open, including the rotation
    SoundMgr::PlayClip(gateSound, Owner().WorldPose().position);
    SetCollidersEnabled(false);
    co_await RotateToNextArm();
    co_await Seconds(kOpenSeconds - kRotationSeconds);
    while (IsOccupied()) co_await NextFrame();
    SetCollidersEnabled(true);
    _isOpen = false;  // the next visitor opens the gate again
}

// Rotates the turnstile by the angle between two of its three arms.
Coroutine Gate::RotateToNextArm() {
    for (float rotated = 0; rotated < kAngleBetweenArms; co_await NextFrame()) {
        const float angleInFrame = kSpeed * static_cast<float>(World::current->clock.deltaTime);
        const float angle = std::min(angleInFrame, kAngleBetweenArms - rotated);
        rotated += angle;
        RotateArms(angle);
    }
    // Turns all arms back at once. The player doesn't see that, because the three arms look the same, but the
    // collider, which belongs to one of them, is back where it blocks the way.
    RotateArms(-kAngleBetweenArms);
}

// Whether a character stands in the gate, or did so a moment ago.
bool Gate::IsOccupied() const {
    constexpr double kSecondsAfterLastVisitor = 0.2;
    return World::current->clock.gameTime - _lastVisitTime < kSecondsAfterLastVisitor;
}

void Gate::RotateArms(float angle) {
    for (const auto& arm : gates)
        if (arm) arm->SetLocalRotation(arm->LocalPose().rotation * AxisAngle(kUp, angle));
}

void Gate::SetCollidersEnabled(bool isClosed) {
    for (const auto& collider : boxColliders)
        if (collider) collider->SetEnabled(isClosed);
}

// ---- machines ----

int TicketMachine::Prompt() const { return kUsePrompt; }

void TicketMachine::OnTriggerEnter(Collider& other) {
    if (other.Owner().tag == "Player") SetInZone(true);
}
void TicketMachine::OnTriggerExit(Collider& other) {
    if (other.Owner().tag == "Player") SetInZone(false);
}

void TicketMachine::SetInZone(bool isInside) {
    inZone = isInside;
    if (!isInside) Interaction::Withdraw(*this);
}

void TicketMachine::OnFrame() {
    if (!inZone) return;
    Interaction::Offer(*this, Prompt());
    if (Interaction::ConsumeUse()) Use();
}

void TicketMachine::Use() { SoundMgr::PlayClip(ticketing, Owner().WorldPose().position); }

void VendingMachine::OnStart() {
    if (!sodaPrefab || !vendingMachine)
        QivLog::Log(
            "Soda machine instance has variables not assigned in the inspector. This soda machine will not "
            "work..");
}

int VendingMachine::Prompt() const { return kDrinkPrompt; }

// Drops a new can into the tray. The can of the last use disappears.
void VendingMachine::Use() {
    constexpr glm::vec3 kTray{0.2f, 0.55f, 0.3f};
    if (!sodaPrefab || !vendingMachine) return;
    SoundMgr::PlayClip(vendingMachine, Owner().WorldPose().position);
    if (_can) Destroy(_can);
    _can = Copy(sodaPrefab, &Owner());
    _can->SetLocalPosition(kTray);
    _can->SetActive(true);
}

// ---- trains ----

// Attaches the characters who get on the train to the train's object, so that it carries them along.
void Train_PA::OnTriggerEnter(Collider& other) {
    constexpr float kQuietVolume = 0.1f;
    const bool isPartOfMap = other.isStatic;
    if (isPartOfMap) return;
    if (ambient) ambient->volume = kQuietVolume;
    SoundMgr::PlayClip(announcement, other.Owner().WorldPose().position);
    _passengers.push_back(&other.Owner());
    other.Owner().SetParent(&Owner());
}

void Train_PA::OnTriggerExit(Collider& other) {
    const bool wasPassenger = std::erase(_passengers, &other.Owner()) > 0;
    if (!wasPassenger) return;
    if (ambient) ambient->volume = 1;
    other.Owner().SetParent({});
}

// Passengers leave the train before it disappears, because they would disappear with it.
void Train_PA::OnDeactivated() {
    const auto passengers = std::exchange(_passengers, {});
    for (const auto& passenger : passengers)
        if (passenger) passenger->SetParent({});
}

void Script_ObjectRotate_001::OnFrame() {
    constexpr float kSpeed = -500;  // degrees per second
    Owner().SetRotation(AxisAngle(kUp, kSpeed * static_cast<float>(World::current->clock.deltaTime)) *
                        Owner().WorldPose().rotation);
}
