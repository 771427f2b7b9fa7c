#include "engine/core/random.h"

#include <glm/geometric.hpp>

#include "engine/core/date.h"
#include "engine/core/process_state.h"

namespace engine {

Random& Random::Now() { return ProcessState::Lasting<Random>(); }

Random::Random() : Random(static_cast<std::uint32_t>(Date::Local().ticks)) {}

int Random::Whole(int from, int below) {
    if (below <= from) return from;
    const auto count = static_cast<std::uint64_t>(std::int64_t(below) - from);
    return static_cast<int>(from + static_cast<std::int64_t>(source_() * count >> 32));
}

glm::vec3 Random::InSphere() {
    for (;;) {
        const glm::vec3 point(Real(-1, 1), Real(-1, 1), Real(-1, 1));
        if (glm::dot(point, point) <= 1) return point;
    }
}

}  // namespace engine
