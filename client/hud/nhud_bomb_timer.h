// Shows the time until the planted bomb explodes, and beeps.
#pragma once

#include "client/hud/nhud_base.h"

namespace engine {
class Label;
}

class NHUDBombTimer : public NHUDBase {
public:
    engine::Ref<engine::Label> TimeText;
    HAS_FIELDS(NHUDBombTimer)

    void OnInit() override { Hide(); }
    void StartCountdown(float seconds, engine::Handler<> onDone);
    void CancleCountDown() { Hide(); }

private:
    void OnFrame() override;

    double _explosionTime = 0;  // on the real-time clock
    int _lastBeepSecond = 0;    // seconds that were left at the last beep, or -1 in the last five seconds
    engine::Handler<> _onDone;
};
