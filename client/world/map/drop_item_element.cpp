#include "client/world/map/drop_item_element.h"

#include "client/core/define.h"
#include "client/core/qiv_log.h"
#include "client/data/tables/game_data.h"
#include "client/match/match_events.h"
#include "client/net/protocol/drop_item.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "client/world/models/qiv_gv_model_factory.h"
#include "client/world/models/qiv_model_object.h"
#include "engine/core/global_objects.h"
#include "engine/physics/collider.h"
#include "engine/physics/rigid_body.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;
using QivData::GameData;
using QivServerCommon::GameProtocol::DropItem;

REGISTER_COMPONENT(DropItemElement)

namespace {

struct DropItems {
    std::vector<Ref<DropItemElement>> elements;
};

std::vector<Ref<DropItemElement>>& AllElements() { return GlobalObjects::Get<DropItems>().elements; }

int Layer(const char* name) { return World::current->layers.IndexOf(name); }

}  // namespace

DropItemElement::~DropItemElement() = default;

// Puts a weapon or a consumable on the ground. Items of any other kind are ignored. `_goKey`, the name of the
// model, is only set for consumables, because the weapon table names the models of weapons.
void DropItemElement::Create(const DropItem& dropItem) {
    constexpr const char* kDefaultModel = "gv_supplies";  // for consumables without a model of their own
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(dropItem.ItemID());
    const auto* consumable = GameData::FindConsumable(dropItem.ItemID());
    if (!weapon && !consumable) return;
    const auto element = engine::Create("DropItem")->Add<DropItemElement>();
    AllElements().push_back(element);
    if (consumable) element->_goKey = consumable->Model.empty() ? kDefaultModel : consumable->Model;
    element->Init(dropItem);
}

// Shows the item's model. If the model's assets aren't loaded yet, this function is called again when they
// are.
void DropItemElement::CreateModel() {
    if (_object) return;
    _object = TakeModelFromPool();
    if (!_object) return;
    SceneObject& model = _object->Owner();
    model.SetParent(&Owner());
    model.SetLocalPose({});
    model.SetActive(true);
    _object->Show();
}

// Returns null if the model's assets aren't loaded.
Ref<QivModelObject> DropItemElement::TakeModelFromPool() const {
    auto& models = Define::QivGVModelFactory();
    const std::string& consumableModel = _goKey;  // empty for weapons
    if (!consumableModel.empty()) return models.GetModel(consumableModel);
    const WEAPONINFO* weapon = WeaponButeManager::GetWeaponInfo(_dropItem->ItemID());
    return weapon ? models.GetWeaponObject(*weapon) : nullptr;
}

void DropItemElement::Init(const DropItem& dropItem) {
    const auto& start = dropItem.pos;
    _dropItem = std::make_unique<DropItem>(dropItem);
    Throw(start.Position(), start.rot, glm::vec3(start.vVel));
}

// Throws the item from where it was dropped. Players can pick the item up once it lies still.
void DropItemElement::Throw(const glm::vec3& from, const glm::quat& rotation, const glm::vec3& velocity) {
    Owner().layer = Layer("DropWeapon");
    Owner().SetPosition(from);
    Owner().SetRotation(FromEuler({0, ToEuler(rotation).y, 0}));
    CreateModel();
    const bool isModelLoaded = bool(_object);
    if (!isModelLoaded) {
        const int itemID = _dropItem->ItemID();
        Define::QivGVModelFactory().DownloadWeaponAssets(itemID, {this, &DropItemElement::CreateModel});
    }
    StartFalling(velocity);
}

// Lets physics move the item. Its collider is as small as a weapon until OfferUntilExpired() enlarges it to
// the area from which players can pick up the item.
void DropItemElement::StartFalling(const glm::vec3& throwVelocity) {
    constexpr float kThrowForce = 20, kDownwardForce = 5;
    constexpr float kRadius = 0.1f;
    const auto collider = Owner().Add<SphereCollider>();
    collider->radius = kRadius;
    _collider = collider;
    const auto body = Owner().Add<RigidBody>();
    body->isInterpolated = body->hasContinuousCollision = body->isRotationLocked = true;
    body->AddForce(throwVelocity * kThrowForce + glm::vec3(0, -kDownwardForce, 0));
}

// The item has landed or bounced. The time until players can pick up the item starts again.
void DropItemElement::OnCollisionEnter(Collider&) {
    const auto fallingBody = Owner().Get<RigidBody>();
    if (!fallingBody) return;
    coDestory.Stop();
    coDestory = RunCoroutine(OfferUntilExpired());
}

