// How the local player moves: over stairs, ladders and edges, at any frame rate.
#include "client/world/map/trigger_volume.h"
#include "engine/core/maths.h"
#include "host/match/interpolated_position.h"
#include "tests/client/player/player_input_fixture.h"

using namespace engine;
using Cameras = GameCameraManager;

namespace {

constexpr int kFrameRates[] = {15, 30, 60, 144};
constexpr float kFloorDistance = 0.2f;  // the position of a standing player is so far above the ground

// The player stands on a large floor, with a rifle in his hands.
struct LocalPlayerMovement : ArmedPlayerTest {
    int frameRate = 60;

    LocalPlayerMovement() {
        StartMatch(ModeIndex_TeamDeath);
        const int rifle = items.at("rifle");
        LocalPlayer().SetCurWeapon(
            PlayerAt(Me)->weaponSlotMgr->Replace(eEquipSlot::WEAPONSLOT_MAIN_1, rifle, 90, 30, 30));
        Cameras::Instance().currentPlayer = Me;
        Cameras::Instance().SetCameraMode(Cameras::CameraState::PlayCam);
        AddBox({0, -0.5f, 0}, {200, 1, 200});
    }
    static Ref<SceneObject> AddBox(const glm::vec3& centre, const glm::vec3& size, float slopeDegrees = 0) {
        const auto box = Create("box");
        box->layer = World::current->layers.IndexOf("Character_Collider");
        box->SetPosition(centre);
        box->SetRotation(FromEuler({slopeDegrees, 0, 0}));
        box->Add<BoxCollider>()->size = size;
        return box;
    }
    // Adds a wall whose front is at z 0, and the zone in front of it where players can climb.
    static void AddLadder(float height) {
        AddBox({0, height / 2, 5}, {10, height, 10});
        const auto zone = AddBox({0, height / 2 + 1.5f, -1.2f}, {2.2f, height + 3, 2.5f});
        zone->layer = World::current->layers.IndexOf("Character_Trigger");
        zone->Get<BoxCollider>()->isTrigger = true;
        zone->SetRotation(FromEuler({0, 180, 0}));
        zone->Add<LadderTrigger>();
    }

