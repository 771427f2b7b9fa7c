// Hints for new players, and prompts to use or pick up what is in front of the player.
#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/hud/nhud_first_steps.h"
#include "client/hud/nhud_progress_bar.h"
#include "client/hud/nhud_weapon_change.h"
#include "client/player/weapons/game_weapon_slot_mgr.h"
#include "client/player/weapons/player_weapon.h"
#include "client/world/map/map_props.h"
#include "engine/core/maths.h"
#include "engine/physics/collider.h"
#include "engine/physics/rigid_body.h"
#include "tests/client/match_fixtures.h"

using namespace engine;

using HudPrompts = HudTest;

// One continuous lesson: each step builds on what the player has learned in the steps before, so
// the order of the checks matters.
TEST_F(HudPrompts, HintsShowOnlyWhatThePlayerHasNotLearned) {
    // The table of texts lacks the hints here, so the numbers of their texts show instead.
    constexpr const char *kWalkKeys = "W A S D", *kReloadKey = "R[-]", *kJump = "111205", *kFire = "111207";
    StartMatch(ModeIndex_TeamDeath);
    const auto me = mode->GetGamePlayer();
    GameWeaponSlotMgr& slots = *PlayerAt(Me)->weaponSlotMgr;
    const auto weapon = slots.Replace(eEquipSlot::WEAPONSLOT_MAIN_1, kRifle, 30, 30, 30);
    slots.curSlot = eEquipSlot::WEAPONSLOT_MAIN_1;
    Controls::Instance().usesTouch = false;
    // Lets the player do something in six steps, and returns the hint that shows after that.
    const auto hintAfter = [&](const std::function<void(int)>& action) {
        // The action comes before each advance, so the HUD sees six separate changes within 0.6 s.
        // A hint also has no more than this time to appear or to go.
        for (int step = 0; step < 6; ++step) {
            action(step);
            stage.Advance(0.1);
        }
        return VisibleText("first steps/foot/words");
    };
    const auto doNothing = [](int) {};
    const auto walk = [&](int step) { me->Owner().SetPosition({step, 0, 0}); };
    const auto lookAround = [&](int step) {
        me->cameraLookRotation = FromEuler({0, 5.0f * static_cast<float>(step), 0});
    };
    // Empties the magazine from 29 to 24 rounds. That must not yet call for the reload hint, while
    // the 12 rounds set later must.
    const auto fire = [&](int step) { weapon->CurAmmo = 29 - step; };

    // The player counts as dead until SetDeadState(false) is called below.
    EXPECT_EQ(hintAfter(doNothing), "") << "a dead player gets hints";
    me->SetDeadState(false);
    EXPECT_NE(hintAfter(doNothing).find(kWalkKeys), std::string::npos);
    EXPECT_EQ(hintAfter(walk).find(kWalkKeys), std::string::npos);
    // Called only for its effect, which is to teach looking around. The next line checks which
    // hint follows.
    hintAfter(lookAround);
    EXPECT_NE(hintAfter(doNothing).find(kJump), std::string::npos) << "no hint shows while no enemy is near";
    // Puts the camera at the enemy's eye level, 20 units in front of them along z, so that the
    // enemy is in view. The hint about firing now takes the place of the one about jumping,
    // although the player hasn't jumped yet.
    stage.world.Find("eye")->SetPosition(PlayerAt(Foe)->GetEyePos() - glm::vec3(0, 0, 20));
    EXPECT_NE(hintAfter(doNothing).find(kFire), std::string::npos);
    EXPECT_EQ(hintAfter(fire), "") << "a hint shows although the magazine is still full enough";
    weapon->CurAmmo = 12;
    EXPECT_NE(hintAfter(doNothing).find(kReloadKey), std::string::npos);
    HudElement<NHUDProgressBar>()->ShowProgress("Planting", 10, {});
    EXPECT_EQ(hintAfter(doNothing), "") << "the hint covers the progress bar";
    HudElement<NHUDProgressBar>()->Hide();
    EXPECT_NE(hintAfter(doNothing).find(kReloadKey), std::string::npos);

    HudElement<NHUDFirstSteps>()->OnInit();  // the next match begins
    // A full magazine leaves no reason for the reload hint. Anything that shows now would mean
    // that OnInit() has forgotten what was learned.
    weapon->CurAmmo = 30;
    EXPECT_EQ(hintAfter(doNothing), "") << "the player gets a hint for an action that they have learned";
}

TEST_F(HudPrompts, AnItemOnTheGroundIsOfferedUntilItWasPickedUp) {
    StartMatch(ModeIndex_TeamDeath);
    mode->GetGamePlayer()->SetDeadState(false);
    const auto offer = HudElement<NHUDWeaponChange>();
    int attempts = 0;
    // Fails on the first call and succeeds on the second. Taps that never reach it leave the
    // counter alone, so the count also tells blocked taps from failed ones.
    const auto pickUpAtSecondAttempt = [&] { return ++attempts > 1; };
    offer->ShowWeaponChange(pickUpAtSecondAttempt, kRifle);
    stage.Advance(0.3);
    EXPECT_EQ(VisibleText("take/name"), "Heron Rifle");
    // Must leave the offer alone. Each tap below needs it to be still there.
    offer->HideWeaponChange(99);             // the id of another item
    Define::QivClient()->SetEnabled(false);  // otherwise the client would unlock the cursor
    Tap("take");
    EXPECT_EQ(attempts, 0) << "the item was picked up while a menu was open";
    // A locked cursor means that no menu is open. The tap before this line found it unlocked and
    // was ignored, the next one fails as attempt 1, and the last succeeds as attempt 2.
    Controls::Instance().isCursorLocked = true;
    Tap("take");
    EXPECT_TRUE(FindObject("take")->IsActive()) << "the offer is gone although the attempt has failed";
    Tap("take");
    stage.Advance(0.3);
    EXPECT_FALSE(FindObject("take")->IsActive());
    EXPECT_EQ(attempts, 2);
}

TEST_F(HudPrompts, OnlyLivingPlayersCanUseTicketMachines) {
    StartMatch(ModeIndex_TeamDeath);
    const auto machine = Create("machine");
    machine->Add<TicketMachine>();
    machine->Add<BoxCollider>()->isTrigger = true;
    const auto body = Create("body");
    body->tag = "Player";
    body->Add<SphereCollider>();
    // Kinematic, so that gravity doesn't carry the body out of the trigger. It stays where it was
    // created, at the same place as the machine.
    body->Add<RigidBody>()->isKinematic = true;
    // The living player comes first, so the second pass checks that a prompt which is already
    // visible vanishes on death, without the body leaving the trigger.
    for (const bool isDead : {false, true}) {
        mode->GetGamePlayer()->SetDeadState(isDead);
        stage.Advance(0.1);
        EXPECT_EQ(FindObject("use/touch")->IsActive(), !isDead);
    }
}
