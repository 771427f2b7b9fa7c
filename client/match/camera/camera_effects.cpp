/*
 * Moves a camera from frame to frame, either by smooth random drift or by mouse. The drift adds a
 * wide and a narrow noise on each axis to the position saved at the start. The mouse look keeps
 * its own pitch but reads the yaw back from the object.
 */
#include "client/match/camera/camera_effects.h"

#include <algorithm>
#include <cmath>
#include <glm/gtc/noise.hpp>

#include "engine/core/random.h"
#include "engine/input/controls.h"
#include "engine/physics/rigid_body.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;

FIELDS(CameraShake, void, bigRadius, bigSpeed, smallRadius, smallSpeed)
FIELDS(LookCamera, void, mouseSensitivityX, mouseSensitivityY)
REGISTER_COMPONENT(CameraShake)
REGISTER_COMPONENT(LookCamera)

Noise::Noise(float speed)
    : seed(Random::Instance().NextFraction(), Random::Instance().NextFraction()), speed(speed) {}

float Noise::Update() {
    // Both coordinates advance equally, so the point moves diagonally; the random start keeps the
    // noises from running in step.
    seed += speed * static_cast<float>(World::current->clock.deltaTime);
    return std::clamp(glm::perlin(seed), -1.0f, 1.0f);
}

void CameraShake::OnStart() {
    initPos = Owner().WorldPose().position;
    // Default noises have speed 0 and would stand still. Speeds are copied here, so later changes
    // to them have no effect.
    noiseBigX = Noise(bigSpeed);
    noiseBigY = Noise(bigSpeed);
    noiseSmallX = Noise(smallSpeed);
    noiseSmallY = Noise(smallSpeed);
}

void CameraShake::OnFrame() {
    const float x = noiseBigX.Update() * bigRadius + noiseSmallX.Update() * smallRadius;
    const float y = noiseBigY.Update() * bigRadius + noiseSmallY.Update() * smallRadius;
    // Offsets start from initPos, so they never add up: with the default radii, at most 3 + 0.5 =
    // 3.5 per axis.
    Owner().SetPosition(initPos + glm::vec3(x, y, 0));
}

void LookCamera::OnStart() {
    if (const auto body = Owner().Get<RigidBody>()) body->isRotationLocked = true;
}

// Turns the camera while the right mouse button is held. The key U lifts it high above the map, for an
// overview.
void LookCamera::OnFrame() {
    constexpr float kMaxPitch = 89.5f;  // degrees; at 90 the yaw would have no meaning
    constexpr glm::vec3 kPositionAboveMap{0, 3500, 0};
    const auto& controls = Controls::Instance();
    if (controls.IsHeld(keys::Mouse1)) {
        const float yaw =
            ToEuler(Owner().LocalPose().rotation).y + controls.Axis("Mouse X") * mouseSensitivityX;
        // rotY starts at 0, so the first turn replaces any pitch the camera had.
        rotY = std::clamp(rotY + controls.Axis("Mouse Y") * mouseSensitivityY, -kMaxPitch, kMaxPitch);
        Owner().SetLocalRotation(FromEuler({-rotY, yaw, 0}));
    }
    if (controls.IsHeld('u')) Owner().SetLocalPosition(kPositionAboveMap);
}
