// All that stands still, as one surface. Its light is worked out once, corner by corner; a frame only lists
// the triangles that may show. What moves, changes or goes leaves it, and is drawn by itself from then on.
//
// A scene is taken in once it has come to rest. Knows no graphics library.
#pragma once

#include <array>
#include <glm/vec4.hpp>
#include <optional>
#include <vector>

#include "engine/core/rect.h"
#include "engine/render/lighting.h"
#include "engine/render/renderer.h"
#include "engine/render/view.h"
#include "engine/scene/transform.h"

namespace engine {

class Landscape {
public:
    struct Corner {
        glm::vec3 place;
        std::uint32_t normal;  // 0xzzyyxx, signed
        std::uint32_t shade;   // what is seen of it without the sun, by half; 0xbbggrr
        std::uint32_t sunny;   // what the sun adds where no shadow falls, by half
    };
    // Those turned from the sun need no look at its shadows; the ground is so large that its light is a
    // picture. Lines on the ground stand at their middle, and their normal is the way from there, see
    // kLineWidth.
    enum Side : int { Sunny, Shaded, Ground, Lines };
    static constexpr int kSides = 4;
    static constexpr float kLineWidth = 0.4f;  // the widest, in metres
    using Triangles = std::array<std::vector<std::uint32_t>, kSides>;

    Landscape() = default;
    ~Landscape() { Clear(); }
    Landscape(const Landscape&) = delete;
    Landscape& operator=(const Landscape&) = delete;

    // Takes in a new scene, lets go what no longer stands there. Once a frame is enough.
    void Follow(long frame, const Lighting& lighting);

    // What a camera sees of it, the nearest first.
    void Look(const View& view, const glm::vec3& eye, std::uint32_t layers, Triangles& seen);
    // Whether something stands before all of it, for the eye that looked last.
    bool Hides(const Box& box) const;

    bool Empty() const { return pieces_.empty(); }
    const std::vector<Corner>& Corners() const { return corners_; }
    unsigned Changes() const { return changes_; }  // of the corners and the ground's light

    // ---- its shadows ----

    const View& SunView() const { return sunView_; }
    float SunWidth() const { return sunWidth_; }               // in metres
    unsigned ShadowChanges() const { return shadowChanges_; }  // of who casts one
    std::vector<std::uint32_t> Casting() const;                // triangles

    // ---- the light on the ground ----

    struct GroundLight {
        Rect area;  // x and z in the world
        glm::ivec2 size{0, 0};
        std::vector<std::uint32_t> pixels;  // all but what the sun adds, by half; ten bits a colour
    };
    const GroundLight& Light() const { return groundLight_; }
    const Corner& GroundCorner() const { return groundCorner_; }  // has its colours

private:
    struct Range {
        std::uint32_t first = 0, count = 0;
    };
    struct Part {  // triangles of one side that look the same way
        int side;
        Range triangles;
        glm::vec3 normal{0, 0, 0};  // none: they look anywhere
        float least = 0;            // whoever isn't so far along it sees none of them
    };
    struct Piece {
        Ref<MeshRenderer> of;
        const Material* material = nullptr;
        Colour colour;
        unsigned moves = 0;
        int layer = 0;
        bool stands = true;
        Box box;
        std::array<std::vector<Part>, 3> parts;  // by detail, see Quality
        Range blocks;
    };
    struct Block {
        Pose pose;
        glm::vec3 half;
        Box box;
    };
    struct Cover {  // what one block hides lies inside of all these
        std::array<glm::vec4, 12> sides;
        int count = 0;
    };
    struct Near {
        float distance;
        const Piece* piece;
    };

    void Clear();
    bool Settles(const Lighting& lighting);
    void Build();
    void AddBlocks(Piece& piece);
    void FindSun();
    void SortBlocks();
    void AddSurface(Piece& piece, bool coarse);
    void LightGround();
    float Open(const Piece& piece, const glm::vec3& place, const glm::vec3& normal) const;
    Corner Lit(const Piece& piece, const glm::vec3& place, const glm::vec3& normal, const Colour& colour,
               Side side) const;
    void FindCovers(const glm::vec3& eye);

    std::vector<Piece> pieces_;
    std::vector<Corner> corners_;
    std::vector<std::uint32_t> triangles_;
    std::vector<Block> blocks_;
    std::vector<std::vector<std::uint32_t>> blocksAt_;  // by where they stand in `region_`
    std::vector<std::uint32_t> wideBlocks_;
    std::vector<Cover> covers_;
    std::vector<Near> seen_;
    Box region_;                         // where most of it stands
    std::optional<float> groundHeight_;  // most things stand there

    std::vector<std::pair<MeshRenderer*, unsigned>>
        waiting_;        // to be taken in, and how often they have moved
    int restedFor_ = 0;  // frames
    long frame_ = -1;
    Lighting lighting_, coming_;
    unsigned changes_ = 0, shadowChanges_ = 0;
    View sunView_{glm::mat4(1)};
    float sunWidth_ = 1;
    GroundLight groundLight_;
    Corner groundCorner_{};
};

}  // namespace engine
