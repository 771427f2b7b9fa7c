#include "engine/ui/drawing/visible_widget.h"

#include <algorithm>
#include <optional>

#include "engine/render/screen.h"
#include "engine/scene/world.h"
#include "engine/ui/button.h"
#include "engine/ui/drawing/canvas.h"
#include "engine/ui/panel.h"

namespace engine {

namespace {

// Returns the part of the screen, in pixels, that `area` covers. `area` is in UI units, relative to the pose,
// and is moved by `offset`.
Rect ToPixels(const Rect& area, const Pose& pose, const glm::vec2& offset) {
    const auto toPixels = [&](const glm::vec2& corner) {
        return Screen::Instance().ToPixels(glm::vec2(pose.FromLocal({corner, 0})) + offset);
    };
    const glm::vec2 a = toPixels(area.min), b = toPixels(area.max);
    return {glm::min(a, b), glm::max(a, b)};
}

}  // namespace

// What the widgets of an object inherit from its parent objects.
struct VisibleWidget::InheritedState {
    Widget* parentWidget = nullptr;  // the widget of the nearest object around this one that has a widget
    int depth = 0;
    float alpha = 1;
    glm::vec2 buttonOffset{0, 0};
    Rect clip;

    // A pressed button is drawn lower, together with everything on it.
    void ApplyPressedOffset(const Button& button) {
        if (button.VisibleState() == Button::State::Pressed) buttonOffset.y -= button.pressedOffset;
    }

    // The children of a disabled button become more transparent. The button's own widgets get a tint instead.
    void ApplyButtonAlpha(const Button& button) {
        if (button.VisibleState() == Button::State::Disabled) alpha *= button.disabledAlpha;
    }

    // Adds the depth, transparency and clipping of `widget`, which its child widgets inherit.
    void InheritFrom(const Widget& widget) {
        depth += widget.depth;
        alpha *= widget.alpha;
        const auto* panel = dynamic_cast<const Panel*>(&widget);
        if (panel && panel->clipsChildren)
            clip = clip.Intersection(ToPixels(widget.Area(), widget.Owner().WorldPose(), buttonOffset));
    }

    // Returns the entry of a widget in the list of visible widgets. `index` is the index of the entry: of two
    // widgets with the same depth, the one with the higher index is in front. `buttonTint` is the tint of the
    // button on the widget's object, or white.
    VisibleWidget MakeWidgetEntry(Widget& widget, const Colour& buttonTint, std::size_t index) const {
        const std::pair drawOrder(depth + widget.depth, index);
        Colour tint = buttonTint;
        tint.a *= alpha * widget.alpha;
        return {.widget = &widget,
                .touchArea = nullptr,
                .drawOrder = drawOrder,
                .tint = tint,
                .buttonOffset = buttonOffset,
                .clip = clip};
    }

