#include "engine/render/sky.h"

#include "engine/render/active_components.h"
#include "engine/scene/class_info.h"

namespace engine {

FIELDS(Sky, void, top, gradientSteepness, horizon, haze, hazeStart, hazeEnd, maxHaze)
REGISTER_COMPONENT(Sky)

void Sky::OnActivated() { ActiveComponents<Sky>::Add(this); }
void Sky::OnDeactivated() { ActiveComponents<Sky>::Remove(this); }

}  // namespace engine
