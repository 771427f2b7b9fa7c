#include "engine/ui/scroll_bar.h"

#include "engine/scene/class_info.h"

namespace engine {

FIELDS(ScrollBar, Slider, visibleFraction)
REGISTER_COMPONENT(ScrollBar)

void ScrollBar::LayOutContent() {
    alpha = visibleFraction < 1 ? 1 : 0;
    if (!bar) return;
    const float fractionAbove = value * (1 - visibleFraction);
    bar->top = {this, 1 - fractionAbove};
    bar->bottom = {this, 1 - fractionAbove - visibleFraction};
}

// Returns the value at which the centre of the bar's movable part is at `position`.
float ScrollBar::ValueAt(const glm::vec2& position) const {
    if (visibleFraction >= 1) return value;
    const float fractionFromTop = (Area().max.y - position.y) / size.y;
    return (fractionFromTop - visibleFraction / 2) / (1 - visibleFraction);
}

}  // namespace engine
