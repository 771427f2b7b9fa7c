// The controls under the player's thumbs.
#pragma once

#include "client/hud/nhud_base.h"

class NHUDMobileInputUI : public NHUDBase {
public:
    void ShowLiveUI();
    void ShowObserverUI();
    void SetWeaponInfo(int charIndex, int weaponIndex);
    void EnableSetUpBomb(bool isEnable);
    void EnableDisarmBomb(bool isEnable);
    void ShowSetUpBombButton();
    void HideSetUpBombButton();
};
