#include "tools/visible_widgets.h"

#include <algorithm>
#include <span>

#include "engine/render/screen.h"
#include "engine/scene/world.h"
#include "engine/ui/drawing/visible_widget.h"
#include "engine/ui/label.h"
#include "engine/ui/touch_area.h"
#include "engine/ui/ui.h"

using namespace engine;

namespace tools {

namespace {

// Returns whether a path like "lobby/mail/close" ends with whole names like "mail/close".
bool EndsWithNames(const std::string& path, const std::string& names) {
    if (!path.ends_with(names)) return false;
    return path.size() == names.size() || path[path.size() - names.size() - 1] == '/';
}

// Returns all widgets that a player can see. The engine's own list also has transparent widgets, and widgets
// that are clipped away.
std::vector<VisibleWidget> FindVisibleWidgets() {
    constexpr std::uint32_t kAllLayers = ~0u;
    constexpr float kMinAlpha = 0.05f, kMinSize = 1;  // pixels
    auto widgets = VisibleWidget::Find(kAllLayers);
    std::erase_if(widgets, [](const VisibleWidget& visible) {
        const glm::vec2 size = visible.clip.Size();
        return visible.tint.a < kMinAlpha || size.x < kMinSize || size.y < kMinSize;
    });
    return widgets;
}

// Returns whether an object is `ancestor` itself or one of its descendants.
bool IsSameOrInside(const SceneObject& object, const SceneObject& ancestor) {
    for (const SceneObject* current = &object; current; current = current->Parent().Get())
        if (current == &ancestor) return true;
    return false;
}

void CollectActiveObjects(SceneObject& root, const std::string& name, std::vector<Ref<SceneObject>>& found) {
    if (!root.IsActive()) return;
    if (EndsWithNames(root.Path(), name)) found.push_back(&root);
    for (const auto& child : root.Children()) CollectActiveObjects(*child, name, found);
}

std::vector<Ref<SceneObject>> FindActiveObjects(const std::string& name) {
    std::vector<Ref<SceneObject>> found;
    CollectActiveObjects(World::current->Scene(), name, found);
    CollectActiveObjects(World::current->PersistentRoot(), name, found);
    return found;
}

// Returns a widget's visible bounds in pixels, or its touch area if it has one.
Rect BoundsInPixels(const VisibleWidget& visible) {
    if (visible.touchArea) return visible.TouchRect();
    const auto toPixels = [&](const glm::vec2& corner) {
        const glm::vec3 position = visible.widget->Owner().WorldPose().FromLocal({corner, 0});
        return Screen::Instance().ToPixels(glm::vec2(position));
    };
    const Rect area = visible.widget->Area();
    return Rect{toPixels(area.min), toPixels(area.max)}.Intersection(visible.clip);
}

glm::vec2 CentreInPixels(Widget& widget) {
    widget.MeasureSize();  // otherwise, Area() might not fit the widget's present anchors and content
    const glm::vec2 centre = widget.Area().PointAt({0.5f, 0.5f});
    return Screen::Instance().ToPixels(glm::vec2(widget.Owner().WorldPose().FromLocal({centre, 0})));
}

// Returns the label of a visible text that isn't part of a button, or null.
const Label* ReadableLabel(const VisibleWidget& visible) {
    const auto* label = dynamic_cast<const Label*>(visible.widget);
    return label && !visible.touchArea && !label->text.empty() ? label : nullptr;
}

bool IsButton(const VisibleWidget& visible) {
    return visible.touchArea && !visible.touchArea->onClick.IsEmpty() &&
           Ui::current->AcceptsTouches(visible.touchArea);
}

// Returns whether a phone's notch or rounded corners would hide a part of a widget. Leaves out widgets that
// are at least half as wide as the screen, because these are backgrounds.
bool IsOutsideSafeArea(const VisibleWidget& visible) {
    constexpr float kTolerance = 1;  // pixels
    const Screen& screen = Screen::Instance();
    const Rect bounds = BoundsInPixels(visible);
    if (bounds.IsEmpty() || bounds.Size().x >= screen.size.x / 2) return false;
    const Rect safeBounds = bounds.Intersection(screen.SafeAreaInPixels());
    const glm::vec2 hidden = bounds.Size() - safeBounds.Size();
    return std::max(hidden.x, hidden.y) > kTolerance;
}

// Returns whether something that can be touched, like a popup, covers the widget's centre. `widgetsAbove` are
// the widgets that are drawn after this one.
bool IsCovered(const VisibleWidget& visible, std::span<const VisibleWidget> widgetsAbove) {
    const glm::vec2 centre = BoundsInPixels(visible).PointAt({0.5f, 0.5f});
    return std::ranges::any_of(widgetsAbove, [&](const VisibleWidget& other) {
        return other.touchArea && other.TouchRect().Contains(centre);
    });
}

// Returns whether a notch or rounded corners can hide widgets of the present menu. Matches aren't checked.
bool CanNotchHideMenu() {
    const Screen& screen = Screen::Instance();
    const bool isWholeScreenSafe = screen.SafeAreaInPixels() == Rect{{0, 0}, screen.size};
    if (isWholeScreenSafe) return false;
    const bool isInMatch = bool(FindVisible("ingamehud"));
    return !isInMatch;
}

// Returns whether a touch of an object counts as a touch of the object that a script names. The script can
// name an object around the touched one, like a popup instead of its button, or an object inside the touched
// one, like a button's label.
bool CountsAsTouched(const SceneObject& namedObject, const SceneObject& touchedObject) {
    return IsSameOrInside(touchedObject, namedObject) || IsSameOrInside(namedObject, touchedObject);
}

}  // namespace

// Returns the first object of this name that a player can see, or null.
Ref<SceneObject> FindVisible(const std::string& name) {
    const auto widgets = FindVisibleWidgets();
    for (const auto& object : FindActiveObjects(name)) {
        const bool isVisible = std::ranges::any_of(widgets, [&](const VisibleWidget& visible) {
            return IsSameOrInside(visible.widget->Owner(), *object);
        });
        const bool hasWidgets = bool(object->FindInDescendants<Widget>());
        // An object without widgets, like a 3D model, counts as visible if it is active.
        if (isVisible || !hasWidgets) return object;
    }
    return {};
}

// Returns whether a visible label contains the text. If `parentName` isn't empty, only labels inside that
// object count.
bool IsTextVisible(const std::string& text, const std::string& parentName) {
    const auto parents = parentName.empty() ? std::vector<Ref<SceneObject>>() : FindActiveObjects(parentName);
    return std::ranges::any_of(FindVisibleWidgets(), [&](const VisibleWidget& visible) {
        const auto* label = dynamic_cast<const Label*>(visible.widget);
        if (!label || label->text.find(text) == std::string::npos) return false;
        const auto containsLabel = [&](const auto& parent) {
            return IsSameOrInside(label->Owner(), *parent);
        };
        return parentName.empty() || std::ranges::any_of(parents, containsLabel);
    });
}

std::string TextOf(const std::string& name) {
    const auto object = name.empty() ? nullptr : FindVisible(name);
    const auto label = object ? object->FindInDescendants<Label>() : nullptr;
    return label ? label->text : "";
}

// Returns the centre, in pixels, of the first active object with this name that a touch there would reach.
std::optional<glm::vec2> FindTouchPoint(const std::string& name) {
    for (const auto& object : FindActiveObjects(name)) {
        const auto widget = object->FindInDescendants<Widget>(ObjectFilter::Active);
        if (!widget) continue;
        const glm::vec2 centre = CentreInPixels(*widget);
        const auto touchedArea = Ui::current->TouchAreaAt(centre);
        if (!touchedArea || !Ui::current->AcceptsTouches(touchedArea)) continue;
        if (CountsAsTouched(*object, touchedArea->Owner())) return centre;
    }
    return {};
}

std::vector<TouchableWidget> FindTouchableWidgets() {
    std::vector<TouchableWidget> result;
    for (const VisibleWidget& visible : FindVisibleWidgets())
        if (visible.touchArea && Ui::current->AcceptsTouches(visible.touchArea) &&
            !visible.TouchRect().IsEmpty())
            result.push_back({visible.touchArea, visible.TouchRect()});
    return result;
}

// Lists buttons and texts in menus that a phone's notch or rounded corners hide. Leaves out what a popup
// covers, because the player can't see that anyway.
std::string DescribeWidgetsOutsideSafeArea() {
    if (!CanNotchHideMenu()) return "";  // in a match, or if the whole screen is safe
    std::string list;
    const std::vector<VisibleWidget> widgets = FindVisibleWidgets();  // from the lowest to the one on top
    for (std::size_t i = 0; i < widgets.size(); ++i) {
        const VisibleWidget& visible = widgets[i];
        const Label* label = ReadableLabel(visible);
        const bool isButtonOrText = label || IsButton(visible);
        if (!isButtonOrText || !IsOutsideSafeArea(visible)) continue;
        if (IsCovered(visible, std::span(widgets).subspan(i + 1))) continue;
        list += "\n      " + visible.widget->Owner().Path();
        if (label) list += ": " + label->text;
    }
    return list;
}

std::string DescribeVisibleWidgets() {
    std::string list = "\n    touchable:";
    for (const TouchableWidget& touchable : FindTouchableWidgets())
        list += "\n      " + touchable.area->Owner().Path();
    if (Ui::current->isInputBlocked) list += " nothing, because the game blocks touches";
    list += "\n    texts:";
    for (const VisibleWidget& visible : FindVisibleWidgets())
        if (const Label* label = ReadableLabel(visible)) list += "\n      " + label->text;
    return list;
}

}  // namespace tools
