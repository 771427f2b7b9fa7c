#include "engine/ui/scroll_bar.h"

#include "engine/scene/class_info.h"

namespace engine {

FIELDS(ScrollBar, Slider, part)
REGISTER_COMPONENT(ScrollBar)

void ScrollBar::Measure() {
    alpha = part < 1 ? 1 : 0;
    if (!bar) return;
    const float above = value * (1 - part);
    bar->top = {this, 1 - above};
    bar->bottom = {this, 1 - above - part};
}

// The middle of the bar goes to the finger.
float ScrollBar::ValueAt(const glm::vec2& place) const {
    const float above = (Area().high.y - place.y) / size.y;
    return part < 1 ? (above - part / 2) / (1 - part) : value;
}

}  // namespace engine