    // Returns the entry of a touch area. The area has the depth that the object's children inherit, so that
    // it is in front of the object's first widget. But it isn't clipped by a panel on its own object.
    VisibleWidget MakeTouchAreaEntry(TouchArea& area, const InheritedState& childState,
                                     std::size_t index) const {
        return {.widget = childState.parentWidget,
                .touchArea = &area,
                .drawOrder = {childState.depth, index},
                .tint = {},
                .buttonOffset = buttonOffset,
                .clip = clip};
    }
};

namespace {

bool IsLayerInMask(int layer, std::uint32_t mask) { return mask >> layer & 1; }

}  // namespace

// Returns all widgets and touch areas on the layers of the mask, from back to front. They are ordered by
// their depth and, for equal depths, by their order in the scene.
std::vector<VisibleWidget> VisibleWidget::Find(std::uint32_t layerMask) {
    std::vector<VisibleWidget> visible;
    InheritedState sceneState;
    sceneState.clip = {{0, 0}, Screen::Instance().size};
    CollectVisible(World::current->Scene(), layerMask, sceneState, visible);
    CollectVisible(World::current->PersistentRoot(), layerMask, sceneState, visible);
    std::sort(visible.begin(), visible.end(),
              [](const VisibleWidget& a, const VisibleWidget& b) { return a.drawOrder < b.drawOrder; });
    return visible;
}

// Adds the widgets and the touch area of the object and its descendants, from back to front. So the touch
// areas of child objects are in front of the object's own, and get the touches first.
void VisibleWidget::CollectVisible(SceneObject& object, std::uint32_t layerMask,
                                   const InheritedState& parentState, std::vector<VisibleWidget>& visible) {
    // Most objects of the map can't contain any UI. Skipping them saves time, because there are thousands.
    if (!object.IsActive() || !object.MayContainUi()) return;
    TouchArea* const area = object.Get<TouchArea>().Get();
    const auto* button = dynamic_cast<Button*>(area);
    InheritedState objectState = parentState;  // for the object's own widgets and touch area
    if (button) objectState.ApplyPressedOffset(*button);

    const bool isLayerVisible = IsLayerInMask(object.layer, layerMask);
    const InheritedState childState =
        AddOwnWidgetsAndMakeChildState(object, isLayerVisible, button, objectState, visible);
    if (childState.alpha <= 0) return;  // what is invisible can't be touched either
    const bool isTouchable = area && area->IsRunning() && isLayerVisible;
    if (isTouchable) visible.push_back(objectState.MakeTouchAreaEntry(*area, childState, visible.size()));
    for (std::size_t i = 0; i < object.ChildCount(); ++i)
        CollectVisible(*object.Child(i), layerMask, childState, visible);
}

// Updates the layout of the object's own widgets, and adds the running ones to `visible` if their layer is
// visible. Returns what the object's children inherit: the first widget is their nearest one, and the first
// running one determines their depth, transparency and clipping. `button` is the object's button, or null.
VisibleWidget::InheritedState VisibleWidget::AddOwnWidgetsAndMakeChildState(
    SceneObject& object, bool isLayerVisible, const Button* button, const InheritedState& objectState,
    std::vector<VisibleWidget>& visible) {
    constexpr Colour kNoTint;
    const Colour buttonTint = button ? button->Tint() : kNoTint;
    InheritedState childState = objectState;
    if (button) childState.ApplyButtonAlpha(*button);
    Widget* firstWidget = nullptr;
    bool hasRunningWidget = false;
    for (const auto& component : object.Components()) {
        auto* widget = dynamic_cast<Widget*>(component.get());
        if (!widget) continue;
        widget->UpdateLayout(objectState.parentWidget);
        if (!firstWidget) firstWidget = widget;
        if (!widget->IsRunning()) continue;
        if (!hasRunningWidget) childState.InheritFrom(*widget);
        hasRunningWidget = true;
        if (isLayerVisible)
            visible.push_back(objectState.MakeWidgetEntry(*widget, buttonTint, visible.size()));
    }
    if (firstWidget) childState.parentWidget = firstWidget;
    return childState;
}

// Draws the widget, or reuses its last drawing if nothing has changed since. Touch areas draw nothing,
// because the widgets on their objects have entries of their own in the list of visible widgets.
void VisibleWidget::Draw(Canvas& canvas) const {
    const bool isTouchArea = touchArea != nullptr;
    if (!widget || isTouchArea || tint.a <= 0) return;
    const CachedDrawing::Inputs inputs = DrawingInputs();
    auto& cached = widget->cachedDrawing_;
    const bool isCacheable = inputs.contentKey.source != nullptr;
    const bool isUpToDate = cached && isCacheable && cached->inputs == inputs;
    if (!isUpToDate) cached = std::make_shared<CachedDrawing>(Redraw(canvas, inputs));
    canvas.Append(*cached);
}

// Returns all that the widget's drawing depends on. The widget is only drawn again if one of these values
// changes. So each property that changes the drawing has to be in here or, if only one class of widgets has
// it, in that class's GetCacheKey().
CachedDrawing::Inputs VisibleWidget::DrawingInputs() const {
    const Pose& pose = widget->Owner().WorldPose();
    return {.position = pose.position,
            .scale = pose.scale,
            .rotation = pose.rotation,
            .buttonOffset = buttonOffset,
            .size = widget->size,
            .pivot = widget->pivot,
            .screenSize = Screen::Instance().size,
            .tint = tint,
            .colour = widget->colour,
            .clip = clip,
            .contentKey = widget->GetCacheKey()};
}

CachedDrawing VisibleWidget::Redraw(Canvas& canvas, const CachedDrawing::Inputs& inputs) const {
    canvas.BeginWidget(widget->Owner().WorldPose(), buttonOffset, tint, clip);
    try {
        widget->Draw(canvas);
    } catch (...) {
        ReportError(widget);
    }
    CachedDrawing drawing = canvas.EndWidget();
    drawing.inputs = inputs;
    return drawing;
}

namespace {

// Returns the rectangle of the touch area in UI units, relative to the area's object. Returns null if the
// area has no size of its own and there is no widget on its object either.
std::optional<Rect> LocalTouchRect(const VisibleWidget& entry) {
    const bool hasWidget = entry.widget && &entry.widget->Owner() == &entry.touchArea->Owner();
    const glm::vec2 halfSize = entry.touchArea->touchSize / 2.0f;
    if (halfSize == glm::vec2(0)) return hasWidget ? std::optional(entry.widget->Area()) : std::nullopt;
    const glm::vec2 centre = hasWidget ? entry.widget->Area().PointAt(glm::vec2(0.5f)) : glm::vec2(0);
    return Rect{centre - halfSize, centre + halfSize};
}

}  // namespace

// Whether this is a touch area, and a touch at this position of the screen hits it.
bool VisibleWidget::IsTouchedAt(const glm::vec2& screenPosition) const {
    if (!touchArea || !clip.Contains(screenPosition)) return false;
    const auto rect = LocalTouchRect(*this);
    const glm::vec2 position = Screen::Instance().ToUnits(screenPosition) - buttonOffset;
    return rect && rect->Contains(glm::vec2(touchArea->Owner().WorldPose().ToLocal({position, 0})));
}

Rect VisibleWidget::TouchRect() const {
    const auto rect = touchArea ? LocalTouchRect(*this) : std::nullopt;
    if (!rect) return {{0, 0}, {0, 0}};
    return ToPixels(*rect, touchArea->Owner().WorldPose(), buttonOffset).Intersection(clip);
}

}  // namespace engine
