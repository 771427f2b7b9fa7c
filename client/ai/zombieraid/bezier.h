// Bezier curves of any degree. A curve goes from the first of its points to the last; the points between
// attract it.
#pragma once

#include <glm/vec3.hpp>
#include <vector>

struct Bezier {
    // Returns the position on the curve at a time from 0 (first point) to 1 (last point).
    static glm::vec3 GetPosition(std::vector<glm::vec3> points, float time);

    // Returns `smoothAmount` + 1 positions along the curve, including its ends.
    static std::vector<glm::vec3> GetPositions(const std::vector<glm::vec3>& points, int smoothAmount);
};
