// What a player sees of the widgets, and can touch. Objects go by their name or the end of their path:
// "mail/close".
#pragma once

#include <glm/vec2.hpp>
#include <optional>
#include <string>
#include <vector>

#include "engine/core/rect.h"
#include "engine/scene/scene_object.h"

namespace engine {
class TouchArea;
}

namespace tools {

// Something of it can be seen; what holds no widgets only has to be there.
engine::Ref<engine::SceneObject> FindVisible(const std::string& name);
bool IsTextVisible(const std::string& text, const std::string& at = "");  // on that object or below it
std::string TextOf(const std::string& name);                              // "" if it has none or isn't there

// The middle of an object as a finger finds it, if it can be touched there.
std::optional<glm::vec2> FindTouchPoint(const std::string& name);

struct Touchable {
    engine::Ref<engine::TouchArea> area;
    engine::Rect place;  // in pixels; something else may lie over a part of it
};
std::vector<Touchable> AllTouchable();  // at this moment: none while touches are blocked

// Outside a match: a line for each thing that a player would touch or read, but his phone hides.
std::string DescribeHiddenWidgets();

std::string DescribeVisibleWidgets();  // a line each: what can be touched, and what can be read

}  // namespace tools
