// What of the widgets is in sight: one answer for what is drawn and what is touched.
#pragma once

#include "engine/core/colour.h"
#include "engine/core/rect.h"
#include "engine/scene/scene_object.h"

namespace engine {

class Canvas;
class TouchArea;
class Widget;

// A widget or a touch area, with what it has from those above.
struct VisibleWidget {
    Widget* widget;
    TouchArea* area;
    std::pair<int, std::size_t> rank;  // depth, then the order in the tree
    Colour tint;
    glm::vec2 sunk;  // with a pressed button
    Rect clip;       // in pixels

    // From the lowest to the one on top.
    static std::vector<VisibleWidget> Find(std::uint32_t layers);

    void Draw(Canvas& canvas) const;
    bool Holds(const glm::vec2& pixels) const;
    Rect Touched() const;  // where the area holds, in pixels

private:
    struct Above;
    static void Visit(SceneObject& object, std::uint32_t layers, Above above,
                      std::vector<VisibleWidget>& shown);
};

}  // namespace engine
