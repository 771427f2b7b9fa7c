#include "engine/core/maths.h"
#include "engine/physics/casts.h"
#include "engine/physics/character_controller.h"
#include "engine/physics/character_joint.h"
#include "engine/physics/rigid_body.h"
#include "tests/test_app.h"

using namespace engine;

namespace {

std::vector<std::string> heard;

class CollisionListener : public Component {
public:
    void OnTriggerEnter(Collider& other) override { Hear("enters", other); }
    void OnTriggerStay(Collider&) override { ++stays; }
    void OnTriggerExit(Collider& other) override { Hear("leaves", other); }
    void OnCollisionEnter(Collider& other) override { Hear("hits", other); }
    int stays = 0;

private:
    void Hear(const std::string& what, Collider& other) {
        heard.push_back(other.Owner().name + " " + what + " " + Owner().name);
    }
};

struct Bodies : testing::Test {
    TestApp stage;
    Bodies() { heard.clear(); }

    Ref<BoxCollider> Box(const std::string& name, const glm::vec3& position, const glm::vec3& size) {
        const auto object = Create(name);
        object->SetPosition(position);
        const auto box = object->Add<BoxCollider>();
        box->size = size;
        return box;
    }
    Ref<RigidBody> Ball(const glm::vec3& position, float radius = 0.5f) {
        const auto object = Create("ball");
        object->SetPosition(position);
        object->Add<SphereCollider>()->radius = radius;
        return object->Add<RigidBody>();
    }
    std::vector<std::string> Heard() {
        std::sort(heard.begin(), heard.end());
        return std::exchange(heard, {});
    }
    using Lines = std::vector<std::string>;
};

}  // namespace

TEST_F(Bodies, FallAndComeToRest) {
    Box("floor", {0, -1, 0}, {100, 2, 100})->isStatic = true;
    const auto ball = Ball({0, 5, 0});
    ball->Owner().Add<CollisionListener>();
    stage.Advance(0.5);
    EXPECT_NEAR(ball->velocity.y, -9.81f / 2, 0.01f);
    EXPECT_NEAR(ball->Owner().Global().position.y, 5 - 9.81f / 8, 0.06f);
    stage.Advance(4);
    EXPECT_NEAR(ball->Owner().Global().position.y, 0.5f, 0.02f);
    EXPECT_EQ(Heard(), Lines{"floor hits ball"});  // once a contact
    ball->Owner().SetPosition({0, 3, 0});
    stage.Advance(3);
    EXPECT_EQ(Heard(), Lines{"floor hits ball"});
}

TEST_F(Bodies, HangOnTheirJoints) {
    const auto hook = Ball({0, 7, 0}), lamp = Ball({0, 5, 0});
    hook->isKinematic = true;
    const auto joint = lamp->Owner().Add<CharacterJoint>();
    joint->connectedBody = hook;
    joint->anchor = {0, 2, 0};
    const auto place = [](const Ref<RigidBody>& body) { return body->Owner().Global().position; };
    lamp->AddForce({400, 0, 0});
    float widest = 0;
    for (int i = 0; i < 100; ++i) {
        stage.RunFrames(1);
        EXPECT_NEAR(glm::distance(place(lamp), place(hook)), 2, 0.2f);
        widest = std::max(widest, AngleBetween(place(lamp) - place(hook), {0, -1, 0}));
    }
    EXPECT_GT(widest, 20) << "it swings";
    EXPECT_LT(widest, 65) << "but not all round";
    hook->Owner().SetPosition({10, 7, 0});
    stage.Advance(2);
    EXPECT_NEAR(glm::distance(place(lamp), place(hook)), 2, 0.2f) << "it comes along";
    Destroy(joint);
    stage.Advance(1);
    EXPECT_LT(place(lamp).y, 3);
}

