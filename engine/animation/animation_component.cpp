#include "engine/animation/animation_component.h"

#include <algorithm>
#include <vector>

#include "engine/core/process_state.h"
#include "engine/scene/world.h"

namespace engine {

namespace {

// The active animation components, in one list for each AnimationComponent::Phase. In each frame, all clips
// pose the bones first, and then solvers for inverse kinematics bend them.
struct ActiveComponents : Object {
    std::vector<AnimationComponent*> componentsByPhase[2];

    // Updates all components in each frame: first those that play clips, and then the solvers. While the loop
    // runs, components can be added to the list, and the entries of deactivated or destroyed ones become
    // null. So the loop uses indices, and null entries are removed when the loop has ended. An exception is
    // logged, and the other components go on.
    void Update() {
        for (auto& components : componentsByPhase) {
            for (std::size_t i = 0; i < components.size(); ++i) {
                if (!components[i]) continue;
                // Becomes null if the component destroys itself in Update().
                const Ref<AnimationComponent> component = components[i];
                try {
                    component->Update(World::current->clock.deltaTime);
                } catch (...) {
                    ReportError(component.Get());  // also accepts null
                }
            }
            std::erase(components, nullptr);
        }
    }
};

}  // namespace

void AnimationComponent::OnActivated() {
    auto& active = ProcessState::GetPersistent<ActiveComponents>();
    World::current->onAnimate.Add(Handler<>(&active, &ActiveComponents::Update));
    active.componentsByPhase[static_cast<std::size_t>(phase_)].push_back(this);
}

void AnimationComponent::OnDeactivated() {
    auto& components =
        ProcessState::GetPersistent<ActiveComponents>().componentsByPhase[static_cast<std::size_t>(phase_)];
    std::replace(components.begin(), components.end(), this, static_cast<AnimationComponent*>(nullptr));
}

}  // namespace engine
