// A fixture for tests of the touch controls.
#pragma once

#include "client/core/define.h"
#include "client/hud/nhud_mobile_input_ui.h"
#include "client/player/weapons/game_weapon_slot_mgr.h"
#include "engine/input/controls.h"
#include "engine/ui/ui_event.h"
#include "tests/client/match_fixtures.h"

// A player with a rifle whose match doesn't run, so that only the test reads the touch controls. Positions
// are in pixels. The stick's widget is called "base", and "look" is the area that turns the view.
struct TouchControls : HudTest {
    static constexpr float kDegreesPerScreen = 120;  // how far a drag across the whole screen turns the view

    engine::Ref<NHUDMobileInputUI> controls;

    void SetUp() override {
        StartMatch(ModeIndex_TeamDeath);
        mode->GetGamePlayer()->SetCurWeapon(
            PlayerAt(Me)->weaponSlotMgr->Replace(eEquipSlot::WEAPONSLOT_MAIN_1, kRifle, 30, 30, 30));
        controls = HudElement<NHUDMobileInputUI>();
        Define::QivClient()->SetEnabled(false);
        engine::Controls::Instance().isCursorLocked = true;  // as if no menu was open
    }

    glm::vec2 CentreOf(const std::string& widget) {
        return engine::TestApp::CentreInPixels(*FindObject(widget));
    }

    void Press(int finger, const glm::vec2& position) {
        stage.SendTouch(finger, engine::TouchEvent::Phase::Down, position);
    }
    void Move(int finger, const glm::vec2& position) {
        stage.SendTouch(finger, engine::TouchEvent::Phase::Moved, position);
    }
    void Lift(int finger, const glm::vec2& position) {
        stage.SendTouch(finger, engine::TouchEvent::Phase::Up, position);
    }

    // The player reads and resets these values in each frame.
    glm::vec2 TakeViewRotation() { return std::exchange(controls->AngleDelta, {0, 0}); }
    int TakePressedKey() { return std::exchange(controls->ButtonKeyCode, 0); }

    void DieAndRespawn() {
        controls->ShowObserverUI();
        controls->ShowLiveUI();
    }
};