TEST_F(Bodies, TakeForcesForOneStep) {
    const auto ball = Ball({0, 0, 0});
    ball->mass = 3;
    ball->hasGravity = false;
    ball->AddForce({0, 0, 9000});
    stage.RunFrames(1);
    EXPECT_NEAR(ball->velocity.z, 60, 0.01f);
    stage.RunFrames(10);
    EXPECT_NEAR(ball->velocity.z, 60, 0.01f);
    ball->drag = 1;
    stage.Advance(1);
    EXPECT_NEAR(ball->velocity.z, 60 / 2.718f, 0.5f);

    const auto other = Ball({100, 0, 0});
    other->hasGravity = false;
    other->AddExplosionForce(1000, {95, 0, 0}, 10);
    stage.RunFrames(1);
    EXPECT_NEAR(other->velocity.x, 10, 0.01f);
    other->AddExplosionForce(1000, {0, 0, 0}, 10);
    stage.RunFrames(1);
    EXPECT_NEAR(other->velocity.x, 10, 0.01f);
}

TEST_F(Bodies, FastOnesMeetThinWalls) {
    Box("wall", {0, 0, 10}, {50, 50, 0.2f});
    const auto ball = Ball({0, 0, 0}, 0.2f);
    ball->Owner().Get<SphereCollider>()->bounce = 0.5f;
    ball->hasGravity = false;
    ball->hasContinuousCollision = true;
    ball->velocity = {0, 0, 200};
    stage.Advance(1);
    EXPECT_LT(ball->Owner().Global().position.z, 10);
    EXPECT_LT(ball->velocity.z, -50);  // thrown back
}

TEST_F(Bodies, GoSmoothlyBetweenSteps) {
    const auto ball = Ball({0, 0, 0});
    ball->hasGravity = false;
    ball->isInterpolated = true;
    ball->velocity = {0, 0, 10};
    double time = 10;
    stage.world.RunFrame(time);
    float last = ball->Owner().Global().position.z;
    for (int i = 0; i < 100; ++i) {
        stage.world.RunFrame(time += 0.007);
        const float now = ball->Owner().Global().position.z;
        if (i > 5) EXPECT_NEAR(now - last, 0.07f, 0.001f) << i;
        last = now;
    }
}

TEST_F(Bodies, KeepOutOfLayersAndWhatTheyIgnore) {
    const auto floor = Box("floor", {0, -1, 0}, {100, 2, 100});
    floor->Owner().layer = 8;
    const auto sinks = Ball({0, 1, 0}), ignores = Ball({5, 1, 0}), stays = Ball({10, 1, 0});
    sinks->Owner().layer = 5;
    stage.world.layers.SetCollision(5, 8, false);
    ignores->Owner().Get<Collider>()->IgnoreCollision(Ref<Collider>(floor));
    EXPECT_TRUE(floor->IgnoresCollision(*ignores->Owner().Get<Collider>()));
    stage.Advance(2);
    EXPECT_LT(sinks->Owner().Global().position.y, -5);
    EXPECT_LT(ignores->Owner().Global().position.y, -5);
    EXPECT_GT(stays->Owner().Global().position.y, 0);
}

TEST_F(Bodies, AreMadeOfAllColliders) {
    Box("floor", {0, -1, 0}, {100, 2, 100});
    const auto hammer = Create("hammer");
    hammer->SetPosition({0, 4, 0});
    const auto head = Box("head", {0, 5, 0}, {1, 1, 1});
    head->Owner().SetParent(hammer);
    const auto handle = Box("handle", {0, 3, 0}, {0.2f, 4, 0.2f});
    handle->Owner().SetParent(hammer);
    const auto body = hammer->Add<RigidBody>();
    body->isRotationLocked = true;
    stage.Advance(2);
    EXPECT_NEAR(handle->Owner().Global().position.y, 2, 0.05f);
    EXPECT_NEAR(head->Owner().Global().position.y, 4, 0.05f);
    EXPECT_EQ(CastRay({0, 10, 0}, {0, -1, 0}).Object().name, "head");
}

TEST_F(Bodies, LoseTheirShapeAtRest) {
    Box("floor", {0, -1, 0}, {100, 2, 100})->isStatic = true;
    const auto ball = Ball({0, 0.5f, 0});
    stage.Advance(5);
    ball->Owner().Get<SphereCollider>()->SetEnabled(false);
    stage.Advance(0.5);
    EXPECT_LT(ball->Owner().Global().position.y, -0.5f) << "nothing holds it any longer";
}

