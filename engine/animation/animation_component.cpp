#include "engine/animation/animation_component.h"

#include <algorithm>
#include <vector>

#include "engine/core/process_state.h"
#include "engine/scene/world.h"

namespace engine {

namespace {

// The active animation components, in one list for each phase. A step can deactivate or destroy other
// components. Their entries become null, so that the loop over the list can go on.
struct ActiveComponents : Object {
    std::vector<AnimationComponent*> phases[2];

    // Called in each frame. An exception is logged with its component, and the other components go on.
    void Step() {
        for (auto& components : phases) {
            for (std::size_t i = 0; i < components.size(); ++i) {
                if (!components[i]) continue;
                const Ref<AnimationComponent> component = components[i];
                try {
                    component->Step(World::current->clock.deltaTime);
                } catch (...) {
                    ReportError(component.Get());
                }
            }
            std::erase(components, nullptr);
        }
    }
};

}  // namespace

void AnimationComponent::OnActivated() {
    auto& active = ProcessState::Persistent<ActiveComponents>();
    World::current->onAnimate.Add(Handler<>(&active, &ActiveComponents::Step));
    active.phases[static_cast<std::size_t>(phase_)].push_back(this);
}

void AnimationComponent::OnDeactivated() {
    auto& components = ProcessState::Persistent<ActiveComponents>().phases[static_cast<std::size_t>(phase_)];
    std::replace(components.begin(), components.end(), this, static_cast<AnimationComponent*>(nullptr));
}

}  // namespace engine
