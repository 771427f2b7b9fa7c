#include "client/match/camera/game_camera_manager.h"

#include <algorithm>
#include <cmath>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/qiv_log.h"
#include "client/lobby/rooms/game_room.h"
#include "client/match/camera/camera_modes.h"
#include "client/match/game_mode.h"
#include "client/match/match_events.h"
#include "client/player/game_player.h"
#include "client/player/pv_player_viewer.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/world/models/ak47_controller.h"
#include "engine/core/enum_names.h"
#include "engine/core/global_objects.h"
#include "engine/render/camera.h"
#include "engine/render/screen.h"
#include "engine/scene/world.h"

using namespace engine;

GameCameraManager& GameCameraManager::Instance() { return GlobalObjects::Get<GameCameraManager>(); }

namespace {

GameMode* CurrentMode() {
    const auto client = Define::QivClient();
    return client ? client->GetGameMode() : nullptr;
}

Ref<Game3rdPlayer> FindPlayer(int characterIndex) {
    return CurrentMode() ? CurrentMode()->Get3rdPlayer(characterIndex) : nullptr;
}

// Turns off the map's start camera, which shows the scene only until the match has cameras of its own.
void TurnOffStartCamera() {
    if (const auto startCamera = World::current->Find("StartCamera")) startCamera->SetActive(false);
}

// Chooses what each camera draws. The first-person arms ("PV") and ejected shells have a camera of their own,
// so that walls don't cover them.
void AssignLayers(Camera& armsCamera, Camera& worldCamera) {
    worldCamera.layers = {"Default", "WorldModel", "Model", "Particle", "GVModel", "C4"};
    armsCamera.layers = {"PV", "Shell"};
}

}  // namespace

// Stores the two cameras of the local player. From now on, this manager controls them.
void GameCameraManager::Initialize(const Camera& armsCamera, const Camera& worldCamera) {
    _pvCamera = armsCamera;
    _gameCamera = worldCamera;
    TurnOffStartCamera();
    AssignLayers(*armsCamera, *worldCamera);
    CreateCameraModes();
    pvObserveObject = Create("observed");
    ResetCameraFov();
    _isInitialized = true;
}

// Creates an object for each camera mode. "PV" stands for the first-person view, and "GV" for the
// third-person view.
void GameCameraManager::CreateCameraModes() {
    const auto setMode = [this](CameraState state, ICameraMode* mode) {
        cameraModes[static_cast<std::size_t>(state)].reset(mode);
    };
    setMode(CameraState::PlayCam, new GameCameraMode);
    setMode(CameraState::WorldCamera, new WorldCameraMode);
    setMode(CameraState::DeadCam, new DeadCameraMode);
    setMode(CameraState::BombCam, new BombCameraMode);
    setMode(CameraState::ObservePV, new PvObserverCameraMode);
    setMode(CameraState::ObserveGV, new GvObserverCameraMode);
}

// Forgets the cameras and the watched player, because both belong to the match that ends.
void GameCameraManager::OnExitWorld() {
    _coCameraShake.Stop();
    for (auto& mode : cameraModes) mode.reset();
    if (pvObserveObject) Destroy(pvObserveObject);
    _pvCamera = _gameCamera = nullptr;
    pvObserveObject = nullptr;
    _isInitialized = false;
    currentState = prevState = kNoCameraMode;
    currentPlayer = -1;
    thirdCameraRotation = {0, 0};
    cameraPositionOffset = {0, 0, 0};
}

// ---- camera modes ----

// The object that the game camera is attached to in a first-person view. In all other modes the
// camera moves freely.
Ref<SceneObject> GameCameraManager::GetCameraParent(CameraState state) const {
    if (state == CameraState::ObservePV) return pvObserveObject;
    const auto* player = Define::QivClient()->GetGamePlayer();
    return state == CameraState::PlayCam && player ? &player->Owner() : nullptr;
}

