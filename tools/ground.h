// Where people can walk on a map.
#pragma once

#include <string>
#include <string_view>

namespace tools {

// A navigation mesh as bundles hold it, from what stands in the way of people's feet: the fixed boxes of a
// scene on the layer "Character_Collider". Throws if nobody could walk there.
std::string MakeGround(std::string_view scene);

}  // namespace tools
