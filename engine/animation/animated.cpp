/*
 * Steps the switched-on components each time onAnimate fires, walking the list for order 0 before
 * the one for order 1.
 */
#include "engine/animation/animated.h"

#include <algorithm>
#include <vector>

#include "engine/core/process_state.h"
#include "engine/scene/world.h"

namespace engine {

namespace {

// Steps may switch others on and off, or destroy them: who leaves during the walk leaves a gap.
struct Steps : Object {
    std::vector<Animated*> lists[2];

    void Run() {
        for (auto& list : lists) {
            // Goes by index and rereads the size, because a step can append to this list and move
            // its storage; the newcomer is still stepped in this run.
            for (std::size_t i = 0; i < list.size(); ++i) {
                if (!list[i]) continue;
                const Ref<Animated> current = list[i];
                try {
                    current->Step(World::now->clock.delta);
                } catch (...) {
                    ReportError(current.Get());
                }
            }
            std::erase(list, nullptr);
        }
    }
};

}  // namespace

void Animated::OnSwitchedOn() {
    auto& steps = ProcessState::Lasting<Steps>();
    World::now->onAnimate.Add(Handler<>(&steps, &Steps::Run));
    steps.lists[static_cast<std::size_t>(order_)].push_back(this);
}

void Animated::OnSwitchedOff() {
    auto& list = ProcessState::Lasting<Steps>().lists[static_cast<std::size_t>(order_)];
    // Erasing here would shift the entries under Run: if entry 1 removed entry 0 in its step, the
    // old entry 2 would be skipped.
    std::replace(list.begin(), list.end(), this, static_cast<Animated*>(nullptr));
}

}  // namespace engine
