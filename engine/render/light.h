// What makes surfaces bright. One sun casts the shadows; lamps reach as far as their range.
#pragma once

#include "engine/core/colour.h"
#include "engine/scene/component.h"

namespace engine {

class Light : public Component {
public:
    enum class Kind : int { Sun, Lamp };
    enum class Shadows : int { None, Hard, Soft };

    Kind kind = Kind::Sun;  // a sun shines along its object's z
    Colour colour{1, 1, 1, 1};
    float strength = 1;
    float range = 10;
    Shadows shadows = Shadows::None;
    float reach = 45;  // how far from the camera its shadows are drawn
    HAS_FIELDS(Light)

private:
    void OnSwitchedOn() override;
    void OnSwitchedOff() override;
};

}  // namespace engine
