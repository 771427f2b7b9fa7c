// Changing weapons with number keys and with buttons on the touch screen, also while the player fires.
#include <random>

#include "client/hud/nhud_mobile_input_ui.h"
#include "tests/client/player/player_input_fixture.h"
#include "tests/seeds.h"

using namespace engine;
using enum engine::TouchEvent::Phase;

namespace {

constexpr int kSecondFinger = 2;

struct WeaponChanges : PlayerInputTest {};

TEST_F(WeaponChanges, OnlyTheWeaponThatWasSelectedLastFires) {
    StartMatch(ModeIndex_TeamDeath);
    const auto rifle = Equip("rifle");
    for (const char* rifleButton : {"weapons/slot0", "live/swap"})
        for (const char* previousName : {"pistol", "frag"}) {
            SCOPED_TRACE(std::string(previousName) + ", then " + rifleButton);
            rifle->SetAmmo(kReserveAmmo, kMagazine, kMagazine);
            Equip(previousName);
            TouchButton("fire", Down), UpdateInput(0.1);
            TouchButton(rifleButton, Down, kSecondFinger), TouchButton(rifleButton, Up, kSecondFinger);
            UpdateInput(1);
            EXPECT_EQ(LocalPlayer().GetCurWeapon(), rifle);
            EXPECT_EQ(rifle->CurAmmo, kMagazine) << "a press for the previous weapon has fired the rifle";
            TouchButton("fire", Up), UpdateInput(0.1);

            const auto previousWeapon = Equip(previousName);
            TouchButton(rifleButton, Down, kSecondFinger), TouchButton("fire", Down);
            TouchButton(rifleButton, Up, kSecondFinger), UpdateInput(0.1);
            EXPECT_EQ(previousWeapon->CurAmmo, kMagazine) << "the weapon that was put away has fired";
            EXPECT_LT(rifle->CurAmmo, kMagazine);
            TouchButton("fire", Up), UpdateInput(0.1);
        }
    TouchButton("jump", Down), TouchButton("live/swap", Down, kSecondFinger);
    EXPECT_EQ(HudElement<NHUDMobileInputUI>()->ButtonKeyCode, ' ')
        << "the jump button is ignored during a weapon change";
}

TEST_F(WeaponChanges, FireWaitsUntilTheRequestedWeaponIsRaised) {
    ConnectToGameServer();
    StartMatch(ModeIndex_TeamDeath);
    constexpr const char *kSniperButton = "weapons/slot0", *kPistolButton = "weapons/slot2",
                         *kGrenadeButton = "weapons/slot4";
    Equip("frag");
    const auto pistol = Equip("pistol"), sniper = Equip("sniper");
    // The player starts to raise a weapon, requests another one with a button, and presses the fire button.
    const auto requestAndFire = [&](const Ref<PlayerWeapon>& raisedWeapon, const char* requestButton) {
        LocalPlayer().SendChangeWeaponSlot(raisedWeapon->weaponInfo->equipSlot);
        SetArmsState(PV_ANIM_STATE::Select);
        TouchButton(requestButton, Down, kSecondFinger), TouchButton(requestButton, Up, kSecondFinger);
        TouchButton("fire", Down), UpdateInput(0.1);
    };
    const auto finishRaising = [&] { SetArmsState(PV_ANIM_STATE::Idle), UpdateInput(0.1); };

    requestAndFire(sniper, kPistolButton), finishRaising();
    EXPECT_EQ(pistol->CurAmmo, kMagazine - 1);
    TouchButton("fire", Up), UpdateInput(0.1);
    requestAndFire(pistol, kSniperButton), finishRaising();
    EXPECT_EQ(sniper->CurAmmo, kMagazine) << "the rifle fires before the button is released";
    TouchButton("fire", Up), UpdateInput(0.2);
    EXPECT_EQ(sniper->CurAmmo, kMagazine - 1);
    requestAndFire(pistol, kGrenadeButton), TouchButton("fire", Up), UpdateInput(0.1);
    const long animationsBefore = CountRequests("UPDATE_SYNC_GV_ANIM_TYPE");
    finishRaising();
    EXPECT_GT(CountRequests("UPDATE_SYNC_GV_ANIM_TYPE"), animationsBefore)
        << "a short press throws no grenade";
    EXPECT_EQ(pistol->CurAmmo, kMagazine - 1);
}

// Presses random buttons at random times. In the end the player has to hold the weapon that he requested
// last, and to have done the last thing that he wanted with it. SEEDS=5000 tries more.
TEST_F(WeaponChanges, TheLastActionIsDoneWithTheLastRequestedWeapon) {
    constexpr double kRaiseTime = 0.3;       // seconds that raising a weapon takes
    constexpr unsigned kPreviousWeapon = 5;  // stands for the key of the previous weapon among weapon slots
    ConnectToGameServer();
    StartMatch(ModeIndex_TeamDeath);
    for (const char* weapon : {"pistol", "knife", "frag", "rifle"}) Equip(weapon);
    GameWeaponSlotMgr& slots = *PlayerAt(Me)->weaponSlotMgr;
    slots.Replace(eEquipSlot::WEAPONSLOT_MAIN_2, items.at("rifle"), kReserveAmmo, kMagazine, kMagazine);
    auto lastMainWeapon = eEquipSlot::WEAPONSLOT_MAIN_1;  // the main weapon that was requested last
    int newSelections = 0;
    slots.OnSelectSlot.Add({this, [&](eEquipSlot) { ++newSelections; }});
    double raiseTimeLeft = 0;
    const auto wait = [&](double seconds) {
        for (double passed = 0; passed < seconds; passed += frameTime, raiseTimeLeft -= frameTime) {
            SetArmsState(raiseTimeLeft > 0 ? PV_ANIM_STATE::Select : PV_ANIM_STATE::Idle);
            UpdateInput(frameTime);
            if (newSelections > 0) raiseTimeLeft = kRaiseTime;
            newSelections = 0;
        }
    };
    const auto countThrows = [&] {  // the other players are sent the animation that begins a throw
        return std::ranges::count(servers.requests, R"({"UKey":"","animType":0})",
                                  &MockHubServer::Request::text);
    };
    for (const int seed : Seeds(300)) {
        std::minstd_rand random(static_cast<unsigned>(seed));
        const bool byTouch = seed % 2;
        frameTime = 1.0 / (seed % 3 ? 60 : 15);
        std::string story = "SEED=" + std::to_string(seed) + (byTouch ? ", by touch:" : ", by keys:");
        for (const auto slot : {eEquipSlot::WEAPONSLOT_PISTOL, eEquipSlot::WEAPONSLOT_MAIN_1})
            LocalPlayer().SendChangeWeaponSlot(slot);
        wait(1);
        servers.requests.clear();
        const auto press = [&](int key, const std::string& button) {
            story += " " + button + ",";
            byTouch ? TouchButton(button, Down, kSecondFinger) : stage.SendKey(key, true);
            wait(frameTime);
            if (byTouch) return TouchButton(button, Up, kSecondFinger);
            stage.SendKey(key, false), wait(frameTime);
        };
        const auto pause = [&] {
            const double seconds = 0.02 * (random() / 8 % 20);
            story += Format(" {0:F2} s,", seconds);
            wait(seconds);
        };
        enum { Nothing, Scope, Shot } lastAction = Nothing;
        auto lastSlot = eEquipSlot::None;  // the slot that was requested last
        long throwsBefore = 0;             // before the last action
        for (auto changes = 1 + random() / 8 % 5; changes > 0; --changes) {
            const auto choice = random() / 8 % 6;
            const auto currentSlot = LocalPlayer().SelectedSlot();
            if (choice == kPreviousWeapon || choice == static_cast<unsigned>(currentSlot)) {
                press('q', "live/swap");
                lastSlot = slots.curSlot;
            } else {
                lastSlot = static_cast<eEquipSlot>(choice);
                if (IsMainWeaponSlot(lastSlot)) {
                    // On the screen both main weapons have a button. They share a key, which changes between
                    // them, or returns to the last one.
                    if (byTouch)
                        lastMainWeapon = lastSlot;
                    else if (lastMainWeapon == currentSlot)
                        lastMainWeapon = OtherMainWeaponSlot(lastMainWeapon);
                    lastSlot = lastMainWeapon;
                }
                press("11234"[choice], "weapons/slot" + std::to_string(choice));
            }
            lastAction = Nothing, throwsBefore = countThrows();
            pause();
            if (random() / 8 % 2) {
                const bool wantsScope = random() / 8 % 2;
                const bool canUseScope = !byTouch || FindObject("live/zoom")->IsActive();
                lastAction = wantsScope && canUseScope ? Scope : Shot;
                lastAction == Scope ? press(keys::Mouse1, "live/zoom") : press(keys::Mouse0, "fire");
                pause();
            }
        }
        wait(1);
        SCOPED_TRACE(story);
        ASSERT_EQ(slots.curSlot, lastSlot);
        ASSERT_EQ(LocalPlayer().GetZoomStep() > 0, IsMainWeaponSlot(lastSlot) && lastAction == Scope);
        ASSERT_EQ(countThrows() > throwsBefore,
                  lastSlot == eEquipSlot::WEAPONSLOT_THROWN && lastAction == Shot);
        LocalPlayer().GetCurWeapon()->SetAmmo(kReserveAmmo, kMagazine, kMagazine);
        LocalPlayer().ExitZoom();
    }
}

TEST_F(WeaponChanges, ButtonsAreIgnoredWhileAMenuIsOpen) {
    StartMatch(ModeIndex_TeamDeath);
    const auto rifle = Equip("rifle"), pistol = Equip("pistol");
    for (const bool isMenuOpen : {true, false}) {
        Controls::Instance().isCursorLocked = !isMenuOpen;
        TouchButton("weapons/slot0", Down), TouchButton("weapons/slot0", Up), UpdateInput(0.1);
        EXPECT_EQ(LocalPlayer().GetCurWeapon(), isMenuOpen ? pistol : rifle);
    }
}

// Some matches give the player only the second main weapon.
TEST_F(WeaponChanges, TheFirstNumberKeySelectsTheOnlyMainWeapon) {
    StartMatch(ModeIndex_TeamDeath);
    const auto secondMainWeapon = PlayerAt(Me)->weaponSlotMgr->Replace(
        eEquipSlot::WEAPONSLOT_MAIN_2, items.at("rifle"), kReserveAmmo, kMagazine, kMagazine);
    Equip("pistol");
    HoldKey('1', 0.04);
    EXPECT_EQ(LocalPlayer().GetCurWeapon(), secondMainWeapon);
}

TEST_F(WeaponChanges, FastKeyPressesSelectTheLastWeapon) {
    ConnectToGameServer();
    StartMatch(ModeIndex_TeamDeath);
    for (const char* weapon : {"rifle", "pistol", "knife", "frag"}) Equip(weapon);
    frameTime = 1.0 / 15;
    for (const int seed : Seeds(200)) {
        std::minstd_rand random(static_cast<unsigned>(seed));
        std::string pressedKeys;
        for (auto left = 1 + random() % 8; left > 0; --left) {
            pressedKeys += static_cast<char>('1' + random() % 4);
            stage.SendKey(pressedKeys.back(), true);
            if (random() % 4 == 0) UpdateInput(frameTime);
            stage.SendKey(pressedKeys.back(), false);
            if (random() % 4 == 0) UpdateInput(frameTime);
        }
        UpdateInput(1);
        const char lastKey = pressedKeys.back();
        const int slot = lastKey == '1' ? 0 : lastKey - '0';  // the first two slots share a key
        EXPECT_EQ(static_cast<int>(PlayerAt(Me)->weaponSlotMgr->curSlot), slot)
            << "SEED=" << seed << " " << pressedKeys;
    }
}

}  // namespace
