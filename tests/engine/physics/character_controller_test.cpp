/*
 * Moves a character controller through small worlds of static boxes and checks where it ends up:
 * on floors, along walls, on stairs and slopes, in a door and on a random map. The fixture creates
 * the character, and each test adds its boxes, sets a start position and then calls Move directly
 * or through Walk. Expected positions follow from the character's radius and from the walking
 * distance per frame. The ground checks need a downward move just before them, since nothing else
 * pulls the character down.
 */
#include "engine/physics/character_controller.h"

#include "engine/core/maths.h"
#include "engine/core/random.h"
#include "tests/test_app.h"

using namespace engine;

namespace {

constexpr float kHeight = 3.83f, kRadius = 0.8f;  // the size of the game's characters
constexpr float kFramesPerSecond = 60;
// Sixty frames cover 10 units, which is how the frame counts in the tests turn into distances.
constexpr float kWalkSpeed = 10 / kFramesPerSecond;  // per frame
constexpr float kDownwardMove = 16;                  // per frame; keeps characters on the ground
const glm::vec3 kStandStill{0, 0, 0};

// A character controller whose position is at its feet, in a world without ground.
struct CharacterControllerTest : testing::Test {
    TestApp app;
    Ref<CharacterController> controller;

    CharacterControllerTest() {
        controller = Create("character")->Add<CharacterController>();
        // Raising the centre by half the height puts the lower end at the owner's position, so
        // that Position().y can be compared with the height of the ground.
        controller->centre = {0, kHeight / 2, 0};
        controller->height = kHeight;
        controller->radius = kRadius;
        controller->stepHeight = 0.8f;
    }
    // Adds a box between two corners, which is then rotated around its centre.
    static void AddBox(const glm::vec3& min, const glm::vec3& max, const glm::vec3& angles = {0, 0, 0}) {
        const auto object = Create("box");
        object->SetPosition((min + max) / 2.0f);
        object->SetRotation(FromEuler(angles));
        const auto box = object->Add<BoxCollider>();
        box->size = max - min;
        box->isStatic = true;
    }
    // The upper face stays at y = 0 whatever the thickness is.
    static void AddFloor(float thickness = 1) { AddBox({-50, -thickness, -50}, {50, 0, 50}); }

    glm::vec3 Position() const { return controller->Owner().WorldPose().position; }
    void SetPosition(const glm::vec3& position) { controller->Owner().SetPosition(position); }
    // Moves the character as the game does: sideways first, and then down to the ground.
    void Walk(const glm::vec3& direction, int frames) {
        // The direction isn't normalised, so its length acts as a speed factor. Each frame ends
        // with the downward move, so that the position after Walk is one at which the character
        // has been put on the ground.
        for (int frame = 0; frame < frames; ++frame) {
            controller->Move(direction * kWalkSpeed);
            controller->Move({0, -kDownwardMove, 0});
        }
    }
    // Characters stand slightly above the ground, at a distance between 0.01 and 0.02.
    void ExpectStandsAt(float groundHeight) {
        constexpr float kTolerance = 1e-3f;
        EXPECT_GE(Position().y, groundHeight + 0.01f - kTolerance);
        EXPECT_LE(Position().y, groundHeight + 0.02f + kTolerance);
        EXPECT_TRUE(controller->IsGrounded());
    }
};

}  // namespace

TEST_F(CharacterControllerTest, StandsJustAboveTheFloorAfterAnyMove) {
    AddFloor(0.1f);
    // The last height puts the feet below the whole floor, which is only 0.1 thick, while the body
    // still reaches through it. The character has to be lifted back onto the floor instead of
    // falling.
    for (const float startHeight : {0.0f, 1.0f, 40.0f, -0.185f}) {
        SetPosition({0, startHeight, 0});
        controller->Move({0, -1000, 0});
        ExpectStandsAt(0);
    }
    SetPosition({0, 0, 0});
    // The moves add up to 10 units downwards, so even a tiny error per move would let the
    // character sink in.
    for (int i = 0; i < 1000; ++i) controller->Move({0, -0.01f, 0});
    ExpectStandsAt(0);
    controller->Move({0, 2, 0});
    EXPECT_FALSE(controller->IsGrounded());
    controller->SetEnabled(false);
    controller->Move({0, -2, 0});
    // The character was standing at least 0.01 above the floor before it rose by 2, so it is still
    // above 2 unless the disabled controller moves it.
    EXPECT_GT(Position().y, 2) << "a disabled controller has moved";
}

