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
    // Runs after the keys, because the button of a charged attack can be pressed and released in one frame.
    // Opening a menu releases it, too.
    if (_isChargeReleased) {
        _isChargeReleased = false;
        ReleaseChargedAttack();
    }
    // Shots, zoom and weapon changes are queued while the player's hands are busy.
    if (isAllowed)
        RunQueuedInput();
    else
        _queuedInput = {};
}

// Reads the keyboard and the mouse buttons. Keys are handled in the order in which they were pressed, so that
// the last one wins, for example when the player chooses two weapons. While input isn't allowed, because a
// menu is open or the player is dead, all keys count as released.
void GamePlayer::UpdateCheckInputPC(bool isAllowed) {
    const Controls& controls = Controls::Instance();
    isAllowed = isAllowed && controls.isCursorLocked;
    std::multimap<long, MatchKey> keysByPress;
    for (const MatchKey& matchKey : MatchKeys())
        keysByPress.emplace(controls.PressNumber(matchKey.key), matchKey);
    for (const auto& [pressNumber, matchKey] : keysByPress)
        HandleKey(matchKey, isAllowed && controls.IsHeld(matchKey.key));
    if (isAllowed) WheelSlotChange(controls.Axis("Mouse ScrollWheel"));
}

// Calls what a key does when it is pressed, while it is down, and when it is released.
void GamePlayer::HandleKey(const MatchKey& matchKey, bool isDown) {
    const bool wasDown = _keysDown.contains(matchKey.key);  // in the previous frame
    if (isDown)
        _keysDown.insert(matchKey.key);
    else
        _keysDown.erase(matchKey.key);
    if (isDown && !wasDown && matchKey.pressed) matchKey.pressed(*this);
    if (isDown && matchKey.held) matchKey.held(*this);
    if (!isDown && wasDown && matchKey.released) matchKey.released(*this);
}

// Reads the stick and the buttons on the screen. Releasing the fire button counts even if input isn't allowed
// any more, because the player would go on firing otherwise.
void GamePlayer::UpdateCheckInputMobile(bool isAllowed) {
    const auto touchInput = MatchEvents::Instance().touchInput;
    const bool isFireReleased = touchInput && touchInput->IsCancelFire;
    if (isFireReleased) {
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
        movement.SetNormalMoveType();  // stands up
}

// Does what a button on the screen means. Each button stands for a key, see engine/input/keys.h. Those of
// weapons stand for the number keys.
void GamePlayer::HandleButton(int key) {
    constexpr int kReload = 'r', kZoom = 'z';
    UpdateInputWeaponSlot(key);  // changes the weapon, if this is a number key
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
