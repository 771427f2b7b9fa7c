#include "client/hud/nhud_bomb_timer.h"

#include <algorithm>

#include "client/hud/hud_helpers.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"

using namespace engine;
using hud::Now, hud::SetText;

FIELDS(NHUDBombTimer, NHUDBase, TimeText)
REGISTER_COMPONENT(NHUDBombTimer)

void NHUDBombTimer::StartCountdown(float seconds, Handler<> onDone) {
    _explosionTime = Now() + seconds;
    _lastBeepSecond = 0;
    _onDone = std::move(onDone);
    Show();
}

// Shows the time left to two decimals, beeps, and ends when the bomb explodes.
void NHUDBombTimer::OnFrame() {
    constexpr double kLastSeconds = 5;
    constexpr int kWithinLastSeconds = -1;
    if (!IsShown()) return;
    const double secondsLeft = _explosionTime - Now();
    SetText(TimeText, Format("{0:N2}", std::max(secondsLeft, 0.0)));

    // Beep once a second. In the last five seconds a single sound plays instead.
    const int second = secondsLeft > kLastSeconds ? static_cast<int>(secondsLeft) : kWithinLastSeconds;
    if (second != _lastBeepSecond) {
        _lastBeepSecond = second;
        hud::PlaySound(second == kWithinLastSeconds ? "sound_c4_beep_5s" : "sound_c4_beep_10s");
    }
    if (secondsLeft >= 0) return;
    Hide();
    _onDone();
}
