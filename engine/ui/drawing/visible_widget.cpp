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

// What the widgets above an object determine for those on it.
struct VisibleWidget::Inherited {
    Widget* parent = nullptr;
    int depth = 0;
    float alpha = 1;
    glm::vec2 offset{0, 0};
    Rect clip;

    // Applies a widget to all that is on it.
    void Add(const Widget& widget) {
        depth += widget.depth;
        alpha *= widget.alpha;
        const auto* panel = dynamic_cast<const Panel*>(&widget);
        if (panel && panel->clipsChildren)
            clip = clip.Intersection(ToPixels(widget.Area(), widget.Owner().Global(), offset));
    }
};

// Returns all widgets and touch areas on these layers, from back to front. Their rank consists of their depth
// and, for equal depths, their order in the scene.
std::vector<VisibleWidget> VisibleWidget::Find(std::uint32_t layers) {
    std::vector<VisibleWidget> visible;
    Inherited inherited;
    inherited.clip = {{0, 0}, Screen::Instance().size};
    Visit(World::current->Scene(), layers, inherited, visible);
    Visit(World::current->PersistentRoot(), layers, inherited, visible);
    std::sort(visible.begin(), visible.end(),
              [](const VisibleWidget& a, const VisibleWidget& b) { return a.rank < b.rank; });
    return visible;
}

// Adds the widgets and the touch area of the object and its descendants. `inherited` is what parent widgets
// pass on, such as transparency and clipping.
void VisibleWidget::Visit(SceneObject& object, std::uint32_t layers, Inherited inherited,
                          std::vector<VisibleWidget>& visible) {
    // Skipping objects without screen space saves time, because the map consists of thousands of them.
    if (!object.IsActive() || !object.MayContainScreenSpace()) return;
    TouchArea* const area = object.Get<TouchArea>().Get();
    const auto* button = dynamic_cast<Button*>(area);
    if (button && button->VisibleState() == Button::State::Pressed)
        inherited.offset.y -= button->pressedOffset;

    const bool isInLayers = layers >> object.layer & 1;
    const Inherited forChildren = VisitWidgets(object, isInLayers, button, inherited, visible);
    if (forChildren.alpha <= 0) return;
    if (area && area->IsRunning() && isInLayers) {
        const std::pair rank(forChildren.depth, visible.size());
        visible.push_back({.widget = forChildren.parent,
                           .area = area,
                           .rank = rank,
                           .tint = {},
                           .offset = inherited.offset,
                           .clip = inherited.clip});
    }
    for (std::size_t i = 0; i < object.ChildCount(); ++i)
        Visit(*object.Child(i), layers, forChildren, visible);
}

// Adds the widgets of the object itself. Returns what its children inherit. If the object has several
// widgets, only the first one counts for the children.
VisibleWidget::Inherited VisibleWidget::VisitWidgets(SceneObject& object, bool isInLayers,
                                                     const Button* button, const Inherited& inherited,
                                                     std::vector<VisibleWidget>& visible) {
    Inherited forChildren = inherited;
    if (button && button->VisibleState() == Button::State::Disabled)
        forChildren.alpha *= button->disabledAlpha;
    const Colour buttonTint = button ? button->Tint() : Colour();
    bool hasWidget = false, hasEnabledWidget = false;  // among the components that were visited already
    for (const auto& component : object.Components()) {
        auto* widget = dynamic_cast<Widget*>(component.get());
        if (!widget) continue;
        widget->Update(inherited.parent);
        // Children are anchored to the object's first widget, even if it is disabled and isn't drawn.
        if (!hasWidget) forChildren.parent = widget;
        hasWidget = true;
        if (!widget->IsRunning()) continue;
        if (isInLayers) {
            const std::pair rank(inherited.depth + widget->depth, visible.size());
            Colour tint = buttonTint;
            tint.a *= inherited.alpha * widget->alpha;
            visible.push_back({.widget = widget,
                               .area = nullptr,
                               .rank = rank,
                               .tint = tint,
                               .offset = inherited.offset,
                               .clip = inherited.clip});
        }
        // The children get the depth, transparency and clipping of the first enabled widget.
        if (!hasEnabledWidget) forChildren.Add(*widget);
        hasEnabledWidget = true;
    }
    return forChildren;
}

// Draws the widget, or reuses its last drawing if nothing has changed since.
void VisibleWidget::Draw(Canvas& canvas) const {
    if (!widget || area || tint.a <= 0) return;
    const Pose& pose = widget->Owner().Global();
    const CachedDrawing::Inputs inputs{.position = pose.position,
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
    auto& cached = widget->cachedDrawing_;
    const bool isUpToDate = cached && inputs.content.source && cached->inputs == inputs;
    if (!isUpToDate) {
        canvas.BeginWidget(pose, offset, tint, clip);
        try {
            widget->Draw(canvas);
        } catch (...) {
            ReportError(widget);
        }
        CachedDrawing drawing = canvas.EndWidget();
        drawing.inputs = inputs;
        cached = std::make_shared<CachedDrawing>(std::move(drawing));
    }
    canvas.Append(*cached);
}

namespace {

// Returns the rectangle of the touch area, in units relative to its object. Returns null if the area has no
// size of its own and there is no widget on its object either.
std::optional<Rect> LocalTouchRect(const VisibleWidget& entry) {
    const bool hasWidget = entry.widget && &entry.widget->Owner() == &entry.area->Owner();
    const glm::vec2 halfSize = entry.area->touchSize / 2.0f;
    if (halfSize == glm::vec2(0)) return hasWidget ? std::optional(entry.widget->Area()) : std::nullopt;
    const glm::vec2 centre = hasWidget ? entry.widget->Area().PointAt(glm::vec2(0.5f)) : glm::vec2(0);
    return Rect{centre - halfSize, centre + halfSize};
}

}  // namespace

// Whether this is a touch area, and a touch at this position of the screen hits it.
bool VisibleWidget::IsTouchedAt(const glm::vec2& pixels) const {
    if (!area || !clip.Contains(pixels)) return false;
    const auto rect = LocalTouchRect(*this);
    const glm::vec2 position = Screen::Instance().ToUnits(pixels) - offset;
    return rect && rect->Contains(glm::vec2(area->Owner().Global().ToLocal({position, 0})));
}

Rect VisibleWidget::TouchRect() const {
    const auto rect = area ? LocalTouchRect(*this) : std::nullopt;
    if (!rect) return {{0, 0}, {0, 0}};
    return ToPixels(*rect, area->Owner().Global(), offset).Intersection(clip);
}

}  // namespace engine
