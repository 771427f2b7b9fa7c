#include "client/core/ui/ui_widgets.h"

#include <algorithm>

#include "client/core/qiv_log.h"
#include "engine/input/controls.h"
#include "engine/scene/class_info.h"
#include "engine/ui/ui_event.h"

using namespace engine;

FIELDS(UITextListEx, TextList, FilterList)
FIELDS(UiDrag, void)
FIELDS(UiButtonEx, Button, normalActiveObject, hoverActiveObject)
FIELDS(PopupCloseEvent, void)
FIELDS(UiHoverDetecotr, void)
FIELDS(UITweenController, void, _onEnableTween, _tweenerArr)
FIELDS(UiContentsRoot, void, tweenAlpha)
FIELDS(QivToggle, Toggle)
FIELDS(QivToggleGroup::toggleInfo, void, toggle)
FIELDS(QivToggleGroup, void, _toggleList)
FIELDS(UIGridCustomizingSort, Grid, sortValue)
METHODS(UITweenController, PlayTween)
METHODS(UiContentsRoot, ShowUI, HideUI)
METHODS(QivToggleGroup, SetSelect)
REGISTER_COMPONENT(UITextListEx)
REGISTER_COMPONENT(UiDrag)
REGISTER_COMPONENT(UiButtonEx)
REGISTER_COMPONENT(PopupCloseEvent)
REGISTER_COMPONENT(UiHoverDetecotr)
REGISTER_COMPONENT(UITweenController)
REGISTER_COMPONENT(UiContentsRoot)
REGISTER_COMPONENT(QivToggle)
REGISTER_COMPONENT(QivToggleGroup)
REGISTER_COMPONENT(UIGridCustomizingSort)

// ---- focus ----

void UIInputFocusController::Select(int step, const std::string& caller) {
    if (_inputs.empty())
        return QivLog::Log(" *** [ UIInputFocusController." + caller + " ] _inputs count is 0");
    const auto count = static_cast<int>(_inputs.size());
    const auto focused = std::ranges::find_if(_inputs, [](auto& input) { return input && input->Focused(); });
    const auto place = static_cast<int>(focused - _inputs.begin());
    _inputs[focused == _inputs.end() ? 0 : (place + step + count) % count]->Focus();
}

void UIInputFocusController::SelectTarget(const Ref<TextInput>& target) {
    if (!target) return QivLog::Log(" *** [ UIInputFocusController.SetTarget ] target is Null");
    if (std::ranges::count(_inputs, target) > 0) return target->Focus();
    QivLog::Log(" *** [ UIInputFocusController.SetTarget ] target " + target->Owner().name +
                " is Not Managed by this Controller");
}

void UIInputFocusController::SetEnableInputs(bool isEnable) {
    for (const auto& input : _inputs)
        if (input) input->SetEnabled(isEnable);
}

void UIInputFocusController::UpdateInput() {
    const auto& controls = Controls::Instance();
    const auto isInSight = [](const Ref<TextInput>& input) { return input && input->VisibleCentre(); };
    if (!controls.Pressed(keys::Tab) || std::ranges::none_of(_inputs, isInSight)) return;  // behind a popup
    if (controls.Held(keys::LeftShift) || controls.Held(keys::RightShift))
        SelectPrev();
    else
        SelectNext();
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
    const int finger = UiEvent::Current().touch;
    if (isDrag == pressed || (isDrag && finger != _finger)) return;
    _finger = finger;
    isDrag = pressed;
    MouseInput_dele(pressed);
}

void UiDrag::OnFrame() {
    const auto& fingers = Controls::Instance().Fingers();
    const auto finger = std::ranges::find(fingers, _finger, &Touch::id);
    if (!isDrag || finger == fingers.end()) return;
    Dele(finger->moved.x);
    onDragPosition(finger->moved);
}

void UiDrag::OnDeactivated() {
    if (std::exchange(isDrag, false)) MouseInput_dele(false);
}

void PopupCloseEvent::OnFrame() {
    if (Controls::Instance().Released(keys::Mouse1)) Owner().SetActive(false);
}

// ---- tweens ----

void UITweenController::OnActivated() {
    if (_onEnableTween) PlayTween();
}

void UITweenController::PlayTween() {
    for (const auto& tween : _tweenerArr)
        if (tween) tween->Restart();
    _waitDurationCoroutine.Stop();
    _waitDurationCoroutine = RunCoroutine(WaitDuration());
}

Coroutine UITweenController::WaitDuration() {
    co_await Seconds(GetMaxStartDelay() + GetMaxDuration());
    _finishAction();
}

float UITweenController::LongestTime(float Tween::* time) const {
    float longest = 0;
    for (const auto& tween : _tweenerArr)
        if (tween) longest = std::max(longest, (*tween).*time);
    return longest;
}

void UiContentsRoot::Fade(float from, float to) {
    tweenAlpha->from = from;
    tweenAlpha->to = to;
    tweenAlpha->Restart();
}

// ---- toggles ----

void QivToggleGroup::OnCreated() {
    for (std::size_t i = 0; i < _toggleList.size(); ++i) {
        const auto& toggle = _toggleList[i].toggle;
        if (!toggle) continue;
        toggle->SetIndex(static_cast<int>(i));
        toggle->group = &Owner();
        toggle->onChange.Add({this, [this, toggle] {
                                  if (toggle->on) DoOnChange(*toggle);
                              }});
    }
}

void QivToggleGroup::SetSelect(int index) {
    if (index < 0 || index >= MaxIndex()) return;
    if (const auto& toggle = _toggleList[index].toggle) toggle->Set(true);
}

// ---- order ----

void UIGridCustomizingSort::Sort(std::vector<Ref<SceneObject>>& objects) {
    const auto name = [](const Ref<SceneObject>& object) { return object->name; };
    if (sortValue == 0) std::ranges::sort(objects, {}, name);
    if (sortValue == 1) std::ranges::sort(objects, std::ranges::greater(), name);
}
