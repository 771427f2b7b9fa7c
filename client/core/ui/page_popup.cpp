#include "client/core/ui/page_popup.h"

#include "engine/scene/class_info.h"
#include "engine/scene/scene_object.h"

using namespace engine;

FIELDS(PagePopup, void, onBack)
REGISTER_COMPONENT(PagePopup)

void PagePopup::OnSwitchedOff() {
    backKey_.Release();
    Owner().SetActive(false);
}

void PagePopup::OnFrame() {
    if (backKey_.TakesBackKey()) onBack.Empty() ? Owner().SetActive(false) : onBack();
}
