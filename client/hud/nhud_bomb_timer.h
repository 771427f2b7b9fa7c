// Counts down to the explosion.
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
    void StartCountdown(float _time, engine::Handler<> _cll);
    void CancleCountDown() { Hide(); }

private:
    void OnFrame() override;

    double _end = 0;
    int _beeped = 0;
    engine::Handler<> _done;
};
