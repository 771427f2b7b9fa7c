// How fast people get about: alike on all screens, and servers know by it how far somebody can have come.
#pragma once

#include <algorithm>

namespace QivData {

// In units, and units a second, for whoever carries no weight.
struct Gait {
    // In a second on the ground he gains kGains * (1 + kHurries), and loses kFriction times what he has.
    static constexpr float kGains = 50, kHurries = 0.52f, kFriction = 10;
    static constexpr float kRuns = kGains * (1 + kHurries) / kFriction;  // where the two are even

    static constexpr float kLeaps = 10.8f;  // ahead, in a jump
    static constexpr float kFastest = std::max(kRuns, kLeaps);
    static constexpr float kClimbs = 6;    // on a ladder
    static constexpr float kJumps = 3.3f;  // high
};

}  // namespace QivData
