// Waves, supplies, damage and scores of the older raid.
#include "client/ai/zombieraid/abr_supply.h"
#include "client/ai/zombieraid/zombie_missiles.h"
#include "client/hud/nhud_manager.h"
#include "client/login/my_info.h"
#include "client/net/protocol/action_protocol.h"
#include "client/net/protocol/game_protocol.h"
#include "client/net/protocol/zombie_raid_protocol.h"
#include "client/player/game_player_object.h"
#include "engine/physics/rigid_body.h"
#include "tests/client/ai/zombieraid/zombie_raid_fixtures.h"

using namespace engine;

namespace {

struct ZombieRaid : ZombieRaidTest {
    // Lets the server report damage to the zombie that Spawn() has created. A health of -1 is unknown.
    void DamageZombie(int damage, int healthLeft) {
        // AI is the index of the player who has shot, here the local one, and the damage is
        // credited to it. MH is the health that is left.
        ReceivePush("SYNC_RAID_MONSTER_DAMAGE", R"({"UID":100,"AI":0,"MD":)" + std::to_string(damage) +
                                                    R"(,"MH":)" + std::to_string(healthLeft) +
                                                    R"(,"WID":0})");
    }
};

}  // namespace

// ---- waves ----

TEST_F(ZombieRaid, WavesFollowEachOtherWithTheirSupplies) {
    // Hidden until the second wave, whatever happens in the first.
    const auto crate = stage.AddLayout(R"({"ABRSupply": {"SupplyIndex": 7, "ShowRound": 2}})");
    EXPECT_FALSE(crate->IsActive());
    // WC is the wave, RP the spawn point. Zombie 103 is of an unknown kind.
    ReceivePush("SYNC_RAID_MONSTER_INFO",
                R"({"ml":[{"UID":100,"CI":0,"ID":1,"RP":0,"WC":0},{"UID":101,"CI":0,"ID":1,"RP":9,"WC":0},
                   {"UID":102,"CI":0,"ID":1,"RP":1,"WC":1},{"UID":103,"CI":0,"ID":99,"RP":1,"WC":1}]})");
    // The zombies appear about 2 s after the message. The two runs end just before and just after
    // that moment.
    Run(1.9);
    EXPECT_TRUE(manager->GetZombieDict().empty());
    Run(0.2);
    // Zombies 100 and 101 of wave 0. The spawn point 9 of zombie 101 doesn't exist, as there are
    // just two, but the zombie must appear all the same.
    ASSERT_EQ(manager->GetZombieDict().size(), 2u);
    EXPECT_FALSE(crate->IsActive());
    const auto& zombieInfo = manager->GetZombieByUID(100)->_MyInfo;
    // 400 x 1.5 = 600 health, 5 x 2 = 10 damage, and a rage limit of 50 % of 400 = 200, which the
    // health multiplier doesn't raise.
    EXPECT_EQ(zombieInfo.MaxHp, 600);
    EXPECT_EQ(zombieInfo.DamagePerAmmo, 10);
    EXPECT_EQ(zombieInfo.RageDamageLimit, 200);
    EXPECT_EQ(manager->GetZombieByUID(101)->TargetIdx, LocalIndex);

    mode->Create3rdPlayer("other", OtherIndex);
    // Zombie 102, which spawns in the next wave, gets another target.
    ReceivePush("SYNC_CHANGE_MONSTER_PICK", R"({"mpi":[{"UID":102,"CI":1}]})");
    KillZombie(100);
    // The message comes twice on purpose. The second one must not count as another death.
    KillZombie(100);
    // The body stays for about 3 s: it is still there after 2.5 s and gone after 3.5 s.
    Run(2.5);
    EXPECT_TRUE(manager->GetZombieByUID(100)) << "the body disappeared too early";
    Run(1);
    EXPECT_FALSE(manager->GetZombieByUID(100));
    EXPECT_FALSE(manager->GetZombieByUID(102)) << "the second wave began before the first was dead";
    // The wave started about 2 s into the test, and this run ends at about 33 s, just past the
    // limit of 30 s. Zombie 101 is still alive, so only the limit can have started the second
    // wave.
    Run(27.5);
    ASSERT_TRUE(manager->GetZombieByUID(102)) << "the second wave didn't begin after the time limit";
    // The change of target arrived before the zombie existed, so it had to be remembered until the
    // spawn.
    EXPECT_EQ(manager->GetZombieByUID(102)->TargetIdx, OtherIndex);
    // Four zombies were announced and one has died. The one of an unknown kind is still counted
    // although it never appears.
    EXPECT_EQ(manager->remainEnemy, 3);
    EXPECT_TRUE(crate->IsActive());

    // V is the SupplyIndex of the crate, and CI the player who took it. The crate obeys the
    // server's message even when another player opened it.
    ReceivePush("SYNC_RAID_SUPPLY", R"({"CI":1,"T":1,"V":7,"V1":0})");
    EXPECT_TRUE(crate->IsActive()) << "a reusable supply disappeared";
    crate->Get<ABRSupply>()->IsInfinity = false;
    ReceivePush("SYNC_RAID_SUPPLY", R"({"CI":1,"T":1,"V":7,"V1":0})");
    EXPECT_FALSE(crate->IsActive());

    // The zombies of the first round must not appear again in the next one.
    for (const int uid : {101, 102}) KillZombie(uid);
    // Outlasts the 3 s for which bodies remain, so that the count below includes none of the old
    // zombies.
    Run(4);
    ReceivePush("SYNC_RAID_MONSTER_INFO", R"({"ml":[{"UID":104,"CI":0,"ID":1,"RP":0,"WC":0}]})");
    Run(2.1);
    EXPECT_EQ(manager->GetZombieDict().size(), 1u);
    stage.TakeLog();
}

