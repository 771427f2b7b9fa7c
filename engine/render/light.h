// What makes surfaces bright. One sun casts the shadows; lamps reach as far as their range. A flash is a lamp
// that burns down from the moment it is switched on. On a layer that the camera doesn't show it burns in the
// hand of whoever looks.
#pragma once

#include "engine/core/colour.h"
#include "engine/scene/component.h"

namespace engine {

class Light : public Component {
public:
    enum class Kind : int { Sun, Lamp, Flash };
    enum class Shadows : int { None, Hard, Soft };

    Kind kind = Kind::Sun;  // a sun shines along its object's z
    Colour colour{1, 1, 1, 1};
    float strength = 1;
    float range = 10;
    Shadows shadows = Shadows::None;
    float shadowDistance = 45;   // how far from the camera its shadows are drawn
    float flashDuration = 0.1f;  // seconds, of a flash
    HAS_FIELDS(Light)

    float Strength() const;  // at this moment

private:
    void OnActivated() override;
    void OnDeactivated() override;

    double since_ = 0;
};

}  // namespace engine
