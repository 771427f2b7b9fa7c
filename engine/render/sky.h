// The sky behind the world, and the haze that distant objects fade into. A world has at most one sky. Without
// a sky, cameras show their background colour, and the air is clear.
#pragma once

#include "engine/core/colour.h"
#include "engine/scene/component.h"

namespace engine {

class Sky : public Component {
public:
    Colour top{0.33f, 0.60f, 0.66f, 1};
    float gradientSteepness = 1.8f;  // how fast the colour changes from the horizon to the top
    Colour horizon{0.96f, 0.87f, 0.70f, 1};
    Colour haze{0.93f, 0.80f, 0.62f, 1};
    float hazeStart = 20, hazeEnd = 140;  // metres from the camera at which haze begins, and is thickest
    float maxHaze = 0.75f;                // how much of an object the thickest haze hides, from 0 to 1
    HAS_FIELDS(Sky)

private:
    void OnActivated() override;
    void OnDeactivated() override;
};

}  // namespace engine
