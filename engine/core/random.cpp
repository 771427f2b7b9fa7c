#include "engine/core/random.h"

#include <glm/geometric.hpp>

#include "engine/core/date.h"
#include "engine/core/global_objects.h"

namespace engine {

Random& Random::Instance() { return GlobalObjects::GetPersistent<Random>(); }

Random::Random() : Random(static_cast<std::uint32_t>(Date::LocalNow().ticks)) {}

int Random::NextInt(int from, int below) {
    if (below <= from) return from;
    const auto count = static_cast<std::uint64_t>(std::int64_t(below) - from);
    // The generator returns 32 random bits. This scales them to a number from 0 to count - 1.
    const std::uint64_t offset = generator_() * count >> 32;
    return static_cast<int>(from + static_cast<std::int64_t>(offset));
}

glm::vec3 Random::PointInUnitSphere() {
    for (;;) {  // tries points in a cube until one is in the sphere
        const glm::vec3 point(NextFloat(-1, 1), NextFloat(-1, 1), NextFloat(-1, 1));
        if (glm::dot(point, point) <= 1) return point;
    }
}

}  // namespace engine
