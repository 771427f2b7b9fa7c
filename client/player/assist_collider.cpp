#include "client/player/assist_collider.h"

#include <algorithm>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/login/service_manager.h"
#include "client/player/game_player.h"
#include "client/player/hit_box.h"
#include "engine/physics/collider.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;

FIELDS(AssistCollider, void, ParentCharacterIndex, type)
REGISTER_COMPONENT(AssistCollider)

namespace {

// The radius of the sphere by which aim assist finds an enemy's head or body, in world units. The server can
// set the radius. The default is 1.
float DefaultRadius(eHitBoxType type) {
    const auto& config = ServiceManager::Instance().platformConfig;
    const std::string& text = type == eHitBoxType::Head ? config.HeadAssistRadius : config.BodyAssistRadius;
    return text.empty() ? 1 : std::stof(text);
}

// Whether the mask contains this layer. A layer mask has a bit for each layer.
bool IsInLayerMask(int layer, LayerMask mask) { return (mask >> layer & 1) != 0; }

}  // namespace

void AssistCollider::SetHitBox(float radius, int characterIndex, const glm::vec3& centre) {
    ParentCharacterIndex = characterIndex;
    CreateSphere(radius, centre);
}

// Creates the sphere, which is larger than the hit box, so that aim assist also finds enemies near the
// cross-hair. Only aim assist tests the sphere's collision layer.
void AssistCollider::CreateSphere(float radius, const glm::vec3& centre) {
    const auto sphere = Create("SphereCol", &Owner());
    sphere->tag = "Rubber";
    sphere->layer = World::current->layers.IndexOf("AssistCollider");
    // Cancels the scale of the model, so that the radius is in world units for every model.
    sphere->SetLocalPose({.scale = 1.0f / Owner().WorldPose().scale});
    _collider = sphere->Add<SphereCollider>();
    _collider->centre = centre;
    _collider->radius = radius;
    _collider->isTrigger = true;
}

// Removes the sphere from the character's model, because the model will be reused for another character.
void AssistCollider::OnDestroyed() {
    if (_collider) Destroy(&_collider->Owner());
}

void AssistCollider::ActiveCollider(bool active) {
    if (_collider) _collider->Owner().SetActive(active);
}
void AssistCollider::SetRadius(float radius) {
    if (_collider) _collider->radius = radius;
}

void AssistColliderManager::Init(int characterIndex, const HitBoxManager& hitBoxes) {
    AddAssistColliders(characterIndex, hitBoxes);
}

// Puts one sphere around an enemy's head and one around his body. Aim assist finds him by these spheres.
// Teammates and the local player get none.
void AssistColliderManager::AddAssistColliders(int characterIndex, const HitBoxManager& hitBoxes) {
    const auto client = Define::QivClient();
    const auto* player = client ? client->GetGamePlayer() : nullptr;
    if (!player || player->GetPlayerIndex() == characterIndex) return;
    const auto enemyLayers = static_cast<LayerMask>(player->GetEnemyHitBoxLayer());
    for (const auto type : {eHitBoxType::Head, eHitBoxType::Body}) {
        const auto hitBox = hitBoxes.GetHitBox(type);
        const bool isEnemy = hitBox && IsInLayerMask(hitBox->Owner().layer, enemyLayers);
        if (isEnemy) AddSphere(*hitBox, type, characterIndex);
    }
}

// Puts a sphere around the hit box of an enemy's head or body.
void AssistColliderManager::AddSphere(HitBox& hitBox, eHitBoxType type, int characterIndex) {
    // The centres of the spheres, relative to the hit box, in world units along its axes.
    constexpr glm::vec3 kHeadCentre{0}, kBodyCentre{1, 0.35f, 0};
    const glm::vec3& centre = type == eHitBoxType::Head ? kHeadCentre : kBodyCentre;
    const auto sphere = hitBox.Owner().Add<AssistCollider>();
    sphere->type = type;
    sphere->SetHitBox(DefaultRadius(type), characterIndex, centre);
    _HitCols.push_back(sphere);
}

// Scales all spheres. `ratio` is relative to their normal radius.
void AssistColliderManager::SetAllColliderRadius(float ratio) {
    constexpr float kMinRatio = 0.3f;
    for (const auto& collider : _HitCols)
        if (collider) collider->SetRadius(std::max(ratio, kMinRatio) * DefaultRadius(collider->type));
}

void AssistColliderManager::SetActiveCollider(bool active) {
    for (const auto& collider : _HitCols)
        if (collider) collider->ActiveCollider(active);
}

void AssistColliderManager::ClearAssistCollider() {
    for (const auto& collider : std::exchange(_HitCols, {}))
        if (collider) Destroy(collider);
}
