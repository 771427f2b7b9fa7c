// A world for tests: no window, no sound, no network. The test runs its frames, and touches its screen.
//
//     TestApp app;
//     const auto page = app.AddLayout(R"({"name": "page", "Widget": {}, "Button": {"onClick": "Buy"}})");
//     app.Tap(page->Get<Button>());
//     app.Advance(0.5);   // seconds
//
// A test fails if a line remains in the log at its end. TakeLog() removes lines that the test expects.
#pragma once

#include <gtest/gtest.h>

#include "engine/assets/template.h"
#include "engine/core/global_objects.h"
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
        world.onFrameStart.Add({&Controls::Instance(), &Controls::ApplyQueuedInput});
        RunFrames(1);
    }
    ~TestApp() {
        for (const auto& line : log) ADD_FAILURE() << "in the log: " << line;
        GlobalObjects::ResetAll();
    }

    // Empties the log and returns its lines. The test fails if a callback has thrown an exception.
    std::string TakeLog() {
        std::string lines;
        for (const auto& line : std::exchange(log, {})) {
            if (IsException(line)) ADD_FAILURE() << "in the log: " << line;
            lines += line + "\n";
        }
        return lines;
    }
    // Removes only the lines about exceptions and returns them, for tests whose callbacks throw.
    std::string TakeErrors() {
        std::string errors;
        std::erase_if(log, [&](const std::string& line) {
            if (IsException(line)) errors += line + "\n";
            return IsException(line);
        });
        return errors;
    }

    void RunFrames(int count, double frameTime = kFrameTime) {
        for (int i = 0; i < count; ++i) {
            time_ += frameTime;
            world.RunFrame(time_);
        }
    }
    void Advance(double seconds) { RunFrames(static_cast<int>(seconds / kFrameTime + 0.5)); }

    // Adds a layout to the scene. `layout` is JSON, as in a file of content/layouts.
    Ref<SceneObject> AddLayout(const std::string& layout) {
        const auto layoutTemplate = Template::Read("test", [&](const std::string& name) {
            return name == "test" ? std::optional(layout) : std::nullopt;
        });
        const auto object = Copy(layoutTemplate->root.get());
        RunFrames(1);
        return object;
    }

    // ---- fingers and keys ----

    // Returns where the centre of the object's widget is on the screen.
    static glm::vec2 CentreInPixels(const SceneObject& object) {
        Ui::current->BuildBatches();  // moves all widgets to their anchors
        const auto widget = object.Get<Widget>();
        glm::vec2 centre(0);
        if (widget) {
            widget->MeasureSize();
            centre = widget->Area().PointAt({0.5f, 0.5f});
        }
        return Screen::Instance().ToPixels(glm::vec2(object.WorldPose().FromLocal({centre, 0})));
    }
    void SendTouch(int fingerId, engine::TouchEvent::Phase phase, const glm::vec2& pixels) {
        ui.HandleTouch({fingerId, phase, pixels, 0});
        Controls::Instance().QueueTouch({fingerId, phase, pixels, 0});
    }
    // The key changes in the next frame.
    void SendKey(int key, bool isDown) { Controls::Instance().QueueKey(key, isDown); }

    // Puts a finger onto the centre of the component's widget.
    void Press(const Ref<Component>& component, int fingerId = 0) {
        SendTouch(fingerId, engine::TouchEvent::Phase::Down, CentreInPixels(component->Owner()));
    }
    void Move(const glm::vec2& pixels, int fingerId = 0) {
        SendTouch(fingerId, engine::TouchEvent::Phase::Moved, pixels);
    }
    void Release(const glm::vec2& pixels, int fingerId = 0) {
        SendTouch(fingerId, engine::TouchEvent::Phase::Up, pixels);
    }
    void Tap(const Ref<Component>& component) {
        Press(component);
        Release(CentreInPixels(component->Owner()));
    }

private:
    static constexpr double kFrameTime = 0.02;  // seconds

    static bool IsException(const std::string& line) { return line.find("threw: ") != line.npos; }

    double time_ = 0;
};

}  // namespace engine
