// What players call out during a match.
#include "tests/client/match_fixtures.h"

namespace {

struct PlayerVoices : HudTest {
    // Lets a player call out that an enemy is there. Returns whether the local player hears the call. The
    // players of this test have no sounds, so the log then mentions a missing one.
    bool IsCallHeard(int player) {
        stage.TakeLog();
        mode->PlayVoiceSound(player, PlayerVoiceType::LocateEnemy);
        return !stage.TakeLog().empty();
    }
};

}  // namespace

TEST_F(PlayerVoices, TeammatesDoNotRepeatACallWithinSeconds) {
    StartMatch(ModeIndex_TeamDeath);
    stage.Advance(7);
    EXPECT_FALSE(IsCallHeard(Foe));
    EXPECT_TRUE(IsCallHeard(Me));
    EXPECT_FALSE(IsCallHeard(Mate));
    stage.Advance(7);
    EXPECT_TRUE(IsCallHeard(Mate));
}
