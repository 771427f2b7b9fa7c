// How much light falls where, but for shadows: warm in the sun, cool in the shade. The shaders know the same.
#pragma once

#include <glm/vec3.hpp>
#include <glm/vec4.hpp>
#include <vector>

#include "engine/render/light.h"

namespace engine {

struct Lighting {
    static constexpr float kSunlightInShadow =
        0.25f;  // this part of the sunlight comes into its shadows, too

    const Light* sunLight = nullptr;                        // the sun
    glm::vec3 directionToSun{0, 1, 0}, sunColour{0, 0, 0};  // towards it, and its colour
    std::vector<glm::vec4> lamps;                           // places and ranges
    std::vector<glm::vec3> lampColours;                     // of the lamps
    bool ambientOcclusion = true;                           // are dark
    bool operator==(const Lighting&) const = default;

    static Lighting Current();  // all that is on

    glm::vec3 AmbientLight(const glm::vec3& normal) const;  // comes from everywhere
    glm::vec3 Sunlight(const glm::vec3& normal) const;
    glm::vec3 LampLight(const glm::vec3& place, const glm::vec3& normal) const;
    glm::vec3 LampLight(const glm::vec3& place) const;  // on something small
};

}  // namespace engine
