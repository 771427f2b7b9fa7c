// A line of text in the middle of the screen.
#pragma once

#include "client/hud/nhud_base.h"

namespace engine {
class Label;
}

class NHUDMessageShower : public NHUDBase {
public:
    engine::Ref<engine::Label> MessageLabel;
    HAS_FIELDS(NHUDMessageShower)

    void ShowMessage(const std::string& message, float seconds);  // 0: until it is hidden
    void HIdeMessage();

    void OnInit() override { Hide(); }

private:
    engine::CoroutineHandle MessageCo;
};
