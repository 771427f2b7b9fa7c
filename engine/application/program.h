// The running program: a window, the world in it, what is heard of it, its widgets, and the player's hands.
//
//     Program program({.title = "Depot"});
//     program.world.SetNextScene(firstScene);
//     program.Run();
//
// Everything the player does comes as an SDL event. A script can play by pushing such events between frames.
#pragma once

#include <chrono>
#include <functional>

#include "engine/audio/audio_output.h"
#include "engine/render/window.h"
#include "engine/scene/world.h"
#include "engine/ui/ui.h"

namespace engine {

class Program {
public:
    struct Options {
        std::string title = "";
        glm::ivec2 size{1280, 720};
        Window::Kind kind = Window::Shown;
        std::function<void(const std::string& line)> log = nullptr;  // none: to the error output
    };

    explicit Program(Options options);
    ~Program();

    Window window;
    AudioOutput sound;  // of a hidden window: whoever wants to hear it records it
    World world;
    Ui ui;

    // One frame, then it waits until the next is due. Answers false once the program is to end.
    bool Frame();
    void Run() {
        while (Frame())
            ;
    }

    // The last frame, as on the screen.
    std::shared_ptr<Texture> Screenshot() { return window.Screenshot(); }

private:
    class EventHandler;  // turns events into touches and keys
    struct Flat;
    void Follow();
    void Draw();
    void Wait();

    std::unique_ptr<EventHandler> hands_;
    std::unique_ptr<Flat> shown_;  // on the screen now; none if there is more than widgets
    int lost_ = 0;                 // so many pictures of it may still be, see kLost
    int rested_ = 0;               // frames since it last changed
    std::chrono::steady_clock::time_point start_, due_;
};

}  // namespace engine
