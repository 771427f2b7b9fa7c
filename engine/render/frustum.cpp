#include "engine/render/frustum.h"

#include <glm/matrix.hpp>

namespace engine {

Frustum::Frustum(const glm::mat4& toClip) : toClip_(toClip) {
    const glm::mat4 rows = glm::transpose(toClip);
    for (int axis = 0; axis < 3; ++axis) {
        planes_[static_cast<std::size_t>(axis * 2)] = rows[3] + rows[axis];
        planes_[static_cast<std::size_t>(axis * 2 + 1)] = rows[3] - rows[axis];
    }
}

// Each side is asked about the corner that lies farthest inside.
bool Frustum::Intersects(const Aabb& box) const {
    for (const glm::vec4& side : planes_) {
        const float distance = side.x * (side.x > 0 ? box.high.x : box.low.x) +
                               side.y * (side.y > 0 ? box.high.y : box.low.y) +
                               side.z * (side.z > 0 ? box.high.z : box.low.z) + side.w;
        if (!(distance >= 0)) return false;
    }
    return true;
}

Rect Frustum::ProjectedRect(const Aabb& box) const {
    const glm::vec2 middle = glm::vec2(toClip_ * glm::vec4(box.Centre(), 1)) / 2.0f + 0.5f;
    const glm::vec3 half = box.Size() / 4.0f;  // the picture goes from -1 to 1
    glm::vec2 reach(0);
    for (int axis = 0; axis < 3; ++axis) reach += glm::abs(glm::vec2(toClip_[axis])) * half[axis];
    return {middle - reach, middle + reach};
}

}  // namespace engine
