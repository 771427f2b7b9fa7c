#include "engine/render/lighting.h"

#include <algorithm>
#include <glm/geometric.hpp>

#include "engine/render/active_components.h"
#include "engine/render/quality.h"
#include "engine/scene/scene_object.h"

namespace engine {

namespace {

glm::vec3 EmittedColour(const Light& light) {
    return glm::vec3(light.colour.r, light.colour.g, light.colour.b) * light.strength;
}

// Returns the first sun that casts shadows. If there is none, returns the first sun, or null without a sun.
const Light* FindSun() {
    const Light* sunWithoutShadows = nullptr;
    for (const Light* light : ActiveComponents<Light>::All()) {
        if (light->kind != Light::Kind::Sun) continue;
        if (light->shadows != Light::Shadows::None) return light;
        if (!sunWithoutShadows) sunWithoutShadows = light;
    }
    return sunWithoutShadows;
}

}  // namespace

// Collects the sun and all point lights that are switched on.
Lighting Lighting::FromActiveLights() {
    Lighting lighting;
    lighting.ambientOcclusion = Quality::Instance().ambientOcclusion;
    lighting.sunLight = FindSun();
    if (lighting.sunLight) {
        lighting.directionToSun = -lighting.sunLight->Owner().WorldPose().Forward();
        lighting.sunColour = EmittedColour(*lighting.sunLight);
    }
    for (const Light* light : ActiveComponents<Light>::All())
        if (light->kind == Light::Kind::Point)
            lighting.pointLights.push_back({.position = light->Owner().WorldPose().position,
                                            .range = std::max(light->range, 1e-3f),  // a divisor, never 0
                                            .colour = EmittedColour(*light)});
    return lighting;
}

// Returns the light that reaches a surface from the whole sky. Surfaces that face up are brighter. Of the
// walls that are parallel to the sunlight, those that face one side are a little brighter than those that
// face the other, so that edges stay visible in the shade.
glm::vec3 Lighting::AmbientLight(const glm::vec3& normal) const {
    constexpr float kBase = 0.5f, kFromAbove = 0.14f, kFromTheSide = 0.07f;
    constexpr glm::vec3 kCoolTint(0, 0, 0.03f);
    const float sideways = normal.z * directionToSun.x - normal.x * directionToSun.z;
    return glm::vec3(kBase + kFromAbove * normal.y + kFromTheSide * sideways) + kCoolTint;
}

// Returns the light that reaches a surface directly from the sun, if no shadow falls on it.
glm::vec3 Lighting::Sunlight(const glm::vec3& normal) const {
    return sunColour * std::max(glm::dot(normal, directionToSun), 0.0f) * kSunTint;
}

// Returns the light on a surface. The light is weaker far away, and where the surface doesn't face it.
glm::vec3 PointLight::LightAt(const glm::vec3& surfacePosition, const glm::vec3& normal) const {
    const glm::vec3 toLight = position - surfacePosition;
    const float distance = std::max(glm::length(toLight), 1e-4f);
    const float attenuation = 1 - distance / range;  // 1 at the light, 0 at its range
    if (!(attenuation > 0)) return glm::vec3(0);
    const float cosine = glm::dot(normal, toLight) / distance;
    const float diffuse = Lighting::kMinPointLight + Lighting::kFacingPointLight * std::max(cosine, 0.0f);
    return colour * attenuation * attenuation * diffuse;
}

glm::vec3 Lighting::PointLightsAt(const glm::vec3& position, const glm::vec3& normal) const {
    glm::vec3 sum(0);
    for (const PointLight& light : pointLights) sum += light.LightAt(position, normal);
    return sum;
}

// Returns the light of all point lights on a small object, which has surfaces on all sides.
glm::vec3 Lighting::PointLightsAt(const glm::vec3& position) const {
    constexpr float kAverageDiffuse = 0.6f;
    glm::vec3 sum(0);
    for (const PointLight& light : pointLights) {
        const float attenuation = 1 - glm::distance(light.position, position) / light.range;
        if (attenuation > 0) sum += light.colour * attenuation * attenuation * kAverageDiffuse;
    }
    return sum;
}

}  // namespace engine
