// Tests clicks, touches and the mouse wheel: on widgets, and in a match, where the mouse is locked and turns
// the view.
#include "engine/ui/button.h"
#include "tests/engine/input/program_test.h"

namespace engine {

namespace {

// Widgets are placed in units from the window's centre with y upwards, the mouse in pixels from
// the upper left corner with y downwards. The 640 pixels are 1280 units wide, so a widget at
// {-320, 180} has its centre at pixel 160, 90.
class PointerTest : public ProgramTest {
protected:
    Ref<Button> AddButton(const glm::vec2& position, const glm::vec2& size) {
        return AddWidget("button", position, size)->Add<Button>();
    }

    Controls& controls = Controls::Instance();
};

TEST_F(PointerTest, TheMouseWorksLikeAFinger) {
    const auto pad = AddTouchPad("pad", {-320, 180});
    program->RunFrame();
    SendMouseButton(true, 160, 90);
    program->RunFrame();
    SendMouseMove(200, 80, 40, -10);
    program->RunFrame();
    SendMouseButton(false, 200, 80);
    program->RunFrame();
    EXPECT_EQ(pad->events, "down up ");
    EXPECT_EQ(pad->dragged, glm::vec2(40, 10));
}

// A page that enables its second button one frame after the first one was clicked.
class ConsentPage : public Component {
public:
    Ref<Button> agreeButton, confirmButton;
    bool hasAgreed = false;

private:
    // Polls the flag once a frame, so a second click that is handled in the same frame as the
    // first would still meet a disabled button.
    void OnFrame() override { confirmButton->SetEnabled(hasAgreed); }
};

TEST_F(PointerTest, AQuickClickHitsTheButtonThatThePreviousClickHasEnabled) {
    const auto page = Create("page")->Add<ConsentPage>();
    page->agreeButton = AddButton({-320, 0}, {200, 100});
    page->confirmButton = AddButton({320, 0}, {200, 100});
    page->agreeButton->onClick.Add({&*page, [&] { page->hasAgreed = true; }});
    int confirmations = 0;
    page->confirmButton->onClick.Add({&*page, [&] { ++confirmations; }});
    program->RunFrame();
    // Pixel 160 lies on the agree button and 480 on the confirm button. The second click has to
    // wait for a later frame, and the frames below leave time for that.
    Click(160, 180), Click(480, 180);  // both fall into one frame
    RunFrames(5);
    EXPECT_EQ(confirmations, 1);
}

TEST_F(PointerTest, ALockedMouseTurnsTheViewUntilAFingerIsUsed) {
    constexpr int kCursorReturnTime = 250;  // ms; a cursor that was set free jumps back to its old position
    const auto pad = AddTouchPad("pad", {0, 0});
    controls.isCursorLocked = true, controls.usesTouch = false;
    program->RunFrame();
    // Movements within a frame add up: 5 * 7 = 35 and 5 * -3 = -15, which is read as 15 because
    // the axis points upwards.
    for (int i = 0; i < 5; ++i) SendMouseMove(320, 180, 7, -3);
    SendMouseButton(true, 320, 180);
    program->RunFrame();
    EXPECT_EQ(glm::vec2(controls.Axis("Mouse X"), controls.Axis("Mouse Y")), glm::vec2(35, 15));
    EXPECT_TRUE(controls.IsHeld(keys::Mouse0));
    EXPECT_EQ(pad->events, "") << "a locked mouse touches widgets";

    // Mouse0 must be up before the finger comes, or the check below couldn't tell a leftover press
    // from the one that accompanies the finger.
    SendMouseButton(false, 320, 180);
    SendFinger(SDL_FINGERDOWN),
        SendMouseButton(true, 320, 180);  // X11 also reports the first finger as a mouse
    program->RunFrame();
    EXPECT_EQ(pad->events, "down ");
    EXPECT_FALSE(controls.IsHeld(keys::Mouse0)) << "a finger that steers also fires";
    EXPECT_TRUE(controls.usesTouch);
    EXPECT_EQ(SDL_ShowCursor(SDL_QUERY), SDL_DISABLE) << "a cursor is visible under the finger";

    SDL_Delay(kCursorReturnTime);
    // The first movement after the touch has to be dropped. The next one must count again, or the
    // mouse would stay dead.
    SendMouseMove(320, 180, -900, 0);
    program->RunFrame();
    EXPECT_EQ(controls.Axis("Mouse X"), 0) << "the cursor's jump from the finger's position turns the view";
    SendMouseMove(320, 180, 7, 0);
    program->RunFrame();
    EXPECT_EQ(controls.Axis("Mouse X"), 7);
}

TEST_F(PointerTest, TheWheelOfAMatchDoesNotScrollAListAfterwards) {
    const auto list = AddTouchPad("list", {0, 0});
    float scrolled = 0;
    TouchArea::GetOrAdd(list->Owner()).onWheel.Add({&*list, [&] { scrolled += UiEvent::Current().wheel; }});
    const auto turnWheel = [&] {
        SDL_MouseWheelEvent values{};
        values.y = 1;
        SendEvent(SDL_MOUSEWHEEL, &SDL_Event::wheel, values);
        program->RunFrame();
    };
    SendMouseMove(320, 180, 1, 1);
    controls.isCursorLocked = true;
    program->RunFrame();
    // Turns made while the mouse is locked must be forgotten. If they were kept, scrolled could be
    // 5 instead of 0 after the unlocking.
    for (int i = 0; i < 5; ++i) turnWheel();
    controls.isCursorLocked = false;
    program->RunFrame();
    SendMouseMove(320, 180, 1, 1);
    program->RunFrame();
    EXPECT_EQ(scrolled, 0);
    turnWheel();
    EXPECT_EQ(scrolled, 1);
}

TEST_F(PointerTest, AButtonReleasedOverAMenuIsNoLongerHeld) {
    controls.isCursorLocked = true;
    SendMouseButton(true, 320, 180);
    program->RunFrame();
    EXPECT_TRUE(controls.IsHeld(keys::Mouse0));
    controls.isCursorLocked = false;
    // This frame runs unlocked with the button still down, so press and release arrive in
    // different modes.
    program->RunFrame();
    SendMouseButton(false, 320, 180);
    program->RunFrame();
    EXPECT_FALSE(controls.IsHeld(keys::Mouse0)) << "the player still fires when the menu has closed";
}

TEST_F(PointerTest, ShortTapsClickAndInterruptedTouchesDoNot) {
    const auto button = AddButton({0, 0}, {200, 200});
    int clicks = 0;
    button->onClick.Add({&*button, [&] { ++clicks; }});
    program->RunFrame();
    SendFinger(SDL_FINGERDOWN), SendFinger(SDL_FINGERUP);
    program->RunFrame();
    // Both events came in one frame, but the press must stay visible for a frame to code that asks
    // IsHeld(). The release, and with it the click, follows a frame later.
    EXPECT_TRUE(controls.IsHeld(keys::Mouse0));
    EXPECT_EQ(clicks, 0);
    program->RunFrame();
    EXPECT_FALSE(controls.IsHeld(keys::Mouse0));
    EXPECT_EQ(clicks, 1);

    SendFinger(SDL_FINGERDOWN);
    program->RunFrame();
    // No SDL_FINGERUP follows, so the loss of the focus alone has to remove the finger, without a
    // click.
    SendWindowFocus(false);  // as when a call comes in
    program->RunFrame();
    SendWindowFocus(true);
    program->RunFrame();
    EXPECT_TRUE(controls.Fingers().empty());
    EXPECT_EQ(clicks, 1);
}

TEST_F(PointerTest, ANewFingerIsNoticedAfterManyWereLiftedWithoutAReport) {
    constexpr std::size_t kMaxFingers = 10;
    const auto pad = AddTouchPad("pad", {0, 0});
    program->RunFrame();
    for (int id = 1; id <= 12; ++id) {
        pad->events.clear();
        SendFinger(SDL_FINGERDOWN, id);
        RunFrames(2);
        // From the 11th finger on, an older one has to make room. Its "up " may come first, so
        // only the end of the text is compared.
        EXPECT_TRUE(pad->events.ends_with("down ")) << "finger " << id << ": " << pad->events;
    }
    EXPECT_EQ(controls.Fingers().size(), kMaxFingers);
}

}  // namespace

}  // namespace engine
