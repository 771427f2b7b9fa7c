// How much light falls where, but for shadows: warm in the sun, cool in the shade. The shaders know the same.
#pragma once

#include <glm/vec3.hpp>
#include <glm/vec4.hpp>
#include <vector>

#include "engine/render/light.h"

namespace engine {

struct Lighting {
    static constexpr float kInShade = 0.25f;  // this part of the sunlight comes into its shadows, too

    const Light* from = nullptr;              // the sun
    glm::vec3 sunWay{0, 1, 0}, sun{0, 0, 0};  // towards it, and its colour
    std::vector<glm::vec4> lamps;             // places and ranges
    std::vector<glm::vec3> colours;           // of the lamps
    bool corners = true;                      // are dark
    bool operator==(const Lighting&) const = default;

    static Lighting Now();  // all that is on

    glm::vec3 Around(const glm::vec3& normal) const;  // comes from everywhere
    glm::vec3 OfSun(const glm::vec3& normal) const;
    glm::vec3 OfLamps(const glm::vec3& place, const glm::vec3& normal) const;
    glm::vec3 OfLamps(const glm::vec3& place) const;  // on something small
};

}  // namespace engine
