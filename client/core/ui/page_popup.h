// Makes an object inside a page behave as a popup: while it is open, the back key closes the popup and not
// the page. The popup also closes when the player leaves the page.
//
//     { "include": "parts/shop_buy", "name": "buy", "active": false, "PagePopup": { "onBack": "HidePopUp" } }
#pragma once

#include "client/core/ui/popup_manager.h"
#include "engine/scene/component.h"
#include "engine/scene/event.h"

namespace engine {
class TouchArea;
}

class PagePopup : public engine::Component {
public:
    engine::Event onBack;  // what the back key does. Without an event, it hides the popup.
    // Return presses the first of these buttons that is visible. Buttons that buy something don't belong
    // here, because a player could press Return by mistake.
    std::vector<engine::Ref<engine::TouchArea>> confirm;
    bool always = false;  // whether the keys also work while touches are blocked
    HAS_FIELDS(PagePopup)

private:
    void OnActivated() override { _issueToken.AcquireWithKeyboard(); }
    void OnDeactivated() override;
    void OnFrame() override;
    void GoBack();
    engine::TouchArea* FindVisibleConfirmButton() const;

    PopupManager::Token _issueToken;
};
