// The whole program without a screen, for tests of its input. They send the same events as SDL does:
//
//     const auto pad = AddTouchPad("pad", {0, 0, 0});
//     SendMouseButton(true, 320, 180);   // the centre of the window, in pixels from its upper left corner
//     program->Frame();
//     EXPECT_EQ(pad->events, "down ");
#pragma once

#include <SDL.h>

#include <cstring>
#include <optional>

#include "engine/application/application.h"
#include "engine/application/program.h"
#include "engine/core/global_objects.h"
#include "engine/ui/ui_event.h"
#include "tests/test_app.h"

namespace engine {

// Records what fingers do on it.
class TouchPad : public Component {
public:
    std::string events;       // "down " and "up "
    glm::vec2 dragged{0, 0};  // in pixels

    void OnCreated() override {
        TouchArea& area = TouchArea::GetOrAdd(Owner());
        area.onPress.Add({this, [this] { events += "down "; }});
        area.onDrag.Add({this, [this] { dragged += UiEvent::Current().movement; }});
        area.onRelease.Add({this, [this] { events += "up "; }});
    }
};

class ProgramTest : public testing::Test {
protected:
    ProgramTest() {
        Application::Instance().frameRate = 1000;
        program.emplace(Program::Options{.size = {640, 360},
                                         .kind = Window::Headless,
                                         .log = [](const std::string& line) { ADD_FAILURE() << line; }});
        program->RunFrame();
    }
    ~ProgramTest() override {
        program.reset();
        GlobalObjects::ResetAll();
    }

    void RunFrames(int count) {
        for (int i = 0; i < count; ++i) program->RunFrame();
    }

    // Sends an event whose details are the member `details` of SDL_Event, such as SDL_Event::key.
    template <class Details>
    void SendEvent(Uint32 type, Details SDL_Event::* details, const Details& values) {
        SDL_Event event{};
        event.*details = values;
        event.type = type;
        SDL_PushEvent(&event);
    }
    void SendMouseButton(bool isDown, int x, int y) {
        SDL_MouseButtonEvent values{};
        values.button = SDL_BUTTON_LEFT;
        values.x = x, values.y = y;
        SendEvent(isDown ? SDL_MOUSEBUTTONDOWN : SDL_MOUSEBUTTONUP, &SDL_Event::button, values);
    }
    void Click(int x, int y) { SendMouseButton(true, x, y), SendMouseButton(false, x, y); }
    void SendMouseMove(int x, int y, int movementX, int movementY) {
        SDL_MouseMotionEvent values{};
        values.x = x, values.y = y, values.xrel = movementX, values.yrel = movementY;
        SendEvent(SDL_MOUSEMOTION, &SDL_Event::motion, values);
    }
    // Puts a finger onto the centre of the window, or lifts it: SDL_FINGERDOWN, SDL_FINGERUP.
    void SendFinger(Uint32 type, SDL_FingerID id = 0) {
        SDL_TouchFingerEvent values{};
        values.fingerId = id;
        values.x = values.y = 0.5f;
        SendEvent(type, &SDL_Event::tfinger, values);
    }
    void SendWindowFocus(bool hasFocus) {
        SDL_WindowEvent values{};
        values.event = hasFocus ? SDL_WINDOWEVENT_FOCUS_GAINED : SDL_WINDOWEVENT_FOCUS_LOST;
        SendEvent(SDL_WINDOWEVENT, &SDL_Event::window, values);
    }
    void SendKey(bool isDown, SDL_Keycode key, int modifiers = 0, bool isRepeated = false) {
        SDL_KeyboardEvent values{};
        values.repeat = isRepeated;
        values.keysym.sym = key, values.keysym.mod = static_cast<Uint16>(modifiers);
        SendEvent(isDown ? SDL_KEYDOWN : SDL_KEYUP, &SDL_Event::key, values);
    }
    void PressAndRelease(SDL_Keycode key) { SendKey(true, key), SendKey(false, key); }
    void SendText(const char* letters) {
        SDL_TextInputEvent values{};
        std::strcpy(values.text, letters);
        SendEvent(SDL_TEXTINPUT, &SDL_Event::text, values);
    }
    // Sends the letter of a key that was pressed. As in a window, it is only reported while a text field has
    // the focus.
    void SendLetterIfEnabled(char letter) {
        const char text[] = {letter, 0};
        if (SDL_GetEventState(SDL_TEXTINPUT) == SDL_ENABLE) SendText(text);
    }

    // Adds an object with a widget. 0, 0 is the centre of the window, in units.
    Ref<SceneObject> AddWidget(const std::string& name, const glm::vec2& position, const glm::vec2& size) {
        const auto object = Create(name);
        object->SetLocalPosition({position, 0});
        object->Add<Widget>()->size = size;
        return object;
    }
    Ref<TouchPad> AddTouchPad(const std::string& name, const glm::vec2& position) {
        return AddWidget(name, position, {200, 200})->Add<TouchPad>();
    }

    std::optional<Program> program;
};

}  // namespace engine
