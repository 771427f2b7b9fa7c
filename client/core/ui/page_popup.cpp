#include "client/core/ui/page_popup.h"

#include "engine/input/keys.h"
#include "engine/scene/class_info.h"
#include "engine/scene/scene_object.h"

using namespace engine;

FIELDS(PagePopup, void, onBack, informs, always)
REGISTER_COMPONENT(PagePopup)

void PagePopup::OnSwitchedOff() {
    _backKey.Release();
    Owner().SetActive(false);
}

void PagePopup::OnFrame() {
    const bool isRead = informs && _backKey.TakesKey(keys::Return, always);
    if (isRead || _backKey.TakesBackKey(always)) onBack.Empty() ? Owner().SetActive(false) : onBack();
}
