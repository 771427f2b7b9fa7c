#include "client/core/ui/page_popup.h"

#include "engine/input/keys.h"
#include "engine/scene/class_info.h"
#include "engine/scene/scene_object.h"
#include "engine/ui/touch_area.h"
#include "engine/ui/ui_event.h"

using namespace engine;

FIELDS(PagePopup, void, onBack, confirm, always)
REGISTER_COMPONENT(PagePopup)

void PagePopup::OnDeactivated() {
    _keys.Release();
    Owner().SetActive(false);
}

void PagePopup::OnFrame() {
    if (_keys.TryConsumeBackKey(always)) return onBack.Empty() ? Owner().SetActive(false) : onBack();
    for (const auto& button : confirm)
        if (button && button->IsRunning() && _keys.TryConsumeKey(keys::Return, always))
            return UiEvent::Raise(button->onClick, *button);
}
