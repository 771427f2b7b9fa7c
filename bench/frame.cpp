// A frame of 2,000 objects, 500 of which do something in each. The baseline calls as many virtual methods.
#include <benchmark/benchmark.h>

#include <memory>

#include "engine/scene/world.h"

using namespace engine;

namespace {

constexpr int kObjects = 2000, kBusy = 500;

class Counter : public Component {
public:
    int count = 0;
    void OnFrame() override { benchmark::DoNotOptimize(++count); }
};

void Frame(benchmark::State& state) {
    World world([](const std::string& line) { std::fprintf(stderr, "%s\n", line.c_str()); });
    for (int i = 0; i < kObjects; ++i) {
        const auto object = Create("object");
        if (i % (kObjects / kBusy) == 0) object->Add<Counter>();
    }
    double time = 0;
    for (auto _ : state) world.Frame(time += 0.001);
}
BENCHMARK(Frame)->Name("frame of 2000 objects")->Unit(benchmark::kMicrosecond);

void Calls(benchmark::State& state) {
    std::vector<std::unique_ptr<Component>> all;
    for (int i = 0; i < kBusy; ++i) all.push_back(std::make_unique<Counter>());
    for (auto _ : state)
        for (const auto& one : all) one->OnFrame();
}
BENCHMARK(Calls)->Name("frame of 2000 objects/baseline")->Unit(benchmark::kMicrosecond);

}  // namespace