// Offers the item to players nearby, and removes it when its time is over. Each contact with the ground
// restarts this coroutine, so the item has come to rest if the first wait ends.
Coroutine DropItemElement::OfferUntilExpired() {
    constexpr double kSettleSeconds = 1;
    co_await Seconds(kSettleSeconds);
    BecomePickupTrigger();
    co_await Seconds(_dropItem->SecondsLeft());
    Remove(_dropItem->Uid());
}

// Turns the item into a trigger that notices players nearby.
void DropItemElement::BecomePickupTrigger() {
    constexpr float kPickupRadius = 3;
    if (const auto body = Owner().Get<RigidBody>()) Destroy(body);  // a trigger would fall through the ground
    const auto collider = Owner().Get<SphereCollider>();
    Owner().layer = Layer("Character_Trigger");
    collider->isTrigger = true;
    collider->radius = kPickupRadius;
}

// ---- picking up ----

int DropItemElement::ItemID() const { return _dropItem->ItemID(); }

// The player has come to the item. A consumable is requested from the server at once. A weapon is only
// offered, because it would replace the player's own.
void DropItemElement::OnInteraction(ItemRequest requestItem) {
    const bool isConsumable = GameData::FindConsumable(ItemID());
    if (isConsumable)
        requestItem(ItemID(), _dropItem->Uid());
    else
        Offer(std::move(requestItem));
}

// Makes the HUD ask the player whether he wants the item.
void DropItemElement::Offer(ItemRequest requestItem) {
    _onClickChangeWeapon = std::move(requestItem);  // kept until the player accepts
    const auto onAccepted = [self = Ref(this)] { return self && self->OnClickChangeWeapon(); };
    MatchEvents::Instance().pickupOffered(onAccepted, _dropItem->ItemID());
}

namespace {
void LogMissingRequest() {
    QivLog::LogError(" *** [ DropItemElement.OnClickChangeWeapon ] _onClickChangeWeapon callback Is null");
}
}  // namespace

// Asks the server for the item that the player has accepted. Returns whether the request was sent.
bool DropItemElement::OnClickChangeWeapon() {
    const ItemRequest requestItem = _onClickChangeWeapon;  // a copy, because the call can reset the member
    if (!requestItem) {
        LogMissingRequest();
        return false;
    }
    const bool isRequested = requestItem(ItemID(), _dropItem->Uid());
    if (isRequested) DisableUntilRetrigger();  // no second request while the server decides
    return isRequested;
}

void DropItemElement::OnExitBound() {
    const bool isOffered = static_cast<bool>(_onClickChangeWeapon);
    if (!isOffered) return;  // the screen may be showing the offer of another item
    _onClickChangeWeapon = nullptr;
    MatchEvents::Instance().pickupWithdrawn(_dropItem->ItemID());
}

// ---- removing ----

// Withdraws the item from all players and destroys it at the end of the frame.
void DropItemElement::End() {
    std::erase(AllElements(), this);
    _collider->SetEnabled(false);
    OnExitBound();
    NotifyExitAll();  // players who stand here are offered the next item nearby
    Destroy(&Owner());
}

void DropItemElement::Remove(int uid) {
    const auto elements = AllElements();  // a copy, because End changes the list
    for (const auto& element : elements)
        if (element && element->_dropItem->Uid() == uid) element->End();
}

void DropItemElement::AllowPickupAgain(int uid) {
    const auto elements = AllElements();  // a copy, because a player may pick up the item at once
    for (const auto& element : elements)
        if (element && element->_dropItem->Uid() == uid) element->Retrigger();
}

void DropItemElement::ClearManagedElement() {
    const auto elements = std::exchange(AllElements(), {});
    for (const auto& element : elements)
        if (element) element->End();
}

// Returns the model to its pool.
void DropItemElement::OnDestroyed() {
    std::erase_if(AllElements(), [this](const auto& element) { return !element || element == this; });
    if (_object && !_goKey.empty()) Define::QivGVModelFactory().ReleaseGVModel(_goKey, _object);
    const WEAPONINFO* weapon = _dropItem ? WeaponButeManager::GetWeaponInfo(_dropItem->ItemID()) : nullptr;
    if (_object && weapon) Define::QivGVModelFactory().RemoveWeapon(weapon->_GVWeaponModel, _object);
}
