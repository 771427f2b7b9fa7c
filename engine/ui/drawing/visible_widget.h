// The widgets and touch areas that are visible in this frame. Drawing and touches use the same list, so that
// the player always touches what is on the screen.
#pragma once

#include "engine/core/colour.h"
#include "engine/core/rect.h"
#include "engine/scene/scene_object.h"

namespace engine {

class Button;
class Canvas;
class TouchArea;
class Widget;

struct VisibleWidget {
    Widget* widget;                    // if `area` is set, the widget that says how large the area is
    TouchArea* area;                   // null if this entry is a widget
    std::pair<int, std::size_t> rank;  // the depth, then the order in the tree of objects
    Colour tint;                       // multiplied with the widget's colour
    glm::vec2 offset;                  // in units: widgets on a pressed button are lowered with it
    Rect clip;                         // in pixels: only this part of the screen can show the widget

    // Returns the widgets of objects whose layer's bit is set in `layers`, from back to front.
    static std::vector<VisibleWidget> Find(std::uint32_t layers);

    void Draw(Canvas& canvas) const;
    bool IsTouchedAt(const glm::vec2& pixels) const;
    Rect TouchRect() const;  // the part of the screen that belongs to the area, in pixels; empty for a widget

private:
    struct Inherited;
    static void Visit(SceneObject& object, std::uint32_t layers, Inherited inherited,
                      std::vector<VisibleWidget>& visible);
    static Inherited VisitWidgets(SceneObject& object, bool isInLayers, const Button* button,
                                  const Inherited& inherited, std::vector<VisibleWidget>& visible);
};

}  // namespace engine
