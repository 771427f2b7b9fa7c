#include "engine/render/light.h"

#include <algorithm>

#include "engine/render/roll.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

namespace engine {

FIELDS(Light, void, kind, colour, strength, range, shadows, reach, burns)
REGISTER_COMPONENT(Light)

void Light::OnSwitchedOn() {
    since_ = World::now->clock.game;
    Roll<Light>::Enter(this);
}
void Light::OnSwitchedOff() { Roll<Light>::Leave(this); }

float Light::Strength() const {
    if (kind != Kind::Flash) return strength;
    return strength *
           std::max(0.0f, 1 - static_cast<float>(World::now->clock.game - since_) / std::max(burns, 1e-3f));
}

}  // namespace engine
