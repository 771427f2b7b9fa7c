// The player's health, armour and weapons.
#pragma once

#include "client/hud/nhud_base.h"

class NHUDPlayerInfomation : public NHUDBase {
public:
    void InitWeaponSlot();
    void SetC4Slot(bool isGet);
};
