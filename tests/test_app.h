// A world for tests: no window, no sound, no network. The test turns its clock and touches its screen.
#pragma once

#include <gtest/gtest.h>

#include "engine/assets/template.h"
#include "engine/core/process_state.h"
#include "engine/input/controls.h"
#include "engine/render/screen.h"
#include "engine/scene/world.h"
#include "engine/ui/touch_area.h"
#include "engine/ui/ui.h"
#include "engine/ui/widget.h"

namespace engine {

class TestApp {
public:
    std::vector<std::string> log;
    World world{[this](const std::string& line) { log.push_back(line); }};
    Ui ui;

    TestApp() {
        world.onInput.Add({&Controls::Instance(), &Controls::BeginFrame});
        RunFrames(1);
    }
    ~TestApp() {
        for (const auto& line : log) ADD_FAILURE() << "in the log: " << line;
        ProcessState::ResetAll();
    }
    std::string TakeLog() {
        std::string all;
        for (const auto& line : std::exchange(log, {})) {
            if (IsError(line)) ADD_FAILURE() << "in the log: " << line;
            all += line + "\n";
        }
        return all;
    }
    // For tests that make a callback throw: all others may drop lines about missing pictures, but not that.
    std::string TakeErrors() {
        std::string all;
        std::erase_if(log, [&](const std::string& line) {
            if (IsError(line)) all += line + "\n";
            return IsError(line);
        });
        return all;
    }

    void RunFrames(int count, double seconds = 0.02) {
        while (count-- > 0) world.RunFrame(time_ += seconds);
    }
    void Advance(double seconds) { RunFrames(static_cast<int>(seconds / 0.02 + 0.5)); }

    // The layout as it would stand in a file, copied into the scene.
    Ref<SceneObject> AddLayout(const std::string& layout) {
        const auto read = Template::Read("test", [&](const std::string& name) {
            return name == "test" ? std::optional(layout) : std::nullopt;
        });
        const auto shown = Copy(read->root.get());
        RunFrames(1);
        return shown;
    }

    // ---- fingers ----

    static glm::vec2 CentreInPixels(const SceneObject& object) {
        Ui::current->Draw();  // all is where it belongs
        const auto widget = object.Get<Widget>();
        const glm::vec2 middle = widget                      ? widget->UpdateSize(),
                        widget->Area().PointAt({0.5f, 0.5f}) : glm::vec2(0);
        return Screen::Instance().ToPixels(glm::vec2(object.Global().FromLocal({middle, 0})));
    }
    void SendTouch(int id, engine::Touch::Phase phase, const glm::vec2& pixels) {
        ui.HandleTouch({id, phase, pixels, 0});
        Controls::Instance().QueueTouch({id, phase, pixels, 0});
    }
    void SendKey(int code, bool down) {
        Controls::Instance().QueueKey(code, down);
    }  // shows in the next frame
    void Press(const Ref<Component>& what, int id = 0) {
        SendTouch(id, engine::Touch::Phase::Down, CentreInPixels(what->Owner()));
    }
    void Move(const glm::vec2& pixels, int id = 0) { SendTouch(id, engine::Touch::Phase::Moved, pixels); }
    void Release(const glm::vec2& pixels, int id = 0) { SendTouch(id, engine::Touch::Phase::Up, pixels); }
    void Tap(const Ref<Component>& what) {
        Press(what);
        Release(CentreInPixels(what->Owner()));
    }

private:
    static bool IsError(const std::string& line) { return line.find("threw: ") != line.npos; }

    double time_ = 0;
};

}  // namespace engine
