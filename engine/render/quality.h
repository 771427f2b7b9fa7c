// The graphics settings that trade looks for speed. Anti-aliasing is set elsewhere, by Screen::samples.
#pragma once

#include <algorithm>
#include <cmath>
#include <glm/vec2.hpp>

namespace engine {

struct Quality {
    int maxWorldPixels = 100'000'000;  // the limit for the resolution of the world, but not of widgets
    int shadowMapSize = 2048;          // width and height of the shadow map, in pixels
    bool softShadowsAndSmoke = true;   // blurs shadows, and lets smoke fade out in front of walls
    float lodDistanceScale = 1;        // multiplies the distances at which meshes lose detail
    float particleDensity = 1;         // the fraction of particles that is emitted
    int maxPointLights = 12;       // the limit for moving objects; static ones are lit by all point lights
    bool ambientOcclusion = true;  // corners and places where objects meet are darker
    bool colourGrading = false;    // more contrast and warmer light
    bool rimLight = false;         // characters have a bright edge
    bool muzzleAndExplosionLights = true;  // shots and explosions light what is around them

    // The world's resolution as a fraction of the screen's, so that the world has at most maxWorldPixels. The
    // fraction is at least a half, because with less the game would look too coarse.
    float ResolutionScale(const glm::vec2& screenSize) const {
        const float screenPixels = std::max(screenSize.x * screenSize.y, 1.0f);
        return std::clamp(std::sqrt(static_cast<float>(maxWorldPixels) / screenPixels), 0.5f, 1.0f);
    }

    static constexpr int kLowestLod = 2;  // the level with the fewest details; 0 has the most

    // The level of detail of a mesh at this distance, from 0 to kLowestLod.
    int LodAt(float distance) const {
        constexpr float kLowDetailDistance = 25, kLowestDetailDistance = 60;  // metres
        if (distance > kLowestDetailDistance * lodDistanceScale) return kLowestLod;
        return distance > kLowDetailDistance * lodDistanceScale ? 1 : 0;
    }

    bool operator==(const Quality&) const = default;

    static Quality& Instance();
};

}  // namespace engine
