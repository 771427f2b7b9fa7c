// How matches check the shots, explosions and movement that clients report, and how they compensate for
// network delays.
#include <random>
#include <ranges>

#include "tests/host/offline_host.h"

namespace {

using MatchActions = OfflineHost;

// Anna (index 0) and Bruno (index 8) are enemies in a running match. The map has a thin wall at z = 30, from
// x = -20 to 20, which is 6 high.
struct ActionValidation : OfflineHost {
    TestPlayer anna{*this, "Anna"}, bruno{*this, "Bruno"};

    ActionValidation() {
        StartMatch({&anna, &bruno}, R"("eMI":0,"RO":{"GK":100,"GT":1000,"GRW":2})");
        // CountNewPushes counts what has come since its previous call, so this one, whose result
        // isn't used, discards the pushes of the match start. The tests repeat it as a reset
        // before the part that they measure.
        bruno.CountNewPushes("");
    }
    static void ReportPosition(TestPlayer& player, float x, float z, float y = 0) {
        player.CallGame("UPDATE_VELOCITY_ROTATION", "\"vPos\":{\"x\":" + std::to_string(x) +
                                                        ",\"y\":" + std::to_string(y) +
                                                        ",\"z\":" + std::to_string(z) + "}");
    }
    // Fires one round of a rifle, which has 30 of them and can fire 600 a minute.
    static void Shoot(TestPlayer& player, int victim) {
        player.CallGame("UPDATE_FIRE",
                        R"("weaponIndex":1110000005,"bulletList":[{"hitNodeType":1,"hitCharIndex":)" +
                            std::to_string(victim) + "}]");
    }
};

TEST_F(MatchActions, DamageFallsWithDistanceAndIsReducedForTeammates) {
    std::string tables = TestHost::TablesJson();
    const std::string firstWeapon = R"("WeaponProperties":[{)";
    // The new field goes right behind the brace that opens the first weapon, and its trailing
    // comma joins it to the fields that follow. The stream is a temporary object, so the file is
    // written and closed at the end of this statement, before Start() runs.
    std::ofstream(folder / "host.json")
        << tables.insert(tables.find(firstWeapon) + firstWeapon.size(), R"("DamageFactorByDistance":0.04,)");
    Start();
    TestPlayer anna(*this, "Anna"), bruno(*this, "Bruno"), clara(*this, "Clara");
    StartMatch({&anna, &bruno, &clara}, R"("eMI":0,"RO":{"GK":100,"GT":1000,"GRW":2})");
    const auto lastDamage = [&] { return TestHost::FindJsonValue(anna.LastPush("SYNC_DAMAGE"), "damage"); };
    anna.CallGame("UPDATE_FIRE",
                  R"("weaponIndex":1110000005,"bulletList":[{"hitNodeType":1,"hitCharIndex":8}])");
    // The factor takes 4 % off for each unit: 24 * (1 - 0.04 * 10) = 14.4, which is sent as 14.
    EXPECT_EQ(lastDamage(), "14") << "the damage isn't reduced from 24 at a distance of ten units";
    anna.CallGame("UPDATE_THROW_GRENADE", R"("weaponIndex":1110000008,"shotPos":{"x":-5,"y":3,"z":0})");
    Advance(3);
    // The grenade lies between Bruno and Clara, who is Anna's team mate.
    for (const auto& [victim, damage] : {std::pair("8", "18"), {"1", "3"}}) {
        anna.CallGame("UPDATE_HIT_GRENADE", std::string(R"("weaponIndex":1110000008,"hitCharIndex":)") +
                                                victim + R"(,"boomPos":{"x":2.5,"y":0,"z":0})");
        EXPECT_EQ(lastDamage(), damage) << victim;
    }
}

TEST_F(ActionValidation, FiringIsOnlyPossibleWithAmmunition) {
    const auto fire = [&](int shots) {
        for (int i = 0; i < shots; ++i, Advance(0.1)) Shoot(anna, 99);
        return bruno.CountNewPushes("SYNC_FIRE");
    };
    EXPECT_EQ(fire(30), 30);
    EXPECT_EQ(fire(5), 0) << "she fired with an empty magazine";
    Advance(5);
    bruno.CountNewPushes("");

    // Reloading early fills the magazine, even if the messages about it were lost with the connection.
    for (const bool isReported : {true, false}) {
        // Eight shots leave 22 rounds, so 30 more can only succeed if the magazine has been
        // refilled. Without reports, the pause alone has to be enough: 0.1 seconds after the last
        // shot and 1.4 more. The same pause at the end of the loop refills the magazine that the
        // 30 shots have emptied.
        EXPECT_EQ(fire(8), 8);
        if (isReported) anna.CallGame("UPDATE_RELOAD");
        Advance(1.4);
        if (isReported) anna.CallGame("UPDATE_RELOAD_FINISH");
        EXPECT_EQ(fire(30), 30) << isReported;
        Advance(1.4);
    }
    for (int i = 0; i < 35; ++i, Advance(0.1)) anna.CallGame("UPDATE_FIRE", R"("weaponIndex":1110000011)");
    EXPECT_EQ(bruno.CountNewPushes("SYNC_FIRE"), 35)
        << "a weapon with a larger magazine was limited to 30 rounds";
}

TEST_F(ActionValidation, DelayedShotsAndMovementAreAccepted) {
    for (int i = 0; i < 15; ++i) Shoot(anna, 99);
    // The 35 shots are more than one magazine holds, so this reload has to count although no time
    // passes between its start and its end.
    anna.CallGame("UPDATE_RELOAD");
    anna.CallGame("UPDATE_RELOAD_FINISH");
    for (int i = 0; i < 20; ++i) Shoot(anna, 99);
    Advance(5);
    EXPECT_EQ(bruno.CountNewPushes("SYNC_FIRE"), 35);

    anna.game.networkDelay = 5;  // no message has arrived for five seconds
    // Fifty steps of 1.1 units lead from x = -5 to -60. At a running speed of 11 units a second
    // that takes five seconds, just as long as the network delay.
    for (int i = 1; i <= 50; ++i) ReportPosition(anna, -5 - 1.1f * static_cast<float>(i), 0);
    Advance(2);
    EXPECT_EQ(bruno.CountNewPushes("SYNC_VELOCITY_ROTATION"), 50);
}

TEST_F(ActionValidation, ShootingDoesNotDelayTheMovementOnOtherClients) {
    float x = -5;
    const auto isShownAtOnce = [&] {
        ReportPosition(anna, x, 0);
        return bruno.CountNewPushes("SYNC_VELOCITY_ROTATION") == 1;
    };
    for (int shot = 0; shot < 20; ++shot) {
        EXPECT_TRUE(isShownAtOnce()) << shot;
        Shoot(anna, 99);
        // No time has passed since the previous position, so a check that compares distance with
        // elapsed time needs some tolerance to let this step through at once.
        x += 0.03f;  // Anna has touched an obstacle
        EXPECT_TRUE(isShownAtOnce()) << shot;
        for (const float duration : {0.03f, 0.07f}) {  // further positions on the way back
            Advance(duration);
            x -= 10.8f * duration;
            EXPECT_TRUE(isShownAtOnce()) << shot;
        }
    }
}

TEST_F(ActionValidation, TeleportingIsRejected) {
    const auto isAccepted = [&](float x) {
        ReportPosition(anna, x, 0);
        return bruno.CountNewPushes("SYNC_VELOCITY_ROTATION") == 1;
    };
    for (int i = 0; i < 50; ++i, Advance(0.1)) EXPECT_TRUE(isAccepted(-5 + static_cast<float>(i % 2)));
    EXPECT_FALSE(isAccepted(95)) << "a jump across the map was accepted";
    // The last accepted position is -4, so 95 is 99 units away, which takes nine seconds at 11
    // units a second. These 90 reports last just as long. Their results don't matter, only that of
    // the next one.
    for (int i = 0; i < 90; ++i, Advance(0.1)) isAccepted(95);
    EXPECT_TRUE(isAccepted(95)) << "a player whose position was rejected can never move again";
    EXPECT_FALSE(isAccepted(-5)) << "a jump across the map was accepted at once";
    // The server tries the rejected position again until it accepts it.
    for (const int newPositions : {0, 1, 0}) {
        // The way back is 100 units long and takes about 9.1 seconds. After five seconds the
        // position is still held back, after ten it has been pushed, and in the last five it must
        // not be pushed again.
        Advance(5);
        EXPECT_EQ(bruno.CountNewPushes("SYNC_VELOCITY_ROTATION"), newPositions);
    }
}

// In a single packet, Anna's client reports that she runs to Bruno, stabs him, and returns to where he can't
// see her.
TEST_F(ActionValidation, AttackersMustHaveBeenVisible) {
    struct Step {
        float x, z, height = 0;
    };
    // The limits fit a speed of 11 units a second: from far away, 22 units take 2 seconds, and
    // around the wall, 20 + 6 + 20 = 46 units take 4.2. Straight through the wall it would be 6
    // units, or about 0.5 seconds, but there the hit has to wait for at least 2. With an empty
    // path she doesn't move at all.
    const struct {
        const char* description;
        std::vector<Step> path;
        double minDelay, maxDelay;  // seconds until Bruno is hurt
    } cases[] = {{"she stands beside him", {}, 0, 0.1},
                 {"a step", {{4, 33}}, 0, 0.1},
                 {"from far away", {{-20, 33}, {2, 33}}, 1.5, 3},
                 {"through the wall", {{2, 27}, {2, 33}}, 2, 3},
                 {"through the wall, jumping", {{2, 27}, {2, 27, 3.3f}, {2, 33, 3.3f}, {2, 33}}, 2, 3.5},
                 {"over the wall, flying", {{2, 27}, {2, 27, 5}, {2, 33, 5}, {2, 33}}, 0.7, 2},
                 {"through the wall, after running to and fro",
                  {{2, 27}, {-10, 27}, {2, 27}, {-10, 27}, {2, 27}, {2, 33}},
                  2,
                  7},
                 {"around the wall", {{2, 27}, {22, 27}, {22, 33}, {2, 33}}, 3, 5}};
    for (const auto& [description, path, minDelay, maxDelay] : cases) {
        Advance(10);  // enough for him to respawn
        bruno.game.networkDelay = anna.game.networkDelay = 5;
        ReportPosition(bruno, 5, 33);
        const Step start = path.size() > 1 ? path.front() : Step{2, 33};
        ReportPosition(anna, start.x, start.z);
        Advance(10);
        // A delay of eight seconds would account for even the longest path, the one to and fro,
        // which has 54 units and takes 4.9 seconds. Bruno must not be hurt before minDelay all the
        // same.
        anna.game.networkDelay = 8;
        for (const Step& step : path) ReportPosition(anna, step.x, step.z, step.height);
        bruno.CountNewPushes("");
        anna.CallGame("UPDATE_KNIFE_ATTACK", R"("weaponIndex":1110000007,"hitCharIndex":8,"hitNodeType":1)");
        for (const Step& step : path | std::views::reverse) ReportPosition(anna, step.x, step.z, step.height);
        const double attackTime = timers->Now();
        while (bruno.LastPush("SYNC_DAMAGE").empty() && timers->Now() < attackTime + 10) Advance(0.05);
        // If Bruno is never hurt, the loop gives up after ten seconds, which is more than the
        // largest maxDelay, 7, so the case fails. The steps of 0.05 seconds are finer than the
        // smallest limit, 0.1.
        const double delay = timers->Now() - attackTime;
        EXPECT_TRUE(minDelay <= delay && delay <= maxDelay) << description << ": " << delay;
    }
    ReportPosition(anna, -20, 33);
    Advance(10);
    ReportPosition(anna, 2, 33);
    // As in the case "from far away", she has just covered 22 units, so Bruno can't be hurt for at
    // least 1.5 seconds. The shot is still pending when she dies.
    Shoot(anna, 8);
    anna.CallGame("UPDATE_SUICIDE");  // as if he had killed her before her shot
    bruno.CountNewPushes("");
    Advance(3);
    EXPECT_EQ(bruno.CountNewPushes("SYNC_DAMAGE"), 0) << "a dead player has shot";
}

TEST_F(ActionValidation, WeaponChangesTakeTimeAndAGrenadeExplodesOnce) {
    // The three guns take turns at each of 20 moments, which makes 60 shots in two seconds. Each
    // shot comes from another gun than the one before it, so the time for changing weapons must
    // hold back most of them.
    for (int i = 0; i < 20; ++i, Advance(0.1))
        for (const char* gun : {"1110000005", "1110000011", "1110000006"})
            anna.CallGame("UPDATE_FIRE", std::string("\"weaponIndex\":") + gun);
    EXPECT_LT(bruno.CountNewPushes("SYNC_FIRE"), 12);

    Advance(10);
    TestPlayer clara(*this, "Clara");
    clara.CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
    clara.CallGame("ANS_INTRUSION_START");
    clara.CallGame("ANS_INTRUSION_LOADING_END");
    Advance(10);
    anna.CallGame("UPDATE_THROW_GRENADE", R"("weaponIndex":1110000008,"shotPos":{"x":-5,"y":3,"z":0})");
    Advance(3);
    // The first report settles where the grenade exploded. The second one names a place ten units
    // away, and the third repeats the first, so only one of the three may cause damage.
    for (const auto& [victim, x] : {std::pair("8", "5"), {"0", "-5"}, {"8", "5"}})
        anna.CallGame("UPDATE_HIT_GRENADE", std::string(R"("weaponIndex":1110000008,"hitCharIndex":)") +
                                                victim + ",\"boomPos\":{\"x\":" + x + ",\"y\":0,\"z\":0}");
    EXPECT_EQ(bruno.CountNewPushes("SYNC_DAMAGE"), 1);
}

// The thrower's client reports whom its grenade hits, but all clients have shown how it was thrown.
TEST_F(ActionValidation, GrenadesExplodeWhereTheyWereThrown) {
    // Each case reports the explosion exactly where Bruno stands, at `x`, so the throw alone
    // decides whether the report is believed. A force of 8900 carries the grenade 90 units far,
    // about a tenth of it not even 30, and an absurdly large one isn't accepted as a reason for
    // 160.
    const struct {
        const char* description;
        glm::vec3 force;
        float x;
        bool isHit;
    } cases[] = {{"thrown up", {0, 9000, 0}, 30, false},
                 {"to him", {8900, 1200, 0}, 90, true},
                 {"in the other direction", {-8900, 1200, 0}, 30, false},
                 {"too weak", {900, 0, 0}, 30, false},
                 {"too strong", {9e8, 0, 0}, 160, false},
                 {"dropped beside him", {0, -9000, 0}, 5, true}};
    for (const auto& [description, force, x, isHit] : cases) {
        anna.CallGame("UPDATE_SUICIDE");  // Anna respawns with another grenade
        for (TestPlayer* player : {&anna, &bruno}) player->game.networkDelay = 5;
        Advance(60);
        ReportPosition(anna, 0, 0);
        ReportPosition(bruno, x, 0);
        Advance(6);
        bruno.CountNewPushes("");
        char fields[200];
        std::snprintf(
            fields, sizeof fields,
            R"("weaponIndex":1110000008,"shotPos":{"x":0,"y":3,"z":0},"shotVel":{"x":%f,"y":%f,"z":0})",
            force.x, force.y);
        anna.CallGame("UPDATE_THROW_GRENADE", fields);
        Advance(3.1);
        anna.CallGame("UPDATE_HIT_GRENADE",
                      R"("weaponIndex":1110000008,"hitCharIndex":8,"boomPos":{"y":0,"z":0,"x":)" +
                          std::to_string(x) + "}");
        EXPECT_EQ(bruno.CountNewPushes("SYNC_DAMAGE") == 1, isHit) << description;
    }
}

TEST_F(ActionValidation, GrenadesHurtNobodyBeforeTheirFuseHasBurnt) {
    anna.CallGame("UPDATE_THROW_GRENADE", R"("weaponIndex":1110000008,"shotPos":{"x":-5,"y":3,"z":0})");
    anna.CallGame("UPDATE_HIT_GRENADE",  // a slow connection delivers both messages together
                  R"("weaponIndex":1110000008,"hitCharIndex":8,"boomPos":{"x":5,"y":0,"z":0})");
    // A report that comes too early isn't dropped but held until the fuse has burnt for three
    // seconds: no damage after 2.9 seconds, one hit after 3.1.
    Advance(2.9);
    EXPECT_EQ(bruno.CountNewPushes("SYNC_DAMAGE"), 0);
    Advance(0.2);
    EXPECT_EQ(bruno.CountNewPushes("SYNC_DAMAGE"), 1);
}

// The connection of an honest player can be slow and uneven, stop for seconds, or break.
TEST_F(ActionValidation, MovementOfHonestPlayersIsAlwaysAccepted) {
    constexpr double kSendInterval = 0.1;  // seconds
    constexpr float kRunSpeed = 11;        // units a second, with a knife in the hand
    constexpr float kHalfWidth = 40;       // half the size of the square in which the player runs around
    for (unsigned seed = 1; seed <= 12; ++seed) {
        std::minstd_rand random(seed);
        const auto draw = [&](double min, double max) {
            return std::uniform_real_distribution(min, max)(random);
        };
        Advance(10);
        anna.game.networkDelay = 5;
        ReportPosition(anna, 0, -kHalfWidth);
        bruno.CountNewPushes("");
        const double start = timers->Now(), maxDelay = draw(0.05, 1);
        double heading = 0, nextDelivery = 0, reconnectedAt = 0;
        glm::vec2 position(0);
        int arrived = 0;
        // `now` is the time at which Anna's client sends, and timers->Now() the time at which the
        // host receives. After a stall the host's clock is ahead of `now` until the client's has
        // caught up.
        for (double now = start; now < start + 60; now += kSendInterval) {
            heading += draw(-0.5, 0.5);
            position += glm::vec2(std::cos(heading), std::sin(heading)) * kRunSpeed *
                        static_cast<float>(kSendInterval);
            // Clamping can only shorten a step, so she never exceeds kRunSpeed. As kHalfWidth is
            // subtracted again when the position is reported, z stays between -80 and 0, and the
            // wall at z = 30 is never in her way.
            position = glm::clamp(position, -kHalfWidth, kHalfWidth);
            if (nextDelivery < now && draw(0, 100) < 1)
                nextDelivery = now + draw(0.5, 8);  // the connection delivers nothing until then
            if (draw(0, 500) < 1) reconnectedAt = now + draw(8, 20);  // the connection is broken until then
            // What is sent while the connection is broken is lost, not delayed, so it must not be
            // counted in `arrived`.
            if (now < reconnectedAt) continue;
            // The maximum keeps the messages in order, because none can arrive before the previous
            // one. After a stall of three seconds, up to 30 positions share one delivery time, and
            // Advance gets 0 for all of them but the first.
            nextDelivery = std::max(nextDelivery, now + draw(0.02, maxDelay));
            Advance(std::max(nextDelivery - timers->Now(), 0.0));
            anna.game.OnDataReceived(timers->Now());
            ReportPosition(anna, position.x, position.y - kHalfWidth);
            ++arrived;
        }
        Advance(2);
        EXPECT_EQ(bruno.CountNewPushes("SYNC_VELOCITY_ROTATION"), arrived) << "seed " << seed;
    }
}

// Beyond the end of the wall, a player may see only an arm of the other one, or nothing.
TEST_F(ActionValidation, ShotsAndKnivesDoNotPassThinWalls) {
    // Anna and Bruno are equally far from the wall, so the line between them crosses it at the
    // mean of both x: at 7.5 for 0 and 15, at 19.25 for 19.5 and 19, at 11 for 0 and 22. At 19.7
    // the line itself still meets the wall, but part of Bruno's body reaches beyond its end.
    const struct {
        float annaX, brunoX;  // the wall ends at 20
        bool isHit;
    } cases[] = {{0, 0, false},      {0, 15, false}, {19.7f, 19.7f, true},
                 {19.5f, 19, false}, {0, 22, false}, {24, 24, true}};
    for (const auto& [annaX, brunoX, isHit] : cases) {
        for (TestPlayer* player : {&anna, &bruno}) player->game.networkDelay = 5;
        Advance(8);
        ReportPosition(anna, annaX, 27);
        ReportPosition(bruno, brunoX, 33);
        Advance(8);
        ReportPosition(anna, annaX, 27.1f);
        ReportPosition(bruno, brunoX, 33.1f);
        // This is longer than the network delay of five seconds, so Anna can't hit him where he
        // stood in the previous case.
        Advance(6);
        bruno.CountNewPushes("");
        Shoot(anna, 8);
        EXPECT_EQ(bruno.CountNewPushes("SYNC_DAMAGE") == 1, isHit) << annaX << " " << brunoX;
        if (annaX != brunoX) continue;
        Advance(0.3);
        anna.CallGame("UPDATE_KNIFE_ATTACK", R"("weaponIndex":1110000007,"hitCharIndex":8,"hitNodeType":1)");
        EXPECT_EQ(bruno.CountNewPushes("SYNC_DAMAGE") == 1, isHit) << "with a knife, " << annaX;
    }
}

// With a delayed connection, Anna still sees Bruno beside the wall for a while.
TEST_F(ActionValidation, LagCompensationLastsAsLongAsTheNetworkDelay) {
    // Without a delay, he can still be hit after one second but not after three, so there is a
    // margin between these two values. The shooter's delay is added to it, which is why three and
    // eight hidden seconds are accepted with delays of the same length.
    for (const auto& [networkDelay, hiddenTime, isHit] :
         {std::tuple(0, 1.0, true), {0, 3.0, false}, {3, 3.0, true}, {8, 8.0, true}}) {
        for (TestPlayer* player : {&anna, &bruno}) player->game.networkDelay = 5;
        Advance(8);
        ReportPosition(anna, 24, 27);
        ReportPosition(bruno, 24, 33);
        Advance(8);
        for (const float x : {10.0f, 9.0f, 8.0f}) ReportPosition(bruno, x, 33), Advance(hiddenTime / 3);
        bruno.CountNewPushes("");
        anna.game.networkDelay = networkDelay;
        Shoot(anna, 8);
        EXPECT_EQ(bruno.CountNewPushes("SYNC_DAMAGE") == 1, isHit) << networkDelay << " " << hiddenTime;
    }
}

// Anna steps out from behind the wall, shoots once and steps back, or aside, all in a moment.
TEST_F(ActionValidation, ShootersStayVisibleWhereTheyHaveShot) {
    // Seen from Bruno at x = 20.3, the line to Anna passes z = 30 at 19.15 while she waits at 18,
    // at 20.05 when she steps out to 19.8, and at about 19.75 from the second hiding place. Only
    // the position from which she shoots lies beyond the end of the wall, at 20.
    for (const glm::vec2& hidingPlace : {glm::vec2(18, 27), {18.9f, 25.3f}}) {
        anna.game.networkDelay = bruno.game.networkDelay = 5;
        Advance(8);
        ReportPosition(anna, 18, 27);
        ReportPosition(bruno, 20.3f, 33);
        Advance(8);
        bruno.CountNewPushes("");
        ReportPosition(anna, 19.8f, 27);
        Shoot(anna, 8);
        ReportPosition(anna, hidingPlace.x, hidingPlace.y);
        EXPECT_EQ(bruno.CountNewPushes("SYNC_VELOCITY_ROTATION"), 1);
        Advance(0.2);
        // The way back, less than 2 units, would take less than 0.2 seconds at running speed. That
        // it is still withheld now, and pushed within the next 0.2 seconds, is due to the shot.
        EXPECT_EQ(bruno.CountNewPushes("SYNC_VELOCITY_ROTATION"), 0);
        Advance(0.2);
        EXPECT_EQ(bruno.CountNewPushes("SYNC_VELOCITY_ROTATION"), 1);
    }
}

TEST_F(ActionValidation, PositionsInsideWallsAreRejected) {
    anna.game.networkDelay = 5;
    // The middle position is rejected for good: the single push expected for 31.1 leaves no room
    // for a late one for 30.05. From 28.9 to 31.1 she needs about 40 units around the end of the
    // wall, or 3.6 seconds, which the delay of five covers.
    for (const auto& [z, isValid] : {std::pair(28.9f, true), {30.05f, false}, {31.1f, true}}) {
        Advance(2);
        ReportPosition(anna, 0, z);
        EXPECT_EQ(bruno.CountNewPushes("SYNC_VELOCITY_ROTATION") == 1, isValid) << z;
    }
    Advance(2);
    ReportPosition(anna, 0, 30, 6);
    EXPECT_EQ(bruno.CountNewPushes("SYNC_VELOCITY_ROTATION"), 1) << "she can't stand on the wall";
}

// Behind an obstacle that is higher than a player, only his head is visible, and only while he jumps.
TEST_F(ActionValidation, JumpingPlayersAreHitAboveTheWall) {
    const auto isHit = [&] {
        Shoot(anna, 8);
        return bruno.CountNewPushes("SYNC_DAMAGE") == 1;
    };
    for (TestPlayer* player : {&anna, &bruno}) player->game.networkDelay = 5;
    Advance(8);
    ReportPosition(anna, 0, -60);
    ReportPosition(bruno, 0, 33);
    Advance(8);
    EXPECT_FALSE(isHit());
    // When Anna shoots again, Bruno is back on the ground, and 0.3 seconds have passed since he
    // reported the height of 1.9. The hit thus depends on his recent positions, not on the latest
    // one.
    for (const float height : {0.9f, 1.9f, 1.2f, 0.0f}) {
        ReportPosition(bruno, 0, 33, height);
        Advance(0.1);
    }
    EXPECT_TRUE(isHit());
}

// The shooter's client reports where the rocket starts, where it explodes, and whom it hits.
TEST_F(MatchActions, RocketsDoNotPassWalls) {
    TestPlayer anna{*this, "Anna"}, bruno{*this, "Bruno"};
    StartMatch({&anna, &bruno}, R"("eMI":0,"RO":{"GK":100,"GT":1000,"GRW":2,"SPW":true,"SPWT":8})");

    // Anna stands at z = 27 and Bruno at z = 33, both at `x`. The wall between them ends at x = 20.
    constexpr struct {
        const char* description;
        float x, start, explosion;  // the z of both points
        bool isHit;
    } cases[] = {{"starts behind the wall", 0, 31, 33, false},
                 {"flies through the wall", 0, 27, 33, false},
                 {"explodes in front of the wall", 0, 27, 29.85f, false},
                 {"starts far from her", 24, 38, 39, false},
                 {"flies past the wall", 24, 27, 33, true},
                 {"starts a step ahead of her", 24, 29, 33, true}};
    for (const auto& [description, x, start, explosion, isHit] : cases) {
        for (TestPlayer* player : {&anna, &bruno}) player->game.networkDelay = 5;
        Advance(8);
        ActionValidation::ReportPosition(anna, x, 27);
        ActionValidation::ReportPosition(bruno, x, 33);
        Advance(8);
        bruno.CountNewPushes("");
        // `x` is a structured binding, which C++17 doesn't allow a lambda to capture by name, so
        // it is copied into a new variable. In the format, only braces around a number are
        // placeholders; those of the JSON stay.
        const auto positionField = [&, x = x](const char* name, float z) {
            return engine::Format(R"(,"{0}":{"x":{1},"y":3.5,"z":{2}})", name, x, z);
        };
        const std::string rocket = R"("WI":1110000215,"weaponIndex":1110000215)";
        anna.CallGame("UPDATE_FIRE_LAUNCHER", rocket + positionField("SP", start) + positionField("DP", 60));
        anna.CallGame("UPDATE_EXPLOSION_LAUNCHER", rocket + positionField("EP", explosion) + ",\"CIL\":[8]");
        anna.CallGame("UPDATE_HIT_GRENADE",
                      rocket + positionField("boomPos", explosion) + ",\"hitCharIndex\":8");
        EXPECT_EQ(bruno.CountNewPushes("SYNC_DAMAGE"), isHit ? 1 : 0) << description;
    }
}

// The explosion hurts everybody else, also the attackers, who win by it: Anna stands beside the bomb.
TEST_F(MatchActions, TheBombHurtsNobodyBehindAWall) {
    TestPlayer anna{*this, "Anna"}, bruno{*this, "Bruno"};
    StartMatch({&anna, &bruno}, R"("eMI":8,"RO":{"GK":1,"GT":120,"GRW":5})");
    constexpr struct {  // the wall ends at x = 20, and is 6 high
        float x, height;
        bool isCrouching, isHit;
    } cases[] = {{0, 0, false, false}, {30, 0, false, true}, {0, 3.5f, false, true}, {0, 3.5f, true, false}};
    for (const auto& [x, height, isCrouching, isHit] : cases) {
        anna.CallGame("UPDATE_START_SETUP_C4", "\"SI\":1");
        Advance(7);
        anna.CallGame("UPDATE_FINISH_SETUP_C4",
                      R"("SI":1,"Pos":{"x":1,"y":0,"z":0},"Rot":{"x":0,"y":0,"z":0})");
        bruno.game.networkDelay = 5;
        ActionValidation::ReportPosition(bruno, x, 33, height);
        bruno.CallGame("UPDATE_PLAYER_POS_STATE", isCrouching ? "\"state\":1" : "\"state\":0");
        bruno.CountNewPushes("");
        Advance(43);
        EXPECT_NE(bruno.LastPush("SYNC_ROUND_END").find(R"("winTeam":0,"EndType":1)"), std::string::npos);
        // Anna is hurt in each case, which makes one push, and Bruno adds the second if the wall
        // doesn't cover him. At a height of 3.5 he rises above it while he stands, but not while
        // he crouches.
        EXPECT_EQ(bruno.CountNewPushes("SYNC_DAMAGE"), isHit ? 2 : 1)
            << x << ", " << height << ", " << isCrouching;
        Advance(15);
    }
}

TEST_F(MatchActions, PlantingAndDefusingNeedAPlayerBesideTheBomb) {
    TestPlayer anna{*this, "Anna"}, bruno{*this, "Bruno"};
    StartMatch({&anna, &bruno}, R"("eMI":8,"RO":{"GK":1,"GT":120,"GRW":3})");
    // The player reports the start at x = 30, 29 units from the bomb, and goes there only just
    // before reporting the end. The eight seconds in between were spent too far away, so the work
    // can't be finished yet.
    const auto isFinished = [&](TestPlayer& player, const std::string& action,
                                const std::string& positionFields) {
        player.game.networkDelay = 5;
        ActionValidation::ReportPosition(player, 30, 0);
        player.CallGame("UPDATE_START_" + action, "\"SI\":1");
        Advance(8);
        ActionValidation::ReportPosition(player, 1, 0);
        player.CallGame("UPDATE_FINISH_" + action, "\"SI\":1" + positionFields);
        return anna.LastPush("SYNC_FINISH_" + action) != "";
    };
    EXPECT_FALSE(isFinished(anna, "SETUP_C4", R"(,"Pos":{"x":1,"y":0,"z":0},"Rot":{"x":0,"y":0,"z":0})"));
    Advance(8);
    // She hasn't reported the end again. The host remembers her report and completes the planting
    // once she has been there for long enough.
    EXPECT_NE(anna.LastPush("SYNC_FINISH_SETUP_C4"), "")
        << "she can't plant the bomb although she has stayed beside it";
    EXPECT_FALSE(isFinished(bruno, "DEFUSE_C4", ""));
    Advance(8);
    EXPECT_NE(anna.LastPush("SYNC_FINISH_DEFUSE_C4"), "");
}

// On Anna's screen, Bruno still stands where he was.
TEST_F(ActionValidation, LagCompensationAllowsHitsOnRecentPositions) {
    const auto isHitBy = [&](const char* attack, const char* weapon) {
        anna.CallGame(
            attack,
            std::string("\"weaponIndex\":") + weapon +
                R"(,"hitCharIndex":8,"hitNodeType":1,"bulletList":[{"hitNodeType":1,"hitCharIndex":8}])");
        return bruno.CountNewPushes("SYNC_DAMAGE") == 1;
    };
    const auto isHitByRifle = [&] { return isHitBy("UPDATE_FIRE", "1110000005"); };
    const auto isHitByKnife = [&] { return isHitBy("UPDATE_KNIFE_ATTACK", "1110000007"); };
    bruno.game.networkDelay = 5;
    ReportPosition(anna, 0, 0);
    Advance(1);
    ReportPosition(bruno, 20, 0);
    // One second ago Bruno stood five units from Anna, within reach of the knife, and now he is 20
    // units away. He can still be stabbed at this moment, but no longer a second later.
    Advance(1);
    EXPECT_TRUE(isHitByKnife());
    Advance(1);
    EXPECT_FALSE(isHitByKnife());

    ReportPosition(anna, 0, 20);  // in front of the wall
    ReportPosition(bruno, 5, 15);
    Advance(2);
    ReportPosition(bruno, 0, 40);
    Advance(1);
    EXPECT_TRUE(isHitByRifle());
    Advance(6);
    EXPECT_FALSE(isHitByRifle());
    Advance(1);
    ReportPosition(bruno, 0, 40, 7);
    EXPECT_TRUE(isHitByRifle()) << "he can't be hit on top of the wall";
}

}  // namespace
