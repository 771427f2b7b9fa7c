#include "engine/ui/slider.h"

#include <cmath>

#include "engine/render/screen.h"
#include "engine/scene/class_info.h"
#include "engine/ui/cause.h"
#include "engine/ui/progress_bar.h"
#include "engine/ui/touch_area.h"

namespace engine {

FIELDS(Slider, ProgressBar, knob, steps, onChange)
REGISTER_COMPONENT(Slider)

void Slider::Measure() {
    ProgressBar::Measure();
    if (knob) knob->left = {this, value, -knob->size.x / 2};
}

void Slider::OnStart() {
    TouchArea& area = TouchArea::Of(Owner());
    area.onPress.Add({this, &Slider::Follow});
    area.onDrag.Add({this, &Slider::Follow});
}

void Slider::Follow() {
    const glm::vec2 place = Screen::Now().ToPlace(Cause::Now().position);
    Set(ValueAt(Owner().Global().Inside({place, 0})));
}

float Slider::ValueAt(const glm::vec2& place) const { return (place.x - Area().low.x) / size.x; }

void Slider::Set(float to) {
    Fraction next(to);
    if (steps > 1) next = std::round(next * static_cast<float>(steps - 1)) / static_cast<float>(steps - 1);
    if (std::exchange(value, next) != next) Cause::Raise(onChange, *this);
}

}  // namespace engine
