#include "client/core/ui/page_popup.h"

#include <algorithm>

#include "engine/input/keys.h"
#include "engine/scene/class_info.h"
#include "engine/scene/scene_object.h"
#include "engine/ui/touch_area.h"
#include "engine/ui/ui_event.h"

using namespace engine;

FIELDS(PagePopup, void, onBack, confirm, always)
REGISTER_COMPONENT(PagePopup)

void PagePopup::OnDeactivated() {
    _issueToken.Release();
    Owner().SetActive(false);
}

// Closes the popup when the player presses the back key. Return presses the popup's visible confirm button.
void PagePopup::OnFrame() {
    const auto& confirmButtons = confirm;
    const bool worksWhileBlocked = always;
    if (_issueToken.TryConsumeBackKey(worksWhileBlocked)) {
        if (onBack.IsEmpty())
            Owner().SetActive(false);
        else
            onBack();
        return;
    }
    const auto isVisible = [](const Ref<TouchArea>& button) { return button && button->IsRunning(); };
    const auto button = std::ranges::find_if(confirmButtons, isVisible);
    if (button == confirmButtons.end()) return;
    if (_issueToken.TryConsumeKey(keys::Return, worksWhileBlocked))
        UiEvent::Raise((*button)->onClick, **button);
}
