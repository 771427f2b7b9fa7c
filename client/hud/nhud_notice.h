// A notice with a clock, such as for a server that is about to close.
#pragma once

#include "client/hud/nhud_base.h"

namespace engine {
class Label;
}

class NHUDNotice : public NHUDBase {
public:
    engine::Ref<engine::Label> _timeCount;
    HAS_FIELDS(NHUDNotice)

    void SetTimeCount(const std::string& time);  // only while it shows

    void Hide() override;
    void ExitWorld() override { Hide(); }
};