// ---- what zombies do ----

TEST_F(ZombieRaid, ZombiesFollowAndAttackTheirTarget) {
    const auto& zombie = Spawn(kNormalZombie);
    ASSERT_TRUE(RunUntil([&] { return CountRequests("UPDATE_RAID_DAMAGE") > 0; }));
    // In this message AI is the uid of the zombie and VI the player it hit. In the server's damage
    // message, AI is the player instead.
    EXPECT_TRUE(HasLastRequest("UPDATE_RAID_DAMAGE", R"("AI":100,"D":10,"VI":0)"));
    // The Attack_Range of 5 m with a little tolerance: the zombie hits from there and doesn't walk
    // into the player.
    EXPECT_LT(glm::distance(PositionOf(zombie), {0, 0, 25}), 5.1f);

    // The player appears behind the zombie, and is protected there for a while.
    RespawnPlayer(LocalIndex, PositionOf(zombie) - glm::vec3(0, 0, 4));
    // Lets a blow that was already under way end before the hits are counted.
    Run(0.5);
    const long hitsBefore = CountRequests("UPDATE_RAID_DAMAGE");
    // Together with the half second before, 2.9 s have passed, just less than the protection
    // lasts. The zombie has turned round by then, but its blows must not be reported.
    Run(2.4);
    EXPECT_EQ(CountRequests("UPDATE_RAID_DAMAGE"), hitsBefore);
    EXPECT_LT(zombie.Owner().WorldPose().Forward().z, -0.9f);
    // The player hasn't moved, so the end of the protection is what lets the hits through again.
    EXPECT_TRUE(RunUntil([&] { return CountRequests("UPDATE_RAID_DAMAGE") > hitsBefore; }, 4));

    mode->Get3rdPlayer(LocalIndex)->IsDead = true;
    Run(0.1);
    EXPECT_EQ(zombie.Current_State_Name, "Idle");
    const glm::vec3 idlePosition = PositionOf(zombie);
    Run(2);
    // Compares exactly: an idle zombie must not even drift.
    EXPECT_EQ(PositionOf(zombie), idlePosition);
    mode->Create3rdPlayer("other", OtherIndex);
    RespawnPlayer(OtherIndex, {20, 0, 0});
    // The zombie has to leave its idle state for the new target, even though the old one is still
    // dead.
    ReceivePush("SYNC_CHANGE_MONSTER_PICK", R"({"mpi":[{"UID":100,"CI":1}]})");
    EXPECT_TRUE(RunUntil([&] { return glm::distance(PositionOf(zombie), {20, 0, 0}) < 5; }));
}

