// Lets who watches choose whom, and from where.
#pragma once

#include "client/hud/nhud_base.h"

class NHUDObserveMenu : public NHUDBase {
public:
    void OnRoundStartReady();
    void DisableInteract();
};
