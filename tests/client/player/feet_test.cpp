// Where his feet take the local player: on stairs, ladders and edges, at any frame rate.
#include "client/player/game_player_object.h"
#include "client/player/weapons/game_weapon_slot_mgr.h"
#include "client/world/map/trigger_volume.h"
#include "engine/core/maths.h"
#include "engine/input/keys.h"
#include "engine/physics/collider.h"
#include "host/match/interpolated_position.h"
#include "tests/client/armed_player_test.h"

using namespace engine;
using Cameras = GameCameraManager;

namespace {

constexpr int kRates[] = {15, 30, 60, 144};
constexpr float kFloor = 0.2f;  // he stands a little above it

struct LocalPlayerMovement : ArmedPlayerTest {
    int rate = 60;

    LocalPlayerMovement() {
        StartMatch(ModeIndex_TeamDeath);
        const int rifle = items.at("rifle");
        LocalPlayer().SetCurWeapon(
            PlayerAt(Me)->weaponSlotMgr->Replace(eEquipSlot::WEAPONSLOT_MAIN_1, rifle, 90, 30, 30));
        Cameras::Instance().currentPlayer = Me;
        Cameras::Instance().SetCameraMode(Cameras::CameraState::PlayCam);
        Box({0, -0.5f, 0}, {200, 1, 200});
    }
    static Ref<SceneObject> Box(const glm::vec3& middle, const glm::vec3& size, float slope = 0) {
        const auto box = Create("box");
        box->layer = World::current->layers.IndexOf("Character_Collider");
        box->SetPosition(middle);
        box->SetRotation(FromEuler({slope, 0, 0}));
        box->Add<BoxCollider>()->size = size;
        return box;
    }
    // A wall with its face at z 0, and before it the zone where one can climb.
    static void Ladder(float high) {
        Box({0, high / 2, 5}, {10, high, 10});
        const auto zone = Box({0, high / 2 + 1.5f, -1.2f}, {2.2f, high + 3, 2.5f});
        zone->layer = World::current->layers.IndexOf("Character_Trigger");
        zone->Get<BoxCollider>()->isTrigger = true;
        zone->SetRotation(FromEuler({0, 180, 0}));
        zone->Add<LadderTrigger>();
    }

    GamePlayerObject& Body() { return *LocalPlayer().GetPlayerObject(); }
    glm::vec3 PlayerPosition() { return Body().Position(); }
    bool Stands() {
        return Body()._IsOnGround && LocalPlayer().movement.GetInAirState() == PLAYER_INAIR_NONE_STATE;
    }
    void Teleport(const glm::vec3& place) {
        stage.SendKey('w', false), stage.SendKey(keys::Space, false);
        Body().Owner().SetPosition(place);
        Play(0.5f);
    }
    void Frame() {
        stage.RunFrames(1, 1.0 / rate);
        LocalPlayer().FirstUpdate(),
            LocalPlayer().OnUpdate(static_cast<float>(World::current->clock.deltaTime));
        Cameras::Instance().Update();
    }
    void Play(float seconds) {
        for (int left = static_cast<int>(seconds * static_cast<float>(rate) + 0.5f); left > 0; --left)
            Frame();
    }
    void Jump() { stage.SendKey(keys::Space, true), Frame(), stage.SendKey(keys::Space, false); }
};

}  // namespace

// Whoever seems to gets there later on all other screens, or never.
TEST_F(LocalPlayerMovement, GetNowhereSoonerThanServersBelieve) {
    Ladder(30);
    LocalPlayer().SetCurWeapon(
        PlayerAt(Me)->weaponSlotMgr->Replace(eEquipSlot::WEAPONSLOT_MELEE, items.at("knife"), 0, 0, 0));
    const struct {
        const char* how;
        float from;
        bool leaps;
    } ways[] = {{"runs", -60, false}, {"leaps", -60, true}, {"climbs", -1.5f, false}};
    for (const auto& [how, from, leaps] : ways)
        for (const int each : kRates) {
            SCOPED_TRACE(testing::Message() << how << " at " << (rate = each));
            Teleport({0, kFloor, from});
            stage.SendKey('w', true);
            for (int second = 0; second < 4; ++second) {
                const glm::vec3 before = PlayerPosition();
                for (int frame = 0; frame < rate; ++frame) {
                    if (leaps) stage.SendKey(keys::Space, Stands());
                    Frame();
                }
                EXPECT_LT(host::MinTravelTime(before, PlayerPosition()), 1)
                    << glm::distance(before, PlayerPosition());
            }
        }
}

TEST_F(LocalPlayerMovement, GoToALadderAndUpItWithoutAStop) {
    Ladder(5);
    for (const int each : kRates) {
        SCOPED_TRACE(rate = each);
        Teleport({0, kFloor, -8});
        stage.SendKey('w', true), Play(1.5f);
        EXPECT_GT(PlayerPosition().y, 1.5f) << PlayerPosition().z;
        Play(1.5f);
        EXPECT_GT(PlayerPosition().y, 5);
        EXPECT_GT(PlayerPosition().z, 2) << "he walks on";
    }
}

TEST_F(LocalPlayerMovement, LeaveALadderWithAJumpAlsoWhileHeWantsUp) {
    Ladder(9);
    for (const int each : kRates) {
        SCOPED_TRACE(rate = each);
        const float hold = each > 60 ? 0.01f : 0.1f;
        Teleport({0, kFloor, -3});
        stage.SendKey('w', true), Play(1.5f);
        EXPECT_GT(PlayerPosition().y, 4);
        stage.SendKey(keys::Space, true), Play(hold), stage.SendKey(keys::Space, false), Play(0.7f - hold);
        EXPECT_LT(PlayerPosition().y, 1.5f);
        Play(1.5f);
        EXPECT_GT(PlayerPosition().y, 4) << "and he can climb again";
    }
}