    GamePlayerObject& Body() { return *LocalPlayer().GetPlayerObject(); }
    glm::vec3 PlayerPosition() { return Body().Position(); }
    bool IsStanding() {
        return Body()._IsOnGround && LocalPlayer().movement.GetInAirState() == PLAYER_INAIR_NONE_STATE;
    }
    // Puts the player at a position, where he stands still.
    void Teleport(const glm::vec3& position) {
        stage.SendKey('w', false), stage.SendKey(keys::Space, false);
        Body().Owner().SetPosition(position);
        Play(0.5f);
    }
    void RunFrame() {
        stage.RunFrames(1, 1.0 / frameRate);
        LocalPlayer().FirstUpdate();
        LocalPlayer().OnUpdate(static_cast<float>(World::current->clock.deltaTime));
        Cameras::Instance().Update();
    }
    void Play(float seconds) {
        const int frameCount = static_cast<int>(seconds * static_cast<float>(frameRate) + 0.5f);
        for (int frame = 0; frame < frameCount; ++frame) RunFrame();
    }
    void Jump() { stage.SendKey(keys::Space, true), RunFrame(), stage.SendKey(keys::Space, false); }
};

// If the local player were faster, the other players would see him arrive later than he does, or never.
TEST_F(LocalPlayerMovement, IsNeverFasterThanServersAccept) {
    AddLadder(30);
    LocalPlayer().SetCurWeapon(
        PlayerAt(Me)->weaponSlotMgr->Replace(eEquipSlot::WEAPONSLOT_MELEE, items.at("knife"), 0, 0, 0));
    const struct {
        const char* name;
        float startZ;
        bool isJumping;
    } movements[] = {{"running", -60, false}, {"jumping", -60, true}, {"climbing", -1.5f, false}};
    for (const auto& [name, startZ, isJumping] : movements)
        for (const int rate : kFrameRates) {
            frameRate = rate;
            SCOPED_TRACE(testing::Message() << name << " at " << frameRate << " frames per second");
            Teleport({0, kFloorDistance, startZ});
            stage.SendKey('w', true);
            for (int second = 0; second < 4; ++second) {
                const glm::vec3 start = PlayerPosition();
                for (int frame = 0; frame < frameRate; ++frame) {
                    if (isJumping) stage.SendKey(keys::Space, IsStanding());
                    RunFrame();
                }
                EXPECT_LT(host::MinTravelTime(start, PlayerPosition()), 1)
                    << "the player has moved " << glm::distance(start, PlayerPosition()) << " in a second";
            }
        }
}

TEST_F(LocalPlayerMovement, WalksToALadderAndUpWithoutAStop) {
    AddLadder(5);
    for (const int rate : kFrameRates) {
        frameRate = rate;
        SCOPED_TRACE(rate);
        Teleport({0, kFloorDistance, -8});
        stage.SendKey('w', true), Play(1.5f);
        EXPECT_GT(PlayerPosition().y, 1.5f) << PlayerPosition().z;
        Play(1.5f);
        EXPECT_GT(PlayerPosition().y, 5) << "the player hasn't reached the upper end";
        EXPECT_GT(PlayerPosition().z, 2) << "the player has stopped at the upper end";
    }
}

TEST_F(LocalPlayerMovement, AJumpLeavesALadderEvenWhileClimbingUp) {
    AddLadder(9);
    for (const int rate : kFrameRates) {
        frameRate = rate;
        SCOPED_TRACE(rate);
        const float holdTime = rate > 60 ? 0.01f : 0.1f;
        Teleport({0, kFloorDistance, -3});
        stage.SendKey('w', true), Play(1.5f);
        EXPECT_GT(PlayerPosition().y, 4);
        stage.SendKey(keys::Space, true), Play(holdTime);
        stage.SendKey(keys::Space, false), Play(0.7f - holdTime);
        EXPECT_LT(PlayerPosition().y, 1.5f) << "the player is still on the ladder";
        Play(1.5f);
        EXPECT_GT(PlayerPosition().y, 4) << "the player can't climb the ladder again";
    }
}

TEST_F(LocalPlayerMovement, ClimbsALadderAfterAJumpWithTheKeyHeld) {
    AddLadder(9);
    for (const int rate : kFrameRates) {
        frameRate = rate;
        SCOPED_TRACE(rate);
        Teleport({0, kFloorDistance, -6});
        stage.SendKey('w', true), Play(0.2f);
        stage.SendKey(keys::Space, true), Play(2);
        EXPECT_GT(PlayerPosition().y, 4);
    }
}

TEST_F(LocalPlayerMovement, StaysOnGroundThatFallsAway) {
    AddBox({0, 0, 0}, {6, 0.5f, 40}, 35);
    for (const int rate : kFrameRates) {
        frameRate = rate;
        SCOPED_TRACE(rate);
        Teleport({0, 10, -12});
        const float top = PlayerPosition().y;
        stage.SendKey('w', true);
        for (int frame = 0; frame < frameRate; ++frame) {
            RunFrame();
            EXPECT_TRUE(IsStanding()) << "the player has lost the ground at " << PlayerPosition().y;
        }
        EXPECT_LT(PlayerPosition().y, top - 4);
        Jump();
        EXPECT_EQ(LocalPlayer().movement.GetInAirState(), PLAYER_JUMP_STATE);
    }
}

TEST_F(LocalPlayerMovement, KeepsItsSpeedWhenFallingOffAnEdge) {
    constexpr float kMaxFallSpeed = 14.5f, kMinRunSpeed = 5, kMaxRunSpeed = 7.1f;  // units per second
    for (const float height : {1.0f, 2.0f, 4.0f}) {
        const auto crate = AddBox({0, height / 2, 0}, {6, height, 8});
        for (const int rate : kFrameRates) {
            frameRate = rate;
            SCOPED_TRACE(testing::Message() << height << " high at " << frameRate << " frames per second");
            Teleport({0, height + kFloorDistance, 0});
            stage.SendKey('w', true), Play(0.4f);
            for (int frame = 0; frame < frameRate; ++frame) {
                const glm::vec3 previousPosition = PlayerPosition();
                RunFrame();
                const glm::vec3 velocity =
                    (PlayerPosition() - previousPosition) * static_cast<float>(frameRate);
                EXPECT_GT(velocity.y, -kMaxFallSpeed);
                EXPECT_GT(velocity.z, kMinRunSpeed);
                EXPECT_LT(velocity.z, kMaxRunSpeed);
            }
            EXPECT_NEAR(PlayerPosition().y, kFloorDistance, 0.01f);
        }
        Destroy(crate);
        RunFrame();
    }
}

TEST_F(LocalPlayerMovement, JumpsAsHighAtAnyFrameRate) {
    const auto canJumpOnto = [&](float height) {
        const auto crate = AddBox({0, height / 2, 12}, {6, height, 20});
        Teleport({0, kFloorDistance, -4});
        stage.SendKey('w', true);
        while (PlayerPosition().z < 0.3f) RunFrame();
        Jump(), Play(1);
        const bool isOnCrate = PlayerPosition().y > height;
        Destroy(crate);
        RunFrame();
        return isOnCrate;
    };
    for (const int rate : kFrameRates) {
        frameRate = rate;
        SCOPED_TRACE(rate);
        EXPECT_TRUE(canJumpOnto(4.1f));
        EXPECT_FALSE(canJumpOnto(4.5f));
    }
}

TEST_F(LocalPlayerMovement, FallsWhenTheGroundDisappears) {
    const auto crate = AddBox({0, 1.5f, 0}, {4, 3, 4});
    Teleport({0, 3 + kFloorDistance, 0});
    EXPECT_GT(PlayerPosition().y, 3);
    Destroy(crate);
    Play(1);
    EXPECT_LT(PlayerPosition().y, 0.5f) << "the player stands in the air";
}

TEST_F(LocalPlayerMovement, TakesAStepAtOnceAndTheCameraFollowsSmoothly) {
    AddBox({0, 0.35f, 5}, {6, 0.7f, 6});
    Teleport({0, kFloorDistance, -2});
    stage.SendKey('w', true);
    float maxBodyRise = 0, maxCameraRise = 0;  // in one frame
    for (int frame = 0; frame < frameRate; ++frame) {
        const float bodyHeight = PlayerPosition().y, cameraHeight = Cameras::ViewPosition().y;
        RunFrame();
        maxBodyRise = std::max(maxBodyRise, PlayerPosition().y - bodyHeight);
        maxCameraRise = std::max(maxCameraRise, Cameras::ViewPosition().y - cameraHeight);
    }
    EXPECT_GT(maxBodyRise, 0.3f);
    EXPECT_LT(maxCameraRise, 0.15f) << "the camera jumps at the step";
    EXPECT_NEAR(Cameras::ViewPosition().y, PlayerPosition().y + Cameras::PV_STAND_POSITION.y, 0.01f)
        << "the camera doesn't reach its normal height";
}

TEST_F(LocalPlayerMovement, TheCameraStaysBelowARoofDuringAJump) {
    constexpr float kRoofHeight = 4.5f;
    AddBox({0, kRoofHeight + 0.5f, 0}, {20, 1, 20});
    const auto camera = LocalPlayer().Owner().FindDescendant("GameCamera")->Get<Camera>();
    for (const float magnification : {1.0f, 5.0f})
        for (const float pitch : {0.0f, 30.0f, 85.0f}) {
            SCOPED_TRACE(testing::Message()
                         << "magnified " << magnification << " times, looking " << pitch << " degrees up");
            Cameras::Instance().SetGameCameraFov(Define::_DEFAULT_FOV / magnification);
            LocalPlayer().SetViewDirection({1, 0, 0, 0});
            LocalPlayer().UpdateRotation(0, -glm::radians(pitch), 0);
            Teleport({0, kFloorDistance, 0});
            float highestPoint = 0;  // height of the camera's near plane
            Jump();
            for (int frame = 0; frame < frameRate; ++frame) {
                RunFrame();
                for (const float edge : {0.0f, 1.0f})
                    highestPoint =
                        std::max(highestPoint, camera->FromViewport({0.5f, edge, camera->nearPlane}).y);
            }
            EXPECT_GT(highestPoint, kRoofHeight - 0.2f) << "the jump is too low to test anything";
            EXPECT_LT(highestPoint, kRoofHeight) << "the camera sees through the roof";
        }
}

// Here each test builds its own ground.
struct MovementByKeys : PlayerInputTest {};

TEST_F(MovementByKeys, ClimbsALadderAfterJumpingAtIt) {
    StartMatch(ModeIndex_TeamDeath);
    Equip("rifle");
    AddBox("Character_Collider", {0, -1, 0}, {40, 2, 40});
    AddBox("Character_Collider", {0, 2.8f, 12}, {6, 5.6f, 20});
    const auto ladder = AddBox("Character_Trigger", {0, 4.3f, 0.8f}, {2.2f, 8.6f, 2.5f});
    ladder->Get<BoxCollider>()->isTrigger = true;
    ladder->SetRotation(FromEuler({0, 180, 0}));
    ladder->Add<LadderTrigger>();
    PlacePlayer({0, 0.5f, 0.2f});
    // The player has jumped at the ladder before it was within reach.
    LocalPlayer().movement.SetLadderState(PLAYER_LADDER_ESCAPE);
    stage.SendKey('w', true);
    UpdatePlayer(2.5);
    const glm::vec3 position = LocalPlayer().GetPlayerObject()->Position();
    EXPECT_GT(position.y, 5.5f) << position.z;
}

TEST_F(MovementByKeys, JumpsOutOfAGapInWhichThePlayerIsStuck) {
    StartMatch(ModeIndex_TeamDeath);
    Equip("rifle");
    // The gap between the two boxes is too narrow to reach the ground.
    AddBox("Character_Collider", {-2, 0, 0}, {4, 10, 20});
    AddBox("Character_Collider", {2.5f, 0, 0}, {2, 60, 20});
    const auto body = LocalPlayer().GetPlayerObject();
    PlacePlayer({0.7f, 7, 0});
    UpdatePlayer(1.5);
    EXPECT_LT(body->Position().y, 5);
    stage.SendKey('a', true), UpdatePlayer(0.1);
    stage.SendKey(keys::Space, true), UpdatePlayer(1);
    EXPECT_LT(body->Position().x, -0.5f) << "the player hasn't reached the lower box";
}

// Positions that are lost with the connection aren't sent again, so the last one has to be.
TEST_F(MovementByKeys, ThePositionIsSentAfterReconnecting) {
    ConnectToGameServer();
    StartMatch(ModeIndex_TeamDeath);
    Equip("rifle");
    AddFloor();
    UpdatePlayer(1);
    const auto sentBefore = CountRequests("UPDATE_VELOCITY_ROTATION");
    UpdatePlayer(1);
    EXPECT_EQ(CountRequests("UPDATE_VELOCITY_ROTATION"), sentBefore) << "a player who stands sends positions";
    InterruptConnection();
    UpdatePlayer(0.1);
    PlacePlayer({5, 0, 5});
    UpdatePlayer(1);
    EXPECT_EQ(CountRequests("UPDATE_VELOCITY_ROTATION"), sentBefore);
    RestoreConnection();
    UpdatePlayer(1);
    EXPECT_EQ(CountRequests("UPDATE_VELOCITY_ROTATION"), sentBefore + 1);
    EXPECT_NE(servers.requests.back().text.find("\"x\":5,"), std::string::npos)
        << servers.requests.back().text;
}

}  // namespace
