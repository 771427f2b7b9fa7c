// The static batch's surface with its baked light, as a light map has it, but by corners. That takes long to
// work out, so it can be made on any thread, and knows neither the world nor a graphics library.
#pragma once

#include <array>
#include <glm/vec4.hpp>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "engine/core/rect.h"
#include "engine/render/frustum.h"
#include "engine/render/lighting.h"
#include "engine/render/renderer.h"
#include "engine/scene/transform.h"

namespace engine {

class StaticGeometry {
public:
    struct Vertex {
        glm::vec3 position;
        std::uint32_t normal;           // 0xzzyyxx, signed
        std::uint32_t shadowColour;     // what is seen of it without the sun, by half; 0xbbggrr
        std::uint32_t sunContribution;  // what the sun adds where no shadow falls, by half
    };
    // Those turned from the sun need no look at its shadows; the ground is so large that its light is a
    // picture. Lines on the ground stand at their middle, and their normal is the way from there, see
    // kLineWidth.
    enum SurfaceKind : int { Sunny, Shaded, Ground, Lines };
    static constexpr int kSurfaceKinds = 4;
    static constexpr float kLineWidth = 0.4f;  // the widest, in metres

    struct LightMap {
        Rect area;  // x and z in the world
        glm::ivec2 size{0, 0};
        std::vector<std::uint32_t> pixels;  // all but what the sun adds, by half; ten bits a colour
        bool isEven = false;                // they are all the same
    };
    struct Range {
        std::uint32_t first = 0, count = 0;
    };
    struct TriangleGroup {  // triangles of one side that look the same way
        int side;
        Range triangles;
        glm::vec3 normal{0, 0, 0};  // none: they look anywhere
        float least = 0;            // whoever isn't so far along it sees none of them
        float width = 0;            // of a trimming's edges, in metres; others have none
        bool isFront = false;       // what lies between those
        glm::vec3 middle{0, 0, 0};  // of a trimming
        std::optional<Aabb> box =
            {};  // around them, if the piece is so wide that they are seen by themselves
    };
    struct Piece {
        std::shared_ptr<const Mesh> mesh;  // until it is made
        Pose pose;
        Ref<MeshRenderer> renderer;  // once it is taken in: only the main thread may know whose it is
        const Material* material = nullptr;
        Colour colour;
        unsigned moves = 0;
        int layer = 0;
        bool stands = true;
        Aabb box;
        std::array<std::vector<TriangleGroup>, 3> parts;  // by detail, see Quality
        Range occluders;
    };

    StaticGeometry() = default;
    StaticGeometry(std::vector<Piece> pieces, Lighting lighting);

protected:
    struct Occluder {
        Pose pose;
        glm::vec3 half;
        Aabb box;
    };

    std::vector<Piece> pieces_;
    std::vector<Vertex> vertices_;
    std::vector<std::uint32_t> triangles_;
    std::vector<Occluder> occluders_;
    Lighting lighting_;
    Frustum shadowFrustum_{glm::mat4(1)};
    glm::vec2 shadowAreaSize_{1, 1};
    LightMap groundLightMap_;
    Vertex groundVertex_{};

private:
    void AddOccluders(Piece& piece);
    void FitShadowFrustum();
    void BuildOccluderGrid();
    void AddSurface(Piece& piece, bool coarse);
    void AddParts(Piece& piece, bool coarse, const TriangleGroup& like,
                  std::span<const std::uint32_t> trimmings, std::span<const std::uint32_t> rest);
    void SortOutside(const glm::vec3& normal, std::span<std::uint32_t> triangles) const;
    void BakeGroundLightMap();
    float AmbientVisibility(const Piece& piece, const glm::vec3& place, const glm::vec3& normal) const;
    Vertex BakeVertex(const Piece& piece, const glm::vec3& place, const glm::vec3& normal,
                      const Colour& colour, SurfaceKind side) const;

    std::vector<std::vector<std::uint32_t>> blocksAt_;  // by where they stand in `region_`
    std::vector<std::uint32_t> wideBlocks_;
    Aabb region_;                        // where most of it stands
    std::optional<float> groundHeight_;  // most things stand there
};

}  // namespace engine
