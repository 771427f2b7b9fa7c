// Rigid bodies, joints, and the callbacks of collisions and triggers.
#include "engine/core/maths.h"
#include "engine/physics/casts.h"
#include "engine/physics/character_controller.h"
#include "engine/physics/character_joint.h"
#include "engine/physics/rigid_body.h"
#include "tests/test_app.h"

using namespace engine;

namespace {

constexpr float kGravity = 9.81f;

// The callbacks that all CollisionListeners have received, like "ball enters zone".
std::vector<std::string> callbacks;

// Writes a callback as one line with the other object first: a listener on the ball that meets the
// floor gives `floor hits ball`. When both sides have a listener, one event gives two lines.
class CollisionListener : public Component {
public:
    int stayCount = 0;  // the number of calls of OnTriggerStay, which `callbacks` doesn't contain

    void OnTriggerEnter(Collider& other) override { Record("enters", other); }
    void OnTriggerStay(Collider&) override { ++stayCount; }
    void OnTriggerExit(Collider& other) override { Record("leaves", other); }
    void OnCollisionEnter(Collider& other) override { Record("hits", other); }

private:
    void Record(const std::string& event, Collider& other) {
        callbacks.push_back(other.Owner().name + " " + event + " " + Owner().name);
    }
};

// An empty world, and functions that fill it with boxes and balls.
struct PhysicsTest : testing::Test {
    using Lines = std::vector<std::string>;

    TestApp app;
    // `callbacks` is global, so lines from an earlier test would otherwise show up in the next.
    PhysicsTest() { callbacks.clear(); }

    Ref<BoxCollider> AddBox(const std::string& name, const glm::vec3& position, const glm::vec3& size) {
        const auto object = Create(name);
        object->SetPosition(position);
        const auto box = object->Add<BoxCollider>();
        box->size = size;
        return box;
    }
    Ref<BoxCollider> AddFloor() { return AddBox("floor", {0, -1, 0}, {100, 2, 100}); }  // with the top at 0
    Ref<RigidBody> AddBall(const glm::vec3& position, float radius = 0.5f) {
        const auto object = Create("ball");
        object->SetPosition(position);
        object->Add<SphereCollider>()->radius = radius;
        return object->Add<RigidBody>();
    }
    static glm::vec3 PositionOf(const Ref<RigidBody>& body) { return body->Owner().WorldPose().position; }

    // Returns the callbacks since the last call, sorted.
    Lines TakeCallbacks() {
        // Sorting lets the tests compare lines without relying on the order in which one frame
        // reports them.
        std::sort(callbacks.begin(), callbacks.end());
        return std::exchange(callbacks, {});
    }
};

struct RigidBodies : PhysicsTest {};
struct TriggerCallbacks : PhysicsTest {};

}  // namespace

TEST_F(RigidBodies, FallAndComeToRest) {
    AddFloor()->isStatic = true;
    const auto ball = AddBall({0, 5, 0});
    ball->Owner().Add<CollisionListener>();
    // After 0.5 s of free fall the speed is 9.81 / 2, and the distance is 9.81 * 0.5 * 0.5 / 2 =
    // 9.81 / 8. The wider tolerance of the position allows for the physics moving in steps.
    app.Advance(0.5);
    EXPECT_NEAR(ball->velocity.y, -kGravity / 2, 0.01f);
    EXPECT_NEAR(PositionOf(ball).y, 5 - kGravity / 8, 0.06f);
    app.Advance(4);
    EXPECT_NEAR(PositionOf(ball).y, 0.5f, 0.02f);
    EXPECT_EQ(TakeCallbacks(), Lines{"floor hits ball"}) << "not exactly one callback for one contact";
    // Lifting the ball ends the contact, so the second landing is a new one and must be reported
    // again.
    ball->Owner().SetPosition({0, 3, 0});
    app.Advance(3);
    EXPECT_EQ(TakeCallbacks(), Lines{"floor hits ball"});
}