TEST_F(ZombieRaid, ZombiesFlinchAndOnlyDieWhenTheServerSaysSo) {
    constexpr int kUnknownHealth = -1;
    auto& zombie = Spawn(kNormalZombie);
    Run(1);
    // The server's health wins: 600 - 10 would be 590, but the zombie takes over the 500.
    DamageZombie(10, 500);
    EXPECT_EQ(zombie._MyInfo.CurHp, 500);
    Run(0.1);
    EXPECT_TRUE(zombie._Animator->CurrentState().Is("Hit"));
    const glm::vec3 positionOfHit = PositionOf(zombie);
    // The flinch lasts 0.5 s. A zombie that kept running at 8 m/s would be more than 6 m away by
    // now.
    Run(0.8);
    EXPECT_LT(glm::distance(PositionOf(zombie), positionOfHit), 0.5f);
    // Without a health from the server the client subtracts: 500 - 10 = 490. The damage saved for
    // the player grows to 10 + 10 = 20.
    DamageZombie(10, kUnknownHealth);
    EXPECT_EQ(zombie._MyInfo.CurHp, 490);
    EXPECT_EQ(zombie.DamageSaver[LocalIndex], 20);
    Run(1);
    EXPECT_TRUE(zombie._Animator->CurrentState().Is("Run")) << "the zombie stands still after a hit";
    // 20 + 190 = 210 exceeds the rage limit of 200, and the saved damage is cleared.
    DamageZombie(190, 300);
    EXPECT_TRUE(zombie.DamageSaver.empty());

    // A health of 0 isn't a death. The client leaves that decision to the server's separate
    // message.
    DamageZombie(300, 0);
    Run(0.1);
    EXPECT_FALSE(zombie.IsDead()) << "the zombie died without a message of the server";
    KillZombie(kZombieUid);
    // Nothing may bring a dead zombie back, not even a change of state that was requested before
    // and arrives late.
    zombie.SetState("Move", true);
    EXPECT_EQ(zombie.Current_State_Name, "Die");
    Run(3.1);
    EXPECT_FALSE(zombie.Owner().IsActive());
    // Compares addresses: the new uid gets the object of the dead zombie. That is why the checks
    // below make sure that it moves and is no longer dead.
    EXPECT_EQ(&Spawn(kNormalZombie, 101), &zombie) << "the model isn't reused";
    Run(1);
    EXPECT_GT(PositionOf(zombie).z, 2);
    EXPECT_FALSE(zombie.IsDead());
}

