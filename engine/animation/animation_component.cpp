#include "engine/animation/animation_component.h"

#include <algorithm>
#include <vector>

#include "engine/core/global_objects.h"
#include "engine/scene/world.h"

namespace engine {

namespace {

// Lets a component animate its object. If that throws an exception, it is logged.
void UpdateAndLogErrors(AnimationComponent& component) {
    const Ref<AnimationComponent> self = &component;  // becomes null if the component destroys itself
    try {
        component.Update(World::current->clock.deltaTime);
    } catch (...) {
        ReportError(self.Get());  // also accepts null
    }
}

// The active animation components, in one list for each AnimationComponent::Phase. In each frame, all clips
// pose the bones first, and then solvers for inverse kinematics bend them.
struct ActiveComponents : Object {
    std::vector<AnimationComponent*> componentsByPhase[2];

    // Updates all components in each frame: first those that play clips, and then the solvers.
    void Update() {
        for (auto& components : componentsByPhase) {
            // An update can add components to the list, and set the entries of deactivated ones to null.
            for (std::size_t i = 0; i < components.size(); ++i)
                if (components[i]) UpdateAndLogErrors(*components[i]);
            std::erase(components, nullptr);
        }
    }
};

}  // namespace

void AnimationComponent::OnActivated() {
    auto& active = GlobalObjects::GetPersistent<ActiveComponents>();
    World::current->onAnimate.Add(Handler<>(&active, &ActiveComponents::Update));
    active.componentsByPhase[static_cast<std::size_t>(phase_)].push_back(this);
}

void AnimationComponent::OnDeactivated() {
    auto& components =
        GlobalObjects::GetPersistent<ActiveComponents>().componentsByPhase[static_cast<std::size_t>(phase_)];
    std::replace(components.begin(), components.end(), this, static_cast<AnimationComponent*>(nullptr));
}

}  // namespace engine
