// Measures a frame of 2,000 objects, of which 500 have a component that does something in each frame. The
// baseline is 500 virtual calls.
#include <benchmark/benchmark.h>

#include <memory>

#include "engine/scene/world.h"

using namespace engine;

namespace {

constexpr int kObjects = 2000, kComponents = 500;

class CountingComponent : public Component {
public:
    int count = 0;
    void OnFrame() override { benchmark::DoNotOptimize(++count); }
};

// Measures a frame in which every fourth object has something to do.
void UpdateWorld(benchmark::State& state) {
    World world([](const std::string& line) { std::fprintf(stderr, "%s\n", line.c_str()); });
    for (int i = 0; i < kObjects; ++i) {
        const auto object = Create("object");
        if (i % (kObjects / kComponents) == 0) object->Add<CountingComponent>();
    }
    double time = 0;
    for (auto _ : state) {
        time += 0.001;
        world.RunFrame(time);
    }
}
BENCHMARK(UpdateWorld)->Name("frame of 2000 objects")->Unit(benchmark::kMicrosecond);

void CallVirtualMethods(benchmark::State& state) {
    std::vector<std::unique_ptr<Component>> components;
    for (int i = 0; i < kComponents; ++i) components.push_back(std::make_unique<CountingComponent>());
    for (auto _ : state)
        for (const auto& component : components) component->OnFrame();
}
BENCHMARK(CallVirtualMethods)->Name("frame of 2000 objects/baseline")->Unit(benchmark::kMicrosecond);

}  // namespace
