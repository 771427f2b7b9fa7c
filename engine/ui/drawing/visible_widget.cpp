#include "engine/ui/drawing/visible_widget.h"

#include <algorithm>
#include <optional>

#include "engine/render/screen.h"
#include "engine/scene/world.h"
#include "engine/ui/button.h"
#include "engine/ui/drawing/canvas.h"
#include "engine/ui/panel.h"

namespace engine {

struct VisibleWidget::Above {
    Widget* widget = nullptr;
    int depth = 0;
    float alpha = 1;
    glm::vec2 sunk{0, 0};
    Rect clip;

    void Enter(Widget& next) {
        depth += next.depth;
        alpha *= next.alpha;
        const auto* panel = dynamic_cast<Panel*>(&next);
        if (panel && panel->clips) clip = clip.Intersection(PixelsOf(next));
    }
    Rect PixelsOf(const Widget& next) const {
        const auto pixels = [&](const glm::vec2& corner) {
            return Screen::Instance().ToPixels(glm::vec2(next.Owner().Global().FromLocal({corner, 0})) +
                                               sunk);
        };
        const glm::vec2 a = pixels(next.Area().low), b = pixels(next.Area().high);
        return {glm::min(a, b), glm::max(a, b)};
    }
};

std::vector<VisibleWidget> VisibleWidget::Find(std::uint32_t layers) {
    std::vector<VisibleWidget> shown;
    Above above;
    above.clip = {{0, 0}, Screen::Instance().size};
    Visit(World::current->Scene(), layers, above, shown);
    Visit(World::current->PersistentRoot(), layers, above, shown);
    std::sort(shown.begin(), shown.end(),
              [](const VisibleWidget& a, const VisibleWidget& b) { return a.rank < b.rank; });
    return shown;
}

// Of several widgets on one object the first one counts for what is below.
void VisibleWidget::Visit(SceneObject& object, std::uint32_t layers, Above above,
                          std::vector<VisibleWidget>& shown) {
    if (!object.IsActive() || !object.MayHoldScreenSpace()) return;  // a map is large, and has no widgets
    TouchArea* const area = object.Get<TouchArea>().Get();
    const auto* button = dynamic_cast<Button*>(area);
    const Colour tint = button ? button->Tint() : Colour();
    if (button && button->VisibleState() == Button::State::Pressed) above.sunk.y -= button->pressedOffset;

    const Above outside = above;
    if (button && button->VisibleState() == Button::State::Disabled) above.alpha *= button->disabledAlpha;
    const bool isSeen = layers >> object.layer & 1;
    bool entered = false;
    const auto rank = [&](int depth) { return std::pair(depth, shown.size()); };
    for (const auto& component : object.Components()) {
        auto* widget = dynamic_cast<Widget*>(component.get());
        if (!widget) continue;
        widget->Update(outside.widget);
        if (above.widget == outside.widget) above.widget = widget;
        if (!widget->IsRunning()) continue;  // those below still hold on to it
        Colour own = tint;
        own.a *= outside.alpha * widget->alpha;
        if (isSeen)
            shown.push_back(
                {widget, nullptr, rank(outside.depth + widget->depth), own, above.sunk, outside.clip});
        if (!std::exchange(entered, true)) above.Enter(*widget);
    }
    if (above.alpha <= 0) return;
    if (area && area->IsRunning() && isSeen)
        shown.push_back({above.widget, area, rank(above.depth), {}, above.sunk, outside.clip});
    for (std::size_t i = 0; i < object.ChildCount(); ++i) Visit(*object.Child(i), layers, above, shown);
}

void VisibleWidget::Draw(Canvas& canvas) const {
    if (!widget || area || tint.a <= 0) return;
    const Pose& pose = widget->Owner().Global();
    const CachedWidget::Cause cause{pose.position,  pose.scale,    pose.rotation,           sunk,
                                    widget->size,   widget->pivot, Screen::Instance().size, tint,
                                    widget->colour, clip,          widget->GetCacheKey()};
    if (!widget->print_ || !cause.look.source || !(widget->print_->cause == cause)) {
        canvas.Begin(pose, sunk, tint, clip);
        try {
            widget->Draw(canvas);
        } catch (...) {
            ReportError(widget);
        }
        CachedWidget print = canvas.End();
        print.cause = cause;
        widget->print_ = std::make_shared<CachedWidget>(std::move(print));
    }
    canvas.Place(*widget->print_);
}

namespace {

// In the units of its own object; none where only a widget could say how large it is.
std::optional<Rect> Touchable(const VisibleWidget& shown) {
    const bool hasWidget = shown.widget && &shown.widget->Owner() == &shown.area->Owner();
    const glm::vec2 half = shown.area->touchSize / 2.0f;
    if (half == glm::vec2(0)) return hasWidget ? std::optional(shown.widget->Area()) : std::nullopt;
    const glm::vec2 middle = hasWidget ? shown.widget->Area().At(glm::vec2(0.5f)) : glm::vec2(0);
    return Rect{middle - half, middle + half};
}

}  // namespace

bool VisibleWidget::Holds(const glm::vec2& pixels) const {
    const auto own = area && clip.Holds(pixels) ? Touchable(*this) : std::nullopt;
    const glm::vec2 place = Screen::Instance().ToUnits(pixels) - sunk;
    return own && own->Holds(glm::vec2(area->Owner().Global().ToLocal({place, 0})));
}

Rect VisibleWidget::Touched() const {
    const auto own = area ? Touchable(*this) : std::nullopt;
    if (!own) return {{0, 0}, {0, 0}};
    const Pose& pose = area->Owner().Global();
    const auto pixels = [&](const glm::vec2& corner) {
        return Screen::Instance().ToPixels(glm::vec2(pose.FromLocal({corner, 0})) + sunk);
    };
    const glm::vec2 a = pixels(own->low), b = pixels(own->high);
    return Rect{glm::min(a, b), glm::max(a, b)}.Intersection(clip);
}

}  // namespace engine
