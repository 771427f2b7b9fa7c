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

// The back key closes the popup, and Return presses its confirm button.
void PagePopup::OnFrame() {
    const bool worksWhileBlocked = always;  // whether the keys also work while touches are blocked
    if (_issueToken.TryConsumeBackKey(worksWhileBlocked)) return GoBack();
    TouchArea* const confirmButton = FindVisibleConfirmButton();
    if (confirmButton && _issueToken.TryConsumeKey(keys::Return, worksWhileBlocked))
        UiEvent::Raise(confirmButton->onClick, *confirmButton);
}

// Closes the popup, or calls `onBack` instead if the layout has set it.
void PagePopup::GoBack() {
    if (onBack.IsEmpty())
        Owner().SetActive(false);
    else
        onBack();
}

TouchArea* PagePopup::FindVisibleConfirmButton() const {
    const auto& confirmButtons = confirm;
    const auto isVisible = [](const Ref<TouchArea>& button) { return button && button->IsRunning(); };
    const auto button = std::ranges::find_if(confirmButtons, isVisible);
    return button == confirmButtons.end() ? nullptr : button->Get();
}
