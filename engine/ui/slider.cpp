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

void Slider::LayOutContent() {
    ProgressBar::LayOutContent();
    if (knob) knob->left = {this, value, -knob->size.x / 2};
}

void Slider::OnStart() {
    TouchArea& area = TouchArea::GetOrAdd(Owner());
    area.onPress.Add({this, &Slider::FollowFinger});
    area.onDrag.Add({this, &Slider::FollowFinger});
}

void Slider::FollowFinger() {
    const glm::vec2 position = Screen::Instance().ToUnits(UiEvent::Current().position);
    Set(ValueAt(Owner().WorldPose().ToLocal({position, 0})));
}

float Slider::ValueAt(const glm::vec2& position) const { return (position.x - Area().min.x) / size.x; }

// Returns the nearest value that the slider can have.
float Slider::RoundToStep(Fraction fraction) const {
    if (steps <= 1) return fraction;
    const auto lastStep = static_cast<float>(steps - 1);
    return std::round(fraction * lastStep) / lastStep;
}

// Sets the value, limited to the slider's range and rounded to the nearest step. Raises onChange if the value
// has changed.
void Slider::Set(float newValue) {
    const float roundedValue = RoundToStep(Fraction(newValue));
    if (value == roundedValue) return;
    value = roundedValue;
    UiEvent::Raise(onChange, *this);
}

}  // namespace engine
