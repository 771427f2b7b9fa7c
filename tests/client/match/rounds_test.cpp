// When a match begins for everybody, and whom the dead may watch.
#include <gtest/gtest.h>

#include "client/match/game_mode.h"
#include "client/match/match_events.h"
#include "client/player/remote/game_3rd_player.h"
#include "tests/test_app.h"

using namespace engine;

namespace {

struct Rounds : testing::Test {
    struct Counting : GameMode {
        int loadingEnds = 0;
        void SendLoadingEnd() override { ++loadingEnds; }
    };
    TestApp stage;
    Counting mode;
};

}  // namespace

TEST_F(Rounds, BeginOnceAllFiguresAreThere) {
    for (const char* user : {"a", "b", "c"}) GameMode::playerDatas()[user]._characterID = 14;
    mode.OnRecevieSetEnterWorld({"a", "b", "c"});
    mode.RemoveCreatingList("a", 14);
    mode.RemoveCreatingList("a", 14);
    mode.RemoveCreatingList("b", 99);
    EXPECT_EQ(mode.loadingEnds, 0);
    mode.RemoveCreatingList("b", 14);
    EXPECT_EQ(mode.loadingEnds, 0);
    std::string said;
    MatchEvents::Instance().chatMessageAdded.Add(
        {&mode, [&](const std::string& line, ChattingType) { said = line; }});
    const auto leaver = mode.Create3rdPlayer("c", 2);
    leaver->ukey = "c";
    mode.OnRecevieSetPlayerOut(2);
    EXPECT_EQ(mode.loadingEnds, 1) << "nobody waits for who has left";
    EXPECT_FALSE(mode.Get3rdPlayer("c"));
    EXPECT_NE(said, "") << "the others are told";
}

TEST_F(Rounds, TheDeadWatchTheNextOneAlive) {
    for (const int index : {0, 3, 5, 8, 9}) {
        const auto player = mode.Create3rdPlayer("key" + std::to_string(index), index);
        player->isParticipate = true;
        player->IsDead = index == 0 || index == 3;
    }
    const auto next = [&](int index) {
        const auto found = mode.GetSurvivalNext3rdPlayer(index);
        return found ? found->playerIndex : -1;
    };
    const auto mate = [&](int team, int index) {
        const auto found = mode.GetSurvivalNext3rdPlayer(team, index);
        return found ? found->playerIndex : -1;
    };
    EXPECT_EQ(next(3), 5);
    EXPECT_EQ(next(9), 5);
    EXPECT_EQ(next(14), 5);
    EXPECT_EQ(mate(0, 3), 5);
    EXPECT_EQ(mate(1, 8), 9);
    EXPECT_EQ(mate(1, 9), 8);
    mode.Get3rdPlayer(5)->IsDead = true;
    EXPECT_EQ(mate(0, 3), -1);
}
