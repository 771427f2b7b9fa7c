// Where marks go that something leaves when it flies on.
#pragma once

#include <glm/vec3.hpp>
#include <vector>

struct EffectPosDir {
    glm::vec3 _pos{0}, _dir{0};  // on a surface, and away from it
};

struct Decal {
    // The wall in the way and, thrown back from there, one close by.
    static std::vector<EffectPosDir> GetArrEffectPosDir(const glm::vec3& pos, const glm::vec3& dir,
                                                        float distance);
};
