// What the picture may cost. How smooth edges are stands beside the screen's size, in Screen::samples.
#pragma once

#include <algorithm>
#include <cmath>
#include <glm/vec2.hpp>

namespace engine {

struct Quality {
    int pixels = 100'000'000;      // that the world has at most; widgets are always sharp
    int shadowMapSize = 2048;      // pixels each way of the picture that the sun sees
    bool softEdges = true;         // shadows have soft edges, where the sun allows it, and smoke before walls
    float lodDistanceScale = 1;    // how far away fine edges and ribs are drawn, times the usual
    float particleDensity = 1;     // the part of all sparks and bits that fly
    int maxLamps = 12;             // that light what moves; what stands has the light of all
    bool ambientOcclusion = true;  // where things meet and stand on the ground it is darker
    bool colourGrading = false;    // deeper shade and warmer light
    bool rim = false;              // figures have a bright edge
    bool flashes = true;           // shots and explosions light what is around them

    // The part of a picture's pixels, each way, that the world has. Less than half looks like another game.
    float ResolutionScale(const glm::vec2& size) const {
        return std::clamp(std::sqrt(static_cast<float>(pixels) / std::max(size.x * size.y, 1.0f)), 0.5f,
                          1.0f);
    }

    // 0 has all edges, 2 is the plainest.
    int LodAt(float metres) const {
        return metres > 60 * lodDistanceScale ? 2 : metres > 25 * lodDistanceScale ? 1 : 0;
    }

    bool operator==(const Quality&) const = default;

    static Quality& Instance();
};

}  // namespace engine
