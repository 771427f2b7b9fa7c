// The bomb is planted, defused, dropped and thrown, as the server's messages say.
#include "client/match/bomb_game_mode.h"
#include "engine/physics/casts.h"
#include "tests/client/match_fixtures.h"

using namespace engine;

namespace {

// A bomb match on a flat floor. The local player belongs to the team that attacks first.
struct BombMatch : MatchTest {
    BombGameMode* mode = CreateMatch<BombGameMode>(ModeIndex_BombMatch);

    BombMatch() {
        mode->OnRecevieSetEnterMyInfo(0, 0, "me");
        mode->dropedC4 = Create("C4")->Add<C4Script>();
        mode->dropedC4->Init();
        const auto floor = Create("floor");
        floor->layer = stage.world.layers.IndexOf("WorldModel");
        floor->Add<BoxCollider>()->size = {100, 1, 100};
        stage.RunFrames(1);
    }
    glm::vec3 BombPosition() const { return mode->GetDroppedC4Transform()->WorldPose().position; }

    // Players pick the bomb up by touching its trigger, which is larger than the bomb itself.
    bool CanBePickedUp() const {
        const auto collider = mode->GetDroppedC4Transform()->Get<SphereCollider>();
        return collider->isTrigger && collider->radius > 1;
    }
};

}  // namespace

TEST_F(BombMatch, TheBombIsPlantedAndDefusedAndTheTeamsChangeSides) {
    using enum BombGamePlayer::BombRule;
    EXPECT_EQ(mode->LocalBombPlayer()->PlayerRule, Attack);
    ReceivePush("SYNC_FINISH_SETUP_C4", R"({"CI":3,"SI":2,"bombTime":40,"Pos":{"x":5,"y":1,"z":7}})");
    EXPECT_EQ(mode->CurrentBombSite(), BOBMSITE_B);
    EXPECT_TRUE(mode->DroppedC4ActiveSelf());
    EXPECT_EQ(BombPosition(), glm::vec3(5, 1, 7));
    EXPECT_FALSE(CastRay({5, 9, 7}, {0, -1, 0}, 7.5f))
        << "the trigger of the planted bomb stops what is thrown there";
    ReceivePush("SYNC_FINISH_DEFUSE_C4", "{}");
    EXPECT_EQ(mode->CurrentBombSite(), BOBMSITE_NONE);
    EXPECT_FALSE(mode->DroppedC4ActiveSelf());

    // ATS is the team that attacks in the next round.
    ReceivePush("SYNC_ROUND_END", R"({"winTeam":1,"EndType":0,"teamAScore":0,"teamBScore":1,"ATS":0})");
    EXPECT_EQ(mode->LocalBombPlayer()->PlayerRule, Attack);
    EXPECT_EQ(mode->BlueTeamScore, 1);
    ReceivePush("SYNC_ROUND_END", R"({"winTeam":1,"EndType":0,"teamAScore":0,"teamBScore":2,"ATS":1})");
    EXPECT_EQ(mode->LocalBombPlayer()->PlayerRule, Defense);
}

TEST_F(BombMatch, ADroppedBombCanBePickedUpAfterAMoment) {
    mode->c4HavePlayerIndex = 4;
    ReceivePush("SYNC_DROP_C4_POS", R"({"CI":4,"Pos":{"vP":{"x":0,"y":1,"z":0}}})");
    EXPECT_EQ(mode->c4HavePlayerIndex, 4);
    stage.Advance(0.9);
    EXPECT_FALSE(CanBePickedUp());
    stage.Advance(0.2);
    EXPECT_TRUE(CanBePickedUp());

    // With a velocity, the bomb has been thrown.
    ReceivePush("SYNC_DROP_C4_POS",
                R"({"CI":4,"Pos":{"vP":{"x":0,"y":5,"z":0},"vVel":{"x":3,"y":0,"z":0}}})");
    EXPECT_EQ(mode->c4HavePlayerIndex, BombGameMode::NOBODY);
    stage.Advance(0.5);
    EXPECT_FALSE(CanBePickedUp()) << "the bomb can be picked up in flight";
    stage.Advance(4);
    EXPECT_TRUE(CanBePickedUp());
    EXPECT_GT(BombPosition().x, 0.3f);
    EXPECT_LT(BombPosition().y, 1);

    // The local player throws the bomb so gently that it lands nearby, as if a wall had stopped it.
    const std::string nearbyThrow = R"("Pos":{"vP":{"x":0,"y":5,"z":0},"vVel":{"x":0.1,"y":0,"z":0}}})";
    mode->LocalBombPlayer()->SetDeadState(false);
    ReceivePush("SYNC_DROP_C4_POS", R"({"CI":0,)" + nearbyThrow);
    stage.Advance(10);
    EXPECT_FALSE(CanBePickedUp()) << "the thrower would pick the bomb up again at once";
    mode->LocalBombPlayer()->Owner().SetPosition({9, 0, 0});
    stage.Advance(0.1);
    EXPECT_TRUE(CanBePickedUp());

    ReceivePush("SYNC_GET_DROP_C4", R"({"CI":7})");
    EXPECT_EQ(mode->c4HavePlayerIndex, 7);
    EXPECT_FALSE(mode->DroppedC4ActiveSelf());
}
