#include "client/world/map/drop_item_element.h"

#include "client/core/define.h"
#include "client/core/qiv_log.h"
#include "client/data/tables/game_data.h"
#include "client/match/match_events.h"
#include "client/net/protocol/drop_item.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "client/world/models/qiv_gv_model_factory.h"
#include "client/world/models/qiv_model_object.h"
#include "engine/core/process_state.h"
#include "engine/physics/collider.h"
#include "engine/physics/rigid_body.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;
using QivData::GameData;
using QivServerCommon::GameProtocol::DropItem;

REGISTER_COMPONENT(DropItemElement)

namespace {

struct Lying {
    std::vector<Ref<DropItemElement>> elements;
};

int Layer(const char* name) { return World::current->layers.Number(name); }

}  // namespace

DropItemElement::~DropItemElement() = default;

void DropItemElement::Create(const DropItem& dropItem) {
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(dropItem.ID);
    const auto* consumable = GameData::ConsumableOf(dropItem.ID);
    if (!weapon && !consumable) return;
    const auto element = engine::Create("DropItem")->Add<DropItemElement>();
    ProcessState::Of<Lying>().elements.push_back(element);
    constexpr const char* kPlainBox = "gv_supplies";  // of what has no model
    if (consumable) element->_goKey = consumable->Model.empty() ? kPlainBox : consumable->Model;
    element->Init(dropItem);
}

void DropItemElement::CreateModel() {
    if (_object) return;
    auto& models = Define::QivGVModelFactory();
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(_dropItem->ID);
    _object = !_goKey.empty() ? models.GetModel(_goKey) : weapon ? models.GetWeaponObject(*weapon) : nullptr;
    if (!_object) return;
    _object->Owner().SetParent(&Owner());
    _object->Owner().SetLocal({});
    _object->Owner().SetActive(true);
    _object->Show();
}

void DropItemElement::Init(const DropItem& dropItem) {
    constexpr float kPower = 20, kDropPower = 5;
    _dropItem = std::make_unique<DropItem>(dropItem);
    SceneObject& object = Owner();
    object.layer = Layer("DropWeapon");
    object.SetPosition(dropItem.pos.vP);
    object.SetRotation(FromEuler({0, ToEuler(dropItem.pos.rot).y, 0}));
    CreateModel();
    if (!_object)
        Define::QivGVModelFactory().DownloadWeaponAssets(dropItem.ID, {this, &DropItemElement::CreateModel});
    const auto zone = object.Add<SphereCollider>();
    zone->radius = 0.1f;
    _collider = zone;
    const auto body = object.Add<RigidBody>();
    body->interpolated = body->continuous = body->frozenRotation = true;
    body->AddForce(glm::vec3(dropItem.pos.vVel) * kPower + glm::vec3(0, -kDropPower, 0));
}

void DropItemElement::OnCollisionEnter(Collider&) {
    if (!Owner().Get<RigidBody>()) return;
    coDestory.Stop();
    coDestory = RunCoroutine(EnablePickup());
}

Coroutine DropItemElement::EnablePickup() {
    constexpr float kReach = 3;
    co_await Seconds(1);
    if (const auto body = Owner().Get<RigidBody>()) Destroy(body);
    const auto zone = Owner().Get<SphereCollider>();
    Owner().layer = Layer("Character_Trigger");
    zone->trigger = true;
    zone->radius = kReach;
    co_await Seconds(_dropItem->RM);
    Remove(_dropItem->GUID);
}

// ---- taking it ----

int DropItemElement::ItemID() const { return _dropItem->ID; }

void DropItemElement::OnInteraction(OnPick onInteractSuccess) {
    if (GameData::ConsumableOf(_dropItem->ID)) {
        onInteractSuccess(_dropItem->ID, _dropItem->GUID);
        return;
    }
    _onClickChangeWeapon = std::move(onInteractSuccess);
    MatchEvents::Instance().pickupOffered([self = Ref(this)] { return self && self->OnClickChangeWeapon(); },
                                          _dropItem->ID);
}

bool DropItemElement::OnClickChangeWeapon() {
    if (!_onClickChangeWeapon) {
        QivLog::LogError(
            " *** [ DropItemElement.OnClickChangeWeapon ] _onClickChangeWeapon callback Is null");
        return false;
    }
    const OnPick take = _onClickChangeWeapon;  // what he puts down for it may end this offer
    const bool asked = take(_dropItem->ID, _dropItem->GUID);
    if (asked) _collider->SetEnabled(false);
    return asked;
}

void DropItemElement::OnExitBound() {
    if (!std::exchange(_onClickChangeWeapon, {})) return;  // another one is on offer
    MatchEvents::Instance().pickupWithdrawn(_dropItem->ID);
}

// ---- gone ----

// It lies there until the frame ends, but nobody can come to it any more.
void DropItemElement::End() {
    std::erase(ProcessState::Of<Lying>().elements, this);
    _collider->SetEnabled(false);
    OnExitBound();
    NotifyExitAll();  // whoever stands there is offered the next one
    Destroy(&Owner());
}

void DropItemElement::Remove(int uid) {
    for (const auto& element : std::vector(ProcessState::Of<Lying>().elements))
        if (element && element->_dropItem->GUID == uid) element->End();
}

void DropItemElement::AllowPickupAgain(int uid) {
    for (const auto& element : std::vector(ProcessState::Of<Lying>().elements))
        if (element && element->_dropItem->GUID == uid) element->Retrigger();
}

void DropItemElement::ClearManagedElement() {
    for (const auto& element : std::exchange(ProcessState::Of<Lying>().elements, {}))
        if (element) element->End();
}

void DropItemElement::OnDestroyed() {
    std::erase_if(ProcessState::Of<Lying>().elements,
                  [this](const auto& each) { return !each || each == this; });
    if (_object && !_goKey.empty()) Define::QivGVModelFactory().ReleaseGVModel(_goKey, _object);
    const WEAPONINFO* weapon = _dropItem ? WeaponButeManager::GetWeaponInfo(_dropItem->ID) : nullptr;
    if (_object && weapon) Define::QivGVModelFactory().RemoveWeapon(weapon->_GVWeaponModel, _object);
}