TEST_F(RigidBodies, HangFromTheirJoints) {
    const auto hook = AddBall({0, 7, 0}), lamp = AddBall({0, 5, 0});
    hook->isKinematic = true;
    const auto joint = lamp->Owner().Add<CharacterJoint>();
    joint->connectedBody = hook;
    // In the lamp's own space, 2 above it, which is where the hook is: 5 + 2 = 7. The lamp
    // therefore swings at a distance of 2.
    joint->anchor = {0, 2, 0};
    lamp->AddForce({400, 0, 0});
    float widestAngle = 0;
    for (int i = 0; i < 100; ++i) {
        app.RunFrames(1);
        EXPECT_NEAR(glm::distance(PositionOf(lamp), PositionOf(hook)), 2, 0.2f);
        widestAngle = std::max(widestAngle, AngleBetween(PositionOf(lamp) - PositionOf(hook), {0, -1, 0}));
    }
    EXPECT_GT(widestAngle, 20) << "the lamp didn't swing";
    EXPECT_LT(widestAngle, 65) << "the lamp swung farther than its joint allows";
    hook->Owner().SetPosition({10, 7, 0});
    app.Advance(2);
    EXPECT_NEAR(glm::distance(PositionOf(lamp), PositionOf(hook)), 2, 0.2f)
        << "the lamp didn't follow its hook";
    Destroy(joint);
    app.Advance(1);
    EXPECT_LT(PositionOf(lamp).y, 3) << "the lamp still hangs without its joint";
}

TEST_F(RigidBodies, ApplyForcesForOneStep) {
    const auto ball = AddBall({0, 0, 0});
    ball->mass = 3;
    ball->hasGravity = false;
    ball->AddForce({0, 0, 9000});
    app.RunFrames(1);
    // 9000 / 3 is an acceleration of 3000, which makes 60 in one step of 0.02 s. Ten more frames
    // leave it at 60, as the force lasted for that step only.
    EXPECT_NEAR(ball->velocity.z, 60, 0.01f);
    app.RunFrames(10);
    EXPECT_NEAR(ball->velocity.z, 60, 0.01f);
    ball->drag = 1;
    app.Advance(1);
    // With a drag of 1, the speed falls to 1/e of its value in one second: 60 / 2.718 is about 22.
    EXPECT_NEAR(ball->velocity.z, 60 / 2.718f, 0.5f);

    const auto other = AddBall({100, 0, 0});
    other->hasGravity = false;
    // The centre is 5 away, half of the radius, so half of the force acts: 500 for 0.02 s gives 10
    // to a mass of 1.
    other->AddExplosionForce(1000, {95, 0, 0}, 10);
    app.RunFrames(1);
    EXPECT_NEAR(other->velocity.x, 10, 0.01f);
    other->AddExplosionForce(1000, {0, 0, 0}, 10);
    app.RunFrames(1);
    EXPECT_NEAR(other->velocity.x, 10, 0.01f) << "an explosion pushed a body outside its radius";
}

TEST_F(RigidBodies, BounceOffThinWallsAtHighSpeed) {
    AddBox("wall", {0, 0, 10}, {50, 50, 0.2f});
    const auto ball = AddBall({0, 0, 0}, 0.2f);
    ball->Owner().Get<SphereCollider>()->bounce = 0.5f;
    ball->hasGravity = false;
    ball->hasContinuousCollision = true;
    // At this speed the ball covers 4 m in a step of 0.02 s, far more than the wall's 0.2 m, so
    // checking only the positions after each step could miss the wall.
    ball->velocity = {0, 0, 200};
    app.Advance(1);
    EXPECT_LT(PositionOf(ball).z, 10) << "the ball flew through the wall";
    EXPECT_LT(ball->velocity.z, -50) << "the ball didn't bounce";
}

