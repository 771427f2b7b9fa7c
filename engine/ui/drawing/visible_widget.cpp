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

// Returns the part of the screen, in pixels, that `area` covers. `area` is relative to the pose, in units.
Rect ToPixels(const Rect& area, const Pose& pose, const glm::vec2& offset) {
    const auto toPixels = [&](const glm::vec2& corner) {
        return Screen::Instance().ToPixels(glm::vec2(pose.FromLocal({corner, 0})) + offset);
    };
    const glm::vec2 a = toPixels(area.min), b = toPixels(area.max);
    return {glm::min(a, b), glm::max(a, b)};
}

}  // namespace

// What the widgets of an object inherit from the widgets of its parent objects.
struct VisibleWidget::Inherited {
    Widget* parentWidget = nullptr;
    int depth = 0;
    float alpha = 1;
    glm::vec2 offset{0, 0};
    Rect clip;

    // Adds the depth, transparency and clipping of `widget`, which its child widgets inherit.
    void InheritFrom(const Widget& widget) {
        depth += widget.depth;
        alpha *= widget.alpha;
        const auto* panel = dynamic_cast<const Panel*>(&widget);
        if (panel && panel->clipsChildren)
            clip = clip.Intersection(ToPixels(widget.Area(), widget.Owner().WorldPose(), offset));
    }

    // Returns the entry for a widget. `index` is its index in the list of entries: of two widgets with the
    // same depth, the later one is in front. `buttonTint` is the colour of the widget's button, or white.
    VisibleWidget MakeWidgetEntry(Widget& widget, const Colour& buttonTint, std::size_t index) const {
        const std::pair drawOrder(depth + widget.depth, index);
        Colour tint = buttonTint;
        tint.a *= alpha * widget.alpha;
        return {.widget = &widget,
                .touchArea = nullptr,
                .drawOrder = drawOrder,
                .tint = tint,
                .offset = offset,
                .clip = clip};
    }

    // Returns the entry for a touch area. `widget` is the widget on the area's object or, if there is none,
    // on the nearest object above that.
    VisibleWidget MakeTouchAreaEntry(TouchArea& area, Widget* widget, int areaDepth,
                                     std::size_t index) const {
        const std::pair drawOrder(areaDepth, index);
        return {.widget = widget,
                .touchArea = &area,
                .drawOrder = drawOrder,
                .tint = {},
                .offset = offset,
                .clip = clip};
    }
};

namespace {

bool IsLayerInMask(int layer, std::uint32_t mask) { return mask >> layer & 1; }

}  // namespace

// Returns all widgets and touch areas on these layers, from back to front. They are ordered by their depth
// and, for equal depths, by their order in the scene.
std::vector<VisibleWidget> VisibleWidget::Find(std::uint32_t layers) {
    std::vector<VisibleWidget> visible;
    Inherited inherited;
    inherited.clip = {{0, 0}, Screen::Instance().size};
    CollectVisible(World::current->Scene(), layers, inherited, visible);
    CollectVisible(World::current->PersistentRoot(), layers, inherited, visible);
    std::sort(visible.begin(), visible.end(),
              [](const VisibleWidget& a, const VisibleWidget& b) { return a.drawOrder < b.drawOrder; });
    return visible;
}

// Adds the widgets and the touch area of the object and its descendants, from back to front. So the touch
// areas of child objects are in front of the object's own, and get the touches first.
void VisibleWidget::CollectVisible(SceneObject& object, std::uint32_t layers, Inherited inherited,
                                   std::vector<VisibleWidget>& visible) {
    // Skipping objects without screen space saves time, because the map consists of thousands of them.
    if (!object.IsActive() || !object.MayContainUi()) return;
    TouchArea* const area = object.Get<TouchArea>().Get();
    const auto* button = dynamic_cast<Button*>(area);
    if (button && button->VisibleState() == Button::State::Pressed)
        inherited.offset.y -= button->pressedOffset;

    const bool isLayerVisible = IsLayerInMask(object.layer, layers);
    const Inherited forChildren = UpdateAndCollectWidgets(object, isLayerVisible, button, inherited, visible);
    if (forChildren.alpha <= 0) return;  // what is invisible can't be touched either
    if (area && area->IsRunning() && isLayerVisible) {
        // The parent widget of the object's children is the object's own widget or, if it has none, the
        // nearest one above.
        Widget* const nearestWidget = forChildren.parentWidget;
        visible.push_back(
            inherited.MakeTouchAreaEntry(*area, nearestWidget, forChildren.depth, visible.size()));
    }
    for (std::size_t i = 0; i < object.ChildCount(); ++i)
        CollectVisible(*object.Child(i), layers, forChildren, visible);
}

