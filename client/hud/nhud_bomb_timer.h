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
    // Special value of _lastBeepSecond: the long sound of the last five seconds has begun.
    static constexpr int kFinalSound = -1;

    void OnFrame() override;
    void Beep(double secondsLeft);

    double _explosionTime = 0;  // on the real-time clock
    int _lastBeepSecond = 0;    // seconds that were left at the last beep, or kFinalSound
    engine::Handler<> _onDone;
};
