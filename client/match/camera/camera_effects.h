// Waits for scenes that name them; what shakes in a match is `game_camera_manager.h`.
//
// What scenes can put on a camera of their own: a slow drift, and a free look.
#pragma once

#include <glm/vec2.hpp>
#include <glm/vec3.hpp>

#include "engine/scene/component.h"

// Goes to and fro between -1 and 1, never the same way twice.
class Noise {
public:
    explicit Noise(float speed = 0);
    float Update();  // the value of this frame

private:
    glm::vec2 seed;
    float speed;
};

class CameraShake : public engine::Component {
public:
    float bigRadius = 3, bigSpeed = 0.5f, smallRadius = 0.5f, smallSpeed = 2;
    HAS_FIELDS(CameraShake)

private:
    void OnStart() override;
    void OnFrame() override;

    glm::vec3 initPos{0};
    Noise noiseBigX, noiseBigY, noiseSmallX, noiseSmallY;
};

// Turns with the mouse while its right button is down; U lifts it high above the map.
class LookCamera : public engine::Component {
public:
    float mouseSensitivityX = 5, mouseSensitivityY = 5;
    HAS_FIELDS(LookCamera)

private:
    void OnStart() override;
    void OnFrame() override;

    float rotY = 0;
};
