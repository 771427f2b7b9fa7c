#include "client/world/map/interact_item_element.h"

#include <algorithm>
#include <glm/geometric.hpp>

#include "client/core/define.h"
#include "client/core/qiv_log.h"
#include "client/match/match_events.h"
#include "client/net/protocol/drop_item.h"
#include "client/world/effects/effect_manager.h"
#include "client/world/map/area_pos_name.h"
#include "client/world/models/qiv_animation_object.h"
#include "client/world/models/qiv_gv_model_factory.h"
#include "client/world/models/qiv_model_object.h"
#include "engine/core/global_objects.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;

FIELDS(InteractColliderObject, void, _collider)
REGISTER_COMPONENT(InteractColliderObject)
REGISTER_COMPONENT(InteractItemElement)

namespace {

struct Boxes {
    std::vector<Ref<InteractItemElement>> list;
};
std::vector<Ref<InteractItemElement>>& AllBoxes() { return GlobalObjects::Get<Boxes>().list; }

int SpawnEffectAt(eEventName effect, const Ref<QivModelObject>& box) {
    constexpr float kUntilDespawned = -1;
    const Pose& pose = box->Owner().WorldPose();
    return Define::EffectManager().Spawn(effect, pose.position, pose.rotation, kUntilDespawned);
}

// Returns the part of a box's model that notices players nearby. Adds one if the model has none.
Ref<InteractColliderObject> FindOrAddArea(SceneObject& model) {
    if (const auto area = model.FindInDescendants<InteractColliderObject>()) return area;
    const auto object = engine::Create("InteractCol");
    object->SetParent(&model, false);
    return object->Add<InteractColliderObject>();
}

}  // namespace

Ref<Collider> InteractColliderObject::Collider() {
    if (!_collider) _collider = Owner().Get<engine::Collider>();
    return _collider;
}

InteractItemElement::~InteractItemElement() = default;

// ---- placing the boxes ----

// A raid has several stages, and the boxes of each are numbered by `spawnIndex`.
Ref<InteractItemElement> InteractItemElement::FindBox(int stageID, int spawnIndex) {
    const auto found = std::ranges::find_if(AllBoxes(), [&](const auto& box) {
        return box->_stageID == stageID && box->_spawnIndex == spawnIndex;
    });
    return found == AllBoxes().end() ? nullptr : *found;
}

// Turns a model into a box that players can open. Models come from a pool, so they may still have the
// component of an earlier match.
Ref<InteractItemElement> InteractItemElement::TurnIntoBox(SceneObject& model) {
    constexpr float kAreaScale = 1.8f;  // enlarges the area in which the box notices players
    const auto area = FindOrAddArea(model);
    area->Owner().SetLocalScale(glm::vec3(kAreaScale));
    const auto existingBox = area->Owner().Get<InteractItemElement>();
    const auto box = existingBox ? existingBox : area->Owner().Add<InteractItemElement>();
    box->_collider = area->Collider();
    return box;
}

// Places a closed and empty box. If the match starts again, the box is there already.
void InteractItemElement::Create(int stageID, int spawnIndex, const glm::vec3& pos, const glm::quat& rot,
                                 const std::string& modelName) {
    const auto existingBox = FindBox(stageID, spawnIndex);
    if (existingBox) return existingBox->DeactivateInteraction();  // empties and closes the box
    const auto model = Define::QivGVModelFactory().GetModel(modelName);
    if (!model) return QivLog::LogError("no model for boxes: " + modelName);
    const auto box = TurnIntoBox(model->Owner());
    box->_stageID = stageID;
    box->_spawnIndex = spawnIndex;
    AllBoxes().push_back(box);
    box->Init(model, pos, rot);
}

// Puts the box's model in its place, and prepares the area that notices players. The box can't be opened yet.
void InteractItemElement::Init(const Ref<QivModelObject>& model, const glm::vec3& pos, const glm::quat& rot) {
    _targetModel = model;  // the box's model
    SceneObject& modelObject = model->Owner();
    modelObject.name = Format("randomBox_{0} {1}", _stageID, _spawnIndex);
    modelObject.SetPosition(pos);
    modelObject.SetRotation(rot);
    if (!_collider) AddCollider();
    Owner().layer = World::current->layers.IndexOf("Character_Trigger");
    SetInteractable(false);
}

// Adds the area in which the box notices players, for models without a collider of their own.
void InteractItemElement::AddCollider() {
    constexpr float kDefaultRadius = 3;
    const auto sphere = Owner().Add<SphereCollider>();
    sphere->radius = kDefaultRadius;
    _collider = sphere;
}

// Sets whether the box reacts to players who come near. If the box has an AreaPosName, the box is outlined
// while the local player stands in that area.
void InteractItemElement::SetInteractable(bool isInteractable) {
    _collider->isTrigger = true;
    _collider->SetEnabled(isInteractable);
    if (const auto outlineArea = Owner().Get<AreaPosName>()) outlineArea->SetEnabled(isInteractable);
    if (!isInteractable) NotifyExitAll();
}

void InteractItemElement::PlayAnimation(const std::string& key) const {
    const auto animation = _targetModel ? _targetModel->Owner().Get<QivAnimationObject>() : nullptr;
    if (animation) animation->Play(key);
}

// ---- content ----

// Fills the stage's box number `spawnIndex` with an item. Returns false if the stage has no such box.
bool InteractItemElement::Activate(int stageID, int spawnIndex, const DropItem& dropItem, int price) {
    const auto box = FindBox(stageID, spawnIndex);
    if (!box) return false;
    box->Fill(dropItem, price);
    return true;
}

