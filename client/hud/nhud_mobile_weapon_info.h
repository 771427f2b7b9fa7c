// The weapons at hand.
#pragma once

#include "client/hud/nhud_base.h"

class NHUDMobileWeaponInfo : public NHUDBase {
public:
    void UpdateInfomation();
};
