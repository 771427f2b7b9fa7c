#include "tools/visible_widgets.h"

#include <algorithm>

#include "engine/render/screen.h"
#include "engine/scene/world.h"
#include "engine/ui/drawing/visible_widget.h"
#include "engine/ui/label.h"
#include "engine/ui/touch_area.h"
#include "engine/ui/ui.h"

using namespace engine;

namespace tools {

namespace {

constexpr float kFaint = 0.05f;  // what is fainter can't be seen

bool Leads(const std::string& path, const std::string& name) {
    return path.ends_with(name) && (path.size() == name.size() || path[path.size() - name.size() - 1] == '/');
}

std::vector<VisibleWidget> Seen() {
    auto shown = VisibleWidget::Find(~0u);
    std::erase_if(shown, [](const VisibleWidget& one) {
        const glm::vec2 size = one.clip.Size();
        return one.tint.a < kFaint || size.x < 1 || size.y < 1;
    });
    return shown;
}

bool IsBelow(const SceneObject& object, const SceneObject* above) {
    for (const SceneObject* at = &object; at; at = at->Parent().Get())
        if (at == above) return true;
    return false;
}

std::vector<Ref<SceneObject>> Called(const std::string& name) {
    std::vector<Ref<SceneObject>> found;
    const auto look = [&](auto& self, SceneObject& object) -> void {
        if (!object.IsActive()) return;
        if (Leads(object.Path(), name)) found.push_back(&object);
        for (const auto& child : object.Children()) self(self, *child);
    };
    look(look, World::current->Scene());
    look(look, World::current->PersistentRoot());
    return found;
}

}  // namespace

Ref<SceneObject> FindVisible(const std::string& name) {
    const auto seen = Seen();
    for (const auto& object : Called(name)) {
        const bool shows = std::ranges::any_of(
            seen, [&](const VisibleWidget& one) { return IsBelow(one.widget->Owner(), object.Get()); });
        if (shows || !object->FindInDescendants<Widget>()) return object;
    }
    return {};
}

bool IsTextVisible(const std::string& text, const std::string& at) {
    const auto places = at.empty() ? std::vector<Ref<SceneObject>>() : Called(at);
    return std::ranges::any_of(Seen(), [&](const VisibleWidget& one) {
        const auto* label = dynamic_cast<const Label*>(one.widget);
        return label && label->text.find(text) != std::string::npos &&
               (at.empty() || std::ranges::any_of(places, [&](const auto& place) {
                    return IsBelow(label->Owner(), place.Get());
                }));
    });
}

std::string TextOf(const std::string& name) {
    const auto found = name.empty() ? nullptr : FindVisible(name);
    const auto label = found ? found->FindInDescendants<Label>() : nullptr;
    return label ? label->text : "";
}

std::optional<glm::vec2> FindTouchPoint(const std::string& name) {
    for (const auto& object : Called(name)) {
        const auto widget = object->FindInDescendants<Widget>(ObjectFilter::Active);
        if (!widget) continue;
        widget->UpdateSize();
        const auto middle = widget->Owner().Global().FromLocal({widget->Area().At({0.5f, 0.5f}), 0});
        const glm::vec2 pixels = Screen::Instance().ToPixels(glm::vec2(middle));
        const auto area = Ui::current->TouchAreaAt(pixels);
        if (Ui::current->AcceptsTouches(area) &&
            (IsBelow(area->Owner(), object.Get()) || IsBelow(*object, &area->Owner())))
            return pixels;
    }
    return {};
}

std::vector<Touchable> AllTouchable() {
    std::vector<Touchable> all;
    for (const VisibleWidget& one : Seen())
        if (one.area && Ui::current->AcceptsTouches(one.area) && !one.Touched().Empty())
            all.push_back({one.area, one.Touched()});
    return all;
}

namespace {

Rect PlaceOf(const VisibleWidget& one) {
    if (one.area) return one.Touched();
    const auto pixels = [&](const glm::vec2& corner) {
        return Screen::Instance().ToPixels(glm::vec2(one.widget->Owner().Global().FromLocal({corner, 0})));
    };
    return Rect{pixels(one.widget->Area().low), pixels(one.widget->Area().high)}.Intersection(one.clip);
}

}  // namespace

// What lies below a popup is not meant, nor what fills the screen.
std::string DescribeHiddenWidgets() {
    const Screen& screen = Screen::Instance();
    if (screen.SafeAreaInPixels() == Rect{{0, 0}, screen.size} || FindVisible("ingamehud")) return "";
    std::string list;
    const auto seen = Seen();
    for (auto one = seen.begin(); one != seen.end(); ++one) {
        const auto* label = dynamic_cast<const Label*>(one->widget);
        const bool isTouched =
            one->area && !one->area->onClick.Empty() && Ui::current->AcceptsTouches(one->area);
        const bool isRead = !one->area && label && !label->text.empty();
        const Rect place = PlaceOf(*one), safe = place.Intersection(screen.SafeAreaInPixels());
        const bool fits = place.Size().x < screen.size.x / 2;
        if ((!isTouched && !isRead) || place.Empty() || !fits) continue;
        const bool isCovered = std::any_of(one + 1, seen.end(), [&](const VisibleWidget& other) {
            return other.area && other.Touched().Holds(place.At({0.5f, 0.5f}));
        });
        constexpr float kEdge = 1;  // pixels
        const glm::vec2 lost = place.Size() - safe.Size();
        if (!isCovered && std::max(lost.x, lost.y) > kEdge)
            list += "\n      " + one->widget->Owner().Path() + (isRead ? ": " + label->text : "");
    }
    return list;
}

std::string DescribeVisibleWidgets() {
    std::string list = "\n    what can be touched:";
    for (const Touchable& one : AllTouchable()) list += "\n      " + one.area->Owner().Path();
    if (Ui::current->blocked) list += " nothing, touches are blocked";
    list += "\n    what can be read:";
    for (const VisibleWidget& one : Seen())
        if (const auto* label = dynamic_cast<const Label*>(one.widget);
            label && !one.area && !label->text.empty())
            list += "\n      " + label->text;
    return list;
}

}  // namespace tools
