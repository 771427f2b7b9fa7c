/*
 * Tells from the log whether a voice call was attempted: a mate's repeat stays silent at first,
 * but goes through seven seconds later.
 */
#include "tests/client/match_fixtures.h"

TEST_F(HudTest, NobodyRepeatsWhatAMateHasJustCalled) {
    StartMatch(ModeIndex_TeamDeath);
    const auto calls = [&](int who) {
        stage.TakeLog();
        mode->PlayVoiceSound(who, PlayerVoiceType::LocateEnemy);
        return !stage.TakeLog().empty();  // nobody here has a voice, and that is told
    };
    stage.Advance(7);
    EXPECT_FALSE(calls(Foe));
    EXPECT_TRUE(calls(Me));
    EXPECT_FALSE(calls(Mate));
    stage.Advance(7);
    EXPECT_TRUE(calls(Mate));
}
