// The surface of a 3D object: vertices, and the triangles between them.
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
        // The texture coordinates, from 0 to 1, beginning at the upper left corner. For lines that are
        // painted on the ground, `uv` is instead the offset from the vertex to the line's centre along x and
        // z, which is needed to draw distant lines wider.
        glm::vec2 uv{0, 0};
        std::uint32_t colour = 0xffffffff;  // 0xaabbggrr; the material's colour is multiplied by it
    };

    // A box that the object fills completely. It hides objects behind it, and darkens corners next to it.
    struct Occluder {
        glm::vec3 centre{0, 0, 0}, halfSize{0, 0, 0};  // the box's centre, and half its size
        glm::quat rotation{1, 0, 0, 0};
    };

    std::vector<Vertex> vertices;
    // Three indices for each triangle, clockwise as seen from outside. The triangles of
    // small decorations come last.
    std::vector<std::uint32_t> indices;
    std::uint32_t decorationIndexCount = 0;  // how many indices at the end of `indices` belong to decorations
    // The same surface without fine edges, for objects at some distance. If the list is empty, `indices` are
    // used there, too.
    std::vector<std::uint32_t> lowDetailIndices;
    // How many of the first low-detail indices are enough for objects that are even farther away.
    std::uint32_t lowDetailBodyIndexCount = 0;
    std::vector<Occluder> occluders;

    // Call this after changing the vertices or triangles, so that the renderer and Bounds() notice it.
    void MarkChanged() { ++revision_; }
    unsigned Revision() const { return revision_; }

    const Aabb& Bounds() const;  // the box around all vertices

    std::string Write() const;
    static std::shared_ptr<Mesh> Read(std::string_view bytes);

private:
    unsigned revision_ = 1;
    mutable unsigned measuredRevision_ = 0;  // the revision for which bounds_ is correct
    mutable Aabb bounds_;
};

}  // namespace engine
