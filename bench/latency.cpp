// Measures the time from a movement of the mouse to the end of the frame that shows it. The baseline is a
// frame without input, which takes a sixtieth of a second.
#include <SDL.h>
#include <benchmark/benchmark.h>

#include "engine/application/application.h"
#include "engine/application/program.h"
#include "engine/core/global_objects.h"
#include "engine/input/controls.h"
#include "engine/ui/sprite.h"

using namespace engine;

namespace {

// Makes its widget wider when the mouse moves to the right, so that the widget shows when input has arrived.
struct ResizeOnMouseMove : Component {
    void OnFrame() override { Owner().Get<Widget>()->size.x += Controls::Instance().Axis("Mouse X"); }
};

void PushMouseMotion() {
    SDL_Event event{};
    event.type = SDL_MOUSEMOTION;
    event.motion.xrel = 1;
    SDL_PushEvent(&event);
}

// Runs frames until a sprite has reacted to a new mouse movement, which is then on the screen.
void MoveMouseAndRunFrames(Program& program, const Sprite& sprite) {
    const float oldWidth = sprite.size.x;
    PushMouseMotion();
    do program.RunFrame();
    while (sprite.size.x == oldWidth);
}

// Opens a window with a sprite that reacts to the mouse, and measures how long a function takes there.
template <class Function>
void MeasureInWindow(benchmark::State& state, Function&& function) {
    {  // the program ends before the state of the process is reset
        Program program({.size = {1280, 720}, .kind = Window::Headless});
        Application::Instance().frameRate = 60;
        const auto object = Create("sprite");
        const auto sprite = object->Add<Sprite>();
        object->Add<ResizeOnMouseMove>();
        program.RunFrame();
        for (auto _ : state) function(program, *sprite);
    }
    GlobalObjects::ResetAll();  // the next measurement begins like a new process
}

// Measures the time from a mouse movement to the end of the first frame that shows the movement.
void MeasureMouseLatency(benchmark::State& state) { MeasureInWindow(state, MoveMouseAndRunFrames); }
BENCHMARK(MeasureMouseLatency)->Name("mouse to screen")->Unit(benchmark::kMillisecond)->UseRealTime();

// Measures a frame without input, as the baseline for the latency.
void MeasureFrame(benchmark::State& state) {
    MeasureInWindow(state, [](Program& program, const Sprite&) { program.RunFrame(); });
}
BENCHMARK(MeasureFrame)->Name("frame without input")->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
