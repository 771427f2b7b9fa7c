#include "client/hud/nhud_notice.h"

#include "client/hud/nhud_match.h"
#include "engine/scene/class_info.h"

using namespace engine;
using hud::Write;

FIELDS(NHUDNotice, NHUDBase, _timeCount)
REGISTER_COMPONENT(NHUDNotice)

void NHUDNotice::SetTimeCount(const std::string& time) {
    if (UiRoot && UiRoot->IsActive()) Write(_timeCount, time);
}

void NHUDNotice::Hide() {
    Write(_timeCount, "05:00");
    NHUDBase::Hide();
}
