// The running program: its window, world, widgets and sound, and the loop that keeps them going.
//
//     Program program({.title = "Depot"});
//     program.world.SetNextScene(firstScene);
//     program.Run();
//
// All input comes as SDL events. So a test can play, too: it pushes such events between two frames.
#pragma once

#include <chrono>
#include <functional>

#include "engine/audio/audio_output.h"
#include "engine/render/window.h"
#include "engine/scene/world.h"
#include "engine/ui/ui.h"

namespace engine {

class Camera;
class EventHandler;

class Program {
public:
    struct Options {
        std::string title = "";
        glm::ivec2 size{1280, 720};
        Window::Kind kind = Window::Shown;
        std::function<void(const std::string& line)> log = nullptr;  // null: log to standard error
    };

    explicit Program(Options options);
    ~Program();

    Window window;
    AudioOutput sound;  // without a visible window, sound isn't played, only kept for recordings
    World world;
    Ui ui;

    // Waits until the next frame is due, and runs it. Returns false once the program has to end.
    bool RunFrame();
    void Run() {
        while (RunFrame())
            ;
    }

    // The last frame, as it is on the screen.
    std::shared_ptr<Texture> Screenshot() { return window.Screenshot(); }

private:
    struct DrawnWidgets;
    bool IsPaused() const;
    void RunPausedFrame(double secondsSinceStart);
    void ApplySettings();
    void UpdateScreenSize();
    void Draw();
    void DrawUiIfChanged(const std::vector<Camera*>& cameras);
    void WarmUpShadersIfIdle();
    std::vector<UiBatch> CollectWidgetBatches(const std::vector<Camera*>& cameras) const;
    void DrawWorld(const std::vector<Camera*>& cameras);
    std::chrono::steady_clock::duration FrameDuration() const;
    void WaitForNextFrame();

    std::unique_ptr<EventHandler> eventHandler_;
    std::unique_ptr<DrawnWidgets> drawnWidgets_;  // what the screen shows; null if it shows a world, too
    int unchangedFrames_ = 0;                     // frames since drawnWidgets_ has changed
    std::chrono::steady_clock::time_point startTime_, nextFrameStart_;
};

}  // namespace engine
