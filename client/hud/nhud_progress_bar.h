// Shows the progress of an action that takes time, such as planting or defusing the bomb.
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
    // Both functions call onDone after `seconds`, unless the bar is hidden earlier.
    void ShowProgress(const std::string& message, float seconds, engine::Handler<> onDone);
    void ShowProgress(int stringID, float seconds, engine::Handler<> onDone);  // -1 shows no text
    void HIdeProgress() { Hide(); }

private:
    engine::Coroutine StartPrograss(float seconds, engine::Handler<> onDone) {
        return FillBar(seconds, std::move(onDone));
    }
    engine::Coroutine FillBar(float seconds, engine::Handler<> onDone);

    engine::CoroutineHandle ProgCor;
};
