#include "engine/animation/animation_component.h"

#include <algorithm>
#include <vector>

#include "engine/core/process_state.h"
#include "engine/scene/world.h"

namespace engine {

namespace {

// Steps may switch others on and off, or destroy them: who leaves during the walk leaves a gap.
struct Steps : Object {
    std::vector<AnimationComponent*> lists[2];

    void Run() {
        for (auto& list : lists) {
            for (std::size_t i = 0; i < list.size(); ++i) {
                if (!list[i]) continue;
                const Ref<AnimationComponent> current = list[i];
                try {
                    current->Step(World::current->clock.delta);
                } catch (...) {
                    ReportError(current.Get());
                }
            }
            std::erase(list, nullptr);
        }
    }
};

}  // namespace

void AnimationComponent::OnActivated() {
    auto& steps = ProcessState::Persistent<Steps>();
    World::current->onAnimate.Add(Handler<>(&steps, &Steps::Run));
    steps.lists[static_cast<std::size_t>(order_)].push_back(this);
}

void AnimationComponent::OnDeactivated() {
    auto& list = ProcessState::Persistent<Steps>().lists[static_cast<std::size_t>(order_)];
    std::replace(list.begin(), list.end(), this, static_cast<AnimationComponent*>(nullptr));
}

}  // namespace engine
