// Where people can walk on a map.
#pragma once

#include <string>
#include <string_view>

#include "engine/core/box.h"

namespace tools {

// A navigation mesh as bundles hold it, from what stands in the way of people's feet: the fixed boxes of a
// scene on the layer "Character_Collider". Throws if nobody could walk there.
std::string MakeGround(std::string_view scene);

// All of such a mesh that one can walk to from there, with what lies above it.
engine::Box ReachOf(std::string_view ground, const glm::vec3& start);

}  // namespace tools