// Changes the camera mode, and updates the new mode at once, because otherwise the next frame would still
// show the old view.
void GameCameraManager::SetCameraMode(CameraState newMode) {
    if (IsWatchingInFirstPerson() && newMode != currentState) StopFirstPersonView();
    if (newMode == CameraState::ObservePV) OnChangePVObserver();  // shows what the player sees
    if (const auto& cameraMode = cameraModes.at(static_cast<std::size_t>(newMode))) {
        cameraMode->EnterMode(_pvCamera, _gameCamera, GetCameraParent(newMode));
        cameraMode->Update(_pvCamera, _gameCamera);
    }
    prevState = currentState;
    currentState = newMode;
}

// Updates the field of view and the position of the cameras, once a frame.
void GameCameraManager::Update() {
    if (!_isInitialized) return;
    AdaptFovToWindow();
    if (currentState != kNoCameraMode) UpdateCurrentMode();
    UpdateNearClipPlane();
    if (IsWatchingInFirstPerson()) FollowObservedPlayer();
}

void GameCameraManager::UpdateCurrentMode() {
    const auto& cameraMode = cameraModes[static_cast<std::size_t>(currentState)];
    if (!cameraMode)
        return QivLog::LogError(" *** [GameCameraManager] CameraMode " +
                                std::to_string(static_cast<int>(currentState)) + " is null Check is Created");
    cameraMode->Update(_pvCamera, _gameCamera);
}

// Moves the first-person view with the watched player. While the player moves, the arms swing.
void GameCameraManager::FollowObservedPlayer() {
    const auto player = FindPlayer(currentPlayer);
    if (!player) return;
    const auto& viewpoint = pvObserveObject;  // the camera is attached to it
    const glm::vec3 movement = player->GetPos() - viewpoint->WorldPose().position;
    const glm::vec3 horizontalMovement = movement * glm::vec3(1, 0, 1);
    const bool isMoving = glm::length(horizontalMovement) > 0;
    CurrentMode()->GetPvPlayerViewer().getAnimStateController().SetMoveState(isMoving);
    viewpoint->SetPosition(player->GetPos());
}

namespace {

// Shows the third-person model of a player who is watched from behind, and hides the local player's own model
// in first person. When a first-person view leaves a player, that player's model is shown again.
// OnChangePVObserver() hides the models of other players who are watched in first person.
void UpdateModelVisibility(GameMode& mode, const Ref<Game3rdPlayer>& previousPlayer,
                           const Ref<Game3rdPlayer>& player, GameCameraManager::CameraState newCameraMode) {
    using CameraState = GameCameraManager::CameraState;
    const bool isFirstPerson =
        newCameraMode == CameraState::ObservePV || newCameraMode == CameraState::PlayCam;
    const bool leavesPreviousPlayer = previousPlayer && previousPlayer != player;
    if (newCameraMode == CameraState::ObserveGV) mode.SetPlayerModelVisible(player, true);
    if (isFirstPerson && leavesPreviousPlayer) mode.SetPlayerModelVisible(previousPlayer, true);
    if (newCameraMode == CameraState::PlayCam) mode.SetPlayerModelVisible(player, false);
}

void UpdateEnemyMarkers(GameMode& mode) { mode.SetTeamBeacon(); }

}  // namespace

void GameCameraManager::SetPlayer(int characterIndex, CameraState cameraState) {
    if (const auto player = FindPlayer(characterIndex)) FollowPlayer(player, cameraState);
}

// Remembers which player the cameras follow, and tells the HUD about a change. The HUD also has to know when
// the death camera ends, because the same player may have respawned.
void GameCameraManager::SetFollowedPlayer(const Ref<Game3rdPlayer>& player) {
    const bool isOtherPlayer = FindPlayer(currentPlayer) != player;
    currentPlayer = player->playerIndex;  // set first, because the HUD reads it in watchedPlayerChanged()
    const bool wasDeathCamera = IsDeathCameraActive();
    if (isOtherPlayer || wasDeathCamera) MatchEvents::Instance().watchedPlayerChanged();
}

