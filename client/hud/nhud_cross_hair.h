// Where the next shot goes, and whether the last one hit.
#pragma once

#include "client/hud/nhud_base.h"

class NHUDCrossHair : public NHUDBase {
public:
    void OnShow(bool isShow, int weaponID);
    void CombateState(bool targetIsDead);
};