// Puts an item into the box. The box glows from then on, so that players find it.
void InteractItemElement::Fill(const DropItem& content, int price) {
    _dropItem = std::make_unique<DropItem>(content);
    _getCost = price;
    SetInteractable(true);
    const bool glows = _indicatorKey != kNoEffect;
    if (!glows) _indicatorKey = SpawnEffectAt(eEventName::RandomboxIndicator, _targetModel);
}

// Empties and closes the box that contains this item. Returns false if no box does.
bool InteractItemElement::Deactivate(int guid) {
    const auto found = std::ranges::find_if(
        AllBoxes(), [&](const auto& box) { return box->_dropItem && box->_dropItem->Uid() == guid; });
    if (found == AllBoxes().end()) return false;
    (*found)->DeactivateInteraction();
    return true;
}

void InteractItemElement::AllowPickupAgain(int guid) {
    const auto boxes = AllBoxes();  // a copy, because Retrigger() calls listeners, which can change the list
    for (const auto& box : boxes)
        if (box && box->_dropItem && box->_dropItem->Uid() == guid) box->Retrigger();
}

void InteractItemElement::DeactivateStageItem(int stageID) {
    const auto boxes = AllBoxes();  // a copy, because listeners of a closed box can change the list
    for (const auto& box : boxes)
        if (box && box->_stageID == stageID) box->DeactivateInteraction();
}

// Removes all boxes, and returns their models to the pool.
void InteractItemElement::RemoveAll() {
    const auto boxes = std::exchange(AllBoxes(), {});
    for (const auto& box : boxes) {
        if (!box) continue;
        box->DeactivateInteraction();
        if (const auto& model = box->_targetModel)
            Define::QivGVModelFactory().ReleaseGVModel(model->AssetBundleFileName, model);
    }
}

std::vector<glm::vec3> InteractItemElement::FilledBoxPositions() {
    std::vector<glm::vec3> positions;
    for (const auto& box : AllBoxes())
        if (box && box->_dropItem) positions.push_back(box->Owner().WorldPose().position);
    return positions;
}

// Empties and closes the box, and ends its effects: the glow of a filled box, and the effect of its opening.
void InteractItemElement::DeactivateInteraction() {
    SetInteractable(false);
    if (!_dropItem) return;
    _dropItem = nullptr;
    _isOpen = false;
    for (int* const effect : {&_indicatorKey, &_spawnEffectKey}) {
        if (*effect == kNoEffect) continue;
        Define::EffectManager().Despawn(*effect, true);
        *effect = kNoEffect;
    }
    PlayAnimation("Close");
}

// ---- picking up ----

// Opens the box for a player who can pay for its content, and offers him the content. `playerCost` is the
// number of points that he has in this raid, not the price.
bool InteractItemElement::OnInteraction(PurchaseRequest requestPurchase, int playerCost) {
    if (!_dropItem || playerCost < Price()) return false;
    OpenLid();
    const bool isEmpty = _dropItem->ItemID() == 0;
    if (!isEmpty) OfferContent(std::move(requestPurchase));
    return true;
}

// Makes the HUD ask the player whether he wants to buy the content of the box.
void InteractItemElement::OfferContent(PurchaseRequest requestPurchase) {
    _onClickChangeWeapon = std::move(requestPurchase);  // kept until the player accepts
    const auto onAccepted = [self = Ref(this)] { return self && self->OnClickChangeWeapon(); };
    MatchEvents::Instance().pickupOffered(onAccepted, _dropItem->ItemID());
}

void InteractItemElement::OpenLid() {
    if (_isOpen) return;
    _isOpen = true;
    _spawnEffectKey = SpawnEffectAt(eEventName::RandomboxOpen, _targetModel);
    PlayAnimation("open");
}

// Opens the boxes next to a teammate. The client doesn't know whether the teammate can pay, so a box can open
// here although it stays closed on the teammate's own screen.
void InteractItemElement::OpenBoxesNear(const glm::vec3& teammate) {
    constexpr float kDistance = 6;
    for (const auto& box : AllBoxes()) {
        const bool isFilled = box && box->_dropItem;
        if (isFilled && glm::distance(box->Owner().WorldPose().position, teammate) < kDistance)
            box->OpenLid();
    }
}

namespace {
void LogMissingOffer() {
    QivLog::LogError(
        " *** [ InteractItemElement.OnClickChangeWeapon ] _onClickChangeWeapon callback Is null");
}
}  // namespace

// Asks the server for the item in the box, which the player has agreed to buy. Returns whether the request
// was sent.
bool InteractItemElement::OnClickChangeWeapon() {
    if (!_onClickChangeWeapon || !_dropItem) {
        LogMissingOffer();
        return false;
    }
    const bool isRequested = _onClickChangeWeapon(_dropItem->ItemID(), _dropItem->Uid(), Price());
    if (isRequested) DisableUntilRetrigger();  // no second request while the server decides
    return isRequested;
}

void InteractItemElement::OnExitBound() {
    const bool isOffered = static_cast<bool>(_onClickChangeWeapon);
    _onClickChangeWeapon = nullptr;
    if (isOffered && _dropItem) MatchEvents::Instance().pickupWithdrawn(_dropItem->ItemID());
}

void InteractItemElement::OnDestroyed() {
    std::erase_if(AllBoxes(), [this](const auto& box) { return !box || box == this; });
}
