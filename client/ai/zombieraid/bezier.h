// Curves that begin at the first of their points, end at the last, and are drawn towards those between.
#pragma once

#include <glm/vec3.hpp>
#include <vector>

struct Bezier {
    static glm::vec3 GetPosition(std::vector<glm::vec3> points, float time);  // from 0 to 1

    // So many steps along it, and where it begins.
    static std::vector<glm::vec3> GetPositions(const std::vector<glm::vec3>& points, int smoothAmount);
};
