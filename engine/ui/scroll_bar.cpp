#include "engine/ui/scroll_bar.h"

#include "engine/scene/class_info.h"

namespace engine {

FIELDS(ScrollBar, Slider, visibleFraction)
REGISTER_COMPONENT(ScrollBar)

void ScrollBar::Measure() {
    alpha = visibleFraction < 1 ? 1 : 0;
    if (!bar) return;
    const float above = value * (1 - visibleFraction);
    bar->top = {this, 1 - above};
    bar->bottom = {this, 1 - above - visibleFraction};
}

// The middle of the bar goes to the finger.
float ScrollBar::ValueAt(const glm::vec2& place) const {
    const float above = (Area().high.y - place.y) / size.y;
    return visibleFraction < 1 ? (above - visibleFraction / 2) / (1 - visibleFraction) : value;
}

}  // namespace engine
