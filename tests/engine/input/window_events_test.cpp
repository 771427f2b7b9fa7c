// Tests what happens when the window loses and gets the focus, and when the program goes to the background.
#include <csignal>

#include "tests/engine/input/program_test.h"

namespace engine {

namespace {

class WindowEventsTest : public ProgramTest {
protected:
    Controls& controls = Controls::Instance();
};

TEST_F(WindowEventsTest, MouseMovementsInOtherWindowsAreIgnored) {
    controls.isCursorLocked = true, controls.usesTouch = false;
    program->RunFrame();
    for (const bool hasFocus : {false, true}) {
        SendWindowFocus(hasFocus);
        SendMouseMove(320, 180, 9, 0);
        program->RunFrame();
        EXPECT_EQ(controls.Axis("Mouse X") != 0, hasFocus);
    }
}

TEST_F(WindowEventsTest, TheClickThatActivatesTheWindowDoesNotFire) {
    constexpr int kMaxClickDelay = 250;  // ms; the window can receive that click some frames after the focus
    controls.isCursorLocked = true;
    program->RunFrame();
    SendWindowFocus(true);
    program->RunFrame();
    for (const bool isLaterClick : {false, true}) {
        SendMouseButton(true, 320, 180);
        program->RunFrame();
        EXPECT_EQ(controls.IsHeld(keys::Mouse0), isLaterClick);
        SendMouseButton(false, 320, 180);
        program->RunFrame();
        SDL_Delay(kMaxClickDelay);
    }
}

TEST_F(WindowEventsTest, AButtonPressedAsTheWindowLosesTheFocusIsReleased) {
    controls.isCursorLocked = true;
    program->RunFrame();
    SendMouseButton(true, 320, 180);
    SendWindowFocus(false);
    RunFrames(3);
    EXPECT_FALSE(controls.IsHeld(keys::Mouse0)) << "the player keeps firing";
}

TEST_F(WindowEventsTest, TheProgramPausesInTheBackgroundAndQuits) {
    const auto sendAppEvent = [](Uint32 type) {
        SDL_Event event{};
        event.type = type;
        SDL_PushEvent(&event);
    };
    sendAppEvent(SDL_APP_WILLENTERBACKGROUND);
    program->RunFrame();
    const long frame = program->world.clock.frameNumber;
    EXPECT_TRUE(program->RunFrame());
    EXPECT_EQ(program->world.clock.frameNumber, frame) << "the world runs in the background";

    // On a phone, the next call of SDL waits until the program returns to the foreground. Here a signal makes
    // SDL look for events, and the filter waits instead.
    constexpr int kBackgroundTime = 100;  // ms
    const auto waitForForeground = [](void*, SDL_Event* event) {
        SDL_Delay(kBackgroundTime);
        event->type = SDL_APP_DIDENTERFOREGROUND;
        return 1;
    };
    const double pauseStart = program->world.clock.realTime;
    SDL_SetEventFilter(waitForForeground, nullptr);
    std::raise(SIGTERM);
    program->RunFrame();
    SDL_SetEventFilter(nullptr, nullptr);
    EXPECT_FALSE(Application::Instance().IsPaused());
    EXPECT_GE(program->world.clock.realTime - pauseStart, kBackgroundTime / 1000.0)
        << "the real time doesn't contain the pause";
    program->RunFrame();
    EXPECT_GT(program->world.clock.frameNumber, frame);
    sendAppEvent(SDL_QUIT);
    EXPECT_FALSE(program->RunFrame());
}

}  // namespace

}  // namespace engine