TEST_F(Bodies, TriggersTellWhoComesStaysAndGoes) {
    const auto zone = Box("zone", {0, 0, 0}, {4, 4, 4});
    zone->isTrigger = zone->isStatic = true;
    const auto ear = zone->Owner().Add<CollisionListener>();
    Box("map", {0, -2, 0}, {50, 1, 50})->isStatic = true;
    const auto walker = Create("walker");
    walker->SetPosition({20, 0, 0});
    walker->Add<CharacterController>();
    walker->Add<CollisionListener>();
    stage.RunFrames(3);
    EXPECT_EQ(Heard(), Lines{});

    walker->SetPosition({0, 0, 0});
    stage.RunFrames(1);
    EXPECT_EQ(Heard(), (Lines{"walker enters zone", "zone enters walker"}));
    EXPECT_EQ(ear->stays, 0);
    stage.RunFrames(5);
    EXPECT_EQ(ear->stays, 5);
    walker->SetPosition({20, 0, 0});
    stage.RunFrames(1);
    EXPECT_EQ(Heard(), (Lines{"walker leaves zone", "zone leaves walker"}));
}

// All that makes two of them meet, or part, while neither moves.
TEST_F(Bodies, TriggersTellOfChangesInPlay) {
    const auto zone = Box("zone", {0, 0, 0}, {4, 4, 4});
    zone->isTrigger = true;
    zone->Owner().Add<CollisionListener>();
    const auto ball = Create("ball");
    const auto sphere = ball->Add<SphereCollider>();
    stage.RunFrames(1);
    EXPECT_EQ(Heard(), Lines{"ball enters zone"});

    zone->SetEnabled(false);
    stage.RunFrames(1);
    EXPECT_EQ(Heard(), Lines{});
    zone->SetEnabled(true);
    stage.RunFrames(1);
    EXPECT_EQ(Heard(), Lines{"ball enters zone"});
    zone->SetEnabled(false), zone->SetEnabled(true);
    stage.RunFrames(1);
    EXPECT_EQ(Heard(), Lines{"ball enters zone"});

    ball->layer = 5;
    stage.world.layers.SetCollision(0, 5, false);
    stage.RunFrames(1);
    EXPECT_EQ(Heard(), Lines{"ball leaves zone"});
    ball->layer = 6;
    stage.RunFrames(1);
    EXPECT_EQ(Heard(), Lines{"ball enters zone"});

    ball->SetPosition({4, 0, 0});
    stage.RunFrames(1);
    EXPECT_EQ(Heard(), Lines{"ball leaves zone"});
    sphere->radius = 3;
    stage.RunFrames(1);
    EXPECT_EQ(Heard(), Lines{"ball enters zone"});
    zone->isTrigger = false;
    stage.RunFrames(1);
    EXPECT_EQ(Heard(), Lines{"ball leaves zone"});
    sphere->isTrigger = true;
    stage.RunFrames(1);
    EXPECT_EQ(Heard(), Lines{"ball enters zone"});
    DestroyNow(&sphere->Owner());
    stage.RunFrames(1);
    EXPECT_EQ(Heard(), Lines{});
}

TEST_F(Bodies, CallbacksMayDestroyWhatTheyMeet) {
    class Mine : public Component {
        void OnTriggerEnter(Collider& other) override {
            DestroyNow(&other.Owner());
            DestroyNow(&Owner());
        }
    };
    const auto mine = Box("mine", {0, 0, 0}, {4, 4, 4});
    mine->isTrigger = true;
    mine->Owner().Add<Mine>();
    const Ref<RigidBody> balls[] = {Ball({0, 0, 0}), Ball({1, 0, 0})};
    stage.RunFrames(3);
    EXPECT_FALSE(mine);
    EXPECT_NE(bool(balls[0]), bool(balls[1]));
}
