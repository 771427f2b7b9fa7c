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

// ---- doors ----

namespace {

// The map is none, nor is a weapon that lies in reach.
bool IsVisitor(const Collider& other) { return !other.fixed && !other.trigger; }

}  // namespace

void ServiceDoor::OnTriggerStay(Collider& other) {
    if (!IsVisitor(other) || other.Owner().FindInAncestors<ServiceDoor>()) return;  // a leaf is none, either
    _lastSeen = World::current->clock.gameTime;
    if (doorStatus) return;
    const glm::vec3 place = other.Owner().Global().position;
    const auto frame = Owner().Parent();
    const float side = (frame ? frame->Global().ToLocal(place) : place).z - Owner().Local().position.z;
    SetDoor(true, side < 0 ? -doorOpenAngle : doorOpenAngle);
}

void ServiceDoor::OnFrame() {
    constexpr double kWaits = 0.6;
    if (doorStatus && World::current->clock.gameTime - _lastSeen > kWaits) SetDoor(false, doorClosedAngle);
}

void ServiceDoor::SetDoor(bool open, float angle) {
    doorStatus = open;
    if (open) SetSolid(false);
    SoundMgr::PlayClip(open ? openSound : closeSound, Owner().Global().position);
    _moving.Stop();
    _moving = RunCoroutine(MoveDoor(AxisAngle({0, 1, 0}, angle)));
}

Coroutine ServiceDoor::MoveDoor(glm::quat goal) {
    constexpr float kThere = 0.5f;  // degrees
    while (AngleBetween(Owner().Local().rotation, goal) > kThere) {
        const float part = std::min(static_cast<float>(World::current->clock.delta) * speed, 1.0f);
        Owner().SetLocalRotation(Slerp(Owner().Local().rotation, goal, part));
        co_await NextFrame();
    }
    SetSolid(!doorStatus);
}

// Its colliders are fixed, or all that stands around would be compared with them at each step.
void ServiceDoor::SetSolid(bool isSolid) {
    for (const auto& leaf : Owner().FindAllInDescendants<BoxCollider>())
        if (!leaf->trigger) leaf->SetEnabled(isSolid);
}

void Gate::OnStart() {
    constexpr double kAllHaveAPlace = 1;  // seconds: until then players stand in the middle of the map
    _begins = World::current->clock.gameTime + kAllHaveAPlace;
    for (const auto& part : gates)
        if (const auto bar = part ? part->FindInDescendants<BoxCollider>() : nullptr)
            boxColliders.push_back(bar);
    if (!gates.empty()) return;
    QivLog::Log("Gate has no rotating parts assigned in inspector. Ignoring this gate");
    Destroy(this);
}

void Gate::OnTriggerStay(Collider& other) {
    if (World::current->clock.gameTime < _begins || !IsVisitor(other)) return;
    if (std::ranges::count(boxColliders, Ref<BoxCollider>(dynamic_cast<BoxCollider*>(&other))) > 0) return;
    _lastSeen = World::current->clock.gameTime;
    if (!std::exchange(_isOpen, true)) RunCoroutine(Open());
}

Coroutine Gate::Open() {
    SoundMgr::PlayClip(gateSound, Owner().Global().position);
    SetBars(false);
    const auto turn = [this](float angle) {
        for (const auto& arms : gates)
            if (arms) arms->SetLocalRotation(arms->Local().rotation * AxisAngle({0, 1, 0}, angle));
    };
    constexpr float kTurn = 120, kSpeed = 300;  // degrees: one of its three arms gives way to the next
    for (float turned = 0; turned < kTurn; co_await NextFrame()) {
        const float more = std::min(kSpeed * static_cast<float>(World::current->clock.delta), kTurn - turned);
        turned += more;
        turn(more);
    }
    turn(-kTurn);  // looks the same, and the bar belongs to the first arm
    co_await Seconds(3 - kTurn / kSpeed);
    while (World::current->clock.gameTime - _lastSeen < 0.2)
        co_await NextFrame();  // not on whoever stands there
    SetBars(true);
    _isOpen = false;
}

void Gate::SetBars(bool closed) {
    for (const auto& bar : boxColliders)
        if (bar) bar->SetEnabled(closed);
}

// ---- machines ----

void TicketMachine::OnTriggerEnter(Collider& other) {
    if (other.Owner().tag == "Player") SetZone(true);
}
void TicketMachine::OnTriggerExit(Collider& other) {
    if (other.Owner().tag == "Player") SetZone(false);
}

void TicketMachine::SetZone(bool isInside) {
    inZone = isInside;
    if (!isInside) Interaction::Withdraw(*this);
}

void TicketMachine::OnFrame() {
    if (!inZone) return;
    Interaction::Offer(*this, Prompt());
    if (Interaction::ConsumeUse()) Use();
}

void TicketMachine::Use() { SoundMgr::PlayClip(ticketing, Owner().Global().position); }

void VendingMachine::OnStart() {
    if (!sodaPrefab || !vendingMachine)
        QivLog::Log(
            "Soda machine instance has variables not assigned in the inspector. This soda machine will not "
            "work..");
}

void VendingMachine::Use() {
    if (!sodaPrefab || !vendingMachine) return;
    SoundMgr::PlayClip(vendingMachine, Owner().Global().position);
    if (_can) Destroy(_can);  // somebody has taken it
    _can = Copy(sodaPrefab, &Owner());
    _can->SetLocalPosition({0.2f, 0.55f, 0.3f});
    _can->SetActive(true);
}

// ---- trains ----

void Train_PA::OnTriggerEnter(Collider& other) {
    if (other.fixed) return;  // the ground stays where it is
    if (ambient) ambient->volume = 0.1f;
    SoundMgr::PlayClip(announcement, other.Owner().Global().position);
    _aboard.push_back(&other.Owner());
    other.Owner().SetParent(&Owner());
}

void Train_PA::OnTriggerExit(Collider& other) {
    if (std::erase(_aboard, &other.Owner()) == 0) return;
    if (ambient) ambient->volume = 1;
    other.Owner().SetParent({});
}

// Nobody ends with the train he sits in.
void Train_PA::OnDeactivated() {
    for (const auto& passenger : std::exchange(_aboard, {}))
        if (passenger) passenger->SetParent({});
}

void Script_ObjectRotate_001::OnFrame() {
    constexpr float kTurn = -500;  // degrees a second
    Owner().SetRotation(AxisAngle({0, 1, 0}, kTurn * static_cast<float>(World::current->clock.delta)) *
                        Owner().Global().rotation);
}
