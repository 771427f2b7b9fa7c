// When guns fire, by the fire button on the touch screen and by the left mouse button.
#include "client/match/match_events.h"
#include "client/player/weapons/cross_hair_state.h"
#include "tests/client/player/player_input_fixture.h"

using namespace engine;
using enum engine::TouchEvent::Phase;

namespace {

struct Firing : PlayerInputTest {
    void SetFireButton(bool isDown, bool byTouch) {
        if (byTouch)
            TouchButton("fire", isDown ? Down : Up);
        else
            stage.SendKey(keys::Mouse0, isDown);
    }
    // How many shots a weapon fires while the button is held for so many seconds.
    int CountShots(const std::string& name, double seconds, bool byTouch) {
        const auto weapon = Equip(name);
        SetFireButton(true, byTouch), UpdateInput(seconds);
        SetFireButton(false, byTouch), UpdateInput(0.1);
        const int shots = kMagazine - weapon->CurAmmo;
        UpdateInput(1);
        EXPECT_EQ(kMagazine - weapon->CurAmmo, shots) << name << " fires after the button was released";
        return shots;
    }
};

TEST_F(Firing, FollowsTheWeaponsRateAndMode) {
    StartMatch(ModeIndex_TeamDeath);
    for (const bool byTouch : {true, false}) {
        SCOPED_TRACE(byTouch ? "by touch" : "by mouse");
        EXPECT_NEAR(CountShots("rifle", 1, byTouch), 10, 2);
        EXPECT_EQ(CountShots("pistol", 1, byTouch), 1) << "a press fires more than one shot of a pistol";
        EXPECT_EQ(CountShots(kShotgun, 1, byTouch), 1) << "a press fires more than one shot of a shotgun";
        EXPECT_EQ(CountShots(kMachineGun, 0.2, byTouch), 0)
            << "the machine gun fires before its barrels have spun up";
        EXPECT_GT(CountShots(kMachineGun, 1, byTouch), 3);
    }
}

TEST_F(Firing, IsAsFastAtLowFrameRates) {
    constexpr int kPresses = 20;
    constexpr double kPressInterval = 0.15;  // seconds, a little longer than the semi-automatic rifle needs
    StartMatch(ModeIndex_TeamDeath);
    for (const double framesPerSecond : {15, 30, 60}) {
        SCOPED_TRACE(framesPerSecond);
        frameTime = 1 / framesPerSecond;
        EXPECT_NEAR(CountShots("rifle", 2, false), 20, 1);
        EXPECT_NEAR(MatchEvents::Instance().crossHair->m_fCircleRealSize, 0.77f, 0.1f)
            << "the cross-hair closes at another speed";
        const auto rifle = Equip(kSemiAutomaticRifle);
        double passed = 0;
        for (int press = 0; press < kPresses; ++press) {
            stage.SendKey(keys::Mouse0, true), stage.SendKey(keys::Mouse0, false);
            for (; passed < (press + 1) * kPressInterval; passed += frameTime) UpdateInput(frameTime);
        }
        EXPECT_EQ(kMagazine - rifle->CurAmmo, kPresses) << "some presses didn't fire";
    }
}

TEST_F(Firing, KeepsItsRateWhenWeaponMessagesAreLate) {
    StartMatch(ModeIndex_TeamDeath);
    for (const char* previousWeapon : {"knife", "sniper"}) {
        const auto rifle = Equip("rifle");
        ReceivePush("SYNC_WEAPON_INFO", R"({"charIndex":0,"WS":1,"weaponIndex":)" +
                                            std::to_string(items.at(previousWeapon)) + "}");
        HoldKey(keys::Mouse0, 1), UpdateInput(1);
        EXPECT_NEAR(kMagazine - rifle->CurAmmo, 10, 2)
            << "the late message about the " << previousWeapon << " changed the rate of fire";
    }
}

TEST_F(Firing, StopsWhenTheButtonIsReleased) {
    StartMatch(ModeIndex_TeamDeath);
    for (const auto& [firstWeapon, secondWeapon] : {std::pair("pistol", "sniper"), {"sniper", "rifle"}}) {
        Equip(firstWeapon);
        TouchButton("fire", Down), UpdateInput(0.1);
        const auto weapon = Equip(secondWeapon);
        TouchButton("fire", Up), UpdateInput(1);
        EXPECT_EQ(weapon->CurAmmo, kMagazine) << secondWeapon << " fires after the button was released";
    }
    const auto sniper = Equip("sniper");
    TouchButton("fire", Down), UpdateInput(0.1), TouchButton("fire", Up), UpdateInput(0.2);
    EXPECT_EQ(sniper->CurAmmo, kMagazine - 1) << "the rifle has fired again after the button was released";
}

TEST_F(Firing, NoticesAReleaseDuringACutSceneOrWithAGrenade) {
    StartMatch(ModeIndex_TeamDeath);
    for (const bool isCutScene : {true, false}) {
        SCOPED_TRACE(isCutScene ? "a cut scene" : "a grenade");
        Equip(kMachineGun);
        TouchButton("fire", Down), UpdateInput(0.2);
        if (isCutScene)
            mode->phase = GameMode::Phase::Ready;
        else
            Equip("frag");
        UpdateInput(0.1), TouchButton("fire", Up), UpdateInput(0.1);
        mode->phase = GameMode::Phase::Playing;
        const auto machineGun = Equip(kMachineGun);
        UpdateInput(0.1), TouchButton("fire", Down), UpdateInput(0.2);
        EXPECT_EQ(machineGun->CurAmmo, kMagazine) << "the gun fires before its barrels have spun up again";
        UpdateInput(0.4);
        EXPECT_LT(machineGun->CurAmmo, kMagazine);
        TouchButton("fire", Up), UpdateInput(0.1);
    }
}

TEST_F(Firing, InterruptsTheReloadOfAShotgunForOneShot) {
    ConnectToGameServer();
    StartMatch(ModeIndex_TeamDeath);
    for (const bool byTouch : {true, false}) {
        SCOPED_TRACE(byTouch ? "by touch" : "by mouse");
        const auto setButton = [&](bool isDown) { SetFireButton(isDown, byTouch), UpdateInput(0.02); };
        const auto shotgun = Equip(kShotgun);
        const auto finishedReloads = CountRequests("UPDATE_RELOAD_FINISH");
        SetArmsState(PV_ANIM_STATE::Reload);
        setButton(true);
        EXPECT_EQ(CountRequests("UPDATE_RELOAD_FINISH"), finishedReloads + 1);
        SetArmsState(PV_ANIM_STATE::ReloadToIdle);
        setButton(false);
        EXPECT_EQ(shotgun->CurAmmo, kMagazine);
        SetArmsState(PV_ANIM_STATE::Idle);
        UpdateInput(1);
        EXPECT_EQ(shotgun->CurAmmo, kMagazine - 1) << "a short press while reloading ends isn't queued";
        setButton(true);
        EXPECT_EQ(shotgun->CurAmmo, kMagazine - 2);
        SetArmsState(PV_ANIM_STATE::Reload);
        UpdateInput(1);
        EXPECT_EQ(CountRequests("UPDATE_RELOAD_FINISH"), finishedReloads + 1)
            << "a press that has fired interrupted the reload";
        SetArmsState(PV_ANIM_STATE::Idle);
        setButton(false);
    }
}

TEST_F(Firing, ContinuesAfterReloadingIfTheButtonIsHeld) {
    StartMatch(ModeIndex_TeamDeath);
    for (const std::string name : {"pistol", kSemiAutomaticRifle, kShotgun, "rocket", "rifle", kMachineGun}) {
        const auto weapon = Equip(name);
        weapon->SetAmmo(30, 0, kMagazine);
        stage.SendKey(keys::Mouse0, true), UpdateInput(0.1);
        SetArmsState(PV_ANIM_STATE::Reload);
        weapon->ProcReload(), UpdateInput(2);
        const int loadedAmmo = weapon->CurAmmo;
        SetArmsState(PV_ANIM_STATE::Idle);
        UpdateInput(0.1);
        const bool hasToSpinUp = name == kMachineGun;
        EXPECT_EQ(weapon->CurAmmo == loadedAmmo, hasToSpinUp) << name;
        UpdateInput(0.6);
        EXPECT_LT(weapon->CurAmmo, loadedAmmo) << name;
        stage.SendKey(keys::Mouse0, false), UpdateInput(0.1);
    }
}

TEST_F(Firing, ChangesToAnotherGunWithoutAmmo) {
    StartMatch(ModeIndex_TeamDeath);
    const auto pistol = Equip("pistol"), rifle = Equip("rifle");
    for (const bool byTouch : {true, false})
        for (const auto& [emptyGun, otherGun] : {std::pair(pistol, rifle), {rifle, pistol}}) {
            SCOPED_TRACE(byTouch ? "by touch" : "by mouse");
            emptyGun->SetAmmo(0, 1, kMagazine), otherGun->SetAmmo(kReserveAmmo, kMagazine, kMagazine);
            LocalPlayer().ChangeWeaponSlot(emptyGun->weaponInfo->equipSlot);
            SetFireButton(true, byTouch), UpdateInput(1);
            EXPECT_EQ(LocalPlayer().GetCurWeapon(), otherGun);
            const bool isAutomatic = otherGun == rifle;
            EXPECT_EQ(otherGun->CurAmmo < kMagazine, isAutomatic)
                << "only an automatic gun may fire with the same press";
            SetFireButton(false, byTouch), UpdateInput(0.1);
        }
}

TEST_F(Firing, IsNotDelayedByAnotherWeaponsRate) {
    StartMatch(ModeIndex_TeamDeath);
    for (const char* name : {"pistol", "sniper", "pistol", "rocket"}) {
        const auto weapon = Equip(name);
        HoldKey(keys::Mouse0, 0.1), UpdateInput(0.1);
        EXPECT_EQ(weapon->CurAmmo, kMagazine - 1) << name;
    }
}

TEST_F(Firing, AQuickPressContinuesTheBurst) {
    StartMatch(ModeIndex_TeamDeath);
    const auto rifle = Equip("rifle");
    const auto fire = [&](int shots) {  // returns the number of the last shot in its burst
        stage.SendKey(keys::Mouse0, true);
        for (const int ammoLeft = rifle->CurAmmo - shots; rifle->CurAmmo > ammoLeft;) UpdateInput(0.02);
        const int shotsInBurst = LocalPlayer().GetShotRepeatCount();
        stage.SendKey(keys::Mouse0, false), UpdateInput(0.02);
        return shotsInBurst;
    };
    EXPECT_EQ(fire(7), 7);
    EXPECT_EQ(fire(1), 8);
    UpdateInput(0.5);
    EXPECT_EQ(fire(1), 1) << "a burst continues after a long pause";
}

TEST_F(Firing, RecoilGrowsWithEachShotAndFades) {
    StartMatch(ModeIndex_TeamDeath);
    AddBox("Character_Collider", {0, -1, 0}, {40, 2, 40});
    PlacePlayer({0, 0.1f, 0});
    const auto rifle = Equip("rifle");
    const auto recoil = [&] {  // degrees between the view and where the mouse aims, one frame later
        UpdatePlayer(0.02);
        return -std::remainder(ToEuler(LocalPlayer().cameraLookRotation).x, 360.0f);
    };
    const auto recoilAfter = [&](int shots) {
        for (int frame = 0; frame < 100 && rifle->CurAmmo > kMagazine - shots; ++frame) recoil();
        return recoil();
    };
    stage.SendKey(keys::Mouse0, true);
    const float afterFirstShot = recoilAfter(1), afterThirdShot = recoilAfter(3);
    stage.SendKey(keys::Mouse0, false);
    EXPECT_GT(afterFirstShot, 0.2f);
    EXPECT_GT(afterThirdShot, afterFirstShot + 1);
    EXPECT_LT(afterThirdShot, 10) << "too much for the player to compensate";
    UpdatePlayer(0.6);
    EXPECT_NEAR(recoil(), 0, 0.1f) << "the recoil doesn't fade";
}

}  // namespace
