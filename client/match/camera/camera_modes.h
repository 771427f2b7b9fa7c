// Where the cameras of a match stand and look, for each of their states.
#pragma once

#include "client/match/camera/game_camera_manager.h"

class Game3rdPlayer;

struct GameCameraMode : GameCameraManager::ICameraMode {  // through the player's own eyes
    void EnterMode(const Camera& pvCamera, const Camera& camera, const Parent& parent) override;
    void Update(const Camera& pvCamera, const Camera& gameCamera) override;
};

struct PvObserverCameraMode : GameCameraManager::ICameraMode {  // through another's
    void EnterMode(const Camera& pvCamera, const Camera& camera, const Parent& parent) override;
    void Update(const Camera& pvCamera, const Camera& gameCamera) override;
};

class GvObserverCameraMode : public GameCameraManager::ICameraMode {  // from behind another
public:
    static constexpr float CAM_RANGE = 5;

    void EnterMode(const Camera& pvCamera, const Camera& camera, const Parent& parent) override;
    void Update(const Camera& pvCamera, const Camera& gameCamera) override;

    // Behind the eyes at `playerPos`, closer where a wall stands in the way.
    static glm::vec3 GetObserverCameraPos(const glm::vec3& playerPos, const glm::quat& rot, float dist);

private:
    engine::Ref<Game3rdPlayer> _targetPlayer;
    glm::quat _camRot{1, 0, 0, 0};
};

class DeadCameraMode : public GameCameraManager::ICameraMode {  // the dead look at their body
public:
    void EnterMode(const Camera& pvCamera, const Camera& camera, const Parent& parent) override;
    void Update(const Camera& pvCamera, const Camera& gameCamera) override;

private:
    engine::Ref<Game3rdPlayer> _diePlayer;
    double _enterTime = 0;
};

struct BombCameraMode : GameCameraManager::ICameraMode {  // at the site where the bomb lies, or over the map
    void EnterMode(const Camera& pvCamera, const Camera& camera, const Parent& parent) override;
    void Update(const Camera&, const Camera&) override {}
};

struct WorldCameraMode : GameCameraManager::ICameraMode {  // the map's own cameras show the scene
    void EnterMode(const Camera& pvCamera, const Camera& camera, const Parent& parent) override;
    void Update(const Camera&, const Camera&) override {}
};
