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

void NHUDProgressBar::ShowProgress(int stringID, float _time, Handler<> _call) {
    ShowProgress(stringID == -1 ? "" : UILabelEx::GetString(stringID), _time, std::move(_call));
}

void NHUDProgressBar::ShowProgress(const std::string& Message, float _time, Handler<> _call) {
    ProgCor.Stop();
    SetText(MessageLabel, Message);
    Show();
    ProgCor = RunCoroutine(StartPrograss(_time, std::move(_call)));
}

Coroutine NHUDProgressBar::StartPrograss(float time, Handler<> done) {
    const double start = Now();
    while (Now() - start < time) {
        if (Bar) Bar->value = static_cast<float>(Now() - start) / time;
        co_await NextFrame();
    }
    NHUDBase::Hide();
    done();
}

void NHUDProgressBar::Hide() {
    ProgCor.Stop();
    NHUDBase::Hide();
}
