// Goes on the object of a popup inside a page. The back key closes it before the page; whoever leaves the
// page finds it closed when he comes back.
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
    engine::Event onBack;  // without one it just goes
    // Its main buttons, unless they buy something. Return presses the first that can be.
    std::vector<engine::Ref<engine::TouchArea>> confirm;
    bool always = false;  // also while touches are blocked
    HAS_FIELDS(PagePopup)

private:
    void OnActivated() override { _keys.AcquireWithKeyboard(); }
    void OnDeactivated() override;
    void OnFrame() override;

    PopupManager::Token _keys;
};
