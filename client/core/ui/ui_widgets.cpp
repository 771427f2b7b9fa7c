#include "client/core/ui/ui_widgets.h"

#include <algorithm>

#include "client/core/qiv_log.h"
#include "engine/input/controls.h"
#include "engine/scene/class_info.h"

using namespace engine;

FIELDS(UITextListEx, TextList, FilterList)
FIELDS(UiDrag, void)
FIELDS(UIGridCustomizingSort, Grid, sortValue)
REGISTER_COMPONENT(UITextListEx)
REGISTER_COMPONENT(UiDrag)
REGISTER_COMPONENT(UIGridCustomizingSort)

// ---- focus ----

void UIInputFocusController::Select(int step) {
    if (_inputs.empty()) return QivLog::Log(" *** [ UIInputFocusController ] _inputs count is 0");
    const auto count = static_cast<int>(_inputs.size());
    const auto focused = std::ranges::find_if(_inputs, [](auto& input) { return input && input->Focused(); });
    const auto place = static_cast<int>(focused - _inputs.begin());
    _inputs[focused == _inputs.end() ? 0 : (place + step + count) % count]->Focus();
}

void UIInputFocusController::SetEnableInputs(bool isEnable) {
    for (const auto& input : _inputs)
        if (input) input->SetEnabled(isEnable);
}

void UIInputFocusController::UpdateInput() {
    const auto& controls = Controls::Now();
    if (!controls.Pressed(keys::Tab)) return;
    Select(controls.Held(keys::LeftShift) || controls.Held(keys::RightShift) ? -1 : 1);
}

// ---- text ----

void UITextListEx::SetFilter(std::vector<int> Filter) {
    FilterList = std::move(Filter);
    Rebuild();
}

bool UITextListEx::Shows(const Paragraph& paragraph) const {
    return std::ranges::count(FilterList, paragraph.kind) == 0;
}

// ---- drags ----

void UiDrag::OnPress(bool pressed) {
    Curr = Controls::Now().Pointer();
    if (std::exchange(isDrag, pressed) != pressed) MouseInput_dele(pressed);
}

void UiDrag::OnFrame() {
    if (!isDrag) return;
    const glm::vec2 before = std::exchange(Curr, Controls::Now().Pointer());
    Dele(Curr.x - before.x);
    onDragPosition(Curr - before);
}

// ---- order ----

void UIGridCustomizingSort::Sort(std::vector<Ref<SceneObject>>& objects) {
    const auto name = [](const Ref<SceneObject>& object) { return object->name; };
    if (sortValue == 0) std::ranges::sort(objects, {}, name);
    if (sortValue == 1) std::ranges::sort(objects, std::ranges::greater(), name);
}
