// Buttons with the page numbers of a list, and arrows to further numbers. Swiping over the list or turning
// the mouse wheel changes the page too.
//
//     _pages->onPage = {this, &RoomListUi::ShowPage};      // pages count from 0
//     _pages->Show(0, PageButtons::PageCountFor(rooms, 4));
#pragma once

#include <algorithm>

#include "client/core/ui/ui_button_container.h"
#include "engine/ui/button.h"

class PageButtons : public engine::Component {
public:
    // Parent of the number buttons. The layout needs only one of them: the others are copied from it.
    engine::Ref<engine::SceneObject> _pageUiRoot;
    engine::Ref<engine::Button> _pageLeft, _pageRight;    // arrows to the previous and next group of numbers
    std::vector<engine::Ref<engine::SceneObject>> _list;  // areas that react to swipes and the mouse wheel
    HAS_FIELDS(PageButtons)

    engine::Handler<int> onPage;  // called with the page that the player has chosen

    static int PageCountFor(int items, int perPage) { return (items + perPage - 1) / perPage; }
    // Returns `wantedPage`, or the last page if `wantedPage` doesn't exist. Returns 0 if there are no pages.
    static int ClampPage(int wantedPage, int pageCount) {
        return std::clamp(wantedPage, 0, std::max(pageCount - 1, 0));
    }
    void Show(int page, int pageCount);
    int CurrentPage() const { return _page; }

private:
    static constexpr int _pageMaxDisplay = 5;  // numbers that are visible at a time

    void OnStart() override;
    void ShowNumber(int position, int page);
    void ShowNoPages();
    void SetTargetPage(const engine::Ref<engine::Button>& button, int page, bool enabled);
    void ChangePage(int offset);
    void ChangePagesBySwipes(engine::TouchArea& area);
    void StartSwipe();
    void HandleSwipe();
    void HandleMouseWheel();

    int _page = 0, _pageCount = 0;
    glm::vec2 _swipeDistance{0, 0};  // length of the current swipe, in units of the screen's layout
    bool _hasChangedPage = false;    // the current swipe has changed the page already
    float _wheelDistance = 0;  // notches of the mouse wheel since it last changed the page; can be fractions
};
