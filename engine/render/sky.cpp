#include "engine/render/sky.h"

#include "engine/render/roll.h"
#include "engine/scene/class_info.h"

namespace engine {

FIELDS(Sky, void, top, rise, horizon, haze, hazeFrom, hazeTo, hazeMost)
REGISTER_COMPONENT(Sky)

void Sky::OnSwitchedOn() { Roll<Sky>::Enter(this); }
void Sky::OnSwitchedOff() { Roll<Sky>::Leave(this); }

}  // namespace engine
