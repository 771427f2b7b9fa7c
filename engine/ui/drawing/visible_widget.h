// The widgets and touch areas that are visible in this frame. Drawing and touches use the same list, so that
// the player always touches what is on the screen.
#pragma once

#include "engine/core/colour.h"
#include "engine/core/rect.h"
#include "engine/scene/scene_object.h"
#include "engine/ui/drawing/canvas.h"

namespace engine {

class Button;
class TouchArea;

struct VisibleWidget {
    // The widget to draw or, if `touchArea` is set, the widget that determines the size of the touch area.
    Widget* widget;
    TouchArea* touchArea;                   // null if this entry is a widget
    std::pair<int, std::size_t> drawOrder;  // the depth, then the order in the tree of objects
    Colour tint;                            // multiplied with the widget's colour
    // How far the widget is moved from its normal position, in UI units. A pressed button lowers the widgets
    // on it.
    glm::vec2 buttonOffset;
    Rect clip;  // in pixels: only this part of the screen can show the widget

    // Returns the widgets of objects whose layer's bit is set in `layerMask`, from back to front.
    static std::vector<VisibleWidget> Find(std::uint32_t layerMask);

    void Draw(Canvas& canvas) const;
    bool IsTouchedAt(const glm::vec2& screenPosition) const;  // in pixels
    Rect TouchRect() const;  // the part of the screen that belongs to the area, in pixels; empty for a widget

private:
    struct InheritedState;
    static void CollectVisible(SceneObject& object, std::uint32_t layerMask,
                               const InheritedState& parentState, std::vector<VisibleWidget>& visible);
    static InheritedState AddOwnWidgetsAndMakeChildState(SceneObject& object, bool isLayerVisible,
                                                         const Button* button,
                                                         const InheritedState& objectState,
                                                         std::vector<VisibleWidget>& visible);
    CachedDrawing::Inputs DrawingInputs() const;
    CachedDrawing Redraw(Canvas& canvas, const CachedDrawing::Inputs& inputs) const;
};

}  // namespace engine
