// A light source can be a sun, a point light or a flash. Only the sun casts shadows. A flash is a point light
// that starts to fade when it is switched on. If a flash is on a layer that the camera doesn't show, like
// that of the player's own gun, the flash lights the world from a point in front of the camera.
#pragma once

#include "engine/core/colour.h"
#include "engine/scene/component.h"

namespace engine {

class Light : public Component {
public:
    enum class Kind : int { Sun, Point, Flash };
    enum class Shadows : int { None, Hard, Soft };

    Kind kind = Kind::Sun;  // a sun shines along its object's z axis
    Colour colour{1, 1, 1, 1};
    float strength = 1;
    float range = 10;  // metres
    Shadows shadows = Shadows::None;
    float shadowDistance = 45;   // shadows are drawn within this many metres of the camera
    float flashDuration = 0.1f;  // seconds until a flash has faded
    HAS_FIELDS(Light)

    float CurrentStrength() const;  // less than `strength` while a flash fades

private:
    void OnActivated() override;
    void OnDeactivated() override;

    double activationTime_ = 0;  // game time
};

}  // namespace engine
