/*
 * Runs one timed bar at a time: a request starts a coroutine that moves the bar by the clock, and
 * a newer request or a hide stops it before it reaches its handler.
 */
#include "client/hud/nhud_progress_bar.h"

#include "client/hud/hud_helpers.h"
#include "client/hud/nhud_player_infomation.h"
#include "client/hud/nhud_respawn.h"
#include "engine/scene/class_info.h"
#include "engine/ui/progress_bar.h"

using namespace engine;
using hud::Now, hud::SetText;

FIELDS(NHUDProgressBar, NHUDBase, MessageLabel, Bar)
REGISTER_COMPONENT(NHUDProgressBar)

void NHUDProgressBar::ShowProgress(int stringID, float seconds, Handler<> onDone) {
    constexpr int kNoText = -1;
    ShowProgress(stringID == kNoText ? "" : UILabelEx::GetString(stringID), seconds, std::move(onDone));
}

void NHUDProgressBar::ShowProgress(const std::string& message, float seconds, Handler<> onDone) {
    // Otherwise the earlier coroutine would keep writing to the same bar, and hide it when its own
    // time ran out.
    ProgCor.Stop();
    SetText(MessageLabel, message);
    Show();
    ProgCor = RunCoroutine(StartPrograss(seconds, std::move(onDone)));
}

// Fills the bar within this time, hides the bar and calls the handler.
Coroutine NHUDProgressBar::FillBar(float seconds, Handler<> onDone) {
    const double startTime = Now();
    while (Now() - startTime < seconds) {
        // After 0.5 of 2 seconds the value is 0.25. With a time of 0 the loop is skipped, so
        // nothing divides by zero.
        if (Bar) Bar->value = static_cast<float>(Now() - startTime) / seconds;
        co_await NextFrame();
    }
    NHUDBase::Hide();  // not Hide(), which would stop this coroutine
    // Comes after hiding, so a bar that the handler shows isn't hidden again here.
    onDone();
}

void NHUDProgressBar::Hide() {
    ProgCor.Stop();
    NHUDBase::Hide();
}
