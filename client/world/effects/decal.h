// Finds the surfaces where something that flies on leaves decals, for example the blood behind a player who
// was hit.
#pragma once

#include <glm/vec3.hpp>
#include <vector>

struct EffectPosDir {
    glm::vec3 _pos{0};  // on a surface
    glm::vec3 _dir{0};  // the surface's normal
};

struct Decal {
    // Returns the position and normal of up to two surfaces: the next wall in this direction, and a wall
    // close to it that the ray reaches after bouncing off.
    static std::vector<EffectPosDir> GetArrEffectPosDir(const glm::vec3& pos, const glm::vec3& dir,
                                                        float distance);
};
