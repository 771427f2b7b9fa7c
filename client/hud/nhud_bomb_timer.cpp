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

// Shows the seconds until the explosion with two decimals, beeps, and hides the timer when the bomb explodes.
void NHUDBombTimer::OnFrame() {
    if (!IsShown()) return;
    const double secondsLeft = _explosionTime - Now();
    SetText(TimeText, Format("{0:N2}", std::max(secondsLeft, 0.0)));
    Beep(secondsLeft);
    const bool hasExploded = secondsLeft < 0;
    if (!hasExploded) return;
    Hide();
    _onDone();
}

// Beeps once a second. In the last five seconds, a single long sound plays until the explosion.
void NHUDBombTimer::Beep(double secondsLeft) {
    constexpr double kFinalSoundSeconds = 5;
    if (secondsLeft <= kFinalSoundSeconds) {
        if (_lastBeepSecond != kFinalSound) hud::PlaySound("sound_c4_beep_5s");
        _lastBeepSecond = kFinalSound;
        return;
    }
    const int second = static_cast<int>(secondsLeft);
    if (second != _lastBeepSecond) hud::PlaySound("sound_c4_beep_10s");
    _lastBeepSecond = second;
}
