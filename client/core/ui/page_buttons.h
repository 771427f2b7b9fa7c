// The numbers and arrows below a list that has several pages. Five numbers show at a time.
//
//     _pages->onPage = {this, &RoomListUi::ShowPage};      // pages count from 0
//     _pages->Show(0, PageButtons::PagesFor(rooms, 4));
#pragma once

#include "client/core/ui/ui_button_container.h"
#include "engine/ui/button.h"

class PageButtons : public engine::Component {
public:
    engine::Ref<engine::SceneObject> _pageUiRoot;  // holds one number at least; the others are its copies
    engine::Ref<engine::Button> _pageLeft, _pageRight;  // to the five before and after
    HAS_FIELDS(PageButtons)

    engine::Handler<int> onPage;

    static int PagesFor(int items, int perPage) { return (items + perPage - 1) / perPage; }
    void Show(int page, int pages);

private:
    static constexpr int _pageMaxDisplay = 5;

    void Link(const engine::Ref<engine::Button>& button, int page, bool enabled);
};
