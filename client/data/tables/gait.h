// How fast people get about: alike on all screens, and servers know by it how far somebody can have come.
#pragma once

#include <algorithm>

namespace QivData {

struct Gait {
    // What he gains of speed in a second, and how friction ends that on the ground. In a jump only a limit
    // does.
    static constexpr float kGains = 50, kHurries = 0.52f, kFriction = 10, kLeaps = 10.8f;

    static constexpr float kRuns = kGains * (1 + kHurries) / kFriction;  // units a second
    static constexpr float kFastest = std::max(kRuns, kLeaps);  // the same, without a weapon's weight
    static constexpr float kClimbs = 6;                         // the same, on a ladder
    static constexpr float kJumps = 3.3f;                       // units high
};

}  // namespace QivData