// Lets the cameras follow another player, or the same one in another camera mode.
void GameCameraManager::FollowPlayer(const Ref<Game3rdPlayer>& player, CameraState newCameraMode) {
    GameMode& mode = *CurrentMode();
    const auto previousPlayer = FindPlayer(currentPlayer);
    SetFollowedPlayer(player);
    ResetCameraFov();
    UpdateModelVisibility(mode, previousPlayer, player, newCameraMode);
    // SetCameraMode() shows the arms of other players, but not those of the local player.
    const bool isLocalPlayersOwnView = newCameraMode == CameraState::PlayCam;
    if (isLocalPlayersOwnView) ShowArmsAndWeaponOf(*player);
    SetCameraMode(newCameraMode);
    UpdateEnemyMarkers(mode);  // the followed player's team decides who is an enemy
}

bool GameCameraManager::IsPVObserve(int callerIndex) const {
    return IsWatchingInFirstPerson() && currentPlayer == callerIndex;
}

bool GameCameraManager::isObserverTeam() {
    const auto* me = GameRoom::me();
    return me && me->Team() == Game3rdPlayer::OBSERVER_TEAM;
}

// ---- the cameras ----

const GameCameraManager::Camera& GameCameraManager::CameraOf(CameraType type) const {
    static const Camera kNoCamera;
    if (type == CameraType::PvCamera) return _pvCamera;
    if (type == CameraType::GameCamera) return _gameCamera;
    return kNoCamera;
}

float GameCameraManager::GetCameraFov(CameraType type) const {
    const auto& camera = CameraOf(type);
    return camera ? camera->fieldOfView : 0;
}
void GameCameraManager::SetCameraFov(CameraType type, float toFov) {
    if (const auto& camera = CameraOf(type)) camera->fieldOfView = toFov;
}
// Sets the horizontal field of view. It applies to all windows that are at least as wide as 4:3. In narrower
// ones, less is visible at the sides, because otherwise the vertical field of view would grow too large.
void GameCameraManager::SetGameCameraFov(float horizontalFov) {
    constexpr float kMinAspectRatio = 4.0f / 3;
    _gameFov = horizontalFov;
    const glm::vec2& screenSize = Screen::Instance().size;
    const float aspectRatio = std::max(screenSize.x / screenSize.y, kMinAspectRatio);
    SetCameraFov(CameraType::GameCamera, glm::degrees(horizontalFov / aspectRatio));
}

namespace {

// The slope of the upper edge of the view frustum: its height above the camera for each unit of distance
// along the view direction. `viewDirectionY` is the vertical part of the view direction.
float TopEdgeSlope(float viewDirectionY, float verticalFov) {
    const float halfViewHeight = std::tan(glm::radians(verticalFov / 2));
    const float upVectorY = std::sqrt(std::max(1 - viewDirectionY * viewDirectionY, 0.0f));
    return viewDirectionY + halfViewHeight * upVectorY;
}

}  // namespace

// Moves the near clip plane as far from the camera as possible, because that makes depth more precise.
// Otherwise distant edges would flicker when seen through a scope. But a ceiling just above a jumping player
// must not be clipped, so the plane comes nearer if the upper edge of the view rises steeply.
void GameCameraManager::UpdateNearClipPlane() {
    constexpr float kMinDistance = 0.06f, kMaxDistance = 0.15f;
    constexpr float kMinCeilingHeight = 0.06f;  // the ceiling's smallest height above a jumping player's eyes
    if (!_gameCamera) return;
    const float zoomedDistance = std::min(kMinDistance * Define::_DEFAULT_FOV / _gameFov, kMaxDistance);
    const float slope = TopEdgeSlope(ViewDirection().y, _gameCamera->fieldOfView);
    const bool wouldClipCeiling = slope * zoomedDistance > kMinCeilingHeight;
    const float distance = wouldClipCeiling ? kMinCeilingHeight / slope : zoomedDistance;
    _gameCamera->nearPlane = std::max(distance, kMinDistance);
}

void GameCameraManager::ResetCameraFov() {
    SetGameCameraFov(Define::_DEFAULT_FOV);
    SetCameraFov(CameraType::PvCamera, Define::DefaultPVFov);
}

