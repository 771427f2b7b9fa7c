// Where people can walk on a map.
#pragma once

#include <glm/gtc/quaternion.hpp>
#include <string>
#include <string_view>
#include <vector>

#include "engine/core/aabb.h"

namespace tools {

// A navigation mesh as bundles hold it, from what stands in the way of people's feet: the fixed boxes of a
// scene on the layer "Character_Collider". Throws if nobody could walk there.
std::string BuildNavMesh(std::string_view scene);

// All of such a mesh that one can walk to from there, with what lies above it.
engine::Aabb ReachOf(std::string_view ground, const glm::vec3& start);

// The boxes of a scene that stop bullets and that nothing moves or breaks.
struct Wall {
    glm::vec3 middle, half;
    glm::quat turn;
};
std::vector<Wall> WallsOf(std::string_view scene);

}  // namespace tools
