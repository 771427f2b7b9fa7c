// Derives from a map's scene where players can walk, and what stops bullets.
#pragma once

#include <glm/gtc/quaternion.hpp>
#include <string>
#include <string_view>
#include <vector>

#include "engine/core/aabb.h"

namespace tools {

// Builds a navigation mesh from the static box colliders on the layer "Character_Collider". The scene and the
// mesh are bytes as bundles store them. Throws if players could walk nowhere.
std::string BuildNavMesh(std::string_view scene);

// Returns the bounds of everything on a navigation mesh that can be reached from the start. The bounds
// include the floors above reachable places, even if the mesh has no path up to these floors.
engine::Aabb FindReachableBounds(std::string_view navMesh, const glm::vec3& start);

// A box that stops bullets, and that nothing can move or break.
struct Wall {
    glm::vec3 centre, halfSize;
    glm::quat rotation;
};
std::vector<Wall> FindWalls(std::string_view scene);

}  // namespace tools
