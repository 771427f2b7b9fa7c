// Says that the player carries the bomb.
#pragma once

#include "client/hud/nhud_base.h"

class NHUDC4HaveUi : public NHUDBase {
public:
    void GetC4();
    void SetInterectMessage(bool TF);
};
