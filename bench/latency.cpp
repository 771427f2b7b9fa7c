// From the hand to the picture: a mouse moves, and the frame comes that shows it. Beside it a frame of a
// sixtieth of a second.
#include <SDL.h>
#include <benchmark/benchmark.h>

#include "engine/application/application.h"
#include "engine/application/program.h"
#include "engine/core/process_state.h"
#include "engine/input/controls.h"
#include "engine/ui/sprite.h"

using namespace engine;

namespace {

struct Follower : Component {
    void OnFrame() override { Owner().Get<Widget>()->size.x += Controls::Instance().Axis("Mouse X"); }
};

template <bool Moves>
void Latency(benchmark::State& state) {
    {
        Program program({.size = {1280, 720}, .kind = Window::Headless});
        Application::Instance().frameRate = 60;
        const auto object = Create("follower");
        object->Add<Sprite>();
        object->Add<Follower>();
        program.Frame();
        for (auto _ : state) {
            const float before = object->Get<Widget>()->size.x;
            SDL_Event event{};
            event.type = SDL_MOUSEMOTION;
            event.motion.xrel = 1;
            if (Moves) SDL_PushEvent(&event);
            do program.Frame();
            while (Moves && object->Get<Widget>()->size.x == before);
        }
    }
    ProcessState::ResetAll();
}
BENCHMARK(Latency<true>)->Name("from hand to picture")->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(Latency<false>)
    ->Name("a frame without a hand")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

}  // namespace
