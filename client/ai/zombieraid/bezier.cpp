#include "client/ai/zombieraid/bezier.h"

#include <algorithm>
#include <glm/common.hpp>

// Uses de Casteljau's algorithm: each round replaces the points by points on the lines between them, until
// one is left.
glm::vec3 Bezier::GetPosition(std::vector<glm::vec3> points, float time) {
    if (points.empty()) return glm::vec3(0);
    for (; points.size() > 1; points.pop_back())
        for (std::size_t i = 0; i + 1 < points.size(); ++i)
            points[i] = glm::mix(points[i], points[i + 1], time);
    return points[0];
}

std::vector<glm::vec3> Bezier::GetPositions(const std::vector<glm::vec3>& points, int smoothAmount) {
    const auto stepCount = static_cast<float>(std::max(smoothAmount, 1));
    std::vector<glm::vec3> positions;
    for (int i = 0; i <= smoothAmount; ++i)
        positions.push_back(GetPosition(points, static_cast<float>(i) / stepCount));
    return positions;
}
