#include "engine/render/frustum.h"

#include <glm/matrix.hpp>

namespace engine {

// Derives the planes of the frustum's six sides from the matrix: in clip space, points inside are between -w
// and w on each axis.
Frustum::Frustum(const glm::mat4& toClip) : toClip_(toClip) {
    const glm::mat4 rows = glm::transpose(toClip);
    for (int axis = 0; axis < 3; ++axis) {
        planes_[static_cast<std::size_t>(axis * 2)] = rows[3] + rows[axis];
        planes_[static_cast<std::size_t>(axis * 2 + 1)] = rows[3] - rows[axis];
    }
}

// Returns whether a part of the box may be inside. A box is outside when even its innermost corner lies
// behind one of the planes.
bool Frustum::Intersects(const Aabb& box) const {
    for (const glm::vec4& plane : planes_) {
        const float distance = plane.x * (plane.x > 0 ? box.max.x : box.min.x) +
                               plane.y * (plane.y > 0 ? box.max.y : box.min.y) +
                               plane.z * (plane.z > 0 ? box.max.z : box.min.z) + plane.w;
        if (!(distance >= 0)) return false;  // written so that a box with NaN is outside, too
    }
    return true;
}

// Returns which part of the image, for example of a shadow map, the box covers. The image goes from 0 to 1.
Rect Frustum::ProjectedRect(const Aabb& box) const {
    const glm::vec2 centre = glm::vec2(toClip_ * glm::vec4(box.Centre(), 1)) / 2.0f + 0.5f;
    // Divided by 2 to get half the size of the box, and by 2 again because clip space goes from -1 to 1, but
    // the image from 0 to 1.
    const glm::vec3 quarterSize = box.Size() / 4.0f;
    glm::vec2 halfExtent(0);
    for (int axis = 0; axis < 3; ++axis) halfExtent += glm::abs(glm::vec2(toClip_[axis])) * quarterSize[axis];
    return {centre - halfExtent, centre + halfExtent};
}

}  // namespace engine
