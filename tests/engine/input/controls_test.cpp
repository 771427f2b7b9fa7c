// Tests how keys and fingers change from frame to frame.
#include "engine/input/controls.h"

#include "tests/test_app.h"

namespace engine {

namespace {

TEST(ControlsTest, KeysAndFingersArePressedHeldAndReleased) {
    TestApp app;
    const Controls& controls = Controls::Instance();
    // Runs a frame and returns the state of the key: (p)ressed, (h)eld, (r)eleased.
    const auto nextState = [&](int key) {
        // The frame runs before the queries, so every call moves on by one frame and reads the
        // state after it. Events sent since the last call are already waiting when that frame
        // starts.
        app.RunFrames(1);
        return std::string(controls.WasPressed(key) ? "p" : "") + (controls.IsHeld(key) ? "h" : "") +
               (controls.WasReleased(key) ? "r" : "");
    };
    app.SendKey('w', true);
    EXPECT_EQ(nextState('w'), "ph");
    EXPECT_EQ(nextState('w'), "h");
    app.SendKey('w', false);
    EXPECT_EQ(nextState('w'), "r");
    // Both events wait for the same frame, yet the press has to show in it and the release only in
    // the next one, hence "ph", then "r", then nothing.
    app.SendKey('w', true), app.SendKey('w', false);
    EXPECT_EQ(nextState('w'), "ph") << "missed a tap that was shorter than a frame";
    EXPECT_EQ(nextState('w'), "r");
    EXPECT_EQ(nextState('w'), "");

    constexpr int kFinger = 4;
    app.SendTouch(kFinger, TouchEvent::Phase::Down, {10, 20});
    EXPECT_EQ(nextState(keys::Mouse0), "ph") << "a finger doesn't count as the left mouse button";
    app.SendTouch(kFinger, TouchEvent::Phase::Moved, {15, 20});
    app.SendTouch(kFinger, TouchEvent::Phase::Moved, {18, 20});
    app.RunFrames(1);
    ASSERT_EQ(controls.Fingers().size(), 1u);
    // The movement sums up the moves of one frame: 10 to 15 to 18 gives 5 + 3 = 8, and y stays at
    // 20.
    EXPECT_EQ(controls.Fingers()[0].movement, glm::vec2(8, 0));
    app.SendTouch(kFinger, TouchEvent::Phase::Up, {18, 20});
    app.SendTouch(kFinger, TouchEvent::Phase::Down, {5, 5});
    EXPECT_EQ(nextState(keys::Mouse0), "r");
    EXPECT_EQ(nextState(keys::Mouse0), "ph");
    Controls::Instance().ReleaseAll();
    app.RunFrames(2);
    EXPECT_TRUE(controls.Fingers().empty());
}

// As when a frame takes long, and the player has pressed several keys since.
TEST(ControlsTest, KeysDoNotWaitForQueuedClicks) {
    TestApp app;
    Controls& controls = Controls::Instance();
    controls.orderedKeys = {'1', '2'};
    const auto tap = [&](std::initializer_list<int> keys) {
        for (const int key : keys) app.SendKey(key, true), app.SendKey(key, false);
    };
    tap({keys::Mouse0, keys::Mouse0, 'w'});
    app.RunFrames(1);
    EXPECT_TRUE(controls.WasPressed(keys::Mouse0) && controls.WasPressed('w'));
    // Two clicks take three frames: down in the first, up in the second, down again in the third.
    app.RunFrames(2);
    EXPECT_TRUE(controls.WasPressed(keys::Mouse0));
    app.RunFrames(1);

    // In the first frame one click and the first 1 go down, in the second the button is up, and in
    // the third the second 1 comes together with 2. The two clicks left over must not show there,
    // since 1 and 2 are ordered keys.
    tap({keys::Mouse0, keys::Mouse0, keys::Mouse0, '1', '1', '2'});
    app.RunFrames(1);
    EXPECT_TRUE(controls.WasPressed(keys::Mouse0) && controls.WasPressed('1'));
    EXPECT_FALSE(controls.WasPressed('2')) << "the second press of 1 would then come after 2";
    app.RunFrames(1);
    EXPECT_FALSE(controls.IsHeld(keys::Mouse0));
    app.RunFrames(1);
    EXPECT_TRUE(controls.WasPressed('1') && controls.WasPressed('2'));
    EXPECT_FALSE(controls.WasPressed(keys::Mouse0)) << "clicks for the previous weapon fire the new one";
    controls.orderedKeys.clear();
}

}  // namespace

}  // namespace engine
