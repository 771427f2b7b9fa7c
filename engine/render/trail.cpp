#include "engine/render/trail.h"

#include <algorithm>
#include <glm/geometric.hpp>

#include "engine/core/maths.h"
#include "engine/render/draw_list.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

namespace engine {

FIELDS(Trail, Renderer, time, startWidth, endWidth, startColour, endColour)
METHODS(Trail, Clear)
REGISTER_COMPONENT(Trail)

void Trail::OnDeactivated() {
    Renderer::OnDeactivated();
    points_.clear();
}

void Trail::OnLateFrame() {
    constexpr float kStep = 0.05f;  // metres between points
    const double now = World::current->clock.gameTime;
    const glm::vec3& place = Owner().Global().position;
    // The newest point stays with the object until it has gone a step.
    if (points_.size() > 1 && glm::distance(points_[points_.size() - 2].place, place) < kStep)
        points_.back() = {place, now};
    else
        points_.push_back({place, now});
    while (!points_.empty() && now - points_.front().since > time) points_.pop_front();
}

Aabb Trail::Bounds() const {
    Aabb all{Owner().Global().position, Owner().Global().position};
    for (const Point& point : points_) all.Include(point.place);
    const glm::vec3 half(std::max(startWidth, endWidth) / 2);
    return {all.low - half, all.high + half};
}

void Trail::AddDrawCalls(DrawList& scenery) const {
    if (points_.size() < 2 || time <= 0 || !scenery.view.Intersects(Bounds())) return;
    const double now = World::current->clock.gameTime;
    std::vector<Mesh::Vertex> corners;
    const auto at = [&](std::size_t i, float side) {
        const auto& [place, since] = points_[i];
        const glm::vec3 way =
            points_[std::min(i + 1, points_.size() - 1)].place - points_[i ? i - 1 : 0].place;
        const glm::vec3 across = Normalised(glm::cross(way, place - scenery.eye));
        const float part = std::min(static_cast<float>(now - since) / time, 1.0f);
        const float width = startWidth + (endWidth - startWidth) * part;
        return Mesh::Vertex{place + across * (side - 0.5f) * width,
                            {0, 1, 0},
                            {part, side},
                            PackColour(Mix(startColour, endColour, part))};
    };
    for (std::size_t i = 0; i + 1 < points_.size(); ++i)
        for (const auto& [point, side] : {std::pair(i, 0.0f), {i, 1.0f}, {i + 1, 1.0f}, {i + 1, 0.0f}})
            corners.push_back(at(point, side));
    scenery.Add(*this, corners, points_[points_.size() / 2].place);
}

}  // namespace engine
