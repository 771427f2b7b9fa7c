// The local player's hands: what the thumbs on the screen, the keys and the mouse's buttons tell him to do.
// The mouse's way turns his eyes, see game_player_look.cpp.
#include <map>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/match/match_events.h"
#include "client/player/game_player.h"
#include "client/player/input/match_keys.h"
#include "client/player/input/touch_input.h"
#include "engine/input/controls.h"

using namespace engine;

void GamePlayer::UpdateCheckInput() {
    const bool isAllowed = Define::QivClient()->CanInputPlayer() && !_bDead;
    UpdateCheckInputPC(isAllowed);
    UpdateCheckInputMobile(isAllowed);
    if (std::exchange(_isChargeReleased, false))
        ReleaseChargedAttack();  // after the press that it may have come with
    if (isAllowed)
        RunQueuedInput();
    else
        _queuedInput = {};
}

// In the order in which they went down, however many did in one frame. A key that may not speak any more,
// since a menu is open or he is dead, comes up as well.
void GamePlayer::UpdateCheckInputPC(bool isAllowed) {
    const Controls& hands = Controls::Instance();
    isAllowed = isAllowed && hands.isCursorLocked;
    std::multimap<long, MatchKey> rows;
    for (const MatchKey& row : MatchKeys()) rows.emplace(hands.PressNumber(row.key), row);
    for (const auto& [turn, row] : rows) {
        const bool isDown = isAllowed && hands.Held(row.key);
        const bool wasDown = isDown ? !_keysDown.insert(row.key).second : _keysDown.erase(row.key) > 0;
        if (isDown && !wasDown && row.pressed) row.pressed(*this);
        if (isDown && row.held) row.held(*this);
        if (!isDown && wasDown && row.released) row.released(*this);
    }
    if (isAllowed) WheelSlotChange(hands.Axis("Mouse ScrollWheel"));
}

// A finger that lifts is always heard.
void GamePlayer::UpdateCheckInputMobile(bool isAllowed) {
    const auto thumbs = MatchEvents::Instance().touchInput;
    if (thumbs && std::exchange(thumbs->IsCancelFire, false)) OnCommandBtnUpOn_Shoot();
    if (!thumbs || !isAllowed) return;
    if (thumbs->_stickPower > 0)
        movement.AddInputDir({thumbs->_stickDir.x, 0, thumbs->_stickDir.y}, thumbs->_stickPower);
    if (thumbs->IsFire) OnCommandOn_Shoot();
    if (const int key = std::exchange(thumbs->ButtonKeyCode, 0)) {
        UpdateInputWeaponSlot(key);
        switch (key) {
            case keys::Escape:
                MatchEvents::Instance().menuRequested();
                break;
            case keys::Space:
                movement.OnCommandOn_Jump();
                break;
            case 'r':
                OnCommandOn_WeaponReaload();
                break;
            case 'z':
                OnCommandOn_WeaponSpecial();
                break;
            default:
                break;
        }
    }
    if (thumbs->IsDuckMode)
        movement.OnCommandDuck();
    else
        movement.SetNormalMoveType();
}
