#include "engine/physics/character_controller.h"

#include "engine/core/maths.h"
#include "engine/core/random.h"
#include "tests/test_app.h"

using namespace engine;

namespace {

// The size of a person in the game, who stands on what is called 0.
constexpr float kHeight = 3.83f, kRadius = 0.8f;
constexpr float kSecond = 60, kSpeed = 10 / kSecond, kPull = 16;

struct Character : testing::Test {
    TestApp stage;
    Ref<CharacterController> body;

    Character() {
        const auto person = Create("person");
        body = person->Add<CharacterController>();
        body->centre = {0, kHeight / 2, 0};
        body->height = kHeight;
        body->radius = kRadius;
        body->stepHeight = 0.8f;
    }
    void Box(const glm::vec3& low, const glm::vec3& high, const glm::vec3& turned = {0, 0, 0}) {
        const auto object = Create("box");
        object->SetPosition((low + high) / 2.0f);
        object->SetRotation(FromEuler(turned));
        const auto box = object->Add<BoxCollider>();
        box->size = high - low;
        box->isStatic = true;
    }
    glm::vec3 At() const { return body->Owner().Global().position; }
    void Put(const glm::vec3& at) { body->Owner().SetPosition(at); }
    // As the game does it: sideways, then down to the ground.
    void Walk(const glm::vec3& direction, int frames) {
        while (frames-- > 0) {
            body->Move(direction * kSpeed);
            body->Move({0, -kPull, 0});
        }
    }
    void RestsAt(float ground) {
        EXPECT_GE(At().y, ground + 0.01f - 1e-3f);
        EXPECT_LE(At().y, ground + 0.02f + 1e-3f);
        EXPECT_TRUE(body->IsGrounded());
    }
};

}  // namespace

TEST_F(Character, RestsJustAboveTheFloorHoweverItGetsThere) {
    Box({-50, -0.1f, -50}, {50, 0, 50});
    for (const float from : {0.0f, 1.0f, 40.0f, -0.185f}) {
        Put({0, from, 0});
        body->Move({0, -1000, 0});
        RestsAt(0);
    }
    Put({0, 0, 0});
    for (int i = 0; i < 1000; ++i) body->Move({0, -0.01f, 0});
    RestsAt(0);
    body->Move({0, 2, 0});
    EXPECT_FALSE(body->IsGrounded());
    body->SetEnabled(false);
    body->Move({0, -2, 0});
    EXPECT_GT(At().y, 2);
}

TEST_F(Character, SlidesAlongWallsAndStopsInCorners) {
    Box({-50, -1, -50}, {50, 0, 50});
    Box({-50, 0, 10}, {50, 8, 11});
    Box({20, 0, -50}, {21, 8, 50});
    Walk(Normalised({1, 0, 1}), 600);
    EXPECT_NEAR(At().z, 10 - kRadius, 0.03f);
    EXPECT_NEAR(At().x, 20 - kRadius, 0.03f);
    const glm::vec3 corner = At();
    Walk(Normalised({1, 0, 0.3f}), 100);
    EXPECT_LT(glm::length(At() - corner), 0.02f);
    Walk({-1, 0, 0}, 60);
    EXPECT_NEAR(corner.x - At().x, 10, 0.05f);
    RestsAt(0);
}

TEST_F(Character, NeverTunnels) {
    Box({-50, -0.1f, -50}, {50, 0, 50});
    Box({-50, 0, 10}, {50, 8, 10.05f});
    Put({0, 0, 0});
    body->Move({0, 0, 1000});
    EXPECT_NEAR(At().z, 10 - kRadius, 0.03f);
    body->Move({20, -1000, 1000});
    EXPECT_LT(At().z, 10);
    EXPECT_GT(At().y, -0.1f);
}

TEST_F(Character, ClimbsStairsAtAnySpeed) {
    Box({-5, -1, -50}, {5, 0, 50});
    for (int step = 0; step < 10; ++step) Box({-5, 0, 5 + step * 1.2f}, {5, (step + 1) * 0.6f, 50});
    for (const float speed : {0.1f, 0.5f, 1.0f, 3.0f}) {
        SCOPED_TRACE(speed);
        Put({0, 0, 0});
        Walk(glm::vec3(0, 0, speed), static_cast<int>(25 / (kSpeed * speed)));
        RestsAt(6);
        EXPECT_GT(At().z, 20);
        Walk(glm::vec3(0, 0, -speed), static_cast<int>(25 / (kSpeed * speed)));
        RestsAt(0);
    }
}

