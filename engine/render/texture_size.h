#pragma once

#include <glm/vec2.hpp>

namespace engine {

// Makes a texture at most two pixels larger, so that its size isn't a power of two. Some drivers compile a
// shader again when it first reads a texture of such a size after textures of other sizes. A size of 2 stays
// as it is, which doesn't matter, because shadow maps and light maps are larger.
inline glm::ivec2 AvoidPowersOfTwo(const glm::ivec2& size) { return size | 2; }

}  // namespace engine
