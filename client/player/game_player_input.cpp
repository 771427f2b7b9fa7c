// Turns buttons on the screen, keys and mouse buttons into actions of the local player. Moving the mouse
// turns the view, see game_player_look.cpp.
#include <map>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/match/match_events.h"
#include "client/player/game_player.h"
#include "client/player/input/match_keys.h"
#include "client/player/input/touch_input.h"
#include "engine/input/controls.h"

using namespace engine;

// Runs the actions of all keys and buttons that are down in this frame. Players who are dead, or have a menu
// open, can't do anything.
void GamePlayer::UpdateCheckInput() {
    const bool isAllowed = Define::QivClient()->CanInputPlayer() && !_bDead;
    UpdateCheckInputPC(isAllowed);
    UpdateCheckInputMobile(isAllowed);
    if (_isChargeReleased) {  // comes last, because the button may have been pressed in the same frame
        _isChargeReleased = false;
        ReleaseChargedAttack();
    }
    if (isAllowed)
        RunQueuedInput();
    else
        _queuedInput = {};
}

// Calls the actions of all keys that are down, or were until now, in the order in which they were pressed.
// While input isn't allowed, because a menu is open or the player is dead, all keys count as released.
void GamePlayer::UpdateCheckInputPC(bool isAllowed) {
    const Controls& controls = Controls::Instance();
    isAllowed = isAllowed && controls.isCursorLocked;
    std::multimap<long, MatchKey> keysByPress;
    for (const MatchKey& row : MatchKeys()) keysByPress.emplace(controls.PressNumber(row.key), row);
    for (const auto& [pressNumber, row] : keysByPress) {
        const bool isDown = isAllowed && controls.IsHeld(row.key);
        const bool wasDown = _keysDown.contains(row.key);
        if (isDown)
            _keysDown.insert(row.key);
        else
            _keysDown.erase(row.key);
        if (isDown && !wasDown && row.pressed) row.pressed(*this);
        if (isDown && row.held) row.held(*this);
        if (!isDown && wasDown && row.released) row.released(*this);
    }
    if (isAllowed) WheelSlotChange(controls.Axis("Mouse ScrollWheel"));
}

// Reads the stick and the buttons on the screen. Releasing the fire button counts even if input isn't allowed
// any more, because the player would go on firing otherwise.
void GamePlayer::UpdateCheckInputMobile(bool isAllowed) {
    const auto touchInput = MatchEvents::Instance().touchInput;
    if (touchInput && touchInput->IsCancelFire) {
        touchInput->IsCancelFire = false;
        OnCommandBtnUpOn_Shoot();
    }
    if (!touchInput || !isAllowed) return;
    if (touchInput->_stickPower > 0)
        movement.AddInputDir({touchInput->_stickDir.x, 0, touchInput->_stickDir.y}, touchInput->_stickPower);
    if (touchInput->IsFire) OnCommandOn_Shoot();
    const int pressedButton = std::exchange(touchInput->ButtonKeyCode, 0);
    if (pressedButton != 0) HandleButton(pressedButton);
    if (touchInput->IsDuckMode)
        movement.OnCommandDuck();
    else
        movement.SetNormalMoveType();
}

// Does what a button on the screen means. Each button stands for a key, see engine/input/keys.h. Those of
// weapons stand for the number keys.
void GamePlayer::HandleButton(int key) {
    constexpr int kReload = 'r', kZoom = 'z';
    UpdateInputWeaponSlot(key);
    switch (key) {
        case keys::Escape:
            MatchEvents::Instance().menuRequested();
            break;
        case keys::Space:
            movement.OnCommandOn_Jump();
            break;
        case kReload:
            OnCommandOn_WeaponReaload();
            break;
        case kZoom:
            OnCommandOn_WeaponSpecial();
            break;
        default:
            break;
    }
}