TEST_F(ZombieRaid, ZombiesJumpAcrossLinks) {
    // A ledge 5 m above the ground, with a link that leads up to it.
    const auto ledge = Create("ledge");
    ledge->layer = stage.world.layers.IndexOf("WorldModel");
    // The box is 5 m high, so its top is at y = 5, level with the upper part of the mesh. It
    // reaches from z = 10 to z = 40.
    ledge->SetPosition({0, 2.5f, 25});
    ledge->Add<BoxCollider>()->size = {40, 5, 30};
    const auto ground = Create("ground with a ledge")->Add<NavGround>();
    // The ground ends at z = 9 and the ledge begins at z = 10. They share no corner, so within
    // this mesh no path leads up without the link.
    ground->mesh = NavMesh::Build({{-50, 0, -50},
                                   {-50, 0, 9},
                                   {50, 0, 9},
                                   {50, 0, -50},
                                   {-20, 5, 10},
                                   {-20, 5, 40},
                                   {20, 5, 40},
                                   {20, 5, 10}},
                                  {0, 1, 2, 0, 2, 3, 4, 5, 6, 4, 6, 7}, {.radius = 1, .height = 4});
    // Leads from z = 7 on the ground to z = 12 on the ledge, as the position of "top" is relative
    // to the link.
    const auto link = stage.AddLayout(R"({"name": "jump", "position": [0, 0, 7], "NavLink": {"end": "top"},
        "children": [{"name": "top", "position": [0, 5, 5]}]})");
    RespawnPlayer(LocalIndex, {0, 5, 35});
    Run(0.1);
    auto& zombie = Spawn(kNormalZombie);
    Run(0.2);
    zombie.FindingTargetActive = false;  // as during a special attack
    ASSERT_TRUE(RunUntil([&] { return zombie._Animator->CurrentState().Is("JumpUp"); }));
    zombie.FindingTargetActive = true;  // the special attack ends during the jump
    // Both conditions are needed: the zombie also runs on the ground, and is high up during the
    // jump, too.
    ASSERT_TRUE(
        RunUntil([&] { return zombie._Animator->CurrentState().Is("Run") && PositionOf(zombie).y > 4; }, 4));
    // The link ends at z = 12, just 2 m behind the edge. The jump must carry the zombie well
    // beyond that.
    EXPECT_GT(PositionOf(zombie).z, 18) << "the zombie landed on the edge";
    EXPECT_TRUE(RunUntil([&] { return zombie.Current_State_Name == "Attack"; }));
    EXPECT_LT(glm::distance(PositionOf(zombie), {0, 5, 35}), 5);

    // A zombie that can't jump marks the link, and stays below.
    auto& otherZombie = Spawn(kNormalZombie, 101);
    otherZombie.CanJump = false;
    // The areas are a bit mask. Without the bit for jumps, the agent finds no path over links in
    // that area, so once the zombie has marked this link it stops trying it.
    otherZombie._Agent->areas = kAllAreas & ~kJumpArea;
    Run(8);
    EXPECT_LT(PositionOf(otherZombie).y, 1);
    EXPECT_EQ(link->Get<NavLink>()->area, kJumpArea);
}

// ---- attacks that the client reports ----

