// The camera modes of a match, one for each GameCameraManager::CameraState: where the cameras are, and where
// they look.
#pragma once

#include "client/match/camera/game_camera_manager.h"

class Game3rdPlayer;

// PlayCam: the first-person view of the local player.
struct GameCameraMode : GameCameraManager::ICameraMode {
    void EnterMode(const Camera& armsCamera, const Camera& worldCamera, const Parent& parent) override;
    void Update(const Camera& armsCamera, const Camera& worldCamera) override;
};

// ObservePV: the first-person view of another player.
struct PvObserverCameraMode : GameCameraManager::ICameraMode {
    void EnterMode(const Camera& armsCamera, const Camera& worldCamera, const Parent& parent) override;
    void Update(const Camera& armsCamera, const Camera& worldCamera) override;
};

// ObserveGV: another player from behind. The observer can rotate the camera around the player.
class GvObserverCameraMode : public GameCameraManager::ICameraMode {
public:
    static constexpr float CAM_RANGE = 5;  // distance from the player

    void EnterMode(const Camera& armsCamera, const Camera& worldCamera, const Parent& parent) override;
    void Update(const Camera& armsCamera, const Camera& worldCamera) override;

    // The point `dist` behind the player's eyes, or nearer if a wall is in between.
    static glm::vec3 GetObserverCameraPos(const glm::vec3& playerPos, const glm::quat& rotation, float dist);

private:
    engine::Ref<Game3rdPlayer> _targetPlayer;
    glm::quat _camRot{1, 0, 0, 0};  // rotation of the player when the mode began
};

// DeadCam: dead players see their body fall.
class DeadCameraMode : public GameCameraManager::ICameraMode {
public:
    void EnterMode(const Camera& armsCamera, const Camera& worldCamera, const Parent& parent) override;
    void Update(const Camera& armsCamera, const Camera& worldCamera) override;

private:
    void UpdateBodyVisibility(const glm::vec3& cameraPosition);
    bool IsHeadAwayFromCamera(const glm::vec3& cameraPosition) const;

    engine::Ref<Game3rdPlayer> _diePlayer;
    double _enterTime = 0;  // game time of the death
};

// BombCam: a fixed camera at the planted bomb, or the map's start camera if there is none.
struct BombCameraMode : GameCameraManager::ICameraMode {
    void EnterMode(const Camera& armsCamera, const Camera& worldCamera, const Parent& parent) override;
    void Update(const Camera&, const Camera&) override {}
};

// WorldCamera: both cameras of the match are off, and the cameras of the map's scene are used.
struct WorldCameraMode : GameCameraManager::ICameraMode {
    void EnterMode(const Camera& armsCamera, const Camera& worldCamera, const Parent& parent) override;
    void Update(const Camera&, const Camera&) override {}
};
