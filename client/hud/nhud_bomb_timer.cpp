#include "client/hud/nhud_bomb_timer.h"

#include <algorithm>

#include "client/hud/hud_helpers.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"

using namespace engine;
using hud::Now, hud::SetText;

FIELDS(NHUDBombTimer, NHUDBase, TimeText)
REGISTER_COMPONENT(NHUDBombTimer)

void NHUDBombTimer::StartCountdown(float _time, Handler<> _cll) {
    _end = Now() + _time;
    _beeped = 0;
    _done = std::move(_cll);
    Show();
}

void NHUDBombTimer::OnFrame() {
    if (!IsShown()) return;
    const double left = _end - Now();
    SetText(TimeText, Format("{0:N2}", std::max(left, 0.0)));
    const int second = left > 5 ? static_cast<int>(left) : -1;
    if (std::exchange(_beeped, second) != second)
        hud::PlaySound(second > 0 ? "sound_c4_beep_10s" : "sound_c4_beep_5s");
    if (left >= 0) return;
    Hide();
    _done();
}