TEST_F(Character, ClimbsSlopesUpToItsLimit) {
    Box({-50, -1, -50}, {50, 0, 50});
    for (const float slope : {20.0f, 40.0f, 50.0f, 70.0f}) {
        SCOPED_TRACE(slope);
        const float x = slope * 10;
        Box({x - 50, -1, -50}, {x + 50, 0, 50});
        // Turned around its middle: its upper face leads up from z 5.
        const float angle = glm::radians(slope);
        const glm::vec3 along{0, std::sin(angle), std::cos(angle)}, up{0, std::cos(angle), -std::sin(angle)};
        const glm::vec3 middle = glm::vec3(x, 0, 5) + along * 10.0f - up;
        Box(middle - glm::vec3(4, 1, 12), middle + glm::vec3(4, 1, 12), {-slope, 0, 0});
        Put({x, 0, 0});
        Walk({0, 0, 1}, 60);
        if (slope < 45) {
            EXPECT_NEAR(At().z, 10, 1.5f);
            EXPECT_GT(At().y, (At().z - 5) * std::tan(angle) - 0.1f);
            const glm::vec3 before = At();
            Walk({0, 0, 0}, 100);  // doesn't slip
            EXPECT_LT(glm::length(At() - before), 0.02f);
        } else {
            EXPECT_LT(At().y, 0.3f);
            Put({x, 6, 8});
            body->Move({0, -20, 0});  // slides down
            EXPECT_LT(At().y, 0.3f);
        }
    }
}

TEST_F(Character, FitsThroughDoors) {
    Box({-50, -1, -50}, {50, 0, 50});
    Box({-50, 0, 10}, {-0.9f, 8, 11});
    Box({0.9f, 0, 10}, {50, 8, 11});
    Box({-50, 4, 10}, {50, 8, 11});
    Put({0.05f, 0, 0});
    Walk({0, 0, 1}, 63);  // stands in it
    EXPECT_NEAR(At().z, 10.5f, 0.1f);
    Walk({0, 0, 0}, 60);
    Walk({1, 0, 0}, 60);
    EXPECT_NEAR(At().z, 10.5f, 0.1f);
    RestsAt(0);
    Walk({0, 0, 1}, 60);
    EXPECT_GT(At().z, 20);
    Walk({0, 0, -1}, 120);
    EXPECT_LT(At().z, 1);
}

TEST_F(Character, IsPushedOutOfWhatItStandsIn) {
    Box({-50, -1, -50}, {50, 0, 50});
    Box({-50, 0, 10}, {50, 8, 11});
    Put({0, -0.5f, 9.7f});
    body->Move({0, 0, 0});
    EXPECT_NEAR(At().z, 10 - kRadius, 0.03f);
    RestsAt(0);
}

TEST_F(Character, PassesItsOwnPartsAndWhatItIgnores) {
    const auto own = Create("hit box", &body->Owner());
    own->SetLocalPosition({0, 2, 0.9f});
    own->Add<BoxCollider>();
    const auto friendly = Create("friend");
    friendly->SetPosition({0, 2, 5});
    body->IgnoreCollision(friendly->Add<SphereCollider>());
    const auto zone = Create("zone");
    zone->SetPosition({0, 2, 10});
    zone->Add<SphereCollider>()->isTrigger = true;
    const auto wall = Create("wall");
    wall->layer = 8;
    wall->SetPosition({0, 2, 15});
    wall->Add<SphereCollider>();
    stage.world.layers.SetCollision(0, 8, false);
    body->Move({0, 0, 20});
    EXPECT_NEAR(At().z, 20, 0.01f);
}

// Anybody who runs and jumps about a full map stays on it, out of its boxes, and gets everywhere.
TEST_F(Character, NeverFallsThroughOrSticksOnAFullMap) {
    constexpr float kHalf = 60;
    Box({-kHalf, -0.5f, -kHalf}, {kHalf, 0, kHalf});
    for (const float side : {-1.0f, 1.0f}) {
        Box({side * kHalf - 1, 0, -kHalf}, {side * kHalf + 1, 90, kHalf});
        Box({-kHalf, 0, side * kHalf - 1}, {kHalf, 90, side * kHalf + 1});
    }
    Random random;
    random.Seed(7);
    for (int i = 0; i < 500; ++i) {
        const glm::vec3 at{random.NextFloat(-kHalf, kHalf), random.NextFloat(0.0f, 3.0f),
                           random.NextFloat(-kHalf, kHalf)};
        const glm::vec3 half{random.NextFloat(0.1f, 3.0f), random.NextFloat(0.1f, 2.0f),
                             random.NextFloat(0.1f, 3.0f)};
        Box(at - half, at + half,
            {random.NextFloat(-40.0f, 40.0f), random.NextFloat(0.0f, 360.0f),
             random.NextFloat(-40.0f, 40.0f)});
    }
    stage.RunFrames(2);
    Put({0, 20, 0});
    glm::vec3 direction{0, 0, 1}, since = At();
    float speed = 0;
    int idle = 0;  // seconds without getting anywhere
    for (int frame = 0; frame < 20000; ++frame) {
        if (frame % 60 == 0) {
            idle = glm::length(At() - since) < 0.05f ? idle + 1 : 0;
            ASSERT_LT(idle, 4) << At().x << " " << At().y << " " << At().z;
            since = At();
            direction = AxisAngle({0, 1, 0}, random.NextFloat(0.0f, 360.0f)) * glm::vec3(0, 0, 1);
            if (frame % 180 == 0) speed = 23;
        }
        speed = body->IsGrounded() && speed < 0 ? -1 : std::max(speed - 50 / kSecond, -40.0f);
        body->Move(direction * kSpeed * 1.5f + glm::vec3(0, speed / kSecond, 0));
        ASSERT_GT(At().y, -0.01f) << frame;
        ASSERT_LT(glm::abs(At().x), kHalf) << frame;
        ASSERT_LT(glm::abs(At().z), kHalf) << frame;
    }
}
