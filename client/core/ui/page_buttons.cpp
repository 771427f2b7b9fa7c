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
    for (const auto& object : _list) {
        if (!object) continue;
        TouchArea& area = TouchArea::GetOrAdd(*object);
        area.onDragStart.Add({this, [this] { _swipeDistance = {0, 0}, _hasChangedPage = false; }});
        area.onDrag.Add({this, &PageButtons::HandleSwipe});
        area.onWheel.Add({this, &PageButtons::HandleMouseWheel});
    }
}

void PageButtons::ChangePage(int by) {
    const int page = _page + by;
    if (page >= 0 && page < _pageCount) onPage(page);
}

// The list goes with the finger: to the left or up comes what follows.
void PageButtons::HandleSwipe() {
    constexpr float kSwipe = 40;
    _swipeDistance += UiEvent::Current().moved / Screen::Instance().PixelsPerUnit();
    const float way =
        std::abs(_swipeDistance.x) > std::abs(_swipeDistance.y) ? -_swipeDistance.x : _swipeDistance.y;
    if (std::abs(way) > kSwipe && !std::exchange(_hasChangedPage, true)) ChangePage(way > 0 ? 1 : -1);
}

void PageButtons::HandleMouseWheel() {
    const float wheel = UiEvent::Current().wheel;
    if (wheel * _wheelDistance < 0) _wheelDistance = 0;
    _wheelDistance += wheel;
    if (std::abs(_wheelDistance) >= 1) ChangePage(std::exchange(_wheelDistance, 0.0f) > 0 ? -1 : 1);
}

void PageButtons::Link(const Ref<Button>& button, int page, bool enabled) {
    if (!button) return;
    button->SetEnabled(enabled);
    button->onClick.Set({this, [this, page] { onPage(page); }});
}

void PageButtons::Show(int page, int pages) {
    _page = page, _pageCount = pages;
    while (_pageUiRoot->ChildCount() < _pageMaxDisplay) Copy(_pageUiRoot->Child(0), _pageUiRoot);
    const int group = page / _pageMaxDisplay, first = group * _pageMaxDisplay;
    for (int i = 0; i < _pageMaxDisplay; ++i) {
        const auto object = _pageUiRoot->Child(static_cast<std::size_t>(i));
        object->name = std::to_string(i + 1) + " " + std::to_string(first + i + 1);
        object->SetActive(first + i < pages);
        const auto number = object->Get<UIButtonContainer>();
        number->SetText(std::to_string(first + i + 1));
        number->SetSelect(first + i == page);
        Link(object->Get<Button>(), first + i, true);
    }
    if (pages == 0) {
        const auto none = _pageUiRoot->Child(0);
        none->SetActive(true);
        none->Get<UIButtonContainer>()->SetSelect(false);
        none->Get<UIButtonContainer>()->SetText("-");
        none->Get<Button>()->onClick.Clear();
    }
    Link(_pageLeft, first - _pageMaxDisplay, group > 0);
    Link(_pageRight, first + _pageMaxDisplay, first + _pageMaxDisplay < pages);
}
