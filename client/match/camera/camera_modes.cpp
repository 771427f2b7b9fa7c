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

using CameraRef = Ref<Camera>;

// The first-person view needs both cameras: one for the arms and the weapon, and one for the world.
void EnableBothCameras(const CameraRef& armsCamera, const CameraRef& worldCamera) {
    armsCamera->SetEnabled(true);
    worldCamera->SetEnabled(true);
}

void EnableOnlyWorldCamera(const CameraRef& armsCamera, const CameraRef& worldCamera) {
    armsCamera->SetEnabled(false);
    worldCamera->SetEnabled(true);
}

void AttachAtEyeHeight(const CameraRef& camera, const Ref<SceneObject>& parent) {
    camera->Owner().SetParent(parent);
    camera->Owner().SetLocalPosition(GameCameraManager::PV_STAND_POSITION);
}

Ref<Game3rdPlayer> WatchedPlayer() {
    const auto* mode = Define::QivClient()->GetGameMode();
    return mode ? mode->Get3rdPlayer(GameCameraManager::Instance().currentPlayer) : nullptr;
}

// Places a camera at the player's eyes. On stairs, the body jumps up by a whole step. `heightOffset` first
// lowers the camera by that height and then returns to 0, so that the view rises smoothly.
void UpdateFirstPersonCamera(const CameraRef& camera, const glm::quat& rotation, float heightOffset = 0) {
    const auto& viewer = Define::QivClient()->GetGameMode()->GetPvPlayerViewer();
    const glm::vec3& shakeOffset = GameCameraManager::Instance().cameraPositionOffset;
    camera->Owner().SetRotation(rotation);
    camera->Owner().SetLocalPosition(viewer.cameraPos + shakeOffset - glm::vec3(0, heightOffset, 0));
}

}  // namespace

// ---- first-person views ----

// PlayCam: the game camera moves with the local player.
void GameCameraMode::EnterMode(const Camera& armsCamera, const Camera& worldCamera, const Parent& parent) {
    EnableBothCameras(armsCamera, worldCamera);
    AttachAtEyeHeight(worldCamera, parent);
}
void GameCameraMode::Update(const Camera&, const Camera& worldCamera) {
    const auto* player = Define::QivClient()->GetGamePlayer();
    if (player)
        UpdateFirstPersonCamera(worldCamera, player->cameraLookRotation,
                                player->movement.StepSmoothingOffset());
}

void PvObserverCameraMode::EnterMode(const Camera& armsCamera, const Camera& worldCamera,
                                     const Parent& parent) {
    EnableBothCameras(armsCamera, worldCamera);
    AttachAtEyeHeight(worldCamera, parent);
}
void PvObserverCameraMode::Update(const Camera&, const Camera& worldCamera) {
    if (const auto player = WatchedPlayer()) UpdateFirstPersonCamera(worldCamera, player->Gv_LookRot());
}

// ---- third-person view ----

// Returns where the camera stands to show a player from behind: `dist` away, or nearer if a wall is in
// between.
glm::vec3 GvObserverCameraMode::GetObserverCameraPos(const glm::vec3& playerPos, const glm::quat& rotation,
                                                     float dist) {
    const glm::vec3 backwards = rotation * glm::vec3(0, 0, -1);
    const Hit wall = CastRay(playerPos, backwards, dist, World::current->layers.Mask({"WorldModel"}));
    if (!wall) return playerPos + backwards * dist;
    // The camera keeps away from the wall, but has to stay behind the player's eyes. If the wall is near, the
    // camera is a quarter of the way from the eyes to the wall.
    constexpr float kWallDistance = 1.5f;
    const float minDistance = wall.distance / 4;
    return playerPos + backwards * std::max(wall.distance - kWallDistance, minDistance);
}

// Starts behind the watched player. The camera isn't attached to the player, because the observer can
// rotate the camera.
void GvObserverCameraMode::EnterMode(const Camera& armsCamera, const Camera& worldCamera, const Parent&) {
    EnableOnlyWorldCamera(armsCamera, worldCamera);
    _targetPlayer = WatchedPlayer();
    worldCamera->Owner().SetParent({});
    if (!_targetPlayer) return;
    _camRot = _targetPlayer->Gv_Rotation();
    worldCamera->Owner().SetPosition(GetObserverCameraPos(_targetPlayer->GetEyePos(), _camRot, CAM_RANGE));
}

// Looks at the player from the direction that the player faced at the beginning, rotated by the angles by
// which the observer has turned the camera since then.
void GvObserverCameraMode::Update(const Camera&, const Camera& worldCamera) {
    if (!_targetPlayer) return;
    const glm::vec2& draggedAngles = GameCameraManager::Instance().thirdCameraRotation;
    const glm::quat& initialRotation = _camRot;
    const glm::quat rotation = FromEuler(ToEuler(initialRotation) + glm::vec3(draggedAngles, 0));
    const glm::vec3 eyePosition = _targetPlayer->GetEyePos();
    worldCamera->Owner().SetPosition(GetObserverCameraPos(eyePosition, rotation, CAM_RANGE));
    worldCamera->LookAt(eyePosition);
}