TEST_F(RigidBodies, MoveSmoothlyBetweenPhysicsSteps) {
    constexpr double kFrameDuration = 0.007;  // shorter than a physics step
    constexpr int kFirstFrames = 5;           // until the ball has moved in two physics steps
    const auto ball = AddBall({0, 0, 0});
    ball->hasGravity = false;
    ball->isInterpolated = true;
    ball->velocity = {0, 0, 10};
    double time = 10;
    app.world.RunFrame(time);
    float previousZ = PositionOf(ball).z;
    for (int i = 0; i < 100; ++i) {
        app.world.RunFrame(time += kFrameDuration);
        const float z = PositionOf(ball).z;
        // 10 m/s for 0.007 s make 0.07 m. Without interpolation the ball would stand still in some
        // frames and jump in others, as not every frame has a physics step.
        if (i > kFirstFrames) EXPECT_NEAR(z - previousZ, 0.07f, 0.001f) << i;
        previousZ = z;
    }
}

TEST_F(RigidBodies, PassThroughIgnoredLayersAndColliders) {
    const auto floor = AddFloor();
    floor->Owner().layer = 8;
    const auto onOtherLayer = AddBall({0, 1, 0}), ignoresFloor = AddBall({5, 1, 0}),
               normal = AddBall({10, 1, 0});
    onOtherLayer->Owner().layer = 5;
    app.world.layers.SetCollision(5, 8, false);
    // Set on the ball's collider, but asked of the floor's below: ignoring works in both
    // directions.
    ignoresFloor->Owner().Get<Collider>()->IgnoreCollision(Ref<Collider>(floor));
    EXPECT_TRUE(floor->IgnoresCollision(*ignoresFloor->Owner().Get<Collider>()));
    app.Advance(2);
    EXPECT_LT(PositionOf(onOtherLayer).y, -5);
    EXPECT_LT(PositionOf(ignoresFloor).y, -5);
    EXPECT_GT(PositionOf(normal).y, 0);
}

TEST_F(RigidBodies, ConsistOfAllCollidersBelowThem) {
    AddFloor();
    const auto hammer = Create("hammer");
    hammer->SetPosition({0, 4, 0});
    const auto head = AddBox("head", {0, 5, 0}, {1, 1, 1});
    head->Owner().SetParent(hammer);
    const auto handle = AddBox("handle", {0, 3, 0}, {0.2f, 4, 0.2f});
    handle->Owner().SetParent(hammer);
    const auto body = hammer->Add<RigidBody>();
    // Keeps the hammer from tipping over, which would spoil the heights below. The handle is 4
    // long, so its centre comes to rest at 2, and the head's 2 above that.
    body->isRotationLocked = true;
    app.Advance(2);
    EXPECT_NEAR(handle->Owner().WorldPose().position.y, 2, 0.05f) << "the hammer doesn't stand on its handle";
    EXPECT_NEAR(head->Owner().WorldPose().position.y, 4, 0.05f);
    EXPECT_EQ(CastRay({0, 10, 0}, {0, -1, 0}).Object().name, "head");
}

TEST_F(RigidBodies, FallWhenTheirColliderIsDisabledAtRest) {
    AddFloor()->isStatic = true;
    const auto ball = AddBall({0, 0.5f, 0});
    // Five seconds let the ball settle, so that disabling the collider has to set a resting body
    // in motion again. 0.5 s of fall then take it from 0.5 to about -0.7.
    app.Advance(5);
    ball->Owner().Get<SphereCollider>()->SetEnabled(false);
    app.Advance(0.5);
    EXPECT_LT(PositionOf(ball).y, -0.5f) << "the ball still lies on the floor";
}

TEST_F(TriggerCallbacks, ReportEnteringStayingAndLeaving) {
    const auto zone = AddBox("zone", {0, 0, 0}, {4, 4, 4});
    zone->isTrigger = zone->isStatic = true;
    const auto listener = zone->Owner().Add<CollisionListener>();
    // The map reaches into the zone, but both are static, so no callback is expected for this
    // pair.
    AddBox("map", {0, -2, 0}, {50, 1, 50})->isStatic = true;
    const auto walker = Create("walker");
    walker->SetPosition({20, 0, 0});
    walker->Add<CharacterController>();
    walker->Add<CollisionListener>();
    app.RunFrames(3);
    EXPECT_EQ(TakeCallbacks(), Lines{});

    walker->SetPosition({0, 0, 0});
    app.RunFrames(1);
    EXPECT_EQ(TakeCallbacks(), (Lines{"walker enters zone", "zone enters walker"}));
    // The frame that reports the entering doesn't count as staying; each of the next five frames
    // does.
    EXPECT_EQ(listener->stayCount, 0);
    app.RunFrames(5);
    EXPECT_EQ(listener->stayCount, 5);
    walker->SetPosition({20, 0, 0});
    app.RunFrames(1);
    EXPECT_EQ(TakeCallbacks(), (Lines{"walker leaves zone", "zone leaves walker"}));
}

