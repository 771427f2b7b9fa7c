// The special attacks of the kinds of zombies.
#include "client/ai/zombieraid/zombie_kinds.h"

#include "client/ai/zombieraid/zombie_missiles.h"
#include "tests/client/ai/zombieraid/zombie_raid_fixtures.h"

using namespace engine;

namespace {

struct ZombieKinds : ZombieRaidTest {};

}  // namespace

TEST_F(ZombieKinds, TheHulkChargesAndTheGhostHitsBack) {
    const auto& hulk = Spawn(kHulk);
    Run(0.2);
    EXPECT_EQ(hulk.Current_State_Name, "SpecialAttack");
    // The table gives the hulk a MoveSpeed of 8, so 16 shows that it charges at twice its walking
    // speed.
    EXPECT_EQ(hulk._Agent->speed, 16);
    ASSERT_TRUE(RunUntil([&] { return hulk._Animator->CurrentState().Is("Attack"); }, 3));
    EXPECT_TRUE(RunUntil([&] { return hulk._Animator->CurrentState().Is("Attack00"); }, 6));
    // Removed here so that the hulk can't attack or report hits while the ghost is tested.
    manager->RemoveAllZombie();

    const auto& ghost = Spawn(kGhost, 101);
    ASSERT_TRUE(RunUntil([&] { return ghost.Current_State_Name == "Attack"; }));
    mode->Create3rdPlayer("other", OtherIndex);
    RespawnPlayer(OtherIndex, PositionOf(ghost) + glm::vec3(5, 0, 0));
    const int healthBefore = ghost._MyInfo.CurHp;
    // AI 1 is the shooter, OtherIndex. The message carries 50 damage and a health of 10, yet the
    // attacking ghost takes over neither: the hit starts its special attack instead.
    ReceivePush("SYNC_RAID_MONSTER_DAMAGE", R"({"UID":101,"AI":1,"MD":50,"MH":10,"WID":0})");
    EXPECT_EQ(ghost._MyInfo.CurHp, healthBefore);
    ASSERT_TRUE(RunUntil([&] { return ghost._Animator->CurrentState().Is("Attack"); }, 3));
    // The shooter stands 5 m away along +x, while the local player is along +z. A value above 0.9
    // means that the ghost has turned to within about 26 degrees of the shooter.
    EXPECT_GT(ghost.Owner().WorldPose().Forward().x, 0.9f)
        << "the ghost doesn't face the player who has shot";
    EXPECT_TRUE(RunUntil([&] { return ghost.Current_State_Name != "SpecialAttack"; }, 4));
}

TEST_F(ZombieKinds, TheEliteSpinsThenFiresMissilesBehindItsShield) {
    const auto missile = Create("missile");
    missile->SetActive(false);
    missile->Add<EliteMissileScript>();
    auto& elite = Spawn<ABREliteZombie>(kElite);
    elite.Missile = missile;
    elite.SpecialAttackTime = 2;
    // An ordinary hit reports 5 x 2 = 10 damage, so the 8 tells a hit of the spin apart from it.
    ASSERT_TRUE(RunUntil([&] { return HasLastRequest("UPDATE_RAID_DAMAGE", "\"D\":8"); }));
    EXPECT_TRUE(elite._Animator->CurrentState().Is("RotatingAttack"));
    // Far out of reach, so that the spin has to run its course and end without a player nearby.
    RespawnPlayer(LocalIndex, {0, 0, -45});
    EXPECT_TRUE(RunUntil([&] { return elite.SpecialAttackRange->Owner().IsActive(); }, 2));
    EXPECT_TRUE(RunUntil([&] { return elite.Current_State_Name == "Move"; }, 3));
    EXPECT_FALSE(elite.SpecialAttackRange->Owner().IsActive()) << "the zone hurts players after the attack";
    // Puts the player right at the elite, so that it can go over to an ordinary attack as soon as
    // it has stopped spinning.
    RespawnPlayer(LocalIndex, PositionOf(elite));
    EXPECT_TRUE(RunUntil([&] { return elite.Current_State_Name == "Attack"; }, 6))
        << "the elite never stops spinning";

    // With 45 % of its health lost and two volleys fired, two more volleys are due, one after the other.
    constexpr int kDamage = 270, kHealthLeft = 330, kUnknownHealth = -1;
    // Calls OnHit directly instead of sending the server's message. With a health of -1 the elite
    // has to work out the loss itself, and its shield comes into play.
    const auto damageElite = [&](int damage, int healthLeft) {
        elite.OnHit(0, LocalIndex, eHitBoxType::Body, damage, healthLeft);
    };
    // The elite has 400 x 1.5 = 600 health, of which 330 are left after the hit of 270. The count
    // of volleys must be set before that hit, because the hit decides at once whether to shoot.
    elite.iShooted = 2;
    damageElite(kDamage, kHealthLeft);
    EXPECT_EQ(elite.Current_State_Name, "MissileShootReady");
    EXPECT_EQ(elite.ShieldHP, 20);
    Run(0.1);
    // The shield takes the whole hit: 20 - 10 = 10, and the health stays at 330.
    damageElite(10, kUnknownHealth);
    EXPECT_EQ(elite.ShieldHP, 10);
    EXPECT_EQ(elite._MyInfo.CurHp, kHealthLeft);
    EXPECT_TRUE(elite.ShieldEffect->IsActive());
    // The shield takes the first 10 of these 40 and breaks. The other 30 go to the health: 330 -
    // 30 = 300.
    damageElite(40, kUnknownHealth);
    EXPECT_EQ(elite._MyInfo.CurHp, 300);
    EXPECT_FALSE(elite.ShieldEffect->IsActive());
    // Back to 45 % lost. At 300 of 600 half of the health would be gone, which could change the
    // number of volleys that are due.
    elite._MyInfo.CurHp = kHealthLeft;
    EXPECT_TRUE(RunUntil([&] { return elite.iShooted == 4; }, 4));
    // The state is checked right when the count reaches 4: the elite leaves it some time after the
    // last volley, not with it.
    EXPECT_EQ(elite.Current_State_Name, "MissileShootReady");
    EXPECT_TRUE(RunUntil([&] { return elite.Current_State_Name == "Move"; }, 4));
    const long hitsBefore = CountRequests("UPDATE_RAID_DAMAGE");
    EXPECT_TRUE(RunUntil([&] { return CountRequests("UPDATE_RAID_DAMAGE") > hitsBefore; }, 3))
        << "the missiles miss a player who stands still";
    stage.TakeLog();  // drops messages about missing effects
}

