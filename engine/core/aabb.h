// An axis-aligned bounding box.
#pragma once

#include <glm/common.hpp>
#include <glm/geometric.hpp>
#include <glm/vec3.hpp>

namespace engine {

struct Aabb {
    glm::vec3 low{0, 0, 0}, high{0, 0, 0};  // the corners with the smallest and the largest coordinates

    glm::vec3 Centre() const { return (low + high) / 2.0f; }
    glm::vec3 Size() const { return high - low; }
    // Returns the distance from the point to the box, which is 0 for a point inside.
    float Distance(const glm::vec3& point) const {
        return glm::length(glm::max(glm::max(low - point, point - high), 0.0f));
    }
    // Grows the box so that it contains the point.
    void Include(const glm::vec3& point) {
        low = glm::min(low, point);
        high = glm::max(high, point);
    }
    bool operator==(const Aabb&) const = default;
};

}  // namespace engine
