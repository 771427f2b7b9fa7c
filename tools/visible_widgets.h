// Finds the widgets that a player can see and touch. Objects are found by their name, or by the end of their
// path like "mail/close".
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

// Returns an object of which at least one widget is visible. An object without widgets only has to be active.
engine::Ref<engine::SceneObject> FindVisible(const std::string& name);

// Returns whether a visible label contains the text. Looks in all labels, or only in labels inside the object
// called `parentName`.
bool IsTextVisible(const std::string& text, const std::string& parentName = "");

std::string TextOf(const std::string& name);  // empty if the object isn't visible or has no label

// Returns the centre of an object in pixels, if a touch there reaches the object.
std::optional<glm::vec2> FindTouchPoint(const std::string& name);

struct TouchableWidget {
    engine::Ref<engine::TouchArea> area;
    engine::Rect bounds;  // in pixels; another widget may cover a part of it
};
std::vector<TouchableWidget> FindTouchableWidgets();  // empty while the game blocks touches

// Returns a line for each button or text outside the phone's safe area, where notches and rounded corners
// hide it. Returns nothing during matches.
std::string DescribeWidgetsOutsideSafeArea();

// Returns a line for everything that can be touched, and for each text.
std::string DescribeVisibleWidgets();

}  // namespace tools
