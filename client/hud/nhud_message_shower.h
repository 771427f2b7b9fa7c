// A line of text in the middle of the screen.
#pragma once

#include "client/hud/nhud_base.h"

class NHUDMessageShower : public NHUDBase {
public:
    void HIdeMessage();
};
