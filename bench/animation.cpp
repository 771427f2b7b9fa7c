// What a frame costs with 1,000 animators that stand idle and unseen, as pools keep them, and with 16 figures
// that run and shoot. As many virtual calls over a plain list are the baseline.
#include <benchmark/benchmark.h>

#include "engine/animation/animator.h"
#include "engine/scene/world.h"
#include "tools/json_node.h"
#include "tools/sources.h"

using namespace engine;

namespace {

constexpr int kIdle = 1000, kFigures = 16;

struct Counter : Component {
    int calls = 0;
    void OnFrame() override { ++calls; }
};

void PlainCalls(benchmark::State& state) {
    World world([](const std::string&) {});
    std::vector<Ref<Component>> list;
    for (int i = 0; i < kIdle; ++i) list.push_back(Create("object")->Add<Counter>().Get());
    for (auto _ : state)
        for (const auto& component : list) component->OnFrame();
}
BENCHMARK(PlainCalls)->Name("1000 idle animators/baseline")->Unit(benchmark::kMicrosecond);

struct Crowd {
    World world{[](const std::string&) {}};
    std::shared_ptr<StateMachine> machine =
        StateMachine::Read(tools::ReadFile("content/animation/gv_man_basecontroller.json"));
    std::vector<Ref<Animator>> animators;
    double time = 0;

    Crowd(int count, bool posed) {
        const auto figure = tools::ReadSourceLayout("content", "parts/figure_bones");
        for (int i = 0; i < count; ++i) {
            const auto object = posed ? Copy(figure.get()) : Create("idle");
            animators.push_back(object->Add<Animator>());
            animators.back()->SetController(machine);
        }
        world.Frame(time);
    }
    void Step() {
        for (const auto& animator : animators) animator->Step(1 / 60.0);
    }
};

void IdleAnimators(benchmark::State& state) {
    Crowd crowd(kIdle, false);
    for (auto _ : state) crowd.Step();
}
BENCHMARK(IdleAnimators)->Name("1000 idle animators")->Unit(benchmark::kMicrosecond);

void RunningFigures(benchmark::State& state) {
    Crowd crowd(kFigures, true);
    for (const auto& animator : crowd.animators) animator->SetFloat("Move_Z", 1);
    for (auto _ : state) crowd.Step();
}
BENCHMARK(RunningFigures)->Name("16 running figures")->Unit(benchmark::kMicrosecond);

}  // namespace
