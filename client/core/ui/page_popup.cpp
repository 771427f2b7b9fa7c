#include "client/core/ui/page_popup.h"

#include "engine/scene/class_info.h"
#include "engine/scene/scene_object.h"

using namespace engine;

FIELDS(PagePopup, void, onBack, always)
REGISTER_COMPONENT(PagePopup)

void PagePopup::OnSwitchedOff() {
    _backKey.Release();
    Owner().SetActive(false);
}

void PagePopup::OnFrame() {
    if (_backKey.TakesBackKey(always)) onBack.Empty() ? Owner().SetActive(false) : onBack();
}
