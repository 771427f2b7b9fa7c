// Goes on the object of a popup inside a page. The back key closes it before the page; whoever leaves the
// page finds it closed when he comes back.
//
//     { "include": "parts/shop_buy", "name": "buy", "active": false, "PagePopup": { "onBack": "HidePopUp" } }
#pragma once

#include "client/core/ui/popup_manager.h"
#include "engine/scene/component.h"
#include "engine/scene/event.h"

class PagePopup : public engine::Component {
public:
    engine::Event onBack;  // without one it just goes
    bool informs = false;  // only: Return closes it, too
    bool always = false;   // also while touches are blocked
    HAS_FIELDS(PagePopup)

    bool TakesKey(int key) const { return _backKey.TakesKey(key); }

private:
    void OnSwitchedOn() override { _backKey.Take(); }
    void OnSwitchedOff() override;
    void OnFrame() override;

    PopupManager::Token _backKey;
};
