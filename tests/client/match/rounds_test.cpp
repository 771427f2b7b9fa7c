// When a match begins for everybody, and whom the dead watch.
#include <gtest/gtest.h>

#include "client/match/game_mode.h"
#include "client/match/match_events.h"
#include "client/player/remote/game_3rd_player.h"
#include "tests/test_app.h"

using namespace engine;

namespace {

// Drives a GameMode directly, without a server. CountingMode replaces the message that reports the
// end of loading by a counter, so a test can cross off one character model after the other and see
// at which step the match would begin. The search for the next living player runs on the same
// mode, with players created by hand.
struct Rounds : testing::Test {
    struct CountingMode : GameMode {
        int loadingEndCount = 0;  // how often the server was told that loading has ended
        void SendLoadingEnd() override { ++loadingEndCount; }
    };
    TestApp stage;
    // Declared after the stage, so it is created later and destroyed earlier than the app in which
    // it runs.
    CountingMode mode;
};

}  // namespace

TEST_F(Rounds, LoadingEndsWhenAllCharacterModelsExist) {
    constexpr int kCharacter = 14, kOtherCharacter = 99;
    // The character IDs must be known before the players enter, since a model only counts if it
    // has its player's ID.
    for (const char* user : {"a", "b", "c"}) GameMode::playerDatas()[user]._characterID = kCharacter;
    mode.OnRecevieSetEnterWorld({"a", "b", "c"});
    mode.RemoveCreatingList("a", kCharacter);
    // Reporting the same model twice counts once, and a model of b with another ID doesn't count
    // at all.
    mode.RemoveCreatingList("a", kCharacter);
    mode.RemoveCreatingList("b", kOtherCharacter);
    EXPECT_EQ(mode.loadingEndCount, 0);
    // Now a and b are complete, and only c is still awaited.
    mode.RemoveCreatingList("b", kCharacter);
    EXPECT_EQ(mode.loadingEndCount, 0);
    std::string chatMessage;
    MatchEvents::Instance().chatMessageAdded.Add(
        {&mode, [&](const std::string& text, ChattingType) { chatMessage = text; }});
    const auto leavingPlayer = mode.Create3rdPlayer("c", 2);
    leavingPlayer->ukey = "c";
    // No model of c was ever reported. Its departure alone has to end the loading.
    mode.OnRecevieSetPlayerOut(2);
    EXPECT_EQ(mode.loadingEndCount, 1) << "the match waits for a player who has left";
    EXPECT_FALSE(mode.Get3rdPlayer("c"));
    EXPECT_NE(chatMessage, "") << "the chat doesn't mention that a player has left";
}

TEST_F(Rounds, TheDeadWatchTheNextLivingPlayer) {
    constexpr int kNobody = -1;
    // The indices have gaps, as after departures. 0 and 3 are dead; 5 is in the first team, 8 and
    // 9 are in the second.
    for (const int index : {0, 3, 5, 8, 9}) {
        const auto player = mode.Create3rdPlayer("key" + std::to_string(index), index);
        player->isParticipate = true;
        player->IsDead = index == 0 || index == 3;
    }
    const auto nextPlayer = [&](int index) {
        const auto player = mode.GetSurvivalNext3rdPlayer(index);
        return player ? player->playerIndex : kNobody;
    };
    const auto nextTeammate = [&](int team, int index) {
        const auto player = mode.GetSurvivalNext3rdPlayer(team, index);
        return player ? player->playerIndex : kNobody;
    };
    EXPECT_EQ(nextPlayer(3), 5);
    // The search wraps around at the end and passes over the dead 0 and 3.
    EXPECT_EQ(nextPlayer(9), 5);
    // Nobody has the index 14. The search still starts there and wraps around.
    EXPECT_EQ(nextPlayer(14), 5);
    EXPECT_EQ(nextTeammate(0, 3), 5);
    EXPECT_EQ(nextTeammate(1, 8), 9);
    EXPECT_EQ(nextTeammate(1, 9), 8);
    mode.Get3rdPlayer(5)->IsDead = true;
    // With 5 dead, the first team has nobody left. The search must not move on to 8 or 9 of the
    // other team.
    EXPECT_EQ(nextTeammate(0, 3), kNobody);
}
