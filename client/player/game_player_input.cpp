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
    UpdateCheckInputPC(isAllowed);      // keyboard and mouse buttons
    UpdateCheckInputMobile(isAllowed);  // stick and buttons on the screen
    ReleasePendingCharge();
    // Shots, zoom and weapon changes are queued while the player's hands are busy.
    if (isAllowed)
        RunQueuedInput();
    else
        _queuedInput = {};
}

// Ends a charged knife attack whose button was released in this frame. Has to be called after all keys have
// been handled, because the button can be pressed and released in one frame. Opening a menu releases the
// button, too.
void GamePlayer::ReleasePendingCharge() {
    const bool isChargeReleased = std::exchange(_isChargeReleased, false);
    if (isChargeReleased) ReleaseChargedAttack();
}

// Reads the keyboard and the mouse buttons. Keys are handled in the order in which they were pressed, so that
// the last one wins, for example when the player chooses two weapons. While input isn't allowed, because a
// menu is open or the player is dead, all keys count as released.
void GamePlayer::UpdateCheckInputPC(bool isAllowed) {
    const Controls& controls = Controls::Instance();
    isAllowed = isAllowed && controls.isCursorLocked;
    std::multimap<long, KeyBinding> keysByPress;
    for (const KeyBinding& binding : KeyBindings())
        keysByPress.emplace(controls.PressNumber(binding.key), binding);
    for (const auto& [pressNumber, binding] : keysByPress)
        HandleKey(binding, isAllowed && controls.IsHeld(binding.key));
    if (isAllowed) WheelSlotChange(controls.Axis("Mouse ScrollWheel"));
}

// Calls the functions that are bound to a key: when it is pressed, in each frame while it is down, and when
// it is released.
void GamePlayer::HandleKey(const KeyBinding& binding, bool isDown) {
    const bool wasDown = _keysDown.contains(binding.key);  // in the previous frame
    if (isDown)
        _keysDown.insert(binding.key);
    else
        _keysDown.erase(binding.key);
    if (isDown && !wasDown && binding.pressed) binding.pressed(*this);
    if (isDown && binding.held) binding.held(*this);
    if (!isDown && wasDown && binding.released) binding.released(*this);
}

// Reads the stick and the buttons on the screen. Releasing the fire button counts even if input isn't allowed
// any more, because the player would go on firing otherwise.
void GamePlayer::UpdateCheckInputMobile(bool isAllowed) {
    const auto touchInput = MatchEvents::Instance().touchInput;
    if (!touchInput) return;
    const bool isFireReleased = std::exchange(touchInput->IsCancelFire, false);
    if (isFireReleased) ReleaseFireButton();
    if (isAllowed) HandleTouch(*touchInput);
}

// Moves the player as the stick says, and runs the actions of the buttons on the screen.
void GamePlayer::HandleTouch(TouchInput& touchInput) {
    const glm::vec2 stick = touchInput._stickDir;
    if (touchInput._stickPower > 0) movement.AddInputDir({stick.x, 0, stick.y}, touchInput._stickPower);
    if (touchInput.IsFire) PressFireButton();
    const int pressedButton = std::exchange(touchInput.ButtonKeyCode, 0);
    if (pressedButton != 0) OnTouchButton(pressedButton);
    if (touchInput.IsDuckMode)
        movement.OnCommandDuck();
    else
        movement.SetNormalMoveType();  // stands up
}

// Handles a press of a button on the screen. Each button stands for a key, see engine/input/keys.h.
void GamePlayer::OnTouchButton(int key) {
    constexpr int kReload = 'r', kSecondaryAction = 'z';
    switch (key) {
        case keys::Escape:
            MatchEvents::Instance().menuRequested();
            break;
        case keys::Space:
            movement.OnCommandOn_Jump();
            break;
        case kReload:
            ReloadWeapon();
            break;
        case kSecondaryAction:
            UseSecondaryAction();  // zooms, or strikes heavily with a knife
            break;
        default:
            SelectWeaponByKey(key);
            break;
    }
}
