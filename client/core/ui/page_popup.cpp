#include "client/core/ui/page_popup.h"

#include "engine/scene/class_info.h"
#include "engine/scene/scene_object.h"

using namespace engine;

FIELDS(PagePopup, void, onBack)
REGISTER_COMPONENT(PagePopup)

void PagePopup::OnSwitchedOff() {
    _backKey.Release();
    Owner().SetActive(false);
}

void PagePopup::OnFrame() {
    if (_backKey.TakesBackKey()) onBack.Empty() ? Owner().SetActive(false) : onBack();
}
