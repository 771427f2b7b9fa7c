// A line of text in the middle of the screen, such as which key uses the object in front of the player.
#pragma once

#include "client/hud/nhud_base.h"

namespace engine {
class Label;
}

class NHUDMessageShower : public NHUDBase {
public:
    engine::Ref<engine::Label> MessageLabel;
    HAS_FIELDS(NHUDMessageShower)

    void ShowMessage(const std::string& message, float seconds);  // 0 seconds: until HIdeMessage
    void HIdeMessage();

    void OnInit() override { Hide(); }

private:
    engine::CoroutineHandle MessageCo;
};
