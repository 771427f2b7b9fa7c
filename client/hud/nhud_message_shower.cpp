#include "client/hud/nhud_message_shower.h"

#include "client/hud/nhud_match.h"
#include "engine/scene/class_info.h"

using namespace engine;
using hud::Write;

FIELDS(NHUDMessageShower, NHUDBase, MessageLabel)
REGISTER_COMPONENT(NHUDMessageShower)

void NHUDMessageShower::ShowMessage(const std::string& message, float seconds) {
    MessageCo.Stop();
    Write(MessageLabel, message);
    Show();
    if (seconds > 0) MessageCo = CallLater(seconds, {this, &NHUDMessageShower::HIdeMessage});
}

void NHUDMessageShower::HIdeMessage() {
    MessageCo.Stop();
    Hide();
}
