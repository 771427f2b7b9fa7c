// What a match believes of shots and steps.
#include <random>
#include <ranges>

#include "tests/host/offline_host.h"

namespace {

// Starts a match between two enemies: Anna has index 0 and begins at x = -5, Bruno has index 8 and
// begins at x = 5. The tests send what Anna's client would report and judge it by the pushes that
// reach Bruno. The wall they refer to stands at z = 30, from x = -20 to 20.
struct ActionValidation : OfflineHost {
    TestPlayer anna{*this, "Anna"}, bruno{*this, "Bruno"};

    ActionValidation() {
        StartMatch({&anna, &bruno}, R"("eMI":0,"RO":{"GK":100,"GT":1000,"GRW":2})");
        bruno.CountNewPushes("");
    }
    // The height comes last and is 0 unless given, although the JSON has it in the middle. The
    // call returns no verdict; whether the position was accepted shows only in the pushes to the
    // other player.
    static void Go(TestPlayer& who, float x, float z, float y = 0) {
        who.CallGame("UPDATE_VELOCITY_ROTATION", "\"vPos\":{\"x\":" + std::to_string(x) + ",\"y\":" +
                                                     std::to_string(y) + ",\"z\":" + std::to_string(z) + "}");
    }
    static void Shoot(TestPlayer& who, int victim) {  // 30 rounds, 600 a minute
        who.CallGame("UPDATE_FIRE",
                     R"("weaponIndex":1110000005,"bulletList":[{"hitNodeType":1,"hitCharIndex":)" +
                         std::to_string(victim) + "}]");
    }
};

TEST_F(OfflineHost, HarmFadesOnItsWayAndSparesMates) {
    std::string facts = TestHost::TablesJson();
    const std::string rifle = R"("WeaponProperties":[{)";
    // The temporary stream closes the file at the end of this statement, so the changed table is
    // complete before Start() runs. That is why this test uses the plain fixture and not the one
    // that starts a match in its constructor.
    std::ofstream(folder / "host.json")
        << facts.insert(facts.find(rifle) + rifle.size(), R"("DamageFactorByDistance":0.04,)");
    Start();
    TestPlayer anna(*this, "Anna"), bruno(*this, "Bruno"), clara(*this, "Clara");
    StartMatch({&anna, &bruno, &clara}, R"("eMI":0,"RO":{"GK":100,"GT":1000,"GRW":2})");
    const auto taken = [&] { return TestHost::FindJsonValue(anna.LastPush("SYNC_DAMAGE"), "damage"); };
    anna.CallGame("UPDATE_FIRE",
                  R"("weaponIndex":1110000005,"bulletList":[{"hitNodeType":1,"hitCharIndex":8}])");
    // 4 % less for each unit leaves 24 * 0.6 = 14.4, of which 14 is sent.
    EXPECT_EQ(taken(), "14") << "of 24, ten units away";
    anna.CallGame("UPDATE_THROW_GRENADE", R"("weaponIndex":1110000008,"shotPos":{"x":-5,"y":3,"z":0})");
    Advance(3);
    for (const auto& [victim, damage] : {std::pair("8", "18"), {"1", "3"}}) {  // it lies between the two
        anna.CallGame("UPDATE_HIT_GRENADE", std::string(R"("weaponIndex":1110000008,"hitCharIndex":)") +
                                                victim + R"(,"boomPos":{"x":2.5,"y":0,"z":0})");
        EXPECT_EQ(taken(), damage) << victim;
    }
}

TEST_F(ActionValidation, NobodyFiresOnWithoutLoading) {
    const auto fire = [&](int shots) {
        // Each shot is followed by 0.1 seconds, also the last one, which is the pace of 600 rounds
        // a minute. So the rate of fire never holds a shot back, and only the magazine limits the
        // count.
        for (int i = 0; i < shots; ++i, Advance(0.1)) Shoot(anna, 99);
        return bruno.CountNewPushes("SYNC_FIRE");
    };
    EXPECT_EQ(fire(30), 30);
    EXPECT_EQ(fire(5), 0) << "it takes her longer to change the magazine";
    Advance(5);
    bruno.CountNewPushes("");

    // Who changes it early has it full again, even if a broken line has lost the news of it.
    for (const bool isTold : {true, false}) {
        // After these eight shots, 22 rounds are left. The 30 that follow would stop short by
        // eight if the pause of 1.5 seconds, 0.1 of it from the loop in `fire`, didn't count as a
        // reload even when nobody has reported one.
        EXPECT_EQ(fire(8), 8);
        if (isTold) anna.CallGame("UPDATE_RELOAD");
        Advance(1.4);
        if (isTold) anna.CallGame("UPDATE_RELOAD_FINISH");
        EXPECT_EQ(fire(30), 30) << isTold;
        Advance(1.4);
    }
    for (int i = 0; i < 35; ++i, Advance(0.1)) anna.CallGame("UPDATE_FIRE", R"("weaponIndex":1110000011)");
    EXPECT_EQ(bruno.CountNewPushes("SYNC_FIRE"), 35) << "some hold more";
}

TEST_F(ActionValidation, WhatALineHasHeldBackIsNotLost) {
    for (int i = 0; i < 15; ++i) Shoot(anna, 99);
    anna.CallGame("UPDATE_RELOAD");
    anna.CallGame("UPDATE_RELOAD_FINISH");
    for (int i = 0; i < 20; ++i) Shoot(anna, 99);
    // All 35 shots came in one moment. At 0.1 seconds each they take 3.5 seconds, so five seconds
    // leave 1.5 for changing the magazine after the first 15.
    Advance(5);
    EXPECT_EQ(bruno.CountNewPushes("SYNC_FIRE"), 35);

    anna.game.networkDelay = 5;  // nothing has come for so long
    // The last of these positions is x = -60, which is 55 units from the start. At 11 units a
    // second she needs five seconds for it, as many as the delay explains.
    for (int i = 1; i <= 50; ++i) Go(anna, -5 - 1.1f * static_cast<float>(i), 0);
    Advance(2);
    EXPECT_EQ(bruno.CountNewPushes("SYNC_VELOCITY_ROTATION"), 50);
}

TEST_F(ActionValidation, WhoFiresAsSheRunsIsSeenToRun) {
    float x = -5;
    const auto isSeen = [&] {
        Go(anna, x, 0);
        return bruno.CountNewPushes("SYNC_VELOCITY_ROTATION") == 1;
    };
    for (int shot = 0; shot < 20; ++shot) {
        EXPECT_TRUE(isSeen()) << shot;
        Shoot(anna, 99);
        x += 0.03f;  // she bumps against something
        EXPECT_TRUE(isSeen()) << shot;
        for (const float passes : {0.03f, 0.07f}) {  // she looks around, too
            Advance(passes);
            // The two steps of 0.324 and 0.756 units fill the 0.1 seconds between two rounds, at
            // slightly less than the full speed of 11. The step before them took no time at all
            // and has to be shown at once, too.
            x -= 10.8f * passes;
            EXPECT_TRUE(isSeen()) << shot;
        }
    }
}

TEST_F(ActionValidation, NobodyLeapsWhileHeIsHeard) {
    const auto moves = [&](float x) {
        Go(anna, x, 0);
        return bruno.CountNewPushes("SYNC_VELOCITY_ROTATION") == 1;
    };
    for (int i = 0; i < 50; ++i, Advance(0.1)) EXPECT_TRUE(moves(-5 + static_cast<float>(i % 2)));
    EXPECT_FALSE(moves(95)) << "she has stood there for seconds";
    // She was last seen at -4, and the 99 units to 95 take nine seconds at a speed of 11, as long
    // as these 90 reports. One of them may already be accepted, so their results are ignored.
    for (int i = 0; i < 90; ++i, Advance(0.1)) moves(95);
    EXPECT_TRUE(moves(95)) << "nobody is lost for ever";
    EXPECT_FALSE(moves(-5)) << "she says it once, and stands still";
    for (const int seen : {0, 1, 0}) {
        // The position is sent once and then tried again by the host. The 100 units back take 9.1
        // seconds, so it is pushed neither in the first five seconds nor, a second time, in the
        // last five, but in those between.
        Advance(5);
        EXPECT_EQ(bruno.CountNewPushes("SYNC_VELOCITY_ROTATION"), seen);
    }
}

// In one packet she comes to him, stabs, and is back where nobody sees her.
TEST_F(ActionValidation, NobodyIsHitFromWhereNobodyWasSeen) {
    struct Step {
        float x, z, high = 0;
    };
    // At 11 units a second, the 22 units from far away take 2 seconds, and the 46 around the wall
    // 4.2, which lies within the limits given. A way through the wall is only 6 units long, but
    // its least delay of 2 seconds is far more than the 0.5 that these would take.
    const struct {
        const char* how;
        std::vector<Step> way;
        double least, most;  // seconds until it hurts
    } cases[] = {
        {"she stands there", {}, 0, 0.1},
        {"a step", {{4, 33}}, 0, 0.1},
        {"from far away", {{-20, 33}, {2, 33}}, 1.5, 3},
        {"through the wall", {{2, 27}, {2, 33}}, 2, 3},
        {"through it as she jumps", {{2, 27}, {2, 27, 3.3f}, {2, 33, 3.3f}, {2, 33}}, 2, 3.5},
        {"over it, through the air", {{2, 27}, {2, 27, 5}, {2, 33, 5}, {2, 33}}, 0.7, 2},
        {"through it, after a dance", {{2, 27}, {-10, 27}, {2, 27}, {-10, 27}, {2, 27}, {2, 33}}, 2, 7},
        {"around it", {{2, 27}, {22, 27}, {22, 33}, {2, 33}}, 3, 5}};
    for (const auto& [how, way, least, most] : cases) {
        Advance(10);  // he may have to come back
        bruno.game.networkDelay = anna.game.networkDelay = 5;
        Go(bruno, 5, 33);
        const Step home = way.size() > 1 ? way.front() : Step{2, 33};
        Go(anna, home.x, home.z);
        Advance(10);
        // Eight seconds are more than any of these ways takes; the longest has 54 units and needs
        // 4.9. The delay of her line must not be enough to make the stab count at once.
        anna.game.networkDelay = 8;
        for (const Step& step : way) Go(anna, step.x, step.z, step.high);
        bruno.CountNewPushes("");
        anna.CallGame("UPDATE_KNIFE_ATTACK", R"("weaponIndex":1110000007,"hitCharIndex":8,"hitNodeType":1)");
        // The way back starts where she stands and ends at the first point. No time passes between
        // her first step and her last, so the stab lies in the middle of one burst of messages.
        for (const Step& step : way | std::views::reverse) Go(anna, step.x, step.z, step.high);
        const double struck = timers->Now();
        while (bruno.LastPush("SYNC_DAMAGE").empty() && timers->Now() < struck + 10) Advance(0.05);
        // When no damage comes, the wait ends after ten seconds and fails even the most generous
        // limit, 7. This works only because CountNewPushes has discarded the damage of the
        // previous case before the stab.
        const double waited = timers->Now() - struck;
        EXPECT_TRUE(least <= waited && waited <= most) << how << ": " << waited;
    }
    Go(anna, -20, 33);
    Advance(10);
    Go(anna, 2, 33);
    Shoot(anna, 8);
    anna.CallGame("UPDATE_SUICIDE");  // as if he had been faster
    // The reset comes after her death, so only her pending shot could still add damage. Three
    // seconds are the most that a hit after the same 22 units may take in the case "from far
    // away".
    bruno.CountNewPushes("");
    Advance(3);
    EXPECT_EQ(bruno.CountNewPushes("SYNC_DAMAGE"), 0) << "the dead don't shoot";
}

TEST_F(ActionValidation, NobodyFiresTwoGunsAtOnceOrBlowsUpOneGrenadeEverywhere) {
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
    // One grenade explodes once, in one place. The second report puts it beside Anna, ten units
    // from the first, and the third names Bruno again, so two of the three must have no effect.
    for (const auto& [victim, place] : {std::pair("8", "5"), {"0", "-5"}, {"8", "5"}})
        anna.CallGame("UPDATE_HIT_GRENADE", std::string(R"("weaponIndex":1110000008,"hitCharIndex":)") +
                                                victim + ",\"boomPos\":{\"x\":" + place +
                                                ",\"y\":0,\"z\":0}");
    EXPECT_EQ(bruno.CountNewPushes("SYNC_DAMAGE"), 1);
}

// Who throws says whom it hits, and everybody has seen it fly.
TEST_F(ActionValidation, AGrenadeGoesOffWhereItWasThrown) {
    // Bruno stands at `x`, and the explosion is reported there too, so a case can only fail
    // because of its force. With 8900 the grenade gets 90 units far, while 900 isn't enough for
    // 30.
    const struct {
        const char* what;
        glm::vec3 force;
        float x;
        bool hurts;
    } cases[] = {
        {"thrown up", {0, 9000, 0}, 30, false},         {"to him", {8900, 1200, 0}, 90, true},
        {"the other way", {-8900, 1200, 0}, 30, false}, {"too weak", {900, 0, 0}, 30, false},
        {"too strong", {9e8, 0, 0}, 160, false},        {"dropped beside him", {0, -9000, 0}, 5, true}};
    for (const auto& [what, force, x, hurts] : cases) {
        anna.CallGame("UPDATE_SUICIDE");  // she comes back with another one
        for (TestPlayer* each : {&anna, &bruno}) each->game.networkDelay = 5;
        Advance(60);
        Go(anna, 0, 0);
        Go(bruno, x, 0);
        Advance(6);
        bruno.CountNewPushes("");
        char thrown[200];
        std::snprintf(
            thrown, sizeof thrown,
            R"("weaponIndex":1110000008,"shotPos":{"x":0,"y":3,"z":0},"shotVel":{"x":%f,"y":%f,"z":0})",
            force.x, force.y);
        anna.CallGame("UPDATE_THROW_GRENADE", thrown);
        Advance(3.1);
        anna.CallGame("UPDATE_HIT_GRENADE",
                      R"("weaponIndex":1110000008,"hitCharIndex":8,"boomPos":{"y":0,"z":0,"x":)" +
                          std::to_string(x) + "}");
        EXPECT_EQ(bruno.CountNewPushes("SYNC_DAMAGE") == 1, hurts) << what;
    }
}

TEST_F(ActionValidation, AGrenadeHurtsNobodyBeforeItsFuseHasBurnt) {
    anna.CallGame("UPDATE_THROW_GRENADE", R"("weaponIndex":1110000008,"shotPos":{"x":-5,"y":3,"z":0})");
    anna.CallGame("UPDATE_HIT_GRENADE",  // her line has brought both together
                  R"("weaponIndex":1110000008,"hitCharIndex":8,"boomPos":{"x":5,"y":0,"z":0})");
    // The hit was reported together with the throw and is kept until three seconds have passed.
    // Counting at 2.9 and again at 3.1 shows that it comes neither early nor twice.
    Advance(2.9);
    EXPECT_EQ(bruno.CountNewPushes("SYNC_DAMAGE"), 0);
    Advance(0.2);
    EXPECT_EQ(bruno.CountNewPushes("SYNC_DAMAGE"), 1);
}

// Whatever his line does to what he sends: it is slow and uneven, stops for seconds, or breaks.
TEST_F(ActionValidation, WhoRunsHonestlyIsAlwaysBelieved) {
    constexpr double kSends = 0.1;           // seconds
    constexpr float kRuns = 11, kWide = 40;  // units a second, with a knife in his hand, and beside the wall
    for (unsigned seed = 1; seed <= 12; ++seed) {
        std::minstd_rand random(seed);
        const auto draw = [&](double least, double most) {
            return std::uniform_real_distribution(least, most)(random);
        };
        Advance(10);
        anna.game.networkDelay = 5;
        Go(anna, 0, -kWide);
        bruno.CountNewPushes("");
        const double start = timers->Now(), slowest = draw(0.05, 1);
        double heading = 0, free = 0, mended = 0;
        glm::vec2 place(0);
        int arrived = 0;
        // Here `now` follows the sender's clock, while Advance moves the host's. A stall puts the
        // host ahead, and the positions sent meanwhile then arrive in a bunch.
        for (double now = start; now < start + 60; now += kSends) {
            heading += draw(-0.5, 0.5);
            place += glm::vec2(std::cos(heading), std::sin(heading)) * kRuns * static_cast<float>(kSends);
            // At the border a step gets shorter, never longer, so the speed stays within 11 units
            // a second. The reported z lies between -80 and 0, far from the wall.
            place = glm::clamp(place, -kWide, kWide);
            if (free < now && draw(0, 100) < 1) free = now + draw(0.5, 8);  // what he sends waits …
            if (draw(0, 500) < 1) mended = now + draw(8, 20);               // … or is lost
            if (now < mended) continue;
            // Nothing overtakes what was sent before, because the new arrival time is never
            // earlier than the last. Within a bunch the times are equal, and the clock is advanced
            // by 0.
            free = std::max(free, now + draw(0.02, slowest));
            Advance(std::max(free - timers->Now(), 0.0));
            anna.game.OnDataReceived(timers->Now());
            Go(anna, place.x, place.y - kWide);
            ++arrived;
        }
        Advance(2);
        EXPECT_EQ(bruno.CountNewPushes("SYNC_VELOCITY_ROTATION"), arrived) << "seed " << seed;
    }
}

// A wall is no thicker than a board. Past its end one sees an arm of him, or nothing.
TEST_F(ActionValidation, NobodyHitsThroughThinWalls) {
    // With both at the same distance from the wall, the line of sight meets it halfway between the
    // two values: 0 and 22 give 11, and 24 and 24 give 24, past the end. For 19.7 it is 0.3 short
    // of the end, but his body is wide enough to be seen there.
    const struct {
        float from, to;  // beside its middle; it ends at 20
        bool hits;
    } cases[] = {{0, 0, false},      {0, 15, false}, {19.7f, 19.7f, true},
                 {19.5f, 19, false}, {0, 22, false}, {24, 24, true}};
    for (const auto& [from, to, hits] : cases) {
        for (TestPlayer* each : {&anna, &bruno}) each->game.networkDelay = 5;
        Advance(8);
        Go(anna, from, 27);
        Go(bruno, to, 33);
        Advance(8);
        Go(anna, from, 27.1f);
        Go(bruno, to, 33.1f);
        Advance(6);
        bruno.CountNewPushes("");
        Shoot(anna, 8);
        EXPECT_EQ(bruno.CountNewPushes("SYNC_DAMAGE") == 1, hits) << from << " " << to;
        if (from != to) continue;
        Advance(0.3);
        anna.CallGame("UPDATE_KNIFE_ATTACK", R"("weaponIndex":1110000007,"hitCharIndex":8,"hitNodeType":1)");
        EXPECT_EQ(bruno.CountNewPushes("SYNC_DAMAGE") == 1, hits) << "with a knife, " << from;
    }
}

// Over her line she still sees him beside the wall, but not for long.
TEST_F(ActionValidation, WhoHasRunBehindAWallIsHitAsLongAsALineShowsHim) {
    // The time for which he can still be hit is the shooter's delay plus a margin. The first two
    // cases place this margin between one and three seconds; the others would fail without the
    // delay.
    for (const auto& [late, waits, hits] :
         {std::tuple(0, 1.0, true), {0, 3.0, false}, {3, 3.0, true}, {8, 8.0, true}}) {
        for (TestPlayer* each : {&anna, &bruno}) each->game.networkDelay = 5;
        Advance(8);
        Go(anna, 24, 27);
        Go(bruno, 24, 33);
        Advance(8);
        for (const float x : {10.0f, 9.0f, 8.0f}) Go(bruno, x, 33), Advance(waits / 3);
        bruno.CountNewPushes("");
        // Set only now, so the delay applies to her shot. Bruno is at x = 8 by then, and the line
        // to Anna at 24 meets the wall at 16, so without compensation he would be covered.
        anna.game.networkDelay = late;
        Shoot(anna, 8);
        EXPECT_EQ(bruno.CountNewPushes("SYNC_DAMAGE") == 1, hits) << late << " " << waits;
    }
}

// She steps out from behind the wall, shoots once and steps back, or aside, all in a moment.
TEST_F(ActionValidation, WhoeverShootsIsSeenThere) {
    // Her line to Bruno passes z = 30 at 19.15 from x = 18, and at about 19.75 from the second
    // place, both behind the end of the wall at 20. From 19.8, where she shoots, it passes at
    // 20.05. Her next position is held back for 0.2 to 0.4 seconds, longer than the run of less
    // than 2 units takes.
    for (const glm::vec2& hides : {glm::vec2(18, 27), {18.9f, 25.3f}}) {
        anna.game.networkDelay = bruno.game.networkDelay = 5;
        Advance(8);
        Go(anna, 18, 27);
        Go(bruno, 20.3f, 33);
        Advance(8);
        bruno.CountNewPushes("");
        Go(anna, 19.8f, 27);
        Shoot(anna, 8);
        Go(anna, hides.x, hides.y);
        EXPECT_EQ(bruno.CountNewPushes("SYNC_VELOCITY_ROTATION"), 1);
        Advance(0.2);
        EXPECT_EQ(bruno.CountNewPushes("SYNC_VELOCITY_ROTATION"), 0);
        Advance(0.2);
        EXPECT_EQ(bruno.CountNewPushes("SYNC_VELOCITY_ROTATION"), 1);
    }
}

TEST_F(ActionValidation, NobodyStandsInAWallWhereNobodyHitsHim) {
    anna.game.networkDelay = 5;
    // A distance of 1.1 from the wall is enough on either side, but 0.05 is not. The third count
    // would be 2 if the rejected position were pushed after all.
    for (const auto& [z, isFree] : {std::pair(28.9f, true), {30.05f, false}, {31.1f, true}}) {
        Advance(2);
        Go(anna, 0, z);
        EXPECT_EQ(bruno.CountNewPushes("SYNC_VELOCITY_ROTATION") == 1, isFree) << z;
    }
    Advance(2);
    Go(anna, 0, 30, 6);
    EXPECT_EQ(bruno.CountNewPushes("SYNC_VELOCITY_ROTATION"), 1) << "she stands on it";
}

// Behind something higher than he is, one sees only his head, and only while he jumps.
TEST_F(ActionValidation, WhoShowsHimselfByAJumpIsHit) {
    const auto hits = [&] {
        Shoot(anna, 8);
        return bruno.CountNewPushes("SYNC_DAMAGE") == 1;
    };
    for (TestPlayer* each : {&anna, &bruno}) each->game.networkDelay = 5;
    Advance(8);
    Go(anna, 0, -60);
    Go(bruno, 0, 33);
    Advance(8);
    EXPECT_FALSE(hits());
    // The jump has ended before she shoots, and its highest point was reported 0.3 seconds
    // earlier. He is hit where he was a moment ago, since on the ground the wall hides him, as the
    // shot before the jump has shown.
    for (const float high : {0.9f, 1.9f, 1.2f, 0.0f}) {
        Go(bruno, 0, 33, high);
        Advance(0.1);
    }
    EXPECT_TRUE(hits());
}

// She says where it begins, where it bursts, and whom it hurts.
TEST_F(OfflineHost, ARocketStaysOnItsShootersSideOfAWall) {
    TestPlayer anna{*this, "Anna"}, bruno{*this, "Bruno"};
    StartMatch({&anna, &bruno}, R"("eMI":0,"RO":{"GK":100,"GT":1000,"GRW":2,"SPW":true,"SPWT":8})");
    constexpr struct {  // she stands at 27, he at 33, the wall between them ends at 20
        const char* what;
        float side, begins, bursts;
        bool hurts;
    } cases[] = {
        {"begins behind it", 0, 31, 33, false},     {"flies through it", 0, 27, 33, false},
        {"bursts before it", 0, 27, 29.85f, false}, {"begins far from her", 24, 38, 39, false},
        {"flies past it", 24, 27, 33, true},        {"begins a step ahead of her", 24, 29, 33, true}};
    for (const auto& [what, side, begins, bursts, hurts] : cases) {
        for (TestPlayer* each : {&anna, &bruno}) each->game.networkDelay = 5;
        Advance(8);
        ActionValidation::Go(anna, side, 27);
        ActionValidation::Go(bruno, side, 33);
        Advance(8);
        bruno.CountNewPushes("");
        const auto place = [&, side = side](const char* name, float z) {
            return engine::Format(R"(,"{0}":{"x":{1},"y":3.5,"z":{2}})", name, side, z);
        };
        const std::string rocket = R"("WI":1110000215,"weaponIndex":1110000215)";
        // The rocket is aimed at z = 60 in each case, beyond Bruno, and flies at a height of 3.5,
        // which is lower than the wall. So at x = 0 it can't reach him, whatever the two reports
        // that follow claim.
        anna.CallGame("UPDATE_FIRE_LAUNCHER", rocket + place("SP", begins) + place("DP", 60));
        anna.CallGame("UPDATE_EXPLOSION_LAUNCHER", rocket + place("EP", bursts) + ",\"CIL\":[8]");
        anna.CallGame("UPDATE_HIT_GRENADE", rocket + place("boomPos", bursts) + ",\"hitCharIndex\":8");
        EXPECT_EQ(bruno.CountNewPushes("SYNC_DAMAGE"), hurts ? 1 : 0) << what;
    }
}

// But everybody else, also who wins by it: Anna stands beside it.
TEST_F(OfflineHost, TheBombHurtsNobodyBehindAWall) {
    TestPlayer anna{*this, "Anna"}, bruno{*this, "Bruno"};
    StartMatch({&anna, &bruno}, R"("eMI":8,"RO":{"GK":1,"GT":120,"GRW":5})");
    constexpr struct {  // the wall ends at 20, and is 6 high
        float place, high;
        bool ducks, hits;
    } cases[] = {{0, 0, false, false}, {30, 0, false, true}, {0, 3.5f, false, true}, {0, 3.5f, true, false}};
    for (const auto& [place, high, ducks, hits] : cases) {
        anna.CallGame("UPDATE_START_SETUP_C4", "\"SI\":1");
        Advance(7);
        anna.CallGame("UPDATE_FINISH_SETUP_C4",
                      R"("SI":1,"Pos":{"x":1,"y":0,"z":0},"Rot":{"x":0,"y":0,"z":0})");
        bruno.game.networkDelay = 5;
        ActionValidation::Go(bruno, place, 33, high);
        bruno.CallGame("UPDATE_PLAYER_POS_STATE", ducks ? "\"state\":1" : "\"state\":0");
        bruno.CountNewPushes("");
        Advance(43);
        EXPECT_NE(bruno.LastPush("SYNC_ROUND_END").find(R"("winTeam":0,"EndType":1)"), std::string::npos);
        // Anna is always among the victims, so one push is expected even if the wall protects
        // Bruno. Raised by 3.5 he is hit over the wall, unless he ducks.
        EXPECT_EQ(bruno.CountNewPushes("SYNC_DAMAGE"), hits ? 2 : 1)
            << place << ", " << high << ", " << ducks;
        Advance(15);
    }
}

TEST_F(OfflineHost, NobodyWorksAtTheBombFromAfar) {
    TestPlayer anna{*this, "Anna"}, bruno{*this, "Bruno"};
    StartMatch({&anna, &bruno}, R"("eMI":8,"RO":{"GK":1,"GT":120,"GRW":3})");
    // The work is started from 30 and ended at 1, beside the bomb. As the eight seconds between
    // were spent elsewhere, the end must not be accepted at once, but it is kept: after eight more
    // seconds beside the bomb the work is done without another message.
    const auto isDone = [&](TestPlayer& who, const std::string& work, const std::string& place) {
        who.game.networkDelay = 5;
        ActionValidation::Go(who, 30, 0);
        who.CallGame("UPDATE_START_" + work, "\"SI\":1");
        Advance(8);
        ActionValidation::Go(who, 1, 0);
        who.CallGame("UPDATE_FINISH_" + work, "\"SI\":1" + place);
        return anna.LastPush("SYNC_FINISH_" + work) != "";
    };
    EXPECT_FALSE(isDone(anna, "SETUP_C4", R"(,"Pos":{"x":1,"y":0,"z":0},"Rot":{"x":0,"y":0,"z":0})"));
    Advance(8);
    EXPECT_NE(anna.LastPush("SYNC_FINISH_SETUP_C4"), "") << "she has stayed there";
    EXPECT_FALSE(isDone(bruno, "DEFUSE_C4", ""));
    Advance(8);
    EXPECT_NE(anna.LastPush("SYNC_FINISH_DEFUSE_C4"), "");
}

// On her screen he still stands where he was.
TEST_F(ActionValidation, WhoHasJustGoneIsStillHit) {
    const auto hurts = [&](const char* attack, const char* weapon) {
        anna.CallGame(
            attack,
            std::string("\"weaponIndex\":") + weapon +
                R"(,"hitCharIndex":8,"hitNodeType":1,"bulletList":[{"hitNodeType":1,"hitCharIndex":8}])");
        return bruno.CountNewPushes("SYNC_DAMAGE") == 1;
    };
    const auto shot = [&] { return hurts("UPDATE_FIRE", "1110000005"); };
    const auto stabbed = [&] { return hurts("UPDATE_KNIFE_ATTACK", "1110000007"); };
    bruno.game.networkDelay = 5;
    Go(anna, 0, 0);
    Advance(1);
    Go(bruno, 20, 0);
    Advance(1);
    EXPECT_TRUE(stabbed());
    // He left a place five units from her two seconds ago. The stab after one second still
    // counted, so the limit for a line without delay lies between the two.
    Advance(1);
    EXPECT_FALSE(stabbed());

    Go(anna, 0, 20);  // before the wall
    Go(bruno, 5, 15);
    Advance(2);
    Go(bruno, 0, 40);
    Advance(1);
    EXPECT_TRUE(shot());
    Advance(6);
    EXPECT_FALSE(shot());
    Advance(1);
    // Only the height differs from the shot that has just missed: 7 is above the wall, which is 6
    // high.
    Go(bruno, 0, 40, 7);
    EXPECT_TRUE(shot()) << "he stands on it";
}

}  // namespace
