/*
 * Moves input, timers and toggle changes from the engine's callbacks to the handlers of other
 * screens. A Tab press goes from UpdateInput through SelectNext or SelectPrev to MoveFocus, which
 * asks FocusedIndex where to start. For a drag, OnPress sets isDrag and _finger, and OnFrame
 * reports movement while both fit a present finger. PlayTween starts a coroutine that calls
 * _finishAction at its end; hiding the object clears that handler, so it has to be set again
 * before the next run. Toggles report to their group only after OnCreated has connected them.
 */
#include "client/core/ui/ui_widgets.h"

#include <algorithm>

#include "client/core/qiv_log.h"
#include "engine/input/controls.h"
#include "engine/scene/class_info.h"
#include "engine/ui/ui_event.h"

using namespace engine;

// The second argument is the base class, or void if the class has none besides engine::Component.
// Handlers, signals and private state aren't listed.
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

// Returns the index of the input that has the focus, or null.
std::optional<int> UIInputFocusController::FocusedIndex() const {
    // Entries can be null, and those count as not focused.
    const auto isFocused = [](const Ref<TextInput>& input) { return input && input->IsFocused(); };
    const auto focused = std::ranges::find_if(_inputs, isFocused);
    if (focused == _inputs.end()) return std::nullopt;
    return static_cast<int>(focused - _inputs.begin());
}

// Focuses the next (step 1) or previous (step -1) text input of the form. After the last one follows the
// first. If none is focused, it starts at the first. `callerName` stands in the error message.
void UIInputFocusController::MoveFocus(int step, const std::string& callerName) {
    if (_inputs.empty())
        return QivLog::Log(" *** [ UIInputFocusController." + callerName + " ] _inputs count is 0");
    const auto count = static_cast<int>(_inputs.size());
    const std::optional<int> focusedIndex = FocusedIndex();
    // Adding count keeps the sum from being negative, since % would then give a negative index.
    // With 3 inputs, a step of -1 from index 0 gives (0 - 1 + 3) % 3 = 2, the last one.
    const int newIndex = focusedIndex ? (*focusedIndex + step + count) % count : 0;
    _inputs[newIndex]->Focus();
}

void UIInputFocusController::SelectTarget(const Ref<TextInput>& target) {
    if (!target) return QivLog::Log(" *** [ UIInputFocusController.SetTarget ] target is Null");
    // An input that isn't in the form doesn't get the focus, only a log entry.
    if (std::ranges::count(_inputs, target) > 0) return target->Focus();
    QivLog::Log(" *** [ UIInputFocusController.SetTarget ] target " + target->Owner().name +
                " is Not Managed by this Controller");
}

void UIInputFocusController::SetEnableInputs(bool isEnable) {
    for (const auto& input : _inputs)
        if (input) input->SetEnabled(isEnable);
}

// Handles the Tab key. A form that is hidden behind a popup ignores it.
void UIInputFocusController::UpdateInput() {
    const auto& controls = Controls::Instance();
    if (!controls.WasPressed(keys::Tab)) return;
    const auto isVisible = [](const Ref<TextInput>& input) { return input && input->VisibleCentre(); };
    if (std::ranges::none_of(_inputs, isVisible)) return;
    if (controls.IsHeld(keys::LeftShift) || controls.IsHeld(keys::RightShift))
        SelectPrev();
    else
        SelectNext();
}

// ---- text ----

void UITextListEx::SetFilter(std::vector<int> hiddenKinds) {
    FilterList = std::move(hiddenKinds);
    Rebuild();
}

bool UITextListEx::IsShown(const Paragraph& paragraph) const {
    // With an empty FilterList the count is 0 for each paragraph, so nothing is hidden.
    return std::ranges::count(FilterList, paragraph.kind) == 0;
}

// ---- drags ----

// Starts or ends the drag. Only the finger that started it can end it.
void UiDrag::OnPress(bool pressed) {
    const int finger = UiEvent::Current().fingerId;
    const bool isOtherFinger = isDrag && finger != _finger;
    // While finger 1 drags, a touch by finger 2 stops here because isDrag is already true, and its
    // release because the ids differ. A release without a drag is ignored, too.
    if (isDrag == pressed || isOtherFinger) return;
    _finger = finger;
    // This is set before the handler runs: if the handler hides the object at the end of a drag,
    // OnDeactivated finds no drag and doesn't report the end twice.
    isDrag = pressed;
    MouseInput_dele(pressed);
}

void UiDrag::OnFrame() {
    const auto& fingers = Controls::Instance().Fingers();
    const auto finger = std::ranges::find(fingers, _finger, &TouchEvent::id);
    if (!isDrag || finger == fingers.end()) return;
    Dele(finger->movement.x);
    onDragPosition(finger->movement);
}

// A hidden object isn't notified when the finger leaves the screen, so the drag ends here.
void UiDrag::OnDeactivated() {
    if (!isDrag) return;
    isDrag = false;
    MouseInput_dele(false);
}

void PopupCloseEvent::OnFrame() {
    if (Controls::Instance().WasReleased(keys::Mouse1)) Owner().SetActive(false);
}

// ---- tweens ----

void UITweenController::OnActivated() {
    if (_onEnableTween) PlayTween();
}

void UITweenController::PlayTween() {
    for (const auto& tween : _tweenerArr)
        if (tween) tween->Restart();
    // Without this, the wait of an earlier run would go on and call _finishAction too soon.
    _waitDurationCoroutine.Stop();
    _waitDurationCoroutine = RunCoroutine(WaitDuration());
}

Coroutine UITweenController::WaitDuration() {
    // The sum is an upper limit, as the two maxima can come from different tweens. Delays of 1 and
    // 0.5 with durations of 2 and 3 give 1 + 3 = 4 seconds, although the last tween needs only
    // 3.5.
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

// Connects the toggles, so that the group reports the one that is turned on.
void QivToggleGroup::OnCreated() {
    for (std::size_t i = 0; i < _toggleList.size(); ++i) {
        const auto& toggle = _toggleList[i].toggle;
        if (!toggle) continue;
        // Captures a copy of the reference, because the handler runs long after this loop. A
        // toggle that is turned off isn't reported.
        const auto onChange = [this, toggle] {
            if (toggle->isOn) DoOnChange(*toggle);
        };
        // The index is the position in _toggleList, so null entries leave gaps and SetSelect finds
        // the same toggle by it.
        toggle->SetIndex(static_cast<int>(i));
        toggle->group = &Owner();
        toggle->onChange.Add({this, onChange});
    }
}

void QivToggleGroup::SetSelect(int index) {
    if (index < 0 || index >= MaxIndex()) return;
    if (const auto& toggle = _toggleList[index].toggle) toggle->Set(true);
}

// ---- sorting ----

void UIGridCustomizingSort::Sort(std::vector<Ref<SceneObject>>& objects) {
    constexpr int kAscending = 0, kDescending = 1;
    const auto name = [](const Ref<SceneObject>& object) { return object->name; };
    // Names are compared as text, so "10" comes before "2".
    if (sortValue == kAscending) std::ranges::sort(objects, {}, name);
    if (sortValue == kDescending) std::ranges::sort(objects, std::ranges::greater(), name);
}
