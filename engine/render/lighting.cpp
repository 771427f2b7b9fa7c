#include "engine/render/lighting.h"

#include <algorithm>
#include <glm/geometric.hpp>

#include "engine/render/active_list.h"
#include "engine/render/quality.h"
#include "engine/scene/scene_object.h"

namespace engine {

Lighting Lighting::Current() {
    Lighting now;
    now.ambientOcclusion = Quality::Instance().ambientOcclusion;
    for (const Light* light : ActiveList<Light>::All()) {
        if (light->kind == Light::Kind::Sun) {
            if (!now.sunLight ||
                (now.sunLight->shadows == Light::Shadows::None && light->shadows != Light::Shadows::None))
                now.sunLight = light;
        } else if (light->kind == Light::Kind::Lamp) {
            const Colour& colour = light->colour;
            now.lamps.emplace_back(light->Owner().Global().position, std::max(light->range, 1e-3f));
            now.lampColours.push_back(glm::vec3(colour.r, colour.g, colour.b) * light->strength);
        }
    }
    if (!now.sunLight) return now;
    const Colour& colour = now.sunLight->colour;
    now.directionToSun = -now.sunLight->Owner().Global().Forward();
    now.sunColour = glm::vec3(colour.r, colour.g, colour.b) * now.sunLight->strength;
    return now;
}

glm::vec3 Lighting::AmbientLight(const glm::vec3& normal) const {
    const float aside =
        normal.z * directionToSun.x - normal.x * directionToSun.z;  // so that edges show in the shade
    return glm::vec3(0.5f + 0.14f * normal.y + 0.07f * aside) + glm::vec3(0, 0, 0.03f);
}

glm::vec3 Lighting::Sunlight(const glm::vec3& normal) const {
    return sunColour * std::max(glm::dot(normal, directionToSun), 0.0f) * glm::vec3(0.66f, 0.62f, 0.57f);
}

glm::vec3 Lighting::LampLight(const glm::vec3& place, const glm::vec3& normal) const {
    glm::vec3 light(0);
    for (std::size_t i = 0; i < lamps.size(); ++i) {
        const glm::vec3 way = glm::vec3(lamps[i]) - place;
        const float distance = std::max(glm::length(way), 1e-4f), near = 1 - distance / lamps[i].w;
        const float facing = 0.35f + 0.65f * std::max(glm::dot(normal, way) / distance, 0.0f);
        if (near > 0) light += lampColours[i] * near * near * facing;
    }
    return light;
}

glm::vec3 Lighting::LampLight(const glm::vec3& place) const {
    glm::vec3 light(0);
    for (std::size_t i = 0; i < lamps.size(); ++i) {
        const float near = 1 - glm::distance(glm::vec3(lamps[i]), place) / lamps[i].w;
        if (near > 0) light += lampColours[i] * near * near * 0.6f;
    }
    return light;
}

}  // namespace engine
