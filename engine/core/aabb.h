// An axis-aligned bounding box.
#pragma once

#include <glm/common.hpp>
#include <glm/geometric.hpp>
#include <glm/vec3.hpp>

namespace engine {

struct Aabb {
    glm::vec3 min{0, 0, 0}, max{0, 0, 0};  // the corners with the smallest and the largest coordinates

    glm::vec3 Centre() const { return (min + max) / 2.0f; }
    glm::vec3 Size() const { return max - min; }
    // Returns the distance from the point to the box, which is 0 for a point inside.
    float DistanceTo(const glm::vec3& point) const {
        return glm::length(glm::max(glm::max(min - point, point - max), 0.0f));
    }
    // Grows the box so that it contains the point.
    void Include(const glm::vec3& point) {
        min = glm::min(min, point);
        max = glm::max(max, point);
    }
    bool operator==(const Aabb&) const = default;
};

}  // namespace engine
