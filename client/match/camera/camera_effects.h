// Components for the cameras of scenes: a slow drift, and a free look with the mouse. No scene uses them at
// present. GameCameraManager shakes the camera of a match.
#pragma once

#include <glm/vec2.hpp>
#include <glm/vec3.hpp>

#include "engine/scene/component.h"

// A random value between -1 and 1 that changes smoothly with time.
class Noise {
public:
    explicit Noise(float speed = 0);
    float Update();  // returns the value of the present frame

private:
    glm::vec2 seed;  // the point at which the two-dimensional noise function is read
    float speed;     // how far that point moves in a second
};

// Lets the camera drift around its position: slowly by the big radius, and faster by the small one.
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

// Rotates the camera with the mouse while the right button is pressed. U moves it high above the map.
class LookCamera : public engine::Component {
public:
    float mouseSensitivityX = 5, mouseSensitivityY = 5;
    HAS_FIELDS(LookCamera)

private:
    void OnStart() override;
    void OnFrame() override;

    float rotY = 0;  // pitch in degrees, up is positive
};
