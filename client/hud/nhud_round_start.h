// Counts down to the round.
#pragma once

#include "client/hud/nhud_base.h"

namespace engine {
class Label;
class ProgressBar;
}  // namespace engine

class NHUDRoundStart : public NHUDBase {
public:
    engine::Ref<engine::Label> CountDownText;
    HAS_FIELDS(NHUDRoundStart)

    void OnRoundStartReady(float waitTime);

private:
    engine::Routine RoundStart();

    engine::RoutineHandle _coRoundStart;
};
