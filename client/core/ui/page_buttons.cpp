#include "client/core/ui/page_buttons.h"

#include <cmath>

#include "engine/render/screen.h"
#include "engine/scene/class_info.h"
#include "engine/ui/touch_area.h"
#include "engine/ui/ui_event.h"

using namespace engine;

FIELDS(PageButtons, void, _pageUiRoot, _pageLeft, _pageRight, _list)
REGISTER_COMPONENT(PageButtons)

void PageButtons::OnStart() {
    const auto& swipeAreas = _list;
    for (const auto& area : swipeAreas)
        if (area) ChangePagesBySwipes(TouchArea::GetOrAdd(*area));
}

// Lets the player change the page by swiping over this area, or by turning the mouse wheel there.
void PageButtons::ChangePagesBySwipes(TouchArea& area) {
    area.onDragStart.Add({this, &PageButtons::StartSwipe});
    area.onDrag.Add({this, &PageButtons::HandleSwipe});
    area.onWheel.Add({this, &PageButtons::HandleMouseWheel});
}

void PageButtons::StartSwipe() {
    _swipeDistance = {0, 0};
    _hasChangedPage = false;
}

void PageButtons::ChangePage(int offset) {
    const int newPage = _page + offset;
    if (newPage >= 0 && newPage < _pageCount) onPage(newPage);
}

// Swiping to the left or up opens the next page, because the list follows the finger. Each swipe changes the
// page only once.
void PageButtons::HandleSwipe() {
    constexpr float kMinDistance = 40;  // in units of the screen's layout
    _swipeDistance += UiEvent::Current().movement / Screen::Instance().PixelsPerUnit();
    const bool isHorizontal = std::abs(_swipeDistance.x) > std::abs(_swipeDistance.y);
    const float distance = isHorizontal ? -_swipeDistance.x : _swipeDistance.y;
    if (_hasChangedPage || std::abs(distance) <= kMinDistance) return;
    _hasChangedPage = true;
    ChangePage(distance > 0 ? 1 : -1);
}

// Turning the wheel up opens the previous page, turning it down the next one.
void PageButtons::HandleMouseWheel() {
    const float wheel = UiEvent::Current().wheel;
    const bool hasReversed = wheel * _wheelDistance < 0;
    if (hasReversed) _wheelDistance = 0;
    _wheelDistance += wheel;
    if (std::abs(_wheelDistance) < 1) return;
    const int offset = _wheelDistance > 0 ? -1 : 1;
    _wheelDistance = 0;
    ChangePage(offset);
}

// Makes a button open the given page.
void PageButtons::SetTargetPage(const Ref<Button>& button, int page, bool enabled) {
    if (!button) return;
    button->SetEnabled(enabled);
    button->onClick.Set({this, [this, page] { onPage(page); }});
}

// Shows buttons for five pages, one of which is the current page: pages 1 to 5, 6 to 10 and so on.
void PageButtons::Show(int page, int pageCount) {
    _page = page;
    _pageCount = pageCount;
    while (_pageUiRoot->ChildCount() < _pageMaxDisplay) Copy(_pageUiRoot->Child(0), _pageUiRoot);
    const int firstPage = page / _pageMaxDisplay * _pageMaxDisplay;
    for (int position = 0; position < _pageMaxDisplay; ++position) ShowNumber(position, firstPage + position);
    if (pageCount == 0) ShowNoPages();
    const int previousGroup = firstPage - _pageMaxDisplay, nextGroup = firstPage + _pageMaxDisplay;
    SetTargetPage(_pageLeft, previousGroup, previousGroup >= 0);
    SetTargetPage(_pageRight, nextGroup, nextGroup < pageCount);
}

// Shows the number of a page in one of the five positions, or hides the position if there is no such page.
void PageButtons::ShowNumber(int position, int page) {
    const std::string number = std::to_string(page + 1);
    const auto object = _pageUiRoot->Child(static_cast<std::size_t>(position));
    object->name = std::to_string(position + 1) + " " + number;
    object->SetActive(page < _pageCount);
    const auto button = object->Get<UIButtonContainer>();
    button->SetText(number);
    button->SetSelect(page == _page);
    SetTargetPage(object->Get<Button>(), page, true);
}

// Shows "-" instead of the numbers.
void PageButtons::ShowNoPages() {
    const auto object = _pageUiRoot->Child(0);
    object->SetActive(true);
    const auto button = object->Get<UIButtonContainer>();
    button->SetSelect(false);
    button->SetText("-");
    object->Get<Button>()->onClick.Clear();
}