// ---- after death ----

// Shows the model of the player who has just died, because a first-person view hides it.
void DeadCameraMode::EnterMode(const Camera& armsCamera, const Camera& worldCamera, const Parent&) {
    EnableOnlyWorldCamera(armsCamera, worldCamera);
    worldCamera->Owner().SetParent({});
    _diePlayer = WatchedPlayer();
    _enterTime = World::current->clock.gameTime;
    if (_diePlayer) Define::QivClient()->GetGameMode()->SetPlayerModelVisible(_diePlayer, true);
}

namespace {

// Returns the rotation in which the camera looks from a dead player's eyes to the falling body. The camera
// never looks straight down, because the view would turn round when the body passes below the camera.
glm::quat RotationToFallingBody(const glm::vec3& toBody, const glm::vec3& fallDirection) {
    constexpr float kMinForwardDistance = 0.8f;
    const float forwardDistance = std::max(glm::dot(toBody, fallDirection), kMinForwardDistance);
    return RotationFacing(fallDirection * forwardDistance + glm::vec3(0, toBody.y, 0));
}

}  // namespace

// Keeps the camera at the height of the player's eyes, and lets it look at the falling body.
void DeadCameraMode::Update(const Camera&, const Camera& worldCamera) {
    if (!_diePlayer) return;
    const auto bodyHitBox = _diePlayer->GetGvHitBox(eHitBoxType::Body);
    const auto body = bodyHitBox ? Ref<SceneObject>(&bodyHitBox->Owner()) : _diePlayer->GetTrans();
    const glm::vec3 eyePosition = _diePlayer->GetEyePos();
    worldCamera->Owner().SetPosition(eyePosition);
    const glm::vec3 toBody = body ? body->WorldPose().position - eyePosition : glm::vec3(0);
    worldCamera->Owner().SetRotation(RotationToFallingBody(toBody, _diePlayer->deathFallDirection));
    UpdateBodyVisibility(worldCamera->Owner().WorldPose().position);
}

// Hides the body as long as the camera is inside its head. The body's animation goes on while it is hidden,
// because otherwise the body would stop falling.
void DeadCameraMode::UpdateBodyVisibility(const glm::vec3& cameraPosition) {
    const bool isBodyVisible = IsHeadAwayFromCamera(cameraPosition);
    _diePlayer->SetGVModelRender(isBodyVisible);
    const auto model = _diePlayer->GetTrans();
    if (const auto animator = model ? model->FindInDescendants<Animator>() : nullptr)
        animator->animateWhenInvisible = !isBodyVisible;
}

// Whether the head of the falling body no longer covers the view. After some time, that is taken for granted.
bool DeadCameraMode::IsHeadAwayFromCamera(const glm::vec3& cameraPosition) const {
    constexpr float kMinDistance = 2.2f;
    constexpr double kFallSeconds = 0.8;
    const auto head = _diePlayer->GetGvHitBox(eHitBoxType::Head);
    if (!head || World::current->clock.gameTime - _enterTime > kFallSeconds) return true;
    return glm::distance(head->Owner().WorldPose().position, cameraPosition) > kMinDistance;
}

// ---- fixed cameras ----

namespace {

// Returns the map's viewpoint of the bomb site where the bomb is planted, otherwise the map's start camera.
Ref<SceneObject> FindBombSiteViewpoint() {
    const auto client = Define::QivClient();
    const auto* mode = client->GetGameMode();
    const auto& map = client->QivSceneManager().qivWorld;
    const int bombSite = mode ? mode->CurrentBombSite() : 0;  // numbered from 1; 0: no bomb is planted
    const bool hasViewpoint =
        map && bombSite >= 1 && bombSite <= static_cast<int>(map->BombSiteCamera.size());
    if (!hasViewpoint) return World::current->Find("StartCamera");
    return map->BombSiteCamera[static_cast<std::size_t>(bombSite - 1)];
}

}  // namespace

// Moves the camera to a fixed viewpoint, from which the dead watch the planted bomb.
void BombCameraMode::EnterMode(const Camera& armsCamera, const Camera& worldCamera, const Parent&) {
    EnableOnlyWorldCamera(armsCamera, worldCamera);
    worldCamera->Owner().SetParent({});
    const Ref<SceneObject> viewpoint = FindBombSiteViewpoint();
    if (!viewpoint) return;
    worldCamera->Owner().SetPosition(viewpoint->WorldPose().position);
    worldCamera->Owner().SetRotation(viewpoint->WorldPose().rotation);
}

void WorldCameraMode::EnterMode(const Camera& armsCamera, const Camera& worldCamera, const Parent&) {
    armsCamera->SetEnabled(false);
    worldCamera->SetEnabled(false);
}
