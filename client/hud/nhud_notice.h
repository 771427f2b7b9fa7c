// A notice with a countdown, for example before the server closes for maintenance.
#pragma once

#include "client/hud/nhud_base.h"

namespace engine {
class Label;
}

class NHUDNotice : public NHUDBase {
public:
    engine::Ref<engine::Label> _timeCount;
    HAS_FIELDS(NHUDNotice)

    void SetTimeCount(const std::string& time);  // ignored while the notice is hidden

    void Hide() override;
    void ExitWorld() override { Hide(); }
};