// Colliders can also begin or end to overlap when their settings change.
TEST_F(TriggerCallbacks, FollowChangesOfColliders) {
    const auto zone = AddBox("zone", {0, 0, 0}, {4, 4, 4});
    zone->isTrigger = true;
    zone->Owner().Add<CollisionListener>();
    const auto ball = Create("ball");
    const auto sphere = ball->Add<SphereCollider>();
    app.RunFrames(1);
    EXPECT_EQ(TakeCallbacks(), Lines{"ball enters zone"});

    // Disabling a collider reports no leaving, but enabling it again reports a new entering, even
    // if both happen within one frame.
    zone->SetEnabled(false);
    app.RunFrames(1);
    EXPECT_EQ(TakeCallbacks(), Lines{});
    zone->SetEnabled(true);
    app.RunFrames(1);
    EXPECT_EQ(TakeCallbacks(), Lines{"ball enters zone"});
    zone->SetEnabled(false);
    zone->SetEnabled(true);
    app.RunFrames(1);
    EXPECT_EQ(TakeCallbacks(), Lines{"ball enters zone"});

    // Unlike disabling, a layer that no longer collides does report the leaving. The zone is on
    // layer 0.
    ball->layer = 5;
    app.world.layers.SetCollision(0, 5, false);
    app.RunFrames(1);
    EXPECT_EQ(TakeCallbacks(), Lines{"ball leaves zone"});
    ball->layer = 6;
    app.RunFrames(1);
    EXPECT_EQ(TakeCallbacks(), Lines{"ball enters zone"});

    // The zone ends at 2, so the ball at 4 is outside until a radius of 3 lets it reach 1.
    ball->SetPosition({4, 0, 0});
    app.RunFrames(1);
    EXPECT_EQ(TakeCallbacks(), Lines{"ball leaves zone"});
    sphere->radius = 3;
    app.RunFrames(1);
    EXPECT_EQ(TakeCallbacks(), Lines{"ball enters zone"});
    // One trigger of the two is enough, whichever it is; when neither is one any more, this counts
    // as leaving.
    zone->isTrigger = false;
    app.RunFrames(1);
    EXPECT_EQ(TakeCallbacks(), Lines{"ball leaves zone"});
    sphere->isTrigger = true;
    app.RunFrames(1);
    EXPECT_EQ(TakeCallbacks(), Lines{"ball enters zone"});
    DestroyNow(&sphere->Owner());
    app.RunFrames(1);
    EXPECT_EQ(TakeCallbacks(), Lines{});
}

TEST_F(TriggerCallbacks, MayDestroyBothColliders) {
    // Destroys its own object last, because after that neither the component nor its Owner()
    // exists any more.
    class Mine : public Component {
        void OnTriggerEnter(Collider& other) override {
            DestroyNow(&other.Owner());
            DestroyNow(&Owner());
        }
    };
    const auto mine = AddBox("mine", {0, 0, 0}, {4, 4, 4});
    mine->isTrigger = true;
    mine->Owner().Add<Mine>();
    // Both balls lie in the mine at once, but the first callback destroys it. The second must then
    // not arrive, so exactly one ball survives.
    const Ref<RigidBody> balls[] = {AddBall({0, 0, 0}), AddBall({1, 0, 0})};
    app.RunFrames(3);
    EXPECT_FALSE(mine);
    EXPECT_NE(bool(balls[0]), bool(balls[1])) << "the mine didn't destroy exactly one of the balls";
}
