// How long planting or defusing still takes.
#pragma once

#include "client/hud/nhud_base.h"

namespace engine {
class Label;
class ProgressBar;
}  // namespace engine

class NHUDProgressBar : public NHUDBase {
public:
    engine::Ref<engine::Label> MessageLabel;
    engine::Ref<engine::ProgressBar> Bar;
    HAS_FIELDS(NHUDProgressBar)

    void OnInit() override { Hide(); }
    void Hide() override;
    void ExitWorld() override { Hide(); }
    void ShowProgress(const std::string& Message, float _time, engine::Handler<> _call);  // "": only the bar
    void ShowProgress(int stringID, float _time, engine::Handler<> _call);                // -1: only the bar
    void HIdeProgress() { Hide(); }

private:
    engine::Coroutine StartPrograss(float time, engine::Handler<> done);

    engine::CoroutineHandle ProgCor;
};
