// All lights of the world, and how bright a surface is in them without regard to shadows. Sunlight is warm,
// and the shade is cool. The shaders in shaders.h calculate the same light, so both have to be changed
// together.
#pragma once

#include <glm/vec3.hpp>
#include <glm/vec4.hpp>
#include <vector>

#include "engine/render/light.h"

namespace engine {

struct PointLight {
    glm::vec3 position;
    float range;  // metres
    glm::vec3 colour;
    bool operator==(const PointLight&) const = default;

    glm::vec3 LightAt(const glm::vec3& surfacePosition, const glm::vec3& normal) const;
};

struct Lighting {
    static constexpr float kSunFractionInShadow = 0.25f;  // the fraction of the sunlight that reaches shadows
    static constexpr glm::vec3 kSunTint{0.66f, 0.62f, 0.57f};  // makes sunlight warmer than the shade
    // The fraction of a point light that reaches even surfaces that face away from it, and the fraction that
    // surfaces facing the light get in addition.
    static constexpr float kMinPointLight = 0.35f, kFacingPointLight = 0.65f;

    const Light* sunLight = nullptr;
    glm::vec3 directionToSun{0, 1, 0}, sunColour{0, 0, 0};
    std::vector<PointLight> pointLights;
    bool ambientOcclusion = true;
    bool operator==(const Lighting&) const = default;

    static Lighting FromActiveLights();  // with all lights that are switched on, except for flashes

    glm::vec3 AmbientLight(const glm::vec3& normal) const;
    glm::vec3 Sunlight(const glm::vec3& normal) const;
    glm::vec3 PointLightsAt(const glm::vec3& position, const glm::vec3& normal) const;
    glm::vec3 PointLightsAt(const glm::vec3& position) const;  // on a small object, an average over its sides
};

}  // namespace engine
