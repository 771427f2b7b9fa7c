#include "client/core/ui/page_buttons.h"

#include "engine/scene/class_info.h"

using namespace engine;

FIELDS(PageButtons, void, _pageUiRoot, _pageLeft, _pageRight)
REGISTER_COMPONENT(PageButtons)

void PageButtons::Link(const Ref<Button>& button, int page, bool enabled) {
    if (!button) return;
    button->SetEnabled(enabled);
    button->onClick.Set({this, [this, page] { onPage(page); }});
}

void PageButtons::Show(int page, int pages) {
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
