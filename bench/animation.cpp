// Measures a frame's animations: of 1,000 idle animators that nobody sees, as object pools keep them, and of
// 16 characters that run. The baseline is 1,000 virtual calls.
#include <benchmark/benchmark.h>

#include "engine/animation/animator.h"
#include "engine/scene/world.h"
#include "tools/json_node.h"
#include "tools/sources.h"

using namespace engine;

namespace {

constexpr int kIdleAnimators = 1000, kCharacters = 16;

struct CountingComponent : Component {
    int calls = 0;
    void OnFrame() override { ++calls; }
};

void CallVirtualMethods(benchmark::State& state) {
    World world([](const std::string&) {});
    std::vector<Ref<Component>> components;
    for (int i = 0; i < kIdleAnimators; ++i)
        components.push_back(Create("object")->Add<CountingComponent>().Get());
    for (auto _ : state)
        for (const auto& component : components) component->OnFrame();
}
BENCHMARK(CallVirtualMethods)->Name("1000 idle animators/baseline")->Unit(benchmark::kMicrosecond);

// Animators that share a state machine, with or without a character's bones.
struct AnimatedObjects {
    World world{[](const std::string&) {}};
    std::vector<Ref<Animator>> animators;

    // Creates `count` animators. With `hasBones`, they belong to copies of a character. Otherwise they belong
    // to empty objects, in which the animators have nothing to move.
    AnimatedObjects(int count, bool hasBones) {
        const auto controller =
            StateMachine::Read(tools::ReadFile("content/animation/gv_man_basecontroller.json"));
        const auto character = tools::ReadSourceLayout("content", "parts/figure_bones");
        for (int i = 0; i < count; ++i) {
            const auto object = hasBones ? Copy(character.get()) : Create("idle");
            animators.push_back(object->Add<Animator>());
            animators.back()->SetController(controller);
        }
        world.RunFrame(0);
    }
    void Step() {
        constexpr double kFrameSeconds = 1 / 60.0;
        for (const auto& animator : animators) animator->Update(kFrameSeconds);
    }
};

void UpdateIdleAnimators(benchmark::State& state) {
    constexpr bool kHasBones = false;
    AnimatedObjects objects(kIdleAnimators, kHasBones);
    for (auto _ : state) objects.Step();
}
BENCHMARK(UpdateIdleAnimators)->Name("1000 idle animators")->Unit(benchmark::kMicrosecond);

void UpdateRunningCharacters(benchmark::State& state) {
    constexpr bool kHasBones = true;
    AnimatedObjects characters(kCharacters, kHasBones);
    for (const auto& animator : characters.animators) animator->SetFloat("Move_Z", 1);
    for (auto _ : state) characters.Step();
}
BENCHMARK(UpdateRunningCharacters)->Name("16 running characters")->Unit(benchmark::kMicrosecond);

}  // namespace
