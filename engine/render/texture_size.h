#pragma once

#include <glm/vec2.hpp>

namespace engine {

// Makes a texture at most two pixels larger, so that its size isn't a power of two. Some drivers compile a
// shader again if one of its textures has such a size and the one before had not. A size of 2 isn't changed.
inline glm::ivec2 AvoidPowersOfTwo(const glm::ivec2& size) { return size | 2; }

}  // namespace engine
