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
#include "engine/core/process_state.h"
#include "engine/render/camera.h"
#include "engine/render/screen.h"
#include "engine/scene/world.h"

using namespace engine;

GameCameraManager& GameCameraManager::Instance() { return ProcessState::Of<GameCameraManager>(); }

namespace {

GameMode* Mode() {
    const auto client = Define::QivClient();
    return client ? client->GetGameMode() : nullptr;
}

Ref<Game3rdPlayer> PlayerOf(int index) { return Mode() ? Mode()->Get3rdPlayer(index) : nullptr; }

}  // namespace

void GameCameraManager::Initialize(const Camera& pvCamera, const Camera& gameCamera) {
    _pvCamera = pvCamera;
    _gameCamera = gameCamera;
    if (const auto start = World::current->Find("StartCamera"))
        start->SetActive(false);  // it showed the map so far
    _gameCamera->layers = {"Default", "WorldModel", "Model", "Particle", "GVModel", "C4"};
    _pvCamera->layers = {"PV", "Shell"};
    const auto make = [this](CameraState state, ICameraMode* mode) {
        cameraModes[static_cast<std::size_t>(state)].reset(mode);
    };
    make(CameraState::PlayCam, new GameCameraMode);
    make(CameraState::WorldCamera, new WorldCameraMode);
    make(CameraState::DeadCam, new DeadCameraMode);
    make(CameraState::BombCam, new BombCameraMode);
    make(CameraState::ObservePV, new PvObserverCameraMode);
    make(CameraState::ObserveGV, new GvObserverCameraMode);
    pvObserveObject = Create("observed");
    ResetCameraFov();
    _isInitialized = true;
}

void GameCameraManager::OnExitWorld() {
    _coCameraShake.Stop();
    for (auto& mode : cameraModes) mode.reset();
    if (pvObserveObject) Destroy(pvObserveObject);
    _pvCamera = _gameCamera = nullptr;
    pvObserveObject = nullptr;
    _isInitialized = false;
    currentState = prevState = CameraState::Max;
    currentPlayer = -1;
    thirdCameraRotation = {0, 0};
    cameraPositionOffset = {0, 0, 0};
}

// ---- modes ----

Ref<SceneObject> GameCameraManager::GetCameraParent(CameraState state) const {
    if (state == CameraState::ObservePV) return pvObserveObject;
    const auto* player = Define::QivClient()->GetGamePlayer();
    return state == CameraState::PlayCam && player ? &player->Owner() : nullptr;
}

void GameCameraManager::SetCameraMode(CameraState state) {
    if (currentState == CameraState::ObservePV && state != currentState) OnLeavePVObserver();
    if (state == CameraState::ObservePV) OnChangePVObserver();
    if (const auto& mode = cameraModes.at(static_cast<std::size_t>(state))) {
        mode->EnterMode(_pvCamera, _gameCamera, GetCameraParent(state));
        mode->Update(_pvCamera, _gameCamera);  // or one picture would still look where the last one did
    }
    prevState = std::exchange(currentState, state);
}

void GameCameraManager::Update() {
    if (!_isInitialized) return;
    SetGameCameraFov(_gameFov);  // the window may have another shape
    if (currentState != CameraState::Max) {
        const auto& mode = cameraModes[static_cast<std::size_t>(currentState)];
        if (!mode)
            return QivLog::LogError(" *** [GameCameraManager] CameraMode " +
                                    std::to_string(static_cast<int>(currentState)) +
                                    " is null Check is Created");
        mode->Update(_pvCamera, _gameCamera);
    }
    UpdateNearClipPlane();
    const auto watched = currentState == CameraState::ObservePV ? PlayerOf(currentPlayer) : nullptr;
    if (!watched) return;
    const glm::vec3 way = (watched->GetPos() - pvObserveObject->Global().position) * glm::vec3(1, 0, 1);
    Mode()->GetPvPlayerViewer().getAnimStateController().SetMoveState(glm::length(way) > 0);
    pvObserveObject->SetPosition(watched->GetPos());
}

void GameCameraManager::SetPlayer(int characterIndex, CameraState cameraState) {
    const auto player = PlayerOf(characterIndex);
    if (!player) return;
    GameMode& mode = *Mode();
    const auto previous = PlayerOf(std::exchange(currentPlayer, characterIndex));
    if (previous != player || currentState == CameraState::DeadCam)
        MatchEvents::Instance().viewedPlayerChanged();
    ResetCameraFov();
    if (cameraState == CameraState::ObserveGV) mode.OnVisibleGVModel(player, true);
    if (cameraState == CameraState::ObservePV || cameraState == CameraState::PlayCam)
        if (previous && previous != player) mode.OnVisibleGVModel(previous, true);
    if (cameraState == CameraState::PlayCam) {
        mode.OnVisibleGVModel(player, false);
        mode.GetPvPlayerViewer().ChangePVModel(player->characterID);
        mode.GetPvPlayerViewer().SetWeaponModel(player->curWeaponItemID);
    }
    SetCameraMode(cameraState);
    mode.SetTeamBeacon();
}

