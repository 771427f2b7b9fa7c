// The part of the world that a camera or a shadow map covers, for culling.
#pragma once

#include <array>
#include <glm/mat4x4.hpp>

#include "engine/core/aabb.h"
#include "engine/core/rect.h"

namespace engine {

class Frustum {
public:
    // The matrix converts from the world to OpenGL's clip space.
    explicit Frustum(const glm::mat4& toClip);

    const glm::mat4& ToClip() const { return toClip_; }

    // Whether a part of the box may be inside. This fast test can also be true for a box just outside.
    bool Intersects(const Aabb& box) const;

    // The part of the image that the box covers, from 0 to 1. Only for frustums without perspective.
    Rect ProjectedRect(const Aabb& box) const;

private:
    glm::mat4 toClip_;
    std::array<glm::vec4, 6> planes_;  // points inside have a positive distance from each plane
};

}  // namespace engine
