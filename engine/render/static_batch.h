// A static batch with culling: all that stands still is one surface, and a frame only lists the triangles
// that may show. What moves, changes or goes leaves it, and is drawn by itself from then on.
//
// A scene is taken in once it has come to rest. Until its surface is made everything is drawn by itself.
// Knows no graphics library.
#pragma once

#include <array>
#include <future>
#include <vector>

#include "engine/render/relief.h"

namespace engine {

class StaticBatch : private Relief {
public:
    using Relief::Corner, Relief::GroundLight, Relief::kLineWidth, Relief::kSides;
    using Relief::Ground, Relief::Lines, Relief::Shaded, Relief::Sunny;
    using Triangles = std::array<std::vector<std::uint32_t>, kSides>;

    StaticBatch() = default;
    ~StaticBatch() { Clear(); }
    StaticBatch(const StaticBatch&) = delete;
    StaticBatch& operator=(const StaticBatch&) = delete;

    // Takes in a new scene, lets go what no longer stands there. Once a frame is enough.
    void Follow(long frame, const Lighting& lighting);
    // Until what is being made can be taken in, for those who can't look again later.
    void Await() const {
        if (making_.valid()) making_.wait();
    }

    // Whether there is a scene that soon will be taken in.
    bool Waits() const { return making_.valid() || restedFor_ > 0; }

    // What a camera sees of it, the nearest first. `height`: of its picture, in pixels.
    void Look(const View& view, const glm::vec3& eye, std::uint32_t layers, float height, Triangles& seen);
    // Whether something stands before all of it, for the eye that looked last.
    bool Hides(const Box& box) const;

    bool Empty() const { return pieces_.empty(); }
    const std::vector<Corner>& Corners() const { return corners_; }
    unsigned Changes() const { return changes_; }  // of the corners and the ground's light

    // ---- its shadows ----

    const View& SunView() const { return sunView_; }
    const glm::vec2& SunSize() const { return sunSize_; }  // in metres
    // Where somebody has come back or gone since the corners last changed.
    const std::vector<Box>& ShadowChanges() const { return shadowChanges_; }
    // Triangles that are seen in this part of the sun's picture, and some around it.
    std::vector<std::uint32_t> Casting(const Rect& around) const;

    // ---- the light on the ground ----

    const GroundLight& Light() const { return groundLight_; }
    const Corner& GroundCorner() const { return groundCorner_; }  // has its colours

private:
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
    void Make();
    void Take();
    static float Width(const Part& part, const glm::vec3& eye);
    void FindCovers(const glm::vec3& eye);

    std::vector<Cover> covers_;
    std::vector<Near> seen_;

    std::vector<std::pair<MeshRenderer*, unsigned>> waiting_;  // to be taken in; how often they have moved
    int restedFor_ = 0;                                        // frames
    Lighting coming_;
    std::future<Relief> making_;
    std::vector<Ref<MeshRenderer>> members_;  // of what is being made, piece by piece
    long frame_ = -1;
    unsigned changes_ = 0;
    std::vector<Box> shadowChanges_;
};

}  // namespace engine
