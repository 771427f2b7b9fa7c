// The band that something leaves behind as it moves.
#pragma once

#include <deque>

#include "engine/render/renderer.h"

namespace engine {

class Trail : public Renderer {
public:
    float time = 0.4f;  // seconds until a piece of it is gone
    float startWidth = 0.1f, endWidth = 0;
    Colour startColour{1, 1, 1, 1}, endColour{1, 1, 1, 0};
    HAS_FIELDS(Trail)

    Trail() { shadows = Shadows::Off; }
    void Clear() { points_.clear(); }
    Aabb Bounds() const override;

private:
    struct Point {
        glm::vec3 place;
        double since;  // game time
    };
    void OnLateFrame() override;
    void OnDeactivated() override;
    void AddDrawCalls(DrawList& scenery) const override;

    std::deque<Point> points_;  // the oldest first
};

}  // namespace engine
