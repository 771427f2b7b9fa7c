#include "engine/render/light.h"

#include <algorithm>

#include "engine/render/active_components.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

namespace engine {

FIELDS(Light, void, kind, colour, strength, range, shadows, shadowDistance, flashDuration)
REGISTER_COMPONENT(Light)

void Light::OnActivated() {
    activationTime_ = World::current->clock.gameTime;
    ActiveComponents<Light>::Add(this);
}
void Light::OnDeactivated() { ActiveComponents<Light>::Remove(this); }

// Returns the current strength: a flash gets weaker from the moment in which it is switched on.
float Light::CurrentStrength() const {
    if (kind != Kind::Flash) return strength;
    const auto age = static_cast<float>(World::current->clock.gameTime - activationTime_);
    return strength * std::max(0.0f, 1 - age / std::max(flashDuration, 1e-3f));
}

}  // namespace engine
