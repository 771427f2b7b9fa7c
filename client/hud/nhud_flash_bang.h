// What remains in the eyes after a flash-bang.
#pragma once

#include "client/hud/nhud_base.h"

class NHUDFlashBang : public NHUDBase {
public:
    virtual void ShowFlashBangScreen(float time) = 0;
};
