// The numbers and arrows below a list that has several pages. Five numbers show at a time. A swipe or the
// wheel over the list turns its pages, too.
//
//     _pages->onPage = {this, &RoomListUi::ShowPage};      // pages count from 0
//     _pages->Show(0, PageButtons::PageCountFor(rooms, 4));
#pragma once

#include "client/core/ui/ui_button_container.h"
#include "engine/ui/button.h"

class PageButtons : public engine::Component {
public:
    engine::Ref<engine::SceneObject> _pageUiRoot;  // holds one number at least; the others are its copies
    engine::Ref<engine::Button> _pageLeft, _pageRight;    // to the five before and after
    std::vector<engine::Ref<engine::SceneObject>> _list;  // where one swipes
    HAS_FIELDS(PageButtons)

    engine::Handler<int> onPage;

    static int PageCountFor(int items, int perPage) { return (items + perPage - 1) / perPage; }
    void Show(int page, int pages);
    int CurrentPage() const { return _page; }

private:
    static constexpr int _pageMaxDisplay = 5;

    void OnStart() override;
    void Link(const engine::Ref<engine::Button>& button, int page, bool enabled);
    void ChangePage(int by);
    void HandleSwipe();
    void HandleMouseWheel();

    int _page = 0, _pageCount = 0;
    glm::vec2 _swipeDistance{0, 0};  // in units, by this finger; it turns one page
    bool _hasChangedPage = false;
    float _wheelDistance = 0;  // since the last page: touch pads send parts of a notch
};
