#include "client/hud/nhud_notice.h"

#include "client/hud/hud_helpers.h"
#include "engine/scene/class_info.h"

using namespace engine;
using hud::SetText;

FIELDS(NHUDNotice, NHUDBase, _timeCount)
REGISTER_COMPONENT(NHUDNotice)

void NHUDNotice::SetTimeCount(const std::string& time) {
    if (UiRoot && UiRoot->IsActive()) SetText(_timeCount, time);
}

void NHUDNotice::Hide() {
    SetText(_timeCount, "05:00");  // the next notice shows this until SetTimeCount is called
    NHUDBase::Hide();
}
