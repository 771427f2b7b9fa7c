// Measures the time from a movement of the mouse to the end of the frame that shows it. For comparison, there
// is a frame without input, which takes a sixtieth of a second.
#include <SDL.h>
#include <benchmark/benchmark.h>

#include "engine/application/application.h"
#include "engine/application/program.h"
#include "engine/core/process_state.h"
#include "engine/input/controls.h"
#include "engine/ui/sprite.h"

using namespace engine;

namespace {

// Grows wider when the mouse moves.
struct MouseFollower : Component {
    void OnFrame() override { Owner().Get<Widget>()->size.x += Controls::Instance().Axis("Mouse X"); }
};

void PushMouseMotion() {
    SDL_Event event{};
    event.type = SDL_MOUSEMOTION;
    event.motion.xrel = 1;
    SDL_PushEvent(&event);
}

// Runs frames until the widget that follows the mouse has grown. Without a movement, one frame is measured.
template <bool movesMouse>
void InputLatency(benchmark::State& state) {
    {
        Program program({.size = {1280, 720}, .kind = Window::Headless});
        Application::Instance().frameRate = 60;
        const auto object = Create("follower");
        const auto sprite = object->Add<Sprite>();
        object->Add<MouseFollower>();
        program.Frame();
        for (auto _ : state) {
            const float oldWidth = sprite->size.x;
            if (movesMouse) PushMouseMotion();
            do program.Frame();
            while (movesMouse && sprite->size.x == oldWidth);
        }
    }
    ProcessState::ResetAll();
}
BENCHMARK(InputLatency<true>)->Name("mouse to screen")->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(InputLatency<false>)->Name("frame without input")->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
