/*
 * Takes the six planes that bound the view from a clip matrix once, then tests boxes against them
 * by sign alone.
 */
#include "engine/render/view.h"

#include <glm/matrix.hpp>

namespace engine {

View::View(const glm::mat4& toClip) : toClip_(toClip) {
    // GLM stores columns, so the transpose makes rows[i] a row.
    const glm::mat4 rows = glm::transpose(toClip);
    for (int axis = 0; axis < 3; ++axis) {
        // A point is inside if -w <= x <= w, so w + x and w - x must not be negative.
        sides_[static_cast<std::size_t>(axis * 2)] = rows[3] + rows[axis];
        sides_[static_cast<std::size_t>(axis * 2 + 1)] = rows[3] - rows[axis];
    }
}

// Each side is asked about the corner that lies farthest inside.
bool View::Sees(const Box& box) const {
    for (const glm::vec4& side : sides_) {
        const float distance = side.x * (side.x > 0 ? box.high.x : box.low.x) +
                               side.y * (side.y > 0 ? box.high.y : box.low.y) +
                               side.z * (side.z > 0 ? box.high.z : box.low.z) + side.w;
        // Written this way round, NaN also counts as outside.
        if (!(distance >= 0)) return false;
    }
    // A box beyond a corner of the view can still get here, if no single side excludes it.
    return true;
}

}  // namespace engine
