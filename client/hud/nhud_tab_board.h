// All players with their scores.
#pragma once

#include "client/hud/nhud_base.h"

namespace engine {
class Label;
class ProgressBar;
}  // namespace engine

class NHUDTabBoard : public NHUDBase {
public:
    engine::Ref<engine::Label> RedNames, BlueNames;  // a line a player
    HAS_FIELDS(NHUDTabBoard)

    void OnUpdate() override;
    void OnMsgSCPlayerIn(int charIndex, int team);
};