TEST_F(CharacterControllerTest, SlidesAlongWallsAndStopsInCorners) {
    AddFloor();
    AddBox({-50, 0, 10}, {50, 8, 11});
    AddBox({20, 0, -50}, {21, 8, 50});
    // This is 100 units, or about 71 along each axis. The character meets the first wall at z =
    // 9.2, slides along it and stops at x = 19.2 in the corner.
    Walk(Normalised({1, 0, 1}), 600);
    EXPECT_NEAR(Position().z, 10 - kRadius, 0.03f);
    EXPECT_NEAR(Position().x, 20 - kRadius, 0.03f);
    const glm::vec3 corner = Position();
    Walk(Normalised({1, 0, 0.3f}), 100);
    EXPECT_LT(glm::length(Position() - corner), 0.02f);
    Walk({-1, 0, 0}, 60);
    EXPECT_NEAR(corner.x - Position().x, 10, 0.05f) << "the character is slower along a wall";
    ExpectStandsAt(0);
}

TEST_F(CharacterControllerTest, NeverPassesThroughThinWallsOrFloors) {
    AddFloor(0.1f);
    AddBox({-50, 0, 10}, {50, 8, 10.05f});
    SetPosition({0, 0, 0});
    // The whole way is one move, and the wall is only 0.05 thick, so checking for overlaps at the
    // end of the move would miss it.
    controller->Move({0, 0, 1000});
    EXPECT_NEAR(Position().z, 10 - kRadius, 0.03f);
    controller->Move({20, -1000, 1000});
    EXPECT_LT(Position().z, 10);
    EXPECT_GT(Position().y, -0.1f);
}

TEST_F(CharacterControllerTest, ClimbsStairsAtAnySpeed) {
    constexpr int kSteps = 10;
    constexpr float kStepHeight = 0.6f, kStepDepth = 1.2f;
    AddBox({-5, -1, -50}, {5, 0, 50});
    for (int step = 0; step < kSteps; ++step)
        AddBox({-5, 0, 5 + step * kStepDepth}, {5, (step + 1) * kStepHeight, 50});
    for (const float speed : {0.1f, 0.5f, 1.0f, 3.0f}) {
        SCOPED_TRACE(speed);
        // Each speed covers about 25 units: 150 frames at speed 1, but 1500 at speed 0.1. The last
        // step begins at 5 + 9 * 1.2 = 15.8, so the walk ends on the top, at a height of 10 * 0.6
        // = 6.
        const int frames = static_cast<int>(25 / (kWalkSpeed * speed));
        SetPosition({0, 0, 0});
        Walk(glm::vec3(0, 0, speed), frames);
        ExpectStandsAt(6);
        EXPECT_GT(Position().z, 20);
        Walk(glm::vec3(0, 0, -speed), frames);
        ExpectStandsAt(0);
    }
}