// Updates the layout of the object's own widgets, and adds the enabled ones to `visible`. Returns what the
// object's children inherit. If the object has several widgets, the children are anchored to the first one,
// and get the depth, transparency and clipping of the first enabled one.
VisibleWidget::Inherited VisibleWidget::UpdateAndCollectWidgets(SceneObject& object, bool isLayerVisible,
                                                                const Button* button,
                                                                const Inherited& inherited,
                                                                std::vector<VisibleWidget>& visible) {
    Inherited forChildren = inherited;
    // A disabled button fades what is on it, while the button's own widgets get its tint.
    if (button && button->VisibleState() == Button::State::Disabled)
        forChildren.alpha *= button->disabledAlpha;
    const Colour buttonTint = button ? button->Tint() : Colour();
    Widget *firstWidget = nullptr, *firstEnabledWidget = nullptr;
    for (const auto& component : object.Components()) {
        auto* widget = dynamic_cast<Widget*>(component.get());
        if (!widget) continue;
        widget->UpdateLayout(inherited.parentWidget);
        if (!firstWidget) firstWidget = widget;
        if (!widget->IsRunning()) continue;
        if (isLayerVisible) visible.push_back(inherited.MakeWidgetEntry(*widget, buttonTint, visible.size()));
        if (!firstEnabledWidget) {
            firstEnabledWidget = widget;
            forChildren.InheritFrom(*widget);
        }
    }
    if (firstWidget) forChildren.parentWidget = firstWidget;
    return forChildren;
}

// Draws the widget, or reuses its last drawing if nothing has changed since. Touch areas are invisible: their
// object's widgets are entries of their own.
void VisibleWidget::Draw(Canvas& canvas) const {
    const bool isTouchArea = touchArea != nullptr;
    if (!widget || isTouchArea || tint.a <= 0) return;
    const CachedDrawing::Inputs inputs = DrawingInputs();
    auto& cached = widget->cachedDrawing_;
    const bool isCacheable = inputs.content.source != nullptr;
    const bool isUpToDate = cached && isCacheable && cached->inputs == inputs;
    if (!isUpToDate) cached = std::make_shared<CachedDrawing>(Redraw(canvas, inputs));
    canvas.Append(*cached);
}

// Returns all that the widget's drawing depends on.
CachedDrawing::Inputs VisibleWidget::DrawingInputs() const {
    const Pose& pose = widget->Owner().WorldPose();
    return {.position = pose.position,
            .scale = pose.scale,
            .rotation = pose.rotation,
            .offset = offset,
            .size = widget->size,
            .pivot = widget->pivot,
            .screenSize = Screen::Instance().size,
            .tint = tint,
            .colour = widget->colour,
            .clip = clip,
            .content = widget->GetCacheKey()};
}

CachedDrawing VisibleWidget::Redraw(Canvas& canvas, const CachedDrawing::Inputs& inputs) const {
    canvas.BeginWidget(widget->Owner().WorldPose(), offset, tint, clip);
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

// Returns the rectangle of the touch area, in units relative to its object. Returns null if the area has no
// size of its own and there is no widget on its object either.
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
    const glm::vec2 position = Screen::Instance().ToUnits(screenPosition) - offset;
    return rect && rect->Contains(glm::vec2(touchArea->Owner().WorldPose().ToLocal({position, 0})));
}

Rect VisibleWidget::TouchRect() const {
    const auto rect = touchArea ? LocalTouchRect(*this) : std::nullopt;
    if (!rect) return {{0, 0}, {0, 0}};
    return ToPixels(*rect, touchArea->Owner().WorldPose(), offset).Intersection(clip);
}

}  // namespace engine
