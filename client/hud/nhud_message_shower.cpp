#include "client/hud/nhud_message_shower.h"

#include "client/hud/hud_helpers.h"
#include "engine/scene/class_info.h"

using namespace engine;
using hud::SetText;

FIELDS(NHUDMessageShower, NHUDBase, MessageLabel)
REGISTER_COMPONENT(NHUDMessageShower)

void NHUDMessageShower::ShowMessage(const std::string& message, float seconds) {
    MessageCo.Stop();
    SetText(MessageLabel, message);
    Show();
    if (seconds > 0) MessageCo = CallLater(seconds, {this, &NHUDMessageShower::HIdeMessage});
}

void NHUDMessageShower::HIdeMessage() {
    MessageCo.Stop();
    Hide();
}