TEST_F(CharacterControllerTest, ClimbsSlopesUpToItsLimit) {
    AddFloor();
    for (const float slope : {20.0f, 40.0f, 50.0f, 70.0f}) {
        SCOPED_TRACE(slope);
        const float x = slope * 10;  // a place of its own for each slope
        AddBox({x - 50, -1, -50}, {x + 50, 0, 50});
        // The box is rotated around its centre, so that its upper face begins on the floor at z = 5.
        const float angle = glm::radians(slope);
        const glm::vec3 uphill{0, std::sin(angle), std::cos(angle)};
        const glm::vec3 normal{0, std::cos(angle), -std::sin(angle)};
        // From the line where the slope meets the floor, this goes 10 units uphill and then 1
        // unit, half the box's thickness, below the upper face. As the box is 12 units long on
        // either side, its lower end lies 2 units under the floor and leaves no edge to step over.
        const glm::vec3 centre = glm::vec3(x, 0, 5) + uphill * 10.0f - normal;
        AddBox(centre - glm::vec3(4, 1, 12), centre + glm::vec3(4, 1, 12), {-slope, 0, 0});
        SetPosition({x, 0, 0});
        Walk({0, 0, 1}, 60);
        // The fixture leaves slopeLimit at its default, so that default decides which slopes are
        // expected to be walkable.
        const bool isWalkable = slope < controller->slopeLimit;
        if (isWalkable) {
            EXPECT_NEAR(Position().z, 10, 1.5f);
            // The face is (z - 5) * tan(angle) high, about 4.2 at z = 10 on the slope of 40
            // degrees.
            EXPECT_GT(Position().y, (Position().z - 5) * std::tan(angle) - 0.1f);
            const glm::vec3 before = Position();
            // Standing still includes the downward move of every frame, which must not turn into
            // sliding.
            Walk(kStandStill, 100);
            EXPECT_LT(glm::length(Position() - before), 0.02f) << "the character slips down";
        } else {
            EXPECT_LT(Position().y, 0.3f) << "the character has climbed a steep slope";
            // At z = 8 the face of 50 degrees is about 3.6 high, so the character drops onto it.
            // The face of 70 degrees is about 8.2 high there, so the character starts inside the
            // box. In both cases it has to end up at the bottom.
            SetPosition({x, 6, 8});
            controller->Move({0, -20, 0});
            EXPECT_LT(Position().y, 0.3f) << "the character stands on a steep slope";
        }
    }
}

TEST_F(CharacterControllerTest, FitsThroughDoors) {
    constexpr float kHalfDoorWidth = 0.9f, kDoorHeight = 4;
    AddFloor();
    AddBox({-50, 0, 10}, {-kHalfDoorWidth, 8, 11});
    AddBox({kHalfDoorWidth, 0, 10}, {50, 8, 11});
    AddBox({-50, kDoorHeight, 10}, {50, 8, 11});
    // The door is 1.8 wide and the character 1.6, so starting 0.05 off the middle leaves a gap of
    // only 0.05 on one side.
    SetPosition({0.05f, 0, 0});
    // 63 frames are 10.5 units, which is the middle of the wall's thickness.
    Walk({0, 0, 1}, 63);
    EXPECT_NEAR(Position().z, 10.5f, 0.1f) << "the character doesn't stand in the door";
    Walk(kStandStill, 60);
    Walk({1, 0, 0}, 60);
    EXPECT_NEAR(Position().z, 10.5f, 0.1f) << "the door has pushed the character out";
    ExpectStandsAt(0);
    Walk({0, 0, 1}, 60);
    EXPECT_GT(Position().z, 20);
    Walk({0, 0, -1}, 120);
    EXPECT_LT(Position().z, 1);
}

TEST_F(CharacterControllerTest, IsPushedOutOfOverlappingColliders) {
    AddFloor();
    AddBox({-50, 0, 10}, {50, 8, 11});
    // The feet are 0.5 below the floor and the body reaches 0.5 into the wall. A move of zero has
    // to resolve both overlaps and still find the ground.
    SetPosition({0, -0.5f, 9.7f});
    controller->Move({0, 0, 0});
    EXPECT_NEAR(Position().z, 10 - kRadius, 0.03f);
    ExpectStandsAt(0);
}

TEST_F(CharacterControllerTest, PassesThroughItsOwnPartsIgnoredCollidersAndTriggers) {
    const auto hitBox = Create("hit box", &controller->Owner());
    hitBox->SetLocalPosition({0, 2, 0.9f});
    hitBox->Add<BoxCollider>();
    const auto teammate = Create("teammate");
    teammate->SetPosition({0, 2, 5});
    controller->IgnoreCollision(teammate->Add<SphereCollider>());
    const auto zone = Create("zone");
    zone->SetPosition({0, 2, 10});
    zone->Add<SphereCollider>()->isTrigger = true;
    const auto wallOnOtherLayer = Create("wall");
    wallOnOtherLayer->layer = 8;
    wallOnOtherLayer->SetPosition({0, 2, 15});
    wallOnOtherLayer->Add<SphereCollider>();
    app.world.layers.SetCollision(0, 8, false);
    // All four obstacles lie on this path at the height of the body, so any one that isn't ignored
    // would keep the character from reaching z = 20.
    controller->Move({0, 0, 20});
    EXPECT_NEAR(Position().z, 20, 0.01f);
}

