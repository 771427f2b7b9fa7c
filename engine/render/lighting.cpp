#include "engine/render/lighting.h"

#include <algorithm>
#include <glm/geometric.hpp>

#include "engine/render/active_list.h"
#include "engine/render/quality.h"
#include "engine/scene/scene_object.h"

namespace engine {

namespace {

glm::vec3 EmittedColour(const Light& light) {
    return glm::vec3(light.colour.r, light.colour.g, light.colour.b) * light.strength;
}

}  // namespace

// Collects all lights that are switched on. Flashes aren't among them, see DrawList::FindFlashes.
Lighting Lighting::Current() {
    Lighting lighting;
    lighting.ambientOcclusion = Quality::Instance().ambientOcclusion;
    for (const Light* light : ActiveList<Light>::All()) {
        if (light->kind == Light::Kind::Sun) {
            // Only one sun is used. One with shadows is preferred.
            const Light* const sun = lighting.sunLight;
            const bool addsShadows =
                sun && sun->shadows == Light::Shadows::None && light->shadows != Light::Shadows::None;
            if (!sun || addsShadows) lighting.sunLight = light;
        } else if (light->kind == Light::Kind::Point) {
            lighting.pointLights.emplace_back(light->Owner().Global().position,
                                              std::max(light->range, 1e-3f));
            lighting.pointLightColours.push_back(EmittedColour(*light));
        }
    }
    if (lighting.sunLight) {
        lighting.directionToSun = -lighting.sunLight->Owner().Global().Forward();
        lighting.sunColour = EmittedColour(*lighting.sunLight);
    }
    return lighting;
}

// Returns the light that reaches a surface from the whole sky. Surfaces that face up are brighter. Those that
// face to one side of the sun differ from those that face to the other side, so that edges stay visible in
// the shade.
glm::vec3 Lighting::AmbientLight(const glm::vec3& normal) const {
    constexpr float kBase = 0.5f, kFromAbove = 0.14f, kFromTheSide = 0.07f;
    constexpr glm::vec3 kCoolTint(0, 0, 0.03f);
    const float sideways = normal.z * directionToSun.x - normal.x * directionToSun.z;
    return glm::vec3(kBase + kFromAbove * normal.y + kFromTheSide * sideways) + kCoolTint;
}

// Returns the light that reaches a surface directly from the sun, if no shadow falls on it.
glm::vec3 Lighting::Sunlight(const glm::vec3& normal) const {
    constexpr glm::vec3 kWarmTint(0.66f, 0.62f, 0.57f);
    return sunColour * std::max(glm::dot(normal, directionToSun), 0.0f) * kWarmTint;
}

// Returns the light of all point lights on a surface. It gets weaker with distance, and where the surface
// faces away.
glm::vec3 Lighting::PointLightsAt(const glm::vec3& position, const glm::vec3& normal) const {
    glm::vec3 light(0);
    for (std::size_t i = 0; i < pointLights.size(); ++i) {
        const glm::vec3 toLight = glm::vec3(pointLights[i]) - position;
        const float distance = std::max(glm::length(toLight), 1e-4f);
        const float closeness = 1 - distance / pointLights[i].w;  // 1 at the light, 0 at its range
        // Surfaces that face away from the light still get about a third of it.
        const float facing = 0.35f + 0.65f * std::max(glm::dot(normal, toLight) / distance, 0.0f);
        if (closeness > 0) light += pointLightColours[i] * closeness * closeness * facing;
    }
    return light;
}

// Returns the light of all point lights on a small object, which has surfaces on all sides.
glm::vec3 Lighting::PointLightsAt(const glm::vec3& position) const {
    constexpr float kAverageFacing = 0.6f;
    glm::vec3 light(0);
    for (std::size_t i = 0; i < pointLights.size(); ++i) {
        const float closeness = 1 - glm::distance(glm::vec3(pointLights[i]), position) / pointLights[i].w;
        if (closeness > 0) light += pointLightColours[i] * closeness * closeness * kAverageFacing;
    }
    return light;
}

}  // namespace engine
