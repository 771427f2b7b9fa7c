// What lies behind and between everything: a sky, and the haze that distant things fade into. The world has
// one at most; without it cameras clear to their background and the air is clear.
#pragma once

#include "engine/core/colour.h"
#include "engine/scene/component.h"

namespace engine {

class Sky : public Component {
public:
    Colour top{0.33f, 0.60f, 0.66f, 1};
    float rise = 1.8f;  // a higher one turns to the colour of the top closer to the horizon
    Colour horizon{0.96f, 0.87f, 0.70f, 1};
    Colour haze{0.93f, 0.80f, 0.62f, 1};
    float hazeFrom = 20, hazeTo = 140;  // metres from the camera; more haze than `hazeMost` never
    float hazeMost = 0.75f;
    HAS_FIELDS(Sky)

private:
    void OnActivated() override;
    void OnDeactivated() override;
};

}  // namespace engine
