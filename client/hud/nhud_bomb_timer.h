// Counts down to the explosion.
#pragma once

#include "client/hud/nhud_base.h"

class NHUDBombTimer : public NHUDBase {
public:
    void StartCountdown(float _time, engine::Handler<> _cll);
    void CancleCountDown();
};