TEST_F(LocalPlayerMovement, ClimbALadderThatTheyJumpAt) {
    Ladder(9);
    for (const int each : kRates) {
        SCOPED_TRACE(rate = each);
        Teleport({0, kFloor, -6});
        stage.SendKey('w', true), Play(0.2f);
        stage.SendKey(keys::Space, true), Play(2);
        EXPECT_GT(PlayerPosition().y, 4) << "he still holds the key";
    }
}

TEST_F(LocalPlayerMovement, StayOnTheGroundWhereItFallsAway) {
    Box({0, 0, 0}, {6, 0.5f, 40}, 35);
    for (const int each : kRates) {
        SCOPED_TRACE(rate = each);
        Teleport({0, 10, -12});
        const float top = PlayerPosition().y;
        stage.SendKey('w', true);
        for (int frame = 0; frame < rate; ++frame) {
            Frame();
            EXPECT_TRUE(Stands()) << "he couldn't jump at " << PlayerPosition().y;
        }
        EXPECT_LT(PlayerPosition().y, top - 4);
        Jump();
        EXPECT_EQ(LocalPlayer().movement.GetInAirState(), PLAYER_JUMP_STATE);
    }
}

TEST_F(LocalPlayerMovement, FallOffAnEdgeAsFastAsTheyCameToIt) {
    constexpr float kFalls = 14.5f, kRuns = 7.1f;  // a second
    for (const float high : {1.0f, 2.0f, 4.0f}) {
        const auto crate = Box({0, high / 2, 0}, {6, high, 8});
        for (const int each : kRates) {
            SCOPED_TRACE(testing::Message() << high << " high at " << (rate = each));
            Teleport({0, high + kFloor, 0});
            stage.SendKey('w', true), Play(0.4f);
            for (int frame = 0; frame < rate; ++frame) {
                const glm::vec3 before = PlayerPosition();
                Frame();
                const glm::vec3 speed = (PlayerPosition() - before) * static_cast<float>(rate);
                EXPECT_GT(speed.y, -kFalls);
                EXPECT_GT(speed.z, 5);
                EXPECT_LT(speed.z, kRuns);
            }
            EXPECT_NEAR(PlayerPosition().y, kFloor, 0.01f);
        }
        Destroy(crate);
        Frame();
    }
}

TEST_F(LocalPlayerMovement, JumpAsHighOnAnyMachine) {
    const auto getsOnto = [&](float high) {
        const auto crate = Box({0, high / 2, 12}, {6, high, 20});
        Teleport({0, kFloor, -4});
        stage.SendKey('w', true);
        while (PlayerPosition().z < 0.3f) Frame();
        Jump(), Play(1);
        const bool isUp = PlayerPosition().y > high;
        Destroy(crate);
        Frame();
        return isUp;
    };
    for (const int each : kRates) {
        SCOPED_TRACE(rate = each);
        EXPECT_TRUE(getsOnto(4.1f));
        EXPECT_FALSE(getsOnto(4.5f));
    }
}

TEST_F(LocalPlayerMovement, FallWithWhatTheyStandOn) {
    const auto crate = Box({0, 1.5f, 0}, {4, 3, 4});
    Teleport({0, 3 + kFloor, 0});
    EXPECT_GT(PlayerPosition().y, 3);
    Destroy(crate);
    Play(1);
    EXPECT_LT(PlayerPosition().y, 0.5f);
}

TEST_F(LocalPlayerMovement, TakeAStepAtOnceAndTheEyesFollow) {
    Box({0, 0.35f, 5}, {6, 0.7f, 6});
    Teleport({0, kFloor, -2});
    stage.SendKey('w', true);
    float feet = 0, eyes = 0;  // the most in a frame
    for (int frame = 0; frame < rate; ++frame) {
        const float foot = PlayerPosition().y, eye = Cameras::ViewPosition().y;
        Frame();
        feet = std::max(feet, PlayerPosition().y - foot),
        eyes = std::max(eyes, Cameras::ViewPosition().y - eye);
    }
    EXPECT_GT(feet, 0.3f);
    EXPECT_LT(eyes, 0.15f);
    EXPECT_NEAR(Cameras::ViewPosition().y, PlayerPosition().y + Cameras::PV_STAND_POSITION.y, 0.01f);
}

TEST_F(LocalPlayerMovement, JumpUnderARoofAndTheEyesStayBelowIt) {
    constexpr float kRoof = 4.5f;
    Box({0, kRoof + 0.5f, 0}, {20, 1, 20});
    const auto camera = LocalPlayer().Owner().FindDescendant("GameCamera")->Get<Camera>();
    for (const float zoom : {1.0f, 5.0f})
        for (const float up : {0.0f, 30.0f, 85.0f}) {
            SCOPED_TRACE(testing::Message() << "magnified " << zoom << " times, " << up << " degrees up");
            Cameras::Instance().SetGameCameraFov(Define::_DEFAULT_FOV / zoom);
            LocalPlayer().SetViewDirection({1, 0, 0, 0});
            LocalPlayer().UpdateRotation(0, -glm::radians(up), 0);
            Teleport({0, kFloor, 0});
            float highest = 0;  // of what is too near to be drawn
            Jump();
            for (int frame = 0; frame < rate; ++frame) {
                Frame();
                for (const float edge : {0.0f, 1.0f})
                    highest = std::max(highest, camera->FromViewport({0.5f, edge, camera->nearPlane}).y);
            }
            EXPECT_GT(highest, kRoof - 0.2f);
            EXPECT_LT(highest, kRoof) << camera->nearPlane;
        }
}