glm::vec3 GameCameraManager::GetWorldToScreenPoint(CameraType type, const glm::vec3& position) const {
    const auto& camera = CameraOf(type);
    return camera ? camera->ToScreen(position) : glm::vec3(0);
}
glm::vec3 GameCameraManager::GetScreenToWorldPoint(CameraType type, const glm::vec3& position) const {
    const auto& camera = CameraOf(type);
    return camera ? camera->FromScreen(position) : glm::vec3(0);
}
glm::vec3 GameCameraManager::GetWorldToViewPortPoint(CameraType type, const glm::vec3& position) const {
    const auto& camera = CameraOf(type);
    return camera ? camera->ToViewport(position) : glm::vec3(0);
}
glm::vec3 GameCameraManager::GetTransformDirection(CameraType type, const glm::vec3& dir) const {
    const auto& camera = CameraOf(type);
    return camera ? camera->Owner().WorldPose().rotation * dir : glm::vec3(0);
}
glm::vec3 GameCameraManager::GetInverseTransformPoint(CameraType type, const glm::vec3& pos) const {
    const auto& camera = CameraOf(type);
    return camera ? camera->Owner().WorldPose().ToLocal(pos) : glm::vec3(0);
}
glm::vec3 GameCameraManager::GetCameraPosition(CameraType type, bool isLocal) const {
    const auto& camera = CameraOf(type);
    if (!camera) return glm::vec3(0);
    const SceneObject& object = camera->Owner();
    return isLocal && type == CameraType::GameCamera ? object.LocalPose().position
                                                     : object.WorldPose().position;
}
glm::quat GameCameraManager::GetCameraRotation(CameraType type, bool isLocal) const {
    const auto& camera = CameraOf(type);
    if (!camera) return {1, 0, 0, 0};
    return isLocal ? camera->Owner().LocalPose().rotation : camera->Owner().WorldPose().rotation;
}

void GameCameraManager::AttachPVModel(SceneObject& pvModel) {
    if (_pvCamera) pvModel.SetParent(&_pvCamera->Owner());
}

std::shared_ptr<Texture> GameCameraManager::GetScreenCapture() const {
    return _gameCamera ? _gameCamera->RenderToTexture() : nullptr;
}

// ---- shaking ----

namespace {

// Combines the horizontal and the vertical offsets of a shaking camera. A missing offset is 0. If vertical
// offsets are missing, the camera rests at the end for as many steps as are missing.
std::vector<glm::vec2> CombineShakeOffsets(const std::vector<float>& offsetsX,
                                           const std::vector<float>& offsetsY) {
    const std::size_t countX = offsetsX.size(), countY = offsetsY.size();
    const std::size_t restCount = countX > countY ? countX - countY : 0;
    std::vector<glm::vec2> offsets(std::max(countX, countY) + restCount, glm::vec2(0));
    for (std::size_t i = 0; i < countX; ++i) offsets[i].x = offsetsX[i];
    for (std::size_t i = 0; i < countY; ++i) offsets[i].y = offsetsY[i];
    return offsets;
}

}  // namespace

// Shakes the game camera: every `intervalTime` seconds, it moves to the next offset. If the camera is already
// shaking, the call has no effect.
void GameCameraManager::ShakeGameCamera(const std::vector<float>& offsetsX,
                                        const std::vector<float>& offsetsY, float intervalTime) {
    const bool isShaking = _coCameraShake.IsRunning();
    if (isShaking) return;
    _coCameraShake =
        Define::QivClient()->RunCoroutine(Shake(CombineShakeOffsets(offsetsX, offsetsY), intervalTime));
}

// Moves the camera from offset to offset, and back to its normal position.
Coroutine GameCameraManager::Shake(std::vector<glm::vec2> offsets, float intervalTime) {
    for (const glm::vec2& offset : offsets) {
        cameraPositionOffset = {offset.x, offset.y, 0};
        co_await Seconds(intervalTime);
    }
    cameraPositionOffset = {0, 0, 0};
}
