// The two cameras of a match, and the player whom they follow. The game camera shows the world, the PV camera
// draws the arms and the weapon of the first-person view over it.
#pragma once

#include <array>
#include <cstdint>
#include <glm/gtc/quaternion.hpp>
#include <glm/vec2.hpp>
#include <glm/vec3.hpp>
#include <memory>
#include <vector>

#include "engine/scene/component.h"

namespace engine {
class Camera;
class Texture;
}  // namespace engine

class Game3rdPlayer;

class GameCameraManager : public engine::Object {
public:
    enum class CameraState : int { PlayCam, ObservePV, ObserveGV, DeadCam, BombCam, WorldCamera, Max };
    enum class CameraType : int { PvCamera, GameCamera };
    using Camera = engine::Ref<engine::Camera>;

    struct ICameraMode {
        using Camera = GameCameraManager::Camera;
        using Parent = engine::Ref<engine::SceneObject>;

        virtual ~ICameraMode() = default;
        // `armsCamera` draws the first-person arms and the weapon, `worldCamera` everything else. In the
        // first-person views, the world's camera is attached to `parent`.
        virtual void EnterMode(const Camera& armsCamera, const Camera& worldCamera, const Parent& parent) = 0;
        virtual void Update(const Camera& armsCamera, const Camera& worldCamera) = 0;
    };

    static constexpr glm::vec3 PV_STAND_POSITION{0, 3.5f, 0}, PV_SIT_POSITION{0, 2.4f, 0};

    static GameCameraManager& Instance();

    void Initialize(const Camera& armsCamera, const Camera& worldCamera);
    void Update();
    void OnExitWorld();

    void SetCameraMode(CameraState newMode);
    void SetPlayer(int characterIndex, CameraState cameraState);  // follows another player
    engine::Ref<engine::SceneObject> GetCameraParent(CameraState state) const;
    bool IsPVObserve(int callerIndex) const;  // whether the camera shows this player's first-person view
    static bool isObserverTeam();             // whether the local player only observes the match

    // ---- actions of players; the first-person view shows those of the watched player ----

    void OnChangeZoom(int charIndex, int zoomStep);
    void OnPoseStateChange(int charIndex, int state);
    void OnAnimSync(int charIndex, int animType);
    void OnReload(int charIndex);
    void OnReloadFinish(int charIndex);
    void OnChangeWeapon(int charIndex, int weaponItemID);
    void OnFire(int charIndex, const std::vector<glm::vec3>& directions);
    void PlayPVAnimation(int animType);

    // ---- the cameras ----

    // Where the game camera is, and where it looks.
    static glm::vec3 ViewPosition() { return Instance().GetCameraPosition(CameraType::GameCamera, false); }
    static glm::quat ViewRotation() { return Instance().GetCameraRotation(CameraType::GameCamera, false); }
    static glm::vec3 ViewDirection() { return ViewRotation() * glm::vec3(0, 0, 1); }

    float GetCameraFov(CameraType type) const;
    void SetCameraFov(CameraType type, float toFov);
    // The horizontal field of view of the game camera, in radians. SetCameraFov takes the vertical one in
    // degrees.
    float GetGameCameraFov() const { return _gameFov; }
    void SetGameCameraFov(float horizontalFov);
    void ResetCameraFov();
    glm::vec3 GetWorldToScreenPoint(CameraType type, const glm::vec3& position) const;
    glm::vec3 GetScreenToWorldPoint(CameraType type, const glm::vec3& position) const;
    glm::vec3 GetWorldToViewPortPoint(CameraType type, const glm::vec3& position) const;
    glm::vec3 GetTransformDirection(CameraType type, const glm::vec3& dir) const;
    glm::vec3 GetInverseTransformPoint(CameraType type, const glm::vec3& pos) const;
    glm::vec3 GetCameraPosition(CameraType type, bool isLocal) const;
    glm::quat GetCameraRotation(CameraType type, bool isLocal) const;
    void AttachPVModel(engine::SceneObject& pvModel);
    std::shared_ptr<engine::Texture> GetScreenCapture() const;
    void ShakeGameCamera(const std::vector<float>& offsetsX, const std::vector<float>& offsetsY,
                         float intervalTime);

    static constexpr CameraState kNoCameraMode = CameraState::Max;

    CameraState currentState = kNoCameraMode, prevState = kNoCameraMode;
    int currentPlayer = -1;             // character index of the player whom the cameras follow
    glm::vec3 cameraPositionOffset{0};  // displacement by shaking
    glm::vec2 thirdCameraRotation{0};   // pitch and yaw that an observer has added to the third-person view

private:
    void CreateCameraModes();
    bool IsWatchingInFirstPerson() const { return currentState == CameraState::ObservePV; }
    bool IsDeathCameraActive() const { return currentState == CameraState::DeadCam; }
    static void ShowArmsAndWeaponOf(const Game3rdPlayer& player);
    void FollowPlayer(const engine::Ref<Game3rdPlayer>& player, CameraState newCameraMode);
    void SetFollowedPlayer(const engine::Ref<Game3rdPlayer>& player);
    void FollowObservedPlayer();  // each frame, in the mode ObservePV
    void OnChangePVObserver();
    void StopFirstPersonView();
    void PlayZoomAnimation(const Game3rdPlayer& player, int newStep);
    void ShowFirstPersonViewOf(const engine::Ref<Game3rdPlayer>& player);
    void CheckPVObserverKnifeAttack(int knifeAttack);
    engine::Coroutine Shake(std::vector<glm::vec2> offsets, float intervalTime);
    const Camera& CameraOf(CameraType type) const;
    void UpdateNearClipPlane();
    void UpdateCurrentMode();
    // The horizontal field of view stays, but the vertical one depends on the window, which can be resized.
    void AdaptFovToWindow() { SetGameCameraFov(_gameFov); }

    std::array<std::unique_ptr<ICameraMode>, static_cast<int>(CameraState::Max)> cameraModes;
    Camera _pvCamera, _gameCamera;
    engine::Ref<engine::SceneObject> pvObserveObject;  // parent of the game camera in the mode ObservePV
    engine::CoroutineHandle _coCameraShake;
    float _gameFov = 0;  // horizontal, in radians
    bool _isInitialized = false;
};
