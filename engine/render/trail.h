// A ribbon behind a moving object, like that of a grenade.
#pragma once

#include <deque>

#include "engine/render/renderer.h"

namespace engine {

class Trail : public Renderer {
public:
    float pointLifetime = 0.4f;             // seconds until a point of the trail disappears
    float startWidth = 0.1f, endWidth = 0;  // in metres; the start is at the object
    Colour startColour{1, 1, 1, 1}, endColour{1, 1, 1, 0};
    HAS_FIELDS(Trail)

    Trail() { shadows = Shadows::Off; }
    void Clear() { points_.clear(); }
    Aabb Bounds() const override;

private:
    struct Point {
        glm::vec3 position;
        double time;  // game time at which the object was there
    };
    void OnLateFrame() override;
    void OnDeactivated() override;
    void AddTo(DrawList& drawList) const override;
    glm::vec3 DirectionAcross(std::size_t pointIndex, const glm::vec3& cameraPosition) const;
    Mesh::Vertex MakeVertex(std::size_t pointIndex, float leftToRightFraction,
                            const glm::vec3& cameraPosition) const;

    std::deque<Point> points_;  // the oldest first
};

}  // namespace engine
