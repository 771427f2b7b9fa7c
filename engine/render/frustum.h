// The part of space that a picture shows, its frustum, for culling.
#pragma once

#include <array>
#include <glm/mat4x4.hpp>

#include "engine/core/aabb.h"
#include "engine/core/rect.h"

namespace engine {

class Frustum {
public:
    // From the world to OpenGL's space, where all that shows lies between -1 and 1.
    explicit Frustum(const glm::mat4& toClip);

    const glm::mat4& ToClip() const { return toClip_; }
    bool Intersects(const Aabb& box) const;  // whether some of it may show; what is in front isn't counted
    Rect ProjectedRect(
        const Aabb& box) const;  // of the picture, from 0 to 1, where it is; without perspective

private:
    glm::mat4 toClip_;
    std::array<glm::vec4, 6> planes_;  // what is inside has a positive distance from each
};

}  // namespace engine
