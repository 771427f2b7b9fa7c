#include "engine/render/lighting.h"

#include <algorithm>
#include <glm/geometric.hpp>

#include "engine/render/quality.h"
#include "engine/render/roll.h"
#include "engine/scene/scene_object.h"

namespace engine {

Lighting Lighting::Now() {
    Lighting now;
    now.corners = Quality::Now().corners;
    for (const Light* light : Roll<Light>::All()) {
        if (light->kind == Light::Kind::Sun) {
            if (!now.from ||
                (now.from->shadows == Light::Shadows::None && light->shadows != Light::Shadows::None))
                now.from = light;
        } else if (light->kind == Light::Kind::Lamp) {
            const Colour& colour = light->colour;
            now.lamps.emplace_back(light->Owner().Global().position, std::max(light->range, 1e-3f));
            now.colours.push_back(glm::vec3(colour.r, colour.g, colour.b) * light->strength);
        }
    }
    if (!now.from) return now;
    const Colour& colour = now.from->colour;
    now.sunWay = -now.from->Owner().Global().Forward();
    now.sun = glm::vec3(colour.r, colour.g, colour.b) * now.from->strength;
    return now;
}

glm::vec3 Lighting::Around(const glm::vec3& normal) const {
    const float aside = normal.z * sunWay.x - normal.x * sunWay.z;  // so that edges show in the shade
    return glm::vec3(0.5f + 0.14f * normal.y + 0.07f * aside) + glm::vec3(0, 0, 0.03f);
}

glm::vec3 Lighting::OfSun(const glm::vec3& normal) const {
    return sun * std::max(glm::dot(normal, sunWay), 0.0f) * glm::vec3(0.66f, 0.62f, 0.57f);
}

glm::vec3 Lighting::OfLamps(const glm::vec3& place, const glm::vec3& normal) const {
    glm::vec3 light(0);
    for (std::size_t i = 0; i < lamps.size(); ++i) {
        const glm::vec3 way = glm::vec3(lamps[i]) - place;
        const float distance = std::max(glm::length(way), 1e-4f), near = 1 - distance / lamps[i].w;
        const float facing = 0.35f + 0.65f * std::max(glm::dot(normal, way) / distance, 0.0f);
        if (near > 0) light += colours[i] * near * near * facing;
    }
    return light;
}

glm::vec3 Lighting::OfLamps(const glm::vec3& place) const {
    glm::vec3 light(0);
    for (std::size_t i = 0; i < lamps.size(); ++i) {
        const float near = 1 - glm::distance(glm::vec3(lamps[i]), place) / lamps[i].w;
        if (near > 0) light += colours[i] * near * near * 0.6f;
    }
    return light;
}

}  // namespace engine
