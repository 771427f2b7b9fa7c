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

float RadiusOf(eHitBoxType type) {
    const auto& config = ServiceManager::Instance().platformConfig;
    const std::string& text = type == eHitBoxType::Head ? config.HeadAssistRadius : config.BodyAssistRadius;
    return text.empty() ? 1 : std::stof(text);
}

}  // namespace

void AssistCollider::SetHitBox(float radius, int characterIndex, const glm::vec3& centre) {
    ParentCharacterIndex = characterIndex;
    const auto ball = Create("SphereCol", &Owner());
    ball->tag = "Rubber";
    ball->layer = World::current->layers.Number("AssistCollider");
    ball->SetLocal(
        {{0, 0, 0}, {1, 0, 0, 0}, 1.0f / Owner().Global().scale});  // however large the figure's bones are
    _collider = ball->Add<SphereCollider>();
    _collider->centre = centre;
    _collider->radius = radius;
    _collider->trigger = true;
}

void AssistCollider::OnDestroyed() {  // the figure goes back to its pool without the ball
    if (_collider) Destroy(&_collider->Owner());
}

void AssistCollider::ActiveCollider(bool active) {
    if (_collider) _collider->Owner().SetActive(active);
}
void AssistCollider::SetRadius(float radius) {
    if (_collider) _collider->radius = radius;
}

void AssistColliderManager::Init(int characterIndex, const HitBoxManager& hitBoxes) {
    const auto client = Define::QivClient();
    const auto* player = client ? client->GetGamePlayer() : nullptr;
    if (!player || player->GetPlayerIndex() == characterIndex) return;
    const auto enemies = static_cast<LayerMask>(player->GetEnemyHitBoxLayer());
    for (const auto type : {eHitBoxType::Head, eHitBoxType::Body}) {
        const auto box = hitBoxes.GetHitBox(type);
        if (!box || !(enemies >> box->Owner().layer & 1)) continue;
        const auto ball = box->Owner().Add<AssistCollider>();
        ball->type = type;
        ball->SetHitBox(RadiusOf(type), characterIndex,
                        type == eHitBoxType::Head ? glm::vec3(0) : glm::vec3(1, 0.35f, 0));
        _HitCols.push_back(ball);
    }
}

void AssistColliderManager::SetAllColliderRadius(float ratio) {
    for (const auto& ball : _HitCols)
        if (ball) ball->SetRadius(std::max(ratio, 0.3f) * RadiusOf(ball->type));
}
void AssistColliderManager::SetActiveCollider(bool active) {
    for (const auto& ball : _HitCols)
        if (ball) ball->ActiveCollider(active);
}
void AssistColliderManager::ClearAssistCollider() {
    for (const auto& ball : std::exchange(_HitCols, {}))
        if (ball) Destroy(ball);
}
