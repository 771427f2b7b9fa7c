// What the picture may cost. How smooth edges are stands beside the screen's size, in Screen::samples.
#pragma once

#include <algorithm>
#include <cmath>
#include <glm/vec2.hpp>

namespace engine {

struct Quality {
    int pixels = 100'000'000;  // that the world has at most; widgets are always sharp
    int shadows = 2048;        // pixels each way of the picture that the sun sees
    bool soft = true;          // shadows have soft edges, where the sun allows it, and smoke before walls
    float detail = 1;          // how far away fine edges and ribs are drawn, times the usual
    float effects = 1;         // the part of all sparks and bits that fly
    int lamps = 12;            // that light what moves; what stands has the light of all
    bool corners = true;       // where things meet and stand on the ground it is darker
    bool tone = false;         // deeper shade and warmer light
    bool rim = false;          // figures have a bright edge
    bool flashes = true;       // shots and explosions light what is around them

    // The part of a picture's pixels, each way, that the world has. Less than half looks like another game.
    float Part(const glm::vec2& size) const {
        return std::clamp(std::sqrt(static_cast<float>(pixels) / std::max(size.x * size.y, 1.0f)), 0.5f,
                          1.0f);
    }

    // 0 has all edges, 2 is the plainest.
    int DetailAt(float metres) const { return metres > 60 * detail ? 2 : metres > 25 * detail ? 1 : 0; }

    bool operator==(const Quality&) const = default;

    static Quality& Now();
};

}  // namespace engine
