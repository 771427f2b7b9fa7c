// Touch screens and systems that report too little: no event when a finger leaves the screen, or while it
// rests.
#include "tests/client/hud/touch_controls.h"

using namespace engine;

namespace {

// If the system doesn't report that a finger has left the screen, the next finger in its place replaces it.
TEST_F(TouchControls, ReplaceAFingerWhoseReleaseWasLost) {
    const glm::vec2 stick = CentreOf("base"), fire = CentreOf("fire"), besideFire = fire + glm::vec2(104, 5);
    for (const auto& [lastPosition, newPosition] :
         {std::pair(fire, fire), {besideFire, besideFire}, {besideFire, fire}}) {
        Press(1, stick);
        Move(1, stick + glm::vec2(0, 80));
        Press(2, fire);
        Move(2, lastPosition);
        stage.Advance(1);
        controls->IsCancelFire = false;  // the player has read it
        Press(3, stick);
        Press(4, newPosition);
        const bool isSamePosition = lastPosition == newPosition;
        if (isSamePosition)
            EXPECT_TRUE(controls->IsFire && controls->IsCancelFire) << "the new finger doesn't fire at once";
        stage.Advance(0.3);  // elsewhere, the new finger may be a palm, unless it stays
        Move(3, stick + glm::vec2(90, 0));
        Move(4, newPosition + glm::vec2(1, 0));
        EXPECT_TRUE(controls->IsFire && controls->IsCancelFire);
        EXPECT_EQ(controls->_stickDir, glm::vec2(90, 0));
        Lift(3, stick);
        Lift(4, newPosition);
        EXPECT_FALSE(controls->IsFire || controls->_stickPower > 0);
        stage.RunFrames(3);
        EXPECT_TRUE(Controls::Instance().Fingers().empty());
    }
}

// Some screens send no events for a finger that doesn't move. It must not be mistaken for one that has left.
TEST_F(TouchControls, KeepRestingFingersWhateverElseTouchesTheScreen) {
    const glm::vec2 stick = CentreOf("base"), fire = CentreOf("fire");
    const glm::vec2 ahead = stick + glm::vec2(0, 80), aimed = fire + glm::vec2(-200, 90);
    const glm::vec2 palm = stick + glm::vec2(-60, -90), rolledPalm = stick + glm::vec2(-57, -93);
    Press(1, stick);
    Move(1, ahead);
    Press(2, fire);
    Move(2, aimed);
    const glm::vec2 stickDirection = controls->_stickDir;
    for (const double palmSeconds : {0.06, 1.0}) {
        SCOPED_TRACE(palmSeconds);
        stage.Advance(1);
        Press(3, palm);
        Press(4, CentreOf("look"));
        stage.Advance(palmSeconds);
        Move(3, rolledPalm);
        Lift(3, rolledPalm);
        Lift(4, CentreOf("look"));
        EXPECT_EQ(controls->_stickDir, stickDirection);
        EXPECT_TRUE(controls->IsFire);
    }
    stage.Advance(1);
    Press(4, fire);
    stage.Advance(0.06);
    Lift(4, fire);
    EXPECT_TRUE(controls->IsFire);

    // Fingers that clearly move the player and fire replace the resting ones …
    Press(3, palm);
    Press(4, fire);
    stage.Advance(0.5);
    Move(3, stick + glm::vec2(0, -90));
    Lift(4, fire);
    EXPECT_FALSE(controls->IsFire) << "the first finger still fires";
    EXPECT_GT(controls->_stickDir.x, 50);

    // … until the resting fingers move again.
    TakeViewRotation();
    Move(1, ahead + glm::vec2(0, 1));
    Move(2, aimed + glm::vec2(2, 0));
    EXPECT_TRUE(controls->IsFire) << "the first finger doesn't fire again";
    EXPECT_LT(TakeViewRotation().x, 1);
    EXPECT_EQ(controls->_stickDir, stickDirection + glm::vec2(0, 1));
    Move(3, stick);
    EXPECT_EQ(controls->_stickDir, stickDirection + glm::vec2(0, 1));
    Lift(3, stick);

    stage.Advance(1);
    Press(3, stick);
    stage.Advance(0.5);
    Move(3, stick + glm::vec2(60, 0));
    Lift(3, stick);
    Move(1, ahead);
    EXPECT_EQ(controls->_stickDir, stickDirection) << "the stick is lost when the other finger has left";
    Lift(1, ahead);
    Lift(2, aimed);
    EXPECT_FALSE(controls->IsFire || controls->_stickPower > 0);
}

TEST_F(TouchControls, MoveThePlayerRightAfterARespawnIfTheStickIsHeld) {
    const glm::vec2 stick = CentreOf("base"), ahead = stick + glm::vec2(0, 80), fire = CentreOf("fire");
    for (const bool isPressedWhileDead : {false, true}) {
        SCOPED_TRACE(isPressedWhileDead);
        if (isPressedWhileDead) controls->ShowObserverUI();
        Press(1, stick);
        Move(1, ahead);
        Press(2, fire);
        Move(2, fire + glm::vec2(-40, 0));
        if (!isPressedWhileDead) controls->ShowObserverUI();
        stage.Advance(1);
        controls->Show();
        controls->ShowLiveUI();
        stage.RunFrames(2);
        EXPECT_NEAR(controls->_stickDir.y, 80, 0.1f);
        EXPECT_FALSE(controls->IsFire) << "a finger fires that was pressed before the respawn";
        EXPECT_EQ(TakeViewRotation(), glm::vec2(0));
        Move(2, fire + glm::vec2(40, 0));
        EXPECT_GT(TakeViewRotation().x, 0);
        EXPECT_FALSE(controls->IsFire);
        Move(1, stick + glm::vec2(1, 0));
        Press(3, stick);
        Move(3, ahead);
        EXPECT_EQ(controls->_stickPower, 0)
            << "another finger took the stick from one that rests in its centre";
        Lift(3, ahead);
        Lift(1, ahead);
        Lift(2, fire);
        EXPECT_EQ(controls->_stickPower, 0);
    }
}

}  // namespace
