// How the local player aims: dragging over the touch screen, aim assist, and the scopes of rifles.
#include <list>

#include "client/hud/nhud_mobile_input_ui.h"
#include "client/login/service_manager.h"
#include "client/player/assist_collider.h"
#include "tests/client/player/player_input_fixture.h"

using namespace engine;
using enum engine::TouchEvent::Phase;
using Cameras = GameCameraManager;

namespace {

struct Aiming : PlayerInputTest {
    std::list<AssistColliderManager> assistColliders;  // spheres around the enemies

    // Replaces the sniper rifle by one with two magnifications, and gives it to the player.
    void EquipSniper() {
        QivData::GameData::SetWeaponInfo(
            R"([{"ID":110000009,"Class":4,"GunAttributeType_RightClick":"zoommode","GunAttributeType_Zoom":"fullzoom","ZoomAction":"3,5,5,1,3,6"}])");
        WeaponButeManager::Initialize();
        Equip("sniper");
    }
    // Moves the player and his camera, and returns the direction of his view: pitch and yaw in degrees.
    glm::vec3 PlayAndGetView(double seconds) {
        for (double passed = 0; passed < seconds; passed += 0.02)
            UpdatePlayer(0.02), Cameras::Instance().Update();
        return ToEuler(LocalPlayer().cameraLookRotation);
    }
    // Adds an enemy with a head and a body that shots and aim assist can hit. `offset` is relative to the
    // player's eyes.
    Ref<SceneObject> AddEnemy(int characterIndex, const glm::vec3& offset) {
        const auto model = Create("enemy");
        model->SetPosition(Cameras::ViewPosition() + offset);
        PlayerAt(characterIndex)->CreateGvViewer();
        PlayerAt(characterIndex)->GetTrans()->SetPosition(model->WorldPose().position);
        for (const auto& [type, height] : {std::pair(eHitBoxType::Body, 0), {eHitBoxType::Head, 1}}) {
            const auto hitBox = Create("hit box", model);
            hitBox->SetLocalPosition({0, height, 0});
            hitBox->Add<BoxCollider>();
            hitBox->Add<HitBox>()->type = type;
        }
        HitBoxManager hitBoxes;
        hitBoxes.Init(model, characterIndex, 1, 0);
        assistColliders.emplace_back().Init(characterIndex, hitBoxes);
        return model;
    }
};

TEST_F(Aiming, DragsTurnTheViewEquallyFromEveryButton) {
    constexpr float kDrag = 40;             // pixels
    constexpr float kAnglePerScreen = 120;  // see TouchInput::AngleDelta
    StartMatch(ModeIndex_TeamDeath);
    Equip("rifle"), Equip("pistol");
    for (const char* button : {"live/look", "fire", "reload", "weapons/slot0"}) {
        const glm::vec2 start = TestApp::CentreInPixels(*FindObject(button));
        TouchButton(button, Down);
        for (float distance = 8; distance <= kDrag; distance += 8)
            stage.SendTouch(1, Moved, start + glm::vec2(distance, 0));
        EXPECT_NEAR(HudElement<NHUDMobileInputUI>()->AngleDelta.x,
                    kDrag / Screen::Instance().size.x * kAnglePerScreen, 0.1f)
            << button;
        HudElement<NHUDMobileInputUI>()->ClearAimDelta();
        stage.SendTouch(1, Up, start + glm::vec2(kDrag, 0));
    }
}

TEST_F(Aiming, AssistStaysWithTheFirstTarget) {
    StartMatch(ModeIndex_TeamDeath);
    AddFloor();
    Equip("rifle");
    Cameras::Instance().currentPlayer = Me;
    Cameras::Instance().SetCameraMode(Cameras::CameraState::PlayCam);
    const auto yawAfterASecond = [&] { return std::remainder(PlayAndGetView(1).y, 360); };
    PlayAndGetView(0.5);
    auto& config = ServiceManager::Instance().platformConfig;
    config.HeadAssistRadius = "2.6", config.BodyAssistRadius = "4.2";
    const auto target = AddEnemy(Foe, {0, -0.12f, 30});
    AddEnemy(Foe2, {2.5f, 1, 12});

    TouchButton("fire", Down);
    EXPECT_NEAR(yawAfterASecond(), 0, 2)
        << "the view has left the first target, though recoil moved it and another enemy is nearer";
    TouchButton("fire", Up);
    const glm::vec3 viewAfterBurst = PlayAndGetView(1.5);
    EXPECT_NEAR(std::remainder(viewAfterBurst.x, 360), 0, 0.5f)
        << "after the burst the view doesn't return to where the player aims";

    const auto crate = AddBox("WorldModel", Cameras::ViewPosition() + glm::vec3(0, -1.06f, 29), {9, 2, 0.5f});
    const glm::vec3 targetPosition = target->WorldPose().position;
    TouchButton("fire", Down), PlayAndGetView(0.02);
    target->SetPosition(targetPosition - glm::vec3(1, 0, 0));
    EXPECT_NEAR(yawAfterASecond(), 0, 3) << "the view doesn't follow a target whose head shows above a crate";
    TouchButton("fire", Up);
    target->SetPosition(targetPosition), Destroy(crate), PlayAndGetView(1.5);

    glm::vec2 finger = TestApp::CentreInPixels(*FindObject("fire"));
    TouchButton("fire", Down);
    while (std::remainder(PlayAndGetView(0.02).y, 360) < 10)
        stage.SendTouch(1, Moved, finger += glm::vec2(4, 0));
    EXPECT_NEAR(yawAfterASecond(), 12, 3) << "dragging the view to another enemy doesn't change the target";
    stage.SendTouch(1, Up, finger);
}

TEST_F(Aiming, TheViewTurnsSmoothlyWhenTheFrameRateDrops) {
    StartMatch(ModeIndex_TeamDeath);
    Equip("rifle");
    glm::vec2 finger = TestApp::CentreInPixels(*FindObject("live/look"));
    stage.SendTouch(1, Down, finger);
    std::string turns;  // a sign for each frame: + if the view has turned
    for (const auto& [frameCount, seconds] : {std::pair(10, 1 / 60.0f), {5, 1 / 15.0f}})
        for (int i = 0; i < frameCount; ++i) {
            const glm::quat previousView = LocalPlayer().cameraLookRotation;
            stage.SendTouch(1, Moved, finger += glm::vec2(5, 0));
            stage.RunFrames(1, seconds);
            LocalPlayer().FirstUpdate(), LocalPlayer().OnUpdate(seconds);
            turns += LocalPlayer().cameraLookRotation == previousView ? '.' : '+';
        }
    EXPECT_EQ(turns, "++++++++++.++++") << "only the first long frame may leave the view as it is";
}

TEST_F(Aiming, AButtonSwitchesTheMagnificationOfAScope) {
    StartMatch(ModeIndex_TeamDeath);
    EquipSniper();
    std::string zoomSteps;  // after each press
    const auto press = [&](const char* button) {
        TouchButton(button, Down), TouchButton(button, Up), UpdateInput(0.1);
        zoomSteps += std::to_string(LocalPlayer().GetZoomStep());
    };
    for (const char* button : {"live/zoom", "live/scoped/zoom", "live/scoped/zoom"}) press(button);
    Controls::Instance().isCursorLocked = false;  // a menu is open
    for (const char* button : {"live/scoped/zoom", "live/unzoom"}) press(button);
    Controls::Instance().isCursorLocked = true;
    press("live/unzoom");
    EXPECT_EQ(zoomSteps, "121110") << "the zoom changes while a menu is open";
}

TEST_F(Aiming, ZoomWaitsUntilTheRifleIsReady) {
    StartMatch(ModeIndex_TeamDeath);
    const auto zoomStepIn = [&](PV_ANIM_STATE armsState) {
        SetArmsState(armsState);
        UpdateInput(0.1);
        return LocalPlayer().GetZoomStep();
    };
    for (const auto busyState : {PV_ANIM_STATE::Select, PV_ANIM_STATE::Attack_Semi}) {
        for (const bool byTouch : {true, false}) {
            EquipSniper();
            LocalPlayer().ExitZoom();
            zoomStepIn(busyState);
            for (const bool isDown : {true, false, true, false}) {  // a second press changes nothing
                byTouch ? TouchButton("live/zoom", isDown ? Down : Up) : stage.SendKey(keys::Mouse1, isDown);
                UpdateInput(0.1);
            }
            EXPECT_EQ(zoomStepIn(busyState), 0);
            EXPECT_EQ(zoomStepIn(PV_ANIM_STATE::Idle), 1);
            EXPECT_EQ(zoomStepIn(PV_ANIM_STATE::Idle), 1);
        }
        LocalPlayer().ExitZoom();
        zoomStepIn(busyState);
        TouchButton("live/zoom", Down), TouchButton("live/zoom", Up), UpdateInput(0.1);
        TouchButton("fire", Down), UpdateInput(0.5);
        EXPECT_EQ(zoomStepIn(PV_ANIM_STATE::Idle), 1) << "firing has cancelled the queued zoom";
        TouchButton("fire", Up), UpdateInput(0.5);
        LocalPlayer().ExitZoom();
        SetArmsState(busyState);
        TouchButton("fire", Down), UpdateInput(0.5), TouchButton("fire", Up), UpdateInput(0.5);
        EXPECT_EQ(zoomStepIn(PV_ANIM_STATE::Idle), 0) << "the fire button has zoomed";
    }
}

TEST_F(Aiming, TheZoomButtonBelongsToTheHeldWeapon) {
    constexpr int kSniperUid = 7, kPistolUid = 8, kMainSlot = 0, kPistolSlot = 2;
    StartMatch(ModeIndex_Eliminate);
    const int sniper = items.at("sniper"), pistol = items.at("pistol");
    mode->OnRecevieSetGetDropItem(0, kSniperUid, sniper, kMainSlot, 20, 5, 5, true);
    EXPECT_TRUE(FindObject("zoom")->IsActive());
    mode->OnRecevieSetGetDropItem(0, kPistolUid, pistol, kPistolSlot, 24, 12, 12, false);
    EXPECT_TRUE(FindObject("zoom")->IsActive())
        << "the button is that of a pistol which the player doesn't hold";
    LocalPlayer().SendChangeWeaponSlot(eEquipSlot::WEAPONSLOT_PISTOL);
    EXPECT_FALSE(FindObject("zoom")->IsActive());
    ReceivePush("SYNC_WEAPON_INFO", R"({"charIndex":0,"WS":0,"weaponIndex":)" + std::to_string(sniper) + "}");
    EXPECT_FALSE(FindObject("zoom")->IsActive())
        << "a late message about the previous weapon shows its button";
}

}  // namespace
