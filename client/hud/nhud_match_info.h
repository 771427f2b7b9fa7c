// Who won the round, and whether the teams change sides.
#pragma once

#include "client/hud/nhud_base.h"

namespace engine {
class Label;
class ProgressBar;
}  // namespace engine

class NHUDMatchInfo : public NHUDBase {
public:
    engine::Ref<engine::Label> SucceseLabel, FailedLabel, DrawLabel;
    HAS_FIELDS(NHUDMatchInfo)

    void OnInit() override { Hide(); }
    void OnRecRoundStartReady(int winTeam, bool UseTeamChange);
};