TEST_F(ZombieRaid, ReportsShotsKnivesProjectilesAndExplosions) {
    auto& zombie = Spawn<ABRHostZombie>(kThrowingZombie);
    Run(0.1);
    AttackRayResult hit;
    // Imitates the result of a shot. For a zombie, hitCharIndex holds its uid, and the layer
    // decides whether the hit counts as one on a zombie.
    hit.IsHit = true;
    hit.hitLayer = zombie.Owner().FindInDescendants<HitBox>()->Owner().layer;
    hit.hitCharIndex = kZombieUid;
    EXPECT_TRUE(localPlayer->HitZombie(hit, {}));
    // The shot is accepted but costs no health yet, because the damage comes back from the server.
    EXPECT_EQ(zombie._MyInfo.CurHp, 600);
    hit.hitLayer = stage.world.layers.IndexOf("WorldModel");
    EXPECT_FALSE(localPlayer->HitZombie(hit, {}));
    constexpr int kKnife = 11, kBody = static_cast<int>(eHitBoxType::Body);
    // For a knife the zombie's uid takes the place of a victim, and the request must list it in
    // "ml" with a single shot.
    mode->SendKnifeAttack(*mode->Get3rdPlayer(LocalIndex), 0, kKnife, kZombieUid, kBody, {0, 0, 1});
    EXPECT_TRUE(HasLastRequest("UPDATE_RAID_FIRE", R"("ml":[100])"));
    EXPECT_TRUE(HasLastRequest("UPDATE_RAID_FIRE", R"("weaponIndex":11,"shotCount":1)"));

    // A projectile ends at the first wall or player that it hits. The local player stands at z = 25.
    const auto countHitsOfProjectile = [&](const glm::vec3& direction) {
        // Returns how often the projectile called back. The callback is bound to the projectile,
        // and the object is destroyed after each flight so that it can't disturb the next one.
        int hitCount = 0;
        const auto object = Create("projectile");
        const auto projectile = object->Add<ABRZombieProjectile>();
        projectile->Init({0, 2, 15}, direction, 20, {projectile.Get(), [&] { ++hitCount; }}, kThrowingZombie,
                         kZombieUid);
        Run(1.5);
        Destroy(object);
        return hitCount;
    };
    constexpr glm::vec3 kToFloor{0, -1, 1}, kToPlayer{0, 0, 1}, kAwayFromPlayer{0, 0, -1};
    // From a height of 2 m at 45 degrees, the projectile meets the floor at z = 17, 8 m before the
    // player. It ends there and must not report damage.
    EXPECT_EQ(countHitsOfProjectile(kToFloor), 1);
    EXPECT_EQ(CountRequests("UPDATE_RAID_DAMAGE"), 0);
    EXPECT_EQ(countHitsOfProjectile(kToPlayer), 1);
    EXPECT_EQ(CountRequests("UPDATE_RAID_DAMAGE"), 1);
    EXPECT_EQ(countHitsOfProjectile(kAwayFromPlayer), 0);

    // The zombie throws projectiles, too. Their hits are reported once this client is the room master's.
    zombie.Projectile = Create("projectile");
    // Inactive, so that this object doesn't fly or hit anything itself.
    zombie.Projectile->SetActive(false);
    zombie.Projectile->Add<ABRZombieProjectile>();
    GameRoom::User localUser;
    localUser.RM = true;  // is the room master
    // The client looks up its own entry by this key, so the flag counts for the local player.
    GameRoom::sData().Set(MyInfo::Instance().UKey, localUser);
    // The comma is part of the text, so that values such as 50 don't match.
    EXPECT_TRUE(RunUntil([&] { return HasLastRequest("UPDATE_RAID_DAMAGE", "\"D\":5,"); }));

    // Explosions hurt zombies behind glass, but not behind metal.
    WEAPONINFO grenade;
    grenade.fRange = 10;
    grenade.fAmmoDamage = 50;
    // 5 m from the zombie, well within the range of 10. Distance is therefore never the reason why
    // a report is missing.
    const glm::vec3 explosion = PositionOf(zombie) + glm::vec3(5, 1, 0);
    const auto wall = Create("wall");
    wall->layer = stage.world.layers.IndexOf("WorldModel");
    wall->tag = "Metal";
    // Between the explosion and the zombie, 2 m from the one and 3 m from the other, and large
    // enough that no straight line passes it.
    wall->SetPosition(explosion - glm::vec3(2, 0, 0));
    wall->Add<BoxCollider>()->size = {0.5f, 10, 10};
    const long reportsBefore = CountRequests("UPDATE_RAID_FIRE");
    mode->CheckAIBomb(LocalIndex, grenade, explosion);
    EXPECT_EQ(CountRequests("UPDATE_RAID_FIRE"), reportsBefore);
    wall->tag = "Glass";
    // The glass would let this explosion through, so the index of the other player is what
    // prevents the report. That player's own client sends it.
    mode->CheckAIBomb(OtherIndex, grenade, explosion);
    EXPECT_EQ(CountRequests("UPDATE_RAID_FIRE"), reportsBefore) << "another player's explosion was reported";
    mode->CheckAIBomb(LocalIndex, grenade, explosion);
    EXPECT_EQ(CountRequests("UPDATE_RAID_FIRE"), reportsBefore + 1);
    stage.TakeLog();
}

// ---- supplies, scores and helpers ----

