#include "engine/render/sky.h"

#include "engine/render/active_list.h"
#include "engine/scene/class_info.h"

namespace engine {

FIELDS(Sky, void, top, gradientSteepness, horizon, haze, hazeStart, hazeEnd, maxHaze)
REGISTER_COMPONENT(Sky)

void Sky::OnActivated() { ActiveList<Sky>::Add(this); }
void Sky::OnDeactivated() { ActiveList<Sky>::Remove(this); }

}  // namespace engine
