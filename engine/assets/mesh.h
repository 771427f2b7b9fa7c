// A body's surface: corners, and the triangles between them.
#pragma once

#include <cstdint>
#include <glm/gtc/quaternion.hpp>
#include <glm/vec2.hpp>
#include <glm/vec3.hpp>
#include <vector>

#include "engine/assets/asset.h"
#include "engine/core/aabb.h"

namespace engine {

class Mesh : public Asset {
public:
    struct Vertex {
        glm::vec3 position{0, 0, 0};
        glm::vec3 normal{0, 1, 0};
        glm::vec2 uv{0, 0};                 // parts of the texture, from its upper left corner; of a line
                                            // painted on the ground: the way to its middle, x and z
        std::uint32_t colour = 0xffffffff;  // 0xaabbggrr; the material's colour is multiplied by it
    };

    // A box that the body fills: it hides what is behind it, and corners beside it are dark.
    struct Occluder {
        glm::vec3 centre{0, 0, 0}, half{0, 0, 0};
        glm::quat rotation{1, 0, 0, 0};
    };

    std::vector<Vertex> vertices;
    std::vector<std::uint32_t> triangles;           // three corners each, clockwise as seen from outside
    std::uint32_t trimIndexCount = 0;               // so many of the last of them only trim the others
    std::vector<std::uint32_t> lowDetailTriangles;  // without fine edges; none: the same
    std::uint32_t farIndexCount = 0;                // so many of those corners are enough from afar
    std::vector<Occluder> occluders;                // none: it hides nothing

    // Say so when you change a mesh that has been drawn or measured before.
    void MarkChanged() { ++changes_; }
    unsigned ChangeCount() const { return changes_; }

    const Aabb& Bounds() const;  // around all corners

    std::string Write() const;
    static std::shared_ptr<Mesh> Read(std::string_view bytes);

private:
    unsigned changes_ = 1;
    mutable unsigned measured_ = 0;  // after so many changes
    mutable Aabb bounds_;
};

}  // namespace engine
