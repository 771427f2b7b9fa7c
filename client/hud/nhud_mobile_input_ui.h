// The controls under the player's thumbs.
#pragma once

#include <glm/vec2.hpp>

#include "client/hud/nhud_base.h"

class NHUDMobileInputUI : public NHUDBase {
public:
    // What the thumbs want; the player reads it in every frame.
    glm::vec2 _stickDir{0, 0};  // right, ahead
    float _stickPower = 0;      // 0 to 1
    glm::vec2 AngleDelta{0, 0};  // of the drag that turns the view
    bool IsFire = false, IsCancelFire = false, IsDuckMode = false;
    int ButtonKeyCode = 0;  // of a button pressed since the last Clear()

    void Clear() { ButtonKeyCode = 0, IsCancelFire = false; }
    void ClearAimDelta() { AngleDelta = {0, 0}; }

    void ShowLiveUI();
    void ShowObserverUI();
    void SetWeaponInfo(int charIndex, int weaponIndex);
    void EnableSetUpBomb(bool isEnable);
    void EnableDisarmBomb(bool isEnable);
    void ShowSetUpBombButton();
    void HideSetUpBombButton();
};
