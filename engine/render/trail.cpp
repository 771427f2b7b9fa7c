#include "engine/render/trail.h"

#include <algorithm>
#include <glm/geometric.hpp>

#include "engine/core/maths.h"
#include "engine/render/draw_list.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

namespace engine {

FIELDS(Trail, Renderer, pointLifetime, startWidth, endWidth, startColour, endColour)
METHODS(Trail, Clear)
REGISTER_COMPONENT(Trail)

void Trail::OnDeactivated() {
    Renderer::OnDeactivated();
    points_.clear();
}

// Adds the object's position to the trail, and removes points that are too old.
void Trail::OnLateFrame() {
    constexpr float kPointDistance = 0.05f;  // metres
    const double now = World::current->clock.gameTime;
    const glm::vec3& position = Owner().WorldPose().position;
    // The newest point moves with the object until it is far enough from the second newest one.
    if (points_.size() > 1 && glm::distance(points_[points_.size() - 2].position, position) < kPointDistance)
        points_.back() = {position, now};
    else
        points_.push_back({position, now});
    while (!points_.empty() && now - points_.front().time > pointLifetime) points_.pop_front();
}

Aabb Trail::Bounds() const {
    Aabb box{Owner().WorldPose().position, Owner().WorldPose().position};
    for (const Point& point : points_) box.Include(point.position);
    const glm::vec3 halfWidth(std::max(startWidth, endWidth) / 2);
    return {box.min - halfWidth, box.max + halfWidth};
}

// Returns the direction from the left to the right edge of the ribbon. It is at a right angle to the trail
// and to the line of sight, so that the ribbon faces the camera.
glm::vec3 Trail::DirectionAcross(std::size_t pointIndex, const glm::vec3& cameraPosition) const {
    const Point& next = points_[std::min(pointIndex + 1, points_.size() - 1)];
    const Point& previous = points_[pointIndex > 0 ? pointIndex - 1 : 0];
    const glm::vec3 lineOfSight = points_[pointIndex].position - cameraPosition;
    return Normalised(glm::cross(next.position - previous.position, lineOfSight));
}

// Returns the vertex beside a point of the trail, which is drawn as a ribbon. `leftToRightFraction` is 0 on
// the left edge of the ribbon, and 1 on the right edge.
Mesh::Vertex Trail::MakeVertex(std::size_t pointIndex, float leftToRightFraction,
                               const glm::vec3& cameraPosition) const {
    const Point& point = points_[pointIndex];
    const glm::vec3 across = DirectionAcross(pointIndex, cameraPosition);
    const double age = World::current->clock.gameTime - point.time;
    const float ageFraction = std::min(static_cast<float>(age) / pointLifetime, 1.0f);
    const float width = startWidth + (endWidth - startWidth) * ageFraction;
    return {.position = point.position + across * (leftToRightFraction - 0.5f) * width,
            .normal = {0, 1, 0},  // only matters if the material is lit
            .uv = {ageFraction, leftToRightFraction},
            .colour = PackColour(Mix(startColour, endColour, ageFraction))};
}

// Draws the trail as a ribbon of rectangles.
void Trail::AddTo(DrawList& drawList) const {
    if (points_.size() < 2 || pointLifetime <= 0 || !drawList.view.Intersects(Bounds())) return;
    std::vector<Mesh::Vertex> vertices;  // a rectangle between each point and the next
    for (std::size_t i = 0; i + 1 < points_.size(); ++i) {
        vertices.push_back(MakeVertex(i, 0, drawList.eye));
        vertices.push_back(MakeVertex(i, 1, drawList.eye));
        vertices.push_back(MakeVertex(i + 1, 1, drawList.eye));
        vertices.push_back(MakeVertex(i + 1, 0, drawList.eye));
    }
    drawList.AddTransparentQuads(*this, vertices, points_[points_.size() / 2].position);
}

}  // namespace engine