bool GameCameraManager::IsPVObserve(int callerIndex) const {
    return currentState == CameraState::ObservePV && currentPlayer == callerIndex;
}

bool GameCameraManager::isObserverTeam() {
    const auto* me = GameRoom::me();
    return me && me->TI == Game3rdPlayer::OBSERVER_TEAM;
}

// ---- the cameras ----

const GameCameraManager::Camera& GameCameraManager::CameraOf(CameraType type) const {
    static const Camera none;
    return type == CameraType::PvCamera ? _pvCamera : type == CameraType::GameCamera ? _gameCamera : none;
}

float GameCameraManager::GetCameraFov(CameraType type) const {
    const auto& camera = CameraOf(type);
    return camera ? camera->fieldOfView : 0;
}
void GameCameraManager::SetCameraFov(CameraType type, float toFov) {
    if (const auto& camera = CameraOf(type)) camera->fieldOfView = toFov;
}
void GameCameraManager::SetGameCameraFov(float across) {
    constexpr float kNarrow = 4.0f / 3;  // a window that is narrower shows less to the sides, and no more sky
    _gameFov = across;
    const glm::vec2& screen = Screen::Instance().size;
    SetCameraFov(CameraType::GameCamera, glm::degrees(across / std::max(screen.x / screen.y, kNarrow)));
}

// The farther from his eyes a picture begins, the cleaner are the edges of what is far away: through a scope
// one sees them. But whoever jumps under a roof must not see through it.
void GameCameraManager::UpdateNearClipPlane() {
    constexpr float kNear = 0.06f, kFarthest = 0.15f;
    if (!_gameCamera) return;
    const float up = ViewDirection().y, half = std::tan(glm::radians(_gameCamera->fieldOfView / 2)),
                rises = up + half * std::sqrt(std::max(1 - up * up, 0.0f));  // the picture's edge, in a metre
    const float most = std::min(kNear * Define::_DEFAULT_FOV / _gameFov, kFarthest);
    _gameCamera->nearest = std::max(rises * most > kNear ? kNear / rises : most, kNear);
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
    return camera ? camera->Owner().Global().rotation * dir : glm::vec3(0);
}
glm::vec3 GameCameraManager::GetInverseTransformPoint(CameraType type, const glm::vec3& pos) const {
    const auto& camera = CameraOf(type);
    return camera ? camera->Owner().Global().ToLocal(pos) : glm::vec3(0);
}
glm::vec3 GameCameraManager::GetCameraPosition(CameraType type, bool isLocal) const {
    const auto& camera = CameraOf(type);
    if (!camera) return glm::vec3(0);
    const SceneObject& object = camera->Owner();
    return isLocal && type == CameraType::GameCamera ? object.Local().position : object.Global().position;
}
glm::quat GameCameraManager::GetCameraRotation(CameraType type, bool isLocal) const {
    const auto& camera = CameraOf(type);
    if (!camera) return {1, 0, 0, 0};
    return isLocal ? camera->Owner().Local().rotation : camera->Owner().Global().rotation;
}

void GameCameraManager::AttachPVModel(SceneObject& pvModel) {
    if (_pvCamera) pvModel.SetParent(&_pvCamera->Owner());
}

std::shared_ptr<Texture> GameCameraManager::GetScreenCapture() const {
    return _gameCamera ? _gameCamera->Capture() : nullptr;
}

// ---- shaking ----

void GameCameraManager::ShakeGameCamera(std::vector<float> valuesX, std::vector<float> valuesY,
                                        float intervalTime) {
    if (!_coCameraShake.IsRunning())
        _coCameraShake =
            Define::QivClient()->RunCoroutine(Shake(std::move(valuesX), std::move(valuesY), intervalTime));
}

Coroutine GameCameraManager::Shake(std::vector<float> x, std::vector<float> y, float intervalTime) {
    const std::size_t steps = x.size() + (x.size() > y.size() ? x.size() - y.size() : y.size() - x.size());
    for (std::size_t i = 0; i < steps; ++i) {
        cameraPositionOffset = {i < x.size() ? x[i] : 0, i < y.size() ? y[i] : 0, 0};
        co_await Seconds(intervalTime);
    }
    cameraPositionOffset = {0, 0, 0};
}
