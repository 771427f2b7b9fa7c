#include "client/match/camera/camera_modes.h"

#include <algorithm>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/match/game_mode.h"
#include "client/match/qiv_scene_manager.h"
#include "client/player/game_player.h"
#include "client/player/pv_player_viewer.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/world/map/qiv_world.h"
#include "engine/animation/animator.h"
#include "engine/core/maths.h"
#include "engine/physics/casts.h"
#include "engine/render/camera.h"
#include "engine/scene/world.h"

using namespace engine;

namespace {

using EyeOf = Ref<Camera>;

void Switch(const EyeOf& pvCamera, bool pv, const EyeOf& camera, bool world) {
    pvCamera->SetEnabled(pv);
    camera->SetEnabled(world);
}

void HangUnder(const EyeOf& camera, const Ref<SceneObject>& parent) {
    camera->Owner().SetParent(parent);
    camera->Owner().SetLocalPosition(GameCameraManager::PV_STAND_POSITION);
}

Ref<Game3rdPlayer> Watched() {
    const auto* mode = Define::QivClient()->GetGameMode();
    return mode ? mode->Get3rdPlayer(GameCameraManager::Instance().currentPlayer) : nullptr;
}

void LookThrough(const EyeOf& camera, const glm::quat& rotation, float below = 0) {
    const auto& viewer = Define::QivClient()->GetGameMode()->GetPvPlayerViewer();
    camera->Owner().SetRotation(rotation);
    camera->Owner().SetLocalPosition(viewer.cameraPos + GameCameraManager::Instance().cameraPositionOffset -
                                     glm::vec3(0, below, 0));
}

}  // namespace

void GameCameraMode::EnterMode(const Camera& pvCamera, const Camera& camera, const Parent& parent) {
    Switch(pvCamera, true, camera, true);
    HangUnder(camera, parent);
}
void GameCameraMode::Update(const Camera&, const Camera& gameCamera) {
    if (const auto* player = Define::QivClient()->GetGamePlayer())
        LookThrough(gameCamera, player->cameraLookRotation, player->movement.StepSmoothingOffset());
}

void PvObserverCameraMode::EnterMode(const Camera& pvCamera, const Camera& camera, const Parent& parent) {
    Switch(pvCamera, true, camera, true);
    HangUnder(camera, parent);
}
void PvObserverCameraMode::Update(const Camera&, const Camera& gameCamera) {
    if (const auto watched = Watched()) LookThrough(gameCamera, watched->Gv_LookRot());
}

// ---- from behind ----

glm::vec3 GvObserverCameraMode::GetObserverCameraPos(const glm::vec3& playerPos, const glm::quat& rot,
                                                     float dist) {
    const glm::vec3 back = rot * glm::vec3(0, 0, -1);
    if (const Hit wall = CastRay(playerPos, back, dist, World::current->layers.Mask({"WorldModel"})))
        return playerPos + back * std::max(wall.distance - 1.5f, wall.distance / 4);  // never before him
    return playerPos + back * dist;
}

void GvObserverCameraMode::EnterMode(const Camera& pvCamera, const Camera& camera, const Parent&) {
    Switch(pvCamera, false, camera, true);
    _targetPlayer = Watched();
    camera->Owner().SetParent({});
    if (!_targetPlayer) return;
    _camRot = _targetPlayer->Gv_Rotation();
    camera->Owner().SetPosition(GetObserverCameraPos(_targetPlayer->GetEyePos(), _camRot, CAM_RANGE));
}

// The target's facing at the beginning, and what the watcher has dragged since.
void GvObserverCameraMode::Update(const Camera&, const Camera& gameCamera) {
    if (!_targetPlayer) return;
    const glm::vec2& drag = GameCameraManager::Instance().thirdCameraRotation;
    const glm::quat rotation = FromEuler(ToEuler(_camRot) + glm::vec3(drag, 0));
    const glm::vec3 eye = _targetPlayer->GetEyePos();
    gameCamera->Owner().SetPosition(GetObserverCameraPos(eye, rotation, CAM_RANGE));
    gameCamera->LookAt(eye);
}

// ---- after death ----

void DeadCameraMode::EnterMode(const Camera& pvCamera, const Camera& camera, const Parent&) {
    Switch(pvCamera, false, camera, true);
    camera->Owner().SetParent({});
    _diePlayer = Watched();
    _enterTime = World::current->clock.gameTime;  // as he falls
    if (_diePlayer) Define::QivClient()->GetGameMode()->OnVisibleGVModel(_diePlayer, true);
}

void DeadCameraMode::Update(const Camera&, const Camera& gameCamera) {
    if (!_diePlayer) return;
    const auto body = _diePlayer->GetGvHitBox(eHitBoxType::Body);
    const auto model = body ? Ref<SceneObject>(&body->Owner()) : _diePlayer->GetTrans();
    const glm::vec3 eye = _diePlayer->GetEyePos(), &way = _diePlayer->deathFallDirection;
    gameCamera->Owner().SetPosition(eye);
    // Never straight down: a body that passes below would turn the view right round.
    constexpr float kAside = 0.8f;
    const glm::vec3 toBody = model ? model->Global().position - eye : glm::vec3(0);
    gameCamera->Owner().SetRotation(
        RotationFacing(way * std::max(glm::dot(toBody, way), kAside) + glm::vec3(0, toBody.y, 0)));

    // At first his head is still around the camera.
    constexpr float kClear = 2.2f;
    constexpr double kFallen = 0.8;  // seconds, wherever he lies
    const auto head = _diePlayer->GetGvHitBox(eHitBoxType::Head);
    const bool isClear =
        !head || World::current->clock.gameTime - _enterTime > kFallen ||
        glm::distance(head->Owner().Global().position, gameCamera->Owner().Global().position) > kClear;
    _diePlayer->SetGVModelRender(isClear);
    const auto figure = _diePlayer->GetTrans();
    if (const auto animator = figure ? figure->FindInDescendants<Animator>() : nullptr)
        animator->animateUnseen = !isClear;  // he falls meanwhile
}

// ---- fixed ones ----

void BombCameraMode::EnterMode(const Camera& pvCamera, const Camera& camera, const Parent&) {
    Switch(pvCamera, false, camera, true);
    camera->Owner().SetParent({});
    const auto client = Define::QivClient();
    const auto& world = client->QivSceneManager().qivWorld;
    const int site = client->GetGameMode() ? client->GetGameMode()->CurrentBombSite() : 0;
    const bool ticks = world && site >= 1 && site <= static_cast<int>(world->BombSiteCamera.size());
    const Ref<SceneObject> eye = ticks ? world->BombSiteCamera[static_cast<std::size_t>(site - 1)]
                                       : World::current->Find("StartCamera");
    if (!eye) return;
    camera->Owner().SetPosition(eye->Global().position);
    camera->Owner().SetRotation(eye->Global().rotation);
}

void WorldCameraMode::EnterMode(const Camera& pvCamera, const Camera& camera, const Parent&) {
    Switch(pvCamera, false, camera, false);
}
