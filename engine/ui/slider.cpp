#include "engine/ui/slider.h"

#include <cmath>

#include "engine/render/screen.h"
#include "engine/scene/class_info.h"
#include "engine/ui/progress_bar.h"
#include "engine/ui/touch_area.h"
#include "engine/ui/ui_event.h"

namespace engine {

FIELDS(Slider, ProgressBar, knob, steps, onChange)
REGISTER_COMPONENT(Slider)

void Slider::Measure() {
    ProgressBar::Measure();
    if (knob) knob->left = {this, value, -knob->size.x / 2};
}

void Slider::OnStart() {
    TouchArea& area = TouchArea::GetOrAdd(Owner());
    area.onPress.Add({this, &Slider::Follow});
    area.onDrag.Add({this, &Slider::Follow});
}

void Slider::Follow() {
    const glm::vec2 place = Screen::Instance().ToUnits(UiEvent::Current().position);
    Set(ValueAt(Owner().Global().ToLocal({place, 0})));
}

float Slider::ValueAt(const glm::vec2& place) const { return (place.x - Area().low.x) / size.x; }

void Slider::Set(float to) {
    Fraction next(to);
    if (steps > 1) next = std::round(next * static_cast<float>(steps - 1)) / static_cast<float>(steps - 1);
    if (std::exchange(value, next) != next) UiEvent::Raise(onChange, *this);
}

}  // namespace engine
