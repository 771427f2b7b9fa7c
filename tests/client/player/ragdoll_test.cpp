// A figure of three limbs that falls by itself.
#include "client/player/remote/ragdoll.h"

#include "client/core/layers.h"
#include "engine/core/maths.h"
#include "engine/physics/character_joint.h"
#include "tests/test_app.h"

using namespace engine;

namespace {

struct RagdollTest : testing::Test {
    TestApp stage;
    Ref<Game3rdPlayerRagdollController> ragdoll;

    RagdollTest() {
        SetLayerNames(stage.world.layers);
        const auto floor = Create("floor");
        floor->layer = stage.world.layers.IndexOf("Character_Collider");
        floor->SetPosition({0, -0.5f, 0});
        floor->Add<BoxCollider>()->size = {100, 1, 100};
        const auto figure = Create("figure");
        ragdoll = figure->Add<Game3rdPlayerRagdollController>();
        const auto limb = [&](const Ref<SceneObject>& above, float height, const Ref<RigidBody>& on) {
            const auto object = Create("limb", above);
            object->SetPosition({0, height, 0});
            object->Add<BoxCollider>()->size = {0.6f, 0.8f, 0.4f};
            const auto body = object->Add<RigidBody>();
            if (!on) return body;
            const auto joint = object->Add<CharacterJoint>();
            joint->connectedBody = on;
            joint->anchor = {0, -0.5f, 0};
            return body;
        };
        ragdoll->Hip = limb(figure, 1.5f, {});
        ragdoll->Body = limb(&ragdoll->Hip->Owner(), 2.5f, ragdoll->Hip);
        ragdoll->Head = limb(&ragdoll->Body->Owner(), 3.5f, ragdoll->Body);
        ragdoll->WallcheckCollider = Create("edge", figure)->Add<WallCheckCollider>();
        const auto edge = ragdoll->WallcheckCollider->Owner().Add<SphereCollider>();
        edge->radius = 1;
        edge->isTrigger = true;
        ragdoll->WallcheckCollider->Owner().SetPosition({0, 3, 0});
        ragdoll->Init();
        stage.Advance(0.5);
    }
    glm::vec3 HeadAt() const { return ragdoll->Head->Owner().Global().position; }
};

}  // namespace

TEST_F(RagdollTest, StandsUntilItDiesAndFallsAwayFromTheBlast) {
    EXPECT_NEAR(HeadAt().y, 3.5f, 0.001f) << "its clips hold it";
    ragdoll->SetForceVector({0, 2, 10});
    ragdoll->SetDead(true);
    stage.Advance(4);
    EXPECT_LT(HeadAt().y, 1.5f);
    EXPECT_GT(HeadAt().y, 0) << "on the floor";
    EXPECT_LT(HeadAt().z, -0.5f);
    EXPECT_LT(glm::distance(HeadAt(), ragdoll->Hip->Owner().Global().position), 2.6f) << "in one piece";
    ragdoll->SetDead(false);
    const glm::vec3 there = HeadAt();
    stage.Advance(1);
    EXPECT_EQ(HeadAt(), there);
}

TEST_F(RagdollTest, FallsEarlyWhenItTouchesAWall) {
    const auto wall = Create("wall");
    wall->layer = stage.world.layers.IndexOf("Character_Collider");
    wall->SetPosition({0, 3, 5});
    wall->Add<BoxCollider>()->size = {10, 6, 1};
    ragdoll->CheckDeadAnimationCollider();
    stage.Advance(0.5);
    EXPECT_FALSE(ragdoll->isDead);
    ragdoll->Owner().SetPosition({0, 0, 4});  // as its death clip throws it
    stage.Advance(0.2);
    EXPECT_TRUE(ragdoll->isDead);
}
