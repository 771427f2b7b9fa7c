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
#include "engine/core/process_state.h"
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
std::vector<Ref<InteractItemElement>>& All() { return ProcessState::Of<Boxes>().list; }

}  // namespace

Ref<Collider> InteractColliderObject::Collider() {
    if (!_collider) _collider = Owner().Get<engine::Collider>();
    return _collider;
}

InteractItemElement::~InteractItemElement() = default;

// ---- where it stands ----

void InteractItemElement::Create(int stageID, int spawnIndex, const glm::vec3& pos, const glm::quat& rot,
                                 const std::string& modelName) {
    constexpr float kScale = 1.8f;
    for (const auto& known : All())
        if (known->_stageID == stageID && known->_spawnIndex == spawnIndex)
            return known->DeactivateInteraction();  // the match begins again
    const auto model = Define::QivGVModelFactory().GetModel(modelName);
    if (!model) return QivLog::LogError("no model for boxes: " + modelName);
    auto zone = model->Owner().FindInDescendants<InteractColliderObject>();
    if (!zone) {
        const auto object = engine::Create("InteractCol");
        object->SetParent(&model->Owner(), false);
        zone = object->Add<InteractColliderObject>();
    }
    zone->Owner().SetLocalScale(glm::vec3(kScale));
    auto element = zone->Owner().Get<InteractItemElement>();
    if (!element) element = zone->Owner().Add<InteractItemElement>();
    element->_stageID = stageID;
    element->_spawnIndex = spawnIndex;
    element->_collider = zone->Collider();
    All().push_back(element);
    element->Init(model, pos, rot);
}

void InteractItemElement::Init(const Ref<QivModelObject>& model, const glm::vec3& pos, const glm::quat& rot) {
    constexpr float kReach = 3;
    _targetModel = model;
    SceneObject& box = model->Owner();
    box.name = Format("randomBox_{0} {1}", _stageID, _spawnIndex);
    box.SetPosition(pos);
    box.SetRotation(rot);
    if (!_collider) {
        const auto round = Owner().Add<SphereCollider>();
        round->radius = kReach;
        _collider = round;
    }
    Owner().layer = World::current->layers.Number("Character_Trigger");
    SetInteractable(false);
}

void InteractItemElement::SetInteractable(bool armed) {
    _collider->trigger = true;
    _collider->SetEnabled(armed);
    if (const auto area = Owner().Get<AreaPosName>()) area->SetEnabled(armed);  // the box has an outline
    if (!armed) NotifyExitAll();
}

void InteractItemElement::PlayAnimation(const std::string& key) const {
    const auto animation = _targetModel ? _targetModel->Owner().Get<QivAnimationObject>() : nullptr;
    if (animation) animation->Play(key);
}

// ---- what is in it ----

bool InteractItemElement::Activate(int stageID, int spawnIndex, const DropItem& dropItem, int getCost) {
    const auto element = std::ranges::find_if(All(), [&](const auto& each) {
        return each->_stageID == stageID && each->_spawnIndex == spawnIndex;
    });
    if (element == All().end()) return false;
    InteractItemElement& box = **element;
    box._dropItem = std::make_unique<DropItem>(dropItem);
    box._getCost = getCost;
    box.SetInteractable(true);
    const Pose& place = box._targetModel->Owner().Global();
    if (box._indicatorKey == -1)
        box._indicatorKey =
            Define::EffectManager().Spawn(eEventName::RandomboxIndicator, place.position, place.rotation, -1);
    return true;
}

bool InteractItemElement::Deactivate(int guid) {
    const auto element = std::ranges::find_if(
        All(), [&](const auto& each) { return each->_dropItem && each->_dropItem->GUID == guid; });
    if (element == All().end()) return false;
    (*element)->DeactivateInteraction();
    return true;
}

void InteractItemElement::AllowPickupAgain(int guid) {
    for (const auto& element : std::vector(All()))
        if (element && element->_dropItem && element->_dropItem->GUID == guid) element->Retrigger();
}

void InteractItemElement::DeactivateStageItem(int stageID) {
    for (const auto& element : std::vector(All()))
        if (element && element->_stageID == stageID) element->DeactivateInteraction();
}

void InteractItemElement::RemoveAll() {
    for (const auto& element : std::exchange(All(), {})) {
        if (!element) continue;
        element->DeactivateInteraction();
        if (const auto& model = element->_targetModel)
            Define::QivGVModelFactory().ReleaseGVModel(model->AssetBundleFileName, model);
    }
}

std::vector<glm::vec3> InteractItemElement::FilledBoxPositions() {
    std::vector<glm::vec3> places;
    for (const auto& element : All())
        if (element && element->_dropItem) places.push_back(element->Owner().Global().position);
    return places;
}

void InteractItemElement::DeactivateInteraction() {
    SetInteractable(false);
    if (!std::exchange(_dropItem, nullptr)) return;
    _isOpen = false;
    for (int* effect : {&_indicatorKey, &_spawnEffectKey})
        if (const int playing = std::exchange(*effect, -1); playing != -1)
            Define::EffectManager().Despawn(playing, true);
    PlayAnimation("Close");
}

// ---- taking it ----

bool InteractItemElement::OnInteraction(OnPick onInteractSuccess, int playerCost) {
    if (!_dropItem || playerCost < _getCost) return false;
    OpenLid();
    if (_dropItem->ID == 0) return true;  // empty
    _onClickChangeWeapon = std::move(onInteractSuccess);
    MatchEvents::Instance().pickupOffered([self = Ref(this)] { return self && self->OnClickChangeWeapon(); },
                                          _dropItem->ID);
    return true;
}

void InteractItemElement::OpenLid() {
    if (std::exchange(_isOpen, true)) return;
    const Pose& place = _targetModel->Owner().Global();
    _spawnEffectKey =
        Define::EffectManager().Spawn(eEventName::RandomboxOpen, place.position, place.rotation, -1);
    PlayAnimation("open");
}

// What he can still pay isn't known here.
void InteractItemElement::OpenBoxesNear(const glm::vec3& mate) {
    constexpr float kNear = 6;
    for (const auto& element : All())
        if (element && element->_dropItem && glm::distance(element->Owner().Global().position, mate) < kNear)
            element->OpenLid();
}

bool InteractItemElement::OnClickChangeWeapon() {
    if (!_onClickChangeWeapon || !_dropItem) {
        QivLog::LogError(
            " *** [ InteractItemElement.OnClickChangeWeapon ] _onClickChangeWeapon callback Is null");
        return false;
    }
    const bool asked = _onClickChangeWeapon(_dropItem->ID, _dropItem->GUID, _getCost);
    if (asked && _collider) _collider->SetEnabled(false);
    return asked;
}

void InteractItemElement::OnExitBound() {
    if (!std::exchange(_onClickChangeWeapon, {}) || !_dropItem) return;
    MatchEvents::Instance().pickupWithdrawn(_dropItem->ID);
}

void InteractItemElement::OnDestroyed() {
    std::erase_if(All(), [this](const auto& each) { return !each || each == this; });
}
