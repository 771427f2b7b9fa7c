// The touch controls: the stick, the fire button, turning the view, and several fingers at the same time.
#include "tests/client/hud/touch_controls.h"

#include "client/hud/nhud_game_menu.h"
#include "client/hud/nhud_tab_board.h"
#include "client/hud/nhud_talk.h"
#include "client/login/options/game_option.h"

using namespace engine;

namespace {

// ---- turning the view ----

TEST_F(TouchControls, TurnTheViewByTheSameAngleAtAnyRateOfFramesAndEvents) {
    constexpr glm::vec2 kDrag(200, 60);
    // The first pair, 60 frames and 60 events, sets the angle with which the other pairs are
    // compared.
    std::optional<glm::vec2> expected;
    // The pairs cover frames without any event as well as frames with several. With 20 frames and
    // 125 events, the first frame gets seven events; with 120 frames and 30 events, only one frame
    // in four gets one.
    for (const auto& [framesPerSecond, eventsPerSecond] :
         {std::pair(60, 60), {20, 10}, {20, 125}, {60, 125}, {120, 125}, {120, 30}}) {
        glm::vec2 rotation(0);
        int sentEvents = 0;
        const glm::vec2 look = CentreOf("look"), fire = CentreOf("fire");
        Press(1, look);
        Press(2, fire);
        for (int frame = 1; frame <= framesPerSecond; ++frame) {
            // Sends the events that are due by the end of this frame. Multiplying both sides
            // avoids a division and its rounding, so the last frame always ends with exactly
            // eventsPerSecond events sent.
            for (; sentEvents * framesPerSecond < frame * eventsPerSecond; ++sentEvents) {
                const float progress =
                    static_cast<float>(sentEvents + 1) / static_cast<float>(eventsPerSecond);
                const float trembling =
                    sentEvents % 2 ? 0.3f : -0.1f;  // the finger that fires doesn't rest quite still
                // Both fingers move between two readings, so the rotation of a frame has to be the
                // sum over all events and not just that of the latest one.
                Move(1, look + kDrag * progress);
                Move(2, fire + glm::vec2(trembling, 0));
            }
            rotation += TakeViewRotation();
        }
        Lift(1, look + kDrag);
        Lift(2, fire);
        // Collects what the last events may have left over, so that no part of the drag is missing
        // from the sum.
        rotation += TakeViewRotation();
        if (!expected) expected = rotation;
        // The tolerance is a hundredth of the expected angle. This works only while the drag gives
        // positive angles on both axes, as a negative one would make the tolerance negative.
        EXPECT_NEAR(rotation.x, expected->x, expected->x * 0.01f)
            << framesPerSecond << ", " << eventsPerSecond;
        EXPECT_NEAR(rotation.y, expected->y, expected->y * 0.01f)
            << framesPerSecond << ", " << eventsPerSecond;
    }
    // The comparisons above would also pass if all rates were wrong by the same factor, so the
    // angle itself is checked once. On a screen 1000 pixels wide, the 200 pixels would give 24
    // degrees.
    EXPECT_NEAR(expected->x, kDrag.x / Screen::Instance().size.x * kDegreesPerScreen, 0.1f);
}

TEST_F(TouchControls, DoNotTurnTheViewAbruptlyAfterBlockedInput) {
    const glm::vec2 look = CentreOf("look"), step(10, 0);
    Press(1, look);
    Move(1, look + step);
    // Ten pixels of normal dragging serve as the measure for the turn after the block.
    const float rotationPerStep = TakeViewRotation().x;
    stage.ui.isInputBlocked = true;  // for example while the connection is lost
    Move(1, look + 30.0f * step);
    stage.ui.isInputBlocked = false;
    // Only the 10 pixels since the blocked event may count. If the last position before the block
    // were still the reference, the view would turn by 300 pixels at once.
    Move(1, look + 31.0f * step);
    EXPECT_NEAR(TakeViewRotation().x, rotationPerStep, rotationPerStep * 0.2f);
}

TEST_F(TouchControls, TurnTheViewWithASecondFingerWhileTheFirstFires) {
    const glm::vec2 fire = CentreOf("fire"), besideFire = fire + glm::vec2(-60, 60);
    Press(1, fire);
    stage.Advance(1);
    Press(2, besideFire);
    stage.Advance(0.3);
    Move(2, besideFire + glm::vec2(-5, 0));
    Move(1, fire + glm::vec2(1, 0));
    // Throws away the rotation so far, so that the next reading holds nothing but the 20 pixels
    // that the second finger moves to the left.
    TakeViewRotation();
    Move(2, besideFire + glm::vec2(-25, 0));
    EXPECT_LT(TakeViewRotation().x, -1);
    EXPECT_TRUE(controls->IsFire);
    Lift(1, fire);
    // The second finger stays down after the first is lifted. It goes on turning the view but must
    // not take over the firing.
    Move(2, besideFire);
    EXPECT_FALSE(controls->IsFire);
}

// ---- several actions at once ----

TEST_F(TouchControls, MoveTurnFireAndReloadAtTheSameTime) {
    constexpr float kStickRadius = 90;
    const glm::vec2 stick = CentreOf("base"), fire = CentreOf("fire");
    Press(1, stick);
    // This point is less than 6 pixels from the centre, which has to count as rest.
    Move(1, stick + glm::vec2(3, -5));
    EXPECT_EQ(controls->_stickPower, 0) << "the trembling of a resting finger moves the player";
    Move(1, stick + glm::vec2(0, 80));
    // The power is the distance from the centre divided by the radius: 80 / 90 is about 0.89.
    EXPECT_NEAR(controls->_stickPower, 80 / kStickRadius, 0.01f);
    Press(2, fire);
    Move(2, fire + glm::vec2(30, 0));
    EXPECT_GT(TakeViewRotation().x, 0);
    Press(3, CentreOf("reload"));
    EXPECT_EQ(TakePressedKey(), 'r');
    // The rotation of the firing finger was taken above, so this reading has to be exactly that of
    // the 40 pixels dragged from the reload button.
    Move(3, CentreOf("reload") + glm::vec2(40, 0));
    EXPECT_NEAR(TakeViewRotation().x, 40 / Screen::Instance().size.x * kDegreesPerScreen, 0.1f)
        << "a drag that begins on a button doesn't turn the view";
    Lift(3, CentreOf("reload") + glm::vec2(40, 0));
    // Lifting the third finger must end only its own action. The first still holds the stick, and
    // the second still fires.
    EXPECT_TRUE(controls->IsFire);
    EXPECT_NEAR(controls->_stickPower, 80 / kStickRadius, 0.01f);

    stage.SendTouch(1, TouchEvent::Phase::Cancelled, stick);  // as when a phone call comes in
    stage.SendTouch(2, TouchEvent::Phase::Cancelled, fire);
    EXPECT_FALSE(controls->IsFire);
    EXPECT_EQ(controls->_stickPower, 0);
    // A finger with a new number has to get the stick at once, which shows that the cancelled one
    // no longer owns it.
    Press(4, stick);
    Move(4, stick + glm::vec2(kStickRadius, 0));
    EXPECT_GT(controls->_stickPower, 0.9f) << "the stick is still held by a cancelled finger";
}

TEST_F(TouchControls, PassOnTwoButtonsThatArePressedInTheSameFrame) {
    Press(1, CentreOf("reload"));
    Press(2, CentreOf("jump"));
    // ButtonKeyCode holds one key at a time, so the second button has to wait until the first key
    // has been read. The space follows a frame later, and after it there is nothing left.
    for (const char key : {'r', ' ', '\0'}) {
        EXPECT_EQ(TakePressedKey(), key);
        stage.RunFrames(1);
    }
}

TEST_F(TouchControls, DoNothingWhileAMenuIsOpen) {
    // The fixture locks the cursor as if no menu was open. This undoes it after the match has
    // started.
    Controls::Instance().isCursorLocked = false;
    for (const char* button : {"reload", "duck"}) {
        Press(1, CentreOf(button));
        Lift(1, CentreOf(button));
    }
    EXPECT_FALSE(controls->ButtonKeyCode || controls->IsDuckMode)
        << "the player will reload or crouch when the menu closes";
}

// ---- the stick ----

TEST_F(TouchControls, ReachFullSpeedNearTheEdgeOfTheScreen) {
    const glm::vec2 home = CentreOf("base");
    // Both touches begin 40 pixels from an edge, less than half of the stick's radius. Measured
    // against the full radius of 90, the way to the edge would give a power of only 0.44, so the
    // range has to shrink to the room that is left.
    for (const auto& [start, edge] :
         {std::pair(glm::vec2(40, 300), glm::vec2(0, 300)), {{300, 40}, {300, 0}}}) {
        Press(1, start);
        // The stick jumps to the place where the finger comes down, so a touch alone doesn't move
        // the player. After the release it has to be back home, or the next pass would start from
        // a shifted stick.
        EXPECT_EQ(CentreOf("base"), start);
        EXPECT_EQ(controls->_stickPower, 0);
        Move(1, edge);
        EXPECT_FLOAT_EQ(controls->_stickPower, 1);
        Lift(1, edge);
        EXPECT_EQ(CentreOf("base"), home);
    }
}

TEST_F(TouchControls, MoveThePlayerAlthoughAPalmTouchedTheStickFirst) {
    // The palm lands about 108 pixels from the centre, outside the stick's circle but still in the
    // area where a touch can take the stick.
    const glm::vec2 stick = CentreOf("base"), palm = stick + glm::vec2(-60, -90), ahead(0, 80);
    Press(1, palm);
    Move(1, palm + glm::vec2(40, 0));
    // These are positions relative to the palm's first touch, not steps. In each pass the palm
    // moves while the finger steers, and again after the finger is gone.
    for (const float palmMovement : {3.0f, 12.0f, 18.0f}) {
        SCOPED_TRACE(palmMovement);
        stage.Advance(1);
        Press(2, stick);
        Move(2, stick + ahead);
        // The direction is measured from where the second finger came down, so the palm's earlier
        // touch must not shift the centre.
        EXPECT_EQ(controls->_stickDir, ahead);
        Move(1, palm + glm::vec2(palmMovement, 0));
        Move(2, stick + ahead / 2.0f);
        EXPECT_EQ(controls->_stickDir, ahead / 2.0f);
        Lift(2, stick + ahead / 2.0f);
        // The palm is now the only touch left. Its small movement must not hand the stick back to
        // it.
        Move(1, palm + glm::vec2(palmMovement + 2, 0));
        EXPECT_EQ(controls->_stickPower, 0);
    }
}

// A player who stands in cover or defuses the bomb leaves the finger in the centre of the stick.
TEST_F(TouchControls, LetARestingFingerKeepTheStick) {
    const glm::vec2 stick = CentreOf("base"), besideStick = stick + glm::vec2(60, -90);
    const glm::vec2 ahead(0, 80), sideways(60, 0);
    // Ends with the finger in the centre. The power is 0 there, as if nobody held the stick, but
    // the finger is still down and has to remain its owner.
    const auto moveAheadAndRest = [&] {
        Press(1, stick);
        Move(1, stick + ahead);
        Move(1, stick);
    };
    // Slides a finger 60 pixels in three moves, which is enough to steer if that finger gets the
    // stick.
    const auto slideBesideStick = [&](int finger) {
        Press(finger, besideStick);
        stage.Advance(0.3);
        for (const float progress : {0.4f, 0.9f, 1.0f}) Move(finger, besideStick + sideways * progress);
    };
    // The first finger to slide beside the stick gets nothing, whether the resting finger has just
    // moved or has been silent for two seconds.
    for (const double silentSeconds : {0.0, 2.0}) {
        SCOPED_TRACE(silentSeconds);
        moveAheadAndRest();
        stage.Advance(silentSeconds);
        slideBesideStick(2);
        EXPECT_EQ(controls->_stickPower, 0);
        Move(1, stick + ahead);
        EXPECT_EQ(controls->_stickDir, ahead);
        Move(1, stick);
        Lift(2, besideStick + sideways);
        Lift(1, stick);
    }
    moveAheadAndRest();
    stage.Advance(2);
    slideBesideStick(2);
    Lift(2, besideStick + sideways);
    // The slide of finger 2 leaves the stick with finger 1, as in the loop above. A second slide
    // during the same silence is taken as a sign that finger 1 is gone, so finger 3 gets the
    // stick.
    slideBesideStick(3);
    EXPECT_EQ(controls->_stickDir, sideways) << "a finger whose release was lost still holds the stick";
    // An event from finger 1 proves that it is still on the screen, so it takes precedence over
    // finger 3.
    Move(1, stick + ahead);
    EXPECT_EQ(controls->_stickDir, ahead) << "the resting finger doesn't get the stick back when it moves";
}

// ---- the fire button ----

TEST_F(TouchControls, DoNotFireWhenAFingerMissesAnotherButton) {
    constexpr float kHalfButton = 41, kMissDistance = 10;
    const glm::vec2 fire = CentreOf("fire");
    for (const char* button : {"reload", "jump", "duck", "live/zoom"})
        for (const glm::vec2 direction : {glm::vec2(1, 0), {-1, 0}, {0, 1}, {0, -1}}) {
            // 41 + 10 = 51 pixels from the button's centre, tried on all four sides. The area that
            // catches touches near the fire button must leave these places out.
            const glm::vec2 besideButton = CentreOf(button) + direction * (kHalfButton + kMissDistance);
            Press(1, besideButton);
            EXPECT_FALSE(controls->IsFire) << button << direction.x << direction.y;
            Lift(1, besideButton);
        }
    Press(1, {Screen::Instance().size.x - 1, fire.y});
    EXPECT_FALSE(controls->IsFire) << "a palm at the edge of the screen fires";
}

TEST_F(TouchControls, FireWhenAFingerComesDownNearTheButton) {
    // This point is about 97 pixels from the centre of the fire button. A touch there counts as
    // one on the button, which moves under the finger.
    const glm::vec2 home = CentreOf("fire"), nearButton = home + glm::vec2(76, 60);
    const glm::vec2 farFromButton = home + glm::vec2(-150, 90);
    Press(1, nearButton);
    EXPECT_TRUE(controls->IsFire);
    EXPECT_EQ(CentreOf("fire"), nearButton);
    Move(1, nearButton + glm::vec2(5, 0));
    EXPECT_GT(TakeViewRotation().x, 0);
    Lift(1, nearButton);
    EXPECT_FALSE(controls->IsFire);

    Press(1, farFromButton);
    // What a finger does is decided where it comes down. This one began by turning the view, so
    // passing over the fire button changes nothing.
    Move(1, home);
    EXPECT_GT(TakeViewRotation().x, 0);
    EXPECT_FALSE(controls->IsFire) << "a finger that turns the view fires as it reaches the button";
    EXPECT_EQ(CentreOf("fire"), home);
    Press(2, nearButton);
    EXPECT_TRUE(controls->IsFire) << "a second finger can't fire while the first turns the view";
}

TEST_F(TouchControls, KeepFiringWhenAPalmTouchesTheFireButton) {
    const glm::vec2 fire = CentreOf("fire"), palm = fire + glm::vec2(30, -20);
    Press(1, fire);
    Press(2, palm);
    // Firing belongs to the finger that began it, so the release of another one on the same button
    // must not end it.
    Lift(2, palm);
    EXPECT_TRUE(controls->IsFire);
    Lift(1, fire);
    EXPECT_FALSE(controls->IsFire);

    Press(1, fire);
    Press(2, CentreOf("reload"));
    DieAndRespawn();  // while both fingers stay on the screen
    // The key of the reload button hasn't been read yet. It has to be dropped together with the
    // firing, or the player would reload right after the respawn.
    EXPECT_FALSE(controls->IsFire || controls->ButtonKeyCode);
    Press(3, fire);
    EXPECT_TRUE(controls->IsFire) << "a finger from the previous life blocks the fire button";
    // The late release of finger 1 belongs to the previous life and must not stop finger 3, which
    // fires now.
    Lift(1, fire);
    EXPECT_TRUE(controls->IsFire);
}

TEST_F(TouchControls, StopFiringAfterAMinuteWithoutAnyEvent) {
    const glm::vec2 fire = CentreOf("fire");
    Press(1, fire);
    // Fifty seconds of silence are still allowed, since a finger that rests quite still sends no
    // events. The 15 seconds below bring the silence to 65, past the limit of a minute.
    stage.RunFrames(50, 1);
    EXPECT_TRUE(controls->IsFire);
    stage.RunFrames(15, 1);
    EXPECT_FALSE(controls->IsFire) << "a finger whose release was lost fires for ever";
    // A single pixel is enough to show that the finger is there, and the firing goes on without a
    // new press.
    Move(1, fire + glm::vec2(1, 0));
    EXPECT_TRUE(controls->IsFire) << "the finger was still there, but doesn't fire any more";
}

// Sniper rifles shoot when the button is released.
TEST_F(TouchControls, DoNotFireASniperRifleThatWasHeldBeforeADeath) {
    const_cast<WEAPONINFO*>(WeaponButeManager::GetWeaponInfo(kRifle))->nWeaponClass = WEAPON_CLASS_SNIPER;
    const glm::vec2 fire = CentreOf("fire");
    // The pass without a death comes first and shows that the release does fire. Without it, the
    // check after the death would also pass if the rifle never fired.
    for (const bool dies : {false, true}) {
        Press(1, fire);
        if (dies) DieAndRespawn();
        Lift(1, fire);
        EXPECT_EQ(controls->IsFire, !dies);
        // Gives the shot of the first pass time to end before the next press.
        stage.Advance(0.5);
    }
}

// With this option, the fire button follows the finger that turns the view.
struct FollowingFireButton : TouchControls {
    void SetUp() override {
        // Set before the base fixture starts the match, so the option already holds when the
        // controls are fetched.
        GameOption::SetIsFireButtonFix(false);
        TouchControls::SetUp();
    }
};

TEST_F(FollowingFireButton, StaysWhereTheFingerHasLeftIt) {
    const glm::vec2 home = CentreOf("fire"), look = CentreOf("look"), end = look + glm::vec2(60, 30);
    Press(1, look);
    Move(1, end);
    Lift(1, end);
    // The button has followed the finger and remains at the end of the drag. It must not fire
    // there, as the finger was only turning the view; the next press at the same place does.
    EXPECT_EQ(CentreOf("fire"), end);
    EXPECT_FALSE(controls->IsFire);
    Press(1, end);
    EXPECT_TRUE(controls->IsFire);
    DieAndRespawn();  // while the finger stays on the screen
    // The finger from before the respawn must not pull the button along any more, so it stays at
    // home.
    Move(1, look);
    EXPECT_EQ(CentreOf("fire"), home);
}

// ---- chat and scores ----

TEST_F(TouchControls, OpenAndCloseTheChat) {
    const glm::vec2 button = CentreOf("common/write");
    // The same button opens and closes the chat, so three taps in a row have to give open, closed
    // and open.
    for (const bool opens : {true, false, true}) {
        Press(1, button);
        stage.Advance(0.2);
        Lift(1, button);
        stage.Advance(0.3);
        EXPECT_EQ(HudElement<NHUDMobileChatting>()->isChattingShow, opens);
    }
}

TEST_F(TouchControls, DoNotMoveThePlayerWhenTheChatClosesUnderAFinger) {
    const auto chat = HudElement<NHUDMobileChatting>();
    chat->ShowChatting();
    const glm::vec2 chatLines = CentreOf("writing/back");
    Press(1, chatLines);
    Move(1, chatLines + glm::vec2(0, 60));
    chat->HideChatting();
    stage.RunFrames(2);
    // The finger came down on the chat, so it must not become a stick when the chat disappears.
    // Only after it is lifted does a new touch at the same place move the player.
    Move(1, chatLines + glm::vec2(0, 90));
    EXPECT_EQ(controls->_stickPower, 0);
    Lift(1, chatLines);
    Press(1, chatLines);
    Move(1, chatLines + glm::vec2(0, 60));
    EXPECT_GT(controls->_stickPower, 0);
}

// A touch beside the open chat closes the chat, but only in a later frame. Its button works at once.
TEST_F(TouchControls, WorkBesideTheOpenChat) {
    HudElement<NHUDMobileChatting>()->ShowChatting();
    // The chat frees the cursor as a menu does, yet the buttons have to work here. No frame runs
    // between the touch and the checks, so the chat can't have been closed by one.
    Controls::Instance().isCursorLocked = false;
    stage.Advance(0.3);
    Press(1, CentreOf("reload"));
    Lift(1, CentreOf("reload"));
    EXPECT_EQ(controls->ButtonKeyCode, 'r');
    EXPECT_TRUE(QivClient::CanInputPlayer());
}

TEST_F(TouchControls, ToggleTheScoresByATapAndShowThemWhileTheButtonIsHeld) {
    const auto scores = HudElement<NHUDTabBoard>();
    const glm::vec2 button = CentreOf("common/list");
    // Returns whether the scores are open after the release. While the button is down they have to
    // be open in any case, even during the tap that will close them.
    const auto areScoresOpenAfterHolding = [&](double seconds) {
        Press(1, button);
        EXPECT_TRUE(scores->UiRoot->IsLocallyActive());
        stage.Advance(seconds);
        Lift(1, button);
        return scores->UiRoot->IsLocallyActive();
    };
    constexpr double kTap = 0.1, kLongPress = 1;
    EXPECT_TRUE(areScoresOpenAfterHolding(kTap));
    EXPECT_FALSE(areScoresOpenAfterHolding(kTap)) << "the second tap didn't close the scores";
    // The scores were closed before this press. A long press shows them only until the release,
    // whereas a tap from the same state leaves them open.
    EXPECT_FALSE(areScoresOpenAfterHolding(kLongPress));
    EXPECT_TRUE(areScoresOpenAfterHolding(kTap));
    stage.SendKey(keys::Escape, true);  // the back key of a phone
    stage.RunFrames(1);
    EXPECT_FALSE(scores->UiRoot->IsLocallyActive() || HudElement<NHUDGameMenu>()->IsShown())
        << "the back key didn't close the scores, or also opened the menu";
}

TEST_F(HudTest, OnlyTheFirstFingerOnTheStickMovesThePlayer) {
    StartMatch(ModeIndex_TeamDeath);
    const auto controls = HudElement<NHUDMobileInputUI>();
    using enum TouchEvent::Phase;
    stage.SendTouch(1, Down, {200, 200});
    stage.SendTouch(1, Moved, {220, 200});
    stage.SendTouch(1, Moved, {220, 200});
    // The finger is now 20 pixels beside and 300 above its starting point, about 300.7 in all.
    // Shortened to the radius of 90, the upward part is 89.8, which is why the check below allows
    // 0.5.
    stage.SendTouch(1, Moved, {220, 500});
    stage.SendTouch(2, Down, {300, 300});
    stage.SendTouch(2, Moved, {340, 100});
    stage.SendTouch(2, Moved, {340, 90});
    EXPECT_FLOAT_EQ(controls->_stickPower, 1);
    EXPECT_NEAR(controls->_stickDir.y, 90, 0.5) << "the knob leaves the stick's circle";
    // The second finger never owned the stick, so its release must not stop the player. That of
    // the first finger does.
    stage.SendTouch(2, Up, {340, 90});
    EXPECT_FLOAT_EQ(controls->_stickPower, 1);
    stage.SendTouch(1, Up, {220, 500});
    EXPECT_FLOAT_EQ(controls->_stickPower, 0);
}

}  // namespace