TEST_F(ZombieRaid, OpeningASupplyCrateTakesTime) {
    stage.AddLayout(R"({"NHUDManager": {}, "children": [{"name": "bar", "NHUDProgressBar": {}}]})");
    NHUDManager::instance()->InitIalize();
    SceneObject& player = localPlayer->Owner();
    player.tag = "Player";
    player.SetPosition({0, 0, -30});
    player.Add<GamePlayerObject>();
    // Kinematic, so that neither gravity nor a collision moves the player, just SetPosition.
    player.Add<RigidBody>()->isKinematic = true;
    player.Add<SphereCollider>();
    const auto crate =
        stage.AddLayout(R"({"ABRSupply": {"SupplyIndex": 7, "SupplyType": 0, "IsInfinity": false},
        "BoxCollider": {"isTrigger": true, "size": [4, 4, 4]}})");

    // The crate's trigger reaches 2 m in each direction from the origin, and the player leaves it
    // by 30 m. The short run at the end lets the crate notice that.
    const auto standAtCrate = [&](double seconds) {
        player.SetPosition({0, 1, 0});
        Run(seconds);
        player.SetPosition({0, 0, -30});
        Run(0.1);
    };
    // Opening takes about 10 s, so 9 are too few. The 5 s afterwards would complete it if the time
    // kept running without the player.
    standAtCrate(9);
    Run(5);
    EXPECT_EQ(CountRequests("UPDATE_RAID_SUPPLY"), 0) << "the crate opened although the player left early";
    standAtCrate(10.2);
    EXPECT_EQ(CountRequests("UPDATE_RAID_SUPPLY"), 1);
    EXPECT_TRUE(HasLastRequest("UPDATE_RAID_SUPPLY", R"("T":0,"V":7,"V1":0)"));
    EXPECT_FALSE(crate->IsActive());

    // With a special weapon, the player can't open crates.
    crate->SetActive(true);
    localPlayer->isUsingSpecialWeapon = true;
    // Would be long enough to open the crate, so the weapon is the reason that the count stays at
    // 1.
    standAtCrate(11);
    localPlayer->isUsingSpecialWeapon = false;
    // Now a moment is enough: the same crate opens within 0.1 s.
    crate->Get<ABRSupply>()->IsImmediately = true;
    EXPECT_EQ(CountRequests("UPDATE_RAID_SUPPLY"), 1);
    standAtCrate(0.1);
    EXPECT_EQ(CountRequests("UPDATE_RAID_SUPPLY"), 2);
    stage.TakeLog();
}

TEST_F(ZombieRaid, PlayersAreRankedHealedAndKilled) {
    mode->Create3rdPlayer("other", OtherIndex);
    const auto player = mode->Get3rdPlayer(LocalIndex), otherPlayer = mode->Get3rdPlayer(OtherIndex);
    player->replicationData._score = 5;
    otherPlayer->replicationData._score = 7;
    // The list isn't sorted when scores change, so it must be updated before it is read. The
    // higher score comes first.
    mode->UpdateUserRank();
    EXPECT_EQ(mode->GetUserRankABR(), (std::vector{otherPlayer, player}));
    EXPECT_EQ(mode->GetAllScore(), 12);
    ReceivePush("SYNC_USE_SUPPLY_ITEM", R"({"CI":1,"T":1,"V":80,"C":0})");
    EXPECT_EQ(otherPlayer->replicationData._hp, 80);
    // The killer's index is the uid of a zombie, which belongs to no player and to no zombie that
    // exists here.
    ReceivePush("SYNC_DIE", R"({"charIndex":1,"killerIndex":100})");
    EXPECT_TRUE(otherPlayer->IsDead) << "a death was ignored because the killer is a zombie";

    Spawn(kNormalZombie);
    // A zombie of the kind that forms groups, so that leaving also has to deal with a member of a
    // group.
    Spawn(kGroupZombie, 101);
    mode->ExitWorld();
    EXPECT_TRUE(manager->GetZombieDict().empty());
    EXPECT_EQ(AIManager::CurrentRound(), 0);
    stage.TakeLog();
}

TEST_F(ZombieRaid, ReadsNumberListsAndFindsTheNearestWayPoint) {
    std::vector<int> numbers;
    AIManager::StringToUniqueIntList("3,x,3", numbers, true);
    EXPECT_EQ(numbers, std::vector{3});
    // The list still holds the 3 of the call above at this point, so the two calls must stay in
    // this order.
    AIManager::StringToUniqueIntList("3,x,3", numbers, false);
    EXPECT_EQ(numbers, (std::vector{3, 3, 3}));
    std::string text;
    AIManager::IntListToString({4, 7}, text);
    // A comma follows each number, including the last one.
    EXPECT_EQ(text, "4,7,");
    // The points are at z = 0 and z = -20, so both are 10 m away, and the first one wins the tie.
    // At z = -11 it is 11 m against 9.
    EXPECT_EQ(manager->GetMostShortPosition({0, 0, -10})->Owner().name, "one");
    EXPECT_EQ(manager->GetMostShortPosition({0, 0, -11})->Owner().name, "two");
}
