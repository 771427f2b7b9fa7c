// A ragdoll of three limbs: hip, body and head.
#include "client/player/remote/ragdoll.h"

#include "client/core/layers.h"
#include "engine/core/maths.h"
#include "engine/physics/character_joint.h"
#include "tests/test_app.h"

using namespace engine;

namespace {

constexpr float kStandingHeadHeight = 3.5f;

struct RagdollTest : testing::Test {
    TestApp stage;
    Ref<Game3rdPlayerRagdollController> ragdoll;

    RagdollTest() {
        SetLayerNames(stage.world.layers);
        const auto floor = Create("floor");
        floor->layer = stage.world.layers.IndexOf("Character_Collider");
        floor->SetPosition({0, -0.5f, 0});
        floor->Add<BoxCollider>()->size = {100, 1, 100};
        const auto character = Create("character");
        ragdoll = character->Add<Game3rdPlayerRagdollController>();
        ragdoll->Hip = AddLimb(character, 1.5f, {});
        ragdoll->Body = AddLimb(&ragdoll->Hip->Owner(), 2.5f, ragdoll->Hip);
        ragdoll->Head = AddLimb(&ragdoll->Body->Owner(), kStandingHeadHeight, ragdoll->Body);
        ragdoll->WallcheckCollider = Create("wall check", character)->Add<WallCheckCollider>();
        const auto wallCheck = ragdoll->WallcheckCollider->Owner().Add<SphereCollider>();
        wallCheck->radius = 1;
        wallCheck->isTrigger = true;
        ragdoll->WallcheckCollider->Owner().SetPosition({0, 3, 0});
        ragdoll->Init();
        stage.Advance(0.5);
    }
    // Adds a limb at this height. A joint connects it with another limb, if there is one.
    static Ref<RigidBody> AddLimb(const Ref<SceneObject>& parent, float height, const Ref<RigidBody>& other) {
        const auto object = Create("limb", parent);
        object->SetPosition({0, height, 0});
        object->Add<BoxCollider>()->size = {0.6f, 0.8f, 0.4f};
        const auto limb = object->Add<RigidBody>();
        if (!other) return limb;
        const auto joint = object->Add<CharacterJoint>();
        joint->connectedBody = other;
        joint->anchor = {0, -0.5f, 0};
        return limb;
    }
    glm::vec3 HeadPosition() const { return ragdoll->Head->Owner().WorldPose().position; }
};

TEST_F(RagdollTest, FallsAwayFromTheAttackerAtDeath) {
    constexpr float kMaxHeadDistance = 2.6f;  // from the hip, if the joints hold
    EXPECT_NEAR(HeadPosition().y, kStandingHeadHeight, 0.001f) << "a living character falls";
    ragdoll->SetForceVector({0, 2, 10});
    ragdoll->SetDead(true);
    stage.Advance(4);
    EXPECT_LT(HeadPosition().y, 1.5f) << "the dead body stands";
    EXPECT_GT(HeadPosition().y, 0) << "the dead body has fallen through the floor";
    EXPECT_LT(HeadPosition().z, -0.5f) << "the body hasn't fallen away from the attacker";
    EXPECT_LT(glm::distance(HeadPosition(), ragdoll->Hip->Owner().WorldPose().position), kMaxHeadDistance)
        << "the body has come apart";
    ragdoll->SetDead(false);
    const glm::vec3 position = HeadPosition();
    stage.Advance(1);
    EXPECT_EQ(HeadPosition(), position) << "physics still moves the body of a living character";
}

TEST_F(RagdollTest, TakesOverWhenADeathAnimationTouchesAWall) {
    const auto wall = Create("wall");
    wall->layer = stage.world.layers.IndexOf("Character_Collider");
    wall->SetPosition({0, 3, 5});
    wall->Add<BoxCollider>()->size = {10, 6, 1};
    ragdoll->CheckDeadAnimationCollider();
    stage.Advance(0.5);
    EXPECT_FALSE(ragdoll->isDead);
    ragdoll->Owner().SetPosition({0, 0, 4});  // the animation moves the character to the wall
    stage.Advance(0.2);
    EXPECT_TRUE(ragdoll->isDead);
}

}  // namespace