// A character runs and jumps in random directions on a map full of boxes.
TEST_F(CharacterControllerTest, NeverFallsThroughOrGetsStuckOnACrowdedMap) {
    constexpr float kHalfSize = 60;     // half the length of the map
    constexpr float kRunFactor = 1.5f;  // how much faster than walking the character runs
    constexpr float kJumpSpeed = 23, kMaxFallSpeed = 40, kGravity = 50;  // per second
    AddBox({-kHalfSize, -0.5f, -kHalfSize}, {kHalfSize, 0, kHalfSize});
    for (const float side : {-1.0f, 1.0f}) {
        AddBox({side * kHalfSize - 1, 0, -kHalfSize}, {side * kHalfSize + 1, 90, kHalfSize});
        AddBox({-kHalfSize, 0, side * kHalfSize - 1}, {kHalfSize, 90, side * kHalfSize + 1});
    }
    Random random;
    // The fixed seed gives the same map and the same run each time, so a failure can be repeated.
    random.Seed(7);
    for (int i = 0; i < 500; ++i) {
        const glm::vec3 centre{random.NextFloat(-kHalfSize, kHalfSize), random.NextFloat(0.0f, 3.0f),
                               random.NextFloat(-kHalfSize, kHalfSize)};
        const glm::vec3 halfSize{random.NextFloat(0.1f, 3.0f), random.NextFloat(0.1f, 2.0f),
                                 random.NextFloat(0.1f, 3.0f)};
        AddBox(centre - halfSize, centre + halfSize,
               {random.NextFloat(-40.0f, 40.0f), random.NextFloat(0.0f, 360.0f),
                random.NextFloat(-40.0f, 40.0f)});
    }
    app.RunFrames(2);
    // No box reaches this height: the centres are at most 3 high, and no corner is more than about
    // 4.7 away from its centre.
    SetPosition({0, 20, 0});
    glm::vec3 direction{0, 0, 1}, lastPosition = Position();
    float verticalSpeed = 0;
    int secondsWithoutProgress = 0;
    for (int frame = 0; frame < 20000; ++frame) {
        const bool isNewSecond = frame % 60 == 0, jumps = frame % 180 == 0;
        if (isNewSecond) {
            const bool hasMoved = glm::length(Position() - lastPosition) >= 0.05f;
            secondsWithoutProgress = hasMoved ? 0 : secondsWithoutProgress + 1;
            // Each second brings a new direction and every third second a jump, so the character
            // has had several ways to get free before this fails. The check in frame 0 already
            // counts as one second, because the character hasn't moved yet.
            ASSERT_LT(secondsWithoutProgress, 4)
                << "stuck at " << Position().x << " " << Position().y << " " << Position().z;
            lastPosition = Position();
            direction = AxisAngle({0, 1, 0}, random.NextFloat(0.0f, 360.0f)) * glm::vec3(0, 0, 1);
        }
        if (jumps) verticalSpeed = kJumpSpeed;
        // A jump has just made the speed positive, so that the ground found by the previous move
        // doesn't cancel it.
        const bool hasLanded = controller->IsGrounded() && verticalSpeed < 0;
        // On the ground, a speed of -1 keeps pressing the character down a little. In the air it
        // loses 50 / 60 = 0.83 per frame. At the limit of 40 it falls 0.67 per frame, which is
        // more than the floor's thickness of 0.5.
        verticalSpeed =
            hasLanded ? -1 : std::max(verticalSpeed - kGravity / kFramesPerSecond, -kMaxFallSpeed);
        controller->Move(direction * kWalkSpeed * kRunFactor +
                         glm::vec3(0, verticalSpeed / kFramesPerSecond, 0));
        ASSERT_GT(Position().y, -0.01f) << frame;
        // The inner faces of the walls are at 59, so a character at 60 would already be in the
        // middle of a wall.
        ASSERT_LT(glm::abs(Position().x), kHalfSize) << frame;
        ASSERT_LT(glm::abs(Position().z), kHalfSize) << frame;
    }
}