TEST_F(ZombieKinds, TheExplodingZombieRunsToWhereItsTargetStood) {
    const auto& zombie = Spawn(kExplodingZombie);
    const glm::vec3 targetPosition(0, 0, 4);
    RespawnPlayer(LocalIndex, targetPosition);
    // Long enough for the zombie to pick its goal. The player moves away afterwards, and the
    // zombie must still run to the old place.
    Run(0.5);
    RespawnPlayer(LocalIndex, {4, 0, 8});
    ASSERT_TRUE(RunUntil([&] { return CountRequests("UPDATE_RAID_MONSTER_SUICIDE") > 0; }, 5));
    EXPECT_LT(glm::distance(PositionOf(zombie), targetPosition), 0.5f);
    // The zombie reports its explosion once, however long the server takes to answer, and doesn't
    // hurt the player by itself.
    Run(4);
    EXPECT_EQ(CountRequests("UPDATE_RAID_MONSTER_SUICIDE"), 1);
    EXPECT_EQ(CountRequests("UPDATE_RAID_DAMAGE"), 0);
    // 4 m from where the zombie stands. The following 3.1 s outlast the three seconds of
    // protection after a respawn, which would otherwise hide the damage.
    RespawnPlayer(LocalIndex, {0, 0, 8});
    Run(3.1);
    // The server's message sets off the damage, so the hit is counted after it and not after the
    // zombie's own report.
    KillZombie(kZombieUid);
    EXPECT_EQ(CountRequests("UPDATE_RAID_DAMAGE"), 1);
    stage.TakeLog();
}

TEST_F(ZombieKinds, GroupsWalkTogetherAndReplaceADeadLeader) {
    constexpr int kGroupWave = 9;
    // The table row of wave 9 lists kind 3 with a count of 1. For this kind, one entry makes a
    // group of three, with the uids 0 to 2.
    manager->RunCoroutine(manager->Round(kGroupWave, 0, false));
    EXPECT_EQ(CountRequests("UPDATE_TEST_AI"), 3);
    ASSERT_EQ(manager->GetZombieDict().size(), 3u);
    const auto groupZombie = [&](int uid) {
        return dynamic_cast<ABRSamZacoZombie*>(manager->GetZombieByUID(uid).Get());
    };
    constexpr int kLeft = 1, kRight = 2;
    EXPECT_TRUE(groupZombie(0)->IsLeader);
    EXPECT_EQ(groupZombie(1)->LeftRight, kLeft);
    EXPECT_EQ(groupZombie(2)->LeftRight, kRight);
    RespawnPlayer(LocalIndex, {30, 0, -10});
    // Names a target for the leader alone. The other two must come along because they follow it.
    ReceivePush("SYNC_CHANGE_MONSTER_PICK", R"({"mpi":[{"UID":0,"CI":0}]})");
    Run(3);
    const glm::vec3 leaderPosition = PositionOf(*groupZombie(0));
    EXPECT_GT(leaderPosition.x, 10);
    // The group walks mainly along +x, so its width shows in z: one member about 3 m on either
    // side of the leader.
    EXPECT_NEAR(PositionOf(*groupZombie(1)).z - leaderPosition.z, -3, 1.5f);
    EXPECT_NEAR(PositionOf(*groupZombie(2)).z - leaderPosition.z, 3, 1.5f);

    KillZombie(0);
    EXPECT_TRUE(groupZombie(1)->IsLeader);
    // The remaining member now follows uid 1 but keeps its side, and the old group lives on
    // instead of a second one being made.
    EXPECT_EQ(groupZombie(2)->MasterIDX, 1);
    EXPECT_EQ(groupZombie(2)->LeftRight, kRight) << "a member changed sides with the new leader";
    EXPECT_EQ(ABRSamZacoZombie::Groups().size(), 1u);
    manager->SpawnAI(50, kGroupZombie, 0);
    EXPECT_TRUE(groupZombie(50)->IsLeader) << "a new zombie joined the group of a dead leader";
}
